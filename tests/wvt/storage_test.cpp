/*
 * Drives the mutex and the queue from eight threads at once, and fills the queue while memory is
 * refused. Plain counts and the order of items show whether anything was lost, doubled or
 * overtaken.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <cstdint>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/wvt/test_hooks.h"
#include "platform/wvt/wvt.h"

namespace {

template <class Body>
void on_threads(int count, const Body& body) {
  std::vector<std::thread> threads;
  for (int i = 0; i < count; ++i) threads.emplace_back(body, i);
  for (std::thread& thread : threads) thread.join();
}

TEST(Mutex, AdmitsOneThread) {
  wvt::mutex lock;
  std::int64_t count = 0;
  on_threads(8, [&](int) {
    for (int i = 0; i < 20000; ++i) {
      const std::lock_guard guard(lock);
      // Some sections last so long that the others fall asleep.
      if (++count % 5000 == 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  });
  // count isn't atomic, so two threads inside at once could lose a step.
  EXPECT_EQ(count, 8 * 20000);
  EXPECT_TRUE(lock.try_lock());
  EXPECT_FALSE(lock.try_lock());
}

// Four threads push and four pop. Every item comes out once, and those of one producer in their order.
TEST(Queue, IsFirstInFirstOut) {
  constexpr int count = 10000;
  struct item {
    int producer, number;
  };
  wvt::queue<item> items;
  std::atomic<int> popped{0};
  on_threads(8, [&](int thread) {
    if (thread < 4) {
      for (int number = 0; number < count; ++number) ASSERT_TRUE(items.push({thread, number}));
      return;
    }
    int last[4] = {-1, -1, -1, -1};
    // An empty queue doesn't end the loop, as producers may still be pushing; only the common
    // count does.
    while (popped < 4 * count) {
      item next;
      if (!items.try_pop(next)) continue;
      ++popped;
      // Numbers may be missing here, since other consumers get some, but those of one producer
      // must rise.
      ASSERT_GT(next.number, last[next.producer]);
      last[next.producer] = next.number;
    }
  });
  EXPECT_EQ(popped, 4 * count);
}

TEST(Queue, KeepsItsItemsWhenMemoryIsRefused) {
  wvt::queue<int> items;
  int pushed = 0;
  ASSERT_TRUE(items.push(pushed++));
  {
    const wvt::memory_refusal refusal;
    while (items.push(pushed)) ++pushed;
  }
  // The refused push left pushed as it was, so the same number goes in now and the items run from
  // 0 without a gap.
  ASSERT_TRUE(items.push(pushed++));
  int item = -1;
  for (int i = 0; i < pushed; ++i) {
    ASSERT_TRUE(items.try_pop(item));
    EXPECT_EQ(item, i);
  }
  EXPECT_FALSE(items.try_pop(item));
}

}  // namespace
