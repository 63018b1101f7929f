// OpenBLAS copies both operands of these products, which may take longer than to multiply them. Here some rows of one are
// put into a panel, turned in registers if need be, and the other is read where it is.
#include "platform/core/blas/small_products.h"

#include <immintrin.h>

#include <algorithm>
#include <complex>

#include "common/core/packed_operand.h"
#include "common/unset_array.h"
#include "ozr/types.h"
#include "platform/core/blas/compact.h"
#include "platform/core/openblas/buffers.h"
#include "platform/core/services.h"

namespace ozr_core {
namespace {

using compact::element;
using compact::reals;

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

// x + i y, for vectors of complex numbers.
OZR_WIDE OZR_INLINE __m512d add_turned(__m512d x, __m512d y) {
  return _mm512_fmaddsub_pd(x, _mm512_set1_pd(1), __builtin_shufflevector(y, y, 1, 0, 3, 2, 5, 4, 7, 6));
}
OZR_WIDE OZR_INLINE __m512 add_turned(__m512 x, __m512 y) {
  return _mm512_fmaddsub_ps(
      x, _mm512_set1_ps(1),
      __builtin_shufflevector(y, y, 1, 0, 3, 2, 5, 4, 7, 6, 9, 8, 11, 10, 13, 12, 15, 14));
}

template <class V, class R>
OZR_WIDE OZR_INLINE V times(const V& x, R factor) {
  return x * factor;
}
template <class V, class R>
OZR_WIDE OZR_INLINE V times(const V& x, std::complex<R> factor) {
  return add_turned(x * factor.real(), x * factor.imag());
}

template <class R>
using vector = decltype(load(static_cast<const R*>(nullptr), 0));
template <class T>
inline constexpr int lanes = 64 / sizeof(T);

// Step l of a panel has room for two vectors of rows.
template <class T>
inline constexpr int panel_width = 2 * lanes<T>;

// Puts rows of A' into a panel.
template <int vectors, class R>
OZR_WIDE OZR_INLINE void turn_into_panel(int64_t rows, int64_t k, const R* a, int64_t lda, R* panel) {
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
        *reinterpret_cast<vector<R>*>(panel + (l + i) * panel_width<R> + v * n) = square[i];
    }
  }
}

// The same for rows whose elements lie side by side.
template <class T>
OZR_WIDE void copy_into_panel(int64_t rows, int64_t k, const T* a, int64_t lda, T* panel) {
  using R = typename element<T>::real;
  constexpr int n = lanes<R>;
  const int64_t count = rows * element<T>::parts;
  for (int64_t l = 0; l < k; ++l, a += lda, panel += panel_width<T>) {
    *reinterpret_cast<vector<R>*>(reals(panel)) = load(reals(a), std::min<int64_t>(count, n));
    *reinterpret_cast<vector<R>*>(reals(panel) + n) = load(reals(a) + n, std::max<int64_t>(count - n, 0));
  }
}

// The right operand: columns that lie so far apart, or those of a panel.
template <class T>
struct columns_of_matrix {
  static constexpr int64_t along = 1;
  const T* data;
  int64_t across;
};
template <class T>
struct columns_of_panel {
  static constexpr int64_t along = panel_width<T>, across = 1;
  const T* data;
};

// The sums of two vectors for each fill 24 of the 32 registers. Those with the parts of complex numbers are apart.
template <class T>
inline constexpr int most_columns = 12 / element<T>::parts;

// The rows of a panel and n columns, no more than `columns`.
template <int columns, int vectors, class T, class Columns>
OZR_WIDE void multiply_columns(int64_t rows, int64_t n, int64_t k, T alpha, const T* panel, const Columns& b,
                               T beta, T* c, int64_t ldc) {
  using R = typename element<T>::real;
  constexpr int parts = element<T>::parts;
  vector<R> sums[columns][parts][vectors] = {};
  const T* column[columns];
  for (int j = 0; j < columns; ++j) column[j] = b.data + std::min<int64_t>(j, n - 1) * b.across;
  for (int64_t l = 0; l < k; ++l, panel += panel_width<T>) {
#pragma GCC unroll 16
    for (int j = 0; j < columns; ++j)
#pragma GCC unroll 2
      for (int part = 0; part < parts; ++part)
#pragma GCC unroll 2
        for (int v = 0; v < vectors; ++v)
          sums[j][part][v] += *reinterpret_cast<const vector<R>*>(reals(panel) + v * lanes<R>) *
                              reals(column[j] + l * b.along)[part];
  }

  // All of C is read before any is written: a processor waits when it reads beside what it just wrote in part.
  const auto count_in = [rows](int v) {
    return std::clamp<int64_t>(rows * parts - v * lanes<R>, 0, lanes<R>);
  };
#pragma GCC unroll 16
  for (int j = 0; j < columns; ++j) {
#pragma GCC unroll 2
    for (int v = 0; v < vectors; ++v) {
      vector<R>& sum = sums[j][0][v];
      if constexpr (parts == 2) sum = add_turned(sum, sums[j][1][v]);
      vector<R> old{};
      if (beta != T(0) && j < n) old = times(load(reals(c + j * ldc) + v * lanes<R>, count_in(v)), beta);
      if constexpr (parts == 2)
        sum = times(sum, alpha) + old;
      else
        sum = multiply_add(vector<R>{} + alpha, sum, old);
    }
  }
#pragma GCC unroll 16
  for (int j = 0; j < columns; ++j) {
#pragma GCC unroll 2
    for (int v = 0; v < vectors; ++v)
      if (j < n) store(sums[j][0][v], reals(c + j * ldc) + v * lanes<R>, count_in(v));
  }
}

// The same for any number of columns.
template <int vectors, class T, class Columns>
OZR_WIDE OZR_INLINE void multiply_rows(int64_t rows, int64_t n, int64_t k, T alpha, const T* panel, Columns b,
                                       T beta, T* c, int64_t ldc) {
  constexpr int most = most_columns<T>, third = most / 3;
  while (n > 0) {
    const int64_t width = std::min<int64_t>(n, most);
    const auto multiply = width <= third       ? multiply_columns<third, vectors, T, Columns>
                          : width <= 2 * third ? multiply_columns<2 * third, vectors, T, Columns>
                                               : multiply_columns<most, vectors, T, Columns>;
    multiply(rows, width, k, alpha, panel, b, beta, c, ldc);
    n -= width;
    b.data += width * b.across;
    c += width * ldc;
  }
}

template <int vectors, class R>
OZR_WIDE void multiply_transposed_rows(int64_t rows, int64_t n, int64_t k, R alpha, const R* a, int64_t lda,
                                       const R* b, int64_t ldb, R beta, R* c, int64_t ldc) {
  ozr::unset_array<R, longest_inner * panel_width<R>> panel;
  turn_into_panel<vectors>(rows, k, a, lda, panel.data());
  multiply_rows<vectors>(rows, n, k, alpha, panel.data(), columns_of_matrix<R>{b, ldb}, beta, c, ldc);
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
    const auto multiply = rows <= lanes<R> ? multiply_transposed_rows<1, R> : multiply_transposed_rows<2, R>;
    multiply(rows, n, k, alpha, a + i * lda, lda, b, ldb, beta, c + i, ldc);
  }
  return true;
}
#define OZR_INSTANTIATE(p, T)                                                                              \
  template bool multiply_transposed(int64_t, int64_t, int64_t, T, const T*, int64_t, const T*, int64_t, T, \
                                    T*, int64_t);
OZR_FOR_REAL_TYPES(OZR_INSTANTIATE)

namespace {

// Some rows of a triangle, or of the transposed one, with zeros for what stands beside it. The first row has its diagonal
// element at step `diagonal`.
template <class T>
OZR_WIDE void fill_panel(bool turned, bool conjugated, bool lower, bool unit, int64_t rows, int64_t diagonal,
                         int64_t depth, const T* a, int64_t lda, T* panel) {
  constexpr int64_t width = panel_width<T>;
  if (!turned) {
    copy_into_panel(rows, depth, a, lda, panel);
  } else if constexpr (sizeof(T) == sizeof(double)) {
    turn_into_panel<2>(rows, depth, reinterpret_cast<const double*>(a), lda,
                       reinterpret_cast<double*>(panel));
  } else {
    for (int64_t l = 0; l < depth; ++l)
      for (int64_t i = 0; i < width; ++i) panel[l * width + i] = a[l + std::min(i, rows - 1) * lda];
  }
  if constexpr (ozr::is_complex<T>) {
    for (int64_t l = 0; conjugated && l < depth; ++l)
      for (int64_t i = 0; i < rows; ++i) panel[l * width + i] = std::conj(panel[l * width + i]);
  }
  for (int64_t l = 0; l < rows; ++l) {
    T* const step = panel + (diagonal + l) * width;
    std::fill(lower ? step : step + l + 1, step + (lower ? l : width), T(0));
    if (unit) step[l] = T(1);
  }
}

// C := alpha A B, for some rows of A in a panel.
template <class T, class Columns>
OZR_WIDE void multiply_panel(int64_t rows, int64_t n, int64_t k, T alpha, const T* panel, const Columns& b,
                             T* c, int64_t ldc) {
  rows <= lanes<T> ? multiply_rows<1>(rows, n, k, alpha, panel, b, T(0), c, ldc)
                   : multiply_rows<2>(rows, n, k, alpha, panel, b, T(0), c, ldc);
}

}  // namespace

// The triangle multiplies the rows of B, or from the right the transposed one its columns. Each takes its result once no
// other needs it: with a lower triangle the last one first.
template <class T>
OZR_WIDE void multiply_by_small_triangle(bool left, bool lower, ozr::transpose trans, bool unit, int64_t m,
                                         int64_t n, T alpha, const T* a, int64_t lda, T* b, int64_t ldb) {
  constexpr int64_t width = panel_width<T>;
  const int64_t order = left ? m : n, most = left ? width : most_columns<T>;
  const bool turned = (trans == ozr::transpose::no) != left;
  if (!left) lower = !lower;
  T* const copy = static_cast<T*>(blas_memory_alloc(0));  // of some rows of B
  T* const panels = copy + largest_triangle * width;
  // Calls body(panel, i, rows, l, steps) for the panels of the triangle, with the first row and the first step of each.
  const auto for_panels = [&](const auto& body) {
    T* panel = panels;
    for (int64_t done = 0; done < order; done += most) {
      const int64_t rows = std::min(most, order - done), i = lower ? order - done - rows : done;
      const int64_t steps = lower ? i + rows : order - i;
      body(panel, i, rows, lower ? 0 : i, steps);
      panel += ozr::round_up(steps, lanes<T>) * width;
    }
  };
  for_panels([&](T* panel, int64_t i, int64_t rows, int64_t l, int64_t steps) {
    fill_panel(turned, trans == ozr::transpose::conjugate, lower, unit, rows, i - l, steps,
               a + (turned ? l + i * lda : i + l * lda), lda, panel);
  });
  if (left) {
    const int64_t in_cache = (int64_t{1} << 19) / sizeof(T) / order;  // columns of B
    for (int64_t j = 0; j < n; j += in_cache)
      for_panels([&](const T* panel, int64_t i, int64_t rows, int64_t l, int64_t steps) {
        multiply_panel(rows, std::min(in_cache, n - j), steps, alpha, panel,
                       columns_of_matrix<T>{b + l + j * ldb, ldb}, b + i + j * ldb, ldb);
      });
  } else {
    // Rows are copied first: another thread may be writing the next ones, in the same lines of the cache.
    for (int64_t r = 0; r < m; r += width) {
      const int64_t rows = std::min(width, m - r);
      copy_into_panel(rows, n, b + r, ldb, copy);
      for_panels([&](const T* panel, int64_t i, int64_t columns, int64_t l, int64_t steps) {
        multiply_panel(rows, columns, steps, alpha, copy + l * width, columns_of_panel<T>{panel},
                       b + r + i * ldb, ldb);
      });
    }
  }
  blas_memory_free(copy);
}
#define OZR_INSTANTIATE_TRIANGLE(T)                                                                         \
  template void multiply_by_small_triangle(bool, bool, ozr::transpose, bool, int64_t, int64_t, T, const T*, \
                                           int64_t, T*, int64_t);
OZR_INSTANTIATE_TRIANGLE(double)
OZR_INSTANTIATE_TRIANGLE(ozr_complex8)
OZR_INSTANTIATE_TRIANGLE(ozr_complex16)

}  // namespace ozr_core
