// Transposition: the missing side of a matrix is built from the other one, and a matrix is transposed in
// place by exchanging its sides.

#include "src/graph/form.h"
#include "src/graph/services.h"
#include "src/runtime/budget.h"
#include "src/runtime/transposition.h"

namespace ozr::graph {
namespace {

// Builds one compressed side of a matrix from the other and transposes a matrix by exchanging the
// two sides. build_form decides whether there is work to do, turns the type codes into types and
// passes a source_lines view to transpose_into, which fills fresh arrays and hands them to the
// target only after its last failing step. transpose_in_place has the lacking side built first and
// then calls exchange_sides, so what were the columns serve as the rows. The entry points at the
// end reach the same two functions.
template <class P, class I>
struct source_lines {
  static constexpr std::int64_t base = 0;
  const P* pointers;
  const I* indices;
  std::int64_t lines, width;

  range share(std::int64_t part, std::int64_t parts) const {
    return share_by_entries(part, parts, pointers, lines);
  }
  std::int64_t begin(std::int64_t line) const { return pointers[line]; }
  std::int64_t end(std::int64_t line) const { return pointers[line + 1]; }
  std::int64_t column(std::int64_t position) const { return indices[position]; }
};

// V only has the width of the values; they may be null.
template <class P, class I, class V>
status transpose_into(const compressed_form& target, const source_lines<P, I>& source, const V* values,
                      type_code value_type) {
  const std::int64_t entries = source.pointers[source.lines] - source.pointers[0];
  const transposition<P, source_lines<P, I>> places(source, entries, budgeted_threads);
  workspace<P> pointers(target.lines() + 1, array_alignment);
  workspace<I> indices(entries, array_alignment);
  workspace<V> moved(values ? entries : 0, array_alignment);
  if (!places || !pointers || !indices || !moved) return status::no_memory;
  if (!places.count_entries()) return status::invalid;
  places.assign(pointers.data());
  // The source line of an entry becomes its index in the target: an entry of row 2 in column 5
  // lands among the entries of column 5 with index 2.
  places.move_entries(false, [&](std::int64_t from, std::int64_t to, std::int64_t line) {
    indices[to] = static_cast<I>(line);
    if (values) moved[to] = values[from];
  });

  // Nothing below returns an error, so a failed call leaves the target's arrays as they were. The
  // narrow indices go first because they may borrow the very array that the new indices replace.
  target.narrow_indices.clear();
  target.pointers.adopt(pointers.release_to_owner(), code_of<P>);
  target.indices.adopt(indices.release_to_owner(), code_of<I>);
  target.values.clear();
  // The type comes from the caller because V only tells the width: fp32 values move as 32-bit
  // integers and must still be labelled fp32.
  if (values) target.values.adopt(moved.release_to_owner(), value_type);
  if (target.side == compressed_form::by_rows && code_of<I> == type_code::int32) {
    target.narrow_indices.borrow(target.indices.data(), type_code::int32);
  }
  target.was_made = true;
  return status::success;
}

}  // namespace

status build_form(const compressed_form& target, bool with_values) {
  const compressed_form source = target.other_side();
  target.of().in_use = true;
  if (target.has_arrays(with_values)) return status::success;
  // Without entries a matrix may do without arrays. Where one side has them, the other gets them too.
  if (target.complete() && !source.has_pattern()) return status::success;
  if (!source.has_arrays(with_values)) return status::invalid;
  // The line numbers of the source become indices of the target in the same index type. With
  // int32, 2147483647 lines still fit, as the last one has number 2147483646; one line more is
  // refused.
  if (source.indices.type() == type_code::int32 &&
      source.lines() > std::numeric_limits<std::int32_t>::max()) {
    return status::unsupported;
  }
  return with_index_type(source.pointers.type(), [&]<class P>() {
    return with_index_type(source.indices.type(), [&]<class I>() {
      return with_moved_type(source.values.type(), [&]<class V>() {
        return transpose_into(
            target,
            source_lines{source.pointers.as<P>(), source.indices.as<I>(), source.lines(), source.width()},
            with_values ? source.values.as<V>() : nullptr, source.values.type());
      });
    });
  });
}

void exchange_sides(matrix& of) {
  std::swap(of.rows, of.columns);
  std::swap(of.arrays[0], of.arrays[1]);
  std::swap(of.narrow_indices[0], of.narrow_indices[1]);
  std::swap(of.empty_lines[0], of.empty_lines[1]);
  std::swap(of.balance[0], of.balance[1]);
  std::swap(of.blocks[0], of.blocks[1]);
  std::swap(of.was_made[0], of.was_made[1]);
  of.in_use = true;
}

static status transpose_in_place(const matrix* output, const matrix* mask, std::int32_t accumulator,
                                 matrix* input, const descriptor* how) {
  if (!output || !input) return status::null_handle;
  if (input->rows == 0) return status::invalid;
  if ((mask && mask->rows != 0) || accumulator != OZR_GRAPH_REPLACE || output != input) {
    return status::unsupported;
  }
  const bool with_values = !how || !((how->first_input | how->output) & structural_bit);
  const compressed_form by_rows = rows(*input), by_columns = columns(*input);
  if (!by_rows.complete() && !by_columns.complete()) return status::invalid;
  // Rows are built only if they lack arrays and the columns have them; otherwise the columns are
  // built or found present.
  const bool from_columns = !by_rows.has_arrays() && by_columns.has_arrays();
  const status built = build_form(from_columns ? by_rows : by_columns, with_values);
  if (built != status::success) return built;
  // This must follow the build, whose failure leaves the sides in place. It also exchanges the
  // was_made flags: with false for the given side and true for the built one, the flags are now
  // the other way round, and the next line turns them back.
  exchange_sides(*input);
  // The matrix goes on in the form that it had.
  if (with_values) std::swap(input->was_made[0], input->was_made[1]);
  return status::success;
}

}  // namespace ozr::graph

int ozr_graph_transpose_internal(ozr_graph_matrix* output, const ozr_graph_matrix* mask, int32_t accumulator,
                                 ozr_graph_matrix* input, const ozr_graph_descriptor* descriptor) {
  return answer(ozr::graph::transpose_in_place(output, mask, accumulator, input, descriptor));
}

int ozr_graph_swap_with_transpose_thr(ozr_graph_matrix* matrix) {
  ozr::graph::exchange_sides(*matrix);
  return OZR_GRAPH_SUCCESS;
}

int ozr_graph_create_transposed_format_thr(ozr_graph_matrix* matrix, int32_t direction, int32_t index_choice,
                                           int32_t values_ignored) {
  using namespace ozr::graph;
  if (direction != 0 && direction != 1) return OZR_GRAPH_INVALID;
  const bool by_columns = direction == 0, wants_wide = index_choice == 1;
  // A built form takes the index type of its source, so wide column indices can't come from int32
  // row indices.
  if (by_columns && wants_wide && rows(*matrix).indices.type() == type_code::int32) return OZR_GRAPH_INVALID;
  return answer(build_form(by_columns ? columns(*matrix) : rows(*matrix), values_ignored == 0));
}
