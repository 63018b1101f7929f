// Products of CSR and CSC matrices. A type that no letter names leaves the output as it is, even for beta 0.
//
// With the matrix stored by rows and its transpose by columns the same arrays serve: a CSC routine hands them to the
// CSR one.
#include "ozr/spblas.h"
#include "src/spblas/csr.h"
#include "src/spblas/run.h"

namespace ozr::spblas {
namespace {

// Kernels multiply by a diagonal matrix as it is. They get its square part, and the rest of the output only
// needs beta.
template <class T, class I>
void multiply(operation op, const matrix_case& of, sparse::csr_product<T, I> p) {
  if (!of.is_known) return;
  // A reference to p.a, so new values for rows and columns below reach the kernel. The names bind
  // by position and must match the members of the matrix.
  auto& [rows, columns, base, values, index, start, end] = p.a;
  // Transposed, a matrix of 3 by 5 gives 5 lines of output, but its diagonal reaches only 3. The
  // last 2 are scaled here, and the kernel then sees a 3 by 3 matrix and applies beta to the first
  // 3. So beta counts once for every line.
  if (of.type == matrix_type::diagonal && transposes(op)) {
    // Line `rows` of the output, the first past the diagonal: a whole leading dimension per line
    // by rows, one element by columns. It has to be found before rows is reduced.
    T* const rest = p.out + rows * (p.by_rows ? p.ld_out : 1);
    scale(matrix_lines(rest, columns - rows, p.columns, p.ld_out, p.by_rows), p.beta);
    rows = columns = std::min(rows, columns);
    // A square diagonal matrix has the shape of its transpose, so the operation is restated for
    // the transpose. read below must get this one, not the caller's.
    op = on_transpose(op);
  }
  p.how = read(op, of);
  run(p, p.columns);
}

}  // namespace

// Beta goes to the kernel as it is, with no scaling first as in the COO products. The fields that
// aren't named, such as the order of storage, keep their defaults.
template <class T, class I>
void csr_mv(operation op, I m, I k, T alpha, matrix_case of, const T* values, const I* columns,
            const I* start, const I* end, const T* x, T beta, T* y) {
  multiply<T, I>(op, of,
                 {.a = {m, k, !of.zero_based, values, columns, start, end},
                  .alpha = alpha,
                  .in = x,
                  .beta = beta,
                  .out = y});
}

// The base of the indices also decides how B and C are stored: by rows if it is 0, else by
// columns.
template <class T, class I>
void csr_mm(operation op, I m, I n, I k, T alpha, matrix_case of, const T* values, const I* columns,
            const I* start, const I* end, const T* b, I ldb, T beta, T* c, I ldc) {
  multiply<T, I>(op, of,
                 {.a = {m, k, !of.zero_based, values, columns, start, end},
                  .by_rows = of.zero_based,
                  .columns = n,
                  .alpha = alpha,
                  .in = b,
                  .ld_in = ldb,
                  .beta = beta,
                  .out = c,
                  .ld_out = ldc});
}

namespace {

// The columns of A are the rows of its transpose. A 2 by 3 matrix with 3 column starts is read as
// 3 rows of a 3 by 2 matrix, so m and k change places, and y := A x becomes a transposed product.
template <class T, class I>
void csc_mv(operation op, I m, I k, T alpha, matrix_case of, const T* values, const I* rows, const I* start,
            const I* end, const T* x, T beta, T* y) {
  // The description turns along with the operation, since a lower triangle stored by columns is an
  // upper one when read by rows. Turning just one of the two would give a different product.
  csr_mv(on_transpose(op), k, m, alpha, on_transpose(of), values, rows, start, end, x, beta, y);
}

// As in csc_mv, m and k change places. n stays, because B and C are dense and aren't transposed.
template <class T, class I>
void csc_mm(operation op, I m, I n, I k, T alpha, matrix_case of, const T* values, const I* rows,
            const I* start, const I* end, const T* b, I ldb, T beta, T* c, I ldc) {
  csr_mm(on_transpose(op), k, n, m, alpha, on_transpose(of), values, rows, start, end, b, ldb, beta, c, ldc);
}

}  // namespace
}  // namespace ozr::spblas

using namespace ozr::spblas;

// `format` is pasted into the exported name and into the template called, so csr and csc share
// this text. Both parse with the table for CSR; csc_mv and csc_mm turn the result afterwards.
#define OZR_EXPORT(p, T, w, I, format)                                                                      \
  void ozr_spblas_##w##ozr_##p##format##mv(const char* trans, const I* m, const I* k, const T* alpha,       \
                                           const char* descr, const T* values, const I* indices,            \
                                           const I* start, const I* end, const T* x, const T* beta, T* y) { \
    format##_mv(parse_operation(csr_products, descr, *trans), *m, *k, *alpha,                               \
                parse_matrix(csr_products, descr), values, indices, start, end, x, *beta, y);               \
  }                                                                                                         \
  void ozr_spblas_##w##ozr_##p##format##mm(const char* trans, const I* m, const I* n, const I* k,           \
                                           const T* alpha, const char* descr, const T* values,              \
                                           const I* indices, const I* start, const I* end, const T* b,      \
                                           const I* ldb, const T* beta, T* c, const I* ldc) {               \
    format##_mm(parse_operation(csr_products, descr, *trans), *m, *n, *k, *alpha,                           \
                parse_matrix(csr_products, descr), values, indices, start, end, b, *ldb, *beta, c, *ldc);   \
  }

// The simple routines are products of square matrices whose descriptor follows from the name.
#define OZR_EXPORT_SIMPLE(p, T, w, I, name, base)                                                     \
  void ozr_spblas_##w##ozr_##name##p##csrgemv(const char* trans, const I* m, const T* a, const I* ia, \
                                              const I* ja, const T* x, T* y) {                        \
    const char descr[] = {'G', ' ', ' ', base};                                                       \
    const T one = 1, zero = 0;                                                                        \
    ozr_spblas_##w##ozr_##p##csrmv(trans, m, m, &one, descr, a, ja, ia, ia + 1, x, &zero, y);         \
  }                                                                                                   \
  void ozr_spblas_##w##ozr_##name##p##csrsymv(const char* uplo, const I* m, const T* a, const I* ia,  \
                                              const I* ja, const T* x, T* y) {                        \
    const char descr[] = {'S', *uplo, 'N', base};                                                     \
    const T one = 1, zero = 0;                                                                        \
    ozr_spblas_##w##ozr_##p##csrmv("N", m, m, &one, descr, a, ja, ia, ia + 1, x, &zero, y);           \
  }
// Instantiates the two templates that the header declares; the csc ones are local and are
// instantiated by use. The simple routines exist for CSR alone, once for each base of the indices.
#define OZR_EXPORTS(p, T, w, I)                 \
  template decltype(csr_mv<T, I>) csr_mv<T, I>; \
  template decltype(csr_mm<T, I>) csr_mm<T, I>; \
  OZR_EXPORT(p, T, w, I, csr)                   \
  OZR_EXPORT(p, T, w, I, csc)                   \
  OZR_EXPORT_SIMPLE(p, T, w, I, , 'F') OZR_EXPORT_SIMPLE(p, T, w, I, cspblas_, 'C')
OZR_FOR_ALL_WIDTHS(OZR_EXPORTS)
