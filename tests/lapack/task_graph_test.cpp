/*
 * Runs the lookahead graph with steps that only count, to see that block columns take their panels
 * in order. The graph calls update and advance, which compare the counters of a column with the
 * panel at hand and raise out_of_turn on a mismatch. The tests read the counters once run has
 * returned.
 */
#include "src/lapack/task_graph.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <vector>

#include "platform/core/test_hooks.h"

namespace {

using ozr::lapack::lookahead_graph;

// Counts the panels that each block column has taken, and whether everything came when its turn was.
class counted_steps final : public ozr::lapack::factorisation_steps {
 public:
  counted_steps(std::int64_t columns, std::int64_t failing_panel)
      : taken(columns), factored(columns), failing_panel_(failing_panel) {
    factored[0] = 1;
  }

  void update(std::int64_t panel, std::int64_t column) override {
    // An update is in turn if its panel is factored, its column is not yet, and the column has
    // taken exactly the panels before: panel 2 needs a count of 2.
    if (!factored[panel] || factored[column] || taken[column]++ != panel) ++out_of_turn;
  }
  bool advance(std::int64_t panel) override {
    update(panel, panel + 1);
    if (panel + 1 == failing_panel_) return false;
    factored[panel + 1] = 1;
    return true;
  }

  // Plain words: the graph alone orders what reads and writes them.
  std::vector<int> taken, factored;
  std::atomic<int> out_of_turn{0};

 private:
  std::int64_t failing_panel_;
};

struct shape {
  std::int64_t steps, columns;
};

TEST(LookaheadGraph, AppliesEveryPanelInTurnAndFactorsTheNextOnes) {
  for (const shape& s : {shape{0, 1}, {1, 2}, {1, 5}, {2, 3}, {4, 5}, {3, 9}, {30, 40}}) {
    SCOPED_TRACE(testing::Message() << s.steps << " steps, " << s.columns << " columns");
    counted_steps steps(s.columns, -1);
    lookahead_graph graph(s.steps, s.columns);
    ASSERT_TRUE(graph);
    EXPECT_TRUE(graph.run(steps));
    EXPECT_EQ(steps.out_of_turn, 0);
    for (std::int64_t column = 0; column < s.columns; ++column) {
      EXPECT_EQ(steps.taken[column], std::min(column, s.steps));
      // With 3 steps and 9 columns, columns 0 to 2 end up factored. With 0 steps column 0 still
      // counts, as the constructor marks it.
      EXPECT_EQ(steps.factored[column], column < std::max<std::int64_t>(s.steps, 1));
    }
  }
}

TEST(LookaheadGraph, EndsWhenAPanelFails) {
  counted_steps steps(20, 7);
  lookahead_graph graph(15, 20);
  EXPECT_FALSE(graph.run(steps));
  EXPECT_EQ(steps.out_of_turn, 0);
  EXPECT_EQ(steps.factored[7], 0);
  // Panel 7 is never factored, so the last column can have taken panels 0 to 6 at most.
  EXPECT_LE(steps.taken[19], 7);
}

TEST(LookaheadGraph, IsFalseWithoutMemory) {
  const ozr_core::allocation_watch watch(1);
  EXPECT_FALSE(lookahead_graph(3, 4));
}

}  // namespace
