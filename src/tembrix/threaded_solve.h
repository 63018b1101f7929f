// The solve with a factor in memory, on several threads, and what it makes of its control words.
#pragma once

#include <cstdint>

#include "common/tembrix/builds.h"
#include "common/tembrix/factor_view.h"
#include "ozr/types.h"
#include "src/tembrix/schedules.h"
#include "src/tembrix/solve_arguments.h"

namespace ozr::tembrix {

// How a vector crosses between the caller's order and the factor's.
struct crossing {
  bool scaled, inverse;
  std::int64_t first_block = 1;  // of the factor; on the way in, those before it become zero

  friend constexpr bool operator==(const crossing&, const crossing&) = default;
};

struct solve_plan {
  bool is_possible;  // the matrix type is known
  factor_form form;
  operation op;
  std::int64_t threads;
  bool by_tree;
  solve_ranges ranges;
  crossing in, out;
};

// Whoever calls the solve by its name counts on this order, from which on it takes all threads that it is
// given. The front door gives it as many as the work is worth.
inline constexpr std::int64_t least_shared_block_rows = 2000;

template <class Int>
solve_plan plan(const solver_words& words, const pds_partial_solve& partial, std::int64_t columns,
                const Int* column_supernode, const Int* map) {
  const std::int64_t type = words.matrix_type, n = words.block_rows, stage = words.solve_stage;
  const bool real = words.value_kind == 1;
  const supernode_range all{1, words.supernode_count};
  solve_plan made{};
  made.is_possible =
      real ? type == 2 || type == -2 || type == 11 : type == 4 || type == -4 || type == 6 || type == 13;
  made.form = form_of_type(type, words.pivoting);
  const bool op_is_known = words.solve_op >= 0 && words.solve_op <= 2;
  made.op = solve_operation(made.form, op_is_known                         ? words.solve_op
                                       : made.form.kind == factor_kind::lu ? 2
                                                                           : 0);

  // Between two stages a vector is divided by the factors that the next stage multiplies it with. Types
  // without a diagonal step leave both out.
  const bool scaled = words.matching_on > 0, between = scaled && made.form.has_diagonal_step();
  made.in = {stage == stage::diagonal || stage == stage::backward ? between : scaled,
             stage == stage::backward};
  made.out = {stage == stage::forward || stage == stage::diagonal ? between : scaled,
              stage == stage::forward};

  const auto supernodes_of_last = [&](std::int64_t rows) {
    return supernode_range{rows > 0 ? column_supernode[n - rows] : all.last + 1, all.last};
  };
  const std::int64_t mode = partial.rows > 0 && partial.mode >= 1 && partial.mode <= 3 ? partial.mode : 0;
  if (cuts_forward(mode) && !(mode == 2 && stage == stage::backward))
    made.in.first_block = n - partial.rows + 1;
  if (cuts_backward(mode)) made.out.first_block = n - partial.rows + 1;
  if (words.trailing_mode == 0 || stage == stage::whole) {
    made.ranges =
        solve_ranges::of(stage, false, mode != 0 ? supernodes_of_last(partial.rows) : all, mode, all);
  } else if (const supernode_range trailing = supernodes_of_last(words.trailing_rows);
             stage == stage::diagonal) {
    made.ranges = solve_ranges::of(stage::whole, false, trailing, 0, all);
  } else {
    made.ranges = solve_ranges::of(stage, true, {1, trailing.first - 1}, 0, all);
  }

  const bool alone = n < least_shared_block_rows || (words.serial_mode != 0 && columns == 1);
  made.threads = alone ? 1 : std::max<std::int64_t>(words.thread_count, 1);
  const bool whole = partial.mode == 0 && partial.rows == 0 && words.trailing_mode == 0;
  const bool serial = words.serial_mode != 0 || words.serial_switch == 1;
  const auto splits_nothing = [&] {
    return map[0] == 1 && map[1] == all.last - 1 && map[2] == all.last && map[3] == all.last;
  };
  made.by_tree = made.threads > 1 && whole && !serial && makes_tree(words.tree_groups) && !splits_nothing();
  return made;
}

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
