// What the steps of Fourier transforms call of each other.
#pragma once

#include <complex>
#include <cstdint>
#include <type_traits>

#include "common/core/dft_records.h"

namespace ozr::dft {

// The core's transform of a node's line.
template <class R>
dft_line_function* line_function(const dft_node& node, bool forward) {
  if constexpr (std::is_same_v<R, float>) return forward ? node.forward_single : node.backward_single;
  return forward ? node.forward_double : node.backward_double;
}

// A long line as a matrix, by the plan of its node.
template <class R>
std::int32_t transform_by_four_steps(std::complex<R>* from, std::complex<R>* to, const dft_node& node,
                                     bool forward);

// One forward transform, in place, with a descriptor of its own. False when it fails.
[[nodiscard]] bool transform_forward(std::int64_t length, std::complex<double>* line);

}  // namespace ozr::dft
