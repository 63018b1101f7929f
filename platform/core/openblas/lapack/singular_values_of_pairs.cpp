// Singular values of pairs of matrices, and the CS decomposition. Where both matrices are small or large, products of theirs
// vanish or overflow, and the decomposition of two blocks confuses their leading dimensions.
#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/core/openblas/lapack/fortran.h"
#include "platform/core/openblas/lapack/matrices.h"

namespace {

using namespace ozr;
using namespace ozr_core;

// A triangle of order 2, in a unit that brings its largest element near 1. Numbers at the end of the range have few digits
// left, and would decide on the other triangle's rotation. So they are 0.
template <class T>
struct triangle_near_one {
  using R = real_of<T>;
  R first, last;  // on the diagonal
  T beside;

  triangle_near_one(const R* first, const T* beside, const R* last)
      : first(*first), last(*last), beside(*beside) {
    R* const parts = reinterpret_cast<R*>(this);
    constexpr int count = sizeof(*this) / sizeof(R);
    R largest = 0;
    for (int i = 0; i < count; ++i) largest = std::max(largest, std::abs(parts[i]));
    const R factor = power_towards(0, largest);
    for (int i = 0; i < count; ++i) {
      parts[i] *= factor;
      if (std::abs(parts[i]) < std::numeric_limits<R>::min() / std::numeric_limits<R>::epsilon())
        parts[i] = 0;
    }
  }
};

// What a step of the calling thread's CS decomposition has reported first.
constinit thread_local int64_t failure = 0;

void report(int64_t* info, int64_t value) {
  *info = value;
  if (failure == 0) failure = value;
}

}  // namespace

// The rotations that make the rows of two triangles parallel. LAPACK multiplies elements of one by those of the other, and
// such products vanish or overflow long before the elements do. The rotations don't depend on either one's unit.
#define OZR_PAIR_ROTATIONS(p, T)                                                                            \
  OZR_ORIGINAL(p##lags2)                                                                                    \
  void __wrap_##p##lags2_(const int64_t* upper, const real_of<T>* a1, const T* a2, const real_of<T>* a3,    \
                          const real_of<T>* b1, const T* b2, const real_of<T>* b3, real_of<T>* csu, T* snu, \
                          real_of<T>* csv, T* snv, real_of<T>* csq, T* snq) {                               \
    const triangle_near_one<T> a(a1, a2, a3), b(b1, b2, b3);                                                \
    __real_##p##lags2_(upper, &a.first, &a.beside, &a.last, &b.first, &b.beside, &b.last, csu, snu, csv,    \
                       snv, csq, snq);                                                                      \
  }
OZR_FOR_ALL_TYPES(OZR_PAIR_ROTATIONS)

// Where the lower of two blocks has fewer rows than the upper one, LAPACK goes along them by the upper one's leading
// dimension. So it gets a copy that has the same.
#define OZR_FEW_ROWS_BELOW(name, T)                                                                          \
  OZR_ORIGINAL(name)                                                                                         \
  void __wrap_##name##_(const int64_t* m, const int64_t* p, const int64_t* q, T* x11, const int64_t* ldx11,  \
                        T* x21, const int64_t* ldx21, real_of<T>* theta, real_of<T>* phi, T* taup1,          \
                        T* taup2, T* tauq1, T* work, const int64_t* lwork, int64_t* info) {                  \
    const int64_t rows = *m - *p, room = *ldx11 * *q;                                                        \
    const bool is_idle =                                                                                     \
        *lwork == -1 || rows <= 1 || std::min({*p, *q, *m - *q, *ldx21}) < rows || *ldx11 < *p;              \
    if (is_idle || *ldx11 == *ldx21)                                                                         \
      return __real_##name##_(m, p, q, x11, ldx11, x21, ldx21, theta, phi, taup1, taup2, tauq1, work, lwork, \
                              info);                                                                         \
    const workspace<T> lower(room);                                                                          \
    if (!lower) return report(info, core::kernel_failed);                                                    \
    core::lacpy(rows, *q, x21, *ldx21, lower.data(), *ldx11);                                                \
    __real_##name##_(m, p, q, x11, ldx11, lower.data(), ldx11, theta, phi, taup1, taup2, tauq1, work, lwork, \
                     info);                                                                                  \
    core::lacpy(rows, *q, lower.data(), *ldx11, x21, *ldx21);                                                \
  }
OZR_FEW_ROWS_BELOW(sorbdb3, float)
OZR_FEW_ROWS_BELOW(dorbdb3, double)
OZR_FEW_ROWS_BELOW(cunbdb3, ozr_complex8)
OZR_FEW_ROWS_BELOW(zunbdb3, ozr_complex16)

// The iteration of the CS decomposition may read the element behind b21e, and others that nobody has set.
#define OZR_ITERATION(p_, T)                                                                                \
  OZR_ORIGINAL(p_##bbcsd)                                                                                   \
  void __wrap_##p_##bbcsd_(const char* jobu1, const char* jobu2, const char* jobv1t, const char* jobv2t,    \
                           const char* trans, const int64_t* m, const int64_t* p, const int64_t* q,         \
                           real_of<T>* theta, real_of<T>* phi, T* u1, const int64_t* ldu1, T* u2,           \
                           const int64_t* ldu2, T* v1t, const int64_t* ldv1t, T* v2t, const int64_t* ldv2t, \
                           real_of<T>* b11d, real_of<T>* b11e, real_of<T>* b12d, real_of<T>* b12e,          \
                           real_of<T>* b21d, real_of<T>* b21e, real_of<T>* b22d, real_of<T>* b22e,          \
                           real_of<T>* rwork, const int64_t* lrwork, int64_t* info) {                       \
    const int64_t set = *lrwork == -1 ? 0 : std::max<int64_t>(*q, 0);                                       \
    const auto beside = workspace<real_of<T>>::zeroed(set);                                                 \
    if (!beside && set > 0) return report(info, core::kernel_failed);                                       \
    call(__real_##p_##bbcsd_, jobu1, jobu2, jobv1t, jobv2t, trans, m, p, q, theta, phi, u1, ldu1, u2, ldu2, \
         v1t, ldv1t, v2t, ldv2t, b11d, b11e, b12d, b12e, b21d, beside.data(), b22d, b22e, rwork, lrwork,    \
         info);                                                                                             \
    if (*info >= 0) std::copy_n(beside.data(), std::max<int64_t>(set - 1, 0), b21e);                        \
    report(info, *info);                                                                                    \
  }
OZR_FOR_ALL_TYPES(OZR_ITERATION)

// The decomposition of two blocks doesn't look at what its steps report.
#define OZR_TWO_BLOCKS(name, T, ...)                                                                         \
  OZR_ORIGINAL(name)                                                                                         \
  void __wrap_##name##_(const char* jobu1, const char* jobu2, const char* jobv1t, const int64_t* m,          \
                        const int64_t* p, const int64_t* q, T* x11, const int64_t* ldx11, T* x21,            \
                        const int64_t* ldx21, real_of<T>* theta, T* u1, const int64_t* ldu1, T* u2,          \
                        const int64_t* ldu2, T* v1t, const int64_t* ldv1t, T* work, const int64_t* lwork,    \
                        __VA_OPT__(real_of<T>* rwork, const int64_t* __VA_ARGS__, ) int64_t* iwork,          \
                        int64_t* info) {                                                                     \
    failure = 0;                                                                                             \
    call(__real_##name##_, jobu1, jobu2, jobv1t, m, p, q, x11, ldx11, x21, ldx21, theta, u1, ldu1, u2, ldu2, \
         v1t, ldv1t, work, lwork, __VA_OPT__(rwork, __VA_ARGS__, ) iwork, info);                             \
    if (*info == 0) *info = failure;                                                                         \
  }
OZR_TWO_BLOCKS(sorcsd2by1, float)
OZR_TWO_BLOCKS(dorcsd2by1, double)
OZR_TWO_BLOCKS(cuncsd2by1, ozr_complex8, lrwork)
OZR_TWO_BLOCKS(zuncsd2by1, ozr_complex16, lrwork)
