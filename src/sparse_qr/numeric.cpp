// The multifrontal factorisation. Workers take the leaves of the tree of fronts run by run, and whoever
// finishes the last child of a front goes on with that front. The last fronts hold most of the work, so
// workers that find no run left help with pieces of them. (Helping sooner moves fronts from cache to cache,
// and costs a tenth of the time.)
//
// The first attempt takes every column for independent of those before it. When next to nothing is left of
// one, the fronts get room for dead columns and the work starts over; so it stays until the next analysis.
#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>
#include <type_traits>

#include "ozr/sparse_qr.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"
#include "src/sparse_qr/front.h"
#include "src/tembrix/tree.h"

namespace ozr::sparse_qr {
namespace {

// Holds the square of any element.
template <class T>
using wide = std::conditional_t<std::is_same_v<T, float>, double, long double>;

// What rounding may leave of a dependent column, as a part of its own length: another scale would spoil sound
// columns that are shorter than others. It grows with the root of the number of columns, and stays below half
// of this.
template <class T>
double least_part_left(std::int64_t columns) {
  return 20 * std::sqrt(static_cast<double>(columns)) * std::numeric_limits<T>::epsilon();
}

// Answers the length that must be left of the column at each position; nothing when memory is refused. R gets
// the length of the longest column with several entries for dead ones, or 1.
template <class T, class I>
workspace<T> measure_columns(sparse_qr_state<I>& state, const row_view<I>& matrix, const T* values) {
  struct column {
    wide<T> squares;
    I entries;
  };
  const auto columns = workspace<column>::zeroed(state.cols);
  workspace<T> least_left(position_count(state));
  if (!columns || !least_left) return {};
  for (std::int64_t row = 0; row < state.rows; ++row) {
    for (std::int64_t p = matrix.begin(row), end = matrix.end(row); p < end; ++p) {
      column& own = columns[matrix.column(p)];
      own.squares += wide<T>{values[p]} * values[p];
      ++own.entries;
    }
  }
  state.rank_tol = least_part_left<T>(least_left.size());
  state.max_col_norm = 0;
  for (std::int64_t k = 0; k < least_left.size(); ++k) {
    const column& own = columns[state.col_perm[k]];
    const auto length = static_cast<double>(std::sqrt(own.squares));
    // Columns with infinite elements aren't dead.
    least_left[k] = std::min(static_cast<T>(state.rank_tol * length), std::numeric_limits<T>::max());
    if (own.entries > 1) state.max_col_norm = std::max(state.max_col_norm, length);
  }
  if (state.max_col_norm == 0) state.max_col_norm = 1;
  return least_left;
}

// False when memory is refused.
template <class T, class I>
bool make_room(sparse_qr_state<I>& state) {
  const front_layout wanted = state.rank_detect ? front_layout::rank_detecting : front_layout::plain;
  if (state.layout != wanted && !lay_out(state, wanted)) return false;
  if (state.factor_ready) return true;
  if (!renew<T>(state.r_store, state.r_store_size) || !renew<T>(state.house_store, state.house_store_size))
    return false;
  T* factor = static_cast<T*>(state.r_store);
  T* reflectors = static_cast<T*>(state.house_store);
  for (sparse_qr_front<I>& front : fronts_of(state)) {
    front.factor = std::exchange(factor, factor + front.npiv * (front.ncols + std::int64_t{1}));
    front.reflectors = std::exchange(reflectors, reflectors + front.house_size);
  }
  state.factor_ready = 1;
  return true;
}

// False when a front has met a dead column that it wasn't looking for. `children_done` is zero for
// each front.
template <class T, class I>
bool factorise_fronts(front_site<T, I>& site, I* children_done) {
  const sparse_qr_state<I>& state = site.state;
  // These only tell workers what to do next. Rows go from child to parent through `children_done`.
  alignas(64) std::atomic<std::int64_t> next_run{0};
  alignas(64) std::atomic<std::int64_t> roots_left{
      std::count(state.front_parent, state.front_parent + state.front_count, tembrix::no_node)};
  std::atomic<bool> stopped{false};

  const auto climb = [&](I front, std::int64_t worker) {
    while (dense_front<T, I>(site, state.front_records[front], worker).factorise()) {
      front = state.front_parent[front];
      if (front == tembrix::no_node) return void(roots_left.fetch_sub(1, std::memory_order_relaxed));
      const I done = std::atomic_ref(children_done[front]).fetch_add(1, std::memory_order_acq_rel) + 1;
      if (done < state.front_records[front].nchildren) return;
    }
    stopped.store(true, std::memory_order_relaxed);
  };
  const auto is_over = [&] {
    return roots_left.load(std::memory_order_relaxed) == 0 || stopped.load(std::memory_order_relaxed);
  };
  parallel_run(site.workers, [&](std::int64_t worker) {
    for (std::int64_t run;
         !is_over() && (run = next_run.fetch_add(1, std::memory_order_relaxed)) < state.run_count;) {
      for (I front = state.front_schedule[run]; front < state.front_schedule[run + 1]; ++front) {
        if (state.front_records[front].nchildren == 0) climb(front, worker);
      }
    }
    site.helpers.help_until(worker, is_over);
  });
  return !stopped.load(std::memory_order_relaxed);
}

// Leaves the state without factors when a front stops.
template <class T, class I>
status attempt(sparse_qr_state<I>& state, const row_view<I>& matrix, const T* least_left) {
  if (!make_room<T>(state)) return status::no_memory;
  front_site<T, I> site(state, matrix, least_left, thread_budget());
  const auto children_done = workspace<I>::zeroed(state.front_count);
  if (!site || !children_done) return status::no_memory;
  std::fill_n(state.row_position, state.rows, no_position);
  state.is_factored = factorise_fronts(site, children_done.data());
  return status::success;
}

}  // namespace

template <class T, class I>
status factorise(sparse_qr_state<I>& state, const row_view<I>& matrix, const T* values) {
  state.values = values;
  const workspace<T> least_left = measure_columns(state, matrix, values);
  if (!least_left) return status::failed;
  status outcome = attempt(state, matrix, least_left.data());
  if (outcome == status::success && !state.is_factored) {
    state.rank_detect = 1;
    outcome = attempt(state, matrix, least_left.data());
  }
  if (outcome != status::success) return outcome;

  I next_number = static_cast<I>(position_count(state));
  for (I& position : std::span(state.row_position, state.rows)) {
    if (position == no_position) position = next_number++;
  }
  state.rank_total = 0;
  for (const sparse_qr_front<I>& front : fronts_of(state)) state.rank_total += front.rank;
  return status::success;
}

#define OZR_INSTANTIATE(p, T, w, I) \
  template status factorise(sparse_qr_state<I>&, const row_view<I>&, const T*);
OZR_FOR_REAL_SPARSE(OZR_INSTANTIATE)

}  // namespace ozr::sparse_qr
