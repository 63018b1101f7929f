// The steps of a left-looking factorisation at one supernode, the target, for every driver of both libraries:
//
//   worker.begin(target);  worker.assemble(map);  worker.update(source, rows) for each source;
//   worker.factor();
//
// A worker serves one thread. The bits of a panel depend on the order of its sources and on nothing else.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstdlib>
#include <functional>

#include "common/core/supernodes.h"
#include "common/tembrix/factor_form.h"
#include "common/workspace.h"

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

// The sources of each supernode: the earlier ones that have rows among its columns.
template <class Int>
struct update_lists {
  const Int* update_marker = nullptr;          // 0 for a supernode without sources; null: look at the list
  const std::int64_t* update_start = nullptr;  // from 0
  const Int* update_source = nullptr;
  const Int* update_rows = nullptr;  // the entries of the source's row list from the target's first column on

  // The places of a supernode's sources in the two lists.
  range sources_of(std::int64_t s) const {
    if (update_marker && update_marker[s - 1] == 0) return {};
    return {update_start[s - 1], update_start[s]};
  }
};

template <class Int>
update_lists<Int> updates_of(const pds_factor_record<Int>& record) {
  return {nullptr, record.update_src_ptr, record.update_src_list, record.update_src_rows};
}

// What a worker's memory depends on.
struct panel_bounds {
  std::int64_t blocks = 0, width = 0, height = 0;

  template <class Int>
  static panel_bounds of(const factor_shape<Int>& shape) {
    panel_bounds most;
    for (std::int64_t s = 1; s <= shape.supernodes; ++s) most.include(shape.shape(s));
    return most;
  }
  template <class Int>
  void include(const panel_shape<Int>& p) {
    *this = {std::max(blocks, p.first_block + p.blocks - 1), std::max(width, p.width),
             std::max(height, p.height)};
  }
};

// Which pivots are all rounding: those below `relative` times the sizes of their row and column. These are
// exponents of 2 for each scalar row and column of the factor; null: 0.
template <class T>
struct pivot_threshold {
  real_of<T> relative = 0;
  const std::int16_t *row_sizes = nullptr, *column_sizes = nullptr;
};

template <class T, class Int>
class supernode_worker {
 public:
  supernode_worker(const panel_bounds& most, factor_form form, pivot_threshold<T> threshold)
      : form_(form),
        threshold_(threshold),
        rounding_(2 * most.width),
        relative_(most.blocks),
        offsets_(most.height + 1),
        places_(most.height),
        buffer_(update_buffer_length(form, most.width)) {}

  // False when memory was refused.
  explicit operator bool() const { return rounding_ && relative_ && offsets_ && places_ && buffer_; }
  // Of all panels that this worker has factored.
  const pivot_counts& counts() const { return counts_; }

  // Goes on as a new worker would. The form differs from the first in its pivots at most.
  void restart(factor_form form, pivot_threshold<T> threshold) {
    form_ = form;
    threshold_ = threshold;
    counts_ = {};
  }

  void begin(const panel<T, Int>& target) {
    target_ = target;
    core::index_map(target.listed, target.row_list, relative_.data());
    if (target.rows.is_scalar()) return;
    offsets_[0] = 0;
    for (std::int64_t k = 0; k < target.listed; ++k)
      offsets_[k + 1] = offsets_[k] + target.rows.size(target.row_list[k]);
  }

  // Fills the target with the entries of the matrix, and zeros.
  void assemble(const entry_map<T, Int>& map) const {
    clear_panel(target_);
    if (map.block_size <= 1 && !map.scaling_factors) return store_plain_entries(map, form_, target_);
    for_each_entry(map, form_, target_, offsets_.data(), [](const placed_entry<T>& entry) { entry.store(); });
  }

  // Calls visit(entry, row, column) for the entries of the matrix that go to the target's panel of L.
  template <class Visit>
  void for_each_entry_of_lower(const entry_map<T, Int>& map, const Visit& visit) const {
    const T* const end = target_.diagonal + target_.height * target_.width;
    for_each_entry(map, form_, target_, offsets_.data(), [&](const placed_entry<T>& entry) {
      if (std::less<>()(entry.to, target_.diagonal) || !std::less<>()(entry.to, end)) return;  // in U
      const auto [column, row] = std::div(entry.to - target_.diagonal, target_.height);
      visit(entry, row, column);
    });
  }

  // Stores the matrix's diagonal, as it is given, at the target's rows.
  void copy_given_diagonal(const entry_map<T, Int>& map, T* diagonal) const {
    for_each_entry_of_lower(map, [&](const placed_entry<T>& entry, std::int64_t row, std::int64_t column) {
      for (std::int64_t i = 0; row == column && i < entry.rows; ++i)
        diagonal[target_.first_row + row + i] = entry.given(i, i);
    });
  }

  // Subtracts what a factored source contributes through the last `listed` entries of its row list.
  void update(const panel<const T, Int>& source, std::int64_t listed) const {
    update(panel_tail<T, Int>::of(source, listed));
  }
  void update(const panel_tail<T, Int>& source) const {
    std::int64_t rows = 0;
    if (target_.rows.is_scalar()) {
      for (const Int row : source.row_list) places_[rows++] = ~relative_[row - 1];
    } else {
      for (const Int row : source.row_list) {
        const std::int64_t k = ~relative_[row - 1];
        for (std::int64_t place = offsets_[k]; place < offsets_[k + 1]; ++place) places_[rows++] = place;
      }
    }
    const std::int64_t* const places = places_.data();
    const std::int64_t columns = std::lower_bound(places, places + rows, target_.width) - places;
    if (columns > 0)
      core::update_panel(
          {form_, source, target_, rows, columns, {0, rows}, places, buffer_.data(), buffer_.size()});
  }

  // What a thread needs to take a share of an update.
  class helper {
   public:
    helper(const panel_bounds& most, factor_form form)
        : places_(most.height), buffer_(update_buffer_length(form, most.width)) {}
    explicit operator bool() const { return places_ && buffer_; }

   private:
    friend class supernode_worker;
    workspace<std::int64_t> places_;
    workspace<T> buffer_;
  };

  // The same for some rows of the target's panel, of single elements. Threads may share the panel.
  void update(const panel_tail<T, Int>& source, range rows, const helper& own) const {
    const std::int64_t count = std::ssize(source.row_list);
    const auto place = [&](std::int64_t k) { return ~relative_[source.row_list[k] - 1]; };
    const auto first_from = [&](std::int64_t row) {
      return std::ranges::partition_point(source.row_list, [&](Int r) { return ~relative_[r - 1] < row; }) -
             source.row_list.begin();
    };
    const std::int64_t columns = first_from(target_.width);
    const range taken{first_from(rows.begin), first_from(rows.end)};
    if (columns == 0 || taken.empty()) return;
    for (std::int64_t k = 0; k < columns; ++k) own.places_[k] = place(k);
    for (std::int64_t k = std::max(taken.begin, columns); k < taken.end; ++k) own.places_[k] = place(k);
    core::update_panel({form_, source, target_, count, columns, taken, own.places_.data(), own.buffer_.data(),
                        own.buffer_.size()});
  }

  // What the core reads of the target to factor it.
  panel_factoring<T, Int> factoring(lu_pivoting pivoting) {
    const rounding_bounds<T> bounds{rounding_.data(), rounding_.data() + target_.width};
    if (form_.kind != factor_kind::cholesky) {
      set_bounds(bounds.row, threshold_.relative, threshold_.row_sizes);
      set_bounds(bounds.column, 1, threshold_.column_sizes);
    }
    return {form_, pivoting, target_, bounds, counts_};
  }
  // Answers 0, or the block column of the factor, from 1, for which there is no pivot.
  [[nodiscard]] std::int64_t factor() {
    const std::int64_t failed = core::factor_panel(factoring(lu_pivoting::diagonal_first));
    if (failed == 0) return 0;
    std::int64_t block = target_.first_block;
    while (target_.rows.first_row(block + 1) < target_.first_row + failed) ++block;
    return block;
  }

 private:
  // Two products with normal numbers are as exact as ldexp(), which a small panel would wait for.
  void set_bounds(real_of<T>* bounds, real_of<T> unit, const std::int16_t* sizes) const {
    const auto power_of_two = [](std::int64_t exponent) {
      return std::bit_cast<double>((exponent + 1023) << 52);
    };
    for (std::int64_t k = 0; k < target_.width; ++k) {
      const int size = sizes ? sizes[target_.first_row + k] : 0, half = size / 2;
      bounds[k] = static_cast<real_of<T>>(unit * power_of_two(half) * power_of_two(size - half));
    }
  }

  factor_form form_;
  pivot_threshold<T> threshold_;
  workspace<real_of<T>> rounding_;
  pivot_counts counts_;
  panel<T, Int> target_{};
  workspace<std::int64_t> relative_;  // of each block row of the target, ~ its place in the list
  workspace<std::int64_t> offsets_;   // with blocks: the scalar rows above each entry of the target's list
  workspace<std::int64_t> places_;    // the rows of the target that a source meets
  workspace<T> buffer_;
};

}  // namespace ozr::tembrix
