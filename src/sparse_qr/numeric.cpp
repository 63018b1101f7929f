// The multifrontal factorisation. Workers take the leaves of the tree of fronts run by run, and whoever
// finishes the last child of a front goes on with that front. The last fronts hold most of the work, so
// workers that find no run left help with pieces of them. (Helping sooner moves fronts from cache to cache,
// and costs a tenth of the time.)
//
// The first attempt takes every column for independent of those before it. When next to nothing is left of
// one (errors.h), the fronts get room for dead columns and the work starts over; so it stays until the next
// analysis.
#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>
#include <numbers>
#include <random>
#include <type_traits>

#include "ozr/sparse_qr.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"
#include "src/sparse_qr/front.h"
#include "src/tembrix/symbolic.h"

namespace ozr::sparse_qr {
namespace {

// An element passes through some reflectors for each column of a front. Their errors are random, so they grow
// with the root: in thousands of cases they took up to a tenth of this.
template <class T>
double largest_error(std::int64_t front_columns) {
  return 20 * std::sqrt(static_cast<double>(front_columns)) * std::numeric_limits<T>::epsilon();
}

// Nothing when memory is refused. R gets the length of the longest column with several entries for dead ones,
// or 1.
template <class T, class I>
column_errors<T> measure_columns(sparse_qr_state<I>& state, const row_view<I>& matrix, const T* values) {
  struct column {
    wide<T> squares;
    I entries;
  };
  const auto columns = workspace<column>::zeroed(state.cols);
  column_errors<T> errors{workspace<T>(position_count(state)),
                          workspace<error_samples<T>>(position_count(state))};
  if (!columns || !errors) return {};
  for (std::int64_t row = 0; row < state.rows; ++row) {
    for (std::int64_t p = matrix.begin(row), end = matrix.end(row); p < end; ++p) {
      column& own = columns[matrix.column(p)];
      own.squares += wide<T>{values[p]} * values[p];
      ++own.entries;
    }
  }
  state.rank_tol = largest_error<T>(state.max_front_cols);
  state.max_col_norm = 0;
  std::linear_congruential_engine<std::uint64_t, 6364136223846793005, 1442695040888963407, 0> random;
  for (std::int64_t k = 0; k < errors.lengths.size(); ++k) {
    const column& own = columns[state.col_perm[k]];
    const auto length = static_cast<double>(std::sqrt(own.squares));
    // Columns with infinite elements aren't dead.
    errors.lengths[k] = std::min(static_cast<T>(length), std::numeric_limits<T>::max());
    // Uniform, with that root mean square.
    const double unit = std::numbers::sqrt3 / (1LL << 31) * state.rank_tol * errors.lengths[k];
    for (int i = 0; i < samples_of_errors; ++i)
      errors.samples[k][i] = static_cast<T>(unit * static_cast<std::int32_t>(random() >> 32));
    if (own.entries > 1) state.max_col_norm = std::max(state.max_col_norm, length);
  }
  if (state.max_col_norm == 0) state.max_col_norm = 1;
  return errors;
}

// False when memory is refused.
template <class T, class I>
bool make_room(sparse_qr_state<I>& state) {
  const front_layout wanted = state.rank_detect ? front_layout::rank_detecting : front_layout::plain;
  if (state.layout != wanted && !lay_out(state, wanted)) return false;
  if (state.factor_ready) return true;
  if (!renew<T>(state.r_store, state.r_store_size + position_count(state)) ||
      !renew<T>(state.house_store, state.house_store_size))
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

// When a front stops, the state has no factors, and later attempts look for dead columns.
template <class T, class I>
status attempt(sparse_qr_state<I>& state, const row_view<I>& matrix, const column_errors<T>& errors) {
  if (!make_room<T>(state)) return status::no_memory;
  front_site<T, I> site(state, matrix, errors, thread_budget());
  const auto children_done = workspace<I>::zeroed(state.front_count);
  if (!site || !children_done) return status::no_memory;
  std::fill_n(state.row_position, state.rows, no_position);
  state.is_factored = factorise_fronts(site, children_done.data());
  if (!state.is_factored) state.rank_detect = 1;
  return status::success;
}

// Without a drowned column those are left that drowned it, which nearly depend on each other. Of prices in whole euros,
// their odd cents, and all of it in cents, single precision would drop the odd cents, and spoil the fit. So whichever has
// the largest part in the dependence goes in its place: the state loses its factors, and another attempt is due.
template <class T, class I>
status spare_drowned_columns(sparse_qr_state<I>& state, column_errors<T>& errors) {
  constexpr auto drowned = static_cast<I>(verdict::drowned);
  const std::span dead(state.dead_flags, position_count(state));
  if (std::ranges::find(dead, drowned) == dead.end()) return status::success;
  state.is_factored = false;
  const workspace<T> part(dead.size()), gathered(state.max_front_cols);
  const auto goes = workspace<bool>::zeroed(dead.size());
  if (!part || !gathered || !goes) return status::no_memory;

  constexpr T small_part = 0.1;
  std::int64_t waiting_end = 0;
  for (const sparse_qr_front<I>& front : fronts_of(state)) {
    const std::int64_t end = front.cols[0] + front.npiv;
    for (std::int64_t pivot = front.cols[0]; pivot < end; ++pivot) {
      if (dead[pivot] != drowned) continue;
      const sparse_qr_front<I>* leaf = &front;
      while (leaf->nchildren > 0) leaf = &state.front_records[leaf->children[0]];
      const std::int64_t first = leaf->cols[0];
      if (first < waiting_end) continue;

      // The multiples of the others that make it up.
      std::fill(&part[first], &part[end], T{});
      part[pivot] = static_cast<T>(state.max_col_norm);
      solve_with_r<T, I>({leaf, &front + 1}, part.data(), gathered.data());
      const auto weight = [&](std::int64_t k) { return std::abs(part[k]) * errors.lengths[k]; };
      std::int64_t largest = pivot;
      T going = 0;
      for (std::int64_t k = first; k < end; ++k) {
        if (weight(k) > weight(largest)) largest = k;
        if (goes[k]) going += weight(k);
      }
      // Where those that go have more than a small part in it, it may be sound without them. It waits for the
      // next attempt, and so do those behind it.
      if (going > small_part * weight(largest)) {
        waiting_end = end;
      } else {
        goes[largest] = true;
      }
    }
  }
  for (std::int64_t k = 0; k < goes.size(); ++k) {
    if (goes[k]) errors.lengths[k] = std::numeric_limits<T>::infinity();
  }
  return status::success;
}

}  // namespace

template <class T, class I>
status factorise(sparse_qr_state<I>& state, const row_view<I>& matrix, const T* values) {
  state.values = values;
  column_errors<T> errors = measure_columns(state, matrix, values);
  if (!errors) return status::failed;  // callers tell this first refusal of memory from later ones
  do {
    status outcome = attempt(state, matrix, errors);
    if (outcome == status::success && state.is_factored) outcome = spare_drowned_columns(state, errors);
    if (outcome != status::success) return outcome;
  } while (!state.is_factored);

  I next_number = static_cast<I>(position_count(state));
  for (I& position : std::span(state.row_position, state.rows)) {
    if (position == no_position) position = next_number++;
  }
  state.rank_total = 0;
  for (const sparse_qr_front<I>& front : fronts_of(state)) state.rank_total += front.rank;
  for (std::int64_t k = 0; k < position_count(state); ++k)
    column_lengths<T>(state)[k] = state.dead_flags[k] ? 0 : errors.lengths[k];
  return status::success;
}

#define OZR_INSTANTIATE(p, T, w, I) \
  template status factorise(sparse_qr_state<I>&, const row_view<I>&, const T*);
OZR_FOR_REAL_SPARSE(OZR_INSTANTIATE)

}  // namespace ozr::sparse_qr
