/*
 * Readies the operands of a matrix product and carries the arrays of its result into C. The checks
 * work on whichever side of an operand has arrays, while complete() builds the side that a method
 * wants to read, so types can be compared before anything is built. A result_arrays object gets
 * its arrays from the make functions or takes those of C through use(), may be compacted by
 * drop_marked(), and changes C's dimensions, sides and entry count only in install().
 */
#include "src/graph/matrix_product.h"

#include "src/graph/services.h"

namespace ozr::graph {

status line_operand::complete() const {
  return from.can_read(form) ? status::success : build_form(form, !from.values_ignored);
}

status answer_for(std::initializer_list<status> sides) {
  // The first side that failed decides: {success, invalid, no_memory} gives failed, since invalid
  // comes before no_memory.
  for (const status built : sides) {
    if (built != status::success) return built == status::no_memory ? built : status::failed;
  }
  return status::success;
}

status check_operands(const line_operand& left, const line_operand& right) {
  const compressed_form a = left.source(), b = right.source();
  if (!left.from.can_read(a) || !right.from.can_read(b)) return status::invalid;
  const bool both_read = !left.from.values_ignored && !right.from.values_ignored;
  const bool agree = a.pointers.type() == b.pointers.type() && a.indices.type() == b.indices.type() &&
                     (!both_read || a.values.type() == b.values.type());
  return agree ? status::success : status::unsupported;
}

type_code type_read(const line_operand& left, const line_operand& right, type_code without_values) {
  if (!left.from.values_ignored) return left.form.values.type();
  return right.from.values_ignored ? without_values : right.form.values.type();
}

bool result_arrays::make(void*& array, workspace<std::byte>& own, std::int64_t count, type_code type) {
  std::int64_t bytes = 0;
  // Refuses sizes past 64 bits: 2^60 entries of 8 bytes would take 2^63, one more than the largest
  // signed count.
  if (__builtin_mul_overflow(count, size_of(type), &bytes)) return false;
  own = workspace<std::byte>(bytes, array_alignment);
  array = own.data();
  return array != nullptr;
}

bool result_arrays::use(const compressed_form& output, std::int64_t lines, request stage,
                        bool without_values) {
  // Pointers from an earlier result may be too few.
  if (output.pointers.type() != pointer_type || (output.pointers.owned() && output.lines() < lines))
    return false;
  pointers = output.pointers.data();
  // A first phase needs the pointers alone, and entries can't be counted from them yet.
  if (stage == request::first_phase) return true;
  indices = output.indices.data();
  values = output.values.data();
  entries = output.start(lines) - output.start(0);
  return output.indices.type() == index_type &&
         (values ? size_of(output.values.type()) == size_of(value_type) : without_values);
}

std::int64_t result_arrays::drop_marked(std::int64_t lines) {
  return entries = with_index_type(pointer_type, [&]<class P>() {
           return with_index_type(index_type, [&]<class I>() {
             return with_moved_type(value_type, [&]<class V>() {
               P* const start = static_cast<P*>(pointers);
               I* const index = static_cast<I*>(indices);
               V* const value = static_cast<V*>(values);
               std::int64_t kept = 0;
               P from = start[0];
               for (std::int64_t line = 0; line < lines; ++line) {
                 // The old end is read before the next round overwrites start[line + 1]. kept
                 // never passes from, so entries can move forward in place. Pointers {0, 2, 5}
                 // with indices {3, -1, 0, -1, 4} become {0, 1, 3} with {3, 0, 4}.
                 const P end = start[line + 1];
                 start[line] = static_cast<P>(kept);
                 for (; from < end; ++from) {
                   if (index[from] < 0) continue;
                   index[kept] = index[from];
                   value[kept++] = value[from];
                 }
               }
               start[lines] = static_cast<P>(kept);
               return kept;
             });
           });
         });
}

void result_arrays::install(const matrix_product& product, compressed_form::side_type side) {
  matrix& c = product.c;
  const std::int64_t rows = product.rows(), columns = product.columns();  // C may be an operand
  const compressed_form form(c, side);
  if (product.stage == request::whole) {
    // If C is an operand, that operand is gone from here on, so the new arrays must be finished by
    // now.
    c = {};
    form.pointers.adopt(own_[0].release_to_owner(), pointer_type);
    form.indices.adopt(own_[1].release_to_owner(), index_type);
    form.values.adopt(own_[2].release_to_owner(), value_type);
  } else {
    form.drop_derived();
    // The other side would still describe C's former contents.
    form.other_side().clear();
    form.pointers.borrow(pointers, pointer_type);
    if (product.stage == request::first_phase) {
      form.indices.clear();
      form.values.clear();
    } else {
      form.indices.borrow(indices, index_type);
      if (form.values) form.values.borrow(values, value_type);
    }
  }
  c.rows = rows;
  c.columns = columns;
  c.entries = entries;
  c.in_use = true;
}

}  // namespace ozr::graph
