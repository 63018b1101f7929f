// OpenBLAS copies both operands of these products, which may take longer than to multiply them. Here some rows of A' are
// turned in registers and put into a panel, and B is read where it is. Elements are summed up in OpenBLAS's order.
#include "platform/core/blas/transposed_gemm.h"

#include <immintrin.h>

#include <algorithm>

#include "common/unset_array.h"
#include "ozr/types.h"
#include "platform/core/blas/compact.h"
#include "platform/core/services.h"

#define OZR_WIDE [[gnu::target("arch=x86-64-v4")]]

namespace ozr_core {
namespace {

// The first elements of a vector. Nothing behind them is touched.
OZR_WIDE OZR_INLINE __m512d load(const double* from, int64_t count) {
  return _mm512_maskz_loadu_pd(static_cast<__mmask8>((1 << count) - 1), from);
}
OZR_WIDE OZR_INLINE __m512 load(const float* from, int64_t count) {
  return _mm512_maskz_loadu_ps(static_cast<__mmask16>((1 << count) - 1), from);
}
OZR_WIDE OZR_INLINE void store(__m512d value, double* to, int64_t count) {
  _mm512_mask_storeu_pd(to, static_cast<__mmask8>((1 << count) - 1), value);
}
OZR_WIDE OZR_INLINE void store(__m512 value, float* to, int64_t count) {
  _mm512_mask_storeu_ps(to, static_cast<__mmask16>((1 << count) - 1), value);
}
OZR_WIDE OZR_INLINE __m512d multiply_add(__m512d x, __m512d y, __m512d z) { return _mm512_fmadd_pd(x, y, z); }
OZR_WIDE OZR_INLINE __m512 multiply_add(__m512 x, __m512 y, __m512 z) { return _mm512_fmadd_ps(x, y, z); }

template <class R>
using vector = decltype(load(static_cast<const R*>(nullptr), 0));
template <class R>
inline constexpr int lanes = 64 / sizeof(R);

// Step l of the panel has row i of A' at panel[l * vectors * lanes + i].
template <int vectors, class R>
OZR_WIDE OZR_INLINE void fill_panel(int64_t rows, int64_t k, const R* a, int64_t lda, R* panel) {
  constexpr int n = lanes<R>;
  for (int64_t l = 0; l < k; l += n) {
    for (int v = 0; v < vectors; ++v) {
      vector<R> square[n];
#pragma GCC unroll 16
      for (int i = 0; i < n; ++i)  // the last row stands in for those that are missing
        square[i] = load(a + l + std::min<int64_t>(v * n + i, rows - 1) * lda, std::min<int64_t>(k - l, n));
      compact::transpose(square);
#pragma GCC unroll 16
      for (int i = 0; i < n; ++i)
        *reinterpret_cast<vector<R>*>(panel + ((l + i) * vectors + v) * n) = square[i];
    }
  }
}

// The rows of the panel and n columns, no more than `columns`.
template <int columns, int vectors, class R>
OZR_WIDE void multiply_columns(int64_t rows, int64_t n, int64_t k, R alpha, const R* panel, const R* b,
                               int64_t ldb, R beta, R* c, int64_t ldc) {
  vector<R> sums[columns][vectors] = {};
  const R* column[columns];
  for (int j = 0; j < columns; ++j) column[j] = b + std::min<int64_t>(j, n - 1) * ldb;
  for (int64_t l = 0; l < k; ++l, panel += vectors * lanes<R>) {
#pragma GCC unroll 16
    for (int j = 0; j < columns; ++j)
#pragma GCC unroll 2
      for (int v = 0; v < vectors; ++v)
        sums[j][v] += *reinterpret_cast<const vector<R>*>(panel + v * lanes<R>) * column[j][l];
  }

  // All of C is read before any is written: a processor waits when it reads beside what it just wrote in part.
  const vector<R> factor = vector<R>{} + alpha;
  const auto rows_of = [rows](int v) { return std::clamp<int64_t>(rows - v * lanes<R>, 0, lanes<R>); };
#pragma GCC unroll 16
  for (int j = 0; j < columns; ++j) {
#pragma GCC unroll 2
    for (int v = 0; v < vectors; ++v) {
      vector<R> old{};
      if (beta != 0 && j < n) old = beta * load(c + v * lanes<R> + j * ldc, rows_of(v));
      sums[j][v] = multiply_add(factor, sums[j][v], old);
    }
  }
#pragma GCC unroll 16
  for (int j = 0; j < columns; ++j) {
#pragma GCC unroll 2
    for (int v = 0; v < vectors; ++v)
      if (j < n) store(sums[j][v], c + v * lanes<R> + j * ldc, rows_of(v));
  }
}

template <int vectors, class R>
OZR_WIDE void multiply_rows(int64_t rows, int64_t n, int64_t k, R alpha, const R* a, int64_t lda, const R* b,
                            int64_t ldb, R beta, R* c, int64_t ldc) {
  ozr::unset_array<R, longest_inner * vectors * lanes<R>> panel;
  fill_panel<vectors>(rows, k, a, lda, panel.data());
  constexpr int most = 12;  // the sums of two vectors for each fill 24 of the 32 registers
  for (int64_t pieces = (n + most - 1) / most; pieces > 0; --pieces) {
    const int64_t width = (n + pieces - 1) / pieces;
    const auto multiply = width <= 4   ? multiply_columns<4, vectors, R>
                          : width <= 8 ? multiply_columns<8, vectors, R>
                                       : multiply_columns<most, vectors, R>;
    multiply(rows, width, k, alpha, panel.data(), b, ldb, beta, c, ldc);
    n -= width;
    b += width * ldb;
    c += width * ldc;
  }
}

// Whether OpenBLAS copies nothing either. It then sums up in another order.
#define OZR_HAS_KERNEL(p, T)                                                                        \
  extern "C" int p##gemm_small_matrix_permit_SKYLAKEX(int transa, int transb, int64_t m, int64_t n, \
                                                      int64_t k, T alpha, T beta);                  \
  bool has_kernel(int64_t m, int64_t n, int64_t k, T alpha, T beta) {                               \
    return p##gemm_small_matrix_permit_SKYLAKEX(1, 0, m, n, k, alpha, beta) != 0;                   \
  }
OZR_FOR_REAL_TYPES(OZR_HAS_KERNEL)

}  // namespace

template <class R>
bool multiply_transposed(int64_t m, int64_t n, int64_t k, R alpha, const R* a, int64_t lda, const R* b,
                         int64_t ldb, R beta, R* c, int64_t ldc) {
  if (std::min(m, n) < 2 || k > longest_inner) return false;
  if (ozr_serv_cpu_detect() != 7 || has_kernel(m, n, k, alpha, beta)) return false;
  constexpr int64_t most = 2 * lanes<R>;
  for (int64_t i = 0; i < m; i += most) {
    const int64_t rows = std::min(most, m - i);
    const auto multiply = rows <= lanes<R> ? multiply_rows<1, R> : multiply_rows<2, R>;
    multiply(rows, n, k, alpha, a + i * lda, lda, b, ldb, beta, c + i, ldc);
  }
  return true;
}
#define OZR_INSTANTIATE(p, T)                                                                              \
  template bool multiply_transposed(int64_t, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, \
                                    T*, int64_t);
OZR_FOR_REAL_TYPES(OZR_INSTANTIATE)

}  // namespace ozr_core
