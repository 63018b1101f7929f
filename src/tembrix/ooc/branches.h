// The order in which the branch schedule visits its tree (common/tembrix/ooc_context.h).
#pragma once

#include <cstdint>
#include <span>

#include "common/tembrix/factor_view.h"

namespace ozr::tembrix {

// A chain of nodes, the lowest first, through the levels of one group.
template <class Int>
struct branch {
  std::span<const Int> nodes;
  const Int* last_visit;        // 1 for each node that is factored with this branch
  supernode_range descendants;  // of the lowest node; earlier groups have factored them
};

template <class Int>
struct branch_tree {
  std::int64_t levels, groups;
  const Int *group_start, *branch_node, *last_visit, *first_descendant, *node_level, *node_range;

  supernode_range supernodes_of(std::int64_t node) const {
    return {node_range[2 * node - 2], node_range[2 * node - 1]};
  }

  // Group by group, the branch above each node of the group's lowest level.
  template <class Visit>
  void for_each_branch(const Visit& visit) const {
    for (std::int64_t group = 0; group < groups; ++group) {
      const std::int64_t lowest = group_start[group], length = group_start[group + 1] - lowest;
      if (length < 1) continue;
      for (std::int64_t leaf = leaves_under(lowest); leaf <= leaves_under(levels);
           leaf += leaves_under(lowest)) {
        const std::int64_t entry = (leaf - 1) * levels + lowest - 1;
        visit(branch<Int>{{branch_node + entry, branch_node + entry + length},
                          last_visit + entry,
                          descendants_of(branch_node[entry])});
      }
    }
  }

 private:
  static std::int64_t leaves_under(std::int64_t level) { return std::int64_t{1} << (level - 1); }

  // In a postorder they stand right before the node. A leaf that names one has just that one.
  supernode_range descendants_of(std::int64_t node) const {
    const std::int64_t first = first_descendant[node - 1];
    if (first < 1) return {};
    return {supernodes_of(first).first, supernodes_of(node_level[node - 1] > 1 ? node - 1 : first).last};
  }
};

}  // namespace ozr::tembrix
