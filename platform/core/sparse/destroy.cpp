// Frees a handle with all that the core and the layer have hung on it.
#include <utility>

#include "common/sparse_qr/release.h"
#include "platform/core/sparse/handle.h"

namespace ozr_core {
namespace {

template <class... Blocks>
void free_all(Blocks*... blocks) {
  (ozr_serv_free(blocks), ...);
}

template <class I>
void free_diagonal(diagonal_record<I>* record) {
  if (!record) return;
  free_all(record->diag_pos, record->lower_end, record->upper_start);
  // A triangle's record may point to the arrays of the matrix itself.
  if (record->owns_blocks == 1) {
    free_all(record->diag_values, record->inv_diag, record->block_lu, record->block_pivots,
             record->spare_blocks[0], record->spare_blocks[1], record->spare_blocks[2],
             record->spare_blocks[3]);
  }
  ozr_serv_free(record);
}

template <class I>
void free_copy(packed_copy<I>* copy) {
  if (copy) free_all(copy->partition, copy->start, copy->index, copy->values, copy->conj_values, copy);
}

template <class I>
void free_schedule(solve_schedule<I>* schedule) {
  if (!schedule) return;
  for (const packed_side<I>& side : {schedule->lower, schedule->upper}) {
    free_all(side.slices, side.col_index, side.values, side.apart.rows, side.apart.col_index,
             side.apart.values, side.apart.sums);
  }
  free_all(schedule->arrays, schedule->inverse, schedule->work_vector, schedule);
}

template <class I>
void free_analysis(analysis_block<I>* block) {
  if (!block) return;
  free_copy(block->spare_copies[0]);
  free_copy(block->spare_copies[1]);
  free_schedule(block->schedule);
  free_copy(block->slab_copy);
  free_copy(block->sliced_copy);
  free_all(block->partition, block->lower_partition, block->upper_partition, block);
}

template <class I>
void free_storage(storage<I>* matrix) {
  if (!matrix) return;
  if (matrix->owns_arrays) {
    if (matrix->row_end != matrix->row_start + 1) ozr_serv_free(matrix->row_end);
    free_all(matrix->row_start, matrix->col_index, matrix->values);
  }
  ozr_serv_free(matrix->conj_values);
  free_diagonal(matrix->diagonal);
  free_analysis(matrix->analysis);
  ozr_serv_free(matrix);
}

template <class I>
status destroy(handle<I>* matrix) {
  if (!matrix) return status::success;
  // The copies of the triangles point to values in the storage's own diagonal record.
  for (storage<I>* made : {matrix->transposed_storage, matrix->lower_storage, matrix->upper_storage})
    free_storage(made);
  if (matrix->lent) free_all(matrix->lent->position, matrix->lent);
  if (matrix->format == storage_format::coo) {
    ozr_serv_free(matrix->storage);
  } else {
    free_storage(matrix->storage);
  }
  for (plan_node<I>* node : matrix->plans) {
    while (node) ozr_serv_free(std::exchange(node, node->next));
  }
  ozr::sparse_qr::release(static_cast<ozr::sparse_qr::sparse_qr_state<I>*>(matrix->qr_state));
  ozr_serv_free(matrix);
  return status::success;
}

}  // namespace
}  // namespace ozr_core

#define OZR_EXPORT_DESTROY(w, I)                              \
  int ozr_sparse_destroy_##w(ozr_sparse_matrix_##w* matrix) { \
    return static_cast<int>(ozr_core::destroy<I>(matrix));    \
  }
OZR_FOR_BOTH_WIDTHS(OZR_EXPORT_DESTROY)
