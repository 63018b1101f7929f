/* Dense LAPACK. Matrices are column-major, arguments come by reference, integers have 64 bits.
 *
 * p is the letter of the element type T: s, d, c or z. Options are letters in either case. info is 0 after
 * success, -i when argument i is invalid, and -1002 when a calculation had to be given up; what a positive
 * value means stands with each routine. */
#ifndef OZR_LAPACK_H
#define OZR_LAPACK_H

#include "types.h"

OZR_BEGIN_DECLARATIONS

/* getrf: A = P L U with row interchanges, for an m by n matrix; info names the first pivot that is zero.
   getrs solves op(A) X = B with these factors. laswp makes the interchanges k1 to k2 in n columns. */
#define OZR_DECLARE_LU(p, T)                                                                               \
  OZR_API void ozr_lapack_##p##getrf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda,         \
                                     int64_t* ipiv, int64_t* info);                                        \
  OZR_API void ozr_lapack_##p##getrs(const char* trans, const int64_t* n, const int64_t* nrhs, const T* a, \
                                     const int64_t* lda, const int64_t* ipiv, T* b, const int64_t* ldb,    \
                                     int64_t* info);                                                       \
  OZR_API void ozr_lapack_##p##laswp(const int64_t* n, T* a, const int64_t* lda, const int64_t* k1,        \
                                     const int64_t* k2, const int64_t* ipiv, const int64_t* incx);
OZR_FOR_ALL_TYPES(OZR_DECLARE_LU)
#undef OZR_DECLARE_LU

/* potrf: A = U^H U or L L^H, for a positive definite matrix of which one triangle is read and written; info
   names the first leading minor that isn't positive definite. potrs solves A X = B with the factor. */
#define OZR_DECLARE_CHOLESKY(p, T)                                                                        \
  OZR_API void ozr_lapack_##p##potrf(const char* uplo, const int64_t* n, T* a, const int64_t* lda,        \
                                     int64_t* info);                                                      \
  OZR_API void ozr_lapack_##p##potrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const T* a, \
                                     const int64_t* lda, T* b, const int64_t* ldb, int64_t* info);
OZR_FOR_ALL_TYPES(OZR_DECLARE_CHOLESKY)
#undef OZR_DECLARE_CHOLESKY

/* The inverse of a triangular matrix, in place; info names the first zero on the diagonal. */
#define OZR_DECLARE_TRTRI(p, T)                                                                  \
  OZR_API void ozr_lapack_##p##trtri(const char* uplo, const char* diag, const int64_t* n, T* a, \
                                     const int64_t* lda, int64_t* info);
OZR_FOR_ALL_TYPES(OZR_DECLARE_TRTRI)
#undef OZR_DECLARE_TRTRI

/* Orthogonal factors, as QR, LQ, QL and RQ factorisations leave them in A and tau: Q is a product of k
   reflectors. The routines of complex types are called ung and unm. With lwork -1 they only store the best
   size of `work` in its first element.

   org: an m by n matrix with orthonormal columns, or rows, out of Q, in place of A. */
#define OZR_DECLARE_GENERATE_Q(name, T)                                                           \
  OZR_API void ozr_lapack_##name(const int64_t* m, const int64_t* n, const int64_t* k, T* a,      \
                                 const int64_t* lda, const T* tau, T* work, const int64_t* lwork, \
                                 int64_t* info);
/* orm: C := op(Q) C or C op(Q), with C m by n. */
#define OZR_DECLARE_APPLY_Q(name, T)                                                                      \
  OZR_API void ozr_lapack_##name(const char* side, const char* trans, const int64_t* m, const int64_t* n, \
                                 const int64_t* k, const T* a, const int64_t* lda, const T* tau, T* c,    \
                                 const int64_t* ldc, T* work, const int64_t* lwork, int64_t* info);
#define OZR_FOR_Q_FORMS(X, name, T) X(name##qr, T) X(name##lq, T) X(name##ql, T) X(name##rq, T)
OZR_FOR_Q_FORMS(OZR_DECLARE_GENERATE_Q, sorg, float)
OZR_FOR_Q_FORMS(OZR_DECLARE_GENERATE_Q, dorg, double)
OZR_FOR_Q_FORMS(OZR_DECLARE_GENERATE_Q, cung, ozr_complex8)
OZR_FOR_Q_FORMS(OZR_DECLARE_GENERATE_Q, zung, ozr_complex16)
OZR_FOR_Q_FORMS(OZR_DECLARE_APPLY_Q, sorm, float)
OZR_FOR_Q_FORMS(OZR_DECLARE_APPLY_Q, dorm, double)
OZR_FOR_Q_FORMS(OZR_DECLARE_APPLY_Q, cunm, ozr_complex8)
OZR_FOR_Q_FORMS(OZR_DECLARE_APPLY_Q, zunm, ozr_complex16)
#undef OZR_DECLARE_GENERATE_Q
#undef OZR_DECLARE_APPLY_Q

OZR_END_DECLARATIONS

#endif
