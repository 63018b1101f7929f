// What the core and the drivers share of a factor that lies in the core's panel store.
#pragma once

#include <cstddef>
#include <cstdint>

namespace ozr::tembrix {

// The store keeps one panel of each kind for every supernode. Contents count from 1.
enum class panel_kind {
  rows = 1,
  lower,
  upper,
  // The stretches of the arrays of an entry_map that belong to the supernode.
  entry_target,
  upper_entry_target,
  entry_value,
  upper_entry_value,
  entry_row_scale,
  upper_entry_row_scale,
  // For each supernode that this one updates: the first row that meets it, and the rows from there on.
  ancestor_row,
  ancestor_rows,
};

// The store's arrays in memory.
//
// The branch schedule follows a perfect binary tree whose nodes, numbered in postorder, are runs of
// supernodes; whatever updates a node lies in its subtree. Leaves have level 1. The two tables of branches
// have a column for each leaf and a row for each level.
enum class store_array {
  group_start = 50,  // the first level of each group of levels, and the end
  branch_node,       // the node above the leaf
  last_visit,        // 1 where the leaf is that node's last
  first_descendant,  // of each node; 0 for a leaf
  node_level,
  // Of each column: the square of L's diagonal, or U's diagonal, or D. With Bunch-Kaufman pivots a column has
  // two words, D's diagonal and the entry below it.
  diagonal = 58,
};

namespace ooc_schedule {
inline constexpr int by_branches = 0, sequential = 2, also_by_branches = 3;
}

// What the context's error word says after a failure of the store, or of any solve.
inline constexpr int store_failed = -11;

// The drivers' own statuses, beside those of the store.
namespace not_in_window {
inline constexpr int target_rows = -35, target_lower = -36, target_upper = -37;
inline constexpr int source_rows = -37, source_values = -38;
inline constexpr int empty_run = -44, run_refused = -45;
}  // namespace not_in_window

// Every member has a slot of 8 bytes, in both widths.
template <class Int>
struct pds_ooc_context {
  std::int64_t unnamed_1[4];
  // The sequential schedule has its target at the start of the windows, and a source this far behind.
  alignas(8) Int updater_value_offset;
  alignas(8) Int updater_index_offset;
  std::int64_t unnamed_2[4];
  std::int64_t error;
  std::int64_t unnamed_3[13];
  alignas(8) Int branch_depth;
  std::int64_t unnamed_4[9];
  alignas(8) Int phase;
  std::int64_t holds_forward;  // not 0: the forward sweep is left to the solve
  std::int64_t unnamed_5;
  void* state;  // the store; its services take the address of this slot
  std::int64_t unnamed_6[3];
  std::int64_t work_unit;
  std::int64_t unnamed_7[2];
  alignas(8) Int a_upper_src_offset;  // how far the entries of U lie behind those of L in their windows
  std::int64_t unnamed_8;
  alignas(8) Int schedule;
  std::int64_t unnamed_9[2];
  alignas(8) Int level_group_count;
  std::int64_t unnamed_10[18];
  void* handle;  // leads to the store's arrays

  // Whether the factorisation makes the forward sweep, and the solve leaves it out.
  bool fuses_forward(std::int64_t nrhs) const {
    return (phase == 13 || phase == 23) && holds_forward == 0 && nrhs == 1;
  }
};

template <class Int, class Context = pds_ooc_context<Int>>
inline constexpr bool has_its_slots =
    offsetof(Context, updater_value_offset) == 8 * 4 && offsetof(Context, updater_index_offset) == 8 * 5 &&
    offsetof(Context, error) == 8 * 10 && offsetof(Context, branch_depth) == 8 * 24 &&
    offsetof(Context, phase) == 8 * 34 && offsetof(Context, holds_forward) == 8 * 35 &&
    offsetof(Context, state) == 8 * 37 && offsetof(Context, work_unit) == 8 * 41 &&
    offsetof(Context, a_upper_src_offset) == 8 * 44 && offsetof(Context, schedule) == 8 * 46 &&
    offsetof(Context, level_group_count) == 8 * 49 && offsetof(Context, handle) == 8 * 68;
static_assert(has_its_slots<std::int64_t> && has_its_slots<std::int32_t>);

}  // namespace ozr::tembrix
