// Patterns that are made in two passes, counting and filling, from one description: list(row, visit) calls
// visit(column) for the columns of a row.
#pragma once

#include <cstdint>
#include <limits>

#include "common/share.h"

namespace ozr::tembrix {

template <class Int>
constexpr bool fits(std::int64_t count) {
  return count <= std::numeric_limits<Int>::max();
}

// Writes lines + 1 starts from 0 and answers the last, in full: the starts are of use only if it fits.
template <class Int, class List>
std::int64_t count_lists(std::int64_t lines, const List& list, Int* row_start) {
  std::int64_t total = 0;
  row_start[0] = 0;
  for (std::int64_t row = 0; row < lines; ++row) {
    list(row, [&](std::int64_t) { ++total; });
    row_start[row + 1] = static_cast<Int>(total);
  }
  return total;
}

// Writes the lists of these rows one behind the other.
template <class Int, class List>
void fill_lists(range rows, const List& list, Int* col_index) {
  for (std::int64_t row = rows.begin; row < rows.end; ++row) {
    list(row, [&](std::int64_t column) { *col_index++ = static_cast<Int>(column); });
  }
}

}  // namespace ozr::tembrix
