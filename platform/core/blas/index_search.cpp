// The position of the element of greatest or least magnitude, |re| + |im| for complex ones, counted from 1.
// Of equal ones the first counts, and the first NaN beats them all. 0 for an empty vector or an increment
// below 1.
//
// A loop over a block finds the highest rank in it. Only the block with the best element is read twice, and a short vector
// once.
#include <immintrin.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <complex>
#include <cstdint>
#include <cstring>
#include <limits>

#include "common/magnitude.h"
#include "ozr/types.h"

namespace {

using ozr::is_complex;
using ozr::magnitude;
using ozr::real_of;

enum class wanted { greatest, least };

// The better of two elements has the higher rank.
template <wanted which, class T>
real_of<T> rank(T element) {
  return which == wanted::greatest ? magnitude(element) : -magnitude(element);
}

// As many numbers as a register holds. What is gathered never passes through memory, where a register would wait for the
// stores of its parts.
template <class R>
struct registers;
template <>
struct registers<float> {
  using type = __m256;
  static type higher(type a, type b) { return _mm256_max_ps(a, b); }
  static type unordered(type a, type b) { return _mm256_cmp_ps(a, b, _CMP_UNORD_Q); }
  static type either(type a, type b) { return _mm256_or_ps(a, b); }
  static unsigned lanes(type mask) { return _mm256_movemask_ps(mask); }
  static type turn(type x, int apart) {
    return apart == 4   ? _mm256_permute2f128_ps(x, x, 1)
           : apart == 2 ? _mm256_permute_ps(x, 0b01001110)
                        : _mm256_permute_ps(x, 0b10110001);
  }
  static type absolute(type x) { return _mm256_andnot_ps(_mm256_set1_ps(-0.f), x); }
  static type sums_of_pairs(type x) { return x + _mm256_permute_ps(x, 0b10110001); }
  static type gather(const float* x, std::int64_t step) {
    return type{x[0], x[step], x[2 * step], x[3 * step], x[4 * step], x[5 * step], x[6 * step], x[7 * step]};
  }
  static type gather(const std::complex<float>* x, std::int64_t step) {
    typedef double pair __attribute__((may_alias, aligned(alignof(float))));
    const pair* const pairs = reinterpret_cast<const pair*>(x);
    return reinterpret_cast<type>(__m256d{pairs[0], pairs[step], pairs[2 * step], pairs[3 * step]});
  }
};
template <>
struct registers<double> {
  using type = __m256d;
  static type higher(type a, type b) { return _mm256_max_pd(a, b); }
  static type unordered(type a, type b) { return _mm256_cmp_pd(a, b, _CMP_UNORD_Q); }
  static type either(type a, type b) { return _mm256_or_pd(a, b); }
  static unsigned lanes(type mask) { return _mm256_movemask_pd(mask); }
  static type turn(type x, int apart) {
    return apart == 2 ? _mm256_permute2f128_pd(x, x, 1) : _mm256_permute_pd(x, 0b0101);
  }
  static type absolute(type x) { return _mm256_andnot_pd(_mm256_set1_pd(-0.), x); }
  static type sums_of_pairs(type x) { return x + _mm256_permute_pd(x, 0b0101); }
  static type gather(const double* x, std::int64_t step) {
    return type{x[0], x[step], x[2 * step], x[3 * step]};
  }
  static type gather(const std::complex<double>* x, std::int64_t step) {
    return _mm256_loadu2_m128d(reinterpret_cast<const double*>(x + step), reinterpret_cast<const double*>(x));
  }
};
// Neighbouring elements that fill a register. A complex one has its rank twice.
template <wanted which, class T>
struct group {
  using numbers = registers<real_of<T>>;
  using vector = typename numbers::type;
  static constexpr std::int64_t size = sizeof(vector) / sizeof(T);

  static vector ranks(const T* x, std::int64_t step) {
    vector ranks;
    if (step == 1) {
      std::memcpy(&ranks, x, sizeof ranks);
    } else {
      ranks = numbers::gather(x, step);
    }
    ranks = numbers::absolute(ranks);
    if (is_complex<T>) ranks = numbers::sums_of_pairs(ranks);
    return which == wanted::greatest ? ranks : -ranks;
  }
};

constexpr std::int64_t most_groups = 8;  // of a short vector

// The highest rank of some elements; NaN when one of them has none. Short vectors would feel a call.
template <wanted which, class T>
[[gnu::always_inline]] inline real_of<T> highest_rank(std::int64_t n, const T* x, std::int64_t step) {
  using R = real_of<T>;
  using group = ::group<which, T>;
  using numbers = typename group::numbers;
  using vector = typename group::vector;
  R found = -std::numeric_limits<R>::infinity();
  bool any_nan = false;
  std::int64_t i = 0;
  constexpr int together = 4;  // maxima side by side, since each takes its time
  if (n >= group::size) {
    vector highest[together], has_nan = {};
    for (vector& each : highest) each = vector{} + found;
    for (const std::int64_t end = n - n % (together * group::size); i < end; i += together * group::size) {
      vector ranks[together];
      for (int k = 0; k < together; ++k) {
        ranks[k] = group::ranks(x + (i + k * group::size) * step, step);
        highest[k] = numbers::higher(ranks[k], highest[k]);
      }
      has_nan = numbers::either(has_nan, numbers::either(numbers::unordered(ranks[0], ranks[1]),
                                                         numbers::unordered(ranks[2], ranks[3])));
    }
    for (const std::int64_t end = n - n % group::size; i < end; i += group::size) {
      const vector ranks = group::ranks(x + i * step, step);
      highest[0] = numbers::higher(ranks, highest[0]);
      has_nan = numbers::either(has_nan, numbers::unordered(ranks, ranks));
    }
    any_nan = numbers::lanes(has_nan);
    highest[0] =
        numbers::higher(numbers::higher(highest[0], highest[1]), numbers::higher(highest[2], highest[3]));
    for (std::size_t k = 0; k < sizeof(vector) / sizeof(R); ++k) found = std::max(found, highest[0][k]);
  }
  for (; i < n; ++i) {
    const R other = rank<which>(x[i * step]);
    found = std::max(found, other);
    any_nan |= std::isnan(other);
  }
  return any_nan ? std::numeric_limits<R>::quiet_NaN() : found;
}

// Of the few groups that cover a short vector, the last two overlap. All ranks stay at hand, and nothing branches on what
// they are: nobody can foresee where the best one lies.
template <wanted which, class T>
std::int64_t search_groups(std::int64_t n, const T* x, std::int64_t step) {
  using group = ::group<which, T>;
  using numbers = typename group::numbers;
  using vector = typename group::vector;
  constexpr std::int64_t lanes = sizeof(vector) / sizeof(real_of<T>);
  const std::int64_t groups = (n - 1) / group::size + 1;
  const auto first_of = [=](std::int64_t k) { return std::min(k * group::size, n - group::size); };
  vector ranks[most_groups], highest = group::ranks(x, step), has_nan = {};
  for (std::int64_t k = 0; k < groups; ++k) {
    ranks[k] = group::ranks(x + first_of(k) * step, step);
    highest = numbers::higher(ranks[k], highest);
    has_nan = numbers::either(has_nan, numbers::unordered(ranks[k], ranks[k]));
  }
  const bool any_nan = numbers::lanes(has_nan);
  for (std::int64_t apart = lanes / 2; apart > 0; apart /= 2)
    highest = numbers::higher(highest, numbers::turn(highest, apart));
  std::uint64_t best = 0;
  for (std::int64_t k = 0; k < groups; ++k)
    best |= std::uint64_t{numbers::lanes(any_nan ? numbers::unordered(ranks[k], ranks[k])
                                                 : reinterpret_cast<vector>(ranks[k] == highest))}
            << k * lanes;
  const int bit = std::countr_zero(best);
  return first_of(bit / lanes) + bit % lanes * group::size / lanes + 1;
}

template <wanted which, class T>
std::int64_t search(std::int64_t n, const T* x, std::int64_t step) {
  using R = real_of<T>;
  using group = ::group<which, T>;
  constexpr std::int64_t block = 1024;
  R best = -std::numeric_limits<R>::infinity();
  std::int64_t found = 0;
  for (std::int64_t begin = 0; begin < n && !std::isnan(best); begin += block) {
    const R highest = highest_rank<which>(std::min(block, n - begin), x + begin * step, step);
    if (highest <= best) continue;
    best = highest;
    found = begin;
  }
  if (std::isnan(best)) {
    while (!std::isnan(rank<which>(x[found * step]))) ++found;
  } else {
    while (found + group::size <= n && !group::numbers::lanes(group::ranks(x + found * step, step) == best))
      found += group::size;
    while (rank<which>(x[found * step]) != best) ++found;
  }
  return found + 1;
}

template <wanted which, class T, class I>
I position(I n, const T* x, I increment) {
  if (n <= 0 || increment <= 0) return 0;
  using group = ::group<which, T>;
  if (n >= group::size && n <= most_groups * group::size)
    return static_cast<I>(search_groups<which>(n, x, increment));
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
