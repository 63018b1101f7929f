// The parallel loop over the lines of a matrix.
#pragma once

#include <cstdint>

#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::sparse {

namespace detail {

// Remembers for each thread that starts loops which worker had which rows, so that these find them in their
// caches the next time. A loop that starts inside of another one on the same thread does without.
struct row_places {
  affinity places;
  bool in_use = false;
};
inline thread_local row_places own_places;

}  // namespace detail

// Calls kernel(begin, end) for ranges that cover [0, rows) once. `entries` estimates the work. Where the cuts
// fall depends on the machine, so what a kernel computes for a row mustn't depend on them.
template <class Kernel>
void for_row_ranges(std::int64_t rows, std::int64_t entries, const Kernel& kernel) {
  if (rows <= 0) return;
  if (rows == 1 || entries < least_shared_entries || thread_budget() == 1)
    return void(kernel(std::int64_t{0}, rows));
  detail::row_places& own = detail::own_places;
  if (own.in_use) return wvt::parallel_for(0, rows, 1, wvt::auto_partitioner(), kernel);
  own.in_use = true;
  wvt::parallel_for(0, rows, 1, own.places, kernel);
  own.in_use = false;
}

}  // namespace ozr::sparse
