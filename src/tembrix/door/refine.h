// Mends the solutions of the front doors until they are right, as measure.h has it, or until nothing helps.
//
// What the second rule asks with is found by the factor, too, which belongs to some M near op(A). A step of refinement of
// op(A) y = 0 leaves (1 - M^-1 op(A)) y: next to nothing of what op(A) holds, and all that it doesn't feel. From random numbers
// such steps lead to the v of the transposed system. And as rounding may make any multiple of what nothing holds, M^-1 of
// op(A) x and its rounding errors differs from x by such a part.
#pragma once

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdint>
#include <functional>
#include <type_traits>
#include <utility>
#include <vector>

#include "src/tembrix/door/call_report.h"
#include "src/tembrix/door/element_errors.h"
#include "src/tembrix/door/in_core_road.h"
#include "src/tembrix/door/matrix_copy.h"
#include "src/tembrix/door/measure.h"
#include "src/tembrix/door/search.h"

namespace ozr::tembrix::door {

template <class V>
class refinement {
 public:
  refinement(const factored_matrix<V>& matrix, int64_t op, const solution_limits& limits,
             std::vector<null_vector<V>>& known)
      : matrix_(matrix), op_(op), n_(matrix.order), limits_(limits), known_(known) {}

  // Makes so many steps of refinement, then what else the columns need, and adds what there is to tell. Answers
  // the most steps that a column took.
  int64_t run(int64_t columns, int64_t asked_steps, const V* b, V* x, solution_figures& figures) const {
    const workspace<verdict> found = needed<verdict>(columns);
    const int64_t refined = refine_columns(columns, asked_steps, b, x, found.data());
    int64_t further = 0;
    for (int64_t j = 0; j < columns; ++j, b += n_, x += n_) {
      int64_t steps = 0;
      if (!limits_.is_right(found[j])) steps = search(b, x, found[j]);
      bool refused = limits_.is_right(found[j]) && found[j].hides_b && hides_b(b, x, found[j]);
      if (refused && found[j].is_rough) {
        steps += refine_columns(1, 2, b, x, &found[j]);
        refused = limits_.is_right(found[j]) && hides_b(b, x, found[j]);
      }
      figures.hides_b |= refused;
      figures.backward_error = std::max(figures.backward_error, found[j].error);
      further = std::max(further, steps);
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
    if (known_.empty() && std::any_of(found, found + columns, is_in_doubt))
      known_.push_back(find_null_vector()), judge_all();

    const auto goes_on = [&](const verdict& x) { return x.is_rough || x.error > limits_.well_solved(); };
    // The columns that need it, one behind the other.
    const workspace<int64_t> open = needed<int64_t>(columns);
    int64_t count = 0, steps = 0;
    for (int64_t j = 0; j < columns; ++j)
      if (asked_steps > 0 || goes_on(found[j])) open[count++] = j;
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
        if (goes_on(now) && !(now.error < found[open[k]].error / 2)) return;
        found[open[k]] = now;
        std::copy_n(&trial[k * n_], n_, x + open[k] * n_);
        if (goes_on(now)) halves = true;
      });
    }
    return steps;
  }

  // Where a null vector is known, it clears most columns without another product with A.
  verdict judge(const V* b, const V* x, const V* r, const double* terms) const {
    verdict found = look(n_, b, x, r, terms, limits_);
    if (found.hides_b && !known_.empty()) {
      const balance along = known_.front().weigh(b, r, terms, limits_);
      found.hides_b = along.is_in_doubt();
      found.is_rough = along.is_rough();
    }
    return found;
  }

  // Mends an x that isn't right by the first rule. Where spreading doesn't help, searches in rows of size 1: from there on as
  // long as that halves the error, then from 0, as a useless factor may have led far away. Answers the steps.
  int64_t search(const V* given_b, V* best, verdict& found) const {
    int64_t steps = spread_surplus(given_b, best, found);
    if (limits_.is_right(found)) return steps;
    const even_system<V> even(matrix_, op_, limits_);
    const workspace<V> b = even.in_even_rows(given_b), x = needed<V>(n_), r = needed<V>(n_);
    const workspace<double> best_terms = needed<double>(n_), weights = needed<double>(n_);
    even.subtract(b.data(), best, r.data(), best_terms.data());
    found = look(n_, b.data(), best, r.data(), best_terms.data(), limits_);
    double left = largest_of(n_, r.data());
    const auto is_over = [&](const V* now_r, const double* terms) {
      verdict now = look(n_, b.data(), x.data(), now_r, terms, limits_);
      const double now_left = largest_of(n_, now_r);
      // What is left must halve, too, unless it is rounding: a huge x has a small error, but is no use to callers who
      // go on with it.
      const double rounding = limits_.well_solved() * largest_of(n_, best_terms.data());
      const bool is_of_use = !(now_left > std::max(left / 2, rounding)),
                 is_better = is_of_use && now.error < found.error / 2;
      if (!is_better && now.error > (is_of_use ? limits_.right : limits_.well_solved())) return false;
      if (!is_better && hides_b(given_b, x.data(), now)) return true;  // The best stays.
      found = now, left = now_left;
      std::ranges::copy(x, best);
      std::copy_n(terms, n_, best_terms.data());
      return limits_.is_right(now);
    };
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
      if (from_zero && !helped) break;
      from_zero = !helped;
    }
    found.hides_b = true;  // A small load may be hidden in rows without any, where look() asks less.
    return steps;
  }

  // Where b balances but for rounding, any x leaves that much of it. The factor leaves it in a single row, where it may be more
  // than rounding, so this spreads it over all rows. Answers the steps, and keeps an x that is right.
  int64_t spread_surplus(const V* b, V* best, verdict& found) const {
    const workspace<V> x = needed<V>(n_), r = needed<V>(n_), d = needed<V>(n_);
    const workspace<double> terms = needed<double>(n_);
    std::copy_n(best, n_, x.data());
    matrix_.subtract(op_, 1, b, x.data(), r.data(), terms.data());
    double error = found.error;
    for (int64_t steps = 1;; ++steps) {
      null_vector_at(0).take_surplus(r.data(), terms.data());
      matrix_.solve(op_, 1, r.data(), d.data());
      std::ranges::transform(x, d, x.data(), std::plus());
      matrix_.subtract(op_, 1, b, x.data(), r.data(), terms.data());
      null_vector_at(0).raise(terms.data(), limits_);
      verdict now = look(n_, b, x.data(), r.data(), terms.data(), limits_);
      const bool is_right = limits_.is_right(now);
      if (is_right && !hides_b(b, x.data(), now)) {
        found = {now.error, false};
        std::ranges::copy(x, best);
      }
      if (is_right || !(now.error < error / 2)) return steps;
      error = now.error;
    }
  }

  // Asks the second rule, and whether x is rough.
  bool hides_b(const V* b, const V* x, verdict& found) const {
    found.is_rough = false;
    const workspace<V> r = needed<V>(n_), held = needed<V>(n_);
    const workspace<double> terms = needed<double>(n_);
    const V* steady = x;  // without its loose part, once that is known
    const auto weigh_along = [&](const null_vector<V>& asked, const V* x) {
      balance along = asked.weigh(b, r.data(), terms.data(), limits_);
      // Where errors in v may make all of v' b, it takes a closer look at them.
      const double most_inexact = along.inexact / limits_.epsilon * asked.felt;
      if (along.is_felt() && along.load <= most_inexact)
        along.inexact = std::clamp(likely_rounding(asked.v.data(), steady), along.inexact, most_inexact);
      if (along.left <= along.load / 2)
        along.rounding = std::clamp(likely_rounding(asked.v.data(), x), along.least, along.rounding);
      return along;
    };
    const auto weigh = [&](const V* x, size_t count) {
      balance sum{};
      for (size_t i = 0; i < count; ++i) sum += weigh_along(null_vector_at(i), x);
      return sum;
    };
    matrix_.subtract(op_, 1, b, x, r.data(), terms.data());
    const balance first = weigh_along(null_vector_at(0), x);
    if (first.leaves_half) {
      found.is_rough = first.is_rough();
      if (limits_.is_double() || !first.is_felt() || !first.is_explained()) return true;
    }
    if (!first.is_in_doubt()) return false;
    // Huge terms elsewhere may have hidden from the first rule what x leaves along v.
    if (!take_loose_part(x, held.data())) {
      // One v mostly clears x of this, and the others take long to find.
      const auto is_borne_by_rounding = [&] {
        return weigh(x, 1).is_borne_by_rounding(limits_) &&
               weigh(x, asked_together).is_borne_by_rounding(limits_);
      };
      return (first.left > first.load / 2 ? !first.leaves_nothing() : is_borne_by_rounding()) ||
             (first.hidden > limits_.right && weigh(x, asked_together).leaves_load(1)) ||
             (first.hides_much() && is_lost(x));
    }
    steady = held.data();
    const balance whole = weigh(x, asked_together);
    found.is_rough = whole.is_rough();
    // By chance, b may hardly show along these v, but it does along the one that feels most what is loose in x.
    const null_vector<V> against = null_vector_against(x, held.data());
    const bool is_borne_by_rounding = weigh_along(against, x).is_borne_by_rounding(limits_);
    matrix_.subtract(op_, 1, b, held.data(), r.data(), terms.data());
    const balance rest = weigh(held.data(), asked_together), unmoved = weigh_along(against, held.data());
    // The further b is off balance, the less of it may be hidden. And rounding mustn't bear most of it. A v found in single precision
    // may also feel a soft frame that b bends, but there the held part bears its share.
    const bool hides_too_much = whole.hidden > limits_.lost ||
                                (rest.off_balance() > rest.inexact &&
                                 whole.hidden * rest.off_balance() > 1e-5 * rest.loads(limits_)) ||
                                (is_borne_by_rounding && unmoved.left > 0.7 * unmoved.load);
    // With 1, as above, more right answers would be refused.
    return rest.leaves_nothing() && !rest.leaves_load(10) ? hides_too_much : !whole.is_explained();
  }

  // What rounding makes of v' op(A) x.
  double likely_rounding(const V* v, const V* x) const {
    const workspace<V> sums = needed<V>(sums_of_errors, V(0));
    matrix_.add_errors(op_, v, x, sums.data());
    return limits_.epsilon * core::nrm2(sums.size(), sums.data(), 1);
  }

  const null_vector<V>& null_vector_at(size_t which) const {
    while (known_.size() <= which) known_.push_back(find_null_vector());
    return known_[which];
  }

  // Finds a v that has a share in every part of the system that nothing holds: refinement of v' op(A) = 0 takes the others.
  null_vector<V> find_null_vector() const {
    null_vector<V> found{needed<V>(n_), needed<double>(n_), needed<double>(n_)};
    auto& [v, scale, reach, error] = found;
    if (known_.empty())
      even_out(scale);
    else
      std::ranges::copy(known_.front().scale, scale.data());
    uint32_t random = 1;
    for (V& share : v) {
      for (size_t i = 0; i < known_.size(); ++i) next_random(random);  // Each v has numbers of its own.
      const double part = next_random(random);
      share = (part + std::copysign(1, part)) / 1024;  // None is small, nor makes terms beyond the range.
    }
    const even_system<V> transposed(matrix_, adjoint(), limits_);
    const workspace<V> zeros = needed<V>(n_, V(0)), r = needed<V>(n_);
    const workspace<double> terms = needed<double>(n_);
    // Makes so many steps, fewer if v' op(A) leaves only rounding.
    const auto go_on = [&](int most_steps) {
      int steps = 0;
      krylov_search<V>(transposed, terms).run(zeros.data(), v.data(), [&](const V* left, const double* sums) {
        if (steps == 0) std::copy_n(sums, n_, terms.data());  // the search weighs rows by what v starts with
        error = look(n_, zeros.data(), v.data(), left, sums, limits_).error;
        return steps == most_steps || (steps++ > 0 && error <= limits_.epsilon);
      });
    };
    // A step leaves some epsilons of what is held, but loads there may be as much larger as a penalty, whose root is in the
    // scale.
    const auto [least, most] = std::ranges::minmax(scale);
    const double by_penalties = 2 * std::log(most / least) / -std::log(limits_.well_solved());
    for (int step = 0; step <= std::min(by_penalties, 24.); ++step) go_on(1);
    // Four steps, added up so that they leave least, also take the long waves that a factor in single precision hardly feels. But
    // they take the v of a nearly singular system, too. What is left after one more step is mostly that again. The longer a
    // system, the more such waves it may have: there it goes on as long as that helps, while what is left is small, but more than
    // rounding.
    constexpr double most_rounds = 8, rounding = 1e-6, small = 1e-3;
    double rounds = std::min(static_cast<double>(n_) * std::sqrt(limits_.epsilon), most_rounds), before = 0;
    do {
      before = error;
      go_on(4);
      go_on(1);
    } while (--rounds > 0 && error > rounding && error < std::min(small, before / 2));
    // In nets, in closed boxes and for heat, v has one level in each free part. Refinement may leave next to nothing of some, but
    // their directions stay, while held parts keep only rounding. These are a v of free trusses, too, which feels nothing that turns
    // them, so they are added.
    const workspace<V> levels = needed<V>(n_);
    const double unfelt = limits_.unfelt * found.largest_share();
    for (int64_t i = 0; i < n_; ++i)
      levels[i] = magnitude(v[i]) < unfelt * scale[i] ? V(0) : direction_of(v[i]);
    transposed.subtract(zeros.data(), levels.data(), r.data(), terms.data());
    if (look(n_, zeros.data(), levels.data(), r.data(), terms.data(), limits_).error <= limits_.epsilon)
      core::axpy(n_, V(largest_of(n_, v.data())), levels.data(), 1, v.data(), 1);
    matrix_.subtract(adjoint(), 1, zeros.data(), v.data(), r.data(), reach.data());
    // The adjoint of the transposed is the conjugate of A.
    if (op_ == 2) std::ranges::transform(v, v.data(), conjugate<V>);
    return found;
  }

  // Makes the v that feels most what x has beside its held part.
  null_vector<V> null_vector_against(const V* x, const V* held) const {
    const null_vector<V>& known = known_.front();
    null_vector<V> made{needed<V>(n_), needed<double>(n_), {}};
    std::ranges::copy(known.scale, made.scale.data());
    const workspace<V> loose = needed<V>(n_);
    const double unit = unit_for(n_, x);
    for (int64_t i = 0; i < n_; ++i) {
      const V part = known.reach[i] * (known.reach[i] * ((x[i] - held[i]) * unit));
      loose[i] = op_ == 2 ? conjugate(part) : part;
    }
    matrix_.solve(adjoint(), 1, loose.data(), made.v.data());
    if (op_ == 2) std::ranges::transform(made.v, made.v.data(), conjugate<V>);
    return made;
  }

  // Finds what makes the rows of op(A) of size 1 whatever the units of the equations and of the unknowns.
  void even_out(const workspace<double>& rows) const {
    constexpr int rounds = 2;  // Each leaves the square root of what the sizes differ by.
    const workspace<V> zeros = needed<V>(n_, V(0)), of_rows = needed<V>(n_, V(1)),
                       of_columns = needed<V>(n_, V(1)), r = needed<V>(n_);
    const workspace<double> row_sizes = needed<double>(n_), column_sizes = needed<double>(n_);
    const auto divide = [](V unit, double size) {
      const double whole = in_range(size) * magnitude(unit);
      return std::isnormal(whole) ? unit / std::sqrt(whole) : unit;
    };
    for (int round = 0; round < rounds; ++round) {
      matrix_.subtract(op_, 1, zeros.data(), of_columns.data(), r.data(), row_sizes.data());
      matrix_.subtract(adjoint(), 1, zeros.data(), of_rows.data(), r.data(), column_sizes.data());
      std::ranges::transform(of_rows, row_sizes, of_rows.data(), divide);
      std::ranges::transform(of_columns, column_sizes, of_columns.data(), divide);
    }
    std::ranges::transform(of_rows, rows.data(), magnitude<V>);
  }

  // Makes `held` the x without what nothing holds, and answers whether there was any: from op(A) x and rounding errors in its
  // terms the factor makes an x that differs there in the first digit. In uniform meshes all elements are rounded alike, so the
  // errors of the first step, which are small, add up along v. The others are random.
  bool take_loose_part(const V* x, V* held) const {
    constexpr double first_digit = 0.1, alike = 0.15;
    constexpr int most_steps = 8, looks = 3;  // Two may see no change by chance.
    const workspace<V> zeros = needed<V>(n_, V(0)), r = needed<V>(n_);
    const workspace<double> terms = needed<double>(n_);
    const double unit = unit_for(n_, x);
    const auto dot = [&](const V* one, const V* other) {
      V sum{};
      for (int64_t i = 0; i < n_; ++i) {
        const double felt = known_.front().reach[i] * unit;
        sum += conjugate(felt * one[i]) * (felt * other[i]);
      }
      return sum;
    };
    const auto length = [&](const V* vector) { return std::sqrt(magnitude(dot(vector, vector))); };
    std::vector<workspace<V>> loose;  // of length 1, and orthogonal
    const auto leave_held = [&](V* vector) {
      for (const workspace<V>& part : loose)
        core::axpy(n_, -dot(part.data(), vector), part.data(), 1, vector, 1);
    };
    std::copy_n(x, n_, held);
    uint32_t random = 1;
    for (int step = 0, unchanged = 0; step < most_steps && unchanged < looks; ++step) {
      matrix_.subtract(op_, 1, zeros.data(), held, r.data(), terms.data());
      for (int64_t i = 0; i < n_; ++i) {
        const V error =
            step > 0 ? V(limits_.errors * next_random(random)) : alike * direction_of(known_.front().v[i]);
        r[i] = error * limits_.epsilon * in_range(terms[i]) - r[i];
      }
      workspace<V> change = needed<V>(n_);
      matrix_.solve(op_, 1, r.data(), change.data());
      core::axpy(n_, V(-1), held, 1, change.data(), 1);
      leave_held(change.data());
      const double size = length(change.data());
      const bool is_held = size <= first_digit * length(held);
      unchanged = is_held ? unchanged + (step > 0) : 0;
      if (is_held) continue;
      core::scal(n_, 1 / size, change.data(), 1);
      loose.push_back(std::move(change));
      leave_held(held);
    }
    if (loose.empty()) return false;
    // What a factor in single precision finds loose has errors, which took some of the held part along.
    const workspace<V> taken = needed<V>(n_), lost = needed<V>(n_);
    std::transform(held, held + n_, x, taken.data(), std::minus());
    matrix_.subtract(op_, 1, zeros.data(), taken.data(), r.data(), terms.data());
    matrix_.solve(op_, 1, r.data(), lost.data());
    leave_held(lost.data());
    core::axpy(n_, V(1), lost.data(), 1, held, 1);
    return true;
  }

  // Whether the factor makes something else of op(A) x. Where it is useless, v may be so large in one free part that it
  // doesn't feel the others, and take_loose_part() overlooks what x has of them.
  bool is_lost(const V* x) const {
    const workspace<V> zeros = needed<V>(n_, V(0)), r = needed<V>(n_), change = needed<V>(n_);
    const workspace<double> terms = needed<double>(n_);
    const auto size = [&](const V* part) {
      matrix_.subtract(op_, 1, zeros.data(), part, r.data(), terms.data());
      double largest = 0;
      for (int64_t i = 0; i < n_; ++i)
        largest = std::max(largest, known_.front().scale[i] * in_range(terms[i]));
      return largest;
    };
    const double whole = size(x);
    matrix_.solve(op_, 1, r.data(), change.data());
    core::axpy(n_, V(1), x, 1, change.data(), 1);
    return size(change.data()) > whole / 2;
  }

  int64_t adjoint() const { return op_ == 0 ? 1 : 0; }

  static constexpr size_t asked_together = 3;  // null vectors, where one leaves doubt
  const factored_matrix<V>& matrix_;
  const int64_t op_, n_;
  const solution_limits& limits_;
  std::vector<null_vector<V>>& known_;  // stay with the factor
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
//   add_errors(op, v, x, sums)              sums += what errors in the elements of A make of v' op(A) x
//   correction(op, columns, r, d)           d = op(A)^-1 r in the factor's precision, as well as it can
template <class T, class Int, class Residual, class Errors, class Correction>
int refine(int64_t n, const solve_request<T>& request, Int* control, const Residual& residual,
           const Errors& add_errors, const Correction& correction, null_vectors<T>& known,
           solution_figures& figures) {
  using V = in_double<T>;
  constexpr bool is_single = !std::is_same_v<T, V>;
  const factored_matrix<V> matrix{n, residual, add_errors,
                                  [&](int64_t op, int64_t columns, const V* r, V* d) {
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
