// Matrix products row by row. A first pass counts the entries of each row, a second one fills them. Both
// share an array of marks, which a split product keeps between its phases.

#include <algorithm>
#include <limits>

#include "src/graph/matrix_product.h"

namespace ozr::graph {
namespace {

// Turns the counts of all lines into pointers. The number of entries, or -1 when the pointers can't hold it.
template <class P>
std::int64_t add_up(P* counts, std::int64_t lines) {
  std::int64_t sum = counts[0] = 0;
  for (std::int64_t line = 0; line < lines; ++line) {
    sum += counts[line + 1];
    if (sum > std::numeric_limits<P>::max()) return -1;
    counts[line + 1] = static_cast<P>(sum);
  }
  return sum;
}

workspace<std::int64_t> new_marks(const line_operand& right) {
  workspace<std::int64_t> marks(right.form.width(), array_alignment);
  if (marks) std::fill(marks.begin(), marks.end(), 0);
  return marks;
}

status count_entries(const line_operand& left, const line_operand& right, std::int64_t* marks,
                     result_arrays& result) {
  const compressed_form &a = left.form, &b = right.form;
  const std::int64_t lines = a.lines();
  kernel_for(core::graph::mxm_gus_phase1, result.pointer_type, result.index_type, type_code::fp32)(
      0, lines, a.pointers.data(), a.indices.data(), b.pointers.data(), b.indices.data(), result.pointers,
      marks);
  result.entries = with_index_type(
      result.pointer_type, [&]<class P>() { return add_up(static_cast<P*>(result.pointers), lines); });
  return result.entries < 0 ? status::unsupported : status::success;
}

// A second phase needs room for the whole product. Its pointers may lack that, once a mask has taken entries
// out of them.
status check_room(const line_operand& left, const line_operand& right, std::int64_t* marks,
                  const result_arrays& given) {
  result_arrays needed(left.form, given.value_type);
  if (!needed.make_pointers(left.form.lines())) return status::no_memory;
  const status counted = count_entries(left, right, marks, needed);
  if (counted != status::success) return counted;
  return needed.entries == given.entries ? status::success : status::invalid;
}

void fill_entries(const gustavson_kernels& kernels, const line_operand& left, const line_operand& right,
                  std::int64_t* marks, const result_arrays& result) {
  const compressed_form &a = left.form, &b = right.form;
  const auto& table = *kernels.fill[left.from.values_ignored][right.from.values_ignored];
  const type_code values = type_read(left, right, type_code::boolean);
  kernel_for(table, result.pointer_type, result.index_type, values)(
      0, a.lines(), a.pointers.data(), a.indices.data(), left.values(), b.pointers.data(), b.indices.data(),
      right.values(), result.pointers, result.indices, result.values, marks, a.lines() + 1);
}

// Whether a dense mask has its values row after row, for the places of the product.
status check_mask(const matrix_product& product, matrix& mask) {
  mask.in_use = true;
  const bool by_rows = rows(mask).came_with_values();
  if (by_rows == columns(mask).came_with_values()) return status::invalid;
  if (!by_rows) return status::unsupported;
  return mask.rows == product.rows() && mask.columns == product.columns() ? status::success : status::invalid;
}

// Marks the entries that the mask refuses.
void mark_refused(const compressed_form& mask, bool complement, const result_arrays& result) {
  with_index_type(result.pointer_type, [&]<class P>() {
    with_index_type(result.index_type, [&]<class I>() {
      with_value_type(mask.values.type(), [&]<class V>() {
        const P* const start = static_cast<const P*>(result.pointers);
        I* const column = static_cast<I*>(result.indices);
        // A view into longer arrays starts somewhere in them.
        const V* admits = mask.values.as<V>() + (mask.pointers ? mask.start(0) : 0);
        for (std::int64_t row = 0; row < mask.lines(); ++row, admits += mask.width()) {
          for (P k = start[row]; k < start[row + 1]; ++k) {
            if ((admits[column[k]] != 0) == complement) column[k] = -1;
          }
        }
      });
    });
  });
}

status keep_marks(matrix& c, workspace<std::int64_t>& marks) {
  owned_record<ozr_graph_mxm_gus_multistage> kept(new_record<ozr_graph_mxm_gus_multistage>());
  if (!kept) return status::no_memory;
  kept->marks.reset(marks.release_to_owner());
  kept->chunks = 1;
  c.kept = std::move(kept);
  return status::success;
}

}  // namespace

status multiply_rows(const gustavson_kernels& kernels, const matrix_product& product, matrix* dense_mask) {
  const auto& [c, a, b, how, stage] = product;
  const bool in_phases = stage != request::whole;
  if (!kernels.fill[a.values_ignored][b.values_ignored]) return status::unsupported;
  if (product.is_split_in_place(dense_mask)) return status::invalid;

  // C comes out by rows, from the rows of both operands. It comes out by columns, from their columns, where
  // the caller wants that, and where neither operand has rows.
  const bool by_rows = in_phases ? rows(c).awaits_result() : a.came_by_rows() || b.came_by_rows();
  const auto side = by_rows ? compressed_form::by_rows : compressed_form::by_columns;
  const line_operand left = by_rows ? line_operand{a, a.rows()} : line_operand{b, b.columns()};
  const line_operand right = by_rows ? line_operand{b, b.rows()} : line_operand{a, a.columns()};
  const status checked = check_operands(left, right);
  if (checked != status::success) return checked;
  if (in_phases && by_rows == columns(c).awaits_result()) return status::invalid;
  if (!product.sizes_agree()) return status::invalid;

  const std::int64_t lines = left.form.lines();
  result_arrays result(left.source(), kernels.result);
  if (in_phases) {
    const bool has_size_of_c = c.rows == product.rows() && c.columns == product.columns();
    if (c.kept && (stage == request::first_phase || !has_size_of_c)) return status::invalid;
    if (!result.use(compressed_form(c, side), lines, stage, how.without_values)) return status::invalid;
  }
  if (dense_mask) {
    const status fits = check_mask(product, *dense_mask);
    if (fits != status::success) return fits;
    if (!by_rows) return status::unsupported;
  }
  const status built = answer_for({left.complete(), right.complete()});
  if (built != status::success) return built;

  const bool marks_are_kept = stage == request::second_phase && c.kept;
  workspace<std::int64_t> own_marks;
  if (!marks_are_kept && !(own_marks = new_marks(right))) return status::no_memory;
  std::int64_t* const marks = marks_are_kept ? c.kept->marks.get() : own_marks.data();

  if (stage != request::second_phase) {
    if (!in_phases && !result.make_pointers(lines)) return status::no_memory;
    const status counted = count_entries(left, right, marks, result);
    if (counted != status::success) return counted;
  } else if (dense_mask && !marks_are_kept) {
    const status roomy = check_room(left, right, marks, result);
    if (roomy != status::success) return roomy;
  }
  if (stage == request::first_phase) {
    const status kept = keep_marks(c, own_marks);
    if (kept != status::success) return kept;
  } else {
    if (!in_phases && !result.make_entries()) return status::no_memory;
    if (!result.values && !result.make_values()) return status::no_memory;
    fill_entries(kernels, left, right, marks, result);
    if (dense_mask) {
      mark_refused(rows(*dense_mask), how.complement, result);
      result.drop_marked(lines);
    }
    c.kept.reset();
  }
  result.install(product, side);
  return status::success;
}

}  // namespace ozr::graph
