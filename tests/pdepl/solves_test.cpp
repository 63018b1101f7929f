// Whole solves, against the equations.
#include <algorithm>
#include <cstring>
#include <numeric>

#include "ozr/lapack.h"
#include "tests/pdepl/equations.h"

namespace ozr::test {
namespace {

template <class T>
struct Solves : watched_memory {};
using RealTypes = testing::Types<float, double>;
TYPED_TEST_SUITE(Solves, RealTypes);
using Nonuniform = watched_memory;

// Periods must be even where they are transformed.
extent direction(int64_t n, const std::string& ends, int64_t extension) {
  // The period is n + extension, and n grows by one where that is odd: 53 becomes 54 without
  // extension, while 9 stays with extension 1, as its period is 10.
  return {ends == "pp" ? n + (n + extension) % 2 : n, ends};
}

// An extended line with "dd" has n + 2 intervals, the most that any ends need; the others leave
// the rest unused.
std::vector<float> uneven_steps(int64_t n) {
  std::vector<float> inverse_steps = random_numbers<float>(n + 2, 5);
  for (float& value : inverse_steps) value = 1.5f + value;
  return inverse_steps;
}

// Takes away the constant that a singular problem leaves open, so that two of its solutions can be
// compared.
std::vector<double> without_mean(std::vector<double> values) {
  const double mean = std::reduce(values.begin(), values.end()) / values.size();
  for (double& value : values) value -= mean;
  return values;
}

// Both arguments are copies because LAPACK works in place: the factors replace a, and the solution
// replaces b.
std::vector<double> dense_solve(matrix<double> a, std::vector<double> b) {
  std::vector<int64_t> pivots(a.rows);
  const int64_t one = 1;
  int64_t info;
  ozr_lapack_dgetrf(&a.rows, &a.rows, a.data(), &a.ld, pivots.data(), &info);
  EXPECT_EQ(info, 0);
  ozr_lapack_dgetrs("N", &a.rows, &one, a.data(), &a.ld, pivots.data(), b.data(), &a.rows, &info);
  return b;
}

// Solves for the right-hand side of random values with every budget. Points that are no unknowns hold NaN,
// but for the copies at the end of a period, which some transforms read.
template <class T>
void expect_solution(grid_problem<T>& problem, bool up_to_constant = false) {
  // The solution is chosen first and the right-hand side computed from it, so the solve has to
  // give u back.
  const std::vector<double> u = random_numbers<double>(problem.grid.size(), 1);
  std::vector<double> f = left_sides(problem, u, not_a_number<double>());
  for (int64_t step = 1; const extent& line : problem.extents) {
    // Without extension, place n of a period repeats place 0. With n = 4 along x, place 9 has
    // index 9 % 5 = 4 and copies place 5. Going through the directions in turn fills the corners
    // too. With extension, place n is an unknown of its own and has its value already.
    if (line.ends == "pp" && line.extension == 0)
      for (int64_t place = 0; place < std::ssize(f); ++place)
        if (place / step % (line.n + 1) == line.n) f[place] = f[place - line.n * step];
    step *= line.n + 1;
  }
  std::vector<T> first;
  for (const int budget : budgets) {
    const budget_scope scope(budget);
    // The stages overwrite the grid, so each budget starts from f again.
    std::ranges::copy(f, problem.grid.begin());
    ASSERT_EQ(problem.run_all(), 0);
    if (first.empty()) first = problem.grid;
    // Tolerance 0: the number of threads must not change a single result, not even on places that
    // are no unknowns.
    EXPECT_TRUE(close(problem.grid, first, 0)) << "budget " << budget;
  }
  const auto level = [&](const std::vector<double>& values) {
    return up_to_constant ? without_mean(values) : values;
  };
  // Only unknowns are compared with u, since the other places may hold NaN or whatever a stage
  // left there.
  EXPECT_TRUE(close(level(unknowns(problem, first)), level(unknowns(problem, u)), tolerance<T>(u.size())));
}

TYPED_TEST(Solves, AllEndsIn2D) {
  // The small grids reach the limits: with n = 1, "dd" would start at 1 and end at 0, so it has no
  // unknown at all.
  for (const auto& [nx, ny] : {std::pair(53, 19), {2, 1}, {1, 2}})
    for (const std::string& x : all_ends)
      for (const std::string& y : all_ends) {
        SCOPED_TRACE(x + " " + y + " " + std::to_string(nx));
        // Nothing in 2-D reads the extension.
        grid_problem<TypeParam> problem({direction(nx, x, 0), {ny, y}}, 0.25, 1);
        expect_solution(problem);
      }
}

TYPED_TEST(Solves, AllEndsIn3D) {
  for (const int64_t extension : {0, 1})
    for (const std::string& x : all_ends)
      for (const std::string& y : all_ends)
        for (const std::string& z : all_ends) {
          SCOPED_TRACE(x + " " + y + " " + z + " " + std::to_string(extension));
          // Double precision ignores the extension, so its periods must be even without it: 9
          // becomes 10 there, but stays 9 in single precision with extension 1. z is solved, not
          // transformed, and may keep any length.
          const int64_t longer = for_type<TypeParam>(extension, 0);
          grid_problem<TypeParam> problem({direction(9, x, longer), direction(17, y, longer), {12, z}}, 0.25,
                                          extension);
          expect_solution(problem);
        }
}

TEST_F(Nonuniform, AllEnds) {
  for (const int64_t extension : {0, 1})
    for (const std::string& x : all_ends)
      for (const std::string& y : all_ends)
        for (const std::string& z : all_ends) {
          SCOPED_TRACE(x + " " + y + " " + z + " " + std::to_string(extension));
          // Here x is the direction that is solved and may have an odd period, while y and z are
          // transformed and need even ones.
          grid_problem<float> problem({{7, x}, direction(9, y, extension), direction(13, z, extension)}, 0.25,
                                      extension, uneven_steps(7));
          expect_solution(problem);
        }
}

// Points a power of two apart.
TYPED_TEST(Solves, LinesThatCrowdInTheCache) {
  for (const std::string& y : all_ends) {
    SCOPED_TRACE(y);
    // Neighbours along y are 127 + 1 = 128 numbers apart.
    grid_problem<TypeParam> problem({{127, "dd"}, direction(65, y, 0), {2, "dd"}}, 0.25);
    expect_solution(problem);
  }
  if constexpr (std::is_same_v<TypeParam, float>) {
    // Uneven steps are transformed along y and z, so there it is z whose neighbours lie 5 * 128
    // numbers apart.
    grid_problem<float> problem({{4, "dd"}, {127, "dd"}, {65, "dd"}}, 0.25, 0, uneven_steps(4));
    expect_solution(problem);
  }
}

TEST_F(Nonuniform, NegatedSolutionsAreThoseOfADenseSolve) {
  for (const std::string& x : all_ends) {
    grid_problem<float> problem({{6, x}, {3, "nd"}, {4, "dd"}}, 0.5, 0, uneven_steps(6));
    // With this flag the solution belongs to the equations with their signs turned, which the
    // matrix below spells out.
    problem.integers[OZR_PDEPL_NEGATE] = 1;
    std::ranges::copy(random_numbers<float>(problem.grid.size(), 2), problem.grid.begin());
    // Taken before the run, which puts the solution in the place of the right-hand side.
    const std::vector<double> f = unknowns(problem, problem.grid);
    matrix<double> negated(f.size(), f.size());
    int64_t column = 0;
    // Builds the matrix by columns: the left-hand sides for -1 in one unknown and 0 elsewhere are
    // the negated column of that unknown. Columns and rows both follow the order of
    // for_each_unknown, so they match f.
    for_each_unknown(problem, [&](int64_t place, auto) {
      std::vector<double> unit(problem.grid.size());
      unit[place] = -1;
      std::ranges::copy(unknowns(problem, left_sides(problem, unit)), &negated(0, column++));
    });
    ASSERT_EQ(problem.run_all(), 0);
    EXPECT_TRUE(close(unknowns(problem, problem.grid), dense_solve(negated, f), tolerance<float>(f.size())))
        << x;
  }
}

template <class T>
void expect_singular_solution(grid_problem<T>&& problem) {
  // Ones on the right are not in the range of a singular problem, so the status tells whether the
  // singular mode was let through, and the bound on the values shows that nothing was divided by a
  // pivot near zero.
  const auto solve_for_ones = [&] {
    std::ranges::fill(problem.grid, 1);
    const int64_t status = problem.run_all();
    // No solution exists. What comes back is as large as the one between fixed ends.
    EXPECT_TRUE(close(problem.grid, std::vector<T>(problem.grid.size()), 1000));
    return status;
  };
  EXPECT_EQ(solve_for_ones(), -1);
  // Stays set for expect_solution as well, which demands a status of 0.
  problem.block[OZR_PDEPL_ALLOW_SINGULAR] = 1;
  EXPECT_EQ(solve_for_ones(), 0);
  expect_solution(problem, true);
}

// Without a term and without a fixed end, a constant added to a solution gives another one. The
// three calls cover the 2-D solve, the 3-D solve and the one with uneven steps. The direction that
// is solved has the length 13, and the transformed ones are even for the sake of "pp".
TYPED_TEST(Solves, SingularProblemsAreSolvedUpToAConstantWhereAllowed) {
  using T = TypeParam;
  for (const std::string a : {"nn", "pp"})
    for (const std::string b : {"nn", "pp"}) {
      SCOPED_TRACE(a + " " + b);
      expect_singular_solution(grid_problem<T>({{20, a}, {13, b}}, 0));
      expect_singular_solution(grid_problem<T>({{10, a}, {14, b}, {13, b}}, 0));
      if constexpr (std::is_same_v<T, float>)
        expect_singular_solution(grid_problem<T>({{13, a}, {10, b}, {14, b}}, 0, 0, uneven_steps(13)));
    }
}

// The transformed equations on a sphere, mode by mode.
template <class T>
struct sphere {
  static constexpr int64_t nx = 26, n = 11;
  // Built without a term, because the sphere's own term is weighted and has its own word in the
  // block.
  grid_problem<T> problem{{{nx, "pp"}, {n, "dd"}}, 0};
  std::vector<T> weights;
  T term;

  explicit sphere(T term) : term(term) {
    for (int64_t k = 0; k <= n; ++k) weights.push_back(std::sin(k * std::numbers::pi / n));
    // Leaves the bare eigenvalues, as the 2 for even steps along y has no place in these
    // equations. Place nx, which has no mode, keeps 1.
    for (T& coefficient : problem.modes[0]) coefficient -= 2;
    // The block takes the address, so the weights must be complete by now.
    problem.set_array(OZR_PDEPL_WEIGHTS_D, weights);
    // This word holds the bits of the number itself, not an address. In single precision they fill
    // only a part of it.
    std::memcpy(&problem.block[for_type<T>(OZR_PDEPL_SPHERE_TERM_S, OZR_PDEPL_SPHERE_TERM_D)], &term,
                sizeof term);
    // The numbers are the same for each sphere, so one that stays unsolved can serve as the
    // right-hand side of another.
    std::ranges::copy(random_numbers<T>(problem.grid.size(), 3), problem.grid.begin());
  }

  // Runs the solve alone, without transforms: the grid counts as transformed already, and column i
  // belongs to mode i.
  int64_t solve(const std::string& ends) { return find_stage<T>("lu_sph_2d_" + ends)(problem.block.data()); }

  std::vector<double> column(int64_t i) const {
    std::vector<double> values;
    for (int64_t k = 0; k <= n; ++k) values.push_back(problem.grid[i + (nx + 1) * k]);
    return values;
  }

  // Without poles the end rows keep their values, and their neighbours don't see them.
  matrix<double> equations(int64_t i, bool poles) const {
    matrix<double> a(n + 1, n + 1);
    a(0, 0) = a(n, n) = poles ? term + 4.0 : 1;
    if (poles) a(0, 1) = a(n, n - 1) = -4;
    for (int64_t k = 1; k < n; ++k) {
      const double w = weights[k], below = (weights[k - 1] + w) / 2, above = (w + weights[k + 1]) / 2;
      // With poles the mode's share is left out. Column 0 has the eigenvalue 0 anyway, but column
      // nx would wrongly bring in its 1.
      a(k, k) = below + above + term * w + (poles ? 0 : problem.modes[0][i] / w);
      if (poles || k > 1) a(k, k - 1) = -below;
      if (poles || k < n - 1) a(k, k + 1) = -above;
    }
    return a;
  }
};

TYPED_TEST(Solves, TheSphereAgreesWithADenseSolve) {
  const sphere<TypeParam> given(0.25);
  for (const std::string ends : {"dd", "pp"})
    for (const int budget : budgets) {
      const budget_scope scope(budget);
      // A new sphere for each budget, as the solve overwrites the grid, while given keeps the
      // right-hand sides.
      sphere<TypeParam> solved(given.term);
      ASSERT_EQ(solved.solve(ends), 0);
      for (int64_t i = 0; i <= given.nx; ++i) {
        // With "pp" the constant mode alone reaches the poles. Column nx repeats column 0 and is
        // solved like it.
        const matrix<double> a = given.equations(i, ends == "pp" && i % given.nx == 0);
        EXPECT_TRUE(
            close(solved.column(i), dense_solve(a, given.column(i)), tolerance<TypeParam>(given.n, 4)))
            << ends << ", column " << i;
      }
    }
}

TYPED_TEST(Solves, ASingularSphereIsFixedAtItsLastPole) {
  const sphere<TypeParam> given(0);
  matrix<double> a = given.equations(0, true);
  // Without a term the rows add up to zero, so the matrix is singular. Cutting the last pole off
  // from its neighbour, with 0 on the right, leaves 4 u = 0 there and makes the solution unique.
  a(given.n, given.n - 1) = 0;
  for (const int allowed : {0, 1}) {
    sphere<TypeParam> solved(0);
    solved.problem.block[OZR_PDEPL_ALLOW_SINGULAR] = allowed;
    // The status is -1 where singular problems are not allowed and 0 where they are, but the
    // solution is the same in both cases.
    EXPECT_EQ(solved.solve("pp"), allowed - 1);
    for (const int64_t i : {int64_t{0}, given.nx}) {
      std::vector<double> f = given.column(i);
      f.back() = 0;
      EXPECT_TRUE(close(solved.column(i), dense_solve(a, f), tolerance<TypeParam>(given.n, 40)));
    }
  }
}

}  // namespace
}  // namespace ozr::test
