// The Schur complement, read from the trailing panels when they have taken the updates of all earlier ones.
#pragma once

#include <cstdint>

#include "common/tembrix/factor_form.h"

namespace ozr::tembrix {

// Calls visit(row, column, value) for what a panel holds of the block that begins at scalar row `first`; of a
// symmetric matrix that is the lower triangle. Rows and columns count from 0 in the block. When panels come
// in order, so do the columns of each row.
template <class T, class Int, class Visit>
void for_each_schur_entry(const panel<T, Int>& p, factor_form form, std::int64_t first, const Visit& visit) {
  const bool lu = form.kind == factor_kind::lu;
  const std::int64_t own = p.first_row - first;
  for (std::int64_t j = 0; j < p.width; ++j) {
    const T* const column = p.diagonal + j * p.height;
    p.for_each_row(0, p.listed, [&](std::int64_t i, std::int64_t row) {
      if (lu || i >= j) visit(row - first, own + j, column[i]);
    });
  }
  for (std::int64_t j = 0; lu && j < p.width; ++j) {
    const T* const line = p.upper + j * p.below();
    p.for_each_row_below([&](std::int64_t i, std::int64_t row) { visit(own + j, row - first, line[i]); });
  }
}

// Writes a panel into a dense block of `order` x `order`, by rows, with both triangles.
template <class T, class Int>
void store_schur_panel(const panel<const T, Int>& p, factor_form form, std::int64_t first, std::int64_t order,
                       T* block) {
  for_each_schur_entry(p, form, first, [&](std::int64_t row, std::int64_t column, T value) {
    if (form.kind != factor_kind::lu) block[column * order + row] = mirror(value, form.sign());
    block[row * order + column] = value;
  });
}

}  // namespace ozr::tembrix
