// Hands out the work of a Cholesky factorisation to the threads that ask for it, from any thread at any time.
//
// The matrix is cut into tiles, and square groups of tiles are what a job works on. Think of the upper
// triangle: the group in row i and column j first takes an update from each row k above it, which needs the
// finished groups (k, i) and (k, j). Then it is finished itself: factored on the diagonal, else solved with
// the diagonal group of its row. Rows are finished from the top: what is further up is handed out first, and
// so rows further down get ready early.
//
// Callers name a group by the first of its tiles, counted from 1, by the first tile of the step and by the
// group's size in tiles.
#include <algorithm>

#include "platform/core/services.h"

namespace {

struct cholesky_progress {
  int32_t lock;
  int64_t tiles;
  int64_t group;    // its size in tiles
  int64_t steps[];  // what each group has taken, column by column; `in_work` while a thread has it

  static constexpr int64_t in_work = -1;
  static int64_t words(int64_t tiles) { return 3 + tiles * (tiles + 1) / 2; }

  int64_t groups() const { return (tiles - 1) / group + 1; }
  int64_t& at(int64_t i, int64_t j) { return steps[j * (j + 1) / 2 + i]; }
  bool finished(int64_t i, int64_t j) { return at(i, j) == i + 1; }

  bool ready(int64_t i, int64_t j) {
    const int64_t step = at(i, j);
    if (step == in_work || step > i) return false;
    if (step == i) return i == j || finished(i, i);
    return finished(step, i) && finished(step, j);
  }
};

class locked {
 public:
  explicit locked(cholesky_progress* progress) : progress_(progress) { ozr_serv_lock(&progress->lock); }
  ~locked() { ozr_serv_unlock(&progress_->lock); }
  locked(const locked&) = delete;
  cholesky_progress* operator->() const { return progress_; }

 private:
  cholesky_progress* progress_;
};

}  // namespace

extern "C" {

// Of the state, in words of 8 bytes.
OZR_API int64_t ozr_lapack_dag1st_dagdatasize(const int64_t* tiles) {
  return cholesky_progress::words(*tiles);
}

// Groups start with a size that gives each thread a few in every row. Whoever asks for smaller ones does so
// before the first job. The group in the corner is the caller's from the start.
OZR_API void ozr_lapack_dag1st_init(const int64_t* tiles, const int64_t* threads,
                                    cholesky_progress* progress) {
  *progress = {0, *tiles, std::max(*tiles / *threads, int64_t{1})};
  std::fill_n(progress->steps, *tiles * (*tiles + 1) / 2, 0);
  progress->at(0, 0) = cholesky_progress::in_work;
}

OZR_API int64_t ozr_lapack_dag1st_maxtiles(const cholesky_progress* progress) { return progress->group; }
OZR_API void ozr_lapack_dag1st_maxtilesreduce(cholesky_progress* progress) {
  progress->group = std::max(progress->group - 1, int64_t{1});
}

// Takes back a group whose work up to `step` is done.
OZR_API void ozr_lapack_dag1st_committiles(const int64_t* i, const int64_t* j, const int64_t* step,
                                           const int64_t* size, cholesky_progress* state) {
  const locked progress(state);
  progress->at((*i - 1) / *size, (*j - 1) / *size) = (*step - 1) / *size;
}

// Hands out the most urgent group, or answers with step 0.
OZR_API void ozr_lapack_dag1st_gettiles(int64_t* i, int64_t* j, int64_t* step, int64_t* size,
                                        cholesky_progress* state) {
  const locked progress(state);
  const int64_t group = progress->group;
  for (int64_t row = 0; row < progress->groups(); ++row) {
    for (int64_t column = row; column < progress->groups(); ++column) {
      if (!progress->ready(row, column)) continue;
      *i = row * group + 1;
      *j = column * group + 1;
      *step = progress->at(row, column) * group + 1;
      *size = group;
      progress->at(row, column) = cholesky_progress::in_work;
      return;
    }
  }
  *step = 0;
}

// Hands out the group on the right of the given one when it is ready for the same step, else answers with
// step -1.
OZR_API void ozr_lapack_dag1st_gettiles_neighbour(const int64_t* i, int64_t* j, int64_t* step,
                                                  const int64_t* size, cholesky_progress* state) {
  const locked progress(state);
  const int64_t row = (*i - 1) / *size, column = (*j - 1) / *size + 1;
  if (column < progress->groups() && progress->ready(row, column) &&
      progress->at(row, column) == (*step - 1) / *size) {
    progress->at(row, column) = cholesky_progress::in_work;
    *j += *size;
  } else {
    *step = -1;
  }
}
}
