// The patterns that the analysis takes from the rows in a factor record: the graph of A + A' without the
// diagonal, on which the ordering runs, and the columns of the full rows in the factor's order.
//
// Each rank transposes its own rows and hands every other rank the columns that are that one's rows. Both
// steps run on the calling thread. After a failure all ranks have the same status, and no array is lost.
#include <algorithm>
#include <cstdint>
#include <numeric>

#include "common/core/record_data.h"
#include "common/tembrix/builds.h"
#include "src/tembrix/record/full_rows.h"
#include "src/tembrix/record/rows.h"
#include "src/tembrix/record/steps.h"
#include "src/tembrix/row_lists.h"

namespace ozr::tembrix {
namespace {

template <class Int>
void share_row_ranges(const record_ranks<Int>& ranks) {
  pds_factor_record<Int>& record = ranks.record;
  const Int own[] = {record.first_local_row, record.last_local_row};
  ranks.gather_everywhere(own, 2, record.process_ranges);
  record.process_prefix[0] = 0;
  for (int k = 0; k < record.process_count; ++k) {
    const Int* const pair = record.process_ranges + 2 * k;
    record.process_prefix[k + 1] = record.process_prefix[k] + std::max<Int>(pair[1] - pair[0] + 1, 0);
  }
}

// Also tells every other rank how many entries this one has in the column of each of its rows.
template <class Int>
void transpose_own_rows(const record_ranks<Int>& ranks, const record_rows<Int>& rows) {
  pds_factor_record<Int>& record = ranks.record;
  Int *const column_start = record.transposed_row_starts, *const counts = record.supernode_words;
  std::fill_n(column_start, rows.n + 1, 0);
  sort_by_columns(rows, column_start, counts, [](std::int64_t, std::int64_t, std::int64_t) {});
  std::partial_sum(counts, counts + rows.n, column_start + 1);
  std::fill(record.transposed_rows + column_start[rows.n], record.transposed_rows + rows.input.total(), 0);
  sort_by_columns(rows, column_start, counts,
                  [&](std::int64_t to, std::int64_t, std::int64_t row) { record.transposed_rows[to] = row; });

  const std::int64_t lines = rows.own.size();
  std::fill_n(record.process_work, record.process_count * lines, 0);
  for (int from = 0; from < ranks.size(); ++from) {
    if (from != ranks.rank()) {
      ranks.receive(record.process_work + from * lines, lines, from, counts_tag);
      continue;
    }
    for (int other = 0; other < ranks.size(); ++other) {
      const range theirs = rows.rows_of_rank(other);
      if (other != from) ranks.send(counts + theirs.begin, theirs.size(), other, counts_tag);
    }
  }
}

// The starts of all ranks' rows, from the starts of each one's own.
template <class Int>
void join_row_starts(const record_ranks<Int>& ranks, const record_rows<Int>& rows, const Int* own, Int* all) {
  std::fill_n(all, rows.n + 1, 0);
  std::transform(own + 1, own + rows.own.size() + 1, own, all + rows.process_prefix[ranks.rank()] + 1,
                 std::minus{});
  ranks.share_pieces(all + 1, [&](int rank) { return rows.process_prefix[rank]; });
  std::partial_sum(all, all + rows.n + 1, all);
}

// Whether the integers can count the entries of all ranks, with a diagonal.
template <class Int>
bool countable(const record_ranks<Int>& ranks, std::int64_t own_entries) {
  return fits<Int>(ranks.sum(own_entries) + ranks.record.dimension);
}

template <class Int>
bool is_neighbour(const record_rows<Int>& rows, std::int64_t line, std::int64_t column) {
  return column != rows.own.begin + line && rows.has_column(column);
}

// The graph holds the rows of A'; it becomes their union with those of A.
template <class Int>
std::int32_t merge_with_input(const record_ranks<Int>& ranks, const record_rows<Int>& rows) {
  pds_factor_record<Int>& record = ranks.record;
  const std::int64_t lines = rows.own.size();
  const sparse::row_view<Int> mirrored(lines, rows.n, 0, record.graph_row_starts, record.graph_columns);
  const auto neighbours = [&](std::int64_t line, const auto& visit) {
    const auto own_entry = [&](std::int64_t p) {
      if (is_neighbour(rows, line, rows.input.column(p))) visit(rows.input.column(p));
    };
    sparse::merge_rows(
        mirrored, rows.input, line, [&](std::int64_t p) { visit(mirrored.column(p)); }, own_entry,
        [](std::int64_t) {});
  };
  record_array<Int> row_start = ranks.template array<Int>(lines + 1);
  if (!row_start) return step_status::no_memory;
  const std::int64_t entries = count_lists(lines, neighbours, row_start.data());
  if (!countable(ranks, entries)) return step_status::no_memory;
  record_array<Int> columns = ranks.template array<Int>(entries);
  if (!columns) return step_status::no_memory;
  fill_lists({0, lines}, neighbours, columns.data());
  row_start.store_in(record, record.graph_row_starts);
  columns.store_in(record, record.graph_columns);
  return 0;
}

}  // namespace

template <class Int>
std::int64_t make_graph(const record_ranks<Int>& ranks, core::record_allocator<Int> allocate) {
  pds_factor_record<Int>& record = ranks.record;
  const record_rows<Int> rows = plain_rows(record);
  const std::int64_t lines = rows.own.size();
  share_row_ranges(ranks);
  if (!ranks.all(true)) return step_status::no_memory;
  transpose_own_rows(ranks, rows);
  if (!ranks.all(true)) return step_status::no_memory;

  // What a row gets from its column comes first. An upper triangle's own entries lie right of all that.
  const auto upper_part = [&](std::int64_t line, const auto& visit) {
    if (record.both_triangles) return;
    for (std::int64_t p = rows.input.begin(line); p < rows.input.end(line); ++p) {
      if (is_neighbour(rows, line, rows.input.column(p))) visit(rows.input.column(p));
    }
  };
  std::int64_t entries = record.graph_row_starts[0] = 0;
  for (std::int64_t line = 0, row = rows.own.begin; line < lines; ++line, ++row) {
    const Int* const column = record.transposed_row_starts + row;
    entries += std::count_if(record.transposed_rows + column[0], record.transposed_rows + column[1],
                             [&](Int other) { return other != row; });
    for (int from = 0; from < ranks.size(); ++from) entries += record.process_work[from * lines + line];
    upper_part(line, [&](std::int64_t) { ++entries; });
    record.graph_row_starts[line + 1] = entries;
  }
  if (!countable(ranks, entries)) return step_status::no_memory;
  record.off_diagonal_count = entries;
  if (const std::int64_t status = ranks.agree(allocate(&record, core::record_data::graph))) return status;

  Int* const next = record.supernode_words;
  std::copy_n(record.graph_row_starts, lines, next);
  append_mirrored(ranks, rows, record.transposed_rows, record.value_offsets, record.graph_columns, next);
  if (record.both_triangles) {
    if (const std::int32_t status = merge_with_input(ranks, rows)) return status;
    join_row_starts(ranks, rows, record.graph_row_starts, record.graph_row_starts_copy);
    join_row_starts(ranks, rows, record.input_row_starts, record.full_row_starts);
  } else {
    for (std::int64_t line = 0; line < lines; ++line)
      fill_lists({line, line + 1}, upper_part, record.graph_columns + next[line]);
    join_row_starts(ranks, rows, record.graph_row_starts, record.graph_row_starts_copy);
    for (std::int64_t row = 0; row <= rows.n; ++row)
      record.full_row_starts[row] = record.graph_row_starts_copy[row] + row;
  }
  return 0;
}

// Comes after the switch to blocks, and tells the columns of single rows.
template <class Int>
std::int32_t make_full_pattern(const record_ranks<Int>& ranks) {
  pds_factor_record<Int>& record = ranks.record;
  const record_rows<Int> rows = saved_rows(record);
  const Int* full = record.input_columns;
  record_array<Int> completed;
  if (!record.both_triangles) {
    const std::int64_t entries = rows.own.empty() ? 0 : rows.full_start(rows.own.end);
    record_array<Int> next, incoming;
    if (!(next = ranks.template array<Int>(rows.own.size())) ||
        !(completed = ranks.template array<Int>(entries)) ||
        !(incoming = ranks.template array<Int>(ranks.size() > 1 ? entries : 0)))
      return step_status::no_memory;
    complete_rows(ranks, rows, record.input_columns, record.transposed_rows, incoming.data(),
                  completed.data(), next.data());
    full = completed.data();
  }
  record_array<Int> pattern =
      ranks.template array<Int>(needed_rows<Int>(ranks, rows, ranks.rank()).entries());
  if (!pattern) return step_status::no_memory;
  if (const std::int32_t status = distribute_full_rows(ranks, rows, full, pattern.data())) return status;
  pattern.store_in(record, record.full_pattern);
  if (ranks.is_distributed) release_array(record, record.solve_work);
  return 0;
}

#define OZR_INSTANTIATE(w, Int)                                                            \
  template std::int64_t make_graph(const record_ranks<Int>&, core::record_allocator<Int>); \
  template std::int32_t make_full_pattern(const record_ranks<Int>&);
OZR_FOR_TEMBRIX_WIDTHS(OZR_INSTANTIATE)

#define OZR_EXPORT_STEPS(prefix, how, Int, R)                                      \
  OZR_EXPORT_STEP(prefix##create_pattern_for_metis_omp, how, Int, make_graph<Int>, \
                  core::record_allocators<Int, R>::how)                            \
  OZR_EXPORT_STEP(prefix##create_full_ja_omp, how, Int, make_full_pattern<Int>)
#define OZR_EXPORT(b, Int, R)                          \
  OZR_EXPORT_STEPS(ozr_pds_##b##pds_, in_core, Int, R) \
  OZR_EXPORT_STEPS(ozr_cpds_##b, distributed, Int, R)
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT)

}  // namespace ozr::tembrix
