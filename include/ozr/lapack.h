/* Dense LAPACK. Matrices are column-major, arguments come by reference, integers have 64 bits. */
#ifndef OZR_LAPACK_H
#define OZR_LAPACK_H

#include "types.h"

OZR_BEGIN_DECLARATIONS

/* A = P L U with row interchanges; info names the first pivot that is zero. */
#define OZR_DECLARE_GETRF(p, T)                                                                    \
  OZR_API void ozr_lapack_##p##getrf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, \
                                     int64_t* ipiv, int64_t* info);
OZR_FOR_ALL_TYPES(OZR_DECLARE_GETRF)
#undef OZR_DECLARE_GETRF

/* Solves op(A) X = B with the factors that getrf left. */
#define OZR_DECLARE_GETRS(p, T)                                                                            \
  OZR_API void ozr_lapack_##p##getrs(const char* trans, const int64_t* n, const int64_t* nrhs, const T* a, \
                                     const int64_t* lda, const int64_t* ipiv, T* b, const int64_t* ldb,    \
                                     int64_t* info);
OZR_FOR_ALL_TYPES(OZR_DECLARE_GETRS)
#undef OZR_DECLARE_GETRS

OZR_END_DECLARATIONS

#endif
