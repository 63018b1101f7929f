// Sizes r and c of a matrix's rows and columns, with |M(k, l)| < r(k) c(l), and about that much somewhere in each. So
// units of measure, which scale rows and columns, don't change what a pivot or a residual is worth.
#pragma once

#include <algorithm>
#include <cstdint>

#include "src/tembrix/door/exponents.h"

namespace ozr::tembrix::door {

// Finds the exponents of n rows, then of n columns, from those of the entries. for_each_place(visit) calls
// visit(row, column) for these in their order. Each step halves the distance, and one step will do where all rows and
// columns are alike. `largest` is room for as many; with entries elsewhere, for_each_place ends by joining theirs in.
template <class Places>
void find_line_sizes(int64_t n, const std::int16_t* exponents, const Places& for_each_place,
                     std::int16_t* size, std::int16_t* largest) {
  using exponent = std::int16_t;
  constexpr int most_steps = 12;
  constexpr exponent none = no_exponent;
  const auto half = [](int exponent) { return (exponent + 1) >> 1; };
  std::fill_n(size, 2 * n, 0);
  for (int step = 0; step < most_steps; ++step) {
    std::fill_n(largest, 2 * n, none);
    const exponent* entry = exponents;
    for_each_place([&](int64_t i, int64_t j) {
      const exponent size_of_entry = *entry++;
      if (size_of_entry == none) return;
      const exponent rest = static_cast<exponent>(size_of_entry - size[i] - size[n + j]);
      largest[i] = std::max(largest[i], rest);
      largest[n + j] = std::max(largest[n + j], rest);
    });
    // Lines of zeros are as large as the largest.
    const int top = *std::max_element(largest, largest + 2 * n);
    int least = top;
    for (int64_t line = 0; line < 2 * n; ++line) {
      const int rest = top == none ? 0 : largest[line] == none ? top : largest[line];
      size[line] = static_cast<exponent>(size[line] + half(rest));
      least = std::min(least, rest);
    }
    if (half(top) == half(least)) break;
  }
}

}  // namespace ozr::tembrix::door
