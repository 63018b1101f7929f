// The contract of ozr/tembrix.h, through the exported names.
#include "tests/support/door.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <thread>

#include "platform/core/test_hooks.h"
#include "tests/support/failures.h"
#include "tests/support/supernodal.h"

namespace ozr::test {
namespace {

using ozr_core::tuned_answer;
using real_door = door<double, std::int64_t>;
using real_matrix = typed_matrix<double>;

// Holds no state: each test makes its own door, which keeps the caller's arrays, control words and
// handle together, and changes these between calls. The typed tests run for all builds; the plain
// ones below use double unless they say otherwise.
template <class Build>
struct Door : testing::Test {};
TYPED_TEST_SUITE(Door, all_builds);

TYPED_TEST(Door, SolvesEveryTypeInEveryFormWithoutRefinement) {
  using T = typename TypeParam::element;
  // Holds until the end of the test and keeps panels to 10 columns, so that the 270 rows here are
  // split into several.
  const tuned_answer narrow("widest panel", 10);
  // The forms mix the base of the indices, given blocks of 3, blocks found by similarity (a
  // negative control word) and the kinds of pivoting, so not each combination is tried.
  const struct {
    int base, block, similarity, pivoting;
  } forms[] = {{1, 1, 0, 0}, {0, 1, 0, 1}, {1, 3, 0, 1}, {0, 3, 0, 2}, {1, 1, -80, 0}, {0, 1, -40, 1}};
  for (const int type : matrix_types<T>()) {
    const auto a = typed_matrix<T>::grid(type, 6, 5, 3, 3, 7);
    for (const auto& form : forms) {
      SCOPED_TRACE(testing::Message() << "type " << type << " form " << &form - forms);
      door<T, typename TypeParam::integer> d(a, form.base, form.block);
      if (form.similarity) d.control[OZR_TEMBRIX_BLOCKS] = form.similarity;
      d.control[OZR_TEMBRIX_PIVOTING] = form.pivoting;
      // A value that no count can have. For types other than -2 and -4 it must still be there
      // afterwards, which shows that the call didn't write these two words.
      d.control[OZR_TEMBRIX_POSITIVE_PIVOTS] = d.control[OZR_TEMBRIX_NEGATIVE_PIVOTS] = -7;
      ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
      const bool inertia = type == -2 || type == -4;
      // The grid has 6 * 5 * 3 points with 3 rows each, so 270 rows, and the two counts, 180 and
      // 90, add up to that.
      EXPECT_EQ(d.control[OZR_TEMBRIX_POSITIVE_PIVOTS], inertia ? 180 : -7);
      EXPECT_EQ(d.control[OZR_TEMBRIX_NEGATIVE_PIVOTS], inertia ? 90 : -7);
      // From here on the caller's matrix is gone, so the solves must live on what the handle
      // keeps.
      d.a = {};
      d.ia = d.ja = {};
      for (const int op : {0, 1, 2}) {
        d.control[OZR_TEMBRIX_OPERATION] = op;
        d.control[OZR_TEMBRIX_OVERWRITE_B] = 0;
        EXPECT_TRUE(d.solves(a, 1 + op)) << "operation " << op;
        EXPECT_EQ(d.control[OZR_TEMBRIX_STEPS_MADE], 0);

        // The three stages in a row must give what one whole solve gives. With overwriting on,
        // each stage leaves its result in b, which is the next one's input.
        const std::vector<T> whole = d.x;
        d.control[OZR_TEMBRIX_OVERWRITE_B] = 1;
        for (const int stage : {OZR_TEMBRIX_FORWARD, OZR_TEMBRIX_DIAGONAL, OZR_TEMBRIX_BACKWARD})
          EXPECT_EQ(d.solve(d.b, stage), 0);
        EXPECT_TRUE(close(d.b, whole, tolerance<T>(10))) << "operation " << op;
      }
    }
  }
}

// Up to 16 rows make one supernode.
TYPED_TEST(Door, SolvesTheSmallestSystemsAndFollowsTheirChanges) {
  using T = typename TypeParam::element;
  for (const int type : matrix_types<T>()) {
    // 16 and 17 lie on either side of the limit for a single supernode, and 1 is the smallest
    // order there is.
    for (const int rows : {1, 16, 17}) {
      SCOPED_TRACE(testing::Message() << "type " << type << " rows " << rows);
      auto a = typed_matrix<T>::grid(type, rows, 1, 1, 1, rows);
      door<T, typename TypeParam::integer> d(a);
      d.control[OZR_TEMBRIX_MATCHING] = d.control[OZR_TEMBRIX_CHANGED_ROWS] = 1;
      ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE), 0);
      for (const int op : {0, 1, 2}) {
        // The first entry grows by 3, 9 and 27 times in the three rounds, while the analysis is
        // done once. Each round factorises anew, so a factor left over from the round before would
        // give a wrong answer.
        a.set(0, 0, a.rows[0][0] * T(3));
        d.give(a);
        d.control[OZR_TEMBRIX_OPERATION] = op;
        EXPECT_TRUE(d.solves(a, 2, OZR_TEMBRIX_FACTORISE_SOLVE)) << "operation " << op;
      }
    }
  }
}

TYPED_TEST(Door, DeliversTheSchurBlockAndSolvesAroundIt) {
  using T = typename TypeParam::element;
  const tuned_answer narrow("widest panel", 4);
  for (const int type : matrix_types<T>()) {
    // Mode 1 only delivers the Schur block; mode 2 also lets the door solve with it. Both are
    // tried with single rows, and with blocks either given or found by similarity.
    for (const auto& [mode, block, similarity] : {std::array{1, 1, 0}, {2, 1, 0}, {2, 2, 0}, {1, 1, -60}}) {
      SCOPED_TRACE(testing::Message() << "type " << type << " mode " << mode << " block " << block
                                      << " similarity " << similarity);
      const auto a = typed_matrix<T>::grid(type, 7, 6, 1, 2, 3);
      door<T, typename TypeParam::integer> d(a, 1, block);
      if (similarity) d.control[OZR_TEMBRIX_BLOCKS] = similarity;
      d.control[OZR_TEMBRIX_SCHUR] = mode;
      d.control[OZR_TEMBRIX_PIVOTING] = mode == 2;
      d.perm.resize(d.n);
      std::vector<std::int64_t> marked;
      for (std::int64_t i = 0; i < a.order(); ++i) {
        // Marks are per block, but the list holds single rows. The grid has 84 rows: 12 of 84 are
        // marked with blocks of 1, and 6 of 42 with blocks of 2, so k is 12 either way.
        if ((d.perm[i / block] = i / block % 7 == 3)) marked.push_back(i);
      }
      const std::size_t k = marked.size();
      // The block comes back in x, row by row, k * k numbers. The fill makes a place that wasn't
      // written spoil the sums below. It is copied before the first solve, which uses x for its
      // own result.
      d.x.assign(k * k, not_a_number<T>());
      ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
      const std::vector<T> schur = d.x, solution = random_numbers<T>(a.order(), 3);

      // The forward stage leaves the right-hand side of S x2.
      ASSERT_EQ(d.solve(a.times(solution), OZR_TEMBRIX_FORWARD), 0);
      std::vector<T> between = d.x;
      for (std::size_t i = 0; i < k; ++i) {
        T sum = 0;
        for (std::size_t j = 0; j < k; ++j) sum += schur[i * k + j] * solution[marked[j]];
        EXPECT_LE(std::abs(sum - between[marked[i]]), tolerance<T>(k, 100));
      }
      if (mode == 2) {
        // In mode 2 the diagonal stage also solves with the Schur block, so the stages join up and
        // a whole solve works too.
        ASSERT_EQ(d.solve(between, OZR_TEMBRIX_DIAGONAL), 0);
        between = d.x;
        EXPECT_TRUE(d.solves(a, 2));
      } else {
        // In mode 1 solving for the marked rows is left to the caller. Their known values stand in
        // for that here, and the backward stage finds the others from them.
        for (const auto row : marked) between[row] = solution[row];
      }
      ASSERT_EQ(d.solve(between, OZR_TEMBRIX_BACKWARD), 0);
      EXPECT_TRUE(close(d.x, solution, tolerance<T>(10, 10)));
    }
  }
}

TEST(Door, PartialSolvesAgreeWithWholeOnesInTheMarkedRows) {
  for (const int type : {2, -2, 11}) {
    const auto a = real_matrix::grid(type, 30, 20, 1, 1, 5);
    real_door d(a);
    // Just the value 1 marks a row. Row 0 gets 1, row 1 gets 2, row 2 gets 0 and row 11 gets 1, so
    // the test also shows that a 2 counts as unmarked.
    for (int i = 0; i < d.n; ++i) d.perm.push_back(i % 11 == 0 ? 1 : i % 2 * 2);
    d.control[OZR_TEMBRIX_PARTIAL_SOLVE] = 1;
    ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
    // Sets the unmarked rows to zero when cut is true and returns the vector unchanged otherwise.
    // The vector holds two right-hand sides, hence the remainder by n.
    const auto only_marked = [&](std::vector<double> v, bool cut) {
      for (std::size_t i = 0; cut && i < v.size(); ++i) v[i] = d.perm[i % d.n] == 1 ? v[i] : 0;
      return v;
    };
    const auto b = random_numbers<double>(2 * d.n, 1);
    for (const int mode : {1, 2, 3}) {
      d.control[OZR_TEMBRIX_PARTIAL_SOLVE] = 0;
      // Modes 1 and 2 read only the marked rows of b, so the whole solve gets zeros in the others
      // while the partial one gets all of b and must ignore them. Modes 1 and 3 promise answers
      // only in the marked rows; mode 2 gives them all.
      ASSERT_EQ(d.solve(only_marked(b, mode != 3)), 0);
      const auto whole = d.x;
      d.control[OZR_TEMBRIX_PARTIAL_SOLVE] = mode;
      ASSERT_EQ(d.solve(b), 0);
      EXPECT_TRUE(close(only_marked(d.x, mode != 2), only_marked(whole, mode != 2), 1e-14))
          << type << " mode " << mode;
    }
  }
}

TEST(Door, TakesRowsInAnyOrderWithRepeatsAndWithoutDiagonals) {
  // 0 2 1
  // 2 0 0
  // 1 0 3
  real_door d(real_matrix(-2, 3));
  // Row 1 lists column 3 before column 2 and names column 2 twice, 0.5 + 1.5 = 2. Row 2 is empty,
  // and its entry comes from row 1 by symmetry. Row 3 adds 1 + 2 = 3 on the diagonal.
  d.ia = {1, 4, 4, 6};
  d.ja = {3, 2, 2, 3, 3};
  d.a = {1, 0.5, 1.5, 1, 2};
  d.control[OZR_TEMBRIX_PIVOTING] = 1;
  ASSERT_EQ(d.solve({7, 2, 10}, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0);
  // Check by hand: 2 * 2 + 1 * 3 = 7, 2 * 1 = 2 and 1 * 1 + 3 * 3 = 10. The determinant is -12,
  // which fits one negative pivot.
  EXPECT_TRUE(close(d.x, {1, 2, 3}, 1e-15));
  EXPECT_EQ(d.b, (std::vector<double>{7, 2, 10}));
  EXPECT_EQ(d.control[OZR_TEMBRIX_NEGATIVE_PIVOTS], 1);
}

TEST(Door, SolvesMatricesWithoutTheRegularityOfAGrid) {
  for (const int type : {2, -2, 11}) {
    // Matrix 1 gets no entries in the loop and stays a set of lone rows. Matrix 0 is the single
    // row, and the last one, added below, is a grid that is one point wide.
    std::vector<real_matrix> matrices(6, real_matrix(type, 700));
    matrices[0] = real_matrix(type, 1);
    for (int i = 1; i < 700; ++i) {
      matrices[2].set(0, i, 1);                                           // a star
      if (i % 50 != 0) matrices[3].set(i, i - 1, -1);                     // chains that don't meet
      for (int j = 0; j < i && i < 250; ++j) matrices[4].set(j, i, 0.5);  // a clique among lone rows
      // The remainder by i links each row to an earlier one, so there can be no cycle. Row 3, for
      // example, has 1101 / 4 = 275 and 275 % 3 = 2, so it hangs on row 2.
      matrices[5].set(i * 367 / 4 % i, i, -1);                            // a tree
    }
    matrices.push_back(real_matrix::grid(type, 700, 1, 1, 1, 1500));
    for (real_matrix& a : matrices) {
      // Done after all entries are set, since the diagonal has to outweigh what is in the rows.
      a.dominate();
      // From one subtree to more than many of these matrices can fill, so that the cut meets rows
      // that don't divide evenly.
      for (const int leaves : {1, 2, 64}) {
        const tuned_answer cut("leaves of the subtree map", leaves);
        EXPECT_TRUE(real_door(a).solves(a, 1, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE))
            << type << " matrix " << &a - matrices.data();
      }
    }
  }
}

TEST(Door, GroupsOnlyRowsThatAreAlikeToAllOfTheirGroup) {
  // Each row of the chain is alike to the one before it, and so are the lone rows. As two groups they'd fill 40 GB.
  real_matrix a(2, 100'000);
  for (int i = 1; i < 50'000; ++i) a.set(i, i - 1, -1);
  a.dominate();
  real_door d(a);
  // Neighbours in the chain share 2 of their 3 columns, which is above 60 per cent, but rows two
  // apart share only 1. Grouping by neighbours alone would join all 50,000 into one dense block of
  // 2.5 billion values, 20 GB.
  d.control[OZR_TEMBRIX_BLOCKS] = -60;
  EXPECT_TRUE(d.solves(a, 1, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
}

TEST(Door, KeepsSeveralFactorsAndLosesOnlyTheOneThatFails) {
  const auto first = real_matrix::grid(2, 9, 8), second = real_matrix::grid(2, 9, 8, 1, 1, 0, 2);
  real_door d(first);
  d.factors_kept = 2;
  ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
  d.factor_number = 2;
  // The analysis serves both factors, but only the first has been factorised, so a solve with the
  // second is refused until it has been.
  EXPECT_EQ(d.solve(random_numbers<double>(72, 1)), OZR_TEMBRIX_WRONG_CALL);
  d.give(second);
  EXPECT_TRUE(d.solves(second, 1, OZR_TEMBRIX_FACTORISE_SOLVE));

  d.control[OZR_TEMBRIX_NAN_TEST] = 1;
  for (const auto& [value, error] :
       {std::pair{-1.0, OZR_TEMBRIX_SINGULAR}, {not_a_number<double>(), OZR_TEMBRIX_NOT_A_NUMBER}}) {
    // The last entry of the upper triangle is the last diagonal one. At -1 the matrix is no longer
    // positive definite; the second value tests the search for not-a-number that was just turned
    // on.
    d.a.back() = value;
    EXPECT_EQ(d.call(OZR_TEMBRIX_FACTORISE), error);
    EXPECT_EQ(d.call(OZR_TEMBRIX_SOLVE), OZR_TEMBRIX_WRONG_CALL);
  }
  d.factor_number = 1;
  // Factor 1 was made before the failures and must still solve with its own matrix. Then it is
  // replaced in turn, which works on the same analysis.
  EXPECT_TRUE(d.solves(first, 2));
  d.give(second);
  EXPECT_TRUE(d.solves(second, 1, OZR_TEMBRIX_FACTORISE_SOLVE));
  EXPECT_EQ(d.solve({}), 0);
}

// Hosts may have handlers that only this thread may call.
TEST(Door, TellsTheCallingThreadHowFarItHasComeAndStops) {
  // The callback is a plain function pointer, so the lambda can't capture anything and shares its
  // state with the test through statics.
  static int last_per_cent, stop_from;
  static std::thread::id caller;
  caller = std::this_thread::get_id();
  const auto before = ozr_serv_set_progress_interface(
      [](const int32_t*, const int32_t* per_cent, const char* stage, int64_t length) -> int32_t {
        EXPECT_EQ(std::this_thread::get_id(), caller);
        EXPECT_STREQ(std::string(stage, length).c_str(), "Tembrix: factorization phase");
        EXPECT_GE(*per_cent, last_per_cent);
        last_per_cent = *per_cent;
        // A result other than 0 asks the door to stop. With stop_from at 0 the first report does
        // it; with 101 none does, as the last report is 100.
        return *per_cent >= stop_from;
      });
  for (const int threads : {1, 4}) {
    const budget_scope some(threads);
    for (const int type : {2, -2, 11}) {
      SCOPED_TRACE(testing::Message() << "type " << type << ", threads " << threads);
      const auto grid = real_matrix::grid(type, 20, 20, 20);
      real_door d(grid);
      last_per_cent = stop_from = 0;
      EXPECT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), OZR_TEMBRIX_STOPPED);
      // After a stop there is no factor to solve with, but the analysis remains: the next call
      // factorises with it and goes through to the end.
      EXPECT_EQ(d.call(OZR_TEMBRIX_SOLVE), OZR_TEMBRIX_WRONG_CALL);
      last_per_cent = 0, stop_from = 101;
      EXPECT_TRUE(d.solves(grid, 1, OZR_TEMBRIX_FACTORISE_SOLVE));
      EXPECT_EQ(last_per_cent, 100);
    }
  }
  // The interface is global, so the one that was there before goes back for whatever runs next.
  ozr_serv_set_progress_interface(before);
}

TEST(Door, WrongCallsChangeNothing) {
  using spoil = std::function<void(real_door&)>;
  // Makes a change that sets control words and marks row 1. With a mark present, a refusal of the
  // Schur or partial modes can't come from missing marks.
  const auto with = [](std::initializer_list<std::pair<int, int>> words) -> spoil {
    // Copied into a vector, because the list's own storage is gone once the call to with has
    // returned, and the change runs later.
    return [words = std::vector(words)](real_door& d) {
      d.perm.assign(d.n, 0);
      d.perm[1] = 1;
      for (const auto& [position, value] : words) d.control[position] = value;
    };
  };
  // Each entry is the phase to call and what is changed in a good door beforehand. The first
  // changes nothing: phase 21 itself is wrong.
  const std::pair<int, spoil> wrong[] = {
      {21, [](auto&) {}},
      {11, [](auto& d) { d.type = 1; }},
      {11, [](auto& d) { d.n = 0; }},
      {11, [](auto& d) { d.factors_kept = 0; }},
      {11, [](auto& d) { d.ia = {}; }},
      {11, [](auto& d) { d.ja = {}; }},
      {11, [](auto& d) { d.ia[2] = 1; }},
      {11, [](auto& d) { d.control[OZR_TEMBRIX_ZERO_BASED] = 1; }},
      {11, [](auto& d) { d.ja[0] = d.n + 1; }},
      {11, [](auto& d) { d.ja.back() = 1; }},
      {11, [](auto& d) { d.control[OZR_TEMBRIX_SCHUR] = 1; }},  // without marks
      {11, [](auto& d) { d.control[OZR_TEMBRIX_MATCHING] = 1, d.a = {}; }},
      {11, [](auto& d) { d.control[OZR_TEMBRIX_OUT_OF_CORE] = 2, d.factors_kept = 2; }},
      {11, with({{OZR_TEMBRIX_SCHUR, 3}})},
      {11, with({{OZR_TEMBRIX_PARTIAL_SOLVE, 4}})},
      {11, with({{OZR_TEMBRIX_OUT_OF_CORE, 2}, {OZR_TEMBRIX_PARTIAL_SOLVE, 1}})},
      {11, with({{OZR_TEMBRIX_OUT_OF_CORE, 2}, {OZR_TEMBRIX_BLOCKS, 2}})},
      {12, with({{OZR_TEMBRIX_CHANGED_ROWS, 1}, {OZR_TEMBRIX_PARTIAL_SOLVE, 1}})},
      {13, with({{OZR_TEMBRIX_SCHUR, 2}})},
      {12, [](auto& d) { d.factor_number = 2; }},
      {13, [](auto& d) { d.b = {}; }},
      {22, [](auto& d) { d.a = {}; }},
      {22, [](auto& d) { d.type = 2; }},
      {22, [](auto& d) { --d.n; }},
      {22, [](auto& d) { d.factor_number = d.factors_kept = 2; }},
      {23, [](auto& d) { d.nrhs = -1; }},
      {33, [](auto& d) { d.x = {}; }},
      {33, [](auto& d) { d.factor_number = 0; }},
      {33, with({{OZR_TEMBRIX_OPERATION, 3}})},
      {331, with({{OZR_TEMBRIX_PARTIAL_SOLVE, -1}})},
  };
  const auto a = real_matrix::grid(-2, 4, 3), other = real_matrix::grid(-2, 4, 3, 1, 1, 0, 2);
  real_door good(a);
  EXPECT_EQ(good.call(OZR_TEMBRIX_FACTORISE), OZR_TEMBRIX_WRONG_CALL);
  ASSERT_TRUE(good.solves(a, 1, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
  for (const auto& entry : wrong) {
    SCOPED_TRACE(&entry - wrong);
    real_door d(other);
    d.b = d.x = good.b;
    d.nrhs = 1;
    // These words are results of a call, so values that a successful run wouldn't leave show
    // whether a refused one wrote to them.
    d.control[OZR_TEMBRIX_STEPS_MADE] = d.control[OZR_TEMBRIX_REPLACED_PIVOTS] = 5;
    entry.second(d);
    // Taken after the change but with the good handle, so it is exactly what the door holds when
    // it makes the call.
    const auto before = std::tuple(good.handle, d.control, d.b, d.x);
    d.handle = good.handle;
    EXPECT_EQ(d.call(entry.first), OZR_TEMBRIX_WRONG_CALL);
    // Takes the borrowed handle out of d while comparing it, so that the factor stays with good
    // alone, which must still solve afterwards.
    EXPECT_EQ(std::tuple(std::exchange(d.handle, {}), d.control, d.b, d.x), before);
    ASSERT_TRUE(good.solves(a));
    EXPECT_EQ(good.control[OZR_TEMBRIX_STEPS_MADE], 0);
  }

  // A handle made with 64-bit integers must be refused by a call with 32-bit ones.
  door<double, std::int32_t> narrow(a);
  narrow.handle = good.handle;
  EXPECT_EQ(narrow.call(OZR_TEMBRIX_FACTORISE), OZR_TEMBRIX_WRONG_CALL);
  narrow.handle = {};

  // One marked row makes a Schur block of 1 by 1. In mode 1 the forward and backward stages work,
  // as shown further up, but phases that would have to solve with the block itself are refused.
  with({{OZR_TEMBRIX_SCHUR, 1}})(good);
  ASSERT_EQ(good.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
  for (const int phase : {23, 33, 332}) EXPECT_EQ(good.call(phase), OZR_TEMBRIX_WRONG_CALL) << phase;
}

TEST(Door, ReleaseReadsOnlyTheHandle) {
  const ozr_core::allocation_watch watch;
  real_door d(real_matrix::grid(11, 5, 4));
  ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
  // The second round passes a handle that is already empty, which must be no error.
  for (int again = 0; again < 2; ++again) {
    const std::int64_t phase = OZR_TEMBRIX_RELEASE;
    std::int64_t error = 1;
    // Reading or writing through this address would crash, so the test passes only if the call
    // touches nothing but the handle, the phase and the error.
    auto* const gone = reinterpret_cast<std::int64_t*>(alignof(std::int64_t));  // no page lies there
    ozr_pds_tembrix(d.handle.data(), gone, gone, gone, &phase, gone, gone, gone, gone, gone, gone, gone, gone,
                    gone, gone, &error);
    EXPECT_EQ(error, 0);
    EXPECT_EQ(d.handle, (std::array<void*, 64>{}));
    EXPECT_EQ(watch.live_blocks(), 0);
  }
}

TEST(Door, SurvivesEveryRefusedAllocation) {
  for (const auto& [type, blocks] : {std::pair{2, 0}, {-2, -50}, {11, 2}}) {
    const auto a = real_matrix::grid(type, 5, 4, 1, 2);
    // The body runs again for each allocation in turn, so the refusal may hit any of the three
    // phases, or the repeat of a phase never.
    for_each_refused_allocation([&] {
      door<double, std::int32_t> d(a, 1, blocks > 1 ? blocks : 1);
      d.control[OZR_TEMBRIX_BLOCKS] = blocks;
      d.control[OZR_TEMBRIX_REFINEMENT_STEPS] = 1;
      for (const int phase : {OZR_TEMBRIX_ANALYSE, OZR_TEMBRIX_FACTORISE, OZR_TEMBRIX_SOLVE}) {
        const int error = d.solve(a.times(std::vector<double>(40, 1)), phase);
        if (error == 0) continue;
        EXPECT_EQ(error, OZR_TEMBRIX_NO_MEMORY);
        // A failed analysis leaves an empty handle. A failed factorisation or solve keeps what was
        // there, so the same call can simply be made again and must then succeed.
        EXPECT_EQ(d.handle == decltype(d.handle){}, phase == OZR_TEMBRIX_ANALYSE);
        EXPECT_EQ(d.call(phase), 0);
      }
      EXPECT_TRUE(close(d.x, std::vector<double>(40, 1), 1e-14));
    });
  }
}

}  // namespace
}  // namespace ozr::test
