// The road of the distributed front door on which the matrix stays where it is: every rank keeps its own
// rows, and the layer's steps on a factor record analyse, factorise and solve. It takes rows that lie
// disjoint and in the order of the ranks, without a block size.
#pragma once

#include <memory>

#include "platform/core/tembrix_cluster/road.h"

namespace ozr_core::tembrix {

// Analyses. `own` is empty for a rank without rows.
template <class T, class Int>
std::unique_ptr<cluster_road<T, Int>> take_record_road(const communicator& ranks, const settings& chosen,
                                                       const door_call<Int>& call, ozr::range own);

}  // namespace ozr_core::tembrix
