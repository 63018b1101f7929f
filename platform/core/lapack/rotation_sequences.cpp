// k sequences of plane rotations, one after the other. The cosines and sines of sequence i are the columns
// 2i - 1 and 2i of an array.
#include <cstddef>

#include "ozr/types.h"

#define OZR_LASR3(p, T)                                                                                      \
  void p##lasr_(const char* side, const char* pivot, const char* direct, const int64_t* m, const int64_t* n, \
                const T* c, const T* s, T* a, const int64_t* lda, size_t, size_t, size_t);                   \
  OZR_API void ozr_lapack_x##p##lasr3(const char* side, const char* pivot, const char* direct,               \
                                      const int64_t* m, const int64_t* n, const int64_t* k, const T* cs,     \
                                      const int64_t* ldcs, T* a, const int64_t* lda, T*, void*, void*) {     \
    for (int64_t i = 0; i < *k; ++i, cs += 2 * *ldcs)                                                        \
      p##lasr_(side, pivot, direct, m, n, cs, cs + *ldcs, a, lda, 1, 1, 1);                                  \
  }

extern "C" {
OZR_FOR_REAL_TYPES(OZR_LASR3)
}
