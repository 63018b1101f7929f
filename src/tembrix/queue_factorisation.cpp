// Left-looking supernodal factorisation by a team. Whoever is free takes the next group or supernode of the schedule,
// fills its panel from the matrix, subtracts the update of each source as soon as that is factored, factors
// the panel and raises its flag. Sources stand earlier in the schedule, so somebody is at work on them and
// every wait ends. They are applied in the order of their list: all teams give the same bits.
//
// With a Schur block the first pass brings the trailing supernodes up to date with the others and writes them
// out. A second one may then factorise them.
//
// The calling thread tells the progress handler how far all have come: now and then, and at the end, as others may have
// done all the work.
//
// The first failure goes to the error word and stops all workers. Supernodes without a flag then hold nothing
// of use, and neither does the one that failed.

#include "src/tembrix/queue_factorisation.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <thread>
#include <utility>

#include "src/runtime/backoff.h"
#include "src/runtime/parallel.h"
#include "src/tembrix/factor_arguments.h"
#include "src/tembrix/factor_progress.h"
#include "src/tembrix/schur_block.h"

namespace ozr::tembrix {
namespace {

template <class T, class Int>
class queue_factorisation {
 public:
  explicit queue_factorisation(const factor_arguments<T, Int>& given)
      : given_(given),
        factor_(given),
        view_(factor_.view()),
        first_trailing_(view_.supernodes + 1),
        progress_(factor_stage, given.total_work, false) {
    if (given.schur_mode != 0 && given.schur_size > 0)
      first_trailing_ = given.column_supernode[given.order - given.schur_size];
  }

  void run(std::int64_t team) {
    clear_flags();
    if (!factor_.is_possible()) return factor_.report({}, factorisation_failed);
    const bool has_schur_block = first_trailing_ <= view_.supernodes;
    if (has_schur_block) std::fill_n(given_.schur_block, schur_rows().size() * schur_rows().size(), T(0));
    run_pass(team, 0);
    if (has_schur_block && given_.schur_mode == 2) {
      completing_ = true;
      run_pass(team, first_trailing_ - 1);
    }
    if (!has_failed()) ask_handler();
    factor_.report(counts_, error_);
  }

 private:
  range schur_rows() const { return view_.rows_of({first_trailing_, view_.supernodes}); }

  // The word says nothing about other memory, and the end of the region orders it for the report.
  bool has_failed() const { return error_.load(std::memory_order_relaxed) != 0; }
  void fail(Int error) {
    Int none = 0;
    error_.compare_exchange_strong(none, error, std::memory_order_relaxed);
  }

  // A flag publishes its panel, and a failure at that panel.
  std::atomic_ref<Int> flag(std::int64_t s) const { return std::atomic_ref(given_.factored[s - 1]); }
  // False when the factorisation has failed.
  bool wait_for(std::int64_t s) const {
    for (backoff wait; flag(s).load(std::memory_order_acquire) == 0 && !has_failed();) wait.pause();
    return !has_failed();
  }

  std::int64_t scheduled() const { return given_.scheduled > 0 ? given_.scheduled : view_.supernodes; }

  // Panels that stay count as made.
  void clear_flags() {
    std::fill_n(given_.factored, view_.supernodes, given_.scheduled > 0);
    if (given_.scheduled > 0) progress_.add(given_.total_work);
    for (std::int64_t k = 0; k < given_.scheduled; ++k) {
      const std::int64_t s = std::abs(given_.schedule[k]);
      given_.factored[s - 1] = 0;
      progress_.add(-work_of(view_.panel(s)));
    }
  }

  // Works through the schedule from a place on, counted from 0. Groups go whole, the others one by one.
  void run_pass(std::int64_t team, std::int64_t begin) {
    const std::int64_t groups = begin == 0 ? given_.groups : 0;
    if (groups > 0) begin = given_.group_start[groups];
    const std::int64_t count = groups + scheduled() - begin;
    if (count < 1) return;
    alignas(64) std::atomic<std::int64_t> next{0};  // it orders nothing: the flags do
    parallel_run(std::clamp<std::int64_t>(team, 1, count), [&](std::int64_t) {
      supernode_worker<T, Int> worker = factor_.make_worker();
      if (!worker) return fail(factorisation_without_memory);
      std::int64_t untold = 0;  // of this thread's work
      while (!has_failed()) {
        const std::int64_t taken = next.fetch_add(1, std::memory_order_relaxed);
        if (taken >= count) break;
        range mine{begin + taken - groups, begin + taken - groups + 1};
        if (taken < groups) mine = {given_.group_start[taken], given_.group_start[taken + 1]};
        for (std::int64_t k = mine.begin; k < mine.end && !has_failed(); ++k) {
          const std::int64_t s = given_.schedule ? std::abs(given_.schedule[k]) : k + 1;
          process(worker, s);
          untold += work_of(view_.panel(s));
          if (untold < least_told_) continue;
          progress_.add(std::exchange(untold, 0));
          if (std::this_thread::get_id() == caller_) ask_handler();
        }
      }
      progress_.add(untold);
      const std::lock_guard lock(counts_mutex_);
      counts_ += worker.counts();
    });
  }

  void ask_handler() {
    if (progress_.must_stop()) fail(factorisation_stopped);
  }

  void process(supernode_worker<T, Int>& worker, std::int64_t s) {
    const panel<T, Int> target = view_.panel(s);
    const bool keeps_diagonals = given_.diagonal_option == 1;
    worker.begin(target);
    if (!completing_ && given_.entry_start) {
      if (keeps_diagonals) worker.copy_given_diagonal(factor_.entries(), given_.input_diagonal);
      worker.assemble(factor_.entries());
    }

    const range sources = given_.sources_of(s);
    for (std::int64_t k = sources.begin; k < sources.end; ++k) {
      const std::int64_t source = given_.update_source[k];
      if ((source >= first_trailing_) != completing_) continue;
      if (!wait_for(source)) return;
      worker.update(view_.panel(source).read_only(), given_.update_rows[k]);
    }

    if (s >= first_trailing_ && !completing_) {
      const range rows = schur_rows();
      return store_schur_panel(target.read_only(), factor_.form(), rows.begin, rows.size(),
                               given_.schur_block);
    }
    const pivot_counts before = worker.counts();
    const std::int64_t failed_column = worker.factor();
    if (given_.counts_of_supernode) given_.counts_of_supernode[s - 1] = worker.counts() - before;
    if (failed_column != 0) fail(factor_.error_at(failed_column));
    flag(s).store(1, std::memory_order_release);
    for (std::int64_t i = 0; keeps_diagonals && failed_column == 0 && i < target.width; ++i) {
      const T x = target.diagonal[i + i * target.height];
      given_.factor_diagonal[target.first_row + i] = factor_.is_definite() ? x * x : x;
    }
  }

  const factor_arguments<T, Int>& given_;
  const launched_factor<T, Int> factor_;
  const factor_view<T, Int>& view_;
  std::int64_t first_trailing_;  // supernode of the Schur block
  bool completing_ = false;      // the second pass
  factor_progress<T, Int> progress_;
  // Small supernodes take less time than to tell of them.
  const std::int64_t least_told_ = std::max<std::int64_t>(given_.total_work / 1000, 10'000);
  const std::thread::id caller_ = std::this_thread::get_id();
  std::atomic<Int> error_{0};
  core::mutex counts_mutex_;
  pivot_counts counts_;
};

}  // namespace

template <class T, class Int>
void factorise_by_queue(const factor_arguments<T, Int>& given, std::int64_t team) {
  queue_factorisation<T, Int>(given).run(team);
}

}  // namespace ozr::tembrix

#define OZR_EXPORT_QUEUE(mark, field, Int, T)                                                           \
  template decltype(ozr::tembrix::factorise_by_queue<T, Int>) ozr::tembrix::factorise_by_queue<T, Int>; \
  OZR_DEFINE_LAUNCHER(ozr_pds_##mark##blkl_ll_##field, OZR_QUEUE_ARGUMENTS, T, Int, factorise_by_queue) \
  OZR_DEFINE_LAUNCHER(ozr_pds_##mark##blkl_ll_vbsr_##field, OZR_VBSR_QUEUE_ARGUMENTS, T, Int,           \
                      factorise_by_queue)
OZR_FOR_TEMBRIX_ELEMENTS(OZR_EXPORT_QUEUE)
