// What differs between the element types of a driver.
#pragma once

#include <complex>
#include <type_traits>

namespace ozr {

template <class T>
struct element {
  using real = T;
  static constexpr bool is_complex = false;
};

template <class R>
struct element<std::complex<R>> {
  using real = R;
  static constexpr bool is_complex = true;
};

template <class T>
using real_of = typename element<T>::real;

template <class T>
inline constexpr bool is_complex = element<T>::is_complex;

// The same in double precision.
template <class T>
using in_double = std::conditional_t<is_complex<T>, std::complex<double>, double>;

// Where a type stands in lists that follow the order s, d, c, z.
template <class T>
inline constexpr int type_index = 2 * is_complex<T> + (sizeof(real_of<T>) == sizeof(double));

// The conjugate of a complex number, a real number as it is.
template <class T>
constexpr T conjugate(T value) {
  if constexpr (is_complex<T>) {
    return std::conj(value);
  } else {
    return value;
  }
}

}  // namespace ozr
