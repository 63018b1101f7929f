/*
 * Runs the factorisation by queue over the forms and block sizes and judges it by its results: the
 * factor multiplied out must give the matrix, and counters, marks and the error word must hold
 * what the case asks for. A problem supplies matrix and storage, arguments() lends them, and a
 * test may change single fields before launch_queue, or factorise_by_queue with a given team, runs
 * on them. Failures are provoked by bad pivots, by refused allocations and by an LU on unlike
 * blocks.
 */
#include "src/tembrix/queue_factorisation.h"
#include "tests/support/failures.h"
#include "tests/tembrix_factor/launchers.h"
#include "tests/tembrix_factor/problem.h"

namespace ozr::test {
namespace {

using tembrix::factorise_by_queue;

template <class Build>
class Queue : public testing::Test {};
TYPED_TEST_SUITE(Queue, all_builds);

TYPED_TEST(Queue, FactorsMultiplyToTheMatrix) {
  using T = typename TypeParam::element;
  using Int = typename TypeParam::integer;
  for (const factor_form form : factor_forms<T>()) {
    for (const int block : block_forms) {
      // An LU on unlike blocks is refused with -1, as a test further down shows.
      if (form.kind == factor_kind::lu && block == variable_blocks) continue;
      for (const bool other_style : {false, true}) {
        SCOPED_TRACE(describe(form, block) + (other_style ? ", by rows and scaled" : ""));
        // The last argument differs between the two styles, 3 and 4, and Cholesky stays unscaled
        // in both.
        problem<T, Int> p(
            supernodal_structure<Int>::random(14, 7, block, 3 + other_style), form,
            {.by_rows = other_style, .scaled = other_style && form.kind != factor_kind::cholesky});
        launch_queue(p.arguments());
        EXPECT_TRUE(p.is_factorised());
        EXPECT_EQ(p.replaced, 0);
        EXPECT_EQ(p.factored, std::vector<Int>(14, 1));
      }
    }
  }
}

// Wide panels; and tall ones whose rows fall into their targets as a long run and as several
// scattered strips.
TEST(Queue, AllTeamsGiveTheSameBits) {
  std::vector<std::set<std::int64_t>> below(90);
  for (std::int64_t row = 1; row <= 720; ++row) {
    // Up to row 119 no row is missing, and from there the multiples of 9 are. That gives one run
    // up to 125 and then strips of eight, such as 127-134.
    if (row < 120 || row % 9 != 0) below[0].insert(row);
    below[1].insert(row);
  }
  const structure tall(std::vector<int>(90, 8), below), wide = structure::random(9, 90, 1, 2);
  const auto check = [](auto alone) {
    SCOPED_TRACE(describe(alone.factor.form, alone.structure().supernodes()));
    // Kept from before the first run, since a run overwrites factor and counters. Each team then
    // starts from a fresh copy.
    const auto untouched = alone;
    factorise_by_queue(alone.arguments(), 1);
    EXPECT_TRUE(alone.is_factorised());
    for (const int team : {0, 2, 3, 8}) {
      auto together = untouched;
      factorise_by_queue(together.arguments(), team);
      // Equal bits are asked for, not close values: updates added in another order would show in
      // the rounding.
      EXPECT_TRUE(together.has_the_bits_of(alone.factor)) << "team " << team;
      EXPECT_EQ(together.negative, alone.negative);
    }
  };
  for (const factor_form form : factor_forms<double>()) check(wide_problem<double>(tall, form));
  for (const factor_form form : factor_forms<complex>()) check(wide_problem<complex>(wide, form));
}

// A = L D L' has the inertia of D, whatever pivots the factorisation chooses.
TEST(Queue, CountsTheInertia) {
  const structure laid_out = structure::random(12, 6, 1, 8);
  // The factor is made first and multiplied out, so the signs in its D are known. Bunch-Kaufman
  // may then choose other pivots, but by Sylvester's law of inertia the signs must add up to the
  // same counts.
  const auto made =
      supernodal_factor<complex, std::int64_t>::random(laid_out, {factor_kind::diagonal_pivots, true}, 1);
  std::int64_t negative = 0;
  for (std::int64_t s = 1; s <= laid_out.supernodes(); ++s) {
    const auto p = made.view().panel(s);
    for (std::int64_t k = 0; k < p.width; ++k) negative += p.diagonal[k + k * p.height].real() < 0;
  }
  wide_problem<complex> p(laid_out, {factor_kind::bunch_kaufman, true}, made.product());
  launch_queue(p.arguments());
  // A negative row pivot is LAPACK's mark of a 2 by 2 block. One must occur, or the count would be
  // tried on single pivots alone.
  EXPECT_TRUE(std::ranges::any_of(p.factor.row_pivots, [](auto pivot) { return pivot < 0; }));
  EXPECT_EQ(p.negative, negative);
  EXPECT_EQ(p.positive, laid_out.order() - negative);
}

// An LU keeps a diagonal entry of 1 unless one beside it is over four times larger, or both multiply to more than 1. The
// largest is 64.
TEST(Queue, KeepsGoodDiagonalEntriesAsPivots) {
  const structure pair({2}, {{}});
  // In the first case 4.0 is not over 4 and the product has size 1, so the entry 1 stays. In the
  // third 4.5 is too large beside it, and in the last 1.5 times 1.0 is over 1 though neither is
  // large. Then -64 comes first, which exchanges both row and column, hence 2 in both lists.
  for (const auto& [in_row, in_column, first_pivot] :
       {std::tuple(4.0, -0.25, 1), {0.25, 4.0, 1}, {-4.5, 0.1, 2}, {0.1, 4.5, 2}, {1.5, -1.0, 2}}) {
    matrix<double> a(2, 2, 1);
    a(0, 1) = in_row, a(1, 0) = in_column, a(1, 1) = -64;
    wide_problem<double> p(pair, {factor_kind::lu}, a);
    launch_queue(p.arguments());
    EXPECT_TRUE(p.is_factorised());
    EXPECT_EQ(p.factor.row_pivots[0], first_pivot) << in_row << ", " << in_column;
    EXPECT_EQ(p.factor.col_pivots[0], first_pivot) << in_row << ", " << in_column;
  }
}

TEST(Queue, ReplacesSmallPivotsAndKeepsTheirSign) {
  const structure three({1, 1, 1}, {{}, {}, {}});
  // The last diagonal entry is left at zero, so there is one tiny pivot, one good one and one
  // zero.
  matrix<double> a(3, 3);
  a(0, 0) = -1e-20, a(1, 1) = 4;
  for (const factor_kind kind : {factor_kind::diagonal_pivots, factor_kind::bunch_kaufman, factor_kind::lu}) {
    wide_problem<double> p(three, {kind}, a);
    auto given = p.arguments();
    launch_queue(given);
    EXPECT_EQ(p.error, -1) << "a zero without a threshold";

    // The second run uses the same storage, so it must read the input anew and clear the error
    // word.
    given.pivot_threshold = 0x1p-40;
    launch_queue(given);
    EXPECT_EQ(p.error, 0);
    // -1e-20 becomes -1e5 times the threshold, the zero takes the positive value, and 4 stays as
    // it is.
    EXPECT_EQ(p.factor.lower, (std::vector{-1e5 * 0x1p-40, 4.0, 1e5 * 0x1p-40}));
    EXPECT_EQ(p.replaced, 2);
    // Two positive pivots and one negative make 2 + 10 = 12. An LU leaves both counters at 0.
    EXPECT_EQ(p.positive + 10 * p.negative, kind == factor_kind::lu ? 0 : 12);
  }
}

TEST(Queue, NamesTheColumnThatIsNotPositiveAndStopsAllWorkers) {
  for (const int block : block_forms) {
    // A chain: everybody waits for the one that fails, in the second half of a wide panel.
    const structure chain({2, 40, 3, 3, 3, 3}, {{3}, {43, 46, 49, 52}, {}, {}, {}, {}}, block);
    // Column 36 is the 34th of the 40 in supernode 2. point_start counts from 1 and holds the
    // start of column 37 at index 36, so 2 less is the last row of column 36, counted from 0.
    const std::int64_t column = 36, row = chain.point_start[column] - 2;
    // A NaN compares as neither above nor below zero, so a check for negative pivots alone would
    // let it pass.
    for (const double wrong : {-1.0, not_a_number<double>()}) {
      matrix<double> a = matrix_on<double>(chain, {factor_kind::cholesky}, 1);
      a(row, row) = wrong;
      wide_problem<double> p(chain, {factor_kind::cholesky}, a);
      factorise_by_queue(p.arguments(), 8);
      EXPECT_EQ(p.error, p.unpermuted[column - 1]) << "block " << block;
      // The failing supernode 2 is marked as well; those that wait for it are not.
      EXPECT_EQ(p.factored, (std::vector<std::int64_t>{1, 1, 0, 0, 0, 0}));
      EXPECT_EQ(p.replaced, 1);
    }
  }
}

TEST(Queue, WritesTheSchurComplementAndMayFactoriseIt) {
  for (const factor_form form : factor_forms<complex>()) {
    for (const int block : block_forms) {
      if (form.kind == factor_kind::lu && block == variable_blocks) continue;
      // The last three supernodes form the block; it isn't dense.
      const structure laid_out({3, 2, 4, 2, 2, 3}, {{4, 10}, {11, 15}, {12, 16}, {}, {}, {}}, block);
      // Blocks 10 to 16 make up the Schur block. schur_size below gives these 7 blocks, while the
      // array holds single values by rows.
      const std::int64_t first = laid_out.point_start[9] - 1;
      // Seed 5 is the one that problem uses too, so both start from the same matrix.
      const std::vector<complex> expected = schur_complement(matrix_on<complex>(laid_out, form, 5), first);
      for (const int mode : {1, 2}) {
        SCOPED_TRACE(describe(form, block) + ", mode " + std::to_string(mode));
        wide_problem<complex> p(laid_out, form);
        // NaN shows up any entry that the run leaves unwritten, also where the block has a zero.
        std::vector<complex> schur(expected.size(), not_a_number<complex>());
        auto given = p.arguments();
        given.schur_mode = mode, given.schur_size = 7, given.schur_block = schur.data();
        launch_queue(given);
        EXPECT_TRUE(close(schur, expected, tolerance<complex>(16, 200)));
        // Mode 1 stops before the last three supernodes, mode 2 factorises them too.
        const std::int64_t done = mode == 2;
        EXPECT_EQ(p.factored, (std::vector<std::int64_t>{1, 1, 1, done, done, done}));
        EXPECT_TRUE(mode == 1 || p.is_factorised());
      }
    }
  }
}

TEST(Queue, SchurModeWithoutABlockFactorisesOnce) {
  wide_problem<double> p(structure::random(6, 3, 1, 1), {factor_kind::cholesky});
  auto given = p.arguments();
  // Neither size nor array is set, so there is no block to split off. Going over a supernode twice
  // would spoil the product.
  given.schur_mode = 2;
  launch_queue(given);
  EXPECT_TRUE(p.is_factorised());
}

TEST(Queue, KeepsTheDiagonalsOfMatrixAndFactor) {
  for (const factor_form form : factor_forms<complex>()) {
    for (const int block : block_forms) {
      if (form.kind == factor_kind::lu && block == variable_blocks) continue;
      SCOPED_TRACE(describe(form, block));
      wide_problem<complex> p(structure::random(6, 3, block, 1), form);
      const std::int64_t n = p.structure().order();
      std::vector<complex> of_matrix(n), of_factor(n);
      auto given = p.arguments();
      given.diagonal_option = 1, given.input_diagonal = of_matrix.data(),
      given.factor_diagonal = of_factor.data();
      launch_queue(given);
      for (std::int64_t s = 1; s <= 6; ++s) {
        const auto panel = p.factor.view().panel(s);
        // i counts single rows from 0 in the factor's order, not blocks; both diagonals are laid
        // out that way.
        for (std::int64_t k = 0, i = panel.first_row; k < panel.width; ++k, ++i) {
          const complex x = panel.diagonal[k + k * panel.height];
          EXPECT_EQ(of_matrix[i], p.a(i, i));
          // A Cholesky panel holds the root of the pivot, so the pivot itself is x * x.
          EXPECT_EQ(of_factor[i], form.kind == factor_kind::cholesky ? x * x : x);
        }
      }
    }
  }
}

TEST(Queue, VariableBlocksTakeSingleValuesAtTheirPositions) {
  // Blocks of 1, 2 and 3 rows in one supernode; the targets count values.
  wide_problem<double> p(structure({3}, {{}}, variable_blocks), {factor_kind::cholesky});
  const auto& start = p.structure().point_start;
  const std::int64_t n = p.structure().order();
  p.values.clear(), p.entry_value.clear(), p.entry_target.clear(), p.entry_start = {1};
  for (std::int64_t block = 0; block < 3; ++block) {
    for (std::int64_t j = start[block] - 1; j < start[block + 1] - 1; ++j) {
      for (std::int64_t i = j; i < n; ++i) {
        p.values.push_back(p.a(i, j));
        p.entry_value.push_back(p.values.size());
        // With n = 6, row 2 of column 1 gets 1 + 2 + 1 * 6 = 9.
        p.entry_target.push_back(1 + i + j * n);
      }
    }
    // Starts still go by block columns, which hold 6, then 5 + 4, then 3 + 2 + 1 values: 1, 7, 16,
    // 22.
    p.entry_start.push_back(p.values.size() + 1);
  }
  // Taken after the lists are refilled, since growing may have moved them.
  auto given = p.arguments();
  given.block_size = 1;
  launch_queue(given);
  EXPECT_TRUE(p.is_factorised());
}

TEST(Queue, VariableBlocksTakeLuOnlyWhenAllAreAlike) {
  wide_problem<double> alike(structure::random(6, 3, 2, 1), {factor_kind::lu});
  auto given = alike.arguments();
  // The blocks are all 2 rows high but are described by the lists for variable ones, and the LU
  // must still go through.
  alike.use_variable_blocks(given);
  launch_queue(given);
  EXPECT_TRUE(alike.is_factorised());

  wide_problem<double> unlike(structure::random(6, 3, variable_blocks, 1), {factor_kind::lu});
  launch_queue(unlike.arguments());
  EXPECT_EQ(unlike.error, -1);
}

TEST(Queue, NoSupernodesAreNoWork) {
  wide_problem<double> p(structure({}, {}), {factor_kind::cholesky});
  launch_queue(p.arguments());
  // All four words must turn from -7 to 0 although there is nothing to factorise.
  EXPECT_EQ((std::array{p.error, p.replaced, p.positive, p.negative}), (std::array<std::int64_t, 4>{}));
}

TEST(Queue, ReportsEveryRefusedAllocation) {
  const wide_problem<double> untouched(structure::random(12, 4, 1, 1), {factor_kind::diagonal_pivots});
  int refusals = 0;
  for_each_refused_allocation([&] {
    // Each round needs a fresh copy, since the run before may have left a factor and counters
    // behind.
    wide_problem<double> p = untouched;
    factorise_by_queue(p.arguments(), 3);
    refusals += p.error == -2;
    EXPECT_TRUE(p.error == -2 || p.is_factorised());
  });
  // With fewer refusals the loop would hardly have reached the paths it is meant to try.
  EXPECT_GE(refusals, 3);
}

}  // namespace
}  // namespace ozr::test
