// The copy of a matrix's values that lies behind its factor, and the supernodes that a change of
// them reaches.
#pragma once

#include <algorithm>
#include <cstdint>

#include "src/tembrix/door/fused_state.h"
#include "src/tembrix/fused/arguments.h"

namespace ozr::tembrix {

template <class T, class Int>
class changed_values {
 public:
  // For the current matrix number, which has its storage. Without a list all rows count as listed.
  changed_values(const pds_solver_record<Int>& record, const fused_arguments<Int>& given, bool by_list)
      : record_(record),
        given_(given),
        by_list_(by_list),
        values_(static_cast<const T*>(given.a)),
        stored_(static_cast<T*>(record.lower->data) + record.lower_pointer->data[record.n] - 1) {}

  // Marks the supernodes that hold a changed value of a listed row, and all that a marked one updates.
  void mark(Int* marks) const {
    std::fill_n(marks, record_.supernode_count, 0);
    const Int* const position = record_.inverse_perm->data;
    const bool matched = record_.words->data->matching_on > 0;
    for_each_listed_value([&](std::int64_t row, std::int64_t k) {
      if (values_[k] == stored_[k]) return;
      const Int i = position[matched ? record_.match_row_map->data[row] - 1 : row];
      const Int j = position[given_.ja[k] - given_.ia[0]];
      marks[record_.column_supernode->data[std::min(i, j) - 1] - 1] = 1;
    });

    const Int* const sources = record_.update_list->data;
    const std::int64_t* const start = record_.update_start->data;
    const auto is_marked = [&](Int s) { return marks[s - 1] == 1; };
    for (std::int64_t s = 0; s < record_.supernode_count; ++s) {
      if (marks[s] != 1 && std::any_of(sources + start[s], sources + start[s + 1], is_marked)) marks[s] = 1;
    }
  }

  // Stores the listed rows. False when one of their values is no number.
  bool store() const {
    bool numbers = true;
    for_each_listed_value([&](std::int64_t, std::int64_t k) {
      stored_[k] = values_[k];
      numbers &= values_[k] == values_[k];
    });
    return numbers;
  }

 private:
  // Calls visit(row, place in the values). Rows outside the matrix are passed over.
  template <class Visit>
  void for_each_listed_value(const Visit& visit) const {
    const Int* const ia = given_.ia;
    const std::int64_t count = by_list_ ? given_.changed_rows[0] : record_.n;
    for (std::int64_t entry = 0; entry < count; ++entry) {
      const std::int64_t row = by_list_ ? given_.changed_rows[1 + 2 * entry] : entry;
      if (row < 0 || row >= record_.n) continue;
      for (std::int64_t k = ia[row] - ia[0]; k < ia[row + 1] - ia[0]; ++k) visit(row, k);
    }
  }

  const pds_solver_record<Int>& record_;
  const fused_arguments<Int>& given_;
  bool by_list_;
  const T* values_;
  T* stored_;
};

}  // namespace ozr::tembrix
