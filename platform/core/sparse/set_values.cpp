// Changes stored elements in place, all of them or none.
#include <algorithm>
#include <utility>

#include "platform/core/sparse/handle.h"

namespace ozr_core {
namespace {

template <class I>
void* stored_values(const handle<I>& matrix) {
  if (matrix.format != storage_format::coo) return matrix.storage->values;
  return reinterpret_cast<const coo_storage<I>*>(matrix.storage)->values;
}

// Calls visit(element) for every entry that holds the element (row, column), both counted from the handle's
// base.
template <class T, class I, class Visit>
void visit_element(const handle<I>& matrix, I row, I column, const Visit& visit) {
  if (matrix.format == storage_format::coo) {
    const auto& coo = *reinterpret_cast<const coo_storage<I>*>(matrix.storage);
    for (I p = 0; p < coo.nnz; ++p) {
      if (coo.row_index[p] == row && coo.col_index[p] == column) visit(static_cast<T*>(coo.values)[p]);
    }
    return;
  }
  const storage<I>& own = *matrix.storage;
  const int64_t base = own.index_base;
  int64_t line = row - base, index = column - base, place = 0, entry_size = 1, lines = own.rows;
  if (matrix.format == storage_format::csc) {
    std::swap(line, index);
    lines = own.columns;
  } else if (matrix.format == storage_format::bsr) {
    const int64_t n = own.block_size;
    entry_size = n * n;
    place = own.block_layout ? index % n * n + line % n : line % n * n + index % n;
    line /= n;
    index /= n;
  }
  if (line < 0 || line >= lines || row < base || column < base) return;
  for (int64_t p = own.row_start[line] - base; p < own.row_end[line] - base; ++p) {
    if (own.col_index[p] - base == index) visit(static_cast<T*>(own.values)[p * entry_size + place]);
  }
}

// Whether a caller names the entries of a COO matrix exactly as they are stored: no need to look for them.
template <class I>
bool names_all_entries(const handle<I>& matrix, I count, const I* rows, const I* columns) {
  if (matrix.format != storage_format::coo) return false;
  const auto& coo = *reinterpret_cast<const coo_storage<I>*>(matrix.storage);
  return count == coo.nnz && std::equal(rows, rows + count, coo.row_index) &&
         std::equal(columns, columns + count, coo.col_index);
}

template <class T, class I>
status set_values(handle<I>* matrix, I count, const I* rows, const I* columns, const T* values) {
  if (!matrix || (count > 0 && (!rows || !columns || !values))) return status::null_argument;
  if (count < 0 || matrix->elements != code_of<T>) return status::invalid;
  if (!matrix->storage || !stored_values(*matrix)) return status::failed;
  if (names_all_entries(*matrix, count, rows, columns)) {
    std::copy_n(values, count, static_cast<T*>(stored_values(*matrix)));
  } else {
    for (I i = 0; i < count; ++i) {
      bool found = false;
      visit_element<T>(*matrix, rows[i], columns[i], [&](T&) { found = true; });
      if (!found) return status::invalid;
    }
    for (I i = 0; i < count; ++i) {
      // Entries of one element are added up wherever the matrix is used: the first takes the value, the
      // others become 0.
      T value = values[i];
      visit_element<T>(*matrix, rows[i], columns[i], [&](T& entry) { entry = std::exchange(value, T{}); });
    }
  }
  drop_snapshots(*matrix);
  return status::success;
}

}  // namespace
}  // namespace ozr_core

#define OZR_EXPORT_SET_VALUES(p, T, w, I)                                                      \
  int ozr_sparse_##p##_set_values_##w(ozr_sparse_matrix_##w* matrix, I count, const I* rows,   \
                                      const I* columns, const T* values) {                     \
    return static_cast<int>(ozr_core::set_values<T, I>(matrix, count, rows, columns, values)); \
  }
OZR_FOR_ALL_SPARSE(OZR_EXPORT_SET_VALUES)
