// Row interchanges for callers with 32-bit integers. The direct solvers call them for every panel and
// right-hand side, so they read the caller's pivots as they are, where other routines widen a copy.
#include <cstdint>
#include <utility>

#include "include/ozr/types.h"

namespace {

// For rows i from k1 to k2, or back if incx is negative, swaps rows i and ipiv(i) of n columns, counted
// from 1.
template <class T>
void swap_rows(int64_t n, T* a, int64_t lda, int64_t k1, int64_t k2, const int32_t* ipiv, int64_t incx) {
  if (incx == 0 || k1 > k2) return;
  const int64_t stride = incx < 0 ? -incx : incx;
  const int64_t step = incx < 0 ? -1 : 1;
  const int64_t start = incx < 0 ? k2 : k1;
  for (int64_t column = 0; column < n; ++column, a += lda)
    for (int64_t left = k2 - k1, i = start; left >= 0; --left, i += step)
      std::swap(a[i - 1], a[ipiv[k1 - 1 + (i - k1) * stride] - 1]);
}

}  // namespace

#define OZR_DEFINE_LASWP(letter, type)                                                                   \
  extern "C" OZR_API void ozr_lapack_lp64_##letter##laswp(const int32_t* n, type* a, const int32_t* lda, \
                                                          const int32_t* k1, const int32_t* k2,          \
                                                          const int32_t* ipiv, const int32_t* incx) {    \
    swap_rows(*n, a, *lda, *k1, *k2, ipiv, *incx);                                                       \
  }
OZR_FOR_ALL_TYPES(OZR_DEFINE_LASWP)
