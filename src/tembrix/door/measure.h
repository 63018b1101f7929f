// The front doors' judge of solutions. Pivots are chosen inside a supernode and tiny ones are replaced, so a
// factor may belong to another matrix; only the residual r = b - op(A) x tells. An x is right when
//
//   1. each r(i) is rounding beside the terms that its row adds up, |b| + |op(A)| |x|;
//   2. and b asks for no part of it that rounding alone decides.
//
// The first judges every unknown by its own size, whatever the units. Only where op(A) holds nothing may a row bear what rounding
// in all rows adds up to. But any x passes it that is large enough, and a singular system leads to such ones: where op(A) n = 0,
// rounding alone decides how much of n an x contains.
//
// The second is Fredholm's alternative. A singular system has some v with v' op(A) = 0, and b has a solution only if v' b is
// nothing. As v' b = v' op(A) x + v' r, a regular one may be asked with any v: op(A) x explains v' b. Both are clear while
// rounding in op(A) x is smaller than b. Where it isn't, three v are asked together, as by chance b may hardly show along one, and
// x is looked at without its loose part, which is what rounding moves:
//
//   - If v' b is now rounding in the terms that are left, b balances as well as can be told. Then x is right, unless its loose
//     part hides much of b, or some of a b that is far off balance, or bears by rounding most of what b is off by. The last is
//     asked with the v that feels this part most.
//   - Else b asks for the loose part, and x is right only if it leaves next to nothing of v' b, and that is larger than what
//     rounding did to it.
//
// Where rounding moves nothing of x, it is right unless it leaves more than half of v' b, and more than rounding, or only rounding
// in op(A) x bears v' b; if b may be hidden, a 300th of the first is too much. And if much of b is, the factor must make x of
// op(A) x again, as one v may not feel every free part.
//
// An x that leaves half of b in some row would do for any b. It is right only in single precision, where callers get it rounded,
// and only if op(A) x explains the v' b of a v that feels b.
//
// v has errors, too. In a closed box, it has a share in each pressure but none in the velocities, and a bridge on rollers may slide,
// which its weight doesn't feel: what is left of v there mustn't make the forces look off balance. An epsilon of the largest share may
// be such an error, and the softer the held part is, the more rounding of A's elements moves v. As v' b = v' op(A) x, that changes
// v' b by no more than errors in op(A) make of the right side, where x has no loose part.
//
// Rounding is seldom as large as it may be, so it excuses less where v' b is far more than errors in b's elements. And errors in
// the elements of A add up only where these are equal: others were rounded at random (element_errors.h).
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

#include "common/core/blas.h"
#include "common/magnitude.h"
#include "common/workspace.h"

namespace ozr::tembrix::door {

struct verdict {
  double error;  // the largest |r(i)| / terms(i)
  bool hides_b;  // whether rounding may hide part of b, so that the second rule must be asked
  // Whether x leaves a part of what b asks, more than rounding makes it do: further steps may help.
  bool is_rough = false;
};

// What may be asked of the solutions that a factor of some precision gives. ozr/tembrix.h tells callers these
// limits.
struct solution_limits {
  double epsilon;
  double right;    // x is, with no larger error
  double hidden;   // b may be, where rounding reaches such a part of it
  double lost;     // b is, where an x with a loose part hides such a part of it
  double nothing;  // such a part of b is, as its elements may be differences of larger numbers
  double unfelt;   // terms are, beside the largest: all rounding, as where a load doesn't reach
  double errors;   // of a row may be so many epsilons of its terms: a long one loses more

  // Refinement goes on to here as long as it helps.
  double well_solved() const { return 100 * epsilon; }
  bool is_double() const { return epsilon == 0x1p-52; }
  bool is_right(const verdict& x) const { return x.error <= right; }
};
constexpr solution_limits in_double_precision{0x1p-52, 1000 * 0x1p-52, 1e-6, 1e-3, 1e-7, 1e-11, 100},
    in_single_precision{0x1p-23, 100 * 0x1p-23, 1e-5, 0.01, 1. / 300, 1e-12, 3};

// The next of some random numbers from -1 to 1, the same on every machine.
inline double next_random(uint32_t& state) {
  state = state * 1664525 + 1013904223;
  return state * 0x1p-31 - 1;
}

template <class U>
double largest_of(int64_t n, const U* vector) {
  return magnitude(vector[core::iamax(n, vector, 1) - 1]);
}

// What makes the largest element of a vector 1, so that products with it stay in the range.
template <class U>
double unit_for(int64_t n, const U* vector) {
  return 1 / std::max(largest_of(n, vector), std::numeric_limits<double>::min());
}

template <class V>
V direction_of(V value) {
  return value == V(0) ? value : value / magnitude(value);
}

// Sums of magnitudes may lie beyond the range.
inline double in_range(double sum) { return std::min(sum, std::numeric_limits<double>::max()); }

// Looks at an x by the first rule, and whether it needs the second.
template <class V>
verdict look(int64_t n, const V* b, const V* x, const V* r, const double* terms,
             const solution_limits& limits) {
  using range = std::numeric_limits<double>;
  const double load = largest_of(n, b), unit = unit_for(n, x);
  verdict found{0, false};
  double loads = 0, errors = 0;
  for (int64_t i = 0; i < n; ++i) {
    const double element = magnitude(b[i]), rest = magnitude(r[i]), sum = in_range(terms[i]);
    const double hidden = rest + limits.epsilon * sum;
    // Any part of the system may be singular, so each element of b counts for itself, and 0 as the largest.
    found.hides_b |= hidden > limits.hidden * (element > 0 ? element : load);
    const double share = magnitude(x[i]) * unit;
    loads += share * element, errors += share * hidden;
    if (rest <= found.error * sum) continue;  // Few need the division.
    const double error = rest / std::max(sum, range::min());
    found.error = std::max(found.error, error <= range::max() ? error : range::infinity());
  }
  // What nothing bears of a few elements may be spread over all rows, too thinly to be seen in one: rounding in the forces on a
  // long frame bears a moment. The work that they do along x can be compared, whatever the units.
  found.hides_b |= errors > 10 * limits.hidden * loads;
  return found;
}

// What the second rule asks: how b, and what x leaves of it, add up along v.
struct balance {
  double load, left;  // |v' b| and |v' r|
  double nothing;     // what errors in the elements of b may make of the first,
  double inexact;     // and errors in v,
  double rounding;    // and rounding in the terms of both, where all of it adds up
  double random;      // or where it is random,
  double least;       // or at least, as v isn't exact and sums are rounded
  double hidden;      // what rounding may hide of the largest b, as a part of it, in rows of size 1
  bool leaves_half;   // whether x, as callers get it, leaves half of that: it would do for any b

  // Errors in v may make v' b larger, but op(A) x explains these.
  double off_balance() const { return std::min(load, left); }
  bool leaves_nothing() const { return off_balance() <= nothing + random; }
  // Whether v' b is more than errors in v.
  bool is_felt() const { return load > inexact; }
  // Whether x leaves most of v' b, and this is far more than errors in b's elements and no tiny part of rounding.
  bool leaves_load(double errors) const {
    return is_felt() && left > load / 2 && load > errors * nothing + random / 300;
  }
  // Whether op(A) x makes v' b, and rounding can't have done that.
  bool is_explained() const { return outweighs_rounding() && !leaves_part(); }
  bool outweighs_rounding() const { return rounding <= load / 2; }
  bool leaves_part() const { return left > load / 100; }
  bool is_rough() const { return outweighs_rounding() && leaves_part(); }
  // Whether b is off balance, and rounding in op(A) x may be what bears that.
  bool is_borne_by_rounding(const solution_limits& limits) const {
    return is_felt() && load > loads(limits) / 100 && rounding > load / 4;
  }
  // What the elements of b add up to, whatever their signs.
  double loads(const solution_limits& limits) const { return nothing / limits.nothing; }
  bool hides_much() const { return hidden > 1. / 300; }
  // Whether one v doesn't settle it. By chance b may hardly show along it, so x must hide next to nothing.
  bool is_in_doubt() const {
    const bool balances = load <= nothing && hidden <= 1e-4;
    return hides_much() || !(balances || is_explained());
  }

  // Adds what another v tells, and less of it where rounding or op(A) x hides more.
  balance& operator+=(const balance& other) {
    hidden = std::max(hidden, other.hidden);
    leaves_half |= other.leaves_half;
    const double unclear = in_range(other.rounding + std::abs(other.load - other.left));
    if (unclear == 0) return *this;
    for (const auto figure : {&balance::load, &balance::left, &balance::nothing, &balance::inexact,
                              &balance::rounding, &balance::random})
      this->*figure = std::hypot(this->*figure, other.*figure / unclear);
    return *this;
  }
};

// v' op(A) = 0, or as near to that as the factor gets.
template <class V>
struct null_vector {
  static constexpr double felt = 1e-4;  // beside the largest share, in rows of size 1: no error in v
  workspace<V> v;
  workspace<double> scale;  // makes rows of size 1, whatever the units of the unknowns
  workspace<double> reach;  // |v|' |op(A)|, so that only unknowns count that v feels
  double error = 0;         // the largest part of its terms that v' op(A) leaves

  // In rows of size 1.
  double largest_share() const {
    double largest = 0;
    for (int64_t i = 0; i < v.size(); ++i) largest = std::max(largest, magnitude(v[i]) / scale[i]);
    return largest;
  }

  balance weigh(const V* b, const V* r, const double* terms, const solution_limits& limits) const {
    constexpr double epsilon = in_double_precision.epsilon;  // Residuals are never found in single.
    V load{}, left{};
    long double squares = 0, squares_of_sums = 0;  // of numbers from the whole range
    double loads = 0, even_loads = 0, sums = 0, largest = 0, hidden = 0, rest_for_callers = 0;
    const double most = largest_share();
    // In single precision, errors in v are larger than this, and is_felt() tells them. There a free part beside long rows of amplifiers
    // may have no larger share, either.
    const double least_share = limits.is_double() ? limits.unfelt * most : 0;
    for (int64_t i = 0; i < v.size(); ++i) {
      const double share = magnitude(v[i]), element = magnitude(b[i]), rest = magnitude(r[i]);
      const double sum = in_range(terms[i]);
      even_loads += scale[i] * element;
      largest = std::max(largest, scale[i] * element);
      hidden = std::max(hidden, scale[i] * (rest + epsilon * sum));
      rest_for_callers = std::max(rest_for_callers, scale[i] * (rest + (limits.epsilon - epsilon) * sum));
      if (share < least_share * scale[i]) continue;  // It is rounding.
      load += conjugate(v[i]) * b[i];
      left += conjugate(v[i]) * r[i];
      const long double part = share * element, part_of_sums = share * sum;
      squares += part * part;  // Its error is independent of the others'.
      squares_of_sums += part_of_sums * part_of_sums;
      loads += share * element;
      sums += share * sum;
    }
    const double long_sums = 1000 * epsilon * sums;  // Rows of thousands of terms lose more.
    const double random_sums = 3 * static_cast<double>(std::sqrt(squares_of_sums));
    const double one_sided = std::min(long_sums, loads / 2);  // A load that no other balances isn't rounding.
    return {magnitude(load),
            magnitude(left),
            limits.nothing * static_cast<double>(std::sqrt(squares)),
            limits.epsilon * most * even_loads,
            limits.epsilon * sums + long_sums,
            limits.epsilon * random_sums + one_sided,
            limits.epsilon * sums / 32 + epsilon * random_sums,
            hidden / largest,
            rest_for_callers > largest / 2};
  }

  // Where op(A) holds nothing along v, the factor leaves to some row what rounding in all of them adds up to: the end of a free
  // beam bears all that turns it. So this raises the terms of the rows that v feels to what they may have to bear.
  void raise(double* terms, const solution_limits& limits) const {
    if (error > in_double_precision.right) return;
    const double largest = largest_share();
    long double squares = 0;
    for (int64_t i = 0; i < v.size(); ++i) {
      const long double part = magnitude(v[i]) * in_range(terms[i]);
      squares += part * part;
    }
    const double rounding = 3 * in_double_precision.epsilon * static_cast<double>(std::sqrt(squares));
    for (int64_t i = 0; i < v.size(); ++i)
      if (magnitude(v[i]) > felt * largest * scale[i])
        terms[i] = std::max(terms[i], rounding / limits.right / magnitude(v[i]));
  }

  // Takes from r what adds up along v, from each row by the size of its terms.
  void take_surplus(V* r, const double* terms) const {
    V left{};
    double sums = 0;
    for (int64_t i = 0; i < v.size(); ++i) {
      left += conjugate(v[i]) * r[i];
      sums += magnitude(v[i]) * in_range(terms[i]);
    }
    for (int64_t i = 0; i < v.size(); ++i) r[i] -= direction_of(v[i]) * (left / sums * in_range(terms[i]));
  }
};

}  // namespace ozr::tembrix::door
