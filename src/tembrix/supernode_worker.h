// The steps of a left-looking factorisation at one supernode, the target, for every driver of both libraries:
//
//   worker.begin(target);  worker.assemble(map);  worker.update(source, rows) for each source;
//   worker.factor();
//
// A worker serves one thread. The bits of a panel depend on the order of its sources and on nothing else.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <functional>

#include "common/core/supernodes.h"
#include "common/workspace.h"
#include "src/tembrix/assemble.h"

namespace ozr::tembrix {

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

  // What the core reads of the target to factor it, or its diagonal block alone.
  panel_factoring<T, Int> factoring() {
    const rounding_bounds<T> bounds{rounding_.data(), rounding_.data() + target_.width};
    if (form_.kind != factor_kind::cholesky) {
      set_bounds(bounds.row, threshold_.relative, threshold_.row_sizes);
      set_bounds(bounds.column, 1, threshold_.column_sizes);
    }
    return {form_, target_, bounds, counts_};
  }
  // Answers 0, or the block column of the factor, from 1, for which there is no pivot.
  [[nodiscard]] std::int64_t factor() {
    const std::int64_t failed = core::factor_panel(factoring());
    if (failed == 0) return 0;
    std::int64_t block = target_.first_block;
    while (target_.rows.first_row(block + 1) < target_.first_row + failed) ++block;
    return block;
  }

 private:
  void set_bounds(real_of<T>* bounds, real_of<T> unit, const std::int16_t* sizes) const {
    for (std::int64_t k = 0; k < target_.width; ++k)
      bounds[k] = sizes ? std::ldexp(unit, sizes[target_.first_row + k]) : unit;
  }

  factor_form form_;
  pivot_threshold<T> threshold_;
  workspace<real_of<T>> rounding_;
  pivot_counts counts_;
  panel<T, Int> target_{};
  workspace<std::int64_t>
      relative_;  // for each block row of the target the complement of its place in the list
  workspace<std::int64_t> offsets_;  // with blocks: the scalar rows above each entry of the target's list
  workspace<std::int64_t> places_;   // the rows of the target that a source meets
  workspace<T> buffer_;
};

}  // namespace ozr::tembrix
