// Products and solves with COO matrices. Kernels add to an output that beta has been applied to.
#include "src/spblas/coo.h"

#include "ozr/spblas.h"
#include "src/spblas/run.h"

namespace ozr::spblas {

// Scales y, then lets the kernel add alpha op(A) x to it. The entries carry their own row and
// column, so there are no row pointers to adjust and only the base of the indices is passed on.
template <class T, class I>
void coo_mv(operation op, I m, I k, T alpha, matrix_case of, const T* values, const I* rows, const I* columns,
            I nnz, const T* x, T beta, T* y) {
  // This comes before the test of the type, so beta is applied to y even when no letter names the
  // type. In coo_mm the test comes first and C stays as it was. Swapping the lines in either one
  // changes what callers get for such a descriptor.
  scale(vector_lines(y, transposes(op) ? k : m), beta);
  if (!of.is_known) return;
  // The kernel's beta is 1 because y already has its own. The last argument is the number of
  // columns, one for a vector.
  run(sparse::entry_product<T, I>{.a = {m, k, !of.zero_based, values, rows, columns, nnz},
                                  .how = read(op, of),
                                  .alpha = alpha,
                                  .in = x,
                                  .beta = T(1),
                                  .out = y},
      1);
}

// The same steps for n columns at once. Indices that count from 0 mean that B and C lie by rows,
// others that they lie by columns.
template <class T, class I>
void coo_mm(operation op, I m, I n, I k, T alpha, matrix_case of, const T* values, const I* rows,
            const I* columns, I nnz, const T* b, I ldb, T beta, T* c, I ldc) {
  // With a type that isn't known, nothing is written, and beta isn't applied.
  if (!of.is_known) return;
  // C has k rows if the operation transposes, else m. Scaling all of them first also covers rows
  // that no entry reaches: the kernel only adds, so these end as beta times what they were.
  scale(matrix_lines(c, transposes(op) ? k : m, n, ldc, of.zero_based), beta);
  run(sparse::entry_product<T, I>{.a = {m, k, !of.zero_based, values, rows, columns, nnz},
                                  .how = read(op, of),
                                  .by_rows = of.zero_based,
                                  .columns = n,
                                  .alpha = alpha,
                                  .in = b,
                                  .ld_in = ldb,
                                  .beta = T(1),
                                  .out = c,
                                  .ld_out = ldc},
      n);
}

// A vector is a matrix with one column, and with a leading dimension of 1 it is contiguous in
// either order: element i lies at i * 1 + 0 by rows and at i + 0 * 1 by columns. So the base,
// which picks the order in coo_sm, makes no difference to x and y.
template <class T, class I>
void coo_sv(operation op, I m, T alpha, matrix_case of, const T* values, const I* rows, const I* columns,
            I nnz, const T* x, T* y) {
  coo_sm(op, m, I(1), alpha, of, values, rows, columns, nnz, x, I(1), y, I(1));
}

// Solves in place in C. A is square, so m serves as both of its sizes and as the number of rows of
// B and C, whatever the operation.
template <class T, class I>
void coo_sm(operation op, I m, I n, T alpha, matrix_case of, const T* values, const I* rows, const I* columns,
            I nnz, const T* b, I ldb, T* c, I ldc) {
  // The solve reads its right-hand sides from C, so alpha times B must be there first. B isn't
  // used after this.
  load_scaled(matrix_lines(c, m, n, ldc, of.zero_based), alpha, matrix_lines(b, m, n, ldb, of.zero_based));
  // These fields are set by position: matrix, kernel choice, order of storage, output, leading
  // dimension. A change to the order of members in entry_solve has to be followed here.
  run(
      sparse::entry_solve<T, I>{
          {m, m, !of.zero_based, values, rows, columns, nnz}, read(op, of), of.zero_based, c, ldc},
      n);
}

}  // namespace ozr::spblas

using namespace ozr::spblas;

// The entry lists and their length, in the order in which every routine below takes them. The
// simple routines hand nnz on as the pointer it is; the others read it.
#define OZR_COO(T, I) const T *values, const I *rowind, const I *colind, const I *nnz

// Turns addresses and letters into values for the templates above. Products and solves are parsed
// with tables of their own, so a descriptor can be read differently in each. All four templates
// are instantiated, since the header offers all four to other sources.
#define OZR_EXPORT(p, T, w, I)                                                                               \
  void ozr_spblas_##w##ozr_##p##coomv(const char* trans, const I* m, const I* k, const T* alpha,             \
                                      const char* descr, OZR_COO(T, I), const T* x, const T* beta, T* y) {   \
    coo_mv(parse_operation(coo_products, descr, *trans), *m, *k, *alpha, parse_matrix(coo_products, descr),  \
           values, rowind, colind, *nnz, x, *beta, y);                                                       \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##coomm(const char* trans, const I* m, const I* n, const I* k, const T* alpha, \
                                      const char* descr, OZR_COO(T, I), const T* b, const I* ldb,            \
                                      const T* beta, T* c, const I* ldc) {                                   \
    coo_mm(parse_operation(coo_products, descr, *trans), *m, *n, *k, *alpha,                                 \
           parse_matrix(coo_products, descr), values, rowind, colind, *nnz, b, *ldb, *beta, c, *ldc);        \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##coosv(const char* trans, const I* m, const T* alpha, const char* descr,      \
                                      OZR_COO(T, I), const T* x, T* y) {                                     \
    coo_sv(parse_operation(coo_solves, descr, *trans), *m, *alpha, parse_matrix(coo_solves, descr), values,  \
           rowind, colind, *nnz, x, y);                                                                      \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##coosm(const char* trans, const I* m, const I* n, const T* alpha,             \
                                      const char* descr, OZR_COO(T, I), const T* b, const I* ldb, T* c,      \
                                      const I* ldc) {                                                        \
    coo_sm(parse_operation(coo_solves, descr, *trans), *m, *n, *alpha, parse_matrix(coo_solves, descr),      \
           values, rowind, colind, *nnz, b, *ldb, c, *ldc);                                                  \
  }                                                                                                          \
  template decltype(coo_mv<T, I>) coo_mv<T, I>;                                                              \
  template decltype(coo_mm<T, I>) coo_mm<T, I>;                                                              \
  template decltype(coo_sv<T, I>) coo_sv<T, I>;                                                              \
  template decltype(coo_sm<T, I>) coo_sm<T, I>;

// The descriptor holds type, triangle, diagonal and base, by position and without a terminating
// null. A symmetric matrix equals its transpose, so symv asks for "N". Alpha and beta are named
// constants because the routines called want addresses. With beta 0 the products replace y.
#define OZR_EXPORT_SIMPLE(p, T, w, I, name, base)                                                       \
  void ozr_spblas_##w##ozr_##name##p##coogemv(const char* trans, const I* m, OZR_COO(T, I), const T* x, \
                                              T* y) {                                                   \
    const char descr[] = {'G', ' ', ' ', base};                                                         \
    const T one = 1, zero = 0;                                                                          \
    ozr_spblas_##w##ozr_##p##coomv(trans, m, m, &one, descr, values, rowind, colind, nnz, x, &zero, y); \
  }                                                                                                     \
  void ozr_spblas_##w##ozr_##name##p##coosymv(const char* uplo, const I* m, OZR_COO(T, I), const T* x,  \
                                              T* y) {                                                   \
    const char descr[] = {'S', *uplo, 'N', base};                                                       \
    const T one = 1, zero = 0;                                                                          \
    ozr_spblas_##w##ozr_##p##coomv("N", m, m, &one, descr, values, rowind, colind, nnz, x, &zero, y);   \
  }                                                                                                     \
  void ozr_spblas_##w##ozr_##name##p##cootrsv(const char* uplo, const char* trans, const char* diag,    \
                                              const I* m, OZR_COO(T, I), const T* x, T* y) {            \
    const char descr[] = {'T', *uplo, *diag, base};                                                     \
    const T one = 1;                                                                                    \
    ozr_spblas_##w##ozr_##p##coosv(trans, m, &one, descr, values, rowind, colind, nnz, x, y);           \
  }
// The prefix is pasted into the name: for a p of d and an empty w, the results are
// ozr_spblas_ozr_dcoogemv, counting from 1, and ozr_spblas_ozr_cspblas_dcoogemv, counting from 0.
// The empty argument before 'F' is the missing prefix.
#define OZR_EXPORTS(p, T, w, I) \
  OZR_EXPORT(p, T, w, I)        \
  OZR_EXPORT_SIMPLE(p, T, w, I, , 'F') OZR_EXPORT_SIMPLE(p, T, w, I, cspblas_, 'C')
// The explicit instantiations are part of each expansion, so a pair of value and index type may
// come up only once.
OZR_FOR_ALL_WIDTHS(OZR_EXPORTS)
