// Systems of equations, A X = B, by the LU factorisation A = P L U.

#include <algorithm>

#include "common/core/option_letters.h"
#include "src/lapack/getrf.h"
#include "src/lapack/invalid.h"
#include "src/lapack/solve_steps.h"

namespace ozr::lapack {
namespace {

// X with op(P L U) X = B, in place of B.
template <class T>
void solve(transpose trans, std::int64_t n, std::int64_t nrhs, const T* a, std::int64_t lda,
           const std::int64_t* ipiv, T* b, std::int64_t ldb) {
  // The routines come from `steps`, and the lambda works on whatever columns of B it is handed. No
  // column of X depends on another, so B can be solved in groups.
  solve_right_sides(n, nrhs, b, ldb, [=](auto steps, T* x, std::int64_t columns) {
    const auto interchange_rows = [&](std::int64_t direction) {
      // Pivots 1 to n count from one. Direction -1 takes them from last to first, which undoes a
      // forward pass: with ipiv = {3, 3, 3}, rows (a, b, c) become (c, a, b) and then (a, b, c)
      // again.
      steps.laswp(columns, x, ldb, std::int64_t{1}, n, ipiv, direction);
    };
    const auto solve_triangle = [&](triangle uplo, diagonal diag) {
      steps.trsm(side::left, uplo, trans, diag, n, columns, T(1), a, lda, x, ldb);
    };
    if (trans == transpose::no) {
      interchange_rows(1);                                // X := P^T B
      solve_triangle(triangle::lower, diagonal::unit);    // X := L^-1 X
      solve_triangle(triangle::upper, diagonal::stored);  // X := U^-1 X
    } else {
      // Transposing reverses the product, op(A) = op(U) op(L) P^T, so U goes first and the
      // interchanges come last, backwards. `trans` reaches both solves, which covers the conjugate
      // case too.
      solve_triangle(triangle::upper, diagonal::stored);
      solve_triangle(triangle::lower, diagonal::unit);
      interchange_rows(-1);
    }
  });
}

// The answers are `info`.
template <class T>
std::int64_t getrs(char trans, std::int64_t n, std::int64_t nrhs, const T* a, std::int64_t lda,
                   const std::int64_t* ipiv, T* b, std::int64_t ldb) {
  const std::int64_t least_ld = std::max<std::int64_t>(n, 1);
  // The numbers are positions in the argument list of the entry point, and the first wrong
  // argument is the one reported.
  if (!core::transpositions.have(trans)) return refuse<T>("GETRS", 1);
  if (n < 0) return refuse<T>("GETRS", 2);
  if (nrhs < 0) return refuse<T>("GETRS", 3);
  if (lda < least_ld) return refuse<T>("GETRS", 5);
  if (ldb < least_ld) return refuse<T>("GETRS", 8);
  // Empty systems pass the same checks but touch no array. U needs a diagonal without zeros, since
  // nothing here looks for one.
  if (n > 0 && nrhs > 0) solve(parse_transpose<T>(trans), n, nrhs, a, lda, ipiv, b, ldb);
  return 0;
}

template <class T>
std::int64_t gesv(std::int64_t n, std::int64_t nrhs, T* a, std::int64_t lda, std::int64_t* ipiv, T* b,
                  std::int64_t ldb) {
  const std::int64_t least_ld = std::max<std::int64_t>(n, 1);
  // Checking everything before the factorisation leaves A intact when only `ldb` is wrong, and
  // reports positions in this routine's own list.
  if (n < 0) return refuse<T>("GESV", 1);
  if (nrhs < 0) return refuse<T>("GESV", 2);
  if (lda < least_ld) return refuse<T>("GESV", 4);
  if (ldb < least_ld) return refuse<T>("GESV", 7);
  // A and `ipiv` now hold the factors, even when `nrhs` is 0.
  const std::int64_t info = getrf(n, n, a, lda, ipiv);
  // After any nonzero info B is unchanged. For example, 2 means that U(2,2) is exactly zero, so
  // there is no division by it.
  return info == 0 ? getrs('N', n, nrhs, a, lda, ipiv, b, ldb) : info;
}

}  // namespace
}  // namespace ozr::lapack

#define OZR_EXPORT_SOLVES(p, T)                                                                             \
  void ozr_lapack_##p##getrs(const char* trans, const int64_t* n, const int64_t* nrhs, const T* a,          \
                             const int64_t* lda, const int64_t* ipiv, T* b, const int64_t* ldb,             \
                             int64_t* info) {                                                               \
    *info = ozr::lapack::getrs(*trans, *n, *nrhs, a, *lda, ipiv, b, *ldb);                                  \
  }                                                                                                         \
  void ozr_lapack_##p##gesv(const int64_t* n, const int64_t* nrhs, T* a, const int64_t* lda, int64_t* ipiv, \
                            T* b, const int64_t* ldb, int64_t* info) {                                      \
    *info = ozr::lapack::gesv(*n, *nrhs, a, *lda, ipiv, b, *ldb);                                           \
  }
OZR_FOR_ALL_TYPES(OZR_EXPORT_SOLVES)
