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
#include <array>
#include <atomic>
#include <cmath>
#include <cstdint>
#include <functional>
#include <limits>
#include <type_traits>
#include <utility>

#include "common/magnitude.h"
#include "src/tembrix/door/in_core_road.h"
#include "src/tembrix/door/krylov.h"
#include "src/tembrix/door/matrix_copy.h"

namespace ozr::tembrix::door {

// What may be asked of numbers in the caller's precision.
struct tolerance {
  double epsilon;
  double lost;  // b is lost in a row where rounding may reach such a part of its largest element.

  constexpr double accurate_enough() const { return 1000 * epsilon; }
  // Refinement goes on to here as long as it helps.
  constexpr double well_solved() const { return 100 * epsilon; }
};
template <class T>
inline constexpr tolerance tolerance_of = sizeof(real_of<T>) == sizeof(double) ? tolerance{0x1p-52, 1e-6}
                                                                               : tolerance{0x1p-23, 1e-2};

// Judges columns of x, and mends them by the factor. All vectors are in double precision, whatever the factor has.
//   residual(count, b, x, r, terms)   r = b - op(A) x for so many columns, and the sums of its terms' magnitudes
//   solve(count, r, d)                d = op(A)^-1 r, as well as the factor can
template <class V, class Residual, class Solve>
class solution_judge {
 public:
  solution_judge(int64_t n, int64_t replaced_pivots, const tolerance& allowed, const Residual& residual,
                 const Solve& solve)
      : n_(n), replaced_pivots_(replaced_pivots), allowed_(allowed), residual_(residual), solve_(solve) {}

  // Makes so many steps of refinement, then what else the columns need, and counts the steps. Answers the largest error
  // that remains; 1 for a column that fails by the second rule.
  double judge(int64_t columns, int64_t asked_steps, const V* b, V* x, int64_t& steps) const {
    // With more of them the factor is too far from A to tell where other right sides lead.
    constexpr int64_t most_replaced_pivots = 50;
    const workspace<verdict> found = needed<verdict>(columns);
    steps += mend(columns, asked_steps, b, x, found.data());
    double largest = 0;
    for (int64_t j = 0; j < columns; ++j) {
      const bool is_right =
          passes(found[j]) && (!found[j].is_lost || (replaced_pivots_ <= most_replaced_pivots &&
                                                     leads_back(b + j * n_, x + j * n_)));
      largest = std::max({largest, found[j].error, is_right ? 0. : 1.});
    }
    return largest;
  }

 private:
  struct verdict {
    double error;  // the largest |r(i)| / terms(i)
    bool is_lost;  // b, in some row
    bool is_open;  // whether a step of refinement may make a row better
  };
  static constexpr double greatest = std::numeric_limits<double>::max();

  // By the first rule. What hides b must be no more than rounding.
  bool passes(const verdict& found) const {
    return found.error <= (found.is_lost ? allowed_.well_solved() : allowed_.accurate_enough());
  }

  verdict look(const V* b, const V* r, const double* terms) const {
    // Rows with hardly any terms beside the others may be all rounding, as where a load doesn't reach. Others are small by
    // their units, and worth a step.
    constexpr double nothing = 1e-12, smallest = std::numeric_limits<double>::min();
    const double largest = std::min(largest_of([&](int64_t i) { return terms[i]; }), greatest);
    double error = largest_part(r, terms, smallest);
    const bool is_open = error > allowed_.well_solved() && std::isfinite(error);
    if (is_open) error = largest_part(r, terms, std::max(nothing * largest, smallest));
    const double visible = least_visible(b);
    const bool is_lost = (error + allowed_.epsilon) * largest > visible &&
                         largest_of([&](int64_t i) { return rounding(r[i], terms[i]); }) > visible;
    return {error, is_lost, is_open};
  }
  double least_visible(const V* b) const {
    return allowed_.lost * largest_of([&](int64_t i) { return magnitude(b[i]); });
  }
  // What is left of a row, and what rounding x may add.
  double rounding(V rest, double terms) const {
    return magnitude(rest) + allowed_.epsilon * std::min(terms, greatest);
  }

  // The largest |r(i)| / terms(i), terms being at least `least`; infinite when some r(i) is no number. Few rows have a
  // larger one than all before them, so most runs need no division.
  double largest_part(const V* r, const double* terms, double least) const {
    constexpr int64_t run = 64;
    double most = 0;
    const auto exceeds = [&](int64_t i) {
      return !(magnitude(r[i]) <= most * std::clamp(terms[i], least, greatest));
    };
    for (int64_t begin = 0; begin < n_; begin += run) {
      const int64_t end = std::min(begin + run, n_);
      int64_t larger = 0;
      for (int64_t i = begin; i < end; ++i) larger += exceeds(i);
      for (int64_t i = begin; larger > 0 && i < end; ++i) {
        if (!exceeds(i)) continue;
        const double part = magnitude(r[i]) / std::clamp(terms[i], least, greatest);
        most = part <= greatest ? part : std::numeric_limits<double>::infinity();
      }
    }
    return most;
  }

  // In lanes, or each comparison would wait for the one before it.
  template <class Size>
  double largest_of(const Size& size) const {
    constexpr int lanes = 8;
    std::array<double, lanes> largest{};
    int64_t i = 0;
    for (; i + lanes <= n_; i += lanes)
      for (int k = 0; k < lanes; ++k) largest[k] = std::max(largest[k], size(i + k));
    for (; i < n_; ++i) largest[0] = std::max(largest[0], size(i));
    return std::ranges::max(largest);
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
      solve_(count, r.data(), d.data());
      std::ranges::transform(trial, d, trial.data(), std::plus());
      residual_(count, given.data(), trial.data(), r.data(), terms.data());
      halves = false;
      for_each_column(count, n_, [&](int64_t k) {
        const verdict now = look(&given[k * n_], &r[k * n_], &terms[k * n_]);
        verdict& best = found[open[k]];
        if (now.error > allowed_.well_solved() && now.error < best.error / 2) halves = true;
        if (steps >= asked_steps && !(now.error < best.error) && now.error > allowed_.well_solved()) return;
        best = now;
        std::copy_n(&trial[k * n_], n_, x + open[k] * n_);
      });
    }
    for (int64_t j = 0; j < columns; ++j)
      if (!passes(found[j])) found[j] = search(b + j * n_, x + j * n_, found[j], steps);
    return steps;
  }

  // A Krylov method for what replaced pivots have spoiled, each of which takes a step or two. It begins at x, and then at
  // 0, as a useless factor may have left an x so large that it hides every error.
  verdict search(const V* b, V* x, verdict best, int64_t& steps) const {
    // Reactor models come to a halt for some 25 steps before they go on.
    constexpr int64_t patience = 30, most_steps = 200, most_bytes = int64_t{1} << 28;
    const int64_t room = std::clamp(most_bytes / (2 * n_ * int64_t{sizeof(V)}), patience, most_steps);
    const double given = largest_of([&](int64_t i) { return magnitude(b[i]); });
    const workspace<V> trial = needed<V>(n_), r = needed<V>(n_);
    const workspace<double> terms = needed<double>(n_);
    for (const bool from_x : {true, false}) {
      if (passes(best) || (from_x && !std::isfinite(best.error))) continue;
      if (from_x) {
        std::copy_n(x, n_, trial.data());
        residual_(1, b, x, r.data(), terms.data());
      } else {  // where all unknowns count alike
        std::ranges::fill(trial, V(1));
        residual_(1, b, trial.data(), r.data(), terms.data());
        std::ranges::fill(trial, V(0));
        std::copy_n(b, n_, r.data());
      }
      double before;
      int64_t left = room;
      // Rounding spoils the directions, so it begins anew while that halves the error.
      do {
        krylov_space<V> space(n_, terms.data());
        before = best.error;
        double shortest = space.length(r.data());
        for (int64_t in_vain = 0; in_vain < patience && left > 0; ++in_vain, --left) {
          if (best.error <= allowed_.well_solved() ||
              !space.correct(trial.data(), r.data(), residual_, solve_))
            break;
          ++steps;
          residual_(1, b, trial.data(), r.data(), terms.data());
          const double length = space.length(r.data());
          const verdict now = look(b, r.data(), terms.data());
          if (length < shortest / 2 || now.error < best.error / 2) shortest = length, in_vain = 0;
          if (now.error < best.error) {
            best = now;
            std::ranges::copy(trial, x);
          }
          // Beside such an x all of b is rounding, so there is nothing to find.
          if (0x1p-52 * largest_of([&](int64_t i) { return terms[i]; }) > given) break;
        }
      } while (best.error < before / 2 && best.error > allowed_.well_solved() && left > 0);
    }
    return best;
  }

  // Whether right sides that differ from A x by rounding lead to the same x: in the rows where b is lost, its terms keep
  // their first digit.
  bool leads_back(const V* b, const V* x) const {
    constexpr int64_t tries = 4;  // An x that is all rounding passes one in some ten.
    constexpr double first_digit = 0.1;
    const workspace<V> r = needed<V>(n_), near = needed<V>(tries * n_), change = needed<V>(tries * n_),
                       zeros = needed<V>(tries * n_, V(0));
    const workspace<double> terms = needed<double>(n_), terms_of_change = needed<double>(tries * n_);
    residual_(1, b, x, r.data(), terms.data());
    uint32_t random = 1;
    for (int64_t k = 0; k < tries * n_; ++k) {
      const int64_t i = k % n_;
      random = random * 1664525 + 1013904223;
      near[k] = b[i] - r[i] + (random * 0x1p-31 - 1) * rounding(r[i], terms[i]);
    }
    solve_(tries, near.data(), change.data());
    if (replaced_pivots_ > 0) {
      std::array<verdict, tries> found;
      mend(tries, 0, near.data(), change.data(), found.data());
    }
    for (int64_t k = 0; k < tries * n_; ++k) change[k] -= x[k % n_];
    residual_(tries, zeros.data(), change.data(), near.data(), terms_of_change.data());
    const double visible = least_visible(b);
    for (int64_t k = 0; k < tries * n_; ++k) {
      const int64_t i = k % n_;
      if (rounding(r[i], terms[i]) > visible && !(terms_of_change[k] <= first_digit * terms[i])) return false;
    }
    return true;
  }

  const int64_t n_, replaced_pivots_;
  const tolerance& allowed_;
  const Residual& residual_;
  const Solve& solve_;
};

// The error word for what can't be measured.
constexpr int unmeasured(int64_t replaced_pivots) {
  return replaced_pivots == 0 ? OZR_TEMBRIX_SUCCESS : OZR_TEMBRIX_NOT_ACCURATE;
}

// Makes the steps that the caller asked for, then those that the judge asks for, and counts them in the control array.
// `residual` is the judge's, and `correction` his solve in the factor's precision. Answers the error word, and stores
// the backward error.
template <class T, class Int, class Residual, class Correction>
int refine(int64_t n, int64_t replaced_pivots, const solve_request<T>& request, Int* control,
           const Residual& residual, const Correction& correction, double* backward_error) {
  using V = in_double<T>;
  const tolerance& allowed = tolerance_of<T>;
  int64_t steps = control[control::refinement_steps];
  const int64_t asked = std::max<int64_t>(control[control::refinement_limit] - steps, 0);
  const auto judge = [&](const V* b, V* x, const auto& solve) {
    const solution_judge<V, Residual, std::decay_t<decltype(solve)>> of_columns(n, replaced_pivots, allowed,
                                                                                residual, solve);
    *backward_error = of_columns.judge(request.columns, asked, b, x, steps);
  };
  if constexpr (std::is_same_v<T, V>) {
    judge(request.b, request.x, correction);
  } else {
    const int64_t values = n * request.columns;
    const workspace<V> b = needed<V>(values), x = needed<V>(values);
    std::copy_n(request.b, values, b.data());
    std::copy_n(request.x, values, x.data());
    judge(b.data(), x.data(), [&](int64_t columns, const V* r, V* d) {
      const workspace<T> narrow_r = needed<T>(n * columns), narrow_d = needed<T>(n * columns);
      const workspace<double> unit = needed<double>(columns);
      // The factor's range is narrow, too, so the largest element becomes about 1.
      for (int64_t j = 0; j < columns; ++j) {
        double largest = 0;
        for (int64_t i = j * n; i < (j + 1) * n; ++i) largest = std::max(largest, magnitude(r[i]));
        unit[j] = std::isnormal(largest) ? std::exp2(std::ilogb(largest)) : 1;
        for (int64_t i = j * n; i < (j + 1) * n; ++i) narrow_r[i] = static_cast<T>(r[i] / unit[j]);
      }
      correction(columns, narrow_r.data(), narrow_d.data());
      for (int64_t j = 0; j < columns; ++j)
        for (int64_t i = j * n; i < (j + 1) * n; ++i) d[i] = V(narrow_d[i]) * unit[j];
    });
    std::ranges::transform(x, request.x, [](V value) { return static_cast<T>(value); });
  }
  control[control::refinement_steps] = static_cast<Int>(steps);
  return *backward_error <= allowed.accurate_enough() ? OZR_TEMBRIX_SUCCESS : OZR_TEMBRIX_NOT_ACCURATE;
}

}  // namespace ozr::tembrix::door
