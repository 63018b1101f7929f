// Brings the values of a distributed record's matrix from the ranks that hold their rows into the storage
// of the factor: the rows are made full, go to the ranks that need them, become dense blocks where the
// factor has blocks, and are placed by the maps. With the factor on disk they wait in `value_storage` for
// the kernels.
//
// After a failure all ranks have the same status. The arrays for values then hold nothing of use.
#include <algorithm>
#include <complex>
#include <cstdint>

#include "common/core/record_data.h"
#include "common/tembrix/builds.h"
#include "ozr/types.h"
#include "src/tembrix/record/full_rows.h"
#include "src/tembrix/record/one_based_ranges.h"
#include "src/tembrix_cluster/record/levels.h"
#include "src/tembrix_cluster/record/place_values.h"
#include "src/tembrix_cluster/record/steps.h"

namespace ozr::tembrix {
namespace {

// `value_storage` first holds the input by columns and what other ranks add to that, `solve_work` the
// full rows.
template <class T, class Int>
std::int32_t distribute_values(const record_ranks<Int>& ranks, const record_rows<Int>& rows) {
  pds_factor_record<Int>& record = ranks.record;
  const T* const input = static_cast<const T*>(record.input_values);
  T *const storage = static_cast<T*>(record.value_storage), *const completed =
                                                                static_cast<T*>(record.solve_work);
  if (!record.both_triangles) {
    sort_by_columns(rows, record.transposed_row_starts, record.supernode_words,
                    [&](std::int64_t to, std::int64_t from, std::int64_t) { storage[to] = input[from]; });
    complete_rows(ranks, rows, input, storage, storage + record.local_entries, completed,
                  record.supernode_words);
  }
  const std::int32_t status =
      distribute_full_rows(ranks, rows, record.both_triangles ? input : completed, storage);
  if (status == 0) release_array(record, record.solve_work);
  return status;
}

// Each block row of the factor's order gets its blocks by ascending block columns of the matrix, each
// by rows.
template <class T, class Int>
std::int32_t arrange_in_blocks(const record_ranks<Int>& ranks, const record_rows<Int>& rows) {
  pds_factor_record<Int>& record = ranks.record;
  record_array<T> blocks;
  record_array<std::int64_t> block_start;
  if (!(blocks = ranks.template array<T>(record.value_count + 1)) ||
      !(block_start = ranks.template array<std::int64_t>(record.dimension)))
    return step_status::no_memory;
  std::fill(blocks.begin(), blocks.end(), T{});

  const auto width = [&](std::int64_t block) {
    return record.block_partition[block + 1] - record.block_partition[block];
  };
  std::int64_t lists = 0, end = 0;
  const auto lay_out = [&](Int own) {
    for_each_block_of_row(record, lists++, own, [&](Int block) {
      block_start[block] = std::exchange(end, end + std::int64_t{width(own)} * width(block));
    });
  };
  // How many rows of its block come before a row in the factor's order.
  const auto place_in_block = [&](Int row) {
    return rows.iperm[row] - (rows.point_start[record.iperm[record.row_to_block[row]]] - 1);
  };
  const T* const values = static_cast<const T*>(record.value_storage);
  needed_rows<Int>(ranks, rows, ranks.rank()).for_each([&](Int row, int, std::int64_t start) {
    const std::int64_t i = place_in_block(row);
    if (i == 0) lay_out(record.row_to_block[row]);
    for (std::int64_t p = start; p < start + rows.full_length(row); ++p) {
      const Int column = record.full_pattern[p], block = record.row_to_block[column];
      blocks[block_start[block] + i * width(block) + place_in_block(column)] = values[p];
    }
  });
  blocks.store_in(record, record.value_storage);
  return 0;
}

// Says where each level begins among the values of this rank.
template <class Int>
void find_regions(pds_factor_record<Int>& record) {
  const process_tree<Int> tree = tree_of(record);
  const auto lengths = [&](int level) {
    return lengths_of(shape_of(record), record.both_triangles, tree.own(record.rank, level));
  };
  record.level_value_base = lengths(0).lower;
  record.level_u_value_base = lengths(0).upper;
  record.level_value_offset[0] = record.level_u_value_offset[0] = 0;
  for (int level = 1; level < tree.levels(); ++level) {
    record.level_value_offset[level] = record.level_value_offset[level - 1] + lengths(level).lower;
    record.level_u_value_offset[level] = record.level_u_value_offset[level - 1] + lengths(level).upper;
  }
}

}  // namespace

template <class T, class Int>
std::int64_t copy_values(const record_ranks<Int>& ranks, core::record_allocator<Int> allocate) {
  pds_factor_record<Int>& record = ranks.record;
  const record_rows<Int> rows = rows_of(record);
  if (const std::int32_t status = distribute_values<T>(ranks, rows)) return status;

  record_array<std::int64_t> lower_offsets, upper_offsets;
  const auto provide = [&](const std::int64_t* field, record_array<std::int64_t>& made) {
    return field || (made = ranks.template array<std::int64_t>(record.group_pair_count + 1));
  };
  if (!provide(record.level_value_offset, lower_offsets) ||
      !provide(record.level_u_value_offset, upper_offsets))
    return step_status::no_memory;
  if (record.vbsr_marker) {
    if (const std::int32_t status = arrange_in_blocks<T>(ranks, rows)) return status;
  }
  if (!is_out_of_core(record)) {
    if (const std::int64_t status = ranks.agree(allocate(&record, core::record_data::factor))) return status;
  }

  if (lower_offsets) lower_offsets.store_in(record, record.level_value_offset);
  if (upper_offsets) upper_offsets.store_in(record, record.level_u_value_offset);
  const one_based_ranges shifted(record);
  find_regions(record);
  if (is_out_of_core(record)) return 0;
  const level_storage<T, Int> storage(view_of<T>(record), tree_of(record), record.rank);
  for (int level = 0; level < storage.levels(); ++level) {
    for (std::int64_t s = storage.own(level).first; s <= storage.own(level).last; ++s) {
      clear_panel(storage.panel(s));
      place_values(record, storage.panel(s));
    }
  }
  return 0;
}

#define OZR_EXPORT(b, field, Int, T)                                                           \
  template std::int64_t copy_values<T>(const record_ranks<Int>&, core::record_allocator<Int>); \
  OZR_EXPORT_STEP(ozr_cpds_##b##copy_a2l_value_##field, distributed, Int, copy_values<T, Int>, \
                  core::record_allocators<Int, real_of<T>>::distributed)
OZR_FOR_TEMBRIX_ELEMENTS(OZR_EXPORT)

}  // namespace ozr::tembrix
