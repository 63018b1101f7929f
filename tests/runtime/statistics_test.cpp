/*
 * Checks how the threader loops hand indices and worker numbers to a C callback. Calls records
 * what each callback received, and take() empties the record between loops. A further test lets
 * callbacks start loops of their own and counts how often two of them hold the same worker number
 * at once. The last one runs loops from an exit handler in a new process, after static objects
 * have been destroyed, and looks for writes into memory that isn't theirs.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <mutex>
#include <set>
#include <tuple>
#include <vector>

#include "platform/wvt/wvt.h"
#include "tests/support/new_process.h"

using callback = void(std::int64_t, std::int64_t, std::int64_t, void*);
extern "C" {
void ozr_vsl_serv_threader_for(std::int64_t n, std::int64_t threads, void* argument, callback* call);
void ozr_df_serv_threader_for(std::int64_t n, std::int64_t threads, void* argument, callback* call);
void ozr_df_serv_threader_for_ordered(std::int64_t n, std::int64_t, void* argument, callback* call);
void ozr_df_serv_threader_sections(std::int64_t sections, void* argument, callback* call);
std::int64_t ozr_df_serv_threader_get_num_threads_limit();
}

namespace {

// The callbacks of one loop: index, number and count of numbers, in any order.
class Calls {
 public:
  using list = std::multiset<std::tuple<std::int64_t, std::int64_t, std::int64_t>>;

  // Static, so that it fits the plain callback type; its object arrives through the argument.
  // Callbacks may run at the same time, and the lock keeps their insertions apart.
  static void note(std::int64_t index, std::int64_t number, std::int64_t numbers, void* self) {
    const std::lock_guard guard(static_cast<Calls*>(self)->lock_);
    static_cast<Calls*>(self)->noted_.emplace(index, number, numbers);
  }
  // Takes no lock, so call it after the loop has returned. What it gives back is gone from the
  // record, and each check sees just the loops since the last one.
  list take() { return std::exchange(noted_, {}); }

 private:
  std::mutex lock_;
  list noted_;
};

TEST(Statistics, IndicesAreSharedInRunsWhereFewerThreadsAreWanted) {
  if (wvt::max_concurrency() < 5) GTEST_SKIP() << "needs 5 threads";
  Calls calls;
  ozr_vsl_serv_threader_for(4, 4, &calls, Calls::note);
  EXPECT_EQ(calls.take(), (Calls::list{{0, 0, 4}, {1, 1, 4}, {2, 2, 4}, {3, 3, 4}}));
  // 10 indices for 4 workers go in runs of 3, which is 10 / 4 rounded up, so index i goes to
  // number i / 3 and the last worker gets a single one.
  ozr_vsl_serv_threader_for(10, 4, &calls, Calls::note);
  EXPECT_EQ(calls.take(), (Calls::list{{0, 0, 4},
                                       {1, 0, 4},
                                       {2, 0, 4},
                                       {3, 1, 4},
                                       {4, 1, 4},
                                       {5, 1, 4},
                                       {6, 2, 4},
                                       {7, 2, 4},
                                       {8, 2, 4},
                                       {9, 3, 4}}));
  // With fewer indices than threads, the count of numbers falls to the count of indices.
  ozr_vsl_serv_threader_for(2, 3, &calls, Calls::note);
  EXPECT_EQ(calls.take(), (Calls::list{{0, 0, 2}, {1, 1, 2}}));
  // A count of 0 or less makes no callback at all.
  for (const std::int64_t none : {0, -1, -5}) ozr_vsl_serv_threader_for(none, 1, &calls, Calls::note);
  EXPECT_EQ(calls.take(), Calls::list());
  // This loop doesn't form runs: although 4 threads are wanted, 5 indices get 5 numbers.
  ozr_df_serv_threader_for(5, 4, &calls, Calls::note);
  EXPECT_EQ(calls.take(), (Calls::list{{0, 0, 5}, {1, 1, 5}, {2, 2, 5}, {3, 3, 5}, {4, 4, 5}}));
  ozr_df_serv_threader_sections(3, &calls, Calls::note);
  EXPECT_EQ(calls.take(), (Calls::list{{0, 0, 3}, {1, 1, 3}, {2, 2, 3}}));
}

TEST(Statistics, OrderedLoopRunsHere) {
  std::vector<std::int64_t> order;
  // The 8 has no effect. Every callback is number 0 of 1 and they come in order, so the vector
  // needs no lock.
  ozr_df_serv_threader_for_ordered(3, 8, &order,
                                   [](std::int64_t i, std::int64_t number, std::int64_t numbers, void* to) {
                                     EXPECT_EQ(number, 0);
                                     EXPECT_EQ(numbers, 1);
                                     static_cast<std::vector<std::int64_t>*>(to)->push_back(i);
                                   });
  EXPECT_EQ(order, (std::vector<std::int64_t>{0, 1, 2}));
}

// Storage that a worker number selects. Loops inside a callback must not let two callbacks of one loop meet
// in it.
struct storage {
  // One counter for each worker number, holding how many callbacks are using that number right
  // now.
  std::vector<std::atomic<int>> users = std::vector<std::atomic<int>>(wvt::max_concurrency());
  std::atomic<std::int64_t> sum{0}, meetings{0}, inner_calls{0};
};

TEST(Statistics, WorkerNumbersNeverMeetEvenAroundInnerLoops) {
  storage data;
  for (const auto run : {ozr_vsl_serv_threader_for, ozr_df_serv_threader_for}) {
    data.sum = 0;
    // Asking for 0 threads leaves the choice to the loop, and the count of workers is then the
    // general limit.
    run(300, 0, &data, [](std::int64_t i, std::int64_t worker, std::int64_t workers, void* argument) {
      storage& data = *static_cast<storage*>(argument);
      EXPECT_EQ(workers, ozr_df_serv_threader_get_num_threads_limit());
      // fetch_add returns the count before this callback, so anything but 0 means that another one
      // is still inside with the same number. A number beyond the limit makes at() throw.
      if (data.users.at(worker).fetch_add(1) != 0) ++data.meetings;
      data.sum += i;
      if (i % 10 == 0) {
        // A thread that waits for this inner loop might take up another index of the outer one. It
        // would then find its own counter still at 1, which is why the counter falls only after
        // the loop.
        ozr_vsl_serv_threader_for(20, 0, &data, [](std::int64_t, std::int64_t, std::int64_t, void* argument) {
          ++static_cast<storage*>(argument)->inner_calls;
        });
      }
      --data.users[worker];
    });
    EXPECT_EQ(data.sum, 300 * 299 / 2);
  }
  EXPECT_EQ(data.meetings, 0);
  // Both runs add to this: every tenth of 300 indices makes 30 inner loops of 20 calls.
  EXPECT_EQ(data.inner_calls, 2 * 30 * 20);
}

// Set in the new process alone, so the exit handler does nothing where the other tests end.
// constinit rules out an initialisation at run time.
constinit bool runs_loops_at_the_end = false;

// Whoever asks for memory now gets what static objects have freed, and nobody else may write there.
void run_loops_at_the_end() {
  if (!runs_loops_at_the_end) return;
  const std::size_t size = 2 * wvt::affinity_partitioner::pieces_per_slot * wvt::max_concurrency();
  // Each block is filled with 1, and any other byte after the loops means that something wrote
  // into memory that it no longer owns.
  std::vector<std::vector<char>> own(64, std::vector<char>(size, 1));
  for (const auto run : {ozr_vsl_serv_threader_for, ozr_df_serv_threader_for})
    run(1000, 0, nullptr, [](std::int64_t, std::int64_t, std::int64_t, void*) {});
  // The process is already ending, so it leaves at once with code 1 instead of calling exit a
  // second time.
  for (const std::vector<char>& block : own)
    if (std::ranges::count(block, 1) != std::ssize(block)) _exit(1);
}
// Before any static object is made, so that it runs after the last has been destroyed.
[[gnu::constructor(101)]] void remember_the_end() { std::atexit(run_loops_at_the_end); }

TEST(Statistics, LoopsRunWhileTheProcessEnds) {
  ozr::test::in_new_process([] {
    Calls calls;
    // The loops run once beforehand, so that whatever they set up on first use exists before the
    // exit.
    for (const auto run : {ozr_vsl_serv_threader_for, ozr_df_serv_threader_for})
      run(10, 0, &calls, Calls::note);
    runs_loops_at_the_end = true;
  });
}

}  // namespace
