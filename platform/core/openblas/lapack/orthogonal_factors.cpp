// Orthogonal factors, and products with their Q. Routines ask for less workspace than they take. Reflectors of small numbers
// may be infinite.
#include <algorithm>
#include <cmath>
#include <limits>

#include "common/core/blas.h"
#include "common/core/services.h"
#include "common/options.h"
#include "platform/core/openblas/lapack/fortran.h"
#include "platform/core/openblas/lapack/matrices.h"

namespace {

using namespace ozr;
using namespace ozr_core;

bool is_query(int64_t length) { return length == -1 || length == -2; }

// `work` holds the length that a routine has told.
template <class T>
void tell_at_least(int64_t length, T* work) {
  *work = std::max(std::real(*work), core::round_up<real_of<T>>(std::max<int64_t>(length, 1)));
}

// From the right, OpenBLAS refuses to multiply factors in blocks to fewer rows than there are reflectors, though gemqr and
// gemlq ask for that. So they get rows of zeros as well.
template <class T, class Multiply>
void multiply(Multiply* original, const char* side, const char* trans, int64_t m, int64_t n, int64_t k,
              int64_t mb, int64_t nb, const T* a, int64_t lda, const T* t, int64_t ldt, T* c, int64_t ldc,
              T* work, int64_t lwork, int64_t* info) {
  const auto run = [&](int64_t rows, T* to, int64_t ld, T* room, int64_t size) {
    call(original, side, trans, &rows, &n, &k, &mb, &nb, a, &lda, t, &ldt, to, &ld, room, &size, info);
  };
  if (!is_letter(*side, 'R') || m <= 0 || n < k || ldc < m || lwork == -1) return run(m, c, ldc, work, lwork);
  if (m >= k) {
    // Real lamtsqr takes nb elements of `work` for each row of C, but asks for as if that were no longer than a block.
    const bool is_short = !is_complex<T> && mb > nb && lwork >= mb * nb;
    return with_length(is_short ? m * nb : lwork, work, &lwork, info,
                       [&](T* room, const int64_t* length) { run(m, c, ldc, room, *length); });
  }
  const int64_t size = std::max(mb, k) * nb;
  const auto rows = workspace<T>::zeroed(k * n);
  const workspace<T> room(size);
  *info = core::kernel_failed;
  if (!rows || !room) return;
  core::lacpy(m, n, c, ldc, rows.data(), k);
  run(k, rows.data(), k, room.data(), size);
  core::lacpy(m, n, rows.data(), k, c, ldc);
}

// A reflector that leaves a number which isn't negative, as in geqrfp and the CS decomposition. The original divides by the
// difference of two numbers that may be alike: its vector is infinite where both are small, and grows until products with it
// are where x is tiny beside alpha. A small complex number alone loses its direction.
template <class T, class Larfgp>
void reflect(Larfgp* original, int64_t n, T* alpha, T* x, int64_t incx, T* tau) {
  using R = real_of<T>;
  using limits = std::numeric_limits<R>;
  if (n <= 0) return original(&n, alpha, x, &incx, tau);
  constexpr R rounding = limits::epsilon() / 2, small = limits::min() / (rounding * rounding * rounding);
  const R length = core::nrm2(n - 1, x, incx), size = std::max(std::abs(*alpha), length),
          unit = size < small ? power_towards(0, size) : 1;
  *alpha *= unit;
  const R factor = length * unit <= rounding * std::abs(*alpha) ? 0 : unit;
  if (factor != 1) core::scal(n - 1, factor, x, incx);
  original(&n, alpha, x, &incx, tau);
  *alpha /= unit;
}

}  // namespace

// Empty factorisations and products with Q ask for one element of workspace or none, and then refuse that.
#define OZR_MEND_FACTORS(name, T, lines)                                                               \
  OZR_ORIGINAL(name)                                                                                   \
  void __wrap_##name##_(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, T* work, \
                        const int64_t* lwork, int64_t* info) {                                         \
    __real_##name##_(m, n, a, lda, tau, work, lwork, info);                                            \
    if (*info == 0 && is_query(*lwork)) tell_at_least(*lines, work);                                   \
  }
#define OZR_MEND_FACTORISATIONS(p, T) \
  OZR_MEND_FACTORS(p##gelqf, T, m)    \
  OZR_MEND_FACTORS(p##geqlf, T, n)    \
  OZR_MEND_FACTORS(p##gerqf, T, m)
OZR_FOR_ALL_TYPES(OZR_MEND_FACTORISATIONS)

#define OZR_MEND_PRODUCT(name, T)                                                                \
  OZR_ORIGINAL(name)                                                                             \
  void __wrap_##name##_(const char* side, const char* trans, const int64_t* m, const int64_t* n, \
                        const int64_t* k, const T* a, const int64_t* lda, const T* tau, T* c,    \
                        const int64_t* ldc, T* work, const int64_t* lwork, int64_t* info) {      \
    call(__real_##name##_, side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info);        \
    if (*info == 0 && is_query(*lwork)) tell_at_least(is_letter(*side, 'L') ? *n : *m, work);    \
  }
#define OZR_MEND_PRODUCTS(name, T) \
  OZR_MEND_PRODUCT(name##lq, T)    \
  OZR_MEND_PRODUCT(name##ql, T)    \
  OZR_MEND_PRODUCT(name##rq, T)
OZR_MEND_PRODUCTS(sorm, float)
OZR_MEND_PRODUCTS(dorm, double)
OZR_MEND_PRODUCTS(cunm, ozr_complex8)
OZR_MEND_PRODUCTS(zunm, ozr_complex16)

// gelq has an element of `work` for each row below the one that it factors, and gemqr one for each row of C and reflector of
// a block, whose number is the third element of `t`. They ask for less where there are more rows than columns, and write
// behind that.
#define OZR_MEND_LENGTHS(p, T)                                                                           \
  OZR_ORIGINAL(p##gelq)                                                                                  \
  void __wrap_##p##gelq_(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* t,             \
                         const int64_t* tsize, T* work, const int64_t* lwork, int64_t* info) {           \
    const int64_t needed = *n > 0 ? *m : 1, refused = 0;                                                 \
    const bool is_short = !is_query(*tsize) && !is_query(*lwork) && *lwork < needed;                     \
    __real_##p##gelq_(m, n, a, lda, t, tsize, work, is_short ? &refused : lwork, info);                  \
    if (*info == 0) tell_at_least(needed, work);                                                         \
  }                                                                                                      \
  OZR_ORIGINAL(p##gemqr)                                                                                 \
  void __wrap_##p##gemqr_(const char* side, const char* trans, const int64_t* m, const int64_t* n,       \
                          const int64_t* k, const T* a, const int64_t* lda, const T* t,                  \
                          const int64_t* tsize, T* c, const int64_t* ldc, T* work, const int64_t* lwork, \
                          int64_t* info) {                                                               \
    const bool is_wide = is_letter(*side, 'R') && *tsize >= 5;                                           \
    const int64_t needed = is_wide ? *m * static_cast<int64_t>(std::real(t[2])) : 1, refused = 0;        \
    const bool is_short = !is_query(*lwork) && *lwork < needed;                                          \
    call(__real_##p##gemqr_, side, trans, m, n, k, a, lda, t, tsize, c, ldc, work,                       \
         is_short ? &refused : lwork, info);                                                             \
    if (*info == 0) tell_at_least(needed, work);                                                         \
  }
OZR_FOR_ALL_TYPES(OZR_MEND_LENGTHS)

// Pivoted factors of a real matrix: with less than the best length, the blocks are made to fit as if the norms of columns
// that are kept in front took no room. They take two elements each. gelsy and ggsvd3 don't look at `info`. So they get
// factors even where they accept less than the least length, and without memory, when no column is kept in front.
#define OZR_MEND_PIVOTED_FACTORS(p, T)                                                                     \
  OZR_ORIGINAL(p##geqp3)                                                                                   \
  void __wrap_##p##geqp3_(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, int64_t* jpvt,     \
                          T* tau, T* work, const int64_t* lwork, int64_t* info) {                          \
    const int64_t least = 3 * *n + 1;                                                                      \
    const bool is_idle = *m <= 0 || *n <= 0 || *lda < *m || *lwork < 1;                                    \
    const int64_t norms = is_idle ? 0 : 2 * (*n - std::count(jpvt, jpvt + *n, 0));                         \
    with_length(is_idle ? *lwork : least + norms, work, lwork, info, [&](T* room, const int64_t* length) { \
      const int64_t rest = *length - norms;                                                                \
      __real_##p##geqp3_(m, n, a, lda, jpvt, tau, room, &rest, info);                                      \
    });                                                                                                    \
    if (*info != core::kernel_failed) return;                                                              \
    std::fill_n(jpvt, *n, 0);                                                                              \
    __real_##p##geqp3_(m, n, a, lda, jpvt, tau, work, lwork, info);                                        \
    *info = core::kernel_failed;                                                                           \
  }
OZR_FOR_REAL_TYPES(OZR_MEND_PIVOTED_FACTORS)

#define OZR_MULTIPLY(name, T)                                                                              \
  OZR_ORIGINAL(name)                                                                                       \
  void __wrap_##name##_(const char* side, const char* trans, const int64_t* m, const int64_t* n,           \
                        const int64_t* k, const int64_t* mb, const int64_t* nb, const T* a,                \
                        const int64_t* lda, const T* t, const int64_t* ldt, T* c, const int64_t* ldc,      \
                        T* work, const int64_t* lwork, int64_t* info) {                                    \
    multiply(__real_##name##_, side, trans, *m, *n, *k, *mb, *nb, a, *lda, t, *ldt, c, *ldc, work, *lwork, \
             info);                                                                                        \
  }
#define OZR_MULTIPLY_BOTH(p, T) OZR_MULTIPLY(p##lamtsqr, T) OZR_MULTIPLY(p##lamswlq, T)
OZR_FOR_ALL_TYPES(OZR_MULTIPLY_BOTH)

#define OZR_POSITIVE_REFLECTOR(p, T)                                                        \
  OZR_ORIGINAL(p##larfgp)                                                                   \
  void __wrap_##p##larfgp_(const int64_t* n, T* alpha, T* x, const int64_t* incx, T* tau) { \
    reflect(__real_##p##larfgp_, *n, alpha, x, *incx, tau);                                 \
  }
OZR_FOR_ALL_TYPES(OZR_POSITIVE_REFLECTOR)
