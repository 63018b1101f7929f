// What a caller asks of any of the solvers, whatever the width of its integers.
#pragma once

#include <cstdint>
#include <optional>

#include "common/sparse/records.h"

namespace ozr::eigen {

using sparse::status;

enum class spectrum_end { smallest, largest };

// What the caller's parameters come to, whichever method they were written for.
struct settings {
  std::int64_t tolerance_exponent;  // t: residuals end below 10^-t
  std::int64_t basis_size = 0;      // as the parameter has it
  std::int64_t iteration_limit;
  bool absolute;                                     // residuals aren't divided by their values
  bool ends_early = true;                            // once all residuals pass, rather than at the limit
  bool measures = false;                             // the residuals of every restart
  bool gives_best = false;                           // the best approximations, where pairs don't pass
  std::int64_t filter_rounds = 0, filter_terms = 0;  // of svd's interval method
};

template <class T>
struct request {
  spectrum_end end;
  std::int64_t wanted;  // from 1 to the order of the problem
  settings with;
  T* values;
  T* vectors;  // null where none are asked for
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
