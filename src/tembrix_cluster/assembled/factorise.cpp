// The factorisation of a matrix that rank 0 has analysed, by all ranks, one thread each.
//
// Rank 0 distributes the supernodes, and gives the others their copies (replica.h). Then all walk
// the levels of the process tree from the leaves (level_factor.h). A call that lacks memory on any rank
// changes no factor and no structure copy; after a pivot has failed or the caller has asked to stop, the
// factor is unfinished.
#include <algorithm>

#include "src/tembrix/factor_progress.h"
#include "src/tembrix_cluster/assembled/define_driver.h"
#include "src/tembrix_cluster/assembled/replica.h"
#include "src/tembrix_cluster/assembled/steps.h"
#include "src/tembrix_cluster/distribution.h"
#include "src/tembrix_cluster/entries.h"
#include "src/tembrix_cluster/level_factor.h"

namespace ozr::tembrix {
namespace {

using std::int64_t;

constexpr int pivots_tag = 24;

template <class T, class Int>
class cluster_factoriser {
 public:
  cluster_factoriser(const communicator& ranks, const cluster_factor_arguments<T, Int>& given,
                     bool variable_blocks)
      : ranks_(ranks),
        a(given),
        variable_(variable_blocks),
        tree_{ranks.size(), given.leaves, nullptr, nullptr} {}

  // The error word.
  int64_t run() {
    *a.bad_pivots = *a.positive_pivots = *a.negative_pivots = 0;
    if (a.order < 1 || !is_leaf_count(a.leaves) || !distribute()) return cluster_without_memory;
    take_over_scalars();
    replica<T, Int> copies(ranks_, tree_, a, variable_);
    if (!copies.copy_whole_arrays()) return cluster_without_memory;

    const launched_factor<T, Int> structure(a);
    const factor_shape<Int>& shape = structure.view();
    const run_lengths share = share_lengths(shape, is_lu(), tree_, ranks_.rank());
    run_lengths room;
    for (int level = 0; level < tree_.levels(); ++level)
      room.hold(room_for_level<T>(shape, is_lu(), tree_, ranks_.rank(), level));
    const workspace<T> lower_room(room.lower), upper_room(room.upper);
    const workspace<std::int16_t> line_sizes = take_over_line_sizes(shape.order());
    supernode_worker<T, Int> worker = structure.make_worker();
    const bool possible =
        structure.is_possible() && !(structure.entries().scaling_factors && a.block_size > 1);
    if (!ranks_.all(possible && lower_room && upper_room && line_sizes && worker && root_has_room(share) &&
                    copies.make_room(share, has_pivots(), shape.order())))
      return cluster_without_memory;
    if (!copies.send_slices_and_commit()) return cluster_without_memory;
    // Messages know no such short numbers: they travel in pairs.
    ranks_.broadcast(reinterpret_cast<std::int32_t*>(line_sizes.data()), line_sizes.size() / 2);

    // Whether a panel has pivots and a U must look the same on all ranks, whatever rank 0 passes for
    // empty arrays.
    if (!has_pivots()) a.row_pivots = nullptr;
    if (!is_lu()) a.col_pivots = nullptr;
    if (share.upper == 0) a.upper_values = upper_room.data();
    const launched_factor<T, Int> factor(a);
    const level_storage<T, Int> storage(factor.view(), tree_, ranks_.rank(), copies.shifts());
    level_factoriser<T, Int> steps{storage, a, worker, {lower_room.data(), upper_room.data()}};
    walk_levels(steps, [&](int level) { return copies.entries_at(level, factor.entries()); });

    report_pivots(shape, worker.counts());
    const int64_t status = ranks_.agree(steps.failure.status());
    // With flags that are set it would look like a stop.
    if (status == message_lost && flags_) std::fill_n(flags_, a.supernode_count, 0);
    if (status <= 0) return status == 0 ? 0 : cluster_without_memory;
    return ranks_.value_of<int64_t>(0, ranks_.is_root() ? a.unpermuted_index[status - 1] : 0);
  }

 private:
  bool is_lu() const { return a.unsymmetric != 0; }
  bool has_pivots() const { return is_lu() || a.pivoting == 2; }
  // The other combinations of the two switches factorise zeros.
  bool loads_values() const {
    return a.pivoting == 0 || a.scaling_enabled == 0 || (a.pivoting == 2 && a.scaling_enabled > 0);
  }

  bool distribute() {
    range_table_ = workspace<Int>(tree_.range_table_length());
    rank_tree_ = workspace<Int>(tree_.rank_tree_length());
    const bool has_slots = ranks_.is_root() || (a.copy && *a.factor_number >= 1 && a.copy->lower_by_factor &&
                                                (!is_lu() || a.copy->upper_by_factor));
    if (!ranks_.all(range_table_ && rank_tree_ && has_slots)) return false;
    if (ranks_.is_root()) {
      ozr::tembrix::distribute<Int>(ranks_.size(), a.leaves, a.node_table, a.supernode_first_column,
                                    a.lower_pointer, range_table_.data(), rank_tree_.data());
    }
    ranks_.broadcast(range_table_.data(), range_table_.size());
    ranks_.broadcast(rank_tree_.data(), rank_tree_.size());
    tree_.range_table = range_table_.data();
    tree_.rank_tree = rank_tree_.data();
    return ranks_.all(true);
  }

  // Rank 0's flags hold the block orientation until they are cleared.
  void take_over_scalars() {
    orientation_ = ranks_.value_of<Int>(0, ranks_.is_root() ? a.factored[0] : 0);
    if (ranks_.is_root()) flags_ = a.factored;
    a.factored = &orientation_;
    if (a.pivoting == 2) ranks_.broadcast(&a.pivot_threshold, 1);
  }

  // Room for those that pivots are judged by, if rank 0 has any, and its copy of them.
  workspace<std::int16_t> take_over_line_sizes(int64_t rows) {
    const bool given = ranks_.value_of<std::int32_t>(0, a.row_sizes != nullptr);
    workspace<std::int16_t> sizes(given ? 2 * rows : 0);
    if (!given || !sizes) return sizes;
    if (ranks_.is_root()) std::copy_n(a.column_sizes, rows, std::copy_n(a.row_sizes, rows, sizes.data()));
    a.row_sizes = sizes.data();
    a.column_sizes = sizes.data() + rows;
    return sizes;
  }

  int64_t values_a_block() const { return std::max<int64_t>(int64_t{a.block_size} * a.block_size, 1); }
  int64_t root_lower_length() const { return *a.lower_length * (variable_ ? 1 : values_a_block()); }

  bool root_has_room(const run_lengths& share) const {
    return !ranks_.is_root() || (root_lower_length() >= share.lower &&
                                 (!is_lu() || *a.upper_length * values_a_block() >= share.upper));
  }

  template <class Entries>
  void walk_levels(level_factoriser<T, Int>& steps, const Entries& entries_at) const {
    const level_groups<Int> levels(ranks_, tree_);
    // Rank 0 tells of its own share.
    int64_t total_work = 0;
    for (int level = 0; ranks_.is_root() && level < levels.levels(); ++level) {
      const supernode_range own = levels[level].own();
      for (int64_t s = own.first; s <= own.last; ++s) total_work += work_of(steps.storage.shape().shape(s));
    }
    factor_progress<T, Int> progress(cluster_factor_stage, total_work,
                                     ranks_.is_root() && a.message_level != 0);
    const auto done = [&](const panel<T, Int>& p) {
      return progress.must_stop_after(p) ? factorisation_stopped : 0;
    };
    if (flags_) std::fill_n(flags_, a.supernode_count, 0);
    progress.open();
    for (int level = 0; level < levels.levels(); ++level) {
      const entry_map<T, Int> entries = entries_at(level);
      const auto load = [&](const panel<T, Int>& p) {
        loads_values() ? steps.worker.assemble(entries) : clear_panel(p);
      };
      steps.factor_level(levels[level], load, done);
      const supernode_range own = levels[level].own();
      if (flags_ && !own.empty()) std::fill(flags_ + own.first - 1, flags_ + own.last, 1);
    }
    progress.close();
  }

  void report_pivots(const factor_shape<Int>& shape, const pivot_counts& own) const {
    int64_t counts[] = {own.replaced, own.positive, own.negative};
    if (a.pivoting == 2) {
      ranks_.sum_to(0, counts, std::ssize(counts));
      if (!ranks_.is_root()) std::ranges::fill(counts, 0);
      collect(shape, a.row_pivots);
      if (is_lu()) collect(shape, a.col_pivots);
    }
    *a.bad_pivots = static_cast<Int>(counts[0]);
    *a.positive_pivots = static_cast<Int>(counts[1]);
    *a.negative_pivots = static_cast<Int>(counts[2]);
  }

  void collect(const factor_shape<Int>& shape, Int* pivots) const {
    for (int rank = 1; rank < ranks_.size(); ++rank) {
      for (int level = 0; level < tree_.levels(); ++level) {
        const range rows = shape.rows_of(tree_.own(rank, level));
        if (ranks_.is_root()) ranks_.receive(pivots + rows.begin, rows.size(), rank, pivots_tag);
        if (ranks_.rank() == rank) ranks_.send(pivots + rows.begin, rows.size(), 0, pivots_tag);
      }
    }
  }

  const communicator& ranks_;
  cluster_factor_arguments<T, Int> a;  // ranks other than 0 put their own arrays in place of the caller's
  bool variable_;
  workspace<Int> range_table_, rank_tree_;
  process_tree<Int> tree_;
  Int orientation_ = 0;
  Int* flags_ = nullptr;  // rank 0's: 1 for the supernodes that it is done with
};

}  // namespace

template <class T, class Int>
int64_t factorise_together(const cluster_factor_arguments<T, Int>& given, bool variable_blocks) {
  const communicator ranks = communicator::of_caller(given.handle);
  *given.error =
      ranks ? cluster_factoriser<T, Int>(ranks, given, variable_blocks).run() : cluster_without_memory;
  return ranks.barrier();
}

namespace {

template <bool variable_blocks, class T, class Int>
int64_t factorise(const cluster_factor_arguments<T, Int>& given) {
  return factorise_together(given, variable_blocks);
}

}  // namespace

#define OZR_INSTANTIATE(mark, field, Int, T) \
  template int64_t factorise_together(const cluster_factor_arguments<T, Int>&, bool);
OZR_FOR_TEMBRIX_ELEMENTS(OZR_INSTANTIATE)

}  // namespace ozr::tembrix

#define OZR_EXPORT(mark, field, Int, T)                                                                    \
  OZR_DEFINE_CLUSTER_DRIVER(ozr_pds_##mark##blkl_ctembrix_##field, OZR_CLUSTER_FACTOR_ARGUMENTS,           \
                            cluster_factor_arguments, T, Int, factorise<false>)                            \
  OZR_DEFINE_CLUSTER_DRIVER(ozr_pds_##mark##blkl_ctembrix_vbsr_##field, OZR_VBSR_CLUSTER_FACTOR_ARGUMENTS, \
                            cluster_factor_arguments, T, Int, factorise<true>)
OZR_FOR_TEMBRIX_ELEMENTS(OZR_EXPORT)
