// Which rows of a matrix can be worked on at the same time.
#pragma once

#include "common/sparse/kernel_records.h"
#include "common/work_time.h"
#include "src/sparse/storage.h"

namespace ozr::sparse {

// What threads have to save in a sweep to make up for their start, in rows with some three entries. Fewer rows are for
// one thread. Threads that wait for each other need twice as much as others.
inline constexpr std::int64_t least_saved_rows = std::int64_t(2 * least_shared / lines_time(1, 3));

// A schedule, still without slices, that keeps the order of any two rows that an entry connects: it serves
// the entries and their mirror images, on both sides of the diagonal. Rows are sorted, and there is one at
// least; columns without a row are ignored. The schedule depends on the entries alone, not on the machine or
// the budget. To give the rows other numbers takes longer, and is left out unless it may be done.
template <class I>
status make_schedule(const triangle_pattern<I>& entries, std::int64_t rows, bool may_renumber,
                     record_owner<solve_schedule<I>>& result);

}  // namespace ozr::sparse
