// OpenBLAS's gelq factors a row at a time, and has an element of `work` for each row below it. But when there
// are more rows than columns it asks for n elements only, and writes behind them. The linker sends its calls
// through here.
#include <algorithm>

#include "common/core/services.h"
#include "common/element.h"
#include "ozr/types.h"

namespace {

bool is_query(int64_t length) { return length == -1 || length == -2; }

template <class T, class Gelq>
void gelq(Gelq* original, const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* t,
          const int64_t* tsize, T* work, const int64_t* lwork, int64_t* info) {
  const int64_t needed = *n > 0 ? *m : 1, refused_length = 0;
  const bool is_short = !is_query(*tsize) && !is_query(*lwork) && *lwork < needed;
  original(m, n, a, lda, t, tsize, work, is_short ? &refused_length : lwork, info);
  if (*info == 0) *work = std::max(std::real(*work), ozr::core::round_up<ozr::real_of<T>>(needed));
}

}  // namespace

#define OZR_MEND_GELQ(p, T)                                                                               \
  extern "C" void __real_##p##gelq_(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* t,   \
                                    const int64_t* tsize, T* work, const int64_t* lwork, int64_t* info);  \
  extern "C" void __wrap_##p##gelq_(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* t,   \
                                    const int64_t* tsize, T* work, const int64_t* lwork, int64_t* info) { \
    gelq(__real_##p##gelq_, m, n, a, lda, t, tsize, work, lwork, info);                                   \
  }
OZR_FOR_ALL_TYPES(OZR_MEND_GELQ)
