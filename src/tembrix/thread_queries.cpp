// What the solver's drivers ask about threads, and the counters from which callers draw panels.
#include <cstdint>

#include "common/tembrix/builds.h"
#include "ozr/service.h"
#include "src/runtime/budget.h"

namespace {

// A plain load and store: callers that share a counter take turns themselves.
void draw_panel(int64_t& panel, int64_t& counter, int32_t mode, int64_t step) {
  if (mode != 0 && mode != 1) return;
  panel = counter;
  counter += step;
}

}  // namespace

extern "C" OZR_API int64_t ozr_pds_get_dynamic_tembrix() { return ozr_serv_get_dynamic(); }

// The last two answer for drivers that run one thread a process.
#define OZR_EXPORT_QUERIES(w, Int)                                                         \
  extern "C" OZR_API Int ozr_pds_##w##pds_get_num_threads(Int* count) {                    \
    return *count = ozr::thread_budget();                                                  \
  }                                                                                        \
  extern "C" OZR_API void ozr_pds_##w##pds_get_omp_num_threads(Int* count) { *count = 1; } \
  extern "C" OZR_API void ozr_cpds_##w##cpds_get_num_threads(Int* count) { *count = 1; }
OZR_FOR_TEMBRIX_WIDTHS(OZR_EXPORT_QUERIES)

#define OZR_EXPORT_COUNTERS(b, Int, R)                                                                 \
  extern "C" OZR_API void ozr_pds_##b##get_panel(int64_t* panel, int64_t* counter, int32_t mode) {     \
    draw_panel(*panel, *counter, mode, 1);                                                             \
  }                                                                                                    \
  extern "C" OZR_API void ozr_pds_##b##get_inv_panel(int64_t* panel, int64_t* counter, int32_t mode) { \
    draw_panel(*panel, *counter, mode, -1);                                                            \
  }
OZR_FOR_TEMBRIX_BUILDS(OZR_EXPORT_COUNTERS)
