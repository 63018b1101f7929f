// The values of the matrix on their way into the panels of its factor.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include "common/tembrix/sweeps.h"

namespace ozr::tembrix {

// The entries of a column of the factor start at entry_start; those of U stand behind all of L in entry_value
// and entry_row_scale. All contents count from 1, and count blocks where the entries are blocks.
template <class T, class Int>
struct entry_map {
  Int order = 0;
  const T* matrix_values = nullptr;
  const Int* entry_start = nullptr;
  const std::int64_t* entry_target = nullptr;  // position in L, negated for an entry of the other triangle
  const Int* entry_value = nullptr;            // position in matrix_values
  const Int* upper_entry_start = nullptr;
  const std::int64_t* upper_entry_target = nullptr;
  const Int* upper_entry_value = nullptr;  // where the entries of U stand elsewhere than behind those of L
  // Where the arrays of entries begin, from 0, for those who hold only a stretch of them.
  std::int64_t first_entry = 0, first_upper_entry = 0;
  // The position at which each column begins, as the targets count.
  const std::int64_t* lower_pointer = nullptr;
  const std::int64_t* upper_pointer = nullptr;

  Int block_size = 1;                               // above 1: an entry is a block, stored by columns
  Int block_orientation = 0;                        // not 0: blocks of equal size are stored by rows
  const std::int64_t* value_block_start = nullptr;  // variable blocks: their first values, from 0

  // One factor a column; LU has one a row behind them. Null: no scaling.
  const real_of<T>* scaling_factors = nullptr;
  const Int* entry_row_scale = nullptr;        // the matrix row that scales an entry
  const Int* upper_entry_row_scale = nullptr;  // goes with upper_entry_value
  const Int* value_scale_index = nullptr;      // the matrix column of a value
  const Int* unpermuted_index = nullptr;       // the matrix column of a column of the factor
};

// One entry of the matrix, a single value or a block, and its place in a panel.
template <class T>
struct placed_entry {
  const T* from;
  T* to;
  std::int64_t ld = 0, rows = 1, columns = 1;
  bool transposed = false;
  int sign = 1;  // -1: conjugated
  real_of<T> row_factor = 1, column_factor = 1;
  bool of_other_triangle = false;

  T given(std::int64_t i, std::int64_t j) const { return from[transposed ? i * columns + j : j * rows + i]; }
  void store() const {
    for (std::int64_t j = 0; j < columns; ++j) {
      for (std::int64_t i = 0; i < rows; ++i)
        to[i + j * ld] = row_factor * mirror(given(i, j), sign) * column_factor;
    }
  }
};

// Calls visit(placed_entry) for all entries of a panel. `offsets` holds the scalar rows above each entry of
// its row list; only blocks need it.
template <class T, class Int, class Visit>
void for_each_entry(const entry_map<T, Int>& map, factor_form form, const panel<T, Int>& p,
                    const std::int64_t* offsets, const Visit& visit) {
  const bool lu = form.kind == factor_kind::lu, blocks = map.block_size > 1, variable = p.rows.is_variable();
  const std::int64_t lower_entries = lu ? map.entry_start[map.order] - 1 : 0;
  const Int* const upper_value =
      map.upper_entry_value ? map.upper_entry_value : map.entry_value + lower_entries;
  // Entry e, from 0, of L or U goes to a position of column j there.
  const auto place = [&](std::int64_t j, std::int64_t e, std::int64_t position, bool upper, bool mirrored) {
    const std::int64_t value = (upper ? upper_value : map.entry_value)[e] - 1;
    const std::int64_t* const pointer = upper ? map.upper_pointer : map.lower_pointer;
    placed_entry<T> entry{.from = map.matrix_values,
                          .to = upper ? p.upper : p.diagonal,
                          .sign = mirrored ? form.sign() : 1,
                          .of_other_triangle = position <= 0};
    if (blocks) {
      const std::int64_t k = std::abs(position) - pointer[j - 1] + (upper ? p.blocks : 0);
      entry.ld = upper ? p.below() : p.height;
      entry.rows = offsets[k + 1] - offsets[k];
      entry.columns = p.rows.size(j);
      entry.transposed = mirrored != (map.block_orientation != 0 && !variable);
      entry.from += variable ? map.value_block_start[value] : value * entry.rows * entry.columns;
      entry.to += offsets[k] - (upper ? p.width : 0) + offsets[j - p.first_block] * entry.ld;
    } else {
      entry.from += value;
      entry.to += std::abs(position) - pointer[p.first_block - 1];
    }
    if (map.scaling_factors) {
      const std::int64_t column = position > 0 ? map.value_scale_index[value] : map.unpermuted_index[j - 1];
      const std::int64_t row = upper && map.upper_entry_row_scale
                                   ? map.upper_entry_row_scale[e]
                                   : map.entry_row_scale[upper ? lower_entries + e : e];
      entry.row_factor = map.scaling_factors[(lu ? map.order : 0) + row - 1];
      entry.column_factor = map.scaling_factors[column - 1];
    }
    visit(entry);
  };
  const std::int64_t origin = map.first_entry + 1, upper_origin = map.first_upper_entry + 1;
  for (std::int64_t j = p.first_block; j < p.first_block + p.blocks; ++j) {
    const std::int64_t first = map.entry_start[j - 1] - origin;
    for (std::int64_t e = first; e < map.entry_start[j] - origin; ++e) {
      // One triangle holds the upper half of a block on the diagonal.
      const bool diagonal_block = blocks && !lu && e == first;
      place(j, e, map.entry_target[e], false, map.entry_target[e] <= 0 || diagonal_block);
    }
    if (!lu) continue;
    for (std::int64_t e = map.upper_entry_start[j - 1] - upper_origin;
         e < map.upper_entry_start[j] - upper_origin; ++e)
      place(j, e, map.upper_entry_target[e], true, true);
  }
}

// Stores the entries of a panel, which are single numbers without scaling.
template <class T, class Int>
void store_plain_entries(const entry_map<T, Int>& map, factor_form form, const panel<T, Int>& p) {
  // Those of the panel's columns follow each other.
  const auto entries_of = [&](const Int* start, std::int64_t origin) {
    return range{start[p.first_block - 1] - origin, start[p.first_block + p.blocks - 1] - origin};
  };
  const bool lu = form.kind == factor_kind::lu;
  const range lower = entries_of(map.entry_start, map.first_entry + 1);
  const std::int64_t top = map.lower_pointer[p.first_block - 1];
  for (std::int64_t e = lower.begin; e < lower.end; ++e) {
    const std::int64_t position = map.entry_target[e];
    p.diagonal[std::abs(position) - top] =
        mirror(map.matrix_values[map.entry_value[e] - 1], position <= 0 ? form.sign() : 1);
  }
  if (!lu) return;
  const Int* const value =
      map.upper_entry_value ? map.upper_entry_value : map.entry_value + map.entry_start[map.order] - 1;
  const range upper = entries_of(map.upper_entry_start, map.first_upper_entry + 1);
  const std::int64_t upper_top = map.upper_pointer[p.first_block - 1];
  for (std::int64_t e = upper.begin; e < upper.end; ++e)
    p.upper[std::abs(map.upper_entry_target[e]) - upper_top] = map.matrix_values[value[e] - 1];
}

template <class T, class Int>
void clear_panel(const panel<T, Int>& p) {
  std::fill_n(p.diagonal, p.height * p.width, T(0));
  if (p.upper) std::fill_n(p.upper, p.below() * p.width, T(0));
}

}  // namespace ozr::tembrix
