// The parallel loop over the lines of a matrix.
#pragma once

#include <cstdint>

#include "common/sparse/row_view.h"
#include "common/work_time.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::sparse {

// Which worker had which rows: it finds them in its caches the next time.
inline constinit shared_places row_places;

// How long a walk over the indices of a matrix takes, and one over its elements.
template <class I>
work_time index_time(const row_view<I>& rows) {
  return lines_time(rows.lines, rows.total());
}
template <class T, class I>
work_time element_time(const row_view<I>& rows) {
  return lines_time<T>(rows.lines, rows.total() * rows.entry_size);
}

// Calls kernel(begin, end) for ranges that cover [0, rows) once. Where the cuts fall depends on the machine, so what
// a kernel computes for a row mustn't depend on them.
template <class Kernel>
void for_row_ranges(std::int64_t rows, work_time work, const Kernel& kernel) {
  if (rows <= 0) return;
  const int budget = rows > 1 && is_worth_threads(work) ? thread_budget() : 1;
  if (budget == 1) return void(kernel(std::int64_t{0}, rows));
  constexpr work_time start = thread_start / 2;  // a kernel has nothing to prepare before its first row
  const std::int64_t threads = threads_worth(work, budget, start);
  if (threads == budget) {
    const shared_places::loan places(row_places);
    wvt::partitioner cut = places;
    cut.threads = budget;
    return wvt::parallel_for(0, rows, 1, cut, kernel);
  }
  // Little work is done before each thread has found the rows that it had.
  wvt::parallel_for(0, rows, (rows - 1) / threads + 1, wvt::simple_partitioner{}, kernel);
}

}  // namespace ozr::sparse
