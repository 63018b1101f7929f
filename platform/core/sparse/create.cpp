// Handles over arrays that a caller lends. Whatever the layer relies on later is checked here: sizes, the
// order of positions, and that every index lies inside the matrix.
#include <limits>

#include "platform/core/sparse/handle.h"

namespace ozr_core {

// The classes by which analyses choose their data layout.
int32_t processor_class() {
  switch (ozr_serv_cpu_detect()) {
    case 4:
      return 1;
    case 5:
      return 2;
    case 6:
      return 4;
    case 7:
    case 9:
      return 3;
    default:
      return 0;
  }
}

namespace {

template <class I>
bool all_inside(const I* index, int64_t count, int32_t base, I size) {
  for (int64_t i = 0; i < count; ++i) {
    if (index[i] < base || index[i] - base >= size) return false;
  }
  return true;
}

// Checks the lines and counts their entries.
template <class I>
status check_lines(storage<I>& matrix, I lines, I width) {
  if (lines == 0) return status::success;
  if (!matrix.row_start || !matrix.row_end) return status::null_argument;
  const auto base = static_cast<int32_t>(matrix.index_base);
  int64_t entries = 0;
  for (I line = 0; line < lines; ++line) {
    const int64_t begin = matrix.row_start[line], length = matrix.row_end[line] - begin;
    if (begin < base || length < 0) return status::invalid;
    if (length > 0 && !matrix.col_index) return status::null_argument;
    if (!all_inside(matrix.col_index + begin - base, length, base, width)) return status::invalid;
    entries += length;
  }
  if (entries >= std::numeric_limits<I>::max()) return status::invalid;
  matrix.nnz = static_cast<I>(entries);
  return status::success;
}

bool valid_base(int32_t base) { return base == 0 || base == 1; }

template <class T, class I, class Handle>
status create(storage_format format, Handle** result, int32_t base, I rows, I columns, I* start, I* end,
              I* index, T* values, int32_t layout = OZR_SPARSE_ROW_MAJOR, I block_size = 1) {
  if (!result) return status::null_argument;
  const bool known_layout = layout == OZR_SPARSE_ROW_MAJOR || layout == OZR_SPARSE_COLUMN_MAJOR;
  if (!valid_base(base) || !known_layout || rows < 0 || columns < 0 || block_size < 1) return status::invalid;
  storage<I> matrix{};
  matrix.rows = rows;
  matrix.columns = columns;
  matrix.index_base = base;
  matrix.block_size = block_size;
  matrix.three_array = start && end == start + 1;
  matrix.row_start = start;
  matrix.row_end = end;
  matrix.col_index = index;
  matrix.values = values;
  if (format == storage_format::bsr) {
    matrix.block_layout = layout == OZR_SPARSE_COLUMN_MAJOR;
    matrix.layout_code = matrix.block_layout ^ base;
  }
  const bool by_columns = format == storage_format::csc;
  const status checked = check_lines(matrix, by_columns ? columns : rows, by_columns ? rows : columns);
  if (checked != status::success) return checked;
  const status made = make_handle<I>(code_of<T>, format, matrix, result);
  if (made == status::success) (*result)->layout_code = matrix.layout_code;
  return made;
}

template <class T, class I, class Handle>
status create_coo(Handle** result, int32_t base, I rows, I columns, I entries, I* row_index, I* col_index,
                  T* values) {
  if (!result || (entries > 0 && (!row_index || !col_index))) return status::null_argument;
  if (!valid_base(base) || rows < 0 || columns < 0 || entries < 0) return status::invalid;
  if (!all_inside(row_index, entries, base, rows) || !all_inside(col_index, entries, base, columns)) {
    return status::invalid;
  }
  const coo_storage<I> matrix = {rows, columns, entries, base, 0, row_index, col_index, values};
  return make_handle<I>(code_of<T>, storage_format::coo, matrix, result);
}

}  // namespace
}  // namespace ozr_core

#define OZR_EXPORT_CREATE(p, T, w, I)                                                                       \
  int ozr_sparse_##p##_create_csr_##w(ozr_sparse_matrix_##w** result, int32_t base, I rows, I columns,      \
                                      I* row_start, I* row_end, I* col_index, T* values) {                  \
    return static_cast<int>(ozr_core::create(ozr_core::storage_format::csr, result, base, rows, columns,    \
                                             row_start, row_end, col_index, values));                       \
  }                                                                                                         \
  int ozr_sparse_##p##_create_csc_##w(ozr_sparse_matrix_##w** result, int32_t base, I rows, I columns,      \
                                      I* column_start, I* column_end, I* row_index, T* values) {            \
    return static_cast<int>(ozr_core::create(ozr_core::storage_format::csc, result, base, rows, columns,    \
                                             column_start, column_end, row_index, values));                 \
  }                                                                                                         \
  int ozr_sparse_##p##_create_coo_##w(ozr_sparse_matrix_##w** result, int32_t base, I rows, I columns,      \
                                      I entries, I* row_index, I* col_index, T* values) {                   \
    return static_cast<int>(                                                                                \
        ozr_core::create_coo(result, base, rows, columns, entries, row_index, col_index, values));          \
  }                                                                                                         \
  int ozr_sparse_##p##_create_bsr_##w(ozr_sparse_matrix_##w** result, int32_t base, int32_t layout, I rows, \
                                      I columns, I block_size, I* row_start, I* row_end, I* col_index,      \
                                      T* values) {                                                          \
    return static_cast<int>(ozr_core::create(ozr_core::storage_format::bsr, result, base, rows, columns,    \
                                             row_start, row_end, col_index, values, layout, block_size));   \
  }
OZR_FOR_ALL_SPARSE(OZR_EXPORT_CREATE)
