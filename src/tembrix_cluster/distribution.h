// Who factorises what: ranks go down the tree of ranges by the work of its sides, and each node's supernodes
// are cut into runs of about equal width for its ranks.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

#include "src/tembrix/symbolic.h"
#include "src/tembrix_cluster/process_tree.h"

namespace ozr::tembrix {

// Four leaves a rank, since the sides of a good cut differ in work by a factor of two and more.
constexpr int64_t leaves_for_ranks(int ranks) {
  return std::min<int64_t>(std::bit_ceil(4 * static_cast<uint64_t>(ranks)), subtree_map<int>::most_leaves);
}

// The pair of a node table that holds a node of a process tree.
constexpr int64_t pair_of_node(int64_t node, int64_t leaves) {
  if (node >= leaves - 1) return node - (leaves - 1);
  // In preorder a left child follows its parent, and a right one all separators of the left side.
  int64_t place = 0;
  for (; node > 0; node = (node - 1) / 2) {
    const int64_t leaves_of_a_side = leaves >> (levels_of(node + 1) - 1);
    place += node % 2 == 1 ? 1 : leaves_of_a_side;
  }
  return leaves + 1 + place;
}

// Fills the 4 * leaves words of a node table (src/tembrix_cluster/assembled/arguments.h).
template <class Int>
void write_node_table(subtree_map<const Int> subtrees, Int* node_table) {
  write_pair(node_table, subtrees.leaves, subtrees.top());
  for (int level = 0; level < subtrees.levels(); ++level) {
    const range nodes = nodes_at(level, subtrees.leaves);
    for (int64_t k = 0; k < nodes.size(); ++k)
      write_pair(node_table, pair_of_node(nodes.begin + k, subtrees.leaves),
                 subtrees.node(k << level, level));
  }
}

// Supernodes are numbered level by level, so that the nodes which one rank has alone at a level make one run.
template <class Int>
void distribute(int ranks, int64_t leaves, const Int* node_table, const Int* supernode_first_column,
                const int64_t* lower_pointer, Int* range_table, Int* rank_tree);

}  // namespace ozr::tembrix
