/* Dense BLAS. Matrices are column-major, arguments come by reference, integers have 64 bits.
 *
 * p is the letter of the element type T: s, d, c or z. So ozr_blas_dgemm stands in the line with ##gemm. R is the
 * real type of the same precision. Options are letters in either case: side "L" or "R", uplo "U" or "L", trans "N",
 * "T" or "C", diag "N" or "U". With any other letter, or a size or leading dimension that is too small, a routine
 * prints a warning that names it and the argument, and does nothing. */
#ifndef OZR_BLAS_H
#define OZR_BLAS_H

#include "types.h"

OZR_BEGIN_DECLARATIONS

/* Vectors. With a negative increment a vector runs backwards in memory, where a routine takes two. Those of a single
   vector need a positive one: with any other scal does nothing, and nrm2, asum, iamax and iamin answer 0. */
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
   of an n by n C. */
#define OZR_DECLARE_MATRIX_PRODUCTS(p, T)                                                                   \
  OZR_API void ozr_blas_##p##gemm(const char* transa, const char* transb, const int64_t* m,                 \
                                  const int64_t* n, const int64_t* k, const T* alpha, const T* a,           \
                                  const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c,  \
                                  const int64_t* ldc);                                                      \
  OZR_API void ozr_blas_##p##gemmt(const char* uplo, const char* transa, const char* transb,                \
                                   const int64_t* n, const int64_t* k, const T* alpha, const T* a,          \
                                   const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c, \
                                   const int64_t* ldc);
OZR_FOR_ALL_TYPES(OZR_DECLARE_MATRIX_PRODUCTS)
#undef OZR_DECLARE_MATRIX_PRODUCTS

/* A triangular A. trmm: B := alpha op(A) B or alpha B op(A), and trsm undoes it. */
#define OZR_DECLARE_TRIANGULAR(name, T)                                                                  \
  OZR_API void ozr_blas_##name(const char* side, const char* uplo, const char* transa, const char* diag, \
                               const int64_t* m, const int64_t* n, const T* alpha, const T* a,           \
                               const int64_t* lda, T* b, const int64_t* ldb);
#define OZR_DECLARE_TRMM_TRSM(p, T)  \
  OZR_DECLARE_TRIANGULAR(p##trmm, T) \
  OZR_DECLARE_TRIANGULAR(p##trsm, T) \
  OZR_DECLARE_TRIANGULAR(p##trsm_direct, T)
OZR_FOR_ALL_TYPES(OZR_DECLARE_TRMM_TRSM)
#undef OZR_DECLARE_TRMM_TRSM
#undef OZR_DECLARE_TRIANGULAR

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

/* The product in other forms, with the arguments of gemm. gemm3m makes three real products instead of four,
   at the price of a little accuracy. The direct forms, of other routines too, stay on the calling thread, but for
   direct_jit. */
#define OZR_DECLARE_PRODUCT(name, T, A)                                                                      \
  OZR_API void ozr_blas_##name(const char* transa, const char* transb, const int64_t* m, const int64_t* n,   \
                               const int64_t* k, const T* alpha, const A* a, const int64_t* lda, const T* b, \
                               const int64_t* ldb, const T* beta, T* c, const int64_t* ldc);
#define OZR_DECLARE_DIRECT_PRODUCTS(p, T)   \
  OZR_DECLARE_PRODUCT(p##gemm_direct, T, T) \
  OZR_DECLARE_PRODUCT(ozr_##p##gemm_direct_jit, T, T)
OZR_FOR_ALL_TYPES(OZR_DECLARE_DIRECT_PRODUCTS)
OZR_DECLARE_PRODUCT(cgemm3m, ozr_complex8, ozr_complex8)
OZR_DECLARE_PRODUCT(zgemm3m, ozr_complex16, ozr_complex16)
OZR_DECLARE_PRODUCT(cgemm3m_direct, ozr_complex8, ozr_complex8)
OZR_DECLARE_PRODUCT(zgemm3m_direct, ozr_complex16, ozr_complex16)
/* A real A, the others complex. */
OZR_DECLARE_PRODUCT(scgemm, ozr_complex8, float)
OZR_DECLARE_PRODUCT(dzgemm, ozr_complex16, double)
#undef OZR_DECLARE_DIRECT_PRODUCTS
#undef OZR_DECLARE_PRODUCT

#define OZR_DECLARE_DIRECT_UPDATES(p, T)                                                                    \
  OZR_API void ozr_blas_##p##axpy_direct(const int64_t* n, const T* alpha, const T* x, const int64_t* incx, \
                                         T* y, const int64_t* incy);                                        \
  OZR_API void ozr_blas_##p##syrk_direct(const char* uplo, const char* trans, const int64_t* n,             \
                                         const int64_t* k, const T* alpha, const T* a, const int64_t* lda,  \
                                         const T* beta, T* c, const int64_t* ldc);
OZR_FOR_ALL_TYPES(OZR_DECLARE_DIRECT_UPDATES)
#undef OZR_DECLARE_DIRECT_UPDATES
#define OZR_DECLARE_DIRECT_DOT(p, T)                                                                \
  OZR_API T ozr_blas_##p##dot_direct(const int64_t* n, const T* x, const int64_t* incx, const T* y, \
                                     const int64_t* incy);
OZR_FOR_REAL_TYPES(OZR_DECLARE_DIRECT_DOT)
#undef OZR_DECLARE_DIRECT_DOT

/* trmm with the triangle in packed storage, its columns one after the other. */
#define OZR_DECLARE_PACKED_TRMM(p, T)                                                                        \
  OZR_API void ozr_blas_##p##ptrmm(const char* side, const char* uplo, const char* transa, const char* diag, \
                                   const int64_t* m, const int64_t* n, const T* alpha, const T* ap, T* b,    \
                                   const int64_t* ldb);
OZR_FOR_REAL_TYPES(OZR_DECLARE_PACKED_TRMM)
#undef OZR_DECLARE_PACKED_TRMM

/* Compact format: many matrices of one shape, of which a few at a time lie interleaved element by element.
   All arguments come by value but complex scalars. Options are the numbers of the C interface of BLAS: layout
   101 by rows, 102 by columns; trans 111 to 113; uplo 121 upper, 122 lower; diag 131, 132 unit; side 141
   left, 142 right. gepack and geunpack convert `count` m by n matrices, whose addresses are in a.

   The formats 181, 182 and 183 interleave as many matrices as 16, 32 and 64 bytes hold real numbers;
   get_format tells which suits the processor. A packed array has ldp * n elements for each matrix, by rows
   ldp * m, and room for as many matrices as make the last group complete. */
OZR_API int32_t ozr_blas_get_format_compact(void);
#define OZR_DECLARE_COMPACT(p, T, scalar)                                                                \
  OZR_API void ozr_blas_##p##gepack_compact(int32_t layout, int64_t m, int64_t n, const T* const* a,     \
                                            int64_t lda, T* packed, int64_t ldp, int32_t format,         \
                                            int64_t count);                                              \
  OZR_API void ozr_blas_##p##geunpack_compact(int32_t layout, int64_t m, int64_t n, T* const* a,         \
                                              int64_t lda, const T* packed, int64_t ldp, int32_t format, \
                                              int64_t count);                                            \
  OZR_API void ozr_blas_##p##gemm_compact(int32_t layout, int32_t transa, int32_t transb, int64_t m,     \
                                          int64_t n, int64_t k, scalar alpha, const T* a, int64_t lda,   \
                                          const T* b, int64_t ldb, scalar beta, T* c, int64_t ldc,       \
                                          int32_t format, int64_t count);                                \
  OZR_API void ozr_blas_##p##trsm_compact(int32_t layout, int32_t side, int32_t uplo, int32_t transa,    \
                                          int32_t diag, int64_t m, int64_t n, scalar alpha, const T* a,  \
                                          int64_t lda, T* b, int64_t ldb, int32_t format, int64_t count);
OZR_DECLARE_COMPACT(s, float, float)
OZR_DECLARE_COMPACT(d, double, double)
OZR_DECLARE_COMPACT(c, ozr_complex8, const ozr_complex8*)
OZR_DECLARE_COMPACT(z, ozr_complex16, const ozr_complex16*)
#undef OZR_DECLARE_COMPACT

/* Batches: many operations in one call, done in their order. Those of a group share options, sizes and
   scalars, which come in arrays with an element a group; each operation has its own vectors and matrices. All
   integers have 64 bits when narrow is 0, else 32. The operands of a strided batch lie at fixed distances, in
   elements. */
#define OZR_DECLARE_PRODUCTS(p, T, routine)                                                                \
  OZR_API void ozr_blas_##p##routine(                                                                      \
      const char* transa, const char* transb, const void* m, const void* n, const void* k, const T* alpha, \
      const T* const* a, const void* lda, const T* const* b, const void* ldb, const T* beta, T* const* c,  \
      const void* ldc, const void* group_count, const void* group_size, int32_t narrow);
#define OZR_DECLARE_BATCHES(p, T)                                                                           \
  OZR_API void ozr_blas_##p##axpy_batch(const void* n, const T* alpha, const T* const* x, const void* incx, \
                                        T* const* y, const void* incy, const void* group_count,             \
                                        const void* group_size, int32_t narrow);                            \
  OZR_API void ozr_blas_##p##axpy_batch_strided(                                                            \
      const int64_t* n, const T* alpha, const T* x, const int64_t* incx, const int64_t* stridex, T* y,      \
      const int64_t* incy, const int64_t* stridey, const int64_t* batch_size);                              \
  OZR_DECLARE_PRODUCTS(p, T, gemm_batch)                                                                    \
  OZR_API void ozr_blas_##p##gemm_batch_strided(                                                            \
      const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,         \
      const T* alpha, const T* a, const int64_t* lda, const int64_t* stridea, const T* b,                   \
      const int64_t* ldb, const int64_t* strideb, const T* beta, T* c, const int64_t* ldc,                  \
      const int64_t* stridec, const int64_t* batch_size);                                                   \
  OZR_API void ozr_blas_##p##trsm_batch(const char* side, const char* uplo, const char* transa,             \
                                        const char* diag, const void* m, const void* n, const T* alpha,     \
                                        const T* const* a, const void* lda, T* const* b, const void* ldb,   \
                                        const void* group_count, const void* group_size, int32_t narrow);   \
  OZR_API void ozr_blas_##p##trsm_batch_strided(                                                            \
      const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m,           \
      const int64_t* n, const T* alpha, const T* a, const int64_t* lda, const int64_t* stridea, T* b,       \
      const int64_t* ldb, const int64_t* strideb, const int64_t* batch_size);
OZR_FOR_ALL_TYPES(OZR_DECLARE_BATCHES)
OZR_DECLARE_PRODUCTS(c, ozr_complex8, gemm3m_batch)
OZR_DECLARE_PRODUCTS(z, ozr_complex16, gemm3m_batch)
#undef OZR_DECLARE_BATCHES
#undef OZR_DECLARE_PRODUCTS

/* Products of 16- and 8-bit matrices. The integer ones add an offset to every element:
   C := alpha (op(A) + ao) (op(B) + bo) + beta C + co. co has one value for all of C when offsetc is "F", one
   for each row when it is "C", one for each column when it is "R". Results are rounded to the nearest
   integer, halves away from zero, and clamped to 32 bits; a NaN gives the least of them. */
OZR_API void ozr_blas_gemm_bf16bf16f32(const char* transa, const char* transb, const int64_t* m,
                                       const int64_t* n, const int64_t* k, const float* alpha,
                                       const ozr_bf16* a, const int64_t* lda, const ozr_bf16* b,
                                       const int64_t* ldb, const float* beta, float* c, const int64_t* ldc);
#define OZR_DECLARE_INTEGER_PRODUCT(name, A, B)                                                      \
  OZR_API void ozr_blas_gemm_##name(const char* transa, const char* transb, const char* offsetc,     \
                                    const int64_t* m, const int64_t* n, const int64_t* k,            \
                                    const float* alpha, const A* a, const int64_t* lda, const A* ao, \
                                    const B* b, const int64_t* ldb, const A* bo, const float* beta,  \
                                    int32_t* c, const int64_t* ldc, const int32_t* co);
OZR_DECLARE_INTEGER_PRODUCT(s16s16s32, int16_t, int16_t)
OZR_DECLARE_INTEGER_PRODUCT(s8u8s32, int8_t, uint8_t)

/* An operand that serves several products can be packed once, into a buffer of pack_get_size bytes.
   `identifier` tells which one it will be, "A" or "B"; trans, m, n and k are those of the products. compute
   takes such a buffer in place of the operand, with "P" for its trans, and any leading dimension, also a null
   pointer. Otherwise it has the arguments of the product, but that in s and d alpha goes into the packed
   copy. */
#define OZR_DECLARE_PACK_SIZE(product)                                                         \
  OZR_API int64_t ozr_blas_##product##_pack_get_size(const char* identifier, const int64_t* m, \
                                                     const int64_t* n, const int64_t* k);
#define OZR_DECLARE_PACKED_PRODUCT(p, T)                                                                    \
  OZR_DECLARE_PACK_SIZE(p##gemm)                                                                            \
  OZR_API void ozr_blas_##p##gemm_pack(const char* identifier, const char* trans, const int64_t* m,         \
                                       const int64_t* n, const int64_t* k, const T* alpha, const T* source, \
                                       const int64_t* ld, void* buffer);                                    \
  OZR_API void ozr_blas_##p##gemm_compute(const char* transa, const char* transb, const int64_t* m,         \
                                          const int64_t* n, const int64_t* k, const void* a,                \
                                          const int64_t* lda, const void* b, const int64_t* ldb,            \
                                          const T* beta, T* c, const int64_t* ldc);
OZR_FOR_REAL_TYPES(OZR_DECLARE_PACKED_PRODUCT)
#define OZR_DECLARE_LOW_PRECISION_PACK(name)                                                            \
  OZR_DECLARE_PACK_SIZE(gemm_##name)                                                                    \
  OZR_API void ozr_blas_gemm_##name##_pack(const char* identifier, const char* trans, const int64_t* m, \
                                           const int64_t* n, const int64_t* k, const void* source,      \
                                           const int64_t* ld, void* buffer);
OZR_DECLARE_LOW_PRECISION_PACK(bf16bf16f32)
OZR_DECLARE_LOW_PRECISION_PACK(s16s16s32)
OZR_DECLARE_LOW_PRECISION_PACK(s8u8s32)
OZR_API void ozr_blas_gemm_bf16bf16f32_compute(const char* transa, const char* transb, const int64_t* m,
                                               const int64_t* n, const int64_t* k, const float* alpha,
                                               const void* a, const int64_t* lda, const void* b,
                                               const int64_t* ldb, const float* beta, float* c,
                                               const int64_t* ldc);
#define OZR_DECLARE_INTEGER_COMPUTE(name, offset)                                                      \
  OZR_API void ozr_blas_gemm_##name##_compute(                                                         \
      const char* transa, const char* transb, const char* offsetc, const int64_t* m, const int64_t* n, \
      const int64_t* k, const float* alpha, const void* a, const int64_t* lda, const offset* ao,       \
      const void* b, const int64_t* ldb, const offset* bo, const float* beta, int32_t* c,              \
      const int64_t* ldc, const int32_t* co);
OZR_DECLARE_INTEGER_COMPUTE(s16s16s32, int16_t)
OZR_DECLARE_INTEGER_COMPUTE(s8u8s32, int8_t)
#undef OZR_DECLARE_INTEGER_PRODUCT
#undef OZR_DECLARE_PACK_SIZE
#undef OZR_DECLARE_PACKED_PRODUCT
#undef OZR_DECLARE_LOW_PRECISION_PACK
#undef OZR_DECLARE_INTEGER_COMPUTE

OZR_END_DECLARATIONS

#endif
