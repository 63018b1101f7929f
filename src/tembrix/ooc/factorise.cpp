// Left-looking supernodal factorisation with the factor in the core's panel store. A target is filled from
// the matrix, takes the updates of its sources, is factored and written, and enters itself in the update
// lists of its ancestors. The two schedules differ in where the sources come from:
//
//   sequential   one target at a time, for which the last rows of each source are read back
//   by branches  the nodes of a branch stay in the windows while all their descendants stream past, once
//
// Sources are applied in ascending order, so all schedules and windows give the same bits. Threads share the
// rows of a panel, in a cut that depends on its shape and on the budget: for its updates, and for the rows below
// its diagonal block.
//
// All memory is had before the first panel is written. The first failure ends the run; written panels stay.
#include <algorithm>
#include <new>
#include <utility>
#include <vector>

#include "common/core/record_services.h"
#include "src/blas/pieces.h"
#include "src/lapack/getrf.h"
#include "src/tembrix/factor_progress.h"
#include "src/tembrix/ooc/branches.h"
#include "src/tembrix/ooc/drivers.h"
#include "src/tembrix/ooc/stored_panels.h"

namespace ozr::tembrix {
namespace {

// Ends the run with this error word.
struct ended {
  std::int64_t error;
};

// Unlike the drivers in memory, these heed a request to stop only at a new percentage, and reach 100 only
// when they close.
template <class T, class Int>
class progress_report {
 public:
  progress_report(std::int64_t total, bool prints) : total_(total), prints_(prints) {}

  void open() const {
    const bool stop = must_stop(0);
    if (prints_) core::open_per_cent_display<T, Int>();
    if (stop) throw ended{factorisation_failed};
  }
  void add(std::int64_t values) {
    done_ += values;
    // One value is held back so that a finished factor stays short of 100: with 200 values in
    // total, a first panel of 50 gives 49/200, shown as 24, and the last gives 99.5, cut to 99. A
    // total of 0 counts as a share of 1, which is cut to 99 too.
    const double share = total_ > 0 ? static_cast<double>(done_ - 1) / total_ : 1;
    const auto per_cent = static_cast<std::int32_t>(std::min(share * 100, 99.0));
    const bool stop = must_stop(per_cent);
    if (per_cent > std::exchange(last_per_cent_, per_cent)) show(per_cent, stop, factorisation_stopped);
  }
  void close() const { show(100, must_stop(100), factorisation_failed); }

 private:
  static bool must_stop(std::int32_t per_cent) { return core::progress_must_stop(factor_stage, per_cent); }
  void show(std::int32_t per_cent, bool stop, int error) const {
    if (prints_) core::print_per_cent<T, Int>(per_cent);
    if (stop) throw ended{error};
  }

  std::int64_t total_, done_ = 0;
  std::int32_t last_per_cent_ = -1;
  bool prints_;
};

// The order of the two products shows in the last bit, and is fixed.
template <class T>
T scaled_value(const placed_entry<T>& entry) {
  const T value = mirror(*entry.from, entry.sign);
  if (is_complex<T> || entry.of_other_triangle) return entry.row_factor * entry.column_factor * value;
  return entry.row_factor * value * entry.column_factor;
}

// Takes its memory in the constructor and walks the supernodes in run. A target goes through
// prepared, update and finish; the worker serves one target at a time, so prepared must come first
// whenever the target changes.
template <class T, class Int>
class factorisation {
 public:
  factorisation(const ooc_factor_arguments<T, Int>& given, ooc_family family, factor_form form)
      : given_(given),
        context_(*given.context),
        family_(family),
        form_(form),
        op_(fuses_forward() ? operation_of(given, form) : operation::plain),
        store_(given, is_lu()),
        most_(bounds()),
        worker_(most_, form, {given.pivot_threshold, given.row_sizes, given.column_sizes}),
        diagonal_(store_.template array<T>(store_array::diagonal), form),
        applied_(needed<Int>(supernodes(), not_assembled)),
        sources_(needed<source>(supernodes())),
        wide_pivots_(needed<std::int64_t>(most_.width)),
        scratch_(needed<T>(most_.height)),
        progress_(given.factor_size, given.message_level != 0) {
    // Room for the full number comes first, so no helper is moved later. The loop ends at the
    // first helper that failed to get its memory, so the check below needs to look at the last one
    // alone.
    helpers_.reserve(most_pieces);
    while (std::ssize(helpers_) < most_pieces && (helpers_.empty() || helpers_.back()))
      helpers_.emplace_back(most_, form);
    if (!worker_ || !helpers_.back() ||
        (copies_block() && given.update_work_size < most_.width * most_.width))
      throw std::bad_alloc();
  }

  void run() {
    // updater_next[s - 1] is the slot after the last entry in the list of s, so a copy of
    // updater_start makes the lists empty.
    std::copy_n(given_.updater_start, supernodes(), given_.updater_next);
    std::fill_n(given_.update_work, given_.update_work_size, T(0));
    progress_.open();
    const conjugation_scope<T> conjugated(op_, rhs(), most_.blocks);
    context_.schedule == ooc_schedule::sequential ? walk_in_sequence() : walk_by_branches();
  }

 private:
  using places = typename stored_panels<T, Int>::places;
  struct source {
    std::int64_t supernode, rows;
  };
  // applied_ holds this until the panel is filled from the matrix, and from then on the number of
  // updates taken.
  static constexpr Int not_assembled = -1;
  static constexpr std::int64_t most_pieces = 16;  // of an update

  std::int64_t supernodes() const { return std::max<Int>(given_.supernode_count, 0); }
  bool is_lu() const { return form_.kind == factor_kind::lu; }
  bool keeps_diagonals() const { return given_.diagonal_option == 1; }
  bool copies_block() const { return keeps_diagonals() && is_lu(); }
  bool fuses_forward() const { return context_.fuses_forward(given_.nrhs); }
  vectors<T> rhs() const { return {given_.rhs, most_.blocks}; }

  panel_bounds bounds() const {
    panel_bounds most;
    for (std::int64_t s = 1; s <= supernodes(); ++s) most.include(store_.shape(s));
    return most;
  }

  // The target lies at the front of the windows, and read_tail puts one source after another at
  // the context's offsets for updaters, over the one before. That is why update gets a single
  // source per call here.
  void walk_in_sequence() {
    for (std::int64_t s = 1; s <= supernodes(); ++s) {
      const panel<T, Int> target = prepared(s, store_.at_offsets(0, 0));
      for (const source& from : sources_of(s, [](std::int64_t) { return true; }))
        update(s, target, {{tail_of(from, store_.read_tail(from.supernode, from.rows))}});
      finish(s, target);
    }
  }

  void walk_by_branches() {
    const auto table = [&](store_array which) { return store_.template array<const Int>(which); };
    const branch_tree<Int> tree{context_.branch_depth,           context_.level_group_count,
                                table(store_array::group_start), table(store_array::branch_node),
                                table(store_array::last_visit),  table(store_array::first_descendant),
                                table(store_array::node_level),  given_.node_range};
    // For descendants 1 to 10 of which 1 to 6 fit beside the branch, the first pass takes updates
    // from 1 to 6 and the second from 7 to 10; the last pass takes those between the branch's own
    // nodes.
    tree.for_each_branch([&](const branch<Int>& current) {
      // A pass over the branch takes the updates of the supernodes that are at hand.
      const auto pass = [&](bool is_last, const auto& at_hand) {
        for (std::size_t level = 0; level < current.nodes.size(); ++level) {
          const supernode_range node = tree.supernodes_of(current.nodes[level]);
          for (std::int64_t s = node.first; s <= node.last; ++s)
            visit(s, sources_of(s, at_hand), is_last && current.last_visit[level] == 1);
        }
      };
      store_.set_branch(current.nodes, given_.node_range);
      // read_beside_branch throws rather than return an empty run, so the rest shrinks each time
      // and the loop ends.
      for (supernode_range rest = current.descendants; !rest.empty();) {
        const supernode_range run = store_.read_beside_branch(rest);
        pass(false, [&](std::int64_t s) { return run.contains(s); });
        rest.first = run.last + 1;
      }
      // Finishes the nodes whose last_visit is 1 in this branch; the others keep their panels open
      // for branches to come.
      pass(true, [&](std::int64_t s) {
        return std::ranges::any_of(current.nodes,
                                   [&](Int node) { return tree.supernodes_of(node).contains(s); });
      });
    });
    progress_.close();
  }

  void visit(std::int64_t s, std::span<const source> sources, bool is_final) {
    // A supernode without sources at hand is passed over until its final visit. That one must go
    // on, since a panel without updates still has to be filled, factored and written.
    if (sources.empty() && !is_final) return;
    const panel<T, Int> target = prepared(s, store_.find_target(s));
    tails_.clear();
    for (const source& from : sources)
      tails_.push_back(tail_of(from, store_.find_tail(from.supernode, from.rows)));
    update(s, target, tails_);
    if (is_final) finish(s, target);
  }

  // Those that have entered themselves so far and are at hand, ascending.
  template <class Predicate>
  std::span<const source> sources_of(std::int64_t s, const Predicate& at_hand) const {
    // The buffer is shared: the span that is returned holds until the next call.
    source* end = sources_.data();
    // Slots count from 1: with updater_start 5 and updater_next 7, words 4 and 5 are read.
    // updater_col has the first column of a source, which column_supernode turns into its number.
    for (std::int64_t slot = given_.updater_start[s - 1] - 1; slot < given_.updater_next[s - 1] - 1; ++slot) {
      const std::int64_t from = given_.column_supernode[given_.updater_col[slot] - 1];
      if (at_hand(from)) *end++ = {from, given_.updater_rows[slot]};
    }
    std::ranges::sort(sources_.data(), end, {}, &source::supernode);
    return {sources_.data(), end};
  }

  // Makes the supernode the worker's target; at the first visit, fills it.
  panel<T, Int> prepared(std::int64_t s, const places& at) {
    const panel<T, Int> target = store_.panel_at(s, at);
    const bool is_new = applied_[s - 1] == not_assembled;
    if (is_new) store_.read_list(panel_kind::rows, s, target.listed, at.rows);
    // Called at each visit, because the worker may have served other targets since the last one.
    // assemble relies on it too: for_each_entry_of_lower isn't told the panel.
    worker_.begin(target);
    if (is_new) {
      assemble(read_entries(s, target), target);
      applied_[s - 1] = 0;
    }
    return target;
  }

  // Reads the entry tables of one supernode to the front of their windows. first_entry tells the
  // map which entry lies there: for columns that start at 11 and 14, with the next supernode's at
  // 19, 8 entries are read and first_entry is 10.
  entry_map<T, Int> read_entries(std::int64_t s, const panel_shape<Int>& p) const {
    const bool scaled = given_.scaling_enabled > 0;
    entry_map<T, Int> map{.order = given_.order,
                          .matrix_values = given_.matrix_values,
                          .entry_start = given_.entry_start,
                          .upper_entry_start = given_.upper_entry_start,
                          .lower_pointer = given_.lower_pointer,
                          .upper_pointer = given_.upper_pointer,
                          .scaling_factors = scaled ? given_.scaling_factors : nullptr,
                          .value_scale_index = given_.value_scale_index,
                          .unpermuted_index = given_.unpermuted_index};
    const auto read = [&](panel_kind kind, const Int* start, auto* window) {
      store_.read_list(kind, s, start[p.first_row + p.width] - start[p.first_row], window);
      return window;
    };
    const Int* start = given_.entry_start;
    map.first_entry = start[p.first_row] - 1;
    map.entry_target = read(panel_kind::entry_target, start, given_.entry_target);
    map.entry_value = read(panel_kind::entry_value, start, given_.entry_value);
    if (scaled) map.entry_row_scale = read(panel_kind::entry_row_scale, start, given_.entry_row_scale);
    if (!is_lu()) return map;

    // Upper entries have no value and scale windows of their own: they lie this many places behind
    // the start of the lower ones, which must fit in front of them.
    const Int behind = context_.a_upper_src_offset;
    start = given_.upper_entry_start;
    map.first_upper_entry = start[p.first_row] - 1;
    map.upper_entry_target = read(panel_kind::upper_entry_target, start, given_.upper_entry_target);
    map.upper_entry_value = read(panel_kind::upper_entry_value, start, given_.entry_value + behind);
    if (scaled)
      map.upper_entry_row_scale =
          read(panel_kind::upper_entry_row_scale, start, given_.entry_row_scale + behind);
    return map;
  }

  void assemble(const entry_map<T, Int>& map, const panel<T, Int>& p) const {
    clear_panel(p);
    for_each_entry(map, form_, p, nullptr,
                   [](const placed_entry<T>& entry) { *entry.to = scaled_value(entry); });
    if (!keeps_diagonals()) return;
    if (!is_lu()) return worker_.copy_given_diagonal(map, given_.input_diagonal);
    // Column by column, with the width as leading dimension: for 100 words and a width of 4 the
    // block is words 84 to 99. The values are those of the matrix, without the scaling and sign
    // that the panel got.
    T* const end = given_.update_work + given_.update_work_size;
    T* const block = end - p.width * p.width;
    std::fill(block, end, T(0));
    worker_.for_each_entry_of_lower(map,
                                    [&](const placed_entry<T>& entry, std::int64_t row, std::int64_t column) {
                                      if (row < p.width) block[row + column * p.width] = *entry.from;
                                    });
  }

  // The windows may hold just the last rows of the source, so places give their start and the tail
  // keeps the ends, `rows` words on. D and the pivots come from memory instead, as the diagonal
  // block may not be at hand.
  panel_tail<T, Int> tail_of(const source& from, const places& at) const {
    const panel<T, Int> p = store_.panel_at(from.supernode, at);
    return {.width = p.width,
            .row_list = {at.rows, at.rows + from.rows},
            .lower_end = at.lower + from.rows,
            .upper_end = at.upper ? at.upper + from.rows : nullptr,
            .lower_ld = at.lower_ld,
            .upper_ld = at.upper_ld,
            .d = diagonal_.from_column(p.first_row),
            .d_ld = diagonal_.ld,
            .pivots = p.row_pivots};
  }

  void update(std::int64_t s, const panel<T, Int>& target, std::span<const panel_tail<T, Int>> sources) {
    constexpr double least_work = 3e5;  // multiplications that repay a few microseconds
    constexpr std::int64_t least_rows = 96;
    // An estimate: a source of width 32 with 200 rows against a target of 64 columns counts as 32
    // * 200 * 64 = 409600, above least_work. A source can't touch more columns than it has rows,
    // hence the minimum.
    double work = 0;
    for (const panel_tail<T, Int>& from : sources)
      work += static_cast<double>(from.width * std::ssize(from.row_list)) *
              std::min<double>(target.width, std::ssize(from.row_list));
    // One thread alone is faster with whole panels.
    const std::int64_t threads = std::min(thread_budget(), wvt::max_concurrency());
    // With 8 threads, 1000 rows allow 1000 / 96 = 10 pieces, within the limit of 16. Under 192
    // rows a panel stays whole. The limit also keeps helpers_[piece] in range.
    const std::int64_t pieces =
        work < least_work || threads == 1
            ? 1
            : std::clamp<std::int64_t>(target.height / least_rows, 1, std::min(2 * threads, most_pieces));
    applied_[s - 1] += static_cast<Int>(sources.size());
    if (pieces == 1) {
      for (const panel_tail<T, Int>& from : sources) worker_.update(from);
      return;
    }
    // Pieces own disjoint rows and a helper each, so they may run at the same time; within a piece
    // the sources keep their order.
    parallel_pieces(threads, pieces, [&](std::int64_t piece) {
      for (const panel_tail<T, Int>& from : sources)
        worker_.update(from, share(piece, pieces, target.height), helpers_[piece]);
    });
  }

  void finish(std::int64_t s, const panel<T, Int>& p) {
    // Tables that bring a source too late, never or twice must not pass for a factor.
    const std::int64_t entered = given_.updater_next[s - 1] - given_.updater_start[s - 1];
    // With updater_count 3, two entries mean that a source isn't finished yet, and three entries
    // with two updates mean that one was passed over.
    if (entered < given_.updater_count[s - 1] || applied_[s - 1] != entered)
      throw store_failure{not_in_window::source_rows};
    const std::int64_t ancestors = given_.ancestor_start[s] - given_.ancestor_start[s - 1];
    store_.read_list(panel_kind::ancestor_row, s, ancestors, given_.ancestor_row);
    store_.read_list(panel_kind::ancestor_rows, s, ancestors, given_.ancestor_rows);

    factor_block(p);
    const auto finish_rows = [&](range rows) { core::finish_rows(form_, p, rows); };
    if (form_.kind == factor_kind::bunch_kaufman) {
      finish_rows({0, p.below()});
    } else {
      // A triangular solve takes about width * width / 2 multiplications a row: for 64 columns and
      // 100 rows, 2048 * 100 = 204800.
      blas::for_slices(p.below(), product_time<T>(p.width * p.width / 2 * p.below()), finish_rows);
    }
    record_diagonal(p);
    // Written before it is entered, since an entry tells later targets that the source can be read
    // back.
    store_.write(s, p);
    enter_with_ancestors(ancestors, p.first_block);

    // Done while the panel is still in its window; by the same test solve_out_of_core leaves out
    // its forward sweep.
    if (fuses_forward()) {
      const std::int64_t status =
          forward_step<threaded_blas<T>>(p.read_only(), form_, transposes(op_), rhs(), scratch_.data());
      if (status != 0) throw ended{status};
    }
    progress_.add(p.height * p.width);
  }

  void factor_block(const panel<T, Int>& p) {
    if (family_ == ooc_family::lu_partial) {
      // A pivot of zero is left to show in the solution.
      if (lapack::getrf(p.width, p.width, p.diagonal, p.height, wide_pivots_.data()) < 0)
        throw ended{factorisation_failed};
      std::copy_n(wide_pivots_.data(), p.width, p.row_pivots);
      return;
    }
    // Answers 0, or the column that failed, counted from 1 within the panel. Cholesky reports it
    // through unpermuted_index: first_row 10 and column 3 look up word 12.
    if (const std::int64_t column = core::factor_block(worker_.factoring(lu_pivoting::complete))) {
      throw ended{family_ == ooc_family::cholesky ? given_.unpermuted_index[p.first_row + column - 1]
                                                  : factorisation_failed};
    }
    const pivot_counts& counts = worker_.counts();
    if (family_ != ooc_family::cholesky) *given_.bad_pivots = static_cast<Int>(counts.replaced);
    if (family_ != ooc_family::indefinite) return;
    *given_.positive_pivots = static_cast<Int>(counts.positive);
    *given_.negative_pivots = static_cast<Int>(counts.negative);
  }

  void record_diagonal(const panel<T, Int>& p) const {
    const bool squares_given = given_.matrix_type == 2 || given_.matrix_type == 4;
    for (std::int64_t k = 0; k < p.width; ++k) {
      const T* const d = p.diagonal + k + k * p.height;
      T* const words = diagonal_.from_column(p.first_row + k);
      words[0] = form_.kind == factor_kind::cholesky ? d[0] * d[0] : d[0];
      // For bunch_kaufman column 5 has words 10 and 11, the diagonal and the entry below it. The
      // last row of a panel has none below.
      if (form_.kind == factor_kind::bunch_kaufman && k + 1 < p.height) words[1] = d[1];
      if (keeps_diagonals()) given_.factor_diagonal[p.first_row + k] = squares_given ? d[0] * d[0] : d[0];
    }
  }

  void enter_with_ancestors(std::int64_t count, std::int64_t first_column) const {
    for (std::int64_t k = 0; k < count; ++k) {
      const std::int64_t ancestor = given_.column_supernode[given_.ancestor_row[k] - 1];
      // The list grows by one: an updater_next of 7 fills word 6 and becomes 8.
      const std::int64_t slot = given_.updater_next[ancestor - 1]++ - 1;
      given_.updater_col[slot] = static_cast<Int>(first_column);
      given_.updater_rows[slot] = given_.ancestor_rows[k];
    }
  }

  // The order of these members is the order in which they are initialised: op_ reads given_ and
  // context_, most_ asks store_ for shapes, and worker_ and the later workspaces take sizes from
  // most_. The arguments are held by reference, so they must outlive the run.
  const ooc_factor_arguments<T, Int>& given_;
  const pds_ooc_context<Int>& context_;
  const ooc_family family_;
  const factor_form form_;
  const operation op_;  // of the fused forward sweep
  const stored_panels<T, Int> store_;
  const panel_bounds most_;
  supernode_worker<T, Int> worker_;
  std::vector<typename supernode_worker<T, Int>::helper> helpers_;  // one a piece
  std::vector<panel_tail<T, Int>> tails_;                           // of the updates that are under way
  const packed_diagonal<T> diagonal_;
  const workspace<Int> applied_;  // updates, to each supernode
  const workspace<source> sources_;
  const workspace<std::int64_t> wide_pivots_;
  const workspace<T> scratch_;  // of the forward step
  progress_report<T, Int> progress_;
};

// The statuses of a store lie below 16. Any other comes back lowered by 1000, and leaves the context alone.
template <class Int>
std::int64_t error_of_status(std::int64_t status, pds_ooc_context<Int>& context) {
  if (status >= 16) return status - core::harmless_status;
  context.error = store_failed;
  return status;
}

}  // namespace

// Exceptions end here, as the callers are C functions. By the time a handler runs, the
// factorisation is destroyed and the vectors are conjugated back.
template <class T, class Int>
Int factorise_out_of_core(const ooc_factor_arguments<T, Int>& given, ooc_family family, bool hermitian) {
  for (Int* const counter : {given.bad_pivots, given.positive_pivots, given.negative_pivots}) {
    if (counter) *counter = 0;
  }
  using namespace ooc_schedule;
  const Int schedule = given.context->schedule;
  std::int64_t error = 0;
  try {
    if (schedule == sequential || schedule == by_branches || schedule == also_by_branches)
      factorisation<T, Int>(given, family, form_of(given, family, hermitian)).run();
  } catch (const ended& early) {
    error = early.error;
  } catch (const store_failure& failed) {
    error = error_of_status(failed.status, *given.context);
  } catch (const std::bad_alloc&) {
    error = factorisation_without_memory;
  }
  return *given.error = static_cast<Int>(error);
}

// The template is defined in this file, so the exports can link just to what is instantiated here.
// decltype spares a second copy of the signature.
#define OZR_INSTANTIATE(mark, field, Int, T) \
  template decltype(factorise_out_of_core<T, Int>) factorise_out_of_core<T, Int>;
OZR_FOR_TEMBRIX_ELEMENTS(OZR_INSTANTIATE)

}  // namespace ozr::tembrix
