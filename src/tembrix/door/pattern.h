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

  // list(i, add) calls add(j) for the columns of row i, in any order and as often as it likes, `most` times
  // in all.
  template <class List>
  static pattern collect(int64_t rows, int64_t columns, int64_t most, const List& list) {
    pattern made = gather(rows, columns, most, list);
    for (int64_t i = 0; i < rows; ++i) {
      const auto row = std::span(&made.col_index[made.row_start[i]], &made.col_index[made.row_start[i + 1]]);
      if (!std::ranges::is_sorted(row)) std::ranges::sort(row);
    }
    if (made.entries() == most) return made;
    workspace<Int> just_enough = needed<Int>(made.entries());
    std::copy_n(made.col_index.data(), made.entries(), just_enough.data());
    made.col_index = std::move(just_enough);
    return made;
  }
  // The same for those who need neither sorted columns nor an array without room behind them.
  template <class List>
  static pattern gather(int64_t rows, int64_t columns, int64_t most, const List& list) {
    pattern made{countable<Int>(rows), needed<Int>(rows + 1), needed<Int>(most)};
    const workspace<Int> last_row = needed<Int>(countable<Int>(columns), Int{-1});
    int64_t count = 0;
    for (Int i = 0; i < rows; ++i) {
      made.row_start[i] = countable<Int>(count);
      list(i, [&](int64_t j) {
        if (std::exchange(last_row[j], i) != i) made.col_index[count++] = static_cast<Int>(j);
      });
    }
    made.row_start[rows] = countable<Int>(count);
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
