// All that the pattern tells about a sparse QR factorisation: the order of the columns, the fronts and their
// sizes. R has the pattern of the Cholesky factor of A'A, so the order is that of the column graph, in which two
// columns are neighbours when they share a row.
//
// With the order given, R fills as if the first column of a row, its lead, were the only neighbour of the others:
// once it is eliminated, they are neighbours of each other. So tree and counts need no such graph.
#include <algorithm>
#include <cmath>
#include <numeric>

#include "common/golden_ratio.h"
#include "common/sparse/row_sort.h"
#include "src/runtime/budget.h"
#include "src/runtime/transposition.h"
#include "src/sparse/storage.h"
#include "src/sparse_qr/blocks.h"
#include "src/sparse_qr/steps.h"
#include "src/tembrix/ordering.h"
#include "src/tembrix/symbolic.h"

namespace ozr::sparse_qr {
namespace {

using tembrix::no_node;

// Whether a chain of positions whose rows of R have so many entries is better off as one front than as two.
// Each front copies and reduces all its columns anew, which is worth some stored zeros.
bool suits_one_front(std::int64_t pivots, std::int64_t other_columns, std::int64_t entries) {
  constexpr std::int64_t free_zeros = 200, elements_per_zero = 20;
  const std::int64_t stored = pivots * (pivots + 1) / 2 + pivots * other_columns;
  return stored - entries <= free_zeros + stored / elements_per_zero;
}

// The order is chosen without the rows that are longer. Each makes neighbours of all its columns: a few of them
// leave no order better than another, and would take most of the time.
std::int64_t longest_row_to_order_by(std::int64_t columns) {
  return static_cast<std::int64_t>(10 * std::sqrt(static_cast<double>(columns)));
}

// One function a step. Each answers whether it got its memory; what they hand to each other only is freed
// with the object.
template <class I>
class analysis {
 public:
  analysis(sparse_qr_state<I>& state, const row_view<I>& matrix) : state_(state), matrix_(matrix) {}

  status run() {
    if (!transpose_pattern() || !classify_columns() || !connect_columns()) return status::no_memory;
    if (!order_columns()) return status::failed;
    const bool done = group_rows() && count_rows_of_r() && cut_fronts() && link_fronts() &&
                      schedule_fronts() && list_front_columns() && lay_out(state_, front_layout::plain);
    return done ? status::success : status::no_memory;
  }

 private:
  bool transpose_pattern() {
    const transposition<std::int64_t, row_view<I>> by_columns(matrix_, state_.nnz, budgeted_threads);
    column_start_ = workspace<std::int64_t>(state_.cols + 1);
    column_rows_ = workspace<I>(state_.nnz);
    if (!by_columns || !column_start_ || !column_rows_) return false;
    by_columns.count_entries();
    by_columns.assign(column_start_.data());
    for (std::int64_t& start : column_start_) start -= matrix_.base;
    by_columns.move_entries(false, [&](std::int64_t, std::int64_t to, std::int64_t row) {
      column_rows_[to] = static_cast<I>(row);
    });
    return true;
  }

  // A first order, which numbers the vertices of the graph: columns with one entry, with more, with none.
  bool classify_columns() {
    if (!renew(state_.col_perm, state_.cols) || !renew(state_.col_iperm, state_.cols)) return false;
    I placed = 0;
    const auto place = [&](auto suits) {
      const I before = placed;
      for (I column = 0; column < state_.cols; ++column) {
        if (!suits(column_start_[column + 1] - column_start_[column])) continue;
        state_.col_perm[placed] = column;
        state_.col_iperm[column] = placed++;
      }
      return placed - before;
    };
    state_.singleton_col_count = place([](std::int64_t entries) { return entries == 1; });
    place([](std::int64_t entries) { return entries > 1; });
    state_.empty_col_count = place([](std::int64_t entries) { return entries == 0; });
    positions_ = static_cast<I>(position_count(state_));
    return true;
  }

  // Also false when the indices can't count the graph's entries.
  bool connect_columns() {
    graph_start_ = workspace<I>(positions_ + std::int64_t{1});
    const auto mark = workspace<I>::filled(positions_, no_node);
    const workspace<bool> connects(state_.rows);
    const auto latest = workspace<I>::filled(state_.rows, no_node);
    if (!graph_start_ || !mark || !connects || !latest) return false;
    const std::int64_t longest = longest_row_to_order_by(positions_);
    for (std::int64_t row = 0; row < state_.rows; ++row)
      connects[row] = matrix_.length(row) <= longest && !repeats_other_row(row, latest);
    // A few rows of a tall matrix may show that a column meets all others: the rest isn't read then.
    const auto for_each_neighbour = [&](I vertex, const auto& visit) {
      mark[vertex] = vertex;
      I unmet = positions_ - 1;
      for_each_row(vertex, [&](I row) {
        if (unmet == 0 || !connects[row]) return;
        for_each_position(row, [&](I other) {
          if (std::exchange(mark[other], vertex) == vertex) return;
          --unmet;
          visit(other);
        });
      });
    };
    std::int64_t size = 0;
    graph_start_[0] = 0;
    for (I vertex = 0; vertex < positions_; ++vertex) {
      for_each_neighbour(vertex, [&](I) { ++size; });
      if (!sparse::fits<I>(size)) return false;
      graph_start_[vertex + 1] = static_cast<I>(size);
    }
    state_.col_graph_size = size;
    graph_ = workspace<I>(size);
    if (!graph_) return false;
    std::ranges::fill(mark, no_node);
    // Neighbours list each other, so each list grows in order, and its start moves to where the next one begins.
    for (I vertex = 0; vertex < positions_; ++vertex)
      for_each_neighbour(vertex, [&](I other) { graph_[graph_start_[other]++] = vertex; });
    std::copy_backward(graph_start_.begin(), graph_start_.end() - 1, graph_start_.end());
    graph_start_[0] = 0;
    return true;
  }

  // Equal rows share a place in `latest`, and few others do.
  bool repeats_other_row(std::int64_t row, const workspace<I>& latest) const {
    std::uint64_t hash = 0;
    for (std::int64_t p = matrix_.begin(row); p < matrix_.end(row); ++p) hash += matrix_.column(p);
    const std::uint64_t place = (hash * golden_ratio >> 32) * state_.rows >> 32;
    const I other = std::exchange(latest[place], static_cast<I>(row));
    if (other == no_node || matrix_.length(row) != matrix_.length(other)) return false;
    for (std::int64_t p = matrix_.begin(row), q = matrix_.begin(other); p < matrix_.end(row); ++p) {
      if (matrix_.column(p) != matrix_.column(q++)) return false;
    }
    return true;
  }

  // An order that keeps R sparse, then a postorder of its tree: that leaves the fill as it is, and brings
  // the columns together that can share a front.
  bool order_columns() {
    parent_ = workspace<I>(positions_);
    lead_ = workspace<I>::filled(state_.rows, positions_);
    const workspace<I> position(positions_), work(positions_);
    if (!parent_ || !lead_ || !position || !work || !reduce_fill(work.data(), position.data())) return false;
    move_columns(position.data(), work.data());
    for (I row = 0; row < state_.rows; ++row)
      for_each_position(row, [&](I k) { lead_[row] = std::min(lead_[row], k); });

    const auto leads = [&](I k, const auto& visit) { for_each_row(k, [&](I row) { visit(lead_[row]); }); };
    tembrix::elimination_tree(positions_, leads, work.data(), parent_.data());
    tembrix::postorder(positions_, work.data(), position.data(), parent_.data());
    for (I k = 0; k < positions_; ++k)
      parent_[position[k]] = work[k] == no_node ? no_node : position[work[k]];
    for (I& lead : lead_) {
      if (lead < positions_) lead = position[lead];
    }
    move_columns(position.data(), work.data());
    column_start_ = {};
    column_rows_ = {};
    return true;
  }

  // What stands at k goes to position[k].
  void move_columns(const I* position, I* work) {
    std::copy_n(state_.col_perm, positions_, work);
    for (I k = 0; k < positions_; ++k) {
      state_.col_perm[position[k]] = work[k];
      state_.col_iperm[work[k]] = position[k];
    }
  }

  bool reduce_fill(I* vertex_at, I* position) {
    if (state_.col_graph_size == 0) {
      std::iota(position, position + positions_, 0);
      return true;
    }
    I most_neighbours = 1;
    for (I vertex = 0; vertex < positions_; ++vertex)
      most_neighbours = std::max(most_neighbours, graph_start_[vertex + 1] - graph_start_[vertex]);
    // Columns that meet a good part of the others come last, if they have 20 times the usual neighbours.
    const I pruning_factor = most_neighbours >= positions_ / 8 ? 200 : 0;
    const I error = tembrix::order_to_factorise(positions_, graph_start_.data(), graph_.data(),
                                                pruning_factor, vertex_at, position);
    graph_start_ = {};
    graph_ = {};
    return error == 0;
  }

  // Rows with the same lead keep their order. Those without entries come last.
  bool group_rows() {
    if (!renew(state_.col_row_start, positions_ + std::int64_t{1}) ||
        !renew(state_.rows_by_lead, state_.rows) || !renew(state_.row_position, state_.rows)) {
      return false;
    }
    I* const start = state_.col_row_start;
    std::fill(start, start + positions_ + 1, 0);
    for (const I lead : lead_) ++start[lead];
    state_.empty_row_count = start[positions_];
    std::partial_sum(start, start + positions_ + 1, start);
    for (I row = static_cast<I>(state_.rows) - 1; row >= 0; --row)
      state_.rows_by_lead[--start[lead_[row]]] = row;
    lead_ = {};
    return true;
  }

  bool count_rows_of_r() {
    r_count_ = workspace<I>(positions_);
    const workspace<I> work(4 * std::int64_t{positions_});
    if (!r_count_ || !work) return false;
    const auto led = [&](I k, const auto& visit) {
      for (const I row : rows_led_by(state_, k, k + std::int64_t{1})) for_each_position(row, visit);
    };
    tembrix::count_columns(positions_, led, parent_.data(), r_count_.data(), work.data());
    return true;
  }

  // A front is a chain of the tree. Its rows of R are stored as if they had all its columns.
  bool cut_fronts() {
    front_of_ = workspace<I>(positions_);
    if (!front_of_) return false;
    I fronts = 0;
    std::int64_t pivots = 0, entries = 0;  // of the last front
    for (I first = 0, end = 0; first < positions_; first = end) {
      // These rows have the same columns, and stay together.
      std::int64_t own = r_count_[end++];
      while (parent_[end - 1] == end && r_count_[end - 1] == r_count_[end] + 1) own += r_count_[end++];
      pivots += end - first;
      entries += own;
      if (first == 0 || parent_[first - 1] != first ||
          !suits_one_front(pivots, r_count_[end - 1] - 1, entries)) {
        ++fronts;
        pivots = end - first;
        entries = own;
      }
      std::fill(&front_of_[first], &front_of_[end], fronts - 1);
    }
    state_.front_count = fronts;
    if (!renew(state_.front_first_col, fronts + std::int64_t{1}) || !renew(state_.front_records, fronts) ||
        !renew(state_.dead_flags, positions_)) {
      return false;
    }
    state_.front_first_col[fronts] = positions_;
    for (I k = positions_ - 1; k >= 0; --k) state_.front_first_col[front_of_[k]] = k;
    for (I f = 0; f < fronts; ++f) {
      const I first = state_.front_first_col[f], last = state_.front_first_col[f + 1] - 1;
      sparse_qr_front<I>& front = state_.front_records[f] = {};
      front.dead = state_.dead_flags + first;
      front.npiv = last - first + 1;
      front.ncols = last - first + r_count_[last];
      state_.max_front_piv = std::max<std::int64_t>(state_.max_front_piv, front.npiv);
      state_.max_front_cols = std::max<std::int64_t>(state_.max_front_cols, front.ncols);
      state_.front_pattern_size += front.ncols;
    }
    return true;
  }

  bool link_fronts() {
    const I count = static_cast<I>(state_.front_count);
    const auto children = workspace<I>::zeroed(count);
    if (!children || !renew(state_.front_parent, count) || !renew(state_.front_children, count)) return false;
    for (I f = 0; f < count; ++f) {
      const I above = parent_[state_.front_first_col[f + 1] - 1];
      state_.front_parent[f] = above == no_node ? no_node : front_of_[above];
      if (above != no_node) ++children[front_of_[above]];
    }
    I* list = state_.front_children;
    for (I f = 0; f < count; ++f) {
      state_.front_records[f].children = std::exchange(list, list + children[f]);
    }
    for (I f = 0; f < count; ++f) {
      if (state_.front_parent[f] == no_node) continue;
      sparse_qr_front<I>& parent = state_.front_records[state_.front_parent[f]];
      parent.children[parent.nchildren++] = f;
    }
    return true;
  }

  // Runs of small fronts go to one worker, who has the children's rows at hand. A large front ends its run,
  // so that no leaf waits while the worker is busy with it.
  bool schedule_fronts() {
    constexpr std::int64_t elements_per_run = 1 << 16;  // some hundred microseconds
    if (!renew(state_.front_schedule, state_.front_count + 1)) return false;
    std::int64_t elements = 0;
    state_.front_schedule[0] = 0;
    for (I f = 0; f < state_.front_count; ++f) {
      const std::int64_t ncols = state_.front_records[f].ncols;
      elements += ncols * ncols;
      if (elements < elements_per_run && f + 1 < state_.front_count) continue;
      state_.front_schedule[++state_.run_count] = f + 1;
      elements = 0;
    }
    return true;
  }

  // Those of a front's own rows, and those that its children hand up.
  bool list_front_columns() {
    const auto mark = workspace<I>::filled(positions_, no_node);
    if (!mark || !renew(state_.front_pattern, state_.front_pattern_size) ||
        !renew(state_.front_pattern_ptr, state_.front_count + 1)) {
      return false;
    }
    std::int64_t end = state_.front_pattern_ptr[0] = 0;
    for (I f = 0; f < state_.front_count; ++f) {
      const auto add = [&](I position) {
        if (std::exchange(mark[position], f) != f) state_.front_pattern[end++] = position;
      };
      sparse_qr_front<I>& front = state_.front_records[f];
      front.cols = state_.front_pattern + end;
      for (const I row : rows_led_by(state_, state_.front_first_col[f], state_.front_first_col[f + 1]))
        for_each_position(row, add);
      for (const I c : children_of(front)) {
        const sparse_qr_front<I>& child = state_.front_records[c];
        std::for_each(child.cols + child.npiv, child.cols + child.ncols, add);
      }
      sparse::sort_row(front.cols, front.ncols);
      state_.front_pattern_ptr[f + 1] = end;
    }
    return true;
  }

  template <class Visit>
  void for_each_position(std::int64_t row, const Visit& visit) const {
    for (std::int64_t p = matrix_.begin(row), end = matrix_.end(row); p < end; ++p)
      visit(state_.col_iperm[matrix_.column(p)]);
  }

  // The rows with an entry in the column at a position.
  template <class Visit>
  void for_each_row(std::int64_t position, const Visit& visit) const {
    const std::int64_t column = state_.col_perm[position];
    for (std::int64_t p = column_start_[column]; p < column_start_[column + 1]; ++p) visit(column_rows_[p]);
  }

  sparse_qr_state<I>& state_;
  const row_view<I>& matrix_;
  I positions_ = 0;
  workspace<std::int64_t> column_start_;
  workspace<I> column_rows_;
  workspace<I> graph_start_, graph_;
  workspace<I> lead_;                         // of each row
  workspace<I> parent_, r_count_, front_of_;  // of each position; r_count_ counts the entries in its row of R
};

// The plain factorisation finds the fronts just as they are laid out. To have room whichever pivots turn out
// dead, all are taken for dead: a front then hands up the most rows, and its later reflectors start highest.
template <class I>
void count_front_rows(sparse_qr_state<I>& state, bool all_dead) {
  std::fill_n(state.dead_flags, position_count(state), all_dead);
  state.stacked_rows = state.max_front_rows = state.max_front_size = state.r_store_size = 0;
  for (sparse_qr_front<I>& front : fronts_of(state)) {
    front.rank = all_dead ? 0 : front.npiv;
    front.nrows = static_cast<I>(rows_led_by(state, front.cols[0], front.cols[0] + front.npiv).size());
    for (const I child : children_of(front)) front.nrows += contribution_rows(state.front_records[child]);
    state.stacked_rows += front.nrows;
    state.max_front_rows = std::max<std::int64_t>(state.max_front_rows, front.nrows);
    state.max_front_size = std::max(state.max_front_size, front.nrows * row_stride(front.ncols));
    state.r_store_size += front.npiv * (front.ncols + std::int64_t{1});
  }
  state.reflector_count = state.front_pattern_size;
  state.panel_work_size = widest_block * state.max_front_rows;
}

// The column in which a row that is handed up starts, at the earliest: with fewer dead pivots below it, a
// tall front may turn out wide.
template <class I>
std::int64_t earliest_start(const sparse_qr_front<I>& front, std::int64_t i, bool all_dead) {
  return all_dead ? front.npiv : contribution_start(front, i);
}

template <class I>
void size_reflectors(const sparse_qr_state<I>& state, sparse_qr_front<I>& front, bool all_dead,
                     I* column_of) {
  for (I j = 0; j < front.ncols; ++j) {
    const I position = front.cols[j];
    column_of[position] = j;
    front.lead_count[j] =
        j < front.npiv ? static_cast<I>(rows_led_by(state, position, position + 1).size()) : 0;
  }
  for (const I c : children_of(front)) {
    const sparse_qr_front<I>& child = state.front_records[c];
    for (std::int64_t i = 0; i < contribution_rows(child); ++i)
      ++front.lead_count[column_of[child.cols[earliest_start(child, i, all_dead)]]];
  }
  std::partial_sum(front.lead_count, front.lead_count + front.ncols, front.lead_count);
  front.house_size = 0;
  for_each_block(front, [&](const block& next) { front.house_size = next.end_offset(); });
  // Pivots that live after all reach no further down than the rows that lead among them.
  if (all_dead) front.house_size += std::int64_t{front.npiv} * front.lead_count[front.npiv - 1];
}

// A front has read its children's rows before it hands up its own, so it takes their slots before new ones.
// Until all fronts have theirs, a slot's length stands behind its start.
template <class I>
void assign_slots(sparse_qr_state<I>& state, sparse_qr_front<I>& front, bool all_dead, I& slot_count) {
  const std::int64_t wanted = contribution_rows(front);
  std::int64_t taken = 0;
  for (const I c : children_of(front)) {
    const sparse_qr_front<I>& child = state.front_records[c];
    for (std::int64_t i = 0; i < contribution_rows(child) && taken < wanted; ++i)
      front.cb_slot[taken++] = child.cb_slot[i];
  }
  while (taken < wanted) front.cb_slot[taken++] = slot_count++;
  for (std::int64_t i = 0; i < wanted; ++i) {
    std::int64_t& length = state.row_slot_ptr[front.cb_slot[i] + 1];
    length = std::max(length, front.ncols - earliest_start(front, i, all_dead));
  }
}

}  // namespace

template <class I>
status analyse(sparse_qr_state<I>& state, const row_view<I>& matrix) {
  state.rows = matrix.lines;
  state.cols = matrix.width;
  state.index_base = matrix.base;
  state.nnz = matrix.total();
  return analysis<I>(state, matrix).run();
}

template <class I>
bool lay_out(sparse_qr_state<I>& state, front_layout layout) {
  state.layout = front_layout::none;
  state.is_factored = false;
  state.factor_ready = 0;
  const bool all_dead = layout == front_layout::rank_detecting;
  count_front_rows(state, all_dead);
  const workspace<I> column_of(position_count(state));
  if (!column_of || !renew(state.front_row_slots, state.stacked_rows) ||
      !renew(state.front_row_aux, state.stacked_rows) ||
      !renew(state.front_reflector_ix, state.reflector_count) || !renew(state.row_slot_ptr, state.rows + 1)) {
    return false;
  }
  std::fill_n(state.row_slot_ptr, state.rows + 1, 0);
  std::int64_t rows_before = 0;
  I slot_count = 0;
  state.house_store_size = 0;
  for (sparse_qr_front<I>& front : fronts_of(state)) {
    front.cb_slot = state.front_row_slots + rows_before;
    front.rows = state.front_row_aux + rows_before;
    front.lead_count = state.front_reflector_ix + (front.cols - state.front_pattern);
    size_reflectors(state, front, all_dead, column_of.data());
    assign_slots(state, front, all_dead, slot_count);
    rows_before += front.nrows;
    state.house_store_size += front.house_size;
  }
  std::partial_sum(state.row_slot_ptr, state.row_slot_ptr + state.rows + 1, state.row_slot_ptr);
  state.cb_store_size = state.row_slot_ptr[state.rows];
  state.layout = layout;
  return true;
}

#define OZR_INSTANTIATE(w, I)                                       \
  template status analyse(sparse_qr_state<I>&, const row_view<I>&); \
  template bool lay_out(sparse_qr_state<I>&, front_layout);
OZR_FOR_BOTH_WIDTHS(OZR_INSTANTIATE)

}  // namespace ozr::sparse_qr
