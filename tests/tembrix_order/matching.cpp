// Matching and scaling: the core's functions, and what they do for the front door.
#include "src/tembrix/door/matching.h"

#include <gtest/gtest.h>

#include <cmath>

#include "src/tembrix/door/exponents.h"
#include "tests/support/door.h"
#include "tests/support/failures.h"
#include "tests/support/supernodal.h"
#include "tests/tembrix_order/graphs.h"

namespace ozr::test {
namespace {

using namespace ozr::tembrix::door;
using ozr::tembrix::error_of;
using i32 = std::int32_t;
using i64 = std::int64_t;

// Negative numbers stand for places without an entry.
using dense_moduli = std::vector<std::vector<double>>;
// Not the same as 0, which is an entry that is stored but has no size.
constexpr double none = -1;

// Hands a dense matrix to one of the two forms, match_rows or match_pairs, as compressed rows.
// Only exponents are passed on, not the moduli themselves. `most_exponent` bounds the exponents of
// the scaling factors.
pivot_aids<i32> match(decltype(match_rows<i32>) form, const dense_moduli& a, int most_exponent = 700) {
  std::vector<i64> row_start{0};
  std::vector<i32> col_index;
  std::vector<std::int16_t> exponents;
  for (const std::vector<double>& row : a) {
    for (i32 j = 0; j < std::ssize(row); ++j)
      if (row[j] != none) col_index.push_back(j), exponents.push_back(exponent_of(row[j]));
    row_start.push_back(exponents.size());
  }
  return form({std::ssize(a), row_start.data(), col_index.data(), exponents.data()}, most_exponent);
}

// Moduli from 2^-spread to 2^spread in one of `sparsity` places, a few of them 0.
dense_moduli random_moduli(int n, int sparsity, int spread, std::mt19937& random) {
  dense_moduli a(n, std::vector(n, none));
  // With a spread of 0 each entry that is not 0 is exactly 1, which makes many matchings equally
  // good.
  std::uniform_real_distribution<double> exponent(-spread, spread);
  for (std::vector<double>& row : a)
    for (double& entry : row)
      if (random() % sparsity == 0) entry = random() % 10 ? std::exp2(exponent(random)) : 0;
  return a;
}

// Of the moduli, rounded up to powers of two.
double log_product(const dense_moduli& a, const i32* row_of) {
  double sum = 0;
  for (std::size_t j = 0; j < a.size(); ++j) {
    const double modulus = a[row_of[j]][j];
    // An exact power of two goes up to the next: 1 counts as 2, and 5 as 8. A place without an
    // entry, or with a 0, makes the whole sum minus infinity, so such a matching never beats a
    // real one.
    sum += modulus > 0 ? std::ilogb(modulus) + 1 : -INFINITY;
  }
  return sum;
}

// `scaling` holds the n factors of the columns first and those of the rows after them. A place
// without an entry stays negative, so it passes any upper limit.
double scaled(const dense_moduli& a, const pivot_aids<i32>& aids, i64 i, i64 j) {
  return aids.scaling[a.size() + i] * a[i][j] * aids.scaling[j];
}

void expect_exact_factors_and_no_entry_above_2(const dense_moduli& a, const pivot_aids<i32>& aids) {
  // Powers of two change only the exponents of the entries, so scaling by them does not round as
  // long as nothing leaves the range.
  for (const double factor : aids.scaling) ASSERT_EQ(factor, std::exp2(std::ilogb(factor)));
  for (std::size_t i = 0; i < a.size(); ++i)
    for (std::size_t j = 0; j < a.size(); ++j) ASSERT_LE(scaled(a, aids, i, j), 2.000001) << i << " " << j;
}

// Compares the matching with the best of all permutations, at most 720 for 6 rows. Several
// matchings may share the largest product, so the products are compared and not the rows.
TEST(Matching, HasTheLargestProductOrSaysThatThereIsNone) {
  std::mt19937 random(1);
  int singular = 0;
  for (int round = 0; round < 1500; ++round) {
    const int n = 1 + round % 6;
    const dense_moduli a = random_moduli(n, 1 + round / 6 % 2, round % 5 * 10, random);
    std::vector<i32> row_of(n);
    // Ascending order is the first permutation; from any other start the loop would miss those
    // before it.
    std::iota(row_of.begin(), row_of.end(), 0);
    double best = -INFINITY;
    do best = std::max(best, log_product(a, row_of.data()));
    while (std::ranges::next_permutation(row_of).found);
    // The function returns 0 when nothing goes wrong. The checks inside are EXPECT, since a failed
    // ASSERT returns without a value and this function must return an int.
    const int error = error_of([&] {
      const pivot_aids<i32> aids = match(match_rows<i32>, a);
      EXPECT_TRUE(is_permutation(std::vector(aids.matched_row.begin(), aids.matched_row.end())));
      EXPECT_NEAR(log_product(a, aids.matched_row.data()), best, 1e-9) << round;
      return 0;
    });
    ASSERT_EQ(error, best == -INFINITY ? OZR_TEMBRIX_SINGULAR : 0) << round;
    singular += error != 0;
  }
  // Both outcomes have to occur often, or the rounds would test only one of them.
  EXPECT_GT(singular, 100);
  EXPECT_LT(singular, 1000);
}

TEST(Matching, ScalesMatchedEntriesToAboutOneAndNoOtherAbove) {
  std::mt19937 random(2);
  for (const int spread : {0, 2, 60}) {
    dense_moduli a = random_moduli(300, 80, spread, random);
    // 7 and 300 have no common factor, so this puts a 1 into each column once. A matching
    // therefore exists, however sparse the random part is.
    for (int i = 0; i < 300; ++i) a[i][(7 * i + 1) % 300] = 1;
    const pivot_aids<i32> aids = match(match_rows<i32>, a);
    expect_exact_factors_and_no_entry_above_2(a, aids);
    // The limits allow for both the matching's rounding to powers of two and the factors': a
    // matched entry ends between 1/2 and 2.
    for (int j = 0; j < 300; ++j) ASSERT_GE(scaled(a, aids, aids.matched_row[j], j), 0.499999);

    // match_pairs needs a symmetric matrix. The larger of the two moduli also wins over an absent
    // entry, so the pattern becomes symmetric as well.
    for (int i = 0; i < 300; ++i)
      for (int j = 0; j < i; ++j) a[i][j] = a[j][i] = std::max(a[i][j], a[j][i]);
    const pivot_aids<i32> pairs = match(match_pairs<i32>, a);
    expect_exact_factors_and_no_entry_above_2(a, pairs);
    for (int i = 0; i < 300; ++i) {
      // Equal factors for row and column keep the scaled matrix symmetric.
      ASSERT_EQ(pairs.scaling[i], pairs.scaling[300 + i]);
      // A negative partner means that the row stays alone.
      if (pairs.partner[i] < 0) continue;
      ASSERT_EQ(pairs.partner[pairs.partner[i]], i);
      ASSERT_GE(scaled(a, pairs, i, pairs.partner[i]), 0.499999);
    }
  }
}

TEST(Matching, KeepsADiagonalThatIsAsGoodAsAny) {
  // Exchanging rows 0 and 1, or 0 and 2, gives the same product of 1 as the diagonal, but would
  // move rows for nothing.
  const pivot_aids<i32> aids = match(match_rows<i32>, {{1, 1, 1}, {1, 1, none}, {1, none, 1}});
  EXPECT_TRUE(std::ranges::equal(aids.matched_row, std::vector{0, 1, 2}));
}

TEST(Matching, FactorsStayInRange) {
  // The matching's own factors grow by 16 from row to row.
  dense_moduli chain(100, std::vector(100, none));
  // The second assignment overwrites the first in row 0, whose only entry is thus 16. The matrix
  // is triangular, so the diagonal is the only matching. Balancing each 16 against the 1 beside it
  // would take factors up to about 2^(4 * 99), far beyond the 2^96 allowed below.
  for (int i = 0; i < 100; ++i) chain[i][i] = 1, chain[i][std::max(i - 1, 0)] = 16;
  // An entry of 2^-140 needs about 2^140 in all, more than one factor may have. The row's and the
  // column's have to share it.
  for (const dense_moduli& a : {chain, dense_moduli{{0x1p-140, 0x1p-145}, {none, 0x1p-130}}}) {
    const pivot_aids<i32> aids = match(match_rows<i32>, a, 96);
    expect_exact_factors_and_no_entry_above_2(a, aids);
    for (const double factor : aids.scaling) ASSERT_LE(std::abs(std::ilogb(factor)), 96);
    // The price of the bounded factors: matched entries may drop to 1/32 here, where the test
    // above asks for about 1/2.
    for (std::size_t j = 0; j < a.size(); ++j) ASSERT_GE(scaled(a, aids, aids.matched_row[j], j), 1.0 / 32);
  }
}

TEST(Matching, PairsRowsWithAWeakDiagonal) {
  // Each case gives the matrix and the partner of each row, -1 for a row that stays alone. In the
  // odd cycle one row must be left out, and it is row 1, whose 0.1 is the largest diagonal. In the
  // last case row 2 has a 0 on the diagonal and goes with row 1, where the entry is 3, not with
  // row 0, where it is 1.
  const std::pair<dense_moduli, std::vector<i32>> cases[] = {
      {{{0, 5}, {5, 1}}, {1, 0}},
      {{{0.5, 1}, {1, 0.5}}, {-1, -1}},  // matched with each other, but either is a pivot
      {{{0.001, 1}, {1, 0.5}}, {1, 0}},
      {{{none, 1, 1}, {1, 0.1, 1}, {1, 1, 0.001}}, {2, -1, 0}},  // an odd cycle
      {{{4, none, 1}, {none, 4, 3}, {1, 3, 0}}, {-1, 2, 1}}};
  for (const auto& [a, partner] : cases) {
    const pivot_aids<i32> aids = match(match_pairs<i32>, a);
    EXPECT_EQ(std::vector(aids.partner.begin(), aids.partner.end()), partner);
    // The form for pairs gives partners only and leaves the matched rows empty.
    EXPECT_FALSE(aids.matched_row);
  }
}

template <class Build>
struct MatchingDoor : testing::Test {};
TYPED_TEST_SUITE(MatchingDoor, all_builds);

TYPED_TEST(MatchingDoor, SolvesWithZerosOnTheDiagonalAndRowsOfAnySize) {
  using T = typename TypeParam::element;
  const auto tame = typed_matrix<T>::grid(is_complex<T> ? 13 : 11, 12, 11, 3, 1, 20);
  const i64 n = tame.order();
  // Powers from 10^-10 to 10^10. As 5 and 21 have no common factor, 21 rows in a row get 21
  // different sizes: -10, -5, 0, 5, 10, -6 and so on as exponents.
  const auto size = [](i64 i) { return static_cast<real_of<T>>(std::pow(10.0, i * 5 % 21 - 10)); };
  typed_matrix<T> a(tame.type, n);
  // Row i moves to (7i + 100) mod n, one to one as long as 7 does not divide n. The old diagonal
  // thus leaves its place, and each row is multiplied by the size of its new place.
  tame.for_each(0,
                [&](i64 i, i64 j, T value) { a.set((i * 7 + 100) % n, j, value * size((i * 7 + 100) % n)); });

  door<T, typename TypeParam::integer> d(a);
  d.control[OZR_TEMBRIX_MATCHING] = 1;
  ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
  EXPECT_EQ(d.control[OZR_TEMBRIX_REPLACED_PIVOTS], 0);
  EXPECT_TRUE(d.solves(a, 2));
  EXPECT_EQ(d.control[OZR_TEMBRIX_STEPS_MADE], 0);

  // Transposed, it is the unknowns that are of any size. The stages get no refinement that could hide
  // a fault.
  const std::vector<T> expected = random_numbers<T>(n, 3);
  for (const int op : {1, 2}) {
    d.control[OZR_TEMBRIX_OPERATION] = op;
    std::vector<T> x = expected;
    // Dividing the unknowns by the sizes cancels the factors of the rows in the transposed
    // product, so the right side has ordinary numbers. Multiplying back after the solve makes all
    // unknowns alike in size, and one tolerance fits them all.
    for (i64 i = 0; i < n; ++i) x[i] /= size(i);
    d.x = a.times(x, op);
    // Each stage works on what the one before left in d.x, so the order is fixed.
    for (const int stage : {OZR_TEMBRIX_FORWARD, OZR_TEMBRIX_DIAGONAL, OZR_TEMBRIX_BACKWARD})
      ASSERT_EQ(d.solve(d.x, stage), 0);
    for (i64 i = 0; i < n; ++i) d.x[i] *= size(i);
    EXPECT_TRUE(close(d.x, expected, tolerance<T>(10, 10)));
  }
}

// A positive block of 150 rows, and 50 constraints without a diagonal in front of it.
template <class T>
typed_matrix<T> saddle_point(int type) {
  typed_matrix<T> a(type, 200);
  for (int i = 50; i < 200; ++i) {
    // A row has at most four neighbours in the block, each of modulus about 1.03 or less. Their
    // sum stays below the 5 on the diagonal, which makes the real and the Hermitian block positive
    // definite.
    a.set(i, i, T(5));
    for (const int step : {1, 10})
      if (i - step >= 50) a.set(i - step, i, make<T>(-1, 0.25));
  }
  for (int i = 0; i < 50; ++i) {
    // The first entries take the columns 50, 53, 56 and so on, one for each constraint. The second
    // ones always stand one column further than a multiple of 3, so they never meet the first. For
    // i = 1 the two are 53 and 72. The constraints are therefore independent.
    a.set(i, 50 + 3 * i, make<T>(3, 1));
    a.set(i, 50 + (17 * i + 4) % 150 / 3 * 3 + 1, T(1));
  }
  return a;
}

TYPED_TEST(MatchingDoor, SaddlePointsKeepTheirPivotsAndInertia) {
  using T = typename TypeParam::element;
  const ozr_core::tuned_answer narrow("widest panel", 5);  // cuts that could part a pair
  for (const int type : is_complex<T> ? std::vector{-4, 6} : std::vector{-2}) {
    const typed_matrix<T> a = saddle_point<T>(type);
    door<T, typename TypeParam::integer> d(a);
    d.control[OZR_TEMBRIX_PIVOTING] = 1;
    // The status is left aside: this run only has to show that pivots are replaced without
    // matching.
    d.call(OZR_TEMBRIX_ANALYSE_FACTORISE);
    EXPECT_GT(d.control[OZR_TEMBRIX_REPLACED_PIVOTS], 0) << "the matrix needs no matching";

    d.control[OZR_TEMBRIX_MATCHING] = 1;
    ASSERT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), 0);
    EXPECT_EQ(d.control[OZR_TEMBRIX_REPLACED_PIVOTS], 0);
    // 150 positive pivots from the block; the 50 independent constraints account for as many
    // negative ones. Type 6 has no signs to count and reports 0.
    EXPECT_EQ(d.control[OZR_TEMBRIX_POSITIVE_PIVOTS], type == 6 ? 0 : 150);
    EXPECT_TRUE(d.solves(a));
    EXPECT_EQ(d.control[OZR_TEMBRIX_STEPS_MADE], 0);
  }
}

TEST(MatchingDoorErrors, NoMatchingAndNoNumber) {
  for (const int type : {11, -2}) {
    typed_matrix<double> a(type, 3);
    // Rows 1 and 2 have their only entry in column 0, so no matching can serve both.
    for (const int i : {1, 2}) a.set(0, i, 1), a.set(i, 0, 1);
    door<double, i64> d(a);
    d.control[OZR_TEMBRIX_MATCHING] = d.control[OZR_TEMBRIX_NAN_TEST] = 1;
    EXPECT_EQ(d.call(OZR_TEMBRIX_ANALYSE), OZR_TEMBRIX_SINGULAR);
    EXPECT_EQ(d.handle, decltype(d.handle){});
    // The new entry gives row 1 a column of its own, and a matching now exists. What is left to
    // report is the number itself.
    a.set(1, 1, not_a_number<double>());
    d.give(a);
    EXPECT_EQ(d.call(OZR_TEMBRIX_ANALYSE_FACTORISE), OZR_TEMBRIX_NOT_A_NUMBER);
  }
}

TEST(MatchingDoorErrors, NoMemory) {
  for (const int type : {11, -2}) {
    typed_matrix<double> a(type, 4);
    for (int i = 0; i < 4; ++i) a.set(i, 3 - i, 2), a.set(i, 0, 1);
    // The door is made anew in each run, so no run starts from what a failed one left. A failed
    // call must name the lack of memory and leave the handle empty.
    for_each_refused_allocation([&] {
      door<double, i32> d(a);
      d.control[OZR_TEMBRIX_MATCHING] = 1;
      if (const int error = d.call(OZR_TEMBRIX_ANALYSE)) {
        EXPECT_EQ(error, OZR_TEMBRIX_NO_MEMORY);
        EXPECT_EQ(d.handle, decltype(d.handle){});
      }
    });
  }
}

}  // namespace
}  // namespace ozr::test
