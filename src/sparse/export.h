// The CSR arrays of a matrix under an operation.
#pragma once

#include "common/sparse/records.h"

namespace ozr::sparse {

// A view of the handle's own arrays, or new ones that are the caller's.
template <class T, class I>
status export_csr(handle<I>* matrix, operation op, I* rows, I* columns, I** row_start, I** col_index,
                  T** values, I* is_view);

}  // namespace ozr::sparse
