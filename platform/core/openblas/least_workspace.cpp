// These routines of OpenBLAS ask for less workspace than they take. The linker sends their calls through here.
//
// gelq factors a row at a time, and has an element of `work` for each row below it. But when there are more rows than
// columns it asks for n elements only, and writes behind them. Empty factorisations and products with Q ask for one
// element or none, and then refuse that. Seen in OpenBLAS 0.3.21, but for gerqf and ormlq.
#include <algorithm>

#include "common/core/services.h"
#include "common/options.h"
#include "ozr/lapack_core.h"

namespace {

bool is_query(int64_t length) { return length == -1 || length == -2; }

// `work` holds the length that a routine has told.
template <class T>
void tell_at_least(int64_t length, T* work) {
  *work = std::max(std::real(*work), ozr::core::round_up<ozr::real_of<T>>(std::max<int64_t>(length, 1)));
}

template <class T, class Gelq>
void gelq(Gelq* original, const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* t,
          const int64_t* tsize, T* work, const int64_t* lwork, int64_t* info) {
  const int64_t needed = *n > 0 ? *m : 1, refused_length = 0;
  const bool is_short = !is_query(*tsize) && !is_query(*lwork) && *lwork < needed;
  original(m, n, a, lda, t, tsize, work, is_short ? &refused_length : lwork, info);
  if (*info == 0) tell_at_least(needed, work);
}

}  // namespace

#define OZR_MEND_FACTORS(name, T, lines)                                                                 \
  extern "C" decltype(ozr_lapack_##name) __real_##name##_;                                               \
  extern "C" void __wrap_##name##_(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, \
                                   T* work, const int64_t* lwork, int64_t* info) {                       \
    __real_##name##_(m, n, a, lda, tau, work, lwork, info);                                              \
    if (*info == 0 && is_query(*lwork)) tell_at_least(*lines, work);                                     \
  }
#define OZR_MEND_FACTORISATIONS(p, T)                                                                     \
  extern "C" void __real_##p##gelq_(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* t,   \
                                    const int64_t* tsize, T* work, const int64_t* lwork, int64_t* info);  \
  extern "C" void __wrap_##p##gelq_(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* t,   \
                                    const int64_t* tsize, T* work, const int64_t* lwork, int64_t* info) { \
    gelq(__real_##p##gelq_, m, n, a, lda, t, tsize, work, lwork, info);                                   \
  }                                                                                                       \
  OZR_MEND_FACTORS(p##gelqf, T, m)                                                                        \
  OZR_MEND_FACTORS(p##geqlf, T, n)                                                                        \
  OZR_MEND_FACTORS(p##gerqf, T, m)
OZR_FOR_ALL_TYPES(OZR_MEND_FACTORISATIONS)

#define OZR_MEND_PRODUCT(name, T)                                                                           \
  extern "C" decltype(ozr_lapack_##name) __real_##name##_;                                                  \
  extern "C" void __wrap_##name##_(const char* side, const char* trans, const int64_t* m, const int64_t* n, \
                                   const int64_t* k, const T* a, const int64_t* lda, const T* tau, T* c,    \
                                   const int64_t* ldc, T* work, const int64_t* lwork, int64_t* info) {      \
    __real_##name##_(side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info);                         \
    if (*info == 0 && is_query(*lwork)) tell_at_least(ozr::is_letter(*side, 'L') ? *n : *m, work);          \
  }
#define OZR_MEND_PRODUCTS(name, T) \
  OZR_MEND_PRODUCT(name##lq, T)    \
  OZR_MEND_PRODUCT(name##ql, T)    \
  OZR_MEND_PRODUCT(name##rq, T)
OZR_MEND_PRODUCTS(sorm, float)
OZR_MEND_PRODUCTS(dorm, double)
OZR_MEND_PRODUCTS(cunm, ozr_complex8)
OZR_MEND_PRODUCTS(zunm, ozr_complex16)
