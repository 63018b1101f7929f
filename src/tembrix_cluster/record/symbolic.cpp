// The distributed solver's analysis between the ordering and the values: the elimination tree, the layout of
// the factor, who updates whom, and where each entry of the matrix goes. Every rank has the whole pattern in
// the factor's order and does all of this by itself, in arrays of the record. The ranks only agree on the
// core's allocations.
#include "src/tembrix/symbolic.h"

#include <algorithm>
#include <cstdint>
#include <numeric>

#include "common/core/record_data.h"
#include "common/tembrix/builds.h"
#include "ozr/types.h"
#include "src/tembrix_cluster/record/steps.h"

namespace ozr::tembrix {

// Only the rows of two ranges join the tree. At this stage their pairs hold columns.
template <class Int>
std::int32_t find_tree(pds_factor_record<Int>& record) {
  // Each pair gives the first and the last index of a range, both included.
  const auto holds = [&](std::int64_t pair, std::int64_t k) {
    return record.level_ranges[2 * pair] <= k && k <= record.level_ranges[2 * pair + 1];
  };
  // A row outside the two ranges passes on no neighbours and so adds no edge to the tree. The
  // second range is the pair at index `level_pair_count`, which is looked at only when there is
  // more than one pair.
  const auto neighbours = [&](std::int64_t k, const auto& visit) {
    if (holds(0, k) || (record.level_pair_count > 1 && holds(record.level_pair_count, k)))
      neighbours_of(record)(k, visit);
  };
  elimination_tree(record.dimension, neighbours, record.tree_parent, record.supernode_words);
  return 0;
}

// A supernode is as high as the count of its first column.
template <class Int>
std::int64_t lay_out_factor(const record_ranks<Int>& ranks, core::record_allocator<Int> allocate) {
  pds_factor_record<Int>& record = ranks.record;
  const std::int64_t n = record.dimension, supernodes = std::max<Int>(record.supernode_count, 0);
  // The starts count from 1, and each list has as many places as its supernode is high. Heights of
  // 3 and 2 give the starts 1, 4 and 6.
  std::int64_t* const list_start = record.row_index_start;
  // Beginning with 1 keeps the work length at least 1 even without supernodes. The loop then
  // raises it to the greatest height.
  list_start[0] = record.solve_work_length = 1;
  for (std::int64_t s = 0; s < supernodes; ++s) {
    // A supernode without columns has the same first column as the next one. It gets height 0, and
    // no column count is read for it, as its first column may lie behind the last.
    const Int first = record.supernode_first_column[s],
              height = first < record.supernode_first_column[s + 1] ? record.column_counts[first - 1] : 0;
    record.solve_work_length = std::max(record.solve_work_length, height);
    list_start[s + 1] = list_start[s] + height;
  }
  lay_out_panels(shape_of(record), n, record.lower_pointer,
                 record.both_triangles ? record.upper_pointer : nullptr);
  // This end is one more than the number of listed rows. The allocation is given just the record
  // and the kind of data, so the end has to stand in the record before the call.
  record.row_index_end = list_start[supernodes];
  if (const std::int64_t status = ranks.agree(allocate(&record, core::record_data::row_lists))) return status;

  // Until the lists are full, `value_offsets` serves as a counter of the rows met so far for each
  // supernode.
  Int* const listed = record.value_offsets;
  std::fill_n(listed, supernodes, 0);
  for_each_listed_row(supernodes > 0 ? n : 0, record.column_supernode, neighbours_of(record),
                      record.supernode_words, record.work_array_2, [&](Int s, Int row) {
                        // Supernodes and places count from 1, while the rows come from 0 and are
                        // stored from 1. Rows beyond the height are counted but not stored, which
                        // keeps them out of the next list: with a start of 4 and a height of 2,
                        // places 4 and 5 are filled and a third row, at place 6, is dropped.
                        const std::int64_t place = list_start[s - 1] + listed[s - 1]++;
                        if (place < list_start[s]) record.row_indices[place - 1] = row + 1;
                      });
  record.l_value_end = record.lower_pointer[n];
  // Without the second triangle `upper_pointer` is not laid out here, so it must not be read, and
  // the end is set to 1.
  record.u_value_end = record.both_triangles ? record.upper_pointer[n] : 1;
  record.sym_layout_flag_a = record.sym_layout_flag_b = 1;
  record.rank_value_sn_range = nullptr;
  return 0;
}

// Counts for each supernode the updates it receives. `list_updates` turns these counts into the
// starts of the source lists, so this step has to come first.
template <class Int>
std::int32_t count_sources(pds_factor_record<Int>& record) {
  std::fill_n(record.update_src_count, record.supernode_count, 0);
  for_each_update(shape_of(record), record.column_supernode,
                  [&](Int, Int target, Int) { ++record.update_src_count[target - 1]; });
  return 0;
}

// Stores the updates twice: by source, with the targets of each supernode, and by target, with its
// sources. Both need one walk over the updates for the lengths before the allocation and another
// afterwards to fill the lists.
template <class Int>
std::int64_t list_updates(const record_ranks<Int>& ranks, core::record_allocator<Int> allocate) {
  pds_factor_record<Int>& record = ranks.record;
  const factor_shape<Int> shape = shape_of(record);
  std::int64_t *const target_start = record.update_tgt_ptr, *const source_start = record.update_src_ptr;
  std::fill_n(target_start, shape.supernodes + 1, 0);
  // Sources count from 1, so each count lands one place behind the start of its own list, and
  // place 0 stays free for the first start.
  for_each_update(shape, record.column_supernode, [&](Int source, Int, Int) { ++target_start[source]; });
  target_start[0] = 1;
  source_start[0] = 0;
  // Running sums turn the counts into starts, from 1 for the targets and from 0 for the sources.
  // Target counts of 2, 0 and 1 become 1, 3, 3, 4, which makes three pairs.
  for (std::int64_t s = 0; s < shape.supernodes; ++s) {
    target_start[s + 1] += target_start[s];
    source_start[s + 1] = source_start[s] + record.update_src_count[s];
  }
  record.n_update_pairs = target_start[shape.supernodes] - 1;
  record.n_update_srcs = source_start[shape.supernodes];
  if (const std::int64_t status = ranks.agree(allocate(&record, core::record_data::update_lists)))
    return status;

  // The pairs are written one after the other without looking at `target_start`. This fits the
  // starts only if the walk takes the sources in ascending order.
  std::int64_t pair = 0;
  for_each_update(shape, record.column_supernode, [&](Int, Int target, Int rows) {
    // A target is noted by its first block column, not by its supernode number.
    record.update_tgt_col[pair] = shape.first_block(target);
    record.update_tgt_rows[pair++] = rows;
  });
  list_sources(shape, record.column_supernode, source_start, record.supernode_words, record.update_src_list,
               record.update_src_rows);
  return 0;
}

// Shared by both mappings. `entries` hands each entry to the visitor it is given. It goes to the
// counting and then to the mapping, so it must give the same entries each time it is called.
template <class Int, class Entries>
std::int32_t map_entries_of(pds_factor_record<Int>& record, const Entries& entries) {
  const half_map<Int> lower{record.lower_pointer, record.l_map_ptr, record.l_map_pos, record.l_map_src};
  // With one triangle the pointers of this half stay null, so `entries` may then give entries of
  // the lower half only.
  half_map<Int> upper{};
  if (record.both_triangles)
    upper = {record.upper_pointer, record.u_map_ptr, record.u_map_pos, record.u_map_src};
  count_entries<Int>(record.dimension, 0, entries, lower.start, upper.start);
  map_entries<Int>(shape_of(record), 0, entries, lower, upper, record.supernode_words);
  return 0;
}

// The values of a row lie in the order of its columns in the matrix, with the diagonal among them. Those
// behind the diagonal are given for the other triangle.
template <class Int>
std::int32_t map_triangle(pds_factor_record<Int>& record) {
  return map_entries_of(record, [&](const auto& visit) {
    const Int* const columns = record.vbsr_sym_blk_ind;
    for (Int j = record.dimension; j-- > 0;) {
      const Int begin = record.vbsr_sym_blk_ptr[j], end = record.vbsr_sym_blk_ptr[j + 1];
      // The pattern leaves out the diagonal, so this is the place in the list where it would
      // stand, found by the row's number in the matrix.
      const Int diagonal = std::upper_bound(columns + begin, columns + end, record.perm[j]) - columns;
      for (Int p = end; p-- > begin;) {
        const Int row = record.iperm[columns[p]];
        // Each earlier row has one value more than the pattern lists, hence the `+ j`, and behind
        // the diagonal one more. With j = 2, a list from 5 to 7 and `diagonal` 6, the sources are
        // 7, then 8 for the diagonal, then -9 and -10. The minus sign tells `place_values` to
        // mirror the value. It cannot get lost on a zero, as p + j + 1 is at least 1. Entries with
        // `row < j` are passed over.
        if (row >= j) visit(factor_entry<Int>{false, j, row, p < diagonal ? p + j : -(p + j + 1)});
      }
      visit(factor_entry<Int>{false, j, j, diagonal + j});
    }
  });
}

// The full pattern lists the diagonal too, so p is itself the place of the value and needs no
// shift or sign. `entry_of_lu` gets row and column in the factor's order, along with the
// supernodes of the columns.
template <class Int>
std::int32_t map_both_triangles(pds_factor_record<Int>& record) {
  return map_entries_of(record, [&](const auto& visit) {
    for (Int i = record.dimension; i-- > 0;) {
      for (Int p = record.vbsr_full_blk_ptr[i + 1]; p-- > record.vbsr_full_blk_ptr[i];)
        visit(entry_of_lu(record.column_supernode, i, record.iperm[record.vbsr_full_blk_ind[p]], p));
    }
  });
}

// The templates declared in steps.h are defined in this source file, so other files can link to
// them only through these instantiations. `find_tree` is used by the exports below alone and needs
// none.
#define OZR_INSTANTIATE(w, Int)                                                                \
  template std::int64_t lay_out_factor(const record_ranks<Int>&, core::record_allocator<Int>); \
  template std::int32_t count_sources(pds_factor_record<Int>&);                                \
  template std::int64_t list_updates(const record_ranks<Int>&, core::record_allocator<Int>);   \
  template std::int32_t map_triangle(pds_factor_record<Int>&);                                 \
  template std::int32_t map_both_triangles(pds_factor_record<Int>&);
OZR_FOR_TEMBRIX_WIDTHS(OZR_INSTANTIATE)

#define OZR_EXPORT_OWN(name, Int, step) \
  extern "C" OZR_API int32_t name(pds_factor_record<Int>* record) { return step(*record); }
#define OZR_EXPORT_AGREED(name, Int, R, step) \
  OZR_EXPORT_STEP(name, distributed, Int, step<Int>, core::record_allocators<Int, R>::distributed)
#define OZR_EXPORT(b, Int, R)                                                 \
  OZR_EXPORT_OWN(ozr_cpds_##b##parent_omp, Int, find_tree)                    \
  OZR_EXPORT_AGREED(ozr_cpds_##b##symfct_omp, Int, R, lay_out_factor)         \
  OZR_EXPORT_OWN(ozr_cpds_##b##nmod_omp, Int, count_sources)                  \
  OZR_EXPORT_AGREED(ozr_cpds_##b##for_parallel_fct_omp, Int, R, list_updates) \
  OZR_EXPORT_OWN(ozr_cpds_##b##matrix2factor_omp, Int, map_triangle)          \
  OZR_EXPORT_OWN(ozr_cpds_##b##matrix2factor_nonsym_omp, Int, map_both_triangles)
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT)

}  // namespace ozr::tembrix
