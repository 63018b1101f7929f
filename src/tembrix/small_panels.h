// Substitution with so few values of a factor that the call of a kernel would take longer than the arithmetic: loops for
// panels of single rows and one column at a time. They take long to compile, so one source has all their instances.
#pragma once

#include <cstdint>
#include <limits>

#include "common/options.h"
#include "common/tembrix/factor_form.h"
#include "common/tembrix/factor_view.h"

namespace ozr::tembrix {

// Takes the forward updates of the rows from `first_row` on in place of x: that of a row is subtracted from
// values[row - origin + column * ld].
template <class T>
struct spill_target {
  std::int64_t first_row = std::numeric_limits<std::int64_t>::max();
  T* values = nullptr;
  std::int64_t origin = 0;
  std::int64_t ld = 0;

  spill_target column(std::int64_t j) const { return {first_row, values + j * ld, origin, ld}; }
};

// Whether these loops take the place of kernels for a panel and so many columns.
template <class T, class Int>
bool is_small(const plain_panel<T, Int>& p, std::int64_t columns) {
  constexpr std::int64_t most_products = 1024;  // from about here on, kernels make up for their calls
  return columns * p.width * p.height <= most_products;
}

// Whether a step goes by the U of an LU factor: on the way back with A, and forward with its transpose.
constexpr bool goes_by_u(factor_form form, bool transposed, bool forward) {
  return form.kind == factor_kind::lu && transposed == forward;
}

template <class T, class Int>
void small_forward_step(const plain_panel<T, Int>& p, factor_form form, bool transposed, T* x,
                        const spill_target<T>& spill);
template <class T, class Int>
void small_backward_step(const plain_panel<T, Int>& p, factor_form form, bool transposed, T* x);

// Runs of small supernodes of a factor in memory, for one of so many columns. Both answer the first supernode on their
// way that isn't small.
template <class T, class Int>
std::int64_t forward_while_small(const factor_view<const T, Int>& factor, factor_form form, bool transposed,
                                 supernode_range of, std::int64_t columns, T* x,
                                 const spill_target<T>& spill);
template <class T, class Int>
std::int64_t backward_while_small(const factor_view<const T, Int>& factor, factor_form form, bool transposed,
                                  supernode_range of, std::int64_t columns, T* x);

// The steps with a diagonal block alone, of any size, that has Bunch-Kaufman pivots.
template <class T, class Int>
void forward_with_pivots(const plain_panel<T, Int>& p, T* x);
template <class T, class Int>
void backward_with_pivots(const plain_panel<T, Int>& p, int sign, T* x);

// y = op(A)^-1 y for a triangle of A.
template <class T>
void solve_small_triangle(triangle half, transpose trans, diagonal diag, std::int64_t order, const T* a,
                          std::int64_t lda, T* y);

}  // namespace ozr::tembrix
