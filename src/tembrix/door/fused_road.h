// The front door's way through the fused drivers, for calls that go by a list of changed rows. It runs on the
// calling thread. All throw a `failure`.
#pragma once

#include <cstdint>

#include "src/tembrix/door/fused_state.h"
#include "src/tembrix/door/roads.h"

namespace ozr::tembrix::door {

// `solved` is a whole solve to be made in the same call, or has no columns.
template <class T, class Int>
void factorise_fused(fused_state<T, Int>& state, const door_call<Int>& call, const solve_request<T>& solved);

template <class T, class Int>
void solve_fused(fused_state<T, Int>& state, const door_call<Int>& call, const solve_request<T>& request);

// At most the steps that the control array asks for; it is told how many were made.
template <class T, class Int>
void refine_fused(fused_state<T, Int>& state, const door_call<Int>& call, const solve_request<T>& request);

// The leaves of the drivers' subtree map. They gain nothing from more than one.
int64_t leaves_for_fused_drivers();

}  // namespace ozr::tembrix::door
