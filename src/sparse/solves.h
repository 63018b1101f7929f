// Triangular solves with a sparse matrix, as trsv, trsm, the LU smoother and their analyses share them.
#pragma once

#include "common/sparse/kernel_records.h"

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

// The function of a plan for the LU smoother: leaves of the matrix what each of its solves reads.
template <class T, class I>
using prepared_triangles = void(const handle<I>& matrix, smoother_solve<T, I>& solve);

// The reciprocals of an analysed diagonal; null when the call takes ones.
template <class T, class I>
const T* inverse_diagonal(const handle<I>& matrix, const descriptor& how) {
  return how.diagonal == diagonal_kind::unit ? nullptr
                                             : static_cast<const T*>(matrix.storage->diagonal->inv_diag);
}

}  // namespace ozr::sparse
