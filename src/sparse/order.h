// Ascending indices within every line.
#pragma once

#include "common/sparse/row_view.h"

namespace ozr::sparse {

// Whether no index in any line is smaller than the one before.
template <class I>
bool is_sorted(const row_view<I>& lines);

// Makes sure that the lines of the handle's own storage are sorted. Arrays that the caller lent are never
// reordered: the storage then gets its own. COO handles are left alone. After a failure nothing has changed.
template <class I>
status ensure_sorted(handle<I>& matrix);

}  // namespace ozr::sparse
