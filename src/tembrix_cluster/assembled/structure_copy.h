// What a rank other than 0 keeps between factorisations and solves: its copies of rank 0's arrays, under
// their names in factor_arguments.h, and its share of each factor. The factorisation fills it; the core makes
// it, reads the solve's arguments from it, and releases it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#include "common/workspace.h"
#include "src/tembrix_cluster/level_storage.h"

namespace ozr::tembrix {

// How a rank's share lies. Positions count from 1, in the units of the column pointers.
struct rank_descriptor {
  std::int64_t unnamed_0;
  std::int64_t leaf_lower_length;
  std::int64_t leaf_list_length;  // of the row lists of its leaves
  std::int64_t unnamed_3;
  std::int64_t leaf_lower_start;
  std::int64_t leaf_list_start;
  // What the copies were made for.
  std::int64_t ranks, leaves, unsymmetric, variable_blocks;
  std::int64_t unnamed_10[11];
  std::int64_t row_interchanges;
  std::int64_t leaf_upper_length, leaf_upper_start;
  std::int64_t unnamed_24[76];

  // The node table's pair `leaves` holds the supernodes above the leaves.
  template <class Int>
  row_list_shifts shifts(const std::int64_t* row_index_start, const Int* node_table,
                         std::int64_t leaves) const {
    const supernode_range above = read_pair(node_table, leaves);
    if (above.empty()) return {1 - leaf_list_start};
    return {1 - leaf_list_start, above.first, leaf_list_length + 1 - row_index_start[above.first - 1]};
  }
};
static_assert(offsetof(rank_descriptor, leaf_list_start) == 5 * 8 &&
              offsetof(rank_descriptor, row_interchanges) == 21 * 8 && sizeof(rank_descriptor) == 100 * 8);

struct variable_block_copy {
  std::int64_t *lower_pointer, *point_start, *value_block_start;
  std::int64_t* row_offset;  // a slice like that of the row lists
  void* unnamed;
};

// All null at first. Every array comes from the core's allocator.
template <class T, class Int>
struct structure_copy {
  Int* node_table;
  void* unnamed_1[2];
  Int *update_source, *update_marker, *column_supernode, *target_first_row, *update_rows, *target_rows;
  Int *supernode_first_column, *entry_start;
  std::int64_t* lower_pointer;
  std::int64_t* row_index_start;  // null: the next factorisation sends the structure
  void* unnamed_13;
  std::int64_t *target_start, *update_start;
  void* unnamed_16;
  T* matrix_values;
  Int* range_table;
  Int* entry_value;  // this and entry_target: the slices of the rank's runs; those of U behind all of L
  std::int64_t* entry_target;
  T** lower_by_factor;  // the core's table, with a slot for each factor number
  Int* row_indices;     // see rank_descriptor
  rank_descriptor* descriptor;
  real_of<T>* scaling_factors;
  Int *entry_row_scale, *unpermuted_index, *col_index;
  Int* row_pivots;  // this and col_pivots: of the last factorisation, whatever its number
  Int *rank_tree, *col_pivots, *upper_entry_start;
  std::int64_t* upper_entry_target;
  T** upper_by_factor;
  std::int64_t* upper_pointer;
  Int* row_start;
  void* unnamed_36[19];
  variable_block_copy* variable_blocks;
  void* unnamed_56[8];

  // Makes the tables for so many factors. False without memory.
  bool prepare(std::int64_t factors) {
    lower_by_factor = workspace<T*>::zeroed(factors).release_to_owner();
    upper_by_factor = workspace<T*>::zeroed(factors).release_to_owner();
    return lower_by_factor && upper_by_factor;
  }

  void release(std::int64_t factors) {
    for (T** table : {lower_by_factor, upper_by_factor})
      for (std::int64_t k = 0; table && k < factors; ++k) core::release(table[k]);
    if (variable_blocks) release_words(*variable_blocks);
    release_words(*this);
  }

 private:
  template <class Record>
  static void release_words(Record& record) {
    void* blocks[sizeof record / sizeof(void*)];
    std::memcpy(blocks, &record, sizeof record);
    for (void* block : blocks) core::release(block);
    record = {};
  }
};

#define OZR_ASSERT_FIELD(name, field) static_assert(offsetof(some_structure_copy, name) == field * 8)
using some_structure_copy = structure_copy<float, std::int32_t>;
OZR_ASSERT_FIELD(supernode_first_column, 9);
OZR_ASSERT_FIELD(row_index_start, 12);
OZR_ASSERT_FIELD(range_table, 18);
OZR_ASSERT_FIELD(lower_by_factor, 21);
OZR_ASSERT_FIELD(descriptor, 23);
OZR_ASSERT_FIELD(row_pivots, 28);
OZR_ASSERT_FIELD(upper_by_factor, 33);
OZR_ASSERT_FIELD(row_start, 35);
OZR_ASSERT_FIELD(variable_blocks, 55);
static_assert(sizeof(some_structure_copy) == 64 * 8);
#undef OZR_ASSERT_FIELD

}  // namespace ozr::tembrix
