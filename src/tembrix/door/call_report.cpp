/*
 * Prints one labelled line per figure as the phases of a call end, or nothing at all if the report
 * was made silent. A phase's time runs from the end of the phase before it, so analysed,
 * factorised and solved must be called in the order of the phases and as soon as each ends. The
 * total that finished prints counts from the construction of the report instead.
 */
#include "src/tembrix/door/call_report.h"

#include <sys/resource.h>

#include <utility>

#include "common/core/clock.h"
#include "common/core/services.h"

namespace ozr::tembrix::door {

// A silent report doesn't read the clock: both starts stay 0, and no method uses them.
call_report::call_report(bool prints)
    : prints_(prints), start_(prints ? core::seconds() : 0), phase_start_(start_) {}

// Moves the phase's start to now and returns the time since the old one. With calls 2 s and 5 s
// after construction, the laps are 2 s and 3 s.
double call_report::lap() {
  const double now = core::seconds();
  return now - std::exchange(phase_start_, now);
}

void call_report::analysed(const matrix_figures& found) {
  if (!prints_) return;
  const auto print = [](const char* name, int64_t count) {
    core::print("%-39s: %lld\n", name, static_cast<long long>(count));
  };
  core::print("Analysis time                          : %1.7f sec \n", lap());
  print("Unknowns", found.unknowns);
  print("Entries of the matrix", found.entries);
  print("Entries of the factor", found.factor_entries);
  print("Supernodes", found.supernodes);
  core::print("Tembrix FLOPS                      : %lld\n", static_cast<long long>(found.operations));
}

void call_report::factorised(int64_t replaced_pivots) {
  if (!prints_) return;
  core::print("Numerical factorization time           : %1.7f sec \n", lap());
  core::print("Pivots replaced                        : %lld\n", static_cast<long long>(replaced_pivots));
}

void call_report::solved() {
  if (!prints_) return;
  core::print("Forward and Backward substitution time : %1.7f sec \n", lap());
  if (solutions.backward_error < 0) return;
  core::print("Backward error                         : %.1e\n", solutions.backward_error);
  if (solutions.hides_b) core::print("Rounding errors of this size hide part of b\n");
}

void call_report::finished() const {
  if (!prints_) return;
  rusage used{};
  getrusage(RUSAGE_SELF, &used);  // memory in KiB
  core::print("Total time                             : %1.7f sec \n", core::seconds() - start_);
  core::print("Peak memory of the process             : %1.1f MB\n", used.ru_maxrss / 1024.0);
}

}  // namespace ozr::tembrix::door
