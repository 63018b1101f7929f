// Operands and options of a product, read from the caller's descriptor once. A transposed operand is the same
// matrix with its sides exchanged: no handle changes, and nothing has to be undone after a failure.
#pragma once

#include <cstdint>

#include "src/graph/form.h"

namespace ozr::graph {

enum class request : std::int32_t {
  whole = OZR_GRAPH_WHOLE,
  first_phase = OZR_GRAPH_FIRST_PHASE,
  second_phase = OZR_GRAPH_SECOND_PHASE
};
constexpr bool is_known(request stage) {
  return stage == request::whole || stage == request::first_phase || stage == request::second_phase;
}

struct input_options {
  bool transposed = false;
  bool values_ignored = false;
};

struct product_options {
  input_options first, second;
  bool structural_mask = false;  // listed is enough, whatever the value
  bool complement = false;
  bool keep_pattern = false;  // the result has every place of the mask, or every row
  bool without_values = false;

  product_options() = default;
  explicit product_options(const descriptor* from) {
    if (!from) return;
    const auto input = [](std::int32_t word) {
      return input_options{(word & transposed_bit) != 0, (word & structural_bit) != 0};
    };
    first = input(from->first_input);
    second = input(from->second_input);
    structural_mask = from->mask & structural_bit;
    complement = from->mask & complement_bit;
    keep_pattern = from->output & keep_pattern_bit;
    without_values = from->output & structural_bit;
  }
};

// op(A): the sides, sizes and values that a product sees.
struct operand {
  matrix& of;
  bool transposed = false;
  bool values_ignored = false;

  operand(matrix& of, input_options how)
      : of(of), transposed(how.transposed), values_ignored(how.values_ignored) {
    of.in_use = true;
  }

  compressed_form rows() const { return transposed ? graph::columns(of) : graph::rows(of); }
  compressed_form columns() const { return rows().other_side(); }
  std::int64_t row_count() const { return transposed ? of.columns : of.rows; }
  std::int64_t column_count() const { return transposed ? of.rows : of.columns; }

  bool can_read(const compressed_form& form) const { return form.has_arrays(!values_ignored); }
  bool came_by_rows() const { return can_read(rows()) && !rows().was_made; }
};

}  // namespace ozr::graph
