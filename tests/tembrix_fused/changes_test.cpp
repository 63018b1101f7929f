// Factorisations by a list of changed rows, through the drivers and through the front door.
#include "tests/tembrix_fused/fused.h"

namespace ozr::test {
namespace {

using real_door = fused_door<double, std::int64_t>;
using rows = std::vector<std::int64_t>;

// Changes the last entry of each row, which every type stores in that row. Unless the matrix is definite, the sizes of
// rows and columns change, too.
template <class T>
typed_matrix<T> changed(typed_matrix<T> a, const rows& which) {
  // Types 2 and 4 are the definite ones, and lose just an eighth of the entry; for the others it
  // nearly vanishes, as 2^-30 is about 1e-9.
  const double factor = a.type == 2 || a.type == 4 ? 0.875 : 0x1p-30;
  for (const std::int64_t i : which) {
    // Rows are ordered by column, so the last element has the highest one. It is copied before
    // set() writes to the row.
    const auto [j, value] = *a.rows[i].rbegin();
    a.set(i, j, value * factor);
  }
  return a;
}

// Counts the work of one factorisation by reading it from the messages: the line with the
// operations comes last at level 1, so the number after the last colon is the count. The level
// goes back to 0 to keep other runs quiet.
std::int64_t operations_of(real_door& d, const driver& which) {
  const ozr_core::captured_output output;
  d.message_level = 1;
  EXPECT_EQ(d.run(which.name(), 22), 0);
  d.message_level = 0;
  return std::stoll(output.text().substr(output.text().rfind(':') + 1));
}

template <class Build>
struct ChangedRows : watched_memory {};
TYPED_TEST_SUITE(ChangedRows, double_builds);

TYPED_TEST(ChangedRows, GiveTheBitsOfAWholeFactorisation) {
  using T = typename TypeParam::element;
  for (const driver& which : drivers<T>()) {
    const auto first = awkward_grid<T>(which, 14, 13);
    const std::int64_t n = first.order();
    // The changes build on each other: third differs from first in row 3 as well, so the step back
    // to first has to list all four rows.
    const auto second = changed(first, {3}), third = changed(second, {0, 90, n - 1});
    // The steps cover a first run without a factor to reuse, one true change, an empty list, a
    // list with duplicates and rows out of range (-1, n, 1 << 30), a listed row that didn't
    // change, and a return to the first values in mixed order.
    const struct {
      const typed_matrix<T>& a;
      rows listed;
    } steps[] = {{first, {5}}, {second, {3}},
                 {second, {}}, {third, {n - 1, 0, -1, 90, n, 0, 1 << 30}},
                 {third, {7}}, {first, {90, 3, 0, n - 1}}};
    // Only d gets lists. The other door factorises everything at each step, and tolerance 0 asks
    // for equal bits.
    for (const auto& [form, leaves] : {std::pair{"", 4}, {"_seq", 1}, {"_nrhs", 2}}) {
      fused_door<T, typename TypeParam::integer> d(first, which, leaves, leaves % 2),
          whole(first, which, leaves);
      for (const auto& step : steps) {
        // More columns each time, so that the buffer with the marks is replaced.
        const std::vector<T> b = random_numbers<T>(leaves == 2 ? n * (&step - steps + 1) : n, 9);
        d.give(step.a), whole.give(step.a);
        d.list_rows(step.listed);
        EXPECT_TRUE(close(d.solution(which.name(form), 23, b), whole.solution(which.name(form), 23, b), 0))
            << which.name(form) << " step " << &step - steps;
      }
    }
  }
}

TEST(ChangedRow, CostsOnlyWhatItReaches) {
  const auto a = typed_matrix<double>::grid(2, 60, 60);
  real_door d(a, real_cholesky);
  const std::int64_t whole = operations_of(d, real_cholesky);
  // A listed row is only a candidate: its values are compared with the stored ones, and equal
  // values cost nothing.
  d.list_rows({0, 1800});
  EXPECT_EQ(operations_of(d, real_cholesky), 0);  // no value differs
  d.give(changed(a, {0}));
  const std::int64_t of_one_row = operations_of(d, real_cholesky);
  EXPECT_GT(of_one_row, 0);
  // Row 0 is the one that differs, though 1800 is still listed, so less than half of the 3600
  // rows' work may be repeated.
  EXPECT_LT(of_one_row, whole / 2);

  // Another road's factor comes without its values.
  d.control[OZR_TEMBRIX_CHANGED_ROWS] = 0;
  // This factorisation by the door replaces the driver's factor, so even an empty list must lead
  // to a whole factorisation afterwards.
  ASSERT_EQ(d.call(OZR_TEMBRIX_FACTORISE), 0);
  d.list_rows({});
  EXPECT_EQ(operations_of(d, real_cholesky), whole);

  // Values are stored whatever else the position holds.
  d.control[OZR_TEMBRIX_CHANGED_ROWS] = 2;
  d.give(a);
  EXPECT_EQ(operations_of(d, real_cholesky), whole);
  // No value has changed since the run before, which therefore must have stored them although it
  // worked without a list.
  d.list_rows({0});
  EXPECT_EQ(operations_of(d, real_cholesky), 0);
}

TEST(ChangedRow, NoneAtAllWritesOnlyTheFlag) {
  real_door d(typed_matrix<double>::grid(11, 4, 3), real_lu);
  ASSERT_EQ(d.run(real_lu.name(), 12), 0);
  // Cleared to see that the empty run sets it again, while the error keeps the caller's mark and
  // the phase remains 12 instead of 22.
  d.record().fused_flag = 0;
  d.list_rows({});
  EXPECT_EQ(d.run(real_lu.name(), 22), d.unwritten);
  EXPECT_EQ(d.record().fused_flag, 1);
  EXPECT_EQ(d.record().current_phase, 12);
}

// The hub of a star is eliminated last, but its size decides which pivots of the other rows are too small.
TEST(ChangedRow, MovesTheThresholdsOfItsNeighbours) {
  const ozr_core::tuned_answer narrow("widest panel", 1);
  // Rows 0 to 38 touch only themselves and the hub, row 39. Row 7 has the tiny pivot of 1e-14,
  // which is replaced while the hub is 1 or -2 and kept while it is 1e5 or 1e6.
  typed_matrix<double> a(-2, 40);
  for (int i = 0; i < 39; ++i) {
    a.set(i, i, i == 7 ? 1e-14 : 1);
    a.set(i, 39, 1);
  }
  const std::vector<double> b(40, 1);
  door<double, std::int64_t> listed(a), whole(a);
  listed.control[OZR_TEMBRIX_CHANGED_ROWS] = 1;
  // The list starts with its length, so this is one row, 39.
  listed.perm = {1, 39, 0};
  for (bool first = true; const auto& [hub, replaced] : {std::pair{1., 1}, {1e5, 0}, {1e6, 0}, {-2., 1}}) {
    a.set(39, 39, hub);
    for (auto* d : {&listed, &whole}) {
      d->give(a);
      ASSERT_EQ(d->call(first ? OZR_TEMBRIX_ANALYSE_FACTORISE : OZR_TEMBRIX_FACTORISE), 0);
      EXPECT_EQ(d->control[OZR_TEMBRIX_REPLACED_PIVOTS], replaced) << hub;
      // The solves of both doors run with 1 in this position. Without putting the old value back,
      // the door called whole would factorise by a list, too, and the comparison would prove
      // nothing.
      const auto position = std::exchange(d->control[OZR_TEMBRIX_CHANGED_ROWS], 1);
      d->solve(b, OZR_TEMBRIX_FORWARD);
      // The backward stage is left out, so x still shows the forward and diagonal parts of the
      // factor.
      d->solve(d->x, OZR_TEMBRIX_DIAGONAL);
      d->control[OZR_TEMBRIX_CHANGED_ROWS] = position;
    }
    first = false;
    EXPECT_TRUE(close(listed.x, whole.x, 0)) << hub;
  }
}

TEST(ChangedRow, AddsItsReplacedPivotsInADriverAndCountsAllAtTheDoor) {
  typed_matrix<double> a(-2, 30);
  // Two zeros, ten times -1 and eighteen times 1.
  for (int i = 0; i < 30; ++i) a.set(i, i, i < 2 ? 0 : i < 12 ? -1 : 1);
  // Starts with a single point, because matching has to be off before the real matrix is analysed.
  real_door d(typed_matrix<double>::grid(-2, 1, 1), real_indefinite);
  d.control[OZR_TEMBRIX_MATCHING] = 0;
  d.give(a);
  ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE), 0);
  // The driver adds to what it finds: 10 and the two zeros make 12.
  d.control[OZR_TEMBRIX_REPLACED_PIVOTS] = 10;
  ASSERT_EQ(d.run(real_indefinite.name(), 22), 0);
  EXPECT_EQ(d.control[OZR_TEMBRIX_REPLACED_PIVOTS], 12);

  d.a[29] = -1;
  // The last pivot is now -1, which makes 11 negative ones; 17 remain positive and the two
  // replaced zeros count with them, 19 in all. The 77s must vanish even with an empty list, as the
  // door reports on the whole factor and not on the part made anew.
  for (const rows& listed : {rows{29}, rows{}}) {
    d.list_rows(listed);
    d.control[OZR_TEMBRIX_REPLACED_PIVOTS] = d.control[OZR_TEMBRIX_NEGATIVE_PIVOTS] = 77;
    ASSERT_EQ(d.call(OZR_TEMBRIX_FACTORISE), 0);
    EXPECT_EQ(d.control[OZR_TEMBRIX_REPLACED_PIVOTS], 2);
    EXPECT_EQ(d.control[OZR_TEMBRIX_POSITIVE_PIVOTS], 19);
    EXPECT_EQ(d.control[OZR_TEMBRIX_NEGATIVE_PIVOTS], 11);
  }
}

TYPED_TEST(ChangedRows, KeepTheContractOfTheDoor) {
  using T = typename TypeParam::element;
  for (const driver& which : drivers<T>()) {
    SCOPED_TRACE(which.name());
    const auto first = awkward_grid<T>(which, 9, 9), second = changed(first, {4, 60});
    fused_door<T, typename TypeParam::integer> d(first, which, 1, which.op % 2, 2);
    // The pattern is taken away after each change of values, so these calls must manage with what
    // the analysis kept.
    const auto give = [&](const typed_matrix<T>& a) {
      d.give(a);
      d.ia = d.ja = {};
    };
    d.list_rows({4, 60});
    // Factor 2 moves on to the changed values while factor 1 keeps those of first, which the solve
    // further down depends on.
    for (const auto& [number, a, columns] : {std::tuple{1, &first, 1}, {2, &first, 2}, {2, &second, 1}}) {
      d.factor_number = number;
      give(*a);
      EXPECT_TRUE(d.solves(*a, columns, OZR_TEMBRIX_FACTORISE_SOLVE, 200));
      EXPECT_EQ(d.control[OZR_TEMBRIX_STEPS_MADE], 0);
    }

    // A solve needs neither values nor list, and keeps to the pivots of the factor.
    d.factor_number = 1;
    d.a = {}, d.perm = {};
    d.control[OZR_TEMBRIX_PIVOTING] = tembrix::plain_pivots(which.pivoting);
    // All five steps are made although a is empty, so refinement must use the values kept with the
    // factor.
    d.control[OZR_TEMBRIX_REFINEMENT_STEPS] = 5;
    EXPECT_TRUE(d.solves(first, 3, OZR_TEMBRIX_SOLVE, 200));
    EXPECT_EQ(d.control[OZR_TEMBRIX_STEPS_MADE], 5);

    const std::vector<T> whole = d.x;
    // Each stage now reads and writes b itself, so after the backward stage b holds the solution.
    d.control[OZR_TEMBRIX_OVERWRITE_B] = 1;
    for (const int stage : {OZR_TEMBRIX_FORWARD, OZR_TEMBRIX_DIAGONAL, OZR_TEMBRIX_BACKWARD}) {
      d.control[OZR_TEMBRIX_CHANGED_ROWS] = stage == OZR_TEMBRIX_FORWARD;  // it says nothing about solves
      EXPECT_EQ(d.solve(d.b, stage), 0);
    }
    d.control[OZR_TEMBRIX_CHANGED_ROWS] = 1;
    // Not compared bit by bit, since the solution in whole was refined and the staged one wasn't.
    EXPECT_TRUE(close(d.b, whole, accurate));
  }
}

TEST(ChangedRow, IsNotAllThatTheDoorLooksAt) {
  const auto a = typed_matrix<double>::grid(-2, 8, 8), other = changed(a, {1});
  real_door d(a, real_indefinite);
  d.list_rows({});
  ASSERT_EQ(d.call(OZR_TEMBRIX_FACTORISE), 0);

  // Another rule for the pivots makes another factor.
  d.control[OZR_TEMBRIX_PIVOTING] = 1;
  // The values are the same and the list is empty, yet the factor for the old rule must not be
  // reused.
  EXPECT_TRUE(d.solves(a, 1, OZR_TEMBRIX_FACTORISE_SOLVE));
  EXPECT_EQ(d.control[OZR_TEMBRIX_STEPS_MADE], 0);

  // A row that the list leaves out counts all the same.
  d.give(other);
  d.list_rows({2});
  EXPECT_TRUE(d.solves(other, 1, OZR_TEMBRIX_FACTORISE_SOLVE));
  EXPECT_EQ(d.control[OZR_TEMBRIX_STEPS_MADE], 0);

  // The last value isn't in the listed row 2, and the test for NaN must find it nevertheless. The
  // failed call then leaves no factor to solve with.
  d.a.back() = not_a_number<double>();
  d.control[OZR_TEMBRIX_NAN_TEST] = 2;
  EXPECT_EQ(d.call(OZR_TEMBRIX_FACTORISE), OZR_TEMBRIX_NOT_A_NUMBER);
  EXPECT_EQ(d.solve(d.b), OZR_TEMBRIX_WRONG_CALL);
}

TEST(ChangedRow, MayCostTheDoorItsFactor) {
  const auto a = typed_matrix<double>::grid(2, 8, 8);
  auto indefinite = a;
  indefinite.set(9, 9, -3);
  real_door d(a, real_cholesky);
  d.list_rows({9});
  ASSERT_EQ(d.call(OZR_TEMBRIX_FACTORISE), 0);
  d.give(indefinite);
  // The old factor is gone after this failure, so a solve is a wrong call until a factorisation
  // succeeds again.
  EXPECT_EQ(d.call(OZR_TEMBRIX_FACTORISE), OZR_TEMBRIX_SINGULAR);
  EXPECT_EQ(d.solve(std::vector<double>(64)), OZR_TEMBRIX_WRONG_CALL);
  d.give(a);
  EXPECT_TRUE(d.solves(a, 1, OZR_TEMBRIX_FACTORISE_SOLVE));
  EXPECT_EQ(d.control[OZR_TEMBRIX_STEPS_MADE], 0);
}

TEST(ChangedRow, SurvivesEachRefusedAllocationAtTheDoor) {
  const auto a = typed_matrix<double>::grid(11, 5, 4);
  auto changed = a;
  changed.set(7, 7, 9);
  const std::vector<double> x = random_numbers<double>(2 * a.order(), 1);
  const budget_scope alone(1);
  for_each_refused_allocation([&] {
    door<double, std::int32_t> d(a);
    d.control[OZR_TEMBRIX_MATCHING] = d.control[OZR_TEMBRIX_CHANGED_ROWS] = 1;
    d.control[OZR_TEMBRIX_REFINEMENT_STEPS] = 1;
    // A length of zero: no row is announced, so the change of row 7 below has to be found without
    // help from the list.
    d.perm = {0};
    const auto solve = [&](const auto& given) {
      d.give(given);
      // Whether a handle exists tells if the analysis survived the refusal. If it did, the second
      // try starts at the factorisation.
      return d.solve(given.times(x),
                     d.handle[0] ? OZR_TEMBRIX_FACTORISE_SOLVE : OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE);
    };
    const auto solve_at_last = [&](const auto& given) {
      if (const int error = solve(given)) {
        EXPECT_EQ(error, OZR_TEMBRIX_NO_MEMORY);
        // The two handles are made together or not at all; one alone would be a half-made state
        // after a failure.
        EXPECT_EQ(d.handle[0] != nullptr, d.handle[1] != nullptr);
        EXPECT_EQ(solve(given), 0);
      }
      EXPECT_TRUE(close(d.x, x, accurate));
    };
    solve_at_last(a);
    solve_at_last(changed);
  });
}

}  // namespace
}  // namespace ozr::test
