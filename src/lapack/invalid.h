// Refused calls.
#pragma once

#include <cstdint>

#include "common/core/lapack.h"
#include "common/core/services.h"

namespace ozr::lapack {

// Tells the error handler which argument of a routine is invalid. The answer is `info`.
template <class T>
std::int64_t refuse(const char* routine, std::int64_t position) {
  core::report_invalid(core::routine_name<T>(routine), position);
  return -position;
}

}  // namespace ozr::lapack
