// Products and solves with BSR matrices. Kernels add to an output that beta is applied to; only general
// products with a vector apply it themselves. Where dense matrices are stored by columns, all but general
// kernels take one at a time.
#include "src/spblas/bsr.h"

#include "common/core/spblas.h"
#include "ozr/spblas.h"
#include "src/spblas/dense_lines.h"

namespace ozr::spblas {
namespace {

template <class T, class I>
struct bsr_matrix {
  I m, lb;
  const T* values;
  const I* columns;
  const I* start;
  const I* end;

  // Blocks count from the first row's start.
  bsr_matrix rows_from(I row) const {
    const std::int64_t skipped = start[row] - start[0];
    return {m - row, lb, values + skipped * lb * lb, columns + skipped, start + row, end + row};
  }
};

// C := C + alpha op(A) B, without a unit diagonal that is symmetric or Hermitian
template <class T, class I>
void add_by_kernel(operation op, const matrix_case& of, T alpha, const bsr_matrix<T, I>& a, I n, const T* b,
                   I ldb, T* c, I ldc) {
  using kernels = core::bsr<T, I>;
  const auto [code, factor] = call_for(op, of, alpha);
  const I plain = code.op == operation::plain, transposed = code.op == operation::transposed;
  const I conjugated = conjugates(code.op) ? 2 : 0, selector = conjugated ? conjugated : plain;
  const I lower = of.lower, stored = !of.unit, same_base = 0;
  const auto multiply = [&](auto* const* kernel, auto... flags) {
    kernel[of.zero_based](flags..., &a.m, &n, &a.lb, &factor, a.values, a.columns, a.start, a.end, b, &ldb, c,
                          &ldc, &same_base);
  };
  switch (code.type) {
    case structure::general:
      return multiply(kernels::general, &selector);
    case structure::triangular:
      return multiply(kernels::triangular, &plain, &lower, &stored);
    case structure::symmetric:
      return multiply(kernels::symmetric, &conjugated, &lower, &stored);
    case structure::antisymmetric:
      return multiply(kernels::antisymmetric, &lower);
    case structure::diagonal:
      return multiply(kernels::diagonal, &stored);
    case structure::hermitian:
      if constexpr (is_complex<T>) multiply(kernels::hermitian, &transposed, &lower, &stored);
  }
}

// C := C + alpha op(A) B, with k block columns in A
template <class T, class I>
void add_product(operation op, const matrix_case& of, T alpha, bsr_matrix<T, I> a, I k, I n, const T* b,
                 I ldb, T* c, I ldc) {
  const std::int64_t square = std::int64_t{std::min(a.m, k)} * a.lb, row_step = of.zero_based ? ldb : 1;
  if (of.unit && of.type == structure::triangular && a.m > k) {
    // Ones only stand where there are columns. Blocks further down are all below the diagonal.
    if (of.lower) {
      const bool scatters = transposes(op);
      add_product(op, {.zero_based = of.zero_based}, alpha, a.rows_from(k), k, n,
                  b + (scatters ? square * row_step : 0), ldb,
                  c + (scatters ? 0 : square * (of.zero_based ? ldc : 1)), ldc);
    }
    a.m = k;
  }
  if (of.type == structure::diagonal) a.m = std::min(a.m, k);  // no kernel transposes it
  if (!of.is_identity()) {
    if (of.zero_based || of.type == structure::general) {
      add_by_kernel(op, of, alpha, a, n, b, ldb, c, ldc);
    } else {
      for (std::int64_t j = 0; j < n; ++j)
        add_by_kernel(op, of, alpha, a, I(1), b + j * ldb, I(1), c + j * ldc, I(1));
    }
  }
  if (of.has_ones() && of.type != structure::triangular)
    add_scaled(matrix_lines(c, square, n, ldc, of.zero_based), alpha,
               matrix_lines(b, square, n, ldb, of.zero_based));
}

}  // namespace

template <class T, class I>
void bsr_mv(operation op, I m, I k, I lb, T alpha, matrix_case of, const T* values, const I* columns,
            const I* start, const I* end, const T* x, T beta, T* y) {
  using kernels = core::bsr<T, I>;
  if (m == 0 || k == 0) return;
  const I first = 1;
  if (op == operation::plain && of.type == structure::general)
    return kernels::general_mv[of.zero_based](&first, &m, &m, &lb, &alpha, values, columns, start, end, x,
                                              &beta, y);
  scale(vector_lines(y, std::int64_t{transposes(op) ? k : m} * lb), beta);
  if (op == operation::plain && of.type == structure::symmetric && !of.unit) {
    const auto& kernel = of.lower ? kernels::lower_mv : kernels::upper_mv;
    return kernel[of.zero_based](&first, &m, &m, &lb, &alpha, values, columns, start, end, x, y);
  }
  add_product(op, of, alpha, {m, lb, values, columns, start, end}, k, I(1), x, I(1), y, I(1));
}

template <class T, class I>
void bsr_mm(operation op, I m, I n, I k, I lb, T alpha, matrix_case of, const T* values, const I* columns,
            const I* start, const I* end, const T* b, I ldb, T beta, T* c, I ldc) {
  if (m == 0 || k == 0 || n == 0 || lb == 0) return;
  scale(matrix_lines(c, std::int64_t{transposes(op) ? k : m} * lb, n, ldc, of.zero_based), beta);
  add_product(op, of, alpha, {m, lb, values, columns, start, end}, k, n, b, ldb, c, ldc);
}

namespace {

// C := inv(op(A)) C. The kernel for a transposed solve reads
// A as its transpose, and is told the triangle of that.
template <class T, class I>
void solve(operation op, const matrix_case& of, const bsr_matrix<T, I>& a, I n, T* c, I ldc) {
  using kernels = core::bsr<T, I>;
  const I same_base = 0, one = 1, stored = !of.unit;
  const bool plain = op == operation::plain;
  if (of.type != structure::diagonal) {
    const I lower = of.lower == plain;
    const auto& kernel = plain ? kernels::solve : kernels::solve_transposed;
    kernel[of.zero_based](&lower, &stored, &a.m, &n, &a.lb, a.values, a.columns, a.start, a.end, c, &ldc,
                          &same_base);
  } else if (of.zero_based) {
    kernels::divide[true](&a.m, &n, &a.lb, a.values, a.columns, a.start, a.end, c, &ldc, &same_base);
  } else {
    for (std::int64_t j = 0; j < n; ++j)
      kernels::divide[false](&a.m, &one, &a.lb, a.values, a.columns, a.start, a.end, c + j * ldc, &one,
                             &same_base);
  }
}

}  // namespace

template <class T, class I>
void bsr_sv(operation op, I m, I lb, T alpha, matrix_case of, const T* values, const I* columns,
            const I* start, const I* end, const T* x, T* y) {
  if (m == 0 || lb == 0) return;
  const dense_lines<T> out = vector_lines(y, std::int64_t{m} * lb);
  if (alpha == T(0)) return scale(out, alpha);
  load_scaled(out, alpha, vector_lines(x, out.length));
  if (!of.is_identity()) solve(op, of, {m, lb, values, columns, start, end}, I(1), y, I(1));
}

template <class T, class I>
void bsr_sm(operation op, I m, I n, I lb, T alpha, matrix_case of, const T* values, const I* columns,
            const I* start, const I* end, const T* b, I ldb, T* c, I ldc) {
  if (m == 0 || n == 0) return;
  const std::int64_t rows = std::int64_t{m} * lb;
  load_scaled(matrix_lines(c, rows, n, ldc, of.zero_based), alpha,
              matrix_lines(b, rows, n, ldb, of.zero_based));
  if (!of.is_identity()) solve(op, of, {m, lb, values, columns, start, end}, n, c, ldc);
}

}  // namespace ozr::spblas

using namespace ozr::spblas;

#define OZR_BSR(T, I) const T *values, const I *columns, const I *start, const I *end
#define OZR_EXPORT(p, T, w, I)                                                                               \
  void ozr_spblas_##w##ozr_##p##bsrmv(const char* trans, const I* m, const I* k, const I* lb,                \
                                      const T* alpha, const char* descr, OZR_BSR(T, I), const T* x,          \
                                      const T* beta, T* y) {                                                 \
    bsr_mv(parse_operation(bsr_products, descr, *trans), *m, *k, *lb, *alpha,                                \
           parse_matrix(bsr_products, descr), values, columns, start, end, x, *beta, y);                     \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##bsrmm(const char* trans, const I* m, const I* n, const I* k, const I* lb,    \
                                      const T* alpha, const char* descr, OZR_BSR(T, I), const T* b,          \
                                      const I* ldb, const T* beta, T* c, const I* ldc) {                     \
    bsr_mm(parse_operation(bsr_products, descr, *trans), *m, *n, *k, *lb, *alpha,                            \
           parse_matrix(bsr_products, descr), values, columns, start, end, b, *ldb, *beta, c, *ldc);         \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##bsrsv(const char* trans, const I* m, const I* lb, const T* alpha,            \
                                      const char* descr, OZR_BSR(T, I), const T* x, T* y) {                  \
    bsr_sv(parse_operation(bsr_solves, descr, *trans), *m, *lb, *alpha, parse_matrix(bsr_solves, descr),     \
           values, columns, start, end, x, y);                                                               \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##bsrsm(const char* trans, const I* m, const I* n, const I* lb,                \
                                      const T* alpha, const char* descr, OZR_BSR(T, I), const T* b,          \
                                      const I* ldb, T* c, const I* ldc) {                                    \
    bsr_sm(parse_operation(bsr_solves, descr, *trans), *m, *n, *lb, *alpha, parse_matrix(bsr_solves, descr), \
           values, columns, start, end, b, *ldb, c, *ldc);                                                   \
  }                                                                                                          \
  template decltype(bsr_mv<T, I>) bsr_mv<T, I>;                                                              \
  template decltype(bsr_mm<T, I>) bsr_mm<T, I>;                                                              \
  template decltype(bsr_sv<T, I>) bsr_sv<T, I>;                                                              \
  template decltype(bsr_sm<T, I>) bsr_sm<T, I>;

// A general product of this kind never conjugates.
#define OZR_EXPORT_SIMPLE(p, T, w, I, name, base)                                                            \
  void ozr_spblas_##w##ozr_##name##p##bsrgemv(const char* trans, const I* m, const I* lb, const T* a,        \
                                              const I* ia, const I* ja, const T* x, T* y) {                  \
    const char descr[] = {'G', ' ', ' ', base};                                                              \
    const T one = 1, zero = 0;                                                                               \
    ozr_spblas_##w##ozr_##p##bsrmv(ozr::is_letter(*trans, 'N') ? "N" : "T", m, m, lb, &one, descr, a, ja,    \
                                   ia, ia + 1, x, &zero, y);                                                 \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##name##p##bsrsymv(const char* uplo, const I* m, const I* lb, const T* a,         \
                                              const I* ia, const I* ja, const T* x, T* y) {                  \
    const char descr[] = {'S', *uplo, 'N', base};                                                            \
    const T one = 1, zero = 0;                                                                               \
    ozr_spblas_##w##ozr_##p##bsrmv("N", m, m, lb, &one, descr, a, ja, ia, ia + 1, x, &zero, y);              \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##name##p##bsrtrsv(const char* uplo, const char* trans, const char* diag,         \
                                              const I* m, const I* lb, const T* a, const I* ia, const I* ja, \
                                              const T* x, T* y) {                                            \
    const char descr[] = {'T', *uplo, *diag, base};                                                          \
    const T one = 1;                                                                                         \
    ozr_spblas_##w##ozr_##p##bsrsv(trans, m, lb, &one, descr, a, ja, ia, ia + 1, x, y);                      \
  }
#define OZR_EXPORTS(p, T, w, I) \
  OZR_EXPORT(p, T, w, I)        \
  OZR_EXPORT_SIMPLE(p, T, w, I, , 'F') OZR_EXPORT_SIMPLE(p, T, w, I, cspblas_, 'C')
OZR_FOR_ALL_WIDTHS(OZR_EXPORTS)
