// The steps on a factor record as the layer's own drivers run them; preparation_steps.h tells what each reads
// and makes. They answer a status, and serve any number of ranks.
#pragma once

#include "common/core/record_data.h"
#include "src/tembrix/record/ranks.h"

namespace ozr::tembrix {

template <class Int>
std::int64_t make_graph(const record_ranks<Int>& ranks, core::record_allocator<Int> allocate);
// Rows that are each alike to the one before can differ a lot from end to end: a whole band joins, and so do all
// rows without neighbours. Where blocks are to be factorised, their rows must be alike to the first one, too.
enum class block_rule { alike_to_previous, alike_to_first };
template <class Int>
std::int32_t switch_to_blocks(const record_ranks<Int>& ranks, block_rule rule);
template <class Int>
std::int32_t make_full_pattern(const record_ranks<Int>& ranks);

// `rhs` into the factor's order in `work_vector`, and the solution out of it.
template <class T, class Int>
std::int32_t permute_in(const record_ranks<Int>& ranks);
template <class T, class Int>
std::int32_t permute_out(const record_ranks<Int>& ranks);
// The record's stage on `work_vector`.
template <class T, class Int>
std::int64_t substitute(const record_ranks<Int>& ranks, bool all_columns);
// All three.
template <class T, class Int>
std::int64_t solve_record(const record_ranks<Int>& ranks);
// As many steps as the control array asks for.
template <class T, class Int>
std::int64_t refine_record(const record_ranks<Int>& ranks);

}  // namespace ozr::tembrix
