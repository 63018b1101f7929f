// Where each entry of the matrix goes in the factor.
#pragma once

#include "src/tembrix/door/analysis.h"

namespace ozr::tembrix::door {

// Fills the `entry_` tables of an analysis whose factor has its shape. With blocks, `matrix` is
// their pattern.
template <class Int>
void map_entries(analysis<Int>& a, const pattern<Int>& matrix, bool unsymmetric);

}  // namespace ozr::tembrix::door
