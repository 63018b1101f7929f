// The equations of one mode along the direction that no transform has taken care of:
//
//   -lower u(k - 1) + diagonal u(k) - upper u(k + 1) = f(k)
//
// A kind of rows says for every k what doesn't depend on the mode; the mode's coefficient comes on top.
// `real` is the precision of the elimination. Steps that cancel are written in double for both precisions.
#pragma once

#include <cstdint>

namespace ozr::pdepl {

// A Neumann end or a pole, which has one neighbour.
template <class R>
struct end_row {
  R neighbour;
  double diagonal;
};

// Equal steps. The coefficient is the whole diagonal.
template <class T>
struct uniform_rows {
  using real = T;
  static constexpr real sign = 1;  // of the stored solution

  struct row {
    static constexpr real lower = 1, upper = 1;
    static constexpr real weight = 1;  // the pivot is so many times too large
    // What remains of the diagonal when u(k - 1) = alpha u(k) + beta.
    real pivot(real coefficient, real alpha) const { return coefficient - alpha; }
  };

  row inner(std::int64_t) const { return {}; }
  end_row<real> end(std::int64_t, real coefficient) const { return {1, 0.5 * coefficient}; }
  // Whether constants solve the equations without a right-hand side, where no end is fixed. Rounding hardly
  // ever leaves the pivot of 0 that would show it.
  bool is_singular(real coefficient) const { return coefficient == 2; }
};

// From pole to pole. The coefficient counts divided by the weight of its row, which the pivot spares itself.
template <class T>
struct spherical_rows {
  using real = T;
  static constexpr real sign = 1;

  const T* weights;
  T term;

  struct row {
    real lower, upper, weight, rest;
    real pivot(real coefficient, real alpha) const {
      return static_cast<real>(weight * ((1.0 - alpha) * lower + rest) + coefficient);
    }
  };

  row inner(std::int64_t k) const {
    const real lower = (weights[k - 1] + weights[k]) / 2, upper = (weights[k] + weights[k + 1]) / 2;
    return {lower, upper, weights[k], weights[k] * term + upper};
  }
  // Only mode 0, which has no coefficient, reaches the poles.
  end_row<real> end(std::int64_t, real) const { return {4, 4.0 + term}; }
  bool is_singular(real) const { return term == 0; }
};

// Steps of any length. The data are single, the elimination is double.
struct nonuniform_rows {
  using real = double;

  const float* inverse_steps;  // element k belongs to the step from row k to row k + 1
  std::int64_t step_before;    // row 0: the last of a period, or the one from an end outside the grid
  float term;
  real sign;

  struct row {
    real lower, upper, rest;
    static constexpr real weight = 1;
    real pivot(real coefficient, real alpha) const { return coefficient + rest - alpha * lower; }
  };

  row inner(std::int64_t k) const {
    const real below = inverse_steps[k == 0 ? step_before : k - 1], above = inverse_steps[k];
    const real mean = 2 * above * below / (above + below);
    return {below * mean, above * mean, term + below * mean + above * mean};
  }
  end_row<real> end(std::int64_t k, real coefficient) const {
    const float inverse_step = inverse_steps[k == 0 ? 0 : k - 1], square = inverse_step * inverse_step;
    return {square, 0.5 * (coefficient + term) + square};
  }
  bool is_singular(real coefficient) const { return coefficient + term == 0; }
};

}  // namespace ozr::pdepl
