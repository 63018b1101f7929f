// What the out-of-core drivers are given, by name, and the lists in which they take it, as in
// factor_arguments.h. Numbers in arrays count from 1. A window is memory of the caller into which panels of
// the store are read.
#pragma once

#include <cstdint>

#include "common/tembrix/ooc_context.h"
#include "src/tembrix/factor_arguments.h"

namespace ozr::tembrix {

enum class ooc_family { cholesky, indefinite, lu_partial, lu_complete };

// What a factorisation leaves for its solves, beside the store.
template <class T, class Int>
struct ooc_factor {
  Int supernode_count = 0;
  const Int* supernode_first_column = nullptr;
  // Positions in the whole factor, as if it lay in memory.
  const std::int64_t* row_index_start = nullptr;
  const std::int64_t* lower_pointer = nullptr;
  const std::int64_t* upper_pointer = nullptr;

  Int* row_window = nullptr;
  T* lower_window = nullptr;
  T* upper_window = nullptr;

  Int row_interchanges = 1;  // of L D L': 0 Bunch-Kaufman, else 1 x 1 pivots
  Int* row_pivots = nullptr;
  Int* col_pivots = nullptr;
  pds_ooc_context<Int>* context = nullptr;

  // Right-hand sides in the factor's order. A factorisation touches them only for a fused forward sweep.
  Int nrhs = 0;
  T* rhs = nullptr;
  const Int* solve_op = nullptr;  // as solve_operation has it; not read for real symmetric matrices
};

template <class T, class Int>
struct ooc_factor_arguments : ooc_factor<T, Int> {
  Int order = 0;
  const Int* column_supernode = nullptr;
  const Int* node_range = nullptr;  // branch schedule: first and last supernode of each node

  // As in an entry_map, but the lists of entries are windows for those of one supernode.
  const T* matrix_values = nullptr;
  const Int *entry_start = nullptr, *upper_entry_start = nullptr;
  std::int64_t *entry_target = nullptr, *upper_entry_target = nullptr;
  Int *entry_value = nullptr, *entry_row_scale = nullptr;
  Int scaling_enabled = 0;
  const real_of<T>* scaling_factors = nullptr;
  const Int *value_scale_index = nullptr, *unpermuted_index = nullptr;

  // Each supernode has `updater_count` slots from `updater_start` on. A source takes the next one of each of
  // its ancestors when it is factored, and leaves its first column and its count of rows there.
  const Int* updater_count = nullptr;
  const std::int64_t* updater_start = nullptr;
  std::int64_t* updater_next = nullptr;
  Int *updater_col = nullptr, *updater_rows = nullptr;
  const std::int64_t* ancestor_start = nullptr;
  Int *ancestor_row = nullptr, *ancestor_rows = nullptr;  // windows

  // With `diagonal_option` 1 the diagonals are written: the factor's, squared for the types 2 and 4, and
  // that of a symmetric matrix. LU leaves the diagonal block of A that it met last at the end of
  // `update_work` instead.
  Int diagonal_option = 0, matrix_type = 0;
  T *input_diagonal = nullptr, *factor_diagonal = nullptr;
  Int update_work_size = 0;
  T* update_work = nullptr;

  real_of<T> pivot_threshold = 0;
  const std::int16_t *row_sizes = nullptr, *column_sizes = nullptr;  // in none of the lists below
  std::int64_t factor_size = 0;  // for the percentage: the values of all panels of L
  Int message_level = 0;

  Int *bad_pivots = nullptr, *positive_pivots = nullptr, *negative_pivots = nullptr;
  Int* error = nullptr;  // as that of the launchers in memory, or a status of the store
};

template <class T, class Int>
struct ooc_solve_arguments : ooc_factor<T, Int> {
  Int rhs_ld = 0;
  Int work_ld = 0;  // the most rows below a diagonal block, at least
  T* work = nullptr;
  std::int64_t stage = stage::whole;
};

// clang-format off
#define OZR_OOC_FACTOR_HEAD(X, _)                                                                        \
  /*  1 */ _, X(value_scale_index), X(matrix_values), X(supernode_count), _,                             \
  /*  6 */ X(order), X(factor_size), _, X(row_index_start), X(row_window),                               \
  /* 11 */ X(lower_pointer), X(lower_window), X(solve_op), _, _,                                         \
  /* 16 */ X(update_work_size), X(update_work), X(updater_count), X(updater_next), X(column_supernode),  \
  /* 21 */ X(supernode_first_column), X(row_pivots), X(entry_start), X(entry_target), X(entry_value),    \
  /* 26 */ X(unpermuted_index), _, X(node_range), _, X(message_level),                                   \
  /* 31 */ X(error), _, X(input_diagonal), X(factor_diagonal), X(diagonal_option), X(matrix_type)
#define OZR_OOC_FACTOR_UPPER(X, _)                                                                       \
  /* 37 */ _, X(upper_pointer), X(upper_window), X(upper_entry_start), X(upper_entry_target)
#define OZR_OOC_FACTOR_TAIL(X, _)                                                                        \
  X(entry_row_scale), X(updater_start), _, _, X(ancestor_start), X(ancestor_row), X(ancestor_rows),      \
  X(updater_col), X(updater_rows), X(context), _, X(nrhs), X(rhs), _

#define OZR_OOC_FACTOR_cholesky(X, _) OZR_OOC_FACTOR_HEAD(X, _), OZR_OOC_FACTOR_TAIL(X, _)
#define OZR_OOC_FACTOR_indefinite(X, _) OZR_OOC_FACTOR_HEAD(X, _),                                       \
  /* 37 */ X(bad_pivots), X(pivot_threshold), X(scaling_factors), X(row_interchanges),                   \
  /* 41 */ X(scaling_enabled), X(negative_pivots), X(positive_pivots), OZR_OOC_FACTOR_TAIL(X, _)
#define OZR_OOC_FACTOR_lu_partial(X, _)                                                                  \
  OZR_OOC_FACTOR_HEAD(X, _), OZR_OOC_FACTOR_UPPER(X, _), OZR_OOC_FACTOR_TAIL(X, _)
#define OZR_OOC_FACTOR_lu_complete(X, _) OZR_OOC_FACTOR_HEAD(X, _), OZR_OOC_FACTOR_UPPER(X, _),          \
  /* 42 */ X(col_pivots), X(bad_pivots), X(pivot_threshold), X(scaling_factors), X(scaling_enabled),     \
  OZR_OOC_FACTOR_TAIL(X, _)

#define OZR_OOC_SOLVE_HEAD(X, _)                                                                         \
  /*  1 */ X(rhs_ld), X(nrhs), X(work_ld), _, X(supernode_count), _,                                     \
  /*  7 */ X(supernode_first_column), X(row_index_start), X(row_window), X(lower_pointer), X(lower_window)
#define OZR_OOC_SOLVE_UPPER(X, _) /* 12 */ X(upper_pointer), X(upper_window), X(solve_op), X(row_pivots)
#define OZR_OOC_SOLVE_TAIL(X, _) _, _, X(stage), X(context)

#define OZR_OOC_SOLVE_cholesky(X, _) OZR_OOC_SOLVE_HEAD(X, _),                                           \
  /* 12 */ X(solve_op), _, X(rhs), X(work), OZR_OOC_SOLVE_TAIL(X, _)
#define OZR_OOC_SOLVE_indefinite(X, _) OZR_OOC_SOLVE_HEAD(X, _),                                         \
  /* 12 */ X(solve_op), X(row_pivots), X(rhs), X(work), X(row_interchanges), OZR_OOC_SOLVE_TAIL(X, _)
#define OZR_OOC_SOLVE_lu_partial(X, _) OZR_OOC_SOLVE_HEAD(X, _), OZR_OOC_SOLVE_UPPER(X, _),              \
  /* 16 */ X(rhs), X(work), OZR_OOC_SOLVE_TAIL(X, _)
#define OZR_OOC_SOLVE_lu_complete(X, _) OZR_OOC_SOLVE_HEAD(X, _), OZR_OOC_SOLVE_UPPER(X, _),             \
  /* 16 */ X(col_pivots), X(rhs), X(work), OZR_OOC_SOLVE_TAIL(X, _)

// Expands X(mark, integer, element, family, Hermitian, factorisation, solve) for the nine pairs of drivers of a
// build: ozr_pds_##mark##factorisation##_ooc_omp_tembrix and ozr_pds_##mark##solve##_ooc_tembrix.
#define OZR_FOR_OOC_DRIVERS(X, mark, Int, R)                                           \
  X(mark, Int, R,               cholesky,    false, blkl,          blkslvs)            \
  X(mark, Int, std::complex<R>, cholesky,    true,  ch_blkl,       ch_blkslvs)         \
  X(mark, Int, R,               indefinite,  false, blkldl,        blkldlslvs)         \
  X(mark, Int, std::complex<R>, indefinite,  false, c_blkl,        c_blkslvs)          \
  X(mark, Int, std::complex<R>, indefinite,  true,  ch_blkldl,     ch_blkldlslvs)      \
  X(mark, Int, R,               lu_partial,  false, blklu,         blkslv)             \
  X(mark, Int, std::complex<R>, lu_partial,  false, c_blklu,       c_blkslv)           \
  X(mark, Int, R,               lu_complete, false, blklu_unsym,   blkslv_unsym)       \
  X(mark, Int, std::complex<R>, lu_complete, false, c_blklu_unsym, c_blkslv_unsym)
// clang-format on

}  // namespace ozr::tembrix
