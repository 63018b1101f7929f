// Splits a BSR matrix for the LU smoother: what lies below the diagonal blocks, and what lies above them.
#include "platform/os/output.h"
#include "src/sparse/optimize/entry_points.h"
#include "src/sparse/optimize/strict_triangle.h"

namespace ozr::sparse {
namespace {

template <class T, class I>
status split(storage<I>& own) {
  const operand<T, I> a(storage_format::bsr, own);
  if (!a.values) return status::failed;
  record_owner<lu_smoother<I>> made = new_record<lu_smoother<I>>();
  if (!made || !ensure_analysis_block(own)) return status::no_memory;
  line_arrays<I, T> lower, upper;
  status done = copy_strict_triangle(a, true, lower);
  if (done == status::success) done = copy_strict_triangle(a, false, upper);
  if (done != status::success) return done;
  made->block_rows = own.rows;
  made->block_columns = own.columns;
  made->block_size = own.block_size;
  made->lower_values = lower.values.release_to_owner();
  made->lower_row_start = lower.row_start.release_to_owner();
  made->lower_columns = lower.col_index.release_to_owner();
  made->upper_values = upper.values.release_to_owner();
  made->upper_row_start = upper.row_start.release_to_owner();
  made->upper_columns = upper.col_index.release_to_owner();
  release(std::exchange(own.analysis->smoother, made.release()));
  return status::success;
}

template <class I>
status analyse(handle<I>* matrix, const plan_node<I>* plan) {
  if (!matrix || !plan) return status::null_argument;
  if (plan->op != operation::plain || plan->how.type != matrix_type::general ||
      matrix->format != storage_format::bsr) {
    return status::unsupported;
  }
  if (!matrix->storage) return status::failed;
  os::flush_standard_output();
  return with_value_type(matrix->elements, status::unsupported,
                         [&]<class T>() { return split<T>(*matrix->storage); });
}

}  // namespace
}  // namespace ozr::sparse

#define OZR_EXPORT(w, I)                                                         \
  int ozr_sparse_optimize_bsr_lu_smoother_##w(ozr::sparse::handle<I>* matrix,    \
                                              ozr::sparse::plan_node<I>* plan) { \
    return static_cast<int>(ozr::sparse::analyse(matrix, plan));                 \
  }
OZR_FOR_BOTH_WIDTHS(OZR_EXPORT)
