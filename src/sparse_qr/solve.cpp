// The product with Q' and the solve with R, for one vector, on the calling thread. Between the two halves the
// vector stands in `solve_work`, by positions. After a failure x is as it was.
#include <algorithm>
#include <cmath>
#include <limits>
#include <ranges>

#include "common/core/blas.h"
#include "common/core/reflectors.h"
#include "ozr/sparse_qr.h"
#include "src/sparse_qr/blocks.h"
#include "src/sparse_qr/errors.h"
#include "src/sparse_qr/steps.h"

namespace ozr::sparse_qr {
namespace {

// y := Q' b. A row that is handed up takes its element along, in its own place of `by_rows`, which starts
// as b.
template <class T, class I>
void multiply_by_q(const sparse_qr_state<I>& state, T* by_rows, T* y, T* gathered) {
  for (const sparse_qr_front<I>& front : fronts_of(state)) {
    for (I p = 0; p < front.nrows; ++p) gathered[p] = by_rows[front.rows[p]];
    for_each_block(front, [&](const block& next) {
      const stored_block<T> stored = storage_of<T>(front, next);
      T work[widest_block];
      core::larfb(side::left, transpose::yes, core::q_form::qr, next.height, 1, next.width, stored.v,
                  stored.ldv, stored.t, stored.ldt, gathered + next.reflector, next.height, work, 1);
    });
    for (I k = 0, p = 0; k < front.npiv; ++k) y[front.cols[k]] = front.dead[k] ? 0 : gathered[p++];
    for (I p = front.rank; p < front.rank + contribution_rows(front); ++p)
      by_rows[front.rows[p]] = gathered[p];
  }
}

// How far |A x - b| may be above its least, as a part of |b|.
template <class T>
inline constexpr T largest_excess = std::is_same_v<T, float> ? 1e-3 : 1e-6;

// b - A x, for the x in y by positions.
template <class T, class I>
void form_rest(const sparse_qr_state<I>& state, const row_view<I>& matrix, const T* values, const T* y,
               const T* b, T* rest) {
  for (std::int64_t row = 0; row < state.rows; ++row) {
    wide<T> left = b[row];
    for (std::int64_t p = matrix.begin(row), end = matrix.end(row); p < end; ++p)
      left -= wide<T>{values[p]} * y[state.col_iperm[matrix.column(p)]];
    rest[row] = static_cast<T>(left);
  }
}

// Whether rounding errors take |A x - b| further, for the x in y by positions. They are about as large as those of the
// columns' parts in A x, and at right angles to the rest of b: Q' b has the length `fitted` in the rows of R. Where
// that looks too large, it is measured as long as the values are there, since most of such solutions are good: what Q'
// finds in the rest, the columns could still fit. The rest's length wouldn't tell, for `fitted` has errors as large.
template <class T, class I>
bool misses_least(const sparse_qr_state<I>& state, const row_view<I>& matrix, const T* values, T* y,
                  const T* b, T fitted, T* gathered) {
  const std::int64_t positions = position_count(state);
  const T length = core::nrm2(state.rows, b, 1);
  if (length == 0) return false;
  T* const parts = static_cast<T*>(state.solve_carry);
  for (std::int64_t k = 0; k < positions; ++k) parts[k] = y[k] * column_lengths<T>(state)[k];
  const T error = 2 * std::numeric_limits<T>::epsilon() * core::nrm2(positions, parts, 1) / length;
  const auto other_side = [](T longest, T side) {
    return std::sqrt(std::max(longest * longest - side * side, T{}));
  };
  const T least = other_side(1, fitted / length);
  if (!(std::hypot(least, error) - least > largest_excess<T>)) return false;
  if (!values) return true;

  T *const rest = parts, *const still_fitted = y + positions;
  form_rest(state, matrix, values, y, b, rest);
  const T rest_length = core::nrm2(state.rows, rest, 1) / length;
  multiply_by_q(state, rest, still_fitted, gathered);
  const T reachable = other_side(rest_length, core::nrm2(positions, still_fitted, 1) / length);
  return !(rest_length - reachable <= largest_excess<T>);
}

}  // namespace

// The kernels see a front's rows of R as columns.
template <class T, class I>
void solve_with_r(std::span<const sparse_qr_front<I>> fronts, T* y, T* gathered) {
  for (const sparse_qr_front<I>& front : fronts | std::views::reverse) {
    const T* const r = row_of_r<T>(front, 0);
    const std::int64_t ldr = front.ncols + 1, known = front.ncols - front.npiv;
    T* const pivots = y + front.cols[0];
    for (std::int64_t j = 0; j < known; ++j) gathered[j] = y[front.cols[front.npiv + j]];
    core::gemv(transpose::yes, known, front.npiv, T{-1}, r + front.npiv, ldr, gathered, 1, T{1}, pivots, 1);
    core::trsv(triangle::lower, transpose::yes, diagonal::stored, front.npiv, r, ldr, pivots, 1);
  }
}

template <class T, class I>
status solve(sparse_qr_state<I>& state, const row_view<I>& matrix, const T* values, solve_kind kind, T* x,
             const T* b) {
  const std::int64_t positions = position_count(state);
  if (!state.solve_ready)
    state.solve_ready = renew<T>(state.solve_work, 2 * positions) && renew<T>(state.solve_carry, state.rows);
  const workspace<T> gathered(std::max(state.max_front_rows, state.max_front_cols));
  if (!state.solve_ready || !gathered) return status::no_memory;
  T* const y = static_cast<T*>(state.solve_work);

  if (kind == solve_kind::rsolve) {
    std::fill_n(y, positions, T{});
    for (std::int64_t row = 0; row < state.rows; ++row) {
      if (state.row_position[row] < positions) y[state.row_position[row]] = b[row];
    }
  } else {
    T* const by_rows = static_cast<T*>(state.solve_carry);
    std::copy_n(b, state.rows, by_rows);
    multiply_by_q(state, by_rows, y, gathered.data());
  }

  if (kind == solve_kind::qmult) {
    for (std::int64_t row = 0; row < state.rows; ++row)
      x[row] = state.row_position[row] < positions ? y[state.row_position[row]] : 0;
  } else {
    const T fitted = core::nrm2(positions, y, 1);
    solve_with_r<T, I>(fronts_of(state), y, gathered.data());
    if (kind == solve_kind::solve && misses_least(state, matrix, values, y, b, fitted, gathered.data()))
      return status::failed;
    for (std::int64_t k = 0; k < positions; ++k) x[state.col_perm[k]] = y[k];
  }
  return status::success;
}

#define OZR_INSTANTIATE(p, T, w, I)                                        \
  template void solve_with_r(std::span<const sparse_qr_front<I>>, T*, T*); \
  template status solve(sparse_qr_state<I>&, const row_view<I>&, const T*, solve_kind, T*, const T*);
OZR_FOR_REAL_SPARSE(OZR_INSTANTIATE)

}  // namespace ozr::sparse_qr
