// Masked products of a matrix whose neighbouring rows have equal columns.
#pragma once

#include "src/graph/matrix_product.h"

namespace ozr::graph {

// Whether A has been prepared, its types fit, and the options ask for every place of its pattern.
bool can_multiply_by_blocks(type_code result, const line_operand& a, const product_options& how);

// Replaces the mask's values by the dot products, as the kernels do that mark nothing. False when memory
// is refused.
bool multiply_by_blocks(const compressed_form& a, const compressed_form& b, const result_arrays& result);

}  // namespace ozr::graph
