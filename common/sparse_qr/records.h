// The records of a sparse QR factorisation. They hang on a handle's `qr_state`: the layer makes them, the
// core frees them with the handle. As in the handle's other records, arrays of elements have no type here.
//
// A position is a column's number in the order of elimination; columns without entries have none. A row leads
// at the smallest position among its entries. A front is a run of positions, its pivots, that are eliminated
// in one dense matrix: that of the rows which lead there, and of the rows that its children hand up.
#pragma once

#include <cstddef>
#include <cstdint>

namespace ozr::sparse_qr {

// Its arrays are pieces of the state's.
template <class I>
struct sparse_qr_front {
  // ncols + 1 by npiv. Column k holds row k of R from element k + 1 on; above that stand the triangular
  // factors of the pivots' blocks of reflectors.
  void* factor;
  void* reflectors;  // block after block
  I* cols;           // positions, ascending; the pivots come first
  I* cb_slot;        // the slot of each row that is handed up
  I* rows;           // the rows of the matrix in whose places the front's rows stand, ordered by their leads
  I* dead;           // of each pivot: not 0 when next to nothing was left of its column
  I* lead_count;     // of each column: the rows that lead there or before
  I* children;

  I nchildren;
  I npiv;
  I nrows;
  I ncols;
  I rank;  // pivots that aren't dead
  std::int64_t house_size;
};

// For which factorisation the fronts have room.
enum class front_layout : std::int32_t { none, plain, rank_detecting };

// It owns its arrays, but for `values`. The core may be another build than the layer, so places are fixed: a
// spare field keeps its own and stays 0.
template <class I>
struct sparse_qr_state {
  std::int64_t rows;
  std::int64_t cols;
  std::int64_t front_count;
  std::int64_t chain_start;  // spare
  std::int64_t max_front_piv;
  std::int64_t max_front_size;
  std::int64_t max_front_size_low;  // spare
  std::int64_t max_front_rows;
  std::int64_t max_front_cols;
  std::int64_t max_front_excess;  // spare
  std::int64_t panel_work_size;
  std::int64_t front_pattern_size;
  std::int64_t singleton_col_count;
  std::int64_t empty_col_count;
  std::int64_t empty_row_count;
  std::int64_t col_graph_size;
  std::int64_t index_base;
  std::int64_t nnz;
  std::int64_t r_store_size;
  std::int64_t house_store_size;
  std::int64_t cb_store_size;  // elements of all slots
  std::int64_t stacked_rows;   // of all fronts
  std::int64_t reflector_count;
  std::int64_t rank_total;
  std::int64_t factor_ready;  // 1: the fronts have their pieces of r_store and house_store
  std::int64_t solve_ready;   // 1: solve_work and solve_carry are there

  std::int64_t* front_pattern_ptr;
  std::int64_t* row_slot_ptr;  // where each slot starts in the memory for rows that are handed up
  std::int32_t alloc_phase;    // spare
  std::int32_t solve_mode;     // spare

  I* front_parent;
  I* front_pattern;     // the fronts' cols
  const I* rows_start;  // spare
  const I* rows_end;    // spare
  const I* col_indx;    // spare
  I* col_ptr;           // spare
  I* col_graph_ptr;     // spare
  I* col_graph_adj;     // spare
  I* col_perm;          // the column at each position
  I* col_iperm;         // the position of each column
  I* row_position;      // the row of R that a row became; the other rows are numbered behind the positions
  I* front_first_col;
  I* col_row_start;  // where the rows that lead at each position start in rows_by_lead
  I* front_children;
  I* scratch;  // spare
  I* rows_by_lead;
  I* front_schedule;      // where each run of fronts starts that a worker takes at once
  I* entry_order;         // spare
  I* front_row_slots;     // the fronts' cb_slot
  I* front_reflector_ix;  // their lead_count
  I* front_row_aux;       // their rows
  I* dead_flags;
  I rank_detect;  // not 0: factorisations look for dead columns

  void* r_store;  // the fronts' factors, then the length of the column at each position
  void* house_store;
  void* x_vector;        // spare
  const void* b_vector;  // spare
  const void* values;    // the caller's or the matrix's, in the last factorisation
  void* solve_work;      // by positions, twice
  void* solve_carry;     // by rows
  double rank_tol;       // rounding errors may be this part of a column's length
  double max_col_norm;   // the diagonal element of R in dead columns
  sparse_qr_front<I>* front_records;
  sparse_qr_front<I>** fronts;  // spare

  std::int64_t run_count;
  front_layout layout;
  bool is_factored;  // the stores hold the numbers of a whole factorisation
};

static_assert(sizeof(sparse_qr_front<std::int64_t>) == 112 && sizeof(sparse_qr_front<std::int32_t>) == 96);
static_assert(offsetof(sparse_qr_state<std::int64_t>, r_store) == 416 &&
              offsetof(sparse_qr_state<std::int32_t>, r_store) == 416);

}  // namespace ozr::sparse_qr
