#pragma once

#include <cstdint>

namespace ozr {

// Of 2^64. The highest bits of its multiples lie far apart for numbers at any regular distance; the lowest ones are the same for
// all multiples of a power of two, such as the corners of a grid.
inline constexpr std::uint64_t golden_ratio = 0x9e3779b97f4a7c15;

}  // namespace ozr
