// Blocks of rows with equal columns: the preparation of a matrix for masked products, and these products.

#include "src/graph/variable_blocks.h"

#include "src/graph/services.h"

namespace ozr::graph {
namespace {

// Groups neighbouring rows into blocks once and then computes masked products block by block.
// make_blocks stores the row ranges, the prefix arrays and the largest block sizes in the form,
// and a later call finds them there. can_multiply_by_blocks has to approve a product before
// multiply_by_blocks runs, because the latter casts the arrays to fixed types without looking at
// their codes. For each block one kernel gathers the rows' columns and values into scratch arrays,
// and another takes the dot products with B and writes them into the result.
status make_blocks(const compressed_form& form) {
  if (form.blocks) return status::success;
  if (!form.has_arrays()) return status::unsupported;
  const std::int64_t rows = form.lines();
  const std::int64_t block_size = rows < 1000 ? 10 : 32;
  const type_code type = form.pointers.type(), index_type = form.indices.type();
  const void *const pointers = form.pointers.data(), *const indices = form.indices.data();

  owned_record<row_blocks> made(new_record<row_blocks>());
  if (!made) return status::no_memory;
  const auto allocate = [&](row_blocks::array& array, std::int64_t count) {
    array.data.reset(workspace<std::byte>(count * size_of(type), array_alignment).release_to_owner());
    array.type = type;
    return array.data != nullptr;
  };
  // The number of blocks isn't known yet, so there is room for the case that each row is a block
  // of its own, plus the end of the last one.
  if (!allocate(made->row_blocks, rows + 1)) return status::no_memory;
  void* const first_rows = made->row_blocks.data.get();
  // The kernel gets no values, so fp32 merely picks a place in the table.
  if (kernel_for(core::graph::vbsr_compute_row_blocking, type, index_type, type_code::fp32)(
          rows, pointers, indices, first_rows, &made->blocks, block_size) != 0) {
    return status::failed;
  }
  if (!allocate(made->first_column, made->blocks + 1) || !allocate(made->first_value, made->blocks + 1)) {
    return status::no_memory;
  }
  // This pass also finds the maxima from which multiply_by_blocks sizes its scratch arrays.
  if (kernel_for(core::graph::vbsr_compute_ia_arrays, type, index_type, type_code::fp32)(
          rows, pointers, indices, first_rows, made->blocks, block_size, made->first_column.data.get(),
          made->first_value.data.get(), &made->most_values, &made->most_rows, &made->most_rows_again) != 0) {
    return status::failed;
  }
  // The form gets the record only now that both kernels have succeeded; on the earlier returns its
  // owner frees it, and the form stays without blocks.
  form.blocks = std::move(made);
  return status::success;
}

}  // namespace

bool can_multiply_by_blocks(type_code result, const line_operand& a, const product_options& how) {
  const compressed_form& form = a.form;
  const bool plain = !how.first.transposed && !how.first.values_ignored && !how.second.transposed &&
                     !how.second.values_ignored && !how.structural_mask && !how.complement;
  // These are the types that multiply_by_blocks has built in: int64 pointers and indices, int32
  // values and results.
  return form.blocks && plain && how.keep_pattern && result == type_code::int32 &&
         form.lines() == form.width() && form.pointers.type() == type_code::int64 &&
         form.indices.type() == type_code::int64 && form.values.type() == type_code::int32;
}

bool multiply_by_blocks(const compressed_form& a, const compressed_form& b, const result_arrays& result) {
  constexpr auto kernel = []<class Kernel>(const core::graph::kernel_table<Kernel>& table) {
    return kernel_for(table, type_code::int64, type_code::int64, type_code::int32);
  };
  const row_blocks& blocks = *a.blocks;
  // The sizes are maxima over the blocks, so one set of arrays serves the whole loop.
  const workspace<std::int32_t> sums(blocks.most_rows);
  const workspace<std::int64_t> scratch[] = {workspace<std::int64_t>(blocks.most_rows),
                                             workspace<std::int64_t>(blocks.most_rows_again),
                                             workspace<std::int64_t>(blocks.most_rows_again)};
  const workspace<std::int64_t> columns(blocks.most_values);
  const workspace<std::int32_t> values(blocks.most_values);
  // Nothing of the result has been written at this point.
  if (!sums || !scratch[0] || !scratch[1] || !scratch[2] || !columns || !values) return false;

  const auto* const first_rows = static_cast<const std::int64_t*>(blocks.row_blocks.data.get());
  const auto* const first_column = static_cast<const std::int64_t*>(blocks.first_column.data.get());
  const auto* const c_pointers = static_cast<const std::int64_t*>(result.pointers);
  auto* const c_values = static_cast<std::int32_t*>(result.values);
  const void *const b_pointers = b.pointers.data(), *const b_indices = b.indices.data(),
                    *const b_values = b.values.data();
  for (std::int64_t block = 0; block < blocks.blocks; ++block) {
    // With first rows 0, 3 and 4, block 0 holds rows 0 to 2 and block 1 only row 3.
    const std::int64_t first = first_rows[block], rows = first_rows[block + 1] - first;
    const std::int64_t width = first_column[block + 1] - first_column[block];
    // Only the pointers are moved to the block's first row. What they hold are positions in the
    // whole index and value arrays, which are therefore passed from their start.
    kernel(core::graph::vbsr_fill_block)(rows, width, a.pointers.as<std::int64_t>() + first, a.indices.data(),
                                         a.values.data(), scratch[1].data(), scratch[2].data(),
                                         columns.data(), values.data());
    // For a single row the kernel gets the address of that row's first result; the one for several
    // rows gets the result's pointers and indices and finds the places itself.
    if (rows == 1) {
      kernel(core::graph::plus_times_int32_sparse_dot)(width, columns.data(), values.data(), b_pointers,
                                                       b_indices, b_values, c_values + c_pointers[first]);
    } else {
      kernel(core::graph::plus_times_int32_vbsr_sparse_dot)(
          width, rows, columns.data(), values.data(), b_pointers, b_indices, b_values, scratch[0].data(),
          sums.data(), c_pointers + first, result.indices, c_values);
    }
  }
  return true;
}

}  // namespace ozr::graph

int ozr_graph_convert_to_vbsr_thr(ozr_graph_matrix* matrix) {
  return answer(ozr::graph::make_blocks(ozr::graph::rows(*matrix)));
}

int ozr_graph_optimize_mxm_thr(void*, void*, ozr_graph_matrix* matrix) {
  const ozr::graph::compressed_form rows = ozr::graph::rows(*matrix);
  // Rows that were built from the columns are turned down here, though
  // ozr_graph_convert_to_vbsr_thr itself would accept them.
  if (rows.was_made || !rows.has_arrays()) return OZR_GRAPH_UNSUPPORTED;
  return ozr_graph_convert_to_vbsr_thr(matrix);
}

int ozr_graph_optimize_mxm_internal(void* first, void* second, ozr_graph_matrix* matrix, void* fourth, void*,
                                    void*) {
  // This has to come before the call below, which dereferences the matrix.
  if (!matrix) return fourth ? OZR_GRAPH_UNSUPPORTED : OZR_GRAPH_NULL_HANDLE;
  return ozr_graph_optimize_mxm_thr(first, second, matrix);
}
