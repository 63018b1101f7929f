// Eigenvalues of symmetric and Hermitian bands, and of pairs of them. LAPACK writes outside a matrix that is smaller than
// its band, and doesn't end for elements that aren't numbers.
#include <algorithm>
#include <limits>

#include "common/options.h"
#include "platform/core/openblas/lapack/fortran.h"
#include "platform/core/openblas/lapack/matrices.h"

namespace {

using namespace ozr;
using namespace ozr_core;

// What lies inside the matrix of a band that reaches beyond it. LAPACK goes as far as the band.
template <class T>
struct inner_band {
  int64_t beside;
  T* data;

  inner_band(const char* uplo, int64_t n, int64_t beside, T* data, int64_t ld)
      : beside(ld > beside ? std::min(beside, std::max<int64_t>(n - 1, 0)) : beside),
        data(is_letter(*uplo, 'U') ? data + (beside - this->beside) : data) {}
};

}  // namespace

// The rotations that reduce complex bands. Elements are scaled until they are moderate, which infinite ones never are, nor
// is 0 beside a NaN. NaN in all parts ends it.
#define OZR_ROTATIONS(p, T)                                                                       \
  OZR_ORIGINAL(p##largv)                                                                          \
  void __wrap_##p##largv_(const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy, \
                          real_of<T>* c, const int64_t* incc) {                                   \
    constexpr auto unknown = std::numeric_limits<real_of<T>>::quiet_NaN();                        \
    for (int64_t i = 0; i < *n; ++i) {                                                            \
      T &f = x[i * *incx], &g = y[i * *incy];                                                     \
      if (!are_numbers(1, &f) || !are_numbers(1, &g)) f = g = T(unknown, unknown);                \
    }                                                                                             \
    __real_##p##largv_(n, x, incx, y, incy, c, incc);                                             \
  }
OZR_FOR_COMPLEX_TYPES(OZR_ROTATIONS)

// Reductions in two stages ask here for their workspace. The original knows the letter only as a capital, and answers more
// than they need for a small one.
extern "C" int64_t __real_iparam2stage_(const int64_t*, const char*, const char*, const int64_t*,
                                        const int64_t*, const int64_t*, const int64_t*, size_t, size_t);
extern "C" int64_t __wrap_iparam2stage_(const int64_t* ispec, const char* name, const char* opts,
                                        const int64_t* ni, const int64_t* nbi, const int64_t* ibi,
                                        const int64_t* nxi, size_t length, size_t) {
  const char letter = capital(*opts);
  return __real_iparam2stage_(ispec, name, &letter, ni, nbi, ibi, nxi, length, 1);
}

// The solvers scale small and large bands by lascl, which refuses one that reaches beyond the matrix. They don't look at
// that, and gave eigenvalues in the wrong unit.
#define OZR_SCALE(p, T)                                                                                    \
  OZR_ORIGINAL(p##lascl)                                                                                   \
  void __wrap_##p##lascl_(const char* type, const int64_t* kl, const int64_t* ku, const real_of<T>* cfrom, \
                          const real_of<T>* cto, const int64_t* m, const int64_t* n, T* a,                 \
                          const int64_t* lda, int64_t* info) {                                             \
    const bool is_upper = is_letter(*type, 'Q');                                                           \
    if (!(is_upper || is_letter(*type, 'B')) || *kl != *ku)                                                \
      return call(__real_##p##lascl_, type, kl, ku, cfrom, cto, m, n, a, lda, info);                       \
    const inner_band<T> inner(is_upper ? "U" : "L", *n, *kl, a, *lda);                                     \
    call(__real_##p##lascl_, type, &inner.beside, &inner.beside, cfrom, cto, m, n, inner.data, lda, info); \
  }
OZR_FOR_ALL_TYPES(OZR_SCALE)

// Steps for pairs of bands.
#define OZR_SPLIT_CHOLESKY(p, T)                                                                             \
  OZR_ORIGINAL(p##pbstf)                                                                                     \
  void __wrap_##p##pbstf_(const char* uplo, const int64_t* n, const int64_t* kd, T* ab, const int64_t* ldab, \
                          int64_t* info) {                                                                   \
    const inner_band<T> inner(uplo, *n, *kd, ab, *ldab);                                                     \
    call(__real_##p##pbstf_, uplo, n, &inner.beside, inner.data, ldab, info);                                \
  }
OZR_FOR_ALL_TYPES(OZR_SPLIT_CHOLESKY)

// The complex ones have a further array for real numbers.
#define OZR_ONE_BAND(name, T, ...)                                                                        \
  OZR_ORIGINAL(name)                                                                                      \
  void __wrap_##name##_(const char* vect, const char* uplo, const int64_t* n, const int64_t* ka,          \
                        const int64_t* kb, T* ab, const int64_t* ldab, const T* bb, const int64_t* ldbb,  \
                        T* x, const int64_t* ldx, T* work,                                                \
                        __VA_OPT__(real_of<T>* __VA_ARGS__, ) int64_t* info) {                            \
    const inner_band<T> a(uplo, *n, *ka, ab, *ldab);                                                      \
    const inner_band<const T> b(uplo, *n, *kb, bb, *ldbb);                                                \
    call(__real_##name##_, vect, uplo, n, &a.beside, &b.beside, a.data, ldab, b.data, ldbb, x, ldx, work, \
         __VA_OPT__(__VA_ARGS__, ) info);                                                                 \
  }
OZR_ONE_BAND(ssbgst, float)
OZR_ONE_BAND(dsbgst, double)
OZR_ONE_BAND(chbgst, ozr_complex8, rwork)
OZR_ONE_BAND(zhbgst, ozr_complex16, rwork)
