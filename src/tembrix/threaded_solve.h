// The solve with a factor in memory, on several threads.
#pragma once

#include <cstdint>

#include "common/tembrix/builds.h"
#include "common/tembrix/factor_view.h"
#include "ozr/types.h"
#include "src/tembrix/solve_arguments.h"

namespace ozr::tembrix {

// As the exported call has them; `scatter_work` holds a column. Values are of the element type of the call.
template <class Int>
struct solve_arguments {
  std::int64_t columns = 0;
  void *rhs = nullptr, *user_rhs = nullptr, *scatter_work = nullptr;
  const Int *perm = nullptr, *callers_block_start = nullptr, *match_perm = nullptr,
            *column_supernode = nullptr, *subtree_map = nullptr;
  const void* scaling = nullptr;
  factor_shape<Int> shape{};
  const void *lower = nullptr, *upper = nullptr;
  const Int *row_pivots = nullptr, *col_pivots = nullptr;

  // Without vectors, for a factor in rows.
  static solve_arguments of(const Int* columns, OZR_FACTOR_PARAMETERS(Int), void* scatter_work,
                            const Int* match_perm, const void* scaling, const Int* subtree_map) {
    return {
        .columns = *columns,
        .scatter_work = scatter_work,
        .perm = perm,
        .match_perm = match_perm,
        .column_supernode = column_supernode,
        .subtree_map = subtree_map,
        .scaling = scaling,
        .shape = {0, supernode_first_column, row_index_start, row_indices, lower_pointer, upper_pointer, {}},
        .lower = lower,
        .upper = upper,
        .row_pivots = row_pivots,
        .col_pivots = col_pivots};
  }
};

// False when it fails; then both vectors are as they were.
template <class T, class Int>
bool solve_on_threads(const solve_arguments<Int>& given, const solver_words& words,
                      const pds_partial_solve& partial);

// The same for values that are real or complex as the words say, with a factor in rows or uniform blocks. The
// words get the status.
template <class R, class Int>
void solve_by_words(solve_arguments<Int> given, solver_words& words, const pds_partial_solve& partial);

}  // namespace ozr::tembrix
