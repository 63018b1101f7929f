// The front doors' judge of solutions. Pivots are chosen inside a supernode and tiny ones are replaced, so a factor
// may belong to another matrix. Only what x leaves tells, r = b - op(A) x. An x is right when
//
//   1. each |r(i)| is rounding beside the terms that its row adds up, |b| + |op(A)| |x|: the componentwise backward
//      error is small;
//   2. and where op(A) has a left null vector, v' op(A) = 0, b has a solution, and x leaves no more than a tenth of b.
//
// The first judges each row by its own terms, so units don't matter. But an x passes it for any b if it is huge along
// a direction that op(A) takes to nothing. That is the loose part of x, in the null space; op(A) holds the rest.
//
// The second is Fredholm's alternative: b has a solution only if v' b is nothing, but for rounding in b. Where it is
// more, op(A) may still be just nearly singular, with a solution for any b. Then v' b = v' op(A) x + v' r is made up by
// op(A) x. If b has no solution, it is made up by r and rounding in op(A) x. Both are so small beside the terms of x
// that x must be huge, and mostly loose: the held part is as large as b makes it. So b is refused if v' b is more than
// rounding in b, but not more than rounding in the terms of the loose part.
//
// An x whose terms are so large that rounding in them may be as much as b would do for any b. The second rule refuses
// it, too.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

#include "common/core/blas.h"
#include "common/magnitude.h"
#include "common/workspace.h"

namespace ozr::tembrix::door {

struct verdict {
  double error;  // the largest |r(i)| / terms(i)
  bool hides_b;  // whether rounding may hide part of b, so that the second rule must be asked
};

// What may be asked of the solutions that a factor of some precision gives. ozr/tembrix.h tells callers these
// limits.
struct solution_limits {
  double epsilon;
  double right;    // x is, with no larger error
  double hidden;   // b may be, where rounding reaches such a part of it
  double nothing;  // such a part of b is, as its elements may be differences of larger numbers

  // Such a part of their terms: long sums lose more than an epsilon, and residuals are never found in single.
  double lost_by_sums() const { return epsilon + 1000 * 0x1p-52; }
  // Refinement goes on to here as long as it helps.
  double well_solved() const { return 100 * epsilon; }
  bool is_right(const verdict& x) const { return x.error <= right; }
};
constexpr solution_limits in_double_precision{0x1p-52, 1000 * 0x1p-52, 1e-5, 1e-7},
    in_single_precision{0x1p-23, 100 * 0x1p-23, 1e-4, 1e-4};

template <class U>
double largest_of(int64_t n, const U* vector) {
  return magnitude(vector[core::iamax(n, vector, 1) - 1]);
}

// Sums of magnitudes may lie beyond the range.
inline double in_range(double sum) { return std::min(sum, std::numeric_limits<double>::max()); }

// Looks at an x by the first rule, and whether it needs the second.
template <class V>
verdict look(int64_t n, const V* b, const V* x, const V* r, const double* terms,
             const solution_limits& limits) {
  using range = std::numeric_limits<double>;
  const double load = largest_of(n, b), unit = 1 / std::max(largest_of(n, x), range::min());
  verdict found{0, false};
  double work = 0, lost = 0;
  for (int64_t i = 0; i < n; ++i) {
    const double element = magnitude(b[i]), rest = magnitude(r[i]), sum = in_range(terms[i]);
    const double hidden = rest + limits.epsilon * sum, share = magnitude(x[i]) * unit;
    // Any part of the system may be singular, so each element of b counts for itself, and 0 as the largest.
    found.hides_b |= hidden > limits.hidden * (element > 0 ? element : load);
    work += share * element, lost += share * hidden;
    if (rest <= found.error * sum) continue;  // Few need the division.
    const double error = rest / std::max(sum, range::min());
    found.error = std::max(found.error, error <= range::max() ? error : range::infinity());
  }
  // Long systems may hide too little in any row. The work that is done along x can be added up, whatever the units.
  found.hides_b |= lost > limits.hidden * work;
  return found;
}

// What the second rule asks with: v' op(A) = 0, or as near to that as the factor gets. Empty where op(A) is regular,
// and then the rule refuses nothing.
template <class V>
struct null_vector {
  workspace<V> v;
  workspace<double> units;  // |v(i)| <= units(i), and these make rows of size 1
  double largest = 0;       // share, in rows of size 1, where refinement began with some around 1

  // Takes from b what adds up along v, from each row by the size of its terms.
  void balance(V* b, const double* terms) const {
    V load{};
    double sums = 0;
    for (int64_t i = 0; i < v.size(); ++i) {
      load += conjugate(v[i]) * b[i];
      sums += magnitude(v[i]) * in_range(terms[i]);
    }
    for (int64_t i = 0; i < v.size(); ++i)
      if (v[i] != V(0)) b[i] -= v[i] / magnitude(v[i]) * (load / sums * in_range(terms[i]));
  }

  // Whether x leaves a tenth of b, in rows of size 1, or rounding in its terms may be as much as b.
  bool leaves_much(const V* b, const V* r, const double* terms, const solution_limits& limits) const {
    double load = 0, left = 0;
    for (int64_t i = 0; i < v.size(); ++i) {
      load = std::max(load, units[i] * magnitude(b[i]));
      left = std::max(left, units[i] * (10 * magnitude(r[i]) + limits.epsilon * in_range(terms[i])));
    }
    return left > load;
  }

  // Whether v' b is something, but r and such a part of the terms may make up all of it.
  bool is_made_up(const V* b, const V* r, const double* terms, double rounding,
                  const solution_limits& limits) const {
    constexpr double error = 1e-14;  // of v, beside its largest share
    V load{}, left{};
    double nothing = 0, most = 0;
    for (int64_t i = 0; i < v.size(); ++i) {
      const double size = magnitude(v[i]);
      load += conjugate(v[i]) * b[i];
      left += conjugate(v[i]) * r[i];
      nothing += (limits.nothing * size + error * units[i]) * magnitude(b[i]);
      most += rounding * size * in_range(terms[i]);
    }
    // So that a v which is no number clears nothing.
    return !(magnitude(load) <= nothing || magnitude(load) > magnitude(left) + most);
  }
};

}  // namespace ozr::tembrix::door
