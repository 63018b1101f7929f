// What the interval solvers share. Those that filter repeat a round on a subspace: filter it, make it
// orthonormal, take its Ritz pairs and judge them. Blocks of n rows and m columns are column-major and have no
// gaps.
//
// Filters are meant for intervals at an end of the spectrum. Elsewhere a mixture of vectors from both sides may
// have its Ritz value inside, and the search then ends without having converged.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "common/core/blas.h"
#include "common/core/lapack.h"
#include "common/core/reflectors.h"
#include "src/eigen/dense.h"
#include "src/eigen/interval_solvers.h"
#include "src/eigen/row_blocks.h"

namespace ozr::eigen {

// Runs solve(search) on the arguments that all exported solvers end with. Matrices are given by their upper triangles.
template <class T, class Solve>
void with_search(char uplo, OZR_INTERVAL_SEARCH(T), const Solve& solve) {
  interval_search<T> search = {*parameters, *low,      *high,  *subspace, values,
                               vectors,     residuals, *found, *round,    *error};
  *answer = parse_triangle(uplo) == triangle::upper ? solve(search) : interval_answer::invalid;
  *found = search.found;
  *round = search.round;
  *error = search.error;
}
#define OZR_SEARCH_ARGUMENTS \
  parameters, error, round, low, high, subspace, values, vectors, found, residuals, answer

template <class T>
bool is_valid(const interval_search<T>& search, int64_t n) {
  return search.subspace >= 1 && search.subspace <= n && search.low < search.high;
}

template <class T>
void fill_with_noise(T* x, int64_t count) {
  int64_t seed[] = {56, 890, 3456, 2333};
  core::larnv(core::distribution::normal, seed, count, x);
}

constexpr interval_answer answer_of(ozr::sparse::status done) {
  if (done == ozr::sparse::status::success) return interval_answer::success;
  return done == ozr::sparse::status::no_memory ? interval_answer::no_memory
                                                : interval_answer::projection_failed;
}

// By reflectors, since a good filter leaves columns that depend on each other. False when memory is refused.
template <class T>
[[nodiscard]] bool orthonormalise(int64_t n, int64_t m, T* x) {
  constexpr int64_t panel_width = 64;
  const workspace<T> tau(m), work(panel_width * m);
  if (!tau || !work) return false;
  core::geqrf(n, m, x, n, tau.data(), work.data(), work.size());
  core::orgqr(n, m, x, n, tau.data(), work.data(), work.size());
  return true;
}

// Rows of a block that are multiplied at once: they stay in a core's cache.
inline constexpr int64_t strip_rows = 512;

// Makes eigenvectors orthonormal that are so but for rounding errors: those of slices that lie side by side, and at
// times those of a dense solution. That costs no more than a rounding error of their residuals. False where they depend
// on each other, and when memory is refused. No B stands for the identity.
[[nodiscard]] inline bool take_overlaps_away(int64_t n, int64_t m, double* x,
                                             const std::optional<triangle_view<double>>& b) {
  constexpr double small = 200 * std::numeric_limits<double>::epsilon();
  const workspace<double> products(m * m), bx(b ? n * m : 0), lengths(m);
  if (!products || !bx || !lengths) return false;
  row_blocks<double> column_blocks(m, 64), strips(n, strip_rows);
  for (int pass = 0; pass < 4; ++pass) {
    if (b) multiply(*b, m, x, bx.data());
    const double* const weighted = b ? bx.data() : x;
    column_blocks.run(n, [&](int64_t, ozr::range columns) {
      core::gemm(transpose::yes, transpose::no, columns.end, columns.size(), n, 1.0, x, n,
                 weighted + columns.begin * n, n, 0.0, &products[columns.begin * m], m);
    });
    // Rounding errors of a product are relative to the lengths of its factors.
    double overlap = 0;
    for (int64_t j = 0; j < m; ++j) {
      lengths[j] = core::nrm2(n, x + j * n, 1);
      const double length = core::nrm2(n, weighted + j * n, 1);
      for (int64_t i = 0; i <= j; ++i)
        overlap = std::max(overlap, std::abs(products[j * m + i] - (i == j)) / (lengths[i] * length));
    }
    if (overlap <= small) return true;
    if (core::potrf("U", m, products.data(), m) != 0) return false;
    strips.run(m, [&](int64_t, ozr::range rows) {
      core::trsm(side::right, triangle::upper, transpose::no, diagonal::stored, rows.size(), m, 1.0,
                 products.data(), m, x + rows.begin, n);
    });
  }
  return false;
}

// Turns the orthonormal block X into Ritz vectors. Values and residuals go to the search. A X, B X and the
// projected matrix are overwritten. A null B X stands for X.
template <class T>
interval_answer take_ritz_pairs(interval_search<T>& search, int64_t n, T* x, T* ax, T* projected,
                                T* bx = nullptr) {
  const int64_t m = search.subspace;
  const workspace<T> strip(strip_rows * m), weights(bx ? m * m : 0);
  if (!strip || !weights) return interval_answer::no_memory;
  core::gemm(transpose::yes, transpose::no, m, m, n, T{1}, x, n, ax, n, T{0}, projected, m);
  if (bx) core::gemm(transpose::yes, transpose::no, m, m, n, T{1}, x, n, bx, n, T{0}, weights.data(), m);
  if (!std::all_of(projected, projected + m * m, [](T element) { return std::isfinite(element); })) {
    return interval_answer::projection_failed;
  }
  const interval_answer solved =
      answer_of(dense_eigenpairs(m, projected, search.values, bx ? weights.data() : nullptr));
  if (solved != interval_answer::success) return solved;
  const auto rotate = [&](T* block) {
    for (int64_t row = 0; row < n; row += strip_rows) {
      const int64_t rows = std::min(strip_rows, n - row);
      core::gemm(transpose::no, transpose::no, rows, m, m, T{1}, block + row, n, projected, m, T{0},
                 strip.data(), rows);
      core::lacpy(rows, m, strip.data(), rows, block + row, n);
    }
  };
  rotate(x);
  rotate(ax);
  if (bx) rotate(bx);
  measure_residuals(n, m, search.values, ax, bx ? bx : x, search.residuals);
  return interval_answer::success;
}

// The places of those of `count` ascending values that lie in the interval, or that fill the subspace from the wanted end.
template <class T>
ozr::range inside(const interval_search<T>& search, const T* values, int64_t count) {
  if (search.end == spectrum_end::smallest) return {0, search.subspace};
  if (search.end == spectrum_end::largest) return {count - search.subspace, count};
  return {std::lower_bound(values, values + count, search.low) - values,
          std::upper_bound(values, values + count, search.high) - values};
}

template <class T>
T reported_residual(const interval_search<T>& search, int64_t j) {
  return ozr::eigen::reported_residual(search.residuals[j], search.values[j],
                                       search.parameters[interval_parameters::absolute_residuals] != 0);
}

template <class T>
double tolerance_of(const interval_search<T>& search) {
  using enum interval_parameters::position;
  const auto place = sizeof(T) == sizeof(double) ? double_tolerance : single_tolerance;
  return std::pow(10.0, -static_cast<double>(search.parameters[place]));
}

// The answer that a round leads to; none if another round should follow. `gains` are the filter's values at
// the Ritz values. Rounding errors of the residuals are relative to `norm`.
template <class T>
std::optional<interval_answer> judge_round(interval_search<T>& search, int64_t n, const T* gains, T norm) {
  const int64_t m = search.subspace;
  const ozr::range found = inside(search, search.values, m);
  // A round shrinks an error by the gain just behind the subspace over the least one inside the interval.
  T least_inside = 0.5;
  for (int64_t j = found.begin; j < found.end; ++j) least_inside = std::min(least_inside, std::abs(gains[j]));
  const auto passes = [&](T gain) { return std::abs(gain) >= least_inside / 2; };
  if (m < n && std::all_of(gains, gains + m, passes)) return interval_answer::subspace_too_small;

  // Pairs that may yet move into the interval have to converge, too.
  T worst = 0, worst_absolute = 0;
  for (int64_t j = 0; j < m; ++j) {
    const T distance = std::max(search.low - search.values[j], search.values[j] - search.high);
    if (!passes(gains[j]) || distance > search.residuals[j]) continue;
    worst = std::max(worst, reported_residual(search, j));
    worst_absolute = std::max(worst_absolute, search.residuals[j]);
  }
  const bool meets_tolerance = worst <= tolerance_of(search);
  const bool at_rounding_level =
      worst > T{0.75} * search.error && worst_absolute <= 1000 * std::numeric_limits<T>::epsilon() * norm;
  const bool converged =
      search.round > 0 && found.size() == search.found && (meets_tolerance || at_rounding_level);
  search.found = found.size();
  search.error = worst;
  if (converged) return found.empty() ? interval_answer::none_found : interval_answer::success;
  if (search.round++ >= search.parameters[interval_parameters::round_limit])
    return interval_answer::not_converged;
  return {};
}

// Moves the pairs of the interval to the front of the search's arrays and of the block.
template <class T>
void keep_inside(interval_search<T>& search, int64_t n, int64_t count, T* x) {
  const ozr::range found = inside(search, search.values, count);
  for (int64_t j = found.begin, place = 0; j < found.end; ++j, ++place) {
    search.residuals[place] = reported_residual(search, j);
    search.values[place] = search.values[j];
    if (place != j) std::copy_n(x + j * n, n, x + place * n);
  }
  search.found = found.size();
}

}  // namespace ozr::eigen
