// Arithmetic on single numbers that the solver's drivers and kernels must all do alike.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <complex>
#include <cstddef>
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

// Whether for all pivots d a product with 1 / d is as good as x / d, apart from the last bit.
template <class T, std::size_t Count>
[[gnu::always_inline]] inline bool find_reciprocals(const std::array<T, Count>& pivots,
                                                    std::array<T, Count>& inverse) {
  using real = real_of<T>;
  constexpr bool narrow = sizeof(real) == sizeof(float);
  if constexpr (is_complex<T>) {
    constexpr real large = narrow ? 0x1p60 : 0x1p500;  // with a normal square
    bool all = true;
    for (std::size_t k = 0; k < Count; ++k) {
      const T d = pivots[k];
      const real size = std::abs(d.real()) + std::abs(d.imag());
      all = all && size > 1 / large && size < large;
      inverse[k] = std::conj(d) / (d.real() * d.real() + d.imag() * d.imag());
    }
    return all;
  } else {
    // As one vector, four divisions take hardly longer than one.
    using vector [[gnu::vector_size(4 * sizeof(real))]] = real;
    vector d = {1, 1, 1, 1};
    for (std::size_t k = 0; k < Count; ++k) d[k] = pivots[k];
    const vector inverted = 1 / d, squares = d * d + inverted * inverted;
    for (std::size_t k = 0; k < Count; ++k) inverse[k] = inverted[k];
    constexpr real large = narrow ? 0x1p120 : 0x1p1000;
    return (squares[0] + squares[1]) + (squares[2] + squares[3]) < large;
  }
}

}  // namespace ozr::tembrix
