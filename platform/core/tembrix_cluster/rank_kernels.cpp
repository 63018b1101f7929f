// The kernels that factorise a distributed record: the steps of level_factor.h on this rank's storage or,
// with the factor on disk, on the run that lies in the buffers. common/core/rank_kernels.h tells what
// each does.
//
// On disk a panel meets its sources in the same order as in memory, after the matrix, and so has the
// same bits.
#include "common/core/rank_kernels.h"

#include <complex>

#include "common/tembrix/factor_arguments.h"
#include "common/tembrix/factor_progress.h"
#include "common/tembrix/preparation_steps.h"
#include "common/tembrix_cluster/entries.h"
#include "common/tembrix_cluster/level_factor.h"
#include "common/tembrix_cluster/place_values.h"
#include "common/tembrix_cluster/record_levels.h"
#include "ozr/types.h"

namespace ozr_core::tembrix {
namespace {

using namespace ozr;
using namespace ozr::tembrix;

// `together` and `alone` factorise; `prepare` and `update` bring in what earlier supernodes
// contribute. In memory those two do the same, and only on disk do they part.
enum class task { alone, prepare, update, together };

// Lives for one call: what must last goes into the record, the words and the statistics.
template <class T, class Int>
class rank_kernel {
 public:
  rank_kernel(const pds_factor_record<Int>& record, task what, supernode_range run, int level, Int* words)
      : record_(record),
        level_(record, level),
        run_(run),
        on_disk_(is_out_of_core(record)),
        words_(words),
        storage_(storage_for(what)),
        worker_(panel_bounds::of(storage_.shape()), form_of(record),
                {static_cast<real_of<T>>(record.pivot_threshold)}),
        steps_{storage_, updates_of(record), worker_, room_of<T>(record), pivotal()} {
    // A failure that comes in with the words is taken over before any work, so the steps on disk
    // are then skipped.
    steps_.failure.note(words[kernel_word::status]);
    if (!worker_) steps_.failure.note(factorisation_without_memory);
  }

  // Adds its counts to the caller's statistics but overwrites the status word.
  void run(task what, Int* statistics) {
    if (what == task::together || what == task::alone) {
      factor_progress<T, Int> progress = progress_so_far();
      // Turns a wish to stop into a status for the factoriser; 0 lets it go on.
      const auto done = [&](const panel<T, Int>& p) {
        return progress.must_stop_after(p) ? factorisation_stopped : 0;
      };
      what == task::together ? steps_.factor_together(*level_, done)
                             : steps_.factor_alone(run_, placed_already, done);
    } else if (!on_disk_) {
      // The owner is counted from the level's first rank: owner 6 in a level that starts at rank 4
      // gives 2.
      steps_.contribute(*level_, record_.sn_owner[run_.first - 1] - level_->first_rank, placed_already);
    } else if (!steps_.failure) {
      what == task::prepare ? prepare() : update_with_loaded();
    }
    const auto [replaced, positive, negative] = worker_.counts();
    statistics[0] += replaced, statistics[1] += positive, statistics[2] += negative;
    words_[kernel_word::status] = static_cast<Int>(steps_.failure.status());
  }

 private:
  // The callback where a panel needs nothing more: on disk, prepare() or update_with_loaded() has
  // called place_matrix().
  static void placed_already(const panel<T, Int>&) {}

  // On disk the targets lie in the room for `alone` and `prepare`, and in the update area for the
  // others. Sources take the opposite place, so that reading one never overwrites a target.
  level_storage<T, Int> storage_for(task what) const {
    if (!on_disk_) return {view_of<T>(record_), level_->tree, record_.rank};
    const run_values<T> at =
        what == task::alone || what == task::prepare ? room_of<T>(record_) : update_area_of<T>(record_);
    return {view_in(record_, at.lower, at.upper), what == task::together ? level_->own() : run_};
  }

  // A Schur block is factorised in a pass of its own.
  supernode_range pivotal() const {
    const supernode_range schur = schur_supernodes(record_);
    return record_.schur_completion ? schur : supernode_range{1, schur.first - 1};
  }

  // Rank 0 tells of its own share. Its supernodes ascend with the levels.
  factor_progress<T, Int> progress_so_far() const {
    // Sums rank 0's work, and apart from it the work that lies before this run. If it owns
    // supernodes 1, 2 and 5 with work 10, 20 and 30, a run from 5 on starts with 30 of 60 done. On
    // other ranks both stay 0.
    const int64_t first = std::max(run_.first, pivotal().first);
    int64_t before = 0, total = 0;
    for (int64_t s = 1; record_.rank == 0 && s <= record_.supernode_count; ++s) {
      if (record_.sn_owner[s - 1] != 0) continue;
      total += work_of(storage_.shape().shape(s));
      if (s < first) before = total;
    }
    return {cluster_factor_stage, total, record_.message_level != 0, before};
  }

  void place_matrix() const {
    for (int64_t s = run_.first; s <= run_.last; ++s) place_values(record_, storage_.panel(s));
  }

  // Each source is read once, into the update area.
  void prepare() {
    for (int64_t s = run_.first; s <= run_.last; ++s) clear_panel(storage_.panel(s));
    place_matrix();
    // Only sources of the same pass count. With a Schur block from 9 on, a run from 11 on takes 9
    // and 10 in the completing pass; a run from 5 on takes 1 to 4 in the usual one. A run that
    // starts at 1 has none.
    const supernode_range earlier = pivotal() & supernode_range{1, run_.first - 1};
    mark_sources(record_, run_, [&](Int s) { return s <= earlier.last; });
    const run_values<T> area = update_area_of<T>(record_);
    for (int64_t s = earlier.first; s <= earlier.last && !steps_.failure; ++s) {
      // Sources marked `loaded` are passed over here; update_with_loaded() is what takes those.
      if (record_.ooc->resident[s - 1] != residence::needed) continue;
      // Every source uses the same area, so it must reach its targets before the next is read. Its
      // region is that of its own level, which needn't be this kernel's.
      record_panels<T, Int> source(record_, area.lower, area.upper,
                                   region_of(record_, record_.sn_level[s - 1]));
      steps_.failure.note(source.read({s, s}));
      // After a failed read the area isn't applied, and the loop ends.
      if (!steps_.failure) steps_.update_targets(source.panel(s).read_only(), run_);
    }
  }

  // Goes on from the source that the words name up to the run, and leaves that word as it is. With
  // 5 there and a run from 9 on, it looks at 5 to 8. The matrix goes in only at 1, before any
  // source, and only on the rank that owns the run's first supernode.
  void update_with_loaded() const {
    const int64_t first = words_[kernel_word::next_source];
    if (first == 1 && record_.sn_owner[run_.first - 1] == record_.rank) place_matrix();
    const pds_ooc_state& disk = *record_.ooc;
    const run_values<T> buffers = room_of<T>(record_);
    const factor_view<T, Int> loaded = view_in(record_, buffers.lower, buffers.upper);
    for (int64_t s = first; s < run_.first; ++s) {
      if (disk.resident[s - 1] != residence::loaded) continue;
      const int64_t in_upper = buffers.upper ? disk.upper_location[s - 1] : 0;
      steps_.update_targets(loaded.panel_at(s, disk.lower_location[s - 1], in_upper).read_only(), run_);
    }
  }

  // The order of these members matters: storage_for() reads the first four, and the worker and the
  // steps are built from the storage.
  const pds_factor_record<Int>& record_;
  const record_level<Int> level_;
  const supernode_range run_;
  const bool on_disk_;
  Int* const words_;
  const level_storage<T, Int> storage_;
  supernode_worker<T, Int> worker_;
  level_factoriser<T, Int> steps_;
};

}  // namespace

#define OZR_EXPORT_KERNEL(name, what, Int, T)                                                               \
  extern "C" OZR_API void name(pds_factor_record<Int>* record, Int, Int, void*, void*, Int first, Int last, \
                               Int level, Int* statistics, Int* words) {                                    \
    rank_kernel<T, Int>(*record, task::what, {first, last}, level, words).run(task::what, statistics);      \
  }
// Four entry points for each pair of element and index type, one for each task.
#define OZR_EXPORT(b, field, Int, T)                                              \
  OZR_EXPORT_KERNEL(ozr_cpds_##b##cpds_fct_single_##field, alone, Int, T)         \
  OZR_EXPORT_KERNEL(ozr_cpds_##b##cpds_fct_right_single_##field, prepare, Int, T) \
  OZR_EXPORT_KERNEL(ozr_cpds_##b##cpds_fct_update_##field, update, Int, T)        \
  OZR_EXPORT_KERNEL(ozr_cpds_##b##cpds_fct_right_##field, together, Int, T)
OZR_FOR_TEMBRIX_ELEMENTS(OZR_EXPORT)

}  // namespace ozr_core::tembrix
