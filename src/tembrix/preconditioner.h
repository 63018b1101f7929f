// A factor as the preconditioner of an iteration.
#pragma once

#include <cstdint>

#include "common/tembrix/builds.h"
#include "common/tembrix/records.h"
#include "ozr/types.h"

// The arguments that lead from the iteration's caller to the solve, unread: the factor's arrays, and what the
// vectors cross with.
#define OZR_FACTOR_ARRAYS(X) \
  X(f1), X(f2), X(f3), X(f4), X(f5), X(f6), X(f7), X(f8), X(f9), X(f10), X(f11), X(f12)
#define OZR_CROSSING_ARRAYS(X) X(c1), X(c2), X(c3), X(c4), X(c5), X(c6), X(c7)
#define OZR_UNREAD_PARAMETER(name) void* name
#define OZR_UNREAD_ARGUMENT(name) name

namespace ozr::tembrix {

// `solve` writes v = M^-1 y and sets words->error_flag when it fails. `report` prints the number and the
// measure of an iteration, where messages are wanted.
template <class Int, class R>
struct preconditioner;

#define OZR_DECLARE(mark, Int, R)                                                                            \
  extern "C" OZR_API void ozr_pds_##mark##solve_tembrix(                                                     \
      const Int* columns, void* v, void* y, OZR_FACTOR_ARRAYS(OZR_UNREAD_PARAMETER), const double* reals,    \
      solver_words* words, void* partial, OZR_CROSSING_ARRAYS(OZR_UNREAD_PARAMETER), Int);                   \
  extern "C" OZR_API void ozr_pds_##mark##wr_test_cgs(const char* format, const Int* count, const R* values, \
                                                      const Int* message_level, Int format_length);          \
  template <>                                                                                                \
  struct preconditioner<Int, R> {                                                                            \
    static constexpr auto* solve = ozr_pds_##mark##solve_tembrix;                                            \
    static constexpr auto* report = ozr_pds_##mark##wr_test_cgs;                                             \
  };
OZR_FOR_TEMBRIX_BUILDS(OZR_DECLARE)
#undef OZR_DECLARE

}  // namespace ozr::tembrix
