/*
 * Checks what plan() decides ahead of a threaded solve: whether to go by the subtree map, on how
 * many threads, and which supernodes and steps a stage covers. Both tests walk a table of cases. A
 * case starts from a fresh question, which is just large enough for the tree, changes some of its
 * words and compares the answer with the table. Only words, sizes and maps go in, no matrix
 * values.
 */
#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "src/tembrix/threaded_solve.h"

namespace ozr::tembrix {
namespace {

// 2000 rows in 20 supernodes of 100, four leaves and four threads.
struct question {
  solver_words words{};
  pds_partial_solve partial{};
  std::int64_t columns = 1;
  std::vector<int> map{1, 5, 6, 9};

  question() {
    words.block_rows = 2000;
    words.value_kind = words.matching_on = 1;
    words.matrix_type = -2;
    words.thread_count = words.tree_groups = 4;
    words.supernode_count = 20;
  }
  solve_plan answer() const {
    std::vector<int> column_supernode(2000);
    // Supernodes count from 1: columns 0 to 99 belong to supernode 1 and columns 1900 to 1999 to
    // supernode 20.
    for (int j = 0; j < 2000; ++j) column_supernode[j] = j / 100 + 1;
    return plan(words, partial, columns, column_supernode.data(), map.data());
  }
};

// Threads and tree are separate answers: serial_mode 5 gives one thread for one column, but four
// threads without the tree for two columns. The limit on rows lies between 1999, which gets one
// thread, and 2000.
TEST(SolvePlan, TakesTheTreeForSeveralThreadsUnlessSomethingForbidsIt) {
  const struct {
    std::function<void(question&)> change;
    int threads;
    bool by_tree;
  } cases[] = {{[](auto&) {}, 4, true},
               {[](auto& q) { q.words.thread_count = 2, q.columns = 40; }, 2, true},
               {[](auto& q) { q.words.value_kind = 2, q.words.matrix_type = 6; }, 4, true},
               {[](auto& q) { q.words.thread_count = 1; }, 1, false},
               {[](auto& q) { q.words.block_rows = 1999; }, 1, false},
               {[](auto& q) { q.words.serial_mode = 5; }, 1, false},
               {[](auto& q) { q.words.serial_mode = 5, q.columns = 2; }, 4, false},
               {[](auto& q) { q.words.serial_switch = 1; }, 4, false},
               {[](auto& q) { q.words.tree_groups = 3; }, 4, false},
               {[](auto& q) { q.words.trailing_mode = 1; }, 4, false},
               {[](auto& q) { q.partial.rows = 3; }, 4, false},
               {[](auto& q) {
                  q.map = {1, 19, 20, 20};
                },
                4, false}};
  for (const auto& c : cases) {
    // Built anew for each case, so that no change carries over into the next one.
    question q;
    c.change(q);
    EXPECT_EQ(q.answer().by_tree, c.by_tree) << &c - cases;
    EXPECT_EQ(q.answer().threads, c.threads) << &c - cases;
  }
}

TEST(SolvePlan, RangesAndCrossingsOfStagesAndModes) {
  // The first of the last 150 rows is row 2000 - 150 + 1 = 1851. It lies in supernode 19, which
  // holds rows 1801 to 1900, and a range takes whole supernodes, so it starts at 19. With 200
  // trailing rows the cut is at row 1801, which splits the supernodes at the same place.
  constexpr supernode_range all{1, 20}, last{19, 20}, leading{1, 18};
  const struct {
    int type, stage, mode, trailing_rows;  // below 0: no trailing mode
    supernode_range forward, backward;
    int steps;  // 100 forward, 10 diagonal, 1 backward
    crossing in, out;
  } cases[] = {{-2, 0, 0, -1, all, all, 111, {true, false}, {true, false}},
               {-2, 0, 4, 150, all, all, 111, {true, false}, {true, false}},
               {-2, 0, 1, -1, last, last, 111, {true, false, 1851}, {true, false, 1851}},
               {-2, 0, 2, -1, last, all, 111, {true, false, 1851}, {true, false}},
               {-2, 0, 3, -1, all, last, 111, {true, false}, {true, false, 1851}},
               {-2, 3, 2, -1, last, all, 1, {true, true}, {true, false}},
               {11, 1, 0, -1, all, all, 100, {true, false}, {false, true}},
               {11, 2, 0, -1, all, all, 10, {false, false}, {false, false}},
               {-2, 1, 3, 200, leading, leading, 110, {true, false}, {true, true, 1851}},
               {2, 2, 0, 200, last, last, 111, {false, false}, {false, false}},
               {2, 3, 2, 200, leading, leading, 1, {false, true}, {true, false}},
               {2, 3, 0, 0, all, all, 1, {false, true}, {true, false}},
               {2, 4, 0, -1, all, all, 0, {true, false}, {true, false}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    question q;
    q.words.matrix_type = c.type;
    q.words.solve_stage = c.stage;
    // Zero trailing rows still switch the mode on; the ranges then cover the whole matrix.
    q.words.trailing_mode = c.trailing_rows >= 0;
    q.words.trailing_rows = c.trailing_rows;
    q.partial = {{}, c.mode, 150};
    const solve_plan made = q.answer();
    EXPECT_EQ(made.ranges.forward, c.forward);
    EXPECT_EQ(made.ranges.backward, c.backward);
    // Three flags become one number: forward and diagonal without backward give 110.
    EXPECT_EQ(100 * made.ranges.runs.forward + 10 * made.ranges.runs.diagonal + made.ranges.runs.backward,
              c.steps);
    EXPECT_EQ(made.in, c.in);
    EXPECT_EQ(made.out, c.out);
  }
}

}  // namespace
}  // namespace ozr::tembrix
