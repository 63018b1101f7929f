// Eigenpairs at one end of a spectrum, by the Krylov-Schur method.
#pragma once

#include "common/work_time.h"
#include "src/eigen/linear_operator.h"
#include "src/eigen/request.h"

namespace ozr::eigen {

inline constexpr std::int64_t default_restarts = 10000;

// What knows the entries of the matrix, and so another way to the same pairs, for a run that gets nowhere.
template <class T>
class way_out {
 public:
  // Whether rounding errors may leave such a length of A x - value B x over that of B x, for values up to `largest`.
  virtual bool is_rounding(const request<T>& asked, T residual, T largest, const T* x) = 0;
  // Steps between the rows of the matrix that lie farthest apart, each from a row to one that it has an entry with. 0 where
  // finding out may take longer than `most`.
  virtual std::int64_t depth(work_time most) = 0;
  // Fails where that would take longer than `most`, or did fail before. Pairs that it finds are right. `has_copies` says
  // that many values are multiple.
  virtual outcome take(const request<T>& asked, work_time most, bool has_copies) = 0;

 protected:
  ~way_out() = default;
};

// Finds as many as are wanted, or fails at the iteration limit. Takes the other way, if there is one and restarts
// aren't limited, once it has spent as much as that costs, or at once where it surely would. After a failure the
// request's arrays are as they were, or hold the best approximations for those who take them.
template <class T>
outcome krylov_schur(linear_operator<T>& op, const request<T>& asked, way_out<T>* other = nullptr);

}  // namespace ozr::eigen
