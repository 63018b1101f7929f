// The same sine transforms with FFTW.
#include <fftw3.h>

#include <memory>

#include "bench/sine_transforms.h"

namespace {

const bool added = measure_sines([](int64_t n, double* line) {
  // For n = 8 the plan covers line[1] to line[7] in place, and FFTW_MEASURE overwrites them while
  // planning.
  const std::shared_ptr<fftw_plan_s> plan(
      fftw_plan_r2r_1d(n - 1, line + 1, line + 1, FFTW_RODFT00, FFTW_MEASURE), fftw_destroy_plan);
  return [plan] { fftw_execute(plan.get()); };
});

}  // namespace
