// What both front doors do about the accuracy of a result.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>

#include "platform/core/tembrix/measure.h"
#include "platform/core/tembrix/roads.h"

namespace ozr_core::tembrix {

// The error word for what can't be measured.
constexpr int unmeasured(int64_t replaced_pivots) {
  return replaced_pivots == 0 ? OZR_TEMBRIX_SUCCESS : OZR_TEMBRIX_NOT_ACCURATE;
}

// The steps that the caller asked for, then those that the measure asks for; the control array counts both.
// The two functions are those of measure_and_mend. Answers the error word.
template <class T, class Int, class Residual, class Solve>
int refine(int64_t n, const double* row_sums, const solve_request<T>& request, Int* control,
           const Residual& residual, const Solve& correction) {
  Int& steps = control[control::refinement_steps];
  if (steps < control[control::refinement_limit]) {
    const workspace<T> r = needed<T>(n * request.columns), d = needed<T>(n * request.columns);
    for (; steps < control[control::refinement_limit]; ++steps) {
      residual(request.columns, request.b, request.x, r.data());
      correction(request.columns, r.data(), d.data());
      std::transform(d.begin(), d.end(), request.x, request.x, std::plus());
    }
  }
  const measured found =
      measure_and_mend(n, request.columns, row_sums, request.b, request.x, residual, correction);
  steps += found.steps;
  return found.accurate ? OZR_TEMBRIX_SUCCESS : OZR_TEMBRIX_NOT_ACCURATE;
}

}  // namespace ozr_core::tembrix
