// The front door's road for a factor that lies in a file. All throw a `failure`.
#pragma once

#include "src/tembrix/door/in_core_road.h"
#include "src/tembrix/door/stored_factor.h"
#include "src/tembrix/right_hand_sides.h"

namespace ozr::tembrix::door {

template <class T, class Int>
class out_of_core_road {
 public:
  // Makes the file. The lists that go there are taken from the analysis, which should
  // have one leaf: a postorder is cut best.
  explicit out_of_core_road(problem<T, Int>& given);

  // `next_solve` is the solve that follows at once, or has no columns. For one column the forward sweep is
  // made now, while the panels are in memory.
  void factorise(kept_factor<T, Int>& kept, const solve_request<T>& next_solve, Int message_level);
  void solve(const kept_factor<T, Int>& kept, const solve_request<T>& request);

 private:
  vector_sides<real_of<T>, Int> sides_of(const solve_request<T>& request) const;
  void gather(const solve_request<T>& request, T* to) const;
  void scatter(const solve_request<T>& request) const;

  // Answers an error.
  int run_driver(kept_factor<T, Int>& kept, const solve_request<T>& next_solve, Int message_level);

  const problem<T, Int>& given_;
  int64_t window_bytes_;
  stored_factor<T, Int> factor_;
  workspace<T> forwarded_;  // from a factorisation to its next solve
};

}  // namespace ozr::tembrix::door
