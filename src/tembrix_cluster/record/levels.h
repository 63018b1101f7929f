// The levels of a distributed factor record as one rank sees them. All of this holds while the record's range
// tables count from 1 (one_based_ranges.h).
#pragma once

#include <algorithm>
#include <cstdint>

#include "src/tembrix/record/panels.h"
#include "src/tembrix/supernode_worker.h"
#include "src/tembrix_cluster/level_storage.h"

namespace ozr::tembrix {

template <class Int>
process_tree<Int> tree_of(const pds_factor_record<Int>& record) {
  return {record.process_count, record.level_pair_count, record.group_ranges, record.tree_node_ranks};
}

// Whether this rank's group has no supernodes at a level.
template <class Int>
bool is_idle(const pds_factor_record<Int>& record, int level) {
  return read_pair(record.own_level_sn_range, level).empty();
}

// Where this rank's supernodes of a level lie among its values.
template <class Int>
store_region region_of(const pds_factor_record<Int>& record, int level) {
  const std::int64_t first = tree_of(record).own(record.rank, level).first;
  if (level == 0) return {first};
  return {first, record.level_value_base + record.level_value_offset[level - 1],
          record.both_triangles ? record.level_u_value_base + record.level_u_value_offset[level - 1] : 0};
}

// Holds what a tree_level refers to. At the leaves a rank is always alone.
template <class Int>
class record_level {
 public:
  record_level(const pds_factor_record<Int>& record, int number)
      : tree_(tree_of(record)),
        members_(number > 0 && record.level_group_size[number] > 1 ? communicator(record.level_comms[number])
                                                                   : communicator()),
        level_{members_, tree_, number, record.rank - members_.rank()} {}
  record_level(const record_level&) = delete;

  const tree_level<Int>& operator*() const { return level_; }
  const tree_level<Int>* operator->() const { return &level_; }

 private:
  process_tree<Int> tree_;
  communicator members_;
  tree_level<Int> level_;
};

// With the factor on disk each of the two buffers holds sources first, up to this many values, and behind
// them the run of a shared level that is being updated.
template <class Int>
std::int64_t source_area_length(const pds_factor_record<Int>& record) {
  return record.ooc_panel_area + record.thread_count * record.scratch_length;
}

// Where panels of other ranks arrive.
template <class T, class Int>
run_values<T> room_of(const pds_factor_record<Int>& record) {
  const bool stored = is_out_of_core(record);
  void* const upper = stored ? record.ooc->upper_buffer : record.solve_work;
  return {static_cast<T*>(stored ? record.ooc->lower_buffer : record.range_work),
          record.both_triangles ? static_cast<T*>(upper) : nullptr};
}

template <class T, class Int>
run_values<T> update_area_of(const pds_factor_record<Int>& record) {
  const run_values<T> buffers = room_of<T>(record);
  const std::int64_t behind = source_area_length(record);
  return {buffers.lower + behind, buffers.upper ? buffers.upper + behind : nullptr};
}

// What `resident` says of a supernode.
namespace residence {
inline constexpr std::int64_t not_needed = 0, needed = 1, loaded = 2;
}

// Marks as needed those sources of a run that pass the test, and no others.
template <class Int, class Test>
void mark_sources(const pds_factor_record<Int>& record, supernode_range targets, const Test& wanted) {
  std::fill_n(record.ooc->resident, record.supernode_count, residence::not_needed);
  for (std::int64_t k = record.update_src_ptr[targets.first - 1]; k < record.update_src_ptr[targets.last];
       ++k) {
    const Int source = record.update_src_list[k];
    if (source != 0 && wanted(source)) record.ooc->resident[source - 1] = residence::needed;
  }
}

}  // namespace ozr::tembrix
