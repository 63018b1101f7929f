// Single stages: what they hand to the core, what they leave alone, and how they fail.
#include <algorithm>
#include <ctime>

#include "tests/pdepl/equations.h"

// These two take the place of the layer's forwarding, so that a marked line fails.
constexpr double failing_value = 1234.5;
// A line whose second number is the mark gets status 1 and keeps its data. All others go on to the
// core's own transform.
#define OZR_FAILING_TRANSFORM(p, T)                                                                        \
  extern "C" decltype(ozr_pdett_##p##_forward_trig_transform) core_ozr_pdett_##p##_forward_trig_transform; \
  void ozr_pdett_##p##_forward_trig_transform(T* data, int64_t* handle, const int64_t* integers,           \
                                              const T* reals, int64_t* status) {                           \
    if (data[1] == failing_value)                                                                          \
      *status = 1;                                                                                         \
    else                                                                                                   \
      core_ozr_pdett_##p##_forward_trig_transform(data, handle, integers, reals, status);                  \
  }
OZR_FOR_REAL_TYPES(OZR_FAILING_TRANSFORM)

namespace ozr::test {
namespace {

using Stages = watched_memory;

// Gives the same numbers at every call, so a grid can be filled again to repeat a run from the
// same start.
template <class T>
void fill_randomly(grid_problem<T>& problem) {
  std::ranges::copy(random_numbers<T>(problem.grid.size(), 4), problem.grid.begin());
}

// Runs a stage on one line, with transforms that fail and so leave their data alone.
template <class T>
std::vector<T> moved(const std::string& name, const std::vector<T>& line, int64_t extension = 0) {
  grid_problem<T> problem({{2, "dd"}, {2, "dd"}}, 0);
  // Without plans the transforms fail, so what is left in the line is what the stage itself did
  // before and after them.
  std::ranges::fill(problem.integers, 0);
  // The tables' places count from 1, so this points them at the start of reals.
  std::fill(&problem.integers[OZR_PDEPL_X_TABLES], &problem.integers[OZR_PDEPL_X_PLAN], 1);
  problem.grid = line;
  // The assignment may have moved the grid, so its address has to be entered again.
  problem.set_array(OZR_PDEPL_GRID_D, problem.grid);
  // The block now describes a single line of the given length, whatever the extents say. Its
  // failure is one chunk, hence the -1.
  problem.block[OZR_PDEPL_NX] = line.size() - 1;
  problem.block[OZR_PDEPL_NY] = 0;
  problem.block[OZR_PDEPL_EXTENSION] = extension;
  EXPECT_EQ(find_stage<T>(name)(problem.block.data()), -1);
  return problem.grid;
}

// With "pp" the forward stage folds a line into halves of sums and differences: 2 and 8 become 5
// and -3. In the usual case place 0 becomes the mean of both ends, (1 + 5) / 2 = 3, and the last
// place repeats it. Single precision in 3-D leaves both as they are, since the last place may be
// an unknown.
TEST_F(Stages, PointsThatAreNoUnknownsAreSetExceptInSingle3D) {
  // With "dn" the unknowns 2, 3, 4, 5 are turned round and the one on the Neumann end doubled: 10,
  // 4, 3, 2. The way back puts 1, 2, 3, 4 into places 4 to 1 and sets place 0 to 0, except in
  // single 3-D.
  const struct {
    std::string name;
    std::vector<float> line, usual, single;
  } cases[] = {
      {"ft_3d_x_dn", {1, 2, 3, 4, 5}, {10, 4, 3, 2, 5}, {10, 4, 3, 2, 5}},
      {"inv_ft_3d_x_dn", {1, 2, 3, 4, 5}, {0, 4, 3, 2, 1}, {1, 4, 3, 2, 1}},
      {"ft_3d_x_nn", {1}, {4}, {4}},
      {"ft_3d_x_pp", {1, 2, 3, 8, 5}, {3, 5, 3, -3, 3}, {1, 5, 3, -3, 5}},
      {"ft_3d_x_pp", {1, 2, 3, 7, 8, 5}, {3, 5, 5, 7, -3, 3}, {1, 5, 5, 7, -3, 5}},
      {"inv_ft_3d_x_pp", {1, 5, 3, -3, 9}, {1, 2, 3, 8, 1}, {1, 2, 3, 8, 1}},
  };
  const auto widened = [](const std::vector<float>& line) {
    return std::vector<double>(line.begin(), line.end());
  };
  for (auto [name, line, usual, single] : cases) {
    SCOPED_TRACE(name);
    EXPECT_EQ(moved(name, line), single);
    EXPECT_EQ(moved(name, widened(line), 1), widened(usual));
    // Must come last, as it changes the name. 2-D in single precision behaves like double, even
    // with the extension set.
    EXPECT_EQ(moved(name.replace(name.find("3d_x"), 4, "2d"), line, 1), usual);
  }
}

TEST_F(Stages, AFailedTransformCostsItsChunkAndNoOtherLine) {
  // 20 lines make the chunks 0 to 6, 7 to 13 and 14 to 19.
  grid_problem<double> problem({{8, "dd"}, {19, "dd"}}, 0);
  // The status counts chunks, not lines: 7 and 13 share one, 6 and 7 lie in two, and 0, 13 and 14
  // in three.
  const std::pair<std::vector<int>, int> cases[] = {
      {{19}, -1}, {{7, 13}, -1}, {{6, 7}, -2}, {{0, 13, 14}, -3}};
  for (const auto& [lines, status] : cases)
    for (const int budget : budgets) {
      const budget_scope scope(budget);
      fill_randomly(problem);
      ASSERT_EQ(problem.run(problem.forward), 0);
      std::vector<double> expected = problem.grid;
      fill_randomly(problem);
      for (const int j : lines) {
        problem.grid[9 * j + 1] = failing_value;
        // A failed line is expected back as it was given, mark included. The others keep their
        // results from the run without failures, even those in the same chunk.
        std::copy_n(&problem.grid[9 * j], 9, &expected[9 * j]);
      }
      const auto block = problem.block;
      EXPECT_EQ(problem.run(problem.forward), status);
      EXPECT_EQ(problem.grid, expected);
      EXPECT_EQ(problem.block, block);
    }
}

TEST_F(Stages, AZeroPivotCostsItsChunkAndNoOtherMode) {
  for (const std::string& ends : all_ends)
    for (const int budget : budgets) {
      SCOPED_TRACE(ends + ", budget " + std::to_string(budget));
      const budget_scope scope(budget);
      // The 20 modes make chunks as above, so the zeros at 5 and 6 fall into the first and the one
      // at 7 into the second: two failures.
      grid_problem<double> problem({{19, "nn"}, {5, ends}}, 1);
      fill_randomly(problem);
      ASSERT_EQ(problem.solve(problem.block.data()), 0);
      const std::vector<double> expected = problem.grid;
      // One group holds the modes 6 and 7 of two chunks.
      for (const int i : {5, 6, 7}) problem.modes[0][i] = 0;
      // Lies in the third chunk and is not counted, for a NaN is no zero pivot.
      problem.modes[0][15] = not_a_number<double>();
      fill_randomly(problem);
      const auto block = problem.block;
      EXPECT_EQ(problem.solve(problem.block.data()), -2);
      EXPECT_EQ(problem.block, block);
      for (size_t place = 0; place < expected.size(); ++place) {
        // False for the zeros and for the NaN. The other modes must match to the last bit, even
        // beside a zero in the same group. Those with a zero must stay finite, and nothing is
        // asked of the NaN's.
        if (problem.modes[0][place % 20] > 0) {
          ASSERT_EQ(problem.grid[place], expected[place]);
        } else if (place % 20 != 15) {
          ASSERT_TRUE(std::isfinite(problem.grid[place]));
        }
      }
    }
}

// To search all chunks for that of each failure would take half a minute.
TEST(StageFailures, OfManyModesAreCountedQuickly) {
  // With all coefficients zero, each chunk of six modes fails, which makes 400000 failures to
  // count.
  constexpr int64_t modes = 2400000;
  const budget_scope scope(1);
  const std::vector<float> zeros(modes);
  std::vector<float> grid(2 * modes);
  std::array<int64_t, OZR_PDEPL_WORDS> block = {};
  block[OZR_PDEPL_GRID_S] = reinterpret_cast<int64_t>(grid.data());
  block[OZR_PDEPL_MODES_S] = reinterpret_cast<int64_t>(zeros.data());
  block[OZR_PDEPL_NX] = modes - 1;
  block[OZR_PDEPL_NY] = 1;
  // Measures processor time, so other programs on the machine hardly matter.
  const std::clock_t start = std::clock();
  EXPECT_EQ(ozr_pdepl_s_lu_2d_nd(block.data()), -modes / 6);
  EXPECT_LT(std::clock() - start, 5 * CLOCKS_PER_SEC);
}

TEST_F(Stages, WhichSingularModesPass) {
  // In 2-D only mode 0 may pass, and only if the word is exactly 1: neither 2 nor a right-hand
  // side of 0 helps. In 3-D with "nn" the word doesn't help mode (0, 1), while a right-hand side
  // of 0 lets (1, 1) pass without it. With "pp" along z the word decides by the x mode alone: (0,
  // 1) passes and (1, 0) doesn't.
  const struct {
    std::vector<extent> extents;
    int i, j;  // the singular mode
    double right_side;
    int allowed, status;
  } cases[] = {
      {{{4, "nn"}, {4, "nn"}}, 1, 0, 1, 1, -1},
      {{{4, "nn"}, {4, "pp"}}, 1, 0, 1, 1, -1},
      {{{4, "nn"}, {4, "nn"}}, 0, 0, 0, 0, -1},
      {{{4, "nn"}, {4, "nn"}}, 0, 0, 1, 2, -1},
      {{{4, "nn"}, {4, "nn"}, {4, "nn"}}, 0, 1, 1, 1, -1},
      {{{4, "nn"}, {4, "nn"}, {4, "nn"}}, 1, 1, 0, 0, 0},
      {{{4, "nn"}, {4, "nn"}, {4, "pp"}}, 0, 1, 1, 1, 0},
      {{{4, "nn"}, {4, "nn"}, {4, "pp"}}, 1, 0, 0, 1, -1},
      // With one interval the pivot of dn is half the coefficient.
      {{{4, "nn"}, {1, "dn"}}, 1, 0, 0, 0, 0},
      {{{4, "nn"}, {1, "dn"}}, 0, 0, 1, 1, -1},
  };
  for (const auto& [extents, i, j, right_side, allowed, status] : cases) {
    grid_problem<double> problem(extents, 0);
    for (std::vector<double>& coefficients : problem.modes) std::ranges::fill(coefficients, 3);
    // With 2 on the diagonal the rows of "nn" and "pp" add up to zero, which makes the last pivot
    // vanish. The 3 elsewhere keeps the other modes regular. In 3-D the y coefficient is added, so
    // it must be 0 for the chosen mode.
    problem.modes[0][i] = extents.back().ends == "dn" ? 0 : 2;
    if (extents.size() == 3) problem.modes[1][j] = 0;
    std::ranges::fill(problem.grid, right_side);
    problem.block[OZR_PDEPL_ALLOW_SINGULAR] = allowed;
    EXPECT_EQ(problem.solve(problem.block.data()), status)
        << extents.size() << "-D " << extents.back().ends << ", mode " << i << " " << j;
  }
}

// Each request of a stage is refused once. The 24 lines make 4 chunks, which one thread runs in one body and
// two threads in a body each.
void expect_refusals_to_cost_their_chunks(grid_problem<double>& problem, stage run, bool lines_along_x) {
  fill_randomly(problem);
  const std::vector<double> given = problem.grid;
  // A run without refusals gives the results that the chunks which are not hit must still reach.
  ASSERT_EQ(run(problem.block.data()), 0);
  const std::vector<double> done = problem.grid;
  const auto block = problem.block;
  // One thread loses all four chunks with its body, two threads only the chunk of the body that
  // was refused.
  for (const int budget : {1, 2})
    for (int64_t request = 1;; ++request) {
      const budget_scope scope(budget);
      const ozr_core::allocation_watch watch(request);
      fill_randomly(problem);
      const int64_t status = run(problem.block.data());
      EXPECT_EQ(watch.live_blocks(), 0);
      EXPECT_EQ(problem.block, block);
      // The run made fewer requests than the one to be refused, so all of them have had their
      // turn. At least one must have been refused before.
      if (!watch.refused()) {
        EXPECT_GT(request, 1);
        break;
      }
      EXPECT_EQ(status, budget == 1 ? -4 : -1);
      bool skipped[4] = {};
      const auto chunk = [&](size_t place) { return (lines_along_x ? place / 24 : place % 24) / 6; };
      // One changed number marks the whole chunk as skipped. The loop after it then demands that
      // such a chunk holds its input throughout, so a half-finished one is noticed.
      for (size_t place = 0; place < done.size(); ++place)
        skipped[chunk(place)] |= problem.grid[place] != done[place];
      EXPECT_EQ(std::ranges::count(skipped, true), -status);
      for (size_t place = 0; place < done.size(); ++place)
        ASSERT_EQ(problem.grid[place], skipped[chunk(place)] ? given[place] : done[place]);
    }
}

TEST(StageMemory, ABodyWithoutItsWorkArraysFailsItsChunks) {
  // Work arrays start as NaN, so a stage that reads one before writing it spoils its results. The
  // last check makes sure that the setting was really consulted.
  const ozr_core::tuned_answer poison("watched blocks start as NaN", 1);
  for (const std::string ends : {"dd", "pp"}) {
    grid_problem<double> problem({{23, "nd"}, {23, ends}}, 1);
    // A size that no stage sets gets its array all the same.
    problem.block[OZR_PDEPL_WORK + 3] = 100;
    expect_refusals_to_cost_their_chunks(problem, problem.forward[0], true);
    expect_refusals_to_cost_their_chunks(problem, problem.solve, false);
    const budget_scope scope(1);
    // Here the watch only counts: a solve on one thread makes two requests in all.
    const ozr_core::allocation_watch watch;
    EXPECT_EQ(problem.solve(problem.block.data()), 0);
    EXPECT_EQ(watch.requests(), 2);
  }
  EXPECT_TRUE(poison.asked());
}

TEST(StageStatus, AFailedSolveGoesNoFurther) {
  // The block holds no address of a grid or of modes, so a stage that went on in spite of the
  // status would read through null.
  std::array<int64_t, OZR_PDEPL_WORDS> block = {};
  block[OZR_PDEPL_NX] = block[OZR_PDEPL_NY] = block[OZR_PDEPL_NZ] = 20;
  block[OZR_PDEPL_STATUS] = -7;
  for (const char* name : {"ft_2d_pp", "lu_2d_dd", "lu_3d_pp", "lu_sph_2d_pp", "lu_nonuniform_3d_nn"})
    EXPECT_EQ(find_stage<float>(name)(block.data()), -7);
}

TEST(StageThreads, TheCoreIsToldToStartNone) {
  // Both start as -1 to show that the call writes them.
  int64_t threads = -1, status = -1;
  ozr_pdepl_pl_get_max_thread(&threads, &status);
  EXPECT_EQ(threads, 1);
  EXPECT_EQ(status, 0);
}

}  // namespace
}  // namespace ozr::test
