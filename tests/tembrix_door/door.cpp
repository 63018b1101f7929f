// The contract of ozr/tembrix.h, through the exported names.
#include "tests/support/door.h"

#include <gtest/gtest.h>

#include <functional>

#include "platform/core/test_hooks.h"
#include "tests/support/failures.h"
#include "tests/support/supernodal.h"

namespace ozr::test {
namespace {

using ozr_core::tuned_answer;
using real_door = door<double, std::int64_t>;
using real_matrix = typed_matrix<double>;

template <class Build>
struct Door : testing::Test {};
TYPED_TEST_SUITE(Door, all_builds);

TYPED_TEST(Door, SolvesEveryTypeInEveryFormWithoutRefinement) {
  using T = typename TypeParam::element;
  const tuned_answer narrow("widest panel", 10);
  const struct {
    int base, block, similarity, pivoting;
  } forms[] = {{1, 1, 0, 0}, {0, 1, 0, 1}, {1, 3, 0, 1}, {0, 3, 0, 2}, {1, 1, -80, 0}, {0, 1, -40, 1}};
  for (const int type : matrix_types<T>()) {
    const auto a = typed_matrix<T>::grid(type, 6, 5, 3, 3, 7);
    for (const auto& form : forms) {
      SCOPED_TRACE(testing::Message() << "type " << type << " form " << &form - forms);
      door<T, typename TypeParam::integer> d(a, form.base, form.block);
      if (form.similarity) d.control[OZR_TEMBRIX_BLOCKS] = form.similarity;
      d.control[OZR_TEMBRIX_PIVOTING] = form.pivoting;
      d.control[OZR_TEMBRIX_POSITIVE_PIVOTS] = d.control[OZR_TEMBRIX_NEGATIVE_PIVOTS] = -7;
      ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
      const bool inertia = type == -2 || type == -4;
      EXPECT_EQ(d.control[OZR_TEMBRIX_POSITIVE_PIVOTS], inertia ? 180 : -7);
      EXPECT_EQ(d.control[OZR_TEMBRIX_NEGATIVE_PIVOTS], inertia ? 90 : -7);
      d.a = {};
      d.ia = d.ja = {};
      for (const int op : {0, 1, 2}) {
        d.control[OZR_TEMBRIX_OPERATION] = op;
        d.control[OZR_TEMBRIX_OVERWRITE_B] = 0;
        EXPECT_TRUE(d.solves(a, 1 + op)) << "operation " << op;
        EXPECT_EQ(d.control[OZR_TEMBRIX_STEPS_MADE], 0);

        const std::vector<T> whole = d.x;
        d.control[OZR_TEMBRIX_OVERWRITE_B] = 1;
        for (const int stage : {OZR_TEMBRIX_FORWARD, OZR_TEMBRIX_DIAGONAL, OZR_TEMBRIX_BACKWARD})
          EXPECT_EQ(d.solve(d.b, stage), 0);
        EXPECT_TRUE(close(d.b, whole, tolerance<T>(10))) << "operation " << op;
      }
    }
  }
}

TYPED_TEST(Door, DeliversTheSchurBlockAndSolvesAroundIt) {
  using T = typename TypeParam::element;
  const tuned_answer narrow("widest panel", 4);
  for (const int type : matrix_types<T>()) {
    for (const auto& [mode, block, similarity] : {std::array{1, 1, 0}, {2, 1, 0}, {2, 2, 0}, {1, 1, -60}}) {
      SCOPED_TRACE(testing::Message() << "type " << type << " mode " << mode << " block " << block
                                      << " similarity " << similarity);
      const auto a = typed_matrix<T>::grid(type, 7, 6, 1, 2, 3);
      door<T, typename TypeParam::integer> d(a, 1, block);
      if (similarity) d.control[OZR_TEMBRIX_BLOCKS] = similarity;
      d.control[OZR_TEMBRIX_SCHUR] = mode;
      d.control[OZR_TEMBRIX_PIVOTING] = mode == 2;
      d.perm.resize(d.n);
      std::vector<std::int64_t> marked;
      for (std::int64_t i = 0; i < a.order(); ++i) {
        if ((d.perm[i / block] = i / block % 7 == 3)) marked.push_back(i);
      }
      const std::size_t k = marked.size();
      d.x.assign(k * k, not_a_number<T>());
      ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
      const std::vector<T> schur = d.x, solution = random_numbers<T>(a.order(), 3);

      // The forward stage leaves the right-hand side of S x2.
      ASSERT_EQ(d.solve(a.times(solution), OZR_TEMBRIX_FORWARD), 0);
      std::vector<T> between = d.x;
      for (std::size_t i = 0; i < k; ++i) {
        T sum = 0;
        for (std::size_t j = 0; j < k; ++j) sum += schur[i * k + j] * solution[marked[j]];
        EXPECT_LE(std::abs(sum - between[marked[i]]), tolerance<T>(k, 100));
      }
      if (mode == 2) {
        ASSERT_EQ(d.solve(between, OZR_TEMBRIX_DIAGONAL), 0);
        between = d.x;
        EXPECT_TRUE(d.solves(a, 2));
      } else {
        for (const auto row : marked) between[row] = solution[row];
      }
      ASSERT_EQ(d.solve(between, OZR_TEMBRIX_BACKWARD), 0);
      EXPECT_TRUE(close(d.x, solution, tolerance<T>(10, 10)));
    }
  }
}

TEST(Door, PartialSolvesAgreeWithWholeOnesInTheMarkedRows) {
  for (const int type : {2, -2, 11}) {
    const auto a = real_matrix::grid(type, 30, 20, 1, 1, 5);
    real_door d(a);
    for (int i = 0; i < d.n; ++i) d.perm.push_back(i % 11 == 0 ? 1 : i % 2 * 2);
    d.control[OZR_TEMBRIX_PARTIAL_SOLVE] = 1;
    ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
    const auto only_marked = [&](std::vector<double> v, bool cut) {
      for (std::size_t i = 0; cut && i < v.size(); ++i) v[i] = d.perm[i % d.n] == 1 ? v[i] : 0;
      return v;
    };
    const auto b = random_numbers<double>(2 * d.n, 1);
    for (const int mode : {1, 2, 3}) {
      d.control[OZR_TEMBRIX_PARTIAL_SOLVE] = 0;
      ASSERT_EQ(d.solve(only_marked(b, mode != 3)), 0);
      const auto whole = d.x;
      d.control[OZR_TEMBRIX_PARTIAL_SOLVE] = mode;
      ASSERT_EQ(d.solve(b), 0);
      EXPECT_TRUE(close(only_marked(d.x, mode != 2), only_marked(whole, mode != 2), 1e-14))
          << type << " mode " << mode;
    }
  }
}

TEST(Door, TakesRowsInAnyOrderWithRepeatsAndWithoutDiagonals) {
  // 0 2 1
  // 2 0 0
  // 1 0 3
  real_door d(real_matrix(-2, 3));
  d.ia = {1, 4, 4, 6};
  d.ja = {3, 2, 2, 3, 3};
  d.a = {1, 0.5, 1.5, 1, 2};
  d.control[OZR_TEMBRIX_PIVOTING] = 1;
  ASSERT_EQ(d.solve({7, 2, 10}, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0);
  EXPECT_TRUE(close(d.x, {1, 2, 3}, 1e-15));
  EXPECT_EQ(d.b, (std::vector<double>{7, 2, 10}));
  EXPECT_EQ(d.control[OZR_TEMBRIX_NEGATIVE_PIVOTS], 1);
}

TEST(Door, SolvesMatricesWithoutTheRegularityOfAGrid) {
  for (const int type : {2, -2, 11}) {
    std::vector<real_matrix> matrices(6, real_matrix(type, 700));
    matrices[0] = real_matrix(type, 1);
    for (int i = 1; i < 700; ++i) {
      matrices[2].set(0, i, 1);                                           // a star
      if (i % 50 != 0) matrices[3].set(i, i - 1, -1);                     // chains that don't meet
      for (int j = 0; j < i && i < 250; ++j) matrices[4].set(j, i, 0.5);  // a clique among lone rows
      matrices[5].set(i * 367 / 4 % i, i, -1);                            // a tree
    }
    matrices.push_back(real_matrix::grid(type, 700, 1, 1, 1, 1500));
    for (real_matrix& a : matrices) {
      a.dominate();
      for (const int leaves : {1, 2, 64}) {
        const tuned_answer cut("leaves of the subtree map", leaves);
        EXPECT_TRUE(real_door(a).solves(a, 1, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE))
            << type << " matrix " << &a - matrices.data();
      }
    }
  }
}

TEST(Door, GroupsOnlyRowsThatAreAlikeToAllOfTheirGroup) {
  // Each row of the chain is alike to the one before it, and so are the lone rows. As two groups they'd fill 40 GB.
  real_matrix a(2, 100'000);
  for (int i = 1; i < 50'000; ++i) a.set(i, i - 1, -1);
  a.dominate();
  real_door d(a);
  d.control[OZR_TEMBRIX_BLOCKS] = -60;
  EXPECT_TRUE(d.solves(a, 1, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
}

TEST(Door, KeepsSeveralFactorsAndLosesOnlyTheOneThatFails) {
  const auto first = real_matrix::grid(2, 9, 8), second = real_matrix::grid(2, 9, 8, 1, 1, 0, 2);
  real_door d(first);
  d.factors_kept = 2;
  ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
  d.factor_number = 2;
  EXPECT_EQ(d.solve(random_numbers<double>(72, 1)), OZR_TEMBRIX_WRONG_CALL);
  d.give(second);
  EXPECT_TRUE(d.solves(second, 1, OZR_TEMBRIX_FACTORISE_SOLVE));

  d.control[OZR_TEMBRIX_NAN_TEST] = 1;
  for (const auto& [value, error] :
       {std::pair{-1.0, OZR_TEMBRIX_SINGULAR}, {not_a_number<double>(), OZR_TEMBRIX_NOT_A_NUMBER}}) {
    d.a.back() = value;
    EXPECT_EQ(d.call(OZR_TEMBRIX_FACTORISE), error);
    EXPECT_EQ(d.call(OZR_TEMBRIX_SOLVE), OZR_TEMBRIX_WRONG_CALL);
  }
  d.factor_number = 1;
  EXPECT_TRUE(d.solves(first, 2));
  d.give(second);
  EXPECT_TRUE(d.solves(second, 1, OZR_TEMBRIX_FACTORISE_SOLVE));
  EXPECT_EQ(d.solve({}), 0);
}

// Lone rows make supernodes of their own, in which no pivot can be chosen.
TEST(Door, RefinesAfterAReplacedPivotAndOwnsUpWhenThatDoesNotHelp) {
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

TEST(Door, SolvesWhatRefinementCannotAfterFewReplacedPivots) {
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
TEST(Door, SolvesCyclicShiftsAfterReplacedPivots) {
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
TYPED_TEST(Door, KeepsPivotsThatAreSmallByTheirUnitsOnly) {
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
TYPED_TEST(Door, SolvesForEachUnknownInItsUnit) {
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
TYPED_TEST(Door, SolvesWhatOnlyTinyEntriesTell) {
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
TEST(Door, SolvesWhereMostUnknownsAreZero) {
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

// Without a solution, x could only be so large that b is lost beside it. And the search must not go on in vain.
TEST(Door, RefusesRightSidesThatNoSolutionHas) {
  real_matrix twice(11, 2), square(-2, 4);
  twice.rows = {{{0, -6.}, {1, 7.}}, {{0, -6.}, {1, 7.}}};
  for (int i = 0; i < 4; ++i) square.set(i, i, 2);
  for (const auto& [i, j] : {std::pair{0, 1}, {0, 2}, {1, 3}, {2, 3}}) square.set(i, j, -1);
  for (const int aids : {0, 1}) {
    for (const auto& [a, b] : {std::pair{twice, std::vector{1., 5.}}, {square, {1., 0., 0., 0.}}}) {
      real_door d(a);
      d.control[OZR_TEMBRIX_MATCHING] = d.control[OZR_TEMBRIX_PIVOTING] = aids;
      EXPECT_EQ(d.solve(b, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), OZR_TEMBRIX_NOT_ACCURATE);
      EXPECT_LT(d.control[OZR_TEMBRIX_STEPS_MADE], 10);
    }
  }
}

// Two rows say the same in units that differ by 1024, and b has other values there. It is largest in the third.
TEST(Door, RefusesWhatTheLargestRowsOfTheRightSideWouldHide) {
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
// any will do that gives b again. What can be made of the third doesn't, and of the fourth not in every row; but that
// comes as near as it can.
TEST(Door, AcceptsWhatGivesTheRightSideAgainInSinglePrecision) {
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
                      {1, 1, 1, 1},
                      OZR_TEMBRIX_NOT_ACCURATE}};
  for (const auto& [rows, b, x, status] : cases) {
    typed_matrix<float> a(11, static_cast<int>(rows.size()));
    a.rows = rows;
    door<float, std::int64_t> d(a);
    EXPECT_EQ(d.solve(b, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), status) << b[0];
    for (std::size_t i = 0; i < x.size(); ++i) EXPECT_NEAR(d.x[i], x[i], 1e-2) << b[0];
  }
}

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

// The last pivots of these are rounding as well, but some are large enough to be kept.
TEST(Door, RefusesSolutionsThatAreRoundingAlone) {
  real_door d(free_grid(300, 1.));
  std::vector<double> b(300 * 300);
  for (std::size_t i = 0; i < b.size(); ++i) b[i] = i % 2 ? 1 : -1;
  EXPECT_EQ(d.solve(b, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE), 0);
  EXPECT_EQ(d.control[OZR_TEMBRIX_REPLACED_PIVOTS], 0);
  b[77] += 1;
  EXPECT_EQ(d.solve(b), OZR_TEMBRIX_NOT_ACCURATE);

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

// The last pivot of a grid without a fixed point is rounding alone. Kept, it would bring any multiple of the
// constant vector into the solution.
TEST(Door, ReplacesPivotsThatAreRoundingWhateverTheUnit) {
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
TEST(Door, MeasuresSolutionsAtTheEndOfTheRange) {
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
}

TEST(Door, MakesTheStepsOfRefinementThatAreAskedFor) {
  const auto a = real_matrix::grid(11, 9, 8);
  real_door d(a);
  d.control[OZR_TEMBRIX_REFINEMENT_STEPS] = 2;
  d.control[OZR_TEMBRIX_OPERATION] = 2;
  EXPECT_TRUE(d.solves(a, 2, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
  EXPECT_EQ(d.control[OZR_TEMBRIX_STEPS_MADE], 2);
}

TEST(Door, WrongCallsChangeNothing) {
  using spoil = std::function<void(real_door&)>;
  const auto with = [](std::initializer_list<std::pair<int, int>> words) -> spoil {
    return [words = std::vector(words)](real_door& d) {
      d.perm.assign(d.n, 0);
      d.perm[1] = 1;
      for (const auto& [position, value] : words) d.control[position] = value;
    };
  };
  const std::pair<int, spoil> wrong[] = {
      {21, [](auto&) {}},
      {11, [](auto& d) { d.type = 1; }},
      {11, [](auto& d) { d.n = 0; }},
      {11, [](auto& d) { d.factors_kept = 0; }},
      {11, [](auto& d) { d.ia = {}; }},
      {11, [](auto& d) { d.ja = {}; }},
      {11, [](auto& d) { d.ia[2] = 1; }},
      {11, [](auto& d) { d.control[OZR_TEMBRIX_ZERO_BASED] = 1; }},
      {11, [](auto& d) { d.ja[0] = d.n + 1; }},
      {11, [](auto& d) { d.ja.back() = 1; }},
      {11, [](auto& d) { d.control[OZR_TEMBRIX_SCHUR] = 1; }},  // without marks
      {11, [](auto& d) { d.control[OZR_TEMBRIX_MATCHING] = 1, d.a = {}; }},
      {11, [](auto& d) { d.control[OZR_TEMBRIX_OUT_OF_CORE] = 2, d.factors_kept = 2; }},
      {11, with({{OZR_TEMBRIX_SCHUR, 3}})},
      {11, with({{OZR_TEMBRIX_PARTIAL_SOLVE, 4}})},
      {11, with({{OZR_TEMBRIX_OUT_OF_CORE, 2}, {OZR_TEMBRIX_PARTIAL_SOLVE, 1}})},
      {11, with({{OZR_TEMBRIX_OUT_OF_CORE, 2}, {OZR_TEMBRIX_BLOCKS, 2}})},
      {12, with({{OZR_TEMBRIX_CHANGED_ROWS, 1}, {OZR_TEMBRIX_PARTIAL_SOLVE, 1}})},
      {13, with({{OZR_TEMBRIX_SCHUR, 2}})},
      {12, [](auto& d) { d.factor_number = 2; }},
      {13, [](auto& d) { d.b = {}; }},
      {22, [](auto& d) { d.a = {}; }},
      {22, [](auto& d) { d.type = 2; }},
      {22, [](auto& d) { --d.n; }},
      {22, [](auto& d) { d.factor_number = d.factors_kept = 2; }},
      {23, [](auto& d) { d.nrhs = -1; }},
      {33, [](auto& d) { d.x = {}; }},
      {33, [](auto& d) { d.factor_number = 0; }},
      {33, with({{OZR_TEMBRIX_OPERATION, 3}})},
      {331, with({{OZR_TEMBRIX_PARTIAL_SOLVE, -1}})},
  };
  const auto a = real_matrix::grid(-2, 4, 3), other = real_matrix::grid(-2, 4, 3, 1, 1, 0, 2);
  real_door good(a);
  EXPECT_EQ(good.call(OZR_TEMBRIX_FACTORISE), OZR_TEMBRIX_WRONG_CALL);
  ASSERT_TRUE(good.solves(a, 1, OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE));
  for (const auto& entry : wrong) {
    SCOPED_TRACE(&entry - wrong);
    real_door d(other);
    d.b = d.x = good.b;
    d.nrhs = 1;
    d.control[OZR_TEMBRIX_STEPS_MADE] = d.control[OZR_TEMBRIX_REPLACED_PIVOTS] = 5;
    entry.second(d);
    const auto before = std::tuple(good.handle, d.control, d.b, d.x);
    d.handle = good.handle;
    EXPECT_EQ(d.call(entry.first), OZR_TEMBRIX_WRONG_CALL);
    EXPECT_EQ(std::tuple(std::exchange(d.handle, {}), d.control, d.b, d.x), before);
    ASSERT_TRUE(good.solves(a));
    EXPECT_EQ(good.control[OZR_TEMBRIX_STEPS_MADE], 0);
  }

  door<double, std::int32_t> narrow(a);
  narrow.handle = good.handle;
  EXPECT_EQ(narrow.call(OZR_TEMBRIX_FACTORISE), OZR_TEMBRIX_WRONG_CALL);
  narrow.handle = {};

  with({{OZR_TEMBRIX_SCHUR, 1}})(good);
  ASSERT_EQ(good.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
  for (const int phase : {23, 33, 332}) EXPECT_EQ(good.call(phase), OZR_TEMBRIX_WRONG_CALL) << phase;
}

TEST(Door, ReleaseReadsOnlyTheHandle) {
  const ozr_core::allocation_watch watch;
  real_door d(real_matrix::grid(11, 5, 4));
  ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
  for (int again = 0; again < 2; ++again) {
    const std::int64_t phase = OZR_TEMBRIX_RELEASE;
    std::int64_t error = 1;
    auto* const gone = reinterpret_cast<std::int64_t*>(alignof(std::int64_t));  // no page lies there
    ozr_pds_tembrix(d.handle.data(), gone, gone, gone, &phase, gone, gone, gone, gone, gone, gone, gone, gone,
                    gone, gone, &error);
    EXPECT_EQ(error, 0);
    EXPECT_EQ(d.handle, (std::array<void*, 64>{}));
    EXPECT_EQ(watch.live_blocks(), 0);
  }
}

TEST(Door, SurvivesEveryRefusedAllocation) {
  for (const auto& [type, blocks] : {std::pair{2, 0}, {-2, -50}, {11, 2}}) {
    const auto a = real_matrix::grid(type, 5, 4, 1, 2);
    for_each_refused_allocation([&] {
      door<double, std::int32_t> d(a, 1, blocks > 1 ? blocks : 1);
      d.control[OZR_TEMBRIX_BLOCKS] = blocks;
      d.control[OZR_TEMBRIX_REFINEMENT_STEPS] = 1;
      for (const int phase : {OZR_TEMBRIX_ANALYSE, OZR_TEMBRIX_FACTORISE, OZR_TEMBRIX_SOLVE}) {
        const int error = d.solve(a.times(std::vector<double>(40, 1)), phase);
        if (error == 0) continue;
        EXPECT_EQ(error, OZR_TEMBRIX_NO_MEMORY);
        EXPECT_EQ(d.handle == decltype(d.handle){}, phase == OZR_TEMBRIX_ANALYSE);
        EXPECT_EQ(d.call(phase), 0);
      }
      EXPECT_TRUE(close(d.x, std::vector<double>(40, 1), 1e-14));
    });
  }
}

}  // namespace
}  // namespace ozr::test
