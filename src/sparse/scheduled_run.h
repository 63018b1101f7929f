// Runs solves and sweeps along a schedule: groups of rows wait for those that they depend on.
#pragma once

#include <atomic>
#include <cstdint>

#include "src/runtime/backoff.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"
#include "src/sparse/records.h"

namespace ozr::sparse {

// The right to use what a schedule has to write on. Of several calls on one handle at the same time a single
// one gets it; the others do without.
template <class I>
class schedule_use {
 public:
  explicit schedule_use(solve_schedule<I>* schedule) {
    // The last user's marks and work space must be seen.
    if (schedule && std::atomic_ref(schedule->busy).exchange(1, std::memory_order_acquire) == 0)
      schedule_ = schedule;
  }
  schedule_use(const schedule_use&) = delete;
  ~schedule_use() {
    if (schedule_) std::atomic_ref(schedule_->busy).store(0, std::memory_order_release);
  }
  explicit operator bool() const { return schedule_ != nullptr; }
  solve_schedule<I>* operator->() const { return schedule_; }

 private:
  solve_schedule<I>* schedule_ = nullptr;
};

enum class direction { down, up };

// Calls update(begin, end) for ranges that cover all rows once. A range begins when those are done that it
// depends on: lower rows on the way down, higher ones on the way up. Without a schedule one thread does
// everything.
//
// Tasks are claimed in the order in which they depend on each other, and a thread that has claimed one does
// nothing else until it is done. So there is always one that doesn't wait, on any number of threads.
template <class I, class Update>
void run_rows(const schedule_use<I>& schedule, direction way, std::int64_t rows, const Update& update) {
  const std::int64_t threads = thread_budget();
  if (!schedule || schedule->task_count == 1 || threads == 1) {
    if (rows > 0) update(std::int64_t{0}, rows);
    return;
  }
  const solve_schedule<I>& s = *schedule.operator->();
  const bool down = way == direction::down;
  const I* const start = down ? s.pred_start : s.succ_start;
  const I* const list = down ? s.pred_list : s.succ_list;
  // Every run changes all marks from 0 to 1 or back, so nobody has to reset them.
  const I done = 1 - s.group_done[0];
  parallel_pieces(threads, s.task_count, [&](std::int64_t piece) {
    const std::int64_t task = down ? piece : s.task_count - 1 - piece;
    const std::int64_t first = s.task_group_start[task], last = s.task_group_start[task + 1];
    for (std::int64_t i = 0; i < last - first; ++i) {
      const std::int64_t group = s.group_list[down ? first + i : last - 1 - i];
      for (std::int64_t p = start[group]; p < start[group + 1]; ++p) {
        const std::atomic_ref<I> other(s.group_done[list[p]]);
        backoff wait;
        while (other.load(std::memory_order_acquire) != done) wait.pause();
      }
      update(std::int64_t{s.group_row_start[group]}, std::int64_t{s.group_row_start[group + 1]});
      std::atomic_ref(s.group_done[group]).store(done, std::memory_order_release);
    }
  });
}

}  // namespace ozr::sparse
