// The cut of the tree of supernodes into a perfect binary tree of ranges.
//
// The map begins with a pair (first, last) for each of its P leaves, and one for everything above them. From
// word 16383 on it holds a row for each leaf, with the nodes from that leaf, level 0, up to the root.
#pragma once

#include <bit>
#include <cstdint>

#include "common/tembrix/factor_view.h"

namespace ozr::tembrix {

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

}  // namespace ozr::tembrix
