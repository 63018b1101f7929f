// Whether announced calls make up for what is prepared for them.
#pragma once

#include "common/work_time.h"
#include "src/runtime/budget.h"

namespace ozr::sparse {

// Of work that threads share out by rows.
inline work_time shared_time(work_time work) {
  const std::int64_t threads = is_worth_threads(work) ? threads_worth(work, thread_budget()) : 1;
  return threads == 1 ? work : work / threads + threads * thread_start;
}

// Whether so many calls, which take `then` in place of `now` each, save more than the preparation takes.
constexpr bool pays(double expected_calls, work_time now, work_time then, work_time preparation) {
  return expected_calls * (now - then) > preparation;
}

}  // namespace ozr::sparse
