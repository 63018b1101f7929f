// Triangular solves with a sparse matrix, as trsv, trsm and their analysis share them.
#pragma once

#include "src/sparse/records.h"

namespace ozr::sparse {

// Y := alpha inv(op(A)) X. X and Y may be the same.
template <class T>
struct right_hand_sides {
  bool by_rows = false;  // both dense matrices are row-major
  std::int64_t columns = 1;
  T alpha;
  const T* x;
  std::int64_t ldx = 0;
  T* y;
  std::int64_t ldy = 0;
};

// The function of a plan for trsv or trsm. The descriptor is that of the call.
template <class T, class I>
using prepared_solve = status(const handle<I>& matrix, const plan_node<I>& plan, const descriptor& how,
                              const right_hand_sides<T>& sides);

}  // namespace ozr::sparse
