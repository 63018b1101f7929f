// What the launchers of the in-core factorisation are given, by name. They take it all by address, in lists
// of 55 to 60 arguments; each list stands here once.
//
// Numbers in arrays count from 1 unless said otherwise. Rows and columns are blocks; positions in the factor
// and in the matrix count blocks too. A null entry_start says that the values lie in the factor already.
#pragma once

#include <cstdint>
#include <type_traits>

#include "ozr/types.h"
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
  // order, the mapped ones write it. Null is the order in which panels lie, the fastest for one thread.
  Int* schedule = nullptr;

  // Queue launchers only.
  // The schedule begins with so many groups, and one worker takes all of each. Their places, from 0, and the end.
  std::int64_t groups = 0;
  const Int* group_start = nullptr;
  // Above 0: only so many supernodes, the first of the schedule, are made anew. The panels of the others stay.
  std::int64_t scheduled = 0;
  pivot_counts* counts_of_supernode = nullptr;  // may be null
  Int schur_mode = 0;  // 1: the trailing block isn't factorised but written, by rows; 2: then factorised
  Int schur_size = 0;  // its columns; they begin a supernode, and their supernodes end the schedule
  T* schur_block = nullptr;
  Int diagonal_option = 0;  // 1: the diagonals of matrix and factor are written
  T* input_diagonal = nullptr;
  T* factor_diagonal = nullptr;

  std::int64_t total_work = 0;  // for the percentage: the sum of rows times scalar columns of all supernodes

  // Mapped launchers only.
  // The (first, last) supernode of each group, and behind them that of the supernodes above.
  const Int* group_ranges = nullptr;
  std::int64_t group_count = 1;
  const Int* supernode_parent = nullptr;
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

// The parameter for a member, where `arguments` names a factor_arguments.
#define OZR_LAUNCHER_PARAMETER(name) ::ozr::tembrix::by_address<decltype(arguments::name)> name

// The U of an argument list is laid out for blocks of one size. `point_start` is null without
// variable blocks.
inline bool suits_upper_factor(const std::int64_t* point_start, std::int64_t blocks,
                               std::int64_t block_size) {
  for (std::int64_t j = 0; point_start && j < blocks; ++j)
    if (point_start[j + 1] - point_start[j] != block_rows::uniform(block_size).uniform_size()) return false;
  return true;
}

template <class T, class Int>
class launched_factor {
 public:
  // Reads the block orientation, so it comes before the flags are cleared.
  explicit launched_factor(const factor_arguments<T, Int>& given)
      : given_(given),
        form_(form_of_flags(given.unsymmetric != 0, given.pivoting, given.row_interchanges != 0,
                            given.conjugation_sign)),
        view_{{given.supernode_count, given.supernode_first_column, given.row_index_start, given.row_indices,
               given.lower_pointer, given.upper_pointer, block_rows::uniform(given.block_size)},
              given.lower_values,
              given.unsymmetric ? given.upper_values : nullptr,
              given.row_pivots,
              given.col_pivots},
        entries_(given) {
    if (given.supernode_count > 0) entries_.block_orientation = given.factored[0];
    if (given.pivoting != 2 || given.scaling_enabled <= 0) entries_.scaling_factors = nullptr;
    if (given.vbsr_point_start && !given.unsymmetric) {
      view_.rows = block_rows::variable(given.vbsr_point_start);
      view_.lower_pointer = given.vbsr_lower_pointer;
      if (given.block_size <= 1) entries_.lower_pointer = given.vbsr_lower_pointer;
    }
    bounds_ = panel_bounds::of<Int>(view_);
  }

  bool is_possible() const {
    return !given_.unsymmetric ||
           suits_upper_factor(given_.vbsr_point_start, bounds_.blocks, given_.block_size);
  }

  factor_form form() const { return form_; }
  const factor_view<T, Int>& view() const { return view_; }
  const entry_map<T, Int>& entries() const { return entries_; }
  supernode_worker<T, Int> make_worker() const {
    return {bounds_, form_, {given_.pivot_threshold, given_.row_sizes, given_.column_sizes}};
  }

  bool is_definite() const { return !given_.unsymmetric && given_.pivoting == 0; }
  // The error word for a column of the factor without a pivot.
  Int error_at(std::int64_t column) const {
    return is_definite() ? given_.unpermuted_index[column - 1] : factorisation_failed;
  }

  void report(const pivot_counts& counts, Int error) const {
    *given_.bad_pivots = static_cast<Int>(counts.replaced);
    *given_.positive_pivots = static_cast<Int>(counts.positive);
    *given_.negative_pivots = static_cast<Int>(counts.negative);
    *given_.error = error;
  }

 private:
  const factor_arguments<T, Int>& given_;
  factor_form form_;
  factor_view<T, Int> view_;
  entry_map<T, Int> entries_;
  panel_bounds bounds_;
};

template <class Member>
void take_argument(Member& member, by_address<Member> argument) {
  if constexpr (std::is_pointer_v<Member>) {
    member = argument;
  } else {
    member = *argument;
  }
}

}  // namespace ozr::tembrix

// Defines a launcher that hands the arguments of a list to a driver.
#define OZR_TAKE_ARGUMENT(name) take_argument(given.name, name)
#define OZR_DEFINE_LAUNCHER(name, LIST, T, Int, driver)                       \
  namespace ozr::tembrix::name##_types {                                      \
    using arguments = factor_arguments<T, Int>;                               \
    extern "C" OZR_API void name(LIST(OZR_LAUNCHER_PARAMETER, const void*)) { \
      arguments given;                                                        \
      LIST(OZR_TAKE_ARGUMENT, void());                                        \
      driver(given);                                                          \
    }                                                                         \
  }
