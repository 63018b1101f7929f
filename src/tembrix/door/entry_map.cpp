/*
 * Works out where in the factor the value of each matrix entry belongs. One visitor walks the
 * permuted rows; it runs once to count the entries, which fixes the sizes of the tables, and again
 * to fill them. Both passes must see the same entries, so the order and the matching in the
 * analysis may not change in between.
 */
#include "src/tembrix/door/entry_map.h"

#include <algorithm>
#include <numeric>

#include "src/tembrix/symbolic.h"

namespace ozr::tembrix::door {

template <class Int>
void map_entries(analysis<Int>& a, const pattern<Int>& matrix, bool unsymmetric) {
  const auto entries = [&](const auto& visit) {
    for (Int k = static_cast<Int>(a.n); k-- > 0;) {
      const Int row = a.aids.matched_row ? a.aids.matched_row[a.perm[k]] : a.perm[k];
      for (Int p = matrix.row_start[row + 1]; p-- > matrix.row_start[row];) {
        const Int l = a.iperm[matrix.col_index[p]];
        factor_entry<Int> entry;
        if (unsymmetric) {
          entry = entry_of_lu(a.column_supernode.data(), k, l, p + 1);
          entry.row = row + 1;
        } else {
          const Int lower = std::max(k, l);
          // An entry above the diagonal folds onto the lower triangle, and the complement marks
          // it: k = 2, l = 5 gives column 2 and row ~5 = -6, while k = 5, l = 2 gives column 2 and
          // row 5.
          entry = {false, std::min(k, l), k < l ? ~lower : lower, p + 1, a.perm[lower] + 1};
        }
        visit(entry);
      }
    }
  };
  a.entry_start = needed<Int>(a.n + 1);
  if (unsymmetric) a.upper_entry_start = needed<Int>(a.n + 1);
  count_entries<Int>(a.n, 1, entries, a.entry_start.data(), a.upper_entry_start.data());

  // The starts count from 1, so an end of 8 means 7 entries of L. Of 10 entries the other 3 are of
  // U, and they follow at offset 7 in the shared tables of values and row scales.
  const int64_t of_l = a.entry_start[a.n] - 1;
  a.entry_target = needed<int64_t>(of_l);
  a.upper_entry_target = needed<int64_t>(matrix.entries() - of_l);
  a.entry_value = needed<Int>(matrix.entries());
  if (a.aids.scaling) a.entry_row_scale = needed<Int>(matrix.entries());
  Int *const values = a.entry_value.data(), *const rows = a.entry_row_scale.data();
  ozr::tembrix::map_entries<Int>(
      a.shape(), 1, entries,
      {a.lower_pointer.data(), a.entry_start.data(), a.entry_target.data(), values, rows},
      {a.upper_pointer.data(), a.upper_entry_start.data(), a.upper_entry_target.data(), values + of_l,
       rows ? rows + of_l : nullptr},
      needed<Int>(a.n).data());
  a.unpermuted_index = from_one(a.perm);
  if (a.aids.scaling) a.value_scale_index = from_one(matrix.col_index);
}

template void map_entries(analysis<int64_t>&, const pattern<int64_t>&, bool);
template void map_entries(analysis<int32_t>&, const pattern<int32_t>&, bool);

}  // namespace ozr::tembrix::door
