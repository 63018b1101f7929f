// A budget of INT_MAX is a common way to say "no limit".
#include <gtest/gtest.h>

#include <climits>
#include <cstdint>
#include <ctime>
#include <vector>

#include "ozr/lapack.h"
#include "tests/support/call.h"
#include "tests/support/matrix.h"

namespace {

using namespace ozr::test;

// Of this thread, so that a loaded machine doesn't count.
double processor_seconds() {
  timespec now;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  // Whole seconds and nanoseconds are joined in one double; only differences of two readings are
  // used.
  return now.tv_sec + 1e-9 * now.tv_nsec;
}

TEST(Budget, TheLargestCostsNeitherTimeNorMemory) {
  const budget_scope unlimited(INT_MAX);
  constexpr int64_t n = 300, kd = 20, room = 100'000;
  matrix<double> a = random_matrix<double>(n, n, 1);
  // dpotrf needs a positive definite matrix, which the large diagonal is there to provide.
  for (int64_t i = 0; i < n; ++i) a(i, i) = n;
  std::vector<double> d(n), e(n), work(room);
  std::vector<int64_t> pivots(n), info(4, -1);

  const double start = processor_seconds();
  // Each matrix(a) is a temporary copy that lives until its call returns, so the three
  // factorisations start from the same elements and a itself stays whole for dsbrdbn.
  call(ozr_lapack_dgetrf, n, n, matrix(a).data(), a.ld, pivots.data(), &info[0]);
  call(ozr_lapack_dpotrf, 'L', n, matrix(a).data(), a.ld, &info[1]);
  call(ozr_lapack_dgeqrf, n, n, matrix(a).data(), a.ld, d.data(), work.data(), room, &info[2]);
  EXPECT_LT(processor_seconds() - start, 2);

  // Length -1 is a query whose answer arrives in work[0]. The assertion ends the test before the
  // real call if 100000 elements are too few.
  call(ozr_lapack_dsbrdbn, 'L', n, kd, a.data(), a.ld, d.data(), e.data(), work.data(), -1, &info[3]);
  ASSERT_LE(work[0], room);
  call(ozr_lapack_dsbrdbn, 'L', n, kd, a.data(), a.ld, d.data(), e.data(), work.data(), room, &info[3]);
  EXPECT_EQ(info, std::vector<int64_t>(4, 0));
  EXPECT_EQ(ozr_serv_get_max_threads(), INT_MAX);
}

}  // namespace
