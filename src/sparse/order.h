// Ascending indices within every line.
#pragma once

#include "common/sparse/row_view.h"

namespace ozr::sparse {

// The strictest order that the indices of all lines keep.
template <class I>
column_order order_of(const row_view<I>& lines);

// Whether no line of a storage names an index behind a greater one. The storage remembers that they don't.
template <class I>
bool find_order(storage_format format, storage<I>& of);

// Makes sure that the lines of the handle's own storage are sorted. Arrays that the caller lent are never
// reordered: the storage then gets its own. COO handles are left alone. After a failure nothing has changed.
template <class I>
status ensure_sorted(handle<I>& matrix);

}  // namespace ozr::sparse
