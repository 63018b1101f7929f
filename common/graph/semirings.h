// The semirings of the graph engine and how values come into them. Kernels of the core and products of the
// threaded layer share these, so that an operation gives the same numbers whichever of them computes it.
#pragma once

#include <cstdint>
#include <limits>
#include <type_traits>

namespace ozr_core::graph {

// Types by the words that stand for them in the names of kernels. A truth value is a byte: 0 is false, all
// others are true, and as a number it counts from 0 to 255.
using i32 = std::int32_t;
using i64 = std::int64_t;
using fp32 = float;
using fp64 = double;
using bl = std::uint8_t;

// The only conversion of values. Floating-point numbers lose their fraction, and NaN and numbers out of range
// become the lowest integer; wide integers lose their upper half.
template <class T, class V>
constexpr T convert(V value) {
  if constexpr (std::is_floating_point_v<V> && std::is_signed_v<T> && std::is_integral_v<T>) {
    constexpr V bound = -static_cast<V>(std::numeric_limits<T>::min());  // a power of two, exact in any type
    // Doubles between the lowest 32-bit integer and the one below it still lose their fraction.
    constexpr bool finer = std::numeric_limits<V>::digits > std::numeric_limits<T>::digits;
    const bool fits = value < bound && (finer ? value > -bound - 1 : value >= -bound);
    return fits ? static_cast<T>(value) : std::numeric_limits<T>::min();
  } else {
    return static_cast<T>(value);
  }
}

// Integers wrap around, so they are added and multiplied as unsigned ones. W may be a vector of numbers.
template <class W>
struct unsigned_like {
  using type = W;
};
template <>
struct unsigned_like<i32> {
  using type = std::uint32_t;
};
template <>
struct unsigned_like<i64> {
  using type = std::uint64_t;
};

template <class W>
constexpr W wrapping_sum(W a, W b) {
  using U = typename unsigned_like<W>::type;
  return (W)((U)a + (U)b);
}
template <class W>
constexpr W wrapping_product(W a, W b) {
  using U = typename unsigned_like<W>::type;
  return (W)((U)a * (U)b);
}

// A semiring says what an entry a of the matrix makes of an x, how a row's products are joined, and what
// stands for none. `keeps_first` marks those that need one product of a row only: they keep the first.
template <class T>
struct plus_times {
  using result = T;
  static constexpr T none = 0;
  static constexpr bool keeps_first = false;
  template <class W>
  static constexpr W multiply(W a, W x) {
    return wrapping_product(a, x);
  }
  template <class W>
  static constexpr W add(W sum, W product) {
    return wrapping_sum(sum, product);
  }
};

template <class T>
struct min_plus {
  using result = T;
  static constexpr T none = std::numeric_limits<T>::max();
  static constexpr bool keeps_first = false;
  template <class W>
  static constexpr W multiply(W a, W x) {
    return wrapping_sum(a, x);
  }
  template <class W>
  static constexpr W add(W least, W product) {
    return product < least ? product : least;
  }
};

template <class T>
struct any_times {
  using result = T;
  static constexpr T none = 0;
  static constexpr bool keeps_first = true;
  static constexpr T multiply(T a, T x) { return wrapping_product(a, x); }
  static constexpr T add(T first, T) { return first; }
};

}  // namespace ozr_core::graph
