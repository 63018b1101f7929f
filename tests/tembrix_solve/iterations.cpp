// The products, CGS, and refinement through the front door.
#include <gtest/gtest.h>

#include "platform/core/test_hooks.h"
#include "tests/support/door.h"
#include "tests/tembrix_solve/system.h"

namespace ozr::test {
namespace {

// Tests the matrix products, the conjugate gradient squared (CGS) iteration and iterative
// refinement against reference products of the same matrices. For complex numbers one driver runs
// the whole iteration, with a factor of a nearby matrix as preconditioner; for real numbers the
// test performs the products itself between the calls of the single steps. The failure tests
// change one setting at a time or feed the steps hand-made scalars. Refinement goes through the
// normal solver call and is judged by the residual.
template <class Build>
struct Iterations : testing::Test {};
TYPED_TEST_SUITE(Iterations, all_builds);

TYPED_TEST(Iterations, ProductsOfEveryTypeOperationAndLayout) {
  using T = typename TypeParam::element;
  using Int = typename TypeParam::integer;
  for (const int type : matrix_types<T>()) {
    const auto a = typed_matrix<T>::grid(type, 4, 3, 1, 2, 4);
    for (const auto& [block, by_rows] : {std::pair{1, 1}, {2, 0}, {2, 1}}) {
      door<T, Int> arrays(a, 1, block);
      // Only the values are taken from the second door. The indices stay those of the first, so
      // the layout inside the blocks is all that changes.
      if (block > 1 && by_rows) arrays.a = door<T, Int>(a, 0, block).a;
      const auto indices = std::pair(arrays.ia, arrays.ja);
      for (const int op : {0, 1, 2}) {
        for (const auto& [columns, as_several] : {std::pair{1, 0}, {1, 1}, {3, 0}}) {
          const std::vector<T> x = random_numbers<T>(a.order() * columns, 1);
          // The result starts as not-a-number, so a product that adds to y, or skips part of it,
          // cannot pass.
          std::vector<T> y(x.size(), not_a_number<T>());
          call_with<Int>(names<T, Int>.product, op, arrays.n, columns, type, by_rows,
                         std::vector<Int>{0, 0, as_several}, arrays.ia, arrays.ja, arrays.a, x, y, nullptr,
                         block);
          EXPECT_TRUE(close(y, a.times(x, op_of_control(op)), tolerance<T>(12, 20)))
              << "type " << type << " block " << block << " by rows " << by_rows << " op " << op
              << " columns " << columns;
          // The caller's index arrays must come back unchanged from each product.
          EXPECT_EQ(std::pair(arrays.ia, arrays.ja), indices);
        }
      }
    }
  }
}

// The factor is that of a matrix close to the one solved for. The second of three columns is zero.
template <class R, class Int>
struct cgs_run {
  using T = std::complex<R>;
  callers_system<T, Int> system{{factor_kind::lu}, 1, 2, 1, 3};
  std::int64_t n = system.s.order();
  std::vector<T> solution = random_numbers<T>(3 * n, 1), x, shadow;
  solver_words words = system.words;
  std::vector<double> reals = std::vector<double>(13);
  // The length is in reals: two for a complex number, times three right-hand sides, times the
  // places for each. It has to match exactly, as one real more is already refused.
  std::int64_t work_length = 2 * 3 * (5 * n + 9 + 2);
  Int status = 99, iterations = 0;

  cgs_run() {
    words.solve_op = system.words.solve_op = 2;
    words.divergence_bound = 1000;
    // With both set to 50, stagnation cannot end a run before the iteration limit is reached.
    words.iteration_limit = words.stagnation_start = 50;
    reals[12] = 100 * std::numeric_limits<R>::epsilon();
    // A column of zeros has nothing to iterate on and must not disturb the other two.
    std::fill_n(&solution[n], n, T(0));
  }

  void run() {
    typed_matrix<T> a(13, n);
    // The diagonal is shifted slightly from the matrix that was factorised, so the preconditioner
    // is good but not exact and real iterations are needed.
    system.given.for_each(
        [&](auto i, auto j, T value) { a.set(i, j, i == j ? value + T(0.002, 0.001) : value); });
    const door<T, Int> arrays(a);
    // The right-hand side comes from the shifted matrix and is solved with the factor of the
    // unshifted one. The result serves as both the first guess and the shadow.
    shadow = x = system.solution(a.times(solution, 1));
    // The workspace is filled with not-a-number, so a value read before it is written spoils the
    // result.
    fenced<R> work(std::vector<R>(work_length, not_a_number<R>()), fence::behind);
    std::vector<T> scatter_work(n);
    const auto& s = system.s;
    call_with<Int>(names<T, Int>.cgs, n, 3, arrays.a, arrays.ia, arrays.ja, shadow, x, system.perm, nullptr,
                   s.first_column, s.row_index_start, s.row_indices, s.lower_pointer, system.lower,
                   s.upper_pointer, system.upper, s.column_supernode, system.row_pivots, system.col_pivots,
                   &status, &words, reals, nullptr, work, work_length, &iterations, 1, scatter_work,
                   system.match, system.scaling, system.map, nullptr, nullptr, nullptr);
  }
};

TYPED_TEST(Iterations, CgsConverges) {
  using T = typename TypeParam::element;
  using Int = typename TypeParam::integer;
  if constexpr (is_complex<T>) {
    cgs_run<real_of<T>, Int> cgs;
    cgs.run();
    EXPECT_EQ(std::tuple(cgs.status, cgs.words.iteration_failed, cgs.words.error_flag), std::tuple(0, 0, 0));
    EXPECT_GT(cgs.iterations, 1);
    EXPECT_TRUE(close(cgs.x, cgs.solution, tolerance<T>(10, 1000)));
    EXPECT_EQ(cgs.shadow, cgs.x);
  } else {
    // The real driver is the core's. Without a preconditioner three steps solve a system of order 3.
    const auto apply = [](const std::vector<T>& v) {
      return std::vector<T>{4 * v[0] + v[1], 3 * v[1] - v[2], v[0] + 2 * v[2]};
    };
    // As x starts at zero, the first residual is the right-hand side itself, {6, 3, 7}.
    std::vector<T> r = apply({1, 2, 3}), shadow = r, x(3), q(3, not_a_number<T>()), p = q, v = q, scalars(7);
    Int status = 99, iteration = 99;
    const auto step = [&](routine function) {
      call_with<Int>(function, 1, 3, r, x, q, p, v, shadow, &status, &iteration, scalars);
    };
    step(names<T, Int>.cgs_i);
    // The first step leaves a direction in p, and its product goes into v. The second step updates
    // x and leaves in v the vector whose product has to be taken off the residual. Swapping the
    // two products breaks the iteration.
    while (iteration < 3 && status == 0) {
      step(names<T, Int>.cgs_a);
      v = apply(p);
      step(names<T, Int>.cgs_b);
      std::ranges::transform(r, apply(v), r.begin(), std::minus());
    }
    EXPECT_EQ(status, 0);
    EXPECT_TRUE(close(x, {1, 2, 3}, tolerance<T>(10, 10)));
  }
}

TEST(Iterations, CgsTellsWhyItStopped) {
  using run = cgs_run<double, std::int32_t>;
  // Each case changes one thing in a run that would converge. Every one must set iteration_failed,
  // even the last, where the status stays 0 and only the error flag tells of the failed solve.
  // With entries of 1e-170 the products are near 1e-340, below the smallest double, and the run
  // lasts until stagnation is checked at 50.
  const struct {
    void (*change)(run&);
    int status, error_flag, iterations;
  } cases[] = {{[](run& c) { ++c.work_length; }, -4, -2, 0},
               {[](run& c) { c.words.divergence_bound = 0; }, -1, 0, 1},
               {[](run& c) { c.words.stagnation_start = 1; }, -2, 0, 1},
               {[](run& c) { c.words.iteration_limit = 2; }, -3, 0, 2},
               // The scalar products are 0.
               {[](run& c) { std::ranges::fill(c.solution, 1e-170); }, -2, 0, 50},
               {[](run& c) { c.words.matrix_type = 15; }, 0, -3, 1}};  // the solve knows no such type
  for (const auto& c : cases) {
    run cgs;
    c.change(cgs);
    cgs.run();
    EXPECT_EQ(std::tuple(cgs.status, cgs.words.error_flag, cgs.iterations, cgs.words.iteration_failed),
              std::tuple(c.status, c.error_flag, c.iterations, 1))
        << &c - cases;
  }

  // r and v of two rows, the rho of the iteration before, and how many there were. The shadow is (1, -1).
  const struct {
    // The shadow turns r = {1, 0} into rho = 1 and r = {1, 1} into 0. Status 1 answers a tiny old
    // rho, 2 a tiny new one and 3 a tiny product with v. Status 4 answers a tiny step length, such
    // as 1 / 1e11. A residual that is already zero is no breakdown.
    double r[2], old_rho, v;
    int iterations, status;
  } breakdowns[] = {{{1, 0}, 1e-16, 1, 1, 1}, {{1e-46, 0}, 1, 1, 1, 2}, {{1, 0}, 1, 1e-16, 1, 3},
                    {{1, 0}, 1, 1e11, 1, 4},  {{1, 1}, 1, 1, 0, 4},     {{0, 0}, 0, 0, 1, 0}};
  for (const auto& c : breakdowns) {
    std::vector<double> r(c.r, c.r + 2), x(2), q(2), p(2), v{c.v, 0}, scalars{0, c.old_rho, 0, 0, 0, 0, 0};
    std::int64_t status = 0, iteration = c.iterations;
    for (const routine step : {names<double, std::int64_t>.cgs_a, names<double, std::int64_t>.cgs_b}) {
      // A breakdown found by the first step must keep the second from running, so x stays 0.
      if (status == 0)
        call_with<std::int64_t>(step, 1, 2, r, x, q, p, v, std::vector<double>{1, -1}, &status, &iteration,
                                scalars);
    }
    EXPECT_EQ(status, c.status);
    EXPECT_EQ(x[0], 0);
  }
}

// Pivots are chosen inside a supernode, so a diagonal this weak lets the entries of the factor grow.
TEST(Iterations, RefinementLowersTheErrorOfASinglePrecisionSolve) {
  auto a = typed_matrix<float>::grid(11, 40, 30);
  for (std::int64_t i = 0; i < a.order(); ++i) a.rows[i][i] /= 3;
  door<float, std::int32_t> d(a);
  const std::vector<float> b = random_numbers<float>(a.order(), 1);
  const auto residual_after = [&](int steps) {
    d.control[OZR_TEMBRIX_REFINEMENT_STEPS] = steps;
    // Each call analyses and factorises afresh, so the two measurements below do not depend on
    // their order.
    EXPECT_EQ(d.solve(b, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0);
    EXPECT_EQ(d.control[OZR_TEMBRIX_STEPS_MADE], steps);
    // The residual is summed in double precision; in single precision its own rounding would hide
    // the gain.
    std::vector<double> rest(b.begin(), b.end());
    a.for_each(0, [&](auto i, auto j, double value) { rest[i] -= value * d.x[j]; });
    return std::sqrt(std::inner_product(rest.begin(), rest.end(), rest.begin(), 0.0));
  };
  EXPECT_LT(residual_after(2), residual_after(0) / 2);
}

}  // namespace
}  // namespace ozr::test
