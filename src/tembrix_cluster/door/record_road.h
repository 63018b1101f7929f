// The road of the distributed front door on which the matrix stays where it is: every rank keeps its own
// rows, and the layer's steps on a factor record analyse, factorise and solve. It takes rows that lie
// disjoint and in the order of the ranks, without a block size.
#pragma once

#include <memory>

#include "src/tembrix_cluster/door/road.h"

namespace ozr::tembrix::door {

// `given` are the rows that this rank gives.
template <class T, class Int>
std::unique_ptr<cluster_road<T, Int>> analyse_spread(const communicator& ranks, const settings& chosen,
                                                     ozr::range given, const door_call<Int>& call);

}  // namespace ozr::tembrix::door
