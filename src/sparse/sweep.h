// Sweeps along a schedule. Threads claim its tasks one at a time and in order, and a group begins when those
// are done that it depends on. These lie in tasks that were claimed before, so any number of threads comes to
// the end.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>

#include "common/core/sparse_kernels.h"
#include "common/sparse/records.h"
#include "src/runtime/backoff.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::sparse {

template <class I>
solve_schedule<I>* schedule_of(const storage<I>* from) {
  return from && from->analysis ? from->analysis->schedule : nullptr;
}

// The right to use what a schedule has to write on. Of several calls on one handle at the same time a single
// one gets it; the others do without.
template <class I>
class schedule_use {
 public:
  // The last user's marks and work vector must be seen.
  explicit schedule_use(solve_schedule<I>& schedule)
      : busy_(schedule.busy), is_granted_(busy_.exchange(1, std::memory_order_acquire) == 0) {}
  schedule_use(const schedule_use&) = delete;
  ~schedule_use() {
    if (is_granted_) busy_.store(0, std::memory_order_release);
  }
  explicit operator bool() const { return is_granted_; }

 private:
  const std::atomic_ref<std::int64_t> busy_;
  const bool is_granted_;
};

// Applies a rule to all groups on the calling thread. Only reads the schedule.
template <class T, class I>
void walk_schedule(const group_update<T, I>& update) {
  core::run(update, 0, update.schedule->group_count);
}

// The same with as many threads as pay, and with the same result.
template <class T, class I>
void run_sweep(const schedule_use<I>& use, const group_update<T, I>& update) {
  const solve_schedule<I>& schedule = *update.schedule;
  const std::int64_t threads = use ? std::min<std::int64_t>(thread_budget(), schedule.threads) : 1;
  if (threads == 1) return walk_schedule(update);

  const bool down = update.rule != row_rule::solve_upper;
  const I* const awaited_start = down ? schedule.pred_start : schedule.succ_start;
  const I* const awaited = down ? schedule.pred_list : schedule.succ_list;
  // Every sweep changes all marks from 0 to 1 or back, so nobody has to reset them. A mark hands over the
  // rows of its group, and those that came before them in its task.
  const I done = 1 - schedule.group_done[0];
  const auto mark = [&](std::int64_t group) { return std::atomic_ref(schedule.group_done[group]); };
  parallel_pieces(threads, schedule.task_count, [&](std::int64_t claim) {
    const I task = schedule.task_list[down ? claim : schedule.task_count - 1 - claim];
    const std::int64_t first = schedule.task_group_start[task], end = schedule.task_group_start[task + 1];
    for (std::int64_t step = 0; step < end - first; ++step) {
      const std::int64_t group = down ? first + step : end - 1 - step;
      for (I p = awaited_start[group]; p < awaited_start[group + 1]; ++p) {
        for (backoff wait; mark(awaited[p]).load(std::memory_order_acquire) != done;) wait.pause();
      }
      core::run(update, group, group + 1);
      mark(group).store(done, std::memory_order_release);
    }
  });
}

}  // namespace ozr::sparse
