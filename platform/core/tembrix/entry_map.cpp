/*
 * Finds for each matrix entry the place of its value in the panels of the factor. map_entries()
 * first makes the arrays that both ways fill. A single triangle then goes to a step of the layer,
 * while a whole matrix is mapped here in two passes over its entries: one counts them by factor
 * column, the next files them.
 */
#include "platform/core/tembrix/entry_map.h"

#include <algorithm>
#include <numeric>

#include "common/tembrix/builds.h"
#include "common/tembrix/preparation_steps.h"

namespace ozr_core::tembrix {
namespace {

template <class Int>
void map_upper_triangle(analysis<Int>& a, const pattern<Int>& matrix) {
  const Int n = static_cast<Int>(a.n), supernodes = static_cast<Int>(a.supernode_count);
  // An entry off the diagonal counts twice and one on it once, with the diagonal taken to be full:
  // 3 rows with 5 stored entries give 2 * 5 - 3 = 7.
  const Int both_triangles = countable<Int>(2 * matrix.entries() - n), wants_rows = a.aids.scaling ? 1 : 0;
  const workspace<Int> start = needed<Int>(n + 1), work = needed<Int>(n);
  const workspace<Int> columns = needed<Int>(both_triangles), sources = needed<Int>(both_triangles);
  a.entry_start = needed<Int>(n + 1);
  a.entry_target = needed<int64_t>(matrix.entries());
  layer_step<entry_map_step<Int>>("ozr_pds_%sinvs_perm_mod_tembrix", width_mark<Int>)(
      &n, from_one(matrix.row_start).data(), from_one(matrix.col_index).data(), a.unpermuted_index.data(),
      from_one(a.iperm).data(), &supernodes, a.supernode_first_column.data(), nullptr,
      a.row_index_start.data(), a.row_indices.data(), a.lower_pointer.data(), a.entry_value.data(),
      start.data(), columns.data(), sources.data(), work.data(), nullptr, nullptr, a.entry_start.data(),
      a.entry_target.data(), a.entry_row_scale.data(), &wants_rows);
}

// An entry right of its row's diagonal block belongs to U, and is found there by its row; all others belong
// to L.
template <class Int>
void map_whole_matrix(analysis<Int>& a, const pattern<Int>& matrix) {
  // Calls visit(in U, column of the panel, row of its list, matrix row, entry), all from 0.
  const auto for_each_entry = [&](const auto& visit) {
    for (Int k = 0; k < a.n; ++k) {
      const Int row = a.aids.matched_row ? a.aids.matched_row[a.perm[k]] : a.perm[k];
      for (Int entry = matrix.row_start[row]; entry < matrix.row_start[row + 1]; ++entry) {
        const Int l = a.iperm[matrix.col_index[entry]];
        // Supernodes are compared, not columns, so both triangles of a diagonal block go to L.
        // With columns 0 and 1 in one supernode and 2 in the next, entry (0, 1) is L's, but (0, 2)
        // is U's, in column 0 at row 2.
        const bool in_u = a.column_supernode[l] > a.column_supernode[k];
        visit(in_u, in_u ? k : l, in_u ? l : k, row, entry);
      }
    }
  };
  a.entry_start = needed<Int>(a.n + 1, 0);
  a.upper_entry_start = needed<Int>(a.n + 1, 0);
  Int* const starts[] = {a.entry_start.data(), a.upper_entry_start.data()};
  // Counts of 2, 1 and 0 become 3, 4 and 4 in the scan, and 1, 3 and 4 once all entries are filed.
  for_each_entry([&](bool in_u, Int column, Int, Int, Int) { ++starts[in_u][column]; });
  // From the end of each column's entries the filling walks back to their start.
  for (Int* const start : starts) std::inclusive_scan(start, start + a.n + 1, start, std::plus(), Int{1});
  const int64_t of_l = a.entry_start[a.n] - 1;
  a.entry_target = needed<int64_t>(of_l);
  a.upper_entry_target = needed<int64_t>(matrix.entries() - of_l);

  for_each_entry([&](bool in_u, Int column, Int listed_row, Int row, Int entry) {
    const Int s = a.column_supernode[column];
    const Int *const list = &a.row_indices[a.row_index_start[s - 1] - 1],
                     *const end = &a.row_indices[a.row_index_start[s] - 1];
    // The list must be ascending and contain the row, since a miss isn't noticed.
    const Int* const found = std::lower_bound(list, end, listed_row + 1);
    const int64_t place = --starts[in_u][column] - 1;
    if (in_u) {
      // Counted back from the column's end: if the fourth of 5 listed rows is found, the place is
      // 2 before the next column's start.
      a.upper_entry_target[place] = a.upper_pointer[column + 1] - (end - found);
    } else {
      a.entry_target[place] = a.lower_pointer[column] + (found - list);
    }
    // L's entries come first in the shared arrays, and U's follow.
    const int64_t of_both = in_u ? of_l + place : place;
    a.entry_value[of_both] = entry + 1;
    if (a.entry_row_scale) a.entry_row_scale[of_both] = row + 1;
  });
}

}  // namespace

template <class Int>
void map_entries(analysis<Int>& a, const pattern<Int>& matrix, bool unsymmetric) {
  a.unpermuted_index = from_one(a.perm);
  a.entry_value = needed<Int>(matrix.entries());
  // Without scaling no row numbers are made, and map_whole_matrix() skips them.
  if (a.aids.scaling) {
    a.entry_row_scale = needed<Int>(matrix.entries());
    a.value_scale_index = from_one(matrix.col_index);
  }
  unsymmetric ? map_whole_matrix(a, matrix) : map_upper_triangle(a, matrix);
}

template void map_entries(analysis<int64_t>&, const pattern<int64_t>&, bool);
template void map_entries(analysis<int32_t>&, const pattern<int32_t>&, bool);

}  // namespace ozr_core::tembrix
