// Arithmetic on single numbers that the solver's drivers and kernels must all do alike.
#pragma once

#include <algorithm>
#include <cmath>
#include <complex>
#include <type_traits>

#include "common/element.h"

namespace ozr::tembrix {

// The entry across the diagonal: `sign` is 1 for a symmetric matrix, -1 for a Hermitian one.
template <class T>
constexpr T mirror(T x, int sign) {
  return sign < 0 ? conjugate(x) : x;
}

// |x| in double. Ordinary numbers don't pay for the care that the ends of the range need.
template <class T>
double modulus(T x) {
  if constexpr (is_complex<T>) {
    const double re = x.real(), im = x.imag(), square = re * re + im * im;
    return square > 0x1p-1000 && square < 0x1p1000 ? std::sqrt(square) : std::hypot(re, im);
  } else {
    return std::abs(x);
  }
}

// x / d. No step of a complex quotient leaves the range unless the result does.
template <class T>
T divide(T x, T d) {
  if constexpr (!is_complex<T>) {
    return x / d;
  } else {
    using wide = std::complex<double>;
    const auto quotient = [](wide x, wide d) {
      return x * std::conj(d) / (d.real() * d.real() + d.imag() * d.imag());
    };
    if constexpr (std::is_same_v<real_of<T>, float>) {
      return static_cast<T>(quotient(x, d));
    } else {
      // Products of two such numbers, and their sums, are normal numbers.
      constexpr double small = 0x1p-500, large = 0x1p500;
      const auto size_of = [](T z) { return std::max(std::abs(z.real()), std::abs(z.imag())); };
      const double above = size_of(x), below = size_of(d);
      if (below > small && below < large && above < large && (above > small || above == 0))
        return quotient(x, d);

      // Powers of two scale exactly.
      const auto exponent = [](double size) {
        return size > 0 && std::isfinite(size) ? std::ilogb(size) : 0;
      };
      const auto scaled = [](T z, int by) { return T(std::scalbn(z.real(), by), std::scalbn(z.imag(), by)); };
      const int up = exponent(above), down = exponent(below);
      return scaled(quotient(scaled(x, -up), scaled(d, -down)), up - down);
    }
  }
}

// Whether x * reciprocal(d) is as good as x / d, apart from the last bit.
template <class T>
[[gnu::always_inline]] inline bool has_reciprocal(T d) {
  // Numbers with normal reciprocals, which for a complex one takes a normal square.
  constexpr bool narrow = sizeof(real_of<T>) == sizeof(float);
  constexpr real_of<T> large = is_complex<T> ? (narrow ? 0x1p60 : 0x1p500) : (narrow ? 0x1p120 : 0x1p1000);
  const real_of<T> size = std::abs(std::real(d)) + std::abs(std::imag(d));
  return size > 1 / large && size < large;
}
template <class T>
[[gnu::always_inline]] inline T reciprocal(T d) {
  if constexpr (!is_complex<T>) {
    return 1 / d;
  } else {
    return std::conj(d) / (d.real() * d.real() + d.imag() * d.imag());
  }
}

}  // namespace ozr::tembrix
