// Matrix products at the places of a sparse mask. The result starts as a copy of the mask: its pattern, and
// its values, which tell the kernel what counts. The kernel replaces them by dot products and marks the
// places that get none; these are taken out in the end.

#include <algorithm>
#include <cstring>

#include "src/graph/matrix_product.h"
#include "src/graph/services.h"
#include "src/graph/variable_blocks.h"

namespace ozr::graph {
namespace {

// The mask's row pointers, counted from 0.
template <class P>
struct pattern_pointers {
  const P* from;
  P operator[](std::int64_t row) const { return from[row] - from[0]; }
};

// Fills the result's pointers in, or checks that those of the first phase are still the mask's.
bool take_pointers(const compressed_form& mask, request stage, result_arrays& result) {
  return with_index_type(result.pointer_type, [&]<class P>() {
    const pattern_pointers<P> from{mask.pointers.as<P>()};
    P* const to = static_cast<P*>(result.pointers);
    const std::int64_t count = mask.lines() + 1;
    result.entries = from[mask.lines()];
    for (std::int64_t row = 0; row < count; ++row) {
      if (stage == request::second_phase && to[row] != from[row]) return false;
      to[row] = from[row];
    }
    return true;
  });
}

void take_entries(const compressed_form& mask, bool structural, const result_arrays& result) {
  const std::int64_t first = mask.start(0), entries = result.entries;
  const auto copy = [&](void* to, const array_slot& from, std::int64_t size) {
    std::memcpy(to, from.as<char>() + first * size, entries * size);
  };
  copy(result.indices, mask.indices, size_of(result.index_type));
  if (structural) {
    std::memset(result.values, 0, entries * size_of(result.value_type));
  } else if (mask.values.type() == result.value_type) {
    copy(result.values, mask.values, size_of(result.value_type));
  } else {
    with_value_type(result.value_type, [&]<class T>() {
      const auto* const from = mask.values.as<core::graph::bl>() + first;
      std::copy(from, from + entries, static_cast<T*>(result.values));
    });
  }
}

status check_mask(const dot_kernels& kernels, const product_options& how, matrix* mask) {
  if (!mask || mask->rows <= 0 || how.complement) return status::unsupported;
  if (mask->entries != 0 && mask->entries == mask->rows * mask->columns) return status::invalid;
  if (how.structural_mask) return status::success;
  const compressed_form form = rows(*mask).has_arrays() ? rows(*mask) : columns(*mask);
  if (!form.has_arrays()) return mask->entries == 0 ? status::unsupported : status::invalid;
  const type_code type = form.values.type();
  return type == type_code::boolean || type == kernels.result ? status::success : status::unsupported;
}

}  // namespace

status multiply_at_mask(const dot_kernels& kernels, const matrix_product& product, matrix* mask) {
  const auto& [c, a, b, how, stage] = product;
  status checked = check_mask(kernels, how, mask);
  if (checked != status::success) return checked;
  const line_operand left{a, a.rows()}, right{b, b.columns()};
  checked = check_operands(left, right);
  if (checked != status::success) return checked;
  if (product.rows() != mask->rows || product.columns() != mask->columns || !product.sizes_agree() ||
      product.is_split_in_place(mask)) {
    return status::invalid;
  }

  result_arrays result(left.source(), kernels.result);
  const std::int64_t lines = mask->rows;
  if (stage != request::whole) {
    if (!rows(c).pointers && columns(c).pointers) return status::unsupported;
    if (columns(c).pointers) return status::invalid;
    if (!result.use(rows(c), lines, stage, how.without_values)) return status::invalid;
  }
  const compressed_form pattern = rows(*mask);
  if (left.complete() != status::success || right.complete() != status::success ||
      build_form(pattern, !how.structural_mask, index_choice::narrow) != status::success) {
    return status::failed;
  }
  // The result takes the sizes of the operands as they are stored.
  if (pattern.pointers.type() != result.pointer_type || pattern.indices.type() != result.index_type ||
      a.of.rows != lines || b.of.columns != mask->columns) {
    return status::failed;
  }

  if (stage == request::whole && !result.make_pointers(lines)) return status::no_memory;
  if (!take_pointers(pattern, stage, result)) return status::invalid;
  if (stage != request::first_phase) {
    if (stage == request::whole && !result.make_entries()) return status::no_memory;
    if (!result.values && !result.make_values()) return status::no_memory;
    take_entries(pattern, how.structural_mask, result);

    const bool is_a = mask == &a.of && !a.transposed;
    if (is_a && can_multiply_by_blocks(kernels.result, left, how)) {
      if (!multiply_by_blocks(left.form, right.form, result)) return status::no_memory;
    } else {
      const type_code values = type_read(left, right, type_code::int32);
      const auto *const a_pointers = left.form.pointers.data(), *const a_indices = left.form.indices.data();
      const auto *const b_pointers = right.form.pointers.data(), *const b_indices = right.form.indices.data();
      const auto* const aliased =
          kernels.aliased[!a.values_ignored || !b.values_ignored][!how.structural_mask];
      const std::int64_t dropped =
          is_a && aliased ? kernel_for(*aliased, result.pointer_type, result.index_type, values)(
                                0, lines, a_pointers, a_indices, left.values(), b_pointers, b_indices,
                                right.values(), result.indices, result.values, !how.keep_pattern)
                          : kernel_for(*kernels.masked, result.pointer_type, result.index_type, values)(
                                0, lines, how.structural_mask ? nullptr : pattern.values.data(), a_pointers,
                                a_indices, left.values(), b_pointers, b_indices, right.values(),
                                result.pointers, result.indices, result.values, !how.keep_pattern);
      const std::int64_t expected = result.entries - dropped;
      if (dropped > 0 && result.drop_marked(lines) != expected) return status::failed;
    }
  }
  result.install(product, compressed_form::by_rows);
  return status::success;
}

}  // namespace ozr::graph
