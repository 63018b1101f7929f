// Who multiplies what in a distributed product.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "common/share.h"

namespace ozr::tembrix {

// One column: rank r takes the rows from bounds[r] to bounds[r + 1]. A chunk is closed by the row that
// brings it to its share of the entries. Ranks that are left over get one of the last rows each, and the
// others move up.
template <class Int>
void split_rows(std::int64_t n, const Int* row_start, std::int64_t ranks, std::int64_t* bounds) {
  const std::int64_t chunk = (row_start[n] - row_start[0]) / ranks;
  std::int64_t next = 1;
  bounds[0] = 0;
  for (std::int64_t end = 1; end <= n && next < ranks; ++end)
    if (row_start[end] - row_start[bounds[next - 1]] >= chunk) bounds[next++] = end;
  const std::int64_t left_over = ranks - next;
  for (std::int64_t r = 1; r <= ranks; ++r)
    bounds[r] = std::max<std::int64_t>(r < next ? bounds[r] - left_over : n - (ranks - r), 0);
}

// Several columns: a run of equal length for every rank, and at most one of those left over. Rank 0 takes
// none of these, since it has all the messages to handle.
constexpr std::array<range, 2> split_columns(std::int64_t rank, std::int64_t ranks, std::int64_t columns) {
  const auto clipped = [&](std::int64_t begin, std::int64_t length) {
    return begin < columns ? range{begin, begin + length} : range{};
  };
  const std::int64_t run = std::max<std::int64_t>(columns / ranks, 1);
  return {clipped(rank * run, run), rank > 0 ? clipped(ranks * run + rank - 1, 1) : range{}};
}

}  // namespace ozr::tembrix
