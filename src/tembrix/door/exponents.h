// Sizes of numbers by their powers of two, for decisions that need no more.
#pragma once

#include <bit>
#include <cmath>
#include <cstdint>
#include <limits>

namespace ozr::tembrix::door {

inline constexpr std::int16_t no_exponent = std::numeric_limits<std::int16_t>::min();

// The least k with size < 2^k; of 0 it is no_exponent.
inline std::int16_t exponent_of(double size) {
  if (size == 0) return no_exponent;
  const auto biased = static_cast<int>(std::bit_cast<std::uint64_t>(size) >> 52);
  return static_cast<std::int16_t>(biased > 0 ? biased - 1022 : std::ilogb(size) + 1);
}

}  // namespace ozr::tembrix::door
