// The answers that steer drivers, which tests may set through the core.
#pragma once

#include <cstdint>

extern "C" std::int64_t core_ozr_core_tuned(const char* question, std::int64_t answer);

namespace ozr::core {

// The given answer, unless a test has set another one to this question.
inline std::int64_t tuned(const char* question, std::int64_t answer) {
  return core_ozr_core_tuned(question, answer);
}

}  // namespace ozr::core
