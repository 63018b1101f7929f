// The front doors' look at a solution. Pivots are chosen inside a supernode and tiny ones are replaced, so a
// factor may belong to a slightly different matrix, or be useless; only the residual tells.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

#include "common/tembrix/scalars.h"
#include "src/tembrix/door/columns.h"

namespace ozr::tembrix::door {

using ozr::tembrix::modulus;

template <class T>
inline constexpr double accurate_enough = 1000 * double{std::numeric_limits<ozr::real_of<T>>::epsilon()};
inline constexpr int most_mending_steps = 10;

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
  bool accurate;
  int steps;
  double error;  // the largest of all columns
};

// Measures the columns of x and refines those that need it, while their errors halve. Each keeps its best.
//   residual(count, b, x, r)   r = b - op(A) x for so many columns
//   solve(count, r, d)         d = op(A)^-1 r
template <class T, class Residual, class Solve>
measured measure_and_mend(int64_t n, int64_t columns, const double* row_sums, const T* b, T* x,
                          const Residual& residual, const Solve& solve) {
  struct open_column {
    int64_t number;
    double error;
  };
  // The residuals of the open columns stand one behind the other.
  const workspace<T> r = needed<T>(n * columns);
  const workspace<open_column> open = needed<open_column>(columns);
  int64_t count = 0;
  measured result{true, 0, 0};
  const auto judge = [&](int64_t column, double error, bool promising, const T* rest) {
    const bool accurate = error <= accurate_enough<T>;
    if (accurate || !promising) {
      result.accurate &= accurate;
      result.error = std::max(result.error, error);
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
  if (count == 0) return result;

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
  return result;
}

}  // namespace ozr::tembrix::door
