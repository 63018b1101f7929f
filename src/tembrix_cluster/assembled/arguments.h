// What the distributed factorisation and solve are given, by name. As in factor_arguments.h each list of
// arguments stands once. All go by address but the communicator's handle.
//
// Every rank passes the same scalars. Rank 0 passes the arrays; what the others pass for them is never read
// by the factorisation, and comes from their structure_copy for the solve.
#pragma once

#include <cstdint>

#include "src/tembrix/factor_arguments.h"
#include "src/tembrix_cluster/assembled/structure_copy.h"

namespace ozr::tembrix {

// Of the in-core arguments, `value_scale_index` is also the matrix's column numbers. `lower_values` and
// `upper_values` take rank 0's share only. The error word becomes 0, the matrix column without a pivot, or
// -2. Rank 0's flags are set for its own supernodes once the arithmetic has begun, so that a -2 with flags
// set is a stop by the progress handler. With pivoting 2, rank 0 gets all pivots and the sums of
// the statistics.
template <class T, class Int>
struct cluster_factor_arguments : factor_arguments<T, Int> {
  std::int32_t handle = core::this_process_alone;
  structure_copy<T, Int>* copy = nullptr;  // not on rank 0
  const Int* factor_number = nullptr;      // from 1; not on rank 0

  const Int* row_start = nullptr;  // of the matrix
  // The leaves in ascending order, all above them, then the separators in preorder: pairs of a first and a
  // last supernode. These are numbered leaves first, then level by level.
  const Int* node_table = nullptr;
  Int leaves = 1;
  // Of the two arrays of values, in blocks; that of L in values when its blocks are variable.
  const std::int64_t *lower_length = nullptr, *upper_length = nullptr;
  const std::int64_t* update_count = nullptr;  // the length of update_source and update_rows
  // For each source its first row in each of its targets, and its rows from there on. They are only
  // passed on.
  const std::int64_t* target_start = nullptr;
  const Int *target_first_row = nullptr, *target_rows = nullptr;
  // Variable blocks. `block_size`, argument 57, must then be the rows of the largest, which sizes the scratch:
  // with less, memory is ruined.
  const std::int64_t* vbsr_row_offset = nullptr;  // only passed on; may be null
  const std::int64_t* value_count = nullptr;
};

// x has the right-hand sides on rank 0, in the factor's order, and gets the solutions. Elsewhere it
// is scratch.
template <class T, class Int>
struct cluster_solve_arguments {
  std::int32_t handle = core::this_process_alone;
  const rank_descriptor* descriptor = nullptr;  // this and the three tables: not on rank 0
  const Int *node_table = nullptr, *range_table = nullptr, *rank_tree = nullptr;
  Int leaves = 1;

  Int supernode_count = 0, order = 0, block_size = 1;
  const Int *supernode_first_column = nullptr, *row_indices = nullptr;
  const std::int64_t *row_index_start = nullptr, *lower_pointer = nullptr, *upper_pointer = nullptr;
  const std::int64_t *vbsr_lower_pointer = nullptr, *vbsr_point_start = nullptr;
  const T *lower_values = nullptr, *upper_values = nullptr;
  const Int *row_pivots = nullptr, *col_pivots = nullptr;
  Int unsymmetric = 0, pivoting = 0, row_interchanges = 1, conjugation_sign = 1;

  Int stage = stage::whole;
  Int op = 0;  // 1 transposed, 2 conjugate-transposed
  Int nrhs = 1;
  T* x = nullptr;
  // Only in the list for one column: 0 for the supernodes of leaves that the rank swept forward alone, else
  // -1.
  Int* marks = nullptr;
  Int* error = nullptr;  // 0 or -2
};

// X(name) is a member that goes by address, H(name) one that goes by value, _ a place that isn't read.
// clang-format off

// ..blkl_ctembrix_* and ..blkl_ctembrix_vbsr_*, which answer the status of their closing barrier.
#define OZR_CLUSTER_FACTOR_ARGUMENTS(X, H, _)                                                              \
  /*  1 */ X(copy), X(row_start), X(value_scale_index), X(matrix_values), _,                               \
  /*  6 */ X(order), X(supernode_count), X(lower_length), _, X(row_index_start),                           \
  /* 11 */ X(row_indices), X(lower_pointer), X(lower_values), _, _,                                        \
  /* 16 */ _, _, X(update_marker), X(update_start), X(column_supernode),                                   \
  /* 21 */ X(supernode_first_column), X(row_pivots), X(entry_start), X(entry_target), X(entry_value),      \
  /* 26 */ X(unpermuted_index), _, X(node_table), X(leaves), X(message_level),                             \
  /* 31 */ X(error), X(upper_length), X(upper_pointer), X(upper_values), X(upper_entry_start),             \
  /* 36 */ X(upper_entry_target), X(col_pivots), X(bad_pivots), X(pivot_threshold), X(scaling_factors),    \
  /* 41 */ X(row_interchanges), X(scaling_enabled), X(negative_pivots), X(positive_pivots),                \
  /* 45 */ X(entry_row_scale), X(update_count), X(factored), X(target_start), X(target_first_row),         \
  /* 50 */ X(target_rows), X(update_source), X(update_rows), X(unsymmetric), X(pivoting),                  \
  /* 55 */ X(conjugation_sign), X(factor_number), X(block_size), H(handle)
#define OZR_VBSR_CLUSTER_FACTOR_ARGUMENTS(X, H, _)                                                         \
  OZR_CLUSTER_FACTOR_ARGUMENTS(X, H, _),                                                                   \
  /* 59 */ X(vbsr_lower_pointer), X(vbsr_row_offset), X(value_block_start), X(vbsr_point_start), X(value_count)

#define OZR_SOLVE_FACTOR_ARGUMENTS(X, _)                                                                   \
  /*  1 */ X(descriptor), X(order), _, X(nrhs), _,                                                         \
  /*  6 */ X(supernode_count), X(supernode_first_column), X(row_index_start), X(row_indices),              \
  /* 10 */ X(lower_pointer), X(lower_values), X(upper_pointer), X(upper_values), X(row_pivots),            \
  /* 15 */ X(col_pivots), X(x), X(row_interchanges)
#define OZR_SOLVE_TREE_ARGUMENTS(X, H)                                                                     \
  X(leaves), X(node_table), X(range_table), X(rank_tree), X(unsymmetric), X(pivoting), X(conjugation_sign), \
  X(stage), X(op), X(block_size), X(error), H(handle)
#define OZR_SOLVE_VBSR_ARGUMENTS(X, _) X(vbsr_lower_pointer), _, X(vbsr_point_start)

// These answer their error word, and take any number of columns.
// ..slv_omp_* and ..slv_omp_vbsr_*: between single stages rows stand without the interchanges of a factor with a D.
#define OZR_CLUSTER_SOLVE_ARGUMENTS(X, H, _) \
  OZR_SOLVE_FACTOR_ARGUMENTS(X, _), X(marks), OZR_SOLVE_TREE_ARGUMENTS(X, H)
// ..slv_omp_nrhs_* and ..slv_omp_nrhs_vbsr_*: there they stay interchanged.
#define OZR_CLUSTER_NRHS_SOLVE_ARGUMENTS(X, H, _) \
  OZR_SOLVE_FACTOR_ARGUMENTS(X, _), OZR_SOLVE_TREE_ARGUMENTS(X, H)
#define OZR_VBSR_CLUSTER_SOLVE_ARGUMENTS(X, H, _) \
  OZR_CLUSTER_SOLVE_ARGUMENTS(X, H, _), OZR_SOLVE_VBSR_ARGUMENTS(X, _)
#define OZR_VBSR_CLUSTER_NRHS_SOLVE_ARGUMENTS(X, H, _) \
  OZR_CLUSTER_NRHS_SOLVE_ARGUMENTS(X, H, _), OZR_SOLVE_VBSR_ARGUMENTS(X, _)
// clang-format on

#define OZR_HANDLE_PARAMETER(name) std::int32_t name
#define OZR_CLUSTER_PARAMETERS(LIST) LIST(OZR_LAUNCHER_PARAMETER, OZR_HANDLE_PARAMETER, const void*)

}  // namespace ozr::tembrix
