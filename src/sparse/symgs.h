// Steps of symmetric Gauss-Seidel, as symgs, symgs_mv and their analysis share them.
#pragma once

#include "common/sparse/kernel_records.h"

namespace ozr::sparse {

// x := alpha x, a step towards A x = b, then y := A x unless y is null.
template <class T>
struct gauss_seidel_step {
  T alpha;
  const T* b;
  T* x;
  T* y = nullptr;
};

// The function of a plan for symgs and symgs_mv.
template <class T, class I>
using prepared_step = status(const handle<I>& matrix, const plan_node<I>& plan,
                             const gauss_seidel_step<T>& step);

// Takes the rows one after the other. Where `read` mirrors entries, `rest` is room for a right-hand side. `diagonal` is
// that of a symmetric_sweep.
template <class T, class I>
void step_by_rows(const operand<T, I>& a, const interpretation& read, const gauss_seidel_step<T>& step,
                  T* rest = nullptr, const I* diagonal = nullptr);

}  // namespace ozr::sparse
