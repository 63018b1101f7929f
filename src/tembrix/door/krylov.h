// The directions of a Krylov method with the factor as preconditioner. Where some pivots were replaced, the factor
// belongs to a matrix that differs from A by low rank. Refinement doesn't undo that; these steps do.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <numeric>
#include <utility>
#include <vector>

#include "common/magnitude.h"
#include "common/workspace.h"

namespace ozr::tembrix::door {

template <class V>
class krylov_space {
 public:
  // Residuals are measured beside such sizes of their rows, whatever the units.
  krylov_space(int64_t n, const double* sizes)
      : n_(n), weight_(needed<double>(n)), zeros_(needed<V>(n, V(0))), terms_(needed<double>(n)) {
    std::transform(sizes, sizes + n, weight_.data(),
                   [](double size) { return std::isnormal(1 / size) ? 1 / size : 1; });
  }

  double length(const V* r) const { return std::sqrt(std::real(product(r, r))); }

  // Adds the direction that the factor makes of r = b - A x, and to x what makes r shortest. False where rounding alone is
  // left of the direction beside the others. The functions are those of solution_judge.
  template <class Residual, class Solve>
  bool correct(V* x, V* r, const Residual& residual, const Solve& solve) {
    constexpr int most_looks = 8;
    direction next{needed<V>(n_), needed<V>(n_)};
    solve(1, r, next.step.data());
    // Replaced pivots make the steps huge and nearly parallel, so what is left of one is looked at again until it
    // stands across the others.
    for (int look = 0;; ++look) {
      if (look == most_looks) return false;
      residual(1, zeros_.data(), next.step.data(), next.image.data(), terms_.data());
      const double whole = length(next.image.data());
      for (const direction& before : directions_)
        follow(before, product(before.image.data(), next.image.data()), next.step.data(), next.image.data());
      const double rest = length(next.image.data());
      for (V& value : next.image) value /= rest;
      for (V& value : next.step) value /= rest;
      if (look > 0 && rest > whole / 2) break;
    }
    follow(next, product(next.image.data(), r), x, r);
    directions_.push_back(std::move(next));
    return true;
  }

 private:
  struct direction {
    workspace<V> step, image;  // -A step, of length 1 and orthogonal to the other images
  };

  void follow(const direction& way, V share, V* x, V* r) const {
    for (int64_t i = 0; i < n_; ++i) {
      x[i] -= share * way.step[i];
      r[i] -= share * way.image[i];
    }
  }

  // In lanes, or each addition would wait for the one before it.
  V product(const V* u, const V* v) const {
    constexpr int lanes = 8;
    std::array<V, lanes> sums{};
    const auto term = [&](int64_t i) { return conjugate(u[i] * weight_[i]) * (v[i] * weight_[i]); };
    int64_t i = 0;
    for (; i + lanes <= n_; i += lanes)
      for (int k = 0; k < lanes; ++k) sums[k] += term(i + k);
    for (; i < n_; ++i) sums[0] += term(i);
    return std::accumulate(sums.begin(), sums.end(), V{});
  }

  int64_t n_;
  workspace<double> weight_;
  workspace<V> zeros_;
  workspace<double> terms_;
  std::vector<direction> directions_;
};

}  // namespace ozr::tembrix::door
