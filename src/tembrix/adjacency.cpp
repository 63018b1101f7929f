// The graph of a matrix for callers that hold it in arrays of their own: its pattern without the diagonal,
// made whole from one triangle. Runs on the calling thread; all contents count from 1.
#include <algorithm>
#include <cstdint>
#include <numeric>

#include "common/sparse/row_view.h"
#include "common/tembrix/builds.h"
#include "ozr/types.h"

namespace ozr::tembrix {
namespace {

constexpr int upper_triangle_code = 1;

template <class Int>
void drop_diagonal(const sparse::row_view<Int>& matrix, Int* row_start, Int* neighbours) {
  std::int64_t next = 0;
  for (std::int64_t row = 0; row < matrix.lines; ++row) {
    row_start[row] = next + 1;
    for (std::int64_t p = matrix.begin(row); p < matrix.end(row); ++p) {
      if (matrix.column(p) != row) neighbours[next++] = matrix.col_index[p];
    }
  }
  row_start[matrix.lines] = next + 1;
}

// A row gets the rows above that name it, ascending, then its own columns as they stand.
template <class Int>
void mirror_triangle(const sparse::row_view<Int>& upper, Int* row_start, Int* neighbours) {
  const std::int64_t n = upper.lines;
  const auto for_each_edge = [&](const auto& visit) {
    for (std::int64_t row = 0; row < n; ++row) {
      for (std::int64_t p = upper.begin(row); p < upper.end(row); ++p) {
        if (upper.column(p) == row) continue;
        visit(row, upper.column(p));
        visit(upper.column(p), row);
      }
    }
  };
  // A row's count, then its next place, stand where its end will.
  Int* const next = row_start + 1;
  row_start[0] = 1;
  std::fill_n(next, n, 0);
  for_each_edge([&](std::int64_t row, std::int64_t) { ++next[row]; });
  std::exclusive_scan(next, next + n, next, Int{1});
  for_each_edge([&](std::int64_t row, std::int64_t column) { neighbours[next[row]++ - 1] = column + 1; });
}

// Answers the last row start.
template <class Int>
Int make_adjacency(const sparse::row_view<Int>& matrix, std::int64_t symmetry, Int* row_start,
                   Int* neighbours) {
  if (symmetry == upper_triangle_code) {
    mirror_triangle(matrix, row_start, neighbours);
  } else {
    drop_diagonal(matrix, row_start, neighbours);
  }
  return row_start[matrix.lines];
}

}  // namespace
}  // namespace ozr::tembrix

// The fifth argument chooses between two ways to fill, with the eleventh as work array; both give the
// same lists.
#define OZR_EXPORT(w, Int)                                                                           \
  extern "C" OZR_API Int ozr_pds_##w##ladj_mod_tembrix(                                              \
      const Int* n, const void*, const void*, const void*, const Int*, const Int* ia, const Int* ja, \
      const void*, Int* row_start, Int* neighbours, Int*, const Int* symmetry) {                     \
    return ozr::tembrix::make_adjacency<Int>({*n, *n, 1, ia, ja}, *symmetry, row_start, neighbours); \
  }
OZR_FOR_TEMBRIX_WIDTHS(OZR_EXPORT)
