// Eigenvalues of pairs of general matrices, A x = lambda B x.
#include <algorithm>

#include "ozr/lapack_core.h"
#include "tests/lapack/entries.h"

namespace {

using namespace ozr::test;

// A null pointer with a type, for the eigenvectors that option 'N' leaves out. The leading
// dimension passed beside it is still 1, since LAPACK checks that even for arrays it doesn't use.
double* const nothing = nullptr;

// Reduces the pair to a Hessenberg matrix H and a triangular T, with Q and Z built up from the
// identity.
TEST(PairsOfMatrices, AreReducedWithinTheirWorkspace) {
  // The routine is told of 1 element, while 6 * 40 * 32 = 7680 more lie behind it, filled with 7.
  // That is also the best length it reports in work[0], so a routine that helped itself to that
  // much would write into the sevens and not beyond the vector.
  constexpr std::int64_t n = 40, length = 1, fence = 6 * n * 32;
  const matrix<double> a = random_matrix<double>(n, n, 1);
  matrix<double> b = random_matrix<double>(n, n, 2), q(n, n), z = q, az = q, qh = q;
  // dgghd3 takes B as upper triangular already, so the random elements below the diagonal have to
  // go.
  b.for_each([](auto i, auto j, double& element) { element = i > j ? 0 : element; });
  matrix<double> h = a, t = b;
  std::vector<double> work(length + fence, 7);
  std::int64_t info = -1;
  call(ozr_lapack_dgghd3, 'I', 'I', n, 1, n, h.data(), h.ld, t.data(), t.ld, q.data(), q.ld, z.data(), z.ld,
       work.data(), length, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(work[0], fence);
  EXPECT_EQ(std::count(work.begin() + length, work.end(), 7), fence);
  // From H = Q^T A Z follows A Z = Q H, which is checked without transposing anything.
  add_product(1.0, a, z, 0.0, az);
  add_product(1.0, q, h, 0.0, qh);
  EXPECT_TRUE(close(az.values, qh.values, tolerance<double>(n, 4)));
}

// Results and workspace start as NaN, so a routine that computed with what it found there would be
// likely to miss convergence and return another info than 0.
TEST(PairsOfMatrices, HaveEigenvaluesWhateverStoodInTheirPlace) {
  constexpr std::int64_t n = 150;
  using T = std::complex<double>;
  matrix<T> a = random_matrix<T>(n, n, 1), b = random_matrix<T>(n, n, 2);
  std::vector<T> alpha(n, not_a_number<T>()), beta = alpha, work(1);
  std::vector<double> real_work(8 * n);
  const auto solve = [&](std::int64_t length) {
    std::int64_t info = -1;
    T* const none = nullptr;
    call(ozr_lapack_zggev3, 'N', 'N', n, a.data(), a.ld, b.data(), b.ld, alpha.data(), beta.data(), none, 1,
         none, 1, work.data(), length, real_work.data(), &info);
    EXPECT_EQ(info, 0);
  };
  solve(-1);
  // Element 0 keeps the length from the query; the elements added behind it are NaN.
  work.resize(static_cast<std::size_t>(std::real(work[0])), not_a_number<T>());
  solve(static_cast<std::int64_t>(work.size()));
  // 8 * 150 = 1200 elements this time. The matrices are what the solve before has left in them.
  solve(8 * n);  // as much as ggev wants
}

TEST(PairsOfMatrices, OfLargeOrderKeepTheirEigenvaluesInside) {
  constexpr std::int64_t n = 524;  // an odd number of shifts
  matrix<double> a = random_matrix<double>(n, n, 1), b = random_matrix<double>(n, n, 2);
  std::vector<double> values[3], work(1);
  for (std::vector<double>& part : values) part.assign(n + 2, 7);
  // The pass with -1 asks for the length and leaves the matrices alone. In the second pass 0 is a
  // mark that is replaced by the reported length before the call.
  for (std::int64_t length : {-1, 0}) {
    if (length == 0) work.resize(length = static_cast<std::int64_t>(work[0]));
    std::int64_t info = -1;
    call(ozr_lapack_dggev3, 'N', 'N', n, a.data(), a.ld, b.data(), b.ld, values[0].data(), values[1].data(),
         values[2].data(), nothing, 1, nothing, 1, work.data(), length, &info);
    EXPECT_EQ(info, 0);
  }
  // Two sevens stand behind the n values of each part and have to survive.
  for (const std::vector<double>& part : values) EXPECT_EQ(std::count(part.begin() + n, part.end(), 7), 2);
}

// The answer doesn't depend on what lies behind the least workspace, and nothing is written there.
TEST(DeflatingSubspaces, AreJudgedWithinTheLeastWorkspace) {
  using T = std::complex<double>;
  // 2 * 3 * (7 - 3) = 24 elements, the least that ztgsen accepts for this job. The second run
  // offers 31.
  constexpr std::int64_t n = 7, selected = 3, least = 2 * selected * (n - selected);
  const std::int64_t select[n] = {1, 1, 1};
  std::vector<double> distances[2];
  for (const std::int64_t length : {least, least + n}) {
    matrix<T> a = random_matrix<T>(n, n, 1), b = random_matrix<T>(n, n, 2);
    std::vector<T> alpha(n), beta(n), work(length + 1, 7.);
    // The comparison serves as an index: 0 for the least length, 1 for the larger one.
    std::vector<double>& found = distances[length > least];
    found.resize(2);
    std::int64_t m = -1, integers[100], info = -1;
    double left, right;
    T* const none = nullptr;
    // Job 4 asks for the projection norms, left and right, and for both distances.
    call(ozr_lapack_ztgsen, 4, 0, 0, select, n, a.data(), a.ld, b.data(), b.ld, alpha.data(), beta.data(),
         none, 1, none, 1, &m, &left, &right, found.data(), work.data(), length, integers, 100, &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(work.back(), 7.);
  }
  // Compared bit for bit, as both runs have the same input and should take the same steps.
  EXPECT_EQ(distances[0], distances[1]);
}

}  // namespace
