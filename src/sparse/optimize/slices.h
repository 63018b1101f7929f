// The entries of a matrix in the form in which sweeps read them.
#pragma once

#include "common/sparse/kernel_records.h"

namespace ozr::sparse {

// Makes sure that a schedule has the slices of one side of the diagonal, from the sorted rows of that side.
// More slots than the index type counts are refused like memory. After a failure nothing has changed.
template <class T, class I>
status ensure_slices(solve_schedule<I>& schedule, bool lower, const triangle_rows<T, I>& side);

// How many values the slices of a side hold for each entry of its rows, without those that make up for the time that
// the rows themselves take.
template <class I>
double padding_of(const solve_schedule<I>& schedule, bool lower, const triangle_pattern<I>& side);

}  // namespace ozr::sparse
