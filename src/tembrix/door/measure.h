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
// others get a closer look, in rows of size 1, unless b just has small elements in a system that is held everywhere.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <ranges>

#include "common/core/blas.h"
#include "common/magnitude.h"
#include "common/workspace.h"

namespace ozr::tembrix::door {

// What may be asked of the solutions that a factor of some precision gives. ozr/tembrix.h tells callers these limits.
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

// The next of some random numbers from -1 to 1, the same on every machine.
inline double next_random(uint32_t& state) {
  state = state * 1664525 + 1013904223;
  return state * 0x1p-31 - 1;
}

template <class V>
class solution_judge {
 public:
  solution_judge(int64_t n, const solution_limits& limits) : limits(limits), n_(n) {}

  const solution_limits limits;

  struct verdict {
    double error;    // the largest |r(i)| / terms(i)
    bool hides_b;    // whether rounding may do so in some row
    bool hides_all;  // whether it may hide the largest b, too
    double left;     // the largest |r(i)|, with rounding
    double extent;   // the largest terms(i)
  };

  // Such a part of the largest is nothing: it may be all rounding, as where a load doesn't reach. Rows as they are given can't
  // be compared, so only 0 is nothing there.
  static constexpr double nothing = 1e-12, only_zero = 0;

  // Raises terms that are nothing beside the others.
  verdict look(const V* b, const V* r, double* terms, double negligible) const {
    const double extent = std::min(largest_of(terms), std::numeric_limits<double>::max()),
                 least = negligible * extent;
    const double load = largest_of(b);
    constexpr int64_t run = 64;  // Few leave more than all before them, so most need no division.
    double error = 0, left = 0;
    int64_t hidden = 0;
    for (int64_t begin = 0, end; begin < n_; begin = end) {
      end = std::min(begin + run, n_);
      for (int64_t i = begin; i < end; ++i)
        hidden += (terms[i] > least) & hides(rounding(r[i], terms[i]), b[i], load, negligible);
      for (int64_t i = begin; least > 0 && i < end; ++i) terms[i] = std::max(terms[i], least);
      int64_t larger = 0;
      for (int64_t i = begin; i < end; ++i)
        larger += !((magnitude(r[i]) <= error * terms[i]) & (magnitude(r[i]) <= left));
      for (int64_t i = begin; larger > 0 && i < end; ++i) {
        error = std::max(error, error_of(r[i], terms[i]));
        left = std::max(left, magnitude(r[i]));
      }
    }
    return {error, hidden > 0, hides(limits.epsilon * extent, 0, load, negligible), left + 0x1p-52 * extent,
            extent};
  }

  // By the first rule.
  bool is_right(const verdict& found) const { return found.error <= limits.right; }

  // A new x must halve the error, or leave rounding alone; and not by being so large that it hides what it leaves.
  bool is_better(const verdict& now, const verdict& best) const {
    return (now.error < best.error / 2 || now.error <= limits.well_solved()) &&
           !(now.left > std::max(best.left / 2, limits.well_solved() * best.extent));
  }

  // Rounding may change x by less.
  static constexpr double first_digit = 0.1;

  // Whether right sides that differ from op(A) x by rounding lead to the same x: at most such a part of its terms changes in the
  // rows where b is hidden, or in all rows without loads. loads(i) is the largest element of b, as it was given, in row i:
  // rounding in a stiff row can explain a whole load on a soft one. terms_of_change(near) solves for such a right side, by the
  // same means as for b, and answers the terms in which its solution differs from x; is_known() may spare that.
  template <class Known, class Change>
  bool leads_back(const V* b, const V* loads, double part, const V* r, const double* terms, double extent,
                  const Known& is_known, const Change& terms_of_change) const {
    constexpr double unlikely = 1e-6;
    const double largest = largest_of(b), least = nothing * extent;  // Terms were raised to that.
    const auto counts = [&](int64_t i) {
      return terms[i] > least && (!loads || hides(rounding(r[i], terms[i]), b[i],
                                                  std::min(largest, magnitude(loads[i])), nothing));
    };
    if (std::ranges::none_of(std::views::iota(int64_t{0}, n_), counts) || is_known()) return true;
    const workspace<V> near = needed<V>(n_);
    uint32_t random = 1;
    for (double chance = 1; chance > unlikely;) {  // that an x which is all rounding changes so little
      for (int64_t i = 0; i < n_; ++i) {
        near[i] = b[i] - r[i] + next_random(random) * rounding(r[i], terms[i] > least ? terms[i] : 0);
      }
      const double* const changed = terms_of_change(near.data());
      double change = 0;
      for (int64_t i = 0; i < n_; ++i) {
        if (!counts(i)) continue;
        if (!(changed[i] <= part * terms[i])) return false;
        change = std::max(change, changed[i] / terms[i]);
      }
      chance *= change;
    }
    return true;
  }

  template <class U>
  double largest_of(const U* vector) const {
    return magnitude(vector[core::iamax(n_, vector, 1) - 1]);
  }

 private:
  // What is left of a row, and what rounding x may add. The terms may be too large for a sum.
  double rounding(V rest, double terms) const {
    return magnitude(rest) + limits.epsilon * std::min(terms, std::numeric_limits<double>::max());
  }

  // Whether so large an error hides b in a row. Any part of the system may be singular, so each element of b counts for itself,
  // and one that is nothing as a load elsewhere.
  bool hides(double error, V element, double load, double negligible) const {
    const double size = magnitude(element);
    return error > limits.lost * (size > negligible * load ? size : load);
  }

  // Infinite where the rest is no number.
  static double error_of(V rest, double terms) {
    constexpr double least = std::numeric_limits<double>::min(),
                     greatest = std::numeric_limits<double>::max();
    const double error = magnitude(rest) / std::clamp(terms, least, greatest);
    return error <= greatest ? error : std::numeric_limits<double>::infinity();
  }

  const int64_t n_;
};

}  // namespace ozr::tembrix::door
