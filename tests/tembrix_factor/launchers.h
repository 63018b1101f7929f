// The exported launchers, called as a C caller would: with every argument at its own position.
#pragma once

#include <array>
#include <utility>

#include "src/tembrix/factor_arguments.h"

namespace ozr::test {

// Turns a record of factor arguments into the long positional calls of the exported launchers. The
// arguments are first laid out by position for the queue launchers, and the mapped ones get theirs
// by moving blocks of that layout and adding a few of their own. A table for each pair of element
// and index type supplies the functions. Positions hold pointers into the record, scalars
// included, so it must outlive the call.
template <class T, class Int>
struct launchers;
// The launchers are declared without parameters, so they can't be called before a cast. In both
// arrays index 0 is the plain launcher and index 1 the one for vbsr.
#define OZR_LAUNCHERS(b, field, Int, T)                                                                     \
  extern "C" void ozr_pds_##b##blkl_ll_##field(), ozr_pds_##b##blkl_ll_vbsr_##field(),                      \
      ozr_pds_##b##blkl_omp_hvy_##field(), ozr_pds_##b##blkl_omp_hvy_vbsr_##field();                        \
  extern "C" std::int32_t ozr_pds_##b##pds_fct_omp_driver_##field(tembrix::pds_factor_record<Int>*);        \
  template <>                                                                                               \
  struct launchers<T, Int> {                                                                                \
    static constexpr void (*queue[])() = {ozr_pds_##b##blkl_ll_##field, ozr_pds_##b##blkl_ll_vbsr_##field}; \
    static constexpr void (*mapped[])() = {ozr_pds_##b##blkl_omp_hvy_##field,                               \
                                           ozr_pds_##b##blkl_omp_hvy_vbsr_##field};                         \
    static constexpr auto record = ozr_pds_##b##pds_fct_omp_driver_##field;                                 \
  };
OZR_FOR_TEMBRIX_ELEMENTS(OZR_LAUNCHERS)
#undef OZR_LAUNCHERS

using positions = std::array<const void*, 61>;  // from 1

template <std::size_t... k>
void call_with(void (*launcher)(), const positions& at, std::index_sequence<k...>) {
  // Every element type of the array is const void*, so the pack spells a function type with as
  // many pointers as there are indices. With 55 of them the call passes at[1] to at[55]; slot 0 is
  // never sent.
  reinterpret_cast<void (*)(std::tuple_element_t<k, positions>...)>(launcher)(at[k + 1]...);
}

template <class T, class Int>
positions queue_positions(const tembrix::factor_arguments<T, Int>& a) {
  positions at{};
  // Fills consecutive positions from left to right: a start of 5 with two arguments sets 5 and 6.
  // Positions that no call names, such as 4 and 7, stay null.
  const auto from = [&](int first, auto... arguments) { ((at[first++] = arguments), ...); };
  from(2, a.value_scale_index, a.matrix_values);
  from(5, &a.order, &a.supernode_count);
  from(8, a.row_index_start, a.row_indices, a.lower_pointer, a.lower_values);
  from(16, a.update_marker, a.update_start, a.column_supernode, a.supernode_first_column, a.row_pivots);
  from(21, a.entry_start, a.entry_target, a.entry_value, a.unpermuted_index);
  from(27, a.error);
  from(29, a.upper_pointer, a.upper_values, a.upper_entry_start, a.upper_entry_target, a.col_pivots);
  from(34, a.bad_pivots, &a.pivot_threshold, a.scaling_factors, &a.row_interchanges, &a.scaling_enabled);
  from(39, a.negative_pivots, a.positive_pivots, a.entry_row_scale, a.factored, a.update_source,
       a.update_rows);
  from(45, &a.unsymmetric, &a.pivoting, &a.conjugation_sign, &a.schur_mode, &a.schur_size, a.schur_block);
  from(51, a.input_diagonal, a.factor_diagonal, &a.diagonal_option, &a.block_size, a.schedule);
  from(57, a.vbsr_lower_pointer, nullptr, a.value_block_start, a.vbsr_point_start);
  return at;
}

template <class T, class Int>
void launch_queue(const tembrix::factor_arguments<T, Int>& a) {
  if (a.vbsr_point_start)
    return call_with(launchers<T, Int>::queue[1], queue_positions(a), std::make_index_sequence<60>());
  call_with(launchers<T, Int>::queue[0], queue_positions(a), std::make_index_sequence<55>());
}

template <class T, class Int>
void launch_mapped(const tembrix::factor_arguments<T, Int>& a) {
  const positions queue = queue_positions(a);
  positions at{};
  struct {
    int first, last, to;
  } constexpr moves[] = {{2, 6, 2},    {8, 11, 9},   {16, 24, 17}, {27, 27, 30}, {29, 42, 32},
                         {43, 47, 48}, {54, 54, 55}, {55, 55, 53}, {57, 60, 56}};
  // First and last are both included, hence the + 1: {8, 11, 9} puts positions 8 to 11 at 9 to 12.
  // Source and target are separate arrays because the ranges overlap, and moving in place would
  // overwrite pointers still to be read.
  for (const auto [first, last, to] : moves) std::copy(&queue[first], &queue[last] + 1, &at[to]);
  at[7] = &a.total_work, at[27] = a.group_ranges, at[28] = &a.group_count, at[29] = &a.message_level;
  at[54] = a.supernode_parent;
  // The vbsr arguments end at 59 here, not at 60 as in the queue layout, so the two counts can't
  // be exchanged.
  if (a.vbsr_point_start) return call_with(launchers<T, Int>::mapped[1], at, std::make_index_sequence<59>());
  call_with(launchers<T, Int>::mapped[0], at, std::make_index_sequence<55>());
}

}  // namespace ozr::test
