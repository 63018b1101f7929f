// The optimise step over all announced calls, and handles made from others: a conversion and a product.
#include "src/sparse/optimize.h"

#include "src/sparse/export.h"
#include "src/sparse/factors.h"
#include "src/sparse/new_handle.h"
#include "src/sparse/optimize/entry_points.h"
#include "src/sparse/spmm.h"
#include "src/sparse/values.h"

namespace ozr::sparse {
namespace {

// Prepares one plan of a matrix. The int that it returns is the number of a status.
template <class I>
using analysis = int (*)(handle<I>*, plan_node<I>*);

// The analyses of a format, by plan_list. Calls without one take the ordinary way.
template <class I>
struct analyses;
// The position in an array is the plan_list value, so the order here has to follow that enum. The
// second place, for instance, is trsm, which only BSR has an analysis for. An entry left out at
// the end would compile and become null, and its calls would silently go unprepared.
#define OZR_LIST_ANALYSES(w, I)                                                             \
  template <>                                                                               \
  struct analyses<I> {                                                                      \
    static constexpr analysis<I> csr[plan_list_count] = {ozr_sparse_optimize_csr_trsv_##w,  \
                                                         nullptr,                           \
                                                         ozr_sparse_optimize_csr_mv_##w,    \
                                                         ozr_sparse_optimize_csr_dotmv_##w, \
                                                         ozr_sparse_optimize_csr_mm_##w,    \
                                                         ozr_sparse_optimize_csr_symgs_##w, \
                                                         nullptr};                          \
    static constexpr analysis<I> bsr[plan_list_count] = {                                   \
        ozr_sparse_optimize_bsr_trsv_##w,       ozr_sparse_optimize_bsr_trsm_##w,           \
        ozr_sparse_optimize_bsr_mv_##w,         nullptr,                                    \
        ozr_sparse_optimize_bsr_mm_##w,         nullptr,                                    \
        ozr_sparse_optimize_bsr_lu_smoother_##w};                                           \
  };
OZR_FOR_BOTH_WIDTHS(OZR_LIST_ANALYSES)

}  // namespace

// Runs the analysis that belongs to each announced call. The plans are not marked as done: a
// second call hands all of them to their analyses again.
template <class I>
status optimize(handle<I>* matrix) {
  if (!matrix) return status::null_argument;
  // This comes before the look at the format, so it also happens for matrices that have no
  // analyses, and the analyses find the handle as this step leaves it.
  renew_values(*matrix);
  const bool has_blocks = matrix->format == storage_format::bsr;
  // Nothing can be prepared for other formats, which is no failure: their products do without
  // plans.
  if (!has_blocks && matrix->format != storage_format::csr) return status::success;
  status first_failure = status::success;
  for (int list = 0; list < plan_list_count; ++list) {
    const analysis<I> analyse = has_blocks ? analyses<I>::bsr[list] : analyses<I>::csr[list];
    if (!analyse) continue;
    for (plan_node<I>* node = matrix->plans[list]; node; node = node->next) {
      const status done{analyse(matrix, node)};
      // A call that can't be prepared takes the ordinary way, and one whose copy can't be made has its rows.
      const bool is_served = done == status::unsupported || (done == status::failed && node->callback);
      // Only the first failure is kept, and the loop goes on after it, so one plan that fails
      // doesn't keep later ones from being prepared. If three plans answer unsupported, no_memory
      // and failed without a callback, the result is no_memory, and all three have been tried.
      if (first_failure == status::success && !is_served) first_failure = done;
    }
  }
  return first_failure;
}
template status optimize(handle<std::int64_t>*);
template status optimize(handle<std::int32_t>*);

namespace {

// Makes a new CSR handle of op(A) with the index base of the source. The export does the
// conversion; what is left is to see that the new handle owns its arrays.
template <class T, class I, class Handle>
status convert_csr(Handle& matrix, operation op, Handle** result) {
  // The sizes are filled in by the export. The flag for sorted rows stays false, so the result
  // promises no order within a row.
  result_form<I> form{.format = storage_format::csr, .base = matrix.index_base};
  I *row_start = nullptr, *col_index = nullptr, is_view = 0;
  T* values = nullptr;
  const status exported =
      export_csr<T, I>(&matrix, op, &form.rows, &form.columns, &row_start, &col_index, &values, &is_view);
  if (exported != status::success) return exported;
  line_arrays<I, T> arrays;
  // A view points to arrays that belong to something else. The new handle would release them a
  // second time, so it gets a copy.
  if (is_view) {
    const row_view<I> rows(form.rows, form.columns, form.base, row_start, col_index);
    if (!gather_rows<I, T>(rows, values, arrays)) return status::no_memory;
  } else {
    // These arrays were made for the caller. From here on the workspaces own them and release them
    // if make_result fails, since it then leaves them where they are.
    arrays.row_start = workspace<I>::of_owner(row_start);
    arrays.col_index = workspace<I>::of_owner(col_index);
    arrays.values = workspace<T>::of_owner(values);
  }
  return make_result(matrix, form, arrays, result);
}

// op(A) B
template <class T, class I, class Handle>
status multiply_handles(operation op, Handle& a_matrix, const Handle& b_matrix, Handle** result) {
  // After prepare the operand stands for op(A), which is why the product below is not told about
  // op and the lines of this operand are the rows of the result.
  operand<T, I> a;
  const status ready = prepare(a_matrix, op, a);
  if (ready != status::success) return ready;
  const operand<T, I> b(b_matrix.format, *b_matrix.storage);
  // The result counts from zero if either operand does: bases 0 and 1 give 0, and only 1 and 1
  // give 1. The product has to write its arrays with this same base, because make_result subtracts
  // it from the last row start to get the number of entries: 8 with base 1 means 7.
  const result_form<I> form{.format = a_matrix.format,
                            .base = static_cast<std::int32_t>(std::min(a.base, b.base)),
                            .rows = static_cast<I>(a.lines),
                            .columns = b_matrix.storage->columns,
                            .block_size = static_cast<I>(b.block_size),
                            .blocks_by_columns = a.blocks_by_columns && b.blocks_by_columns};
  I *row_start = nullptr, *col_index = nullptr;
  T* values = nullptr;
  const status formed = multiply<T, I>(decode_stage(OZR_SPARSE_WHOLE, false), a, b, result_part::all,
                                       form.base, &row_start, &col_index, &values);
  if (formed != status::success) return formed;
  // The product hands over plain pointers. They get owners at once, so that they are released if
  // no handle can be made.
  line_arrays<I, T> arrays{workspace<I>::of_owner(row_start), workspace<I>::of_owner(col_index),
                           workspace<T>::of_owner(values)};
  return make_result(a_matrix, form, arrays, result);
}

}  // namespace
}  // namespace ozr::sparse

// The last two check for null themselves, as they read the matrix before any other function could.
// Their result is written only on success. For a product the columns of op(A) have to match the
// rows of B: with A of 3 x 5, B needs 5 rows, or 3 when op transposes.
#define OZR_EXPORT(w, I)                                                                               \
  int ozr_sparse_optimize_##w(ozr_sparse_matrix_##w* matrix) {                                         \
    return static_cast<int>(ozr::sparse::optimize<I>(matrix));                                         \
  }                                                                                                    \
  int ozr_sparse_convert_csr_##w(ozr_sparse_matrix_##w* matrix, int32_t op,                            \
                                 ozr_sparse_matrix_##w** result) {                                     \
    using namespace ozr::sparse;                                                                       \
    if (!matrix || !result) return OZR_SPARSE_NULL_ARGUMENT;                                           \
    return static_cast<int>(with_value_type(matrix->elements, status::unsupported, [&]<class T>() {    \
      return convert_csr<T, I>(*matrix, ozr::operation{op}, result);                                   \
    }));                                                                                               \
  }                                                                                                    \
  int ozr_sparse_spmm_##w(int32_t operation, ozr_sparse_matrix_##w* a, const ozr_sparse_matrix_##w* b, \
                          ozr_sparse_matrix_##w** result) {                                            \
    using namespace ozr::sparse;                                                                       \
    if (!a || !b || !result) return OZR_SPARSE_NULL_ARGUMENT;                                          \
    const ozr::operation op{operation};                                                                \
    const status checked = check_pair<I>(op, *a, *b);                                                  \
    if (checked != status::success) return static_cast<int>(checked);                                  \
    if ((ozr::transposes(op) ? a->rows : a->columns) != b->rows) return OZR_SPARSE_INVALID;            \
    return static_cast<int>(with_value_type(a->elements, status::unsupported, [&]<class T>() {         \
      return multiply_handles<T, I>(op, *a, *b, result);                                               \
    }));                                                                                               \
  }
OZR_FOR_BOTH_WIDTHS(OZR_EXPORT)
