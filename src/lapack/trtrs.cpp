// Systems of equations with a triangular matrix.

#include <algorithm>

#include "common/core/option_letters.h"
#include "src/lapack/invalid.h"
#include "src/lapack/solve_steps.h"

namespace ozr::lapack {
namespace {

// The answers are `info`.
template <class T>
std::int64_t trtrs(char uplo, char trans, char diag, std::int64_t n, std::int64_t nrhs, const T* a,
                   std::int64_t lda, T* b, std::int64_t ldb) {
  // Even with n = 0 a leading dimension must be at least 1.
  const std::int64_t least_ld = std::max<std::int64_t>(n, 1);
  // The first failing test wins, and its number is the argument's position in the entry point.
  // With n = 5 and both leading dimensions 4 the result is 7, not 9. Positions 6 and 8 are the
  // arrays, which aren't tested.
  const std::int64_t invalid = !core::triangles.have(uplo)         ? 1
                               : !core::transpositions.have(trans) ? 2
                               : !core::diagonals.have(diag)       ? 3
                               : n < 0                             ? 4
                               : nrhs < 0                          ? 5
                               : lda < least_ld                    ? 7
                               : ldb < least_ld                    ? 9
                                                                   : 0;
  // This must come before the letters are parsed below, which relies on their being known ones.
  if (invalid != 0) return refuse<T>("TRTRS", invalid);
  return solve_triangle(parse_triangle(uplo), parse_transpose<T>(trans), parse_diagonal(diag), n, nrhs, a,
                        lda, b, ldb);
}

}  // namespace
}  // namespace ozr::lapack

// Scalars and letters are read through their pointers before any test, so none of these may be
// null. Only `b` and `info` are writable; the matrix `a` stays const all the way down.
#define OZR_EXPORT_TRTRS(p, T)                                                                              \
  void ozr_lapack_##p##trtrs(const char* uplo, const char* trans, const char* diag, const int64_t* n,       \
                             const int64_t* nrhs, const T* a, const int64_t* lda, T* b, const int64_t* ldb, \
                             int64_t* info) {                                                               \
    *info = ozr::lapack::trtrs(*uplo, *trans, *diag, *n, *nrhs, a, *lda, b, *ldb);                          \
  }
OZR_FOR_ALL_TYPES(OZR_EXPORT_TRTRS)
