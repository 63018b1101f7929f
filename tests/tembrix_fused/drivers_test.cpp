// The fused drivers with whole factorisations.
#include <regex>

#include "src/tembrix/fused/level_walk.h"
#include "tests/tembrix_fused/fused.h"

namespace ozr::test {
namespace {

using real_door = fused_door<double, std::int64_t>;
const std::string forms[] = {"", "_seq", "_nrhs", "_seq_nrhs"};
// The _nrhs forms get three columns, the others the single one they can take.
int columns_of(const std::string& form) { return form.ends_with("nrhs") ? 3 : 1; }

template <class Build>
struct FusedDrivers : watched_memory {};
TYPED_TEST_SUITE(FusedDrivers, double_builds);

TYPED_TEST(FusedDrivers, SolveTwoEquationsByHand) {
  using T = typename TypeParam::element;
  for (const driver& which : drivers<T>()) {
    // Rows (4, 2i) and (c, 5), where c is what the type makes of 2i, else 1. Real matrices have 2 for 2i.
    const T above = is_complex<T> ? make<T>(0, 2) : T(2);
    typed_matrix<T> a(which.type, 2);
    // The order matters: in a symmetric type both positions are one entry, so the later value for
    // (0, 1) replaces the 1, which stays only where the type stores both.
    a.set(0, 0, 4), a.set(1, 1, 5), a.set(1, 0, 1), a.set(0, 1, above);
    const T below = a.rows[1][0];
    // Op 0 solves with the matrix, op 2 with its transpose and the remaining one with the
    // conjugate transpose. For the real LU type the rows are (4, 2) and (1, 5), and x = (1, 2)
    // needs b = (8, 11), or (6, 12) when transposed.
    const T right = which.op == 0 ? above : which.op == 2 ? below : conjugate(below);
    const T left = which.op == 0 ? below : which.op == 2 ? above : conjugate(above);
    for (const std::string& form : forms) {
      fused_door<T, typename TypeParam::integer> d(a, which);
      EXPECT_TRUE(close(d.solution(which.name(form), 13, {4. + 2. * right, left + 10.}), {1, 2}, 1e-15))
          << which.name(form);
    }
  }
}

TYPED_TEST(FusedDrivers, SolveAtOnceLaterAndInStagesWithTheSameBits) {
  using T = typename TypeParam::element;
  for (const driver& which : drivers<T>()) {
    const auto a = awkward_grid<T>(which, 12, 11);
    for (const int leaves : {1, 4}) {
      fused_door<T, typename TypeParam::integer> d(a, which, leaves, leaves % 2, 2);
      d.control[OZR_TEMBRIX_MATCHING] = 0;  // too late to matter
      for (const std::string& form : forms) {
        const std::string name = which.name(form);
        SCOPED_TRACE(name + " with leaves " + std::to_string(leaves));
        // The sequential forms use factor 2 and the others factor 1, so that neither can lean on
        // what the other left.
        d.factor_number = 1 + form.starts_with("_seq");
        const std::vector<T> x = random_numbers<T>(a.order() * columns_of(form), 5), b = a.times(x, which.op);
        const std::vector<T> at_once = d.solution(name, 23, b);
        EXPECT_TRUE(close(at_once, x, accurate));
        // Solves again with the factor that the run before left behind; tolerance 0 asks for the
        // same bits.
        EXPECT_TRUE(close(d.solution(name, 33, b), at_once, 0));

        // This run only factorises, so it must leave x alone even though b is given.
        EXPECT_EQ(d.run(name, 22, b), 0);
        EXPECT_TRUE(d.x_is_untouched());
        // The stages depend on their order, as each goes on from the result that the one before
        // left in x. That b is unchanged afterwards is checked below.
        for (const int stage : {331, 332, 333}) EXPECT_EQ(d.run(name, stage), 0);
        EXPECT_TRUE(close(d.x, at_once, 0));
        EXPECT_EQ(d.b, b);
      }
      // Drivers add to this count instead of setting it, so a zero here speaks for all the runs
      // above.
      EXPECT_EQ(d.control[OZR_TEMBRIX_REPLACED_PIVOTS], 0);
    }
  }
}

TYPED_TEST(FusedDrivers, ShareTheirFactorAndNeverWriteIt) {
  using T = typename TypeParam::element;
  for (const driver& maker : drivers<T>()) {
    SCOPED_TRACE(maker.name());
    const auto a = awkward_grid<T>(maker, 9, 8);
    const std::vector<T> x = random_numbers<T>(a.order(), 6);
    fused_door<T, typename TypeParam::integer> d(a, maker, 2);
    const std::vector<T> first = d.solution(maker.name(), 23, a.times(x, maker.op));
    for (const driver& other : drivers<T>()) {
      // A factor can be shared only between drivers for the same type and kind of factor; they
      // then differ in what they solve, such as the transposed system.
      if (other.type != maker.type || other.kind != maker.kind) continue;
      EXPECT_TRUE(close(d.solution(other.name(), 33, a.times(x, other.op)), x, accurate)) << other.name();
    }
    // Had one of the other solves written to the factor, these bits would differ from the first
    // ones.
    EXPECT_TRUE(close(d.solution(maker.name(), 33, a.times(x, maker.op)), first, 0));

    // The door's threaded solve needs no refinement with it, and the door's factor has the same bits.
    EXPECT_TRUE(d.solves(a, 2, OZR_TEMBRIX_SOLVE, 200));
    EXPECT_EQ(d.control[OZR_TEMBRIX_STEPS_MADE], 0);
    ASSERT_EQ(d.call(OZR_TEMBRIX_FACTORISE), 0);
    EXPECT_TRUE(close(d.solution(maker.name(), 33, a.times(x, maker.op)), first, 0));
  }
}

TYPED_TEST(FusedDrivers, KeepColumnsApart) {
  using T = typename TypeParam::element;
  const driver which = drivers<T>().back();
  const auto a = awkward_grid<T>(which, 10, 9);
  fused_door<T, typename TypeParam::integer> d(a, which, 4);
  std::vector<T> b = random_numbers<T>(3 * a.order(), 2);
  std::vector<T> x = d.solution(which.name("_nrhs"), 23, b);
  // Spoils the second of three columns, entries n to 2n - 1, in the right-hand side and in the
  // expected solution. The first and third must keep their bits.
  for (auto* spoilt : {&b, &x}) std::fill_n(spoilt->begin() + a.order(), a.order(), not_a_number<T>());
  EXPECT_TRUE(close(d.solution(which.name("_nrhs"), 33, b), x, 0));
  // No columns at all are no error.
  EXPECT_EQ(d.run(which.name("_nrhs"), 23, {}), 0);
}

TYPED_TEST(FusedDrivers, ReportEachRefusedAllocationAndGoOn) {
  using T = typename TypeParam::element;
  for (const driver& which : {drivers<T>()[1], drivers<T>().back()}) {
    const auto a = awkward_grid<T>(which, 7, 6);
    for (const std::string form : {"", "_nrhs"}) {
      const std::vector<T> x = random_numbers<T>(a.order() * columns_of(form), 1), b = a.times(x, which.op);
      int failures = 0;
      // Refuses request 1, then request 2 and so on, with a new door each time. If a run makes
      // five requests, the sixth round refuses nothing and ends the loop.
      for (int request = 1, refused = true; refused; ++request) {
        fused_door<T, typename TypeParam::integer> d(a, which, 2);
        {
          const ozr_core::thread_refusal refusal(request);
          const auto error = d.run(which.name(form), 23, b);
          refused = refusal.refused();
          failures += error != 0;
          // A run may get by without what was refused, but then its solution must be right.
          // Otherwise it has to report -2 and leave x as it was.
          EXPECT_TRUE(error == 0 ? bool(close(d.x, x, accurate)) : error == -2 && d.x_is_untouched())
              << request;
        }
        // The refusal has ended with its scope, and the same door must work again, whatever the
        // failed run left in it.
        EXPECT_TRUE(close(d.solution(which.name(form), 23, b), x, accurate)) << request;
      }
      // Guards against a test that passes because no refusal ever led to an error.
      EXPECT_GE(failures, form.empty() ? 4 : 6);
    }
  }
}

TEST(FusedTeams, LeaveNoTraceInTheSolution) {
  using T = std::complex<double>;
  for (const auto& [which, edge] :
       {std::pair{drivers<T>()[2], 32}, {drivers<T>()[8], 32}, {drivers<T>()[4], 100}}) {
    const auto a = awkward_grid<T>(which, edge, edge);
    const std::vector<T> x = random_numbers<T>(a.order(), 4), b = a.times(x, which.op);
    for (const int leaves : edge == 100 ? std::vector{4} : std::vector{1, 2, 4, 8}) {
      SCOPED_TRACE(which.name() + " with leaves " + std::to_string(leaves));
      // The number of leaves is fixed by the request and not by this budget, as the check for 8
      // leaves at a budget of 2 shows.
      const budget_scope of_analysis(2);
      fused_door<T, std::int32_t> d(a, which, leaves);
      ASSERT_EQ(d.record().leaf_count, leaves);
      const std::vector<T> first = d.solution(which.name(), 23, b);
      EXPECT_TRUE(close(first, x, accurate));
      for (const int budget : {1, 3, 8, 100}) {
        // Runs at the outer budget of 2, with the factor made at the budget of the round before.
        // Together with the run below, this shows that neither making nor using a factor depends
        // on the budget.
        EXPECT_TRUE(close(d.solution(which.name(), 33, b), first, 0));
        const budget_scope changed(budget);
        EXPECT_TRUE(close(d.solution(which.name(), 23, b), first, 0)) << budget;
      }
    }
  }
}

// Small and thin trees leave nodes of the map empty.
TEST(FusedTeams, OfAnySizeReachEverySupernode) {
  using matrix = typed_matrix<double>;
  for (const matrix& a : {matrix::grid(11, 15, 14, 1, 1, 2), matrix::grid(11, 1, 1, 1, 30),
                          matrix::grid(11, 3, 1), matrix::grid(11, 90, 1)}) {
    const std::vector<double> x = random_numbers<double>(2 * a.order(), 8);
    const std::vector<double> column(x.begin(), x.begin() + a.order());
    // Eight leaves are walked in four levels of 8, 4, 2 and 1 nodes if there are at least four
    // members. With two or three members, or with 6 or 0 leaves, a single level is left. Two
    // leaves need just one member for their two levels.
    for (const auto& [leaves, members, levels] :
         {std::array{8, 8, 4}, {8, 4, 4}, {2, 1, 2}, {8, 2, 1}, {8, 3, 1}, {6, 6, 1}, {0, 1, 1}}) {
      SCOPED_TRACE(testing::Message() << "order " << a.order() << ", " << leaves << " leaves, " << members);
      real_door d(a, real_lu, leaves == 2 ? 2 : 8);
      // The counts are overwritten after the analysis, which gets combinations that the
      // constructor wasn't asked for. A supernode that the walk misses would spoil the solutions
      // below.
      d.record().leaf_count = leaves;
      d.record().member_vector_count = members;
      EXPECT_EQ(tembrix::level_walk(d.record(), false).levels(), levels);
      EXPECT_TRUE(close(d.solution(real_lu.name(), 23, a.times(column)), column, accurate));
      EXPECT_TRUE(close(d.solution(real_lu.name("_nrhs"), 23, a.times(x)), x, accurate));
    }
  }
}

TEST(FusedErrors, LeaveXAloneWithoutAFactorOrAPhase) {
  const auto a = typed_matrix<double>::grid(-2, 5, 4);
  const std::vector<double> b(a.order(), 1);
  real_door d(a, real_indefinite, 1, 1, 2);
  ASSERT_EQ(d.run(real_indefinite.name(), 22), 0);
  // Only factor 1 exists, so the runs on factor 2 end in -2, and the bk driver refuses factor 1
  // because its pivoting is of another kind. Phases 11 and 334 do nothing and report 0; the sixth
  // case shows that phase 11 made no factor.
  const struct {
    const char* name;
    int number, phase, error;
  } cases[] = {{"pds_sym_indef_diag_fct_slv", 2, 33, -2}, {"pds_sym_indef_diag_fct_slv_nrhs", 2, 331, -2},
               {"pds_sym_indef_bk_fct_slv", 1, 33, -2},   {"pds_slv_nrhs_par", 2, 33, -2},
               {"pds_sym_indef_diag_fct_slv", 2, 11, 0},  {"pds_sym_indef_diag_fct_slv", 2, 33, -2},
               {"pds_sym_indef_diag_fct_slv", 1, 334, 0}};
  for (const auto& c : cases) {
    d.factor_number = c.number;
    EXPECT_EQ(d.run(c.name, c.phase, b), c.error) << &c - cases;
    EXPECT_TRUE(d.x_is_untouched()) << &c - cases;
  }
}

TEST(FusedErrors, NameTheColumnWithoutAPivotUnlessThereIsNoNumber) {
  const auto a = typed_matrix<double>::grid(2, 6, 6);
  const std::vector<double> x = random_numbers<double>(a.order(), 3), b = a.times(x);
  auto wrong = a;
  wrong.set(20, 20, -1);
  real_door d(wrong, real_cholesky, 4);
  // Row 20 counts from zero and the error from one, hence 21. The solve after it finds no factor
  // and gives -2.
  EXPECT_EQ(d.run(real_cholesky.name(), 23, b), 21);
  EXPECT_EQ(d.run(real_cholesky.name(), 33, b), -2);

  d.a.back() = not_a_number<double>();
  // Without the test for NaN the failure looks like a bad pivot and names a column; with the test
  // it has its own code, -13.
  EXPECT_GT(d.run(real_cholesky.name(), 22), 0);
  d.control[OZR_TEMBRIX_NAN_TEST] = 1;
  EXPECT_EQ(d.run(real_cholesky.name(), 22), -13);

  d.give(a);
  // An empty list usually means that there is nothing to do, but after the failures no factor is
  // left, so everything must be made anew.
  d.list_rows({});
  EXPECT_TRUE(close(d.solution(real_cholesky.name(), 23, b), x, accurate));
}

TEST(FusedMessages, ComeInTheirOrderAtLevelOneOnly) {
  const std::string seconds = R"(: \d+\.\d{7} sec \n)";
  // The braces are repeat counts of the regular expression: a blank followed by {11} stands for
  // eleven blanks, not for a number in the text.
  const std::string factor = "Numerical factorization time {11}" + seconds,
                    solve = "Forward and Backward substitution time " + seconds,
                    total = "Total time {29}" + seconds, flops = "Tembrix FLOPS {22}: ";
  const std::string name = real_lu.name(), some = R"([1-9]\d*\n)";
  // The cases run in order on one door. An empty list stays in force once given, so the cases that
  // need a whole factorisation stand before those with the list. With it, phase 22 prints nothing,
  // while phase 23 still prints its lines, with a time and a count of zero.
  const struct {
    std::string name;
    int level, phase;
    bool empty_list;
    std::string text;
  } cases[] = {
      {name, 1, 13, false, factor + solve + total + flops + some},
      {name, 1, 12, false, factor + total + flops + some},
      {name, 1, 33, false, solve + total},
      {name, 1, 331, false, total},
      {name, 2, 23, false, ""},
      {name, 1, 22, true, ""},
      {name, 1, 23, true, R"(.*: 0\.0000000 sec \n)" + solve + total + flops + "0\n"},
      {"pds_slv_nrhs_seq", 1, 0, false, R"(\n\nForward and Backward substitution time : [\d.]+ sec)"},
      {"pds_slv_nrhs_seq", 2, 0, false, ""}};
  real_door d(typed_matrix<double>::grid(11, 4, 4), real_lu);
  for (const auto& c : cases) {
    const ozr_core::captured_output output;
    d.message_level = c.level;
    if (c.empty_list) d.list_rows({});
    d.run(c.name, c.phase, std::vector<double>(16, 1));
    // The whole text has to match, so a missing line, an additional one or another order fails.
    EXPECT_TRUE(std::regex_match(output.text(), std::regex(c.text))) << &c - cases << ": " << output.text();
  }
}

}  // namespace
}  // namespace ozr::test
