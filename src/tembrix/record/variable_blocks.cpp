// Switches a factor record from rows to variable blocks: runs of rows with nearly the same neighbours become
// one vertex of the graph.
//
// Every rank gets the whole graph, as it will for the rest of the analysis anyway, finds all blocks, and
// keeps the lists of its own: a block belongs to the rank that holds its last row. The record changes only
// when all memory is there.
#include <algorithm>
#include <cstdint>
#include <utility>

#include "common/tembrix/builds.h"
#include "src/tembrix/record/steps.h"
#include "src/tembrix/record/whole_pattern.h"
#include "src/tembrix/row_blocks.h"

namespace ozr::tembrix {
namespace {

// The rows of all ranks. A single process has them already.
template <class Int>
struct whole_rows {
  record_array<Int> copy;
  sparse::row_view<Int> rows;

  bool gather(const record_ranks<Int>& ranks, const Int* own_starts, const Int* all_starts, const Int* own) {
    const std::int64_t n = ranks.record.dimension;
    rows = {n, n, 0, own_starts, own};
    if (ranks.size() == 1) return true;
    if (!(copy = ranks.template array<Int>(all_starts[n]))) return false;
    share_pattern(ranks, ranks.record.process_prefix, all_starts, own, copy.data());
    rows = {n, n, 0, all_starts, copy.data()};
    return true;
  }
};

// The share of the columns that a row has in common with one above it. Each row's diagonal counts as one of its
// columns, but in the divisor only where `counts_own` says so.
template <class Int>
double likeness(const sparse::row_view<Int>& graph, std::int64_t upper, std::int64_t row, bool counts_own) {
  const auto lists = [&](std::int64_t line, std::int64_t column) {
    return std::binary_search(graph.col_index + graph.begin(line), graph.col_index + graph.end(line), column);
  };
  const std::int64_t matches = common_columns(graph, upper, row) + lists(upper, row) + lists(row, upper);
  return static_cast<double>(matches) / (std::max(graph.length(upper), graph.length(row)) + counts_own);
}

template <class Int>
double least_likeness(const record_ranks<Int>& ranks) {
  return -static_cast<double>(ranks.record.control[control::blocks]) / 100;
}

template <class Int>
bool joins_previous(const record_ranks<Int>& ranks, const sparse::row_view<Int>& graph, std::int64_t row) {
  const pds_factor_record<Int>& record = ranks.record;
  // Several ranks begin at this row where some of them have none.
  const auto beginning = std::equal_range(record.process_prefix, record.process_prefix + ranks.size(), row);
  const std::int64_t seams = beginning.second - beginning.first;
  if (seams > 1) return false;
  const bool keeps_apart = record.control[control::schur] != 0 || record.control[control::partial_solve] != 0;
  if (keeps_apart && (record.row_marker[row - 1] == 1 || record.row_marker[row] == 1)) return false;

  const std::int64_t shorter = std::min(graph.length(row - 1), graph.length(row));
  const std::int64_t longer = std::max(graph.length(row - 1), graph.length(row));
  if (shorter == 0) return longer == 0;
  if (static_cast<double>(shorter) / longer < least_likeness(ranks)) return false;
  // At a seam the diagonal is left out of the divisor, so that blocks depend on who holds the rows.
  return likeness(graph, row - 1, row, seams == 0) >= least_likeness(ranks);
}

// A block pattern on its way into the record.
template <class Int>
struct block_lists {
  record_array<Int> all_starts, own_starts, own_columns;

  std::int32_t make(const record_ranks<Int>& ranks, const block_pattern<Int>& pattern, range own) {
    if (!(all_starts = ranks.template array<Int>(pattern.blocks + 1))) return step_status::no_memory;
    if (!(own_starts = ranks.template array<Int>(own.size() + 1))) return step_status::no_block_lists;
    pattern.count(all_starts.data());
    for (std::int64_t k = 0; k <= own.size(); ++k)
      own_starts[k] = all_starts[own.begin + k] - all_starts[own.begin];
    if (!(own_columns = ranks.template array<Int>(own_starts[own.size()])))
      return step_status::no_block_lists;
    pattern.fill(own, all_starts.data(), own_columns.data());
    return 0;
  }
};

template <class Int>
void save_row_level(pds_factor_record<Int>& record) {
  const auto save = [&](Int*& saved, Int*& field) {
    release_array(record, saved);
    saved = std::exchange(field, nullptr);
  };
  save(record.saved_process_prefix, record.process_prefix);
  save(record.saved_full_row_starts, record.full_row_starts);
  save(record.saved_graph_row_starts_copy, record.graph_row_starts_copy);
  record.saved_dimension = record.dimension;
  record.saved_local_rows = record.local_rows;
  record.saved_first_local_row = record.first_local_row;
  record.saved_last_local_row = record.last_local_row;
}

}  // namespace

template <class Int>
std::int32_t switch_to_blocks(const record_ranks<Int>& ranks, block_rule rule) {
  pds_factor_record<Int>& record = ranks.record;
  const std::int64_t n = record.dimension;
  whole_rows<Int> graph, input;
  if (!graph.gather(ranks, record.graph_row_starts, record.graph_row_starts_copy, record.graph_columns) ||
      (record.both_triangles &&
       !input.gather(ranks, record.input_row_starts, record.full_row_starts, record.input_columns)))
    return step_status::no_block_lists;

  record_array<Int> row_to_block, prefix, partition, mark;
  if (!(row_to_block = ranks.template array<Int>(n + 1))) return step_status::no_memory;
  std::int64_t first = 0;
  const auto joins = [&](std::int64_t row) {
    const bool alike = joins_previous(ranks, graph.rows, row) &&
                       (rule == block_rule::alike_to_previous ||
                        likeness(graph.rows, first, row, true) >= least_likeness(ranks));
    if (!alike) first = row;
    return alike;
  };
  const std::int64_t blocks = row_to_block[n] = group_rows(n, joins, row_to_block.data());
  if (!(prefix = ranks.template array<Int>(ranks.size() + 1)) ||
      !(partition = ranks.template array<Int>(blocks + 1)) || !(mark = ranks.template array<Int>(blocks)))
    return step_status::no_memory;
  find_block_starts(n, row_to_block.data(), partition.data());
  for (int k = 0; k <= ranks.size(); ++k) prefix[k] = row_to_block[record.process_prefix[k]];
  const range own{prefix[ranks.rank()], prefix[ranks.rank() + 1]};

  block_lists<Int> block_graph, block_input;
  const auto make = [&](block_lists<Int>& lists, const whole_rows<Int>& from, bool with_diagonal) {
    return lists.make(
        ranks, {from.rows, blocks, partition.data(), row_to_block.data(), with_diagonal, mark.data()}, own);
  };
  if (const std::int32_t status = make(block_graph, graph, false)) return status;
  if (record.both_triangles) {
    if (const std::int32_t status = make(block_input, input, true)) return status;
  } else {
    if (!(block_input.all_starts = ranks.template array<Int>(blocks + 1))) return step_status::no_memory;
    for (std::int64_t k = 0; k <= blocks; ++k) block_input.all_starts[k] = block_graph.all_starts[k] + k;
  }

  save_row_level(record);
  record.dimension = blocks;
  record.local_rows = own.size();
  record.first_local_row = own.begin;
  record.last_local_row = own.end - 1;
  prefix.store_in(record, record.process_prefix);
  row_to_block.store_in(record, record.row_to_block);
  partition.store_in(record, record.block_partition);
  block_graph.own_starts.store_in(record, record.graph_row_starts);
  block_graph.own_columns.store_in(record, record.graph_columns);
  block_graph.all_starts.store_in(record, record.graph_row_starts_copy);
  block_input.own_starts.store_in(record, record.block_pattern_starts);
  block_input.own_columns.store_in(record, record.block_pattern_columns);
  block_input.all_starts.store_in(record, record.full_row_starts);
  for (Int** work :
       {&record.supernode_words, &record.work_array_2, &record.value_offsets, &record.work_array_4})
    release_array(record, *work);
  return 0;
}

#define OZR_INSTANTIATE(w, Int) template std::int32_t switch_to_blocks(const record_ranks<Int>&, block_rule);
OZR_FOR_TEMBRIX_WIDTHS(OZR_INSTANTIATE)

#define OZR_EXPORT(b, Int, R)                                                             \
  OZR_EXPORT_STEP(ozr_pds_##b##pds_create_vbsr_omp, in_core, Int, switch_to_blocks<Int>,  \
                  block_rule::alike_to_previous)                                          \
  OZR_EXPORT_STEP(ozr_cpds_##b##create_vbsr_omp, distributed, Int, switch_to_blocks<Int>, \
                  block_rule::alike_to_previous)
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT)

}  // namespace ozr::tembrix
