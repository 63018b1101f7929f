// What a caller asks of any of the solvers, whatever the width of its integers.
#pragma once

#include <cstdint>
#include <optional>

#include "common/sparse/records.h"

namespace ozr::eigen {

using sparse::status;

enum class spectrum_end { smallest, largest };

// The caller's parameters, as ozr/eigen.h explains them.
struct settings {
  std::int64_t tolerance_exponent;
  std::int64_t basis_size;
  std::int64_t iteration_limit;
  std::int64_t filter_terms;
  std::int64_t vectors;
  bool absolute;
  std::int64_t measure;
};

template <class T>
struct request {
  spectrum_end end;
  std::int64_t wanted;  // from 1 to the order of the problem
  settings with;
  T* values;
  T* vectors;
  T* residuals;
};

// What a solver says beside the arrays of the request.
struct outcome {
  status done;
  std::optional<std::int64_t> found = {};  // none: the arrays are as they were
  double norm = 0;  // about that of the operator: rounding errors of the values are relative to it

  outcome(status done) : done(done) {}
  outcome(status done, std::int64_t found, double norm) : done(done), found(found), norm(norm) {}
};

}  // namespace ozr::eigen
