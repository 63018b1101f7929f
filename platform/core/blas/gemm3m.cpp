// C := alpha op(A) op(B) + beta C for complex matrices, by three real products in place of four:
//
//   (Ar + i Ai) (Br + i Bi) = P - Q + i (S - P - Q)  with  P = Ar Br,  Q = Ai Bi,  S = (Ar + Ai) (Br + Bi)
//
// Blocks of the operands are split into their parts, and into the sums of these. Small products aren't worth
// the copies, and neither are any without memory for them: they are ordinary ones.
#include <algorithm>
#include <complex>

#include "common/core/blas.h"
#include "common/core/extents.h"
#include "common/workspace.h"

namespace ozr_core {
namespace {

using namespace ozr;

// The real part, the imaginary one and their sum, one matrix after the other.
template <class R>
struct parts {
  R* data;
  int64_t size;  // of each

  R* operator[](int number) const { return data + number * size; }
};

// Splits rows x columns elements of op(matrix).
template <class R>
void split(transpose trans, int64_t rows, int64_t columns, const std::complex<R>* from, int64_t ld,
           const parts<R>& to) {
  const R sign = trans == transpose::conjugate ? -1 : 1;
  constexpr int64_t lines_in_cache = 16;
  const auto copy = [&](int64_t i, int64_t j, const std::complex<R>& element) {
    const int64_t place = i + j * rows;
    const R re = element.real(), im = sign * element.imag();
    to[0][place] = re;
    to[1][place] = im;
    to[2][place] = re + im;
  };
  if (trans == transpose::no) {
    for (int64_t j = 0; j < columns; ++j)
      for (int64_t i = 0; i < rows; ++i) copy(i, j, from[i + j * ld]);
    return;
  }
  for (int64_t first = 0; first < rows; first += lines_in_cache)
    for (int64_t j = 0; j < columns; ++j)
      for (int64_t i = first; i < std::min(first + lines_in_cache, rows); ++i) copy(i, j, from[j + i * ld]);
}

template <class R>
void gemm3m(transpose transa, transpose transb, int64_t m, int64_t n, int64_t k, std::complex<R> alpha,
            const std::complex<R>* a, int64_t lda, const std::complex<R>* b, int64_t ldb,
            std::complex<R> beta, std::complex<R>* c, int64_t ldc) {
  // Blocks of about equal size, none larger than pays: fresh memory is dear.
  const auto block = [](int64_t length, int64_t most) {
    const int64_t blocks = std::max<int64_t>((length + most - 1) / most, 1);
    return (length + blocks - 1) / blocks;
  };
  const int64_t rows = block(m, 512), columns = block(n, 512), steps = block(k, 256);
  const bool is_small = std::min({m, n, k}) < 64 || alpha == R(0);
  const workspace<R> memory(is_small ? 0 : 3 * (rows * steps + steps * columns + rows * columns));
  if (is_small || !memory) return core::gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  const parts<R> left{memory.data(), rows * steps}, right{left[3], steps * columns},
      product{right[3], rows * columns};
  for (int64_t j = 0; j < n; j += columns) {
    const int64_t width = std::min(columns, n - j);
    for (int64_t i = 0; i < m; i += rows) {
      const int64_t height = std::min(rows, m - i);
      for (int64_t l = 0; l < k; l += steps) {
        const int64_t depth = std::min(steps, k - l);
        split(transa, height, depth, a + (transa == transpose::no ? i + l * lda : l + i * lda), lda, left);
        split(transb, depth, width, b + (transb == transpose::no ? l + j * ldb : j + l * ldb), ldb, right);
        for (const int part : {0, 1, 2})
          core::gemm(transpose::no, transpose::no, height, width, depth, R(1), left[part], height,
                     right[part], depth, R(l == 0 ? 0 : 1), product[part], height);
      }
      for (int64_t s = 0; s < width; ++s) {
        std::complex<R>* const to = c + i + (j + s) * ldc;
        for (int64_t r = 0; r < height; ++r) {
          const int64_t place = r + s * height;
          const R p = product[0][place], q = product[1][place];
          const std::complex<R> sum(p - q, product[2][place] - p - q);
          to[r] = beta == R(0) ? alpha * sum : alpha * sum + beta * to[r];
        }
      }
    }
  }
}

}  // namespace
}  // namespace ozr_core

#define OZR_GEMM3M(p, T)                                                                                     \
  extern "C" decltype(ozr_blas_##p##gemm3m) p##gemm3m_;                                                      \
  void p##gemm3m_(const char* transa, const char* transb, const int64_t* m, const int64_t* n,                \
                  const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b,              \
                  const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {                             \
    if (ozr::core::refuses_product(#p "gemm3m", *transa, *transb, *m, *n, *k, *lda, *ldb, *ldc)) return;     \
    ozr_core::gemm3m(ozr::parse_transpose<T>(*transa), ozr::parse_transpose<T>(*transb), *m, *n, *k, *alpha, \
                     a, *lda, b, *ldb, *beta, c, *ldc);                                                      \
  }
OZR_FOR_COMPLEX_TYPES(OZR_GEMM3M)
