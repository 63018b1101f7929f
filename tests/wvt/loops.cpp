/*
 * Checks the parallel loops by counting: visits to each index, a sum with a known value, and items
 * that bodies add while the loop runs.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <numeric>
#include <vector>

#include "platform/wvt/wvt.h"

namespace {

// Every kind of loop, for lengths and grains around the places where the cutting changes.
TEST(Loops, VisitEveryIndexOnce) {
  // One object serves all lengths and grains, so it also meets loops unlike the one before.
  wvt::affinity_partitioner affinity;
  const std::vector<wvt::partitioner> kinds = {wvt::simple_partitioner(), wvt::auto_partitioner(),
                                               wvt::static_partitioner(), affinity};
  for (const wvt::partitioner& cut : kinds)
    for (const std::int64_t length : {0, 1, 2, 7, 8, 9, 127, 128, 129, 1000})
      for (const std::int64_t grain : {1, 3, 100}) {
        const std::int64_t first = -5;
        std::vector<int> visits(length);
        wvt::parallel_for(first, first + length, grain, cut, [&](std::int64_t begin, std::int64_t end) {
          ASSERT_LT(begin, end);
          // Only for this kind is the grain checked as an upper limit of a piece.
          if (cut.kind == wvt::partitioner::in_order) {
            ASSERT_LE(end - begin, grain);
          }
          for (std::int64_t i = begin; i < end; ++i) ++visits[i - first];
        });
        EXPECT_EQ(std::count(visits.begin(), visits.end(), 1), length) << length << " by " << grain;
      }
}

// A piece gives the sum of its own indices: [7, 14) gives 7 * 20 / 2 = 70. Joined, the pieces must
// give the sum from 0 to 10000.
TEST(Loops, ReductionJoinsEveryPiece) {
  const std::int64_t sum = wvt::parallel_reduce(
      0, 10001, 7, wvt::auto_partitioner(), 0,
      [](std::int64_t begin, std::int64_t end) { return (end - begin) * (begin + end - 1) / 2; },
      std::plus<>());
  EXPECT_EQ(sum, 10001 * 10000 / 2);
}

TEST(ForEach, RunsSeedsAndAllThatBodiesAdd) {
  // A binary tree: item i adds 2i and 2i + 1.
  std::vector<std::atomic<int>> visits(4096);
  wvt::parallel_for_each(std::vector<int>{1}, [&](int item, auto& feeder) {
    ++visits[item];
    for (const int child : {2 * item, 2 * item + 1})
      if (child < 4096) feeder.add(child);
  });
  // Item 0 is never added. Each item from 2 to 4095 has the one parent i / 2, so it must come
  // once.
  EXPECT_TRUE(std::all_of(visits.begin() + 1, visits.end(), [](const auto& count) { return count == 1; }));
}

}  // namespace
