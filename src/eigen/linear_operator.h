// What the solvers know of a problem.
#pragma once

#include <cstdint>

#include "common/work_time.h"
#include "src/eigen/request.h"

namespace ozr::eigen {

// The inner product in which an operator is symmetric.
enum class symmetry {
  plain,
  weighted,  // x'By
  none
};

// The operator of A x = value B x, which is inv(B) A. Unless a class says otherwise, B is the identity.
template <class T>
class linear_operator {
 public:
  explicit linear_operator(std::int64_t order) : order(order) {}
  linear_operator(const linear_operator&) = delete;

  virtual symmetry symmetric_in() const { return symmetry::plain; }

  // Of a product with one vector, on one core.
  virtual work_time product_time() const { return {}; }
  // Of telling the entries of A, at most.
  virtual work_time entries_time() const { return 20 * product_time(); }

  // y := Op x. Blocks of several vectors have no gaps, and lie as the class says.
  virtual status apply(const T* x, T* y, std::int64_t columns) = 0;

  // Makes B y known to `weighted`.
  virtual status weigh(const T*) { return status::success; }

  // B y, for the vector that was last weighed or that last came out of `apply`.
  virtual const T* weighted(const T* y) const { return y; }

  // About the norm of B.
  virtual T weight() const { return 1; }

  // y := A x, and x is weighed: the two sides of the eigenvalue equation.
  virtual status sides(const T* x, T* y) { return apply(x, y, 1); }

  const std::int64_t order;

 protected:
  ~linear_operator() = default;
};

}  // namespace ozr::eigen
