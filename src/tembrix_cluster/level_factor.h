// What a rank does at one level of a factorisation.
//
//   alone:   for each own supernode s: A(s) -= updates of all own earlier supernodes; factor A(s)
//   shared:  for each member m: A(m) = sum over the group of what each rank's lower levels contribute to m's run;
//            for each panel in order: its owner factors it and hands it to the members that own later ones, and
//            these update their own
//
// The values of the matrix lie in the owner's storage only, so they count once. Nothing here allocates. A
// rank that has failed goes on with every exchange and leaves out the arithmetic; its group learns of the
// failure before it uses anything of that rank's, so no pivot fails in consequence of another failure.
#pragma once

#include <algorithm>
#include <cstdint>

#include "src/tembrix/supernode_worker.h"
#include "src/tembrix_cluster/contribution_rounds.h"
#include "src/tembrix_cluster/level_storage.h"

namespace ozr::tembrix {

// The room that a level needs for what belongs to other members: their strips of a round, or a panel that its owner
// hands on.
template <class T, class Int>
run_lengths room_for_level(const factor_shape<Int>& shape, bool lu, const process_tree<Int>& tree, int rank,
                           int level) {
  const range group = tree.group(rank, level);
  if (group.size() == 1) return {};
  const contribution_rounds<T, Int> rounds(shape, lu, tree, group, level);
  run_lengths most;
  for (std::int64_t round = 0; round < rounds.count(); ++round) {
    run_lengths taken;
    rounds.for_each_strip(round, [&](int member, supernode_range strip) {
      if (group.begin + member != rank) taken = taken + lengths_of(shape, lu, strip);
    });
    most.hold(taken);
  }
  return most;
}

// The steps take two functions:
//   load(panel)   fills the worker's target with the matrix, or does nothing when the values lie there already
//   done(panel)   is told of each panel that this rank has factored, and answers 0 or a status that stops it
template <class T, class Int>
struct level_factoriser {
  const level_storage<T, Int>& storage;
  update_lists<Int> updates;
  supernode_worker<T, Int>& worker;
  run_values<T> room;
  // Supernodes outside these take updates, but aren't factored and give none.
  supernode_range pivotal = storage.shape().all();
  // A positive status is the block column without a pivot.
  first_failure failure = {};

  template <class Load, class Done>
  void factor_alone(supernode_range run, const Load& load, const Done& done) {
    for (std::int64_t s = run.first; s <= run.last && !failure; ++s) {
      const panel<T, Int> target = storage.panel(s);
      worker.begin(target);
      load(target);
      apply_own_sources(s, storage.levels());
      if (is_pivotal(s)) factor(target, done);
    }
  }

  // Subtracts what the lower levels of all members contribute to a level from the matrix. This rank's part in the runs
  // of others waits in the room for the end of its round.
  template <class Load>
  void contribute(const tree_level<Int>& level, const Load& load) {
    const int me = level.members.rank();
    const range group{level.first_rank, level.first_rank + level.members.size()};
    const contribution_rounds<T, Int> rounds(storage.shape(), storage.is_lu(), level.tree, group,
                                             level.number);
    for (std::int64_t round = 0; round < rounds.count(); ++round) {
      const auto for_each_strip = [&](const auto& visit) {
        run_values<T> free = room;
        rounds.for_each_strip(round, [&](int member, supernode_range strip) {
          visit(member, strip, member == me ? storage.values(strip) : free);
          if (member != me) free = free + storage.lengths(strip);
        });
      };
      for_each_strip([&](int member, supernode_range strip, const run_values<T>& values) {
        for (std::int64_t s = strip.first; s <= strip.last && !failure; ++s) {
          const panel<T, Int> target = storage.panel_in(values, strip.first, s);
          worker.begin(target);
          member == me ? load(target) : clear_panel(target);
          apply_own_sources(s, level.number);
        }
      });
      for_each_strip([&](int member, supernode_range strip, const run_values<T>& values) {
        const run_lengths lengths = storage.lengths(strip);
        level.members.sum_to(member, values.lower, lengths.lower);
        if (lengths.upper > 0) level.members.sum_to(member, values.upper, lengths.upper);
      });
    }
  }

  template <class Done>
  void factor_together(const tree_level<Int>& level, const Done& done) {
    failure.note(level.members.agree(failure.status()));
    const int me = level.members.rank();
    // The owner of the current run, as rank 0, and the members that own later ones.
    communicator waiting = level.members.split(level.own().empty());
    if (level.own().empty()) return;
    for (int owner = 0; owner <= me; ++owner) {
      const supernode_range run = level.of_member(owner);
      if (run.empty()) continue;
      for (std::int64_t s = std::max(run.first, pivotal.first); s <= std::min(run.last, pivotal.last); ++s) {
        const panel<T, Int> source = owner == me ? storage.panel(s) : storage.panel_in(room, s, s);
        if (owner == me && !failure) {
          worker.begin(source);
          factor(source, done);
        }
        hand_on(source, waiting);
        if (communicator::lost_message()) failure.note(message_lost);
        if (!failure) update_targets(source.read_only(), level.own());
      }
      if (waiting.size() > 1) waiting = waiting.split(owner == me);
    }
  }

  // All that a level asks of this rank.
  template <class Load, class Done>
  void factor_level(const tree_level<Int>& level, const Load& load, const Done& done) {
    if (!level.is_shared()) return factor_alone(level.own(), load, done);
    if (level.number > 0) {
      contribute(level, load);
    } else {  // nothing lies below the leaves
      for (std::int64_t s = level.own().first; s <= level.own().last; ++s) {
        worker.begin(storage.panel(s));
        load(storage.panel(s));
      }
    }
    factor_together(level, done);
  }

  // The source's rows tell its targets in a run.
  void update_targets(const panel<const T, Int>& source, supernode_range run) const {
    const Int* const first_column = storage.shape().supernode_first_column;
    const Int* const end = source.row_list + source.listed;
    const Int* row = source.row_list + source.blocks;
    for (std::int64_t next = run.first; next <= run.last;) {
      row = std::lower_bound(row, end, first_column[next - 1]);
      if (row == end || *row >= first_column[run.last]) return;
      const std::int64_t target =
          std::upper_bound(first_column + next, first_column + run.last, *row) - first_column;
      worker.begin(storage.panel(target));
      worker.update(source, end - row);
      next = target + 1;
    }
  }

 private:
  bool is_pivotal(std::int64_t s) const { return pivotal.first <= s && s <= pivotal.last; }

  // Updates the worker's target with this rank's supernodes below a level.
  void apply_own_sources(std::int64_t target, int end_level) const {
    const range sources = updates.sources_of(target);
    for (std::int64_t k = sources.begin; k < sources.end; ++k) {
      const std::int64_t s = updates.update_source[k];
      if (is_pivotal(s) && storage.level_of(s) < end_level)
        worker.update(storage.panel(s).read_only(), updates.update_rows[k]);
    }
  }

  // The panel is the worker's target.
  template <class Done>
  void factor(const panel<T, Int>& complete, const Done& done) {
    failure.note(worker.factor());
    failure.note(done(complete));
  }

  void hand_on(const panel<T, Int>& p, const communicator& waiting) {
    if (waiting.size() == 1) return;
    const std::int64_t status = waiting.value_of(0, failure.status());
    failure.note(status);
    if (status != 0) return;
    waiting.broadcast(p.diagonal, p.height * p.width);
    if (p.upper) waiting.broadcast(p.upper, p.below() * p.width);
    if (p.row_pivots) waiting.broadcast(p.row_pivots, p.width);
    if (p.col_pivots) waiting.broadcast(p.col_pivots, p.width);
  }
};

}  // namespace ozr::tembrix
