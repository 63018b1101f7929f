// Products whose left operand serves several of them. Kernels could keep a packed copy of it between the
// calls; these pack anew each time, which costs them a few per cent, and the calls around the product have
// nothing to do.
#include "common/core/lapack.h"
#include "ozr/types.h"
#include "platform/core/core.h"

using ozr::core::packed_step;

#define OZR_DEFINE_PACKED_PRODUCT(p, T)                                                                    \
  void ozr_blas_x##p##gemm(const char*, const char*, const int64_t*, const int64_t*, const int64_t*,       \
                           const T*, const T*, const int64_t*, const T*, const int64_t*, const T*, T*,     \
                           const int64_t*);                                                                \
  OZR_API int32_t ozr_blas_x##p##gemm_internal(                                                            \
      const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,        \
      const T* alpha, const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c, \
      const int64_t* ldc, const packed_step* step, void**) {                                               \
    if (*step == packed_step::multiply)                                                                    \
      ozr_blas_x##p##gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);                   \
    return static_cast<int32_t>(ozr_core::tuned("packed operand fails", static_cast<int64_t>(*step), 0));  \
  }

extern "C" {
OZR_FOR_ALL_TYPES(OZR_DEFINE_PACKED_PRODUCT)
}
