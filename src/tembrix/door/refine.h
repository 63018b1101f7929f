// Mends the solutions of the front doors until they are right, as measure.h has it, or until nothing helps: by
// refinement, and where that doesn't do, by a search.
//
// The factor, which belongs to some M near op(A), also finds v and the loose part of x. A step of refinement of
// op(A) y = 0 leaves (1 - M^-1 op(A)) y: all that op(A) takes to nothing, and little of the rest. A few such steps make
// the loose part of x from x, and v from random numbers, with the adjoint of op(A). Where next to nothing is left of
// v, op(A) is regular, and the first rule is enough.
#pragma once

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdint>
#include <functional>
#include <optional>
#include <type_traits>
#include <utility>

#include "src/tembrix/door/call_report.h"
#include "src/tembrix/door/in_core_road.h"
#include "src/tembrix/door/matrix_copy.h"
#include "src/tembrix/door/measure.h"
#include "src/tembrix/door/search.h"

namespace ozr::tembrix::door {

template <class V>
class refinement {
 public:
  refinement(const factored_matrix<V>& matrix, int64_t op, const solution_limits& limits,
             std::optional<null_vector<V>>& known)
      : matrix_(matrix), op_(op), n_(matrix.order), limits_(limits), known_(known) {}

  // Makes so many steps of refinement, then what else the columns need, and adds what there is to tell. Answers
  // the most steps that a column took.
  int64_t run(int64_t columns, int64_t asked_steps, const V* b, V* x, solution_figures& figures) const {
    const workspace<verdict> found = needed<verdict>(columns);
    const int64_t refined = refine_columns(columns, asked_steps, b, x, found.data());
    int64_t further = 0;
    for (int64_t j = 0; j < columns; ++j, b += n_, x += n_) {
      int64_t steps = 0;
      if (!limits_.is_right(found[j])) steps = solve_balanced_part(b, x, found[j]);
      if (!limits_.is_right(found[j])) steps += search(b, x, found[j]);
      further = std::max(further, steps);
      if (limits_.is_right(found[j]) && found[j].hides_b && hides_b(b, x)) figures.hides_b = true;
      figures.backward_error = std::max(figures.backward_error, found[j].error);
    }
    return refined + further;
  }

 private:
  // Makes the asked steps, and goes on while the error of some column halves. Each column keeps its best. Answers
  // the steps.
  int64_t refine_columns(int64_t columns, int64_t asked_steps, const V* b, V* x, verdict* found) const {
    const workspace<V> r = needed<V>(n_ * columns);
    const workspace<double> terms = needed<double>(n_ * columns);
    matrix_.subtract(op_, columns, b, x, r.data(), terms.data());
    const auto judge_all = [&] {
      for_each_column(columns, n_, [&](int64_t j) {
        found[j] = judge(b + j * n_, x + j * n_, &r[j * n_], &terms[j * n_]);
      });
    };
    judge_all();
    const auto is_in_doubt = [&](const verdict& x) { return limits_.is_right(x) && x.hides_b; };
    if (!known_ && std::any_of(found, found + columns, is_in_doubt)) known_ = find_null_vector(), judge_all();

    // The columns that need it, one behind the other.
    const workspace<int64_t> open = needed<int64_t>(columns);
    int64_t count = 0, steps = 0;
    for (int64_t j = 0; j < columns; ++j)
      if (asked_steps > 0 || found[j].error > limits_.well_solved() || found[j].hides_b) open[count++] = j;
    if (count == 0) return 0;
    const workspace<V> given = needed<V>(n_ * count), trial = needed<V>(n_ * count),
                       d = needed<V>(n_ * count);
    for (int64_t k = 0; k < count; ++k) {
      std::copy_n(b + open[k] * n_, n_, &given[k * n_]);
      std::copy_n(x + open[k] * n_, n_, &trial[k * n_]);
      if (open[k] > k) std::copy_n(&r[open[k] * n_], n_, &r[k * n_]);
    }
    for (std::atomic<bool> halves = true; halves || steps < asked_steps; ++steps) {
      matrix_.solve(op_, count, r.data(), d.data());
      std::ranges::transform(trial, d, trial.data(), std::plus());
      matrix_.subtract(op_, count, given.data(), trial.data(), r.data(), terms.data());
      halves = false;
      for_each_column(count, n_, [&](int64_t k) {
        const verdict now = judge(&given[k * n_], &trial[k * n_], &r[k * n_], &terms[k * n_]);
        const bool goes_on = now.error > limits_.well_solved();
        if (goes_on && !(now.error < found[open[k]].error / 2)) return;
        found[open[k]] = now;
        std::copy_n(&trial[k * n_], n_, x + open[k] * n_);
        if (goes_on) halves = true;
      });
    }
    return steps;
  }

  // Where a null vector is known, it clears most columns without another product with A.
  verdict judge(const V* b, const V* x, const V* r, const double* terms) const {
    verdict found = look(n_, b, x, r, terms, limits_);
    if (found.hides_b && known_)
      found.hides_b = known_->leaves_much(b, r, terms, limits_) ||
                      known_->is_made_up(b, r, terms, limits_.lost_by_sums(), limits_);
    return found;
  }

  // Where b balances but for rounding, any x leaves that much of it. The factor leaves it in a single row, where it
  // may be more than rounding. So this solves for what is left of b when each row has given its part. Answers the
  // steps.
  int64_t solve_balanced_part(const V* given, V* best, verdict& found) const {
    const null_vector<V>& null = known_null_vector();
    if (null.v.size() == 0) return 0;
    const workspace<V> b = needed<V>(n_), x = needed<V>(n_), r = needed<V>(n_);
    const workspace<double> terms = needed<double>(n_);
    std::copy_n(given, n_, b.data());
    std::copy_n(best, n_, x.data());
    matrix_.subtract(op_, 1, given, best, r.data(), terms.data());
    null.balance(b.data(), terms.data());
    verdict now;
    const int64_t steps = refine_columns(1, 0, b.data(), x.data(), &now);
    matrix_.subtract(op_, 1, given, x.data(), r.data(), terms.data());
    now = look(n_, given, x.data(), r.data(), terms.data(), limits_);
    if (limits_.is_right(now) && !hides_b(given, x.data())) {
      found = {now.error, false};
      std::ranges::copy(x, best);
    }
    return steps;
  }

  // Mends an x that isn't right by the first rule, in rows of size 1: from there on as long as that halves the
  // error, then from 0, as a useless factor may have led far away. Answers the steps.
  int64_t search(const V* given_b, V* best, verdict& found) const {
    const even_system<V> even(matrix_, op_);
    const workspace<V> b = even.in_even_rows(given_b), x = needed<V>(n_), r = needed<V>(n_);
    const workspace<double> best_terms = needed<double>(n_), weights = needed<double>(n_);
    even.subtract(b.data(), best, r.data(), best_terms.data());
    found = look(n_, b.data(), best, r.data(), best_terms.data(), limits_);
    found.hides_b = true;  // A small load may be hidden in rows without any, where look() asks less.
    double left = largest_of(n_, r.data());
    bool has_none = false;  // Then another start would be in vain.
    const auto is_over = [&](const V* now_r, const double* terms) {
      const verdict now = look(n_, b.data(), x.data(), now_r, terms, limits_);
      const double now_left = largest_of(n_, now_r);
      // What is left must halve, too, unless it is rounding: a huge x has a small error, but is no use to callers who
      // go on with it.
      const double rounding = limits_.well_solved() * largest_of(n_, best_terms.data());
      const bool halves = now.error < found.error / 2 && !(now_left > std::max(left / 2, rounding));
      if (!halves && now.error > limits_.well_solved()) return false;
      const bool is_right = limits_.is_right(now) && !hides_b(given_b, x.data());
      if (!halves && !is_right) return has_none = true;  // The best stays.
      found = {now.error, !is_right}, left = now_left;
      std::ranges::copy(x, best);
      std::copy_n(terms, n_, best_terms.data());
      return is_right;
    };
    int64_t steps = 0;
    for (bool from_zero = !std::isfinite(found.error); !limits_.is_right(found);) {
      const double before = found.error;
      if (from_zero) {
        std::ranges::fill(x, V(0));
        std::ranges::fill(weights, 1);
      } else {
        std::copy_n(best, n_, x.data());
        std::ranges::copy(best_terms, weights.data());
      }
      steps += krylov_search<V>(even, weights).run(b.data(), x.data(), is_over);
      const bool helped = found.error < before / 2;
      if (has_none || (from_zero && !helped)) break;
      from_zero = !helped;
    }
    return steps;
  }

  // Asks the second rule.
  bool hides_b(const V* b, const V* x) const {
    const null_vector<V>& null = known_null_vector();
    const workspace<V> r = needed<V>(n_);
    const workspace<double> terms = needed<double>(n_);
    matrix_.subtract(op_, 1, b, x, r.data(), terms.data());
    if (null.leaves_much(b, r.data(), terms.data(), limits_)) return true;
    if (!null.is_made_up(b, r.data(), terms.data(), limits_.lost_by_sums(), limits_)) return false;

    // Perhaps only terms of the held part are so large. By the first rule, x may leave 1000 epsilons of its terms, and
    // refinement takes some of the loose part, too, as it did of v.
    constexpr double margin = 1e5;
    const workspace<V> zeros = needed<V>(n_, V(0)), loose = needed<V>(n_);
    std::copy_n(x, n_, loose.data());
    for (int step = 0; step < usual_steps; ++step) take_held_part(op_, loose.data());
    matrix_.subtract(op_, 1, zeros.data(), loose.data(), r.data(), terms.data());
    const double rounding = margin * limits_.epsilon / std::min(null.largest, 1.);
    return null.is_made_up(b, zeros.data(), terms.data(), rounding, limits_);
  }

  const null_vector<V>& known_null_vector() const {
    if (!known_) known_ = find_null_vector();
    return *known_;
  }

  // Finds a v that has a share in every part of the system that nothing holds.
  null_vector<V> find_null_vector() const {
    const even_system<V> even(matrix_, op_);
    const workspace<double>& sizes = even.sizes();
    null_vector<V> found{needed<V>(n_), needed<double>(n_)};
    auto& [v, units, largest] = found;
    uint32_t random = 1;
    for (int64_t i = 0; i < n_; ++i) {
      random = random * 1664525 + 1013904223;
      const double part = random * 0x1p-31 - 1;
      v[i] = (part + std::copysign(1, part)) / sizes[i];  // None is small.
    }
    for (int step = 1;; ++step) {
      take_held_part(op_ == 0 ? 1 : 0, v.data());
      const double before = std::exchange(largest, 0);  // It stays 0 where v is no number.
      for (int64_t i = 0; i < n_; ++i) largest = std::max(largest, magnitude(v[i]) * sizes[i]);
      // Coupled fields may begin far out of proportion, so steps go on as long as each takes nearly all.
      const bool shrinks = largest < before / 300;
      if (step >= usual_steps && !shrinks) break;
      if (largest > 0 && largest < limits_.hidden) return {};  // All is held.
    }
    for (int64_t i = 0; i < n_; ++i) units[i] = largest / sizes[i];
    // The adjoint of the transposed is the conjugate of A.
    if (op_ == 2) std::ranges::transform(v, v.data(), conjugate<V>);
    return found;
  }

  // Takes from x what op(A) x feels, by a step of refinement of op(A) x = 0.
  void take_held_part(int64_t op, V* x) const {
    const workspace<V> zeros = needed<V>(n_, V(0)), r = needed<V>(n_), d = needed<V>(n_);
    const workspace<double> terms = needed<double>(n_);
    matrix_.subtract(op, 1, zeros.data(), x, r.data(), terms.data());
    matrix_.solve(op, 1, r.data(), d.data());
    std::transform(x, x + n_, d.data(), x, std::plus());
  }

  static constexpr int usual_steps = 3;  // of refinement, until only the loose part is left
  const factored_matrix<V>& matrix_;
  const int64_t op_, n_;
  const solution_limits& limits_;
  std::optional<null_vector<V>>& known_;  // stays with the factor
};

// The error word for what can't be measured.
constexpr int unmeasured(int64_t replaced_pivots) {
  return replaced_pivots == 0 ? OZR_TEMBRIX_SUCCESS : OZR_TEMBRIX_NOT_ACCURATE;
}

// correction(op, columns, r, d) in double precision, by a factor in single. Its range is narrow, so the largest
// element becomes about 1.
template <class T, class Correction>
void correct_in_single(int64_t n, int64_t op, int64_t columns, const in_double<T>* r, in_double<T>* d,
                       const Correction& correction) {
  const workspace<T> narrow_r = needed<T>(n * columns), narrow_d = needed<T>(n * columns);
  const workspace<double> unit = needed<double>(columns);
  for (int64_t j = 0; j < columns; ++j) {
    const double largest = largest_of(n, r + j * n);
    unit[j] = std::isnormal(largest) ? std::exp2(std::ilogb(largest)) : 1;
    for (int64_t i = j * n; i < (j + 1) * n; ++i) narrow_r[i] = static_cast<T>(r[i] / unit[j]);
  }
  correction(op, columns, narrow_r.data(), narrow_d.data());
  for (int64_t j = 0; j < columns; ++j)
    for (int64_t i = j * n; i < (j + 1) * n; ++i) d[i] = in_double<T>(narrow_d[i]) * unit[j];
}

// Makes the steps that the caller asked for, then those that the judge asks for, and counts them in the control array.
// Answers the error word.
//   residual(op, columns, b, x, r, terms)   r = b - op(A) x in double precision, and its terms
//   correction(op, columns, r, d)           d = op(A)^-1 r in the factor's precision, as well as it can
template <class T, class Int, class Residual, class Correction>
int refine(int64_t n, const solve_request<T>& request, Int* control, const Residual& residual,
           const Correction& correction, null_vectors<T>& known, solution_figures& figures) {
  using V = in_double<T>;
  constexpr bool is_single = !std::is_same_v<T, V>;
  const factored_matrix<V> matrix{n, residual, [&](int64_t op, int64_t columns, const V* r, V* d) {
                                    if constexpr (is_single)
                                      correct_in_single<T>(n, op, columns, r, d, correction);
                                    else
                                      correction(op, columns, r, d);
                                  }};
  static constexpr solution_limits limits = is_single ? in_single_precision : in_double_precision;
  refinement<V> of_solutions(matrix, request.op, limits, known[request.op]);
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
  return figures.backward_error <= limits.right && !figures.hides_b ? OZR_TEMBRIX_SUCCESS
                                                                    : OZR_TEMBRIX_NOT_ACCURATE;
}

}  // namespace ozr::tembrix::door
