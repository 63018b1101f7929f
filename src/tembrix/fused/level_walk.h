// The fused drivers' way through the subtree map. They are laid out for a team, whose parts the calling
// thread plays one after the other: each member has one or two leaves, and a vector that takes its updates of
// the rows above them. A node further up belongs to the members below it, and updates through the first.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

#include "src/tembrix/symbolic.h"

namespace ozr::tembrix {

struct walk_node {
  supernode_range supernodes;
  std::int64_t first_member, members;
};

template <class Int>
class level_walk {
 public:
  // A map that doesn't suit the members isn't read: all supernodes are then one node.
  level_walk(const pds_solver_record<Int>& record, bool one_level) : all_{1, record.supernode_count} {
    const std::int64_t leaves = record.leaf_count, members = record.member_vector_count;
    if (one_level || leaves < 2 || !std::has_single_bit(static_cast<std::uint64_t>(leaves))) return;
    if (members != leaves && 2 * members != leaves) return;
    map_ = {record.subtree_map->data, leaves};
    members_ = members;
    first_top_row_ = record.supernode_first_column->data[map_.top().first - 1] - 1;
  }

  std::int64_t levels() const { return map_.levels(); }
  std::int64_t nodes(std::int64_t level) const { return std::min(members_, map_.leaves >> level); }
  // Everything above level 0, and its first row. With one level the members' vectors aren't used.
  supernode_range top() const { return levels() > 1 ? map_.top() : supernode_range{}; }
  std::int64_t first_top_row() const { return first_top_row_; }

  walk_node node(std::int64_t level, std::int64_t index) const {
    if (levels() == 1) return {all_, 0, 1};
    const std::int64_t leaves = map_.leaves / nodes(level), members = members_ / nodes(level);
    const supernode_range first = map_.node(index * leaves, level),
                          last = map_.node((index + 1) * leaves - 1, level);
    return {first.empty()  ? last
            : last.empty() ? first
                           : supernode_range{first.first, last.last},
            index * members, members};
  }

  // Calls visit(node) for those of a level that have supernodes. They don't depend on each other.
  template <class Visit>
  void for_each_node(std::int64_t level, const Visit& visit) const {
    for (std::int64_t index = 0; index < nodes(level); ++index) {
      if (const walk_node found = node(level, index); !found.supernodes.empty()) visit(found);
    }
  }

 private:
  supernode_range all_;
  subtree_map<const Int> map_{nullptr, 1};
  std::int64_t members_ = 1, first_top_row_ = 0;
};

}  // namespace ozr::tembrix
