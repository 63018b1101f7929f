// What schedules and slices promise to the sweeps. A missing link shows in results only now and then.
#include "src/sparse/optimize/schedule.h"

#include <numeric>
#include <set>

#include "src/sparse/optimize/slices.h"
#include "tests/sparse/connections.h"
#include "tests/support/numbers.h"

namespace {

using namespace ozr::test;
using namespace ozr::sparse;
using numbers = std::vector<std::int32_t>;

// Sorted rows that hold each connection once: below the diagonal, above it, or on either side in turn.
enum class side { lower, upper, either };
// Turns connections into a sparse pattern with sorted columns and has make_schedule plan it. The
// helpers look up what the tests ask for: the place of a row, its group, the group's task and the
// links of a group.
struct scheduled {
  scheduled(const connections& earlier, side stored) {
    const std::int64_t rows = std::ssize(earlier);
    // A multiset sorts the columns of a row and keeps repeats, which the test of slices needs for
    // its row 3.
    std::vector<std::multiset<std::int64_t>> columns(rows);
    for (std::int64_t row = 0; row < rows; ++row) {
      for (const std::int64_t other : earlier[row]) {
        // With side::either the way changes every 700 rows: rows 0 to 699 store their connections
        // below the diagonal, rows 700 to 1399 above it.
        const bool lower = stored == side::either ? row / 700 % 2 == 0 : stored == side::lower;
        // If row 5 waits for row 3, the lower way stores column 3 in row 5, the upper way column 5
        // in row 3.
        columns[lower ? row : other].insert(lower ? other : row);
      }
    }
    for (const auto& row : columns) {
      col_index.insert(col_index.end(), row.begin(), row.end());
      row_start.push_back(static_cast<std::int32_t>(col_index.size()));
    }
    EXPECT_EQ(make_schedule(entries(), rows, true, schedule), status::success);
  }
  // A row ends where the next one starts, hence the same array moved by one. The pattern points
  // into the vectors, so they must stay as they are while it is in use.
  triangle_pattern<std::int32_t> entries() const {
    return {row_start.data(), 0, row_start.data() + 1, 0, col_index.data(), 0};
  }

  std::int64_t place_of(std::int64_t row) const {
    return schedule->row_place ? schedule->row_place[row] : row;
  }
  // Groups are ranges of places, not of rows, so a renumbered row has to be looked up first.
  std::int64_t group_of(std::int64_t row) const {
    return run_of(schedule->group_row_start, schedule->group_count, place_of(row));
  }
  std::int64_t task_of(std::int64_t group) const {
    return run_of(schedule->task_group_start, schedule->task_count, group);
  }
  numbers pred(std::int64_t group) const { return list_of(schedule->pred_start, schedule->pred_list, group); }
  numbers succ(std::int64_t group) const { return list_of(schedule->succ_start, schedule->succ_list, group); }

  // Finds the last run that begins at or before the member. With starts 0, 3, 3 and member 4,
  // upper_bound stops at index 3, which gives run 2 and passes over the empty run 1.
  static std::int64_t run_of(const std::int32_t* start, std::int64_t runs, std::int64_t member) {
    return std::upper_bound(start, start + runs, member) - start - 1;
  }
  static numbers list_of(const std::int32_t* start, const std::int32_t* list, std::int64_t group) {
    return {list + start[group], list + start[group + 1]};
  }

  numbers row_start = {0}, col_index;
  record_owner<solve_schedule<std::int32_t>> schedule;
};

// The points of a grid by two colours, neither of which has neighbours of its own.
connections two_colours() {
  constexpr std::int64_t half = 20000;
  connections made(2 * half);
  // The last row, with i = 19999, waits for rows 19999, 0 and 99.
  for (std::int64_t i = 0; i < half; ++i) made[half + i] = {i, (i + 1) % half, (i + 100) % half};
  return made;
}

// Two grids that know nothing of each other: the tasks of the second needn't come last.
connections two_grids() {
  connections made = grid();
  const std::int64_t rows = std::ssize(made);
  for (std::vector<std::int64_t> earlier : grid()) {
    for (std::int64_t& other : earlier) other += rows;
    made.push_back(earlier);
  }
  return made;
}

TEST(Schedule, OrdersConnectedRowsByOneLinkForEachTask) {
  for (const auto& connect : {grid, tangle, two_colours, two_grids}) {
    const connections earlier = connect();
    for (const side stored : {side::lower, side::upper, side::either}) {
      SCOPED_TRACE(testing::Message() << earlier.size() << " rows, side " << static_cast<int>(stored));
      const scheduled made(earlier, stored);
      const auto& s = *made.schedule;
      ASSERT_GT(s.threads, 1);
      ASSERT_EQ(s.row_place, nullptr);
      ASSERT_EQ(s.group_row_start[0], 0);
      ASSERT_EQ(s.group_row_start[s.group_count], std::ssize(earlier));
      numbers claim(s.task_count, -1);
      // task_list has as many entries as there are tasks. If no -1 is left, each task stands in it
      // exactly once.
      for (std::int32_t i = 0; i < s.task_count; ++i) claim[s.task_list[i]] = i;
      ASSERT_EQ(std::ranges::count(claim, -1), 0);

      std::vector<numbers> successors(s.group_count);
      for (std::int32_t group = 0; group < s.group_count; ++group) {
        numbers last_of_task(s.task_count, -1);
        for (std::int64_t row = s.group_row_start[group]; row < s.group_row_start[group + 1]; ++row) {
          for (const std::int64_t other : earlier[row]) {
            const auto awaited = static_cast<std::int32_t>(made.group_of(other));
            const std::int64_t task = made.task_of(awaited);
            if (task == made.task_of(group)) continue;
            // An awaited task must stand earlier in task_list, so that whoever goes through the
            // list in order never waits for a task that is still to come.
            ASSERT_LT(claim[task], claim[made.task_of(group)]);
            // Of several awaited groups in one task the last is enough: 4 and 6 leave a single
            // link to 6.
            last_of_task[task] = std::max(last_of_task[task], awaited);
          }
        }
        std::erase(last_of_task, -1);
        ASSERT_EQ(made.pred(group), last_of_task) << "group " << group;
        for (const std::int32_t awaited : last_of_task) successors[awaited].push_back(group);
      }
      // The successors of a group are found while later groups are visited, so they are complete
      // only after the loop above.
      for (std::int32_t group = 0; group < s.group_count; ++group)
        ASSERT_EQ(made.succ(group), successors[group]);
    }
  }
}

TEST(Schedule, BeginsTasksWhereTheyCanRunAhead) {
  connections with_fixed_faces = grid_of(40, 40, 20);
  for (std::size_t row = 0; row < with_fixed_faces.size(); row += 40) with_fixed_faces[row].clear();
  const struct {
    const char* what;
    connections earlier;
    std::int64_t task_rows;
    bool is_shared;
  } cases[] = {
      {"planes", grid(), 35 * 33, true},
      {"planes, with rows that wait for nothing", with_fixed_faces, 40 * 40, true},
      {"long planes, though lines would do", grid_of(520, 32, 40), 520 * 32, true},
      {"long lines", grid_of(3000, 20, 1), 3000, true},
      {"lines that threads would wait for too often", grid_of(600, 20, 1), 600, false},
      {"short lines", grid_of(100, 100, 1), 100 * 100, false},
      {"small planes", grid_of(20, 20, 50), 20 * 20 * 50, false},
      {"a chain", chain(), 5000, false},
      {"one row", connections(1), 1, false},
  };
  for (const auto& c : cases) {
    // Neither the cut into tasks nor the number of threads may follow the budget: shared cases
    // expect several threads under a budget of 1, too.
    for (const int budget : {1, 8}) {
      for (const side stored : {side::lower, side::upper}) {
        SCOPED_TRACE(c.what);
        const budget_scope scope(budget);
        const scheduled made(c.earlier, stored);
        const auto& s = *made.schedule;
        // All tasks must have the same size: 3000 * 20 points in tasks of 3000 rows make 20 tasks.
        ASSERT_EQ(s.task_count * c.task_rows, std::ssize(c.earlier));
        for (std::int64_t task = 0; task < s.task_count; ++task)
          ASSERT_EQ(s.group_row_start[s.task_group_start[task]], task * c.task_rows);
        EXPECT_EQ(s.threads > 1, c.is_shared);
        EXPECT_EQ(s.row_place, nullptr);
      }
    }
  }
}

TEST(Schedule, RenumbersRowsWithoutBandsAndKeepsTheirOrder) {
  const connections earlier = scatter();
  const std::int64_t rows = std::ssize(earlier);
  for (const side stored : {side::lower, side::upper, side::either}) {
    SCOPED_TRACE(testing::Message() << "side " << static_cast<int>(stored));
    const scheduled made(earlier, stored);
    const auto& s = *made.schedule;
    ASSERT_NE(s.row_place, nullptr);
    ASSERT_EQ(s.rows(), rows);
    EXPECT_GE(s.threads, 8);

    // All groups that are done when a group begins, on the way down.
    std::vector<std::set<std::int64_t>> done(s.group_count);
    for (std::int32_t claim = 0; claim < s.task_count; ++claim) {
      // Only the first group of a task is entered in done. A connection to or from any other group
      // would fail the checks further down.
      const std::int32_t group = s.task_group_start[s.task_list[claim]];
      for (const std::int32_t awaited : made.pred(group)) {
        ASSERT_TRUE(done[awaited].contains(awaited)) << "claimed too late";
        // Links are followed all the way: if C waits for B and B for A, done[C] holds A as well,
        // and C needs no link of its own to A.
        done[group].insert(done[awaited].begin(), done[awaited].end());
      }
      done[group].insert(group);
    }
    for (std::int64_t row = 0; row < rows; ++row) {
      ASSERT_EQ(s.place_row[s.row_place[row]], row);
      for (const std::int64_t other : earlier[row]) {
        ASSERT_LT(s.row_place[other], s.row_place[row]);
        ASSERT_TRUE(done[made.group_of(row)].contains(made.group_of(other))) << "row " << row;
      }
    }
    const budget_scope one(1);
    // The temporary lives until the comparison is over, so its row_place can be read here. One
    // thread must get the same numbering.
    EXPECT_TRUE(std::equal(s.row_place, s.row_place + rows, scheduled(earlier, stored).schedule->row_place));
  }
}

// Three slices of a lower triangle, whose entries have the values 1, 2, 3 and so on.
TEST(Slices, HoldEveryEntryInOneSlot) {
  connections earlier(19);
  earlier[1] = {0};
  // These four entries have the values 2, 3, 4 and 5. The two in column 2 share one slot, which
  // holds 4 + 5 = 9.
  earlier[3] = {0, 1, 2, 2};
  earlier[6] = {4};
  for (std::int64_t row = 8; row < 16; ++row) earlier[row] = {row - 8};
  earlier[8].push_back(7);
  earlier[16] = {3, 9};
  earlier[18] = {5};
  const scheduled made(earlier, side::lower);
  std::vector<float> values(made.col_index.size());
  std::iota(values.begin(), values.end(), 1.0f);
  ASSERT_EQ(
      ensure_slices(*made.schedule, true, triangle_rows<float, std::int32_t>{made.entries(), values.data()}),
      status::success);

  // clang-format off
  const numbers columns = {
      0, 0, 0, 0, 0, 0, 4, 0,  // inner
      1, 1, 1, 1, 1, 1, 1, 1,  // inner
      0,                       // outer, regular
      3, 3, 5, 3, 3, 3, 3, 3,  // outer
      9, 9, 9, 9, 9, 9, 9, 9}; // outer
  // A lane without an entry holds 0. The two chain slots have no columns in the list above, and
  // the regular slot has a single one for eight lanes: rows 8 to 15 read columns 0 to 7.
  const std::vector<float> slots = {
      0,  0, 0,  2,  0,  0,  6,  0,
      0,  0, 0,  3,  0,  0,  0,  0,
      0,  1, 0,  9,  0,  0,  0,  0,  // the chain, with a repeated entry
      7,  9, 10, 11, 12, 13, 14, 15,
      8,  0, 0,  0,  0,  0,  0,  0,  // the chain, into the slice before
      16, 0, 18, 0,  0,  0,  0,  0,
      17, 0, 0,  0,  0,  0,  0,  0};
  // clang-format on
  const packed_side<std::int32_t>& packed = made.schedule->lower;
  const float* const packed_values = static_cast<const float*>(packed.values);
  // slices[3] stands behind the three slices, so its first index and first slot are the totals.
  EXPECT_EQ(numbers(packed.col_index, packed.col_index + packed.slices[3].first_index), columns);
  EXPECT_EQ(std::vector(packed_values, packed_values + packed.slices[3].first_slot * packed_height), slots);
  EXPECT_EQ(made.schedule->upper.slices, nullptr);
}

}  // namespace
