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

// Fills the result's pointers in, or checks that those of the first phase are still the mask's.
bool take_pointers(const compressed_form& mask, request stage, result_arrays& result) {
  return with_index_type(result.pointer_type, [&]<class P>() {
    const P* const from = mask.pointers.as<P>();
    P* const to = static_cast<P*>(result.pointers);
    // One more pointer than there are rows. Subtracting the first makes the result start at 0 even
    // if the mask is a view: 5, 7, 9 become 0, 2, 4.
    for (std::int64_t row = 0; row <= mask.lines(); ++row) {
      const P start = from[row] - from[0];
      // In the second phase a difference means that the mask's pattern has changed since the
      // first, and the caller's arrays may no longer fit.
      if (stage == request::second_phase && to[row] != start) return false;
      to[row] = start;
    }
    result.entries = to[mask.lines()];
    return true;
  });
}

// Copies pattern and values from the mask's first entry on, which matches the shifted pointers.
// The arrays must have room for result.entries.
void take_entries(const compressed_form& mask, bool structural, const result_arrays& result) {
  const std::int64_t first = mask.start(0), entries = result.entries;
  const auto copy = [&](void* to, const array_slot& from, std::int64_t size) {
    std::memcpy(to, from.as<char>() + first * size, entries * size);
  };
  copy(result.indices, mask.indices, size_of(result.index_type));
  // The values of a structural mask don't count and may not even have been built, so they aren't
  // read.
  if (structural) {
    std::memset(result.values, 0, entries * size_of(result.value_type));
  } else if (mask.values.type() == result.value_type) {
    copy(result.values, mask.values, size_of(result.value_type));
  } else {
    // Only boolean is left here, as check_mask admits no other type besides the result's own.
    // Copying element by element converts: true becomes 1.
    with_value_type(result.value_type, [&]<class T>() {
      const auto* const from = mask.values.as<core::graph::bl>() + first;
      std::copy(from, from + entries, static_cast<T*>(result.values));
    });
  }
}

status check_mask(const dot_kernels& kernels, const product_options& how, matrix* mask) {
  if (!mask || mask->rows <= 0 || how.complement) return status::unsupported;
  // A mask that lists every place, such as 12 entries in 3 by 4, is turned away.
  if (mask->entries != 0 && mask->entries == mask->rows * mask->columns) return status::invalid;
  if (how.structural_mask) return status::success;
  // Nothing has been built yet, so the type is read from whichever side has its arrays, rows
  // first.
  const compressed_form form = rows(*mask).has_arrays() ? rows(*mask) : columns(*mask);
  if (!form.has_arrays()) return mask->entries == 0 ? status::unsupported : status::invalid;
  const type_code type = form.values.type();
  return type == type_code::boolean || type == kernels.result ? status::success : status::unsupported;
}

// Replaces the mask's values by the dot products. Returns how many places have been marked.
std::int64_t fill_places(const dot_kernels& kernels, const line_operand& left, const line_operand& right,
                         const matrix* mask, const product_options& how, const result_arrays& result) {
  const compressed_form &a = left.form, &b = right.form;
  const type_code values = type_read(left, right, type_code::int32);
  const bool reads_values = !left.from.values_ignored || !right.from.values_ignored;
  const auto* const aliased = kernels.aliased[reads_values][!how.structural_mask];
  // When the mask is A as stored, the result has A's own pattern, and this kernel does without the
  // result's pointers. With A transposed the rows would not match. A missing table entry falls
  // through to the general kernel.
  if (aliased && mask == &left.from.of && !left.from.transposed) {
    return kernel_for(*aliased, result.pointer_type, result.index_type, values)(
        0, a.lines(), a.pointers.data(), a.indices.data(), left.values(), b.pointers.data(), b.indices.data(),
        right.values(), result.indices, result.values, !how.keep_pattern);
  }
  // result.values goes in twice, as the mask's values and as the place for the products. A null in
  // the first position stands for a structural mask.
  return kernel_for(*kernels.masked, result.pointer_type, result.index_type, values)(
      0, a.lines(), how.structural_mask ? nullptr : result.values, a.pointers.data(), a.indices.data(),
      left.values(), b.pointers.data(), b.indices.data(), right.values(), result.pointers, result.indices,
      result.values, !how.keep_pattern);
}

}  // namespace

// Each place is the dot product of a row of A and a column of B, hence the two sides chosen for
// the operands. The checks come first, then missing forms are built, and after that the result is
// filled.
status multiply_at_mask(const dot_kernels& kernels, const matrix_product& product, matrix* mask) {
  const auto& [c, a, b, how, stage] = product;
  status checked = check_mask(kernels, how, mask);
  if (checked != status::success) return checked;
  const line_operand left{a, a.rows()}, right{b, b.columns()};
  checked = check_operands(left, right);
  if (checked != status::success) return checked;
  if (product.is_split_in_place(mask)) return status::invalid;

  const std::int64_t lines = mask->rows;
  result_arrays result(left.source(), kernels.result);
  if (stage != request::whole) {
    // The result comes out by rows. Pointers awaiting it on both sides are ambiguous, and on the
    // columns alone they are unsupported.
    if (columns(c).awaits_result()) return rows(c).awaits_result() ? status::invalid : status::unsupported;
    if (!result.use(rows(c), lines, stage, how.without_values)) return status::invalid;
  }
  if (product.rows() != lines || product.columns() != mask->columns || !product.sizes_agree()) {
    return status::invalid;
  }
  const compressed_form pattern = rows(*mask);
  const status built =
      answer_for({left.complete(), right.complete(), build_form(pattern, !how.structural_mask)});
  if (built != status::success) return built;
  // The result takes the sizes of the operands as they are stored.
  if (pattern.pointers.type() != result.pointer_type || pattern.indices.type() != result.index_type ||
      a.of.rows != lines || b.of.columns != mask->columns) {
    return status::failed;
  }

  // A whole product allocates its own arrays; one in phases works in those the caller has attached
  // to C.
  if (stage == request::whole && !result.make_pointers(lines)) return status::no_memory;
  if (!take_pointers(pattern, stage, result)) return status::invalid;
  // A first phase ends with the pointers and the count, which tell the caller how much room the
  // entries need.
  if (stage != request::first_phase) {
    if (stage == request::whole && !result.make_entries()) return status::no_memory;
    if (!result.values && !result.make_values()) return status::no_memory;
    // Must come before the multiplication, which reads the pattern and the mask's values from the
    // result.
    take_entries(pattern, how.structural_mask, result);
    if (mask == &a.of && can_multiply_by_blocks(kernels.result, left, how)) {
      if (!multiply_by_blocks(left.form, right.form, result)) return status::no_memory;
    } else {
      const std::int64_t dropped = fill_places(kernels, left, right, mask, how, result);
      const std::int64_t expected = result.entries - dropped;
      // The places taken out must agree with the kernel's count: 10 entries with 3 marked have to
      // leave 7. Without marks the arrays are already final.
      if (dropped > 0 && result.drop_marked(lines) != expected) return status::failed;
    }
  }
  // Reached on success alone, so a failure above installs nothing in C.
  result.install(product, compressed_form::by_rows);
  return status::success;
}

}  // namespace ozr::graph
