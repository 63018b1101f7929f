// What else works with the factor of a handle: the plain solve, the refinement, and the factor record.
#include "src/tembrix/sweeps.h"
#include "tests/tembrix_fused/fused.h"

namespace ozr::test {
namespace {

using real_door = fused_door<double, std::int64_t>;

template <class Build>
struct FusedFactor : watched_memory {};
TYPED_TEST_SUITE(FusedFactor, double_builds);

TYPED_TEST(FusedFactor, SolvesAsTheControlArraySays) {
  using T = typename TypeParam::element;
  for (const driver& which : drivers<T>()) {
    // The operation is set through the control array below, so one factor made by the plain driver
    // serves for the four values.
    if (which.op != 0) continue;
    const auto a = awkward_grid<T>(which, 8, 7);
    const std::vector<T> x = random_numbers<T>(5 * a.order(), 3);
    fused_door<T, typename TypeParam::integer> d(a, which, 2);
    ASSERT_EQ(d.run(which.name(), 22), 0);
    for (const int op : {0, 1, 2, 3}) {
      d.control[OZR_TEMBRIX_OPERATION] = op;
      // Operation 3 is expected to solve as operation 0 does, hence op % 3 in the product.
      for (const char* name : {"pds_slv_nrhs_par", "pds_slv_nrhs_seq"})
        EXPECT_TRUE(close(d.solution(name, 22, a.times(x, op % 3)), x, accurate)) << which.name() << op;
    }
    EXPECT_EQ(d.record().fused_flag, 0);
  }
}

// One correction makes the solution of any x, but only if product and solve mean the same matrix.
TYPED_TEST(FusedFactor, RefinesAnyStartInOneStep) {
  using T = typename TypeParam::element;
  for (const driver& which : drivers<T>()) {
    if (which.op != 0) continue;
    const auto a = awkward_grid<T>(which, 8, 7);
    // The third case gives zero-based arrays without saying so in the control array, and must
    // still come out right. The entry is set after the factorisation, so it concerns the
    // refinement calls alone.
    for (const auto& [base, says_so, fused_solve] : {std::array{1, 0, 1}, {0, 1, 0}, {0, 0, 1}}) {
      fused_door<T, typename TypeParam::integer> d(a, which, 4, base);
      ASSERT_EQ(d.run(which.name(), 22), 0);
      d.control[OZR_TEMBRIX_ZERO_BASED] = says_so;
      d.control[OZR_TEMBRIX_REFINEMENT_STEPS] = 1;
      d.record().fused_solve = fused_solve;
      for (const auto& [name, columns] : {std::pair{"iter_ref_par", 1},
                                          {"iter_ref_seq", 1},
                                          {"iter_ref_par_nrhs", 2},
                                          {"iter_ref_seq_nrhs", 5}}) {
        for (const int op : {0, 1, 2, 3}) {
          const std::vector<T> x = random_numbers<T>(columns * a.order(), 3);
          d.control[OZR_TEMBRIX_OPERATION] = op;
          d.b = a.times(x, op % 3);
          // Another seed gives a start unrelated to the solution, so the single step has to remove
          // the whole error.
          d.x = random_numbers<T>(x.size(), 4);
          EXPECT_EQ(d.run(name, 0), 0);
          EXPECT_TRUE(close(d.x, x, accurate)) << which.name() << " " << name << op << " base " << base;
        }
        // The flag stays off in one situation: several columns with fused_solve at 0.
        EXPECT_EQ(d.record().fused_flag, columns == 1 || fused_solve == 1);
      }
    }
  }
}

// With the factor of 2 A each step halves the error.
TEST(FusedRefinement, StopsAtItsLimitOrAtASmallResidual) {
  typed_matrix<double> a(11, 1);
  a.set(0, 0, 2);
  real_door d(a, real_lu);
  ASSERT_EQ(d.run(real_lu.name(), 22), 0);
  // The factor still belongs to the matrix 2 while the product now uses 1, so a step adds (b - x)
  // / 2. From 0 with b = 1, x goes through 0.5 and 0.75 to 0.875.
  d.a = {1};
  const struct {
    double b, start;
    int limit, steps;
    // A limit of zero or below makes no step. A start that is already right still takes two steps
    // if the limit allows them, and b = 0 runs to its limit. From 0, thirty halvings leave an
    // error of 2^-30, where the refinement stops.
    double x;
  } cases[] = {{1, 0, 0, 0, 0}, {1, 0, -1, 0, 0}, {1, 0, 3, 3, 0.875},
               {1, 1, 1, 1, 1}, {1, 1, 50, 2, 1}, {1, 0, 50, 30, 1 - 0x1p-30},
               {0, 0, 7, 7, 0}};
  for (const auto& c : cases) {
    d.b = {c.b}, d.x = {c.start};
    d.control[OZR_TEMBRIX_REFINEMENT_STEPS] = c.limit;
    // A value that no case expects, so a count left unwritten would show.
    d.control[OZR_TEMBRIX_STEPS_MADE] = 99;
    EXPECT_EQ(d.run("iter_ref_par", 0), 0);
    EXPECT_EQ(d.control[OZR_TEMBRIX_STEPS_MADE], c.steps) << &c - cases;
    EXPECT_EQ(d.x[0], c.x) << &c - cases;
  }

  // One norm for all columns: the large one is right from the start.
  d.b = {0x1p20, 1}, d.x = {0x1p20, 0};
  d.control[OZR_TEMBRIX_REFINEMENT_STEPS] = 50;
  EXPECT_EQ(d.run("iter_ref_par_nrhs", 0), 0);
  EXPECT_EQ(d.control[OZR_TEMBRIX_STEPS_MADE], 10);

  // The first request is the buffer's, then comes one for each correction.
  for (const auto& [request, steps, x] : {std::tuple{1, 0, 0.}, {2, 0, 0.}, {3, 2, 0.75}}) {
    d.b.assign(3, 1), d.x.assign(3, 0);
    const ozr_core::thread_refusal refusal(request);
    // The limit of 50 is still set, so it is the refusal that ends the refinement. x and the count
    // must agree: two halvings from 0 give 0.75.
    EXPECT_EQ(d.run("iter_ref_seq_nrhs", 0), -2);
    EXPECT_EQ(d.control[OZR_TEMBRIX_STEPS_MADE], steps) << request;
    EXPECT_EQ(d.x, std::vector(3, x)) << request;
  }
}

TEST(FactorRecord, NamesTheFactorThatADriverMade) {
  const auto a = typed_matrix<double>::grid(2, 7, 6);
  const std::vector<double> x = random_numbers<double>(a.order(), 2), b = a.times(x);
  real_door d(a, real_cholesky, 1, 1, 3);
  // Room is kept for three factors and the second is made, so the record cannot be right just by
  // naming the first.
  d.factor_number = 2;
  ASSERT_EQ(d.run(real_cholesky.name(), 22), 0);

  const auto& record = *d.slots().factor;
  const auto factor = tembrix::view_of<double>(record).read_only();
  std::vector<double> y(x.size()), expected(x.size()), scratch(x.size());
  // The sweeps work in the order of the factor, so b and the expected x are both brought into it
  // through the record's permutation.
  for (std::int64_t k = 0; k < a.order(); ++k) y[k] = b[record.perm[k]], expected[k] = x[record.perm[k]];
  const tembrix::factor_form form = tembrix::form_of_type(record.matrix_type, 0);
  const tembrix::vectors<double> columns{y.data(), a.order()};
  tembrix::forward(factor, form, false, factor.all(), columns, scratch.data());
  // A Cholesky factor has no separate diagonal, so the two sweeps alone complete the solve, in
  // place in y.
  tembrix::backward(factor, form, false, factor.all(), columns, scratch.data());
  EXPECT_TRUE(close(y, expected, accurate));
}

}  // namespace
}  // namespace ozr::test
