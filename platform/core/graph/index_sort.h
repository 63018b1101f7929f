// Ascending order for indices.
#pragma once

#include <algorithm>
#include <bit>
#include <type_traits>

#include "common/graph/semirings.h"

namespace ozr_core::graph {

// Sorts by digits, the lowest first, with as few passes as digits of 9 bits allow. `room` has the length of
// the indices; without it they are compared.
template <class I>
void sort_indices(I* indices, i64 count, I* room) {
  constexpr int widest_digit = 9;
  constexpr i64 few = 48;  // comparing these is faster
  if (!room || count < few || count > std::numeric_limits<std::uint32_t>::max()) {
    return std::sort(indices, indices + count);
  }
  std::make_unsigned_t<I> all = 0;
  for (i64 k = 0; k < count; ++k) all |= indices[k];
  const int bits = std::bit_width(all);
  const int passes = (bits + widest_digit - 1) / widest_digit;
  const int digit = passes ? (bits + passes - 1) / passes : 0;
  const I digit_mask = (I{1} << digit) - 1;

  I *from = indices, *to = room;
  for (int pass = 0; pass < passes; ++pass) {
    const int shift = pass * digit;
    std::uint32_t place[(1 << widest_digit) + 1] = {};
    for (i64 k = 0; k < count; ++k) ++place[(from[k] >> shift & digit_mask) + 1];
    for (I value = 0; value < digit_mask; ++value) place[value + 1] += place[value];
    for (i64 k = 0; k < count; ++k) to[place[from[k] >> shift & digit_mask]++] = from[k];
    std::swap(from, to);
  }
  if (from != indices) std::copy_n(from, count, indices);
}

}  // namespace ozr_core::graph
