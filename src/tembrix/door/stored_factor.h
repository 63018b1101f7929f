// A factor out of core as the front door owns it: the store with the lists and tables of an analysis, the
// context, and the arguments and work arrays of the drivers. Windows are had for one call; between calls only
// D and a few words for each supernode stay in memory.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <numeric>
#include <utility>
#include <vector>

#include "common/core/panel_store.h"
#include "common/tembrix/failure.h"
#include "src/tembrix/door/window_plan.h"
#include "src/tembrix/ooc/arguments.h"

namespace ozr::tembrix::door {

// Arguments, and the owner of the arrays that were made for them.
template <class Arguments>
class driver_call {
 public:
  Arguments given;

  // The array belongs to this object and `given` only borrows it, so a driver_call has to live
  // until its driver has returned. The elements get no value here.
  template <class Element>
  void make(Element*& array, int64_t count) {
    arrays_.push_back(needed<std::byte>(product_of(count, sizeof(Element))));
    // Pointers handed out earlier must survive the growth of `arrays_`, so moving a workspace has
    // to pass on its memory and not copy the bytes.
    array = reinterpret_cast<Element*>(arrays_.back().data());
  }

 private:
  std::vector<workspace<std::byte>> arrays_;
};

// Made once for an analysis. Then use() sets the plan, factorisation() gives the arguments of a
// numeric run, and solve() those of the sweeps over what that run left in the store. All three
// share the context and the store.
template <class T, class Int>
class stored_factor {
 public:
  // Takes the index arrays of `analysed`, whose rows are single ones. The row lists and the lists of entries
  // and of updates go to the file and aren't read again; the others must stay.
  explicit stored_factor(const factor_arguments<T, Int>& analysed) {
    // Only pointers are taken here, and with_windows() copies them into each call.
    shape_.supernode_count = analysed.supernode_count;
    shape_.supernode_first_column = analysed.supernode_first_column;
    shape_.row_index_start = analysed.row_index_start;
    shape_.lower_pointer = analysed.lower_pointer;
    shape_.upper_pointer = analysed.upper_pointer;
    shape_.context = &context;
    // Comes before the rest because it opens the store and fills `longest_`, from which the
    // offsets below are taken.
    fill_store(analysed);
    make_array<T>(store_array::diagonal, 2 * int64_t{analysed.order});

    context.state = context.handle = store.handle();
    // A panel at the front of a window is no longer than the longest one, so it ends at or before
    // this offset.
    context.updater_index_offset = countable<Int>(longest(panel_kind::rows));
    context.updater_value_offset = countable<Int>(longest(panel_kind::lower));
    // The same number as `of_l` in factorisation(), where the arrays for entries hold `of_l`
    // elements and then `of_u` more.
    context.a_upper_src_offset = static_cast<Int>(longest(panel_kind::entry_value));
  }
  // `shape_` points to this object's own context, and the context holds the handle of its own
  // store. A copy would point into the object it was made from. This line also keeps the compiler
  // from adding a move.
  stored_factor(const stored_factor&) = delete;

  core::panel_store store;
  pds_ooc_context<Int> context{};

  // Before each factorisation. After a failure there is no plan.
  void use(const window_plan& plan) {
    // Plans are told apart by their windows alone; `node_end` isn't compared.
    if (plan.windows == windows_) return;
    // Cleared before make_tree(), which can fail: otherwise a second try with the same plan could
    // return above with half a tree.
    windows_ = {};
    context.schedule = plan.node_end.empty() ? ooc_schedule::sequential : ooc_schedule::by_branches;
    if (!plan.node_end.empty()) make_tree(plan);
    windows_ = plan.windows;
  }

  // From the arguments of a launcher in memory. The store holds no factor from here on.
  driver_call<ooc_factor_arguments<T, Int>> factorisation(const factor_arguments<T, Int>& from) {
    const int error = store.forget_factor();
    fail_unless(error == 0, error);
    auto call = with_windows<ooc_factor_arguments<T, Int>>(windows_);
    ooc_factor_arguments<T, Int>& given = call.given;
    // What comes from `from` is borrowed, so the launcher's arrays must outlive the call.
    given.row_interchanges = from.row_interchanges;
    given.row_pivots = from.row_pivots;
    given.col_pivots = from.col_pivots;
    given.order = from.order;
    given.column_supernode = from.column_supernode;
    given.node_range = node_range_.data();
    given.matrix_values = from.matrix_values;
    given.entry_start = from.entry_start;
    given.upper_entry_start = from.upper_entry_start;
    given.scaling_enabled = from.scaling_enabled;
    given.scaling_factors = from.scaling_factors;
    given.value_scale_index = from.value_scale_index;
    given.unpermuted_index = from.unpermuted_index;
    // The launcher's marker array serves as the counts here, so none is made for them.
    given.updater_count = from.update_marker;
    given.updater_start = updater_start_.data();
    given.ancestor_start = ancestor_start_.data();
    given.pivot_threshold = from.pivot_threshold;
    given.row_sizes = from.row_sizes;
    given.column_sizes = from.column_sizes;
    // Pointers count from 1 and the last is one past the end: 1, 4, 6 for two columns give 5
    // entries.
    given.factor_size = from.lower_pointer[from.order] - 1;
    given.bad_pivots = from.bad_pivots;
    given.positive_pivots = from.positive_pivots;
    given.negative_pivots = from.negative_pivots;
    given.error = from.error;

    // Without an upper factor `of_u` is 0, as fill_store() adds no such panels. The row scales are
    // sized by the values, because their own kind is in the store only with scaling.
    const int64_t of_l = longest(panel_kind::entry_value), of_u = longest(panel_kind::upper_entry_value);
    call.make(given.entry_target, of_l);
    call.make(given.upper_entry_target, of_u);
    call.make(given.entry_value, of_l + of_u);
    call.make(given.entry_row_scale, of_l + of_u);
    call.make(given.ancestor_row, longest(panel_kind::ancestor_row));
    call.make(given.ancestor_rows, longest(panel_kind::ancestor_row));
    // One slot for each update, since the starts count from 1.
    const int64_t slots = updater_start_[from.supernode_count] - 1;
    call.make(given.updater_next, from.supernode_count);
    call.make(given.updater_col, slots);
    call.make(given.updater_rows, slots);
    // The only one of these work arrays that is filled before the driver gets it.
    std::fill_n(given.updater_col, slots, 0);
    return call;
  }

  // All but the pivots, the operation and the stage.
  driver_call<ooc_solve_arguments<T, Int>> solve(vectors<T> x) {
    // A sweep uses a panel once: its windows need only be long enough for the disk to stream.
    constexpr int64_t streamed_bytes = 8 << 20;
    // In elements. With doubles the 8 MiB are 1048576 of them: a plan of 5000000 is cut to that,
    // but a longest panel of 3000000 raises it to 3000000 again, as a window must hold any whole
    // panel.
    const auto length = [&](panel_kind kind, int64_t planned, int64_t element_size) {
      return std::max(longest(kind), std::min(planned, streamed_bytes / element_size));
    };
    auto call =
        with_windows<ooc_solve_arguments<T, Int>>({length(panel_kind::rows, windows_.rows, sizeof(Int)),
                                                   length(panel_kind::lower, windows_.values, sizeof(T))});
    call.given.rhs = x.values;
    call.given.rhs_ld = static_cast<Int>(x.ld);
    call.given.nrhs = static_cast<Int>(x.count);
    // One less than the longest row list; a longest list of 1 gives 0, and an empty work array.
    call.given.work_ld = static_cast<Int>(longest(panel_kind::rows) - 1);
    call.make(call.given.work, product_of(call.given.work_ld, x.count));
    return call;
  }

 private:
  // Elements of the longest panel; 0 for a kind that the store doesn't have.
  int64_t longest(panel_kind kind) const { return longest_[static_cast<int>(kind)]; }

  template <class Element>
  Element* make_array(store_array which, int64_t count) {
    Element* const made = store.make_array<Element>(which, count);
    fail_unless(made != nullptr, OZR_TEMBRIX_NO_MEMORY);
    return made;
  }

  // What both kinds of call share: the lists of the analysis, and a window for each kind of factor
  // panel. The store is told the same length that the memory was made with, and the two must
  // agree.
  template <class Arguments>
  driver_call<Arguments> with_windows(window_lengths lengths) {
    driver_call<Arguments> call;
    static_cast<ooc_factor<T, Int>&>(call.given) = shape_;
    const auto open = [&](panel_kind kind, auto*& window, int64_t length) {
      call.make(window, length);
      store.open_window(kind, length);
    };
    open(panel_kind::rows, call.given.row_window, lengths.rows);
    open(panel_kind::lower, call.given.lower_window, lengths.values);
    if (has_upper_) open(panel_kind::upper, call.given.upper_window, lengths.values);
    // The context outlives the calls, so its error word is set back for each.
    context.error = 0;
    store.take_failure();
    return call;
  }

  // The update lists, by source. Answers the ancestors' rows and their counts.
  std::pair<workspace<Int>, workspace<Int>> list_ancestors(const factor_arguments<T, Int>& a) {
    const int64_t count = a.supernode_count, updates = a.update_start[count];
    updater_start_ = needed<int64_t>(count + 1);
    // The lists of updates by target start from 0 and the driver's from 1: 0, 0, 2, 5 become 1, 1,
    // 3, 6.
    for (int64_t s = 0; s <= count; ++s) updater_start_[s] = a.update_start[s] + 1;
    // From the end of each list the filling walks back to its start.
    ancestor_start_ = needed<int64_t>(count + 1, 0);
    // A counting sort by source. For sources 1, 2, 1 among three supernodes the counts are 2, 1,
    // 0, 0 and the sums from 1 are 3, 4, 4, 4, each one past its list. Filling leaves 1, 3, 4, 4,
    // the starts.
    for (int64_t k = 0; k < updates; ++k) ++ancestor_start_[a.update_source[k] - 1];
    std::inclusive_scan(ancestor_start_.begin(), ancestor_start_.end(), ancestor_start_.begin(), std::plus(),
                        int64_t{1});
    workspace<Int> row = needed<Int>(updates), rows = needed<Int>(updates);
    // Backwards, so that each source keeps its updates in their old order.
    for (int64_t k = updates - 1; k >= 0; --k) {
      const int64_t source = a.update_source[k], place = --ancestor_start_[source - 1] - 1;
      rows[place] = a.update_rows[k];
      // `update_rows` counts from the end of the source's row list. If that ends before index 10
      // and the update has 3 rows, the row taken is at 7, the first of the three.
      row[place] = a.row_indices[a.row_index_start[source] - 1 - a.update_rows[k]];
    }
    return {std::move(row), std::move(rows)};
  }

  void fill_store(const factor_arguments<T, Int>& a) {
    // Must come first, as it also makes the `ancestor_start_` that two of the kinds below are cut
    // by.
    const auto [ancestor_row, ancestor_rows] = list_ancestors(a);
    std::vector<core::panel_layout> layouts;
    // Keeps the start lists alive until the store is opened, since the layouts hold pointers to
    // them.
    std::vector<workspace<int64_t>> starts;
    // One start more than there are supernodes, counted from 0, so that a panel's length is the
    // difference of two neighbours.
    const auto add = [&]<class Element>(panel_kind kind, const Element* list, const auto& start_of) {
      const workspace<int64_t>& start = starts.emplace_back(needed<int64_t>(a.supernode_count + 1));
      for (int64_t s = 1; s <= a.supernode_count + 1; ++s) start[s - 1] = start_of(s);
      for (int64_t s = 1; s <= a.supernode_count; ++s)
        longest_[static_cast<int>(kind)] = std::max(longest(kind), start[s] - start[s - 1]);
      layouts.push_back({kind, sizeof(Element), start.data(), list});
    };
    const auto by_supernode = [](const int64_t* start) {
      return [start](int64_t s) { return start[s - 1] - 1; };
    };
    // For first columns 1, 3, 4 and pointers 1, 5, 8, 10 the starts are 0, 7, 9: panels of 7 and 2
    // elements.
    const auto by_column = [&](const auto* start) {
      return [&a, start](int64_t s) -> int64_t { return start[a.supernode_first_column[s - 1] - 1] - 1; };
    };
    // Factor panels get their place but have no contents before a factorisation. The type of the
    // null pointer still tells the element size.
    const T* const none_yet = nullptr;
    const bool scaled = a.scaling_enabled > 0;
    add(panel_kind::rows, a.row_indices, by_supernode(a.row_index_start));
    add(panel_kind::ancestor_row, ancestor_row.data(), by_supernode(ancestor_start_.data()));
    add(panel_kind::ancestor_rows, ancestor_rows.data(), by_supernode(ancestor_start_.data()));
    add(panel_kind::lower, none_yet, by_column(a.lower_pointer));
    add(panel_kind::entry_target, a.entry_target, by_column(a.entry_start));
    add(panel_kind::entry_value, a.entry_value, by_column(a.entry_start));
    if (scaled) add(panel_kind::entry_row_scale, a.entry_row_scale, by_column(a.entry_start));
    has_upper_ = a.unsymmetric;
    if (has_upper_) {
      // Values and scales of the upper entries lie behind all of the lower ones in the same
      // arrays.
      const int64_t of_l = a.entry_start[a.order] - 1;
      add(panel_kind::upper, none_yet, by_column(a.upper_pointer));
      add(panel_kind::upper_entry_target, a.upper_entry_target, by_column(a.upper_entry_start));
      add(panel_kind::upper_entry_value, a.entry_value + of_l, by_column(a.upper_entry_start));
      if (scaled)
        add(panel_kind::upper_entry_row_scale, a.entry_row_scale + of_l, by_column(a.upper_entry_start));
    }
    const int error = store.open(a.supernode_count, layouts);
    fail_unless(error == 0, error);
  }

  // Takes a perfect binary tree in postorder: 7 nodes have 4 leaves and 3 levels.
  void make_tree(const window_plan& plan) {
    const int64_t levels = plan.levels(), nodes = plan.node_end.size(), leaves = (nodes + 1) / 2;
    context.branch_depth = static_cast<Int>(levels);
    context.level_group_count = static_cast<Int>(plan.group_start.size() - 1);
    std::ranges::copy(plan.group_start, make_array<Int>(store_array::group_start, plan.group_start.size()));
    node_range_ = needed<Int>(2 * nodes);
    for (int64_t k = 0; k < nodes; ++k) {
      // First and last supernode, both included: ends 3, 5, 9 give 1 to 3, 4 to 5 and 6 to 9. A
      // node without supernodes gets a first one behind its last.
      node_range_[2 * k] = static_cast<Int>(k == 0 ? 1 : plan.node_end[k - 1] + 1);
      node_range_[2 * k + 1] = static_cast<Int>(plan.node_end[k]);
    }

    Int* branch_node = make_array<Int>(store_array::branch_node, levels * leaves);
    Int* last_visit = make_array<Int>(store_array::last_visit, levels * leaves);
    Int* const first_descendant = make_array<Int>(store_array::first_descendant, nodes);
    Int* const node_level = make_array<Int>(store_array::node_level, nodes);
    for (int64_t leaf = 1; leaf <= leaves; ++leaf) {
      // Each leaf writes its path up to the root. `under` is the number of leaves below the node
      // at that level.
      for (int64_t level = 1, under = 1; level <= levels; ++level, under *= 2) {
        // Rounds the leaf up to the last one below the same node: leaf 3 at level 2 gives 4, and
        // so node 6 of 7.
        const int64_t last_leaf = (leaf + under - 1) / under * under,
                      node = postorder_number(last_leaf, level);
        *branch_node++ = static_cast<Int>(node);
        *last_visit++ = leaf == last_leaf;
        // A subtree has 2 * under - 1 nodes with consecutive numbers, its root last: node 6 over
        // two leaves starts at 4. A leaf has no descendants and gets 0. Leaves that share a node
        // write the same value again.
        first_descendant[node - 1] = static_cast<Int>(level == 1 ? 0 : node - (2 * under - 2));
        node_level[node - 1] = static_cast<Int>(level);
      }
    }
  }

  window_lengths windows_;
  // Indexed by panel_kind, so no kind used here may have a number above that of ancestor_rows.
  int64_t longest_[static_cast<int>(panel_kind::ancestor_rows) + 1] = {};
  bool has_upper_ = false;
  ooc_factor<T, Int> shape_;
  // Calls get bare pointers to these and to `node_range_`, so this object must outlive them.
  workspace<int64_t> updater_start_, ancestor_start_;
  workspace<Int> node_range_;
};

}  // namespace ozr::tembrix::door
