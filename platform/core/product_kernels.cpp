// Generated kernels for products of small matrices. This core generates none: its general product serves
// them, and callers that ask for a kernel of their own do without.
#include "ozr/blas.h"

#define OZR_PRODUCT_KERNEL(p, T)                                                                           \
  extern "C" decltype(ozr_blas_##p##gemm) ozr_blas_x##p##gemm;                                             \
  extern "C" OZR_API decltype(ozr_blas_##p##gemm) ozr_blas_ozr_##p##gemm_jit;                              \
  void ozr_blas_ozr_##p##gemm_jit(const char* transa, const char* transb, const int64_t* m,                \
                                  const int64_t* n, const int64_t* k, const T* alpha, const T* a,          \
                                  const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c, \
                                  const int64_t* ldc) {                                                    \
    ozr_blas_x##p##gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);                     \
  }
OZR_FOR_ALL_TYPES(OZR_PRODUCT_KERNEL)

extern "C" OZR_API int32_t ozr_blas_ozr_jit_destroy(void*) { return 0; }
