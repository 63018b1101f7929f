// The front doors' look at a solution. Pivots are chosen inside a supernode and tiny ones are replaced, so a
// factor may belong to a slightly different matrix, or be useless; only the residual tells.
//
// Each element of r = b - op(A) x counts beside the terms that it was made of. So every unknown is judged by its
// own size, whatever the units of the others.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <functional>
#include <limits>
#include <optional>
#include <utility>
#include <vector>

#include "common/tembrix/scalars.h"
#include "src/tembrix/door/in_core_road.h"
#include "src/tembrix/door/krylov.h"
#include "src/tembrix/door/matrix_copy.h"

namespace ozr::tembrix::door {

using ozr::tembrix::modulus;

template <class T>
inline constexpr double epsilon = std::numeric_limits<ozr::real_of<T>>::epsilon();
template <class T>
inline constexpr double accurate_enough = 1000 * epsilon<T>;
// The error of a column that looks solved and needs another look.
template <class T>
inline constexpr double barely_inaccurate = (1 + epsilon<double>)*accurate_enough<T>;
// Refinement goes on to here as long as it helps.
template <class T>
inline constexpr double well_solved = accurate_enough<T> / 10;
inline constexpr int most_mending_steps = 20;
// With more of them there is little hope for the Krylov method.
inline constexpr int64_t most_replaced_pivots = 50;

// Judges and mends single columns.
//   residual(count, b, x, r, terms)   r = b - op(A) x for so many columns, and the sums of its terms' moduli
//   solve(count, r, d)                d = op(A)^-1 r, as well as the factor can
// row_sizes() answers those of the rows of op(A): see line_sizes.h.
template <class T, class Residual, class Solve>
class solution_judge {
 public:
  using real = real_of<T>;

  template <class RowSizes>
  solution_judge(int64_t n, int64_t replaced_pivots, const RowSizes& row_sizes, const Residual& residual,
                 const Solve& solve)
      : n_(n), replaced_pivots_(replaced_pivots), residual_(residual), solve_(solve) {
    if (replaced_pivots > 0) weights_.emplace(n, row_sizes());
  }

  // The largest |r(i)| / terms(i); infinite when that is no number.
  double error(const T* b, const T* x, const T* r, const real* terms) const {
    int64_t endless = 0;
    for (int64_t i = 0; i < n_; ++i)
      endless += int64_t{!(modulus(r[i]) <= greatest)} | int64_t{!(modulus(x[i]) <= greatest)};
    if (endless > 0) return std::numeric_limits<double>::infinity();
    // Unknowns that should be 0 are rounding errors, of which each correction leaves less. Below this they count as 0.
    const double nothing = std::max<double>(std::min(largest_of(terms), greatest) * epsilon<T> * epsilon<T>,
                                            std::numeric_limits<real>::min());
    const auto exceeds = [&](int64_t i, double error) {
      return modulus(r[i]) > error * std::min(terms[i], greatest);
    };
    double error = 0;
    // Few rows have a larger error than all before them, so most runs need no more than a count.
    constexpr int64_t run = 64;
    for (int64_t begin = 0; begin < n_; begin += run) {
      const int64_t end = std::min(begin + run, n_);
      int64_t larger = 0;
      for (int64_t i = begin; i < end; ++i) larger += exceeds(i, error);
      for (int64_t i = begin; larger > 0 && i < end; ++i)
        if (exceeds(i, error) && terms[i] > nothing) error = modulus(r[i]) / std::min(terms[i], greatest);
    }
    if (error > accurate_enough<T> || !weights_) return error;
    return hides(b, terms) || !explains_rest(b, r, terms) ? barely_inaccurate<T> : error;
  }

  // Whether rounding alone could have made x, as where the matrix is singular and b has no solution. Then x is so large
  // that b is next to nothing beside its terms, and their rounding errors make another like it. Only rows that these
  // reach count, and most of those, since b may have tiny elements of its own.
  bool is_rounding(const T* b, const real* terms) const {
    // In single precision many sound matrices leave x no right digit.
    if (!is_double && !weights_) return false;
    const real small = static_cast<real>(weights_ ? well_solved<T> : std::sqrt(epsilon<T>));
    const auto is_hidden = [&](int64_t i) {
      return int64_t{b[i] != T(0)} & int64_t{size_of_term(b[i]) < small * terms[i]};
    };
    int64_t hidden = 0;
    for (int64_t i = 0; i < n_; ++i) hidden += is_hidden(i);
    if (hidden == 0) return false;

    constexpr double errors = 10 * epsilon<T>, no_digit = 0.1;
    const workspace<T> e = needed<T>(n_), r = needed<T>(n_), response = needed<T>(n_);
    const workspace<real> moved = needed<real>(n_);
    uint32_t random = 1;
    for (int64_t i = 0; i < n_; ++i) e[i] = random_error(random, errors * terms[i]);
    const auto hides_most = [&](double most) {
      residual_(1, e.data(), response.data(), r.data(), moved.data());
      int64_t hidden = 0, given = 0;
      for (int64_t i = 0; i < n_; ++i) {
        const bool unsolved = weights_ && modulus(r[i]) > std::sqrt(epsilon<T>) * moved[i];
        if (b[i] == T(0) || !(unsolved || moved[i] > most * terms[i])) continue;
        ++given;
        hidden += is_hidden(i);
      }
      return hidden > 0 && 2 * hidden >= given;
    };
    solve_(1, e.data(), response.data());
    if (!weights_) return hides_most(no_digit);
    // A replaced pivot is too large for such a response, which then only tells where to look.
    if (!hides_most(std::sqrt(epsilon<T>))) return false;
    if (!can_search()) return hides(b, terms);
    int steps = 0;
    mend_by_krylov(e.data(), response.data(), std::numeric_limits<double>::infinity(), steps);
    return hides_most(no_digit);
  }

  // Goes on where refinement has left a column with such an error. Answers the one that remains.
  double settle(const T* b, T* x, double error, int& steps) const {
    if (can_search()) mend_by_krylov(b, x, error, steps);
    const workspace<T> r = needed<T>(n_);
    const workspace<real> terms = needed<real>(n_);
    residual_(1, b, x, r.data(), terms.data());
    error = this->error(b, x, r.data(), terms.data());
    const bool right =
        error <= barely_inaccurate<T>
            ? (!weights_ || explains_rest(b, r.data(), terms.data())) && !is_rounding(b, terms.data())
            : std::isfinite(error) && errs_by_rounding(b, x);
    return right ? std::min(error, accurate_enough<T>) : std::max(error, barely_inaccurate<T>);
  }

 private:
  static constexpr real greatest = std::numeric_limits<real>::max();
  static constexpr bool is_double = sizeof(real) == sizeof(double);

  // In lanes, or each comparison would wait for the one before it.
  real largest_of(const real* terms) const {
    constexpr int lanes = 8;
    std::array<real, lanes> largest{};
    int64_t i = 0;
    for (; i + lanes <= n_; i += lanes)
      for (int k = 0; k < lanes; ++k) largest[k] = std::max(largest[k], terms[i + k]);
    for (; i < n_; ++i) largest[0] = std::max(largest[0], terms[i]);
    return std::ranges::max(largest);
  }

  bool can_search() const { return replaced_pivots_ > 0 && replaced_pivots_ <= most_replaced_pivots; }

  static T random_error(uint32_t& random, double most) {
    random = random * 1664525 + 1013904223;
    return static_cast<real>((random * 0x1p-31 - 1) * most);
  }

  // Whether what is left of b is rounding or, where it isn't, small beside b. So what no x can mend isn't hidden by other
  // rows of b, nor by an x that a replaced pivot has made large.
  bool explains_rest(const T* b, const T* r, const real* terms) const {
    constexpr double rounding = 30 * epsilon<T>, small = 1e-2;
    double rest = 0, given = 0;
    for (int64_t i = 0; i < n_; ++i) {
      const double size = modulus(r[i]), weight = weights_->of(i);
      if (b[i] == T(0) || size <= rounding * terms[i]) continue;
      rest += size * weight * (size * weight);
      given += size * weight * (modulus(b[i]) * weight);
    }
    return rest <= small * given;
  }

  // Whether x is so large that rounding hides b.
  bool hides(const T* b, const real* terms) const {
    constexpr double most_rounding = 1e-2;
    return epsilon<T> * weights_->length(terms) > most_rounding * weights_->length(b);
  }

  // Whether x is as good as the matrix allows: the correction for r is small beside x, or not above that for random
  // errors in all terms. Only some unknowns of a nearly singular system can be so, and those that should be 0. What
  // rounding has left of these is taken away, or what it took put back, for another look.
  bool errs_by_rounding(const T* b, T* x) const {
    constexpr double error_of_terms = is_double ? 1e-10 : accurate_enough<T>, small = is_double ? 1e-7 : 1e-3;
    constexpr int most_looks = 5;
    const workspace<T> trial = needed<T>(n_), r = needed<T>(n_), correction = needed<T>(n_),
                       response = needed<T>(n_);
    const workspace<real> terms = needed<real>(n_), noise = needed<real>(n_, 0);
    std::copy_n(x, n_, trial.data());
    uint32_t random = 1;
    for (int look = 0; look < most_looks; ++look) {
      residual_(1, b, trial.data(), r.data(), terms.data());
      // A useless factor knows no correction.
      const double most = accurate_enough<T> * std::min(*std::ranges::max_element(terms), greatest);
      if (std::ranges::any_of(r, [&](T rest) { return !(modulus(rest) <= most); }) ||
          (weights_ && (hides(b, terms.data()) || !explains_rest(b, r.data(), terms.data()))))
        return false;
      solve_(1, r.data(), correction.data());
      for (int64_t i = 0; i < n_; ++i) r[i] = random_error(random, error_of_terms * terms[i]);
      solve_(1, r.data(), response.data());
      bool right = true;
      double largest = 0;
      for (const T value : trial) largest = std::max(largest, modulus(value));
      for (int64_t i = 0; i < n_; ++i) {
        const double error = modulus(correction[i]), size = modulus(trial[i]);
        noise[i] = std::max(noise[i], static_cast<real>(modulus(response[i])));
        if (error <= noise[i] + small * size || error <= epsilon<T> * epsilon<T> * largest) continue;
        right = false;
        trial[i] = size > 0 && !(error <= size / 2) ? T(0) : trial[i] + correction[i];
      }
      if (right) {
        std::copy_n(trial.data(), n_, x);
        return true;
      }
    }
    return false;
  }

  // Starts from an x with such an error, and leaves the best.
  void mend_by_krylov(const T* b, T* x, double error, int& steps) const {
    const workspace<T> trial = needed<T>(n_, 1), r = needed<T>(n_);
    const workspace<real> terms = needed<real>(n_);
    // It shortens residuals as the error counts them where all unknowns are alike.
    workspace<real> row_sums = needed<real>(n_);
    const workspace<T> zeros = needed<T>(n_, 0);
    residual_(1, zeros.data(), trial.data(), r.data(), row_sums.data());
    const row_weights<T> metric(n_, std::move(row_sums));
    residual_(1, b, x, r.data(), terms.data());
    // A useless factor may have left an x so large that it hides every error.
    if (weights_->length(r.data()) < weights_->length(b)) {
      std::copy_n(x, n_, trial.data());
    } else {
      std::copy_n(b, n_, r.data());
      std::fill_n(trial.data(), n_, T(0));
    }
    // Each replaced pivot takes a step or two; when some more bring nothing, there is nothing to find. But a step that
    // reaches far beyond the rest takes away a direction in which the factor is of no use, and that pays in the end.
    // Rounding spoils the directions, so it begins anew while that halves an error.
    constexpr int64_t most_bytes = int64_t{1} << 28, most_steps = 100;
    constexpr double far = 10;
    const int64_t steps_of_a_start =
        std::clamp<int64_t>(most_bytes / (2 * n_ * int64_t{sizeof(T)}), 15 + replaced_pivots_, most_steps);
    const int64_t vain_steps = 2 * replaced_pivots_ + 3;
    int tried = 0;
    double rest = metric.length(r.data());
    for (bool helps = true; helps && error > well_solved<T> && tried < most_steps;) {
      krylov_space<T> space(n_, metric);
      const double error_before = error, rest_before = rest;
      double halved = rest;
      int64_t in_vain = 0;
      for (int k = 0; k < steps_of_a_start && in_vain < vain_steps && tried < most_steps; ++k, ++tried) {
        if (error <= well_solved<T> || !space.correct(trial.data(), r.data(), residual_, solve_)) break;
        ++steps;
        residual_(1, b, trial.data(), r.data(), terms.data());
        rest = metric.length(r.data());
        if (space.reach() <= far * rest) ++in_vain;
        if (rest < halved / 2) halved = rest, in_vain = 0;
        if (const double now = this->error(b, trial.data(), r.data(), terms.data()); now < error) {
          error = now;
          std::copy_n(trial.data(), n_, x);
        }
      }
      helps = rest < rest_before / 2 || error < error_before / 2;
    }
  }

  const int64_t n_, replaced_pivots_;
  const Residual& residual_;
  const Solve& solve_;
  std::optional<row_weights<T>> weights_;  // where pivots were replaced
};

struct measured {
  int steps;
  double error;  // the largest of all columns
};

// Measures the columns of x and refines those that need it, while their errors halve. Each keeps its best. What
// refinement can't solve goes to the Krylov method, if few pivots were replaced. The functions are the judge's.
template <class T, class RowSizes, class Residual, class Solve>
measured measure_and_mend(int64_t n, int64_t columns, int64_t replaced_pivots, const RowSizes& row_sizes,
                          const T* b, T* x, const Residual& residual, const Solve& solve) {
  struct open_column {
    int64_t number;
    double error;
  };
  const solution_judge<T, Residual, Solve> judge(n, replaced_pivots, row_sizes, residual, solve);
  // The residuals of the open columns stand one behind the other.
  const workspace<T> r = needed<T>(n * columns);
  const workspace<real_of<T>> terms = needed<real_of<T>>(n * columns);
  const workspace<open_column> open = needed<open_column>(columns);
  int64_t count = 0;
  measured result{0, 0};
  std::vector<open_column> unsolved;
  const auto sort = [&](int64_t column, double error, bool promising, const T* rest) {
    if (error <= well_solved<T> || !promising) {
      if (error <= accurate_enough<T>) {
        const bool useless = judge.is_rounding(b + column * n, &terms[column * n]);
        result.error = std::max(result.error, useless ? 1 : error);
      } else {
        unsolved.push_back({column, error});
      }
      return;
    }
    if (rest != &r[count * n]) std::copy_n(rest, n, &r[count * n]);
    open[count++] = {column, error};
  };

  residual(columns, b, x, r.data(), terms.data());
  for_each_column(columns, n, [&](int64_t j) {
    open[j].error = judge.error(b + j * n, x + j * n, &r[j * n], &terms[j * n]);
  });
  for (int64_t j = 0; j < columns; ++j) sort(j, open[j].error, std::isfinite(open[j].error), &r[j * n]);

  const workspace<T> trials = needed<T>(n * count);
  const workspace<real_of<T>> terms_now = needed<real_of<T>>(count > 0 ? n : 0);
  while (count > 0) {
    solve(count, r.data(), trials.data());
    ++result.steps;
    for (int64_t k = 0, tried = std::exchange(count, 0); k < tried; ++k) {
      const auto [j, before] = open[k];
      T *const trial = &trials[k * n], *const rest = &r[k * n];
      real_of<T>* const terms_before = &terms[j * n];
      for (int64_t i = 0; i < n; ++i) trial[i] += x[i + j * n];
      residual(1, b + j * n, trial, rest, terms_now.data());
      double error = judge.error(b + j * n, trial, rest, terms_now.data());
      if (error > accurate_enough<T>) {
        // An unknown on its way to 0 helps as well, though what is left of it is still all error.
        for (int64_t i = 0; i < n; ++i) terms_before[i] += terms_now[i];
        error = std::max(judge.error(b + j * n, trial, rest, terms_before), barely_inaccurate<T>);
        std::ranges::copy(terms_now, terms_before);
      }
      if (error < before) std::copy_n(trial, n, x + j * n);
      sort(j, std::min(error, before), error <= before / 2 && result.steps < most_mending_steps, rest);
    }
  }
  for (const auto& [j, error] : unsolved)
    result.error = std::max(result.error, judge.settle(b + j * n, x + j * n, error, result.steps));
  return result;
}

// The error word for what can't be measured.
constexpr int unmeasured(int64_t replaced_pivots) {
  return replaced_pivots == 0 ? OZR_TEMBRIX_SUCCESS : OZR_TEMBRIX_NOT_ACCURATE;
}

// Makes the steps that the caller asked for, then those that the measure asks for, and counts them in the control
// array. The functions are the judge's. Answers the error word, and stores the backward error.
template <class T, class Int, class RowSizes, class Residual, class Solve>
int refine(int64_t n, int64_t replaced_pivots, const RowSizes& row_sizes, const solve_request<T>& request,
           Int* control, const Residual& residual, const Solve& correction, double* backward_error) {
  Int& steps = control[control::refinement_steps];
  if (steps < control[control::refinement_limit]) {
    const workspace<T> r = needed<T>(n * request.columns), d = needed<T>(n * request.columns);
    const workspace<real_of<T>> sizes = needed<real_of<T>>(n * request.columns);
    for (; steps < control[control::refinement_limit]; ++steps) {
      residual(request.columns, request.b, request.x, r.data(), sizes.data());
      correction(request.columns, r.data(), d.data());
      std::transform(d.begin(), d.end(), request.x, request.x, std::plus());
    }
  }
  const measured found = measure_and_mend(n, request.columns, replaced_pivots, row_sizes, request.b,
                                          request.x, residual, correction);
  steps += found.steps;
  *backward_error = found.error;
  return found.error <= accurate_enough<T> ? OZR_TEMBRIX_SUCCESS : OZR_TEMBRIX_NOT_ACCURATE;
}

}  // namespace ozr::tembrix::door
