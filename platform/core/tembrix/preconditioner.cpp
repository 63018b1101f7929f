// A factor as the preconditioner of an iteration. The factor's arrays are arguments 4 to 15 of the threaded
// solve, the crossing arrays begin with its arguments 18 to 21.
#include "common/core/preconditioner.h"

#include "common/core/output.h"
#include "common/tembrix/solve_arguments.h"
#include "ozr/types.h"
#include "platform/core/core.h"

namespace ozr_core::tembrix {
namespace {

using namespace ozr::tembrix;

// Becomes whatever pointer type the receiving parameter has, so the call needn't spell out the
// types of the solve step. Nothing checks the element type; it has to be right at the source.
struct any_array {
  void* address;
  template <class Element>
  operator Element*() const {
    return static_cast<Element*>(address);
  }
};

// Finds the threaded solve by the marks of width and precision and runs it over all stages and
// rows.
template <class Int, class R, class... Arrays>
void precondition(const Int* columns, void* v, void* y, solver_words& words, any_array work, any_array match,
                  any_array scaling, any_array map, Arrays... factor) {
  // The settings below go into a copy, so the iteration's own words keep theirs; only the error
  // flag is copied back.
  solver_words whole = words;
  whole.overwrite_rhs = whole.vbsr = 0;
  whole.solve_stage = stage::whole;
  // Stands as the result if the lookup finds no function and the solve is skipped.
  whole.error_flag = 1;
  const pds_partial_solve all_rows{};
  if (const auto solve = layer_function<threaded_solve_step<Int>*>("ozr_pds_%s%ssssslv_thr_tembrix",
                                                                   width_mark<Int>, precision_mark<R>)) {
    // The pack expands in the order of OZR_FACTOR_ARRAYS, which must therefore match the
    // parameters of the solve.
    solve(columns, v, y, any_array{factor}..., &whole, &all_rows, work, match, scaling, map, nullptr, nullptr,
          nullptr, nullptr, nullptr);
  }
  words.error_flag = whole.error_flag;
}

// The iteration number arrives as a floating-point element of the values, hence the format without
// decimals.
void report(int64_t message_level, double iteration, double measure) {
  if (message_level > 0)
    ozr::core::print(ozr::core::channel::output, " cgs-iteration:%3.0f%12.3e\n", iteration, measure);
}

}  // namespace

// The double pointer after the factor's arrays, the other unnamed pointers and the final integer
// are accepted for the signature's sake and dropped.
#define OZR_EXPORT(mark, Int, R)                                                                          \
  extern "C" OZR_API void ozr_pds_##mark##solve_tembrix(                                                  \
      const Int* columns, void* v, void* y, OZR_FACTOR_ARRAYS(OZR_UNREAD_PARAMETER), const double*,       \
      solver_words* words, void*, void* work, void* match, void* scaling, void* map, void*, void*, void*, \
      Int) {                                                                                              \
    precondition<Int, R>(columns, v, y, *words, {work}, {match}, {scaling}, {map},                        \
                         OZR_FACTOR_ARRAYS(OZR_UNREAD_ARGUMENT));                                         \
  }                                                                                                       \
  extern "C" OZR_API void ozr_pds_##mark##wr_test_cgs(const char*, const Int*, const R* values,           \
                                                      const Int* message_level, Int) {                    \
    report(*message_level, values[0], values[1]);                                                         \
  }
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT)

}  // namespace ozr_core::tembrix
