// A Krylov method with the factor as preconditioner, for a column that refinement can't solve. Where some pivots were
// replaced, the factor belongs to a matrix that differs from A by low rank. Refinement doesn't undo that; these steps
// do, and take about as many as there are such pivots.
#pragma once

#include <cmath>
#include <complex>
#include <cstdint>
#include <vector>

#include "common/element.h"
#include "common/tembrix/scalars.h"
#include "common/workspace.h"

namespace ozr::tembrix::door {

// The product of two vectors whose elements count as the measure counts a row: by the sum of its entries of A.
template <class T>
T weighted_product(int64_t n, const double* row_sums, const T* u, const T* v) {
  std::complex<double> sum = 0;
  for (int64_t i = 0; i < n; ++i) {
    const double unit = std::isnormal(row_sums[i]) ? row_sums[i] : 1;
    sum += std::conj(std::complex<double>(u[i]) / unit) * (std::complex<double>(v[i]) / unit);
  }
  if constexpr (ozr::is_complex<T>) {
    return T(sum);
  } else {
    return static_cast<T>(sum.real());
  }
}

template <class T>
double weighted_length(int64_t n, const double* row_sums, const T* v) {
  return std::sqrt(std::abs(weighted_product(n, row_sums, v, v)));
}

// The directions in which x was corrected so far. The two functions are those of measure_and_mend.
template <class T>
class krylov_space {
 public:
  krylov_space(int64_t n, const double* row_sums)
      : n_(n), row_sums_(row_sums), zeros_(workspace<T>::zeroed(n)) {}

  // Adds a direction, and to x what makes the residual r = b - A x shortest. Overwrites r. False when that's at an end.
  template <class Residual, class Solve>
  bool correct(T* x, T* r, const Residual& residual, const Solve& solve) {
    constexpr size_t most_bytes = size_t{1} << 28;
    direction next{workspace<T>(n_), workspace<T>(n_)};
    if (!zeros_ || !next.step || !next.image || 2 * n_ * sizeof(T) * directions_.size() > most_bytes)
      return false;
    // What rounding has left in the directions before.
    for (const direction& before : directions_) follow(before, product(before.image, r), x, r);
    solve(1, r, next.step.data());
    // A replaced pivot makes the steps huge and nearly parallel, so what is left of one needs a second look.
    for (int pass = 0; pass < 2; ++pass) {
      residual(1, zeros_.data(), next.step.data(), next.image.data());
      for (const direction& before : directions_) {
        follow(before, product(before.image, next.image.data()), next.step.data(), next.image.data());
      }
      const double length = weighted_length(n_, row_sums_, next.image.data());
      if (!std::isnormal(length)) return false;
      for (T& value : next.image) value /= static_cast<real_of<T>>(length);
      for (T& value : next.step) value /= static_cast<real_of<T>>(length);
    }
    follow(next, product(next.image, r), x, r);
    directions_.push_back(std::move(next));
    return true;
  }

 private:
  struct direction {
    workspace<T> step, image;  // -A step, of length 1 and orthogonal to the other images
  };

  T product(const workspace<T>& image, const T* v) const {
    return weighted_product(n_, row_sums_, image.data(), v);
  }
  void follow(const direction& way, T share, T* x, T* r) const {
    for (int64_t i = 0; i < n_; ++i) {
      x[i] -= share * way.step[i];
      r[i] -= share * way.image[i];
    }
  }

  int64_t n_;
  const double* row_sums_;
  workspace<T> zeros_;
  std::vector<direction> directions_;
};

}  // namespace ozr::tembrix::door
