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
  std::int64_t columns;
  void *rhs, *user_rhs, *scatter_work;
  const Int *perm, *callers_block_start, *match_perm, *column_supernode, *subtree_map;
  const void* scaling;
  factor_shape<Int> shape;
  const void *lower, *upper;
  const Int *row_pivots, *col_pivots;
};

// False when it fails; then both vectors are as they were.
template <class T, class Int>
bool solve_on_threads(const solve_arguments<Int>& given, const solver_words& words,
                      const pds_partial_solve& partial);

#define OZR_DECLARE(mark, Int, R) \
  extern "C" OZR_API threaded_solve_step<Int> ozr_pds_##mark##sssslv_thr_tembrix;
OZR_FOR_TEMBRIX_BUILDS(OZR_DECLARE)
#undef OZR_DECLARE

}  // namespace ozr::tembrix
