// What every routine on a handle does first: it checks its arguments, then looks for a plan that an
// analysis made.
#pragma once

#include "common/sparse/descriptor.h"
#include "common/sparse/records.h"

namespace ozr::sparse {

// T is the element type of the entry point. Operands are the other pointers that mustn't be null.
template <class T, class I, class... Operands>
status check_call(const handle<I>* matrix, operation op, const descriptor& how, const Operands*... operands) {
  if (!matrix || (!operands || ...)) return status::null_argument;
  if (!is_known(op) || !is_known(how) || matrix->elements != code_of<T>) return status::invalid;
  return matrix->storage ? status::success : status::failed;
}

// Whether blocks lie in the order that doesn't go with their index base. Few routines take such matrices.
template <class I>
bool has_odd_blocks(const handle<I>& matrix) {
  return matrix.format == storage_format::bsr && matrix.layout_code == 1;
}

// The size of op(A) in elements.
struct shape {
  std::int64_t rows, columns;
};
template <class I>
shape shape_of(const handle<I>& matrix, operation op) {
  const std::int64_t block_size = matrix.format == storage_format::bsr ? matrix.storage->block_size : 1;
  const shape stored = {matrix.rows * block_size, matrix.columns * block_size};
  return transposes(op) ? shape{stored.columns, stored.rows} : stored;
}

// Whether the lines of a dense matrix find room between one and the next.
constexpr bool has_room(dense_layout layout, std::int64_t rows, std::int64_t columns,
                        std::int64_t leading_dimension) {
  return leading_dimension >= (layout == dense_layout::row_major ? columns : rows);
}

// What an analysis does last.
template <class I>
void set_function(plan_node<I>& plan, auto* function) {
  plan.callback = reinterpret_cast<typename plan_node<I>::function>(function);
}

// The first plan that serves the call, or null. A plan whose function is missing (its analysis hasn't run, or
// refused) is passed over. Routines without dense operands give no layout.
template <class I>
const plan_node<I>* find_plan(
    const plan_node<I>* list, operation op, const descriptor& how, dense_layout layout = {},
    typename plan_node<I>::function plan_node<I>::*function = &plan_node<I>::callback) {
  for (; list; list = list->next) {
    if (list->op == op && list->layout == layout && same_plan(list->how, how) && list->*function) return list;
  }
  return nullptr;
}

}  // namespace ozr::sparse
