// Systems of equations with a positive definite matrix, by its Cholesky factorisation.

#include <algorithm>

#include "common/core/option_letters.h"
#include "src/lapack/invalid.h"
#include "src/lapack/potrf.h"
#include "src/lapack/solve_steps.h"

namespace ozr::lapack {
namespace {

// The position of the first invalid argument, or 0: the same for both routines.
std::int64_t invalid_argument(char uplo, std::int64_t n, std::int64_t nrhs, std::int64_t lda,
                              std::int64_t ldb) {
  // At least 1 even when n is 0, so an empty system with lda = 0 is still refused.
  const std::int64_t least_ld = std::max<std::int64_t>(n, 1);
  // The first failure wins: n = -1 with ldb = 0 gives 2. The numbers count the arguments of the
  // entry points, where the arrays a and b stand at 4 and 6 and aren't checked.
  return !core::triangles.have(uplo) ? 1
         : n < 0                     ? 2
         : nrhs < 0                  ? 3
         : lda < least_ld            ? 5
         : ldb < least_ld            ? 7
                                     : 0;
}

template <class T>
void solve(triangle uplo, std::int64_t n, std::int64_t nrhs, const T* a, std::int64_t lda, T* b,
           std::int64_t ldb) {
  // A = U^H U is undone from the left, so U^H Y = B comes first and U X = Y second. For A = L L^H
  // the order is L, then L^H.
  const transpose first = uplo == triangle::upper ? transpose::conjugate : transpose::no,
                  second = uplo == triangle::upper ? transpose::no : transpose::conjugate;
  // Below order 512 this runs once for each slice of right sides, and x and columns describe that
  // slice, so b and nrhs mustn't be used inside. From 512 on it runs once with all columns, and
  // the threads share each trsm. Either way the second solve reads what the first left in x.
  solve_right_sides(n, nrhs, b, ldb, [=](auto steps, T* x, std::int64_t columns) {
    for (const transpose trans : {first, second})
      steps.trsm(side::left, uplo, trans, diagonal::stored, n, columns, T(1), a, lda, x, ldb);
  });
}

// The answers are `info`.
template <class T>
std::int64_t potrs(const char* uplo, std::int64_t n, std::int64_t nrhs, const T* a, std::int64_t lda, T* b,
                   std::int64_t ldb) {
  if (const std::int64_t invalid = invalid_argument(*uplo, n, nrhs, lda, ldb); invalid != 0)
    return refuse<T>("POTRS", invalid);
  if (n > 0 && nrhs > 0) solve(parse_triangle(*uplo), n, nrhs, a, lda, b, ldb);
  return 0;
}

template <class T>
std::int64_t posv(const char* uplo, std::int64_t n, std::int64_t nrhs, T* a, std::int64_t lda, T* b,
                  std::int64_t ldb) {
  // Checked before the factorisation, so that a bad nrhs or ldb leaves the matrix in a as it was.
  if (const std::int64_t invalid = invalid_argument(*uplo, n, nrhs, lda, ldb); invalid != 0)
    return refuse<T>("POSV", invalid);
  // The factor overwrites the stored triangle of a, which potrs then reads.
  const std::int64_t info = potrf(uplo, n, a, lda);
  // With a nonzero info b stays untouched: 3, for example, says that the leading minor of order 3
  // isn't positive definite.
  return info == 0 ? potrs(uplo, n, nrhs, a, lda, b, ldb) : info;
}

}  // namespace
}  // namespace ozr::lapack

#define OZR_EXPORT_SOLVES(p, T)                                                                   \
  void ozr_lapack_##p##potrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const T* a, \
                             const int64_t* lda, T* b, const int64_t* ldb, int64_t* info) {       \
    *info = ozr::lapack::potrs(uplo, *n, *nrhs, a, *lda, b, *ldb);                                \
  }                                                                                               \
  void ozr_lapack_##p##posv(const char* uplo, const int64_t* n, const int64_t* nrhs, T* a,        \
                            const int64_t* lda, T* b, const int64_t* ldb, int64_t* info) {        \
    *info = ozr::lapack::posv(uplo, *n, *nrhs, a, *lda, b, *ldb);                                 \
  }
OZR_FOR_ALL_TYPES(OZR_EXPORT_SOLVES)
