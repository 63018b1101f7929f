// The front doors' look at a solution. Pivots are chosen inside a supernode and tiny ones are replaced, so a
// factor may belong to a slightly different matrix, or be useless; only the residual tells.
//
// Each element of r = b - op(A) x counts beside the terms that it was made of. So every unknown is judged by its
// own size, whatever the units of the others.
#pragma once

#include <algorithm>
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
// Refinement goes on to here as long as it helps.
template <class T>
inline constexpr double well_solved = accurate_enough<T> / 10;
inline constexpr int most_mending_steps = 20;
// With more of them there is little hope for the Krylov method.
inline constexpr int64_t most_replaced_pivots = 50;

// Judges and mends single columns.
//   residual(count, b, x, r, terms)   r = b - op(A) x for so many columns, and the sums of its terms' moduli
//   solve(count, r, d)                d = op(A)^-1 r, as well as the factor can
template <class T, class Residual, class Solve>
class solution_judge {
 public:
  using real = real_of<T>;

  solution_judge(int64_t n, int64_t replaced_pivots, const Residual& residual, const Solve& solve)
      : n_(n), replaced_pivots_(replaced_pivots), residual_(residual), solve_(solve) {
    if (replaced_pivots == 0) return;
    const workspace<T> zeros = needed<T>(n, 0), ones = needed<T>(n, 1), unread = needed<T>(n);
    workspace<real> row_sums = needed<real>(n);
    residual(1, zeros.data(), ones.data(), unread.data(), row_sums.data());
    weights_.emplace(n, std::move(row_sums));
  }

  // The largest |r(i)| / terms(i); infinite when that is no number.
  double error(const T* b, const T* x, const T* r, const real* terms) const {
    real largest = 0;
    for (int64_t i = 0; i < n_; ++i) {
      if (!(modulus(r[i]) <= greatest) || !(modulus(x[i]) <= greatest))
        return std::numeric_limits<double>::infinity();
      largest = std::max(largest, terms[i]);
    }
    // Unknowns that should be 0 are rounding errors, of which each correction leaves less. Below this they count as 0.
    const double nothing = std::max<double>(std::min(largest, greatest) * epsilon<T> * epsilon<T>,
                                            std::numeric_limits<real>::min());
    double error = unexplained(b, r, terms);
    for (int64_t i = 0; i < n_; ++i) {
      const double rest = modulus(r[i]), size = std::min(terms[i], greatest);
      if (rest > error * size && size > nothing) error = rest / size;
    }
    return error;
  }

  // Whether rounding alone could have made x, as where the last pivot of a singular matrix is rounding and was kept.
  // Then x is so large that b is next to nothing beside its terms, and their rounding errors make another like it.
  // In single precision many sound matrices leave x no right digit.
  bool is_rounding(const T* b, const real* terms) const {
    if (sizeof(real) == sizeof(float)) return false;
    const real small = static_cast<real>(std::sqrt(epsilon<T>));
    const auto hides = [&](int64_t i) {
      return int64_t{b[i] != T(0)} & int64_t{size_of_term(b[i]) < small * terms[i]};
    };
    int64_t hidden = 0, given = 0;
    for (int64_t i = 0; i < n_; ++i) hidden += hides(i);
    if (hidden == 0) return false;

    constexpr double errors = 10 * epsilon<T>, no_digit = 0.1;
    const workspace<T> zeros = needed<T>(n_, 0), r = needed<T>(n_), response = needed<T>(n_);
    const workspace<real> moved = needed<real>(n_);
    uint32_t random = 1;
    for (int64_t i = 0; i < n_; ++i) r[i] = random_error(random, errors * terms[i]);
    solve_(1, r.data(), response.data());
    residual_(1, zeros.data(), response.data(), r.data(), moved.data());
    // A right side may have tiny elements of its own.
    hidden = 0;
    for (int64_t i = 0; i < n_; ++i) {
      if (b[i] == T(0) || !(moved[i] > no_digit * terms[i])) continue;
      ++given;
      hidden += hides(i);
    }
    return 2 * hidden > given;
  }

  // Goes on where refinement has left a column with such an error. Answers the one that remains.
  double settle(const T* b, T* x, double error, int& steps) const {
    if (replaced_pivots_ > 0 && replaced_pivots_ <= most_replaced_pivots) {
      error = mend_by_krylov(b, x, error, steps);
      if (error <= accurate_enough<T>) return error;
    }
    return std::isfinite(error) && errs_by_rounding(b, x) ? accurate_enough<T> : error;
  }

 private:
  static constexpr real greatest = std::numeric_limits<real>::max();

  static T random_error(uint32_t& random, double most) {
    random = random * 1664525 + 1013904223;
    return static_cast<real>((random * 0x1p-31 - 1) * most);
  }

  // Without a solution, x may be so large that b is lost beside it in rounding. So where a pivot was replaced, b must
  // stand out from that, and r must be small beside b, or be rounding itself. An error on the scale of the others.
  double unexplained(const T* b, const T* r, const real* terms) const {
    if (!weights_) return 0;
    constexpr double most_rounding = 1e-2;
    const double rounding = epsilon<T> * weights_->length(terms), given = weights_->length(b);
    if (rounding == 0) return 0;
    const double small = std::max(std::sqrt(epsilon<T>) * given, 4 * rounding);
    return accurate_enough<T> * std::max(rounding / (most_rounding * given), weights_->length(r) / small);
  }

  // Whether x is as good as the matrix allows: the correction for r is small beside x, or not above that for random
  // errors in all terms. Only some unknowns of a nearly singular system can be so, and those that should be 0. What
  // rounding has left of these is taken away, or what it took put back, for another look.
  bool errs_by_rounding(const T* b, T* x) const {
    constexpr bool is_double = sizeof(real) == sizeof(double);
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
          unexplained(b, r.data(), terms.data()) > accurate_enough<T>)
        return false;
      solve_(1, r.data(), correction.data());
      for (int64_t i = 0; i < n_; ++i) r[i] = random_error(random, error_of_terms * terms[i]);
      solve_(1, r.data(), response.data());
      bool right = true;
      for (int64_t i = 0; i < n_; ++i) {
        const double error = modulus(correction[i]), size = modulus(trial[i]);
        noise[i] = std::max(noise[i], static_cast<real>(modulus(response[i])));
        if (error <= noise[i] + small * size) continue;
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

  double mend_by_krylov(const T* b, T* x, double error, int& steps) const {
    const workspace<T> trial = needed<T>(n_), r = needed<T>(n_);
    const workspace<real> terms = needed<real>(n_);
    residual_(1, b, x, r.data(), terms.data());
    double rest = weights_->length(r.data());
    // A useless factor may have left an x so large that it hides every error.
    if (const double given = weights_->length(b); rest < given) {
      std::copy_n(x, n_, trial.data());
    } else {
      std::copy_n(b, n_, r.data());
      std::fill_n(trial.data(), n_, T(0));
      rest = given;
    }
    // Rounding spoils the directions, so it begins anew while that halves an error. Each replaced pivot takes a step or two;
    // when some more bring nothing, there is nothing to find.
    const int64_t steps_of_a_start = 15 + replaced_pivots_, vain_steps = 2 * replaced_pivots_ + 3;
    for (bool helps = true; helps && error > well_solved<T>;) {
      krylov_space<T> space(n_, *weights_);
      const double error_before = error, rest_before = rest;
      double halved = rest;
      int64_t in_vain = 0;
      for (int k = 0; k < steps_of_a_start && in_vain < vain_steps; ++k) {
        if (error <= well_solved<T> || !space.correct(trial.data(), r.data(), residual_, solve_)) break;
        ++steps;
        residual_(1, b, trial.data(), r.data(), terms.data());
        rest = weights_->length(r.data());
        ++in_vain;
        if (rest < halved / 2) halved = rest, in_vain = 0;
        if (const double now = this->error(b, trial.data(), r.data(), terms.data()); now < error) {
          error = now;
          std::copy_n(trial.data(), n_, x);
        }
      }
      helps = rest < rest_before / 2 || error < error_before / 2;
    }
    return error;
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
// refinement can't solve goes to the Krylov method, if few pivots were replaced. The two functions are the judge's.
template <class T, class Residual, class Solve>
measured measure_and_mend(int64_t n, int64_t columns, int64_t replaced_pivots, const T* b, T* x,
                          const Residual& residual, const Solve& solve) {
  struct open_column {
    int64_t number;
    double error;
  };
  const solution_judge<T, Residual, Solve> judge(n, replaced_pivots, residual, solve);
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
        error = std::max(judge.error(b + j * n, trial, rest, terms_before),
                         std::nextafter(accurate_enough<T>, 1.0));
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

// The steps that the measure asks for, which the control array counts on. The two functions are those of
// measure_and_mend. Answers the error word, and stores the backward error where that is asked for.
template <class T, class Int, class Residual, class Solve>
int mend(int64_t n, int64_t replaced_pivots, const solve_request<T>& request, Int* control,
         const Residual& residual, const Solve& correction, double* backward_error) {
  const measured found =
      measure_and_mend(n, request.columns, replaced_pivots, request.b, request.x, residual, correction);
  control[control::refinement_steps] += found.steps;
  if (backward_error) *backward_error = found.error;
  return found.error <= accurate_enough<T> ? OZR_TEMBRIX_SUCCESS : OZR_TEMBRIX_NOT_ACCURATE;
}

// The same after the steps that the caller asked for.
template <class T, class Int, class Residual, class Solve>
int refine(int64_t n, int64_t replaced_pivots, const solve_request<T>& request, Int* control,
           const Residual& residual, const Solve& correction, double* backward_error = nullptr) {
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
  return mend(n, replaced_pivots, request, control, residual, correction, backward_error);
}

}  // namespace ozr::tembrix::door
