// The same regions with OpenMP.
#include "bench/regions.h"

namespace {

const bool added = measure([](microseconds time) {
#pragma omp parallel num_threads(8)
  if (time.count()) compute_for(time);
});

}  // namespace
