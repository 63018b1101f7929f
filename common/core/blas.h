// Sequential BLAS kernels of the core, one overload per element type. They take the arguments of the entry
// points in ozr/blas.h; here options are enums and scalars go by value.
#pragma once

#include <cstdint>

#include "common/element.h"
#include "common/options.h"
#include "ozr/blas.h"

// Declares the core's kernel of an entry point.
#define OZR_CORE_KERNEL(routine) extern "C" decltype(ozr_blas_##routine) core_ozr_blas_x##routine;

namespace ozr::core {

// Each wrapper takes scalars and increments by value because the kernels want addresses, and a
// parameter has one even when the caller passes a literal. The letter p is pasted before
// OZR_CORE_KERNEL expands: with p = s, p##axpy gives saxpy, so core_ozr_blas_xsaxpy is declared
// with the type of ozr_blas_saxpy and then called by axpy. For the index searches the i comes
// before the letter, as in isamax. iamax and iamin return the kernel's index as it is, without
// shifting its base, so callers must use the base of the entry points.
#define OZR_CORE_VECTOR_UPDATES(p, T)                                                                 \
  OZR_CORE_KERNEL(p##axpy)                                                                            \
  inline void axpy(std::int64_t n, T alpha, const T* x, std::int64_t incx, T* y, std::int64_t incy) { \
    core_ozr_blas_x##p##axpy(&n, &alpha, x, &incx, y, &incy);                                         \
  }                                                                                                   \
  OZR_CORE_KERNEL(p##axpby)                                                                           \
  inline void axpby(std::int64_t n, T alpha, const T* x, std::int64_t incx, T beta, T* y,             \
                    std::int64_t incy) {                                                              \
    core_ozr_blas_x##p##axpby(&n, &alpha, x, &incx, &beta, y, &incy);                                 \
  }                                                                                                   \
  OZR_CORE_KERNEL(p##copy)                                                                            \
  inline void copy(std::int64_t n, const T* x, std::int64_t incx, T* y, std::int64_t incy) {          \
    core_ozr_blas_x##p##copy(&n, x, &incx, y, &incy);                                                 \
  }                                                                                                   \
  OZR_CORE_KERNEL(p##swap)                                                                            \
  inline void swap(std::int64_t n, T* x, std::int64_t incx, T* y, std::int64_t incy) {                \
    core_ozr_blas_x##p##swap(&n, x, &incx, y, &incy);                                                 \
  }                                                                                                   \
  OZR_CORE_KERNEL(p##scal)                                                                            \
  inline void scal(std::int64_t n, T alpha, T* x, std::int64_t incx) {                                \
    core_ozr_blas_x##p##scal(&n, &alpha, x, &incx);                                                   \
  }                                                                                                   \
  OZR_CORE_KERNEL(i##p##amax)                                                                         \
  inline std::int64_t iamax(std::int64_t n, const T* x, std::int64_t incx) {                          \
    return core_ozr_blas_xi##p##amax(&n, x, &incx);                                                   \
  }                                                                                                   \
  OZR_CORE_KERNEL(i##p##amin)                                                                         \
  inline std::int64_t iamin(std::int64_t n, const T* x, std::int64_t incx) {                          \
    return core_ozr_blas_xi##p##amin(&n, x, &incx);                                                   \
  }
// After this, axpy, axpby, copy, swap, scal, iamax and iamin exist under one name for each element
// type, and the pointer type of the vector picks the overload. Templates over T can thus call them
// without knowing the letter. Each kernel takes its type from the public entry point through
// decltype, so a routine that ozr/blas.h does not declare stops the build here, and a changed
// signature there shows up as a compile error in the wrapper instead of a wrong call at run time.
OZR_FOR_ALL_TYPES(OZR_CORE_VECTOR_UPDATES)
#undef OZR_CORE_VECTOR_UPDATES

#define OZR_CORE_ROTATION(name, T, R, S)                                                        \
  OZR_CORE_KERNEL(name)                                                                         \
  inline void rot(std::int64_t n, T* x, std::int64_t incx, T* y, std::int64_t incy, R c, S s) { \
    core_ozr_blas_x##name(&n, x, &incx, y, &incy, &c, &s);                                      \
  }
OZR_CORE_ROTATION(srot, float, float, float)
OZR_CORE_ROTATION(drot, double, double, double)
OZR_CORE_ROTATION(crot, ozr_complex8, float, ozr_complex8)
OZR_CORE_ROTATION(zrot, ozr_complex16, double, ozr_complex16)
OZR_CORE_ROTATION(csrot, ozr_complex8, float, float)
OZR_CORE_ROTATION(zdrot, ozr_complex16, double, double)
#undef OZR_CORE_ROTATION

#define OZR_CORE_REAL_VECTORS(p, T)                                                                    \
  OZR_CORE_KERNEL(p##rotm)                                                                             \
  inline void rotm(std::int64_t n, T* x, std::int64_t incx, T* y, std::int64_t incy, const T* param) { \
    core_ozr_blas_x##p##rotm(&n, x, &incx, y, &incy, param);                                           \
  }                                                                                                    \
  OZR_CORE_KERNEL(p##dot)                                                                              \
  inline T dot(std::int64_t n, const T* x, std::int64_t incx, const T* y, std::int64_t incy) {         \
    return core_ozr_blas_x##p##dot(&n, x, &incx, y, &incy);                                            \
  }                                                                                                    \
  inline T dotc(std::int64_t n, const T* x, std::int64_t incx, const T* y, std::int64_t incy) {        \
    return dot(n, x, incx, y, incy);                                                                   \
  }                                                                                                    \
  OZR_CORE_KERNEL(p##asum)                                                                             \
  inline T asum(std::int64_t n, const T* x, std::int64_t incx) {                                       \
    return core_ozr_blas_x##p##asum(&n, x, &incx);                                                     \
  }                                                                                                    \
  OZR_CORE_KERNEL(p##nrm2)                                                                             \
  inline T nrm2(std::int64_t n, const T* x, std::int64_t incx) {                                       \
    return core_ozr_blas_x##p##nrm2(&n, x, &incx);                                                     \
  }
OZR_FOR_REAL_TYPES(OZR_CORE_REAL_VECTORS)
#undef OZR_CORE_REAL_VECTORS

OZR_CORE_KERNEL(dsdot)
inline double dsdot(std::int64_t n, const float* x, std::int64_t incx, const float* y, std::int64_t incy) {
  // Sums float products in double and returns double. It cannot be an overload of dot, since dot
  // for float has the same parameters and C++ does not overload on the return type alone. The
  // difference shows with x = {16777216, 1} and y = {1, 1}: the result here is 16777217, which a
  // float cannot hold, so dot can at best return 16777216.
  return core_ozr_blas_xdsdot(&n, x, &incx, y, &incy);
}
// Declared on its own, like dsdot, because the routine exists for float input only and there is no
// type letter to paste. The whole name is therefore passed to the macro.
OZR_CORE_KERNEL(sdsdot)
inline float sdsdot(std::int64_t n, float sb, const float* x, std::int64_t incx, const float* y,
                    std::int64_t incy) {
  // sb is added to the sum while it is still in double, and only the total is rounded to float.
  // With sb = -16777216, x = {16777216, 1} and y = {1, 1} the result is 1. Adding sb to the float
  // result of dot would give 0, because the 1 is already lost there. Note the order of arguments:
  // sb comes second, before the vectors.
  return core_ozr_blas_xsdsdot(&n, &sb, x, &incx, y, &incy);
}

// Two letters are needed because these routines mix a complex type T with its real type R. The
// real letter comes second in the scaling (csscal) but first where the result is real (scasum,
// dznrm2). The dot kernels hand back their complex value through a leading pointer, so the
// wrappers pass a local and return it. dotc conjugates x and dotu does not: for x = y = i they
// give 1 and -1. asum adds the absolute real and imaginary parts, so 3 + 4i counts 7, while nrm2
// gives 5.
#define OZR_CORE_COMPLEX_VECTORS(p, r, T, R)                                                    \
  OZR_CORE_KERNEL(p##r##scal)                                                                   \
  inline void scal(std::int64_t n, R alpha, T* x, std::int64_t incx) {                          \
    core_ozr_blas_x##p##r##scal(&n, &alpha, x, &incx);                                          \
  }                                                                                             \
  OZR_CORE_KERNEL(p##dotc)                                                                      \
  inline T dotc(std::int64_t n, const T* x, std::int64_t incx, const T* y, std::int64_t incy) { \
    T result;                                                                                   \
    core_ozr_blas_x##p##dotc(&result, &n, x, &incx, y, &incy);                                  \
    return result;                                                                              \
  }                                                                                             \
  OZR_CORE_KERNEL(p##dotu)                                                                      \
  inline T dotu(std::int64_t n, const T* x, std::int64_t incx, const T* y, std::int64_t incy) { \
    T result;                                                                                   \
    core_ozr_blas_x##p##dotu(&result, &n, x, &incx, y, &incy);                                  \
    return result;                                                                              \
  }                                                                                             \
  OZR_CORE_KERNEL(r##p##asum)                                                                   \
  inline R asum(std::int64_t n, const T* x, std::int64_t incx) {                                \
    return core_ozr_blas_x##r##p##asum(&n, x, &incx);                                           \
  }                                                                                             \
  OZR_CORE_KERNEL(r##p##nrm2)                                                                   \
  inline R nrm2(std::int64_t n, const T* x, std::int64_t incx) {                                \
    return core_ozr_blas_x##r##p##nrm2(&n, x, &incx);                                           \
  }
// Written out by hand because the macro takes four arguments, while the lists over element types
// used elsewhere here supply a letter and a type. These lines add a second scal for complex
// vectors: a float factor matches the real overload exactly and reaches csscal, while an
// ozr_complex8 factor goes to cscal. dotc now exists for real and complex types alike, so generic
// code can use it for both; dotu exists for complex types only.
OZR_CORE_COMPLEX_VECTORS(c, s, ozr_complex8, float)
OZR_CORE_COMPLEX_VECTORS(z, d, ozr_complex16, double)
#undef OZR_CORE_COMPLEX_VECTORS

#define OZR_CORE_MATRICES(p, T)                                                                              \
  OZR_CORE_KERNEL(p##gemv)                                                                                   \
  inline void gemv(transpose trans, std::int64_t m, std::int64_t n, T alpha, const T* a, std::int64_t lda,   \
                   const T* x, std::int64_t incx, T beta, T* y, std::int64_t incy) {                         \
    core_ozr_blas_x##p##gemv(letter(trans), &m, &n, &alpha, a, &lda, x, &incx, &beta, y, &incy);             \
  }                                                                                                          \
  /* With the upper triangle of A. */                                                                        \
  OZR_CORE_KERNEL(p##trmv)                                                                                   \
  inline void trmv(std::int64_t n, const T* a, std::int64_t lda, T* x) {                                     \
    const std::int64_t one = 1;                                                                              \
    core_ozr_blas_x##p##trmv("U", "N", "N", &n, a, &lda, x, &one);                                           \
  }                                                                                                          \
  OZR_CORE_KERNEL(p##trsv)                                                                                   \
  inline void trsv(triangle uplo, transpose trans, diagonal diag, std::int64_t n, const T* a,                \
                   std::int64_t lda, T* x, std::int64_t incx) {                                              \
    core_ozr_blas_x##p##trsv(letter(uplo), letter(trans), letter(diag), &n, a, &lda, x, &incx);              \
  }                                                                                                          \
  OZR_CORE_KERNEL(p##gemm)                                                                                   \
  inline void gemm(transpose transa, transpose transb, std::int64_t m, std::int64_t n, std::int64_t k,       \
                   T alpha, const T* a, std::int64_t lda, const T* b, std::int64_t ldb, T beta, T* c,        \
                   std::int64_t ldc) {                                                                       \
    core_ozr_blas_x##p##gemm(letter(transa), letter(transb), &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, \
                             &ldc);                                                                          \
  }                                                                                                          \
  OZR_CORE_KERNEL(p##gemmt)                                                                                  \
  inline void gemmt(triangle uplo, transpose transa, transpose transb, std::int64_t n, std::int64_t k,       \
                    T alpha, const T* a, std::int64_t lda, const T* b, std::int64_t ldb, T beta, T* c,       \
                    std::int64_t ldc) {                                                                      \
    core_ozr_blas_x##p##gemmt(letter(uplo), letter(transa), letter(transb), &n, &k, &alpha, a, &lda, b,      \
                              &ldb, &beta, c, &ldc);                                                         \
  }                                                                                                          \
  OZR_CORE_KERNEL(p##symm)                                                                                   \
  inline void symm(side where, triangle uplo, std::int64_t m, std::int64_t n, T alpha, const T* a,           \
                   std::int64_t lda, const T* b, std::int64_t ldb, T beta, T* c, std::int64_t ldc) {         \
    core_ozr_blas_x##p##symm(letter(where), letter(uplo), &m, &n, &alpha, a, &lda, b, &ldb, &beta, c, &ldc); \
  }                                                                                                          \
  OZR_CORE_KERNEL(p##syrk)                                                                                   \
  inline void syrk(triangle uplo, transpose trans, std::int64_t n, std::int64_t k, T alpha, const T* a,      \
                   std::int64_t lda, T beta, T* c, std::int64_t ldc) {                                       \
    core_ozr_blas_x##p##syrk(letter(uplo), letter(trans), &n, &k, &alpha, a, &lda, &beta, c, &ldc);          \
  }                                                                                                          \
  OZR_CORE_KERNEL(p##syr2k)                                                                                  \
  inline void syr2k(triangle uplo, transpose trans, std::int64_t n, std::int64_t k, T alpha, const T* a,     \
                    std::int64_t lda, const T* b, std::int64_t ldb, T beta, T* c, std::int64_t ldc) {        \
    core_ozr_blas_x##p##syr2k(letter(uplo), letter(trans), &n, &k, &alpha, a, &lda, b, &ldb, &beta, c,       \
                              &ldc);                                                                         \
  }                                                                                                          \
  OZR_CORE_KERNEL(p##trmm)                                                                                   \
  inline void trmm(side where, triangle uplo, transpose trans, diagonal diag, std::int64_t m,                \
                   std::int64_t n, T alpha, const T* a, std::int64_t lda, T* b, std::int64_t ldb) {          \
    core_ozr_blas_x##p##trmm(letter(where), letter(uplo), letter(trans), letter(diag), &m, &n, &alpha, a,    \
                             &lda, b, &ldb);                                                                 \
  }                                                                                                          \
  OZR_CORE_KERNEL(p##trsm)                                                                                   \
  inline void trsm(side where, triangle uplo, transpose trans, diagonal diag, std::int64_t m,                \
                   std::int64_t n, T alpha, const T* a, std::int64_t lda, T* b, std::int64_t ldb) {          \
    core_ozr_blas_x##p##trsm(letter(where), letter(uplo), letter(trans), letter(diag), &m, &n, &alpha, a,    \
                             &lda, b, &ldb);                                                                 \
  }
OZR_FOR_ALL_TYPES(OZR_CORE_MATRICES)
#undef OZR_CORE_MATRICES

// Updates and products in which real numbers are their own conjugates: A := alpha x y^H + A;
// y := A x and A := alpha x y^H + conj(alpha) y x^H + A for a symmetric or Hermitian A.
#define OZR_CORE_CONJUGATED(p, T, ger, symv, syr2)                                                          \
  OZR_CORE_KERNEL(p##ger)                                                                                   \
  inline void gerc(std::int64_t m, std::int64_t n, T alpha, const T* x, std::int64_t incx, const T* y,      \
                   std::int64_t incy, T* a, std::int64_t lda) {                                             \
    core_ozr_blas_x##p##ger(&m, &n, &alpha, x, &incx, y, &incy, a, &lda);                                   \
  }                                                                                                         \
  OZR_CORE_KERNEL(p##symv)                                                                                  \
  inline void hemv(triangle uplo, std::int64_t n, const T* a, std::int64_t lda, const T* x,                 \
                   std::int64_t incx, T* y) {                                                               \
    const T alpha = 1, beta = 0;                                                                            \
    const std::int64_t incy = 1;                                                                            \
    core_ozr_blas_x##p##symv(letter(uplo), &n, &alpha, a, &lda, x, &incx, &beta, y, &incy);                 \
  }                                                                                                         \
  OZR_CORE_KERNEL(p##syr2)                                                                                  \
  inline void her2(triangle uplo, std::int64_t n, T alpha, const T* x, std::int64_t incx, const T* y, T* a, \
                   std::int64_t lda) {                                                                      \
    const std::int64_t incy = 1;                                                                            \
    core_ozr_blas_x##p##syr2(letter(uplo), &n, &alpha, x, &incx, y, &incy, a, &lda);                        \
  }
OZR_CORE_CONJUGATED(s, float, ger, symv, syr2)
OZR_CORE_CONJUGATED(d, double, ger, symv, syr2)
OZR_CORE_CONJUGATED(c, ozr_complex8, gerc, hemv, her2)
OZR_CORE_CONJUGATED(z, ozr_complex16, gerc, hemv, her2)
#undef OZR_CORE_CONJUGATED

#define OZR_CORE_COMPLEX_MATRICES(p, T)                                                                      \
  OZR_CORE_KERNEL(p##gemm3m)                                                                                 \
  inline void gemm3m(transpose transa, transpose transb, std::int64_t m, std::int64_t n, std::int64_t k,     \
                     T alpha, const T* a, std::int64_t lda, const T* b, std::int64_t ldb, T beta, T* c,      \
                     std::int64_t ldc) {                                                                     \
    core_ozr_blas_x##p##gemm3m(letter(transa), letter(transb), &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta,  \
                               c, &ldc);                                                                     \
  }                                                                                                          \
  OZR_CORE_KERNEL(p##hemm)                                                                                   \
  inline void hemm(side where, triangle uplo, std::int64_t m, std::int64_t n, T alpha, const T* a,           \
                   std::int64_t lda, const T* b, std::int64_t ldb, T beta, T* c, std::int64_t ldc) {         \
    core_ozr_blas_x##p##hemm(letter(where), letter(uplo), &m, &n, &alpha, a, &lda, b, &ldb, &beta, c, &ldc); \
  }                                                                                                          \
  OZR_CORE_KERNEL(p##herk)                                                                                   \
  inline void herk(triangle uplo, transpose trans, std::int64_t n, std::int64_t k, real_of<T> alpha,         \
                   const T* a, std::int64_t lda, real_of<T> beta, T* c, std::int64_t ldc) {                  \
    core_ozr_blas_x##p##herk(letter(uplo), letter(trans), &n, &k, &alpha, a, &lda, &beta, c, &ldc);          \
  }                                                                                                          \
  OZR_CORE_KERNEL(p##her2k)                                                                                  \
  inline void her2k(triangle uplo, transpose trans, std::int64_t n, std::int64_t k, T alpha, const T* a,     \
                    std::int64_t lda, const T* b, std::int64_t ldb, real_of<T> beta, T* c,                   \
                    std::int64_t ldc) {                                                                      \
    core_ozr_blas_x##p##her2k(letter(uplo), letter(trans), &n, &k, &alpha, a, &lda, b, &ldb, &beta, c,       \
                              &ldc);                                                                         \
  }
OZR_FOR_COMPLEX_TYPES(OZR_CORE_COMPLEX_MATRICES)
#undef OZR_CORE_COMPLEX_MATRICES

}  // namespace ozr::core
#undef OZR_CORE_KERNEL
