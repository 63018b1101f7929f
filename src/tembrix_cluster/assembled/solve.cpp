// The solve with a factor that lies spread over the ranks, all columns at once:
//
//   rank 0 broadcasts b; each rank clears the rows that it doesn't own
//   forward up the levels, D on the own rows, backward down the levels
//   the own rows are summed onto rank 0
//
// The factor is never written. Any failure, on whichever rank, is -2 on all; then x holds nothing of use.
#include <algorithm>

#include "src/tembrix_cluster/assembled/define_driver.h"
#include "src/tembrix_cluster/assembled/steps.h"
#include "src/tembrix_cluster/entries.h"
#include "src/tembrix_cluster/level_solve.h"

namespace ozr::tembrix {
namespace {

using std::int64_t;

// Rank 0 keeps no tables between calls: it gets them from rank 1. A process alone has the whole factor in
// one run.
template <class Int>
class tree_tables {
 public:
  // The pointers in tree_ stay null until both tables are filled, and any early return leaves the
  // object false. A process alone counts as one leaf, whatever given.leaves says.
  template <class T>
  tree_tables(const communicator& ranks, const cluster_solve_arguments<T, Int>& given)
      : tree_{ranks.size(), ranks.size() > 1 ? given.leaves : 1, nullptr, nullptr},
        range_table_(tree_.range_table_length()),
        rank_tree_(workspace<Int>::zeroed(tree_.rank_tree_length())) {
    // Missing arrays and refused memory go into one vote, so the ranks enter the broadcasts
    // together or not at all. Past it, solve_on may follow the descriptor on ranks other than 0.
    const bool kept =
        ranks.is_root() || (given.descriptor && given.node_table && given.range_table && given.rank_tree);
    if (!ranks.all(kept && range_table_ && rank_tree_)) return;
    if (ranks.size() == 1) {
      // The one run goes from supernode 1 to the last; the rank tree keeps its zeros.
      write_pair(range_table_.data(), 0, {1, given.supernode_count});
    } else {
      share(ranks, given.range_table, range_table_);
      share(ranks, given.rank_tree, rank_tree_);
      if (!ranks.all(true)) return;
    }
    // These point into this object's own workspaces, so the tree is good only as long as the
    // object lives.
    tree_.range_table = range_table_.data();
    tree_.rank_tree = rank_tree_.data();
  }

  explicit operator bool() const { return tree_.range_table != nullptr; }
  const process_tree<Int>& tree() const { return tree_; }

 private:
  // kept is read on rank 1 alone and may be null elsewhere. The table's length follows from the
  // numbers of ranks and leaves, which must therefore agree on all ranks.
  static void share(const communicator& ranks, const Int* kept, const workspace<Int>& table) {
    if (ranks.rank() == 1) std::copy_n(kept, table.size(), table.data());
    ranks.broadcast(table.data(), table.size(), 1);
  }

  // Must stay declared before the tables: members are initialised in this order, and the tables
  // take their lengths from tree_.
  process_tree<Int> tree_;
  workspace<Int> range_table_, rank_tree_;
};

template <class T, class Int>
factor_view<const T, Int> share_of(const cluster_solve_arguments<T, Int>& given) {
  // An unsymmetric factor is viewed with uniform blocks even when vbsr_point_start is given;
  // solve_on puts those starts to suits_upper_factor before it uses the view.
  const bool variable = given.vbsr_point_start && !given.unsymmetric;
  return {{given.supernode_count, given.supernode_first_column, given.row_index_start, given.row_indices,
           variable ? given.vbsr_lower_pointer : given.lower_pointer, given.upper_pointer,
           variable ? block_rows::variable(given.vbsr_point_start) : block_rows::uniform(given.block_size)},
          given.lower_values,
          given.unsymmetric ? given.upper_values : nullptr,
          given.row_pivots,
          given.col_pivots};
}

template <class T, class Int>
bool solve_on(const communicator& ranks, const cluster_solve_arguments<T, Int>& given) {
  // There is no vote on these values, so order and leaves must be equal on all ranks for them to
  // leave together.
  if (!ranks || given.order < 1 || !is_leaf_count(given.leaves)) return false;
  const tree_tables<Int> tables(ranks, given);
  if (!tables) return false;
  // Comes before the return for no columns, so the marks are set then too.
  if (given.marks) std::fill_n(given.marks, given.supernode_count, -1);
  if (given.nrhs < 1) return true;

  const factor_view<const T, Int> share = share_of(given);
  const level_groups<Int> levels(ranks, tables.tree());
  // Rank 0 reads its row lists unshifted; the others hold slices. With leaf_list_start 41, the
  // shift -40 takes position 41 to 1. With 30 leaf entries and the upper supernodes' lists
  // starting at 201, the shift 30 + 1 - 201 = -170 takes 201 to 31, right behind the leaves.
  const level_storage<const T, Int> storage(
      share, tables.tree(), ranks.rank(),
      ranks.is_root() ? row_list_shifts{}
                      : given.descriptor->shifts(given.row_index_start, given.node_table, given.leaves));
  // The levels run one after another and share one buffer, so the largest need is enough: 40, 100
  // and 60 rows with 3 columns take 300 values.
  int64_t scratch_rows = 0;
  for (int level = 0; level < levels.levels(); ++level)
    scratch_rows = std::max(scratch_rows, solve_scratch_length<Int>(share, levels[level]));
  const workspace<T> scratch(scratch_rows * given.nrhs);
  const bool fits =
      !given.unsymmetric || suits_upper_factor(given.vbsr_point_start, given.order, given.block_size);
  // The last exit that leaves x untouched.
  if (!ranks.all(scratch && fits)) return false;

  const factor_form form = form_of_flags(given.unsymmetric != 0, given.pivoting, given.row_interchanges != 0,
                                         given.conjugation_sign);
  const operation op = solve_operation(form, given.op);
  // A stage that skips sweeps still broadcasts and sums, so between calls the intermediate vectors
  // lie whole on rank 0.
  const solve_steps runs = steps_of(given.stage);
  const vectors<T> x{given.x, share.order(), given.nrhs};
  // A level outside the storage's range means that the supernode isn't this rank's.
  const auto owns = [&](int64_t s) { return storage.level_of(s) < storage.levels(); };
  // Only the drivers for one column, which are those with marks, undo the interchanges between two calls.
  const auto seam = [&](bool before_runs, bool after_runs) {
    // Without marks the loop makes no pass. A call for forward alone gives the first seam (true,
    // false), and a later one for the diagonal gives it (false, true); a full solve gives (true,
    // true).
    for (int level = 0; given.marks && level < levels.levels(); ++level)
      convert(share, share.row_pivots, form, before_runs, after_runs, storage.own(level), x);
  };

  // conj(A) x = b is solved as A conj(x) = conj(b). Conjugating before the broadcast gives every
  // rank the changed b; the result is conjugated back at the end.
  if (ranks.is_root() && conjugates(op)) conjugate_rows(x, {0, x.ld});
  // Every rank receives all rows of all columns, so x needs its full size everywhere.
  ranks.broadcast(x.values, x.ld * x.count);
  // Otherwise the final sum would count b once for each rank: an entry 5 on three ranks would
  // enter as 15.
  keep_own_rows(share, x, owns);
  // Failures are only noted, so that a rank with one still takes part in the remaining levels and
  // the sum. The vote after the sum spreads it.
  first_failure failure;
  for (int level = 0; runs.forward && level < levels.levels(); ++level)
    failure.note(forward_level(levels[level], storage, form, transposes(op), x, scratch.data()));
  seam(runs.forward, runs.diagonal);
  for (int level = 0; runs.diagonal && level < levels.levels(); ++level)
    solve_diagonal(storage, form, storage.own(level), x);
  seam(runs.diagonal, runs.backward);
  // From the top down, because a supernode's unknowns depend on those of the levels above it.
  for (int level = levels.levels() - 1; runs.backward && level >= 0; --level)
    failure.note(backward_level(levels[level], storage, form, transposes(op), x, scratch.data()));
  // Whatever the sweeps left in rows of other ranks would be added to the result.
  keep_own_rows(share, x, owns);
  ranks.sum_to(0, x.values, x.ld * x.count);
  if (!ranks.all(!failure)) return false;
  if (ranks.is_root() && conjugates(op)) conjugate_rows(x, {0, x.ld});

  // Only the rank's unshared supernodes of level 0 are marked 0; the rest keep -1. A range from 4
  // to 6 sets marks[3] to marks[5].
  const supernode_range swept = storage.own(0);
  if (given.marks && runs.forward && !levels[0].is_shared() && !swept.empty())
    std::fill(given.marks + swept.first - 1, given.marks + swept.last, 0);
  return true;
}

}  // namespace

template <class T, class Int>
int64_t solve_together(const cluster_solve_arguments<T, Int>& given) {
  // The same word is stored through given.error and returned.
  return *given.error = solve_on(communicator::of_caller(given.handle), given) ? 0 : cluster_without_memory;
}

#define OZR_INSTANTIATE(mark, field, Int, T) \
  template int64_t solve_together(const cluster_solve_arguments<T, Int>&);
OZR_FOR_TEMBRIX_ELEMENTS(OZR_INSTANTIATE)

}  // namespace ozr::tembrix

#define OZR_EXPORT_SOLVE(name, LIST, T, Int) \
  OZR_DEFINE_CLUSTER_DRIVER(name, LIST, cluster_solve_arguments, T, Int, solve_together)
// Four entries for each element type: one column or nrhs, each with uniform or vbsr blocks. They
// differ in their argument lists and all end in solve_together.
#define OZR_EXPORT(mark, field, Int, T)                                                            \
  OZR_EXPORT_SOLVE(ozr_pds_##mark##slv_omp_##field, OZR_CLUSTER_SOLVE_ARGUMENTS, T, Int)           \
  OZR_EXPORT_SOLVE(ozr_pds_##mark##slv_omp_vbsr_##field, OZR_VBSR_CLUSTER_SOLVE_ARGUMENTS, T, Int) \
  OZR_EXPORT_SOLVE(ozr_pds_##mark##slv_omp_nrhs_##field, OZR_CLUSTER_NRHS_SOLVE_ARGUMENTS, T, Int) \
  OZR_EXPORT_SOLVE(ozr_pds_##mark##slv_omp_nrhs_vbsr_##field, OZR_VBSR_CLUSTER_NRHS_SOLVE_ARGUMENTS, T, Int)
OZR_FOR_TEMBRIX_ELEMENTS(OZR_EXPORT)
