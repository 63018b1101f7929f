// The loop under nearly every threaded call with a sparse matrix.
#include "src/sparse/row_loop.h"

#include <gtest/gtest.h>

#include <mutex>
#include <set>
#include <thread>

#include "platform/wvt/test_hooks.h"
#include "tests/support/numbers.h"

namespace {

// Runs for_row_ranges under several thread budgets and checks that it stays within them and that
// its ranges add up to all rows.
TEST(RowLoop, KeepsToTheBudget) {
  // Lies above every budget below, so the budget is what limits the threads.
  const wvt::thread_limit more_than_allowed(8);
  for (const int budget : {1, 2, 3}) {
    const ozr::test::budget_scope scope(budget);
    for (const ozr::work_time work : {ozr::least_shared, ozr::work_time(100'000)}) {
      std::mutex lock;
      std::set<int> slots;
      std::int64_t rows = 0;
      ozr::sparse::for_row_ranges(1000, work, [&](std::int64_t begin, std::int64_t end) {
        // Gives other threads time to take a range too.
        std::this_thread::sleep_for(std::chrono::microseconds(100));
        const std::lock_guard guard(lock);
        slots.insert(wvt::current_slot());
        rows += end - begin;
      });
      EXPECT_LE(slots.size(), budget);
      EXPECT_EQ(rows, 1000);
    }
  }
}

}  // namespace
