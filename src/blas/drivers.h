// The threaded routines of dense BLAS as C++ code calls them: options are enums, scalars and sizes
// go by value. One thread is used where the caller's budget says so, but for products with one
// vector. For vectors alone call the core's kernels (common/core/blas.h).
#pragma once

#include <cstdint>

#include "common/element.h"
#include "common/options.h"

namespace ozr::blas {

// Uses up to as many threads as the machine has cores. Without memory for the private sums it
// falls back to a single thread.
template <class T>
void gemv(transpose trans, std::int64_t m, std::int64_t n, T alpha, const T* a, std::int64_t lda, const T* x,
          std::int64_t incx, T beta, T* y, std::int64_t incy);

// Passes a C of one row or column on to gemv where it can, so such a product isn't held to the
// caller's budget either. Arguments aren't checked here but in the exported functions.
template <class T>
void gemm(transpose transa, transpose transb, std::int64_t m, std::int64_t n, std::int64_t k, T alpha,
          const T* a, std::int64_t lda, const T* b, std::int64_t ldb, T beta, T* c, std::int64_t ldc);

// A is square, of order m on the left of B and n on the right.
template <class T>
void symm(side where, triangle uplo, std::int64_t m, std::int64_t n, T alpha, const T* a, std::int64_t lda,
          const T* b, std::int64_t ldb, T beta, T* c, std::int64_t ldc);

// Differs from symm for complex types only: the triangle not given is the conjugate of the other.
template <class T>
void hemm(side where, triangle uplo, std::int64_t m, std::int64_t n, T alpha, const T* a, std::int64_t lda,
          const T* b, std::int64_t ldb, T beta, T* c, std::int64_t ldc);

// The product replaces B, so there is neither a C nor a beta.
template <class T>
void trmm(side where, triangle uplo, transpose trans, diagonal diag, std::int64_t m, std::int64_t n, T alpha,
          const T* a, std::int64_t lda, T* b, std::int64_t ldb);

// B holds the right-hand sides and receives the solutions. Nothing is returned that would report a
// singular A.
template <class T>
void trsm(side where, triangle uplo, transpose trans, diagonal diag, std::int64_t m, std::int64_t n, T alpha,
          const T* a, std::int64_t lda, T* b, std::int64_t ldb);

// For products known to be symmetric: C is n by n, and just the triangle named by uplo is updated.
template <class T>
void gemmt(triangle uplo, transpose transa, transpose transb, std::int64_t n, std::int64_t k, T alpha,
           const T* a, std::int64_t lda, const T* b, std::int64_t ldb, T beta, T* c, std::int64_t ldc);

template <class T>
void syrk(triangle uplo, transpose trans, std::int64_t n, std::int64_t k, T alpha, const T* a,
          std::int64_t lda, T beta, T* c, std::int64_t ldc);

// Both factors are real, as a complex one would make the diagonal of C complex and C no longer
// Hermitian.
template <class T>
void herk(triangle uplo, transpose trans, std::int64_t n, std::int64_t k, real_of<T> alpha, const T* a,
          std::int64_t lda, real_of<T> beta, T* c, std::int64_t ldc);

template <class T>
void syr2k(triangle uplo, transpose trans, std::int64_t n, std::int64_t k, T alpha, const T* a,
           std::int64_t lda, const T* b, std::int64_t ldb, T beta, T* c, std::int64_t ldc);

// Here alpha may be complex, because the second product takes its conjugate and the sum stays
// Hermitian; beta must be real as in herk.
template <class T>
void her2k(triangle uplo, transpose trans, std::int64_t n, std::int64_t k, T alpha, const T* a,
           std::int64_t lda, const T* b, std::int64_t ldb, real_of<T> beta, T* c, std::int64_t ldc);

}  // namespace ozr::blas
