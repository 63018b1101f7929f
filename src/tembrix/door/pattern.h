// The places of a sparse matrix's entries.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "common/tembrix/failure.h"

namespace ozr::tembrix::door {

// Square, or some rows of a square, in compressed rows from 0; each row ascends and has no repeats.
template <class Int>
struct pattern {
  int64_t rows = 0;
  workspace<Int> row_start, col_index;

  int64_t entries() const { return row_start[rows]; }
  std::span<const Int> row(int64_t i) const {
    return {&col_index[row_start[i]], &col_index[row_start[i + 1]]};
  }
  // Of an entry that is there.
  int64_t place(int64_t i, int64_t j) const {
    return &*std::ranges::lower_bound(row(i), j) - col_index.data();
  }

  // list(i, add) calls add(j) for the columns of row i, in any order and as often as it likes.
  template <class List>
  static pattern collect(int64_t rows, const List& list) {
    return collect(rows, rows, list);
  }
  template <class List>
  static pattern collect(int64_t rows, int64_t columns, const List& list) {
    pattern made{countable<Int>(rows), needed<Int>(rows + 1), {}};
    const workspace<Int> last_row = needed<Int>(countable<Int>(columns));
    const auto walk = [&](const auto& take) {
      std::fill(last_row.begin(), last_row.end(), Int{-1});
      int64_t count = 0;
      for (Int i = 0; i < rows; ++i) {
        made.row_start[i] = countable<Int>(count);
        list(i, [&](int64_t j) {
          if (std::exchange(last_row[j], i) != i) take(count++, j);
        });
      }
      made.row_start[rows] = countable<Int>(count);
    };
    walk([](int64_t, int64_t) {});
    made.col_index = needed<Int>(made.entries());
    walk([&](int64_t place, int64_t j) { made.col_index[place] = static_cast<Int>(j); });
    for (int64_t i = 0; i < rows; ++i)
      std::sort(&made.col_index[made.row_start[i]], &made.col_index[made.row_start[i + 1]]);
    return made;
  }
};

// The same numbers, counted from 1.
template <class Int>
workspace<Int> from_one(const workspace<Int>& from_zero) {
  workspace<Int> shifted = needed<Int>(from_zero.size());
  std::transform(from_zero.begin(), from_zero.end(), shifted.begin(), [](Int number) { return number + 1; });
  return shifted;
}

template <class Int>
workspace<Int> inverse_of(const workspace<Int>& permutation) {
  workspace<Int> inverse = needed<Int>(permutation.size());
  for (Int k = 0; k < permutation.size(); ++k) inverse[permutation[k]] = k;
  return inverse;
}

}  // namespace ozr::tembrix::door
