// The factorisation of the fused drivers, by the steps of every other driver: the factor has the same bits.
#pragma once

#include <algorithm>
#include <cstdint>

#include "src/tembrix/door/fused_state.h"
#include "src/tembrix/fused/variants.h"

namespace ozr::tembrix {

// What the current matrix number needs before it is factorised. False when memory was refused; what the number
// has stays as it is.
template <class T, class Int>
bool provide(door::fused_state<T, Int>& state) {
  return error_of([&] {
           const door::problem<T, Int>& given = state.given;
           door::kept_factor<T, Int>& kept = state.current();
           const std::int64_t number = state.records.solver.current_matrix;
           given.make_room(kept);
           if (!kept.ready) state.show_factor(number);

           given.make_room_for_values(kept);
           auto& history = state.histories[number - 1];
           if (!history.counts) history.counts = needed<pivot_counts>(given.structure.supernode_count);
           if (!history.sizes) history.sizes = needed<std::int16_t>(kept.line_sizes().size(), 0);
           if (!state.worker || !*state.worker)
             state.worker.emplace(panel_bounds::of(given.structure.shape()),
                                  form_of_type(given.chosen.type, 0), pivot_threshold<T>{});
           fail_unless(static_cast<bool>(*state.worker), OZR_TEMBRIX_NO_MEMORY);
           return OZR_TEMBRIX_SUCCESS;
         }) == OZR_TEMBRIX_SUCCESS;
}

template <class T, class Int>
class fused_factorisation {
 public:
  // `a` holds the values as the caller lays them out. With marks only supernodes whose mark is 1 need be made
  // anew.
  fused_factorisation(const fused_variant& variant, door::fused_state<T, Int>& state, const T* a,
                      const Int* marks)
      : variant_(variant),
        marks_(marks),
        state_(state),
        kept_(state.current()),
        history_(state.histories[number() - 1]),
        factor_(state.given.view(kept_)),
        remade_(state.records.solver.supernode_state->data) {
    std::fill_n(remade_, factor_.supernodes, 0);
    state.given.take_values(a, variant.form, kept_);
    state.show_factor(number());
    tables_ = state.given.arguments(kept_);
    history_.sizes_moved = !std::ranges::equal(kept_.line_sizes(), history_.sizes);
  }

  // Takes supernodes whose sources have been taken, and calls visit(s) after each. When a pivot is missing the
  // rest stays as it is.
  template <class Visit>
  void make(supernode_range of, const Visit& visit) {
    for (std::int64_t s = of.first; s <= of.last && status_ == 0; ++s) {
      if (is_stale(s)) remake(s);
      if (status_ == 0) visit(s);
    }
  }

  // When all have been taken. The counts are those of the whole factor, whichever call made a supernode.
  void finish() {
    if (status_ != 0) return;
    pivot_counts all;
    for (const pivot_counts& counts : history_.counts) all += counts;
    kept_.counts = {static_cast<Int>(all.replaced), static_cast<Int>(all.positive),
                    static_cast<Int>(all.negative)};
    kept_.ready = true;
    std::ranges::copy(kept_.line_sizes(), history_.sizes.begin());
    state_.show_factor(number());
  }

  Int status() const { return status_; }  // as a launcher sets its error word
  std::int64_t replaced_pivots() const { return replaced_; }
  std::int64_t operations() const { return operations_; }

 private:
  std::int64_t number() const { return state_.records.solver.current_matrix; }

  // What a pivot is worth depends on the sizes of rows and columns, which a change can also move in a supernode
  // without a mark.
  bool is_stale(std::int64_t s) const {
    if (!marks_ || marks_[s - 1] == 1) return true;
    if (!history_.sizes_moved) return false;
    const std::int64_t first = factor_.first_row(s), last = factor_.first_row(s + 1), n = factor_.order();
    const auto has_moved = [&](const std::int16_t* now, const std::int16_t* before) {
      return !std::equal(now + first, now + last, before + first);
    };
    if (has_moved(kept_.sizes.data(), history_.sizes.data()) ||
        has_moved(kept_.sizes.data() + n, history_.sizes.data() + n))
      return true;
    const range sources = tables_.sources_of(s);
    return std::any_of(tables_.update_source + sources.begin, tables_.update_source + sources.end,
                       [&](Int t) { return remade_[t - 1] != 0; });
  }

  void remake(std::int64_t s) {
    supernode_worker<T, Int>& worker = *state_.worker;
    const panel<T, Int> target = factor_.panel(s);
    worker.restart(variant_.form, {tables_.pivot_threshold, tables_.row_sizes, tables_.column_sizes});
    worker.begin(target);
    worker.assemble(tables_);
    const range sources = tables_.sources_of(s);
    for (std::int64_t k = sources.begin; k < sources.end; ++k) {
      const auto tail =
          panel_tail<T, Int>::of(factor_.panel(tables_.update_source[k]).read_only(), tables_.update_rows[k]);
      worker.update(tail);
      const std::int64_t columns =
          std::ranges::upper_bound(tail.row_list, target.first_row + target.width) - tail.row_list.begin();
      count_operations(tail.width * columns * (2 * std::ssize(tail.row_list) - columns));
    }
    const std::int64_t failed = worker.factor();
    count_operations(target.width * target.width * (target.width + 3 * target.below()) / 3);
    remade_[s - 1] = 1;
    history_.counts[s - 1] = worker.counts();
    replaced_ += worker.counts().replaced;
    if (failed != 0)
      status_ = state_.given.chosen.definite() ? tables_.unpermuted_index[failed - 1] : factorisation_failed;
  }

  // Additions and multiplications of elements, to leading order.
  void count_operations(std::int64_t for_one_triangle) {
    operations_ += variant_.form.kind == factor_kind::lu ? 2 * for_one_triangle : for_one_triangle;
  }

  const fused_variant& variant_;
  const Int* marks_;
  door::fused_state<T, Int>& state_;
  door::kept_factor<T, Int>& kept_;
  typename door::fused_state<T, Int>::history& history_;
  factor_view<T, Int> factor_;
  factor_arguments<T, Int> tables_;
  Int* remade_;  // in this factorisation
  Int status_ = 0;
  std::int64_t replaced_ = 0, operations_ = 0;
};

}  // namespace ozr::tembrix
