// Products of a sparse matrix with a vector or a dense matrix, as the routines share them.
#pragma once

#include "common/core/sparse_kernels.h"
#include "common/sparse/descriptor.h"

namespace ozr::sparse {

// Shares out lines that give rows of the output among the threads. Where several lines add to one element,
// one thread does everything, so that sums come out the same for every budget.
template <class T, class I>
void multiply(const dense_product<T, I>& product);

// The function of a plan for mv, dotmv or mm. The product reads the matrix as the call asks, and comes
// without its sparse operand, which the plan supplies.
template <class T, class I>
using prepared_product = status(const handle<I>& matrix, const plan_node<I>& plan,
                                const dense_product<T, I>& product);

// The product that the plan has prepared. Without one it works on the matrix as it is stored. A pattern
// without values is unsupported.
template <class T, class I>
status multiply(const handle<I>& matrix, const plan_node<I>* plan, operation op, const descriptor& how,
                const dense_product<T, I>& product);

// y := alpha op(A) x + beta y, by a plan from the given list
template <class T, class I>
status mv(const handle<I>* matrix, plan_list plans, operation op, const descriptor& how, T alpha, const T* x,
          T beta, T* y);

}  // namespace ozr::sparse
