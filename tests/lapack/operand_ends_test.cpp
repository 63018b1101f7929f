// Drivers that live on products with vectors stay inside arrays which have not an element to spare.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <vector>

#include "ozr/blas.h"
#include "ozr/lapack.h"
#include "ozr/lapack_core.h"
#include "tests/support/call.h"
#include "tests/support/fenced.h"
#include "tests/support/numbers.h"

namespace {

using namespace ozr::test;
using T = ozr_complex16;

// Runs factorisations, reductions and solves on arrays of exactly the documented length, with a
// fence before or behind them, so that an access outside is caught where it happens. The first
// test does this with all operands of several complex drivers. The later ones look at workspaces,
// either as long as the routine itself asks for or the shortest allowed. Results are hardly
// checked beyond status and rank, as the point is where the routines read and write.
TEST(OperandEnds, ComplexDriversStayInsideTheirArrays) {
  for (const int64_t n : {70, 302})
    for (const fence side : fences)
      for (const char uplo : {'U', 'L'}) {
        constexpr int64_t nb = 6, kd = 14;
        const int64_t room = 64 * n;
        // Gives a new fenced array for each operand. The temporary lives until the end of the
        // statement that makes it, so its pointer is valid during the whole call.
        const auto numbers = [&](int64_t count) { return fenced(random_numbers<T>(count, 1), side); };
        // One element shorter than the diagonal, as are the scalar factors of the reductions
        // below.
        const fenced d(std::vector<double>(n), side), e(std::vector<double>(n - 1), side);
        int64_t info[5] = {};
        call(ozr_blas_ztrsv, uplo, 'N', 'N', n, numbers(n * n).data(), n, numbers(n).data(), 1);
        call(ozr_lapack_zlatrd, uplo, n, nb, numbers(n * n).data(), n, e.data(), numbers(n - 1).data(),
             numbers(n * nb).data(), n);
        call(ozr_lapack_zhetrd, uplo, n, numbers(n * n).data(), n, d.data(), e.data(), numbers(n - 1).data(),
             numbers(room).data(), room, &info[0]);
        call(ozr_lapack_zhbrdbn, uplo, n, kd, numbers(2 * kd * n).data(), 2 * kd, d.data(), e.data(),
             numbers(room).data(), room, &info[1]);
        call(ozr_lapack_zgelqf, n, n, numbers(n * n).data(), n, numbers(n).data(), numbers(room).data(), room,
             &info[2]);
        call(ozr_lapack_zgeqrf, n, n, numbers(n * n).data(), n, numbers(n).data(), numbers(room).data(), room,
             &info[3]);
        call(ozr_lapack_zgetrf, n, n, numbers(n * n).data(), n, fenced(std::vector<int64_t>(n), side).data(),
             &info[4]);
        // Five of the seven calls report a status, and each has its own element. The triangular
        // solve and the panel have none.
        for (const int64_t status : info) EXPECT_EQ(status, 0);
      }
}

// Where C has more rows than Q, C Q takes more workspace than Q C.
TEST(OperandEnds, ProductsWithQFitTheWorkspaceThatTheyAskFor) {
  constexpr int64_t m = 600, n = 3;
  std::vector<double> a = random_numbers<double>(n * n, 1), t(100), work(100);
  int64_t info = 1;
  call(ozr_lapack_dgeqr, n, n, a.data(), n, t.data(), 100, work.data(), 100, &info);
  // C has a fence as well, so both the query and the product itself are watched at its end.
  const fenced c(random_numbers<double>(m * n, 2), fence::behind);
  const auto multiply = [&](double* room, int64_t length) {
    call(ozr_lapack_dgemqr, 'R', 'N', m, n, n, a.data(), n, t.data(), 100, c.data(), m, room, length, &info);
    EXPECT_EQ(info, 0);
  };
  // A length of -1 makes the routine write the length it wants into the first element and multiply
  // nothing. The second call then gets exactly that much.
  multiply(work.data(), -1);
  const auto asked = static_cast<int64_t>(work[0]);
  multiply(fenced(std::vector<double>(asked), fence::behind).data(), asked);
}

// Some columns are kept in front, and the workspace is the shortest.
TEST(OperandEnds, PivotedFactorsStayInsideTheirWorkspace) {
  constexpr int64_t n = 300, kept = 80, length = 3 * n + 1;
  std::vector<int64_t> columns(n);
  // A column marked with a value other than 0 is moved to the front and stays out of the pivoting.
  // The other 220 are free.
  std::fill_n(columns.begin(), kept, 1);
  int64_t info = 1;
  call(ozr_lapack_dgeqp3, n, n, random_numbers<double>(n * n, 1).data(), n, columns.data(),
       std::vector<double>(n).data(), fenced(std::vector<double>(length), fence::behind).data(), length,
       &info);
  EXPECT_EQ(info, 0);
}

TEST(OperandEnds, LeastSquaresStayInsideTheirArrays) {
  int64_t info = 1, rank = 0;
  std::vector<double> values(30), work(1000);
  // Singular values are wanted, but no solution.
  call(ozr_lapack_dgelss, 30, 20, 0, random_numbers<double>(600, 1).data(), 30,
       fenced(std::vector<double>(), fence::behind).data(), 30, values.data(), 0.0, &rank, work.data(), 1000,
       &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(rank, 20);

  // Many columns and right sides, and the shortest workspace for them.
  constexpr int64_t m = 26, n = 79, nrhs = 32, length = 2 * m + m * nrhs;
  std::vector<int64_t> integers(1000);
  work.resize(10000);
  call(ozr_lapack_zgelsd, m, n, nrhs, random_numbers<T>(m * n, 1).data(), m,
       random_numbers<T>(n * nrhs, 2).data(), n, values.data(), 0.0, &rank,
       fenced(std::vector<T>(length), fence::behind).data(), length, work.data(), integers.data(), &info);
  EXPECT_EQ(info, 0);
  // Random rows are independent, so the rank is the smaller dimension.
  EXPECT_EQ(rank, m);
}

}  // namespace
