// Runs of consecutive rows as blocks, and the pattern that a matrix has among them. The same runs cut
// the columns.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/sparse/row_view.h"
#include "src/tembrix/row_lists.h"

namespace ozr::tembrix {

// How many columns a row has in common with one above it. Both ascend.
template <class Int>
std::int64_t common_columns(const sparse::row_view<Int>& rows, std::int64_t upper, std::int64_t row) {
  std::int64_t common = 0;
  for (std::int64_t p = rows.begin(upper), q = rows.begin(row); p < rows.end(upper) && q < rows.end(row);) {
    const std::int64_t above = rows.column(p), own = rows.column(q);
    common += above == own;
    p += above <= own;
    q += own <= above;
  }
  return common;
}

// Numbers the blocks from 0 and answers how many there are. joins(row) tells whether a row belongs with the
// one before it.
template <class Int, class Joins>
std::int64_t group_rows(std::int64_t n, const Joins& joins, Int* row_to_block) {
  std::int64_t blocks = 0;
  for (std::int64_t row = 0; row < n; ++row) {
    if (row == 0 || !joins(row)) ++blocks;
    row_to_block[row] = blocks - 1;
  }
  return blocks;
}

// The first row of every block, and n behind them.
template <class Int>
void find_block_starts(std::int64_t n, const Int* row_to_block, Int* partition) {
  for (std::int64_t row = n - 1; row >= 0; --row) partition[row_to_block[row]] = row;
  partition[n > 0 ? row_to_block[n - 1] + 1 : 0] = n;
}

// For each block row the blocks in which it has an entry. Columns outside the matrix are left out.
template <class Int>
struct block_pattern {
  sparse::row_view<Int> rows;
  std::int64_t blocks;
  const Int *partition, *row_to_block;
  bool with_diagonal;
  Int* mark;  // work space for the blocks

  // Writes the starts of all block rows from 0, and answers the last.
  std::int64_t count(Int* row_start) const { return count_lists(blocks, lists(), row_start); }

  // Writes the ascending lists of some block rows one behind the other.
  void fill(range of, const Int* row_start, Int* col_index) const {
    fill_lists(of, lists(), col_index);
    for (std::int64_t block = of.begin; block < of.end; ++block) {
      Int* const list = col_index + (row_start[block] - row_start[of.begin]);
      std::sort(list, list + (row_start[block + 1] - row_start[block]));
    }
  }

 private:
  // Good for one pass.
  auto lists() const {
    std::fill_n(mark, blocks, Int{-1});
    return [this](std::int64_t block, const auto& visit) {
      if (!with_diagonal) mark[block] = block;
      for (std::int64_t p = rows.begin(partition[block]); p < rows.end(partition[block + 1] - 1); ++p) {
        const std::int64_t column = rows.column(p);
        if (column < 0 || column >= rows.width || mark[row_to_block[column]] == block) continue;
        mark[row_to_block[column]] = block;
        visit(row_to_block[column]);
      }
    };
  }
};

}  // namespace ozr::tembrix
