// The front door of the direct solver, for the library's own use.
#pragma once

#include <cstdint>

#include "ozr/tembrix.h"

extern "C" decltype(ozr_pds_tembrix) core_ozr_pds_tembrix;

namespace ozr::core {

// With one factor, no marked rows and no messages; the control array must leave b alone. Returns the error
// word.
inline std::int64_t direct_solver(void* handle, std::int64_t type, std::int64_t phase, std::int64_t n,
                                  const void* a, const std::int64_t* ia, const std::int64_t* ja,
                                  std::int64_t columns, std::int64_t* control, const void* b, void* x) {
  const std::int64_t one = 1, silent = 0;
  std::int64_t error = 0;
  core_ozr_pds_tembrix(handle, &one, &one, &type, &phase, &n, a, ia, ja, nullptr, &columns, control, &silent,
                       const_cast<void*>(b), x, &error);
  return error;
}

}  // namespace ozr::core
