// What products ask of a matrix before they start.
#pragma once

#include <cstdint>

#include "src/graph/form.h"

namespace ozr::graph {

// Which indices a new form is made from where the matrix holds them in 32 bits too.
enum class index_choice : std::int32_t { narrow = 0, wide = 1 };

// Makes sure that the matrix has this side, from the other one if need be. A new side stays with the matrix.
status build_form(const compressed_form& target, bool with_values, index_choice choice);

// Makes the matrix its transposed one.
void exchange_sides(matrix& of);

// Cuts the lines of a form into parts of about equal work, and counts the empty ones. Both stay with the
// matrix.
status balance_lines(const compressed_form& form);

// Counts the empty lines of a side whose arrays aren't there, from the other side. The pointers that come out
// stay with the matrix.
status count_empty_lines(const compressed_form& form);

}  // namespace ozr::graph
