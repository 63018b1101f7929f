// Products and solves with skyline matrices. The first pointer tells the index base, and nothing is
// ever conjugated.
#include "ozr/spblas.h"
#include "src/spblas/run.h"

namespace ozr::spblas {
namespace {

template <class T, class I>
T diagonal(const sparse::skyline<T, I>& a, std::int64_t i) {
  // A line ends with its diagonal element, just before the next line starts, so no line may be
  // empty. Subtracting start[0] removes the index base: for i = 1, pointers 1, 2, 4 and 0, 1, 3
  // both give values[2].
  return a.values[a.start[i + 1] - a.start[0] - 1];
}

// Computes c := alpha op(A) b + beta c. A stored diagonal is multiplied here, a unit one becomes
// an addition of alpha b in run, and the rest goes to the kernel. Letter 'G' isn't among the types
// of skyline_products, so it counts as the identity, too.
template <class T, class I>
void skyline_mm(operation op, const sparse::skyline<T, I>& a, I n, T alpha, matrix_case of, const T* b, I ldb,
                T beta, T* c, I ldc) {
  // With a size of 0, c keeps its contents: not even beta is applied.
  if (a.rows == 0 || a.columns == 0 || n == 0) return;
  // The letter rules for skyline products turn 'C' into a plain transpose, so the operation is
  // either plain or transposed here.
  scale(matrix_lines(c, op == operation::plain ? a.rows : a.columns, n, ldc, false), beta);
  if (alpha == T(0)) return;
  if (of.type == matrix_type::diagonal && !of.unit) {
    // The operation plays no part, as a diagonal is its own transpose. A 3 by 2 matrix has two
    // such elements, so the third row of a plain product keeps beta c.
    for (std::int64_t j = 0; j < n; ++j)
      for (std::int64_t i = 0; i < std::min(a.rows, a.columns); ++i)
        c[i + j * ldc] += times(diagonal(a, i) * alpha, b[i + j * ldb]);
    return;
  }
  // The mirrored triangle is to be used as stored, without conjugation.
  if (of.type == matrix_type::hermitian) of.type = matrix_type::symmetric;
  run(sparse::skyline_product<T, I>{.a = a,
                                    .how = read(op, of),
                                    .columns = n,
                                    .alpha = alpha,
                                    .in = b,
                                    .ld_in = ldb,
                                    .beta = T(1),
                                    .out = c,
                                    .ld_out = ldc},
      n);
}

// Several real right-hand sides are multiplied by reciprocals,
// which may differ in the last bit from a division.
template <class T, class I>
void skyline_sm(operation op, const sparse::skyline<T, I>& a, I n, T alpha, matrix_case of, const T* b, I ldb,
                T* c, I ldc, bool by_reciprocals) {
  if (a.rows == 0 || n == 0) return;
  const dense_lines<T> out = matrix_lines(c, a.rows, n, ldc, false);
  // Neither the matrix nor b is read for alpha 0, so c becomes 0 even where a diagonal element is
  // 0 and a division would give NaN.
  if (alpha == T(0)) return scale(out, alpha);
  load_scaled(out, alpha, matrix_lines(b, a.rows, n, ldb, false));
  // Type letters other than 'D' mean a triangle. A unit diagonal also leaves here, with c at alpha
  // b, so the loop below only meets stored diagonals.
  if (of.type != matrix_type::diagonal || of.unit)
    return run(sparse::skyline_solve<T, I>{a, read(op, of), false, c, ldc}, n);
  for (std::int64_t j = 0; j < n; ++j) {
    T* const column = out.line(j);
    // The reciprocal is rounded before it is multiplied: in double, 49 over 49 is 1 by division
    // but 0.9999999999999999 this way.
    for (std::int64_t i = 0; i < a.rows; ++i)
      column[i] = by_reciprocals ? T(1) / diagonal(a, i) * column[i] : column[i] / diagonal(a, i);
  }
}

}  // namespace
}  // namespace ozr::spblas

using namespace ozr::spblas;

#define OZR_SKYLINE(T, I) const T *values, const I *start
// skymv forwards to skymm, but skysv can't forward to skysm without changing results: skysm asks
// for reciprocals even when n is 1, while skysv divides for real types.
#define OZR_EXPORTS(p, T, w, I)                                                                              \
  void ozr_spblas_##w##ozr_##p##skymm(const char* trans, const I* m, const I* n, const I* k, const T* alpha, \
                                      const char* descr, OZR_SKYLINE(T, I), const T* b, const I* ldb,        \
                                      const T* beta, T* c, const I* ldc) {                                   \
    skyline_mm(parse_operation(skyline_products, descr, *trans), {*m, *k, values, start}, *n, *alpha,        \
               parse_matrix(skyline_products, descr), b, *ldb, *beta, c, *ldc);                              \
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
    skyline_sm(parse_operation(skyline_solves, descr, *trans), {*m, *m, values, start}, *n, *alpha,          \
               parse_matrix(skyline_solves, descr), b, *ldb, c, *ldc, true);                                 \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##skysv(const char* trans, const I* m, const T* alpha, const char* descr,      \
                                      OZR_SKYLINE(T, I), const T* x, T* y) {                                 \
    skyline_sm(parse_operation(skyline_solves, descr, *trans), {*m, *m, values, start}, I(1), *alpha,        \
               parse_matrix(skyline_solves, descr), x, *m, y, *m, ozr::is_complex<T>);                       \
  }
OZR_FOR_ALL_WIDTHS(OZR_EXPORTS)
