#include "src/tembrix/door/entry_map.h"

#include <algorithm>
#include <numeric>

namespace ozr::tembrix::door {
namespace {

// An entry right of its row's diagonal block belongs to U, and is found there by its row; all others belong
// to L, which also takes the one triangle of a symmetric matrix. All numbers count from 0.
template <class Int>
struct placed_entry {
  bool in_u;
  Int column, listed_row;  // of the panel, and in the list of its rows
  bool mirrored;           // the matrix holds the entry of the other triangle
  Int row;                 // of the matrix, by which the entry is scaled
};

// Calls visit(placed_entry, entry), from the last row of the factor up and from the end of each row. So the
// diagonal is the last entry of its column.
template <class Int, class Visit>
void for_each_placed(const analysis<Int>& a, const pattern<Int>& matrix, bool unsymmetric,
                     const Visit& visit) {
  for (Int k = static_cast<Int>(a.n); k-- > 0;) {
    const Int row = a.aids.matched_row ? a.aids.matched_row[a.perm[k]] : a.perm[k];
    for (Int entry = matrix.row_start[row + 1]; entry-- > matrix.row_start[row];) {
      const Int l = a.iperm[matrix.col_index[entry]];
      if (unsymmetric) {
        const bool in_u = a.column_supernode[l] > a.column_supernode[k];
        visit(placed_entry<Int>{in_u, in_u ? k : l, in_u ? l : k, false, row}, entry);
      } else {
        visit(placed_entry<Int>{false, std::min(k, l), std::max(k, l), k < l, a.perm[std::max(k, l)]}, entry);
      }
    }
  }
}

}  // namespace

template <class Int>
void map_entries(analysis<Int>& a, const pattern<Int>& matrix, bool unsymmetric) {
  a.unpermuted_index = from_one(a.perm);
  a.entry_value = needed<Int>(matrix.entries());
  if (a.aids.scaling) {
    a.entry_row_scale = needed<Int>(matrix.entries());
    a.value_scale_index = from_one(matrix.col_index);
  }
  a.entry_start = needed<Int>(a.n + 1, 0);
  if (unsymmetric) a.upper_entry_start = needed<Int>(a.n + 1, 0);
  Int* const starts[] = {a.entry_start.data(), a.upper_entry_start.data()};
  for_each_placed(a, matrix, unsymmetric,
                  [&](const placed_entry<Int>& placed, Int) { ++starts[placed.in_u][placed.column]; });
  // From the end of each column's entries the filling walks back to their start.
  for (Int* const start : starts)
    if (start) std::inclusive_scan(start, start + a.n + 1, start, std::plus(), Int{1});
  const int64_t of_l = a.entry_start[a.n] - 1;
  a.entry_target = needed<int64_t>(of_l);
  if (unsymmetric) a.upper_entry_target = needed<int64_t>(matrix.entries() - of_l);

  // A target holds its row until the place of each row in the list of its supernode is known.
  for_each_placed(a, matrix, unsymmetric, [&](const placed_entry<Int>& placed, Int entry) {
    const int64_t place = --starts[placed.in_u][placed.column] - 1,
                  of_both = placed.in_u ? of_l + place : place;
    (placed.in_u ? a.upper_entry_target : a.entry_target)[place] =
        placed.mirrored ? ~int64_t{placed.listed_row} : placed.listed_row;
    a.entry_value[of_both] = entry + 1;
    if (a.entry_row_scale) a.entry_row_scale[of_both] = placed.row + 1;
  });
  const workspace<Int> place_of = needed<Int>(a.n);
  for (int64_t s = 0; s < a.supernode_count; ++s) {
    const int64_t first = a.supernode_first_column[s] - 1, end = a.supernode_first_column[s + 1] - 1;
    const int64_t list = a.row_index_start[s] - 1, listed = a.row_index_start[s + 1] - 1 - list;
    for (Int k = 0; k < listed; ++k) place_of[a.row_indices[list + k] - 1] = k;
    for (int64_t j = first; j < end; ++j) {
      for (int64_t e = a.entry_start[j] - 1; e < a.entry_start[j + 1] - 1; ++e) {
        int64_t& target = a.entry_target[e];
        target =
            target < 0 ? -(a.lower_pointer[j] + place_of[~target]) : a.lower_pointer[j] + place_of[target];
      }
      for (int64_t e = unsymmetric ? a.upper_entry_start[j] - 1 : 0,
                   last = unsymmetric ? a.upper_entry_start[j + 1] - 1 : 0;
           e < last; ++e)
        a.upper_entry_target[e] = a.upper_pointer[j] + place_of[a.upper_entry_target[e]] - (end - first);
    }
  }
}

template void map_entries(analysis<int64_t>&, const pattern<int64_t>&, bool);
template void map_entries(analysis<int32_t>&, const pattern<int32_t>&, bool);

}  // namespace ozr::tembrix::door
