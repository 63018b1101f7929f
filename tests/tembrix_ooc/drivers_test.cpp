// The factors and solutions of the exported drivers.
#include "common/magnitude.h"
#include "tests/support/failures.h"
#include "tests/tembrix_ooc/stored.h"

namespace ozr::test {
namespace {

template <class Build>
class OutOfCore : public watched_memory {};
TYPED_TEST_SUITE(OutOfCore, all_builds);

// Tells the stored problems of these two families to use scaling; the other families are run
// without it.
bool scales(const driver_pair& pair) {
  return pair.family == ooc_family::indefinite || pair.family == ooc_family::lu_complete;
}

// Padding included: it is NaN in both.
template <class T>
testing::AssertionResult is_solution(const matrix<T>& x, const matrix<T>& solution) {
  return close(x.values, solution.values, tolerance<T>(16, 4));
}

// Elimination hardly changes the large entries of these matrices, one in each row and column of a block.
template <class T, class Int>
bool takes_the_largest_first(const supernodal_factor<T, Int>& factor) {
  for (std::int64_t s = 1; s <= factor.structure.supernodes(); ++s) {
    const auto p = factor.view().panel(s);
    const auto size = [&](std::int64_t k) { return magnitude(p.diagonal[k + k * p.height]); };
    for (std::int64_t k = 1; k < p.width; ++k)
      if (size(k) > size(k - 1) * real_of<T>(1.1)) return false;
  }
  return true;
}

TYPED_TEST(OutOfCore, MakesTheFactorOfTheLauncherInMemory) {
  using T = TypeParam::element;
  using Int = TypeParam::integer;
  const tree_structure<Int> tree;
  for (const driver_pair& pair : drivers<T, Int>()) {
    SCOPED_TRACE(pair.name());
    stored<T, Int> p(tree.structure, pair, tree.by_branches(), scales(pair));
    ASSERT_EQ(p.factorise(), 0);
    // The numbers are in the file after the factorisation, so they must be read back before
    // p.factor can be examined.
    p.read_back();
    EXPECT_TRUE(p.is_factorised());
    if (pair.form.kind == factor_kind::lu) {  // in memory it keeps good diagonal entries as pivots
      // The two LU factors may differ in their pivots, so they are not compared by bits; complete
      // pivoting is checked by the order of its diagonal instead.
      EXPECT_TRUE(pair.family == ooc_family::lu_partial || takes_the_largest_first(p.factor));
      continue;
    }

    problem<T, Int> in_memory(tree.structure, pair.form, p.style);
    in_memory.factor.col_pivots = p.factor.col_pivots;
    launch_queue(in_memory.arguments());
    p.clear_scratch(in_memory.factor);
    EXPECT_TRUE(p.has_the_bits_of(in_memory.factor));
    if (pair.family != ooc_family::indefinite) continue;
    // Replaced, positive and negative pivots are counted in both, and are compared for the
    // indefinite family alone.
    EXPECT_EQ(std::tie(p.replaced, p.positive, p.negative),
              std::tie(in_memory.replaced, in_memory.positive, in_memory.negative));
  }
}

TYPED_TEST(OutOfCore, SolvesWholeAndByStagesWithTheForwardSweepFusedOrNot) {
  using T = TypeParam::element;
  using Int = TypeParam::integer;
  const tree_structure<Int> tree;
  for (const driver_pair& pair : drivers<T, Int>()) {
    stored<T, Int> p(tree.structure, pair, tree.in_sequence());
    p.context.phase = 23;
    // The loop variable is the problem's own operation, so the right-hand sides and the solves
    // below follow it.
    for (p.op = 0; p.op <= 2; ++p.op) {
      for (const auto& [columns, holds] : {std::pair{1, 0}, {1, 1}, {3, 0}}) {
        SCOPED_TRACE(testing::Message()
                     << pair.name() << ", op " << p.op << ", columns " << columns << ", holds " << holds);
        const matrix<T> solution = random_matrix<T>(tree.structure.order(), columns, 7),
                        b = p.right_hand_sides(solution);
        matrix<T> x = b;
        p.context.holds_forward = holds;
        auto call = p.factorisation();
        call.given.nrhs = columns, call.given.rhs = x.data();
        ASSERT_EQ(p.factorise(call.given), 0);
        // The factorisation carries out the forward sweep on x in one case: a single column that
        // is not held back. Otherwise x must leave it unchanged.
        EXPECT_EQ(static_cast<bool>(close(x.values, b.values, 0)), holds || columns > 1);

        matrix<T> staged = x;
        // The same call has to finish both kinds of x, the one already swept forward and the one
        // still equal to b.
        EXPECT_EQ(p.solve(x), 0);
        EXPECT_TRUE(is_solution(x, solution));
        // The copy was taken after the factorisation, so the stages start from the same state as
        // the whole solve and must end with the same bits.
        for (const int stage : {1, 7, 2, 3}) EXPECT_EQ(p.solve(staged, stage), 0);
        EXPECT_TRUE(close(staged.values, x.values, 0));
      }
    }
  }
}

template <class T>
void expect_the_same_bits_everywhere() {
  const tree_structure<std::int64_t> wide;
  const tree_structure<std::int32_t> narrow;
  for (std::size_t k = 0; k < drivers<T, std::int64_t>().size(); ++k) {
    // The same k selects a driver from the lists for both integer widths, which relies on their
    // having the same order.
    const driver_pair pair = drivers<T, std::int64_t>()[k];
    // The factor made in sequence is the reference, and its matrix is handed to the other
    // problems, so a difference can come only from the way of factorising.
    stored<T, std::int64_t> first(wide.structure, pair, wide.in_sequence());
    ASSERT_EQ(first.factorise(), 0);
    first.read_back();
    const auto compare = [&](auto&& other) {
      // Drivers with an odd index run with the schedule number raised by 3, the even ones with it
      // unchanged.
      other.context.schedule += k % 2 * 3;  // the branch schedule has two numbers
      ASSERT_EQ(other.factorise(), 0);
      other.read_back();
      EXPECT_TRUE(close(other.factor.lower, first.factor.lower, 0));
      EXPECT_TRUE(close(other.factor.upper, first.factor.upper, 0));
    };
    for (int cuts = 0; cuts < 8; ++cuts) {
      std::vector<std::int64_t> group_start{1};
      for (int level = 2; level <= 5; ++level) {
        // Levels 2 to 4 start a group if their bit in cuts is set, and level 5 does so in any
        // case. With cuts = 5, binary 101, the groups start at 1, 2, 4 and 5; with cuts = 0, at 1
        // and 5.
        if (level == 5 || cuts >> (level - 2) & 1) group_start.push_back(level);
      }
      for (const int panels : {1, 3, 100}) {
        SCOPED_TRACE(testing::Message() << pair.name() << ", cuts " << cuts << ", panels " << panels);
        compare(stored<T, std::int64_t>(wide.structure, pair, wide.plan(group_start, panels), first.a));
        compare(stored<T, std::int32_t>(narrow.structure, drivers<T, std::int32_t>()[k],
                                        narrow.plan(group_start, panels), first.a));
      }
    }
  }
}

TEST(OutOfCoreBits, AreTheSameForAllSchedulesGroupsWindowsAndWidths) {
  expect_the_same_bits_everywhere<float>();
  expect_the_same_bits_everywhere<complex>();
}

// Large enough for threads inside a panel, and for tails that are read column by column or in
// several bunches.
TEST(OutOfCoreThreads, ShareWidePanels) {
  std::vector<std::set<std::int64_t>> below(4);
  for (int row = 131; row <= 720; ++row) below[0].insert(row);
  // Rows 131 to 720 below the first supernode couple all later ones, so elimination fills the rest
  // of the matrix. The widths add up to 720.
  const structure laid_out({130, 200, 380, 10}, below);
  // The third panel is the largest: 380 columns by 390 rows make 148,200 values, against 93,600
  // for the first and 118,000 for the second. The window has room for twice that.
  const window_plan plan{{2 * 720, 2 * 390 * 380}, {}, {}};
  for (const driver_pair& pair : drivers<double, std::int64_t>()) {
    stored<double, std::int64_t> p(laid_out, pair, plan);
    const matrix<double> solution = random_matrix<double>(720, 12, 7), b = p.right_hand_sides(solution);
    for (const int budget : budgets) {
      SCOPED_TRACE(testing::Message() << pair.name() << ", budget " << budget);
      const budget_scope threads(budget);
      matrix<double> x = b;
      // One stored problem is factorised again for each budget, so leftovers of the previous run
      // would show here too.
      ASSERT_EQ(p.factorise(), 0);
      EXPECT_EQ(p.solve(x), 0);
      EXPECT_TRUE(close(x.values, solution.values, tolerance<double>(720)));
    }
  }
}

TEST(OutOfCoreDiagonals, AreRecordedOnRequest) {
  const tree_structure<std::int32_t> tree;
  const std::int64_t n = tree.structure.order();
  for (const driver_pair& pair : drivers<complex, std::int32_t>()) {
    for (const int type : {4, 13}) {
      SCOPED_TRACE(testing::Message() << pair.name() << ", type " << type);
      stored<complex, std::int32_t> p(tree.structure, pair, tree.by_branches(), scales(pair));
      // The nines are marks: want_a copies them before the call, so for LU, where no entry of it
      // is replaced below, the input diagonal must come back untouched.
      std::vector<complex> of_a(n, 9), of_factor(n), work(27, 9), want_a = of_a, want_factor(n),
                                                                  want_work(27);
      auto call = p.factorisation();
      call.given.diagonal_option = 1, call.given.matrix_type = type;
      call.given.input_diagonal = of_a.data(), call.given.factor_diagonal = of_factor.data();
      call.given.update_work = work.data(), call.given.update_work_size = work.size();
      ASSERT_EQ(p.factorise(call.given), 0);
      p.read_back();

      const auto* const kept = static_cast<const complex*>(p.store().array(58));
      const auto given = [&](std::int64_t i, std::int64_t j) {
        // Undoes the scaling to get the entry of the matrix as given. The factors are stored
        // backwards, with those of the rows after those of the columns for LU: row 0 has index 2n
        // - 1 there, and column 0 has n - 1.
        return p.a(i, j) / (p.scaling[(p.factor.is_lu() ? n : 0) + n - 1 - i] * p.scaling[n - 1 - j]);
      };
      for (std::int64_t s = 1; s <= tree.structure.supernodes(); ++s) {
        const auto panel = p.factor.view().panel(s);
        for (std::int64_t k = 0, j = panel.first_row; k < panel.width; ++k, ++j) {
          const complex d = panel.diagonal[k + k * panel.height];
          // For type 4 the square of the stored diagonal entry is reported, for type 13 the entry
          // itself.
          want_factor[j] = type == 4 ? d * d : d;
          if (!p.factor.is_lu()) want_a[j] = given(j, j);
          // The copy kept in the store takes two places per column for Bunch-Kaufman, so column j
          // is at 2j. Cholesky keeps the square here whatever the type.
          EXPECT_TRUE(close<complex>({kept[pair.form.kind == factor_kind::bunch_kaufman ? 2 * j : j]},
                                     {pair.family == ooc_family::cholesky ? d * d : d}, 1e-9));
          for (std::int64_t i = 0; p.factor.is_lu() && s == tree.structure.supernodes() && i < panel.width;
               ++i)
            want_work.end()[(k - panel.width) * panel.width + i] = given(panel.first_row + i, j);
        }
      }
      EXPECT_TRUE(close(of_a, want_a, 0));
      EXPECT_TRUE(close(of_factor, want_factor, 1e-9));
      const std::int64_t last = tree.structure.shape().shape(tree.structure.supernodes()).width;
      // For LU just that last block is compared. Otherwise want_work is still zero, so the whole
      // work array must have been cleared of its nines.
      const std::int64_t compared = p.factor.is_lu() ? last * last : work.size();
      EXPECT_TRUE(std::equal(work.end() - compared, work.end(), want_work.end() - compared));
    }
  }
}

}  // namespace
}  // namespace ozr::test
