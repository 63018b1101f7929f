// Products and solves with skyline matrices, one column after the other. A
// lower triangle is stored by rows, an upper one by columns, each up to the
// diagonal; the first pointer tells the index base. Nothing is ever conjugated.
#include "common/core/spblas.h"
#include "ozr/spblas.h"
#include "src/spblas/dense_lines.h"
#include "src/spblas/matrix_case.h"

namespace ozr::spblas {
namespace {

template <class T, class I>
struct skyline_matrix {
  const T* values;
  const I* start;

  T diagonal(std::int64_t i) const { return values[start[i + 1] - start[0] - 1]; }
};

// y := y + alpha op(A) x, without a unit diagonal. Kernels are told the lengths of x and y: segments may
// reach beyond a matrix that isn't square.
template <class T, class I>
void add_product(operation op, I m, I k, T alpha, const matrix_case& of, const skyline_matrix<T, I>& a,
                 const T* x, T* y) {
  using kernels = core::skyline<T, I>;
  const I plain = op == operation::plain, lower = of.lower, stored = !of.unit, one = 1;
  const I segments = of.lower ? m : k, x_length = plain ? k : m, y_length = plain ? m : k;
  switch (of.type) {
    case structure::triangular:
      return kernels::triangular(&plain, &one, &segments, &one, &lower, &stored, &alpha, a.values, a.start, x,
                                 &x_length, y, &y_length);
    case structure::antisymmetric:
      return kernels::antisymmetric(&plain, &one, &segments, &one, &lower, &alpha, a.values, a.start, x,
                                    &x_length, y, &y_length);
    case structure::diagonal:
      for (I i = 0; !of.unit && i < std::min(m, k); ++i) y[i] += a.diagonal(i) * alpha * x[i];
      return;
    default:  // Hermitian ones are taken for symmetric
      return kernels::symmetric(&one, &segments, &one, &stored, &alpha, a.values, a.start, x, &x_length, y,
                                &y_length);
  }
}

template <class T, class I>
void skyline_mm(operation op, I m, I n, I k, T alpha, matrix_case of, const skyline_matrix<T, I>& a,
                const T* b, I ldb, T beta, T* c, I ldc) {
  if (m == 0 || k == 0 || n == 0) return;
  scale(matrix_lines(c, op == operation::plain ? m : k, n, ldc, false), beta);
  if (alpha == T(0)) return;
  for (std::int64_t j = 0; j < n; ++j) add_product(op, m, k, alpha, of, a, b + j * ldb, c + j * ldc);
  const I ones = of.has_ones() ? std::min(m, k) : 0;
  add_scaled(matrix_lines(c, ones, n, ldc, false), alpha, matrix_lines(b, ones, n, ldb, false));
}

// Several real right-hand sides are multiplied by reciprocals,
// which may differ in the last bit from a division.
template <class T, class I>
void skyline_sm(operation op, I m, I n, T alpha, matrix_case of, const skyline_matrix<T, I>& a, const T* b,
                I ldb, T* c, I ldc, bool by_reciprocals) {
  if (m == 0 || n == 0) return;
  const dense_lines<T> out = matrix_lines(c, m, n, ldc, false);
  if (alpha == T(0)) return scale(out, alpha);
  load_scaled(out, alpha, matrix_lines(b, m, n, ldb, false));
  const I plain = op == operation::plain, lower = of.lower, stored = !of.unit, one = 1;
  for (std::int64_t j = 0; j < n && !of.is_identity(); ++j) {
    T* column = out.line(j);
    if (of.type != structure::diagonal) {
      core::skyline<T, I>::solve(&plain, &one, &lower, &stored, &m, a.values, a.start, column);
    } else {
      for (I i = 0; i < m; ++i)
        column[i] = by_reciprocals ? T(1) / a.diagonal(i) * column[i] : column[i] / a.diagonal(i);
    }
  }
}

}  // namespace
}  // namespace ozr::spblas

using namespace ozr::spblas;

#define OZR_SKYLINE(T, I) const T *values, const I *start
#define OZR_EXPORTS(p, T, w, I)                                                                              \
  void ozr_spblas_##w##ozr_##p##skymm(const char* trans, const I* m, const I* n, const I* k, const T* alpha, \
                                      const char* descr, OZR_SKYLINE(T, I), const T* b, const I* ldb,        \
                                      const T* beta, T* c, const I* ldc) {                                   \
    skyline_mm(parse_operation(skyline_products, descr, *trans), *m, *n, *k, *alpha,                         \
               parse_matrix(skyline_products, descr), skyline_matrix<T, I>{values, start}, b, *ldb, *beta,   \
               c, *ldc);                                                                                     \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##skymv(const char* trans, const I* m, const I* k, const T* alpha,             \
                                      const char* descr, OZR_SKYLINE(T, I), const T* x, const T* beta,       \
                                      T* y) {                                                                \
    const I one = 1;                                                                                         \
    ozr_spblas_##w##ozr_##p##skymm(trans, m, &one, k, alpha, descr, values, start, x, &one, beta, y, &one);  \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##skysm(const char* trans, const I* m, const I* n, const T* alpha,             \
                                      const char* descr, OZR_SKYLINE(T, I), const T* b, const I* ldb, T* c,  \
                                      const I* ldc) {                                                        \
    skyline_sm(parse_operation(skyline_solves, descr, *trans), *m, *n, *alpha,                               \
               parse_matrix(skyline_solves, descr), skyline_matrix<T, I>{values, start}, b, *ldb, c, *ldc,   \
               true);                                                                                        \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##skysv(const char* trans, const I* m, const T* alpha, const char* descr,      \
                                      OZR_SKYLINE(T, I), const T* x, T* y) {                                 \
    skyline_sm(parse_operation(skyline_solves, descr, *trans), *m, I(1), *alpha,                             \
               parse_matrix(skyline_solves, descr), skyline_matrix<T, I>{values, start}, x, *m, y, *m,       \
               ozr::is_complex<T>);                                                                          \
  }
OZR_FOR_ALL_WIDTHS(OZR_EXPORTS)
