// By which BLAS and LAPACK compare elements.
#pragma once

#include <cmath>

#include "common/element.h"

namespace ozr {

// |re| + |im| for complex ones.
template <class T>
real_of<T> magnitude(T value) {
  if constexpr (is_complex<T>) {
    return std::abs(value.real()) + std::abs(value.imag());
  } else {
    return std::abs(value);
  }
}

}  // namespace ozr
