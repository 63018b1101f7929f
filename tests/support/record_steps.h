// The exported steps on a factor record, and a record that holds some rows of a pattern, ready for the first.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <complex>
#include <cstdint>
#include <numeric>
#include <random>
#include <set>
#include <vector>

#include "common/share.h"
#include "common/tembrix/builds.h"
#include "common/tembrix/preparation_steps.h"
#include "common/tembrix/record_memory.h"
#include "src/tembrix_cluster/communicator.h"

namespace ozr::test {

// Names that hold no values stand with the real element type.
template <class T, class Int>
struct in_core_steps;
// Declared without a body, so a combination of element and integer type that no expansion of
// OZR_STEPS covers stops at compile time.
template <class T, class Int>
struct distributed_steps;

#define OZR_STEP(member, name, Int) \
  static std::int32_t member(tembrix::pds_factor_record<Int>& record) { return name(&record); }
// A step whose name lacks the element field can be declared again for a further element type,
// which C++ allows as long as the signature stays the same.
#define OZR_DECLARE_STEP(member, name, Int) extern "C" std::int32_t name(tembrix::pds_factor_record<Int>*);
// X receives the member's name, the exported symbol and the integer type, so one list yields both
// the declarations and the wrappers. Both step structs take these members from here, so a test can
// be written once for either.
#define OZR_SHARED_STEPS(X, prefix, field, Int)              \
  X(graph, prefix##create_pattern_for_metis_omp, Int)        \
  X(blocks, prefix##create_vbsr_omp, Int)                    \
  X(full_pattern, prefix##create_full_ja_omp, Int)           \
  X(column_counts, prefix##nnz_count_omp, Int)               \
  X(permute_in, prefix##fwd_perm_sol_##field, Int)           \
  X(solve, prefix##slv_omp_driver_##field, Int)              \
  X(solve_columns, prefix##slv_omp_driver_nrhs_##field, Int) \
  X(refine, prefix##refinement_##field, Int)                 \
  X(permute_out, prefix##bwd_perm_sol_##field, Int)
#define OZR_IN_CORE_STEPS(X, b, field, Int)          \
  OZR_SHARED_STEPS(X, ozr_pds_##b##pds_, field, Int) \
  X(copy_values, ozr_pds_##b##pds_copy_a2l_value_omp_##field, Int)
#define OZR_DISTRIBUTED_STEPS(X, b, field, Int)             \
  OZR_SHARED_STEPS(X, ozr_cpds_##b, field, Int)             \
  X(tree, ozr_cpds_##b##parent_omp, Int)                    \
  X(layout, ozr_cpds_##b##symfct_omp, Int)                  \
  X(source_counts, ozr_cpds_##b##nmod_omp, Int)             \
  X(update_lists, ozr_cpds_##b##for_parallel_fct_omp, Int)  \
  X(triangle_map, ozr_cpds_##b##matrix2factor_omp, Int)     \
  X(full_map, ozr_cpds_##b##matrix2factor_nonsym_omp, Int)  \
  X(copy_values, ozr_cpds_##b##copy_a2l_value_##field, Int) \
  X(factorise, ozr_cpds_##b##fct_omp_driver_##field, Int)
// The declarations come first because extern "C" can't stand inside a class, and the wrappers in
// the specialisations call those names.
#define OZR_STEPS(b, field, Int, T)                      \
  OZR_IN_CORE_STEPS(OZR_DECLARE_STEP, b, field, Int)     \
  OZR_DISTRIBUTED_STEPS(OZR_DECLARE_STEP, b, field, Int) \
  template <>                                            \
  struct in_core_steps<T, Int> {                         \
    OZR_IN_CORE_STEPS(OZR_STEP, b, field, Int)           \
  };                                                     \
  template <>                                            \
  struct distributed_steps<T, Int> {                     \
    OZR_DISTRIBUTED_STEPS(OZR_STEP, b, field, Int)       \
  };
OZR_FOR_TEMBRIX_ELEMENTS(OZR_STEPS)

// The columns of each row, from 0.
using pattern = std::vector<std::set<int>>;

// Has a diagonal, runs of rows that are alike, and some rows with nothing else.
inline pattern random_pattern(int n, bool both_triangles, unsigned seed) {
  // Draws are taken straight from the engine with %, not through a distribution, so a seed gives
  // the same pattern with every standard library.
  std::mt19937 source(seed);
  pattern rows(n);
  std::vector<int> run_start;
  // Runs are 1 to 3 rows long. With n = 7, steps of 2, 1, 3 and 1 give the starts 0, 2, 3, 6.
  for (int row = 0; row < n; row += 1 + source() % 3) run_start.push_back(row);
  const int runs = run_start.size();
  // The end serves as the start after the last run, so couple() can read run_start[a + 1] for each
  // run. It also cuts the last run off at n.
  run_start.push_back(n);
  const auto couple = [&](int a, int b) {
    for (int i = run_start[a]; i < run_start[a + 1]; ++i) {
      for (int j = run_start[b]; j < run_start[b + 1]; ++j) {
        // Drops about one entry in twelve, so that rows of a run are alike but not always equal.
        // The diagonal is never dropped.
        if (i != j && source() % 12 == 0) continue;
        // With one triangle the entry moves to the upper one: (5, 2) is stored as column 5 of row
        // 2. With both, only (i, j) is set, so the pattern needn't be symmetric.
        both_triangles ? rows[i].insert(j) : rows[std::min(i, j)].insert(std::max(i, j));
      }
    }
  };
  for (int run = 0; run < runs; ++run) {
    couple(run, run);
    // Up to two more runs, possibly the same one again; the sets absorb duplicates.
    for (int k = source() % 3; k > 0; --k) couple(run, source() % runs);
  }
  return rows;
}

// A + A' without the diagonal.
inline pattern graph_of(const pattern& rows) {
  pattern graph(rows.size());
  for (int i = 0; i < std::ssize(rows); ++i) {
    for (const int j : rows[i]) {
      // Columns outside the matrix are passed over, so a pattern with bad indices can still be
      // given here.
      if (j != i && j >= 0 && j < std::ssize(rows)) graph[i].insert(j), graph[j].insert(i);
    }
  }
  return graph;
}

inline pattern with_diagonal(pattern rows) {
  for (int i = 0; i < std::ssize(rows); ++i) rows[i].insert(i);
  return rows;
}

template <class Int>
struct compressed {
  std::vector<Int> starts, columns;

  // Takes a slice of the rows. The starts count from the slice's beginning, but the columns keep
  // their numbers in the whole matrix. Rows {0, 2} and {1} with base 1 give starts 1, 3, 4 and
  // columns 1, 3, 2.
  compressed(const pattern& rows, range which, int base = 0) : starts{base} {
    for (std::int64_t i = which.begin; i < which.end; ++i) {
      for (const int j : rows[i]) columns.push_back(j + base);
      starts.push_back(columns.size() + base);
    }
  }
  explicit compressed(const pattern& rows, int base = 0) : compressed(rows, {0, std::ssize(rows)}, base) {}
  // Copies arrays of either base: the difference of the last and first start is the number of
  // entries. The starts must be filled in already, since they decide how much is read.
  compressed(std::int64_t lines, const Int* row_start, const Int* col_index)
      : starts(row_start, row_start + lines + 1),
        columns(col_index, col_index + row_start[lines] - row_start[0]) {}
  bool operator==(const compressed&) const = default;
  friend std::ostream& operator<<(std::ostream& to, const compressed& rows) {
    return to << testing::PrintToString(rows.starts) << testing::PrintToString(rows.columns);
  }
};

template <class T>
std::vector<T> first(std::int64_t count, const T* array) {
  return {array, array + count};
}

// An order of a pattern's rows, and what elimination in that order makes of it.
template <class Int>
struct elimination {
  std::vector<Int> perm, iperm, parent, row_counts, column_counts;
  pattern below;  // the rows under the diagonal of each column of L

  // The other arrays copy perm while it still holds zeros, which gives them its length and lets
  // row_counts count up from 0.
  elimination(const pattern& rows, unsigned seed)
      : perm(rows.size()),
        iperm(perm),
        parent(perm),
        row_counts(perm),
        column_counts(perm),
        below(rows.size()) {
    const int n = rows.size();
    std::iota(perm.begin(), perm.end(), 0);
    std::shuffle(perm.begin(), perm.end(), std::mt19937(seed));
    // perm[k] is the row eliminated at step k, and iperm tells the step of a given row.
    for (int k = 0; k < n; ++k) iperm[perm[k]] = k;
    const pattern graph = graph_of(rows);
    // Steps must run upwards: a parent comes after its children, so their rows have all been
    // merged into it by the time it is reached. Edges 0-1 and 0-2 in natural order give below {1,
    // 2}, {2}, {}, parents 1, 2, -1 and column counts 3, 2, 1.
    for (int k = 0; k < n; ++k) {
      for (const int j : graph[perm[k]]) below[k].insert(iperm[j]);
      // Removes neighbours eliminated earlier, and k itself, which a child's merged rows bring
      // along.
      below[k].erase(below[k].begin(), below[k].upper_bound(k));
      parent[k] = below[k].empty() ? -1 : *below[k].begin();
      if (parent[k] >= 0) below[parent[k]].insert(below[k].begin(), below[k].end());
      // Column counts include the diagonal, whereas row_counts leaves it out: the example above
      // has row counts 0, 1, 2.
      column_counts[k] = below[k].size() + 1;
      for (const int row : below[k]) ++row_counts[row];
    }
  }
};

// Owns what the steps may replace or make, and checks at its end that the memory count comes out even.
template <class Int>
struct test_record : tembrix::pds_factor_record<Int> {
  compressed<Int> input;
  std::vector<Int> positions = std::vector<Int>(tembrix::control::length);

  test_record(const pattern& rows, bool both) : test_record(rows, both, {}, {0, std::ssize(rows)}) {}
  // The record keeps pointers into input and positions, so both must live as long as it does, and
  // copying is ruled out.
  test_record(const pattern& rows, bool both, const tembrix::communicator& ranks, range own)
      : tembrix::pds_factor_record<Int>{}, input(rows, own) {
    auto& record = *this;
    const std::int64_t n = rows.size(), count = ranks.size();
    record.communicator = ranks.handle();
    record.rank = ranks.rank();
    record.process_count = count;
    record.thread_count = 1;
    record.both_triangles = both;
    record.control = positions.data();
    record.input_row_starts = input.starts.data();
    record.input_columns = input.columns.data();
    record.dimension = n;
    record.local_rows = own.size();
    record.local_entries = input.columns.size();
    record.first_local_row = own.begin;
    // Inclusive, unlike own.end: rows 3 to 5 come from the range {3, 6}. An empty range puts it
    // one before the first row.
    record.last_local_row = own.end - 1;
    make(record.rank_mem_held, count), make(record.rank_mem_requested, count),
        make(record.rank_alloc_failed, count);
    make(record.graph_row_starts, own.size() + 1), make(record.graph_row_starts_copy, n + 1);
    make(record.full_row_starts, n + 1), make(record.transposed_row_starts, n + 1);
    make(record.transposed_rows, record.local_entries), make(record.supernode_words, n + 1);
    make(record.process_ranges, 2 * count), make(record.process_prefix, count + 1);
    make(record.process_work, count * own.size());
  }
  test_record(const test_record&) = delete;
  ~test_record() {
    auto& r = *this;
    const auto release = [&](auto*&... fields) { (tembrix::release_array(r, fields), ...); };
    // Arrays from the constructor that aren't named here, such as graph_row_starts and
    // process_prefix, are left to release_step_arrays(). A step's array that neither call releases
    // shows up in bytes_held.
    release(r.rank_mem_held, r.rank_mem_requested, r.rank_alloc_failed, r.transposed_row_starts,
            r.transposed_rows, r.process_ranges, r.process_work);
    tembrix::release_step_arrays(r);
    EXPECT_EQ(r.bytes_held, 0);
  }

  // A counted array of numbers that nobody may rely on.
  template <class T>
  void make(T*& field, std::int64_t count) {
    // The renewed array is counted in the record, so it has to go back through the release
    // functions rather than a plain free.
    tembrix::renew_array(*this, field, count);
    std::fill_n(field, count, T(-77));
  }
  void make(Int*& field, const std::vector<Int>& contents) {
    make(field, contents.size());
    std::ranges::copy(contents, field);
  }

  // Only meaningful once the graph arrays are filled: the constructor leaves -77 in the starts and
  // doesn't set graph_columns. The result is a copy that later steps can't change.
  compressed<Int> graph() const { return {this->local_rows, this->graph_row_starts, this->graph_columns}; }
};

}  // namespace ozr::test
