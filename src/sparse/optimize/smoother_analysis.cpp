// Splits a BSR matrix for the LU smoother: what lies below the diagonal blocks, and what lies above them. The
// copies are made aside: after a failure those of an earlier analysis still serve.
#include "src/sparse/call.h"
#include "src/sparse/optimize/entry_points.h"
#include "src/sparse/solves.h"
#include "src/sparse/two_pass.h"

namespace ozr::sparse {
namespace {

// Copies what lies below or above the diagonal in the square part of a matrix. Rows keep their order; indices
// count from 0.
template <class T, class I>
status copy_strict_triangle(const operand<T, I>& a, bool lower, line_arrays<I, T>& copy) {
  const std::int64_t size = a.entry_size;
  return run_two_pass(decode_stage(OZR_SPARSE_WHOLE, false), result_parts(a.lines), a.lines, 0, size, copy,
                      [&](std::int64_t, const range& own, const sparse_result<T, I>& to) {
                        const bool counts = to.pass == result_pass::count;
                        for (std::int64_t row = own.begin; row < own.end; ++row) {
                          I next = counts ? 0 : to.row_start[row];
                          for (std::int64_t p = a.begin(row), end = a.end(row); p < end; ++p) {
                            const std::int64_t column = a.column(p);
                            if (lower ? column >= row : column <= row || column >= a.lines) continue;
                            if (!counts) {
                              to.col_index[next] = static_cast<I>(column);
                              for (std::int64_t i = 0; i < size; ++i)
                                to.values[next * size + i] = a.values[p * size + i];
                            }
                            ++next;
                          }
                          if (counts) to.row_start[row + 1] = next;
                        }
                      });
}

template <class T, class I>
void take_triangles(const handle<I>& matrix, smoother_solve<T, I>& solve) {
  const lu_smoother<I>& kept = *matrix.storage->analysis->smoother;
  const auto triangle = [&](const void* values, const I* columns, const I* row_start) {
    return operand<T, I>(kept.block_rows, kept.block_columns, 0, static_cast<const T*>(values), columns,
                         row_start, row_start + 1, kept.block_size);
  };
  solve.lower = triangle(kept.lower_values, kept.lower_columns, kept.lower_row_start);
  solve.upper = triangle(kept.upper_values, kept.upper_columns, kept.upper_row_start);
}

template <class T, class I>
status split(storage<I>& own, plan_node<I>& plan) {
  const operand<T, I> a(storage_format::bsr, own);
  if (!a.values) return status::failed;
  record_owner<lu_smoother<I>> made = new_record<lu_smoother<I>>();
  if (!made || !ensure_analysis_block(own)) return status::no_memory;
  line_arrays<I, T> lower, upper;
  if (copy_strict_triangle(a, true, lower) != status::success ||
      copy_strict_triangle(a, false, upper) != status::success) {
    return status::failed;
  }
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
  set_function(plan, take_triangles<T, I>);
  return status::success;
}

template <class I>
status analyse(handle<I>* matrix, plan_node<I>* plan) {
  if (!matrix || !plan) return status::null_argument;
  if (plan->op != operation::plain || plan->how.type != matrix_type::general ||
      matrix->format != storage_format::bsr) {
    return status::unsupported;
  }
  if (!matrix->storage) return status::failed;
  return with_value_type(matrix->elements, status::unsupported,
                         [&]<class T>() { return split<T>(*matrix->storage, *plan); });
}

}  // namespace
}  // namespace ozr::sparse

#define OZR_EXPORT(w, I)                                                         \
  int ozr_sparse_optimize_bsr_lu_smoother_##w(ozr::sparse::handle<I>* matrix,    \
                                              ozr::sparse::plan_node<I>* plan) { \
    return static_cast<int>(ozr::sparse::analyse(matrix, plan));                 \
  }
OZR_FOR_BOTH_WIDTHS(OZR_EXPORT)
