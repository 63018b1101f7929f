// One side of a matrix, its rows or its columns, under common names: what works on forms is written once.
#pragma once

#include <cstdint>

#include "src/graph/records.h"

namespace ozr::graph {

// Refers to the matrix, and follows its changes.
class compressed_form {
 public:
  enum side_type { by_rows = 0, by_columns = 1 };

  compressed_form(matrix& of, side_type side)
      : pointers(of.arrays[side].pointers),
        indices(of.arrays[side].indices),
        values(of.arrays[side].values),
        narrow_indices(of.narrow_indices[side]),
        empty_lines(of.empty_lines[side]),
        balance(of.balance[side]),
        blocks(of.blocks[side]),
        was_made(of.was_made[side]),
        side(side),
        of_(of) {}

  compressed_form other_side() const { return {of_, side == by_rows ? by_columns : by_rows}; }
  matrix& of() const { return of_; }

  std::int64_t lines() const { return side == by_rows ? of_.rows : of_.columns; }
  std::int64_t width() const { return side == by_rows ? of_.columns : of_.rows; }

  bool has_pattern() const { return pointers && indices; }
  bool has_arrays(bool with_values = true) const { return has_pattern() && (values || !with_values); }
  // A matrix without entries needs no arrays.
  bool complete() const {
    return has_arrays() || ((!pointers || was_made) && !indices && !values && of_.entries == 0);
  }

  // Whether the caller has attached pointers, which a product in phases fills.
  bool awaits_result() const { return pointers && !was_made; }
  // Whether the matrix came with values on this side.
  bool came_with_values() const { return values && !was_made; }

  // The position of a line's first entry.
  std::int64_t start(std::int64_t line) const {
    return with_index_type(pointers.type(),
                           [&]<class P>() -> std::int64_t { return pointers.template as<P>()[line]; });
  }

  // Forgets what was made from the arrays.
  void drop_derived() const {
    narrow_indices.clear();
    empty_lines = -1;
    balance = {};
    blocks.reset();
  }
  void clear() const {
    drop_derived();
    pointers.clear();
    indices.clear();
    values.clear();
    was_made = false;
  }

  array_slot &pointers, &indices, &values;
  array_slot& narrow_indices;  // the indices in 32 bits: the same array, or a copy
  std::int64_t& empty_lines;   // -1: not counted
  matrix::line_cut& balance;
  owned_record<row_blocks>& blocks;
  // From the other side. Such a form comes and goes, so no answer may depend on it.
  bool& was_made;
  side_type side;

 private:
  matrix& of_;
};

inline compressed_form rows(matrix& of) { return {of, compressed_form::by_rows}; }
inline compressed_form columns(matrix& of) { return {of, compressed_form::by_columns}; }

}  // namespace ozr::graph
