// The road for any input: rank 0 collects the matrix and analyses it as on one process, and the layer's
// drivers with argument lists spread the factor over the ranks.
#pragma once

#include <memory>

#include "src/tembrix_cluster/door/road.h"

namespace ozr::tembrix::door {

// Not for marked rows, nor for a factor in a file.
template <class T, class Int>
std::unique_ptr<cluster_road<T, Int>> analyse_assembled(const communicator& ranks, const settings& chosen,
                                                        const given_rows& rows, const door_call<Int>& call);

}  // namespace ozr::tembrix::door
