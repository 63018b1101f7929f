// Norms by sums of squares, which are lost where elements or sums leave the middle of the range.
#include <cmath>
#include <limits>
#include <utility>

#include "common/options.h"
#include "platform/core/openblas/lapack/fortran.h"

namespace {

using namespace ozr;
using namespace ozr_core;

// Sums pass from column to column as scale^2 * sum. Where all elements are moderate and the root of their sum is not, the
// original squares the scale alone, and loses in the underflow what it was given. For zeros it tells a scale of 1, beside
// which the squares vanish that some norms add themselves.
template <class T, class R, class Lassq>
[[gnu::noinline]] void add_squares(const int64_t* n, const T* x, const int64_t* incx, R* scale, R* sum,
                                   Lassq* original) {
  if (*sum != 1) *scale *= std::sqrt(std::exchange(*sum, 1));
  original(n, x, incx, scale, sum);
  if (*sum == 0) *scale = 0, *sum = 1;
}

// Nearly all sums are so from the second column on, and small matrices feel whatever is done for one.
template <class R>
bool is_moderate(R scale, R sum) {
  using limits = std::numeric_limits<R>;
  return scale == 1 && sum > 0 && sum < limits::max() * (limits::epsilon() / 4);
}

}  // namespace

// For the Frobenius norm of a Hermitian matrix in rectangular full packed storage, the original compares elements of the
// diagonal by their signs, and divides by a scale that may be too small or 0. So another storage's norm is taken.
#define OZR_MEND_PACKED_NORM(p, T)                                                                        \
  OZR_ORIGINAL(p##lanhf)                                                                                  \
  real_of<T> __wrap_##p##lanhf_(const char* norm, const char* transr, const char* uplo, const int64_t* n, \
                                const T* a, real_of<T>* work) {                                           \
    if (!is_letter(*norm, 'F') && !is_letter(*norm, 'E'))                                                 \
      return call(__real_##p##lanhf_, norm, transr, uplo, n, a, work);                                    \
    const int64_t size = *n * (*n + 1) / 2;                                                               \
    const workspace<T> packed(size);                                                                      \
    if (!packed) return std::numeric_limits<real_of<T>>::quiet_NaN();                                     \
    int64_t info;                                                                                         \
    ozr_lapack_##p##tfttp(transr, uplo, n, a, packed.data(), &info);                                      \
    return ozr_lapack_##p##lanhp("F", uplo, n, packed.data(), nullptr);                                   \
  }
OZR_FOR_COMPLEX_TYPES(OZR_MEND_PACKED_NORM)

#define OZR_MEND_SUM(p, T)                                                                      \
  OZR_ORIGINAL(p##lassq)                                                                        \
  void __wrap_##p##lassq_(const int64_t* n, const T* x, const int64_t* incx, real_of<T>* scale, \
                          real_of<T>* sumsq) {                                                  \
    if (is_moderate(*scale, *sumsq)) return __real_##p##lassq_(n, x, incx, scale, sumsq);       \
    add_squares(n, x, incx, scale, sumsq, __real_##p##lassq_);                                  \
  }
OZR_FOR_ALL_TYPES(OZR_MEND_SUM)
