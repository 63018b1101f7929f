// What both front doors do about the accuracy of a result.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>

#include "src/tembrix/door/in_core_road.h"
#include "src/tembrix/door/measure.h"

namespace ozr::tembrix::door {

// The error word for what can't be measured.
constexpr int unmeasured(int64_t replaced_pivots) {
  return replaced_pivots == 0 ? OZR_TEMBRIX_SUCCESS : OZR_TEMBRIX_NOT_ACCURATE;
}

// The steps that the measure asks for, which the control array counts on. The two functions are those of
// measure_and_mend. Answers the error word, and stores the backward error where that is asked for.
template <class T, class Int, class Residual, class Solve>
int mend(int64_t n, int64_t replaced_pivots, const solve_request<T>& request, Int* control,
         const Residual& residual, const Solve& correction, double* backward_error) {
  const measured found =
      measure_and_mend(n, request.columns, replaced_pivots, request.b, request.x, residual, correction);
  control[control::refinement_steps] += found.steps;
  if (backward_error) *backward_error = found.error;
  return found.error <= accurate_enough<T> ? OZR_TEMBRIX_SUCCESS : OZR_TEMBRIX_NOT_ACCURATE;
}

// The same after the steps that the caller asked for.
template <class T, class Int, class Residual, class Solve>
int refine(int64_t n, int64_t replaced_pivots, const solve_request<T>& request, Int* control,
           const Residual& residual, const Solve& correction, double* backward_error = nullptr) {
  Int& steps = control[control::refinement_steps];
  if (steps < control[control::refinement_limit]) {
    const workspace<T> r = needed<T>(n * request.columns), d = needed<T>(n * request.columns);
    const workspace<real_of<T>> sizes = needed<real_of<T>>(n * request.columns);
    for (; steps < control[control::refinement_limit]; ++steps) {
      residual(request.columns, request.b, request.x, r.data(), sizes.data());
      correction(request.columns, r.data(), d.data());
      std::transform(d.begin(), d.end(), request.x, request.x, std::plus());
    }
  }
  return mend(n, replaced_pivots, request, control, residual, correction, backward_error);
}

}  // namespace ozr::tembrix::door
