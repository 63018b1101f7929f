// A Krylov method with the factor as preconditioner, for a column that refinement can't solve. Where some pivots were
// replaced, the factor belongs to a matrix that differs from A by low rank. Refinement doesn't undo that; these steps
// do, and take about as many as there are such pivots.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>
#include <limits>
#include <numeric>
#include <utility>
#include <vector>

#include "common/element.h"
#include "common/tembrix/scalars.h"
#include "common/workspace.h"

namespace ozr::tembrix::door {

// Measures residuals, whose elements count beside the terms that they were made of.
template <class T>
class row_weights {
 public:
  row_weights(int64_t n, const real_of<T>* terms) : n_(n), weight_(needed<real_of<T>>(n)) {
    for (int64_t i = 0; i < n; ++i) weight_[i] = std::isnormal(1 / terms[i]) ? 1 / terms[i] : 1;
  }

  T product(const T* u, const T* v) const {
    return static_cast<T>(sum<in_double<T>>(
        [&](int64_t i) { return ozr::conjugate(u[i] * weight_[i]) * (v[i] * weight_[i]); }));
  }
  template <class Element>
  double length(const Element* v) const {
    return std::sqrt(sum<double>([&](int64_t i) {
      const double size = modulus(v[i]) * weight_[i];
      return size * size;
    }));
  }

 private:
  // In lanes, or each addition would wait for the one before it.
  template <class Sum, class Term>
  Sum sum(const Term& term) const {
    constexpr int lanes = 8;
    std::array<Sum, lanes> sums{};
    int64_t i = 0;
    for (; i + lanes <= n_; i += lanes)
      for (int k = 0; k < lanes; ++k) sums[k] += term(i + k);
    for (; i < n_; ++i) sums[0] += term(i);
    return std::accumulate(sums.begin(), sums.end(), Sum{});
  }

  int64_t n_;
  workspace<real_of<T>> weight_;
};

// The directions in which x was corrected so far. The two functions are those of measure_and_mend.
template <class T>
class krylov_space {
 public:
  krylov_space(int64_t n, const row_weights<T>& weights)
      : n_(n), weights_(weights), zeros_(needed<T>(n, 0)), terms_(needed<real_of<T>>(n)) {}

  // Adds a direction, and to x what makes the residual r = b - A x shortest. Overwrites r. False when that's at an end.
  template <class Residual, class Solve>
  bool correct(T* x, T* r, const Residual& residual, const Solve& solve) {
    direction next{needed<T>(n_), needed<T>(n_)};
    // What rounding has left in the directions before.
    for (const direction& before : directions_)
      follow(before, weights_.product(before.image.data(), r), x, r);
    solve(1, r, next.step.data());
    // Replaced pivots make the steps huge and nearly parallel, so what is left of one is looked at again until it
    // stands across the others.
    constexpr int most_looks = 8;
    for (int look = 0;; ++look) {
      if (look == most_looks) return false;
      residual(1, zeros_.data(), next.step.data(), next.image.data(), terms_.data());
      const double whole = weights_.length(next.image.data());
      for (const direction& before : directions_) {
        follow(before, weights_.product(before.image.data(), next.image.data()), next.step.data(),
               next.image.data());
      }
      const double length = weights_.length(next.image.data());
      if (!std::isnormal(length)) return false;
      if (look == 0) reach_ = length;
      for (T& value : next.image) value /= static_cast<real_of<T>>(length);
      for (T& value : next.step) value /= static_cast<real_of<T>>(length);
      if (look > 0 && length > whole / 2) break;
    }
    follow(next, weights_.product(next.image.data(), r), x, r);
    directions_.push_back(std::move(next));
    return true;
  }

  // The length of the last image before it was made 1.
  double reach() const { return reach_; }

 private:
  struct direction {
    workspace<T> step, image;  // -A step, of length 1 and orthogonal to the other images
  };

  void follow(const direction& way, T share, T* x, T* r) const {
    for (int64_t i = 0; i < n_; ++i) {
      x[i] -= share * way.step[i];
      r[i] -= share * way.image[i];
    }
  }

  int64_t n_;
  const row_weights<T>& weights_;
  workspace<T> zeros_;
  workspace<real_of<T>> terms_;
  double reach_ = 0;
  std::vector<direction> directions_;
};

}  // namespace ozr::tembrix::door
