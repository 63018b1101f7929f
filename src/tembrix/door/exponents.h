// Sizes of numbers by their powers of two, for decisions that need no more.
#pragma once

#include <bit>
#include <cstdint>
#include <limits>

namespace ozr::tembrix::door {

inline constexpr std::int16_t no_exponent = std::numeric_limits<std::int16_t>::min();

// The least k with size < 2^k; of 0 it is no_exponent.
inline std::int16_t exponent_of(double size) {
  const auto bits = std::bit_cast<std::uint64_t>(size);
  if (const int biased = static_cast<int>(bits >> 52); biased > 0)
    return static_cast<std::int16_t>(biased - 1022);
  return static_cast<std::int16_t>(bits > 0 ? std::bit_width(bits) - 1074 : no_exponent);
}

}  // namespace ozr::tembrix::door
