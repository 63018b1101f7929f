// Products of two matrices: what their two methods share.
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>

#include "common/workspace.h"
#include "src/graph/options.h"

namespace ozr::graph {

// C := op(A) op(B), in one call or in two.
struct matrix_product {
  matrix& c;
  operand a, b;
  product_options how;
  request stage;

  matrix_product(matrix& c, matrix& a, matrix& b, const product_options& how, request stage)
      : c(c), a(a, how.first), b(b, how.second), how(how), stage(stage) {}

  std::int64_t rows() const { return a.row_count(); }
  std::int64_t columns() const { return b.column_count(); }
  bool sizes_agree() const { return a.column_count() == b.row_count(); }
  // The phases of a split product write into C before they have read everything.
  bool is_split_in_place(const matrix* mask) const {
    return stage != request::whole && (&c == &a.of || &c == &b.of || &c == mask);
  }
};

// An operand with the side whose lines a method reads.
struct line_operand {
  operand from;
  compressed_form form;

  // That side, or the one that it will be built from.
  compressed_form source() const { return from.can_read(form) ? form : form.other_side(); }
  // Builds the side if it isn't there.
  status complete() const;
  const void* values() const { return from.values_ignored ? nullptr : form.values.data(); }
};
// What a product answers after it built these sides: lack of memory, or `failed` for all else.
status answer_for(std::initializer_list<status> sides);
// Whether two operands can be multiplied: both have arrays, of the same types.
status check_operands(const line_operand& left, const line_operand& right);
// The type of the values that are read, which is the right operand's where the left one's are ignored.
type_code type_read(const line_operand& left, const line_operand& right, type_code without_values);

// The arrays of a result: new ones, or the caller's that C holds.
class result_arrays {
 public:
  type_code pointer_type, index_type, value_type;
  void *pointers = nullptr, *indices = nullptr, *values = nullptr;
  std::int64_t entries = 0;

  result_arrays(const compressed_form& types_of, type_code values)
      : pointer_type(types_of.pointers.type()), index_type(types_of.indices.type()), value_type(values) {}

  // Each answers false when memory is refused.
  bool make_pointers(std::int64_t lines) { return make(pointers, own_[0], lines + 1, pointer_type); }
  bool make_entries() { return make(indices, own_[1], entries, index_type) && make_values(); }
  bool make_values() { return make(values, own_[2], entries, value_type); }

  // Takes the arrays that the output of a phase holds, its entries counted by the pointers. False when one is
  // missing or has elements of another size; a second phase may come without values, which then need a place
  // of their own.
  bool use(const compressed_form& output, std::int64_t lines, request stage, bool without_values);

  // Takes out the entries that a product has marked with a negative index. Returns how many are left.
  std::int64_t drop_marked(std::int64_t lines);

  // Puts the arrays into C, at this side. After a whole product C owns them and holds nothing else.
  void install(const matrix_product& product, compressed_form::side_type side);

 private:
  static bool make(void*& array, workspace<std::byte>& own, std::int64_t count, type_code type);
  workspace<std::byte> own_[3];
};

// Row by row: the rows of B that a row of A selects are added up. Kernels by whether the values of the left
// and of the right operand are ignored; null where the semiring doesn't allow that.
struct gustavson_kernels {
  type_code result;
  const core::graph::kernel_table<core::graph::gustavson_fill_kernel>* fill[2][2];
};
status multiply_rows(const gustavson_kernels& kernels, const matrix_product& product, matrix* dense_mask);

// Dot products at the places of a sparse mask. The kernels for a mask that is A itself go by whether the
// values of the matrices and of the mask are read; there may be none.
struct dot_kernels {
  type_code result;
  const core::graph::kernel_table<core::graph::masked_dot_kernel>* masked;
  const core::graph::kernel_table<core::graph::aliased_dot_kernel>* aliased[2][2];
};
status multiply_at_mask(const dot_kernels& kernels, const matrix_product& product, matrix* mask);

}  // namespace ozr::graph
