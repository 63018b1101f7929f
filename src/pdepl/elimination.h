// Tridiagonal solves in place, of several neighbouring modes at once. The elimination keeps
// u(k) = alpha u(k + 1) + beta. A zero pivot fails its mode and stops nothing: its reciprocal counts as 1.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "common/share.h"
#include "src/pdepl/problem.h"
#include "src/pdepl/rows.h"

namespace ozr::pdepl {

// A mode alone would wait for its division in every row.
constexpr int group_size = 8;

// A loop over the modes of a group that is to become vector code. Once unrolled, it would stay scalar.
#define OZR_FOR_MODES(m) _Pragma("GCC unroll 4") for (int m = 0; m < group_size; ++m)

template <class T>
using per_mode = std::array<T, group_size>;

// Idle places are worked on like the others, so the bits of a mode don't depend on its group.
template <class T, class R>
struct mode_group {
  strided_line<T> line;    // of the first mode
  std::int64_t mode_step;  // from there to the next one
  std::int64_t count;
  per_mode<R> coefficient = {};
  per_mode<bool> may_be_singular = {};

  per_mode<T> load(std::int64_t k) const {
    per_mode<T> values = {};
    if (is_full_vector()) {
      // Rows lie pages apart, where the processor doesn't look ahead by itself.
      constexpr int rows_ahead = 16;
      __builtin_prefetch(&line[k + rows_ahead]);
      __builtin_prefetch(&line[k + rows_ahead] + group_size - 1);
      std::copy_n(&line[k], group_size, values.begin());
    } else {
      for (std::int64_t m = 0; m < count; ++m) values[m] = (&line[k])[m * mode_step];
    }
    return values;
  }

  void store(std::int64_t k, const per_mode<R>& solution, R sign) const {
    per_mode<T> values;
    OZR_FOR_MODES(m) values[m] = static_cast<T>(sign * solution[m]);
    if (is_full_vector()) {
      std::copy_n(values.begin(), group_size, &line[k]);
    } else {
      for (std::int64_t m = 0; m < count; ++m) (&line[k])[m * mode_step] = values[m];
    }
  }

  bool is_full_vector() const { return count == group_size && mode_step == 1; }
};

// What the work arrays hold for a row.
template <class T>
struct open_factors {
  per_mode<T> alpha, beta;
};
template <class T>
struct cyclic_factors {
  per_mode<T> alpha, beta, gamma;
};

// The factors of the row that was eliminated last.
template <class R>
struct elimination {
  per_mode<R> alpha = {}, beta = {};
  per_mode<R> zero_pivots = {};  // counted in R, to stay in its vector registers

  // Returns the reciprocals of the pivots.
  template <class Row, class T>
  per_mode<R> step(const Row& row, const per_mode<R>& coefficient, const per_mode<T>& f) {
    per_mode<R> reciprocal;
    OZR_FOR_MODES(m) {
      const R pivot = row.pivot(coefficient[m], alpha[m]), is_zero = pivot == 0;
      zero_pivots[m] += is_zero;
      reciprocal[m] = (row.weight + is_zero * (1 - row.weight)) / (pivot + is_zero);
      alpha[m] = row.upper * reciprocal[m];
      beta[m] = (row.lower * beta[m] + f[m]) * reciprocal[m];
    }
    return reciprocal;
  }
};

template <class T, class R>
per_mode<T> rounded(const per_mode<R>& values) {
  per_mode<T> result;
  OZR_FOR_MODES(m) result[m] = static_cast<T>(values[m]);
  return result;
}

// Solves for the rows `unknowns`; what lies beyond them counts as 0. Where the last pivot is zero the last
// unknown becomes 0, which passes for a mode that may be singular, and with `solvable_passes` for one whose
// last equation holds anyway. Returns which modes failed.
template <class T, class Rows, class R = typename Rows::real>
per_mode<bool> solve_open(const Rows& rows, const mode_group<T, R>& group, ends pair, range unknowns,
                          bool solvable_passes, open_factors<T>* factors) {
  if (unknowns.empty()) return {};
  const range inner{unknowns.begin + neumann_first(pair), unknowns.end - neumann_last(pair)};
  elimination<R> state;
  if (neumann_first(pair)) {
    const per_mode<T> f = group.load(0);
    for (int m = 0; m < group_size; ++m) {
      const end_row<R> row = rows.end(0, group.coefficient[m]);
      const R reciprocal = row.diagonal == 0 ? 1 : static_cast<R>(1 / row.diagonal);
      state.zero_pivots[m] = row.diagonal == 0;
      state.alpha[m] = row.neighbour * reciprocal;
      state.beta[m] = f[m] * reciprocal;
    }
    factors[0] = {rounded<T>(state.alpha), rounded<T>(state.beta)};
  }
  for (std::int64_t k = inner.begin; k < inner.end; ++k) {
    state.step(rows.inner(k), group.coefficient, group.load(k));
    factors[k] = {rounded<T>(state.alpha), rounded<T>(state.beta)};
  }

  per_mode<bool> failed;
  for (int m = 0; m < group_size; ++m) failed[m] = state.zero_pivots[m] > 0;
  per_mode<R> u = {};
  if (neumann_last(pair)) {
    const per_mode<T> f = group.load(inner.end);
    const bool both_free = pair == ends::nn;
    for (int m = 0; m < group_size; ++m) {
      const end_row<R> row = rows.end(inner.end, group.coefficient[m]);
      const double pivot = row.diagonal - static_cast<double>(row.neighbour) * state.alpha[m];
      const R rest = row.neighbour * state.beta[m] + f[m];
      if (pivot == 0 || (both_free && rows.is_singular(group.coefficient[m]))) {
        failed[m] |= !(both_free && group.may_be_singular[m]) && !(solvable_passes && rest == 0);
      } else {
        u[m] = static_cast<T>(rest / pivot);
      }
    }
    group.store(inner.end, u, rows.sign);
  }
  for (std::int64_t k = inner.end - 1; k >= unknowns.begin; --k) {
    OZR_FOR_MODES(m) u[m] = factors[k].alpha[m] * u[m] + factors[k].beta[m];
    group.store(k, u, rows.sign);
  }
  return failed;
}

// Solves for the rows of one period, and with `copy_first` repeats row 0 behind them. The last unknown is
// carried along as a parameter. Where nothing decides it, it becomes 0, which passes for a mode that may be
// singular. Returns which modes failed.
template <class T, class Rows, class R = typename Rows::real>
per_mode<bool> solve_cyclic(const Rows& rows, const mode_group<T, R>& group, std::int64_t period,
                            bool copy_first, cyclic_factors<T>* factors) {
  if (period < 1) return {};
  // u(k) = alpha u(k + 1) + beta + gamma last
  elimination<R> state;
  per_mode<R> gamma;
  gamma.fill(1);
  for (std::int64_t k = 0; k < period; ++k) {
    const typename Rows::row row = rows.inner(k);
    const per_mode<R> reciprocal = state.step(row, group.coefficient, group.load(k));
    OZR_FOR_MODES(m) gamma[m] *= row.lower * reciprocal[m];
    factors[k] = {rounded<T>(state.alpha), rounded<T>(state.beta), rounded<T>(gamma)};
  }

  // u(k) = offset + slope last, which take the places of beta and gamma
  per_mode<R> offset = {}, slope;
  slope.fill(1);
  for (std::int64_t k = period - 2; k >= 0; --k) {
    cyclic_factors<T>& row = factors[k];
    OZR_FOR_MODES(m) {
      offset[m] = row.alpha[m] * offset[m] + row.beta[m];
      slope[m] = row.alpha[m] * slope[m] + row.gamma[m];
    }
    row.beta = rounded<T>(offset);
    row.gamma = rounded<T>(slope);
  }

  // last = alpha u(0) + beta + gamma last
  per_mode<bool> failed;
  per_mode<R> last = {};
  for (int m = 0; m < group_size; ++m) {
    const R pivot = static_cast<R>((1.0 - gamma[m]) - slope[m] * state.alpha[m]);
    const bool singular = pivot == 0 || rows.is_singular(group.coefficient[m]);
    if (!singular) last[m] = (state.alpha[m] * offset[m] + state.beta[m]) / pivot;
    failed[m] = state.zero_pivots[m] > 0 || (singular && !group.may_be_singular[m]);
  }

  group.store(period - 1, last, rows.sign);
  for (std::int64_t k = 0; k < period - 1; ++k) {
    per_mode<R> u;
    OZR_FOR_MODES(m) u[m] = factors[k].beta[m] + factors[k].gamma[m] * last[m];
    group.store(k, u, rows.sign);
  }
  if (copy_first) group.store(period, rounded<R>(group.load(0)), 1);
  return failed;
}

}  // namespace ozr::pdepl
