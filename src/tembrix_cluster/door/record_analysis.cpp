// The steps on the record make the graph, the blocks, the layout, the update lists and the maps; the tables between
// these steps are made here, the same on every rank.
//
// Rank 0 orders as one process does: by levels alone (my_metis_omp) the factor of a cube costs 1.8 times the
// operations. Supernodes are merged, cut and spread over a tree of ranges as on one process too. That tree is
// cut from the elimination tree, so no edge joins two ranges of which neither lies above the other.
#include "src/tembrix_cluster/door/record_analysis.h"

#include <algorithm>
#include <span>

#include "src/tembrix/door/supernodes.h"
#include "src/tembrix/record/rows.h"
#include "src/tembrix/record/whole_pattern.h"
#include "src/tembrix/symbolic.h"
#include "src/tembrix_cluster/distribution.h"
#include "src/tembrix_cluster/door/road.h"
#include "src/tembrix_cluster/level_storage.h"
#include "src/tembrix_cluster/record/place_values.h"
#include "src/tembrix_cluster/record/steps.h"

namespace ozr::tembrix::door {
namespace {

// Turns a record that has only its rows into one whose structure is ready for values, in the fixed
// order of run(). The row patterns are collected on each rank, rank 0 orders the graph and
// broadcasts the result, and the supernodes, layout and maps follow from that common order.
// Results go into the shared record r, while graph_, matrix_, first_order_ and subtrees_ carry
// between methods what the record doesn't hold. Supernodes and their columns count from 1 in the
// record but rows from 0, so many indices subtract 1. Once rows are grouped, a row here means a
// block, and first_scalar() leads back to single rows.
template <class Int>
class record_analyser {
 public:
  // marks is dropped when no rows are marked, so later tests of marks_ for null also cover a
  // caller who passed an array without marking anything.
  record_analyser(const communicator& ranks, const settings& chosen, const Int* marks,
                  owning_record<Int>& record)
      : ranks_(ranks),
        chosen_(chosen),
        marks_(chosen.marked_rows > 0 ? marks : nullptr),
        r(record),
        leaves_(leaves_for_ranks(ranks.size())) {}

  void run() {
    r.level_pair_count = leaves_;
    r.group_pair_count = levels_of(leaves_);
    r.trailing_size = chosen_.marked_rows;
    step(make_graph<Int>, allocate);
    // Grouping comes before the patterns are gathered, because it changes what a row is: n(), the
    // graph and the arrays sized from them then count blocks.
    if (r.control[control::blocks] < 0) group_rows();
    gather_patterns();
    order();
    together(ranks_, [&] { find_supernodes(); });
    step(lay_out_factor<Int>, allocate);
    count_sources<Int>(r);
    step(list_updates<Int>, allocate);
    // The maps need the plain pattern, so prepare_maps() writes the position lists anew without
    // the entries that set_order() added for a Schur block.
    together(ranks_, [&] { prepare_maps(); });
    r.both_triangles ? map_both_triangles<Int>(r) : map_triangle<Int>(r);
    // lay_out_blocks() must follow the maps, since it rewrites their sources from block numbers to
    // value positions.
    together(ranks_, [&] {
      if (r.vbsr_marker) lay_out_blocks();
      find_row_owners();
      spread_supernodes();
    });
    if (r.vbsr_marker) step(make_full_pattern<Int>);
  }

 private:
  // These steps hold no values, so the core's service of double precision serves.
  static constexpr core::record_allocator<Int> allocate = core::record_allocators<Int, double>::distributed;

  template <class Step, class... Arguments>
  void step(const Step& step, Arguments... arguments) {
    // Whatever a step's nonzero status is, it is reported as lack of memory.
    fail_unless(run_step(&r, reach::distributed, step, arguments...) == 0, OZR_TEMBRIX_NO_MEMORY);
  }

  int64_t n() const { return r.dimension; }
  int64_t leading() const { return n() - r.trailing_size; }
  graph_view<Int> graph() const { return {r.dimension, r.graph_row_starts_copy, graph_.data()}; }
  // With block_partition {0, 2, 3}, block 1 begins at single row 2 and scalars(0) is 2. Without
  // blocks a row is its own first scalar and scalars() gives 1.
  int64_t first_scalar(int64_t block) const { return r.vbsr_marker ? r.block_partition[block] : block; }
  int64_t scalars(int64_t block) const { return first_scalar(block + 1) - first_scalar(block); }

  void group_rows() {
    // The caller's marks are only lent to the record for this step. The pointer is cleared below,
    // so the owning record is not left with an array that belongs to the caller.
    r.row_marker = const_cast<Int*>(marks_);
    r.control[control::partial_solve] = marks_ != nullptr;
    step(switch_to_blocks<Int>, block_rule::alike_to_first);
    r.row_marker = nullptr;
    // From here first_scalar() reads block_partition, so this can be set only after the step has
    // made the blocks.
    r.vbsr_marker = 1;
  }

  // The lists of all rows, which start at graph_row_starts_copy and full_row_starts.
  void gather_patterns() {
    together(ranks_, [&] {
      // The row starts already cover the whole matrix, so their last entry gives the length of the
      // gathered lists before any columns are exchanged.
      graph_ = needed<Int>(r.graph_row_starts_copy[n()]);
      if (r.both_triangles) matrix_ = needed<Int>(r.full_row_starts[n()]);
    });
    share_pattern(ranks_, r.process_prefix, r.graph_row_starts_copy, r.graph_columns, graph_.data());
    if (r.both_triangles) {
      // After grouping, full_row_starts counts blocks, so the columns sent must be those of the
      // block pattern and not the caller's single columns.
      const Int* const own = r.vbsr_marker ? r.block_pattern_columns : r.input_columns;
      share_pattern(ranks_, r.process_prefix, r.full_row_starts, own, matrix_.data());
    }
    all_arrived(ranks_);
  }

  void order() {
    // All arrays are made before the broadcast, so a rank that runs out of memory is noticed by
    // the others before they enter the exchange.
    together(ranks_, [&] {
      // The first work array also serves the single rows, when their values are sorted by columns.
      r.renew(r.supernode_words, std::max(rows_of(r).n + 1, 2 * n()));
      for (Int** field : {&r.work_array_2, &r.value_offsets, &r.work_array_4}) r.renew(*field, n() + 1);
      for (Int** field : {&r.perm, &r.iperm, &r.column_counts, &r.column_supernode}) r.keep(*field, n());
      r.keep(r.vbsr_sym_blk_ptr, n() + 1);
      // set_order() may add one name to each trailing row but the first. With 3 trailing rows that
      // is 2 entries beyond the graph, within the 3 added here.
      r.keep(r.vbsr_sym_blk_ind, countable<Int>(graph_.size() + r.trailing_size));
      r.keep(r.level_ranges, 4 * leaves_);
      // marks_ is indexed by single rows, so a block is judged by its first one.
      const auto marked = [&](Int v) { return marks_ && marks_[first_scalar(v)] == 1; };
      // Only the root orders. The other ranks just make room for the n entries that the broadcast
      // brings.
      first_order_ = ranks_.is_root() ? pivot_order(graph(), workspace<Int>(), marked) : needed<Int>(n());
    });
    ranks_.broadcast(first_order_.data(), n());
    all_arrived(ranks_);
  }

  // Sets perm, its inverse and the lists that depend on them together, so they cannot disagree.
  // For perm {2, 0, 1} the inverse iperm is {1, 2, 0}.
  void set_order(const Int* row_at) {
    std::copy_n(row_at, n(), r.perm);
    for (Int k = 0; k < n(); ++k) r.iperm[r.perm[k]] = k;
    list_by_position(r.graph_row_starts_copy, graph_, r.vbsr_sym_blk_ptr, r.vbsr_sym_blk_ind,
                     chosen_.schur_mode != 0);
  }

  // The rows of a pattern in the factor's order. A Schur block counts as full once all its rows name
  // its first.
  void list_by_position(const Int* row_start, const workspace<Int>& columns, Int* start, Int* listed,
                        bool fills_trailing) const {
    Int* next = listed;
    for (int64_t k = 0; k < n(); ++k) {
      start[k] = next - listed;
      // Only the order of the rows changes: the names copied are still original row numbers, not
      // positions.
      next = std::copy(&columns[row_start[r.perm[k]]], &columns[row_start[r.perm[k] + 1]], next);
      // Without trailing rows leading() equals n(), so this never applies. With 3 trailing rows of
      // 10, positions 8 and 9 add the row at position 7.
      if (fills_trailing && k > leading()) *next++ = r.perm[leading()];
    }
    start[n()] = next - listed;
  }

  void find_supernodes() {
    const workspace<Int> sizes = needed<Int>(n());
    // The sizes follow first_order_, not the row numbers, since the plan works on positions in
    // that order.
    std::ranges::transform(first_order_, sizes.begin(), [&](Int row) { return scalars(row); });
    const ordered_neighbours<Int> neighbours(graph(), first_order_.data(), inverse_of(first_order_).data(),
                                             chosen_.schur_mode != 0 ? leading() : n());
    supernode_plan<Int> plan =
        plan_supernodes<Int>({n(), leading(), sizes.data(), needed<bool>(n(), false).data(),
                              chosen_.definite(), chosen_.several_processes},
                             neighbours, leaves_);
    // The plan names positions in first_order_, so the two orders are composed here. With
    // first_order_ {2, 0, 1}, a column_at entry of 1 becomes row 0.
    for (Int& column : plan.column_at) column = first_order_[column];
    set_order(plan.column_at.data());
    // The subtree map is kept for spread_supernodes(), which runs much later, when the plan itself
    // is gone.
    subtrees_ = std::move(plan.subtree_map);

    const int64_t count = r.supernode_count = plan.count;
    // The extra entry marks the end of the last supernode, so the width of supernode s is the
    // difference of two neighbouring entries.
    r.keep(r.supernode_first_column, count + 1);
    std::copy_n(plan.first_column.data(), count + 1, r.supernode_first_column);
    std::ranges::copy(plan.column_supernode, r.column_supernode);
    for (int64_t** field : {&r.row_index_start, &r.update_tgt_ptr, &r.update_src_ptr})
      r.keep(*field, count + 1);
    r.keep(r.update_src_count, count);
    r.keep(r.lower_pointer, n() + 1);
    if (r.both_triangles) r.keep(r.upper_pointer, n() + 1);
    count_merged_columns();
  }

  // The columns of a merged supernode have all its rows from their diagonals down.
  void count_merged_columns() {
    Int* const height = r.work_array_4;
    std::fill_n(height, r.supernode_count, 0);
    for_each_listed_row(n(), r.column_supernode, neighbours_of(r), r.supernode_words, r.work_array_2,
                        [&](Int s, Int) { ++height[s - 1]; });
    // Post-decrement gives each column one row less than the one before it. A supernode of height
    // 5 with 3 columns yields 5, 4 and 3. The heights are used up by this, so work_array_4 is only
    // scratch.
    for (int64_t j = 0; j < n(); ++j) r.column_counts[j] = height[r.column_supernode[j] - 1]--;
  }

  void prepare_maps() {
    list_by_position(r.graph_row_starts_copy, graph_, r.vbsr_sym_blk_ptr, r.vbsr_sym_blk_ind, false);
    // The graph names each edge from both ends and leaves out the diagonal, so one triangle has
    // half its entries plus n. A chain of 4 rows has 6 entries, which gives 3 + 4 = 7.
    int64_t in_l = graph_.size() / 2 + n();
    if (r.both_triangles) {
      r.keep(r.vbsr_full_blk_ptr, n() + 1);
      r.keep(r.vbsr_full_blk_ind, matrix_.size());
      list_by_position(r.full_row_starts, matrix_, r.vbsr_full_blk_ptr, r.vbsr_full_blk_ind, false);
      r.keep(r.u_map_ptr, n() + 1);
      r.keep(r.u_map_pos, graph_.size() / 2);
      r.keep(r.u_map_src, graph_.size() / 2);
      // With both triangles the maps take the matrix's own pattern, so its full length bounds the
      // sources of L.
      in_l = matrix_.size();
    }
    r.keep(r.l_map_ptr, n() + 1);
    r.keep(r.l_map_pos, in_l);
    r.keep(r.l_map_src, in_l);
  }

  // Translates the block layout into single rows and values. It runs through the blocks in the
  // factor's order first, because the supernode loop takes widths from vbsr_point_start.
  void lay_out_blocks() {
    r.keep(r.scalar_perm, r.saved_dimension);
    r.keep(r.scalar_iperm, r.saved_dimension);
    r.keep(r.vbsr_point_start, n() + 1);
    Int position = 0;
    for (int64_t j = 0; j < n(); ++j) {
      // Point starts count from 1, scalar positions from 0. For blocks of 2 and 1 rows ordered {1,
      // 0}, the starts become 1, 2, 4 and scalar_perm becomes {2, 0, 1}.
      r.vbsr_point_start[j] = position + 1;
      for (Int row = first_scalar(r.perm[j]); row < first_scalar(r.perm[j] + 1); ++row)
        r.scalar_perm[r.scalar_iperm[row] = position++] = row;
    }
    r.vbsr_point_start[n()] = position + 1;

    r.keep(r.vbsr_row_offset, r.row_index_end - 1);
    for (int64_t** field :
         {&r.vbsr_lower_pointer, &r.vbsr_upper_pointer, &r.vbsr_row_pointer, &r.vbsr_upper_row_pointer})
      r.keep(*field, n() + 1);
    // Value pointers count from 1. With one triangle `below` stays 0, so the upper pointers remain
    // 1 throughout.
    r.vbsr_lower_pointer[0] = r.vbsr_upper_pointer[0] = 1;
    for (int64_t s = 0; s < r.supernode_count; ++s) {
      int64_t height = 0;
      // std::exchange stores the height reached so far and then adds the block's rows. Blocks of
      // 2, 1 and 3 rows get offsets 0, 2, 3 and leave a height of 6.
      for (int64_t k = r.row_index_start[s] - 1; k < r.row_index_start[s + 1] - 1; ++k)
        r.vbsr_row_offset[k] = std::exchange(height, height + scalars(r.perm[r.row_indices[k] - 1]));
      const int64_t first = r.supernode_first_column[s] - 1, end = r.supernode_first_column[s + 1] - 1;
      // The upper part leaves out the diagonal block, which the lower panel already holds at full
      // height. A height of 6 with columns of 2 and 1 scalars leaves 3 below.
      const int64_t below =
          r.both_triangles ? height - (r.vbsr_point_start[end] - r.vbsr_point_start[first]) : 0;
      // Continuing that case from 1, the lower pointers run 1, 13, 19 and the upper ones 1, 7, 10:
      // each block column takes its width times the panel's height.
      for (int64_t j = first; j < end; ++j) {
        r.vbsr_row_pointer[j + 1] = r.vbsr_row_pointer[j] + height;
        r.vbsr_upper_row_pointer[j + 1] = r.vbsr_upper_row_pointer[j] + below;
        r.vbsr_lower_pointer[j + 1] = r.vbsr_lower_pointer[j] + height * scalars(r.perm[j]);
        r.vbsr_upper_pointer[j + 1] = r.vbsr_upper_pointer[j] + below * scalars(r.perm[j]);
      }
    }
    count_sources_in_values();
  }

  // The maps count blocks, and the placement wants to know where the values of each begin.
  void count_sources_in_values() {
    const workspace<Int> first_value = needed<Int>(r.full_row_starts[n()]);
    Int* next = first_value.data();
    // Blocks must be visited in the same order in which the maps number their sources, because
    // first_value is indexed by that number.
    for (int64_t j = 0; j < n(); ++j) {
      for_each_block_of_row(r, j, r.perm[j], [&](Int block) {
        *next++ = countable<Int>(r.value_count);
        r.value_count += scalars(r.perm[j]) * scalars(block);
      });
    }
    // The sign of a source is kept and only its size is translated. With first values {0, 4, 6},
    // source 2 becomes 6 and source -1 becomes -4.
    const auto translate = [&](Int& source) {
      source = source < 0 ? -first_value[-source] : first_value[source];
    };
    std::for_each_n(r.l_map_src, r.l_map_ptr[n()], translate);
    if (r.both_triangles) std::for_each_n(r.u_map_src, r.u_map_ptr[n()], translate);
  }

  void find_row_owners() {
    const record_rows<Int> rows = rows_of(r);
    Int*& owner = r.vbsr_marker ? r.vbsr_row_owner : r.row_owner;
    r.keep(owner, rows.n);
    for (int rank = 0; rank < ranks_.size(); ++rank) {
      // The table is indexed by place in the factor, so each input row goes through iperm. If
      // iperm is {1, 2, 0} and rank 1 holds only row 2, then owner[0] is 1.
      for (int64_t row = rows.rows_of_rank(rank).begin; row < rows.rows_of_rank(rank).end; ++row)
        owner[rows.iperm[row]] = rank;
    }
  }

  // Divides the supernodes among the ranks and fills the tables by level. Ranges count from 1 with
  // both ends included until the last lines, because the shared helpers and share_lengths() expect
  // them so.
  void spread_supernodes() {
    const int levels = r.group_pair_count;
    r.keep(r.group_ranges, 2 * ranks_.size() * levels);
    r.keep(r.rank_value_sn_range, 2 * ranks_.size() * levels);
    r.keep(r.tree_node_ranks, 4 * leaves_);
    r.keep(r.sn_owner, r.supernode_count);
    r.keep(r.sn_level, r.supernode_count);
    r.keep(r.own_level_sn_range, 2 * levels);
    r.keep(r.level_group_size, levels);
    r.keep(r.level_comms, levels + ranks_.size());

    const subtree_map<const Int> subtrees{subtrees_.data(), leaves_};
    write_node_table(subtrees, r.level_ranges);
    distribute(ranks_.size(), leaves_, r.level_ranges, r.supernode_first_column, r.lower_pointer,
               r.group_ranges, r.tree_node_ranks);
    const process_tree<Int> tree{ranks_.size(), leaves_, r.group_ranges, r.tree_node_ranks};
    // Joins the runs of a group's members, skipping empty ones: 4 to 6, nothing, 7 to 9 gives 4 to
    // 9. Taking the last run's end relies on runs rising with the rank. If no member has a run,
    // the starting range stays empty.
    const auto of_group = [&](int rank, int level) {
      supernode_range all{r.supernode_count + 1, 0};
      for (int64_t member = tree.group(rank, level).begin; member < tree.group(rank, level).end; ++member) {
        const supernode_range run = tree.own(member, level);
        if (!run.empty()) all = {std::min(all.first, run.first), run.last};
      }
      return all;
    };
    // Nobody shares a leaf here: the first rank of its group takes it.
    for (int rank = 0; rank < ranks_.size(); ++rank)
      write_pair(r.group_ranges, rank * levels,
                 rank == tree.group(rank, 0).begin ? of_group(rank, 0) : supernode_range{});

    // The top node gets its own pair in level_ranges only now, after distribute() has read the
    // table.
    const supernode_range top = subtrees.node(0, levels - 1);
    write_pair(r.level_ranges, leaves_, top);
    for (int level = 0; level < levels; ++level) {
      r.level_group_size[level] = level == 0 ? 1 : tree.group(r.rank, level).size();
      // Leaves are taken from the rewritten table, so a rank that gave up its leaf gets an empty
      // range here. This table is not shifted below and keeps counting from 1.
      write_pair(r.own_level_sn_range, level, level == 0 ? tree.own(r.rank, 0) : of_group(r.rank, level));
      for (int rank = 0; rank < ranks_.size(); ++rank) {
        // Every rank gets the values of all rows, since the maps count over all of them.
        const supernode_range below_top{1, top.empty() ? r.supernode_count : top.first - 1};
        write_pair(r.rank_value_sn_range, rank * levels + level, level == 0 ? below_top : supernode_range{});
        // An empty run has its last before its first, so the loop does nothing for it.
        for (int64_t s = tree.own(rank, level).first; s <= tree.own(rank, level).last; ++s) {
          r.sn_owner[s - 1] = rank;
          r.sn_level[s - 1] = level;
        }
      }
    }
    // Must come before the shift to 0, since the lengths are computed from ranges that count from
    // 1.
    const run_lengths share = share_lengths(shape_of(r), r.both_triangles, tree, r.rank);
    r.l_value_count = share.lower;
    r.u_value_count = share.upper;

    // At rest these count from 0.
    const auto from_zero = [](Int* table, int64_t pairs) {
      std::for_each_n(table, 2 * pairs, [](Int& s) { --s; });
    };
    // Empty pairs are shifted too and stay empty: {1, 0} becomes {0, -1}. Code that needs the old
    // count later restores it with one_based_ranges.
    from_zero(r.level_ranges, 2 * leaves_);
    from_zero(r.group_ranges, ranks_.size() * levels);
    from_zero(r.rank_value_sn_range, ranks_.size() * levels);
  }

  const communicator& ranks_;
  const settings& chosen_;
  const Int* marks_;
  owning_record<Int>& r;
  const int64_t leaves_;
  workspace<Int> graph_, matrix_, subtrees_;
  workspace<Int> first_order_;  // the rows as they were ordered, before supernodes moved them
};

}  // namespace

template <class Int>
void analyse_record(const communicator& ranks, const settings& chosen, const Int* marks,
                    owning_record<Int>& record) {
  record_analyser<Int>(ranks, chosen, marks, record).run();
}

// The template's body is in this source file, so callers link to these instances. A width that the
// list omits would fail at link time.
#define OZR_INSTANTIATE(mark, Int) \
  template void analyse_record(const communicator&, const settings&, const Int*, owning_record<Int>&);
OZR_FOR_TEMBRIX_WIDTHS(OZR_INSTANTIATE)

}  // namespace ozr::tembrix::door
