// The CSR arrays of a matrix, its transpose or its conjugate transpose. CSR and CSC handles show arrays of
// their own, which they make on the first call and keep; of BSR and COO matrices the caller gets new arrays.
#include "src/sparse/export.h"

#include "common/element.h"
#include "ozr/sparse.h"
#include "src/runtime/transposition.h"
#include "src/sparse/convert.h"
#include "src/sparse/storage.h"
#include "src/sparse/transpose.h"
#include "src/sparse/values.h"

namespace ozr::sparse {
namespace {

// Carries the result from either builder to export_csr. The pointers are plain: with is_view set
// they belong to the handle, otherwise build_arrays has released them for the caller to own.
template <class I, class T>
struct csr_arrays {
  std::int64_t rows = 0, columns = 0;
  I* row_start = nullptr;
  I* col_index = nullptr;
  T* values = nullptr;
  bool is_view = false;
};

// Any operation but the plain one transposes; for real elements conjugation means nothing.
template <class T>
operation as_export(operation op) {
  // Unknown numbers become a transposition too, not an error. Because real elements never keep
  // conj_transposed, view_arrays asks for conjugated values of complex matrices only.
  if (op == operation::plain) return op;
  return is_complex<T> && op == operation::conj_transposed ? op : operation::transposed;
}

// A CSC storage holds the CSR arrays of the transposed matrix.
template <class I, class T>
status view_arrays(handle<I>& matrix, operation op, csr_arrays<I, T>& result) {
  // The result has no place for separate row ends, so each row has to end where the next one
  // starts before the arrays can be shown.
  if (!matrix.storage->three_array) {
    const status compacted = rearrange_lent_arrays(matrix);
    if (compacted != status::success) return compacted;
  }
  const bool by_rows = matrix.format == storage_format::csr;
  const bool plain = op == operation::plain, conjugated = op == operation::conj_transposed;
  storage<I>* shown = matrix.storage;
  status made = status::success;
  read_values_anew(matrix);
  // Own lines serve where the operation and the format agree: plain with CSR, transposed with CSC.
  // In the two other cases the transposed storage is shown.
  if (plain != by_rows) {
    // For plain CSC the operation itself would ask for no transposition, so it is replaced by one
    // that leaves the values unconjugated.
    made = ensure_transposed(matrix, plain ? operation::transposed : op);
    shown = matrix.transposed_storage;
  } else if (conjugated) {
    made = ensure_conjugated<T>(matrix);
  }
  if (made != status::success) return made;
  // Sizes come from the handle's own storage whichever one is shown: its rows and columns are
  // those of the matrix, for CSC too.
  result.rows = plain ? matrix.storage->rows : matrix.storage->columns;
  result.columns = plain ? matrix.storage->columns : matrix.storage->rows;
  result.row_start = shown->row_start;
  result.col_index = shown->col_index;
  result.values = static_cast<T*>(conjugated ? shown->conj_values : shown->values);
  result.is_view = true;
  return status::success;
}

// Every element of every block, also the zeros.
template <class I, class T>
status expand_blocks(const handle<I>& matrix, line_arrays<I, T>& result) {
  const row_view<I> rows(matrix);
  const T* const values = static_cast<const T*>(matrix.storage->values);
  const std::int64_t n = rows.block_size, entries = rows.total() * rows.entry_size;
  // Checked before anything is allocated, since the counts are stored as I. With 32 bits,
  // 1,500,000,000 lines of blocks of size 2 would give 3,000,000,000 rows and are refused.
  if (!fits<I>(entries) || !fits<I>(rows.lines * n) || !fits<I>(rows.width * n)) return status::invalid;
  if (!result.allocate(rows.lines * n, entries, 1, values != nullptr)) return status::no_memory;
  const block_steps steps(n, matrix.storage->block_layout != 0);
  std::int64_t to = 0;
  I* row_start = result.row_start.data();
  *row_start++ = static_cast<I>(rows.base);
  // Elements arrive one matrix row after another, and the second function closes each row. Two
  // blocks of size 2 in a single line with base 1 give the row starts 1, 5, 9.
  cut_blocks(
      rows, n,
      [&](std::int64_t p, std::int64_t r, std::int64_t c, std::int64_t column) {
        result.col_index[to] = static_cast<I>(column + rows.base);
        // Block p starts at p times the entry size, and the layout decides the rest. In block 3 of
        // size 2, element (1, 0) is value 14 if blocks are stored by rows and 13 if by columns.
        if (values) result.values[to] = values[p * rows.entry_size + steps.at(r, c)];
        ++to;
      },
      [&] { *row_start++ = static_cast<I>(to + rows.base); });
  return status::success;
}

// The locals keep the new arrays until everything has succeeded, so a failure hands nothing to the
// caller.
template <class I, class T>
status build_arrays(const handle<I>& matrix, operation op, csr_arrays<I, T>& result) {
  line_arrays<I, T> arrays;
  status made;
  if (matrix.format == storage_format::coo) {
    // A copy of the record: swapping its index arrays transposes the list without touching the
    // handle.
    auto list = *reinterpret_cast<const coo_storage<I>*>(matrix.storage);
    if (op != operation::plain) {
      std::swap(list.rows, list.columns);
      std::swap(list.row_index, list.col_index);
    }
    result.rows = list.rows;
    result.columns = list.columns;
    made = coo_to_csr(list, arrays);
    // Conjugates the new values in place; the handle's own stay as they are.
    if (made == status::success && op == operation::conj_transposed && arrays.values)
      std::transform(arrays.values.begin(), arrays.values.end(), arrays.values.begin(), conjugate<T>);
  } else {
    // Widened before multiplying, so that the product can't overflow I.
    result.rows = std::int64_t{matrix.storage->rows} * matrix.storage->block_size;
    result.columns = std::int64_t{matrix.storage->columns} * matrix.storage->block_size;
    made = expand_blocks(matrix, arrays);
  }
  if (made != status::success) return made;
  if (op != operation::plain && matrix.format != storage_format::coo) {
    // No entries precede the first row, so its start is the index base.
    const row_view<I> rows(result.rows, result.columns, arrays.row_start[0], arrays.row_start.data(),
                           arrays.col_index.data());
    line_arrays<I, T> transposed;
    made = transpose_arrays(rows, arrays.values.data(), op == operation::conj_transposed,
                            repeated_entries::reversed, budgeted_threads, transposed);
    if (made != status::success) return made;
    arrays = std::move(transposed);
    std::swap(result.rows, result.columns);
  }
  result.row_start = arrays.row_start.release_to_owner();
  result.col_index = arrays.col_index.release_to_owner();
  result.values = arrays.values.release_to_owner();
  return status::success;
}

}  // namespace

template <class T, class I>
status export_csr(handle<I>* matrix, operation op, I* rows, I* columns, I** row_start, I** col_index,
                  T** values, I* is_view) {
  if (!matrix || !rows || !columns || !row_start || !col_index || !values || !is_view)
    return status::null_argument;
  *row_start = *col_index = nullptr;
  *values = nullptr;
  *is_view = 0;
  // The values are cast to T without a further check, so the element type has to match here.
  if (matrix->elements != code_of<T>) return status::invalid;
  if (!matrix->storage) return status::failed;
  op = as_export<T>(op);
  csr_arrays<I, T> result;
  // Stays the answer for a format that the switch doesn't list.
  status made = status::unsupported;
  switch (matrix->format) {
    case storage_format::csr:
    case storage_format::csc:
      made = view_arrays(*matrix, op, result);
      break;
    case storage_format::coo:
    case storage_format::bsr:
      made = build_arrays(*matrix, op, result);
      break;
  }
  // Both array pointers and values are still null here, while rows and columns keep what the
  // caller had in them.
  if (made != status::success) return made;
  *rows = static_cast<I>(result.rows);
  *columns = static_cast<I>(result.columns);
  *row_start = result.row_start;
  *col_index = result.col_index;
  *values = result.values;
  *is_view = result.is_view;
  return status::success;
}

// The header only declares the template, so other sources link to these instances.
#define OZR_INSTANTIATE(p, T, w, I) \
  template status export_csr(handle<I>*, operation, I*, I*, I**, I**, T**, I*);
OZR_FOR_ALL_SPARSE(OZR_INSTANTIATE)

}  // namespace ozr::sparse

#define OZR_EXPORT(p, T, w, I)                                                                             \
  int ozr_sparse_##p##_export_csr_data_##w(ozr_sparse_matrix_##w* matrix, int32_t op, I* rows, I* columns, \
                                           I** row_start, I** col_index, T** values, I* is_view) {         \
    return static_cast<int>(ozr::sparse::export_csr<T, I>(matrix, ozr::operation{op}, rows, columns,       \
                                                          row_start, col_index, values, is_view));         \
  }
OZR_FOR_ALL_SPARSE(OZR_EXPORT)
