// Singular values and vectors of a matrix and of pairs of them, where values repeat or vanish and at the ends of the range.
#include <algorithm>

#include "ozr/lapack_core.h"
#include "tests/lapack/entries.h"
#include "tests/lapack/orthonormal.h"
#include "tests/lapack/reflections.h"
#include "tests/support/failures.h"

namespace {

using namespace ozr::test;

double* const nothing = nullptr;

// The values of (1 1; 0 1), thirty times each, and four zeros. Where values repeat, any vectors of theirs will do.
template <class T, class Routine>
void expect_singular_vectors(Routine* bdsvdx, char uplo, std::int64_t first, std::int64_t last) {
  SCOPED_TRACE(testing::Message() << uplo << ", " << first << " to " << last);
  constexpr std::int64_t n = 64;
  const std::int64_t count = last - first + 1;
  // The 2 by 2 block has the golden ratio and its inverse as singular values. In descending order,
  // places 1 to 30 are about 1.618, 31 to 60 about 0.618, and 61 to 64 are 0.
  const double ratio = (1 + std::sqrt(5.0)) / 2, limit = tolerance<T>(n, 8);
  // B and its transpose beside zeros: u above v is an eigenvector, and s its value.
  matrix<T> symmetric(2 * n, 2 * n), z(2 * n, count), product = z, expected = z, u(n, count), v = u;
  std::vector<T> d(n), e(n - 1), values(n), work(14 * n);
  // Puts an element of B into the upper right quarter and its mirror image into the lower left,
  // which builds (0 B; B' 0).
  const auto set = [&](std::int64_t i, std::int64_t j) { symmetric(i, j + n) = symmetric(j + n, i) = 1; };
  for (std::int64_t i = 0; i < 60; i += 2) {
    // e[i + 1] stays 0 and separates the blocks. For 'L' the same e[i] stands below the diagonal
    // instead of above it.
    d[i] = d[i + 1] = e[i] = 1;
    set(i, i);
    set(i + 1, i + 1);
    uplo == 'U' ? set(i, i + 1) : set(i + 1, i);
  }
  std::vector<std::int64_t> integers(12 * n);
  std::int64_t found = 0, info = -1;
  call(bdsvdx, uplo, 'V', 'I', n, d.data(), e.data(), nullptr, nullptr, first, last, &found, values.data(),
       z.data(), z.ld, work.data(), integers.data(), &info);
  ASSERT_EQ(info, 0);
  ASSERT_EQ(found, count);
  // Places count from 1: for 29 to 32 the values must be 1.618 twice, then 0.618 twice.
  for (std::int64_t k = 0; k < count; ++k)
    EXPECT_NEAR(values[k], first + k <= 30 ? ratio : first + k <= 60 ? 1 / ratio : 0, limit);
  expected.for_each([&](auto i, auto j, T& element) { element = values[j] * z(i, j); });
  add_product(T(1), symmetric, z, T(0), product);
  EXPECT_TRUE(close(product.values, expected.values, limit));
  // Both halves have to be orthonormal on their own. The product above can't show that for a value
  // of 0, where u and v don't depend on each other.
  u.for_each([&](auto i, auto j, T& element) { element = z(i, j); });
  v.for_each([&](auto i, auto j, T& element) { element = z(n + i, j); });
  expect_orthonormal(u);
  expect_orthonormal(v);
}

TEST(SingularValues, SomeOfThoseThatRepeat) {
  for (const char uplo : {'U', 'L'}) {
    // In turn: the whole spectrum, the inside of the first group, the border between the first
    // two, the inside of the second, and the border to the zeros.
    for (const auto& [first, last] : {std::pair{1, 64}, {4, 6}, {29, 32}, {41, 55}, {60, 62}}) {
      expect_singular_vectors<float>(ozr_lapack_sbdsvdx, uplo, first, last);
      expect_singular_vectors<double>(ozr_lapack_dbdsvdx, uplo, first, last);
    }
  }
}

TEST(SingularValues, DescendWhereTheyAreAlike) {
  // The two differ by 2 units in the last place. With e = 0 the matrix is already diagonal, so the
  // values must come back exactly, the larger one first.
  const double d[] = {0x1.830ea63900005p0, 0x1.830ea63900003p0}, e = 0;
  double values[2], work[28];
  std::int64_t integers[24], found = 0, info = -1;
  call(ozr_lapack_dbdsvdx, 'U', 'N', 'A', 2, d, &e, nullptr, nullptr, 0, 0, &found, values, nothing, 1, work,
       integers, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(values[0], d[0]);
  EXPECT_EQ(values[1], d[1]);
}

TEST(SingularValues, InAnIntervalOfATinyMatrix) {
  for_each_refused_allocation([] {
    std::vector<float> a{1e-15f, 0, 0, 3e-15f}, values(2), u(4), vt(4), work(100);
    std::vector<std::int64_t> integers(24);
    std::int64_t found = 0, info = 0;
    call(ozr_lapack_sgesvdx, 'V', 'V', 'V', 2, 2, a.data(), 2, 2e-15f, 4e-15f, 0, 0, &found, values.data(),
         u.data(), 2, vt.data(), 2, work.data(), 100, integers.data(), &info);
    // A refused allocation may be reported as an error, and then there is nothing to compare.
    if (info != 0) return;
    EXPECT_EQ(found, 1);
    EXPECT_NEAR(values[0], 3e-15, 1e-20);
  });
}

// Half the rank is missing, and the factor on which it works is transposed.
TEST(SingularValues, PivotedDecompositionsGiveTheMatrixBack) {
  constexpr std::int64_t n = 2, length = 100;
  matrix<double> given(n, n), u(n, n), v = u, product = u;
  given(0, 0) = given(0, 1) = 1;
  matrix<double> a = given;
  std::vector<double> values(n), work(length), numbers(n);
  std::vector<std::int64_t> integers(2 * n);
  std::int64_t rank = 0, info = -1;
  call(ozr_lapack_dgesvdq, 'H', 'N', 'T', 'S', 'V', n, n, a.data(), a.ld, values.data(), u.data(), u.ld,
       v.data(), v.ld, &rank, integers.data(), 2 * n, work.data(), length, numbers.data(), n, &info);
  EXPECT_EQ(info, 0);
  // v holds the transposed vectors, so u with its columns scaled by the values, times v, must be
  // the given matrix.
  u.for_each([&](auto, auto j, double& element) { element *= values[j]; });
  add_product(1.0, u, v, 0.0, product);
  EXPECT_TRUE(close(product.values, given.values, tolerance<double>(n)));
}

// They leave rounding errors, which can't be turned any more.
TEST(RotatedColumns, MayBeEqual) {
  // Seven rows and three columns of ones have rank 1, and the one value that isn't 0 is the norm
  // of the matrix, the square root of 21.
  std::vector<double> columns(21, 1), values(3), work(10);
  std::int64_t info = -1;
  call(ozr_lapack_dgesvj, 'G', 'N', 'N', 7, 3, columns.data(), 7, values.data(), 0, nothing, 1, work.data(),
       10, &info);
  EXPECT_EQ(info, 0);
  EXPECT_TRUE(close(values, {std::sqrt(21), 0, 0}, tolerance<double>(7)));
}

// Most columns are orthogonal from the start, and this matrix made LAPACK overlook the others.
TEST(RotatedColumns, AreOrthogonalToEachOther) {
  constexpr std::int64_t n = 20;
  matrix<double> a = random_matrix<double>(n, n, 217);
  // Keeps 2 by 2 blocks along the diagonal: columns 0 and 1 share rows 0 and 1 and need a
  // rotation, while columns of different blocks have no row in common. The seed is part of the
  // test, since another matrix need not show the case.
  a.for_each([](auto i, auto j, double& element) { element *= i / 2 == j / 2; });
  std::vector<double> values(n), work(2 * n);
  std::int64_t info = -1;
  call(ozr_lapack_dgesvj, 'G', 'U', 'N', n, n, a.data(), a.ld, values.data(), 0, nothing, 1, work.data(),
       2 * n, &info);
  EXPECT_EQ(info, 0);
  expect_orthonormal(a);
}

// The same pair in other units, and with less workspace than the routine asks for.
TEST(SingularValuesOfPairs, DoNotDependOnTheUnit) {
  constexpr std::int64_t n = 4;
  std::vector<float> expected;
  // The cosines depend on the ratio of a to b, which a common factor leaves alone. Powers of two
  // add no rounding, but in float the squares reach 2^-140, where precision is lost, and 2^160,
  // which overflows.
  for (const float unit : {1.0f, 0x1p-70f, 0x1p80f}) {
    matrix<float> a = random_matrix<float>(n, n, 1), b = random_matrix<float>(n, n, 2), u(n, n), v = u, q = u;
    for (matrix<float>* const given : {&a, &b})
      given->for_each([&](auto, auto, float& element) { element *= unit; });
    std::vector<float> alpha(n), beta(n), work(unit == 1 ? 200 : 4 * n);
    std::int64_t k = 7, l = 7, integers[n], info = -1;
    call(ozr_lapack_sggsvd3, 'U', 'V', 'Q', n, n, n, &k, &l, a.data(), a.ld, b.data(), b.ld, alpha.data(),
         beta.data(), u.data(), u.ld, v.data(), v.ld, q.data(), q.ld, work.data(), std::ssize(work), integers,
         &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(l, n);
    // The first pass, with unit 1 and ample workspace, sets what the later two are compared with.
    if (expected.empty()) expected = alpha;
    EXPECT_TRUE(close(alpha, expected, tolerance<float>(n, 10)));
  }
}

// The rows that a matrix of ones leaves shrink with each sweep until they vanish.
TEST(SingularValuesOfPairs, HaveOrthonormalVectorsBesideRankOne) {
  using T = ozr_complex8;
  constexpr std::int64_t n = 32;
  matrix<T> a(n, n, T(1)), b = random_matrix<T>(n, n, 1), u(n, n), v = u, q = u;
  std::vector<float> alpha(n), beta(n), real_work(2 * n);
  std::vector<T> work(40 * n);
  std::int64_t k = 7, l = 7, integers[n], info = -1;
  call(ozr_lapack_cggsvd3, 'U', 'V', 'Q', n, n, n, &k, &l, a.data(), a.ld, b.data(), b.ld, alpha.data(),
       beta.data(), u.data(), u.ld, v.data(), v.ld, q.data(), q.ld, work.data(), std::ssize(work),
       real_work.data(), integers, &info);
  EXPECT_EQ(info, 0);
  expect_orthonormal(v);
}

TEST(CosinesAndSines, OfBlocksOfDifferentHeight) {
  // The lower block has 5 rows for 6 columns, so one direction lies wholly in the upper block. Its
  // cosine is 1, theta has no entry for it, and kept = 6 - 5 = 1 counts it.
  constexpr std::int64_t above = 7, below = 5, n = 6, m = above + below, kept = n - below;
  const matrix<double> reflectors = random_matrix<double>(m, n, 1);
  std::vector<double> tau(n), theta(below), work(500);
  for (std::int64_t j = 0; j < n; ++j) {
    // I - tau v v' is orthogonal if tau is 2 / |v|^2. The element of v at place j is an implied 1,
    // hence the start value.
    double square = 1;
    for (std::int64_t i = j + 1; i < m; ++i) square += std::norm(reflectors(i, j));
    tau[j] = 2 / square;
  }
  matrix<double> orthonormal(m, n), upper(above, n), lower(below, n);
  orthonormal.for_each([](auto i, auto j, double& element) { element = i == j; });
  // The reflectors turn the first n columns of the identity into orthonormal ones, which are then
  // cut into two blocks.
  apply_reflectors(reflectors, tau, orthonormal);
  upper.for_each([&](auto i, auto j, double& element) { element = orthonormal(i, j); });
  lower.for_each([&](auto i, auto j, double& element) { element = orthonormal(above + i, j); });

  matrix<double> x11 = upper, x21 = lower, u1(above, above), u2(below, below), v(n, n);
  std::vector<std::int64_t> integers(m);
  std::int64_t info = -1;
  call(ozr_lapack_dorcsd2by1, 'Y', 'Y', 'Y', m, above, n, x11.data(), x11.ld, x21.data(), x21.ld,
       theta.data(), u1.data(), u1.ld, u2.data(), u2.ld, v.data(), v.ld, work.data(), std::ssize(work),
       integers.data(), &info);
  EXPECT_EQ(info, 0);
  matrix<double> cosines(above, n), sines(below, n), left = cosines, product = upper;
  // The upper block is u1 * C * v and the lower one u2 * S * v, with v already transposed. C
  // starts its diagonal with 1, then cos(theta[0]). S has sin(theta[0]) in row 0 and column 1,
  // because column 0 belongs to the direction that the lower block lacks.
  for (std::int64_t i = 0; i < n; ++i) cosines(i, i) = i < kept ? 1 : std::cos(theta[i - kept]);
  for (std::int64_t i = 0; i < below; ++i) sines(i, i + kept) = std::sin(theta[i]);
  add_product(1.0, u1, cosines, 0.0, left);
  add_product(1.0, left, v, 0.0, product);
  EXPECT_TRUE(close(product.values, upper.values, tolerance<double>(m, 4)));
  left = product = lower;
  add_product(1.0, u2, sines, 0.0, left);
  add_product(1.0, left, v, 0.0, product);
  EXPECT_TRUE(close(product.values, lower.values, tolerance<double>(m, 4)));
}

// A zero of the fifth column ends the iteration's first part before it, where nobody has set what stands beside.
TEST(CosinesAndSines, NeedNothingFromTheWorkspace) {
  constexpr std::int64_t n = 5;
  std::vector<double> theta{.25, .25, 1, .25, 1}, phi{std::acos(0.0), .5, .25, .5},
      work(16 * n, not_a_number<double>());
  // Eight arrays of n elements come first, then 8 * n of workspace proper; together they fill the
  // 16 * n. Starting as NaN, they betray a read before a write.
  const auto part = [&](std::int64_t i) { return work.data() + i * n; };
  std::int64_t info = -1;
  call(ozr_lapack_dbbcsd, 'N', 'N', 'N', 'N', 'N', 2 * n, n, n, theta.data(), phi.data(), nothing, 1, nothing,
       1, nothing, 1, nothing, 1, part(0), part(1), part(2), part(3), part(4), part(5), part(6), part(7),
       part(8), 8 * n, &info);
  EXPECT_EQ(info, 0);
  // NaN compares false with everything, so a list of them counts as sorted. The sum of the two
  // ends catches that.
  EXPECT_TRUE(std::is_sorted(theta.begin(), theta.end()) && std::isfinite(theta[0] + theta[n - 1]));
}

TEST(CosinesAndSines, OfElementsThatAreNoNumbersAreRefused) {
  constexpr std::int64_t n = 3;
  matrix<double> upper(n, n, not_a_number<double>()), lower = upper;
  std::vector<double> theta(n), work(200);
  std::int64_t integers[n], info = 0;
  call(ozr_lapack_dorcsd2by1, 'N', 'N', 'N', 2 * n, n, n, upper.data(), upper.ld, lower.data(), lower.ld,
       theta.data(), nothing, 1, nothing, 1, nothing, 1, work.data(), std::ssize(work), integers, &info);
  // A positive info says that the computation failed; a negative one would blame an argument.
  EXPECT_GT(info, 0);
}

}  // namespace
