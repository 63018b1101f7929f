// The way into a step whose values are real or complex as the matrix type says.
#pragma once

#include <complex>

#include "src/tembrix_cluster/communicator.h"
#include "src/tembrix_cluster/entries.h"

namespace ozr::tembrix {

// The error word for step(ranks, T{}), which tells whether it succeeded.
template <class Real, class Step>
int run_typed_step(std::int32_t handle, std::int64_t type, const Step& step) {
  const communicator ranks = communicator::of_caller(handle);
  const bool done =
      ranks && (is_complex_type(type) ? step(ranks, std::complex<Real>{}) : step(ranks, Real{}));
  return ranks && ranks.all(done) ? 0 : cluster_without_memory;
}

}  // namespace ozr::tembrix
