// The factor's arrays are arguments 4 to 15 of the threaded solve, the crossing arrays begin with its
// arguments 18 to 21.
#include "src/tembrix/preconditioner.h"

#include "common/core/output.h"
#include "src/tembrix/threaded_solve.h"

namespace ozr::tembrix {
namespace {

struct any_array {
  void* address;
  template <class Element>
  operator Element*() const {
    return static_cast<Element*>(address);
  }
};

template <class Int, class... Arrays>
void precondition(threaded_solve_step<Int>* solve, const Int* columns, void* v, void* y, solver_words& words,
                  any_array work, any_array match, any_array scaling, any_array map, Arrays... factor) {
  solver_words whole = words;
  whole.overwrite_rhs = whole.vbsr = 0;
  whole.solve_stage = stage::whole;
  const pds_partial_solve all_rows{};
  solve(columns, v, y, any_array{factor}..., &whole, &all_rows, work, match, scaling, map, nullptr, nullptr,
        nullptr, nullptr, nullptr);
  words.error_flag = whole.error_flag;
}

void report(int64_t message_level, double iteration, double measure) {
  if (message_level > 0)
    core::print(core::channel::output, " cgs-iteration:%3.0f%12.3e\n", iteration, measure);
}

}  // namespace

#define OZR_EXPORT(mark, Int, R)                                                                             \
  void ozr_pds_##mark##solve_tembrix(const Int* columns, void* v, void* y,                                   \
                                     OZR_FACTOR_ARRAYS(OZR_UNREAD_PARAMETER), const double*,                 \
                                     solver_words* words, void*, void* work, void* match, void* scaling,     \
                                     void* map, void*, void*, void*, Int) {                                  \
    precondition<Int>(ozr_pds_##mark##sssslv_thr_tembrix, columns, v, y, *words, {work}, {match}, {scaling}, \
                      {map}, OZR_FACTOR_ARRAYS(OZR_UNREAD_ARGUMENT));                                        \
  }                                                                                                          \
  void ozr_pds_##mark##wr_test_cgs(const char*, const Int*, const R* values, const Int* message_level,       \
                                   Int) {                                                                    \
    report(*message_level, values[0], values[1]);                                                            \
  }
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT)

}  // namespace ozr::tembrix
