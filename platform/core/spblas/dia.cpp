// Products and solves with matrices stored by diagonals: values[i + d ld] is A(i, i + distances[d]). Products
// add to an output that beta is applied to, and solves find alpha applied.
#include "common/spblas/spblas_kernels.def"
#include "ozr/spblas.h"
#include "platform/core/spblas/solve.h"

namespace ozr_core::spblas {
namespace {

// The rows of A, or of its transpose: diagonals serve both alike.
template <class T, class I>
struct dia_matrix {
  static constexpr bool hot = false;
  static constexpr int64_t base = 0;

  bool transposed;
  int64_t columns;
  const T* values;
  int64_t ld;
  const I* distances;
  range diagonals;

  template <class Visit>
  void for_each(int64_t i, const Visit& visit) const {
    for (int64_t d = diagonals.begin; d < diagonals.end; ++d) {
      const int64_t j = transposed ? i - distances[d] : i + distances[d];
      if (j >= 0 && j < columns) visit(j, values[(transposed ? j : i) + d * ld]);
    }
  }
};

// Turns a request for the transpose into one for the plain matrix whose rows are the columns of A.
request without_transposition(request ask) {
  if (!ask.transposed) return ask;
  ask.transposed = false;
  const bool lower = ask.lower;
  ask.lower = ask.upper;
  ask.upper = lower;
  return ask;
}

template <class T, class I>
[[gnu::noinline, gnu::noclone]] void dia_mm(request ask, range rows, range columns, const I* m, const I* k,
                                            const T* alpha, const T* values, const I* ld, const I* distances,
                                            const I* diagonals, const T* b, const I* ldb, T* c,
                                            const I* ldc) {
  const dia_matrix<T, I> matrix{ask.transposed, *k, values, *ld, distances, {0, *diagonals}};
  multiply_by_columns(product{without_transposition(ask), matrix, *m, *k, *alpha, b, *ldb, T(1), c, *ldc},
                      rows, columns);
}

template <class T, class I>
[[gnu::noinline, gnu::noclone]] void dia_sm(request ask, range columns, range diagonals, const I* m,
                                            const T* values, const I* ld, const I* distances, T* c,
                                            const I* ldc) {
  const dia_matrix<T, I> matrix{ask.transposed, *m, values, *ld, distances, diagonals};
  solve_by_columns(triangular_system{without_transposition(ask), matrix, *m, c, *ldc}, columns);
}

// Which diagonals a triangular solve needs to look at: from
// the first to the last one in the triangle, counted from 1.
template <class I>
void find_diagonals(bool lower, bool unit, const I* distances, const I* diagonals, I* first, I* last) {
  *first = 1;
  *last = 0;
  for (I d = 1; d <= *diagonals; ++d) {
    const I distance = distances[d - 1];
    const bool counts = distance == 0 ? !unit : (distance < 0) == lower;
    if (!counts) continue;
    if (*last == 0) *first = d;
    *last = d;
  }
}

}  // namespace
}  // namespace ozr_core::spblas

using namespace ozr_core::spblas;

#define OZR_MV(letters, p, T, w, I)                                                                        \
  OZR_API void ozr_spblas_##w##p##dia##letters##__mvout_par(                                               \
      const I* first, const I* last, const I* m, const I* k, const T* alpha, const T* values, const I* ld, \
      const I* distances, const I* diagonals, const T* x, T* y) {                                          \
    const I one = 1;                                                                                       \
    dia_mm(read(#letters), {*first - 1, *last}, {0, 1}, m, k, alpha, values, ld, distances, diagonals, x,  \
           &one, y, &one);                                                                                 \
  }
#define OZR_MM(letters, p, T, w, I)                                                                        \
  OZR_API void ozr_spblas_##w##p##dia##letters##__mmout_par(                                               \
      const I* first, const I* last, const I* m, const I* k, const T* alpha, const T* values, const I* ld, \
      const I* distances, const I* diagonals, const T* b, const I* ldb, const T*, T* c, const I* ldc) {    \
    dia_mm(read(#letters), {0, *m}, {*first - 1, *last}, m, k, alpha, values, ld, distances, diagonals, b, \
           ldb, c, ldc);                                                                                   \
  }

// Of the four bounds the first two tell the diagonals that count.
#define OZR_BOUNDS(I) const I *first_diagonal, const I *last_diagonal, const I *, const I *
#define OZR_SV(letters, p, T, w, I)                                                                    \
  OZR_API void ozr_spblas_##w##p##dia##letters##__svout_seq(const I* m, const T* values, const I* ld,  \
                                                            const I* distances, T* y, OZR_BOUNDS(I)) { \
    const I one = 1;                                                                                   \
    dia_sm(read(#letters), {0, 1}, {*first_diagonal - 1, *last_diagonal}, m, values, ld, distances, y, \
           &one);                                                                                      \
  }
#define OZR_SM(letters, p, T, w, I)                                                                          \
  OZR_API void ozr_spblas_##w##p##dia##letters##__smout_par(                                                 \
      const I* first, const I* last, const I* m, const T* values, const I* ld, const I* distances, const I*, \
      T* c, const I* ldc, OZR_BOUNDS(I)) {                                                                   \
    dia_sm(read(#letters), {*first - 1, *last}, {*first_diagonal - 1, *last_diagonal}, m, values, ld,        \
           distances, c, ldc);                                                                               \
  }
#define OZR_DIAGONAL(letters, p, T, w, I)                                                                   \
  OZR_API void ozr_spblas_##w##p##dia##letters##__svout_seq(const I* m, const T* values, const I* ld,       \
                                                            const I* distances, const I* diagonals, T* y) { \
    const I one = 1;                                                                                        \
    dia_sm(read(#letters), {0, 1}, {0, *diagonals}, m, values, ld, distances, y, &one);                     \
  }                                                                                                         \
  OZR_API void ozr_spblas_##w##p##dia##letters##__smout_seq(const I* m, const I* n, const T* values,        \
                                                            const I* ld, const I* distances,                \
                                                            const I* diagonals, T* c, const I* ldc) {       \
    dia_sm(read(#letters), {0, *n}, {0, *diagonals}, m, values, ld, distances, c, ldc);                     \
  }

#define OZR_DEFINE(p, T, w, I)       \
  OZR_DIA_MV_PAR(OZR_MV, p, T, w, I) \
  OZR_DIA_MM_PAR(OZR_MM, p, T, w, I) \
  OZR_DIA_SV_SEQ(OZR_SV, p, T, w, I) \
  OZR_DIA_SM_PAR(OZR_SM, p, T, w, I) OZR_DIA_DIAGONAL_SEQ(OZR_DIAGONAL, p, T, w, I)

#define OZR_FIND(w, I, triangle, lower, diagonal, unit)                                                   \
  OZR_API void ozr_spblas_##w##find_diag_par_##triangle##diagonal(const I* distances, const I* diagonals, \
                                                                  I* first, I* last, I*, I*, I*) {        \
    find_diagonals(lower, unit, distances, diagonals, first, last);                                       \
  }
#define OZR_FIND_ALL(w, I)          \
  OZR_FIND(w, I, l, true, n, false) \
  OZR_FIND(w, I, l, true, u, true) OZR_FIND(w, I, u, false, n, false) OZR_FIND(w, I, u, false, u, true)

extern "C" {
OZR_FOR_ALL_WIDTHS(OZR_DEFINE)
OZR_FIND_ALL(, int64_t)
OZR_FIND_ALL(lp64_, int32_t)
}
