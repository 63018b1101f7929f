/*
 * Applies a factor to a vector as one step of an iteration, and prints a line on that iteration's
 * progress. The solve runs on a private copy of the caller's solver words, set for all stages at
 * once, and only the error flag comes back from it. The exported entries, made for each build,
 * unpack their address arguments for these two functions.
 */
#include "src/tembrix/preconditioner.h"

#include "common/core/output.h"

namespace ozr::tembrix {

template <class R, class Int>
void precondition(solve_arguments<Int> factor, void* v, void* y, solver_words& words) {
  factor.rhs = v;
  factor.user_rhs = y;
  // The settings below hold for this one solve. Made in `words` itself, they would change the
  // caller's later calls.
  solver_words whole = words;
  whole.overwrite_rhs = whole.vbsr = 0;
  whole.solve_stage = stage::whole;
  solve_by_words<R>(factor, whole, {});
  // Copied without a test: `whole` began with the caller's flag, so a solve that doesn't touch it
  // leaves the old value standing.
  words.error_flag = whole.error_flag;
}

void report_iteration(std::int64_t message_level, double iteration, double measure) {
  if (message_level > 0)
    core::print(core::channel::output, " cgs-iteration:%3.0f%12.3e\n", iteration, measure);
}

// The iteration's number arrives as an R in values[0], so it is printed as a floating-point number
// without decimals: 7.0 gives 7.
#define OZR_EXPORT(mark, Int, R)                                                                            \
  template void precondition<R>(solve_arguments<Int>, void*, void*, solver_words&);                         \
  extern "C" OZR_API void ozr_pds_##mark##solve_tembrix(                                                    \
      const Int* columns, void* v, void* y, OZR_FACTOR_PARAMETERS(Int), const double*, solver_words* words, \
      void*, void* work, const Int* match_perm, const void* scaling, const Int* subtree_map, void*, void*,  \
      void*, Int) {                                                                                         \
    precondition<R>(                                                                                        \
        solve_arguments<Int>::of(columns, OZR_FACTOR_ARGUMENTS, work, match_perm, scaling, subtree_map), v, \
        y, *words);                                                                                         \
  }                                                                                                         \
  extern "C" OZR_API void ozr_pds_##mark##wr_test_cgs(const char*, const Int*, const R* values,             \
                                                      const Int* message_level, Int) {                      \
    report_iteration(*message_level, values[0], values[1]);                                                 \
  }
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT)

}  // namespace ozr::tembrix
