// What is done to a sparse matrix before it is used.
#pragma once

#include <cstdint>

namespace ozr {

// The values of the first three are the codes by which sparse handles know them. The last one stands in no
// interface: kernels alone are asked for it.
enum class operation : std::int32_t { plain = 10, transposed = 11, conj_transposed = 12, conjugated = 13 };

constexpr bool transposes(operation op) {
  return op == operation::transposed || op == operation::conj_transposed;
}
constexpr bool conjugates(operation op) {
  return op == operation::conj_transposed || op == operation::conjugated;
}

// What to do to the transpose of a matrix in place of op to the matrix.
constexpr operation on_transpose(operation op) {
  if (transposes(op)) return conjugates(op) ? operation::conjugated : operation::plain;
  return conjugates(op) ? operation::conj_transposed : operation::transposed;
}

}  // namespace ozr
