// OpenBLAS takes a pivot that is no number for a positive one. The linker sends its Cholesky factorisations
// through here. Such a pivot stays on the diagonal, so a look at that finds the first. Seen in OpenBLAS 0.3.21.
#include <cmath>
#include <cstddef>

#include "ozr/types.h"

namespace {

template <class T>
int64_t first_bad_pivot(int64_t n, const T* a, int64_t lda, int64_t info) {
  const int64_t factored = info == 0 ? n : info - 1;
  for (int64_t j = 0; j < factored; ++j) {
    if (std::isnan(std::real(a[j + j * lda]))) return j + 1;
  }
  return info;
}

}  // namespace

#define OZR_CHECK_PIVOTS(name, T)                                                                   \
  extern "C" void __real_##name(const char*, const int64_t*, T*, const int64_t*, int64_t*, size_t); \
  extern "C" void __wrap_##name(const char* uplo, const int64_t* n, T* a, const int64_t* lda,       \
                                int64_t* info) {                                                    \
    __real_##name(uplo, n, a, lda, info, 1);                                                        \
    *info = first_bad_pivot(*n, a, *lda, *info);                                                    \
  }
#define OZR_CHECK_BOTH(p, T) OZR_CHECK_PIVOTS(p##potrf_, T) OZR_CHECK_PIVOTS(p##potf2_, T)
OZR_FOR_ALL_TYPES(OZR_CHECK_BOTH)
