// The answers that steer drivers, which tests may set through the core.
#pragma once

#include <cstdint>

extern "C" std::int64_t core_ozr_core_tuned(const char* question, std::int64_t answer);

namespace ozr::core {

// The given answer, unless a test has set another one to this question.
inline std::int64_t tuned(const char* question, std::int64_t answer) {
  return core_ozr_core_tuned(question, answer);
}

// What drivers of LAPACK ask about a routine. The core knows questions by their numbers; what 3 asks depends on the
// routine.
enum class query : std::int64_t {
  block = 1,               // how many lines make a block
  least_block = 2,         // how many a block needs to be worth it
  way = 3,                 // getrf: blocks on all threads (0) or on one (2), or LAPACK's own way (1)
  shortest_in_blocks = 3,  // geqrf: from which shorter side on blocks are worth it
  most_as_they_come = 3,   // up to how many reflectors, or lines to rotate, nothing is gathered into blocks
  largest_alone = 3,       // up to which order one thread is best
  largest_shared = 3,      // latrd: up to which order threads share the work
  longest_run = 17         // how many block columns one job updates at most
};

// And about the QR factorisation of tall matrices: the height of a chunk as a multiple of n, and the most ranges.
enum class tall_qr_query : std::int64_t { height = 2, ranges = 6 };

}  // namespace ozr::core
