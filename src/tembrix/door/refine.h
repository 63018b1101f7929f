// Mends the solutions of the front doors until they are right, as measure.h has it, or until nothing helps.
#pragma once

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdint>
#include <functional>
#include <limits>
#include <optional>
#include <type_traits>

#include "src/tembrix/door/call_report.h"
#include "src/tembrix/door/in_core_road.h"
#include "src/tembrix/door/matrix_copy.h"
#include "src/tembrix/door/measure.h"
#include "src/tembrix/door/search.h"

namespace ozr::tembrix::door {

template <class V>
class refinement {
 public:
  refinement(const factored_system<V>& system, const solution_limits& limits)
      : system_(system), n_(system.order), judge_(n_, limits) {}

  // Makes so many steps of refinement, then what else the columns need, and adds what there is to tell. Answers the most
  // steps that a column took.
  int64_t run(int64_t columns, int64_t asked_steps, const V* b, V* x, solution_figures& figures) {
    const workspace<verdict> found = needed<verdict>(columns);
    const int64_t refined = refine_columns(columns, asked_steps, b, x, found.data());
    int64_t searched = 0;
    for (int64_t j = 0; j < columns; ++j) {
      if (!judge_.is_right(found[j]) || (found[j].hides_b && !hides_little(found[j])))
        searched = std::max(searched, look_closely(b + j * n_, x + j * n_, found[j], figures));
      figures.backward_error = std::max(figures.backward_error, found[j].error);
    }
    return refined + searched;
  }

 private:
  using verdict = solution_judge<V>::verdict;

  // Makes the asked steps, and goes on while the error of some column halves. Each column keeps its best. Answers the steps.
  int64_t refine_columns(int64_t columns, int64_t asked_steps, const V* b, V* x, verdict* found) const {
    const workspace<V> r = needed<V>(n_ * columns);
    const workspace<double> terms = needed<double>(n_ * columns);
    system_.subtract(columns, b, x, r.data(), terms.data());
    for_each_column(columns, n_, [&](int64_t j) {
      found[j] = judge_.look(b + j * n_, &r[j * n_], &terms[j * n_], judge_.only_zero);
    });

    // The columns that need it, one behind the other.
    const workspace<int64_t> open = needed<int64_t>(columns);
    int64_t count = 0, steps = 0;
    for (int64_t j = 0; j < columns; ++j)
      if (asked_steps > 0 || found[j].error > judge_.limits.well_solved()) open[count++] = j;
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
        const verdict now = judge_.look(&given[k * n_], &r[k * n_], &terms[k * n_], judge_.only_zero);
        if (!judge_.is_better(now, found[open[k]])) return;
        found[open[k]] = now;
        std::copy_n(&trial[k * n_], n_, x + open[k] * n_);
        if (now.error > judge_.limits.well_solved()) halves = true;
      });
    }
    return steps;
  }

  // An x, and what it leaves of b in rows of size 1.
  struct solution {
    workspace<V> x, r;
    workspace<double> terms;
    verdict found;

    explicit solution(int64_t n) : x(needed<V>(n)), r(needed<V>(n)), terms(needed<double>(n)) {}
  };
  void measure(const V* b, solution& given) const {
    even_->subtract(b, given.x.data(), given.r.data(), given.terms.data());
    given.found = judge_.look(b, given.r.data(), given.terms.data(), judge_.nothing);
  }

  // Adds what there is to tell. Answers the steps.
  int64_t look_closely(const V* b, V* x, verdict& found, solution_figures& figures) {
    if (!even_) even_.emplace(system_);
    const workspace<V> even_b = even_->in_even_rows(b);
    solution best(n_), huge(n_);
    std::copy_n(x, n_, best.x.data());
    const int64_t steps = search(even_b.data(), best, huge);
    if (judge_.is_right(best.found)) {
      const workspace<V> loads = even_->in_even_rows(needed<V>(n_, V(judge_.largest_of(b))).data());
      figures.is_determined &= leads_back(even_b.data(), loads.data(), judge_.first_digit, best);
    } else if (judge_.is_right(huge.found) && leads_back(even_b.data(), nullptr, judge_.first_digit, huge)) {
      best = std::move(huge);
    }
    std::ranges::copy(best.x, x);
    found = best.found;
    return steps;
  }

  // Mends an x that isn't right by the first rule: from there on as long as that helps, then from 0, as a useless factor may
  // have led to an x that hides every error. The only solution may be so large that it hides b: that goes to `huge`. Answers
  // the steps.
  int64_t search(const V* b, solution& best, solution& huge) const {
    measure(b, best);
    huge.found.error = std::numeric_limits<double>::infinity();
    const auto is_over = [&](const V* x, const V* r, double* terms) {
      const verdict now = judge_.look(b, r, terms, judge_.nothing);
      const bool is_better = judge_.is_better(now, best.found),
                 is_found = is_better ? judge_.is_right(now) : now.error <= judge_.limits.well_solved();
      if (is_better || is_found) {
        solution& taken = is_better ? best : huge;
        taken.found = now;
        std::copy_n(x, n_, taken.x.data());
        std::copy_n(r, n_, taken.r.data());
        std::copy_n(terms, n_, taken.terms.data());
      }
      return is_found;
    };
    int64_t steps = 0;
    for (int in_vain = std::isfinite(best.found.error) ? 0 : 1;
         !judge_.is_right(best.found) && in_vain < 2;) {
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

  // By the second rule.
  bool leads_back(const V* b, const V* loads, double part, const solution& given) {
    const auto is_known = [&] { return loads && hides_little(given.found); };
    const workspace<V> zeros = needed<V>(n_, V(0));
    solution best(n_), huge(n_);
    const auto terms_of_change = [&](const V* near) {
      even_->solve(near, best.x.data());
      search(near, best, huge);
      solution& other = judge_.is_right(best.found) || !judge_.is_right(huge.found) ? best : huge;
      core::axpy(n_, V(-1), given.x.data(), 1, other.x.data(), 1);
      even_->subtract(zeros.data(), other.x.data(), other.r.data(), other.terms.data());
      return other.terms.data();
    };
    return judge_.leads_back(b, loads, part, given.r.data(), given.terms.data(), given.found.extent, is_known,
                             terms_of_change);
  }

  // Whether what rounding hides of a b is just small, as some elements are wherever a load is spread over thousands of rows.
  bool hides_little(const verdict& found) { return !found.hides_all && is_firm(); }

  // Whether every part of the system is held: a load that strikes all rows has an x, by both rules.
  bool is_firm() {
    if (system_.is_firm) return *system_.is_firm;
    if (!even_) even_.emplace(system_);
    const workspace<V> even_load = needed<V>(n_);
    uint32_t random = 1;
    for (V& element : even_load) {  // None is small, and free parts hardly ever balance them.
      const double part = next_random(random);
      element = part + std::copysign(1, part);
    }
    const workspace<V> load = even_->in_given_rows(even_load.data());
    solution held(n_);
    system_.solve(1, load.data(), held.x.data());
    refine_columns(1, 0, load.data(), held.x.data(), &held.found);
    system_.is_firm = judge_.is_right(held.found) && !held.found.hides_b;
    if (!*system_.is_firm) {
      measure(even_load.data(), held);
      // Every row must count, and its terms are 1 or more. This x speaks for those of other loads, so it may change less.
      const bool counts_all_rows = judge_.nothing * held.found.extent < 1;
      system_.is_firm = judge_.is_right(held.found) && counts_all_rows &&
                        leads_back(even_load.data(), nullptr, judge_.first_digit / 3, held);
    }
    return *system_.is_firm;
  }

  const factored_system<V>& system_;
  const int64_t n_;
  const solution_judge<V> judge_;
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
//   is_firm                           stays with the factor
template <class T, class Int, class Residual, class Correction>
int refine(int64_t n, const solve_request<T>& request, Int* control, const Residual& residual,
           const Correction& correction, firmness& is_firm, solution_figures& figures) {
  using V = in_double<T>;
  constexpr bool is_single = !std::is_same_v<T, V>;
  const factored_system<V> system{n, is_firm[transposes(matrix_operation(request.op))], residual,
                                  [&](int64_t columns, const V* r, V* d) {
                                    if constexpr (is_single)
                                      correct_in_single<T>(n, columns, r, d, correction);
                                    else
                                      correction(columns, r, d);
                                  }};
  constexpr solution_limits limits = is_single ? in_single_precision : in_double_precision;
  refinement<V> of_solutions(system, limits);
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
      steps = std::max(steps, of_solutions.run(columns, asked, b.data(), x.data(), figures));
      std::ranges::transform(x, found, [](V value) { return static_cast<T>(value); });
      // An unknown may lie beyond the range of T.
      if (!std::all_of(found, found + values, [](T value) { return std::isfinite(magnitude(value)); }))
        figures.backward_error = 1;
    } else {
      steps = std::max(steps, of_solutions.run(columns, asked, given, found, figures));
    }
  }
  control[control::refinement_steps] = static_cast<Int>(before + steps);
  return figures.backward_error <= limits.right && figures.is_determined ? OZR_TEMBRIX_SUCCESS
                                                                         : OZR_TEMBRIX_NOT_ACCURATE;
}

}  // namespace ozr::tembrix::door
