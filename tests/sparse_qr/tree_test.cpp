// Elimination trees, against the fill of an elimination that is carried out.
#include <gtest/gtest.h>

#include <random>
#include <set>
#include <vector>

#include "src/tembrix/symbolic.h"

namespace ozr::tembrix {
namespace {

// Checks the symbolic analysis on small graphs. Random symmetric patterns are eliminated with
// plain sets, and the tree, the row subtrees and the column counts have to agree with that fill.
// The tree comes first, since the climb and the counts read parent. A forest written by hand then
// checks the postorder.
TEST(elimination_tree, gives_the_rows_of_the_factor) {
  constexpr int n = 40;
  for (unsigned seed = 0; seed < 60; ++seed) {
    std::mt19937 source(seed);
    std::vector<std::vector<int>> graph(n);
    std::vector<std::set<int>> below(n);  // the rows of each column
    for (unsigned edge = 0; edge < 2 * seed; ++edge) {
      const int i = source() % n, j = source() % n;
      graph[i].push_back(j);
      graph[j].push_back(i);
      if (i != j) below[std::min(i, j)].insert(std::max(i, j));
    }
    // Columns go in ascending order, so each is complete before it passes its rows on. From rows
    // {3, 5, 8}, column 3 gains 5 and 8, and column 5 gains 8.
    for (const std::set<int>& rows : below) {
      for (const int j : rows) below[j].insert(rows.upper_bound(j), rows.end());
    }

    const auto neighbours = [&](int k, const auto& visit) { std::ranges::for_each(graph[k], visit); };
    std::vector<int> parent(n), work(n), mark(n, no_node);
    elimination_tree(n, neighbours, parent.data(), work.data());
    std::vector<std::set<int>> climbed(n);
    for (int row = 0; row < n; ++row) {
      ASSERT_EQ(parent[row], below[row].empty() ? no_node : *below[row].begin());
      climb_row_subtree(row, neighbours, parent.data(), mark.data(),
                        [&](std::int64_t j) { EXPECT_TRUE(climbed[j].insert(row).second); });
    }
    EXPECT_EQ(climbed, below);

    std::vector<int> counts(n), more_work(4 * n);
    count_columns(n, neighbours, parent.data(), counts.data(), more_work.data());
    // The count includes the diagonal, which the sets leave out.
    for (int k = 0; k < n; ++k) EXPECT_EQ(counts[k], std::ssize(below[k]) + 1) << k;
  }
}

TEST(postorder, makes_runs_of_subtrees_and_keeps_the_order_of_siblings) {
  // In the result, root 6 and its child 2 take places 1 and 0, and the tree under 7 takes 2 to 7.
  const std::vector<int> parent = {4, 5, 6, 4, 7, 7, no_node, no_node, no_node};
  std::vector<int> position(9), work(9);
  postorder(9, parent.data(), position.data(), work.data());
  EXPECT_EQ(position, (std::vector{2, 5, 0, 3, 4, 6, 1, 7, 8}));
}

}  // namespace
}  // namespace ozr::tembrix
