// The records behind a handle of the direct solver, as its steps take them, and the codes in them. The front
// doors make and release them. One template serves both integer widths; values go as void pointers, since the
// precision stands in the name of the function that gets the record.
//
// "From 1" and "from 0" say how an array's contents count. Nobody here reads the words without a name.
#pragma once

#include <cstddef>
#include <cstdint>

namespace ozr::tembrix {

// Positions in the caller's control array of 64 integers.
namespace control {
inline constexpr int overwrite_rhs = 5;
inline constexpr int refinement_steps = 6;
inline constexpr int refinement_limit = 7;
inline constexpr int solve_op = 11;  // 1 conjugate-transposed, 2 transposed
inline constexpr int matching = 12;
inline constexpr int bad_pivots = 13;
inline constexpr int pivoting = 20;  // 0 and 2: pivots of 1 x 1; else Bunch-Kaufman
inline constexpr int positive_pivots = 21;
inline constexpr int negative_pivots = 22;
inline constexpr int nan_test = 26;
inline constexpr int single_precision = 27;
inline constexpr int partial_solve = 30;
inline constexpr int zero_based = 34;
inline constexpr int schur = 35;
inline constexpr int blocks = 36;  // above 1 their order, below 0 the similarity of rows in percent
inline constexpr int low_rank = 38;
inline constexpr int distributed_input = 39;
inline constexpr int first_own_row = 40;
inline constexpr int last_own_row = 41;
inline constexpr int selected_inversion = 42;
inline constexpr int out_of_core = 59;  // 2: the factor lies in a file
inline constexpr int length = 64;
}  // namespace control

// Whether the word at `control::partial_solve` confines the way in, or the way out, to the trailing rows.
constexpr bool cuts_forward(std::int64_t partial) { return partial == 1 || partial == 2; }
constexpr bool cuts_backward(std::int64_t partial) { return partial == 1 || partial == 3; }

// The word at `control::distributed_input`. With all but the first, each rank brings its own rows of A and b.
namespace distribution {
inline constexpr int all_on_root = 0;
inline constexpr int x_on_root = 1;
inline constexpr int x_by_rows = 2;
inline constexpr int x_everywhere = 3;
}  // namespace distribution

constexpr bool is_complex_type(std::int64_t type) {
  return type == 3 || type == 4 || type == -4 || type == 6 || type == 13;
}

// Which part of a solve a call runs.
namespace stage {
inline constexpr int whole = 0;
inline constexpr int forward = 1;
inline constexpr int diagonal = 2;
inline constexpr int backward = 3;
}  // namespace stage

// Windows onto a factor that lies in a file.
struct pds_ooc_state {
  std::int64_t budget;           // values that a run of panels may hold
  std::int64_t* resident;        // a mark for each supernode
  std::int64_t* lower_location;  // of each loaded panel in its buffer, -1 for none
  std::int64_t* upper_location;
  void* lower_buffer;
  void* upper_buffer;
};

// One instance of the solver: input, order, tree, supernodes, factors. After the switch to variable blocks
// rows and columns are those of blocks, and the `saved_` fields keep what held for single rows.
template <class Int>
struct pds_factor_record {
  std::int64_t ooc_panel_area;
  double pivot_threshold;  // smaller pivots are replaced
  std::int64_t unnamed_1[2];
  std::int64_t bytes_held, peak_bytes;
  std::int64_t *rank_mem_held, *rank_mem_requested;
  std::int32_t* rank_alloc_failed;
  void* owner;                // the front door's state behind this record
  std::int32_t communicator;  // -1: none
  std::int32_t rank, process_count;
  Int thread_count, nrhs, message_level;
  Int both_triangles;  // 0: rows hold the upper triangle, diagonal first
  Int refine_double_buffers, unnamed_2[2];
  Int row_interchanges;  // 0: Bunch-Kaufman pivots
  Int solve_stage;
  Int solve_op;  // as in the control array
  std::int64_t* level_comms;
  Int matrix_type, phase, level_pair_count, group_pair_count, unnamed_3;
  Int* control;

  Int *input_row_starts, *input_columns;
  void* input_values;
  void* work_vector;  // in the factor's order
  void* rhs_buffer;
  void *rhs, *solution;  // in the caller's order
  Int unnamed_4;
  Int matrix_number;  // from 0
  Int dimension, unnamed_5, local_rows, local_entries, first_local_row, last_local_row;

  // Patterns, from 0. The graph has both triangles and no diagonal.
  Int *graph_row_starts, *graph_row_starts_copy, *full_row_starts, *graph_columns;
  Int *block_pattern_starts, *block_pattern_columns;

  Int vbsr_marker;  // not 0: variable blocks
  Int *saved_process_prefix, *block_partition;
  Int saved_dimension, saved_local_rows, saved_first_local_row, saved_last_local_row;
  Int* row_to_block;
  Int* vbsr_point_start;  // first scalar row of each block in the factor's order, from 1
  Int* vbsr_row_offset;   // for each entry of a row list the scalar rows above it
  Int *saved_full_row_starts, *saved_graph_row_starts_copy, *scalar_perm, *scalar_iperm, *vbsr_row_owner;
  std::int64_t *vbsr_lower_pointer, *vbsr_upper_pointer;    // first value of each block column, from 1
  std::int64_t *vbsr_row_pointer, *vbsr_upper_row_pointer;  // running sums of their scalar heights
  std::int64_t value_count;
  Int *vbsr_sym_blk_ptr, *vbsr_sym_blk_ind, *vbsr_full_blk_ptr, *vbsr_full_blk_ind, *full_pattern;

  Int off_diagonal_count, own_value_extra, top_value_extra, own_value_extra_full, top_value_extra_full;
  Int vbsr_own_value_extra, vbsr_top_value_extra, vbsr_own_value_extra_full, vbsr_top_value_extra_full;
  Int* process_prefix;
  void* unnamed_6;
  // Pairs of a first and a last supernode.
  Int *level_ranges, *rank_value_sn_range, *group_ranges, *tree_node_ranks, *sn_owner, *own_level_sn_range;
  Int *sn_level, *level_group_size;

  Int* perm;   // the row at each position, from 0
  Int* iperm;  // the position of each row, from 0
  Int *row_marker, *tree_parent, *column_counts;
  std::int64_t l_value_end, u_value_end, l_value_count, u_value_count, scratch_length;

  // Supernodes and their panels, from 1: see factor_view.h.
  void* unnamed_7;
  Int *supernode_first_column, *column_supernode;
  void* unnamed_8;
  Int supernode_count, unnamed_9[3];
  std::int64_t *lower_pointer, *upper_pointer, *row_index_start;
  Int* row_indices;
  std::int64_t row_index_end;
  Int sym_layout_flag_a, sym_layout_flag_b;

  // Who updates whom.
  Int* update_src_count;
  std::int64_t* update_tgt_ptr;
  Int *update_tgt_col, *update_tgt_rows;
  std::int64_t* update_src_ptr;  // from 0
  Int* update_src_list;          // supernodes from 1
  Int* update_src_rows;  // how many of the source's rows, the last ones, reach the target or go beyond
  std::int64_t n_update_pairs, n_update_srcs;

  // Where the entries of the matrix go.
  std::int64_t *l_map_pos, *u_map_pos;
  Int *l_map_src, *u_map_src, *l_map_ptr, *u_map_ptr;
  Int *transposed_row_starts, *transposed_rows, *process_ranges, *process_work;

  void **lower_values, **upper_values;  // an array for each matrix number
  void* inverse_values;
  std::int64_t* inverse_offsets;
  Int* row_owner;
  std::int64_t level_value_base;
  std::int64_t* level_value_offset;
  std::int64_t level_u_value_base;
  Int solve_work_length;
  std::int64_t* level_u_value_offset;
  // The entry_map by which the in-core kernels fill the panels; null when the values lie there already.
  const void* entries;
  // An array for each matrix number, with an entry for each scalar row. The column interchanges of an LU
  // factor follow in the same array.
  Int** pivots;
  void* stores[2];  // out of core: the core's value_file for L and that for U
  pds_ooc_state* ooc;
  void* unnamed_12[3];
  Int *supernode_words, *work_array_2, *value_offsets, *work_array_4;
  void *scratch_values, *range_work, *solve_work, *value_storage, *unnamed_13[2];

  Int trailing_size;  // rows of the Schur block or of a partial solve, the last in the factor's order
  Int schur_completion, schur_sparse;
  Int *schur_row_start, *schur_columns;
  void* schur_values;
  Int *half_block_starts, *half_block_columns;
};

// An array as the records describe it.
template <class Element>
struct pds_descriptor {
  std::int64_t unnamed[2];
  Element* data;
};

// That of a matrix number's L. Behind the factor lies room for a copy of the matrix's values.
struct pds_factor_descriptor {
  std::int32_t has_factor, bunch_kaufman;  // the front door says so
  std::int32_t has_values;                 // the copy is that of the factorised matrix
  std::int32_t unnamed;
  void* data;
};

// What the solve drivers are told, in 64-bit words for both widths.
struct solver_words {
  std::int64_t block_rows, unnamed_1[3];
  std::int64_t value_kind, unnamed_2[2];  // reals in a value
  std::int64_t overwrite_rhs, unnamed_3[2], message_level;
  std::int64_t matrix_type, unnamed_4[2];
  std::int64_t thread_count, unnamed_5[7];
  std::int64_t update_rows, unnamed_6[7];
  std::int64_t supernode_count, unnamed_7[5];
  std::int64_t kernel_scratch_length, unnamed_8[2];
  std::int64_t divergence_bound, iteration_limit, stagnation_start, iteration_failed,
      unnamed_18[4];  // of CGS
  std::int64_t error_code, unnamed_9, error_flag;
  std::int64_t pivoting, unnamed_10[3];
  std::int64_t solve_stage, serial_switch, unnamed_11[3];
  std::int64_t tree_groups, unnamed_12[6];
  std::int64_t matching_on;
  std::int64_t solve_op;  // 1 transposed, 2 conjugate-transposed
  std::int64_t scaling_on, unnamed_13[21];
  std::int64_t serial_mode, trailing_mode, unnamed_14[3];
  std::int64_t trailing_rows, unnamed_15[8];
  std::int64_t components, unnamed_16;  // above 1: the order of the blocks
  std::int64_t vbsr;
};

// The same instance as the fused drivers and the refinement around them see it. All contents count from 1.
template <class Int>
struct pds_solver_record {
  using values = pds_descriptor<void>;

  void* owner;  // the front door's state behind this record
  pds_descriptor<Int>*perm, *inverse_perm, *column_supernode;
  pds_descriptor<std::int64_t>* lower_pointer;
  void* unnamed_1;
  pds_descriptor<Int>* subtree_map;
  void* unnamed_2[6];
  pds_descriptor<Int>* supernode_first_column;
  void* unnamed_3[12];
  pds_descriptor<Int>* pivots;  // Bunch-Kaufman's, n for each matrix number
  void* unnamed_5[2];
  pds_descriptor<std::int64_t>* update_start;  // where the sources of each supernode begin, from 0
  void* unnamed_6[2];
  pds_descriptor<Int>* update_list;
  void* unnamed_7;
  pds_descriptor<Int>* supernode_state;
  void* unnamed_8;
  pds_descriptor<std::int64_t>* kernel_scratch;
  void* unnamed_9;
  pds_descriptor<Int>*match_perm, *match_row_map;
  void* unnamed_10;
  values* scaling;  // n reals for the columns, then n for the rows
  pds_descriptor<pds_factor_descriptor*>* lower_by_matrix;
  pds_descriptor<values*>*upper_by_matrix, *third_by_matrix;
  pds_factor_descriptor* lower;  // those of the current matrix
  values *upper, *third;
  void* unnamed_11[9];
  pds_descriptor<solver_words>* words;
  void* unnamed_12[10];
  Int unnamed_13[3], n, unnamed_14[4], member_vector_count, unnamed_15[2], work_multiplier;
  void* unnamed_16[2];
  Int unnamed_17[4], supernode_count, leaf_count;
  void* unnamed_18[8];
  Int unnamed_19[11], rhs_capacity, rhs_count, fused_solve, fused_flag, unnamed_20;
  void* unnamed_21[5];
  Int unnamed_22[3], current_phase, current_matrix, matching_used, scaling_used;
  void* unnamed_23[5];
  pds_descriptor<void>* work_buffer;
};

// The caller's pattern as it was given, but from 1.
template <class Int>
struct pds_index_copy {
  const Int *ia, *ja;
};

// The caller's 64 pointers.
template <class Int>
struct pds_handle {
  void* owner;  // the front door's state, of which both records are views
  pds_solver_record<Int>* solver;
  pds_factor_record<Int>* factor;
  pds_index_copy<Int>* index_copy;
  void* unnamed[60];
};

#define OZR_ASSERT_OFFSETS(record, field, wide, narrow)          \
  static_assert(offsetof(record<std::int64_t>, field) == wide && \
                offsetof(record<std::int32_t>, field) == narrow)
OZR_ASSERT_OFFSETS(pds_factor_record, bytes_held, 32, 32);
OZR_ASSERT_OFFSETS(pds_factor_record, thread_count, 96, 92);
OZR_ASSERT_OFFSETS(pds_factor_record, row_interchanges, 152, 120);
OZR_ASSERT_OFFSETS(pds_factor_record, control, 224, 168);
OZR_ASSERT_OFFSETS(pds_factor_record, dimension, 304, 240);
OZR_ASSERT_OFFSETS(pds_factor_record, vbsr_point_start, 464, 360);
OZR_ASSERT_OFFSETS(pds_factor_record, level_ranges, 688, 552);
OZR_ASSERT_OFFSETS(pds_factor_record, perm, 752, 616);
OZR_ASSERT_OFFSETS(pds_factor_record, lower_pointer, 896, 744);
OZR_ASSERT_OFFSETS(pds_factor_record, l_map_pos, 1024, 864);
OZR_ASSERT_OFFSETS(pds_factor_record, lower_values, 1104, 944);
OZR_ASSERT_OFFSETS(pds_factor_record, pivots, 1192, 1032);
OZR_ASSERT_OFFSETS(pds_factor_record, trailing_size, 1328, 1168);
OZR_ASSERT_OFFSETS(pds_solver_record, subtree_map, 48, 48);
OZR_ASSERT_OFFSETS(pds_solver_record, update_list, 256, 256);
OZR_ASSERT_OFFSETS(pds_solver_record, scaling, 328, 328);
OZR_ASSERT_OFFSETS(pds_solver_record, words, 456, 456);
OZR_ASSERT_OFFSETS(pds_solver_record, n, 568, 556);
OZR_ASSERT_OFFSETS(pds_solver_record, member_vector_count, 608, 576);
OZR_ASSERT_OFFSETS(pds_solver_record, supernode_count, 688, 624);
OZR_ASSERT_OFFSETS(pds_solver_record, fused_flag, 880, 752);
OZR_ASSERT_OFFSETS(pds_solver_record, current_phase, 960, 812);
OZR_ASSERT_OFFSETS(pds_solver_record, work_buffer, 1032, 872);
#undef OZR_ASSERT_OFFSETS

static_assert(offsetof(pds_descriptor<void>, data) == 16 && offsetof(pds_ooc_state, lower_buffer) == 32);
static_assert(offsetof(pds_factor_descriptor, data) == 16);
static_assert(sizeof(pds_handle<std::int32_t>) == 64 * 8 && sizeof(solver_words) == 107 * 8);
static_assert(offsetof(solver_words, supernode_count) == 30 * 8 &&
              offsetof(solver_words, error_code) == 47 * 8);
static_assert(offsetof(solver_words, solve_stage) == 54 * 8 && offsetof(solver_words, matching_on) == 66 * 8);
static_assert(offsetof(solver_words, serial_mode) == 90 * 8 && offsetof(solver_words, vbsr) == 106 * 8);

}  // namespace ozr::tembrix
