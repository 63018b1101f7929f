// C := alpha op(A) op(B) + beta C with a real A and complex B and C.
//
// The real and the imaginary parts of op(B) are real matrices. Side by side they make one product with op(A),
// which is formed tile by tile on the stack.
#include <algorithm>
#include <complex>

#include "common/core/blas.h"
#include "common/core/extents.h"

namespace ozr_core {
namespace {

using namespace ozr;

// The tiles take 48 KiB of the stack at most: callers' threads may have little.
constexpr int64_t tile_rows = 128, tile_columns = 16, tile_inner = 64;

template <class R>
void mixed_gemm(char transa, char transb, int64_t m, int64_t n, int64_t k, std::complex<R> alpha, const R* a,
                int64_t lda, const std::complex<R>* b, int64_t ldb, std::complex<R> beta, std::complex<R>* c,
                int64_t ldc) {
  const bool plain_a = is_letter(transa, 'N'), plain_b = is_letter(transb, 'N');
  const R sign = is_letter(transb, 'C') ? -1 : 1;
  if (alpha == R(0)) k = 0;  // not even a NaN of the operands counts
  R parts[tile_inner * 2 * tile_columns], product[tile_rows * 2 * tile_columns];
  for (int64_t column = 0; column < n; column += tile_columns) {
    const int64_t columns = std::min(tile_columns, n - column);
    for (int64_t row = 0; row < m; row += tile_rows) {
      const int64_t rows = std::min(tile_rows, m - row);
      std::fill_n(product, rows * 2 * columns, R(0));
      for (int64_t first = 0; first < k; first += tile_inner) {
        const int64_t inner = std::min(tile_inner, k - first);
        for (int64_t j = 0; j < columns; ++j) {
          for (int64_t l = 0; l < inner; ++l) {
            const int64_t i = first + l, to = l + j * inner;
            const std::complex<R> element = plain_b ? b[i + (column + j) * ldb] : b[column + j + i * ldb];
            parts[to] = element.real();
            parts[to + columns * inner] = sign * element.imag();
          }
        }
        core::gemm(parse_transpose<R>(transa), transpose::no, rows, 2 * columns, inner, R(1),
                   plain_a ? a + row + first * lda : a + first + row * lda, lda, parts, inner, R(1), product,
                   rows);
      }
      for (int64_t j = 0; j < columns; ++j) {
        std::complex<R>* const to = c + row + (column + j) * ldc;
        for (int64_t i = 0; i < rows; ++i) {
          const std::complex<R> sum(product[i + j * rows], product[i + (j + columns) * rows]);
          to[i] = beta == R(0) ? alpha * sum : alpha * sum + beta * to[i];
        }
      }
    }
  }
}

}  // namespace
}  // namespace ozr_core

using namespace ozr::core;

#define OZR_CORE_MIXED_GEMM(name, T, R)                                                               \
  extern "C" OZR_API decltype(ozr_blas_##name) ozr_blas_x##name;                                      \
  void ozr_blas_x##name(const char* transa, const char* transb, const int64_t* m, const int64_t* n,   \
                        const int64_t* k, const T* alpha, const R* a, const int64_t* lda, const T* b, \
                        const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {                \
    if (refuses(#name, option{transa, transpositions}, option{transb, transpositions}) ||             \
        refuses_product(#name, *transa, *transb, *m, *n, *k, *lda, *ldb, *ldc))                       \
      return;                                                                                         \
    ozr_core::mixed_gemm(*transa, *transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);     \
  }
OZR_CORE_MIXED_GEMM(scgemm, ozr_complex8, float)
OZR_CORE_MIXED_GEMM(dzgemm, ozr_complex16, double)
