// What the steps that prepare a factorisation answer, read and make. In a name, {w} is the mark of the width, {b}
// that of the width and then the precision, {f} that of the field (builds.h).
#pragma once

#include <cstdint>

#include "common/tembrix/records.h"

namespace ozr::tembrix {

namespace step_status {
inline constexpr std::int32_t no_block_lists = -1;  // no memory for them
inline constexpr std::int32_t no_memory = -2;       // also for what the integers can't count
inline constexpr std::int32_t not_definite = -4;
}  // namespace step_status

// A step finds all in the record and answers a status. Contents count from 0. An array that a step "makes" is counted
// (record_memory.h) and replaces the counted one in its field; the others are the caller's.
//
// ozr_pds_{b}pds_create_pattern_for_metis_omp: the graph of A + A' without the diagonal.
//   Reads dimension n, local_rows n, first_local_row 0, last_local_row n - 1, process_count 1, both_triangles,
//   input_row_starts and input_columns (ascending, without repeats).
//   Fills off_diagonal_count; n + 1 entries of graph_row_starts, graph_row_starts_copy, full_row_starts and
//   transposed_row_starts; transposed_rows (one for each entry); 2 of process_ranges and process_prefix; n of
//   process_work and supernode_words.
//   Makes graph_columns and, with both triangles, graph_row_starts.
// ozr_pds_{b}pds_create_vbsr_omp: joins similar rows to blocks and puts their graph in the place of that one.
//   Reads what that step left, positions 30, 35 and 36 of control and, with 30 or 35, row_marker.
//   Makes row_to_block, block_partition, process_prefix, the graph's four arrays and, with both triangles,
//   block_pattern_*. Sets the saved_* fields, and releases the four work arrays. vbsr_marker is the caller's.
// ozr_pds_{b}pds_nnz_count_omp: the entries of each column of L, with the diagonal.
//   Reads dimension, first_local_row, last_local_row, graph_row_starts, graph_columns, perm, iperm and
//   tree_parent (by positions). Fills column_counts.
// ozr_pds_{b}pds_create_full_ja_omp: after the switch to blocks, the columns of all rows in the order of
//   scalar_perm. Makes full_pattern.
// ozr_pds_{b}pds_copy_a2l_value_omp_{f}: with vbsr_marker, the input's rows as dense blocks. Makes value_storage.
// ozr_pds_{b}pds_fwd_perm_sol_{f}, ozr_pds_{b}pds_bwd_perm_sol_{f}: rhs into work_vector, and that into solution
//   (rhs with position 5). They read rank, nrhs, positions 5 and 30, trailing_size, and dimension, perm, iperm or,
//   with vbsr_marker, saved_dimension, scalar_perm, scalar_iperm.
// ozr_cpds_{b}my_metis_omp: the order of the distributed solver, the same on all ranks. Reads dimension, local_rows,
//   graph_row_starts and graph_columns. Fills perm with the position of each row. The 2 level_pair_count sizes are
//   the rows in the nodes of the top group_pair_count levels of the tree, deepest level first: whole subtrees there,
//   separators above. Within a level the nodes that were cut or are leaves follow each other without gaps, and the
//   rest is 0.

// The following take their arrays one by one. All contents count from 1.

// ozr_pds_{w}ladj_mod_tembrix: the pattern without its diagonal; `symmetry` 1 mirrors an upper triangle.
template <class Int>
using adjacency_step = Int (*)(const Int* n, const void*, const void*, const void*, const Int* one_sweep,
                               const Int* ia, const Int* ja, const void*, Int* row_start, Int* neighbours,
                               Int* work, const Int* symmetry);

// ozr_pds_{w}lnnt_tembrix: the entries of L by rows (without the diagonal), by columns and in all, on
// all cores.
template <class Int>
using factor_counts_step = void (*)(const Int* n, const Int* row_start, const Int* neighbours,
                                    const Int* perm, const Int* iperm, const Int* parent, std::int64_t* total,
                                    Int* row_counts, Int* column_counts, const void*, Int* error);

// ozr_pds_{w}invs_perm_mod_tembrix: for each column of L the entries of an upper triangle (diagonal first)
// that belong there. `target` is the position in the factor, negated where the input holds the entry
// transposed; `source` that in ja; `input_row` is written with `wants_rows`. These have an element for each
// entry, `column_start` and `pattern_start` n + 1, `work` n, the other two pattern arrays one for each entry
// of both triangles.
template <class Int>
using entry_map_step = void (*)(const Int* n, const Int* ia, const Int* ja, const Int* perm, const Int* iperm,
                                const Int* supernode_count, const Int* supernode_first_column, const void*,
                                const std::int64_t* row_index_start, const Int* row_indices,
                                const std::int64_t* lower_pointer, Int* source, Int* pattern_start,
                                Int* pattern_columns, Int* pattern_source, Int* work, void*, void*,
                                Int* column_start, std::int64_t* target, Int* input_row,
                                const Int* wants_rows);

}  // namespace ozr::tembrix
