// The front doors' judge of solutions. Pivots are chosen inside a supernode and tiny ones are replaced, so a factor may
// belong to another matrix; only the residual r = b - op(A) x tells. An x is right when
//
//   1. each r(i) is rounding beside the terms that its row adds up, |b| + |op(A)| |x|;
//   2. and where rounding may hide b, right sides that differ from op(A) x by as much lead back to x.
//
// The first judges every unknown by its own size, whatever the units. The second refuses what would explain any b: a
// singular system without a solution leads to some v with op(A) v = 0, so large that b is lost beside its terms.
//
// Most columns hold both at once, or after a step of refinement, so clearly that no row need be compared with another. The
// others get a closer look, in rows of size 1.
#pragma once

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdint>
#include <functional>
#include <limits>
#include <optional>
#include <type_traits>

#include "common/core/blas.h"
#include "common/magnitude.h"
#include "src/tembrix/door/call_report.h"
#include "src/tembrix/door/in_core_road.h"
#include "src/tembrix/door/matrix_copy.h"
#include "src/tembrix/door/search.h"

namespace ozr::tembrix::door {

// What may be asked of the solutions that a factor of some precision gives.
struct solution_limits {
  double epsilon;
  double right;  // x is, with no larger error
  // b is, where rounding may reach such a part of it. A load that a free part of n unknowns can't bear leaves about 1 / n of
  // itself in each row.
  double lost;

  // Refinement goes on to here as long as it helps.
  double well_solved() const { return 100 * epsilon; }
};
constexpr solution_limits in_double_precision{0x1p-52, 1000 * 0x1p-52, 1e-4},
    in_single_precision{0x1p-23, 100 * 0x1p-23, 1e-2};

template <class V>
class solution_judge {
 public:
  solution_judge(const factored_system<V>& system, const solution_limits& limits)
      : system_(system), n_(system.order), limits_(limits) {}

  // Makes so many steps of refinement, then what else the columns need, and adds what there is to tell. Answers the most
  // steps that a column took.
  int64_t judge(int64_t columns, int64_t asked_steps, const V* b, V* x, solution_figures& figures) {
    const workspace<verdict> found = needed<verdict>(columns);
    const int64_t refined = refine_columns(columns, asked_steps, b, x, found.data());
    int64_t searched = 0;
    for (int64_t j = 0; j < columns; ++j) {
      if (found[j].hides_b || found[j].error > limits_.right)
        searched = std::max(searched, look_closely(b + j * n_, x + j * n_, found[j], figures));
      figures.backward_error = std::max(figures.backward_error, found[j].error);
    }
    return refined + searched;
  }

 private:
  struct verdict {
    double error;   // the largest |r(i)| / terms(i)
    bool hides_b;   // whether rounding may do so in some row
    double left;    // the largest |r(i)|, with rounding
    double extent;  // the largest terms(i)
  };

  // Such a part of the largest is nothing: it may be all rounding, as where a load doesn't reach. Rows as they are given can't
  // be compared, so only 0 is nothing there.
  static constexpr double nothing = 1e-12, only_zero = 0;

  template <class U>
  double largest_of(const U* vector) const {
    return magnitude(vector[core::iamax(n_, vector, 1) - 1]);
  }

  // What is left of a row, and what rounding x may add. The terms may be too large for a sum.
  double rounding(V rest, double terms) const {
    return magnitude(rest) + limits_.epsilon * std::min(terms, std::numeric_limits<double>::max());
  }

  // Tells whether rounding may hide b in a row, unless nothing happens there. Any part of the system may be singular, so each
  // element of b counts for itself, and the largest where one is nothing.
  auto hidden_rows(const V* b, const V* r, const double* terms, double extent, double negligible) const {
    const double largest = largest_of(b), least = negligible * largest, least_terms = negligible * extent;
    return [=, this](int64_t i) {
      const double element = magnitude(b[i]);
      return (terms[i] > least_terms) &
             (rounding(r[i], terms[i]) > limits_.lost * (element > least ? element : largest));
    };
  }

  // Raises terms that are nothing beside the others.
  verdict look(const V* b, const V* r, double* terms, double negligible) const {
    const double extent = largest_of(terms), least = negligible * extent;
    const auto is_hidden = hidden_rows(b, r, terms, extent, negligible);
    constexpr int64_t run = 64;  // Few leave more than all before them, so most need no division.
    double error = 0, left = 0;
    int64_t hidden = 0;
    for (int64_t begin = 0, end; begin < n_; begin = end) {
      end = std::min(begin + run, n_);
      for (int64_t i = begin; i < end; ++i) hidden += is_hidden(i);
      for (int64_t i = begin; least > 0 && i < end; ++i) terms[i] = std::max(terms[i], least);
      int64_t larger = 0;
      for (int64_t i = begin; i < end; ++i)
        larger += !((magnitude(r[i]) <= error * terms[i]) & (magnitude(r[i]) <= left));
      for (int64_t i = begin; larger > 0 && i < end; ++i) {
        error = std::max(error, error_of(r[i], terms[i]));
        left = std::max(left, magnitude(r[i]));
      }
    }
    return {error, hidden > 0, left + 0x1p-52 * extent, extent};
  }

  // Infinite where the rest is no number.
  static double error_of(V rest, double terms) {
    constexpr double least = std::numeric_limits<double>::min(),
                     greatest = std::numeric_limits<double>::max();
    const double error = magnitude(rest) / std::clamp(terms, least, greatest);
    return error <= greatest ? error : std::numeric_limits<double>::infinity();
  }

  // A new x must halve the error, or leave rounding alone; and not by being so large that it hides what it leaves.
  bool is_better(const verdict& now, const verdict& best) const {
    return (now.error < best.error / 2 || now.error <= limits_.well_solved()) &&
           !(now.left > std::max(best.left / 2, limits_.well_solved() * best.extent));
  }

  // Makes the asked steps, and goes on while the error of some column halves. Each column keeps its best. Answers the steps.
  int64_t refine_columns(int64_t columns, int64_t asked_steps, const V* b, V* x, verdict* found) const {
    const workspace<V> r = needed<V>(n_ * columns);
    const workspace<double> terms = needed<double>(n_ * columns);
    system_.subtract(columns, b, x, r.data(), terms.data());
    for_each_column(columns, n_,
                    [&](int64_t j) { found[j] = look(b + j * n_, &r[j * n_], &terms[j * n_], only_zero); });

    // The columns that need it, one behind the other.
    const workspace<int64_t> open = needed<int64_t>(columns);
    int64_t count = 0, steps = 0;
    for (int64_t j = 0; j < columns; ++j)
      if (asked_steps > 0 || found[j].error > limits_.well_solved()) open[count++] = j;
    if (count == 0) return 0;
    const workspace<V> given = needed<V>(n_ * count), trial = needed<V>(n_ * count),
                       d = needed<V>(n_ * count);
    for (int64_t k = 0; k < count; ++k) {
      std::copy_n(b + open[k] * n_, n_, &given[k * n_]);
      std::copy_n(x + open[k] * n_, n_, &trial[k * n_]);
      if (open[k] > k) std::copy_n(&r[open[k] * n_], n_, &r[k * n_]);
    }
    for (std::atomic<bool> halves = true; halves || steps < asked_steps; ++steps) {
      system_.solve(count, r.data(), d.data());
      std::ranges::transform(trial, d, trial.data(), std::plus());
      system_.subtract(count, given.data(), trial.data(), r.data(), terms.data());
      halves = false;
      for_each_column(count, n_, [&](int64_t k) {
        const verdict now = look(&given[k * n_], &r[k * n_], &terms[k * n_], only_zero);
        if (!is_better(now, found[open[k]])) return;
        found[open[k]] = now;
        std::copy_n(&trial[k * n_], n_, x + open[k] * n_);
        if (now.error > limits_.well_solved()) halves = true;
      });
    }
    return steps;
  }

  // An x in rows of size 1.
  struct solution {
    workspace<V> x, r;
    workspace<double> terms;
    verdict found;

    explicit solution(int64_t n) : x(needed<V>(n)), r(needed<V>(n)), terms(needed<double>(n)) {}
  };

  // Adds what there is to tell. Answers the steps.
  int64_t look_closely(const V* b, V* x, verdict& found, solution_figures& figures) {
    if (!even_) even_.emplace(system_);
    const workspace<V> even_b = even_->in_even_rows(b);
    solution best(n_);
    std::copy_n(x, n_, best.x.data());
    const int64_t steps = search(even_b.data(), best);
    std::ranges::copy(best.x, x);
    found = best.found;
    if (found.error <= limits_.right && found.hides_b && !leads_back(even_b.data(), best))
      figures.is_determined = false;
    return steps;
  }

  // Mends an x that isn't right by the first rule: from there on as long as that helps, then from 0, as a useless factor may
  // have led to an x that hides every error. Answers the steps.
  int64_t search(const V* b, solution& best) const {
    even_->subtract(b, best.x.data(), best.r.data(), best.terms.data());
    best.found = look(b, best.r.data(), best.terms.data(), nothing);
    const auto is_over = [&](const V* x, const V* r, double* terms) {
      const verdict now = look(b, r, terms, nothing);
      if (is_better(now, best.found)) {
        best.found = now;
        std::copy_n(x, n_, best.x.data());
        std::copy_n(r, n_, best.r.data());
        std::copy_n(terms, n_, best.terms.data());
      }
      // Beside such an x b is lost in rounding, so there is nothing to find.
      return best.found.error <= limits_.right || 0x1p-52 * now.extent > limits_.lost * largest_of(b);
    };
    int64_t steps = 0;
    for (int in_vain = std::isfinite(best.found.error) ? 0 : 1;
         best.found.error > limits_.right && in_vain < 2;) {
      const double before = best.found.error;
      const workspace<V> x = needed<V>(n_, V(0));
      const workspace<double> weights = needed<double>(n_, 1);
      if (in_vain == 0) {
        std::ranges::copy(best.x, x.data());
        std::ranges::copy(best.terms, weights.data());
      }
      steps += krylov_search<V>(*even_, weights).run(b, x.data(), is_over);
      in_vain = best.found.error < before / 2 ? 0 : in_vain + 1;
    }
    return steps;
  }

  // Whether right sides that differ from op(A) x by rounding lead to the same x, by the same means: in the rows where b is
  // hidden, its terms keep their first digit.
  bool leads_back(const V* b, const solution& given) const {
    constexpr double first_digit = 0.1, unlikely = 1e-8;
    const V* const r = given.r.data();
    const double* const terms = given.terms.data();
    const auto is_hidden = hidden_rows(b, r, terms, given.found.extent, nothing);
    const workspace<V> near = needed<V>(n_), zeros = needed<V>(n_, V(0));
    solution other(n_);
    uint32_t random = 1;
    for (double chance = 1; chance > unlikely;) {  // that an x which is all rounding changes so little
      for (int64_t i = 0; i < n_; ++i) {
        random = random * 1664525 + 1013904223;
        near[i] = b[i] - r[i] + (random * 0x1p-31 - 1) * rounding(r[i], terms[i]);
      }
      even_->solve(near.data(), other.x.data());
      search(near.data(), other);
      core::axpy(n_, V(-1), given.x.data(), 1, other.x.data(), 1);
      even_->subtract(zeros.data(), other.x.data(), other.r.data(), other.terms.data());
      double change = 0;
      for (int64_t i = 0; i < n_; ++i) {
        if (!is_hidden(i)) continue;
        if (!(other.terms[i] <= first_digit * terms[i])) return false;
        change = std::max(change, other.terms[i] / terms[i]);
      }
      chance *= change;
    }
    return true;
  }

  const factored_system<V>& system_;
  const int64_t n_;
  const solution_limits limits_;
  std::optional<even_system<V>> even_;  // once needed
};

// The error word for what can't be measured.
constexpr int unmeasured(int64_t replaced_pivots) {
  return replaced_pivots == 0 ? OZR_TEMBRIX_SUCCESS : OZR_TEMBRIX_NOT_ACCURATE;
}

// r -> op(A)^-1 r in double precision, by a factor in single. Its range is narrow, so the largest element becomes about 1.
template <class T, class Correction>
void correct_in_single(int64_t n, int64_t columns, const in_double<T>* r, in_double<T>* d,
                       const Correction& correction) {
  const workspace<T> narrow_r = needed<T>(n * columns), narrow_d = needed<T>(n * columns);
  const workspace<double> unit = needed<double>(columns);
  for (int64_t j = 0; j < columns; ++j) {
    const double largest = magnitude(r[j * n + core::iamax(n, r + j * n, 1) - 1]);
    unit[j] = std::isnormal(largest) ? std::exp2(std::ilogb(largest)) : 1;
    for (int64_t i = j * n; i < (j + 1) * n; ++i) narrow_r[i] = static_cast<T>(r[i] / unit[j]);
  }
  correction(columns, narrow_r.data(), narrow_d.data());
  for (int64_t j = 0; j < columns; ++j)
    for (int64_t i = j * n; i < (j + 1) * n; ++i) d[i] = in_double<T>(narrow_d[i]) * unit[j];
}

// Makes the steps that the caller asked for, then those that the judge asks for, and counts them in the control array.
// Answers the error word.
//   residual(count, b, x, r, terms)   r = b - op(A) x for so many columns in double precision, and its terms
//   correction(count, r, d)           d = op(A)^-1 r in the factor's precision, as well as it can
template <class T, class Int, class Residual, class Correction>
int refine(int64_t n, const solve_request<T>& request, Int* control, const Residual& residual,
           const Correction& correction, solution_figures& figures) {
  using V = in_double<T>;
  constexpr bool is_single = !std::is_same_v<T, V>;
  const factored_system<V> system{n, residual, [&](int64_t columns, const V* r, V* d) {
                                    if constexpr (is_single)
                                      correct_in_single<T>(n, columns, r, d, correction);
                                    else
                                      correction(columns, r, d);
                                  }};
  constexpr solution_limits limits = is_single ? in_single_precision : in_double_precision;
  solution_judge<V> of_solutions(system, limits);
  const int64_t before = control[control::refinement_steps],
                asked = std::max<int64_t>(control[control::refinement_limit] - before, 0);
  figures.backward_error = 0;
  int64_t steps = 0;
  // Some columns at a time, as each takes up to seven vectors.
  constexpr int64_t most_values = int64_t{1} << 21, least_columns = 8;
  const int64_t group = std::max(most_values / n, least_columns);
  for (int64_t first = 0; first < request.columns; first += group) {
    const int64_t columns = std::min(group, request.columns - first), values = n * columns;
    const T* const given = request.b + first * n;
    T* const found = request.x + first * n;
    if constexpr (is_single) {
      const workspace<V> b = needed<V>(values), x = needed<V>(values);
      std::copy_n(given, values, b.data());
      std::copy_n(found, values, x.data());
      steps = std::max(steps, of_solutions.judge(columns, asked, b.data(), x.data(), figures));
      std::ranges::transform(x, found, [](V value) { return static_cast<T>(value); });
      // An unknown may lie beyond the range of T.
      if (!std::all_of(found, found + values, [](T value) { return std::isfinite(magnitude(value)); }))
        figures.backward_error = 1;
    } else {
      steps = std::max(steps, of_solutions.judge(columns, asked, given, found, figures));
    }
  }
  control[control::refinement_steps] = static_cast<Int>(before + steps);
  return figures.backward_error <= limits.right && figures.is_determined ? OZR_TEMBRIX_SUCCESS
                                                                         : OZR_TEMBRIX_NOT_ACCURATE;
}

}  // namespace ozr::tembrix::door
