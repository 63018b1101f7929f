// The ways in which the front door has a factor made and solved with. All throw a `failure`.
#pragma once

#include <cstdint>

#include "src/tembrix/door/problem.h"

namespace ozr::tembrix::door {

// Columns of order() rows in the caller's order. `b` is only read, and is another array than `x`.
template <class T>
struct solve_request {
  int64_t columns;
  const T* b;
  T* x;
  int64_t op = 0;  // as in the control array
  int stage = stage::whole;
  int64_t partial_mode = 0;

  bool is_whole() const { return stage == stage::whole && partial_mode == 0; }
};

// In memory, on several threads where that pays. `schur_block` receives S where the analysis was made for
// one. With `reached` only these supernodes are made anew, if any: the values of the others haven't changed.
template <class T, class Int>
void factorise_in_core(const problem<T, Int>& given, kept_factor<T, Int>& kept, T* schur_block,
                       const workspace<Int>& reached = {});
template <class T, class Int>
void solve_in_core(const problem<T, Int>& given, const kept_factor<T, Int>& kept,
                   const solve_request<T>& request);

}  // namespace ozr::tembrix::door
