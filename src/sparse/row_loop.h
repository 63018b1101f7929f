// The parallel loop over the lines of a matrix.
#pragma once

#include <cstdint>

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

// Fewer entries are done before other threads have begun.
constexpr std::int64_t least_shared_rows_entries = 12288;

// Calls kernel(begin, end) for ranges that cover [0, rows) once. `entries` estimates the work. Where the cuts
// fall depends on the machine, so what a kernel computes for a row mustn't depend on them.
template <class Kernel>
void for_row_ranges(std::int64_t rows, std::int64_t entries, const Kernel& kernel) {
  if (rows <= 0) return;
  if (rows == 1 || entries < least_shared_rows_entries || thread_budget() == 1)
    return void(kernel(std::int64_t{0}, rows));
  const row_places places;
  wvt::parallel_for(0, rows, 1, places.cut(), kernel);
}

}  // namespace ozr::sparse
