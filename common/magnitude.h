// The measure by which BLAS, LAPACK and the direct solver compare elements.
#pragma once

#include <cmath>

#include "common/element.h"

namespace ozr {

// |re| + |im| for complex ones: cheap, never less than |x|, and at most 1.5 times that.
template <class T>
real_of<T> magnitude(T value) {
  if constexpr (is_complex<T>) {
    return std::abs(value.real()) + std::abs(value.imag());
  } else {
    return std::abs(value);
  }
}

}  // namespace ozr
