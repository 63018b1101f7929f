// Sparse products with a sparse result.
#pragma once

#include "src/sparse/two_pass.h"

namespace ozr::sparse {

// What is formed of a result. One triangle says it all where the result is symmetric.
enum class result_part { all, upper_triangle };

// C := A B, from the caller's three pointers and into them: see two_pass.h.
template <class T, class I>
status multiply(const result_request& request, const operand<T, I>& a, const operand<T, I>& b,
                result_part formed, std::int64_t base, I** row_start, I** col_index, T** values);

}  // namespace ozr::sparse
