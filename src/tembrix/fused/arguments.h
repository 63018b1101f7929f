// What the fused drivers, the solve with their factor and the refinement around them are given.
#pragma once

#include "common/tembrix/records.h"

namespace ozr::tembrix {

// ia, ja and a are those of the analysed matrix as its caller lays them out; ia[0] is the base. x and b have
// one column, or in the `_nrhs` forms as many as the solver record's `rhs_count` says.
template <class Int>
struct fused_arguments {
  const Int* matrix_number;  // from 1
  const Int* phase;          // as at the front door; none analyses
  Int* control;
  const Int *ia, *ja;
  const void* a;
  const void* kernel_word;  // unread
  // With `control::low_rank` 1: a count, then pairs of a row from 0 and a spare word.
  const Int* changed_rows;
  void* x;
  const void* b;
  pds_handle<Int>* handle;
  const Int* message_level;  // 1 prints times
  Int* error;                // one of the two below, or a kernel's status
};

// The first also answers a solve without a factor.
inline constexpr int fused_without_memory = -2, fused_not_a_number = -13;

#define OZR_FUSED_PARAMETERS(Int)                                                                        \
  const Int *matrix_number, const Int *phase, Int *control, const Int *ia, const Int *ja, const void *a, \
      const void *kernel_word, const Int *changed_rows, void *x, const void *b,                          \
      ::ozr::tembrix::pds_handle<Int>*handle, const Int *message_level, Int *error
#define OZR_FUSED_ARGUMENTS \
  matrix_number, phase, control, ia, ja, a, kernel_word, changed_rows, x, b, handle, message_level, error

}  // namespace ozr::tembrix
