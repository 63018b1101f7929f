// What the front doors print at message level 1: the figures of each phase when it ends.
#pragma once

#include <cstdint>

#include "common/tembrix/factor_view.h"
#include "src/tembrix/door/door_call.h"

namespace ozr::tembrix::door {

struct matrix_figures {
  int64_t unknowns = 0, entries = 0, supernodes = 0, factor_entries = 0;
  double operations = 0;  // a product and its sum are two

  template <class Int>
  matrix_figures(int64_t blocks_given, const factor_shape<Int>& factor, const settings& chosen)
      : unknowns(factor.order()),
        entries(blocks_given * chosen.block_size * chosen.block_size),
        supernodes(factor.supernodes) {
    const int triangles = chosen.unsymmetric() ? 2 : 1;  // which share the diagonal
    for (int64_t s = 1; s <= supernodes; ++s) {
      const int64_t width = factor.first_row(s + 1) - factor.first_row(s);
      if (width == 0) continue;
      const int64_t below = (factor.lower_offset(s + 1) - factor.lower_offset(s)) / width - width;
      const double w = static_cast<double>(width), b = static_cast<double>(below);
      factor_entries += triangles * width * (width - 1) / 2 + width + triangles * width * below;
      operations += triangles * w * (w * w / 3 + w * b + b * b);
    }
  }
};

// What there is to tell of the solutions of a call.
struct solution_figures {
  double backward_error = -1;  // negative where it wasn't measured
  bool hides_b = false;        // whether rounding in a solution hides part of its right side
};

class call_report {
 public:
  explicit call_report(bool prints);
  explicit operator bool() const { return prints_; }

  // The end of a phase; the next begins.
  void analysed(const matrix_figures& found);
  void factorised(int64_t replaced_pivots);
  void solved();
  // The end of the call.
  void finished() const;

  solution_figures solutions;

 private:
  double lap();

  bool prints_;
  double start_, phase_start_;
};

// The phases of a call behind the analysis. A call without any needs no solver.
template <class Solver, class Int>
int run_phases(const phase_steps& runs, Solver* held, const door_call<Int>& call, call_report& report) {
  int error = OZR_TEMBRIX_SUCCESS;
  if (runs.factorise) {
    error = held->factorise(call);
    report.factorised(call.control[control::bad_pivots]);
  }
  if (runs.solve) {
    error = held->solve(call, report.solutions);
    report.solved();
  }
  report.finished();
  return error;
}

}  // namespace ozr::tembrix::door
