// What the queue drivers and the mapped drivers make of their arguments.
#pragma once

#include <cstdint>

#include "ozr/types.h"
#include "src/tembrix/factor_arguments.h"

namespace ozr::tembrix {

// The U of an argument list is laid out for blocks of one size. `point_start` is null without
// variable blocks.
inline bool suits_upper_factor(const std::int64_t* point_start, std::int64_t blocks,
                               std::int64_t block_size) {
  // A null `point_start` stops the loop before its first test, so uniform lists pass. For a
  // uniform size of 3, starts 0, 3, 6 pass, but 0, 3, 5 fail at j = 1, where the block has 2.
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
    // Without supernodes `factored` may have no element to read.
    if (given.supernode_count > 0) entries_.block_orientation = given.factored[0];
    // A pointer that came with the list is dropped unless both conditions hold: pivoting 1 with
    // scaling enabled still ends up null.
    if (given.pivoting != 2 || given.scaling_enabled <= 0) entries_.scaling_factors = nullptr;
    // With a U the rows stay uniform even when `vbsr_point_start` is given; is_possible() then
    // checks that the blocks really have one size.
    if (given.vbsr_point_start && !given.unsymmetric) {
      view_.rows = block_rows::variable(given.vbsr_point_start);
      view_.lower_pointer = given.vbsr_lower_pointer;
      // `entries_` holds its own pointer, so the change to `view_` does not reach it. For larger
      // blocks it keeps the one it took from the list.
      if (given.block_size <= 1) entries_.lower_pointer = given.vbsr_lower_pointer;
    }
    // Must follow the changes to `view_.rows` and `view_.lower_pointer`, since is_possible() and
    // make_worker() rely on these bounds.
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
    // `column` counts from 1, so column 3 reads element 2. Zero means that no pivot was missing
    // and must not come here, as it would read before the array.
    return is_definite() ? given_.unpermuted_index[column - 1] : factorisation_failed;
  }

  void report(const pivot_counts& counts, Int error) const {
    *given_.bad_pivots = static_cast<Int>(counts.replaced);
    *given_.positive_pivots = static_cast<Int>(counts.positive);
    *given_.negative_pivots = static_cast<Int>(counts.negative);
    *given_.error = error;
  }

 private:
  // Only a reference, so the arguments must outlive this object; a launcher keeps them on its
  // stack until the driver returns.
  const factor_arguments<T, Int>& given_;
  factor_form form_;
  factor_view<T, Int> view_;
  entry_map<T, Int> entries_;
  panel_bounds bounds_;
};

template <class Member>
void take_argument(Member& member, by_address<Member> argument) {
  // Arrays keep the caller's address, while scalars are read through theirs once, before the
  // driver starts. The branch must be chosen at compile time, as the other assignment would not
  // fit the member's type.
  if constexpr (std::is_pointer_v<Member>) {
    member = argument;
  } else {
    member = *argument;
  }
}

}  // namespace ozr::tembrix

// Defines a launcher that hands the arguments of a list to a driver.
#define OZR_TAKE_ARGUMENT(name) take_argument(given.name, name)
// The list is expanded twice, first into parameters, then into assignments joined by commas. An
// unused place becomes a `const void*` parameter and a `void()` that does nothing, which keeps
// later arguments in position. The namespace made from the name keeps the `arguments` aliases of
// several launchers apart.
#define OZR_DEFINE_LAUNCHER(name, LIST, T, Int, driver)                       \
  namespace ozr::tembrix::name##_types {                                      \
    using arguments = factor_arguments<T, Int>;                               \
    extern "C" OZR_API void name(LIST(OZR_LAUNCHER_PARAMETER, const void*)) { \
      arguments given;                                                        \
      LIST(OZR_TAKE_ARGUMENT, void());                                        \
      driver(given);                                                          \
    }                                                                         \
  }
