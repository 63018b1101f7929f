// Which rows of a triangular matrix can be worked on at the same time.
#pragma once

#include "src/sparse/kernel_records.h"
#include "src/sparse/storage.h"

namespace ozr::sparse {

// The schedule of a square triangle, which serves the transposed one as well. Columns without a row are
// ignored. The work space holds an element of this size for each row. Null when the rows have to wait for
// each other too often.
template <class I>
status make_schedule(const triangle_pattern<I>& triangle, bool is_lower, std::int64_t rows,
                     std::int64_t element_size, record_owner<solve_schedule<I>>& result);

}  // namespace ozr::sparse
