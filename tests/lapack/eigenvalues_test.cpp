// Eigenvalues and vectors of general and symmetric matrices.
#include <pmmintrin.h>

#include <algorithm>
#include <numbers>

#include "ozr/lapack_core.h"
#include "tests/lapack/entries.h"
#include "tests/lapack/orthonormal.h"
#include "tests/support/failures.h"

namespace {

using namespace ozr::test;

// Stands for eigenvectors that aren't asked for, with a type that a bare nullptr lacks.
double* const nothing = nullptr;

// Waves on a line, whose frequencies are known.
TEST(GeneralMatrices, OfSmallElementsHaveAccurateEigenvalues) {
  // The matrix is a chain in which neighbours are coupled by +size one way and -size the other. It
  // is skew-symmetric, so its eigenvalues are purely imaginary and come in pairs of opposite sign.
  constexpr std::int64_t points = 50, n = 2 * points;
  constexpr float size = 1e-8f;
  matrix<float> a(n, n), vectors(n, n);
  std::vector<float> real(n), imaginary(n), work(4 * n);
  for (std::int64_t i = 0; i < points; ++i) {
    // Taken in the order 0, 50, 1, 51, 2 and so on, the unknowns make the matrix tridiagonal, with
    // size above the diagonal and -size below it. Unknown 0 begins the chain and has no neighbour
    // before it, hence the continue.
    a(i, points + i) = size;
    a(points + i, i) = -size;
    if (i == 0) continue;
    a(i, points + i - 1) = -size;
    a(points + i - 1, i) = size;
  }
  std::int64_t info = -1;
  call(ozr_lapack_sgeev, 'N', 'V', n, a.data(), a.ld, real.data(), imaginary.data(), nullptr, 1,
       vectors.data(), vectors.ld, work.data(), 4 * n, &info);
  EXPECT_EQ(info, 0);
  // The negative halves of the pairs come first after sorting, so the positive frequencies start
  // at index points, the smallest in front.
  std::sort(imaginary.begin(), imaginary.end());
  for (std::int64_t i = 0; i < points; ++i) {
    // A chain of n has the frequencies 2 size cos(k pi / (n + 1)). Written with a sine they
    // ascend: i = 0 gives sin(pi / 202), the same as cos(50 pi / 101).
    const double frequency = 2 * size * std::sin((2 * i + 1) * std::numbers::pi / (2 * n + 2));
    EXPECT_NEAR(imaginary[points + i], frequency, 1e-5 * size);
  }
}

TEST(Tridiagonals, KeepTheDigitsOfEigenvaluesBesideTinyNumbers) {
  // The 1e-15 hardly couples the first row to the others. What remains is (1e-8 2; 2 0) with
  // eigenvalues near -2 and 2, and values[2] is the largest because ssterf sorts them in ascending
  // order.
  float values[] = {0, 1e-8f, 0}, beside[] = {1e-15f, 2};
  std::int64_t info = -1;
  call(ozr_lapack_ssterf, 3, values, beside, &info);
  EXPECT_EQ(info, 0);
  EXPECT_FLOAT_EQ(values[2], 2);
}

TEST(Tridiagonals, AreSearchedByTheRelativelyRobustMethod) {
  // The least sizes that dstemr accepts for n = 4 with vectors: 18 n = 72 numbers and 10 n = 40
  // integers.
  double values[4], vectors[16], work[72];
  std::int64_t found = 7, support[8], integers[40], info = -1;
  // The diagonals are taken by value because dstemr overwrites them. e has n elements, the last of
  // which is workspace.
  const auto search = [&](char range, std::vector<double> d, std::vector<double> e, double from, double to) {
    const std::int64_t n = std::ssize(d);
    // No array here has an element 2^40, so a leftover integer used as an index would go far
    // astray.
    std::fill_n(integers, 40, std::int64_t{1} << 40);
    // dstemr may change this flag, so it is set anew for each search.
    std::int64_t robust = 1;
    call(ozr_lapack_dstemr, 'V', range, n, d.data(), e.data(), from, to, 1, 1, &found, values, vectors, n, n,
         support, &robust, work, 72, integers, 40, &info);
  };
  // The eigenvalues are 2 - sqrt(2), 2 and 2 + sqrt(2), about 3.41 at most, so (10, 11] is empty.
  // That must count as success, with found changed from 7 to 0.
  search('V', {2, 2, 2}, {1, 1, 0}, 10, 11);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(found, 0);

  // The leading three rows have the eigenvalues -1, 1 and 2, and the last row adds another 1
  // through a coupling of 1e-14. Two eigenvalues thus crowd at the upper end of the interval.
  search('V', {1, 0, 1, 1}, {1, 1, 1e-14, 0}, 0.5, 1);  // that at the end comes without a vector
  EXPECT_GT(info, 0);
}

// As in programs that are linked with -ffast-math.
TEST(Tridiagonals, AreSearchedToTheEndWhereTinyNumbersAreZero) {
  constexpr std::int64_t n = 31, room = 20 * n;
  float d[n], e[n], values[n], vectors[n * n], work[room];
  // The diagonal climbs from 1e-25 to 1 in steps of ten, after six equal elements at the start.
  // The squares of the smallest numbers beside it, (3e-26)^2, are below anything a float can hold.
  for (int i = 0; i < n; ++i) d[i] = std::pow(10.f, std::max<float>(i + 1 - n, -25)), e[i] = 0.3f * d[i];
  std::int64_t found = 0, support[2 * n], integers[room], info = -1;
  const unsigned before = _mm_getcsr();
  _mm_setcsr(before | _MM_FLUSH_ZERO_ON | _MM_DENORMALS_ZERO_ON);
  call(ozr_lapack_sstevr, 'V', 'A', n, d, e, 0.f, 0.f, 1, n, 0.f, &found, values, vectors, n, support, work,
       room, integers, room, &info);
  // The mode belongs to the thread, so it is put back before anything else computes.
  _mm_setcsr(before);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(found, n);
}

// stevx doesn't look at what bisection reports, and told that there were no eigenvalues.
TEST(Tridiagonals, HaveSomeEigenvaluesWithoutMemory) {
  // The arrays are made within the lambda, as dstevx may overwrite d and e and each run needs them
  // fresh.
  for_each_refused_allocation([] {
    constexpr std::int64_t n = 3;
    double d[] = {2, 2, 2}, e[] = {1, 1}, w[n] = {}, z[n * n], work[5 * n];
    std::int64_t iwork[5 * n], ifail[n], found = -1, info = -1;
    // Places 2 to 3 of 2 - sqrt(2), 2 and 2 + sqrt(2) are asked for, so two values must come back,
    // the smaller first.
    call(ozr_lapack_dstevx, 'V', 'I', n, d, e, 0, 0, 2, 3, 0, &found, w, z, n, work, iwork, ifail, &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(found, 2);
    EXPECT_NEAR(w[0], 2, 1e-14);
    EXPECT_NEAR(w[1], 2 + std::sqrt(2), 1e-14);
  });
}

// The reduced matrix nearly falls apart, and its parts share the eigenvalue 4.
TEST(SymmetricMatrices, OfGridsHaveOrthogonalVectors) {
  constexpr std::int64_t n = 27, row = 5;
  matrix<double> a(n, n), vectors(n, n);
  std::vector<double> values(n), work(26 * n);
  std::vector<std::int64_t> support(2 * n), integers(10 * n);
  // Points lie in rows of 5, the last row having 2. Each is linked to the one before it in its row
  // and to the one above, and just the upper triangle is filled, as 'U' promises.
  for (std::int64_t i = 0; i < n; ++i) {
    a(i, i) = 4;
    if (i % row > 0) a(i - 1, i) = -1;
    if (i >= row) a(i - row, i) = -1;
  }
  std::int64_t found = 0, info = -1;
  call(ozr_lapack_dsyevr, 'V', 'A', 'U', n, a.data(), a.ld, 0.0, 0.0, 0, 0, 0.0, &found, values.data(),
       vectors.data(), vectors.ld, support.data(), work.data(), 26 * n, integers.data(), 10 * n, &info);
  EXPECT_EQ(info, 0);
  expect_orthonormal(vectors);
}

// All eigenvalues of this one lie close to 1.
TEST(SymmetricMatrices, NearTheUnitMatrixHaveOrthogonalVectors) {
  constexpr std::int64_t n = 100;
  const std::vector<float> numbers = random_numbers<float>(n * n, 1);
  matrix<float> a(n, n), vectors(n, n);
  a.for_each([&](auto i, auto j, float& element) {
    // 1e-5 is about 84 times the distance between 1 and the next float, so the eigenvalues agree
    // in most of their digits and their vectors are hard to tell apart.
    element = (i == j ? 1.f : 0.f) + 1e-5f * std::pow(numbers[i + j * n], 3.f);  // the upper triangle counts
  });
  std::vector<float> values(n), work(8 * n);
  std::vector<std::int64_t> integers(5 * n), failures(n);
  std::int64_t found = 0, info = -1;
  // The tolerance 3e-38 lies just above twice the smallest normal float. Being positive it isn't
  // replaced by a default, and bisection goes on as far as the format allows.
  call(ozr_lapack_ssyevx, 'V', 'A', 'U', n, a.data(), a.ld, 0.f, 0.f, 0, 0, 3e-38f, &found, values.data(),
       vectors.data(), vectors.ld, work.data(), 8 * n, integers.data(), failures.data(), &info);
  EXPECT_EQ(info, 0);
  expect_orthonormal(vectors);
}

// Solvers take small matrices, like this (2 1; 1 2), into a larger unit and their eigenvalues back.
TEST(Bands, MayReachBeyondSmallMatrices) {
  // The square of 1e-200 is 0 in double, so the solver can't do without scaling. Dividing by one
  // afterwards brings the expected values to 1 and 3.
  constexpr double one = 1e-200, two = 2 * one;
  // Two diagonals beside the main one make columns of 3 elements, though order 2 has room for one
  // such diagonal. The diagonal is the last element of a column in upper and the first in lower;
  // the zeros lie outside the matrix.
  double upper[] = {0, 0, two, 0, one, two}, lower[] = {two, one, 0, two, 0, 0};
  for (double* const band : {upper, lower}) {
    double values[2], work[4];
    std::int64_t info = -1;
    call(ozr_lapack_dsbev, 'N', band == upper ? 'U' : 'L', 2, 2, band, 3, values, nothing, 1, work, &info);
    EXPECT_EQ(info, 0);
    EXPECT_NEAR(values[0] / one, 1, 1e-14);
    EXPECT_NEAR(values[1] / one, 3, 1e-14);
  }
}

// The matrix (2 1; 1 2) and the unit matrix, each with 5 diagonals beside its own one.
TEST(PairsOfBands, MayReachBeyondTheirMatrices) {
  constexpr std::int64_t n = 2, beside = 5, rows = beside + 1, fence = 30;
  for (const char uplo : {'U', 'L'}) {
    // In upper storage the diagonal is row 5 of each column, so it starts at 30 + 5 = 35; in lower
    // storage it is row 0, at 30.
    const std::int64_t diagonal = fence + (uplo == 'U' ? beside : 0);
    std::vector<double> a(n * rows + 2 * fence, 7), b = a, values(n), work(3 * n);
    for (std::int64_t j = 0; j < n; ++j) a[diagonal + j * rows] = 2, b[diagonal + j * rows] = 1;
    // The one element beside the diagonal: for 'U' it is in the second column just above the
    // diagonal, 35 + 6 - 1 = 40, for 'L' in the first column just below it, 31. Places of the band
    // outside the matrix keep their 7, which would spoil the eigenvalues if it were taken in.
    const std::int64_t corner = uplo == 'U' ? diagonal + rows - 1 : diagonal + 1;
    a[corner] = 1, b[corner] = 0;
    std::int64_t info = -1;
    call(ozr_lapack_dsbgv, 'N', uplo, n, beside, beside, a.data() + fence, rows, b.data() + fence, rows,
         values.data(), nothing, 1, work.data(), &info);
    EXPECT_EQ(info, 0);
    EXPECT_TRUE(close(values, {1, 3}, 1e-14));
    for (const std::vector<double>* const given : {&a, &b}) {
      EXPECT_EQ(std::count(given->begin(), given->begin() + fence, 7), fence);
      EXPECT_EQ(std::count(given->end() - fence, given->end(), 7), fence);
    }
  }
}

}  // namespace
