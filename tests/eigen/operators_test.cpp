// The solvers on an operator of the test's own, which can be large, and can fail.
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "src/eigen/direct_factor.h"
#include "src/eigen/graph_search.h"
#include "src/eigen/interval.h"
#include "src/eigen/krylov_schur.h"

namespace ozr::eigen {
namespace {

// Diagonal, with descending eigenvalues that lie closer together towards 0. Blocks are row-major.
class thinning_operator final : public linear_operator<double> {
 public:
  // The first value is the largest and the last is exactly 0, as (order - 1 + 100) / (order + 99)
  // is 1. With order 50 they run from about 0.12 down to 0.
  explicit thinning_operator(std::int64_t order) : linear_operator(order), values(order) {
    for (std::int64_t i = 0; i < order; ++i) values[i] = 1 - std::cbrt((i + 100.0) / (order + 99.0));
  }

  status apply(const double* x, double* y, std::int64_t columns) override {
    // Products count from 1, so a failing_product of 0 never matches and the operator doesn't
    // fail.
    if (++products == failing_product) return status::unsupported;
    for (std::int64_t i = 0; i < order * columns; ++i) y[i] = values[i / columns] * x[i];
    return status::success;
  }

  std::vector<double> values;
  std::int64_t products = 0, failing_product = 0;
};

TEST(EigenFactors, ShareAnAnalysisAndNothingElse) {
  const auto matrix = [](double value) {
    upper_triangle<double> made;
    EXPECT_EQ(made.gather(1, [=](const auto& add) { add(0, 0, value); }), status::success);
    return made;
  };
  const upper_triangle<double> a = matrix(2), b = matrix(-4);
  direct_factor<double> of_a, of_b;
  // Looks at both factors each time, so that work on one which overwrote the other would show. The
  // solutions are 1 / 2 and 1 / -4.
  const auto expect_solutions = [&] {
    const double one = 1;
    double x = 0;
    EXPECT_TRUE(of_a.solve(&one, &x, 1));
    EXPECT_EQ(x, 0.5);
    EXPECT_TRUE(of_b.solve_unjudged(&one, &x, 1));
    EXPECT_EQ(x, -0.25);
  };
  // The order matters: of_a is factorised first, so that it has an analysis to share, and of_b
  // takes it over before its own factorisation.
  ASSERT_TRUE(of_a.factorise_alike(a.view()) && of_b.share_analysis(of_a) && of_b.factorise_alike(b.view()));
  expect_solutions();
  ASSERT_TRUE(of_b.factorise_anew(b.view()));
  expect_solutions();
  EXPECT_FALSE(of_a.share_analysis(of_b));  // it went by values
}

TEST(EigenGraphs, TellTheirDepthWidthAndCore) {
  struct line {
    std::int64_t vertices;
    std::vector<std::pair<std::int64_t, std::int64_t>> edges;
    graph_search expected;
  };
  // Expected are depth, width and core. The numbers fit a search by levels: the ring has levels of
  // 1, 2 and 2 vertices, so depth 3 and width (1 + 4 + 4) / 5 = 1.8. The triangle, searched from
  // the end of its tail, has 1, 1, 1 and 2, so depth 4 and width 7 / 5 = 1.4. The core fits what
  // is left once vertices with a single neighbour are stripped again and again: nothing of a path,
  // three of the triangle with its tail.
  const line lines[] = {
      {4, {{0, 1}, {1, 2}, {2, 3}}, {4, 1, 0}},                           // a path
      {5, {{0, 1}, {1, 2}, {2, 3}, {3, 4}, {0, 4}}, {3, 1.8, 5}},         // a ring
      {5, {{0, 1}, {1, 2}, {0, 2}, {2, 3}, {3, 4}}, {4, 1.4, 3}},         // a triangle with a tail
      {6, {{0, 1}, {1, 2}, {3, 4}, {4, 5}}, {3, 1, 0}},                   // two paths
      {4, {{0, 1}, {0, 2}, {0, 3}, {1, 2}, {1, 3}, {2, 3}}, {2, 2.5, 4}}  // all joined
  };
  for (const line& each : lines) {
    SCOPED_TRACE(testing::Message() << each.vertices << " vertices, " << each.edges.size() << " edges");
    upper_triangle<double> a;
    const status gathered = a.gather(each.vertices, [&](const auto& add) {
      // Each vertex has its diagonal element, and edges name the smaller vertex first, so they
      // fall into the upper triangle.
      for (std::int64_t i = 0; i < each.vertices; ++i) add(i, i, 2);
      for (const auto& [i, j] : each.edges) add(i, j, -1);
    });
    ASSERT_EQ(gathered, status::success);
    graph_search found;
    ASSERT_TRUE(search_graph({a.view(), {}}, found));
    EXPECT_EQ(found.depth, each.expected.depth);
    EXPECT_DOUBLE_EQ(found.width, each.expected.width);
    EXPECT_EQ(found.core, each.expected.core);
  }
}

// The start vector has little of the one eigenvector here whose value stands just beyond all others.
TEST(EigenEstimation, BoundsTheSpectrumWhereRitzValuesFallShort) {
  thinning_operator op(100'000);
  for (std::int64_t i = 0; i < op.order; ++i) op.values[i] = i / 1e5;
  // The other values end at 0.99999, so this one stands alone above them. The interval has to
  // reach it without going as far as 1.01.
  op.values[3] = 1.001;
  const auto estimated = estimate<double>(op, spectrum_end::largest,
                                          {.target = 20'000, .widening = 1.001, .moments = 16, .vectors = 1});
  ASSERT_TRUE(estimated);
  EXPECT_GE(estimated->wanted.high, 1.001);
  EXPECT_LT(estimated->wanted.high, 1.01);
}

// Without exact counts nothing would make up for an estimate that is off.
TEST(EigenEstimation, FindsAnIntervalWithAboutTheTarget) {
  thinning_operator op(1000);
  for (const spectrum_end end : {spectrum_end::largest, spectrum_end::smallest}) {
    const auto estimated =
        estimate<double>(op, end, {.target = 100, .widening = 1.05, .moments = 256, .vectors = 50});
    ASSERT_TRUE(estimated);
    const auto is_inside = [&](double value) {
      return value >= estimated->wanted.low && value <= estimated->wanted.high;
    };
    // Counted from the operator's own values, so 94 to 106 of them pass.
    EXPECT_NEAR(std::ranges::count_if(op.values, is_inside), 100, 6);
    // The interval also has to include the outermost value at its end, the first for the largest
    // and the last, 0, for the smallest.
    EXPECT_TRUE(is_inside(end == spectrum_end::largest ? op.values.front() : op.values.back()));
  }
}

TEST(EigenProducts, EndASolveWithTheirStatus) {
  double values[2], residuals[2];
  const settings with = {
      .tolerance_exponent = 10, .basis_size = 10, .iteration_limit = 2, .absolute = false, .measures = true};
  // Two passes make 10 and 4 steps, and each measures two residuals. They don't get far.
  for (std::int64_t failing = 1; failing <= 19; ++failing) {
    thinning_operator op(50);
    // Two passes need 10 + 4 products and two residuals each, 18 in all. A failure in one of these
    // must come back as the operator's own status. Product 19 is never reached, so that solve ends
    // at its iteration limit with failed.
    op.failing_product = failing;
    EXPECT_EQ(krylov_schur<double>(op, {spectrum_end::largest, 2, with, values, nullptr, residuals}).done,
              failing <= 18 ? status::unsupported : status::failed)
        << "product " << failing;
  }
  for (const std::int64_t failing : {5, 55}) {  // among the bounds, and among the moments
    thinning_operator op(50);
    op.failing_product = failing;
    EXPECT_FALSE(estimate<double>(op, spectrum_end::largest,
                                  {.target = 5, .widening = 1.1, .moments = 16, .vectors = 2}));
  }
}

TEST(EigenKrylov, GivesPairsThatDontPassToThoseWhoTakeThem) {
  for (const bool gives_best : {false, true}) {
    thinning_operator op(50);
    // No eigenvalue here is negative, so -1 marks a value that wasn't written.
    double values[2] = {-1, -1}, residuals[2];
    const settings with = {
        .tolerance_exponent = 10, .iteration_limit = 1, .absolute = false, .gives_best = gives_best};
    EXPECT_EQ(krylov_schur<double>(op, {spectrum_end::smallest, 2, with, values, nullptr, residuals}).done,
              status::failed);
    // The status is failed either way. Only gives_best decides whether the caller sees the
    // unfinished values.
    EXPECT_EQ(values[0] != -1, gives_best);
  }
}

}  // namespace
}  // namespace ozr::eigen
