// Eigenvectors of tridiagonal matrices.
#include "ozr/lapack_core.h"
#include "platform/core/test_hooks.h"
#include "tests/lapack/entries.h"

namespace {

using namespace ozr::test;

// Input for stein, built block by block. isplit holds the last row of each block and iblock the
// block of each eigenvalue, both counted from 1; w ascends within a block. Blocks of order 20, 1
// and 21 give isplit 20, 21, 42.
struct split_matrix {
  std::vector<double> d, e, w;
  std::vector<std::int64_t> iblock, isplit;

  // Adds a block with its eigenvalues.
  void append(std::vector<double> diagonal, std::vector<double> beside) {
    const auto order = static_cast<std::int64_t>(diagonal.size());
    d.insert(d.end(), diagonal.begin(), diagonal.end());
    e.insert(e.end(), beside.begin(), beside.end());
    // The 0 separates this block from the next one and gives e as many elements as d.
    e.push_back(0);
    std::int64_t info = -1;
    // sterf overwrites both arrays, so they are passed by value and copied to d and e beforehand.
    call(ozr_lapack_dsterf, order, diagonal.data(), beside.data(), &info);
    EXPECT_EQ(info, 0);
    w.insert(w.end(), diagonal.begin(), diagonal.end());
    isplit.push_back(static_cast<std::int64_t>(d.size()));
    // isplit already counts this block, so its size is the block's number.
    iblock.insert(iblock.end(), order, static_cast<std::int64_t>(isplit.size()));
  }
};

template <class T, class Routine>
void expect_eigenvectors(const Routine& stein, const split_matrix& a) {
  const auto n = static_cast<std::int64_t>(a.d.size());
  const std::vector<T> d(a.d.begin(), a.d.end()), e(a.e.begin(), a.e.end()), w(a.w.begin(), a.w.end());
  matrix<T> full(n, n), z(n, n, not_a_number<T>()), product(n, n), expected(n, n);
  for (std::int64_t i = 0; i < n; ++i) {
    full(i, i) = d[i];
    if (i + 1 < n) full(i, i + 1) = full(i + 1, i) = e[i];
  }
  std::vector<T> work(5 * n);
  // ifail must come back as zeros; a 7 that remains shows an element that wasn't set.
  std::vector<std::int64_t> iwork(n), ifail(n, 7);
  std::int64_t info = -1;
  call(stein, n, d.data(), e.data(), n, w.data(), a.iblock.data(), a.isplit.data(), z.data(), z.ld,
       work.data(), iwork.data(), ifail.data(), &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(ifail, std::vector<std::int64_t>(n));
  const double limit = tolerance<T>(n, 40);  // the norm is about 10
  // Checks A Z = Z W, and after that Z' Z = I. The first alone would accept the same vector twice
  // for eigenvalues that nearly agree.
  add_product(T(1), full, z, T(0), product);
  expected.for_each([&](auto i, auto j, T& element) { element = z(i, j) * w[j]; });
  EXPECT_TRUE(close(product.values, expected.values, limit));
  add_product(T(1), op('T', z), z, T(0), product);
  expected.for_each([&](auto i, auto j, T& element) { element = T(i == j); });
  EXPECT_TRUE(close(product.values, expected.values, limit));
}

TEST(Stein, VectorsAreOrthogonalAndBelongToTheirEigenvalues) {
  split_matrix a;
  a.append(random_numbers<double>(20, 1), random_numbers<double>(19, 2));
  a.append({3}, {});
  std::vector<double> close_pairs;  // its large eigenvalues agree to the last digits, two by two
  for (int i = -10; i <= 10; ++i) close_pairs.push_back(std::abs(i));
  a.append(close_pairs, std::vector<double>(20, 1.0));
  expect_eigenvectors<double>(ozr_lapack_dstein, a);
  expect_eigenvectors<float>(ozr_lapack_sstein, a);
}

// To the solves both are 0.
template <class T, class Routine>
void expect_different_vectors(const Routine& stein) {
  // Up to the 1e-15 the matrix splits into (0) and (1 1; 1 1), with eigenvalues 0, 0 and 2. w
  // tells the first two apart by 4e-23, too little to change a diagonal element of 1 in float.
  const float d[] = {0, 1, 1}, e[] = {1e-15f, 1}, w[] = {-3e-23f, 1e-23f, 2};
  const std::int64_t iblock[] = {1, 1, 1}, isplit[] = {3};
  T z[9];
  float work[15];
  std::int64_t iwork[3], ifail[3], info = -1;
  call(stein, 3, d, e, 3, w, iblock, isplit, z, 3, work, iwork, ifail, &info);
  EXPECT_EQ(info, 0);
  // The product of columns 0 and 1 of z. The matrix is real and so are its vectors, hence no
  // conjugate for the complex type.
  EXPECT_LT(std::abs(z[0] * z[3] + z[1] * z[4] + z[2] * z[5]), 1e-6);
}

TEST(Stein, TellsEigenvaluesApartThatLookAlike) {
  expect_different_vectors<float>(ozr_lapack_sstein);
  expect_different_vectors<ozr_complex8>(ozr_lapack_cstein);
}

// Solves for the small eigenvalues of a graded matrix grow far, and are right.
TEST(Stein, LeavesSmallEigenvaluesOfGradedMatricesWhereTheyAre) {
  constexpr std::int64_t n = 8;
  float d[] = {100, 0.3f, 2e-8f, 0.006f, -7e5f, -0.2f, -6e4f, -9e5f},
        e[] = {10, 5e-4f, 9e-5f, 200, 600, 300, 1e6f}, w[n], work[5 * n];
  matrix<float> z(n, n), square(n, n), identity(n, n);
  std::int64_t iwork[5 * n], ifail[n], found = 0, info = -1;
  // In LAPACK's stevx a positive tolerance leads to bisection followed by stein; with 0 and 'A' it
  // would take another way and miss what is tested.
  call(ozr_lapack_sstevx, 'V', 'A', n, d, e, 0, 0, 1, n, 1e-37f, &found, w, z.data(), z.ld, work, iwork,
       ifail, &info);
  EXPECT_EQ(info, 0);
  identity.for_each([](auto i, auto j, float& element) { element = i == j; });
  add_product(1.f, op('T', z), z, 0.f, square);
  EXPECT_TRUE(close(square.values, identity.values, 1e-6));
}

// Some solves overflow until no numbers are left.
TEST(Stein, StartsAgainWhereSolvesOverflow) {
  constexpr std::int64_t n = 5;
  float d[] = {0, 1e3f, 0, 1e3f, 0}, e[] = {1e-15f, 1e-11f, 1e-15f, 10}, w[n], z[n * n], work[5 * n];
  std::int64_t iwork[5 * n], ifail[n], found = 0, info = -1;
  // Success is what counts here; the vectors aren't compared.
  call(ozr_lapack_sstevx, 'V', 'A', n, d, e, 0, 0, 1, n, 3e-38f, &found, w, z, n, work, iwork, ifail, &info);
  EXPECT_EQ(info, 0);
}

// Bisection marks eigenvalues that didn't converge by block numbers below 1.
TEST(Stein, LeavesOutValuesWithoutABlock) {
  const double d[] = {1, 5}, e[] = {0}, w[] = {9, 1, 5};
  std::int64_t iwork[2], ifail[2], info = 7;
  double work[10], z[] = {7, 7, 7, 7};
  const std::int64_t iblock[] = {-1, 1}, isplit[] = {1, 2};
  // The value 9 has no block, so its column is set to zeros. The value 1 belongs to block 1, which
  // is the first row alone, and gets (1, 0). The 7s show whether both columns were written.
  call(ozr_lapack_dstein, 2, d, e, 2, w, iblock, isplit, z, 2, work, iwork, ifail, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(std::vector<double>(z, z + 4), (std::vector<double>{0, 0, 1, 0}));

  // A matrix of one element needs no blocks at all.
  const std::int64_t unset[] = {-99};
  // The vector is 1 whatever w and the block numbers say.
  call(ozr_lapack_dstein, 1, d, e, 1, w, unset, unset, z, 1, work, iwork, ifail, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(z[0], 1);
}

TEST(Stein, ChecksItsArguments) {
  struct arguments {
    std::int64_t n, m, ldz, second_block;
    double second_value;
    std::int64_t info;
  };
  const ozr_core::captured_output output;
  // Two rows break the order of the input: block 0 after block 1 is blamed on iblock, and value 0
  // after value 1 in the same block on w. Order 0 still needs ldz = 1. The last row asks for no
  // vectors, which is valid and leaves z alone.
  for (const arguments a : {arguments{-1, 0, 1, 1, 2, -1},
                            {3, 4, 3, 1, 2, -4},
                            {3, 2, 2, 1, 2, -9},
                            {0, 0, 0, 1, 2, -9},
                            {3, 2, 3, 0, 0, -6},
                            {3, 2, 3, 1, 0, -5},
                            {3, 0, 3, 1, 2, 0}}) {
    const double w[] = {1, a.second_value, 3, 4};
    const std::int64_t iblock[] = {1, a.second_block, 2, 2}, isplit[] = {3};
    double numbers[15] = {}, z[9] = {7};
    std::int64_t iwork[3], ifail[4], info = 7;
    call(ozr_lapack_dstein, a.n, numbers, numbers, a.m, w, iblock, isplit, z, a.ldz, numbers, iwork, ifail,
         &info);
    EXPECT_EQ(info, a.info);
    EXPECT_EQ(z[0], 7);
  }
  EXPECT_NE(output.text().find("DSTEIN"), std::string::npos) << output.text();
}

}  // namespace
