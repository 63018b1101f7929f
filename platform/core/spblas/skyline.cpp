// Products and solves with skyline matrices. A lower triangle is stored by
// rows, an upper one by columns, each from its first entry to the diagonal.
// So the arrays of an upper triangle are those of its transpose, a lower one.
#include "ozr/spblas.h"
#include "platform/core/spblas/solve.h"

namespace ozr_core::spblas {
namespace {

// Rows of the lower triangle. Of a matrix with fewer columns than rows the last ones reach beyond it.
template <class T, class I>
struct skyline_matrix {
  static constexpr bool hot = false;
  static constexpr int64_t base = 0;

  int64_t columns;
  const T* values;
  const I* row_start;

  template <class Visit>
  void for_each(int64_t i, const Visit& visit) const {
    const int64_t end = row_start[i + 1] - row_start[0];
    const int64_t past_diagonal = i + 1;  // where the row ends
    for (int64_t p = row_start[i] - row_start[0]; p < end; ++p) {
      const int64_t j = past_diagonal - (end - p);
      if (j >= 0 && j < columns) visit(j, values[p]);
    }
  }
};

request lower_triangle(bool transposed, bool stored) {
  return read(transposed ? (stored ? "1ttlnf" : "1ttluf") : (stored ? "1ntlnf" : "1ntluf"));
}

// Adds to the output. The vectors are as long as their leading
// dimensions say. Callers add a unit diagonal themselves.
template <class T, class I>
[[gnu::noinline, gnu::noclone]] void skyline_mm(request ask, const I* rows, const I* n, T alpha,
                                                const T* values, const I* row_start, const T* b, const I* ldb,
                                                T* c, const I* ldc) {
  ask.unit = false;
  const skyline_matrix<T, I> matrix{ask.transposed ? *ldc : *ldb, values, row_start};
  multiply_by_columns(product{ask, matrix, *rows, matrix.columns, alpha, b, *ldb, T(1), c, *ldc}, {0, *rows},
                      {0, *n});
}

}  // namespace
}  // namespace ozr_core::spblas

using namespace ozr_core::spblas;

#define OZR_SKYLINE(T, I) const T *values, const I *row_start
#define OZR_DENSE(T, I) const T *b, const I *ldb, T *c, const I *ldc
#define OZR_DEFINE(p, T, w, I)                                                                             \
  OZR_API void ozr_spblas_##w##p##skymmgk(const I* plain, const I*, const I* rows, const I* n,             \
                                          const I* lower, const I* stored, const T* alpha,                 \
                                          OZR_SKYLINE(T, I), OZR_DENSE(T, I)) {                            \
    skyline_mm(lower_triangle(!*plain != !*lower, *stored), rows, n, *alpha, values, row_start, b, ldb, c, \
               ldc);                                                                                       \
  }                                                                                                        \
  OZR_API void ozr_spblas_##w##p##skymmsk(const I*, const I* rows, const I* n, const I* stored,            \
                                          const T* alpha, OZR_SKYLINE(T, I), OZR_DENSE(T, I)) {            \
    skyline_mm(read(*stored ? "1nslnf" : "1nsluf"), rows, n, *alpha, values, row_start, b, ldb, c, ldc);   \
  }                                                                                                        \
  OZR_API void ozr_spblas_##w##p##skymmkk(const I* plain, const I*, const I* rows, const I* n,             \
                                          const I* lower, const T* alpha, OZR_SKYLINE(T, I),               \
                                          OZR_DENSE(T, I)) {                                               \
    const T factor = !*plain != !*lower ? -*alpha : *alpha;                                                \
    skyline_mm(read("1nal_f"), rows, n, factor, values, row_start, b, ldb, c, ldc);                        \
  }                                                                                                        \
  OZR_API void ozr_spblas_##w##p##skysvk(const I* plain, const I*, const I* lower, const I* stored,        \
                                         const I* m, OZR_SKYLINE(T, I), T* y) {                            \
    const skyline_matrix<T, I> matrix{*m, values, row_start};                                              \
    solve_vector(triangular_system{lower_triangle(!*plain != !*lower, *stored), matrix, *m, y, 1});        \
  }

extern "C" {
OZR_FOR_ALL_WIDTHS(OZR_DEFINE)
}
