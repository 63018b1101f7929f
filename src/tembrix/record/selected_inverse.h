#pragma once

#include <cstdint>

#include "common/tembrix/records.h"

namespace ozr::tembrix {

// The diagonal blocks of the inverse, by columns, into `inverse_values`. Answers a status.
template <class T, class Int>
std::int32_t invert_diagonal_blocks(const pds_factor_record<Int>& record);

}  // namespace ozr::tembrix
