// Products with the factors that callers give, such as alpha and beta.
#pragma once

#include "common/element.h"

namespace ozr {

// A factor of 1 changes nothing, not even what isn't finite: the complex product of 1 and (inf, 1) would be
// (inf, NaN).
template <class T>
constexpr T times(T factor, T value) {
  return is_complex<T> && factor == T(1) ? value : factor * value;
}

}  // namespace ozr
