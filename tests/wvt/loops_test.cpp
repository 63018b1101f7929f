#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <thread>
#include <vector>

#include "platform/wvt/test_hooks.h"
#include "platform/wvt/wvt.h"

namespace {

using std::int64_t;

const wvt::simple_partitioner simple;

// Lengths and grains around the places where the cutting changes.
TEST(Loops, VisitEveryIndexOnce) {
  for (const int threads : {1, 2, 8}) {
    const wvt::thread_limit limit(threads);
    wvt::affinity_partitioner affinity;
    for (const wvt::partitioner& cut : std::vector<wvt::partitioner>{
             simple, wvt::auto_partitioner(), wvt::static_partitioner(), affinity, affinity})
      for (const int64_t length : {0, 1, 2, 7, 8, 9, 127, 128, 129, 1000})
        for (const int64_t grain : {1, 3, 100}) {
          const int64_t first = -5;
          std::vector<int> visits(length);
          std::atomic<int64_t> longest{0}, calls{0};
          wvt::parallel_for(first, first + length, grain, cut, [&](int64_t begin, int64_t end) {
            for (int64_t i = begin; i < end; ++i) ++visits[i - first];
            ++calls;
            for (int64_t seen = longest;
                 seen < end - begin && !longest.compare_exchange_weak(seen, end - begin);) {
            }
          });
          EXPECT_EQ(std::count(visits.begin(), visits.end(), 1), length) << length << " by " << grain;
          EXPECT_TRUE(cut.kind != wvt::partitioner::in_order || longest <= grain);
          EXPECT_TRUE(length == 0 || length > grain || calls == 1);
        }
  }
}

TEST(Loops, ReductionJoinsEveryPiece) {
  const int64_t sum = wvt::parallel_reduce(
      0, 10001, 7, wvt::auto_partitioner(), 0,
      [](int64_t begin, int64_t end) { return (end - begin) * (begin + end - 1) / 2; }, std::plus<>());
  EXPECT_EQ(sum, 10001 * 10000 / 2);
}

// A thread that waits inside a body must not start another body of the same loop, and no other thread may
// have its slot: either would find the slot taken. The bodies open regions of their own, two levels deep.
void run_nested_loops() {
  std::vector<std::atomic<int>> users(wvt::max_concurrency());
  std::atomic<int64_t> innermost{0};
  std::atomic<int> shared{0};
  wvt::parallel_for(0, 20, 1, simple, [&](int64_t, int64_t) {
    const int slot = wvt::current_slot();
    if (users.at(slot)++ != 0) ++shared;
    wvt::parallel_for(0, 5, 1, wvt::auto_partitioner(), [&](int64_t, int64_t) {
      wvt::parallel_for(0, 30, 1, wvt::static_partitioner(),
                        [&](int64_t begin, int64_t end) { innermost += end - begin; });
    });
    EXPECT_EQ(wvt::current_slot(), slot);
    --users[slot];
  });
  EXPECT_EQ(innermost, 20 * 5 * 30);
  EXPECT_EQ(shared, 0);
}

TEST(Regions, NestOnAnyNumberOfThreads) {
  for (const int threads : {1, 2, 3, 8, 20}) {
    const wvt::thread_limit limit(threads);
    for (int repeat = 0; repeat < 20; ++repeat) run_nested_loops();
  }
}

TEST(Regions, ServeOutsideThreadsAtOnce) {
  std::vector<std::thread> callers;
  for (int caller = 0; caller < 8; ++caller)
    callers.emplace_back([] {
      for (int repeat = 0; repeat < 50; ++repeat) run_nested_loops();
    });
  for (std::thread& caller : callers) caller.join();
}

// Each body spins until the one before it has finished. With fewer threads than pieces this ends only when
// pieces begin in order and no waiting body keeps an earlier one from running.
TEST(Loops, BodiesMayWaitForLowerIndices) {
  for (const int threads : {1, 2, 3, 8}) {
    const wvt::thread_limit limit(threads);
    for (int repeat = 0; repeat < 20; ++repeat) {
      std::atomic<int64_t> finished{0};
      wvt::parallel_for(0, 40, 1, simple, [&](int64_t i, int64_t) {
        if (i == 0) std::this_thread::sleep_for(std::chrono::microseconds(50));
        while (finished.load(std::memory_order_acquire) != i) std::this_thread::yield();
        finished.store(i + 1, std::memory_order_release);
      });
      EXPECT_EQ(finished, 40);
    }
  }
}

// The bodies wait for each other, so that every thread runs one piece.
std::vector<int> slots_of_pieces(int threads, wvt::partitioner cut) {
  std::vector<int> slots(threads);
  std::atomic<int> begun{0};
  wvt::parallel_for(0, threads, 1, cut, [&](int64_t i, int64_t) {
    slots[i] = wvt::current_slot();
    ++begun;
    while (begun < threads) std::this_thread::yield();
  });
  return slots;
}

TEST(Loops, PiecesReturnToTheirSlots) {
  const wvt::thread_limit limit(4);
  EXPECT_EQ(slots_of_pieces(4, wvt::static_partitioner()), (std::vector{0, 1, 2, 3}));

  wvt::affinity_partitioner affinity;
  EXPECT_EQ(affinity.slots(), nullptr);
  const std::vector<int> first = slots_of_pieces(4, affinity);
  ASSERT_EQ(affinity.slot_count(), 64u);
  EXPECT_TRUE(std::equal(first.begin(), first.end(), affinity.slots()));
  EXPECT_EQ(affinity.slots()[4], wvt::affinity_partitioner::no_slot);

  // Other places than the usual ones, as after a run in which threads came late.
  const std::vector<int> unusual{2, 0, 3, 1};
  std::copy(unusual.begin(), unusual.end(), const_cast<std::uint16_t*>(affinity.slots()));
  for (int repeat = 0; repeat < 20; ++repeat) EXPECT_EQ(slots_of_pieces(4, affinity), unusual);
}

// Also where the pieces ran on other slots before.
TEST(Loops, KeepToTheThreadsThatMayTakePart) {
  const wvt::thread_limit limit(8);
  wvt::affinity_partitioner affinity;
  slots_of_pieces(8, affinity);
  for (const int threads : {3, 2, 1}) {
    wvt::partitioner cut = affinity;
    cut.threads = threads;
    std::vector<std::atomic<bool>> takes_part(8);
    wvt::parallel_for(0, 64, 1, cut, [&](int64_t, int64_t) {
      takes_part[wvt::current_slot()] = true;
      std::this_thread::sleep_for(std::chrono::microseconds(50));
    });
    EXPECT_LE(std::count(takes_part.begin(), takes_part.end(), true), threads);
  }
}

TEST(Loops, AffinityNeedsNoMemory) {
  const wvt::memory_refusal refusal;
  wvt::affinity_partitioner affinity;
  std::atomic<int> calls{0};
  wvt::parallel_for(0, 100, 1, affinity, [&](int64_t, int64_t) { ++calls; });
  EXPECT_EQ(calls, 100);
}

// Each loop opens the next one inside its first piece, which its caller runs.
template <class Body>
void run_inside_loops(int depth, std::atomic<int>& calls, const Body& innermost) {
  if (depth == 0) return innermost();
  wvt::parallel_for(0, 3, 1, simple, [&](int64_t i, int64_t) {
    ++calls;
    if (i == 0) run_inside_loops(depth - 1, calls, innermost);
  });
}

// More regions at the same time than the scheduler can show to other threads. The rest is left to those that
// wait for them.
TEST(Regions, WorkWithoutHelpWhenThereAreTooMany) {
  constexpr int callers = 30, depth = 20;
  std::atomic<int> calls{0}, arrived{0};
  std::vector<std::thread> threads;
  for (int caller = 0; caller < callers; ++caller)
    threads.emplace_back([&] {
      run_inside_loops(depth, calls, [&] {
        ++arrived;
        while (arrived < callers) std::this_thread::yield();
      });
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(calls, 3 * callers * depth);
}

}  // namespace
