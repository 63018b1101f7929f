// Sequential BLAS kernels of the core, one overload per element type. Options are enums, scalars go by value.
#pragma once

#include <cstdint>

#include "ozr/types.h"
#include "src/runtime/options.h"

// Lets C++ code call the core's matrix-vector and matrix-product kernels with enums and plain
// values, although the kernels take every argument by address. Each wrapper copies its options
// into local letters and passes the addresses of these and of its own parameters, which live until
// the kernel returns. The cast to char works only while the enumerators of transpose have the
// codes of the letters themselves. The wrappers check nothing, so sizes and leading dimensions
// must be right beforehand. They share one name per operation, and the element type of the
// arguments picks the kernel.
#define OZR_CORE_GEMV(p, T)                                                                                 \
  extern "C" void core_ozr_blas_x##p##gemv(const char*, const std::int64_t*, const std::int64_t*, const T*, \
                                           const T*, const std::int64_t*, const T*, const std::int64_t*,    \
                                           const T*, T*, const std::int64_t*);                              \
  namespace ozr::core {                                                                                     \
  inline void gemv(transpose trans, std::int64_t m, std::int64_t n, T alpha, const T* a, std::int64_t lda,  \
                   const T* x, std::int64_t incx, T beta, T* y, std::int64_t incy) {                        \
    const char letter = static_cast<char>(trans);                                                           \
    core_ozr_blas_x##p##gemv(&letter, &m, &n, &alpha, a, &lda, x, &incx, &beta, y, &incy);                  \
  }                                                                                                         \
  }
// Each expansion declares the C symbol at global scope and then opens ozr::core for the wrapper,
// so this line must stand outside any namespace.
OZR_FOR_ALL_TYPES(OZR_CORE_GEMV)
#undef OZR_CORE_GEMV

#define OZR_CORE_GEMM(p, T)                                                                               \
  extern "C" void core_ozr_blas_x##p##gemm(                                                               \
      const char*, const char*, const std::int64_t*, const std::int64_t*, const std::int64_t*, const T*,  \
      const T*, const std::int64_t*, const T*, const std::int64_t*, const T*, T*, const std::int64_t*);   \
  namespace ozr::core {                                                                                   \
  inline void gemm(transpose transa, transpose transb, std::int64_t m, std::int64_t n, std::int64_t k,    \
                   T alpha, const T* a, std::int64_t lda, const T* b, std::int64_t ldb, T beta, T* c,     \
                   std::int64_t ldc) {                                                                    \
    const char letter_a = static_cast<char>(transa), letter_b = static_cast<char>(transb);                \
    core_ozr_blas_x##p##gemm(&letter_a, &letter_b, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc); \
  }                                                                                                       \
  }
OZR_FOR_ALL_TYPES(OZR_CORE_GEMM)
#undef OZR_CORE_GEMM
