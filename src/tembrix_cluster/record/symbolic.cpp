// The distributed solver's analysis between the ordering and the values: the elimination tree, the layout of
// the factor, who updates whom, and where each entry of the matrix goes. Every rank has the whole pattern in
// the factor's order and does all of this by itself, in arrays of the record. The ranks only agree on the
// core's allocations.
#include <algorithm>
#include <cstdint>
#include <numeric>

#include "common/core/record_data.h"
#include "common/tembrix/builds.h"
#include "common/tembrix/supernode_lists.h"
#include "common/tembrix/tree.h"
#include "ozr/types.h"
#include "src/tembrix_cluster/record/steps.h"

namespace ozr::tembrix {
// Only the rows of two ranges join the tree. At this stage their pairs hold columns.
template <class Int>
std::int32_t find_tree(pds_factor_record<Int>& record) {
  const auto holds = [&](std::int64_t pair, std::int64_t k) {
    return record.level_ranges[2 * pair] <= k && k <= record.level_ranges[2 * pair + 1];
  };
  const auto neighbours = [&](std::int64_t k, const auto& visit) {
    if (holds(0, k) || (record.level_pair_count > 1 && holds(record.level_pair_count, k)))
      neighbours_of(record)(k, visit);
  };
  elimination_tree(record.dimension, neighbours, record.tree_parent, record.supernode_words);
  return 0;
}

// A supernode is as high as the count of its first column, and has as many rows below it as its last.
template <class Int>
std::int64_t lay_out_factor(const record_ranks<Int>& ranks, core::record_allocator<Int> allocate) {
  pds_factor_record<Int>& record = ranks.record;
  const std::int64_t n = record.dimension, supernodes = std::max<Int>(record.supernode_count, 0);
  std::int64_t* const list_start = record.row_index_start;
  std::int64_t lower = 1, upper = 1;
  list_start[0] = record.solve_work_length = 1;
  for (std::int64_t s = 0; s < supernodes; ++s) {
    const std::int64_t first = record.supernode_first_column[s] - 1,
                       end = record.supernode_first_column[s + 1] - 1;
    const Int height = first < end ? record.column_counts[first] : 0;
    for (std::int64_t j = first; j < end; ++j) {
      record.lower_pointer[j] = std::exchange(lower, lower + height);
      if (record.both_triangles)
        record.upper_pointer[j] = std::exchange(upper, upper + record.column_counts[end - 1] - 1);
    }
    record.solve_work_length = std::max(record.solve_work_length, height);
    list_start[s + 1] = list_start[s] + height;
  }
  record.lower_pointer[n] = lower;
  if (record.both_triangles) record.upper_pointer[n] = upper;
  record.row_index_end = list_start[supernodes];
  if (const std::int64_t status = ranks.agree(allocate(&record, core::record_data::row_lists))) return status;

  Int* const listed = record.value_offsets;
  std::fill_n(listed, supernodes, 0);
  for_each_listed_row(supernodes > 0 ? n : 0, record.column_supernode, neighbours_of(record),
                      record.supernode_words, record.work_array_2, [&](Int s, Int row) {
                        const std::int64_t place = list_start[s - 1] + listed[s - 1]++;
                        if (place < list_start[s]) record.row_indices[place - 1] = row + 1;
                      });
  record.l_value_end = lower;
  record.u_value_end = upper;
  record.sym_layout_flag_a = record.sym_layout_flag_b = 1;
  record.rank_value_sn_range = nullptr;
  return 0;
}

template <class Int>
std::int32_t count_sources(pds_factor_record<Int>& record) {
  std::fill_n(record.update_src_count, record.supernode_count, 0);
  for_each_update(shape_of(record), record.column_supernode,
                  [&](Int, Int target, Int) { ++record.update_src_count[target - 1]; });
  return 0;
}

template <class Int>
std::int64_t list_updates(const record_ranks<Int>& ranks, core::record_allocator<Int> allocate) {
  pds_factor_record<Int>& record = ranks.record;
  const factor_shape<Int> shape = shape_of(record);
  std::int64_t *const target_start = record.update_tgt_ptr, *const source_start = record.update_src_ptr;
  std::fill_n(target_start, shape.supernodes + 1, 0);
  for_each_update(shape, record.column_supernode, [&](Int source, Int, Int) { ++target_start[source]; });
  target_start[0] = 1;
  source_start[0] = 0;
  for (std::int64_t s = 0; s < shape.supernodes; ++s) {
    target_start[s + 1] += target_start[s];
    source_start[s + 1] = source_start[s] + record.update_src_count[s];
  }
  record.n_update_pairs = target_start[shape.supernodes] - 1;
  record.n_update_srcs = source_start[shape.supernodes];
  if (const std::int64_t status = ranks.agree(allocate(&record, core::record_data::update_lists)))
    return status;

  std::int64_t pair = 0;
  for_each_update(shape, record.column_supernode, [&](Int, Int target, Int rows) {
    record.update_tgt_col[pair] = shape.first_block(target);
    record.update_tgt_rows[pair++] = rows;
  });
  list_sources(shape, record.column_supernode, source_start, record.supernode_words, record.update_src_list,
               record.update_src_rows);
  return 0;
}

namespace {

// Where a row stands in the list of a column's supernode. All three count from 0.
template <class Int>
std::int64_t place_in_list(const pds_factor_record<Int>& record, std::int64_t row, std::int64_t column) {
  const std::int64_t* const list_start = record.row_index_start + record.column_supernode[column] - 1;
  const Int* const list = record.row_indices + list_start[0] - 1;
  return std::lower_bound(list, list + (list_start[1] - list_start[0]), row + 1) - list;
}

}  // namespace

// The values of a row lie in the order of its columns in the matrix, with the diagonal among them. Those
// behind the diagonal are given for the other triangle.
template <class Int>
std::int32_t map_triangle(pds_factor_record<Int>& record) {
  Int next = record.l_map_ptr[0] = 0;
  for (std::int64_t j = 0; j < record.dimension; ++j) {
    const auto add = [&](std::int64_t row, std::int64_t source) {
      record.l_map_pos[next] = record.lower_pointer[j] - 1 + place_in_list(record, row, j);
      record.l_map_src[next++] = source;
    };
    const Int* const columns = record.vbsr_sym_blk_ind;
    const std::int64_t begin = record.vbsr_sym_blk_ptr[j], end = record.vbsr_sym_blk_ptr[j + 1];
    const std::int64_t diagonal = std::upper_bound(columns + begin, columns + end, record.perm[j]) - columns;
    add(j, diagonal + j);
    for (std::int64_t p = begin; p < end; ++p) {
      const std::int64_t row = record.iperm[columns[p]];
      if (row >= j) add(row, p < diagonal ? p + j : -(p + j + 1));
    }
    record.l_map_ptr[j + 1] = next;
  }
  return 0;
}

// An entry right of its row's supernode goes to that row of U, any other to its column of L.
template <class Int>
std::int32_t map_both_triangles(pds_factor_record<Int>& record) {
  const std::int64_t n = record.dimension;
  // Calls in_l(row, column, source) or in_u(row, column, source, width of the row's supernode).
  const auto for_each_entry = [&](const auto& in_l, const auto& in_u) {
    for (std::int64_t i = 0; i < n; ++i) {
      const Int* const first_column = record.supernode_first_column + record.column_supernode[i] - 1;
      for (Int p = record.vbsr_full_blk_ptr[i]; p < record.vbsr_full_blk_ptr[i + 1]; ++p) {
        const std::int64_t j = record.iperm[record.vbsr_full_blk_ind[p]];
        j < first_column[1] - 1 ? in_l(i, j, p) : in_u(i, j, p, first_column[1] - first_column[0]);
      }
    }
  };
  // A line's count, then its next place, stand where its end will.
  Int *const next_l = record.l_map_ptr + 1, *const next_u = record.u_map_ptr + 1;
  std::fill_n(record.l_map_ptr, n + 1, 0);
  std::fill_n(record.u_map_ptr, n + 1, 0);
  for_each_entry([&](std::int64_t, std::int64_t j, Int) { ++next_l[j]; },
                 [&](std::int64_t i, std::int64_t, Int, Int) { ++next_u[i]; });
  std::exclusive_scan(next_l, next_l + n, next_l, Int{0});
  std::exclusive_scan(next_u, next_u + n, next_u, Int{0});
  for_each_entry(
      [&](std::int64_t i, std::int64_t j, Int source) {
        record.l_map_pos[next_l[j]] = record.lower_pointer[j] - 1 + place_in_list(record, i, j);
        record.l_map_src[next_l[j]++] = source;
      },
      [&](std::int64_t i, std::int64_t j, Int source, Int width) {
        record.u_map_pos[next_u[i]] = record.upper_pointer[i] - 1 + place_in_list(record, j, i) - width;
        record.u_map_src[next_u[i]++] = source;
      });
  return 0;
}

#define OZR_INSTANTIATE(w, Int)                                                                \
  template std::int32_t find_tree(pds_factor_record<Int>&);                                    \
  template std::int64_t lay_out_factor(const record_ranks<Int>&, core::record_allocator<Int>); \
  template std::int32_t count_sources(pds_factor_record<Int>&);                                \
  template std::int64_t list_updates(const record_ranks<Int>&, core::record_allocator<Int>);   \
  template std::int32_t map_triangle(pds_factor_record<Int>&);                                 \
  template std::int32_t map_both_triangles(pds_factor_record<Int>&);
OZR_FOR_TEMBRIX_WIDTHS(OZR_INSTANTIATE)

#define OZR_EXPORT_OWN(name, Int, step) \
  extern "C" OZR_API int32_t name(pds_factor_record<Int>* record) { return step(*record); }
#define OZR_EXPORT_AGREED(name, Int, R, step)                                                             \
  extern "C" OZR_API int32_t name(pds_factor_record<Int>* record) {                                       \
    return run_step(record, reach::distributed, step<Int>, core::record_allocators<Int, R>::distributed); \
  }
#define OZR_EXPORT(b, Int, R)                                                 \
  OZR_EXPORT_OWN(ozr_cpds_##b##parent_omp, Int, find_tree)                    \
  OZR_EXPORT_AGREED(ozr_cpds_##b##symfct_omp, Int, R, lay_out_factor)         \
  OZR_EXPORT_OWN(ozr_cpds_##b##nmod_omp, Int, count_sources)                  \
  OZR_EXPORT_AGREED(ozr_cpds_##b##for_parallel_fct_omp, Int, R, list_updates) \
  OZR_EXPORT_OWN(ozr_cpds_##b##matrix2factor_omp, Int, map_triangle)          \
  OZR_EXPORT_OWN(ozr_cpds_##b##matrix2factor_nonsym_omp, Int, map_both_triangles)
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT)

}  // namespace ozr::tembrix
