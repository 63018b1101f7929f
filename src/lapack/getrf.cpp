// LU factorisation with partial pivoting, A = P L U, by block columns from left to right. A factored block
// column is a panel. Applying it to a column on its right brings that column one step forward:
//
//   interchange the rows of A as the panel did      laswp
//   U := L(panel)^-1 A(rows of the panel)           trsm
//   A := A - L(below the panel) U                   gemm
//
// Panels are on the critical path, so each is factored as soon as its column is up to date, while the other
// columns still take their updates. Below `lu_sizes::task_graph` as many workers as the budget allows ask the
// core's progress service for jobs; above, a task graph holds all updates.
//
// When a kernel of the core fails, info is -1002 and the matrix is left half factored. Without memory the
// core's sequential routine does the work.

#include "src/lapack/getrf.h"

#include <algorithm>
#include <optional>

#include "src/core/blas.h"
#include "src/core/gemm_kernels.h"
#include "src/core/lapack.h"
#include "src/core/progress.h"
#include "src/lapack/packed_panels.h"
#include "src/lapack/run_jobs.h"
#include "src/lapack/task_graph.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"
#include "src/runtime/workspace.h"

namespace ozr::lapack {
namespace {

template <class T>
class block_lu final : public factorisation_steps {
 public:
  block_lu(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, std::int64_t* ipiv, std::int64_t nb,
           std::int64_t threads, const lu_sizes& sizes)
      : m_(m), n_(n), a_(a), lda_(lda), ipiv_(ipiv), nb_(nb), threads_(threads), sizes_(sizes) {}

  std::int64_t block_columns() const { return (n_ - 1) / nb_ + 1; }
  // Those that are applied as panels. What they leave, the last corner, is for finish().
  std::int64_t panels() const { return (pivots() - 1) / nb_; }
  std::int64_t info() const { return info_; }

  // Lets the core keep panels packed for their updates.
  void keep_packed() { packed_.emplace(m_ - nb_, nb_, a_, lda_); }

  // Factors a panel whose column is up to date. This and the updates work on one thread or share their work.
  [[nodiscard]] bool factor(std::int64_t panel, std::int64_t threads) {
    const std::int64_t row = panel * nb_, below = row + nb_;
    if (!factor_block(row, nb_, threads)) return false;
    if (packed_) packed_->pack(panel, m_ - below, at(below, row), block_columns() - panel - 1);
    return true;
  }

  // Applies a panel to a run of block columns.
  void apply(std::int64_t panel, range columns, std::int64_t threads) {
    const std::int64_t row = panel * nb_, below = row + nb_;
    const std::int64_t column = columns.begin * nb_, width = std::min(columns.end * nb_, n_) - column;
    T* const u = at(row, column);
    solve_rows(row, nb_, {column, column + width});
    const bool packed = packed_ && packed_->holds(panel);
    parallel_run(threads, [&](std::int64_t part) {
      const range rows = share(part, threads, m_ - below);
      T* const l = at(below + rows.begin, row);
      T* const c = at(below + rows.begin, column);
      if (packed && packed_->multiply(panel, rows.size(), width, l, u, c)) return;
      core::gemm(transpose::no, transpose::no, rows.size(), width, nb_, T(-1), l, lda_, u, lda_, T(1), c,
                 lda_);
    });
    if (packed) packed_->leave(panel, m_ - below, width, at(below, row), u, at(below, column));
  }

  // Factors the corner and brings the rows of all panels into their final order. Columns right of the corner,
  // in a wide matrix, have taken all panels and get their rows of U.
  [[nodiscard]] bool finish() {
    const std::int64_t corner = panels() * nb_, order = pivots() - corner;
    if (!factor_block(corner, order, threads_)) return false;
    const std::int64_t solves = n_ > pivots() ? threads_ : 0;
    parallel_run(solves + panels(), [&](std::int64_t part) {
      if (part < solves) {
        const range columns = share(part, solves, n_ - pivots());
        solve_rows(corner, order, {pivots() + columns.begin, pivots() + columns.end});
      } else {
        const std::int64_t panel = part - solves;
        core::laswp(nb_, at(0, panel * nb_), lda_, (panel + 1) * nb_ + 1, pivots(), ipiv_);
      }
    });
    return true;
  }

 private:
  std::int64_t pivots() const { return std::min(m_, n_); }
  T* at(std::int64_t row, std::int64_t column) const { return a_ + row + column * lda_; }

  void update(std::int64_t panel, std::int64_t column) override { apply(panel, {column, column + 1}, 1); }
  bool advance(std::int64_t panel) override {
    apply(panel, {panel + 1, panel + 2}, threads_);
    return factor(panel + 1, threads_);
  }

  // Interchanges the rows of some columns as the panel that starts at `row` did, and makes their rows of U.
  void solve_rows(std::int64_t row, std::int64_t order, range columns) {
    core::laswp(columns.size(), at(0, columns.begin), lda_, row + 1, row + order, ipiv_);
    core::trsm(side::left, triangle::lower, transpose::no, diagonal::unit, order, columns.size(), T(1),
               at(row, row), lda_, at(row, columns.begin), lda_);
  }

  // Factors the columns that start on the diagonal in row `first`, down to the last row.
  bool factor_block(std::int64_t first, std::int64_t width, std::int64_t threads) {
    const std::int64_t m = m_ - first;
    std::int64_t* const ipiv = ipiv_ + first;
    std::int64_t zero_pivot = 0;
    if (threads > 1 && width > sizes_.narrow_panel && m * width >= sizes_.shared_panel) {
      // The left half updates the right one, which takes most of the time, on all threads that are free.
      block_lu halves(m, width, at(first, first), lda_, ipiv, (width + 1) / 2, threads, sizes_);
      if (!halves.factor(0, threads)) return false;
      halves.apply(0, {1, halves.block_columns()}, threads);
      if (!halves.finish()) return false;
      zero_pivot = halves.info();
    } else if (!core::getrf_local(m, width, at(first, first), lda_, ipiv, zero_pivot, first)) {
      return false;
    }
    if (info_ == 0 && zero_pivot > 0) info_ = first + zero_pivot;
    for (std::int64_t i = 0; i < width; ++i) ipiv[i] += first;
    return true;
  }

  const std::int64_t m_, n_;
  T* const a_;
  const std::int64_t lda_;
  std::int64_t* const ipiv_;
  const std::int64_t nb_, threads_;
  const lu_sizes& sizes_;
  std::int64_t info_ = 0;  // panels are factored one after another
  std::optional<packed_panels<T>> packed_;
};

}  // namespace

template <class T>
std::int64_t getrf(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, std::int64_t* ipiv,
                   const lu_sizes& sizes) {
  if (m <= 0 || n <= 0) return 0;
  if (lda < m) return core::getrf(m, n, a, lda, ipiv);  // reports it
  const auto sequential = [&] {
    std::int64_t info = 0;
    return core::getrf_local(m, n, a, lda, ipiv, info, 0) ? info : core::kernel_failed;
  };
  constexpr core::routine_name<T> name("GETRF");
  const std::int64_t threads = thread_budget(), pivots = std::min(m, n);
  if (threads == 1 || core::tuning(3, name, " ", m, n, -1, -1) != 0) return sequential();
  const bool by_graph = pivots >= sizes.task_graph;
  const std::int64_t nb = core::tuning(1, name, " ", m, n, threads, by_graph ? -1 : -2);
  if (nb <= 1 || nb >= pivots) return sequential();

  block_lu<T> lu(m, n, a, lda, ipiv, nb, threads, sizes);
  if (by_graph) {
    lookahead_graph graph(lu.panels(), lu.block_columns());
    if (!graph) return sequential();
    if (pivots >= sizes.packed_panels && pivots > 2 * nb && core::kernel_version() >= 2) lu.keep_packed();
    return lu.factor(0, threads) && graph.run(lu) && lu.finish() ? lu.info() : core::kernel_failed;
  }
  const workspace<std::int64_t> state(core::lu_progress::words(lu.block_columns()));
  if (!state) return sequential();
  const std::int64_t longest_run = core::tuning(17, name, " ", m, n, threads, -1);
  core::lu_progress progress(state.data(), threads, lu.block_columns(), lu.panels(), longest_run);
  const auto do_job = [&](const core::lu_progress::job& job) {
    for (std::int64_t panel = job.panels.begin; panel < job.panels.end; ++panel)
      lu.apply(panel, job.columns, 1);
    return !job.factor || lu.factor(job.columns.begin, 1);
  };
  const bool done = lu.factor(0, threads) && run_jobs(threads, progress, do_job) && lu.finish();
  return done ? lu.info() : core::kernel_failed;
}

}  // namespace ozr::lapack

#define OZR_EXPORT_GETRF(p, T)                                                                            \
  template decltype(ozr::lapack::getrf<T>) ozr::lapack::getrf<T>;                                         \
  void ozr_lapack_##p##getrf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, int64_t* ipiv, \
                             int64_t* info) {                                                             \
    *info = ozr::lapack::getrf<T>(*m, *n, a, *lda, ipiv);                                                 \
  }
OZR_FOR_ALL_TYPES(OZR_EXPORT_GETRF)
