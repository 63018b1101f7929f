// What solves with given factors are made of: triangular solves and row interchanges, for some right sides on the
// calling thread, or for all of them on all threads.
#pragma once

#include <cstdint>

#include "common/core/blas.h"
#include "common/core/lapack.h"
#include "src/blas/drivers.h"
#include "src/blas/pieces.h"

namespace ozr::lapack {

struct steps_of_a_thread {
  static void trsm(auto... arguments) { core::trsm(arguments...); }
  static void laswp(auto... arguments) { core::laswp(arguments...); }
};

struct steps_of_all_threads {
  static void trsm(auto... arguments) { blas::trsm(arguments...); }

  template <class T>
  static void laswp(std::int64_t n, T* a, std::int64_t lda, std::int64_t k1, std::int64_t k2,
                    const std::int64_t* ipiv, std::int64_t direction) {
    blas::for_slices(n, transfer_time<T>(2 * (k2 - k1 + 1) * n), [&](range columns) {
      core::laswp(columns.size(), a + columns.begin * lda, lda, k1, k2, ipiv, direction);
    });
  }
};

// Calls solve(steps, right sides, their number) for a matrix of order n. Each thread takes all steps for its share of
// the right sides. Only large triangles gain by the products that all threads make of one step.
template <class T, class Solve>
void solve_right_sides(std::int64_t n, std::int64_t nrhs, T* b, std::int64_t ldb, const Solve& solve) {
  constexpr std::int64_t large = 512;
  if (n >= large) return solve(steps_of_all_threads(), b, nrhs);
  blas::for_slices(nrhs, product_time<T>(n * n * nrhs), [&](range columns) {
    solve(steps_of_a_thread(), b + columns.begin * ldb, columns.size());
  });
}

// X with op(A) X = B for a triangle A, in place of B. The answer is `info`: the place of the first zero on the diagonal,
// with which nothing is solved, or 0.
template <class T>
std::int64_t solve_triangle(triangle uplo, transpose trans, diagonal diag, std::int64_t n, std::int64_t nrhs,
                            const T* a, std::int64_t lda, T* b, std::int64_t ldb) {
  if (diag == diagonal::stored)
    for (std::int64_t i = 0; i < n; ++i)
      if (a[i * (lda + 1)] == T(0)) return i + 1;
  blas::trsm(side::left, uplo, trans, diag, n, nrhs, T(1), a, lda, b, ldb);
  return 0;
}

}  // namespace ozr::lapack
