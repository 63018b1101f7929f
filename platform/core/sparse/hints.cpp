// Calls that a caller announces. Each list keeps them in the order in which they came.
#include "common/sparse/descriptor.h"
#include "platform/core/sparse/handle.h"

namespace ozr_core {
namespace {

// The two diagonals of a block type find each other's plans, but each needs an analysis of its own.
bool same_call(const descriptor& left, const descriptor& right) {
  // Without the comparison of diagonals, a hint for the second diagonal of a block type would land
  // on the node of the first, overwrite what it expects and get no analysis of its own.
  return same_plan(left, right) && (!is_block_type(left.type) || left.diagonal == right.diagonal);
}

// Looks for a node of the same call and updates it, or else appends a new one, so repeating a hint
// never makes a duplicate. Codes are checked before the list is touched, so a refused hint leaves
// the matrix as it was.
template <class I>
status set_hint(handle<I>* matrix, plan_list list, int32_t operation_code, const ozr_sparse_descriptor& codes,
                I expected_calls, dense_layout layout = {}, I dense_columns = 0) {
  if (!matrix) return status::null_argument;
  const ozr::operation op{operation_code};
  const descriptor how = decode(codes);
  // The other lists are called without a layout, so their default one is not put to the test.
  const bool has_layout = list == trsm_plans || list == mm_plans;
  if (!is_known(op) || !is_known(how) || (has_layout && (!is_known(layout) || dense_columns < 0)) ||
      expected_calls < 0) {
    return status::invalid;
  }
  // Points at a link, not at a node: first the head of the list, then each next. After a search
  // without a match it is the null link at the end, so an empty list needs no case of its own.
  plan_node<I>** place = &matrix->plans[list];
  for (; *place; place = &(*place)->next) {
    plan_node<I>& node = **place;
    // The number of dense columns is not compared: a hint for 4 columns and then one for 16,
    // otherwise alike, share a node that ends up with 16.
    if (node.op != op || node.layout != layout || !same_call(node.how, how)) continue;
    // What was prepared fits other expectations: the next optimise step prepares anew.
    node.expected_calls = expected_calls;
    node.dense_columns = dense_columns;
    node.drop_functions();
    return status::success;
  }
  auto* const node = new_record<plan_node<I>>();
  // Nothing is linked yet, so the list stays whole when memory is refused.
  if (!node) return status::no_memory;
  *node = {op, how, expected_calls, layout, dense_columns, nullptr, nullptr, nullptr, nullptr, nullptr};
  *place = node;
  return status::success;
}

template <class I>
status set_memory(handle<I>* matrix, int32_t code) {
  if (!matrix) return status::null_argument;
  // An unknown code leaves the former setting in place.
  if (code != OZR_SPARSE_NO_COPIES && code != OZR_SPARSE_COPIES) return status::invalid;
  matrix->memory = memory_hint{code};
  return status::success;
}

}  // namespace
}  // namespace ozr_core

// The name serves twice: trsv gives ozr_sparse_set_trsv_hint_ plus the width, and picks
// trsv_plans. A new hint therefore needs a plan_list entry of that spelling.
#define OZR_EXPORT_HINT(name, w, I)                                                                    \
  int ozr_sparse_set_##name##_hint_##w(ozr_sparse_matrix_##w* matrix, int32_t operation,               \
                                       ozr_sparse_descriptor descriptor, I expected_calls) {           \
    return static_cast<int>(                                                                           \
        ozr_core::set_hint<I>(matrix, ozr_core::name##_plans, operation, descriptor, expected_calls)); \
  }
// Callers give the columns before the expected calls, set_hint takes them after. Both have type I,
// so the compiler would not notice if they were swapped here.
#define OZR_EXPORT_DENSE_HINT(name, w, I)                                                                    \
  int ozr_sparse_set_##name##_hint_##w(ozr_sparse_matrix_##w* matrix, int32_t operation,                     \
                                       ozr_sparse_descriptor descriptor, int32_t layout, I columns,          \
                                       I expected_calls) {                                                   \
    return static_cast<int>(ozr_core::set_hint<I>(matrix, ozr_core::name##_plans, operation, descriptor,     \
                                                  expected_calls, ozr_core::dense_layout{layout}, columns)); \
  }
#define OZR_EXPORT_HINTS(w, I)                                                        \
  int ozr_sparse_set_memory_hint_##w(ozr_sparse_matrix_##w* matrix, int32_t memory) { \
    return static_cast<int>(ozr_core::set_memory<I>(matrix, memory));                 \
  }                                                                                   \
  OZR_EXPORT_HINT(trsv, w, I)                                                         \
  OZR_EXPORT_HINT(mv, w, I)                                                           \
  OZR_EXPORT_HINT(dotmv, w, I)                                                        \
  OZR_EXPORT_HINT(symgs, w, I)                                                        \
  OZR_EXPORT_HINT(lu_smoother, w, I)                                                  \
  OZR_EXPORT_DENSE_HINT(trsm, w, I)                                                   \
  OZR_EXPORT_DENSE_HINT(mm, w, I)
OZR_FOR_BOTH_WIDTHS(OZR_EXPORT_HINTS)
