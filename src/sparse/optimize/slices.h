// The entries of a matrix in the form in which sweeps read them.
#pragma once

#include "common/sparse/kernel_records.h"

namespace ozr::sparse {

// Makes sure that a schedule has the slices of one side of the diagonal, from the sorted rows of that side.
// More slots than the index type counts are refused like memory. After a failure nothing has changed.
template <class T, class I>
status ensure_slices(solve_schedule<I>& schedule, bool lower, const triangle_rows<T, I>& side);

// What a sweep of one thread takes for one side of the diagonal, measured in entries that it reads row by row.
struct sweep_costs {
  double row, surprise;  // by rows; a surprise is the end of a row that the processor can't foresee
  double packed_row, outer, inner;  // along slices, with their slots
  // An entry of a long row. Steps count none: they lie in short rows on the other side, too, and save as much there.
  double apart;
};
inline constexpr sweep_costs solve_costs = {2.8, 13, 3.3, 3, 10, 1.3}, step_costs = {1, 3, 1.5, 2, 4, 0};

// The share of the time that slices save one thread; below 0 where they lose.
template <class I>
double gain_of_slices(const triangle_pattern<I>& side, bool lower, std::int64_t rows,
                      const sweep_costs& costs);

}  // namespace ozr::sparse
