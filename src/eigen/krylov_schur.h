// Eigenpairs at one end of a spectrum, by the Krylov-Schur method.
#pragma once

#include "common/work_time.h"
#include "src/eigen/linear_operator.h"
#include "src/eigen/request.h"

namespace ozr::eigen {

inline constexpr std::int64_t default_restarts = 10000;

// Another way to the same pairs, for a run that gets nowhere.
template <class T>
class way_out {
 public:
  // Steps between the rows of the matrix that lie farthest apart, each from a row to one that it has an entry with. 0 where
  // finding out may take longer than `most`.
  virtual std::int64_t depth(work_time most) = 0;
  // Fails where that would take longer than `most`, or did fail before. As long as the run hasn't begun, little is known of
  // the values.
  virtual outcome take(const request<T>& asked, work_time most, bool has_begun) = 0;

 protected:
  ~way_out() = default;
};

// Finds as many as are wanted, or fails at the iteration limit. Takes the other way, if there is one and restarts
// aren't limited, once it has spent as much as that costs, or at once where it surely would. After a failure the
// request's arrays are as they were, or hold the best approximations for those who take them.
template <class T>
outcome krylov_schur(linear_operator<T>& op, const request<T>& asked, way_out<T>* other = nullptr);

}  // namespace ozr::eigen
