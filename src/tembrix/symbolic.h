// Elimination trees, and what follows from a cut of the columns into supernodes: their rows, the layout of their
// panels, who updates whom, and where the entries of the matrix go.
//
// A tree is an array of parents: nodes count from 0, a parent's number is above its children's, and a root's parent
// is `no_node`. The symmetric pattern behind it comes as a function: neighbours(k, visit) calls visit(j) for the
// neighbours j of node k, in any order. Those from k on are passed over, and so are repeats. Supernodes count from
// 1, as the record's arrays hold them.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <functional>
#include <numeric>
#include <utility>

#include "common/tembrix/factor_view.h"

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

// The cut of the tree of supernodes into a perfect binary tree of ranges. The map begins with a pair (first, last)
// for each of its P leaves, and one for everything above them. From word 16383 on it holds a row for each leaf, with
// the nodes from that leaf, level 0, up to the root.
template <class Word>  // const for those who only read
struct subtree_map {
  static constexpr std::int64_t first_row_word = 16383;
  static constexpr std::int64_t most_leaves = 4096;

  Word* words;
  std::int64_t leaves;  // a power of two

  std::int64_t levels() const { return std::bit_width(static_cast<std::uint64_t>(leaves)); }
  std::int64_t length() const { return first_row_word + 2 * leaves * levels(); }

  Word* leaf_pair(std::int64_t leaf) const { return words + 2 * leaf; }
  Word* top_pair() const { return leaf_pair(leaves); }
  Word* node_pair(std::int64_t leaf, std::int64_t level) const {
    return words + first_row_word + 2 * (leaf * levels() + level);
  }

  supernode_range top() const { return read(top_pair()); }
  // The node above a leaf at a level.
  supernode_range node(std::int64_t leaf, std::int64_t level) const { return read(node_pair(leaf, level)); }

 private:
  static supernode_range read(const Word* pair) { return {pair[0], pair[1]}; }
};

// The pattern of a distributed record, by positions.
template <class Int>
auto neighbours_of(const pds_factor_record<Int>& record) {
  return [&record](std::int64_t k, const auto& visit) {
    for (std::int64_t p = record.vbsr_sym_blk_ptr[k]; p < record.vbsr_sym_blk_ptr[k + 1]; ++p)
      visit(record.iperm[record.vbsr_sym_blk_ind[p]]);
  };
}

// Calls visit(supernode, row from 0) for all rows of all supernodes, by rising rows: each climbs from its
// entries towards its own supernode. The first row that passes a supernode names its parent, which is 0 for a
// root. `parent` and the work array `last_row` have an element for each supernode.
template <class Int, class Neighbours, class Visit>
void for_each_listed_row(std::int64_t n, const Int* column_supernode, const Neighbours& neighbours,
                         Int* parent, Int* last_row, const Visit& visit) {
  const std::int64_t supernodes = n > 0 ? column_supernode[n - 1] : 0;
  std::fill_n(parent, supernodes, 0);
  std::fill_n(last_row, supernodes, Int{no_node});
  for (Int row = 0; row < n; ++row) {
    const Int own = column_supernode[row];
    visit(own, row);
    neighbours(row, [&](std::int64_t k) {
      for (Int s = column_supernode[k]; s < own && last_row[s - 1] != row; s = parent[s - 1]) {
        last_row[s - 1] = row;
        visit(s, row);
        if (parent[s - 1] == 0) parent[s - 1] = own;
      }
    });
  }
}

// Where the values of each column of L begin, and those of U if `upper` is there, from 1. Of the shape only the
// first columns and the starts of the row lists are read.
template <class Int>
void lay_out_panels(const factor_shape<Int>& shape, std::int64_t columns, std::int64_t* lower,
                    std::int64_t* upper) {
  std::int64_t next_lower = 1, next_upper = 1;
  for (std::int64_t s = 1; s <= shape.supernodes; ++s) {
    const std::int64_t first = shape.first_block(s) - 1, end = shape.first_block(s + 1) - 1;
    const std::int64_t listed = shape.row_index_start[s] - shape.row_index_start[s - 1];
    for (std::int64_t j = first; j < end; ++j) {
      lower[j] = std::exchange(next_lower, next_lower + listed);
      if (upper) upper[j] = std::exchange(next_upper, next_upper + listed - (end - first));
    }
  }
  lower[columns] = next_lower;
  if (upper) upper[columns] = next_upper;
}

// Calls visit(source, target, the entries of the source's row list from the target's first on), by rising
// sources and then targets. Of the shape only the row lists and first columns are read.
template <class Int, class Visit>
void for_each_update(const factor_shape<Int>& shape, const Int* column_supernode, const Visit& visit) {
  for (Int source = 1; source <= shape.supernodes; ++source) {
    const std::int64_t end = shape.row_index_start[source] - 1;
    Int last_target = source;
    for (std::int64_t k = shape.row_index_start[source - 1] - 1; k < end; ++k) {
      const Int target = column_supernode[shape.row_indices[k] - 1];
      if (std::exchange(last_target, target) != target) visit(source, target, static_cast<Int>(end - k));
    }
  }
}

// The sources of each target, from its `start` on, which counts from 0, and how many there are.
template <class Int>
void list_sources(const factor_shape<Int>& shape, const Int* column_supernode, const std::int64_t* start,
                  Int* count, Int* source, Int* rows) {
  std::fill_n(count, shape.supernodes, 0);
  for_each_update(shape, column_supernode, [&](Int from, Int target, Int listed) {
    const std::int64_t place = start[target - 1] + count[target - 1]++;
    source[place] = from;
    rows[place] = listed;
  });
}

// An entry of the matrix, as its factor takes it. Rows and columns count from 0.
template <class Int>
struct factor_entry {
  bool in_u = false;
  Int line = 0;    // its column of L, or row of U
  Int listed = 0;  // its row there, or column; ~ of it where the matrix holds the entry of the other triangle
  Int source = 0;  // what the map says of its place and row in the matrix
  Int row = 0;
};

// An entry right of its row's supernode goes to that row of U, any other to its column of L.
template <class Int>
factor_entry<Int> entry_of_lu(const Int* column_supernode, Int row, Int column, Int source) {
  if (column_supernode[column] > column_supernode[row]) return {true, row, column, source};
  return {false, column, row, source};
}

// The entries that go to one half of a factor, by its lines. Starts and targets count from the same number.
template <class Int>
struct half_map {
  const std::int64_t* values;  // where those of each line of the factor begin, from 1
  Int* start;                  // of each line's entries, and the end
  std::int64_t* target;        // the place in the factor, negated for the other triangle's entries
  Int* source;
  Int* row = nullptr;  // null unless wanted
};

// The first of two steps: the end of each line, which says what memory the other arrays need. `entries(visit)`
// calls visit(factor_entry) for all entries, from the last on.
template <class Int, class Entries>
void count_entries(std::int64_t lines, Int first_number, const Entries& entries, Int* lower_start,
                   Int* upper_start) {
  Int* const starts[] = {lower_start, upper_start};
  for (Int* const start : starts)
    if (start) std::fill_n(start, lines + 1, 0);
  entries([&](const factor_entry<Int>& entry) { ++starts[entry.in_u][entry.line]; });
  for (Int* const start : starts)
    if (start) std::inclusive_scan(start, start + lines + 1, start, std::plus(), first_number);
}

// The second: starts from ends, and all else. `place_of` is work space for an element of each row.
template <class Int, class Entries>
void map_entries(const factor_shape<Int>& shape, Int first_number, const Entries& entries,
                 const half_map<Int>& lower, const half_map<Int>& upper, Int* place_of) {
  entries([&](const factor_entry<Int>& entry) {
    const half_map<Int>& half = entry.in_u ? upper : lower;
    const std::int64_t place = --half.start[entry.line] - first_number;
    half.target[place] = entry.listed;  // until the places in the lists are known
    half.source[place] = entry.source;
    if (half.row) half.row[place] = entry.row;
  });
  for (std::int64_t s = 1; s <= shape.supernodes; ++s) {
    const std::int64_t first = shape.first_block(s) - 1, end = shape.first_block(s + 1) - 1;
    const std::int64_t listed = shape.row_index_start[s] - shape.row_index_start[s - 1];
    const Int* const rows = shape.row_indices + shape.row_index_start[s - 1] - 1;
    for (Int k = 0; k < listed; ++k) place_of[rows[k] - 1] = k;
    const auto place = [&](const half_map<Int>& half, std::int64_t above) {
      std::int64_t top = half.values[first] - 1 + first_number - above;
      for (std::int64_t j = first; j < end; ++j, top += listed - above) {
        for (std::int64_t e = half.start[j] - first_number; e < half.start[j + 1] - first_number; ++e) {
          // Which triangle holds an entry can't be foreseen, so this has no branches.
          std::int64_t& target = half.target[e];
          const std::int64_t other = -(target < 0);
          target = ((top + place_of[target ^ other]) ^ other) - other;
        }
      }
    };
    place(lower, 0);
    if (upper.start) place(upper, end - first);
  }
}

}  // namespace ozr::tembrix
