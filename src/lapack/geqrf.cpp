// QR factorisation, A = Q R, by block columns from left to right. A factored block column is a panel,
// whose reflectors together are I - V T V^H. Applying it to a column on its right brings that column one
// step forward:
//
//   A := A - V T^H V^H A      larfb
//
// As many workers as the budget allows ask the core's progress service for jobs. Panels are on the critical
// path, so each is factored as soon as its column is up to date, while the other columns still take their
// updates. The first and the last panel, which nothing else runs beside, are shared by all threads, and a
// matrix much taller than wide is one such panel.
//
// Small problems, invalid arguments and calls without memory go to the core's sequential routine.

#include "src/lapack/geqrf.h"

#include <algorithm>

#include "common/core/blas.h"
#include "common/core/lapack.h"
#include "common/core/progress.h"
#include "common/core/reflectors.h"
#include "common/workspace.h"
#include "src/blas/drivers.h"
#include "src/lapack/block_columns.h"
#include "src/lapack/geqr_panel.h"
#include "src/lapack/run_jobs.h"
#include "src/lapack/work_array.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::lapack {
namespace {

template <class T>
class block_qr {
 public:
  // `work` has widest * (diagonal + columns) elements.
  block_qr(std::int64_t m, std::int64_t diagonal, T* a, std::int64_t lda, T* tau, const block_columns& blocks,
           std::int64_t widest, T* work, const qr_sizes& sizes)
      : m_(m),
        a_(a),
        lda_(lda),
        tau_(tau),
        blocks_(blocks),
        ldt_(widest),
        factors_(work),
        scratch_(work + widest * diagonal),
        sizes_(sizes) {}

  // Factors a panel whose column is up to date, on all threads or on this one.
  void factor(std::int64_t panel, bool shared) const {
    const range columns = blocks_[panel];
    factor(columns, factor_of(columns), shared);
  }

  // Applies a panel to neighbouring block columns.
  void apply(std::int64_t panel, range blocks) const {
    const range vectors = blocks_[panel], columns = blocks_[blocks];
    core::larfb(side::left, transpose::conjugate, core::q_form::qr, m_ - vectors.begin, columns.size(),
                vectors.size(), at(vectors.begin, vectors.begin), lda_, factor_of(vectors), ldt_,
                at(vectors.begin, columns.begin), lda_, scratch_ + columns.begin * ldt_, columns.size());
  }

 private:
  T* at(std::int64_t row, std::int64_t column) const { return a_ + row + column * lda_; }
  T* factor_of(range columns) const { return factors_ + columns.begin * ldt_; }

  void factor(range columns, T* t, bool shared) const {
    const std::int64_t rows = m_ - columns.begin, width = columns.size();
    T* const a = at(columns.begin, columns.begin);
    T* const tau = tau_ + columns.begin;
    constexpr double computing = is_complex<T> ? 2 : 1;  // for each byte
    if (!shared || computing * transfer_time<T>(rows * width) < sizes_.shared_panel)
      return core::laqrf(rows, width, a, lda_, tau, t, ldt_);
    if (width <= sizes_.narrow_panel) return factor_tall_panel(rows, width, a, lda_, tau, t, ldt_);
    // Long products between the halves take most of the time, and threads share them.
    const std::int64_t middle = columns.begin + width / 2;
    const range left{columns.begin, middle}, right{middle, columns.end};
    T* const between = t + left.size() * ldt_;
    factor(left, t, true);
    apply(left, t, right, between);
    factor(right, between + left.size(), true);
    join(left, t, right, between);
  }

  // C := C - V T^H V^H C for some columns C, with room for V^H C.
  void apply(range vectors, const T* t, range columns, T* product) const {
    const std::int64_t k = vectors.size(), n = columns.size(), rows = m_ - vectors.end;
    const T* const v = at(vectors.begin, vectors.begin);
    T* const c = at(vectors.begin, columns.begin);
    const auto multiply = [&](triangle uplo, transpose trans, diagonal diag, const T* by, std::int64_t ld) {
      core::trmm(side::left, uplo, trans, diag, k, n, T(1), by, ld, product, ldt_);
    };
    core::lacpy(k, n, c, lda_, product, ldt_);
    multiply(triangle::lower, transpose::conjugate, diagonal::unit, v, lda_);
    blas::gemm(transpose::conjugate, transpose::no, k, n, rows, T(1), v + k, lda_, c + k, lda_, T(1), product,
               ldt_);
    multiply(triangle::upper, transpose::conjugate, diagonal::stored, t, ldt_);
    blas::gemm(transpose::no, transpose::no, rows, n, k, T(-1), v + k, lda_, product, ldt_, T(1), c + k,
               lda_);
    multiply(triangle::lower, transpose::no, diagonal::unit, v, lda_);
    for (std::int64_t j = 0; j < n; ++j) core::axpy(k, T(-1), product + j * ldt_, 1, c + j * lda_, 1);
  }

  // Completes the factor of two neighbours, T(left, right) := -T(left) V(left)^H V(right) T(right).
  void join(range left, const T* t, range right, T* between) const {
    const std::int64_t k = left.size(), n = right.size();
    const T* const beside = at(right.begin, left.begin);  // V(left) in the rows where V(right) begins
    const T* const v = at(right.begin, right.begin);
    for (std::int64_t j = 0; j < n; ++j)
      for (std::int64_t i = 0; i < k; ++i) between[i + j * ldt_] = conjugate(beside[j + i * lda_]);
    core::trmm(side::right, triangle::lower, transpose::no, diagonal::unit, k, n, T(1), v, lda_, between,
               ldt_);
    blas::gemm(transpose::conjugate, transpose::no, k, n, m_ - right.end, T(1), beside + n, lda_, v + n, lda_,
               T(1), between, ldt_);
    core::trmm(side::left, triangle::upper, transpose::no, diagonal::stored, k, n, T(-1), t, ldt_, between,
               ldt_);
    core::trmm(side::right, triangle::upper, transpose::no, diagonal::stored, k, n, T(1), between + k, ldt_,
               between, ldt_);
  }

  const std::int64_t m_;
  T* const a_;
  const std::int64_t lda_;
  T* const tau_;
  const block_columns& blocks_;
  const std::int64_t ldt_;
  T* const factors_;  // T of each panel, one beside the other
  T* const scratch_;  // as many elements for each column of A
  const qr_sizes& sizes_;
};

}  // namespace

template <class T>
std::int64_t geqrf(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, T* tau, T* work,
                   std::int64_t lwork, const qr_sizes& sizes) {
  const auto sequential = [&](T* array, std::int64_t length) {
    return core::geqrf(m, n, a, lda, tau, array, length);
  };
  const std::int64_t threads = thread_budget(), k = std::min(m, n);
  work_array<T> array(work, lwork);
  if (k == 0) {
    array.tell(1);
    return 0;
  }
  constexpr std::int64_t tiny = 10;  // for these even the core's advice takes too long
  if (std::max(m, n) < tiny || k < 0 || lda < m) return sequential(work, lwork);

  constexpr core::routine_name<T> name("GEQRF");
  const std::int64_t nb = core::tuning(core::query::block, name, " ", m, n, threads, -1);
  constexpr std::int64_t small = 32;  // columns that are best taken one by one
  if (nb < k && k <= small) {
    if (!array.is_query()) core::geqr2(m, n, a, lda, tau, work);
    array.tell(n * threads);
    return 0;
  }
  const std::int64_t best_length = nb * (k + n);
  const bool by_blocks =
      nb > 1 && core::tuning(core::query::shortest_in_blocks, name, " ", m, n, threads, -1) <= k;
  if (array.is_query()) {
    if (!by_blocks) return sequential(work, lwork);
    array.tell(best_length);
    return 0;
  }
  if (!by_blocks) return array.lend_to(sequential);

  constexpr std::int64_t least_blocks = 12;  // panels must not take longer than the updates of what is left
  const block_columns blocks(k, n, nb, least_blocks);
  const workspace<std::int64_t> state(blocks ? core::panel_progress::words(blocks.count()) : -1);
  T* const own = state ? array.take(best_length) : nullptr;
  if (!own) return array.lend_to(sequential);

  const block_qr<T> qr(m, k, a, lda, tau, blocks, nb, own, sizes);
  if (blocks.corner() > 0) {
    const std::int64_t longest_run = core::tuning(core::query::longest_run, name, " ", m, n, threads, -1);
    core::panel_progress progress(state.data(), threads, blocks.count(), blocks.corner(), longest_run);
    qr.factor(0, true);
    static_cast<void>(run_jobs(threads, progress, [&](const core::panel_progress::job& job) {
      for (std::int64_t panel = job.panels.begin; panel < job.panels.end; ++panel)
        qr.apply(panel, job.columns);
      if (job.factor) qr.factor(job.columns.begin, false);
      return true;
    }));
  }
  // The columns of a wide matrix wait for the last panel as well.
  const std::int64_t last = blocks.corner(), waiting = blocks.count() - last - 1;
  qr.factor(last, true);
  if (waiting > 0) {
    parallel_pieces(threads, waiting, [&](std::int64_t piece) {
      qr.apply(last, {last + 1 + piece, last + 2 + piece});
    });
  }
  return 0;
}

}  // namespace ozr::lapack

#define OZR_EXPORT_GEQRF(p, T)                                                                              \
  template decltype(ozr::lapack::geqrf<T>) ozr::lapack::geqrf<T>;                                           \
  void ozr_lapack_##p##geqrf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, T* work, \
                             const int64_t* lwork, int64_t* info) {                                         \
    *info = ozr::lapack::geqrf(*m, *n, a, *lda, tau, work, *lwork);                                         \
  }
OZR_FOR_ALL_TYPES(OZR_EXPORT_GEQRF)
