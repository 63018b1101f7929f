// How dense BLAS routines cut their work.
#pragma once

#include <algorithm>
#include <cstdint>

#include "src/runtime/share.h"

namespace ozr::blas {

// The address from which a kernel reads or writes one slice of a vector of n elements. With a negative
// increment the vector runs backwards in memory and the slice's last element has the lowest address.
template <class T>
constexpr T* at_slice(T* vector, std::int64_t increment, range slice, std::int64_t n) {
  return vector + (increment >= 0 ? slice.begin * increment : (slice.end - n) * increment);
}

}  // namespace ozr::blas
