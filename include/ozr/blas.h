/* Dense BLAS. Matrices are column-major, arguments come by reference, integers have 64 bits. */
#ifndef OZR_BLAS_H
#define OZR_BLAS_H

#include "types.h"

OZR_BEGIN_DECLARATIONS

/* y := alpha op(A) x + beta y, with A m by n and op given by trans: "N", "T" or "C". */
#define OZR_DECLARE_GEMV(p, T)                                                                           \
  OZR_API void ozr_blas_##p##gemv(const char* trans, const int64_t* m, const int64_t* n, const T* alpha, \
                                  const T* a, const int64_t* lda, const T* x, const int64_t* incx,       \
                                  const T* beta, T* y, const int64_t* incy);
OZR_FOR_ALL_TYPES(OZR_DECLARE_GEMV)
#undef OZR_DECLARE_GEMV

OZR_END_DECLARATIONS

#endif
