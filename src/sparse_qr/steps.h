// The steps of a sparse QR factorisation, and what they share.
#pragma once

#include <cstdint>
#include <span>
#include <type_traits>
#include <utility>

#include "common/sparse/row_view.h"
#include "common/sparse_qr/records.h"
#include "common/workspace.h"

namespace ozr::sparse_qr {

using sparse::row_view;
using sparse::status;

// Fills a state full of zeros from the pattern of the matrix. After a failure it is fit for release only.
template <class I>
status analyse(sparse_qr_state<I>& state, const row_view<I>& matrix);

// Sizes the fronts, their slots and their factors, and drops what was factorised. False when memory is
// refused: then the state has no layout until a later call succeeds.
template <class I>
bool lay_out(sparse_qr_state<I>& state, front_layout layout);

// After a failure the state holds the factors that it had, or none.
template <class T, class I>
status factorise(sparse_qr_state<I>& state, const row_view<I>& matrix, const T* values);

enum class solve_kind { qmult, rsolve, solve };

// The matrix is read where its factors may be too inaccurate; null stands for values that may be gone.
template <class T, class I>
status solve(sparse_qr_state<I>& state, const row_view<I>& matrix, const T* values, solve_kind kind, T* x,
             const T* b);

// y := inv(R) y by positions, with the rows of R of these fronts alone. `gathered` has room for a front's columns.
template <class T, class I>
void solve_with_r(std::span<const sparse_qr_front<I>> fronts, T* y, T* gathered);

// Gives a field of the state a new array in place of the one it has; a field without a type is told the
// `Element`. False, and the field is null, when memory is refused.
template <class Element = void, class Field>
bool renew(Field*& field, std::int64_t count) {
  constexpr std::int32_t alignment = 128;
  core::release(std::exchange(field, nullptr));
  field = workspace<std::conditional_t<std::is_void_v<Field>, Element, Field>>(count, alignment)
              .release_to_owner();
  return field != nullptr;
}

// Of the column at each position; 0 where it is dead. They stand behind the fronts' factors.
template <class T, class I>
T* column_lengths(const sparse_qr_state<I>& state) {
  return static_cast<T*>(state.r_store) + state.r_store_size;
}

template <class I>
std::int64_t position_count(const sparse_qr_state<I>& state) {
  return state.cols - state.empty_col_count;
}

// Children come before their parents.
template <class I>
std::span<sparse_qr_front<I>> fronts_of(const sparse_qr_state<I>& state) {
  return {state.front_records, static_cast<std::size_t>(state.front_count)};
}

template <class I>
std::span<const I> children_of(const sparse_qr_front<I>& front) {
  return {front.children, static_cast<std::size_t>(front.nchildren)};
}

// The rows that lead at the positions from `first` to before `end`.
template <class I>
std::span<const I> rows_led_by(const sparse_qr_state<I>& state, std::int64_t first, std::int64_t end) {
  return {state.rows_by_lead + state.col_row_start[first], state.rows_by_lead + state.col_row_start[end]};
}

// The row_position of a row that isn't known to be a row of R.
inline constexpr int no_position = -1;

}  // namespace ozr::sparse_qr
