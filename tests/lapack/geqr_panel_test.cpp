/*
 * Tests the QR factorisation of panels, and its LQ and QL relatives, for each element type in
 * all_types. The usual path is to keep an original, factor a copy in place, and hand original,
 * copy and tau to expect_qr; where T is checked too, expect_triangular_factor compares it with the
 * same reflectors. R stands on and above the diagonal of the result and the reflectors below it.
 * Inputs scaled to the edges of the number range have the scale taken out of R first, or have
 * their norms compared instead.
 */
#include "src/lapack/geqr_panel.h"

#include <algorithm>
#include <array>
#include <cfenv>

#include "common/core/reflectors.h"
#include "platform/core/test_hooks.h"
#include "tests/lapack/entries.h"
#include "tests/lapack/reflections.h"

namespace {

using namespace ozr::test;

template <class T>
class Panel : public testing::Test {};
TYPED_TEST_SUITE(Panel, all_types);

template <class T>
using limits = std::numeric_limits<ozr::real_of<T>>;

// Below this threshold norms are taken from the products, above it none is.
template <class T>
constexpr ozr::real_of<T> usual = limits<T>::min() / limits<T>::epsilon();
template <class T>
constexpr ozr::real_of<T> never = limits<T>::infinity();

struct shape {
  std::int64_t m, n;
};

TYPED_TEST(Panel, SlicesGiveTheFactorsAndT) {
  using T = TypeParam;
  // For 2, 3 and 8 threads: one slice a thread, fewer slices with more rows, and one thread.
  for (const shape s : {shape{300, 20}, {100, 30}, {91, 30}, {30, 30}, {20, 30}, {40, 1}}) {
    const matrix<T> original = random_matrix<T>(s.m, s.n, 1);
    for (const int budget : budgets) {
      for (const ozr::real_of<T> threshold : {usual<T>, never<T>}) {
        SCOPED_TRACE(testing::Message()
                     << s.m << " by " << s.n << ", budget " << budget << ", threshold " << threshold);
        const budget_scope scope(budget);
        // Filled with NaN, so an element of T that is left unwritten but needed by the check
        // spoils the result instead of passing for a zero.
        matrix<T> a = original, t(s.n, s.n, not_a_number<T>());
        // Work has n elements for each thread beyond the first: 3 threads and 20 columns give 40,
        // one thread gives none. For 20 by 30 tau has 20 elements, while t stays 30 by 30.
        std::vector<T> tau(std::min(s.m, s.n)), work((budget - 1) * s.n);
        // Not a success value, so a routine that forgets to set info fails the check below.
        std::int64_t info = -1;
        ozr::lapack::geqrf_pf(s.m, s.n, a.data(), a.ld, tau.data(), t.data(), t.ld, work.data(), threshold,
                              info, {0, 0});
        EXPECT_EQ(info, 0);
        expect_qr(original, a, tau);
        expect_triangular_factor(a, tau, t);
      }
    }
  }
}

TYPED_TEST(Panel, ColumnsOfAllSizesHaveReflectors) {
  using T = TypeParam;
  // Squares of these overflow or vanish, or there is nothing below the diagonal.
  const ozr::real_of<T> huge = limits<T>::max() / 1024, tiny = limits<T>::min() * 1024;
  matrix<T> original = random_matrix<T>(20, 5, 1);
  // Column 0 has nothing to eliminate, columns 1 and 2 are huge and tiny throughout, and column 3
  // has a single huge element, on its diagonal. Column 4 stays ordinary and is not compared below.
  original.for_each([&](auto i, auto j, T& element) {
    if (j == 0) element = i == 0 ? T(3) : T(0);
    if (j == 1) element *= huge;
    if (j == 2) element *= tiny;
    if (j == 3) element *= i == 3 ? huge : T(1);
  });
  matrix<T> a = original;
  std::vector<T> tau(5), work(5);
  call(entries<T>::geqrf_pfnr, 20, 5, a.data(), a.ld, tau.data(), work.data());
  // Reflectors keep lengths, so column j of R, rows 0 to j, must be as long as column j of the
  // original.
  for (const std::int64_t j : {0, 1, 2, 3}) {  // each column's norm stands in R
    double in_r = 0, in_a = 0;
    // Dividing by the column's scale before squaring keeps the test's own sums in range; for
    // double, the square of max / 1024 would overflow here as well.
    const double scale = j == 1 || j == 3 ? huge : j == 2 ? tiny : 1;
    for (std::int64_t i = 0; i < 20; ++i) {
      in_a += std::norm(std::complex<double>(original(i, j)) / scale);
      if (i <= j) in_r += std::norm(std::complex<double>(a(i, j)) / scale);
    }
    EXPECT_NEAR(std::sqrt(in_r), std::sqrt(in_a), tolerance<T>(20, 4)) << "column " << j;
  }
}

// The squares of the first column are in range, its products with the second are not. Powers of two
// scale exactly.
TYPED_TEST(Panel, ColumnsOfDifferentSizesHaveTheFactorsOfOrdinaryOnes) {
  using T = TypeParam;
  const int range = limits<T>::max_exponent;
  // For double the range is 1024, so the scales are 2^384 and 2^768: the square 2^768 fits, the
  // product 2^1152 does not. The small pair, 2^-384 and 2^-832, has the product 2^-1216, which
  // vanishes. For float 3/4 would not do on the small side: 2^-48 times 2^-96 is 2^-144, still a
  // subnormal, whereas 13/16 gives 2^-152, which is zero.
  for (const auto& exponents :
       {std::array{range * 3 / 8, range * 3 / 4}, {-range * 3 / 8, -range * 13 / 16}}) {
    const auto scale = [&](auto j) { return std::ldexp(ozr::real_of<T>(1), exponents[j]); };
    const matrix<T> original = random_matrix<T>(9, 2, 1);
    matrix<T> a = original;
    a.for_each([&](auto, auto j, T& element) { element *= scale(j); });
    std::vector<T> tau(2), work(2);
    call(entries<T>::geqrf_pfnr, 9, 2, a.data(), a.ld, tau.data(), work.data());
    // Scaling a column changes neither its reflector nor tau, only its part of R. Dividing the
    // upper triangle alone therefore gives the factors of the unscaled original.
    a.for_each([&](auto i, auto j, T& element) { element /= i <= j ? scale(j) : 1; });
    expect_qr(original, a, tau);
  }
}

// The core applies a reflector while it prepares the next one. Either may end in zeros before the other, or be none. Squares
// that overflow on the way are no error to trap.
TYPED_TEST(Panel, ReflectorsMayEndInZerosAndHaveTinyOrHugeSquares) {
  using T = TypeParam;
  // 520 for double and 72 for float: the squares, 2^1040 and 2^144, overflow, and those of the
  // negative exponents are subnormal.
  const int half_range = limits<T>::max_exponent / 2 + 8;
  for (const int exponent : {0, half_range, -half_range})
    for (const std::int64_t slope : {-3, 3}) {
      SCOPED_TRACE(testing::Message() << "exponent " << exponent << ", slope " << slope);
      const auto scale = std::ldexp(ozr::real_of<T>(1), exponent);
      matrix<T> original = random_matrix<T>(30, 9, 1), t(9, 9, not_a_number<T>());
      original.for_each([&](auto i, auto j, T& element) {
        // With slope 3 the last nonzero rows of columns 0 to 8 are 3, 6, 9, 12, none, 18, 21, 24
        // and 27; with slope -3 the order is reversed. Column 4 remains zero under each reflector
        // applied to it, so it has none of its own.
        if (j == 4 || i > 15 + slope * (j - 4)) element = 0;
      });
      matrix<T> a = original;
      for (T& element : a.values) element *= scale;
      std::vector<T> tau(9);
      // Until the matching disable, an overflow raises SIGFPE and ends the test program. Only the
      // factorisation is covered, not the scaling before and after it.
      feenableexcept(FE_OVERFLOW);
      ozr::core::laqrf(30, 9, a.data(), a.ld, tau.data(), t.data(), t.ld);
      fedisableexcept(FE_OVERFLOW);
      a.for_each([&](auto i, auto j, T& element) { element /= i <= j ? scale : 1; });
      expect_qr(original, a, tau);
      expect_triangular_factor(a, tau, t);
    }
}

// Rounding errors of plain sums would all go one way.
TYPED_TEST(Panel, TallColumnsOfLikeElementsKeepTheirDigits) {
  using T = TypeParam;
  constexpr std::int64_t m = 1'000'000;
  std::vector<T> a(2 * m, T(0.1)), tau(2), work(2);
  ozr::core::geqr2(m, 2, a.data(), m, tau.data(), work.data());
  // A million elements of 0.1 have the norm 1000 * 0.1 = 100. Both columns are equal, so the first
  // reflector maps both onto the first row, and a[0] and a[m], the first row of R, must both have
  // that size.
  const auto length = 1000 * std::real(T(0.1)), few = 500 * limits<T>::epsilon() * length;
  EXPECT_NEAR(std::abs(a[0]), length, few);
  EXPECT_NEAR(std::abs(a[m]), length, few);
}

// Large enough for slices.
TYPED_TEST(Panel, ByItsExportedName) {
  using T = TypeParam;
  const budget_scope scope(3);
  const matrix<T> original = random_matrix<T>(20000, 12, 1);
  matrix<T> a = original, t(12, 12);
  // Two further threads with 12 columns each, by the same rule as for the direct call.
  std::vector<T> tau(12), work(2 * 12);
  std::int64_t info = -1;
  call(entries<T>::geqrf_pf, 20000, 12, a.data(), a.ld, tau.data(), t.data(), t.ld, work.data(), usual<T>,
       &info);
  EXPECT_EQ(info, 0);
  expect_qr(original, a, tau);
}

TYPED_TEST(Panel, WithoutTOnOneThread) {
  using T = TypeParam;
  for (const shape s : {shape{50, 20}, {20, 20}, {20, 50}, {1, 3}, {7, 1}}) {
    SCOPED_TRACE(testing::Message() << s.m << " by " << s.n);
    const matrix<T> original = random_matrix<T>(s.m, s.n, 1);
    matrix<T> a = original;
    std::vector<T> tau(std::min(s.m, s.n)), work(s.n);
    call(entries<T>::geqrf_pfnr, s.m, s.n, a.data(), a.ld, tau.data(), work.data());
    expect_qr(original, a, tau);
  }
}

// Turns a matrix so that the first row and column come last.
template <class T>
matrix<T> turned(const matrix<T>& a) {
  // Element (0, 0) of a 40 by 12 result comes from (39, 11). Turning twice gives the matrix back.
  matrix<T> result(a.rows, a.columns);
  result.for_each([&](auto i, auto j, T& element) { element = a(a.rows - 1 - i, a.columns - 1 - j); });
  return result;
}

TYPED_TEST(Panel, LqAndQlAreQrOfAnotherView) {
  using T = TypeParam;
  const matrix<T> wide = random_matrix<T>(12, 40, 1), tall = random_matrix<T>(40, 12, 1);
  matrix<T> a = wide, t(12, 12);
  std::vector<T> tau(12), work(12);
  std::int64_t info = -1;
  // The conjugate transpose of L Q has the shape of a QR factorisation, with the reflectors stored
  // along rows now below the diagonal, so the QR checks apply unchanged.
  call(entries<T>::gelqf_pf, 12, 40, a.data(), a.ld, tau.data(), t.data(), t.ld, work.data(), 12, &info);
  EXPECT_EQ(info, 0);
  expect_qr(op('C', wide), op('C', a), tau);
  expect_triangular_factor(op('C', a), tau, t);

  a = tall;
  call(entries<T>::geqlf_pf, 40, 12, a.data(), a.ld, tau.data(), t.data(), t.ld, work.data(), 12, &info);
  EXPECT_EQ(info, 0);
  // QL starts at the last column. Once the matrix is turned that column comes first, so its tau
  // must come first too, and the lower triangular T becomes an upper one.
  std::reverse(tau.begin(), tau.end());
  expect_qr(turned(tall), turned(a), tau);
  expect_triangular_factor(turned(a), tau, turned(t));
}

TYPED_TEST(Panel, LqAndQlCheckSizesAndTellALength) {
  using T = TypeParam;
  const budget_scope scope(8);
  T work{}, *const none = nullptr;
  std::int64_t info = 7;
  for (const auto routine : {entries<T>::gelqf_pf, entries<T>::geqlf_pf}) {
    const auto run = [&](std::int64_t m, std::int64_t n, std::int64_t lda) {
      // A work length of -1 asks for the length only, which is why null can stand for the matrix,
      // tau and T.
      call(routine, m, n, none, lda, none, none, 1, &work, -1, &info);
      return info;
    };
    // Where several arguments are wrong, the first one counts: -1 rows with -1 columns gives -1. A
    // leading dimension of 0 is refused even for an empty matrix.
    EXPECT_EQ(run(-1, -1, 1), -1);
    EXPECT_EQ(run(0, -1, 0), -2);
    EXPECT_EQ(run(0, 0, 0), -4);
    EXPECT_EQ(run(0, 5, 1), 0);
    EXPECT_EQ(work, T(0));
    EXPECT_EQ(run(10, 20, 10), 0);
    // With eight threads and 10 by 20, QL asks for 8 * 20 = 160 and real LQ for 8 * 10 = 80;
    // complex LQ asks for 100.
    EXPECT_EQ(work, T(routine == entries<T>::geqlf_pf ? 160 : ozr::is_complex<T> ? 100 : 80));
    work = T(0);
  }
  // For complex types the answer must clear the imaginary part as well, as T(160) has none.
  work = make<T>(7, 7);
  call(entries<T>::geqlf_pf, 10, 20, none, 10, none, none, 1, &work, -1, &info);
  EXPECT_EQ(work, T(160));
}

}  // namespace
