// Eigenvalues of symmetric tridiagonal matrices by bisection, on which stevx and syevx build. LAPACK may miss some that are
// wanted by their places, and lose half the digits of small ones.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <utility>

#include "common/options.h"
#include "platform/core/openblas/lapack/fortran.h"
#include "platform/core/openblas/lapack/matrices.h"

namespace {

using namespace ozr;
using namespace ozr_core;

// What bisection is asked for, in the order of its arguments.
template <class T>
struct bisection {
  const char *range, *order;
  const int64_t* n;
  const T *vl, *vu;
  const int64_t *il, *iu;
  const T *abstol, *d, *e;
  int64_t *m, *nsplit;
  T* w;
  int64_t *iblock, *isplit;
  T* work;
  int64_t *iwork, *info;

  void run(auto* stebz) const {
    call(stebz, range, order, n, vl, vu, il, iu, abstol, d, e, m, nsplit, w, iblock, isplit, work, iwork,
         info);
  }
};

// The number of eigenvalues below a point, by the signs of pivots.
template <class T>
int64_t count_below(int64_t n, const T* d, const T* e, T point) {
  int64_t count = 0;
  T pivot = 1;
  for (int64_t i = 0; i < n; ++i) {
    const T beside = i > 0 ? e[i - 1] : 0;
    pivot = d[i] - point - beside * (beside / pivot);
    if (pivot == 0)
      pivot = -std::numeric_limits<T>::epsilon() * std::abs(point) - std::numeric_limits<T>::min();
    count += pivot < 0;
  }
  return count;
}

// Of eigenvalues that are wanted by their places, LAPACK may miss the first ones, and give some behind the last instead, or
// none: where an upper bound of one block of the matrix is a point that it tries, it forgets to count that block. Then it
// may write in front of iblock, and stevx and syevx don't report it. This tells whether it has found the right ones.
template <class T, class Stebz>
bool finds_places(Stebz* original, bisection<T> b, T largest) {
  const workspace<int64_t> blocks(*b.n + 1);
  if (!blocks) return false;
  int64_t* const iblock = std::exchange(b.iblock, &blocks[1]);
  b.run(original);
  if (*b.info < 0) return true;
  const int64_t first = *b.il - 1, wanted = *b.iu - first;
  const T margin = 8 * *b.n * std::numeric_limits<T>::epsilon() * largest + 2 * std::abs(*b.abstol);
  if (*b.m != wanted || count_below(*b.n, b.d, b.e, *std::min_element(b.w, b.w + wanted) - margin) > first)
    return false;
  std::copy_n(b.iblock, wanted, iblock);
  return true;
}

// Otherwise, and where there is no memory, all eigenvalues are found, and those that are wanted taken. Callers don't look at
// info before they ask for vectors.
template <class T, class Stebz>
void bisect_by_places(Stebz* original, bisection<T> b, T largest) {
  if (finds_places(original, b, largest)) return;
  const int64_t first = *b.il - 1, wanted = *b.iu - first;
  const bool stays_in_blocks = is_letter(*b.order, 'B');
  b.range = "A", b.order = "E";
  b.run(original);
  *b.m = wanted;
  std::copy_n(b.w + first, wanted, b.w);
  std::copy_n(b.iblock + first, wanted, b.iblock);
  for (int64_t i = 1; stays_in_blocks && i < wanted; ++i)
    for (int64_t j = i; j > 0 && std::abs(b.iblock[j - 1]) > std::abs(b.iblock[j]); --j) {
      std::swap(b.iblock[j - 1], b.iblock[j]);
      std::swap(b.w[j - 1], b.w[j]);
    }
}

// LAPACK takes an element beside the diagonal for 0 when its square is below the normal range. Solvers scale small matrices
// up so little that eigenvalues then have half their digits. So these are found for a larger multiple, by a power of two.
template <class T, class Stebz>
void bisect(Stebz* original, bisection<T> b) {
  const auto find = [&](T size) {
    is_letter(*b.range, 'I') ? bisect_by_places(original, b, size) : b.run(original);
  };
  const int64_t n = *b.n;
  const T largest = largest_of_tridiagonal(n, b.d, b.e);
  if (largest == 0 || largest * std::numeric_limits<T>::epsilon() > std::sqrt(std::numeric_limits<T>::min()))
    return find(largest);
  const workspace<T> elements(2 * n);
  if (!elements) return find(largest);
  const T unit = power_towards(0, largest), abstol = *b.abstol * unit;
  const auto ends = ends_in_unit(unit, b.range, b.vl, b.vu);
  std::transform(b.d, b.d + n, elements.begin(), [=](T x) { return x * unit; });
  std::transform(b.e, b.e + n - 1, &elements[n], [=](T x) { return x * unit; });
  b.vl = &ends[0], b.vu = &ends[1], b.abstol = &abstol, b.d = &elements[0], b.e = &elements[n];
  find(largest * unit);
  if (*b.info >= 0) core::scal(*b.m, 1 / unit, b.w, 1);
}

}  // namespace

// None lies in an interval without numbers for ends.
#define OZR_BISECTION(p, T)                                                                                 \
  OZR_ORIGINAL(p##stebz)                                                                                    \
  void __wrap_##p##stebz_(const char* range, const char* order, const int64_t* n, const T* vl, const T* vu, \
                          const int64_t* il, const int64_t* iu, const T* abstol, const T* d, const T* e,    \
                          int64_t* m, int64_t* nsplit, T* w, int64_t* iblock, int64_t* isplit, T* work,     \
                          int64_t* iwork, int64_t* info) {                                                  \
    const bool has_ends = is_letter(*range, 'V'), has_places = is_letter(*range, 'I');                      \
    const bool is_refused = (has_ends && *vl >= *vu) || (has_places && (*il < 1 || *iu < *il || *iu > *n)); \
    const bisection<T> asked{range, order, n,      vl, vu,     il,     iu,   abstol, d,                     \
                             e,     m,     nsplit, w,  iblock, isplit, work, iwork,  info};                 \
    if (*n <= 0 || is_refused) return asked.run(__real_##p##stebz_);                                        \
    if (are_numbers(*n, d) && are_numbers(*n - 1, e) && !(has_ends && std::isunordered(*vl, *vu)))          \
      return bisect(__real_##p##stebz_, asked);                                                             \
    *m = has_ends ? 0 : has_places ? *iu - *il + 1 : *n;                                                    \
    leave_unknown(*m, w);                                                                                   \
    std::fill_n(iblock, *m, 1);                                                                             \
    *nsplit = 1;                                                                                            \
    *isplit = *n;                                                                                           \
    *info = 1;                                                                                              \
  }
OZR_FOR_REAL_TYPES(OZR_BISECTION)

// Refused places leave `m` alone, and hpgvx then transforms as many vectors as it happens to say.
#define OZR_PACKED(p, T)                                                                                    \
  OZR_ORIGINAL(p##hpevx)                                                                                    \
  void __wrap_##p##hpevx_(const char* jobz, const char* range, const char* uplo, const int64_t* n, T* ap,   \
                          const real_of<T>* vl, const real_of<T>* vu, const int64_t* il, const int64_t* iu, \
                          const real_of<T>* abstol, int64_t* m, real_of<T>* w, T* z, const int64_t* ldz,    \
                          T* work, real_of<T>* rwork, int64_t* iwork, int64_t* ifail, int64_t* info) {      \
    *m = 0;                                                                                                 \
    call(__real_##p##hpevx_, jobz, range, uplo, n, ap, vl, vu, il, iu, abstol, m, w, z, ldz, work, rwork,   \
         iwork, ifail, info);                                                                               \
  }
OZR_FOR_COMPLEX_TYPES(OZR_PACKED)
