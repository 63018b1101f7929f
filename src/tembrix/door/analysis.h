// The analysis of the direct solver: from a pattern to the order, the supernodes and all tables that the
// drivers of the layer need. It knows no values.
#pragma once

#include <cstdint>

#include "common/tembrix/factor_view.h"
#include "src/tembrix/door/door_call.h"
#include "src/tembrix/door/matching.h"
#include "src/tembrix/door/matrix_copy.h"
#include "src/tembrix/symbolic.h"

namespace ozr::tembrix::door {

// With blocks, rows and columns are blocks unless they are called scalar. The factorised matrix is
// M(k, l) = r(q(k)) A(q(k), p(l)) c(p(l)), with p the order, q the matched row of p, and r and c the scaling.
template <class Int>
struct analysis {
  // `matrix` is the door's copy. `marks` is the caller's perm. The subtree map gets `leaves` leaves, a power
  // of two.
  analysis(const settings& chosen, const pattern<Int>& matrix, const Int* marks, pivot_aids<Int> aids,
           int64_t leaves);

  pivot_aids<Int> aids;
  int64_t n = 0;

  // Only with blocks. All count from 0 and go by the caller's order.
  workspace<Int> block_partition;  // the first scalar row of each block
  pattern<Int> blocks;
  workspace<int64_t> value_block_start;  // of each entry of that pattern, stored whole and by columns
  int64_t largest_block = 1;

  // The order, from 0.
  workspace<Int> perm, iperm;
  workspace<Int> scalar_perm;  // only with blocks: see scalar_row
  int64_t trailing_size = 0;   // marked rows

  // The factor's shape, from 1, as factor_view.h tells it.
  int64_t supernode_count = 0;
  workspace<Int> supernode_first_column, column_supernode, row_indices;
  workspace<int64_t> row_index_start, lower_pointer, upper_pointer;
  workspace<int64_t> vbsr_point_start, vbsr_lower_pointer;  // only with variable blocks

  // The work, as factor_arguments.h tells it.
  workspace<Int> supernode_parent;  // 0 for a root
  workspace<Int> schedule, group_start, subtree_words;
  int64_t leaves, groups = 0;
  bool suits_team = false;  // to be factorised
  int64_t total_work = 0;
  workspace<int64_t> update_start;
  workspace<Int> update_count, update_source, update_rows;
  workspace<Int> entry_start, entry_value, upper_entry_start, unpermuted_index;
  workspace<int64_t> entry_target, upper_entry_target;

  // For the solves, from 1: the matched rows, and the partition into variable blocks.
  workspace<Int> match_perm, callers_block_start;

  factor_shape<Int> shape() const;
  // The single row at a position.
  Int scalar_row(int64_t position) const { return (scalar_perm ? scalar_perm : perm)[position]; }
  subtree_map<const Int> subtrees() const { return {subtree_words.data(), leaves}; }
  // The supernodes of the marked rows; without any, an empty range behind the last.
  supernode_range trailing() const {
    return {trailing_size > 0 ? column_supernode[n - trailing_size] : supernode_count + 1, supernode_count};
  }
};

// The leaves that keep the cores of this machine busy.
int64_t leaves_for_machine();

}  // namespace ozr::tembrix::door
