// The steps of the analysis that take the caller's arrays, with contents from 1.
#include "src/tembrix/column_counts.h"
#include "tests/support/call.h"
#include "tests/support/failures.h"
#include "tests/support/record_steps.h"
#include "tests/support/supernodal.h"

namespace ozr::test {

// Checks the analysis steps that work on plain arrays. Each typed test builds a pattern, derives
// the expected arrays from the reference structures of the test support, and compares them with
// what the library's entry points write, for 64-bit and for 32-bit integers. array_names maps an
// integer width to its entry points and the fixture inherits it, so one test body serves both
// widths. The reference orders count from 0 and are raised by one before they are handed over. The
// tests at the end need no matrix: they check the thread queries and the panel counters.
template <class Int>
struct array_names;
// The functions take their types from the library's own step pointers, so a signature changed
// there changes these declarations too. The specialisation then makes them reachable by integer
// type instead of by the letters in their names.
#define OZR_NAMES(w, Int)                                                                            \
  extern "C" std::remove_pointer_t<tembrix::adjacency_step<Int>> ozr_pds_##w##ladj_mod_tembrix;      \
  extern "C" std::remove_pointer_t<tembrix::factor_counts_step<Int>> ozr_pds_##w##lnnt_tembrix;      \
  extern "C" std::remove_pointer_t<tembrix::entry_map_step<Int>> ozr_pds_##w##invs_perm_mod_tembrix; \
  extern "C" Int ozr_pds_##w##pds_get_num_threads(Int*);                                             \
  extern "C" void ozr_pds_##w##pds_get_omp_num_threads(Int*);                                        \
  extern "C" void ozr_cpds_##w##cpds_get_num_threads(Int*);                                          \
  template <>                                                                                        \
  struct array_names<Int> {                                                                          \
    static constexpr auto adjacency = ozr_pds_##w##ladj_mod_tembrix;                                 \
    static constexpr auto factor_counts = ozr_pds_##w##lnnt_tembrix;                                 \
    static constexpr auto entry_map = ozr_pds_##w##invs_perm_mod_tembrix;                            \
    static constexpr auto threads = ozr_pds_##w##pds_get_num_threads;                                \
    static constexpr std::array one_thread{ozr_pds_##w##pds_get_omp_num_threads,                     \
                                           ozr_cpds_##w##cpds_get_num_threads};                      \
  };
OZR_FOR_TEMBRIX_WIDTHS(OZR_NAMES)

#define OZR_COUNTERS(b, Int, R)                                                       \
  extern "C" void ozr_pds_##b##get_panel(std::int64_t*, std::int64_t*, std::int32_t); \
  extern "C" void ozr_pds_##b##get_inv_panel(std::int64_t*, std::int64_t*, std::int32_t);
OZR_FOR_TEMBRIX_BUILDS(OZR_COUNTERS)
extern "C" std::int64_t ozr_pds_get_dynamic_tembrix();

namespace {

using namespace tembrix;

// The base depends on the template parameter, so the tests have to reach the entry points through
// this->.
template <class Int>
struct arrays : testing::Test, array_names<Int> {};
using widths = testing::Types<std::int64_t, std::int32_t>;
TYPED_TEST_SUITE(arrays, widths);

// The vector is taken by value, so the caller keeps the order that counts from 0: {2, 0, 1} gives
// {3, 1, 2}.
template <class Int>
std::vector<Int> from_one(std::vector<Int> numbers) {
  for (Int& number : numbers) ++number;
  return numbers;
}

TYPED_TEST(arrays, adjacency_mirrors_a_triangle_or_drops_the_diagonal) {
  using Int = TypeParam;
  for (const int n : {1, 40}) {
    for (const int symmetry : {1, 0}) {
      // With symmetry 1 the input is one triangle and the lists must hold each neighbour on both
      // sides. With symmetry 0 the input already has both triangles, so the lists are its rows
      // without the diagonal, and nothing is mirrored.
      const pattern rows = random_pattern(n, symmetry != 1, 6);
      pattern lists = symmetry == 1 ? graph_of(rows) : rows;
      for (int i = 0; i < n; ++i) lists[i].erase(i);
      const compressed<Int> matrix(rows, 1), expected(lists, 1);
      // Both settings of one_sweep must give identical lists. Order 1 has no neighbours at all, so
      // there the column array is empty.
      for (const int one_sweep : {0, 1}) {
        std::vector<Int> starts(n + 1), columns(expected.columns.size()), work(2 * n + 2);
        EXPECT_EQ(call(this->adjacency, n, nullptr, nullptr, nullptr, one_sweep, matrix.starts.data(),
                       matrix.columns.data(), nullptr, starts.data(), columns.data(), work.data(), symmetry),
                  expected.starts.back());
        EXPECT_EQ(starts, expected.starts);
        EXPECT_EQ(columns, expected.columns);
      }
    }
  }
}

TYPED_TEST(arrays, factor_counts_are_those_of_elimination_on_any_number_of_cores) {
  using Int = TypeParam;
  for (const int n : {1, 2, 300}) {
    const pattern rows = random_pattern(n, false, 7);
    const elimination<Int> order(rows, 3);
    const compressed<Int> graph(with_diagonal(graph_of(rows)), 1);
    const std::vector<Int> perm = from_one(order.perm), iperm = from_one(order.iperm),
                           parent = from_one(order.parent);
    const std::int64_t entries = std::accumulate(order.column_counts.begin(), order.column_counts.end(), 0);
    // The 9s are no result: each number of cores must overwrite both arrays with the same counts,
    // including 0 cores and 64 cores for a matrix of order 1.
    std::vector<Int> by_row(n, 9), by_column(n, 9);
    for (const int cores : {0, 3, 64}) {
      const ordered_graph<Int> ordered{
          {n, n, 1, graph.starts.data(), graph.columns.data()}, perm.data(), iperm.data(), parent.data()};
      EXPECT_EQ(count_factor(ordered, cores, by_row.data(), by_column.data()), entries);
      EXPECT_EQ(by_row, order.row_counts);
      EXPECT_EQ(by_column, order.column_counts);
    }
    std::set<Int> errors;
    // Whichever allocation is refused, the step has to report an error or deliver the complete
    // result; a partial count with error 0 fails. Only the total is reset for each run.
    for_each_refused_allocation([&] {
      std::int64_t total = -1;
      Int error = 9;
      call(this->factor_counts, n, graph.starts.data(), graph.columns.data(), perm.data(), iperm.data(),
           parent.data(), &total, by_row.data(), by_column.data(), nullptr, &error);
      errors.insert(error);
      EXPECT_TRUE(error != 0 ||
                  (total == entries && by_row == order.row_counts && by_column == order.column_counts));
    });
    // For order 1 no refusal may surface as an error. For the larger orders both outcomes must
    // occur, which shows that the refusals really reached the step.
    EXPECT_EQ(errors, (n == 1 ? std::set<Int>{0} : std::set<Int>{-2, 0}));
  }
}

TEST(factor_counts, memory_limits_the_parts) {
  // The second argument limits the parts at both ends. A small one caps them at its own value, so
  // 8 and 3 give 3. A large one lowers them: 64 with 1,000,000 leaves 16, 256 with 10,000,000
  // leaves 4, and 100,000,000 leaves a single part.
  EXPECT_EQ(counting_parts(256, 10'000'000), 4);
  EXPECT_EQ(counting_parts(8, 100'000'000), 1);
  EXPECT_EQ(counting_parts(64, 1'000'000), 16);
  EXPECT_EQ(counting_parts(8, 3), 3);
}

TYPED_TEST(arrays, entry_map_puts_every_entry_in_its_place) {
  using Int = TypeParam;
  // The widths add up to n = 24. They are chosen here and not found from the pattern, so the
  // columns of a supernode can differ in their rows.
  const std::vector<int> widths{1, 3, 2, 1, 5, 1, 4, 7};
  const int n = 24;
  pattern rows = random_pattern(n, false, 9);
  // Row 0 is coupled to every other row, so from the moment it is eliminated all remaining rows
  // are coupled to each other.
  for (int j = 0; j < n; ++j) rows[0].insert(j);
  const elimination<Int> order(rows, 4);
  // A supernode stores one row list for all its columns, hence the union over its columns. The
  // rows are raised by one as the factor's lists count from 1.
  std::vector<std::set<Int>> below(widths.size());
  for (int s = 0, column = 0; s < std::ssize(widths); ++s) {
    for (int k = 0; k < widths[s]; ++k) {
      for (const int row : order.below[column++]) below[s].insert(row + 1);
    }
  }
  const supernodal_structure<Int> factor(widths, below);
  const compressed<Int> matrix(rows, 1);
  const std::vector<Int> perm = from_one(order.perm), iperm = from_one(order.iperm);
  const std::size_t entries = matrix.columns.size();

  for (const int wants_rows : {0, 1}) {
    std::vector<Int> source(entries), input_row(entries), column_start(n + 1), work(n);
    // The entries hold one triangle with a full diagonal. Both triangles therefore take 2 *
    // (entries - n) + n places, which is 2 * entries - n.
    std::vector<Int> full_start(n + 1), full_columns(2 * entries - n), full_source(full_columns);
    std::vector<std::int64_t> target(entries);
    call(this->entry_map, n, matrix.starts.data(), matrix.columns.data(), perm.data(), iperm.data(),
         factor.supernodes(), factor.first_column.data(), nullptr, factor.row_index_start.data(),
         factor.row_indices.data(), factor.lower_pointer.data(), source.data(), full_start.data(),
         full_columns.data(), full_source.data(), work.data(), nullptr, nullptr, column_start.data(),
         target.data(), input_row.data(), wants_rows);

    // Walk all places of the factor, and look each up in the matrix.
    std::size_t next = 0;
    for (int column = 0; column < n; ++column) {
      EXPECT_EQ(column_start[column], next + 1);
      const panel_shape<Int> panel = factor.shape().shape(factor.column_supernode[column]);
      // The walk starts at the column's own diagonal, because the places above it in the panel
      // belong to the other triangle.
      for (int k = column - panel.first_row; k < panel.listed; ++k) {
        // Both numbers go back to the caller's order, where either may be the smaller. The matrix
        // stores a pair only in the row of the smaller one, so i = 5 and j = 2 are looked up as
        // column 5 of row 2.
        const int i = order.perm[panel.row_list[k] - 1], j = order.perm[column];
        const std::set<int>& holder = rows[std::min(i, j)];
        // Places of the factor without a matrix entry are fill and take no part in the map.
        if (!holder.contains(std::max(i, j))) continue;
        ASSERT_LT(next, entries);
        EXPECT_EQ(source[next],
                  matrix.starts[std::min(i, j)] + std::distance(holder.begin(), holder.find(std::max(i, j))));
        // The sign records the orientation: it is negative when the caller holds the entry in the
        // row that became the factor's column. For i = 5 and j = 2 the target is negative; on the
        // diagonal it stays positive.
        EXPECT_EQ(target[next], (factor.lower_pointer[column] + k) * (j < i ? -1 : 1));
        EXPECT_EQ(input_row[next++], wants_rows ? i + 1 : 0);
      }
    }
    // Together with the check of each place this proves that no matrix entry was left out.
    EXPECT_EQ(next, entries);
    EXPECT_EQ(column_start[n], entries + 1);

    pattern permuted(n);
    for (int i = 0; i < n; ++i) {
      // Renumbering can move an entry into the lower triangle, so the expected pattern is made
      // symmetric again before it is compared.
      for (const int j : rows[i]) permuted[order.iperm[i]].insert(order.iperm[j]);
    }
    EXPECT_EQ(compressed<Int>(n, full_start.data(), full_columns.data()),
              compressed<Int>(with_diagonal(graph_of(permuted)), 1));
  }
}

TYPED_TEST(arrays, thread_queries) {
  const budget_scope three(3);
  TypeParam count = -1;
  EXPECT_EQ(this->threads(&count), 3);
  EXPECT_EQ(count, 3);
  for (const auto query : this->one_thread) {
    // The assignment yields count itself, so each query gets its address with -1 already in it,
    // and a query that writes nothing fails. The answer is 1 in spite of the budget of 3.
    query(&(count = -1));
    EXPECT_EQ(count, 1);
  }
  EXPECT_EQ(ozr_pds_get_dynamic_tembrix(), 1);
}

TEST(panel_counters, count_up_or_down_in_the_modes_0_and_1) {
#define OZR_PAIR(b, Int, R) std::pair{&ozr_pds_##b##get_panel, 1}, std::pair{&ozr_pds_##b##get_inv_panel, -1},
  for (const auto& [draw, step] : {OZR_FOR_TEMBRIX_BUILDS(OZR_PAIR)}) {
    // A start of 2^40 does not fit 32 bits, so the counters have to be 64 bits wide in the builds
    // with 32-bit integers too.
    const std::int64_t start = std::int64_t{1} << 40;
    std::int64_t panel = 0, counter = start;
    // Modes 2 and -1 must change nothing. Counting up, mode 0 draws start, mode 1 draws start + 1,
    // and the counter ends at start + 2.
    for (const int mode : {0, 2, 1, -1}) draw(&panel, &counter, mode);
    EXPECT_EQ(panel, start + step);
    EXPECT_EQ(counter, start + 2 * step);
  }
}

}  // namespace
}  // namespace ozr::test
