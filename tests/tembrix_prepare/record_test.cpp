// The steps that analyse the pattern in a factor record, on one process.
#include "tests/support/failures.h"
#include "tests/support/record_steps.h"
#include "tests/support/supernodal.h"

namespace ozr::test {
namespace {

using namespace tembrix;

// Runs the steps that analyse the pattern held in a factor record and compares the record's fields
// with patterns worked out directly from sets. The steps hand data on through the record: the
// graph step comes first, column counts and blocks build on it, and the full pattern is collected
// after the blocks. Joining rows into blocks shrinks the record's dimension and moves the figures
// of the single rows into saved fields, from which the full pattern is still made. Orders and
// count arrays are lent by the test and must outlive the steps that use them.
template <class Build>
struct record_steps : testing::Test, in_core_steps<typename Build::element, typename Build::integer> {};
using real_builds = testing::Types<build<double, std::int64_t>, build<float, std::int64_t>,
                                   build<double, std::int32_t>, build<float, std::int32_t>>;
TYPED_TEST_SUITE(record_steps, real_builds);

using steps = in_core_steps<double, std::int64_t>;
using numbers = std::vector<std::int64_t>;

TYPED_TEST(record_steps, graph_is_both_triangles_without_the_diagonal) {
  using Int = TypeParam::integer;
  for (const bool both : {false, true}) {
    // Order 0 is a valid record too: all lists are empty and the range of the one process is {0,
    // -1}.
    for (const int n : {0, 1, 2, 60}) {
      const pattern rows = random_pattern(n, both, n), graph = graph_of(rows);
      test_record<Int> record(rows, both);
      ASSERT_EQ(this->graph(record), 0);
      EXPECT_EQ(record.graph(), compressed<Int>(graph));
      EXPECT_EQ(first(n + 1, record.graph_row_starts_copy), compressed<Int>(graph).starts);
      // These starts count the diagonal, unlike those of the graph. With both triangles given they
      // follow the rows as they stand, and not the merged graph.
      EXPECT_EQ(first(n + 1, record.full_row_starts),
                compressed<Int>(both ? rows : with_diagonal(graph)).starts);
      // The count is that from before the two triangles are merged.
      EXPECT_EQ(record.off_diagonal_count, (record.local_entries - n) * (both ? 1 : 2));
      EXPECT_EQ(first(2, record.process_ranges), (std::vector<Int>{0, n - 1}));
      EXPECT_EQ(first(2, record.process_prefix), (std::vector<Int>{0, n}));
      EXPECT_EQ(first(n, record.process_work), std::vector<Int>(n));

      // The transposed pattern mirrors the input alone: for one triangle it is the other triangle
      // with the diagonal, not the symmetric graph.
      pattern transposed(n);
      for (int i = 0; i < n; ++i) {
        for (const int j : rows[i]) transposed[j].insert(i);
      }
      EXPECT_EQ(compressed<Int>(n, record.transposed_row_starts, record.transposed_rows),
                compressed<Int>(transposed));
    }
  }
}

TEST(graph, missing_diagonals_and_columns_outside_cost_no_neighbour) {
  // Of four rows, 9 and -1 lie outside, and only row 2 has its diagonal. The graph must ignore the
  // first two and not miss the others.
  const pattern rows{{1, 2, 9}, {3}, {-1, 2}, {}};
  for (const bool both : {false, true}) {
    test_record<std::int64_t> record(rows, both);
    ASSERT_EQ(steps::graph(record), 0);
    EXPECT_EQ(record.graph(), compressed<std::int64_t>(pattern{{1, 2}, {0, 3}, {0}, {1}}));
    if (both) continue;
    record.control[control::blocks] = -100;
    numbers order{3, 2, 1, 0};
    record.scalar_perm = order.data();
    ASSERT_EQ(steps::blocks(record), 0);
    ASSERT_EQ(steps::full_pattern(record), 0);
    // The rows come in the order 3, 2, 1, 0, each with its diagonal added and its columns
    // ascending in the original numbers: {1, 3}, {0, 2}, {0, 1, 3}, {0, 1, 2}.
    EXPECT_EQ(first(10, record.full_pattern), (numbers{1, 3, 0, 2, 0, 1, 3, 0, 1, 2}));
  }
}

TYPED_TEST(record_steps, column_counts_are_those_of_elimination) {
  using Int = TypeParam::integer;
  for (const int n : {1, 2, 80}) {
    const pattern rows = random_pattern(n, false, 5);
    elimination<Int> order(rows, 1);
    std::vector<Int> counts(n, -5);
    test_record<Int> record(rows, false);
    // The record only borrows these arrays. The order has to be in place before the counts, since
    // the step counts along the elimination tree.
    record.perm = order.perm.data(), record.iperm = order.iperm.data(),
    record.tree_parent = order.parent.data();
    record.column_counts = counts.data();
    ASSERT_EQ(this->graph(record), 0);
    ASSERT_EQ(this->column_counts(record), 0);
    EXPECT_EQ(counts, order.column_counts);

    // Of rows that the record doesn't hold only the very first diagonal counts.
    record.last_local_row = -1;
    ASSERT_EQ(this->column_counts(record), 0);
    EXPECT_EQ(counts[0], 1);
    // With counts[0] equal to 1, a sum of 1 leaves nothing for the other columns, so the counts of
    // the first call must have been cleared.
    EXPECT_EQ(std::accumulate(counts.begin(), counts.end(), 0), 1);
  }
}

TEST(blocks, rows_join_by_their_similarity) {
  const pattern triangle_and_loners{{0, 1, 2}, {1, 2}, {2}, {3}, {4}};
  // Rows 0 and 1 have four and two neighbours, and three columns in common.
  const pattern half_alike{{0, 1, 3, 4, 5}, {1, 3}, {2}, {3}, {4}, {5}};
  const pattern path{{0, 1}, {1, 2}, {2, 3}, {3}};
  // Each partition lists the first row of every block and then the number of rows: {0, 3, 5} is
  // the block of rows 0 to 2 and the block of rows 3 and 4. At 101 % the triangle falls apart, yet
  // the two rows without neighbours still join. The pairs 50 and 51 or 100 and 101 pin the
  // threshold to one percent.
  const struct {
    const pattern& rows;
    int percent, marked, switch_on;
    numbers partition;
  } cases[] = {
      {triangle_and_loners, 100, -1, control::schur, {0, 3, 5}},
      {triangle_and_loners, 101, -1, control::schur, {0, 1, 2, 3, 5}},
      {triangle_and_loners, 100, 1, control::schur, {0, 1, 2, 3, 5}},
      {triangle_and_loners, 100, 4, control::partial_solve, {0, 3, 4, 5}},
      {triangle_and_loners, 100, 1, control::matching, {0, 3, 5}},
      {half_alike, 50, -1, control::schur, {0, 2, 3, 4, 6}},
      {half_alike, 51, -1, control::schur, {0, 1, 2, 3, 4, 5, 6}},
      {path, 0, -1, control::schur, {0, 4}},
      {path, 66, -1, control::schur, {0, 1, 3, 4}},
  };
  for (const auto& [rows, percent, marked, switch_on, partition] : cases) {
    SCOPED_TRACE(testing::Message() << percent << " % with row " << marked << " marked");
    test_record<std::int64_t> record(rows, false);
    numbers marks(rows.size());
    // A marked row is kept apart from unmarked neighbours under the schur and partial_solve
    // switches. Under matching the mark has no effect, so row 1 stays in its block.
    if (marked >= 0) marks[marked] = 1;
    record.row_marker = marks.data();
    // The threshold is stored with a minus sign. A threshold of 0 is stored as plain 0 and must
    // still join all rows of the path.
    record.control[control::blocks] = -percent;
    record.control[switch_on] = 1;
    ASSERT_EQ(steps::graph(record), 0);
    ASSERT_EQ(steps::blocks(record), 0);
    EXPECT_EQ(first(record.dimension + 1, record.block_partition), partition);
  }
}

TYPED_TEST(record_steps, switch_to_blocks_keeps_the_rows_for_the_full_pattern) {
  using Int = TypeParam::integer;
  const int n = 70;
  for (const bool both : {false, true}) {
    const pattern rows = random_pattern(n, both, 3), graph = graph_of(rows);
    test_record<Int> record(rows, both);
    record.control[control::blocks] = -70;
    ASSERT_EQ(this->graph(record), 0);
    ASSERT_EQ(this->blocks(record), 0);
    const int blocks = record.dimension;
    // Guards the test itself: if no rows joined, or nearly all did, the comparisons below would
    // prove little.
    ASSERT_TRUE(blocks > n / 4 && blocks < n);

    pattern block_rows(blocks);
    for (int i = 0; i < n; ++i) {
      const Int block = record.row_to_block[i];
      EXPECT_TRUE(record.block_partition[block] <= i && i < record.block_partition[block + 1]);
      // A block has a column block as soon as one of its rows has an entry there; the set removes
      // the repeats.
      for (const int j : rows[i]) block_rows[block].insert(record.row_to_block[j]);
    }
    const pattern block_graph = graph_of(block_rows);
    EXPECT_EQ(record.graph(), compressed<Int>(block_graph));
    EXPECT_EQ(first(blocks + 1, record.graph_row_starts_copy), compressed<Int>(block_graph).starts);
    EXPECT_EQ(first(blocks + 1, record.full_row_starts),
              compressed<Int>(both ? block_rows : with_diagonal(block_graph)).starts);
    if (both) {
      EXPECT_EQ(compressed<Int>(blocks, record.block_pattern_starts, record.block_pattern_columns),
                compressed<Int>(block_rows));
    }
    // The pattern of the blocks is kept separately only when both triangles were given.
    EXPECT_EQ(record.block_pattern_starts != nullptr, both);
    EXPECT_EQ((numbers{record.local_rows, record.last_local_row, record.process_prefix[1]}),
              (numbers{blocks, blocks - 1, blocks}));
    // The figures of the single rows must survive the switch, because the full pattern is still
    // collected row by row from them.
    EXPECT_EQ((numbers{record.saved_dimension, record.saved_last_local_row, record.saved_process_prefix[1]}),
              (numbers{n, n - 1, n}));
    EXPECT_EQ(first(n + 1, record.saved_graph_row_starts_copy), compressed<Int>(graph).starts);
    EXPECT_EQ(record.supernode_words, nullptr);

    elimination<Int> order(rows, 2);
    record.scalar_perm = order.perm.data();
    ASSERT_EQ(this->full_pattern(record), 0);
    const pattern full = both ? rows : with_diagonal(graph);
    std::vector<Int> expected;
    // Only the sequence of the rows follows the order; the columns inside a row keep their
    // original numbers.
    for (const Int row : order.perm) expected.insert(expected.end(), full[row].begin(), full[row].end());
    EXPECT_EQ(first(expected.size(), record.full_pattern), expected);
  }
}

TEST(record, a_step_without_memory_can_be_repeated) {
  const int n = 30;
  for (const bool both : {false, true}) {
    const pattern rows = random_pattern(n, both, 8);
    elimination<std::int64_t> order(rows, 2);
    numbers counts(n), first_result;
    const auto analyse = [&](test_record<std::int64_t>& record, const auto& run) {
      record.control[control::blocks] = -70;
      record.perm = record.scalar_perm = order.perm.data();
      record.iperm = order.iperm.data(), record.tree_parent = order.parent.data();
      record.column_counts = counts.data();
      // The counts come before the blocks, as the order and the tree describe single rows and the
      // blocks replace the dimension they fit.
      for (const auto step : {steps::graph, steps::column_counts, steps::blocks, steps::full_pattern})
        run(step);
    };
    test_record<std::int64_t> expected(rows, both);
    analyse(expected, [&](auto step) { ASSERT_EQ(step(expected), 0); });

    std::set<int> statuses;
    const std::int64_t for_the_record = 12;
    for_each_refused_allocation(
        [&] {
          test_record<std::int64_t> record(rows, both);
          analyse(record, [&](auto step) {
            const int status = step(record);
            statuses.insert(status);
            // A step that fails must leave the record fit for the same call again. The second
            // attempt has to succeed, and the steps after it then run on its results.
            ASSERT_TRUE(status == 0 || step(record) == 0);
          });
          EXPECT_EQ(counts, order.column_counts);
          EXPECT_EQ(record.graph(), expected.graph());
          // After the switch to blocks the number of entries of the single rows is found only in
          // the saved starts.
          const std::int64_t entries = record.saved_full_row_starts[n];
          EXPECT_EQ(first(entries, record.full_pattern), first(entries, expected.full_pattern));
          EXPECT_GT(record.peak_bytes, record.bytes_held);
        },
        for_the_record);
    // Both failure codes must turn up over all the runs, so that the refusals are known to reach
    // the different ways a step can fail.
    EXPECT_EQ(statuses, (std::set{-2, -1, 0}));
  }
}

}  // namespace
}  // namespace ozr::test
