// The front doors' judge of solutions. Pivots are chosen inside a supernode and tiny ones are replaced, so a
// factor may belong to another matrix; only the residual r = b - op(A) x tells. An x is right when
//
//   1. each r(i) is rounding beside the terms that its row adds up, |b| + |op(A)| |x|;
//   2. and that rounding hides neither all of b nor a part that no x explains.
//
// The first judges every unknown by its own size, whatever the units. But any x passes it that is large enough, and a
// singular system leads to such ones. It has some v with v' op(A) = 0, so v' b = v' r for any x, and b has a solution
// only if v' b is nothing. Where it isn't, x is wrong if rounding may be that large. Only the part of x that op(A) x
// doesn't feel counts there, as no row holds it. A regular system may be asked with any v: op(A) x explains v' b.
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

  // Refinement goes on to here as long as it helps.
  double well_solved() const { return 100 * epsilon; }
  bool is_right(const verdict& x) const { return x.error <= right; }
};
constexpr solution_limits in_double_precision{0x1p-52, 1000 * 0x1p-52, 1e-6, 1e-8},
    in_single_precision{0x1p-23, 100 * 0x1p-23, 1e-4, 1e-4};

template <class U>
double largest_of(int64_t n, const U* vector) {
  return magnitude(vector[core::iamax(n, vector, 1) - 1]);
}

// Sums of magnitudes may lie beyond the range.
inline double in_range(double sum) { return std::min(sum, std::numeric_limits<double>::max()); }

// Looks at an x by the first rule, and whether it needs the second.
template <class V>
verdict look(int64_t n, const V* b, const V* r, const double* terms, const solution_limits& limits) {
  using range = std::numeric_limits<double>;
  const double load = largest_of(n, b);
  verdict found{0, false};
  for (int64_t i = 0; i < n; ++i) {
    const double element = magnitude(b[i]), rest = magnitude(r[i]), sum = in_range(terms[i]);
    // Any part of the system may be singular, so each element of b counts for itself, and 0 as the largest.
    found.hides_b |= rest + limits.epsilon * sum > limits.hidden * (element > 0 ? element : load);
    if (rest <= found.error * sum) continue;  // Few need the division.
    const double error = rest / std::max(sum, range::min());
    found.error = std::max(found.error, error <= range::max() ? error : range::infinity());
  }
  return found;
}

// What the second rule needs beside an x and its residual.
template <class V>
struct null_vector {
  workspace<V> v;           // v' op(A) = 0, or as near to that as the factor gets
  workspace<double> scale;  // makes rows of size 1
  double error;             // of the elements of v, in rows of size 1

  // Whether rounding is as large as such a part of b, in rows of size 1. An x that hides all of it would do for any b.
  bool is_lost(const V* b, const V* r, const double* terms, double part) const {
    constexpr double epsilon = in_double_precision.epsilon;  // Residuals are never found in single.
    double load = 0, rounding = 0;
    for (int64_t i = 0; i < v.size(); ++i) {
      load = std::max(load, scale[i] * magnitude(b[i]));
      rounding = std::max(rounding, scale[i] * (magnitude(r[i]) + epsilon * in_range(terms[i])));
    }
    return rounding > part * load;
  }

  // Whether v' b isn't nothing, but may be what is left and such a part of the terms.
  bool is_hidden(const V* b, const V* r, const double* terms, double part,
                 const solution_limits& limits) const {
    V load{}, left{};
    double nothing = 0, rounding = 0;
    for (int64_t i = 0; i < v.size(); ++i) {
      const double size = magnitude(v[i]);
      load += conjugate(v[i]) * b[i];
      left += conjugate(v[i]) * r[i];
      nothing += (limits.nothing * size + error * scale[i]) * magnitude(b[i]);
      rounding += part * size * in_range(terms[i]);
    }
    // So that a v which is no number clears nothing.
    return !(magnitude(load) <= nothing || magnitude(load) > magnitude(left) + rounding);
  }
};

}  // namespace ozr::tembrix::door
