/*
 * Checks the Jacobians by central differences, in both precisions, against a quadratic function
 * whose derivatives are known. One variant of the function also logs the variables it is called
 * with, which shows the order and size of the steps and whether a failing call got as far as the
 * function. The status is 1501 for success, 1502 for a refused argument and 1503 for a refused
 * allocation.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "ozr/trs.h"
#include "tests/pdepl/grid_problem.h"
#include "tests/support/failures.h"
#include "tests/support/numbers.h"

namespace ozr::test {
namespace {

// f(j) = the sum of (j + 1 + i) x(i)^2 + j x(i), whose central differences are exact but for rounding.
template <class T>
void squares(int64_t* m, int64_t* n, T* x, T* f) {
  for (int64_t j = 0; j < *m; ++j) {
    f[j] = 0;
    for (int64_t i = 0; i < *n; ++i) f[j] += (j + 1 + i) * x[i] * x[i] + j * x[i];
  }
}

// Appends its variables to a vector, too.
template <class T>
void logged_squares(int64_t* m, int64_t* n, T* x, T* f, void* log) {
  std::copy_n(x, *n, std::back_inserter(*static_cast<std::vector<T>*>(log)));
  squares(m, n, x, f);
}

template <class T>
struct Jacobian : testing::Test {
  static constexpr auto jacobi = for_type<T>(ozr_trs_sjacobi, ozr_trs_djacobi);
  static constexpr auto jacobix = for_type<T>(ozr_trs_sjacobix, ozr_trs_djacobix);
};
using RealTypes = testing::Types<float, double>;
TYPED_TEST_SUITE(Jacobian, RealTypes);

TYPED_TEST(Jacobian, IsTheDerivativeForSmallAndLargeVariables) {
  using T = TypeParam;
  const int64_t m = 3;
  const T eps = 0.01;
  for (const std::vector<T>& start : {std::vector<T>{-0.0, 1e-20, 0.3, -0.7}, {3e12, -5e12}}) {
    const int64_t n = start.size();
    // One number more than the m * n results starts as NaN. The expected values are a copy, so a
    // write past the end shows as a difference.
    std::vector<T> x = start, jacobian(m * n + 1, not_a_number<T>()), expected = jacobian;
    for (int64_t i = 0; i < n; ++i)
      for (int64_t j = 0; j < m; ++j) expected[j + m * i] = 2 * (j + 1 + i) * x[i] + j;
    EXPECT_EQ(this->jacobi(squares<T>, &n, &m, jacobian.data(), x.data(), &eps), 1501);
    EXPECT_TRUE(close(jacobian, expected, tolerance<T>(n, std::abs(start.back()) / eps)));
    // Comparing bytes tells -0.0 from 0.0, so the variables must come back exactly, not just as
    // equal numbers.
    EXPECT_EQ(std::memcmp(x.data(), start.data(), n * sizeof(T)), 0);
  }
}

TYPED_TEST(Jacobian, StepsAreRelativeFromEpsOn) {
  using T = TypeParam;
  const int64_t n = 2, m = 1;
  const T eps = 0.5;
  std::vector<T> x{0.25, -0.5}, jacobian(2), log;
  EXPECT_EQ(this->jacobix(logged_squares<T>, &n, &m, jacobian.data(), x.data(), &eps, &log), 1501);
  // 0.25 is smaller than eps and moves by eps itself, to 0.75 and -0.25. -0.5 moves by eps times
  // itself, -0.25, so it goes to -0.75 first and then to -0.25.
  EXPECT_EQ(log, (std::vector<T>{0.75, -0.5, -0.25, -0.5, 0.25, -0.75, 0.25, -0.25}));
  // f is x0^2 + 2 x1^2 here: (0.5625 - 0.0625) / 1 = 0.5, and (1.125 - 0.125) / -0.5 = -2.
  EXPECT_EQ(jacobian, (std::vector<T>{0.5, -2}));
}

TYPED_TEST(Jacobian, FailuresComeBeforeAnyWork) {
  using T = TypeParam;
  const int64_t one = 1, zero = 0;
  const T eps = 0.5, no_step = 0, nan = not_a_number<T>();
  T x = 2, jacobian = 7;
  std::vector<T> log;
  const auto f = logged_squares<T>;
  const auto call = this->jacobix;
  for (const int32_t status :
       {call(nullptr, &one, &one, &jacobian, &x, &eps, &log),
        call(f, nullptr, &one, &jacobian, &x, &eps, &log), call(f, &one, nullptr, &jacobian, &x, &eps, &log),
        call(f, &one, &one, nullptr, &x, &eps, &log), call(f, &one, &one, &jacobian, nullptr, &eps, &log),
        call(f, &one, &one, &jacobian, &x, nullptr, &log), call(f, &one, &one, &jacobian, &x, &eps, nullptr),
        call(f, &zero, &one, &jacobian, &x, &eps, &log), call(f, &one, &zero, &jacobian, &x, &eps, &log),
        call(f, &one, &one, &jacobian, &x, &no_step, &log)})
    EXPECT_EQ(status, 1502);
  // Refuses the first and then the second allocation. What the first one got must be freed when
  // the second fails.
  for (const int64_t refused : {1, 2}) {
    const ozr_core::allocation_watch watch(refused);
    EXPECT_EQ(call(f, &one, &one, &jacobian, &x, &eps, &log), 1503);
    EXPECT_EQ(watch.live_blocks(), 0);
  }
  // None of the failures above called the function or wrote a result.
  EXPECT_TRUE(log.empty());
  EXPECT_EQ(jacobian, 7);

  // Unlike 0, a NaN step is accepted. It spoils the result, but the variable still gets its value
  // back.
  EXPECT_EQ(call(f, &one, &one, &jacobian, &x, &nan, &log), 1501);
  EXPECT_TRUE(std::isnan(jacobian));
  EXPECT_EQ(x, 2);
}

}  // namespace
}  // namespace ozr::test
