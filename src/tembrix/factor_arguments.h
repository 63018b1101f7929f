// What the launchers of the in-core factorisation are given, by name. They take it all by address, in lists
// of 55 to 60 arguments; each list stands here once, and makes the launcher's type, its call and its head.
//
// Numbers in arrays count from 1 unless said otherwise. Rows and columns are blocks; positions in the factor
// and in the matrix count blocks too. A null entry_start says that the values lie in the factor already.
#pragma once

#include <cstdint>
#include <type_traits>

#include "src/tembrix/supernode_worker.h"

namespace ozr::tembrix {

template <class T, class Int>
struct factor_arguments : entry_map<T, Int>, update_lists<Int> {
  Int supernode_count = 0;
  const Int* supernode_first_column = nullptr;
  const Int* column_supernode = nullptr;
  const std::int64_t* row_index_start = nullptr;
  const Int* row_indices = nullptr;
  // Variable blocks.
  const std::int64_t* vbsr_lower_pointer = nullptr;
  const std::int64_t* vbsr_point_start = nullptr;

  Int unsymmetric = 0;       // 1: LU
  Int pivoting = 0;          // of a symmetric matrix: 0 Cholesky, 2 L D L'
  Int row_interchanges = 1;  // of L D L': 0 Bunch-Kaufman, else 1 x 1 pivots
  Int conjugation_sign = 1;  // -1: Hermitian
  Int scaling_enabled = 0;   // above 0, and pivoting 2: the scaling factors count
  real_of<T> pivot_threshold = 0;
  // As a worker has them. They are in none of the lists below.
  const std::int16_t *row_sizes = nullptr, *column_sizes = nullptr;

  // Results.
  T* lower_values = nullptr;
  T* upper_values = nullptr;
  Int* row_pivots = nullptr;
  Int* col_pivots = nullptr;  // LU only
  Int* factored = nullptr;    // a flag a supernode; on entry the first is the block orientation
  Int* bad_pivots = nullptr;
  Int* positive_pivots = nullptr;
  Int* negative_pivots = nullptr;
  Int* error = nullptr;  // the matrix column at which Cholesky failed, or one of the codes below

  // All supernodes, each behind its sources; signs mean nothing. The queue launchers hand them out in this
  // order, the mapped ones write it.
  Int* schedule = nullptr;

  // Queue launchers only.
  // Above 0: only so many supernodes, the first of the schedule, are made anew. The panels of the others stay.
  std::int64_t scheduled = 0;
  pivot_counts* counts_of_supernode = nullptr;  // may be null
  Int schur_mode = 0;  // 1: the trailing block isn't factorised but written, by rows; 2: then factorised
  Int schur_size = 0;  // its columns; they begin a supernode, and their supernodes end the schedule
  T* schur_block = nullptr;
  Int diagonal_option = 0;  // 1: the diagonals of matrix and factor are written
  T* input_diagonal = nullptr;
  T* factor_diagonal = nullptr;

  // Mapped launchers only.
  const Int* supernode_parent = nullptr;
  const Int* group_ranges = nullptr;  // (first, last) of each group's supernodes, then of those above them
  std::int64_t group_count = 1;
  std::int64_t total_work = 0;  // for the percentage: the sum of rows times scalar columns of all supernodes
  Int message_level = 0;
};

// What else a launcher's error word can say.
inline constexpr int factorisation_failed = -1, factorisation_without_memory = -2,
                     factorisation_stopped = -13;

// X(name) is a member of factor_arguments, _ a place that isn't read.
// clang-format off
#define OZR_QUEUE_ARGUMENTS(X, _)                                                                    \
  /*  1 */ _, X(value_scale_index), X(matrix_values), _, X(order),                                   \
  /*  6 */ X(supernode_count), _, X(row_index_start), X(row_indices), X(lower_pointer),              \
  /* 11 */ X(lower_values), _, _, _, _,                                                              \
  /* 16 */ X(update_marker), X(update_start), X(column_supernode), X(supernode_first_column),        \
  /* 20 */ X(row_pivots), X(entry_start), X(entry_target), X(entry_value), X(unpermuted_index), _,   \
  /* 26 */ _, X(error), _, X(upper_pointer), X(upper_values),                                        \
  /* 31 */ X(upper_entry_start), X(upper_entry_target), X(col_pivots), X(bad_pivots),                \
  /* 35 */ X(pivot_threshold), X(scaling_factors), X(row_interchanges), X(scaling_enabled),          \
  /* 39 */ X(negative_pivots), X(positive_pivots), X(entry_row_scale), X(factored),                  \
  /* 43 */ X(update_source), X(update_rows), X(unsymmetric), X(pivoting), X(conjugation_sign),       \
  /* 48 */ X(schur_mode), X(schur_size), X(schur_block), X(input_diagonal), X(factor_diagonal),      \
  /* 53 */ X(diagonal_option), X(block_size), X(schedule)

#define OZR_MAPPED_ARGUMENTS(X, _)                                                                   \
  /*  1 */ _, X(value_scale_index), X(matrix_values), _, X(order),                                   \
  /*  6 */ X(supernode_count), X(total_work), _, X(row_index_start), X(row_indices),                 \
  /* 11 */ X(lower_pointer), X(lower_values), _, _, _,                                               \
  /* 16 */ _, X(update_marker), X(update_start), X(column_supernode), X(supernode_first_column),     \
  /* 21 */ X(row_pivots), X(entry_start), X(entry_target), X(entry_value), X(unpermuted_index),      \
  /* 26 */ _, X(group_ranges), X(group_count), X(message_level), X(error),                           \
  /* 31 */ _, X(upper_pointer), X(upper_values), X(upper_entry_start), X(upper_entry_target),        \
  /* 36 */ X(col_pivots), X(bad_pivots), X(pivot_threshold), X(scaling_factors),                     \
  /* 40 */ X(row_interchanges), X(scaling_enabled), X(negative_pivots), X(positive_pivots),          \
  /* 44 */ X(entry_row_scale), X(factored), _, _, X(update_source), X(update_rows),                  \
  /* 50 */ X(unsymmetric), X(pivoting), X(conjugation_sign), X(schedule), X(supernode_parent),       \
  /* 55 */ X(block_size)

#define OZR_VBSR_ARGUMENTS(X, _) X(vbsr_lower_pointer), _, X(value_block_start), X(vbsr_point_start)
#define OZR_VBSR_QUEUE_ARGUMENTS(X, _) OZR_QUEUE_ARGUMENTS(X, _), _, OZR_VBSR_ARGUMENTS(X, _)
#define OZR_VBSR_MAPPED_ARGUMENTS(X, _) OZR_MAPPED_ARGUMENTS(X, _), OZR_VBSR_ARGUMENTS(X, _)
// clang-format on

// A member on its way into a launcher: arrays and results go as they are, values by their address.
template <class Member>
using by_address = std::conditional_t<std::is_pointer_v<Member>, Member, const Member*>;

template <class Member>
by_address<Member> argument_of(const Member& member) {
  if constexpr (std::is_pointer_v<Member>) {
    return member;
  } else {
    return &member;
  }
}

// The parameter for a member, where `arguments` names a factor_arguments.
#define OZR_LAUNCHER_PARAMETER(name) ::ozr::tembrix::by_address<decltype(arguments::name)> name

}  // namespace ozr::tembrix
