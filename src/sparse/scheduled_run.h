// Runs solves and sweeps along a schedule: groups of rows begin when those are done that they depend on.
#pragma once

#include <algorithm>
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
  const solve_schedule<I>& operator*() const { return *schedule_; }

 private:
  solve_schedule<I>* schedule_ = nullptr;
};

enum class direction { down, up };

// One run along a schedule.
template <class I>
class scheduled_run {
 public:
  scheduled_run(const solve_schedule<I>& schedule, direction way)
      : schedule_(schedule),
        // The last rows come first in the schedule of an upper triangle.
        in_order_((way == direction::down) == (schedule.group_row_start[0] == 0)),
        awaited_start_(in_order_ ? schedule.before_start : schedule.after_start),
        awaited_(in_order_ ? schedule.before_list : schedule.after_list),
        done_(1 - schedule.group_done[0]),
        unfinished_lanes_(schedule.lane_count) {
    for (std::int64_t lane = 0; lane < schedule.lane_count; ++lane)
      schedule.lane_next[lane * lane_stride<I>] = 0;
  }

  // Works on the lanes until all are done. A thread stays with its lane, and goes on to the next one when it
  // would have to wait for long. Nobody waits with a lane in his hands, so any number of threads comes to the
  // end.
  template <class Update>
  void work(std::int64_t thread, std::int64_t threads, const Update& update) {
    const std::int64_t lanes = schedule_.lane_count, patience = threads < lanes ? 1 : 64;
    std::int64_t lane = thread, looks = 0;
    backoff wait;
    // Only a number: what the lanes have written is ordered by the marks, and by the end of the region.
    while (unfinished_lanes_.load(std::memory_order_relaxed) > 0) {
      if (advance(lane, update)) {
        looks = 0;
        wait = {};
        continue;
      }
      wait.pause();
      if (++looks % patience == 0) lane = (lane + 1) % lanes;
    }
  }

 private:
  // Updates the next groups of a lane, as far as they needn't wait. False when there are none.
  template <class Update>
  bool advance(std::int64_t lane, const Update& update) {
    constexpr I taken = -1;
    const I first = schedule_.lane_start[lane], count = schedule_.lane_start[lane + 1] - first;
    const std::atomic_ref<I> place(schedule_.lane_next[lane * lane_stride<I>]);
    const auto group_at = [&](I next) {
      return schedule_.lane_list[first + (in_order_ ? next : count - 1 - next)];
    };
    I next = place.load(std::memory_order_relaxed);
    if (next == taken || next == finished_ || (next < count && !is_ready(group_at(next))) ||
        !place.compare_exchange_strong(next, taken, std::memory_order_relaxed)) {
      return false;
    }
    for (; next < count; ++next) {
      const I group = group_at(next);
      if (!is_ready(group)) break;
      const I begin = schedule_.group_row_start[group], end = schedule_.group_row_start[group + 1];
      update(std::int64_t{std::min(begin, end)}, std::int64_t{std::max(begin, end)});
      std::atomic_ref(schedule_.group_done[group]).store(done_, std::memory_order_release);
    }
    if (next == count) unfinished_lanes_.fetch_sub(1, std::memory_order_relaxed);
    place.store(next == count ? finished_ : next, std::memory_order_relaxed);
    return true;
  }

  // Whether everything is done that the group depends on.
  bool is_ready(I group) const {
    for (I p = awaited_start_[group]; p < awaited_start_[group + 1]; ++p) {
      const std::atomic_ref<I> mark(schedule_.group_done[awaited_[p]]);
      if (mark.load(std::memory_order_acquire) != done_) return false;
    }
    return true;
  }

  static constexpr I finished_ = -2;

  const solve_schedule<I>& schedule_;
  const bool in_order_;
  const I* const awaited_start_;
  const I* const awaited_;
  const I done_;  // every run changes all marks from 0 to 1 or back, so nobody has to reset them
  std::atomic<std::int64_t> unfinished_lanes_;
};

// Calls update(begin, end) for ranges that cover all rows once, each when the rows are done that it depends
// on: lower ones on the way down, higher ones on the way up. Without a schedule one thread does everything.
template <class I, class Update>
void run_rows(const schedule_use<I>& schedule, direction way, std::int64_t rows, const Update& update) {
  const std::int64_t threads = schedule ? std::min<std::int64_t>(thread_budget(), schedule->lane_count) : 1;
  if (threads == 1) {
    if (rows > 0) update(std::int64_t{0}, rows);
    return;
  }
  scheduled_run<I> run(*schedule, way);
  parallel_run(threads, [&](std::int64_t thread) { run.work(thread, threads, update); });
}

}  // namespace ozr::sparse
