// The core's services that hand out the jobs of a factorisation to the threads that ask for them.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <mutex>

#include "common/core/services.h"
#include "common/share.h"

extern "C" {
void core_ozr_lapack_dag1d_init(const std::int64_t* threads, const std::int64_t* columns,
                                const std::int64_t* panels, const std::int64_t* longest_run,
                                const std::int64_t* limit, void* state);
std::int64_t core_ozr_lapack_dag1d_task_init(const std::int64_t* thread, void* state, void* job);
std::int64_t core_ozr_lapack_dag1d_task_commit_assign(const std::int64_t* thread, void* state, void* job);
void core_ozr_lapack_dag1d_task_query(const void* job, std::int64_t* first_panel, std::int64_t* last_panel,
                                      std::int64_t* first_column, std::int64_t* last_column);

std::int64_t core_ozr_lapack_dag1st_dagdatasize(const std::int64_t* tiles);
void core_ozr_lapack_dag1st_init(const std::int64_t* tiles, const std::int64_t* threads, void* state);
std::int64_t core_ozr_lapack_dag1st_maxtiles(const void* state);
void core_ozr_lapack_dag1st_maxtilesreduce(void* state);
void core_ozr_lapack_dag1st_committiles(const std::int64_t* i, const std::int64_t* j,
                                        const std::int64_t* step, const std::int64_t* size, void* state);
void core_ozr_lapack_dag1st_gettiles(std::int64_t* i, std::int64_t* j, std::int64_t* step, std::int64_t* size,
                                     void* state);
void core_ozr_lapack_dag1st_gettiles_neighbour(std::int64_t* i, std::int64_t* j, std::int64_t* step,
                                               std::int64_t* size, void* state);
}

namespace ozr::core {

// What a thread that asks for a job is told; all may ask at any time. While none is ready, others are at
// work, and new ones come with their results.
enum class job_answer { take, none_ready, all_done };

// Factorisation by block columns, LU or QR; panels and columns count from 0. Panel 0 is factored before
// anybody asks.
class panel_progress {
 public:
  // Of the state, which is the caller's memory.
  static constexpr std::int64_t words(std::int64_t columns) { return 8 + columns - 1; }

  panel_progress(std::int64_t* state, std::int64_t threads, std::int64_t columns, std::int64_t panels,
                 std::int64_t longest_run)
      : state_(state) {
    const std::int64_t no_limit = 1000000000;
    core_ozr_lapack_dag1d_init(&threads, &columns, &panels, &longest_run, &no_limit, state);
  }

  // Apply the panels to the columns, one after another, then factor the column if it is the next panel.
  struct job {
    range panels, columns;
    bool factor;
    std::int64_t record[8];  // the service's own
    bool joined = false;
  };

  // Takes back the thread's finished job and hands out the next.
  job_answer next(std::int64_t thread, job& mine) {
    if (!mine.joined && core_ozr_lapack_dag1d_task_init(&thread, state_, mine.record) < 0)
      return job_answer::all_done;
    mine.joined = true;
    const std::int64_t kind = [&] {
      const std::lock_guard guard(lock_);  // the service leaves that to its callers
      return core_ozr_lapack_dag1d_task_commit_assign(&thread, state_, mine.record);
    }();
    if (kind <= 0) return kind < 0 ? job_answer::all_done : job_answer::none_ready;
    core_ozr_lapack_dag1d_task_query(mine.record, &mine.panels.begin, &mine.panels.end, &mine.columns.begin,
                                     &mine.columns.end);
    --mine.panels.begin;  // the service counts from 1, and the last ones belong to the job
    --mine.columns.begin;
    mine.factor = kind == 2;
    return job_answer::take;
  }

 private:
  std::int64_t* const state_;
  mutex lock_;
};

// Cholesky factorisation by square groups of tiles, which are named as in the upper triangle. Tiles count
// from 0.
class cholesky_progress {
 public:
  // Of the state, which is the caller's memory.
  static std::int64_t words(std::int64_t tiles) { return core_ozr_lapack_dag1st_dagdatasize(&tiles); }

  cholesky_progress(std::int64_t* state, std::int64_t threads, std::int64_t tiles, std::int64_t largest_group)
      : state_(state), tiles_(tiles) {
    core_ozr_lapack_dag1st_init(&tiles, &threads, state);
    while (group() > std::max<std::int64_t>(largest_group, 1)) core_ozr_lapack_dag1st_maxtilesreduce(state);
  }

  // The next step of neighbouring groups in one row, each of `size` by `size` tiles: an update from the
  // groups in row `step`, or what finishes them when that is their own row.
  struct job {
    std::int64_t row, column, step, size, groups = 0;
  };

  // Takes back the thread's finished job and hands out the next.
  job_answer next(std::int64_t, job& mine) {
    for (; mine.groups > 0; --mine.groups, mine.column += mine.size) {  // the service counts from 1
      const std::int64_t i = mine.row + 1, j = mine.column + 1, reached = mine.step + mine.size + 1;
      core_ozr_lapack_dag1st_committiles(&i, &j, &reached, &mine.size, state_);
      if (mine.step + mine.size >= tiles_) all_done_.store(true, std::memory_order_relaxed);
    }
    if (all_done_.load(std::memory_order_relaxed)) return job_answer::all_done;

    // The service never hands out the first corner: it goes to whoever comes first.
    if (!started_.exchange(true, std::memory_order_relaxed)) {
      mine = {0, 0, 0, group(), 1};
      return job_answer::take;
    }
    std::int64_t i = 0, j = 0, step = 0;
    core_ozr_lapack_dag1st_gettiles(&i, &j, &step, &mine.size, state_);
    if (step <= 0) return job_answer::none_ready;
    mine = {i - 1, j - 1, step - 1, mine.size, 1};
    // Long runs make the product tall, short ones leave work for the other threads.
    const std::int64_t longest = (tiles_ - i) / 4 + 1;
    while (i != j && mine.groups < longest) {
      core_ozr_lapack_dag1st_gettiles_neighbour(&i, &j, &step, &mine.size, state_);
      if (step <= 0) break;
      ++mine.groups;
    }
    return job_answer::take;
  }

 private:
  std::int64_t group() const { return core_ozr_lapack_dag1st_maxtiles(state_); }

  std::int64_t* const state_;
  const std::int64_t tiles_;
  // Flags between threads that need nothing else from each other.
  std::atomic<bool> started_{false}, all_done_{false};
};

}  // namespace ozr::core
