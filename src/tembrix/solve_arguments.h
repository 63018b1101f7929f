// What callers hand to the threaded solve.
#pragma once

#include <cstdint>

#include "common/tembrix/records.h"

namespace ozr::tembrix {

// In 64-bit words for both widths.
struct pds_partial_solve {
  std::int64_t unnamed[59];
  std::int64_t mode;  // as in the control array
  std::int64_t rows;  // block rows, the last in the factor's order
};

// A factor as the exported solves are given it. All arrays count from 1.
#define OZR_FACTOR_PARAMETERS(Int)                                                                       \
  const Int *perm, const void *, const Int *supernode_first_column, const std::int64_t *row_index_start, \
      const Int *row_indices, const std::int64_t *lower_pointer, const void *lower,                      \
      const std::int64_t *upper_pointer, const void *upper, const Int *column_supernode,                 \
      const Int *row_pivots, const Int *col_pivots
#define OZR_FACTOR_ARGUMENTS                                                                                \
  perm, nullptr, supernode_first_column, row_index_start, row_indices, lower_pointer, lower, upper_pointer, \
      upper, column_supernode, row_pivots, col_pivots

}  // namespace ozr::tembrix
