// From the elimination tree to supernodes that are fast to work with, and to their final order.
#pragma once

#include <cstdint>

#include "common/tembrix/failure.h"

namespace ozr::tembrix::door {

// Uncut, the top separator would keep one core busy while the others wait for it.
inline constexpr int64_t widest_panel = 192;

// Columns by their positions, from 0. They may be blocks.
template <class Int>
struct column_tree {
  int64_t columns;
  int64_t leading;  // the columns from this one on keep their places, and share no supernode with the others
  const Int* parent;   // as in src/tembrix/tree.h
  const Int* counts;   // the entries of each column of L, with the diagonal
  const Int* scalars;  // how many scalar columns each stands for
  const bool* tied;    // whether a column must stay in one supernode with the next, its parent
};

template <class Int>
struct supernode_plan {
  workspace<Int> column_at;  // the old position at each new one; the factor keeps its entries
  int64_t count = 0;
  workspace<Int> first_column;      // of each supernode and the end, new positions from 1
  workspace<Int> column_supernode;  // of each new position, from 1
  workspace<Int> subtree_map;       // none for a single leaf
};

// Merges columns while few zeros arise and cuts wide supernodes into panels. The tree is cut into `leaves`
// parts of about equal size, a power of two, and the nodes above them; supernodes are numbered leaves first,
// then level by level, in postorder inside each.
template <class Int>
supernode_plan<Int> plan_supernodes(const column_tree<Int>& tree, int64_t leaves);

}  // namespace ozr::tembrix::door
