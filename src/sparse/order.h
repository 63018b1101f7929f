// Ascending indices within every line.
#pragma once

#include "common/sparse/row_view.h"

namespace ozr::sparse {

// Sorts the lines of a CSR, CSC or BSR storage in place, with both value arrays.
template <class I>
void order_rows(storage_format format, element_code elements, storage<I>& matrix);

// Whether no index in any line is smaller than the one before.
template <class I>
bool is_sorted(const row_view<I>& lines);

// Makes sure that the lines of the handle's own storage are sorted. Arrays that the caller lent are never
// reordered: the storage then gets its own. COO handles are left alone. After a failure nothing has changed.
template <class I>
status ensure_sorted(handle<I>& matrix);

}  // namespace ozr::sparse
