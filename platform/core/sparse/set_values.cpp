// Changes stored elements in place, all of them or none. Entries of one element are added up wherever the
// matrix is used: the first takes the value, the others become 0.
#include <algorithm>
#include <span>
#include <utility>

#include "common/workspace.h"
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

template <class T, class I>
status set_in_lines(const handle<I>& matrix, I count, const I* rows, const I* columns, const T* values) {
  for (I i = 0; i < count; ++i) {
    bool found = false;
    visit_element<T>(matrix, rows[i], columns[i], [&](T&) { found = true; });
    if (!found) return status::invalid;
  }
  for (I i = 0; i < count; ++i) {
    T value = values[i];
    visit_element<T>(matrix, rows[i], columns[i], [&](T& entry) { entry = std::exchange(value, T{}); });
  }
  return status::success;
}

// Nothing tells where a list has an element. So the named ones are sorted, and each entry looks for itself.
template <class T, class I>
status set_in_list(const coo_storage<I>& list, I count, const I* rows, const I* columns, const T* values) {
  T* const stored = static_cast<T*>(list.values);
  if (count == list.nnz && std::equal(rows, rows + count, list.row_index) &&
      std::equal(columns, columns + count, list.col_index)) {
    std::copy_n(values, count, stored);  // named exactly as they are stored
    return status::success;
  }
  if (count == 0) return status::success;

  struct change {
    std::pair<I, I> element;
    I number;  // in the call
    bool is_pending;
  };
  const ozr::workspace<change> all(count);
  if (!all) return status::no_memory;
  for (I i = 0; i < count; ++i) all[i] = {{rows[i], columns[i]}, i, false};
  // Of an element that is named again, the last value counts.
  std::ranges::sort(all, {}, [](const change& one) { return std::pair(one.element, -one.number); });
  const std::span changes(all.begin(), std::ranges::unique(all, {}, &change::element).begin());
  const auto visit_named = [&](const auto& visit) {
    for (I p = 0; p < list.nnz; ++p) {
      const std::pair element(list.row_index[p], list.col_index[p]);
      const auto found = std::ranges::lower_bound(changes, element, {}, &change::element);
      if (found != changes.end() && found->element == element) visit(*found, stored[p]);
    }
  };
  visit_named([](change& one, T&) { one.is_pending = true; });
  if (!std::ranges::all_of(changes, &change::is_pending)) return status::invalid;
  visit_named([&](change& one, T& entry) {
    entry = std::exchange(one.is_pending, false) ? values[one.number] : T{};
  });
  return status::success;
}

template <class T, class I>
status set_values(handle<I>* matrix, I count, const I* rows, const I* columns, const T* values) {
  if (!matrix || (count > 0 && (!rows || !columns || !values))) return status::null_argument;
  if (count < 0 || matrix->elements != code_of<T>) return status::invalid;
  if (!matrix->storage || !stored_values(*matrix)) return status::failed;
  const status done = matrix->format == storage_format::coo
                          ? set_in_list(*reinterpret_cast<const coo_storage<I>*>(matrix->storage), count,
                                        rows, columns, values)
                          : set_in_lines(*matrix, count, rows, columns, values);
  if (done == status::success) drop_snapshots(*matrix);
  return done;
}

}  // namespace
}  // namespace ozr_core

#define OZR_EXPORT_SET_VALUES(p, T, w, I)                                                      \
  int ozr_sparse_##p##_set_values_##w(ozr_sparse_matrix_##w* matrix, I count, const I* rows,   \
                                      const I* columns, const T* values) {                     \
    return static_cast<int>(ozr_core::set_values<T, I>(matrix, count, rows, columns, values)); \
  }
OZR_FOR_ALL_SPARSE(OZR_EXPORT_SET_VALUES)
