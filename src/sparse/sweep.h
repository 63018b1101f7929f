// Sweeps along a schedule. Threads claim its tasks one at a time and in order, and a group begins when those
// are done that it depends on. These lie in tasks that were claimed before, so any number of threads comes to
// the end.
#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>

#include "common/core/sparse_kernels.h"
#include "common/core/tuning.h"
#include "common/sparse/records.h"
#include "common/workspace.h"
#include "platform/os/resources.h"
#include "src/runtime/backoff.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"
#include "src/sparse/row_loop.h"
#include "src/sparse/solves.h"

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

// The schedule's work vector for the call that may use it, else `count` elements in `own`. Null when these
// are refused.
template <class T, class I>
T* work_vector(const schedule_use<I>& use, const solve_schedule<I>& schedule, std::int64_t count,
               workspace<T>& own) {
  return use ? static_cast<T*>(schedule.work_vector) : (own = workspace<T>(count)).data();
}

// Vectors on their way into the order of a renumbered schedule, and back. Both loops go by rows: the places
// of a wave follow the order of its rows roughly, so that few cache lines are in use at a time.
template <class T, class I>
work_time move_time(const solve_schedule<I>& schedule) {
  return lines_time<T>(0, 2 * schedule.rows());
}
template <class T, class I>
void copy_to_places(const solve_schedule<I>& schedule, const T* from, T* to) {
  for_row_ranges(schedule.rows(), move_time<T>(schedule), [&](std::int64_t begin, std::int64_t end) {
    for (std::int64_t row = begin; row < end; ++row) to[schedule.row_place[row]] = from[row];
  });
}
template <class T, class I>
void copy_to_rows(const solve_schedule<I>& schedule, const T* from, T* to) {
  for_row_ranges(schedule.rows(), move_time<T>(schedule), [&](std::int64_t begin, std::int64_t end) {
    for (std::int64_t row = begin; row < end; ++row) to[row] = from[schedule.row_place[row]];
  });
}

// Tells when sweeps of the process should go alone for a while. Others want the processors then, and a thread
// that the system stops for some milliseconds holds up those that wait for it. The system tells so before
// workers wake; later it shows by a shared sweep that takes longer than one thread would alone.
class sweep_watch {
 public:
  template <class T, class I>
  explicit sweep_watch(const group_update<T, I>& update) {
    const solve_schedule<I>& schedule = *update.schedule;
    const std::int64_t slices = schedule.group_first_slice[schedule.group_count];
    std::int64_t elements = schedule.rows();
    for (const packed_side<I>* side : {&schedule.lower, &schedule.upper}) {
      if (side->slices) elements += side->slices[slices].first_slot * packed_height;
      const long_rows<I>& apart = side->apart;
      if (apart.count > 0) elements += apart.start[apart.count * schedule.group_count];
    }
    const std::int64_t bytes = elements * static_cast<std::int64_t>(sizeof(T));
    latest_end_ =
        start_ + delay_of_news + bytes / (schedule.row_place ? scattered_bytes : bytes_per_nanosecond);
  }
  ~sweep_watch() {
    const std::int64_t end = now();
    if (end > latest_end_) {
      alone_until.store(end + sweeps_alone * (end - start_), std::memory_order_relaxed);
    } else {
      workers_awake_until.store(end + workers_patience, std::memory_order_relaxed);
    }
  }
  bool is_over() const { return now() > latest_end_; }

  static bool next_goes_alone() {
    const std::int64_t time = now();
    if (time < alone_until.load(std::memory_order_relaxed)) return true;
    // Workers that are awake already would count as others.
    if (time < workers_awake_until.load(std::memory_order_relaxed) ||
        !core::tuned("processors are short", os::processors_are_short()))
      return false;
    alone_until.store(time + next_look, std::memory_order_relaxed);
    return true;
  }

 private:
  // In nanoseconds.
  static std::int64_t now() {
    return std::chrono::steady_clock::now().time_since_epoch() / std::chrono::nanoseconds(1);
  }
  static constexpr std::int64_t delay_of_news = 1'000'000;     // workers may have to wake up
  static constexpr std::int64_t workers_patience = 2'000'000;  // none is awake for longer without work
  static constexpr std::int64_t next_look = 2'000'000;
  static constexpr std::int64_t sweeps_alone = 10;  // times a slow one, which then costs a tenth at most
  // Elements that one thread takes in, at least, and where their columns lie anywhere. When this is too
  // little, sweeps go alone that would gain from threads.
  static constexpr std::int64_t bytes_per_nanosecond = 4, scattered_bytes = 1;
  static inline constinit std::atomic<std::int64_t> alone_until{0}, workers_awake_until{0};

  const std::int64_t start_ = now();
  std::int64_t latest_end_;
};

// Applies a rule to all groups, with as many threads as pay and the same result for any number of them.
template <class T, class I>
void run_sweep(const schedule_use<I>& use, const group_update<T, I>& update) {
  const solve_schedule<I>& schedule = *update.schedule;
  const std::int64_t threads = use ? std::min<std::int64_t>(thread_budget(), schedule.threads) : 1;
  if (threads == 1 || sweep_watch::next_goes_alone()) return core::run(update, 0, schedule.group_count);

  const bool down = update.rule != row_rule::solve_upper;
  const I* const awaited_start = down ? schedule.pred_start : schedule.succ_start;
  const I* const awaited = down ? schedule.pred_list : schedule.succ_list;
  // Every sweep changes all marks from 0 to 1 or back, so nobody has to reset them. A mark hands over the
  // rows of its group, and those that came before them in its task.
  const I done = 1 - schedule.group_done[0];
  const auto mark = [&](std::int64_t group) { return std::atomic_ref(schedule.group_done[group]); };
  const auto is_done = [&](std::int64_t group) {
    return mark(group).load(std::memory_order_acquire) == done;
  };

  const sweep_watch watch(update);
  std::atomic<bool> all_leave{false};
  const auto wait_for = [&](std::int64_t group) {
    for (backoff wait; !is_done(group) && !all_leave.load(std::memory_order_relaxed);)
      if (wait.pause() && watch.is_over()) all_leave.store(true, std::memory_order_relaxed);
  };
  const auto run_task = [&](std::int64_t number) {
    const I task = schedule.task_list[down ? number : schedule.task_count - 1 - number];
    const std::int64_t first = schedule.task_group_start[task], end = schedule.task_group_start[task + 1];
    for (std::int64_t step = 0; step < end - first; ++step) {
      const std::int64_t group = down ? first + step : end - 1 - step;
      if (is_done(group)) continue;
      for (I p = awaited_start[group]; p < awaited_start[group + 1]; ++p) wait_for(awaited[p]);
      if (all_leave.load(std::memory_order_relaxed)) return;
      core::run(update, group, group + 1);
      mark(group).store(done, std::memory_order_release);
    }
  };
  parallel_pieces(threads, schedule.task_count, run_task);
  // The caller does alone what is left.
  if (all_leave.exchange(false, std::memory_order_relaxed))
    for (std::int64_t number = 0; number < schedule.task_count; ++number) run_task(number);
}

// A solve with one right-hand side and one side of a schedule; `inverse` is in the order of the matrix.
// False, with nothing written, when another call has the work vector and memory for a second one is refused.
template <class T, class I>
bool solve_with_slices(solve_schedule<I>& schedule, bool lower, const T* inverse,
                       const right_hand_sides<T>& sides) {
  using update = group_update<T, I>;
  const schedule_use use(schedule);
  const row_rule rule = lower ? row_rule::solve_lower : row_rule::solve_upper;
  if (!schedule.row_place) {
    run_sweep(use, update{&schedule, rule, inverse, sides.alpha, sides.x, sides.y});
    return true;
  }
  workspace<T> own;
  T* const y = work_vector(use, schedule, schedule.rows(), own);
  if (!y) return false;
  copy_to_places(schedule, sides.x, y);
  run_sweep(use, update{&schedule, rule, inverse ? static_cast<const T*>(schedule.inverse) : nullptr,
                        sides.alpha, y, y});
  copy_to_rows(schedule, y, sides.y);
  return true;
}

}  // namespace ozr::sparse
