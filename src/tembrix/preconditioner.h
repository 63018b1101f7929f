// A factor as the preconditioner of an iteration.
#pragma once

#include <cstdint>

#include "src/tembrix/threaded_solve.h"

namespace ozr::tembrix {

// v = M^-1 y with the whole factor. Sets words.error_flag when it fails.
template <class R, class Int>
void precondition(solve_arguments<Int> factor, void* v, void* y, solver_words& words);

// Prints the number and the measure of an iteration, where messages are wanted.
void report_iteration(std::int64_t message_level, double iteration, double measure);

}  // namespace ozr::tembrix
