// What products ask of a matrix before they start.
#pragma once

#include <cstdint>

#include "src/graph/form.h"

namespace ozr::graph {

// Makes sure that the matrix has this side, from the other one if need be. A new side has its types, and
// stays with the matrix.
status build_form(const compressed_form& target, bool with_values);

// Makes the matrix its transposed one.
void exchange_sides(matrix& of);

// Cuts the lines of a form into parts of about equal work, and counts the empty ones. Both stay with
// the matrix.
status balance_lines(const compressed_form& form);

// Counts the empty lines of a side whose arrays aren't there, from the other side. The pointers that come out
// stay with the matrix.
status count_empty_lines(const compressed_form& form);

}  // namespace ozr::graph
