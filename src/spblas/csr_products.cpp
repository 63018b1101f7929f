// Products of CSR and CSC matrices: one kernel does everything, beta included. A type that no letter names
// leaves the output as it is, even for beta 0.
#include "ozr/spblas.h"
#include "src/spblas/csr.h"
#include "src/spblas/dense_lines.h"

namespace ozr::spblas {
namespace {

// Kernels never transpose a diagonal matrix, and so would give the output the wrong length when A isn't
// square. They get the square part of it; the rest of the output only needs beta.
template <class T, class I>
void keep_square_part(operation op, const matrix_case& of, I& m, I& k, const dense_lines<T>& rest, T beta) {
  if (of.type != structure::diagonal || !transposes(op)) return;
  scale(rest, beta);
  m = k = std::min(m, k);
}

}  // namespace

template <class T, class I>
void csr_mv(operation op, I m, I k, T alpha, matrix_case of, const T* values, const I* columns,
            const I* start, const I* end, const T* x, T beta, T* y) {
  if (!of.is_known) return;
  keep_square_part(op, of, m, k, vector_lines(y + m, k - m), beta);
  const auto [code, factor] = call_for(op, of, alpha);
  core::csr_mv_kernel<T, I>(code)(&m, &k, &factor, values, columns, start, end, x, y, &beta);
}

template <class T, class I>
void csc_mv(operation op, I m, I k, T alpha, matrix_case of, const T* values, const I* rows, const I* start,
            const I* end, const T* x, T beta, T* y) {
  csr_mv(on_transpose(op), k, m, alpha, on_transpose(of), values, rows, start, end, x, beta, y);
}

template <class T, class I>
void csr_mm(operation op, I m, I n, I k, T alpha, matrix_case of, const T* values, const I* columns,
            const I* start, const I* end, const T* b, I ldb, T beta, T* c, I ldc) {
  if (!of.is_known) return;
  T* rest = c + std::int64_t{m} * (of.zero_based ? ldc : 1);
  keep_square_part(op, of, m, k, matrix_lines(rest, k - m, n, ldc, of.zero_based), beta);
  const auto [code, factor] = call_for(op, of, alpha);
  core::csr_mm_kernel<T, I>(code)(&m, &n, &k, &factor, values, columns, start, end, b, &ldb, c, &ldc, &beta);
}

template <class T, class I>
void csc_mm(operation op, I m, I n, I k, T alpha, matrix_case of, const T* values, const I* rows,
            const I* start, const I* end, const T* b, I ldb, T beta, T* c, I ldc) {
  csr_mm(on_transpose(op), k, n, m, alpha, on_transpose(of), values, rows, start, end, b, ldb, beta, c, ldc);
}

}  // namespace ozr::spblas

using namespace ozr::spblas;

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
  }                                                                                                         \
  template decltype(format##_mv<T, I>) format##_mv<T, I>;                                                   \
  template decltype(format##_mm<T, I>) format##_mm<T, I>;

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
#define OZR_EXPORTS(p, T, w, I) \
  OZR_EXPORT(p, T, w, I, csr)   \
  OZR_EXPORT(p, T, w, I, csc)   \
  OZR_EXPORT_SIMPLE(p, T, w, I, , 'F') OZR_EXPORT_SIMPLE(p, T, w, I, cspblas_, 'C')
OZR_FOR_ALL_WIDTHS(OZR_EXPORTS)
