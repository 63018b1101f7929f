// A factor of A - shift B, which tells how many eigenvalues of A x = value B x lie above the shift. The pattern that all
// these matrices share is analysed once.
#pragma once

#include <algorithm>
#include <cmath>

#include "src/eigen/direct_factor.h"
#include "src/eigen/krylov.h"

namespace ozr::eigen {

class shifted_factor {
 public:
  // The matrices must outlive the object.
  explicit shifted_factor(const pencil& matrices) : matrices_(matrices) {}

  // False when memory is refused. Where A and B have one pattern, the analysis of B serves.
  template <class T>
  [[nodiscard]] bool analyse(direct_factor<T>* of_b) {
    if constexpr (std::is_same_v<T, double>) {
      if (matrices_.has_one_pattern() && factor_.share_analysis(*of_b)) return true;
    }
    return with_shift(1, [&](const auto& shifted) { return factor_.analyse(shifted); });
  }
  factor_size size() const { return factor_.size(); }

  // A shift that lies within `clearance` of an eigenvalue is moved, by up to a quarter of `spacing`: so near,
  // rounding errors would decide on which side that counts. False when there is no factor that can be trusted.
  [[nodiscard]] bool make(double shift, double spacing, double clearance = 0) {
    const double first = std::copysign(std::max(4 * clearance, 1e-6 * std::abs(spacing)), spacing);
    for (double step = 0; std::abs(step) < std::abs(spacing) / 4; step = step == 0 ? first : 10 * step) {
      const bool is_made = with_shift(shift + step, [&](const auto& shifted) {
        return factor_.factorise_alike(shifted) || factor_.factorise_anew(shifted);
      });
      if (is_made && (clearance == 0 || nearest_value() >= clearance)) return true;
    }
    return false;
  }

  // Whether no eigenvalue lies at the shift or beyond it. The matrix is definite then, and needs no pivoting.
  [[nodiscard]] bool make_beyond(double shift, spectrum_end end) {
    return with_shift(shift, [&](const auto& shifted) { return factor_.factorise_alike(shifted); }) &&
           values_above() == (end == spectrum_end::smallest ? matrices_.order() : 0);
  }

  double shift() const { return shift_; }
  std::int64_t values_above() const { return factor_.positive_pivots(); }

  // X := inv(A - shift B) Y, for column-major blocks without gaps. Whoever uses it measures the eigenpairs that he finds.
  // Accurate solutions are looked at one by one, and refined where small pivots cost digits. That takes ten times as long.
  [[nodiscard]] bool solve(const double* y, double* x, std::int64_t columns, bool accurately = false) {
    return accurately ? factor_.solve(y, x, columns) : factor_.solve_unjudged(y, x, columns);
  }

 private:
  // What work(A - shift B) answers, or false where there is no such matrix.
  template <class Work>
  bool with_shift(double shift, const Work& work) {
    shift_ = shift;
    upper_triangle<double> shifted;
    return matrices_.shifted(shift, shifted) == status::success && work(shifted.view());
  }

  // About the distance of the nearest eigenvalue, if that is small: a few steps of the inverse iteration. 0 where the
  // factor is singular.
  double nearest_value() {
    const std::int64_t n = matrices_.order();
    const workspace<double> x(n), y(n), bx(matrices_.b ? n : 0);
    if (!x || !y || !bx) return 0;
    random_source({core::distribution::uniform, {3, 1, 4, 1}}).fill(x.data(), n);
    double distance = 0;
    for (int step = 0; step < 3; ++step) {
      const double length = core::nrm2(n, x.data(), 1);
      for (double& element : x) element /= length;
      if (matrices_.b) multiply(*matrices_.b, 1, x.data(), bx.data());
      // The first solution tells whether the factor can be trusted.
      if (!solve(matrices_.b ? bx.data() : x.data(), y.data(), 1, step == 0)) return 0;
      distance = 1 / core::nrm2(n, y.data(), 1);
      std::copy(y.begin(), y.end(), x.begin());
    }
    return distance;
  }

  const pencil matrices_;
  double shift_ = 0;
  direct_factor<double> factor_;
};

// Halves an interval, by orders of magnitude where it spans several.
inline double middle_of(double low, double high) {
  const bool is_wide = low * high > 0 && std::max(high / low, low / high) > 4;
  return is_wide ? std::copysign(std::sqrt(std::abs(low)) * std::sqrt(std::abs(high)), low)
                 : (low + high) / 2;
}

}  // namespace ozr::eigen
