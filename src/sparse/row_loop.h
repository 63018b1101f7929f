// The parallel loop over the lines of a matrix.
#pragma once

#include <cstdint>

#include "common/sparse/row_view.h"
#include "common/work_time.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::sparse {

// The process remembers which worker had which rows, so that these find them in their caches the next time. A
// loop borrows that memory while this object lives; one that starts meanwhile does without.
class row_places {
 public:
  row_places();
  ~row_places();
  row_places(const row_places&) = delete;
  row_places& operator=(const row_places&) = delete;

  wvt::partitioner cut() const;

 private:
  const bool borrowed_;
};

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
  if (rows == 1 || !is_worth_threads(work) || thread_budget() == 1)
    return void(kernel(std::int64_t{0}, rows));
  constexpr work_time start = thread_start / 2;  // a kernel has nothing to prepare before its first row
  const std::int64_t threads = threads_worth(work, machine_cores(), start);
  if (threads == machine_cores()) {
    const row_places places;
    return wvt::parallel_for(0, rows, 1, places.cut(), kernel);
  }
  // Few threads are done before each has found the rows that it had.
  const std::int64_t pieces = std::min<std::int64_t>(threads, thread_budget());
  wvt::parallel_for(0, rows, (rows - 1) / pieces + 1, wvt::simple_partitioner{}, kernel);
}

}  // namespace ozr::sparse
