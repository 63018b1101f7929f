// Products on the calling thread, one overload per element type, for kernels that are built on them. Options
// are capital letters.
#pragma once

#include "include/ozr/blas.h"

// Lets C++ code call the core's BLAS entry points with plain values: the inline wrappers take
// sizes, options and scalars by value and pass on the addresses of these copies, which live until
// the call returns. The entry points take their signatures by decltype from the ozr_blas_
// functions without the x, so the two can't drift apart. Nothing is checked or copied here.
#define OZR_CORE_PRODUCTS(p, T)                                                                      \
  extern "C" decltype(ozr_blas_##p##gemm) ozr_blas_x##p##gemm;                                       \
  extern "C" decltype(ozr_blas_##p##gemmt) ozr_blas_x##p##gemmt;                                     \
  namespace ozr_core {                                                                               \
  inline void gemm(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a,   \
                   int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {                \
    ozr_blas_x##p##gemm(&transa, &transb, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);     \
  }                                                                                                  \
  inline void gemmt(char uplo, char transa, char transb, int64_t n, int64_t k, T alpha, const T* a,  \
                    int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {               \
    ozr_blas_x##p##gemmt(&uplo, &transa, &transb, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc); \
  }                                                                                                  \
  }
// Expand this outside any namespace, since each expansion opens ozr_core itself.
OZR_FOR_ALL_TYPES(OZR_CORE_PRODUCTS)
#undef OZR_CORE_PRODUCTS
