// Which codes of a call count. The core's hint services and the layer's routines must agree on it, so both
// ask here.
#pragma once

#include "common/sparse/records.h"

namespace ozr::sparse {

constexpr descriptor decode(const ozr_sparse_descriptor& codes) {
  return {matrix_type{codes.type}, fill_mode{codes.fill}, diagonal_kind{codes.diagonal}};
}

// Whether entries count a second time, in the mirrored place.
constexpr bool is_symmetric(matrix_type type) {
  return type == matrix_type::symmetric || type == matrix_type::hermitian;
}

// Whether the diagonal consists of whole blocks.
constexpr bool is_block_type(matrix_type type) {
  return type == matrix_type::block_triangular || type == matrix_type::block_diagonal;
}

constexpr bool has_triangle(matrix_type type) {
  return is_symmetric(type) || type == matrix_type::triangular || type == matrix_type::block_triangular;
}

constexpr bool is_known(operation op) { return op >= operation::plain && op <= operation::conj_transposed; }

constexpr bool is_known(const descriptor& how) {
  if (how.type < matrix_type::general || how.type > matrix_type::block_diagonal) return false;
  if (has_triangle(how.type) && (how.fill < fill_mode::lower || how.fill > fill_mode::full)) return false;
  return how.type == matrix_type::general || how.diagonal == diagonal_kind::stored ||
         how.diagonal == diagonal_kind::unit;
}

constexpr bool is_known(dense_layout layout) {
  return layout == dense_layout::row_major || layout == dense_layout::column_major;
}

// Whether a call can use what was prepared for another one. Of block types the diagonal doesn't tell
// plans apart.
constexpr bool same_plan(const descriptor& left, const descriptor& right) {
  const bool uses_diagonal = left.type != matrix_type::general && !is_block_type(left.type);
  return left.type == right.type && (!has_triangle(left.type) || left.fill == right.fill) &&
         (!uses_diagonal || left.diagonal == right.diagonal);
}

}  // namespace ozr::sparse
