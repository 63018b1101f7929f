// What rounding of a matrix makes of its products. Elements that are equal were rounded alike, so their errors add up, as in a mesh
// of equal parts. Those of others are random. The same holds of the sums that elements are added to, so a long row may lose
// thousands of epsilons.
#pragma once

#include <bit>
#include <cmath>
#include <cstdint>
#include <limits>

#include "common/golden_ratio.h"
#include "common/magnitude.h"
#include "common/operation.h"
#include "src/tembrix/door/matrix_copy.h"
#include "src/tembrix/door/measure.h"

namespace ozr::tembrix::door {

constexpr int64_t sums_of_errors = 1 << 14;

// Gives the elements of A random errors of up to an epsilon and adds what these make of v' op(A) x to the sums, in epsilons.
// Equal elements have the same error and go to the same sum, so the sums are independent. `rows` start with 0 and get the sizes
// of the rows of op(A) x.
template <class T, class Int, class V>
void add_errors(const sparse_matrix<T, Int>& a, ozr::operation op, const V* v, const V* x, double* rows,
                V* sums) {
  // Rows are always added up in double precision. An addition loses a quarter of an epsilon on average.
  constexpr double of_row =
      std::numeric_limits<double>::epsilon() / std::numeric_limits<real_of<T>>::epsilon() / 4;
  constexpr int exponent_bits = 12;  // and the sign: a power of 2 times an element is rounded alike, too
  a.for_each_entry(op, [&](int64_t i, int64_t j, T value) {
    const uint64_t digits = std::bit_cast<uint64_t>(double{magnitude(value)}) << exponent_bits;
    uint32_t random = static_cast<uint32_t>(digits * golden_ratio >> 32);
    V& sum = sums[random * uint64_t{sums_of_errors} >> 32];
    const double part = next_random(random);
    const double error = (part + std::copysign(1, part)) / 2;  // None is small.
    const V term = V(value) * x[j];
    rows[i] += magnitude(term);
    sum += conjugate(v[i]) * (term + V(rows[i] * of_row)) * error;
  });
}

}  // namespace ozr::tembrix::door
