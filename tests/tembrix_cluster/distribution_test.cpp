// Who gets which supernodes. Any valid cut gives the right solution, so only these tests see one that
// is uneven.
#include "src/tembrix_cluster/distribution.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "src/tembrix_cluster/process_tree.h"

namespace ozr::test {
namespace {

using words = std::vector<int>;

// Every supernode is one column, of the given height. Answers the range table and the rank tree.
std::pair<words, words> distribute(int ranks, const words& node_table, const words& heights) {
  const int leaves = node_table.size() / 4, levels = tembrix::levels_of(leaves);
  words first_column(heights.size() + 1), range_table(2 * ranks * levels), rank_tree(4 * leaves);
  std::iota(first_column.begin(), first_column.end(), 1);
  std::vector<std::int64_t> lower_pointer{1};
  for (const int height : heights) lower_pointer.push_back(lower_pointer.back() + height);
  tembrix::distribute(ranks, leaves, node_table.data(), first_column.data(), lower_pointer.data(),
                      range_table.data(), rank_tree.data());
  rank_tree.resize(2 * (2 * leaves - 1));
  return {range_table, rank_tree};
}

TEST(Distribution, GivesRanksToTheSidesByTheirWork) {
  // Four leaves of one supernode, two separators of two, and a top one of four.
  const words node_table{1, 1, 2, 2, 3, 3, 4, 4, 5, 12, 9, 12, 5, 6, 7, 8};
  const words even(12, 10), heavy_on_the_right{10, 10, 40, 20, 10, 10, 10, 10, 10, 10, 10, 10};
  const struct {
    int ranks;
    words heights, range_table, rank_tree;
  } cases[] = {
      {1, even, {1, 4, 5, 8, 9, 12}, words(14, 0)},
      {2, even, {1, 2, 5, 6, 9, 10, 3, 4, 7, 8, 11, 12}, {0, 1, 0, 0, 1, 1, 0, 0, 0, 0, 1, 1, 1, 1}},
      {4,
       even,
       {1, 1, 5, 5, 9, 9, 2, 2, 6, 6, 10, 10, 3, 3, 7, 7, 11, 11, 4, 4, 8, 8, 12, 12},
       {0, 3, 0, 1, 2, 3, 0, 0, 1, 1, 2, 2, 3, 3}},
      {4,
       heavy_on_the_right,
       {1, 2, 5, 6, 9, 9, 3, 3, 7, 7, 10, 10, 2, 1, 8, 8, 11, 11, 4, 4, 2, 1, 12, 12},
       {0, 3, 0, 0, 1, 3, 0, 0, 0, 0, 1, 2, 3, 3}},
  };
  for (const auto& c : cases)
    EXPECT_EQ(distribute(c.ranks, node_table, c.heights), std::pair(c.range_table, c.rank_tree))
        << c.ranks << " ranks";
}

TEST(Distribution, CutsARunByWidth) {
  const words one_leaf{1, 6, 2, 1};
  EXPECT_EQ(distribute(2, one_leaf, {20, 10, 10, 10, 10, 2}).first, (words{1, 3, 4, 6}));
  EXPECT_EQ(distribute(4, one_leaf, {20, 10, 10, 10, 10, 2}).first, (words{1, 2, 3, 3, 4, 5, 6, 6}));
}

}  // namespace
}  // namespace ozr::test
