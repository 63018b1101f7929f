// General products in place of OpenBLAS's. Each goes to the kernels that are fastest for its type, shape and size, and most
// to OpenBLAS's own.
#include <algorithm>
#include <complex>

#include "common/core/blas.h"
#include "common/core/extents.h"
#include "common/element.h"
#include "ozr/blas.h"
#include "platform/core/blas/cblas.h"
#include "platform/core/blas/compact.h"
#include "platform/core/blas/double_gemm.h"
#include "platform/core/blas/small_products.h"
#include "platform/core/services.h"

namespace ozr_core {
namespace {

using compact::element;
using ozr::capital;

// Products of up to so many multiplications are OpenBLAS's. Its kernels for small ones are slower for complex elements.
template <class T>
constexpr double most_small = element<T>::parts == 2 ? 2e5 : 1e6;

// OpenBLAS's kernels for small products, which read the operands where they are. One adds to beta C, the other
// doesn't look at what C holds.
template <class R>
using adding_kernel = int(int64_t m, int64_t n, int64_t k, const R* a, int64_t lda, R alpha, const R* b,
                          int64_t ldb, R beta, R* c, int64_t ldc);
template <class R>
using setting_kernel = int(int64_t m, int64_t n, int64_t k, const R* a, int64_t lda, R alpha, const R* b,
                           int64_t ldb, R* c, int64_t ldc);
template <class R>
struct unpacked_kernels {
  adding_kernel<R>* add;
  setting_kernel<R>* set;
};
#define OZR_UNPACKED_KERNELS(p, T, form)                                           \
  extern "C" adding_kernel<T> p##gemm_small_kernel_##form##_SKYLAKEX;              \
  extern "C" setting_kernel<T> p##gemm_small_kernel_b0_##form##_SKYLAKEX;          \
  constexpr unpacked_kernels<T> p##form = {p##gemm_small_kernel_##form##_SKYLAKEX, \
                                           p##gemm_small_kernel_b0_##form##_SKYLAKEX};
#define OZR_CHOOSE_UNPACKED(p, T)                                                 \
  OZR_UNPACKED_KERNELS(p, T, nn)                                                  \
  OZR_UNPACKED_KERNELS(p, T, nt)                                                  \
  OZR_UNPACKED_KERNELS(p, T, tt)                                                  \
  const unpacked_kernels<T>& unpacked_for(const T*, bool plain_a, bool plain_b) { \
    return plain_b ? p##nn : plain_a ? p##nt : p##tt;                             \
  }
OZR_FOR_REAL_TYPES(OZR_CHOOSE_UNPACKED)

// Above 100^3 multiplications OpenBLAS doesn't use them, though they save up to a quarter of the time until 165^3.
// They are slower when columns lie whole pages apart, as these take each other's place in the cache, with few
// steps or very many, and where only A is transposed.
template <class R>
bool multiply_unpacked(char transa, char transb, int64_t m, int64_t n, int64_t k, R alpha, const R* a,
                       int64_t lda, const R* b, int64_t ldb, R beta, R* c, int64_t ldc) {
  constexpr int64_t page = 4096 / sizeof(R);
  const bool plain_a = transa == 'N', plain_b = transb == 'N';
  if (1.0 * m * n * k > 4.5e6 || k < 32 || k > 2000 || lda % page == 0 || ldb % page == 0) return false;
  if ((!plain_a && plain_b) || ozr_serv_cpu_detect() != 7) return false;
  const unpacked_kernels<R>& kernels = unpacked_for(a, plain_a, plain_b);
  if (beta == 0) {
    kernels.set(m, n, k, a, lda, alpha, b, ldb, c, ldc);
  } else {
    kernels.add(m, n, k, a, lda, alpha, b, ldb, beta, c, ldc);
  }
  return true;
}

// OpenBLAS copies both operands of larger products. That takes longer than to multiply them where a few rows and
// columns have a long inner dimension, as in X'X and X'Y of tall data. So these are made of small products, one for
// each piece that OpenBLAS sums up at a time.
template <class R>
bool multiply_by_pieces(char transa, char transb, int64_t m, int64_t n, int64_t k, R alpha, const R* a,
                        int64_t lda, const R* b, int64_t ldb, R beta, R* c, int64_t ldc) {
  if (1.0 * m * n * longest_inner > most_small<R>) return false;
  const int64_t next_a = transa == 'N' ? lda : 1, next_b = transb == 'N' ? 1 : ldb;
  for (int64_t l = 0; l < k; l += longest_inner, beta = 1) {
    ozr::core::gemm(ozr::parse_transpose<R>(transa), ozr::parse_transpose<R>(transb), m, n,
                    std::min(longest_inner, k - l), alpha, a + l * next_a, lda, b + l * next_b, ldb, beta, c,
                    ldc);
  }
  return true;
}

#define OZR_COMPLEX_GEMV(p, T)                                                                            \
  extern "C" decltype(ozr_blas_##p##gemv) p##gemv_;                                                       \
  void gemv(char trans, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x, int64_t incx, \
            T beta, T* y, int64_t incy) {                                                                 \
    p##gemv_(&trans, &m, &n, &alpha, a, &lda, x, &incx, &beta, y, &incy);                                 \
  }
OZR_FOR_COMPLEX_TYPES(OZR_COMPLEX_GEMV)

// Complex products with a single column, C = op(A) b, or row, C^T = op(B)^T a, take OpenBLAS several times as
// long as the same by gemv. That knows letters for a conjugated vector, and for a conjugated matrix that
// isn't transposed.
template <class R>
bool multiply_vector(char transa, char transb, int64_t m, int64_t n, int64_t k, std::complex<R> alpha,
                     const std::complex<R>* a, int64_t lda, const std::complex<R>* b, int64_t ldb,
                     std::complex<R> beta, std::complex<R>* c, int64_t ldc) {
  const bool plain_a = transa == 'N', plain_b = transb == 'N';
  if (std::min(m, n) != 1) return false;
  const auto letter = [](char trans, bool conjugates_vector) {
    if (!conjugates_vector) return trans;
    return trans == 'N' ? 'O' : trans == 'T' ? 'U' : trans == 'R' ? 'S' : 'D';
  };
  if (n == 1) {
    gemv(letter(transa, transb == 'C'), plain_a ? m : k, plain_a ? k : m, alpha, a, lda, b, plain_b ? 1 : ldb,
         beta, c, 1);
  } else {
    const char transposed = plain_b ? 'T' : transb == 'T' ? 'N' : 'R';
    gemv(letter(transposed, transa == 'C'), plain_b ? k : n, plain_b ? n : k, alpha, b, ldb, a,
         plain_a ? lda : 1, beta, c, ldc);
  }
  return true;
}

// Of small products only complex ones with a vector, and real ones in which only A is transposed.
template <class T>
bool may_multiply(const char* transa, const char* transb, int64_t m, int64_t n, int64_t k) {
  if (1.0 * m * n * k > most_small<T>) return true;
  return element<T>::parts == 2 ? std::min(m, n) == 1 : capital(*transa) != 'N' && capital(*transb) == 'N';
}

// Answers false when the product is one for OpenBLAS, as are those with invalid arguments. Out of line, as small
// products would feel what it needs of registers and stack.
template <class T>
[[gnu::noinline]] bool multiply_or_leave(const char* transa, const char* transb, int64_t m, int64_t n,
                                         int64_t k, T alpha, const T* a, int64_t lda, const T* b, int64_t ldb,
                                         T beta, T* c, int64_t ldc) {
  const char letter_a = capital(*transa), letter_b = capital(*transb);
  if (std::min({m, n, k}) < 1 || !cblas_trans(letter_a) || !cblas_trans(letter_b)) return false;
  if (lda < (letter_a == 'N' ? m : k) || ldb < (letter_b == 'N' ? k : n) || ldc < m) return false;
  if constexpr (element<T>::parts == 1) {
    if (1.0 * m * n * k <= most_small<T>)
      return multiply_transposed(m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
    if (multiply_unpacked(letter_a, letter_b, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc) ||
        multiply_by_pieces(letter_a, letter_b, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc))
      return true;
  }
  if constexpr (std::is_same_v<ozr::real_of<T>, double>) {
    constexpr int64_t least_size = 32;  // for which copying the operands pays
    if (std::min({m, n, k}) >= least_size && 1.0 * m * n * k > most_small<T> && ozr_serv_cpu_detect() == 7) {
      multiply_by_panels(letter_a, letter_b, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
      return true;
    }
  }
  if constexpr (element<T>::parts == 2)
    return multiply_vector(letter_a, letter_b, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  return false;
}

}  // namespace
}  // namespace ozr_core

// These take the place of OpenBLAS's own. With alpha 0 the operands mean nothing, but its kernels for small products
// multiply them all the same.
#define OZR_GEMM(p, T, scalar, address)                                                                      \
  extern "C" void cblas_##p##gemm(int32_t layout, int32_t transa, int32_t transb, int64_t m, int64_t n,      \
                                  int64_t k, scalar alpha, const T* a, int64_t lda, const T* b, int64_t ldb, \
                                  scalar beta, T* c, int64_t ldc);                                           \
  extern "C" decltype(ozr_blas_##p##gemm) p##gemm_;                                                          \
  void p##gemm_(const char* transa, const char* transb, const int64_t* m, const int64_t* n,                  \
                const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b,                \
                const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {                               \
    using namespace ozr_core;                                                                                \
    const bool is_scaling = *alpha == T(0) && std::min({*m, *n, *k}) > 0;                                    \
    if (is_scaling                                                                                           \
            ? ozr::core::refuses_product(#p "gemm", *transa, *transb, *m, *n, *k, *lda, *ldb, *ldc)          \
            : may_multiply<T>(transa, transb, *m, *n, *k) &&                                                 \
                  multiply_or_leave(transa, transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc))   \
      return;                                                                                                \
    cblas_##p##gemm(by_columns, cblas_trans(capital(*transa)), cblas_trans(capital(*transb)), *m, *n,        \
                    is_scaling ? 0 : *k, address alpha, a, *lda, b, *ldb, address beta, c, *ldc);            \
  }
OZR_GEMM(s, float, float, *)
OZR_GEMM(d, double, double, *)
OZR_GEMM(c, ozr_complex8, const ozr_complex8*, )
OZR_GEMM(z, ozr_complex16, const ozr_complex16*, )
