// The front doors' judge of solutions. Pivots are chosen inside a supernode and tiny ones are replaced, so a factor may
// belong to another matrix; only the residual r = b - op(A) x tells. An x is right when
//
//   1. each r(i) is rounding beside the terms that its row adds up, |b| + |op(A)| |x|;
//   2. and where rounding may outweigh b, right sides that differ from op(A) x by as much lead back to x.
//
// The first judges every unknown by its own size, whatever the units. The second refuses what would explain any b: a
// singular system without a solution leads to some v with op(A) v = 0, so large that b is lost beside its terms.
#pragma once

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdint>
#include <functional>
#include <limits>
#include <type_traits>
#include <utility>
#include <vector>

#include "common/core/blas.h"
#include "common/magnitude.h"
#include "src/tembrix/door/in_core_road.h"
#include "src/tembrix/door/matrix_copy.h"

namespace ozr::tembrix::door {

// Judges columns of x, and mends them by a factor with elements of type T. All vectors are in double precision.
//   residual(count, b, x, r, terms)   r = b - op(A) x for so many columns, and the sums of its terms' magnitudes
//   correction(count, r, d)           d = op(A)^-1 r in the factor's precision, as well as it can
template <class T, class Residual, class Correction>
class solution_judge {
 public:
  using V = in_double<T>;

  solution_judge(int64_t n, int64_t replaced_pivots, const Residual& residual, const Correction& correction)
      : n_(n), replaced_pivots_(replaced_pivots), residual_(residual), correction_(correction) {}

  static constexpr double epsilon = std::numeric_limits<real_of<T>>::epsilon(),
                          accurate_enough = 1000 * epsilon;

  // Makes so many steps of refinement, then what else the columns need, and counts the steps. Answers the largest error
  // that remains; 1 for a column that fails by the second rule.
  double judge(int64_t columns, int64_t asked_steps, const V* b, V* x, int64_t& steps) const {
    const workspace<verdict> found = needed<verdict>(columns);
    steps += mend(columns, asked_steps, b, x, found.data());
    double largest = 0;
    for (int64_t j = 0; j < columns; ++j) {
      const bool is_right = passes(found[j]) && (!found[j].is_lost || leads_back(b + j * n_, x + j * n_));
      largest = std::max({largest, found[j].error, is_right ? 0. : 1.});
    }
    return largest;
  }

 private:
  // Refinement goes on to here as long as it helps.
  static constexpr double well_solved = 100 * epsilon;
  // b is lost in a row where rounding may reach such a part of its largest element.
  static constexpr double lost = sizeof(T) == sizeof(V) ? 1e-6 : 1e-2;

  struct verdict {
    double error;  // the largest |r(i)| / terms(i)
    bool is_lost;  // b, in some row
    bool is_open;  // whether a step of refinement may make a row better
  };

  // By the first rule. What hides b must be no more than rounding.
  static bool passes(const verdict& found) {
    return found.error <= (found.is_lost ? well_solved : accurate_enough);
  }

  verdict look(const V* b, const V* r, const double* terms) const {
    // Rows with hardly any terms beside the others may be all rounding, as where a load doesn't reach. Others are small by
    // their units, and worth a step.
    constexpr double nothing = 1e-12;
    const double largest = largest_of(terms);
    double error = error_above(std::numeric_limits<double>::min(), r, terms);
    const bool is_open = error > well_solved && std::isfinite(error);
    if (is_open) error = error_above(nothing * largest, r, terms);
    return {error, largest_of(r) + epsilon * largest > lost * largest_of(b), is_open};
  }

  // The largest |r(i)| / terms(i), terms being at least `least`; infinite when some r(i) is no number.
  double error_above(double least, const V* r, const double* terms) const {
    constexpr double greatest = std::numeric_limits<double>::max();
    const auto error_of = [&](int64_t i) {
      const double error = magnitude(r[i]) / std::clamp(terms[i], least, greatest);
      return error <= greatest ? error : std::numeric_limits<double>::infinity();
    };
    constexpr int64_t run = 64;  // Few have a larger error than all before them, so most need no division.
    double largest = 0;
    for (int64_t begin = 0, end; begin < n_; begin = end) {
      end = std::min(begin + run, n_);
      int64_t larger = 0;
      for (int64_t i = begin; i < end; ++i) larger += !(magnitude(r[i]) <= largest * terms[i]);
      for (int64_t i = begin; larger > 0 && i < end; ++i) largest = std::max(largest, error_of(i));
    }
    return largest;
  }

  template <class U>
  double largest_of(const U* vector) const {
    return magnitude(vector[core::iamax(n_, vector, 1) - 1]);
  }

  // Whether right sides that differ from op(A) x by rounding lead to the same x, by the same means: in the rows where b is
  // lost, its terms keep their first digit.
  bool leads_back(const V* b, const V* x) const {
    // With more of them the factor is too far from A to tell.
    constexpr int64_t most_replaced_pivots = 50;
    if (replaced_pivots_ > most_replaced_pivots) return false;
    constexpr int tries = 4;  // An x that is all rounding passes one in some ten.
    constexpr double first_digit = 0.1;
    const workspace<V> r = needed<V>(n_), near = needed<V>(n_), change = needed<V>(n_),
                       zeros = needed<V>(n_, V(0));
    const workspace<double> terms = needed<double>(n_), terms_of_change = needed<double>(n_);
    residual_(1, b, x, r.data(), terms.data());
    // What is left of a row, and what rounding x may add.
    const auto rounding = [&](int64_t i) { return magnitude(r[i]) + epsilon * terms[i]; };
    const double visible = lost * largest_of(b);
    uint32_t random = 1;
    for (int k = 0; k < tries; ++k) {
      for (int64_t i = 0; i < n_; ++i) {
        random = random * 1664525 + 1013904223;
        near[i] = b[i] - r[i] + (random * 0x1p-31 - 1) * rounding(i);
      }
      std::ranges::fill(change, V(0));
      verdict found;
      mend(1, 0, near.data(), change.data(), &found);
      core::axpy(n_, V(-1), x, 1, change.data(), 1);
      residual_(1, zeros.data(), change.data(), near.data(), terms_of_change.data());
      for (int64_t i = 0; i < n_; ++i)
        if (rounding(i) > visible && !(terms_of_change[i] <= first_digit * terms[i])) return false;
    }
    return true;
  }

  // Makes the asked steps, refines while the error of some column halves, and searches where that doesn't do. Each column
  // keeps its best. Answers the steps.
  int64_t mend(int64_t columns, int64_t asked_steps, const V* b, V* x, verdict* found) const {
    const workspace<V> r = needed<V>(n_ * columns);
    const workspace<double> terms = needed<double>(n_ * columns);
    residual_(columns, b, x, r.data(), terms.data());
    for_each_column(columns, n_, [&](int64_t j) { found[j] = look(b + j * n_, &r[j * n_], &terms[j * n_]); });

    // The columns that need it, one behind the other.
    const workspace<int64_t> open = needed<int64_t>(columns);
    int64_t count = 0, steps = 0;
    for (int64_t j = 0; j < columns; ++j)
      if (asked_steps > 0 || found[j].is_open) open[count++] = j;
    const workspace<V> given = needed<V>(n_ * count), trial = needed<V>(n_ * count),
                       d = needed<V>(n_ * count);
    for (int64_t k = 0; k < count; ++k) {
      std::copy_n(b + open[k] * n_, n_, &given[k * n_]);
      std::copy_n(x + open[k] * n_, n_, &trial[k * n_]);
      if (open[k] > k) std::copy_n(&r[open[k] * n_], n_, &r[k * n_]);
    }
    for (std::atomic<bool> halves = count > 0; halves || steps < asked_steps; ++steps) {
      solve(count, r.data(), d.data());
      std::ranges::transform(trial, d, trial.data(), std::plus());
      residual_(count, given.data(), trial.data(), r.data(), terms.data());
      halves = false;
      for_each_column(count, n_, [&](int64_t k) {
        const verdict now = look(&given[k * n_], &r[k * n_], &terms[k * n_]);
        verdict& best = found[open[k]];
        if (now.error > std::max(best.error, well_solved)) return;
        if (now.error > well_solved && now.error < best.error / 2) halves = true;
        best = now;
        std::copy_n(&trial[k * n_], n_, x + open[k] * n_);
      });
    }
    for (int64_t j = 0; j < columns; ++j)
      if (!passes(found[j])) steps += search(b + j * n_, x + j * n_, found[j]);
    return steps;
  }

  static constexpr int64_t most_steps = 200;  // of a search

  // Replaced pivots change the factor by low rank. Refinement doesn't undo that, but a Krylov method with the factor as
  // preconditioner does, in a step or two for each. It begins at x as long as that helps, then at 0, as a useless factor may
  // have left an x so large that it hides every error. Answers the steps.
  int64_t search(const V* b, V* x, verdict& best) const {
    int64_t steps = 0;
    for (int in_vain = std::isfinite(best.error) ? 0 : 1;
         best.error > well_solved && in_vain < 2 && steps < most_steps;) {
      const double before = best.error;
      steps += search_from(in_vain == 0, b, x, best);
      in_vain = best.error < before / 2 ? 0 : in_vain + 1;
    }
    return steps;
  }

  // A step of the search, and -op(A) step in weighted rows, of length 1 and orthogonal to the others'.
  struct direction {
    workspace<V> step, image;
  };

  int64_t search_from(bool at_x, const V* b, V* x, verdict& best) const {
    // Reactor models come to a halt for some 25 steps before they go on.
    constexpr int64_t patience = 30, most_bytes = int64_t{1} << 28;
    const int64_t room = std::clamp(most_bytes / (2 * n_ * int64_t{sizeof(V)}), patience, most_steps);
    const workspace<V> trial = needed<V>(n_, V(1)), r = needed<V>(n_), weighted = needed<V>(n_);
    const workspace<double> terms = needed<double>(n_), weights = needed<double>(n_);
    if (at_x) std::copy_n(x, n_, trial.data());
    residual_(1, b, trial.data(), r.data(), weights.data());
    // All rows count alike, whatever their units.
    for (double& weight : weights) weight = std::isnormal(1 / weight) ? 1 / weight : 1;
    if (!at_x) std::ranges::fill(trial, V(0));
    std::vector<direction> directions;
    double shortest = std::numeric_limits<double>::infinity();
    for (int64_t in_vain = 0;; ++in_vain) {
      residual_(1, b, trial.data(), r.data(), terms.data());
      const verdict now = look(b, r.data(), terms.data());
      std::ranges::transform(r, weights, weighted.data(), std::multiplies());
      const double length = core::nrm2(n_, weighted.data(), 1);
      if (length < shortest / 2 || now.error < best.error / 2) shortest = length, in_vain = 0;
      if (now.error < best.error) {
        best = now;
        std::ranges::copy(trial, x);
      }
      // Beside such an x all of b is rounding, so there is nothing to find.
      const bool is_hopeless = 0x1p-52 * largest_of(terms.data()) > largest_of(b);
      const int64_t steps = std::ssize(directions);
      if (is_hopeless || best.error <= well_solved || in_vain == patience || steps == room ||
          !add_direction(r.data(), weights.data(), directions))
        return steps;
      const direction& next = directions.back();
      core::axpy(n_, -core::dotc(n_, next.image.data(), 1, weighted.data(), 1), next.step.data(), 1,
                 trial.data(), 1);
    }
  }

  // Adds the direction that the factor makes of r. False where rounding alone is left of it beside the others.
  bool add_direction(const V* r, const double* weights, std::vector<direction>& others) const {
    constexpr int most_looks = 8;
    direction next{needed<V>(n_), needed<V>(n_)};
    V *const step = next.step.data(), *const image = next.image.data();
    const workspace<V> zeros = needed<V>(n_, V(0));
    const workspace<double> terms = needed<double>(n_);
    solve(1, r, step);
    // Replaced pivots make the steps huge and nearly parallel, so what is left of one is looked at again until it stands
    // across the others.
    for (int look = 0; look < most_looks; ++look) {
      residual_(1, zeros.data(), step, image, terms.data());
      std::transform(image, image + n_, weights, image, std::multiplies());
      const double whole = core::nrm2(n_, image, 1);
      for (const direction& other : others) {
        const V share = -core::dotc(n_, other.image.data(), 1, image, 1);
        core::axpy(n_, share, other.step.data(), 1, step, 1);
        core::axpy(n_, share, other.image.data(), 1, image, 1);
      }
      const double rest = core::nrm2(n_, image, 1);
      core::scal(n_, 1 / rest, step, 1);
      core::scal(n_, 1 / rest, image, 1);
      if (look > 0 && rest > whole / 2) {
        others.push_back(std::move(next));
        return true;
      }
    }
    return false;
  }

  // d = op(A)^-1 r. The range of T may be narrow, so the largest element becomes about 1.
  void solve(int64_t columns, const V* r, V* d) const {
    if constexpr (std::is_same_v<T, V>) {
      correction_(columns, r, d);
    } else {
      const workspace<T> narrow_r = needed<T>(n_ * columns), narrow_d = needed<T>(n_ * columns);
      const workspace<double> unit = needed<double>(columns);
      for (int64_t j = 0; j < columns; ++j) {
        const double largest = largest_of(r + j * n_);
        unit[j] = std::isnormal(largest) ? std::exp2(std::ilogb(largest)) : 1;
        for (int64_t i = j * n_; i < (j + 1) * n_; ++i) narrow_r[i] = static_cast<T>(r[i] / unit[j]);
      }
      correction_(columns, narrow_r.data(), narrow_d.data());
      for (int64_t i = 0; i < n_ * columns; ++i) d[i] = V(narrow_d[i]) * unit[i / n_];
    }
  }

  const int64_t n_, replaced_pivots_;
  const Residual& residual_;
  const Correction& correction_;
};

// The error word for what can't be measured.
constexpr int unmeasured(int64_t replaced_pivots) {
  return replaced_pivots == 0 ? OZR_TEMBRIX_SUCCESS : OZR_TEMBRIX_NOT_ACCURATE;
}

// Makes the steps that the caller asked for, then those that the judge asks for, and counts them in the control array.
// Answers the error word, and stores the backward error.
template <class T, class Int, class Residual, class Correction>
int refine(int64_t n, int64_t replaced_pivots, const solve_request<T>& request, Int* control,
           const Residual& residual, const Correction& correction, double* backward_error) {
  using V = in_double<T>;
  const solution_judge<T, Residual, Correction> of_solutions(n, replaced_pivots, residual, correction);
  int64_t steps = control[control::refinement_steps];
  const int64_t asked = std::max<int64_t>(control[control::refinement_limit] - steps, 0);
  if constexpr (std::is_same_v<T, V>) {
    *backward_error = of_solutions.judge(request.columns, asked, request.b, request.x, steps);
  } else {
    const int64_t values = n * request.columns;
    const workspace<V> b = needed<V>(values), x = needed<V>(values);
    std::copy_n(request.b, values, b.data());
    std::copy_n(request.x, values, x.data());
    *backward_error = of_solutions.judge(request.columns, asked, b.data(), x.data(), steps);
    std::ranges::transform(x, request.x, [](V value) { return static_cast<T>(value); });
  }
  control[control::refinement_steps] = static_cast<Int>(steps);
  return *backward_error <= of_solutions.accurate_enough ? OZR_TEMBRIX_SUCCESS : OZR_TEMBRIX_NOT_ACCURATE;
}

}  // namespace ozr::tembrix::door
