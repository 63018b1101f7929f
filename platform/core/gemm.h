// The general product on the calling thread, one overload per element type, for kernels that are built on it.
#pragma once

#include "include/ozr/blas.h"

#define OZR_CORE_GEMM(p, T)                                                                        \
  extern "C" decltype(ozr_blas_##p##gemm) ozr_blas_x##p##gemm;                                     \
  namespace ozr_core {                                                                             \
  inline void gemm(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, \
                   int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {              \
    ozr_blas_x##p##gemm(&transa, &transb, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);   \
  }                                                                                                \
  }
OZR_FOR_ALL_TYPES(OZR_CORE_GEMM)
#undef OZR_CORE_GEMM
