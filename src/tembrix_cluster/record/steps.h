// The further steps of the distributed solver on a factor record, as in src/tembrix/record/steps.h.
#pragma once

#include "src/tembrix/record/steps.h"

namespace ozr::tembrix {

// The analysis, in this order. Steps on the record alone exchange nothing.
template <class Int>
std::int64_t lay_out_factor(const record_ranks<Int>& ranks, core::record_allocator<Int> allocate);
template <class Int>
std::int32_t count_sources(pds_factor_record<Int>& record);
template <class Int>
std::int64_t list_updates(const record_ranks<Int>& ranks, core::record_allocator<Int> allocate);
template <class Int>
std::int32_t map_triangle(pds_factor_record<Int>& record);
template <class Int>
std::int32_t map_both_triangles(pds_factor_record<Int>& record);

// The factorisation.
template <class T, class Int>
std::int64_t copy_values(const record_ranks<Int>& ranks, core::record_allocator<Int> allocate);
// By what sizes the record's pivot threshold counts: exponents of all scalar rows of the factor, then of its columns.
// Null: by itself.
template <class T, class Int>
std::int64_t factorise_record(const record_ranks<Int>& ranks, const std::int16_t* line_sizes);

}  // namespace ozr::tembrix
