// Front doors behind which the threaded layer does the work. It is asked for its analyses and its export by
// name, on the caller's thread and outside of any region. Without a layer there is nothing to prepare, and no
// way to convert.
#include <algorithm>
#include <cstdio>

#include "platform/core/core.h"
#include "platform/core/sparse/handle.h"

namespace ozr_core {
namespace {

using ozr::operation;

template <class I>
constexpr const char* width = sizeof(I) == 8 ? "i8" : "i4";

constexpr const char* routine_names[] = {"trsv", "trsm",  "mv",         "dotmv",
                                         "mm",   "symgs", "lu_smoother"};  // by plan_list

template <class I>
bool reads_transposed(plan_list list, const plan_node<I>& node) {
  if (node.op == operation::plain) return false;
  if (list == mm_plans) return node.how.type == matrix_type::general;
  return (list == mv_plans || list == dotmv_plans) && node.how.type != matrix_type::symmetric;
}

template <class I>
status optimize(handle<I>* matrix) {
  if (!matrix) return status::null_argument;
  const bool has_blocks = matrix->format == storage_format::bsr;
  if (!has_blocks && matrix->format != storage_format::csr) return status::success;
  const auto transpose =
      layer_function<int (*)(handle<I>*, operation)>("ozr_sparse_transposeMatrix_%s", width<I>);
  status first_failure = status::success;
  for (int list = 0; list < plan_list_count; ++list) {
    const auto analyse = layer_function<int (*)(handle<I>*, plan_node<I>*)>(
        "ozr_sparse_optimize_%s_%s_%s", has_blocks ? "bsr" : "csr", routine_names[list], width<I>);
    if (!analyse) continue;
    for (plan_node<I>* node = matrix->plans[list]; node; node = node->next) {
      int done = OZR_SPARSE_SUCCESS;
      if (transpose && reads_transposed(plan_list{list}, *node)) done = transpose(matrix, node->op);
      if (done == OZR_SPARSE_SUCCESS) done = analyse(matrix, node);
      // A call that can't be prepared takes the ordinary way.
      if (first_failure == status::success && status{done} != status::unsupported)
        first_failure = status{done};
    }
  }
  return first_failure;
}

template <class T>
T* copy_of(const T* from, int64_t count) {
  T* const copy = static_cast<T*>(ozr_serv_malloc(count * sizeof(T), 0));
  if (copy) std::copy_n(from, count, copy);
  return copy;
}

template <class I, class Handle>
status convert_csr(Handle* matrix, int32_t operation_code, Handle** result) {
  if (!matrix || !result) return status::null_argument;
  constexpr char letters[] = "dszc";  // by element_code
  constexpr int64_t sizes[] = {8, 4, 16, 8};
  const int code = static_cast<int>(matrix->elements);
  if (code < 0 || code > 3) return status::unsupported;
  using export_function = int (*)(handle<I>*, int32_t, I*, I*, I**, I**, char**, I*);
  const auto export_csr =
      layer_function<export_function>("ozr_sparse_%c_export_csr_data_%s", letters[code], width<I>);
  if (!export_csr) return status::unsupported;

  storage<I> made{};
  char* values = nullptr;
  I is_view = 0;
  const int exported = export_csr(matrix, operation_code, &made.rows, &made.columns, &made.row_start,
                                  &made.col_index, &values, &is_view);
  if (exported != OZR_SPARSE_SUCCESS) return status{exported};
  const int64_t entries = made.row_start[made.rows] - matrix->index_base;
  const bool has_values = values != nullptr;
  if (is_view) {
    made.row_start = copy_of(made.row_start, int64_t{made.rows} + 1);
    made.col_index = copy_of(made.col_index, entries);
    if (has_values) values = copy_of(values, entries * sizes[code]);
  }
  made.row_end = made.row_start + 1;
  made.values = values;
  made.nnz = static_cast<I>(entries);
  made.index_base = matrix->index_base;
  made.block_size = made.owns_arrays = made.three_array = 1;
  const bool complete = made.row_start && made.col_index && (values || !has_values);
  const status done =
      complete ? make_handle<I>(matrix->elements, storage_format::csr, made, result) : status::no_memory;
  if (done != status::success) {
    ozr_serv_free(made.row_start);
    ozr_serv_free(made.col_index);
    ozr_serv_free(values);
  }
  return done;
}

}  // namespace
}  // namespace ozr_core

#define OZR_EXPORT(w, I)                                                           \
  int ozr_sparse_optimize_##w(ozr_sparse_matrix_##w* matrix) {                     \
    return static_cast<int>(ozr_core::optimize<I>(matrix));                        \
  }                                                                                \
  int ozr_sparse_convert_csr_##w(ozr_sparse_matrix_##w* matrix, int32_t operation, \
                                 ozr_sparse_matrix_##w** result) {                 \
    return static_cast<int>(ozr_core::convert_csr<I>(matrix, operation, result));  \
  }
OZR_FOR_BOTH_WIDTHS(OZR_EXPORT)
