// A factor of A - shift B, which tells how many eigenvalues of A x = value B x lie above the shift.
#pragma once

#include <algorithm>
#include <cmath>

#include "src/eigen/direct_factor.h"

namespace ozr::eigen {

template <class T>
class shifted_factor {
 public:
  // A shift that hits an eigenvalue is moved a little, by millionths of `spacing` and more. False when there is no
  // factor that can be trusted.
  [[nodiscard]] bool make(const pencil<T>& matrices, double shift, double spacing) {
    for (const double step : {0.0, 1e-6, 1e-5, 1e-4, 1e-3}) {
      shift_ = static_cast<T>(shift + step * spacing);
      upper_triangle<T> shifted;
      if (!matrices.shifted(shift_, shifted)) return false;
      if (factor_.factorise(shifted.view())) return true;
      factor_.release();
    }
    return false;
  }

  T shift() const { return shift_; }
  std::int64_t values_above() const { return factor_.positive_pivots(); }

  // X := inv(A - shift B) Y, for column-major blocks without gaps.
  [[nodiscard]] bool solve(const T* y, T* x, std::int64_t columns) { return factor_.solve(y, x, columns); }

 private:
  T shift_ = 0;
  direct_factor<T> factor_;
};

// Halves an interval, by orders of magnitude where it spans several.
inline double middle_of(double low, double high) {
  const bool is_wide = low * high > 0 && std::max(high / low, low / high) > 4;
  return is_wide ? std::copysign(std::sqrt(std::abs(low)) * std::sqrt(std::abs(high)), low)
                 : (low + high) / 2;
}

}  // namespace ozr::eigen
