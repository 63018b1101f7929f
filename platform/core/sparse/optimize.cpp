// Front doors behind which the threaded layer does the work. It is asked for its analyses, its export and its
// product by name, on the caller's thread and outside of any region. Without a layer there is nothing to
// prepare, and no way to convert or multiply.
#include <algorithm>
#include <cstdio>

#include "common/sparse/pairs.h"
#include "platform/core/core.h"
#include "platform/core/sparse/handle.h"

namespace ozr_core {
namespace {

using ozr::operation;

// Ends the names of the layer's functions, so that each index width finds its own.
template <class I>
constexpr const char* width = sizeof(I) == 8 ? "i8" : "i4";

// The number of a list is the index here, so the order has to follow plan_list. Otherwise nodes
// would go to the analysis of another routine.
constexpr const char* routine_names[] = {"trsv", "trsm",  "mv",         "dotmv",
                                         "mm",   "symgs", "lu_smoother"};  // by plan_list

// Elements only pass through here: their letter picks the layer's function. Null for an unknown code, too.
template <class Function, class I>
Function typed_function(const handle<I>& matrix, const char* name) {
  // Code 2 picks z, for instance, so the export for four-byte indices is looked up as
  // ozr_sparse_z_export_csr_data_i4.
  constexpr char letters[] = "dszc";  // by element_code
  const int code = static_cast<int>(matrix.elements);
  if (code < 0 || code > 3) return nullptr;
  return layer_function<Function>("ozr_sparse_%c_%s_%s", letters[code], name, width<I>);
}

template <class I>
auto transposition() {
  // No element letter in this name: one function per width takes the handle, whatever its elements
  // are.
  return layer_function<int (*)(handle<I>*, operation)>("ozr_sparse_transposeMatrix_%s", width<I>);
}

// Decides whether optimize has the matrix transposed before the analysis. Solves and smoothers
// never ask for it. A transposed call on a type that is neither general nor symmetric does for mv
// and dotmv, but not for mm.
template <class I>
bool reads_transposed(plan_list list, const plan_node<I>& node) {
  if (node.op == operation::plain) return false;
  if (list == mm_plans) return node.how.type == matrix_type::general;
  return (list == mv_plans || list == dotmv_plans) && node.how.type != matrix_type::symmetric;
}

// Has every hinted call of the matrix analysed by the layer, list by list. A failure doesn't end
// the walk: the remaining nodes still get their turn, and the first failure other than unsupported
// is what the caller sees.
template <class I>
status optimize(handle<I>* matrix) {
  if (!matrix) return status::null_argument;
  const bool has_blocks = matrix->format == storage_format::bsr;
  // Other formats count as done, not as an error, even when they carry hints.
  if (!has_blocks && matrix->format != storage_format::csr) return status::success;
  const auto transpose = transposition<I>();
  status first_failure = status::success;
  for (int list = 0; list < plan_list_count; ++list) {
    const auto analyse = layer_function<int (*)(handle<I>*, plan_node<I>*)>(
        "ozr_sparse_optimize_%s_%s_%s", has_blocks ? "bsr" : "csr", routine_names[list], width<I>);
    // The layer has no such analysis for this format: the nodes of the list stay as they are.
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

// The caller owns the copy and frees it with ozr_serv_free. A refusal comes back as null, so
// several copies can be made first and checked together.
template <class T>
T* copy_of(const T* from, int64_t count) {
  T* const copy = static_cast<T*>(ozr_serv_malloc(count * sizeof(T), 0));
  if (copy) std::copy_n(from, count, copy);
  return copy;
}

// Also gets arrays that the layer has made, so those have to come from the allocator that
// ozr_serv_free belongs to.
template <class I>
void free_arrays(const storage<I>& made) {
  ozr_serv_free(made.row_start);
  ozr_serv_free(made.col_index);
  ozr_serv_free(made.values);
}

// Makes a handle that owns the three arrays of a storage. When that fails, they are freed.
template <class I, class Handle>
status make_owner(element_code elements, storage_format format, storage<I> made, Handle** result) {
  // The row ends are the row starts seen from one place further, so both share one array and only
  // row_start is ever freed. With base 1 and starts 1, 3, 6, the ends read 3, 6 and nnz is 6 - 1 =
  // 5. This relies on the first row starting at the base.
  made.row_end = made.row_start + 1;
  made.nnz = made.row_start[made.rows] - made.index_base;
  made.owns_arrays = made.three_array = 1;
  const status done = make_handle<I>(elements, format, made, result);
  if (done != status::success) free_arrays(made);
  return done;
}

// Replaces arrays that a handle has shown by copies. Its rows may start anywhere in them; those of the copies
// start at the base. False when memory is refused, and then no copy is left.
template <class I>
bool copy_window(element_code elements, storage<I>& made) {
  // Bytes per element. The code needs no check of its range here, because typed_function has
  // already refused unknown ones in convert_csr.
  constexpr int64_t sizes[] = {8, 4, 16, 8};  // by element_code
  const int64_t size = sizes[static_cast<int>(elements)];
  // With base 1 and row starts 11, 13, 16, first is 10 and there are 5 entries. Columns and values
  // are copied from position 10 on, and the starts become 1, 3, 6. Both numbers must be taken
  // before row_start is replaced below.
  const I first = made.row_start[0] - made.index_base,
          entries = made.row_start[made.rows] - made.row_start[0];
  const char* const values = static_cast<const char*>(made.values);
  // From here on the record lets go of the shown arrays one by one. By the time free_arrays may
  // run, it holds nothing but copies and nulls, so the handle's own arrays are out of its reach.
  made.row_start = copy_of(made.row_start, int64_t{made.rows} + 1);
  made.col_index = copy_of(made.col_index + first, entries);
  if (values) made.values = copy_of(values + first * size, entries * size);
  // A matrix without values is no failure: its null is kept, and only a copy that was asked for
  // and is missing counts.
  if (!made.row_start || !made.col_index || (values && !made.values)) {
    free_arrays(made);
    return false;
  }
  for (int64_t row = 0; row <= made.rows; ++row) made.row_start[row] -= first;
  return true;
}

// The layer writes op(A) as CSR into a fresh record, which then becomes a handle. It either makes
// new arrays or sets is_view and shows existing ones. Those must be copied first, since the new
// handle frees its arrays and would otherwise free what isn't its own.
template <class I, class Handle>
status convert_csr(Handle* matrix, int32_t operation_code, Handle** result) {
  if (!matrix || !result) return status::null_argument;
  using export_function = int (*)(handle<I>*, int32_t, I*, I*, I**, I**, void**, I*);
  const auto export_csr = typed_function<export_function, I>(*matrix, "export_csr_data");
  if (!export_csr) return status::unsupported;

  storage<I> made{};
  // The export reports no base, yet copy_window and make_owner both reckon with it, so it is taken
  // from the matrix.
  made.index_base = matrix->index_base;
  made.block_size = 1;
  I is_view = 0;
  const int exported = export_csr(matrix, operation_code, &made.rows, &made.columns, &made.row_start,
                                  &made.col_index, &made.values, &is_view);
  if (exported != OZR_SPARSE_SUCCESS) return status{exported};
  if (is_view && !copy_window(matrix->elements, made)) return status::no_memory;
  return make_owner(matrix->elements, storage_format::csr, made, result);
}

// op(A) B. The rows of CSR matrices are those of blocks of one element.
template <class I, class Handle>
status multiply(operation op, Handle* a_matrix, const Handle* b_matrix, Handle** result) {
  if (!a_matrix || !b_matrix || !result) return status::null_argument;
  const status checked = check_pair<I>(op, *a_matrix, *b_matrix);
  if (checked != status::success) return checked;
  const bool transposed = ozr::transposes(op);
  // The inner sizes have to meet. If A is 3 by 5, B needs 5 rows for the plain product and 3 for a
  // transposed one.
  if ((transposed ? a_matrix->rows : a_matrix->columns) != b_matrix->rows) return status::invalid;
  using product_function = int (*)(I, I, I, const void*, const I*, const I*, const I*, I, const void*,
                                   const I*, const I*, const I*, I, void**, I**, I**, int32_t, I, I, I);
  const auto product = typed_function<product_function, I>(*a_matrix, "bsr__g_n_spmm");
  const auto transpose = transposition<I>();
  // A layer without a transposition gives no product at all, not even a plain one.
  if (!product || !transpose) return status::unsupported;
  // Must come before the storages are picked: transposed_storage is read only once this has
  // succeeded.
  const int ready = transposed ? transpose(a_matrix, op) : OZR_SPARSE_SUCCESS;
  if (ready != OZR_SPARSE_SUCCESS) return status{ready};

  const element_code elements = a_matrix->elements;
  const storage_format format = a_matrix->format;
  // The transposed storage already has rows and columns exchanged, so from here on a.rows is the
  // number of rows of op(A), and the layer is always asked for a plain product of a and b.
  const storage<I>&a = transposed ? *a_matrix->transposed_storage : *a_matrix->storage,
        &b = *b_matrix->storage;
  const row_view<I> a_rows(format, a), b_rows(format, b);
  // The transposed storage alone doesn't conjugate. For real elements there is nothing to
  // conjugate, so they keep their ordinary values even under a conjugating operation.
  const bool conjugated = ozr::conjugates(op) && (elements == element_code::c || elements == element_code::z);
  storage<I> made{};
  made.rows = a.rows;
  made.columns = b.columns;
  // Operands may differ in their base. The lower one wins: 0 and 1 give 0.
  made.index_base = std::min(a.index_base, b.index_base);
  made.block_size = static_cast<I>(b_rows.block_size);
  made.block_layout = a.block_layout && b.block_layout;
  // For blocks the code is the layout flag, exclusive or the base: flag 1 gives 1 with base 0, and
  // 0 with base 1. It is set on the finished handle again below.
  if (format == storage_format::bsr) made.layout_code = made.block_layout ^ made.index_base;
  const int formed =
      product(a.rows, b.columns, a.index_base, conjugated ? a.conj_values : a.values, a.col_index,
              a.row_start, a_rows.row_end, b.index_base, b.values, b.col_index, b.row_start, b_rows.row_end,
              made.index_base, &made.values, &made.col_index, &made.row_start, OZR_SPARSE_WHOLE,
              a.block_layout, b.block_layout, made.block_size);
  if (formed != OZR_SPARSE_SUCCESS) return status{formed};
  const status done = make_owner(elements, format, made, result);
  if (done != status::success) return done;
  (*result)->layout_code = made.layout_code;
  // Settings come from A alone, those of B are not consulted.
  inherit_settings<I>(*a_matrix, **result);
  return status::success;
}

}  // namespace
}  // namespace ozr_core

// Here spmm turns its code into an operation, while convert_csr hands its own to the layer as it
// came. Only B is const in a product, since a transposed operation has the layer work on the
// handle of A.
#define OZR_EXPORT(w, I)                                                                               \
  int ozr_sparse_optimize_##w(ozr_sparse_matrix_##w* matrix) {                                         \
    return static_cast<int>(ozr_core::optimize<I>(matrix));                                            \
  }                                                                                                    \
  int ozr_sparse_convert_csr_##w(ozr_sparse_matrix_##w* matrix, int32_t operation,                     \
                                 ozr_sparse_matrix_##w** result) {                                     \
    return static_cast<int>(ozr_core::convert_csr<I>(matrix, operation, result));                      \
  }                                                                                                    \
  int ozr_sparse_spmm_##w(int32_t operation, ozr_sparse_matrix_##w* a, const ozr_sparse_matrix_##w* b, \
                          ozr_sparse_matrix_##w** result) {                                            \
    return static_cast<int>(ozr_core::multiply<I>(ozr::operation{operation}, a, b, result));           \
  }
OZR_FOR_BOTH_WIDTHS(OZR_EXPORT)
