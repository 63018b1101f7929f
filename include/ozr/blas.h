/* Dense BLAS. Matrices are column-major, arguments come by reference, integers have 64 bits.
 *
 * p is the letter of the element type T: s, d, c or z; R is the real type of the same precision. Options are
 * letters in either case: side "L" or "R", uplo "U" or "L", trans "N", "T" or "C", diag "N" or "U". */
#ifndef OZR_BLAS_H
#define OZR_BLAS_H

#include "types.h"

OZR_BEGIN_DECLARATIONS

/* Vectors. With a negative increment a vector runs backwards in memory. */
#define OZR_DECLARE_VECTOR_UPDATES(p, T)                                                                   \
  OZR_API void ozr_blas_##p##axpy(const int64_t* n, const T* alpha, const T* x, const int64_t* incx, T* y, \
                                  const int64_t* incy);                                                    \
  OZR_API void ozr_blas_##p##axpby(const int64_t* n, const T* alpha, const T* x, const int64_t* incx,      \
                                   const T* beta, T* y, const int64_t* incy);                              \
  OZR_API void ozr_blas_##p##copy(const int64_t* n, const T* x, const int64_t* incx, T* y,                 \
                                  const int64_t* incy);                                                    \
  OZR_API void ozr_blas_##p##swap(const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy); \
  OZR_API void ozr_blas_##p##scal(const int64_t* n, const T* alpha, T* x, const int64_t* incx);            \
  OZR_API int64_t ozr_blas_i##p##amax(const int64_t* n, const T* x, const int64_t* incx);                  \
  OZR_API int64_t ozr_blas_i##p##amin(const int64_t* n, const T* x, const int64_t* incx);
OZR_FOR_ALL_TYPES(OZR_DECLARE_VECTOR_UPDATES)
#undef OZR_DECLARE_VECTOR_UPDATES

/* x := c x + s y and y := c y - conj(s) x, with a real c. */
#define OZR_DECLARE_ROTATION(name, T, R, S)                                                            \
  OZR_API void ozr_blas_##name(const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy, \
                               const R* c, const S* s);
OZR_DECLARE_ROTATION(srot, float, float, float)
OZR_DECLARE_ROTATION(drot, double, double, double)
OZR_DECLARE_ROTATION(crot, ozr_complex8, float, ozr_complex8)
OZR_DECLARE_ROTATION(zrot, ozr_complex16, double, ozr_complex16)
OZR_DECLARE_ROTATION(csrot, ozr_complex8, float, float)
OZR_DECLARE_ROTATION(zdrot, ozr_complex16, double, double)
#undef OZR_DECLARE_ROTATION

#define OZR_DECLARE_REAL_VECTORS(p, T)                                                                    \
  OZR_API void ozr_blas_##p##rotm(const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy, \
                                  const T* param);                                                        \
  OZR_API T ozr_blas_##p##dot(const int64_t* n, const T* x, const int64_t* incx, const T* y,              \
                              const int64_t* incy);                                                       \
  OZR_API T ozr_blas_##p##asum(const int64_t* n, const T* x, const int64_t* incx);                        \
  OZR_API T ozr_blas_##p##nrm2(const int64_t* n, const T* x, const int64_t* incx);
OZR_FOR_REAL_TYPES(OZR_DECLARE_REAL_VECTORS)
#undef OZR_DECLARE_REAL_VECTORS

/* Products of float vectors that are summed in double; sdsdot adds sb. */
OZR_API double ozr_blas_dsdot(const int64_t* n, const float* x, const int64_t* incx, const float* y,
                              const int64_t* incy);
OZR_API float ozr_blas_sdsdot(const int64_t* n, const float* sb, const float* x, const int64_t* incx,
                              const float* y, const int64_t* incy);

/* dotc conjugates x, dotu doesn't. asum adds |re| + |im|. */
#define OZR_DECLARE_COMPLEX_VECTORS(p, r, T, R)                                                             \
  OZR_API void ozr_blas_##p##r##scal(const int64_t* n, const R* alpha, T* x, const int64_t* incx);          \
  OZR_API void ozr_blas_##p##dotc(T* result, const int64_t* n, const T* x, const int64_t* incx, const T* y, \
                                  const int64_t* incy);                                                     \
  OZR_API void ozr_blas_##p##dotu(T* result, const int64_t* n, const T* x, const int64_t* incx, const T* y, \
                                  const int64_t* incy);                                                     \
  OZR_API R ozr_blas_##r##p##asum(const int64_t* n, const T* x, const int64_t* incx);                       \
  OZR_API R ozr_blas_##r##p##nrm2(const int64_t* n, const T* x, const int64_t* incx);
OZR_DECLARE_COMPLEX_VECTORS(c, s, ozr_complex8, float)
OZR_DECLARE_COMPLEX_VECTORS(z, d, ozr_complex16, double)
#undef OZR_DECLARE_COMPLEX_VECTORS

/* A matrix and vectors. gemv: y := alpha op(A) x + beta y, with A m by n. trmv: x := op(A) x, and trsv undoes
   it. */
#define OZR_DECLARE_MATRIX_VECTOR(p, T)                                                                    \
  OZR_API void ozr_blas_##p##gemv(const char* trans, const int64_t* m, const int64_t* n, const T* alpha,   \
                                  const T* a, const int64_t* lda, const T* x, const int64_t* incx,         \
                                  const T* beta, T* y, const int64_t* incy);                               \
  OZR_API void ozr_blas_##p##trmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, \
                                  const T* a, const int64_t* lda, T* x, const int64_t* incx);              \
  OZR_API void ozr_blas_##p##trsv(const char* uplo, const char* trans, const char* diag, const int64_t* n, \
                                  const T* a, const int64_t* lda, T* x, const int64_t* incx);
OZR_FOR_ALL_TYPES(OZR_DECLARE_MATRIX_VECTOR)
#undef OZR_DECLARE_MATRIX_VECTOR

/* A := alpha x y' + A; gerc conjugates y. */
#define OZR_DECLARE_OUTER_PRODUCT(name, T)                                                     \
  OZR_API void ozr_blas_##name(const int64_t* m, const int64_t* n, const T* alpha, const T* x, \
                               const int64_t* incx, const T* y, const int64_t* incy, T* a,     \
                               const int64_t* lda);
OZR_DECLARE_OUTER_PRODUCT(sger, float)
OZR_DECLARE_OUTER_PRODUCT(dger, double)
OZR_DECLARE_OUTER_PRODUCT(cgeru, ozr_complex8)
OZR_DECLARE_OUTER_PRODUCT(zgeru, ozr_complex16)
OZR_DECLARE_OUTER_PRODUCT(cgerc, ozr_complex8)
OZR_DECLARE_OUTER_PRODUCT(zgerc, ozr_complex16)
#undef OZR_DECLARE_OUTER_PRODUCT

/* Symmetric and Hermitian matrices, of which one triangle is read and written.
   y := alpha A x + beta y;  A := alpha x x' + A;  A := alpha x y' + conj(alpha) y x' + A. */
#define OZR_DECLARE_SYMMETRIC_VECTOR(p, kind, T, R)                                                       \
  OZR_API void ozr_blas_##p##kind##mv(const char* uplo, const int64_t* n, const T* alpha, const T* a,     \
                                      const int64_t* lda, const T* x, const int64_t* incx, const T* beta, \
                                      T* y, const int64_t* incy);                                         \
  OZR_API void ozr_blas_##p##kind##r(const char* uplo, const int64_t* n, const R* alpha, const T* x,      \
                                     const int64_t* incx, T* a, const int64_t* lda);                      \
  OZR_API void ozr_blas_##p##kind##r2(const char* uplo, const int64_t* n, const T* alpha, const T* x,     \
                                      const int64_t* incx, const T* y, const int64_t* incy, T* a,         \
                                      const int64_t* lda);
OZR_DECLARE_SYMMETRIC_VECTOR(s, sy, float, float)
OZR_DECLARE_SYMMETRIC_VECTOR(d, sy, double, double)
OZR_DECLARE_SYMMETRIC_VECTOR(c, he, ozr_complex8, float)
OZR_DECLARE_SYMMETRIC_VECTOR(z, he, ozr_complex16, double)
#undef OZR_DECLARE_SYMMETRIC_VECTOR

/* gemm: C := alpha op(A) op(B) + beta C, with C m by n and k the inner dimension. gemmt writes one triangle
   of an n by n C. trmm: B := alpha op(A) B or alpha B op(A), and trsm undoes it. */
#define OZR_DECLARE_MATRIX_PRODUCTS(p, T)                                                                   \
  OZR_API void ozr_blas_##p##gemm(const char* transa, const char* transb, const int64_t* m,                 \
                                  const int64_t* n, const int64_t* k, const T* alpha, const T* a,           \
                                  const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c,  \
                                  const int64_t* ldc);                                                      \
  OZR_API void ozr_blas_##p##gemmt(const char* uplo, const char* transa, const char* transb,                \
                                   const int64_t* n, const int64_t* k, const T* alpha, const T* a,          \
                                   const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c, \
                                   const int64_t* ldc);                                                     \
  OZR_API void ozr_blas_##p##trmm(const char* side, const char* uplo, const char* transa, const char* diag, \
                                  const int64_t* m, const int64_t* n, const T* alpha, const T* a,           \
                                  const int64_t* lda, T* b, const int64_t* ldb);                            \
  OZR_API void ozr_blas_##p##trsm(const char* side, const char* uplo, const char* transa, const char* diag, \
                                  const int64_t* m, const int64_t* n, const T* alpha, const T* a,           \
                                  const int64_t* lda, T* b, const int64_t* ldb);
OZR_FOR_ALL_TYPES(OZR_DECLARE_MATRIX_PRODUCTS)
#undef OZR_DECLARE_MATRIX_PRODUCTS

/* symm: C := alpha A B + beta C or alpha B A + beta C, with a symmetric A. syrk: C := alpha op(A) op(A)' +
   beta C. syr2k: C := alpha op(A) op(B)' + alpha op(B) op(A)' + beta C. Of symmetric and Hermitian matrices
   one triangle is read and written. */
#define OZR_DECLARE_SYMMETRIC_PRODUCTS(p, T)                                                                \
  OZR_API void ozr_blas_##p##symm(const char* side, const char* uplo, const int64_t* m, const int64_t* n,   \
                                  const T* alpha, const T* a, const int64_t* lda, const T* b,               \
                                  const int64_t* ldb, const T* beta, T* c, const int64_t* ldc);             \
  OZR_API void ozr_blas_##p##syrk(const char* uplo, const char* trans, const int64_t* n, const int64_t* k,  \
                                  const T* alpha, const T* a, const int64_t* lda, const T* beta, T* c,      \
                                  const int64_t* ldc);                                                      \
  OZR_API void ozr_blas_##p##syr2k(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, \
                                   const T* alpha, const T* a, const int64_t* lda, const T* b,              \
                                   const int64_t* ldb, const T* beta, T* c, const int64_t* ldc);
OZR_FOR_ALL_TYPES(OZR_DECLARE_SYMMETRIC_PRODUCTS)
#undef OZR_DECLARE_SYMMETRIC_PRODUCTS

/* The same for Hermitian matrices. The second product of her2k takes conj(alpha). */
#define OZR_DECLARE_HERMITIAN_PRODUCTS(p, T, R)                                                             \
  OZR_API void ozr_blas_##p##hemm(const char* side, const char* uplo, const int64_t* m, const int64_t* n,   \
                                  const T* alpha, const T* a, const int64_t* lda, const T* b,               \
                                  const int64_t* ldb, const T* beta, T* c, const int64_t* ldc);             \
  OZR_API void ozr_blas_##p##herk(const char* uplo, const char* trans, const int64_t* n, const int64_t* k,  \
                                  const R* alpha, const T* a, const int64_t* lda, const R* beta, T* c,      \
                                  const int64_t* ldc);                                                      \
  OZR_API void ozr_blas_##p##her2k(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, \
                                   const T* alpha, const T* a, const int64_t* lda, const T* b,              \
                                   const int64_t* ldb, const R* beta, T* c, const int64_t* ldc);
OZR_DECLARE_HERMITIAN_PRODUCTS(c, ozr_complex8, float)
OZR_DECLARE_HERMITIAN_PRODUCTS(z, ozr_complex16, double)
#undef OZR_DECLARE_HERMITIAN_PRODUCTS

OZR_END_DECLARATIONS

#endif
