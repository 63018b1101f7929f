// How this folder mends LAPACK.
//
// Where the core has a function __wrap_NAME, the linker sends every call of NAME there, and NAME itself is called
// __real_NAME (platform/CMakeLists.txt, platform/core/make_labels.sh). Each file is about one family of routines, and tells
// what goes wrong there; block_reflectors.cpp only saves time. All of it was seen in OpenBLAS 0.3.21. To find out whether a
// newer one still needs a mend, take out the line that stamps its names, and run the tests of lapack and core: while it is
// needed, one of them fails.
#pragma once

#include <algorithm>
#include <cstddef>
#include <type_traits>

#include "common/core/lapack.h"
#include "common/workspace.h"
#include "ozr/lapack_core.h"

// Declares the original and what takes its place.
#define OZR_ORIGINAL(name) extern "C" decltype(ozr_lapack_##name) __real_##name##_, __wrap_##name##_;

namespace ozr_core {

// Compiled Fortran expects the length of each letter behind the arguments. Those that are too many do no harm.
template <class Result, class... Parameters>
Result call(Result (*routine)(Parameters...), std::type_identity_t<Parameters>... arguments) {
  using size = std::size_t;
  using with_lengths = Result(Parameters..., size, size, size, size, size, size);
  return reinterpret_cast<with_lengths*>(reinterpret_cast<void*>(routine))(arguments..., 1, 1, 1, 1, 1, 1);
}

// Calls run(work, its length) with the caller's workspace or, where that is shorter than it must be, with another.
template <class T, class Run>
void with_length(int64_t needed, T* work, const int64_t* lwork, int64_t* info, const Run& run) {
  if (*lwork >= needed) return run(work, lwork);
  const ozr::workspace<T> longer(needed);
  *info = ozr::core::kernel_failed;
  if (!longer) return;
  run(longer.data(), &needed);
  *work = longer[0];
}

// Calls solve(B). Some solvers work on a first right side where there is none, so they get one.
template <class T, class Solve>
void with_right_side(int64_t rows, int64_t nrhs, T* b, int64_t* info, const Solve& solve) {
  if (nrhs != 0) return solve(b);
  const auto zeros = ozr::workspace<T>::zeroed(std::max<int64_t>(rows, 0));
  *info = ozr::core::kernel_failed;
  if (zeros) solve(zeros.data());
}

}  // namespace ozr_core
