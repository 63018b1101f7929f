// All numbers are whole or halves, so that every build must give the exact solution.
#include <gtest/gtest.h>

#include <thread>

#include "tests/support/door.h"
#include "tests/support/failures.h"
#include "tests/tembrix_solve/system.h"

namespace ozr::test {
namespace {

// The typed tests run once for each build in all_builds, which names an element and an integer
// type. The plain tests below share only the suite name and choose their types themselves.
template <class Build>
struct Solves : testing::Test {};
TYPED_TEST_SUITE(Solves, all_builds);

// The last form sends the block solves to the vbsr entry points, the two fixed sizes to the
// others.
constexpr int block_forms[] = {1, 2, variable_blocks};

testing::Message trace(factor_form form, int block) {
  return testing::Message() << "kind " << int(form.kind) << " hermitian " << form.hermitian << " block "
                            << block;
}

TYPED_TEST(Solves, BlockSolvesOnOneThreadAndOverTheMap) {
  using T = typename TypeParam::element;
  // Three threads meet the four leaves that solved_system has by default, so the leaves cannot be
  // dealt out one to a thread.
  const budget_scope threads(3);
  for (const factor_form form : factor_forms<T>()) {
    for (const int block : block_forms) {
      SCOPED_TRACE(trace(form, block));
      const solved_system<T, typename TypeParam::integer> system(form, block);
      for (const int op : {0, 1, 2}) {
        for (const int columns : {1, 2, 5}) {
          const std::vector<T> solution = whole_numbers<T>(system.s.order() * columns, op);
          for (const bool over_map : {false, true}) {
            // Both vectors start from the same right-hand side. With over_map true, parts 1, 7 and
            // 3 of staged go over the map and part 2 does not; with over_map false it is the other
            // way round.
            std::vector<T> whole = system.times(system.a, op, solution), staged = whole;
            EXPECT_EQ(system.block_solve(whole, {op, stage::whole, over_map}), 0);
            EXPECT_TRUE(close(whole, solution, 0))
                << "op " << op << " columns " << columns << " over the map " << over_map;
            // The two drivers take turns: what lies between the stages is the same for both.
            for (const int part : {1, 7, 2, 3})
              EXPECT_EQ(system.block_solve(staged, {op, part, over_map == (part != 2)}), 0);
            EXPECT_TRUE(close(staged, solution, 0))
                << "op " << op << " columns " << columns << " over the map " << over_map;
          }
        }
      }
    }
  }
}

TEST(Solves, RangesAndPartialModesOfTheBlockSolve) {
  for (const factor_form form : factor_forms<double>()) {
    SCOPED_TRACE(trace(form, 2));
    const solved_system<double, std::int32_t> system(form, 2);
    // Four leaves make seven nodes, one of them empty, and so 12 supernodes. Supernode 9 opens the
    // second node of the middle level, so this range holds that node and the root.
    const supernode_range last{9, system.s.supernodes()};
    const std::int64_t n = system.s.order(), first_row = system.s.shape().first_row(last.first);
    for (const int mode : {1, 2, 3}) {
      std::vector<double> part = random_numbers<double>(n, 1);
      // Modes 1 and 2 start the forward solve at supernode 9. Zeros in the rows ahead of it stay
      // zero in a full forward solve too, so nothing is lost by leaving them out and the two
      // results can be compared.
      if (mode != 3) std::fill_n(part.begin(), first_row, 0);
      std::vector<double> whole = part;
      system.block_solve(whole, {});
      system.block_solve(part, {.range = last, .mode = mode});
      // Modes 1 and 3 end the backward solve at supernode 9, so the rows ahead of it are not
      // finished. They are taken from the full solve, and the comparison is about the remaining
      // rows.
      if (mode != 2) std::copy_n(whole.begin(), first_row, part.begin());
      EXPECT_EQ(part, whole) << "mode " << mode;
    }
    // Running the diagonal together with the forward stage must give the same bits as running the
    // two one after the other, here with two columns.
    std::vector<double> joined = random_numbers<double>(2 * n, 2), apart = joined;
    system.block_solve(joined, {.stage = stage::forward, .diagonal_with_forward = true});
    for (const int part : {stage::forward, stage::diagonal}) system.block_solve(apart, {.stage = part});
    EXPECT_EQ(joined, apart);
  }
}

TEST(Solves, TheMarksSayWhereTheLeavesStand) {
  solved_system<double, std::int64_t> system({factor_kind::lu}, 1);
  const std::vector<double> solution = whole_numbers<double>(system.s.order(), 1);
  // The marks start at a value that the solve has to replace in every entry. The table is a copy
  // of the map's tail and goes in where block_solve otherwise passes its own column count.
  std::vector<std::int64_t> marks(system.s.supernodes(), 777),
      table(system.mapped.map.begin() + 16383, system.mapped.map.end());
  std::vector<double> x = system.times(system.a, 0, solution), wrong = x;
  EXPECT_EQ(system.block_solve(x, {.over_map = true, .marks = marks.data(), .nrhs = table.data()}), 0);
  EXPECT_EQ(x, solution);
  EXPECT_EQ(marks, std::vector<std::int64_t>(marks.size(), -1));
  marks[0] = 777;
  // The map itself stays complete, so a changed result shows that the solve reads the leaves from
  // the table.
  table[1] = 0;  // the first leaf is left out
  system.block_solve(wrong, {.over_map = true, .marks = marks.data(), .nrhs = table.data()});
  EXPECT_NE(wrong, solution);
}

TYPED_TEST(Solves, TheThreadedSolveTakesTheCallersOrderMatchingAndScaling) {
  using T = typename TypeParam::element;
  for (const factor_form form : factor_forms<T>()) {
    for (const int block : block_forms) {
      SCOPED_TRACE(trace(form, block));
      callers_system<T, typename TypeParam::integer> system(form, block);
      for (const int op : {0, 1, 2}) {
        // The operations take 1, 3 and 5 columns, so the count of columns varies without another
        // loop.
        const std::vector<T> solution = whole_numbers<T>(system.s.order() * (1 + 2 * op), op);
        std::vector<T> b = system.times(system.given, op, solution);
        system.words.solve_op = op;
        system.words.solve_stage = stage::whole;
        // For op 1 the answer comes back in b instead of x; solution() returns whichever of the
        // two holds it.
        system.words.overwrite_rhs = op == 1;
        EXPECT_TRUE(close(system.solution(b), solution, 0)) << "op " << op;
        for (const int part : {1, 2, 3}) {
          system.words.solve_stage = part;
          // The output of one stage is the right-hand side of the next, so the stages have to run
          // in this order.
          b = system.solution(b);
        }
        EXPECT_TRUE(close(b, solution, 0)) << "op " << op << " by stages";
      }
    }
  }
}

// Large enough for threads.
TEST(Solves, EveryCountOfLeavesAndThreadsGivesTheSolution) {
  for (const auto& [leaves, kind] : {std::pair{1, factor_kind::cholesky},
                                     {2, factor_kind::diagonal_pivots},
                                     {4, factor_kind::lu},
                                     {8, factor_kind::bunch_kaufman}}) {
    // The 700 supernodes are spread over 2 * leaves - 1 nodes: 8 leaves make 15 nodes of 46, and
    // with three of them empty 552 supernodes remain. The check below makes sure that this still
    // gives the 2000 rows which threads need.
    callers_system<double, std::int32_t> system({kind}, 1, leaves, 700 / (2 * leaves - 1), 7);
    ASSERT_GE(system.s.blocks(), 2000);
    const std::vector<double> solution = whole_numbers<double>(5 * system.s.order(), 1),
                              b = system.times(system.given, 1, solution);
    const auto first = [&](const std::vector<double>& all, int columns) {
      return std::vector(all.begin(), all.begin() + columns * system.s.order());
    };
    std::vector<double> inexact = first(b, 1), by_tree;
    // Dividing by 3 brings in rounding, so the bits now depend on the order of the operations. The
    // whole numbers above could not show a change in that order.
    for (double& value : inexact) value /= 3;
    // The right-hand side was made with the transpose, and -1 has to solve with it just as 1 does.
    system.words.solve_op = -1;
    for (const int threads : {1, 2, 3, 8, 64}) {
      system.words.thread_count = threads;
      // The true count of leaves comes last, because the inexact solves and the stages below run
      // with the value this loop leaves behind.
      for (const int groups : {3, 6, leaves}) {
        system.words.tree_groups = groups;
        for (const int columns : {1, 2, 5}) {
          EXPECT_TRUE(close(system.solution(first(b, columns)), first(solution, columns), 0))
              << groups << " of " << leaves << " leaves, " << threads << " threads, " << columns
              << " columns";
        }
      }
      // The same bits are asked for only when each leaf can have a thread. The first such count
      // gives the reference for the larger ones.
      if (threads < leaves) continue;
      if (by_tree.empty()) by_tree = system.solution(inexact);
      EXPECT_TRUE(close(system.solution(inexact), by_tree, 0))
          << leaves << " leaves, " << threads << " threads";
    }
    std::vector<double> staged = first(b, 2);
    // The word itself is the loop variable. It can be, since solve() works on a copy and does not
    // change it.
    for (system.words.solve_stage = 1; system.words.solve_stage <= 3; ++system.words.solve_stage)
      staged = system.solution(staged);
    EXPECT_TRUE(close(staged, first(solution, 2), 0));
  }
}

// The separators of this grid have panels tall enough to be cut into strips.
TEST(Solves, TallPanelsAreSharedWithTheSameBitsForEveryBudget) {
  const ozr_core::tuned_answer leaves("leaves of the subtree map", 4);
  for (const auto& [type, blocks] : {std::pair{11, 3}, {-2, -90}, {2, 0}}) {
    const auto a = typed_matrix<double>::grid(type, 14, 14, 14, 3);
    // The door needs a block of at least 1, while the control word below keeps the number as it
    // is, including 0 and -90.
    door<double, std::int32_t> d(a, 1, std::max(blocks, 1));
    d.control[OZR_TEMBRIX_BLOCKS] = blocks;
    ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
    for (const int columns : {1, 3}) {
      // One column goes with operation 0 and three columns with operation 2.
      d.control[OZR_TEMBRIX_OPERATION] = columns - 1;
      std::vector<double> first;
      for (const int budget : {4, 5, 8}) {
        const budget_scope threads(budget);
        EXPECT_TRUE(d.solves(a, columns)) << "type " << type;
        EXPECT_EQ(d.control[OZR_TEMBRIX_STEPS_MADE], 0) << "type " << type;
        // The budget of 4 sets the reference, and 5 and 8 must repeat it bit for bit. A new one is
        // taken for each count of columns.
        if (first.empty()) first = d.x;
        EXPECT_TRUE(close(d.x, first, 0)) << "type " << type << " budget " << budget;
      }
    }
  }
}

TEST(Solves, EightThreadsShareOneComplexFactor) {
  using T = std::complex<double>;
  const callers_system<T, std::int64_t> system({factor_kind::bunch_kaufman, true}, 1, 4, 120, 6);
  // Declared after the system, so destroyed before it: the threads are joined while the factor
  // they read still exists.
  std::vector<std::jthread> callers;
  for (int caller = 0; caller < 8; ++caller) {
    callers.emplace_back([&, caller] {
      // Each caller changes its own copy of the words. Caller 5, for example, solves with
      // operation 2 and two columns while the others use the same factor.
      solver_words words = system.words;
      words.solve_op = caller % 3;
      words.thread_count = 4;
      const std::vector<T> solution = whole_numbers<T>(system.s.order() * (1 + caller % 2), caller);
      std::vector<T> b = system.times(system.given, words.solve_op, solution), x(b.size());
      for (int again = 0; again < 10; ++again) {
        EXPECT_EQ(system.solve(b, x, words), 0);
        EXPECT_TRUE(close(x, solution, 0));
      }
    });
  }
}

TEST(Solves, AFailureLeavesBothVectorsAlone) {
  callers_system<double, std::int64_t> system({factor_kind::lu}, variable_blocks);
  const std::vector<double> solution = whole_numbers<double>(system.s.order(), 1),
                            b = system.times(system.given, 0, solution);
  // Sevens make any write to x visible. The block solve works in place, so there an untouched
  // vector still holds its right-hand side.
  const std::vector<double> untouched(b.size(), 7), in_factor_order = system.times(system.a, 0, solution);
  for_each_refused_allocation([&] {
    std::vector<double> given = b, x = untouched;
    const bool failed = system.solve(given, x, system.words) != 0;
    EXPECT_EQ(x, failed ? untouched : solution);
    EXPECT_EQ(given, b);
  });
  for (const bool over_map : {false, true}) {
    for_each_refused_allocation([&] {
      std::vector<double> x = in_factor_order;
      const auto error = system.block_solve(x, {.over_map = over_map});
      EXPECT_TRUE(error == 0 || error == 2);
      EXPECT_EQ(x, error ? in_factor_order : solution);
    });
  }

  std::vector<double> given = b, x = untouched, none;
  system.words.matrix_type = 13;  // not one of the real types
  EXPECT_EQ(system.solve(given, x, system.words), 1);
  EXPECT_EQ(x, untouched);
  // Without columns the answer is 0 even though the matrix type is still the refused one.
  EXPECT_EQ(system.solve(none, none, system.words), 0);
}

TYPED_TEST(Solves, GatherAndScatterByHand) {
  using T = typename TypeParam::element;
  using Int = typename TypeParam::integer;
  const std::vector<Int> row_map{3, 1, 2}, match{2, 3, 1};
  const std::vector<real_of<T>> scaling{1, 2, 4, 8, 16, 32};
  const std::vector<T> given{1, 2, 3};
  // Case 3 gathers through the matching: row_map[0] = 3 leads to match[2] = 1, so the first value
  // is given[0] * scaling[3] = 8. Its scatter divides by the first half of the scaling instead:
  // the third value is 1 / 4 = 0.25. Case 4, the transpose, swaps these roles. A 9 marks a place
  // ahead of `first`, which must not be written.
  const struct {
    int type, scaled, inverse, first, op;
    std::vector<T> gathered, scattered;  // over 9, 9, 9
  } cases[] = {{11, 0, 1, 1, 1, {3, 1, 2}, {2, 3, 1}},         {-2, 1, 0, 2, 0, {9, 1, 4}, {2, 6, 9}},
               {-2, 1, 1, 1, 0, {0.75, 1, 1}, {2, 1.5, 0.25}}, {11, 1, 1, 1, 0, {8, 32, 96}, {2, 1.5, 0.25}},
               {11, 1, 0, 2, -1, {9, 1, 4}, {9, 32, 96}},      {11, 1, 0, 4, 0, {9, 9, 9}, {9, 9, 9}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    for (const bool heavy : {false, true}) {
      const solve_names& all = names<T, Int>;
      std::vector<T> to(3, 9), work(3), from = given;
      call_with<Int>(heavy ? all.gather_hvy : all.gather, nullptr, 3, c.type, 1, to, given, row_map, match,
                     scaling, c.scaled, c.inverse, c.first, c.op);
      EXPECT_EQ(to, c.gathered);
      to.assign(3, 9);
      Int threads = 8;
      // With 2, `to` must keep its nines; with 1 it takes the result. 0 comes last because it
      // leaves the result in `from`, which the other calls need as their source.
      for (const int into : {2, 1, 0}) {
        call_with<Int>(heavy ? all.scatter_hvy : all.scatter, into, &threads, 3, c.type, 1, from, to, work,
                       row_map, scaling, match, 2, c.scaled, c.inverse, c.first, c.op);
        EXPECT_EQ(to, into == 2 ? std::vector<T>(3, 9) : c.scattered);
      }
      // Places that the scatter did not reach keep the given value.
      for (int i = 0; i < 3; ++i) EXPECT_EQ(from[i], c.scattered[i] == T(9) ? given[i] : c.scattered[i]);
      // The count is passed by address, so a write to it can be seen here: the plain routine sets
      // it to 1 and the heavy one leaves it.
      EXPECT_EQ(threads, heavy ? 8 : 1);
    }
  }
}

}  // namespace
}  // namespace ozr::test
