// How the analysis divides the work of a factorisation in memory.
#include <gtest/gtest.h>

#include <functional>
#include <numeric>
#include <vector>

#include "platform/core/test_hooks.h"
#include "src/tembrix/door/analysis.h"

namespace ozr::tembrix::door {
namespace {

using integer = std::int64_t;
using edges = std::function<void(const std::function<void(integer, integer)>&)>;

// `parts` bands that don't meet.
edges bands(integer rows, integer half_width, integer parts = 1) {
  return [=](const auto& add) {
    // The lower bound of j stops at the first row of the band that holds i. With 300 rows and a
    // half width of 9, row 602 gets 600 and 601 but not 593 to 599, which belong to the band
    // before. With one row to a band no pair is left.
    for (integer i = 0; i < rows * parts; ++i)
      for (integer j = std::max(i - half_width, i / rows * rows); j < i; ++j) add(j, i);
  };
}

edges grid(integer nx, integer ny, integer nz = 1) {
  return [=](const auto& add) {
    for (integer i = 0; i < nx * ny * nz; ++i) {
      // Each point names only neighbours with smaller numbers, so a pair comes once. The
      // remainders keep lines and planes from joining at their ends: in a 9 x 9 x 100 grid, point
      // 81 begins a plane and is linked to point 0 alone.
      if (i % nx > 0) add(i - 1, i);
      if (i / nx % ny > 0) add(i - nx, i);
      if (i >= nx * ny) add(i - nx * ny, i);
    }
  };
}

struct analysed : analysis<integer> {
  analysed(integer n, const edges& list, const std::vector<integer>& marks = {})
      : analysis(chosen(n, marks), upper_triangle(n, list), marks.data(), {}, 1) {}

  // Static, because it runs for the arguments of the base class, before there is an object.
  static settings chosen(integer n, const std::vector<integer>& marks) {
    settings made;
    made.type = 2, made.n = n, made.factors_kept = 1;
    // Marks are 0 or 1, so their sum is the number of marked rows; without marks it is 0 and the
    // Schur mode stays off.
    made.marked_rows = std::reduce(marks.begin(), marks.end());
    made.schur_mode = made.marked_rows > 0;
    return made;
  }
  static pattern<integer> upper_triangle(integer n, const edges& list) {
    std::vector<std::vector<integer>> rows(n);
    for (integer i = 0; i < n; ++i) rows[i] = {i};
    integer entries = n;
    // The lists above go through the larger index in ascending order, so each row, begun with its
    // diagonal, stays sorted.
    list([&](integer i, integer j) { rows[i].push_back(j), ++entries; });
    return pattern<integer>::collect(
        n, n, entries, [&](integer i, const auto& add) { std::ranges::for_each(rows[i], add); });
  }

  // The multiplications for some places of the schedule.
  double work(range places) const {
    double sum = 0;
    for (integer k = places.begin; k < places.end; ++k) {
      const auto p = shape().shape(schedule[k]);
      sum += static_cast<double>(p.width) * p.height * p.height;
    }
    return sum;
  }
  // That of the largest group, as a share of all.
  double largest_group() const {
    double most = 0;
    for (integer g = 0; g < groups; ++g) most = std::max(most, work({group_start[g], group_start[g + 1]}));
    return most / work({0, supernode_count});
  }
};

// As on 8 cores.
struct Schedule : testing::Test {
  const ozr_core::tuned_answer leaves{"leaves of the subtree map", 32};
};

TEST_F(Schedule, HasEachSupernodeOnceBehindItsSourcesAndThoseOfAGroupInsideIt) {
  std::vector<integer> marks(900);
  for (integer i = 0; i < 900; i += 11) marks[i] = 1;
  const analysed cases[] = {{900, grid(30, 30)},
                            {900, grid(30, 30), marks},
                            {900, bands(900, 300)},
                            {900, bands(300, 9, 3)},
                            {900, bands(1, 0, 900)}};
  for (const analysed& a : cases) {
    SCOPED_TRACE(&a - cases);
    // Supernodes count from 1, so slot 0 stays unused. A place of -1 means not met yet, and a
    // group equal to a.groups means that the supernode lies outside all groups.
    std::vector<integer> place(a.supernode_count + 1, -1), group(a.supernode_count + 1, a.groups);
    for (integer k = 0; k < a.supernode_count; ++k) {
      // The exchange returns the earlier place, so a supernode scheduled twice fails here.
      ASSERT_EQ(std::exchange(place[a.schedule[k]], k), -1);
      for (integer g = 0; g < a.groups; ++g)
        if (a.group_start[g] <= k && k < a.group_start[g + 1]) group[a.schedule[k]] = g;
    }
    for (integer s = 1; s <= a.supernode_count; ++s) {
      for (integer u = a.update_start[s - 1]; u < a.update_start[s]; ++u) {
        const integer source = a.update_source[u];
        ASSERT_LT(place[source], place[s]);
        // A group may not wait for another one: its supernodes take updates only from inside it.
        // Those outside the groups may take them from anywhere.
        ASSERT_TRUE(group[s] == a.groups || group[s] == group[source]);
      }
    }
    // From the first trailing supernode on, the schedule keeps the natural order, with supernode s
    // at place s - 1.
    for (integer s = a.trailing().first; s <= a.supernode_count; ++s) ASSERT_EQ(place[s], s - 1);
  }
}

TEST_F(Schedule, LeavesNoThreadWaitingForAnother) {
  // The elimination of the first three hardly branches.
  const analysed shared[] = {
      {1200, bands(1200, 1200)}, {2000, bands(2000, 150)}, {8100, grid(9, 9, 100)}, {10000, grid(100, 100)}};
  for (const analysed& a : shared) {
    EXPECT_TRUE(a.suits_team) << &a - shared;
    EXPECT_LT(a.largest_group(), 0.1) << &a - shared;
  }
  // In the flat grid the groups must also cover more than four fifths of the supernodes.
  EXPECT_GT(shared[3].group_start[shared[3].groups], shared[3].supernode_count * 4 / 5);

  // Supernodes of narrow bands are too small to be shared.
  const analysed one(4000, bands(4000, 12)), four(4000, bands(1000, 12, 4));
  // Both matrices have 4000 rows and the same half width. Only the cut into four independent bands
  // gives a team something to do, one group for each band with nothing left behind them.
  EXPECT_FALSE(one.suits_team);
  EXPECT_TRUE(four.suits_team);
  EXPECT_EQ(four.groups, 4);
  EXPECT_EQ(four.group_start[4], four.supernode_count);
  EXPECT_FALSE(analysed(100, bands(1, 0, 100)).suits_team) << "done before a team has started";
}

}  // namespace
}  // namespace ozr::tembrix::door
