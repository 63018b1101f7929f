#include "src/runtime/parallel.h"

#include <gtest/gtest.h>

#include <optional>
#include <vector>

#include "platform/wvt/test_hooks.h"

namespace {

using std::int64_t;

TEST(ParallelSteps, EveryPieceTakesItsStepsInOrderWithOrWithoutMemory) {
  for (const bool refused : {false, true})
    for (const int64_t threads : {1, 3, 8})
      for (const int64_t pieces : {0, 2, 100})
        for (const int64_t steps : {1, 5}) {
          std::optional<wvt::memory_refusal> refusal;
          if (refused) refusal.emplace();
          std::vector<int64_t> taken(pieces);
          ozr::parallel_steps(threads, pieces, steps,
                              [&](int64_t piece, int64_t step) { EXPECT_EQ(taken[piece]++, step); });
          EXPECT_EQ(taken, std::vector(pieces, steps));
        }
}

// What a slow thread holds at the end is then one step, and not all of a piece that it has just begun.
TEST(ParallelSteps, NoPieceRunsAheadOfTheOthers) {
  std::vector<int64_t> order;
  ozr::parallel_steps(1, 3, 2, [&](int64_t piece, int64_t) { order.push_back(piece); });
  EXPECT_EQ(order, (std::vector<int64_t>{0, 1, 2, 0, 1, 2}));
}

}  // namespace
