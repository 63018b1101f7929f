// What the door makes of solutions: which it calls right, how it mends others, and what it refuses.
#include <gtest/gtest.h>

#include <cmath>

#include "platform/core/test_hooks.h"
#include "tests/support/door.h"
#include "tests/support/supernodal.h"

namespace ozr::test {
namespace {

using real_door = door<double, std::int64_t>;
using real_matrix = typed_matrix<double>;

template <class Build>
struct Measure : testing::Test {};
TYPED_TEST_SUITE(Measure, all_builds);

// A grid of equal conductances without a ground, in which what flows in must flow out.
template <class T>
typed_matrix<T> free_grid(int side, T conductance) {
  typed_matrix<T> a(-2, side * side);
  for (int i = 0; i < side * side; ++i) {
    const int row = i / side, column = i % side;
    a.set(i, i,
          static_cast<T>((row > 0) + (row < side - 1) + (column > 0) + (column < side - 1)) * conductance);
    if (column < side - 1) a.set(i, i + 1, -conductance);
    if (row < side - 1) a.set(i, i + side, -conductance);
  }
  return a;
}

// Lone rows make supernodes of their own, in which no pivot can be chosen.
TEST(Measure, RefinesAfterAReplacedPivotAndOwnsUpWhenThatDoesNotHelp) {
  real_matrix saddle(-2, 400);
  for (int i = 0; i < 200; ++i) {
    saddle.set(i, 200 + i, 1);
    for (int j = 0; j <= i; ++j) saddle.set(200 + j, 200 + i, i == j ? 1 : 1e-3);
  }
  real_door d(saddle);
  EXPECT_TRUE(d.solves(saddle, 3, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE, 1e4));
  EXPECT_GT(d.control[OZR_TEMBRIX_REPLACED_PIVOTS], 0);
  EXPECT_GT(d.control[OZR_TEMBRIX_STEPS_MADE], 0);
  EXPECT_EQ(d.call(OZR_TEMBRIX_FORWARD), OZR_TEMBRIX_NOT_ACCURATE);

  real_matrix singular(11, 3);
  singular.set(0, 0, 1);
  singular.set(1, 1, 2);
  real_door s(singular);
  EXPECT_EQ(s.solve({1, 2, 0, 1, 2, 3}, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), OZR_TEMBRIX_NOT_ACCURATE);
  EXPECT_TRUE(close<double>({s.x.begin(), s.x.begin() + 5}, {1, 1, 0, 1, 1}, 0));
  EXPECT_EQ(s.solve({1, 2, 0}), 0);
  EXPECT_EQ(s.solve({1, not_a_number<double>(), 0}), OZR_TEMBRIX_NOT_ACCURATE);
}

// Pairs of constraints that are nearly the same. Their zeros on the diagonal are replaced, and the factor's matrix is
// so far from A in these few directions that refinement leads nowhere.
template <class T>
typed_matrix<T> nearly_twice_constrained(int type, T apart) {
  const auto grid = typed_matrix<T>::grid(type, 9, 8);
  typed_matrix<T> a(type, 82);
  std::ranges::copy(grid.rows, a.rows.begin());
  for (int i = 72; i < 82; ++i) {
    for (const auto& [j, value] :
         {std::pair{6 * (i / 2 - 36), T(1)}, {70 - 5 * (i / 2 - 36), i % 2 ? T(-1) : apart - 1}}) {
      a.set(j, i, value);
      if (type == 11) a.set(i, j, value);
    }
  }
  return a;
}

TEST(Measure, SolvesWhatRefinementCannotAfterFewReplacedPivots) {
  for (const int type : {-2, 11}) {
    const real_matrix a = nearly_twice_constrained(type, 1e-5);
    const std::vector<double> b = a.times(random_numbers<double>(82, 4));
    real_door d(a);
    EXPECT_EQ(d.solve(b, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0);
    EXPECT_GT(d.control[OZR_TEMBRIX_REPLACED_PIVOTS], 0);
    EXPECT_TRUE(close(a.times(d.x), b, 1e-12));

    const typed_matrix<float> narrow = nearly_twice_constrained(type, 0x1p-6F);
    const std::vector<float> c = narrow.times(random_numbers<float>(82, 4));
    door<float, std::int64_t> n(narrow);
    EXPECT_EQ(n.solve(c, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0);
    EXPECT_TRUE(close(narrow.times(n.x), c, 1e-4F));
  }
}

// Every pivot of a cyclic shift is 0, and those that are replaced make the factor's solutions huge and nearly parallel.
TEST(Measure, SolvesCyclicShiftsAfterReplacedPivots) {
  for (const int n : {60, 87, 110}) {
    const std::vector<double> exponents = random_numbers<double>(n, n);
    real_matrix shift(11, n);
    for (int i = 0; i < n; ++i) shift.set(i, (i + n / 3 + 1) % n, std::pow(10, 3 * exponents[i]));
    const std::vector<double> x = random_numbers<double>(n, 1);
    real_door d(shift);
    EXPECT_EQ(d.solve(shift.times(x), OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0) << n;
    EXPECT_GT(d.control[OZR_TEMBRIX_REPLACED_PIVOTS], 0);
    EXPECT_TRUE(close(d.x, x, 1e-10)) << n;
  }
}

// Units of measure, which scale rows and columns, say nothing about a pivot.
TYPED_TEST(Measure, KeepsPivotsThatAreSmallByTheirUnitsOnly) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::integer;
  const double tiny = sizeof(real_of<T>) == 8 ? 1e-14 : 1e-8;
  for (const int type : matrix_types<T>()) {
    if (is_definite(type)) continue;
    typed_matrix<T> two(type, 2), three(type, 3);
    two.set(0, 0, 1), two.set(1, 1, tiny);
    const double units[] = {1, 1 / tiny, tiny};
    for (int i = 0; i < 3; ++i) {
      three.set(i, i, units[i] * units[i]);
      if (i > 0) three.set(i - 1, i, units[i - 1] * units[i] / 8);
    }
    for (const auto& [a, x] :
         {std::pair{two, std::vector<T>{3, 2}}, {three, {3, T(2 * tiny), T(5 / tiny)}}}) {
      door<T, I> d(a);
      EXPECT_EQ(d.solve(a.times(x), OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0) << type;
      EXPECT_EQ(d.control[OZR_TEMBRIX_REPLACED_PIVOTS], 0) << type;
      for (std::size_t i = 0; i < x.size(); ++i) EXPECT_LT(std::abs(d.x[i] / x[i] - T(1)), tolerance<T>(10));
    }
  }
}

// The largest unknown must not hide errors in the others, whatever the units. One unknown is 0 but for rounding.
TYPED_TEST(Measure, SolvesForEachUnknownInItsUnit) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::integer;
  constexpr int n = 9, range = sizeof(real_of<T>) == 8 ? 30 : 9;
  for (const int type : matrix_types<T>()) {
    for (unsigned seed = 0; seed < 20; ++seed) {
      const std::vector<T> entries = random_numbers<T>(n * n, seed);
      const std::vector<double> exponents = random_numbers<double>(2 * n, seed + 100);
      const auto unit = [&](int line) { return T(std::exp2(std::round(range * exponents[line]))); };
      typed_matrix<T> a(type, n);
      std::vector<T> x(n);
      for (int i = 0; i < n; ++i) {
        const int row_unit = type == 11 || type == 13 ? n + i : i;
        for (int j = type == 11 || type == 13 ? 0 : i; j < n; ++j)
          a.set(i, j, unit(row_unit) * unit(j) * (i == j ? T(8) : entries[i + j * n]));
        x[i] = i == 4 ? T(0) : T(1 + i) / unit(i);
      }
      door<T, I> d(a);
      ASSERT_EQ(d.solve(a.times(x), OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0) << type;
      for (int i = 0; i < n; ++i)
        EXPECT_LT(std::abs((d.x[i] - x[i]) * unit(i)), tolerance<T>(100000)) << type << ", unknown " << i;
    }
  }
}

// The first and the last row are the same but for entries that are next to nothing. Only these tell the solution, and they
// do so to the last digit.
TYPED_TEST(Measure, SolvesWhatOnlyTinyEntriesTell) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::integer;
  const T tiny = sizeof(real_of<T>) == 8 ? 1e-18 : 1e-9;
  for (const int type : matrix_types<T>()) {
    if (is_definite(type)) continue;
    typed_matrix<T> a(type, 3);
    a.set(0, 0, tiny), a.set(2, 2, tiny);
    for (const auto& [i, j] : {std::pair{0, 1}, {1, 2}}) {
      a.set(i, j, 1);
      if (type == 11 || type == 13) a.set(j, i, 1);
    }
    const std::vector<T> x{1, T(2) * tiny, 3};
    door<T, I> d(a);
    EXPECT_EQ(d.solve(a.times(x), OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0) << type;
    EXPECT_EQ(d.control[OZR_TEMBRIX_REPLACED_PIVOTS], 1) << type;
    for (int i = 0; i < 3; ++i) EXPECT_LT(std::abs(d.x[i] / x[i] - T(1)), tolerance<T>(10)) << type;
  }
}

// The right side reaches only the first of two blocks, and the unknowns of the other are 0 but for rounding. In each
// block two rows are nearly the same.
TEST(Measure, SolvesWhereMostUnknownsAreZero) {
  constexpr int half = 20;
  for (unsigned seed = 0; seed < 10; ++seed) {
    const std::vector<double> entries = random_numbers<double>(4 * half * half, seed);
    real_matrix a(11, 2 * half);
    for (int i = 0; i < 2 * half; ++i) {
      const bool last = i % half == half - 1;
      for (int j = i < half ? 0 : half; j < 2 * half; ++j) {
        const double entry = entries[i * 2 * half + j];
        a.set(i, j, last && i / half == j / half ? a.rows[i - 1][j] + 1e-4 * entry : entry);
      }
    }
    std::vector<double> b(2 * half);
    b[half / 2] = 1;
    real_door d(a);
    EXPECT_EQ(d.solve(b, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0) << seed;
    EXPECT_TRUE(close(a.times(d.x), b, 1e-12)) << seed;
  }
}

// Two rows that say the same, a square of conductances and a hub with a thousand without a ground, two flows between two nodes
// late in an optimisation, and a larger system with a row and a column given twice. An x that is so large that b is lost beside it
// must not pass for a solution, nor must the search go on in vain.
TEST(Measure, SucceedsWhereXGivesTheRightSideAgain) {
  constexpr int spokes = 1000;
  real_matrix same(11, 2), square(-2, 4), hub(-2, spokes + 1), flows(-2, 4), twice(11, 10);
  same.rows = {{{0, -6.}, {1, 7.}}, {{0, -6.}, {1, 7.}}};
  for (int i = 0; i < 4; ++i) square.set(i, i, 2);
  for (const auto& [i, j] : {std::pair{0, 1}, {0, 2}, {1, 3}, {2, 3}}) square.set(i, j, -1);
  hub.set(0, 0, spokes);
  for (int i = 1; i <= spokes; ++i) hub.set(i, i, 1), hub.set(0, i, -1);
  std::vector<double> current(spokes + 1);
  current[spokes / 2] = 1;
  flows.set(0, 0, 2.2e-6), flows.set(1, 1, 4.7e-6);
  for (const int i : {0, 1}) flows.set(i, 2, 1), flows.set(i, 3, -1);
  twice.rows = {{{4, -1.}},
                {{1, -3.}},
                {{2, -1.}, {7, 2.}},
                {{1, -2.}, {3, 2.}},
                {{1, -3.}, {5, -2.}},
                {{0, 1.}},
                {{0, 2.}, {4, -1.}, {7, -3.}, {8, 2.}, {9, 2.}},
                {{1, -2.}, {8, -1.}, {9, -1.}},
                {{2, -1.}, {6, -2.}},
                {{2, -1.}, {6, -2.}}};
  for (const int aids : {0, 1}) {
    for (const auto& [a, b] : {std::pair{same, std::vector{1., 5.}},
                               {square, {1., 0., 0., 0.}},
                               {hub, current},
                               {flows, {0.003, 0.004, 1e-9, -1e-9}},
                               {twice, twice.times(std::vector<double>(10, 1))}}) {
      real_door d(a);
      d.control[OZR_TEMBRIX_MATCHING] = d.control[OZR_TEMBRIX_PIVOTING] = aids;
      const bool succeeds = d.solve(b, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE) == 0;
      EXPECT_EQ(succeeds, bool(close(a.times(d.x), b, 0.1))) << a.order() << " unknowns, aids " << aids;
      EXPECT_LT(d.control[OZR_TEMBRIX_STEPS_MADE], 10);
    }
  }
}

// What sinks in a closed column is three times what rises. The errors of the factor must not grow as much from cell to cell,
// whatever the unit.
TEST(Measure, SolvesClosedColumnsInWhichThingsSink) {
  constexpr int cells = 100;
  for (const double unit : {1e-180, 1., 1e180}) {
    for (const auto& [up, down] : {std::pair(unit, 3 * unit), {3 * unit, unit}}) {
      real_matrix a(11, cells);
      for (int i = 0; i + 1 < cells; ++i) {
        a.rows[i][i] += down, a.set(i + 1, i, -down);
        a.rows[i + 1][i + 1] += up, a.set(i, i + 1, -up);
      }
      const std::vector<double> b = a.times(random_numbers<double>(cells, 1));
      real_door d(a);
      EXPECT_EQ(d.solve(b, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0) << down;
      EXPECT_TRUE(close(a.times(d.x), b, 1e-12 * unit)) << down;
    }
  }
}

// Nothing fixes the level of the pressure in a closed box, so its loads must balance, but for the rounding of the larger
// numbers that they are differences of.
TYPED_TEST(Measure, AsksClosedBoxesForBalanceUpToRounding) {
  using T = typename TypeParam::element;
  constexpr int side = 30, n = side * side;
  constexpr bool is_double = sizeof(real_of<T>) == 8;
  const typed_matrix<T> grid = free_grid<T>(side, T(1));
  const std::vector<T> random = random_numbers<T>(n, 1);
  for (const int type : matrix_types<T>()) {
    if (is_definite(type)) continue;
    typed_matrix<T> box(type, n);
    box.rows = grid.rows;
    const std::vector<T> balanced = box.times(random);
    door<T, typename TypeParam::integer> d(box);
    ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
    for (const auto& [surplus, status] :
         {std::pair{is_double ? 1e-10 : 5e-5, 0}, {is_double ? 1e-5 : 1e-2, OZR_TEMBRIX_NOT_ACCURATE}}) {
      std::vector<T> b = balanced;
      for (T& load : b) load += T(surplus);
      EXPECT_EQ(d.solve(b), status) << "type " << type << ", surplus " << surplus;
    }
  }
}

// Two rows say the same in units that differ by 1024, and b has other values there. It is largest in the third.
TEST(Measure, RefusesWhatTheLargestRowsOfTheRightSideWouldHide) {
  typed_matrix<float> a(11, 3);
  for (const int i : {0, 1}) {
    const float unit = i == 0 ? 1 : 1024;
    a.rows[i] = {{0, unit * 7 / 16384}, {1, unit * -5 / 128}, {2, unit * -448}};
  }
  a.set(2, 0, -1.F / 512);
  for (const int aids : {0, 1}) {
    door<float, std::int64_t> d(a);
    d.control[OZR_TEMBRIX_MATCHING] = aids;
    EXPECT_EQ(d.solve({2, 2, 5}, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), OZR_TEMBRIX_NOT_ACCURATE) << aids;
    EXPECT_EQ(d.solve({2, 2048, 5}), 0) << aids;
  }
}

// In single precision all of these are nearly singular. Rounding leaves the first's solution open, and the second has many;
// any will do that gives b again. What can be made of the third doesn't, and the fourth's is open in the first two unknowns,
// where terms of 2000 hide b.
TEST(Measure, AcceptsWhatGivesTheRightSideAgainInSinglePrecision) {
  const float open = not_a_number<float>();
  struct {
    std::vector<std::map<std::int64_t, float>> rows;
    std::vector<float> b, x;
    int status;
  } const cases[] = {{{{{1, -100001}, {2, -99999}}, {{0, -1}, {2, 1}}, {{0, -99999}, {1, 1}, {2, 100000}}},
                      {-200000, 0, 2},
                      {},
                      0},
                     {{{{0, 2}}, {{0, -1e-4F}, {1, 100001}, {2, -100001}}, {{1, -100001}, {2, 100001}}},
                      {2, -1e-4F, 0},
                      {1, 0, 0},
                      0},
                     {{{{0, 100000.1015625F}, {1, -0.101F}, {2, -100000}},
                       {{0, -0.101F}, {1, 0.1011F}},
                       {{0, -100000}, {2, 100000}}},
                      {0.0005625F, 0.0001F, 0},
                      {},
                      OZR_TEMBRIX_NOT_ACCURATE},
                     {{{{0, 100000}, {1, -100000}, {3, -1e-5F}},
                       {{0, -100000}, {1, 100000}},
                       {{2, 2000.01001F}, {3, -2000.01001F}},
                       {{0, -1e-5F}, {2, -2000}, {3, 2000.01001F}}},
                      {-1e-5F, 0, 0, 0.00999977F},
                      {open, open, 1, 1},
                      OZR_TEMBRIX_NOT_ACCURATE}};
  for (const auto& [rows, b, x, status] : cases) {
    typed_matrix<float> a(11, static_cast<int>(rows.size()));
    a.rows = rows;
    door<float, std::int64_t> d(a);
    EXPECT_EQ(d.solve(b, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), status) << b[0];
    for (std::size_t i = 0; i < x.size(); ++i) {
      if (x[i] != x[i]) continue;
      EXPECT_NEAR(d.x[i], x[i], 1e-2) << b[0];
    }
  }
}

// The last pivots of these are rounding as well, but some are large enough to be kept.
TEST(Measure, RefusesSolutionsThatAreRoundingAlone) {
  real_door d(free_grid(300, 1.));
  std::vector<double> b(300 * 300);
  for (std::size_t i = 0; i < b.size(); ++i) b[i] = i % 2 ? 1 : -1;
  EXPECT_EQ(d.solve(b, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0);
  EXPECT_EQ(d.control[OZR_TEMBRIX_REPLACED_PIVOTS], 0);
  b[77] += 1;
  d.message_level = 1;
  const ozr_core::captured_output output;
  EXPECT_EQ(d.solve(b), OZR_TEMBRIX_NOT_ACCURATE);
  EXPECT_NE(output.text().find("Rounding errors of this size"), std::string::npos) << output.text();

  std::vector<double> source(200 * 200);
  source[100] = 1;
  EXPECT_EQ(real_door(free_grid(200, 0.1)).solve(source, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE),
            OZR_TEMBRIX_NOT_ACCURATE);
  for (const int side : {4, 10, 30}) {
    for (const float conductance : {1.F, 0.1F, 0.3F}) {
      std::vector<float> narrow(side * side);
      narrow[side / 2] = 1;
      door<float, std::int64_t> n(free_grid(side, conductance));
      EXPECT_EQ(n.solve(narrow, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), OZR_TEMBRIX_NOT_ACCURATE) << side;
    }
  }
}

// A plate gets a tenth more heat at one corner than it gives off at the other, which is rounding in each of its cells.
TEST(Measure, RefusesWhatAllRowsTogetherLeave) {
  constexpr int side = 47;
  door<float, std::int64_t> d(free_grid(side, 0.04F));
  std::vector<float> b(side * side);
  b.front() = 1000, b.back() = -900;
  EXPECT_EQ(d.solve(b, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), OZR_TEMBRIX_NOT_ACCURATE);
  b.back() = -1000;
  EXPECT_EQ(d.solve(b), 0);

  real_door in_double(free_grid(side, 0.04));
  for (const double unit : {1., 1e200, 1e-200}) {
    std::vector<double> heat(side * side);
    heat.front() = unit, heat.back() = -0.99995 * unit;
    EXPECT_EQ(in_double.solve(heat, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), OZR_TEMBRIX_NOT_ACCURATE) << unit;
  }
}

// All inner cells of an insulated cube are rounded alike, which gives it a huge solution. Random errors hardly move that.
TEST(Measure, RefusesHeatInACubeWhoseCellsAreRoundedAlike) {
  const auto heat_a_corner = []<class T>(T conductance) {
    constexpr int side = 15, cells = side * side * side;
    typed_matrix<T> a(-2, cells);
    const auto join = [&](int i, int j) {
      a.rows[i][i] += conductance, a.rows[j][j] += conductance;
      a.set(i, j, -conductance);
    };
    for (int i = 0; i < cells; ++i) {
      if (i % side < side - 1) join(i, i + 1);
      if (i / side % side < side - 1) join(i, i + side);
      if (i / side / side < side - 1) join(i, i + side * side);
    }
    std::vector<T> b(cells);
    b[0] = 1;
    return door<T, std::int64_t>(a).solve(b, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE);
  };
  EXPECT_EQ(heat_a_corner(2.3), OZR_TEMBRIX_NOT_ACCURATE);
  EXPECT_EQ(heat_a_corner(1.3F), OZR_TEMBRIX_NOT_ACCURATE);
}

// All heat leaves a plate through one corner, as slowly as rounding would let it go through all cells.
TEST(Measure, AcceptsHeatInAPlateThatIsHardlyCooled) {
  constexpr int side = 10;
  real_matrix plate = free_grid(side, 1.);
  plate.rows[0][0] += 0x1p-38;
  real_door d(plate);
  ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
  for (int i = 0; i < side * side; ++i) {
    std::vector<double> b(side * side);
    b[i] = 1;
    EXPECT_EQ(d.solve(b), 0) << i;
    EXPECT_NEAR(d.x[0] * 0x1p-38, 1, 0.01) << i;
  }
}

// A rod in SI units, half of it piezoelectric and half steel in air, pulled at its end. The potential's rows have elements
// down to 1e-8 beside 1e14 in the others.
TEST(Measure, SolvesCoupledFieldsInUnitsFarApart) {
  constexpr int elements = 40;
  constexpr double length = 0.01 / elements, force = 100;
  typed_matrix<float> rod(-2, 2 * elements);
  for (int e = 0; e < elements; ++e) {
    const auto add = [&](int field, int other, double stiffness) {
      for (const int i : {e - 1, e})
        for (const int j : {e - 1, e})
          if (std::min(i, j) >= 0 && field + i <= other + j)
            rod.rows[field + i][other + j] += static_cast<float>((i == j ? stiffness : -stiffness) / length);
    };
    const bool is_steel = e >= elements / 2;
    add(0, 0, is_steel ? 2.1e11 : 6e10);
    add(elements, elements, is_steel ? -8.85e-12 : -1e-8);
    if (!is_steel) add(0, elements, 15);
  }
  std::vector<float> b(2 * elements);
  b[elements - 1] = force;
  door<float, std::int64_t> d(rod);
  EXPECT_EQ(d.solve(b, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0);
  // Without charges the field adds 15^2 / 1e-8 to the stiffness.
  const double stretch = force * elements / 2 * length * (1 / 2.1e11 + 1 / (6e10 + 15 * 15 / 1e-8));
  EXPECT_NEAR(d.x[elements - 1] / stretch, 1, 0.001);
}

// A heavy chain hangs from its first link. Rounding could hold it, too, if it had changed all springs alike.
TEST(Measure, AcceptsAHeavyChainOfDifferentSprings) {
  constexpr int links = 1600;
  const std::vector<float> random = random_numbers<float>(links, 1);
  const auto stiffness = [&](int i) { return i < links ? 2. + random[i] : 0.; };
  typed_matrix<float> chain(-2, links);
  for (int i = 0; i < links; ++i) {
    chain.set(i, i, static_cast<float>(stiffness(i) + stiffness(i + 1)));
    if (i > 0) chain.set(i - 1, i, static_cast<float>(-stiffness(i)));
  }
  door<float, std::int64_t> d(chain);
  EXPECT_EQ(d.solve(std::vector<float>(links, 1), OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0);
  double depth = 0;
  for (int i = 0; i < links; ++i) depth += (links - i) / stiffness(i);
  EXPECT_NEAR(d.x.back(), depth, depth / 20);
}

// Forces drive a flow through the faces between the cells of a closed box. Only the level of the pressures is free, so any forces
// have a solution, but no source has. The friction in the faces may differ by some orders of magnitude.
TEST(Measure, SolvesFlowsInClosedBoxes) {
  const auto expect_solutions = [](auto orders) {
    using T = decltype(orders);
    for (int side = 2; side < 10; ++side) {
      const int cells = side * side, faces = 2 * side * (side - 1);
      const std::vector<T> random = random_numbers<T>(faces, side);
      typed_matrix<T> box(-2, faces + cells);
      for (int i = 0, face = 0; i < cells; ++i) {
        for (const auto& [is_wall, next] :
             {std::pair{i % side == side - 1, i + 1}, {i + side >= cells, i + side}}) {
          if (is_wall) continue;
          box.set(face, face, std::pow(T(10), orders / 2 * random[face]));
          box.set(face, faces + i, -1);
          box.set(face++, faces + next, 1);
        }
      }
      door<T, std::int64_t> d(box);
      ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
      for (unsigned seed = 0; seed < 20; ++seed) {
        SCOPED_TRACE(testing::Message() << orders << " orders, " << side << " cells wide, forces " << seed);
        std::vector<T> b = random_numbers<T>(faces, seed);
        b.resize(faces + cells);
        EXPECT_EQ(d.solve(b), 0);
        b.back() = 1;
        EXPECT_EQ(d.solve(b), OZR_TEMBRIX_NOT_ACCURATE);
      }
    }
  };
  expect_solutions(0.5F);
  for (const double orders : {8.25, 9.25, 10.75, 12.25}) expect_solutions(orders);
}

// A pump drives water through three pipes in a loop. The less friction they have, the less holds the flow.
TEST(Measure, SolvesFlowsRoundALoop) {
  for (const double friction : {1e-3, 1e-5, 1e-7}) {
    for (const double unit : {1., 1e3, 1e7}) {
      real_matrix loop(11, 6);
      for (int pipe = 0; pipe < 3; ++pipe) {
        const int from = 3 + pipe, to = 3 + (pipe + 1) % 3;
        loop.set(pipe, pipe, friction * (1 + 0.1 * pipe));
        loop.set(pipe, from, -1), loop.set(pipe, to, 1);
        loop.set(from, pipe, -unit), loop.set(to, pipe, unit);
      }
      SCOPED_TRACE(testing::Message() << "friction " << friction << ", sources in units of " << unit);
      real_door d(loop);
      EXPECT_EQ(d.solve(loop.times({1, 1, 1, 0, 0, 0}), OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0);
      EXPECT_TRUE(close<double>({d.x.begin(), d.x.begin() + 3}, {1, 1, 1}, 1e-9));
      EXPECT_EQ(d.solve({0, 0, 0, unit, 0, 0}), OZR_TEMBRIX_NOT_ACCURATE);
    }
  }
}

// Pumps in thirty pipes in a loop, and next to nothing too much water at one joint. That is more than rounding there, but
// not when all joints share it.
TEST(Measure, SpreadsWhatRoundingLeavesOfALoad) {
  constexpr int pipes = 30;
  for (const int type : {-2, 11}) {
    real_matrix loop(type, 2 * pipes);
    for (int pipe = 0; pipe < pipes; ++pipe) {
      loop.set(pipe, pipe, 1);
      for (const auto& [joint, side] : {std::pair{pipes + pipe, -1}, {pipes + (pipe + 1) % pipes, 1}}) {
        loop.set(pipe, joint, side);
        if (type == 11) loop.set(joint, pipe, side);
      }
    }
    std::vector<double> b(2 * pipes);
    std::fill_n(b.begin(), pipes, 1);
    b[pipes + 7] = 3e-12;
    real_door d(loop);
    EXPECT_EQ(d.solve(b, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0) << type;
    EXPECT_TRUE(close<double>({d.x.begin(), d.x.begin() + pipes}, std::vector<double>(pipes, 1), 1e-9))
        << type;
  }
}

struct beam {
  int length, stiffness;
};

// How far each joint moves and turns in a line of beams that nothing holds. All elements are whole numbers.
template <class T>
typed_matrix<T> free_line(int type, const std::vector<beam>& beams) {
  typed_matrix<T> line(type, 2 * static_cast<int>(beams.size()) + 2);
  for (int at = 0; const auto [length, stiffness] : beams) {
    const int turn[] = {0, length, 0, -length}, shear[] = {2, length, -2, length};
    for (int i = 0; i < 4; ++i)
      for (int j = type < 0 ? i : 0; j < 4; ++j)
        line.rows[at + i][at + j] +=
            static_cast<T>(stiffness * (turn[i] * turn[j] + 3 * shear[i] * shear[j]));
    at += 2;
  }
  return line;
}

// Rounding in the elements would explain a moment in single precision, but there is none.
TEST(Measure, ExcusesNoRoundingInExactElements) {
  for (const std::vector<beam>& beams :
       {std::vector<beam>{{8, 16384}, {1, 1}, {7, 256}, {1, 4096}},
        {{5, 32}, {6, 8}, {5, 8192}, {3, 16384}, {2, 128}, {2, 4}, {5, 1024}, {7, 16}, {6, 2048}}}) {
    const int n = 2 * static_cast<int>(beams.size()) + 2;
    door<float, std::int64_t> d(free_line<float>(11, beams));
    d.control[OZR_TEMBRIX_MATCHING] = d.control[OZR_TEMBRIX_PIVOTING] = 1;
    ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
    for (int turned = 1; turned < n; turned += 2) {
      std::vector<float> b(n);
      b[turned] = 1;
      EXPECT_EQ(d.solve(b), OZR_TEMBRIX_NOT_ACCURATE) << turned;
      b[(turned + 2) % n] = -1;
      EXPECT_EQ(d.solve(b), 0) << turned;
    }
  }
}

// A huge x may leave so little of a moment in each row that only all of it tells.
TEST(Measure, RefusesMomentsOnALongBeamInSinglePrecision) {
  std::vector<beam> beams;
  for (int i = 0; i < 420; ++i) beams.push_back({1, 1 << i * 5 % 7});
  door<float, std::int64_t> d(free_line<float>(11, beams));
  ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
  for (int turned = 1; turned < 842; turned += 2) {
    std::vector<float> b(842);
    b[turned] = 1;
    EXPECT_EQ(d.solve(b), OZR_TEMBRIX_NOT_ACCURATE) << turned;
  }
}

// What turns a truss of rods between joints shows only along a v that turns. All joints that move alike make another one.
TEST(Measure, RefusesWhatTurnsALongTruss) {
  constexpr int high = 3, joints = 659 * high;
  real_matrix truss(-2, 2 * joints);
  const auto rod = [&](int from, int to, double along, double across) {
    const double pull[] = {along, across, -along, -across};
    const int at[] = {2 * from, 2 * from + 1, 2 * to, 2 * to + 1};
    for (int i = 0; i < 4; ++i)
      for (int j = i; j < 4; ++j)
        if (pull[i] * pull[j] != 0) truss.rows[at[i]][at[j]] += pull[i] * pull[j];
  };
  for (int i = 0; i < joints; ++i) {
    const bool is_low = i % high < high - 1;
    if (is_low) rod(i, i + 1, 0, 1);
    if (i < joints - high) rod(i, i + high, 1.7, 0);
    if (i < joints - high && is_low) rod(i, i + high + 1, 1.7, 1);
  }
  real_door d(truss);
  ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
  for (int i = 0; i < joints; i += 10 * high) {
    std::vector<double> b(2 * joints);
    b[2 * i + 1] = 1, b[2 * i + 3] = -1;
    EXPECT_EQ(d.solve(b), 0) << i;
    std::swap(b[2 * i], b[2 * i + 1]), std::swap(b[2 * i + 2], b[2 * i + 3]);
    EXPECT_EQ(d.solve(b), OZR_TEMBRIX_NOT_ACCURATE) << i;
  }
}

// The last pivot of a grid without a fixed point is rounding alone. Kept, it would bring any multiple of the
// constant vector into the solution.
TEST(Measure, ReplacesPivotsThatAreRoundingWhateverTheUnit) {
  for (const int type : {-2, 11}) {
    for (const double unit : {1e-9, 1., 1e7}) {
      auto a = real_matrix::grid(type, 9, 8);
      for (int i = 0; i < 72; ++i) {
        a.rows[i].erase(i);
        for (auto& [j, value] : a.rows[i]) value = -unit;
        a.rows[i][i] = unit * a.rows[i].size();
      }
      const std::vector<double> x = random_numbers<double>(72, 4);
      for (const int aids : {0, 1}) {
        real_door d(a);
        d.control[OZR_TEMBRIX_MATCHING] = d.control[OZR_TEMBRIX_PIVOTING] = aids;
        EXPECT_EQ(d.solve(a.times(x), OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0);
        EXPECT_EQ(d.control[OZR_TEMBRIX_REPLACED_PIVOTS], 1);
        EXPECT_LT(std::abs(*std::ranges::max_element(d.x, {}, [](double v) { return std::abs(v); })), 10);
      }
    }
  }
}

// Sums of entries near the end of the range overflow, and must not hide a residual.
TEST(Measure, MeasuresSolutionsAtTheEndOfTheRange) {
  real_matrix lost(11, 2), triangle(11, 2), uneven(11, 2);
  lost.rows = {{{0, 1e308}, {1, 1.5e308}}, {{0, 1.5e308}, {1, -1e308}}};  // 2.2e308 stands in its U
  triangle.rows = {{{0, 1e308}, {1, 1e308}}, {{1, 1e308}}};
  uneven.rows = {{{0, 1e308}}, {{1, 1e297}}};
  EXPECT_EQ(real_door(lost).solve({8.75e307, 5e307}, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE),
            OZR_TEMBRIX_NOT_ACCURATE);
  real_door t(triangle), u(uneven);
  EXPECT_EQ(t.solve({1e308, 5e307}, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0);
  EXPECT_TRUE(close<double>(t.x, {0.5, 0.5}, 0));
  EXPECT_EQ(u.solve({1e308, 8e300}, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0);
  EXPECT_TRUE(close<double>(u.x, {1, 8e3}, 1e-12));

  // Terms of 1.8e308 beside a part without a solution.
  real_matrix beside(11, 4);
  beside.rows = {{{0, 1e308}, {1, 1e308}}, {{0, 1e308}, {1, 5e307}}, {{2, -6}, {3, 7}}, {{2, -6}, {3, 7}}};
  real_door b(beside);
  EXPECT_EQ(b.solve({0, 4.5e307, 1, 5}, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), OZR_TEMBRIX_NOT_ACCURATE);
  EXPECT_EQ(b.solve({0, 4.5e307, 1, 1}), 0);
}

TEST(Measure, MakesTheStepsOfRefinementThatAreAskedFor) {
  const auto a = real_matrix::grid(11, 9, 8);
  real_door d(a);
  d.control[OZR_TEMBRIX_REFINEMENT_STEPS] = 2;
  d.control[OZR_TEMBRIX_OPERATION] = 2;
  EXPECT_TRUE(d.solves(a, 2, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
  EXPECT_EQ(d.control[OZR_TEMBRIX_STEPS_MADE], 2);
}

// More columns than it looks at together.
TEST(Measure, SolvesForAMillionRightSides) {
  const auto a = real_matrix::grid(11, 3, 1);
  EXPECT_TRUE(real_door(a).solves(a, 1 << 20, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
}

// Equations w(i) x(i + 1) = b(i) around a ring, whose pivots are all 0, and an unknown beside them that a penalty fixes. What
// the others leave of b must not count as rounding beside that.
TYPED_TEST(Measure, SolvesBesidePenaltiesAsWithoutThem) {
  using T = typename TypeParam::element;
  for (const int ring : {3, 16, 45}) {
    for (const double penalty : {0., 1e10, 1e30}) {
      typed_matrix<T> a(is_complex<T> ? 13 : 11, ring + (penalty > 0));
      for (int i = 0; i < ring; ++i) a.set(i, (i + 1) % ring, T(std::pow(10, i * 5 % 7 - 3)));
      if (penalty > 0) a.set(ring, ring, T(penalty));
      const std::vector<T> x(a.order(), T(2));
      door<T, typename TypeParam::integer> d(a);
      EXPECT_EQ(d.solve(a.times(x), OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0) << ring << ", " << penalty;
      EXPECT_TRUE(close(d.x, x, tolerance<T>(100))) << ring << ", " << penalty;
    }
  }
}

// A plate that a penalty holds, and one that nothing holds. However large the loads of the first are, those of the second
// must balance.
TYPED_TEST(Measure, AsksFreePartsForTheirOwnBalance) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::integer;
  constexpr int side = 9, plate = side * side;
  const typed_matrix<T> grid = free_grid<T>(side, T(1));
  for (const int type : matrix_types<T>()) {
    typed_matrix<T> a(type, 2 * plate);
    for (int i = 0; i < plate; ++i)
      for (const auto& [j, value] : grid.rows[i]) a.rows[i][j] = a.rows[plate + i][plate + j] = value;
    for (const double penalty : {1., 1e12, 1e25}) {
      a.set(0, 0, T(penalty));
      for (const double load : {1., 1e5, 1e10}) {
        std::vector<T> b(2 * plate, T(load));
        b[0] = T(penalty * load);
        std::fill(b.begin() + plate, b.end(), T(0));
        b[plate + 5] = 1, b[plate + 50] = -1;
        SCOPED_TRACE(testing::Message() << "type " << type << ", " << penalty << ", load " << load);
        door<T, I> d(a);
        const int factorised = d.call(OZR_TEMBRIX_ANALYSE_FACTORISE);
        if (factorised == OZR_TEMBRIX_SINGULAR && is_definite(type)) continue;
        ASSERT_EQ(factorised, 0);
        EXPECT_EQ(d.solve(b), 0);
        b[plate + 50] = 1;
        EXPECT_EQ(d.solve(b), OZR_TEMBRIX_NOT_ACCURATE);
      }
    }
  }
}

// The same of a grid whose rows and columns have units of their own, for A and for both of its transposes: what balances for one
// doesn't for the others.
TYPED_TEST(Measure, AsksForTheBalanceOfEachOperation) {
  using T = typename TypeParam::element;
  constexpr int side = 4, n = side * side, from = 1, to = n - 2;
  const typed_matrix<T> grid = free_grid<T>(side, T(1));
  for (const int type : matrix_types<T>()) {
    if (is_definite(type)) continue;
    std::array<std::vector<T>, 3> units;  // of the rows of A, of its conjugate transpose and of its transpose
    for (int i = 0; i < n; ++i) {
      const T row = make<T>(1 + i % 3, 1 + i % 2);
      T column = type == -4 ? conjugate(row) : row;
      if (is_unsymmetric(type)) column = make<T>(2 + i % 5, i % 3);
      units[0].push_back(row), units[1].push_back(conjugate(column)), units[2].push_back(column);
    }
    typed_matrix<T> a(type, n);
    for (int i = 0; i < n; ++i)
      for (const auto& [j, value] : grid.rows[i]) a.rows[i][j] = units[0][i] * value * units[2][j];
    door<T, typename TypeParam::integer> d(a);
    ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
    for (const int op : {0, 1, 2}) {
      d.control[OZR_TEMBRIX_OPERATION] = op;
      for (const auto& unit : units) {
        std::vector<T> b(n);
        b[from] = unit[from], b[to] = -unit[to];
        const bool balances = unit[from] * units[op][to] == unit[to] * units[op][from];
        EXPECT_EQ(d.solve(b), balances ? 0 : OZR_TEMBRIX_NOT_ACCURATE)
            << "type " << type << " operation " << op << " load " << &unit - &units[0];
      }
    }
  }
}

// Loads that are spread over a plate have tiny elements, which rounding hides in single precision. Two free nodes beside it
// are asked for their balance all the same, even after many steps, of which each adds to their x, and where an earlier factor
// on the same handle held them.
TEST(Measure, AsksFreePartsBesideSpreadLoadsForTheirBalance) {
  constexpr int side = 9, plate = side * side;
  typed_matrix<float> a = free_grid(side, 1.F);
  a.rows[0][0] += 1;
  a.rows.push_back({{plate, 1.F}, {plate + 1, -1.F}});
  a.rows.push_back({{plate + 1, 1.F}});
  typed_matrix<float> held = a;
  held.rows[plate][plate] = 2;
  std::vector<float> b(plate + 2);
  for (int i = 0; i < plate; ++i) b[i] = std::sin(static_cast<float>(i));
  b[0] = b[plate] = 1e-5F;
  for (const int steps : {0, 200}) {
    door<float, std::int64_t> d(held);
    d.control[OZR_TEMBRIX_REFINEMENT_STEPS] = steps;
    b[plate + 1] = 0;
    EXPECT_EQ(d.solve(b, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0) << steps;
    d.give(a);
    EXPECT_EQ(d.solve(b, OZR_TEMBRIX_FACTORISE_SOLVE), OZR_TEMBRIX_NOT_ACCURATE) << steps;
    b[plate + 1] = -1e-5F;
    EXPECT_EQ(d.solve(b), 0) << steps;
  }
}

// Rounded conductances nearly hold a net, so refinement takes most of its null vector, and from each net another part.
TEST(Measure, AsksEachNetForTheBalanceOfItsLoads) {
  constexpr int nodes = 60;
  const auto conductance = [](int i) {  // from a node to the next
    return i < 0 || i % nodes == nodes - 1 ? 0 : (i < nodes ? 0.01 : 0.1) * (1 + i % nodes * 6 % 7);
  };
  typed_matrix<float> nets(-2, 2 * nodes);
  for (int i = 0; i < 2 * nodes; ++i) {
    nets.rows[i][i] = static_cast<float>(conductance(i - 1) + conductance(i));
    if (i % nodes < nodes - 1) nets.rows[i][i + 1] = static_cast<float>(-conductance(i));
  }
  door<float, std::int64_t> d(nets);
  ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
  std::vector<float> b(2 * nodes);
  b[0] = 1, b[nodes - 1] = -1;
  EXPECT_EQ(d.solve(b), 0);
  for (int i = nodes; i < 2 * nodes; ++i) {
    b[i] = 1;
    EXPECT_EQ(d.solve(b), OZR_TEMBRIX_NOT_ACCURATE) << i;
    b[i] = 0;
  }
}

// A grounded net and two free ones. A current goes through the first free one, and another into the second, which it can't leave.
TEST(Measure, AsksFreeNetsBesideAGroundedOne) {
  const auto status = [](float conductance, float out) {
    typed_matrix<float> nets(-2, 9);
    for (int i = 0; i < 9; ++i) {
      const float to_next = i < 2 ? 1 : i < 5 ? 0.1F : i == 6 ? 1.1F : conductance;
      if (i % 3 == 2) continue;
      nets.rows[i][i] += to_next, nets.rows[i + 1][i + 1] += to_next;
      nets.rows[i][i + 1] = -to_next;
    }
    nets.rows[0][0] += 1;
    return door<float, std::int64_t>(nets).solve({0, 0, 1, 2, 0, -2, 0, -out, 1},
                                                 OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE);
  };
  for (const float conductance : {4.4F, 7.7F, 11.F, 40.7F}) {
    EXPECT_EQ(status(conductance, 0), OZR_TEMBRIX_NOT_ACCURATE) << conductance;
    EXPECT_EQ(status(conductance, 1), 0) << conductance;
  }
}

// A load on a chain that is held, beside two free nodes, and a battery between resistors that nothing grounds: free parts feel
// neither.
TEST(Measure, AcceptsWhatFreePartsDoNotFeel) {
  const auto join = [](auto& a, int i, int j, auto stiffness) {
    a.rows[i][i] += stiffness, a.rows[j][j] += stiffness;
    a.rows[i][j] -= stiffness;
  };
  typed_matrix<float> springs(-2, 12);
  real_matrix circuit(-2, 5);
  const std::vector<float> chain = {70, 1, 50, 80000, 400, 5, 800, 6, 8};
  for (int i = 0; i < 9; ++i) join(springs, i, i + 1, chain[i]);
  join(springs, 10, 11, 7);
  springs.rows[0][0] += 4;
  door<float, std::int64_t> s(springs);
  EXPECT_EQ(s.solve({0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0}, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0);
  EXPECT_NEAR(s.x[3], 1. / 4 + 1. / 70 + 1 + 1. / 50, 0.01);

  for (const auto& [i, j, ohm] :
       {std::tuple{0, 1, 5500.}, {0, 2, 630.}, {1, 3, 450.}, {1, 3, 230.}, {0, 2, 4.}})
    join(circuit, i, j, 1 / ohm);
  circuit.set(0, 4, 1), circuit.set(1, 4, -1);
  real_door c(circuit);
  EXPECT_EQ(c.solve({0, 0, 0, 0, 9}, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0);
  EXPECT_NEAR(c.x[4], -9. / 5500, 1e-6);
}

// What the first tank drains stays in the next two, whatever the units of those beside them.
TEST(Measure, AsksFreePartsBesideLargeUnitsForTheirBalance) {
  typed_matrix<float> a(11, 5);
  a.rows[0] = {{0, 77.F}};
  a.rows[1] = {{0, -27.F}, {1, 50.F}, {2, -51.F}};
  a.rows[2] = {{0, -50.F}, {1, -50.F}, {2, 51.F}};
  a.rows[3] = {{3, 0x1p22F}, {4, -0x1p21F}};
  a.rows[4] = {{3, -0x1p21F}, {4, 0x1p22F}};
  door<float, std::int64_t> d(a);
  d.control[OZR_TEMBRIX_REFINEMENT_STEPS] = 30;
  EXPECT_EQ(d.solve({1, 0, 0, 0x1p21F, 0.2F}, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), OZR_TEMBRIX_NOT_ACCURATE);
}

// Amplifiers in a row, where a load would outgrow all else, but none is. Two free nodes beside them are asked for their balance.
TEST(Measure, AsksFreePartsBesideAmplifiersForTheirBalance) {
  constexpr int amplifiers = 8, held = amplifiers, free = held + 1;
  for (const float gain : {1e2F, 1e4F}) {
    typed_matrix<float> a(11, free + 2);
    for (int i = 0; i < free; ++i) a.rows[i][i] = 1;
    for (int i = 1; i < amplifiers; ++i) a.rows[i][i - 1] = -gain;
    a.rows[free] = {{free, 3.F}, {free + 1, -3.F}};
    a.rows[free + 1] = {{free, -3.F}, {free + 1, 3.F}};
    std::vector<float> b(free + 2);
    b[held] = 1, b[free] = 1e-4F;
    door<float, std::int64_t> d(a);
    d.control[OZR_TEMBRIX_MATCHING] = 1;
    EXPECT_EQ(d.solve(b, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), OZR_TEMBRIX_NOT_ACCURATE) << gain;
    b[free + 1] = -1e-4F;
    EXPECT_EQ(d.solve(b), 0) << gain;
  }
}

// Conductances and two voltage sources, one of which grounds the first node. Their currents are so large that rounding hides
// the rest of b, yet the circuit is held.
TEST(Measure, AcceptsLargeCurrentsBesideSmallLoads) {
  constexpr float wire = 0x1p20F, bar = 0x1p33F;
  typed_matrix<float> a(-2, 7);
  a.rows[0] = {{0, wire}, {1, -wire}, {6, 1.F}};
  a.rows[1] = {{1, bar + 3 * wire}, {2, -bar}, {3, -wire}, {4, -wire}, {5, -1.F}};
  a.rows[2] = {{2, bar}};
  a.rows[3] = {{3, wire}, {5, 1.F}};
  a.rows[4] = {{4, wire}};
  door<float, std::int64_t> d(a);
  EXPECT_EQ(d.solve({2, 1, 1, 1, 3, -2, 0}, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0);
  EXPECT_NEAR(d.x[3], -2, 1e-4);
  EXPECT_NEAR(d.x[6], 8, 1e-2);
}

// Rounding in the stiff parts of a free plate can explain a whole load on the soft ones.
TYPED_TEST(Measure, AsksSoftPartsBesideStiffOnesForTheirBalance) {
  using T = typename TypeParam::element;
  constexpr int side = 9, plate = side * side;
  const T stiff = sizeof(real_of<T>) == 8 ? 0x1p20 : 0x1p9;
  for (const int type : matrix_types<T>()) {
    if (is_definite(type)) continue;
    typed_matrix<T> a(type, plate);
    const auto join = [&](int i, int j) {
      const T stiffness = i % 4 == 0 && j % 3 == 0 ? stiff : T(1);
      a.rows[i][i] += stiffness, a.rows[j][j] += stiffness;
      a.set(i, j, -stiffness);
      if (type == 11 || type == 13) a.set(j, i, -stiffness);
    };
    for (int i = 0; i < plate; ++i) {
      if (i % side < side - 1) join(i, i + 1);
      if (i < plate - side) join(i, i + side);
    }
    std::vector<T> b(plate);
    b[5] = 1;
    for (const int aids : {0, 1}) {
      door<T, typename TypeParam::integer> d(a);
      d.control[OZR_TEMBRIX_MATCHING] = d.control[OZR_TEMBRIX_PIVOTING] = aids;
      b[50] = 0;
      EXPECT_EQ(d.solve(b, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), OZR_TEMBRIX_NOT_ACCURATE) << type;
      b[50] = -1;
      EXPECT_EQ(d.solve(b), 0) << type;
    }
  }
}

// All steps of a growing population at once. The last ones are so large that rounding in them hides the first, which the load is.
TEST(Measure, AcceptsSolutionsThatGrowBeyondTheirLoad) {
  constexpr int steps = 80;
  constexpr double growth = 2.1;
  real_matrix a(11, steps);
  for (int i = 0; i < steps; ++i) {
    a.set(i, i, 1);
    if (i > 0) a.set(i, i - 1, -growth);
  }
  std::vector<double> b(steps);
  b[0] = 1;
  real_door d(a);
  EXPECT_EQ(d.solve(b, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0);
  for (const int i : {0, 40, 79}) EXPECT_NEAR(d.x[i] / std::pow(growth, i), 1, 1e-12) << i;
}

// Two constraints that nearly say the same, late in an optimisation. The forces that hold them are so large that b is lost
// beside them, but they are the only ones.
TEST(Measure, FindsSolutionsThatHideTheRightSide) {
  constexpr double apart = 1e-7, weight = 100;
  for (const int type : {-2, 11}) {
    real_matrix a(type, 4);
    a.rows[0] = {{0, 1e-8}, {2, 1.}, {3, 1 + apart}};
    a.rows[1] = {{1, weight}, {2, 1.}, {3, 1.}};
    if (type == 11) a.rows[2] = {{0, 1.}, {1, 1.}}, a.rows[3] = {{0, 1 + apart}, {1, 1.}};
    real_door d(a);
    EXPECT_EQ(d.solve({1, 1, 1, 1}, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0) << type;
    const double force = weight / apart;
    EXPECT_TRUE(close<double>({d.x[0], d.x[1], d.x[2] / force, d.x[3] / force}, {0, 1, -1, 1}, 1e-6)) << type;
  }

  // A search comes by an x that is right in each row, but leaves a tenth of b.
  constexpr double bit = 0x1p-16;
  real_matrix a(11, 5);
  a.rows = {{{0, 1e6}, {3, 0.75}, {4, 0.75 + bit}},
            {{1, 1e6}, {3, 0.75}, {4, 0.75 + 2 * bit}},
            {{2, 1e-4}, {3, -0.75}, {4, -0.75 + bit}},
            {{0, 0.75}, {1, 0.75}, {2, -0.75}},
            {{0, 0.75 + bit}, {1, 0.75 + 2 * bit}, {2, -0.75 + bit}}};
  EXPECT_EQ(real_door(a).solve({-1, 0, 0.25, 0.5, -0.25}, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0);
}

// Constraints that depend on each other, and right sides that are off by next to nothing, as in the last steps of an
// optimiser. It goes on with what comes with the refusal, so that must not be a huge x which hides the rest.
TEST(Measure, RefusesWithASoundSolution) {
  constexpr int variables = 40, constraints = 16, n = variables + constraints;
  int large = 0;
  for (unsigned seed = 0; seed < 200; ++seed) {
    const std::vector<double> exponents = random_numbers<double>(variables, seed),
                              entries = random_numbers<double>(4 * constraints, seed + 1000),
                              x = random_numbers<double>(n, seed + 2000);
    real_matrix a(-2, n);
    for (int i = 0; i < variables; ++i) a.set(i, i, -std::pow(10, 4 * exponents[i]));
    for (int r = variables; r < n; ++r) {
      if (r % 4 == 3) {  // the sum of the last two
        for (const int other : {r - 1, r - 2})
          for (const auto& [j, value] : std::map(a.rows[other])) a.set(j, r, a.rows[j][r] + value);
      } else {
        for (int k = 0; k < 4; ++k) a.set((7 * r + 11 * k) % variables, r, entries[4 * (r - variables) + k]);
      }
    }
    std::vector<double> b = a.times(x);
    b[n - 1] += 1e-9;
    real_door d(a);
    EXPECT_EQ(d.solve(b, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), OZR_TEMBRIX_NOT_ACCURATE) << seed;
    large += std::ranges::any_of(d.x, [](double unknown) { return !(std::abs(unknown) < 1000); });
  }
  EXPECT_LE(large, 10);
}

TEST(Measure, RefusesWhatSinglePrecisionCannotHold) {
  typed_matrix<float> a(11, 2);
  a.set(0, 0, 1e-30F), a.set(1, 1, 1);
  door<float, std::int64_t> d(a);
  EXPECT_EQ(d.solve({1e5F, 1}, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0);
  EXPECT_EQ(d.solve({1e20F, 1}), OZR_TEMBRIX_NOT_ACCURATE);
}

}  // namespace
}  // namespace ozr::test
