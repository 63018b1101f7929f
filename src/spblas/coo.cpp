// Products and solves with COO matrices. There are no kernels for a transposed matrix: it is the same list of
// entries, with rows and columns exchanged.
#include "src/spblas/coo.h"

#include "common/core/spblas.h"
#include "common/workspace.h"
#include "ozr/spblas.h"
#include "src/spblas/dense_lines.h"

namespace ozr::spblas {
namespace {

// op(A) as a kernel gets it.
template <class T, class I>
struct coo_view {
  kernel_code code;
  T alpha;
  I rows, columns;
  const I* row_index;
  const I* column_index;
};

template <class T, class I>
coo_view<T, I> view(operation op, I m, I k, T alpha, const matrix_case& of, const I* rows, const I* columns) {
  auto [code, factor] = call_for(op, of, alpha);
  if (transposes(op)) std::swap(m, k);
  if (transposes(code.op)) {
    code.op = on_transpose(code.op);
    code.lower = !code.lower;
    std::swap(rows, columns);
  }
  return {code, factor, m, k, rows, columns};
}

// Both buffers of the product below stay in the fastest cache.
constexpr std::int64_t buffer_bytes = 65536;

// C := alpha op(A) B + beta C for a general matrix with indices from 1. Entries scatter over the columns of B
// and C; where these are small and the entries many, it pays to turn both into rows first. False when it
// doesn't, or when memory is refused.
template <class T, class I>
bool multiply_buffered(const coo_view<T, I>& a, I n, const T* values, I nnz, const T* b, I ldb, T beta, T* c,
                       I ldc) {
  const std::int64_t longest = std::max(a.rows, a.columns);
  constexpr std::int64_t most = buffer_bytes / sizeof(T);
  if (n <= 1 || n >= most || longest >= most || n * longest >= most || 3 * longest >= nnz) return false;
  const workspace<T> t1(n * longest, 128), t2(n * longest, 128);
  if (!t1 || !t2) return false;
  std::fill(t2.begin(), t2.end(), T(0));
  const I first = 1;
  core::coo<T, I>::multiply_buffered(&first, &n, &a.rows, &a.columns, &a.alpha, values, a.row_index,
                                     a.column_index, &nnz, b, &ldb, c, &ldc, t1.data(), t2.data());
  const dense_lines<T> out = matrix_lines(c, a.rows, n, ldc, false);
  scale(out, beta);
  add_scaled(out, T(1), matrix_lines<const T>(t1.data(), a.rows, n, longest, false));
  return true;
}

}  // namespace

template <class T, class I>
void coo_mv(operation op, I m, I k, T alpha, matrix_case of, const T* values, const I* rows, const I* columns,
            I nnz, const T* x, T beta, T* y) {
  const auto a = view(op, m, k, alpha, of, rows, columns);
  scale(vector_lines(y, a.rows), beta);
  if (!of.is_known) return;
  core::coo_mv_kernel<T, I>(a.code)(&a.rows, &a.columns, &a.alpha, values, a.row_index, a.column_index, &nnz,
                                    x, y);
}

template <class T, class I>
void coo_mm(operation op, I m, I n, I k, T alpha, matrix_case of, const T* values, const I* rows,
            const I* columns, I nnz, const T* b, I ldb, T beta, T* c, I ldc) {
  if (!of.is_known) return;
  const auto a = view(op, m, k, alpha, of, rows, columns);
  const bool may_buffer = of.type == structure::general && !of.zero_based && a.code.op == operation::plain;
  if (may_buffer && multiply_buffered(a, n, values, nnz, b, ldb, beta, c, ldc)) return;
  core::coo_mm_kernel<T, I>(a.code)(&n, &a.rows, &a.columns, &a.alpha, values, a.row_index, a.column_index,
                                    &nnz, b, &ldb, c, &ldc, &beta);
}

template <class T, class I>
void coo_sv(operation op, I m, T alpha, matrix_case of, const T* values, const I* rows, const I* columns,
            I nnz, const T* x, T* y) {
  load_scaled(vector_lines(y, m), alpha, vector_lines(x, m));
  if (of.is_identity()) return;
  const auto a = view(op, m, m, alpha, of, rows, columns);
  core::coo_sv_kernel<T, I>(a.code)(&m, &m, &alpha, values, a.row_index, a.column_index, &nnz, x, y);
}

template <class T, class I>
void coo_sm(operation op, I m, I n, T alpha, matrix_case of, const T* values, const I* rows, const I* columns,
            I nnz, const T* b, I ldb, T* c, I ldc) {
  load_scaled(matrix_lines(c, m, n, ldc, of.zero_based), alpha, matrix_lines(b, m, n, ldb, of.zero_based));
  if (of.is_identity()) return;
  const auto a = view(op, m, m, alpha, of, rows, columns);
  core::coo_sm_kernel<T, I>(a.code)(&n, &m, &m, &alpha, values, a.row_index, a.column_index, &nnz, c, &ldc);
}

}  // namespace ozr::spblas

using namespace ozr::spblas;

#define OZR_COO(T, I) const T *values, const I *rowind, const I *colind, const I *nnz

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
#define OZR_EXPORTS(p, T, w, I) \
  OZR_EXPORT(p, T, w, I)        \
  OZR_EXPORT_SIMPLE(p, T, w, I, , 'F') OZR_EXPORT_SIMPLE(p, T, w, I, cspblas_, 'C')
OZR_FOR_ALL_WIDTHS(OZR_EXPORTS)
