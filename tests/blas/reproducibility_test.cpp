/*
 * Each test computes something twice and wants the two results equal to the last bit, with
 * tuned_answer giving the answer for the reproducibility mode. The first runs six matrix calls
 * (two gemm, then syrk, symm, trmm and trsm) with a budget of one thread, keeps those results as
 * the reference and repeats the calls with every entry of budgets. The second compares gemv of
 * ozr::blas with the same call made straight to ozr::core. Inputs come from random_numbers with
 * fixed seeds, so both sides work on the same data.
 */
#include "common/core/blas.h"
#include "platform/core/test_hooks.h"
#include "src/blas/drivers.h"
#include "tests/blas/entries.h"

namespace {

using namespace ozr::test;

template <class T>
class Reproducibility : public testing::Test {};
TYPED_TEST_SUITE(Reproducibility, all_types);

// In the strict mode the last bit is the same for every number of threads.
TYPED_TEST(Reproducibility, ResultsDontDependOnTheBudget) {
  using T = TypeParam;
  using E = entries<T>;
  const ozr_core::tuned_answer strict("reproducibility mode", 0x10001);
  for (const std::int64_t n : {100, 217}) {
    for (const std::int64_t k : {61, 600}) {
      const std::int64_t order = k;
      // The first gemm reads a as n by k and the second as k by n, which works because both shapes
      // hold k * n numbers.
      const auto a = random_numbers<T>(k * n, 1), b = random_numbers<T>(k * n, 2);
      std::vector<T> triangle = random_numbers<T>(order * order, 3);
      // Index i * (order + 1) is element (i, i). The added order makes the diagonal heavy, so that
      // the solve in trsm doesn't let its numbers grow from row to row.
      for (std::int64_t i = 0; i < order; ++i) triangle[i * (order + 1)] += T(order);
      const auto run = [&](int budget) {
        const budget_scope scope(budget);
        // All six have room for the largest result, order by n or n by order. Smaller ones, such
        // as the single column of the second gemm, leave the rest at 1 on both sides of the
        // comparison.
        std::vector<std::vector<T>> results(6, std::vector<T>(std::max(n, order) * n, T(1)));
        auto result = results.begin();
        call(E::gemm, 'N', 'N', n, n, k, T(2), a.data(), n, b.data(), k, T(3), result++->data(), n);
        call(E::gemm, 'T', 'N', n, 1, k, T(2), a.data(), k, b.data(), k, T(3), result++->data(), n);
        call(E::syrk, 'L', 'N', n, k, T(2), a.data(), n, T(3), result++->data(), n);
        call(E::symm, 'L', 'L', order, n, T(2), triangle.data(), order, b.data(), order, T(3),
             result++->data(), order);
        call(E::trmm, 'R', 'U', 'N', 'N', n, order, T(2), triangle.data(), order, result++->data(), n);
        call(E::trsm, 'L', 'U', 'N', 'N', order, n, T(2), triangle.data(), order, result++->data(), order);
        return results;
      };
      const auto expected = run(1);
      for (const int budget : budgets) {
        const auto results = run(budget);
        for (std::size_t i = 0; i < results.size(); ++i) {
          EXPECT_TRUE(close(results[i], expected[i], 0))
              << "routine " << i << ", order " << n << ", budget " << budget;
        }
      }
    }
  }
}

// The number of their threads follows the machine, not the budget.
TYPED_TEST(Reproducibility, MatrixVectorProductsTakeOneThread) {
  using T = TypeParam;
  const ozr_core::tuned_answer strict("reproducibility mode", 0x10001);
  constexpr std::int64_t m = 501, n = 499;
  const auto a = random_numbers<T>(m * n, 1), x = random_numbers<T>(m, 2);
  for (const auto trans : {ozr::transpose::no, ozr::transpose::yes}) {
    // Both vectors have m elements, enough for either direction: the plain product writes 501 of
    // them, the transposed one 499, and the last two then keep their 1.
    std::vector<T> y(m, T(1)), alone = y;
    ozr::blas::gemv(trans, m, n, T(2), a.data(), m, x.data(), 1, T(3), y.data(), 1);
    ozr::core::gemv(trans, m, n, T(2), a.data(), m, x.data(), 1, T(3), alone.data(), 1);
    EXPECT_TRUE(close(y, alone, 0));
  }
}

}  // namespace
