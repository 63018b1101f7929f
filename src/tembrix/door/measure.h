// The front doors' look at a solution. Pivots are chosen inside a supernode and tiny ones are replaced, so a
// factor may belong to a slightly different matrix, or be useless; only the residual tells.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <vector>

#include "common/tembrix/scalars.h"
#include "src/tembrix/door/columns.h"
#include "src/tembrix/door/krylov.h"

namespace ozr::tembrix::door {

using ozr::tembrix::modulus;

template <class T>
inline constexpr double accurate_enough = 1000 * double{std::numeric_limits<ozr::real_of<T>>::epsilon()};
// Refinement goes on to here as long as it helps.
template <class T>
inline constexpr double well_solved = accurate_enough<T> / 100;
inline constexpr int most_mending_steps = 10, most_krylov_steps = 100;
// With more of them there is little hope for the Krylov method.
inline constexpr int64_t most_replaced_pivots = 50;

// The largest |r(i)| / (row_sums(i) * largest |x| + |b(i)|); infinite when that is no number.
template <class T>
double backward_error(int64_t n, const double* row_sums, const T* b, const T* x, const T* r) {
  constexpr double infinite = std::numeric_limits<double>::infinity(),
                   greatest = std::numeric_limits<double>::max();
  double largest = 0, error = 0;
  for (int64_t i = 0; i < n; ++i) {
    const double size = modulus(x[i]);
    if (!std::isfinite(size)) return infinite;
    largest = std::max(largest, size);
  }
  for (int64_t i = 0; i < n; ++i) {
    double rest = modulus(r[i]), scale = row_sums[i] * largest + modulus(b[i]);
    if (!std::isfinite(rest)) return infinite;
    if (!std::isfinite(scale)) {
      // A sum out of range counts as the greatest number, so that the error is never too small.
      const double unit = 4 * std::max(largest, 1.0);
      rest /= unit;
      scale = std::min(row_sums[i], greatest) * (largest / unit) + std::min(modulus(b[i]), greatest) / unit;
    }
    if (rest > error * scale) error = rest / scale;
  }
  return error;
}

struct measured {
  int steps;
  double error;  // the largest of all columns
};

// Goes on where refinement has left a column with such an error. Answers the one that remains.
template <class T, class Residual, class Solve>
double mend_by_krylov(int64_t n, const double* row_sums, const T* b, T* x, double error, int& steps,
                      const Residual& residual, const Solve& solve) {
  const workspace<T> trial(n), r(n);
  if (!trial || !r) return error;
  // A useless factor may have left an x so large that it hides every error.
  const double given = weighted_length(n, row_sums, b);
  residual(1, b, x, r.data());
  if (weighted_length(n, row_sums, r.data()) < given) {
    std::copy_n(x, n, trial.data());
  } else {
    std::copy_n(b, n, r.data());
    std::fill_n(trial.data(), n, T(0));
  }
  krylov_space<T> space(n, row_sums);
  for (int tried = 0; tried < most_krylov_steps && error > well_solved<T>; ++tried) {
    if (!space.correct(trial.data(), r.data(), residual, solve)) break;
    ++steps;
    residual(1, b, trial.data(), r.data());
    const double now = backward_error(n, row_sums, b, trial.data(), r.data());
    // Where b has no solution, a huge x makes the same residual look small.
    constexpr double explained = 1e-6;
    if (now < error && weighted_length(n, row_sums, r.data()) <= explained * given) {
      error = now;
      std::copy_n(trial.data(), n, x);
    }
  }
  return error;
}

// Measures the columns of x and refines those that need it, while their errors halve. Each keeps its best. What
// refinement can't solve goes to the Krylov method, if few pivots were replaced.
//   residual(count, b, x, r)   r = b - op(A) x for so many columns
//   solve(count, r, d)         d = op(A)^-1 r
template <class T, class Residual, class Solve>
measured measure_and_mend(int64_t n, int64_t columns, const double* row_sums, int64_t replaced_pivots,
                          const T* b, T* x, const Residual& residual, const Solve& solve) {
  struct open_column {
    int64_t number;
    double error;
  };
  // The residuals of the open columns stand one behind the other.
  const workspace<T> r = needed<T>(n * columns);
  const workspace<open_column> open = needed<open_column>(columns);
  int64_t count = 0;
  measured result{0, 0};
  std::vector<std::pair<int64_t, double>> unsolved;
  const auto judge = [&](int64_t column, double error, bool promising, const T* rest) {
    if (error <= well_solved<T> || !promising) {
      if (error <= accurate_enough<T>) {
        result.error = std::max(result.error, error);
      } else {
        unsolved.emplace_back(column, error);
      }
      return;
    }
    if (rest != &r[count * n]) std::copy_n(rest, n, &r[count * n]);
    open[count++] = {column, error};
  };

  residual(columns, b, x, r.data());
  for_each_column(columns, n, [&](int64_t j) {
    open[j].error = backward_error(n, row_sums, b + j * n, x + j * n, &r[j * n]);
  });
  for (int64_t j = 0; j < columns; ++j) judge(j, open[j].error, std::isfinite(open[j].error), &r[j * n]);

  const workspace<T> trials = needed<T>(n * count);
  while (count > 0) {
    solve(count, r.data(), trials.data());
    ++result.steps;
    for (int64_t k = 0, tried = std::exchange(count, 0); k < tried; ++k) {
      const auto [j, before] = open[k];
      T* const trial = &trials[k * n];
      for (int64_t i = 0; i < n; ++i) trial[i] += x[i + j * n];
      residual(1, b + j * n, trial, &r[k * n]);
      const double error = backward_error(n, row_sums, b + j * n, trial, &r[k * n]);
      if (error < before) std::copy_n(trial, n, x + j * n);
      judge(j, std::min(error, before), error <= before / 2 && result.steps < most_mending_steps, &r[k * n]);
    }
  }
  const bool has_hope = replaced_pivots > 0 && replaced_pivots <= most_replaced_pivots;
  for (auto& [j, error] : unsolved) {
    if (has_hope) {
      error = mend_by_krylov(n, row_sums, b + j * n, x + j * n, error, result.steps, residual, solve);
    }
    result.error = std::max(result.error, error);
  }
  return result;
}

}  // namespace ozr::tembrix::door
