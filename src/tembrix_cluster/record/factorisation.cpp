// The factorisation of a distributed factor record, level by level from the leaves:
//
//   alone:   the rank factorises its run; on disk in pieces that fit the buffers
//   shared:  for each member: its run = the sum of what all members' lower levels contribute; then all factorise
//
// After it rank 0 collects the Schur block, and the ranks add up their statistics and share their pivots.
//
// A rank that has failed goes on with every exchange of its groups, and in the end all have the same status.
#include <algorithm>
#include <complex>
#include <cstdint>

#include "ozr/types.h"
#include "src/tembrix/record/one_based_ranges.h"
#include "src/tembrix/schur_block.h"
#include "src/tembrix_cluster/record/rank_task.h"
#include "src/tembrix_cluster/record/steps.h"

namespace ozr::tembrix {
namespace {

// The factor's two triangles travel as separate messages, and a tag of its own for each keeps a
// panel's lower values apart from its upper ones.
constexpr int lower_panel_tag = 91, upper_panel_tag = 92;

// One object serves one factorisation. Its steps share `status_`: the first failure stays there,
// later work on the disk is skipped because of it, and exchanges still take place, so that no rank
// waits for one that has failed.
template <class T, class Int>
class rank_factorisation {
 public:
  rank_factorisation(const record_ranks<Int>& ranks, const std::int16_t* line_sizes)
      : ranks_(ranks),
        record_(ranks.record),
        line_sizes_(line_sizes),
        shape_(shape_of(record_)),
        form_(form_of(record_)),
        schur_(schur_supernodes(record_)),
        on_disk_(is_out_of_core(record_)) {}

  std::int64_t run() {
    // This test comes before any work, and its result is common to all ranks, so they either all
    // leave here or all go on.
    if (!ranks_.all(!on_disk_ || buffers_hold_every_panel())) return step_status::no_memory;
    // Must live until run() returns: is_idle, record_level and region_of read range tables that
    // count from 1.
    const one_based_ranges shifted(record_);
    if (record_.message_level == 1) report_memory();
    std::fill_n(static_cast<T*>(record_.scratch_values), record_.scratch_length, T(0));
    if (ranks_.is_root() && record_.message_level != 0) core::open_per_cent_display<T, Int>();

    record_.schur_completion = 0;
    for (int level = 0; level < record_.group_pair_count; ++level) {
      // The test is for the group, not for this rank. A rank with an empty run of its own still
      // enters when others of its group have supernodes, because it has to take part in their
      // sums.
      if (!is_idle(record_, level)) factorise(*record_level<Int>(record_, level));
    }
    // The block is collected only if no rank has failed. What fails from here on is found by the
    // second agree below.
    if (!schur_.empty() && ranks_.agree(status()) == 0) {
      collect_schur_block();
      // The last level is factorised only after the block has been collected, so rank 0 gets the
      // values from before that step.
      if (record_.control[control::schur] == 2) {
        record_.schur_completion = 1;
        factorise_together(*record_level<Int>(record_, record_.group_pair_count - 1));
      }
    }
    // A positive status becomes not_definite, while a negative one is returned as it is.
    // Statistics and pivots are shared on success only.
    if (const std::int64_t agreed = ranks_.agree(status()))
      return agreed > 0 ? step_status::not_definite : agreed;
    if (form_.kind != factor_kind::cholesky) share_statistics();
    if (form_.has_diagonal_step()) share_pivots();
    return 0;
  }

 private:
  Int status() const { return status_; }
  void note(std::int64_t outcome) {
    if (status_ == 0) status_ = static_cast<Int>(outcome);
  }
  // The task starts with the present status and hands back its own, so a failure passes from task
  // to task. It is called after a failure too. `first_source` lets an update go on behind the
  // sources that earlier calls have used.
  void perform(task what, supernode_range of, int level, std::int64_t first_source = 1) {
    rank_task<T, Int> steps(record_, line_sizes_, what, of, level, status_);
    steps.run(what, first_source);
    const auto [replaced, positive, negative] = steps.counts();
    statistics_[0] += replaced, statistics_[1] += positive, statistics_[2] += negative;
    status_ = static_cast<Int>(steps.status());
  }
  run_lengths lengths(supernode_range run) const { return lengths_of(shape_, record_.both_triangles, run); }

  // The smaller of two limits counts: pieces are cut by the budget, and sources are loaded into
  // the source area. With a panel longer than that area, update_from_disk would stop at it in
  // every pass and never end.
  bool buffers_hold_every_panel() const {
    const std::int64_t room = std::min(record_.ooc->budget, source_area_length(record_));
    for (std::int64_t s = 1; s <= shape_.supernodes; ++s) {
      if (lengths({s, s}).lower > room) return false;
    }
    return true;
  }

  void report_memory() const {
    constexpr double megabyte = 1 << 20;
    ranks_.gather_everywhere(&record_.bytes_held, 1, record_.rank_mem_held);
    for (int rank = 0; ranks_.is_root() && rank < ranks_.size(); ++rank) {
      core::print("Memory allocated on phase %3d on Rank # %d\t%4.4lf MB\n", 22, rank,
                  record_.rank_mem_held[rank] / megabyte);
    }
  }

  // This rank's panels of a level on disk, by way of the given buffers.
  record_panels<T, Int> stored(int level, run_values<T> buffers) const {
    return {record_, buffers.lower, buffers.upper, region_of(record_, level)};
  }
  void write(int level, supernode_range run, run_values<T> from) {
    record_panels<T, Int> panels = stored(level, from);
    panels.hold(run);
    if (status() == 0) note(panels.write());
  }

  // On disk each rank goes through the turns of all members in the same order, whatever its
  // status, since a turn ends with a sum over the group.
  void factorise(const tree_level<Int>& level) {
    if (level.is_shared()) {
      if (!on_disk_) perform(task::update, level.own(), level.number);
      for (int member = 0; on_disk_ && member < level.members.size(); ++member) sum_on_disk(level, member);
      factorise_together(level);
    } else if (on_disk_) {
      factorise_in_pieces(level);
    } else {
      perform(task::alone, level.own(), level.number);
    }
  }

  void factorise_in_pieces(const tree_level<Int>& level) {
    // No other rank takes part here, so the loop may stop at a failure. If the run is 5 to 9 and
    // the first piece 5 to 7, the next starts at 8.
    for (supernode_range left = level.own(); !left.empty() && status() == 0;) {
      const supernode_range piece = shape_.head_of(left, record_.ooc->budget);
      perform(task::prepare, piece, level.number);
      perform(task::alone, piece, level.number);
      write(level.number, piece, room_of<T>(record_));
      // The next piece reuses the buffers, so these places no longer hold. For the piece 5 to 7
      // this resets entries 4 to 6.
      std::fill(record_.ooc->lower_location + piece.first - 1, record_.ooc->lower_location + piece.last, -1);
      left.first = piece.last + 1;
    }
  }

  // A whole run at once, since each part of it would read its sources anew.
  void sum_on_disk(const tree_level<Int>& level, int member) {
    const supernode_range run = level.of_member(member);
    if (run.empty()) return;
    const run_lengths length = lengths(run);
    const run_values<T> values = update_area_of<T>(record_);
    // The sum needs zeros from a rank that has no sources for this run. Without an upper triangle
    // the second length is 0 and the null pointer isn't touched.
    std::fill_n(values.lower, length.lower, T(0));
    std::fill_n(values.upper, length.upper, T(0));
    update_from_disk(level.number, run);
    level.members.sum_to(member, values.lower, length.lower);
    if (values.upper) level.members.sum_to(member, values.upper, length.upper);
    // Only the member whose run it is stores the sum; for the others the area is free for the next
    // turn.
    if (member == level.members.rank()) write(level.number, run, values);
  }

  // Takes as many of this rank's sources at a time as the buffers hold.
  void update_from_disk(int level, supernode_range run) {
    pds_ooc_state& disk = *record_.ooc;
    // Each rank takes just the sources it owns below this level. The sum over the group then
    // counts each of them once.
    mark_sources(record_, run, [&](Int s) {
      return record_.sn_owner[s - 1] == record_.rank && record_.sn_level[s - 1] < level;
    });
    const run_values<T> buffers = room_of<T>(record_);
    // Each pass loads sources from `first` on, updates the run with them and starts the next pass
    // at the first one that didn't fit. One update runs even if there are no sources.
    for (Int first = 1, done = 0; !done && status() == 0;) {
      run_lengths taken;
      Int s = first;
      for (; s < run.first; ++s) {
        if (disk.resident[s - 1] != residence::needed) continue;
        const run_lengths panel = lengths({s, s});
        // With room for 100 values and needed panels of 60, 30 and 20, the first two are loaded at
        // 0 and 60. The third would end at 110, so it waits for the next pass and is then loaded
        // at 0.
        if (taken.lower + panel.lower > source_area_length(record_)) break;
        note(stored(record_.sn_level[s - 1], {buffers.lower + taken.lower, buffers.upper + taken.upper})
                 .read({s, s}));
        disk.resident[s - 1] = residence::loaded;
        disk.lower_location[s - 1] = std::exchange(taken.lower, taken.lower + panel.lower);
        if (buffers.upper) disk.upper_location[s - 1] = std::exchange(taken.upper, taken.upper + panel.upper);
      }
      done = s == run.first;
      perform(task::update, run, level, first);
      std::fill(disk.lower_location + first - 1, disk.lower_location + s - 1, -1);
      first = s;
    }
  }

  // The task covers the whole group's range at this level, but a rank reads and writes its own run
  // only. After a failure both are skipped, yet the task still runs, as the other members count on
  // this rank.
  void factorise_together(const tree_level<Int>& level) {
    if (on_disk_ && status() == 0) note(stored(level.number, update_area_of<T>(record_)).read(level.own()));
    perform(task::together, read_pair(record_.own_level_sn_range, level.number), level.number);
    if (on_disk_) write(level.number, level.own(), update_area_of<T>(record_));
  }

  void collect_schur_block() {
    const range rows = shape_.rows_of(schur_);
    T* const block = static_cast<T*>(record_.solution);
    if (ranks_.is_root()) std::fill_n(block, rows.size() * rows.size(), T(0));
    const run_values<T> room = room_of<T>(record_);
    // All ranks walk through the same supernodes in the same order, so each send meets its
    // receive. A panel that arrives lies at the start of the room and is overwritten by the next;
    // rank 0 therefore stores it in the block at once.
    for (std::int64_t s = schur_.first; s <= schur_.last; ++s) {
      const int owner = record_.sn_owner[s - 1];
      const run_lengths length = lengths({s, s});
      panel<T, Int> p = view_in(record_, room.lower, room.upper).panel_of_run(s, s);
      if (owner == ranks_.rank()) {
        record_panels<T, Int> own(record_, region_of(record_, record_.sn_level[s - 1]));
        note(own.read({s, s}));
        p = own.panel(s);
      }
      if (ranks_.is_root()) {
        if (owner != 0) ranks_.receive(p.diagonal, length.lower, owner, lower_panel_tag);
        if (owner != 0 && record_.both_triangles)
          ranks_.receive(p.upper, length.upper, owner, upper_panel_tag);
        store_schur_panel(p.read_only(), form_, rows.begin, rows.size(), block);
      } else if (owner == ranks_.rank()) {
        ranks_.send(p.diagonal, length.lower, 0, lower_panel_tag);
        if (record_.both_triangles) ranks_.send(p.upper, length.upper, 0, upper_panel_tag);
      }
    }
  }

  void share_statistics() {
    ranks_.sum(statistics_, 3);
    record_.control[control::bad_pivots] = statistics_[0];
    record_.control[control::positive_pivots] = statistics_[1];
    record_.control[control::negative_pivots] = statistics_[2];
  }

  // Rows of other ranks are set to 0 first, so that the sum yields the owner's pivot: 7 from the
  // owner and 0 from the rest give 7. Old values left there would be added to it.
  void share_pivots() const {
    Int* const pivots = record_.pivots[record_.matrix_number];
    for (std::int64_t s = 1; s <= shape_.supernodes; ++s) {
      const range rows = shape_.rows_of({s, s});
      if (record_.sn_owner[s - 1] != record_.rank) std::fill(pivots + rows.begin, pivots + rows.end, 0);
    }
    ranks_.sum(pivots, shape_.order());
  }

  // Members are initialised in this order, and the shape, the form and those after them are made
  // from `record_`, which must stay ahead of them.
  const record_ranks<Int>& ranks_;
  pds_factor_record<Int>& record_;
  const std::int16_t* const line_sizes_;
  const factor_shape<Int> shape_;
  const factor_form form_;
  const supernode_range schur_;
  const bool on_disk_;
  Int statistics_[3] = {};  // replaced, positive and negative pivots
  Int status_ = 0;
};

}  // namespace

template <class T, class Int>
std::int64_t factorise_record(const record_ranks<Int>& ranks, const std::int16_t* line_sizes) {
  return rank_factorisation<T, Int>(ranks, line_sizes).run();
}

#define OZR_EXPORT(b, field, Int, T)                                                        \
  template std::int64_t factorise_record<T>(const record_ranks<Int>&, const std::int16_t*); \
  OZR_EXPORT_STEP(ozr_cpds_##b##fct_omp_driver_##field, distributed, Int, factorise_record<T, Int>, nullptr)
OZR_FOR_TEMBRIX_ELEMENTS(OZR_EXPORT)

}  // namespace ozr::tembrix
