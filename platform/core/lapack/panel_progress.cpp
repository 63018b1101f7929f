// Hands out the work of an LU or QR factorisation by block columns to the threads that ask for it. Callers
// serialise the calls that take the state.
//
// Panels and block columns count from 1. Panel 1 is factored before anybody asks. The next panel goes out as
// soon as its column is free: whoever gets it applies all panels that the column still lacks, then factors
// it. Everybody else updates columns. One thread alone gets through everything.
#include <algorithm>

#include "ozr/types.h"

namespace {

// 8 words, and one for each block column after the first.
struct lu_progress {
  int64_t threads;
  int64_t columns;
  int64_t panels;       // columns after the last one are updated, not factored
  int64_t longest_run;  // columns in one job
  int64_t factored;     // panels
  int64_t jobs;         // in work
  int64_t spare[2];
  int64_t column_state[];  // from column 2 on: the panels that it has taken, or `busy`

  static constexpr int64_t busy = -1;

  int64_t& taken(int64_t column) { return column_state[column - 2]; }
};

enum job_kind : int64_t { all_done = -1, none_ready = 0, update = 1, panel = 2 };

struct lu_job {
  int64_t kind;
  int64_t first_panel, last_panel;    // to apply; none when the first lies behind the last
  int64_t first_column, last_column;  // of a panel job: the panel
  int64_t spare[3];
};
static_assert(sizeof(lu_job) == 64);

void commit(lu_progress& progress, const lu_job& job) {
  if (job.kind <= none_ready) return;
  --progress.jobs;
  for (int64_t column = job.first_column; column <= job.last_column; ++column)
    progress.taken(column) = job.last_panel;
  if (job.kind == panel) progress.factored = job.first_column;
}

lu_job take(lu_progress& progress, job_kind kind, int64_t first_column, int64_t last_column,
            int64_t last_panel) {
  const lu_job job{kind, progress.taken(first_column) + 1, last_panel, first_column, last_column, {}};
  for (int64_t column = first_column; column <= last_column; ++column)
    progress.taken(column) = lu_progress::busy;
  ++progress.jobs;
  return job;
}

// Columns of the panels to come are kept up to date, so that the chain of panels runs ahead.
constexpr int64_t columns_ahead = 4;

lu_job assign(lu_progress& progress) {
  const int64_t next = progress.factored + 1;
  const auto waits = [&](int64_t column) {
    return progress.taken(column) != lu_progress::busy && progress.taken(column) < progress.factored;
  };
  if (next <= progress.panels && progress.taken(next) != lu_progress::busy)
    return take(progress, panel, next, next, progress.factored);
  for (int64_t column = next; column < std::min(next + columns_ahead, progress.columns + 1); ++column)
    if (waits(column)) return take(progress, update, column, column, progress.factored);

  // Of the others the ones that lag most, panel by panel.
  int64_t first = 0;
  for (int64_t column = next; column <= progress.columns; ++column)
    if (waits(column) && (first == 0 || progress.taken(column) < progress.taken(first))) first = column;
  if (first == 0) return {progress.jobs > 0 ? none_ready : all_done, 0, 0, 0, 0, {}};
  // Towards the end shorter runs keep all threads at work.
  const int64_t fair_run = (progress.columns - first) / progress.threads + 1;
  const int64_t end = std::min(first + std::min(progress.longest_run, fair_run), progress.columns + 1);
  int64_t last = first;
  while (last + 1 < end && progress.taken(last + 1) == progress.taken(first)) ++last;
  return take(progress, update, first, last, progress.taken(first) + 1);
}

}  // namespace

extern "C" {

OZR_API void ozr_lapack_dag1d_init(const int64_t* threads, const int64_t* columns, const int64_t* panels,
                                   const int64_t* longest_run, const int64_t*, lu_progress* progress) {
  *progress = {*threads, *columns, *panels, std::max(*longest_run, int64_t{1}), 1, 0, {}};
  std::fill_n(progress->column_state, *columns - 1, 0);
}

// Negative when this thread isn't needed.
OZR_API int64_t ozr_lapack_dag1d_task_init(const int64_t*, const lu_progress*, lu_job* job) {
  *job = {};
  return 0;
}

// Takes back the finished job, if there is one, and hands out the next. Answers its kind.
OZR_API int64_t ozr_lapack_dag1d_task_commit_assign(const int64_t*, lu_progress* progress, lu_job* job) {
  commit(*progress, *job);
  *job = assign(*progress);
  return job->kind;
}

OZR_API void ozr_lapack_dag1d_task_query(const lu_job* job, int64_t* first_panel, int64_t* last_panel,
                                         int64_t* first_column, int64_t* last_column) {
  *first_panel = job->first_panel;
  *last_panel = job->last_panel;
  *first_column = job->first_column;
  *last_column = job->last_column;
}
}
