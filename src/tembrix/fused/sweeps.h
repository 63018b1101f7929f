// The substitutions of the fused drivers with the factor of a solver record's current matrix number.
#pragma once

#include <cstdint>

#include "src/tembrix/door/fused_state.h"
#include "src/tembrix/fused/variants.h"
#include "src/tembrix/sweeps.h"

namespace ozr::tembrix {

// A conjugated variant conjugates the rows that a step touches, before and after.
template <class T, class Int>
class fused_sweeps {
 public:
  // `scratch` holds the `update_rows` of the solver's words for each column of x.
  fused_sweeps(const fused_variant& variant, const door::fused_state<T, Int>& state, vectors<T> x, T* scratch)
      : variant_(variant), factor_(state.given.view(state.current()).read_only()), x_(x), scratch_(scratch) {}

  // Updates of a range's own rows go into x, those of later rows into `spill`, at row - `first_top_row`.
  void forward(std::int64_t s, std::int64_t last, T* spill, std::int64_t first_top_row) const {
    const spill_target<T> behind{factor_.first_row(last + 1), spill, first_top_row, x_.ld};
    const panel<const T, Int> p = factor_.panel(s);
    conjugate(p, behind);
    forward_step(p, variant_.form, transposes(variant_.op), x_, scratch_, behind);
    conjugate(p, behind);
  }

  void diagonal(std::int64_t s) const {
    const panel<const T, Int> p = factor_.panel(s);
    const range own{p.first_row, p.first_row + p.width};
    if (conjugates(variant_.op)) conjugate_rows(x_, own);
    diagonal_step(p, variant_.form, x_);
    if (conjugates(variant_.op)) conjugate_rows(x_, own);
  }

  void backward(std::int64_t s) const {
    const panel<const T, Int> p = factor_.panel(s);
    conjugate(p, {});
    backward_step(p, variant_.form, transposes(variant_.op), x_, scratch_);
    conjugate(p, {});
  }

 private:
  void conjugate(const panel_shape<Int>& p, const spill_target<T>& spill) const {
    for (std::int64_t j = 0; conjugates(variant_.op) && j < x_.count; ++j) {
      p.for_each_row(0, p.listed, [&](std::int64_t, std::int64_t row) {
        T& value =
            row < spill.first_row ? x_.column(j)[row] : spill.values[row - spill.origin + j * spill.ld];
        value = ozr::conjugate(value);
      });
    }
  }

  const fused_variant& variant_;
  factor_view<const T, Int> factor_;
  vectors<T> x_;
  T* scratch_;
};

}  // namespace ozr::tembrix
