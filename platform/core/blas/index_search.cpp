// The position of the element of greatest or least magnitude, |re| + |im| for complex ones, counted from 1.
// Of equal ones the first counts, and the first NaN beats them all. 0 for an empty vector or an increment
// below 1.
//
// Magnitudes are compared as integers, in which non-negative floating-point numbers keep their order: a loop
// over a block then is a vectorised maximum. Only the block with the best element is read twice.
#include <algorithm>
#include <bit>
#include <cmath>
#include <complex>
#include <cstdint>
#include <limits>
#include <type_traits>

#include "ozr/types.h"

namespace {

float magnitude(float x) { return std::abs(x); }
double magnitude(double x) { return std::abs(x); }
template <class R>
R magnitude(std::complex<R> x) {
  return std::abs(x.real()) + std::abs(x.imag());
}

enum class wanted { greatest, least };

template <class T>
using integer_of = std::conditional_t<sizeof(magnitude(T())) == 4, std::int32_t, std::int64_t>;

template <class T>
constexpr auto infinity =
    std::bit_cast<integer_of<T>>(std::numeric_limits<decltype(magnitude(T()))>::infinity());

// The better element has the higher rank. NaNs, whose bits lie above those of infinity, have the highest
// ones.
template <wanted which, class T>
integer_of<T> rank(T element) {
  const auto order = std::bit_cast<integer_of<T>>(magnitude(element));
  if (which == wanted::greatest) return order;
  return (infinity<T> - order) ^ std::numeric_limits<integer_of<T>>::min();
}
template <wanted which, class T>
constexpr integer_of<T> lowest_of_nan = which == wanted::greatest ? infinity<T> + 1 : 0;

template <wanted which, class T>
std::int64_t search(std::int64_t n, const T* x, std::int64_t step) {
  using integer = integer_of<T>;
  constexpr std::int64_t block = 1024;
  std::int64_t found = 0;
  integer best = std::numeric_limits<integer>::min();
  for (std::int64_t begin = 0; begin < n && best < lowest_of_nan<which, T>; begin += block) {
    const std::int64_t end = std::min(begin + block, n);
    integer highest = std::numeric_limits<integer>::min();
    for (std::int64_t i = begin; i < end; ++i) {
      const integer other = rank<which>(x[i * step]);
      highest = other > highest ? other : highest;
    }
    if (highest > best) {
      best = highest;
      found = begin;
    }
  }
  best = std::min(best, lowest_of_nan<which, T>);
  while (rank<which>(x[found * step]) < best) ++found;
  return found + 1;
}

template <wanted which, class T, class I>
I position(I n, const T* x, I increment) {
  if (n <= 0 || increment <= 0) return 0;
  // A step known to be 1 lets the compiler load whole vectors.
  return static_cast<I>(increment == 1 ? search<which>(n, x, 1) : search<which>(n, x, increment));
}

}  // namespace

#define OZR_INDEX_SEARCH(prefix, I, p, T, name, which)                                  \
  extern "C" OZR_API I prefix##i##p##name(const I* n, const T* x, const I* increment) { \
    return position<wanted::which>(*n, x, *increment);                                  \
  }                                                                                     \
  extern "C" OZR_API I prefix##xi##p##name(const I* n, const T* x, const I* increment)  \
      __attribute__((alias(#prefix "i" #p #name)));
#define OZR_INDEX_SEARCHES(p, T)                                  \
  OZR_INDEX_SEARCH(ozr_blas_, int64_t, p, T, amax, greatest)      \
  OZR_INDEX_SEARCH(ozr_blas_, int64_t, p, T, amin, least)         \
  OZR_INDEX_SEARCH(ozr_blas_lp64_, int32_t, p, T, amax, greatest) \
  OZR_INDEX_SEARCH(ozr_blas_lp64_, int32_t, p, T, amin, least)
OZR_FOR_ALL_TYPES(OZR_INDEX_SEARCHES)
