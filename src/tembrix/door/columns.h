// Passes over the columns of a solution, side by side.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/share.h"
#include "common/work_time.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::tembrix::door {

// Calls body(j) for columns of `rows` rows, on several threads where that pays.
template <class Body>
void for_each_column(int64_t columns, int64_t rows, const Body& body) {
  const work_time work = lines_time(rows * columns, 0);
  const int64_t parts = columns > 1 && is_worth_threads(work)
                            ? threads_worth(work, std::min<int64_t>(columns, thread_budget()))
                            : 1;
  parallel_run(parts, [&](int64_t part) {
    const range mine = share(part, parts, columns);
    for (int64_t j = mine.begin; j < mine.end; ++j) body(j);
  });
}

}  // namespace ozr::tembrix::door
