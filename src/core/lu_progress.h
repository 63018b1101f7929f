// The core's service that hands out the jobs of an LU factorisation by block columns.
#pragma once

#include <cstdint>

#include "src/runtime/share.h"

extern "C" {
void core_ozr_lapack_dag1d_init(const std::int64_t* threads, const std::int64_t* columns,
                                const std::int64_t* panels, const std::int64_t* longest_run,
                                const std::int64_t* limit, void* state);
std::int64_t core_ozr_lapack_dag1d_task_init(const std::int64_t* thread, void* state, void* job);
std::int64_t core_ozr_lapack_dag1d_task_commit_assign(const std::int64_t* thread, void* state, void* job);
void core_ozr_lapack_dag1d_task_query(const void* job, std::int64_t* first_panel, std::int64_t* last_panel,
                                      std::int64_t* first_column, std::int64_t* last_column);
}

namespace ozr::core {

// The progress of one factorisation, in memory of the caller's. Panel 0 is factored before anybody asks for a
// job.
class lu_progress {
 public:
  static constexpr std::int64_t words(std::int64_t columns) { return 8 + columns - 1; }

  lu_progress(std::int64_t* state, std::int64_t threads, std::int64_t columns, std::int64_t panels,
              std::int64_t longest_run)
      : state_(state) {
    const std::int64_t no_limit = 1000000000;
    core_ozr_lapack_dag1d_init(&threads, &columns, &panels, &longest_run, &no_limit, state);
  }

  // What a thread does at a time: applies the panels to the columns, and factors the column of a panel job.
  class job {
   public:
    explicit job(std::int64_t thread) : thread_(thread) {}

    enum kind_type : std::int64_t { none_ready, update, panel };
    kind_type kind = none_ready;
    range panels, columns;

   private:
    friend lu_progress;
    const std::int64_t thread_;
    std::int64_t record_[8];
  };

  // False when the thread isn't needed. Any thread may ask at any time.
  bool join(job& mine) { return core_ozr_lapack_dag1d_task_init(&mine.thread_, state_, mine.record_) >= 0; }

  // Takes back the finished job and hands out the next one; false when all is done. One thread at a time.
  bool next(job& mine) {
    const std::int64_t kind = core_ozr_lapack_dag1d_task_commit_assign(&mine.thread_, state_, mine.record_);
    if (kind < 0) return false;
    mine.kind = static_cast<job::kind_type>(kind);
    mine.panels = mine.columns = {};
    if (kind == job::none_ready) return true;
    core_ozr_lapack_dag1d_task_query(mine.record_, &mine.panels.begin, &mine.panels.end, &mine.columns.begin,
                                     &mine.columns.end);
    --mine.panels.begin;  // the service counts from 1, and the last ones belong to the job
    --mine.columns.begin;
    return true;
  }

 private:
  std::int64_t* const state_;
};

}  // namespace ozr::core
