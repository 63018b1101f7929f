// Row interchanges, in place of OpenBLAS's: factorisations spend much time on them, and columns that are read
// ahead cost less than half of it. Callers with 32-bit integers have their pivots read as they are, where
// other routines widen a copy.
#include <algorithm>
#include <cstdint>
#include <utility>

#include "ozr/types.h"

namespace {

// For rows i from k1 to k2, or back if incx is negative, swaps rows i and ipiv(i) of n columns, counted from
// 1.
template <class T, class I>
void swap_rows(int64_t n, T* a, int64_t lda, int64_t k1, int64_t k2, const I* ipiv, int64_t incx) {
  if (incx == 0 || k1 > k2) return;
  const int64_t stride = incx < 0 ? -incx : incx;
  const int64_t step = incx < 0 ? -1 : 1;
  const int64_t start = incx < 0 ? k2 : k1;
  for (int64_t column = 0; column < n; ++column, a += lda) {
    // In time for memory, and still there when its turn comes. Columns behind the last may be another thread's.
    const int64_t ahead = std::min<int64_t>(2, n - 1 - column) * lda;
    for (int64_t left = k2 - k1, i = start; left >= 0; --left, i += step) {
      T* const other = a + ipiv[k1 - 1 + (i - k1) * stride] - 1;
      __builtin_prefetch(other + ahead, 1);
      std::swap(a[i - 1], *other);
    }
  }
}

}  // namespace

// OpenBLAS calls the first name itself.
#define OZR_DEFINE_LASWP(p, T)                                                                   \
  extern "C" void p##laswp_(const int64_t* n, T* a, const int64_t* lda, const int64_t* k1,       \
                            const int64_t* k2, const int64_t* ipiv, const int64_t* incx) {       \
    swap_rows(*n, a, *lda, *k1, *k2, ipiv, *incx);                                               \
  }                                                                                              \
  extern "C" OZR_API void ozr_lapack_lp64_##p##laswp(const int32_t* n, T* a, const int32_t* lda, \
                                                     const int32_t* k1, const int32_t* k2,       \
                                                     const int32_t* ipiv, const int32_t* incx) { \
    swap_rows(*n, a, *lda, *k1, *k2, ipiv, *incx);                                               \
  }
OZR_FOR_ALL_TYPES(OZR_DEFINE_LASWP)
