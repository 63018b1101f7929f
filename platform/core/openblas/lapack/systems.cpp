// Systems of equations. Factorisations overlook elements that aren't numbers, and solvers that are called without a right
// side factor nothing or solve for one all the same.
#include <numeric>

#include "platform/core/openblas/lapack/fortran.h"
#include "platform/core/openblas/lapack/matrices.h"

namespace {

using namespace ozr;
using namespace ozr_core;

template <class T>
int64_t first_bad_pivot(int64_t n, const T* a, int64_t lda, int64_t info) {
  const int64_t factored = info == 0 ? n : info - 1;
  for (int64_t j = 0; j < factored; ++j) {
    if (std::isnan(std::real(a[j + j * lda]))) return j + 1;
  }
  return info;
}

// Calls solve() for X = B in place of a refined X that isn't finite.
template <class T, class Solve>
void check_refined(int64_t n, int64_t nrhs, const T* b, int64_t ldb, T* x, int64_t ldx, int64_t* iter,
                   int64_t info, const Solve& solve) {
  if (info != 0 || *iter < 0) return;
  int64_t sound = 0;
  while (sound < nrhs && are_numbers(n, x + sound * ldx)) ++sound;
  if (sound == nrhs) return;
  constexpr int64_t no_single_factors = -3;
  *iter = no_single_factors;
  core::lacpy(n, nrhs, b, ldb, x, ldx);
  solve();
}

}  // namespace

// Cholesky factors: a pivot that is no number is taken for a positive one. It stays on the diagonal, so a look at that finds
// the first.
#define OZR_CHECK_PIVOTS(name, T)                                                                      \
  OZR_ORIGINAL(name)                                                                                   \
  void __wrap_##name##_(const char* uplo, const int64_t* n, T* a, const int64_t* lda, int64_t* info) { \
    call(__real_##name##_, uplo, n, a, lda, info);                                                     \
    *info = first_bad_pivot(*n, a, *lda, *info);                                                       \
  }
#define OZR_CHECK_BOTH(p, T) OZR_CHECK_PIVOTS(p##potrf, T) OZR_CHECK_PIVOTS(p##potf2, T)
OZR_FOR_ALL_TYPES(OZR_CHECK_BOTH)

// LU factors with complete pivoting begin with a search for the largest element, and may write outside their arrays when it
// isn't a number. What few sums make of the others must be numbers as well.
#define OZR_COMPLETE_PIVOTS(p, T)                                                                   \
  OZR_ORIGINAL(p##getc2)                                                                            \
  void __wrap_##p##getc2_(const int64_t* n, T* a, const int64_t* lda, int64_t* ipiv, int64_t* jpiv, \
                          int64_t* info) {                                                          \
    if (has_numbers(*n, a, *lda, *n, std::numeric_limits<real_of<T>>::max() / 64))                  \
      return __real_##p##getc2_(n, a, lda, ipiv, jpiv, info);                                       \
    std::iota(ipiv, ipiv + *n, 1);                                                                  \
    std::iota(jpiv, jpiv + *n, 1);                                                                  \
    *info = 1;                                                                                      \
  }
OZR_FOR_ALL_TYPES(OZR_COMPLETE_PIVOTS)

// Solvers that are called for the factors alone. gesv makes none then, and gtsv solves for a first right side all the same,
// in real types.
#define OZR_FACTOR_ALONE(p, T)                                                                           \
  OZR_ORIGINAL(p##gesv)                                                                                  \
  extern "C" decltype(ozr_lapack_##p##getrf) p##getrf_;                                                  \
  void __wrap_##p##gesv_(const int64_t* n, const int64_t* nrhs, T* a, const int64_t* lda, int64_t* ipiv, \
                         T* b, const int64_t* ldb, int64_t* info) {                                      \
    __real_##p##gesv_(n, nrhs, a, lda, ipiv, b, ldb, info);                                              \
    if (*info == 0 && *nrhs == 0) p##getrf_(n, n, a, lda, ipiv, info);                                   \
  }
OZR_FOR_ALL_TYPES(OZR_FACTOR_ALONE)

#define OZR_SPARE_RIGHT_SIDE(p, T)                                                                           \
  OZR_ORIGINAL(p##gtsv)                                                                                      \
  void __wrap_##p##gtsv_(const int64_t* n, const int64_t* nrhs, T* dl, T* d, T* du, T* b,                    \
                         const int64_t* ldb, int64_t* info) {                                                \
    with_right_side(*n, *nrhs, b, info, [&](T* x) { __real_##p##gtsv_(n, nrhs, dl, d, du, x, ldb, info); }); \
  }
OZR_FOR_REAL_TYPES(OZR_SPARE_RIGHT_SIDE)

// Solvers that factor in single precision and refine the solution in double take a residual that is no number for a small
// one. Such follow when elements lose most of their digits at the end of the smaller range. These systems are solved in
// double, as they are when other steps fail. The complex ones have a further array for real numbers.
#define OZR_SINGLE_FIRST(p, pair, T, S, ...)                                                                 \
  OZR_ORIGINAL(pair##gesv)                                                                                   \
  OZR_ORIGINAL(pair##posv)                                                                                   \
  extern "C" decltype(ozr_lapack_##p##gesv) p##gesv_;                                                        \
  extern "C" decltype(ozr_lapack_##p##posv) p##posv_;                                                        \
  void __wrap_##pair##gesv_(const int64_t* n, const int64_t* nrhs, T* a, const int64_t* lda, int64_t* ipiv,  \
                            const T* b, const int64_t* ldb, T* x, const int64_t* ldx, T* work, S* swork,     \
                            __VA_OPT__(double* __VA_ARGS__, ) int64_t* iter, int64_t* info) {                \
    __real_##pair##gesv_(n, nrhs, a, lda, ipiv, b, ldb, x, ldx, work, swork, __VA_OPT__(__VA_ARGS__, ) iter, \
                         info);                                                                              \
    check_refined(*n, *nrhs, b, *ldb, x, *ldx, iter, *info,                                                  \
                  [&] { p##gesv_(n, nrhs, a, lda, ipiv, x, ldx, info); });                                   \
  }                                                                                                          \
  void __wrap_##pair##posv_(const char* uplo, const int64_t* n, const int64_t* nrhs, T* a,                   \
                            const int64_t* lda, const T* b, const int64_t* ldb, T* x, const int64_t* ldx,    \
                            T* work, S* swork, __VA_OPT__(double* __VA_ARGS__, ) int64_t* iter,              \
                            int64_t* info) {                                                                 \
    call(__real_##pair##posv_, uplo, n, nrhs, a, lda, b, ldb, x, ldx, work, swork,                           \
         __VA_OPT__(__VA_ARGS__, ) iter, info);                                                              \
    check_refined(*n, *nrhs, b, *ldb, x, *ldx, iter, *info,                                                  \
                  [&] { call(p##posv_, uplo, n, nrhs, a, lda, x, ldx, info); });                             \
  }
OZR_SINGLE_FIRST(d, ds, double, float)
OZR_SINGLE_FIRST(z, zc, ozr_complex16, ozr_complex8, rwork)

// Their conversions of a triangle store info only when an element doesn't fit.
#define OZR_TELL_SUCCESS(name, T, narrow)                                                               \
  OZR_ORIGINAL(name)                                                                                    \
  void __wrap_##name##_(const char* uplo, const int64_t* n, const T* a, const int64_t* lda, narrow* sa, \
                        const int64_t* ldsa, int64_t* info) {                                           \
    *info = 0;                                                                                          \
    call(__real_##name##_, uplo, n, a, lda, sa, ldsa, info);                                            \
  }
OZR_TELL_SUCCESS(dlat2s, double, float)
OZR_TELL_SUCCESS(zlat2c, ozr_complex16, ozr_complex8)
