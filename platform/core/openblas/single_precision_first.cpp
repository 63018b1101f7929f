// Solvers that factor in single precision and refine the solution in double. LAPACK takes a residual that is no number
// for a small one, and such follow when elements lose most of their digits at the end of the smaller range. The linker
// sends calls through here, and these systems are solved in double, as they are when other steps fail.
// Seen in OpenBLAS 0.3.21.
#include <algorithm>
#include <cmath>

#include "ozr/lapack_core.h"

namespace {

template <class T>
bool is_finite(int64_t n, const T* column) {
  return std::all_of(column, column + n,
                     [](const T& x) { return std::isfinite(std::real(x)) && std::isfinite(std::imag(x)); });
}

// Calls solve() for X = B in place of a refined X that isn't finite.
template <class T, class Solve>
void check_refined(int64_t n, int64_t nrhs, const T* b, int64_t ldb, T* x, int64_t ldx, int64_t* iter,
                   int64_t info, const Solve& solve) {
  if (info != 0 || *iter < 0) return;
  int64_t sound = 0;
  while (sound < nrhs && is_finite(n, x + sound * ldx)) ++sound;
  if (sound == nrhs) return;
  constexpr int64_t no_single_factors = -3;
  *iter = no_single_factors;
  for (int64_t j = 0; j < nrhs; ++j) std::copy_n(b + j * ldb, n, x + j * ldx);
  solve();
}

}  // namespace

// The complex ones have a further array for real numbers.
#define OZR_SINGLE_FIRST(p, pair, T, S, ...)                                                                 \
  extern "C" decltype(ozr_lapack_##p##gesv) p##gesv_;                                                        \
  extern "C" decltype(ozr_lapack_##p##posv) p##posv_;                                                        \
  extern "C" decltype(ozr_lapack_##pair##gesv) __real_##pair##gesv_, __wrap_##pair##gesv_;                   \
  extern "C" decltype(ozr_lapack_##pair##posv) __real_##pair##posv_, __wrap_##pair##posv_;                   \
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
    __real_##pair##posv_(uplo, n, nrhs, a, lda, b, ldb, x, ldx, work, swork, __VA_OPT__(__VA_ARGS__, ) iter, \
                         info);                                                                              \
    check_refined(*n, *nrhs, b, *ldb, x, *ldx, iter, *info,                                                  \
                  [&] { p##posv_(uplo, n, nrhs, a, lda, x, ldx, info); });                                   \
  }
OZR_SINGLE_FIRST(d, ds, double, float)
OZR_SINGLE_FIRST(z, zc, ozr_complex16, ozr_complex8, rwork)
