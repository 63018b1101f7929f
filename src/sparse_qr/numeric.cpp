// The multifrontal factorisation. Workers take the leaves of the tree of fronts run by run, and whoever
// finishes the last child of a front goes on with that front. The last fronts hold most of the work, so
// workers that find no run left help with pieces of them. (Helping sooner moves fronts from cache to cache,
// and costs a tenth of the time.)
//
// The first attempt takes every column for independent of those before it. When nothing is left of one, the
// fronts get room for dead columns and the work starts over; so it stays until the next analysis.
#include <algorithm>
#include <atomic>
#include <cmath>

#include "common/tembrix/tree.h"
#include "ozr/sparse_qr.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"
#include "src/sparse_qr/front.h"

namespace ozr::sparse_qr {
namespace {

constexpr double dead_column_norm = 1e-16;

// The length of the longest column with several entries, or 1 if none has any. False when memory is refused.
template <class T, class I>
bool measure_columns(sparse_qr_state<I>& state, const row_view<I>& matrix, const T* values) {
  struct column {
    T squares;
    I entries;
  };
  const auto columns = workspace<column>::zeroed(state.cols);
  if (!columns) return false;
  for (std::int64_t row = 0; row < state.rows; ++row) {
    for (std::int64_t p = matrix.begin(row), end = matrix.end(row); p < end; ++p) {
      column& own = columns[matrix.column(p)];
      own.squares += values[p] * values[p];
      ++own.entries;
    }
  }
  T most = 0;
  for (const column& each : columns) {
    if (each.entries > 1) most = std::max(most, each.squares);
  }
  state.max_col_norm = most > 0 ? std::sqrt(most) : 1;
  state.rank_tol = static_cast<T>(dead_column_norm);
  return true;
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

// False when a front has met a dead column that it wasn't looking for. `children_done` is zero for each
// front.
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
status attempt(sparse_qr_state<I>& state, const row_view<I>& matrix) {
  if (!make_room<T>(state)) return status::no_memory;
  front_site<T, I> site(state, matrix, thread_budget());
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
  if (!measure_columns(state, matrix, values)) return status::failed;
  status outcome = attempt<T>(state, matrix);
  if (outcome == status::success && !state.is_factored) {
    state.rank_detect = 1;
    outcome = attempt<T>(state, matrix);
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
