/*
 * Tests the LU factorisation with row interchanges, for each element type and along several roads
 * through the code, which are chosen by the size limits passed in. Results go to expect_factors,
 * which replays the interchanges on the original and compares it with the product of L and U. The
 * same check is used after zero pivots and refused allocations, where the factors must still be
 * complete. The last tests call the exported double routine, from many threads at once and with
 * wrong arguments.
 */
#include "src/lapack/getrf.h"

#include <gtest/gtest.h>

#include <thread>

#include "common/core/lapack.h"
#include "ozr/lapack.h"
#include "platform/core/test_hooks.h"
#include "tests/support/failures.h"
#include "tests/support/matrix.h"

namespace {

using namespace ozr::test;
using ozr::lapack::lu_sizes;
using pivot_list = std::vector<std::int64_t>;

template <class T>
class Getrf : public testing::Test {
 protected:
  // The core's advice, for matrices that are small.
  static constexpr ozr::core::routine_name<T> name{"GETRF"};
  // In force for one test at a time, as members of the fixture. With a block size of 16, 145
  // leaves a last corner of one row, 160 a full one, and 100 a corner of four that starts at row
  // 96.
  const ozr_core::tuned_answer always_threaded{name, 3, 0}, block_size{name, 1, 16}, longest_run{name, 17, 3};
  const ozr_core::tuned_answer packs_operands{"kernel version", 2};
};
TYPED_TEST_SUITE(Getrf, all_types);

// Larger than any dimension used here, so a limit of this size is not reached.
constexpr std::int64_t never = 1 << 30;
constexpr ozr::work_time always(0), too_long(1e9);
constexpr lu_sizes roads[] = {
    {never, too_long, never},  // plain
    {0, too_long, never},      // with packed panels
    {never, always, 5},        // with a shared first panel and corner
};

struct shape {
  std::int64_t m, n;
};
// Square, tall and wide; a last corner of one row, a full one, and one panel alone.
constexpr shape shapes[] = {{150, 150}, {145, 145}, {160, 160}, {200, 90}, {90, 200}, {20, 25}};

// Interchanges the rows of the original, and compares with L U.
template <class T>
void expect_factors(matrix<T> original, const matrix<T>& factors, const pivot_list& pivots) {
  const std::int64_t k = std::min(original.rows, original.columns);
  matrix<T> l(original.rows, k), u(k, original.columns), product(original.rows, original.columns);
  // The diagonal of L is one and is not stored, as its place belongs to U. T(i == j) puts it back
  // and gives zeros above it.
  l.for_each([&](auto i, auto j, T& element) { element = i > j ? factors(i, j) : T(i == j); });
  u.for_each([&](auto i, auto j, T& element) { element = i > j ? T(0) : factors(i, j); });
  // Pivots count from one and refer to the rows as the earlier interchanges left them, so they
  // must be replayed in ascending order. A pivot of 3 at i = 0 swaps rows 0 and 2; a pivot of i +
  // 1 leaves the row in place. The assertion leaves this function before a bad pivot could index
  // outside the matrix.
  for (std::int64_t i = 0; i < k; ++i) {
    ASSERT_TRUE(pivots[i] > i && pivots[i] <= original.rows) << "pivot " << i << " is " << pivots[i];
    for (std::int64_t j = 0; j < original.columns; ++j) std::swap(original(i, j), original(pivots[i] - 1, j));
  }
  add_product(T(1), l, u, T(0), product);
  EXPECT_TRUE(close(product.values, original.values, tolerance<T>(k, 4)));
}

TYPED_TEST(Getrf, FactorsFitOnEveryRoad) {
  using T = TypeParam;
  for (const shape s : shapes) {
    const matrix<T> original = random_matrix<T>(s.m, s.n, 1);
    for (const lu_sizes& road : roads) {
      for (const int budget : budgets) {
        SCOPED_TRACE(testing::Message()
                     << s.m << " by " << s.n << ", road " << &road - roads << ", budget " << budget);
        const budget_scope scope(budget);
        matrix<T> a = original;
        pivot_list pivots(std::min(s.m, s.n));
        EXPECT_EQ(ozr::lapack::getrf(s.m, s.n, a.data(), a.ld, pivots.data(), road), 0);
        expect_factors(original, a, pivots);
        // The factorisation may change the thread count while it runs, but the caller must find it
        // as it was.
        EXPECT_EQ(ozr_serv_get_max_threads(), budget);
      }
    }
  }
}

TYPED_TEST(Getrf, InfoNamesTheFirstPivotThatIsZero) {
  using T = TypeParam;
  for (const std::int64_t first : {3, 40, 98}) {  // in the first panel, in a later one, in the corner
    matrix<T> original = random_matrix<T>(100, 100, 1);
    // A zero column stays exactly zero through interchanges and eliminations, so its pivot is
    // zero. Column 99 is a second one, which must not replace the first in the result: for first =
    // 40 the answer is 41, not 100.
    for (const std::int64_t column : {first, std::int64_t{99}})
      for (std::int64_t i = 0; i < 100; ++i) original(i, column) = T(0);
    for (const lu_sizes& road : roads) {
      matrix<T> a = original;
      pivot_list pivots(100);
      EXPECT_EQ(ozr::lapack::getrf(100, 100, a.data(), a.ld, pivots.data(), road), first + 1);
      // A zero pivot does not stop the work; the remaining columns must be factored too.
      expect_factors(original, a, pivots);
    }
  }
}

TYPED_TEST(Getrf, ReportsAKernelThatFails) {
  using T = TypeParam;
  // Multiples of the block size 16, so each is the row where a panel or the corner begins.
  for (const std::int64_t row : {0, 48, 96}) {  // the first panel, a later one, the corner
    const ozr_core::tuned_answer fails("local getrf fails", row, 1);
    for (const lu_sizes& road : roads) {
      if (row > 0 && road.shared_panel == always)
        continue;  // its kernels count rows from the start of their panel
      matrix<T> a = random_matrix<T>(100, 100, 1);
      pivot_list pivots(100);
      EXPECT_EQ(ozr::lapack::getrf(100, 100, a.data(), a.ld, pivots.data(), road), -1002);
    }
  }
}

TYPED_TEST(Getrf, DoesWithoutMemory) {
  using T = TypeParam;
  const matrix<T> original = random_matrix<T>(100, 100, 1);
  for (const lu_sizes& road : roads) {
    for_each_refused_allocation([&] {
      // Copied inside the body, since each repetition needs the unfactored matrix.
      matrix<T> a = original;
      pivot_list pivots(100);
      EXPECT_EQ(ozr::lapack::getrf(100, 100, a.data(), a.ld, pivots.data(), road), 0);
      expect_factors(original, a, pivots);
    });
  }
}

TEST(GetrfEntry, EightThreadsAtOnceGetWhatEachGetsAlone) {
  const std::int64_t n = 300;
  const auto factors = [&](unsigned seed) {
    std::vector<double> a = random_numbers<double>(n * n, seed);
    pivot_list pivots(n);
    std::int64_t info = -1;
    ozr_lapack_dgetrf(&n, &n, a.data(), &n, pivots.data(), &info);
    EXPECT_EQ(info, 0);
    // The pivots are appended as doubles, so that one comparison covers them together with the
    // factors.
    a.insert(a.end(), pivots.begin(), pivots.end());
    return a;
  };
  // Sized beforehand, so each thread assigns to its own element and the outer vector does not move
  // meanwhile.
  std::vector<std::vector<double>> alone, together(8);
  for (unsigned seed = 0; seed < 8; ++seed) alone.push_back(factors(seed));
  {
    // The block ends the life of the jthreads, whose destructors join. Without it the comparison
    // below could read results that are still being written.
    std::vector<std::jthread> threads;
    for (unsigned seed = 0; seed < 8; ++seed)
      threads.emplace_back([&, seed] { together[seed] = factors(seed); });
  }
  for (unsigned seed = 0; seed < 8; ++seed) EXPECT_TRUE(close(together[seed], alone[seed], 1e-9)) << seed;
}

TEST(GetrfEntry, ChecksItsArguments) {
  std::vector<double> a(12, 1.0);
  const std::vector<double> untouched = a;
  pivot_list pivots(3);
  const std::int64_t none = 0, three = 3, two = 2;
  std::int64_t info = 7;
  ozr_lapack_dgetrf(&none, &three, a.data(), &three, pivots.data(), &info);
  EXPECT_EQ(info, 0);
  const ozr_core::captured_output output;
  // A leading dimension of 2 is too small for three rows, so the fourth argument is reported, the
  // message names the routine, and the matrix stays as it was.
  ozr_lapack_dgetrf(&three, &three, a.data(), &two, pivots.data(), &info);
  EXPECT_EQ(info, -4);
  EXPECT_NE(output.text().find("DGETRF"), std::string::npos) << output.text();
  EXPECT_EQ(a, untouched);
}

}  // namespace
