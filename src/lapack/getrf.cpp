// LU factorisation with partial pivoting, A = P L U, by block columns from left to right. A factored block
// column is a panel. Applying it to a column on its right brings that column one step forward:
//
//   interchange the rows of A as the panel did      laswp
//   U := L(panel)^-1 A(rows of the panel)           trsm
//   A := A - L(below the panel) U                   gemm
//
// As many workers as the budget allows ask the core's progress service for jobs. Panels are on the
// critical path, so each is factored as soon as its column is up to date, while the other columns still
// take their updates.
//
// When a kernel of the core fails, info is -1002 and the matrix is left half factored. Without memory the
// core's sequential routine does the work.

#include "src/lapack/getrf.h"

#include <algorithm>
#include <optional>

#include "common/core/blas.h"
#include "common/core/gemm_kernels.h"
#include "common/core/lapack.h"
#include "common/core/progress.h"
#include "common/workspace.h"
#include "src/lapack/block_columns.h"
#include "src/lapack/packed_panels.h"
#include "src/lapack/run_jobs.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::lapack {
namespace {

template <class T>
class block_lu {
 public:
  block_lu(std::int64_t m, T* a, std::int64_t lda, std::int64_t* ipiv, const block_columns& blocks,
           std::int64_t threads, const lu_sizes& sizes)
      : m_(m), a_(a), lda_(lda), ipiv_(ipiv), blocks_(blocks), threads_(threads), sizes_(sizes) {}

  std::int64_t info() const { return info_; }

  // Lets the core keep panels packed for their updates.
  void keep_packed() { packed_.emplace(product(blocks_[0], blocks_[0], {blocks_[0].end, m_})); }

  // Factors a panel whose column is up to date.
  [[nodiscard]] bool factor(std::int64_t panel, std::int64_t threads) {
    const range columns = blocks_[panel];
    if (!factor(columns, threads)) return false;
    if (packed_)
      packed_->pack(panel, product(columns, columns, {columns.end, m_}), blocks_.count() - panel - 1);
    return true;
  }

  // Applies a panel to neighbouring block columns.
  void apply(std::int64_t panel, range blocks) {
    const range diagonal = blocks_[panel], columns = blocks_[blocks];
    solve_rows(diagonal, columns);
    const trailing_product<T> rest = product(diagonal, columns, {diagonal.end, m_});
    const bool packed = packed_ && packed_->holds(panel);
    if (!packed || !packed_->multiply(panel, rest)) subtract(rest);
    if (packed) packed_->leave(panel, rest, blocks.size());
  }

  // Factors the corner and brings the rows of all panels into their final order. Columns behind the diagonal
  // have taken all panels and get their rows of U.
  [[nodiscard]] bool finish() {
    const range corner = blocks_[blocks_.corner()];
    if (!factor(corner, threads_)) return false;
    parallel_pieces(threads_, blocks_.count(), [&](std::int64_t block) {
      const range columns = blocks_[block];
      if (columns.begin < corner.begin) interchange_rows({columns.end, corner.end}, columns);
      if (columns.begin > corner.begin) solve_rows(corner, columns);
    });
    return true;
  }

 private:
  T* at(std::int64_t row, std::int64_t column) const { return a_ + row + column * lda_; }

  // Makes the interchanges of some pivots in some columns.
  void interchange_rows(range pivots, range columns) const {
    core::laswp(columns.size(), at(0, columns.begin), lda_, pivots.begin + 1, pivots.end, ipiv_);
  }

  // Gives columns the rows of U that belong to a factored part of the diagonal.
  void solve_rows(range diagonal, range columns) const {
    interchange_rows(diagonal, columns);
    core::trsm(side::left, triangle::lower, transpose::no, diagonal::unit, diagonal.size(), columns.size(),
               T(1), at(diagonal.begin, diagonal.begin), lda_, at(diagonal.begin, columns.begin), lda_);
  }

  // What a factored part of the diagonal contributes to some rows below it: A := A - L U.
  trailing_product<T> product(range diagonal, range columns, range rows) const {
    return {rows.size(),
            columns.size(),
            diagonal.size(),
            at(rows.begin, diagonal.begin),
            at(diagonal.begin, columns.begin),
            at(rows.begin, columns.begin),
            lda_};
  }
  static void subtract(const trailing_product<T>& p) {
    core::gemm(transpose::no, transpose::no, p.rows, p.columns, p.inner, T(-1), p.a, p.ld, p.b, p.ld, T(1),
               p.c, p.ld);
  }

  // Factors the rows from the diagonal down of some columns.
  bool factor(range columns, std::int64_t threads) {
    const std::int64_t rows = m_ - columns.begin, width = columns.size();
    if (threads > 1 && width > sizes_.narrow_panel && transfer_time<T>(rows * width) >= sizes_.shared_panel) {
      // The left half updates the right one, which takes most of the time, on all threads that are free.
      const std::int64_t middle = columns.begin + width / 2;
      const range left{columns.begin, middle}, right{middle, columns.end};
      if (!factor(left, threads)) return false;
      solve_rows(left, right);
      parallel_run(threads, [&](std::int64_t part) {
        const range below = share(part, threads, m_ - middle);
        subtract(product(left, right, {middle + below.begin, middle + below.end}));
      });
      if (!factor(right, threads)) return false;
      interchange_rows(right, left);
      return true;
    }
    std::int64_t zero_pivot = 0;
    std::int64_t* const ipiv = ipiv_ + columns.begin;
    if (!core::getrf_local(rows, width, at(columns.begin, columns.begin), lda_, ipiv, zero_pivot,
                           columns.begin)) {
      return false;
    }
    if (info_ == 0 && zero_pivot > 0) info_ = columns.begin + zero_pivot;
    for (std::int64_t i = 0; i < width; ++i) ipiv[i] += columns.begin;
    return true;
  }

  const std::int64_t m_;
  T* const a_;
  const std::int64_t lda_;
  std::int64_t* const ipiv_;
  const block_columns& blocks_;
  const std::int64_t threads_;
  const lu_sizes& sizes_;
  std::int64_t info_ = 0;  // panels are factored one after another
  std::optional<packed_panels<T>> packed_;
};

}  // namespace

template <class T>
std::int64_t getrf(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, std::int64_t* ipiv,
                   const lu_sizes& sizes) {
  if (m < 0 || n < 0 || lda < m) return core::getrf(m, n, a, lda, ipiv);  // reports it
  if (m == 0 || n == 0) return 0;
  const auto sequential = [&] {
    std::int64_t info = 0;
    return core::getrf_local(m, n, a, lda, ipiv, info, 0) ? info : core::kernel_failed;
  };
  constexpr core::routine_name<T> name("GETRF");
  const std::int64_t budget = thread_budget(), pivots = std::min(m, n);
  // Blocks on all threads (0) or on this one (2), or else LAPACK's own way.
  const std::int64_t way = core::tuning(core::query::way, name, " ", m, n, budget, -1),
                     threads = way == 0 ? budget : 1;
  if (way == 1) return sequential();
  const std::int64_t nb = core::tuning(core::query::block, name, " ", m, n, threads, -2);
  if (nb <= 1 || nb >= pivots) return sequential();
  constexpr std::int64_t least_blocks = 12;  // panels must not take longer than the updates of what is left
  const block_columns blocks(pivots, n, nb, least_blocks);
  const workspace<std::int64_t> state(blocks ? core::panel_progress::words(blocks.count()) : -1);
  if (!state) return sequential();

  block_lu<T> lu(m, a, lda, ipiv, blocks, threads, sizes);
  if (pivots >= sizes.packed_panels && pivots > 2 * nb && core::kernel_version() >= 2) lu.keep_packed();
  const std::int64_t longest_run = core::tuning(core::query::longest_run, name, " ", m, n, threads, -1);
  core::panel_progress progress(state.data(), threads, blocks.count(), blocks.corner(), longest_run);
  const auto do_job = [&](const core::panel_progress::job& job) {
    for (std::int64_t panel = job.panels.begin; panel < job.panels.end; ++panel) lu.apply(panel, job.columns);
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
