// The distributed solver's steps as the layer calls them. All ranks call them together. Those that answer a
// bool are false on all ranks when memory was refused on one.
#pragma once

#include <cstdint>

#include "src/tembrix_cluster/assembled/arguments.h"
#include "src/tembrix_cluster/communicator.h"

namespace ozr::tembrix {

// The ranks' rows as one matrix on rank 0, and the ranks' columns as whole ones there. The arrays are made,
// and are rank 0's. Which rows a rank has, the control array says.
template <class T, class Int>
bool assemble_matrix(const communicator& ranks, std::int64_t n, const Int* control, std::int64_t phase,
                     const Int* row_start, const Int* col_index, const T* values, Int** whole_row_start,
                     Int** whole_col_index, void** whole_values);
template <class T, class Int>
bool assemble_vectors(const communicator& ranks, std::int64_t n, std::int64_t columns, const Int* control,
                      const T* own, void** whole);
// Each rank gets its rows of rank 0's columns.
template <class T, class Int>
bool hand_out_vectors(const communicator& ranks, std::int64_t n, std::int64_t columns, const Int* control,
                      const T* whole, T* own);

// The columns of the factor of a graph, counted from 1 as its arrays are. They are null on ranks other than
// 0.
template <class Int>
struct counts_problem {
  const Int *row_start, *col_index, *perm, *inverse_perm, *parent;
  std::int64_t* total;
  Int *row_counts, *column_counts;
};
template <class Int>
bool count_together(const communicator& ranks, std::int64_t n, const counts_problem<Int>& given);

// Both write the error word of their arguments.
template <class T, class Int>
std::int64_t factorise_together(const cluster_factor_arguments<T, Int>& given, bool variable_blocks);
template <class T, class Int>
std::int64_t solve_together(const cluster_solve_arguments<T, Int>& given);

}  // namespace ozr::tembrix
