// What a rank does when a distributed record is factorised: the steps of level_factor.h on this rank's storage
// or, with the factor on disk, on the run that lies in the buffers.
//
// On disk a panel meets its sources in the same order as in memory, after the matrix, and so has the same bits.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/tembrix/preparation_steps.h"
#include "src/tembrix/factor_arguments.h"
#include "src/tembrix/factor_progress.h"
#include "src/tembrix_cluster/entries.h"
#include "src/tembrix_cluster/level_factor.h"
#include "src/tembrix_cluster/record/levels.h"
#include "src/tembrix_cluster/record/place_values.h"

namespace ozr::tembrix {

//   alone      factorises a run whose sources are all this rank's. On disk it lies in the buffers, where `prepare`
//              has put the matrix and the updates of all panels before the run.
//   update     subtracts what the lower levels of all members contribute to a level. On disk it subtracts the loaded
//              sources of this rank from one member's run in the update area, which is clear at first, and first puts
//              the matrix there if the run is this rank's.
//   together   factorises the runs of all members, once they have their sums.
enum class task { alone, prepare, update, together };

template <class T, class Int>
class rank_task {
 public:
  // With a failure in `status` it only makes its exchanges.
  rank_task(const pds_factor_record<Int>& record, const std::int16_t* line_sizes, task what,
            supernode_range run, int level, std::int64_t status)
      : record_(record),
        level_(record, level),
        run_(run),
        on_disk_(is_out_of_core(record)),
        storage_(storage_for(what)),
        worker_(panel_bounds::of(storage_.shape()), form_of(record),
                {static_cast<real_of<T>>(record.pivot_threshold), line_sizes,
                 line_sizes ? line_sizes + storage_.shape().order() : nullptr}),
        steps_{storage_, updates_of(record), worker_, room_of<T>(record), pivotal()} {
    steps_.failure.note(status);
    if (!worker_) steps_.failure.note(factorisation_without_memory);
  }

  // On disk an update takes the loaded sources from `first_source` on.
  void run(task what, std::int64_t first_source) {
    if (what == task::together || what == task::alone) {
      factor_progress<T, Int> progress = progress_so_far();
      const auto done = [&](const panel<T, Int>& p) {
        return progress.must_stop_after(p) ? factorisation_stopped : 0;
      };
      what == task::together ? steps_.factor_together(*level_, done)
                             : steps_.factor_alone(run_, placed_already, done);
    } else if (!on_disk_) {
      steps_.contribute(*level_, placed_already);
    } else if (!steps_.failure) {
      what == task::prepare ? prepare() : update_with_loaded(first_source);
    }
  }

  const pivot_counts& counts() const { return worker_.counts(); }
  std::int64_t status() const { return steps_.failure.status(); }

 private:
  static void placed_already(const panel<T, Int>&) {}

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

  // Rank 0 tells of its own share. Its supernodes ascend with the levels. A Schur block counts if it is factorised.
  factor_progress<T, Int> progress_so_far() const {
    const std::int64_t first = std::max(run_.first, pivotal().first);
    const std::int64_t end =
        record_.control[control::schur] == 2 ? record_.supernode_count + 1 : schur_supernodes(record_).first;
    std::int64_t before = 0, total = 0;
    for (std::int64_t s = 1; record_.rank == 0 && s < end; ++s) {
      if (record_.sn_owner[s - 1] != 0) continue;
      total += work_of(storage_.shape().shape(s));
      if (s < first) before = total;
    }
    return {cluster_factor_stage, total, record_.message_level != 0, before};
  }

  void place_matrix() const {
    for (std::int64_t s = run_.first; s <= run_.last; ++s) place_values(record_, storage_.panel(s));
  }

  // Each source is read once, into the update area.
  void prepare() {
    for (std::int64_t s = run_.first; s <= run_.last; ++s) clear_panel(storage_.panel(s));
    place_matrix();
    const supernode_range earlier = pivotal() & supernode_range{1, run_.first - 1};
    mark_sources(record_, run_, [&](Int s) { return s <= earlier.last; });
    const run_values<T> area = update_area_of<T>(record_);
    for (std::int64_t s = earlier.first; s <= earlier.last && !steps_.failure; ++s) {
      if (record_.ooc->resident[s - 1] != residence::needed) continue;
      record_panels<T, Int> source(record_, area.lower, area.upper,
                                   region_of(record_, record_.sn_level[s - 1]));
      steps_.failure.note(source.read({s, s}));
      if (!steps_.failure) steps_.update_targets(source.panel(s).read_only(), run_);
    }
  }

  void update_with_loaded(std::int64_t first) const {
    if (first == 1 && record_.sn_owner[run_.first - 1] == record_.rank) place_matrix();
    const pds_ooc_state& disk = *record_.ooc;
    const run_values<T> buffers = room_of<T>(record_);
    const factor_view<T, Int> loaded = view_in(record_, buffers.lower, buffers.upper);
    for (std::int64_t s = first; s < run_.first; ++s) {
      if (disk.resident[s - 1] != residence::loaded) continue;
      const std::int64_t in_upper = buffers.upper ? disk.upper_location[s - 1] : 0;
      steps_.update_targets(loaded.panel_at(s, disk.lower_location[s - 1], in_upper).read_only(), run_);
    }
  }

  const pds_factor_record<Int>& record_;
  const record_level<Int> level_;
  const supernode_range run_;
  const bool on_disk_;
  const level_storage<T, Int> storage_;
  supernode_worker<T, Int> worker_;
  level_factoriser<T, Int> steps_;
};

}  // namespace ozr::tembrix
