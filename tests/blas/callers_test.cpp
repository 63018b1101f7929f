/*
 * Makes seven threaded calls for eight seeds, first one seed after another and then from eight
 * threads at once, and demands equal results. run_all draws its operands from the seed alone, so
 * both rounds start from the same numbers. The last check asks that each caller still has the
 * thread budget it set.
 */
#include <thread>

#include "tests/blas/entries.h"

namespace {

using namespace ozr::test;

// Each routine on a road that uses several threads.
std::vector<std::vector<double>> run_all(unsigned seed) {
  using E = entries<double>;
  const std::int64_t n = 300, inner = 20000, few = 40;
  const auto a = random_numbers<double>(n * n, seed), b = random_numbers<double>(n * n, seed + 1);
  const auto tall = random_numbers<double>(inner * few, seed + 2);
  std::vector<double> triangle = a;
  // Steps of n + 1 go down the diagonal; trsm then divides by 300 and not by a random number that
  // may be near 0.
  for (std::int64_t i = 0; i < n; ++i) triangle[i * (n + 1)] = static_cast<double>(n);
  // One copy for each call below: result++ takes the next, and an eighth call would need an
  // eighth.
  std::vector<std::vector<double>> results(7, b);
  auto result = results.begin();
  call(E::gemm, 'N', 'T', n, n, n, 1.0, a.data(), n, b.data(), n, 0.5, result++->data(), n);
  call(E::gemm, 'T', 'N', few, few, inner, 1.0, tall.data(), inner, tall.data(), inner, 0.5, result++->data(),
       few);
  call(E::symm, 'L', 'U', n, n, 1.0, a.data(), n, b.data(), n, 0.5, result++->data(), n);
  call(E::syrk, 'L', 'N', n, n, 1.0, a.data(), n, 0.5, result++->data(), n);
  call(E::trmm, 'R', 'U', 'N', 'N', n, n, 1.0, triangle.data(), n, result++->data(), n);
  call(E::trsm, 'L', 'L', 'T', 'N', n, n, 1.0, triangle.data(), n, result++->data(), n);
  call(ozr_blas_dgemv, 'N', inner, few, 1.0, tall.data(), inner, a.data(), 1, 0.5, result++->data(), 1);
  return results;
}

TEST(Callers, EightAtOnceGetWhatEachGetsAlone) {
  constexpr unsigned callers = 8;
  const budget_scope scope(8);
  std::vector<std::vector<std::vector<double>>> alone, together(callers);
  for (unsigned i = 0; i < callers; ++i) alone.push_back(run_all(i));
  std::vector<int> budgets_after(callers);
  {
    // The block ends when all callers are joined, so the checks below read finished results.
    std::vector<std::jthread> threads;
    for (unsigned i = 0; i < callers; ++i) {
      threads.emplace_back([&, i] {
        const budget_scope own_scope(8);
        together[i] = run_all(i);
        budgets_after[i] = ozr_serv_get_max_threads();
      });
    }
  }
  EXPECT_EQ(together, alone);
  EXPECT_EQ(budgets_after, std::vector<int>(callers, 8));
}

}  // namespace
