// Which rows of a triangular matrix can be worked on at the same time.
#pragma once

#include "src/sparse/kernel_records.h"
#include "src/sparse/storage.h"

namespace ozr::sparse {

// The schedule of a matrix whose two triangles mirror each other; columns without a row are ignored. The work
// space holds an element of this size for each row.
template <class I>
status make_schedule(const triangle_pattern<I>& lower, const triangle_pattern<I>& upper, std::int64_t rows,
                     std::int64_t element_size, record_owner<solve_schedule<I>>& result);

}  // namespace ozr::sparse
