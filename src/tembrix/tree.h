// Elimination trees. A tree is an array of parents: nodes count from 0, a parent's number is above its
// children's, and a root's parent is `no_node`.
//
// The symmetric pattern behind a tree comes as a function: neighbours(k, visit) calls visit(j) for the
// neighbours j of node k, in any order. Those from k on are passed over, and so are repeats.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>

namespace ozr::tembrix {

inline constexpr int no_node = -1;

// The parent of j is the first row below the diagonal that column j of the factor has. `ancestor` is work
// space for n nodes.
template <class I, class Neighbours>
void elimination_tree(std::int64_t n, const Neighbours& neighbours, I* parent, I* ancestor) {
  for (I k = 0; k < n; ++k) {
    parent[k] = ancestor[k] = no_node;
    neighbours(k, [&](std::int64_t j) {
      // Whatever is passed on the way up leads straight to k from now on.
      while (j < k) {
        const I above = std::exchange(ancestor[j], k);
        if (above == no_node) parent[j] = k;
        j = above == no_node ? k : above;
      }
    });
  }
}

// Numbers the nodes so that every subtree is a run that ends with its root: node k becomes position[k]. Roots
// keep their order, and so do the children of each node. `room` is work space for n nodes.
template <class I>
void postorder(std::int64_t n, const I* parent, I* position, I* room) {
  std::fill_n(room, n, I{1});
  for (std::int64_t k = 0; k < n; ++k) {
    if (parent[k] != no_node) room[parent[k]] += room[k];
  }
  // From the top down, the size of a subtree gives way to the end of what its children haven't taken yet.
  I room_of_roots = static_cast<I>(n);
  for (std::int64_t k = n - 1; k >= 0; --k) {
    I& end = parent[k] == no_node ? room_of_roots : room[parent[k]];
    position[k] = end - 1;
    end -= std::exchange(room[k], position[k]);
  }
}

// Calls visit(j) once for every column j < row in which this row of the factor has an entry. `mark` has an
// element for each node, and none of them may equal `row` yet.
template <class I, class Neighbours, class Parents, class Visit>
void climb_row_subtree(I row, const Neighbours& neighbours, const Parents& parent, I* mark,
                       const Visit& visit) {
  neighbours(row, [&](std::int64_t j) {
    for (; j != no_node && j < row && mark[j] != row; j = parent[j]) {
      mark[j] = row;
      visit(j);
    }
  });
}

// The entries of each column of the factor, with the diagonal, without a walk over them all. Of the neighbours
// of k, those up to k are passed over. `work` has room for 4 n nodes.
//
// A row of the factor has an entry in each node between its neighbours and itself. Nodes are taken in
// postorder. A neighbour with none of the row's others below it starts a path: it counts, and the node where
// that path meets the one before counts once less. So each column's entries are the sum over its subtree.
template <class I, class Neighbours>
void count_columns(std::int64_t n, const Neighbours& neighbours, const I* parent, I* counts, I* work) {
  I *const node_at = work, *const first_below = node_at + n, *const last_leaf = first_below + n,
           *const above = last_leaf + n;
  postorder(n, parent, first_below, above);
  for (I j = 0; j < n; ++j) node_at[first_below[j]] = j;
  std::fill_n(first_below, 2 * n, I{no_node});
  for (I k = 0; k < n; ++k) {
    I j = node_at[k];
    counts[j] = first_below[j] == no_node;
    for (; j != no_node && first_below[j] == no_node; j = parent[j]) first_below[j] = k;
    above[k] = k;
  }
  for (I k = 0; k < n; ++k) {
    const I j = node_at[k];
    if (parent[j] != no_node) --counts[parent[j]];
    neighbours(j, [&](std::int64_t row) {
      if (row <= j) return;
      I meeting = last_leaf[row];
      if (meeting != no_node && first_below[j] <= first_below[meeting]) return;
      last_leaf[row] = j;
      ++counts[j];
      if (meeting == no_node) return;
      while (above[meeting] != meeting) meeting = above[meeting] = above[above[meeting]];
      --counts[meeting];
    });
    if (parent[j] != no_node) above[j] = parent[j];
  }
  for (I j = 0; j < n; ++j)
    if (parent[j] != no_node) counts[parent[j]] += counts[j];
}

}  // namespace ozr::tembrix
