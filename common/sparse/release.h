// The one list of what a sparse handle and its records own.
#pragma once

#include <utility>

#include "common/core/services.h"
#include "common/sparse/records.h"
#include "common/sparse_qr/release.h"

namespace ozr::sparse {

template <class... Blocks>
void free_all(Blocks*... blocks) {
  (core::release(blocks), ...);
}

// Each takes null, and frees the record with all that it owns.
template <class I>
void release(diagonal_record<I>* record) {
  if (!record) return;
  free_all(record->diag_pos, record->lower_end, record->upper_start);
  if (record->owns_blocks == 1) {
    free_all(record->diag_values, record->inv_diag, record->block_lu, record->block_pivots);
    for (void* block : record->spare_blocks) core::release(block);
  }
  core::release(record);
}

template <class I>
void release(packed_copy<I>* copy) {
  if (copy) free_all(copy->partition, copy->start, copy->index, copy->values, copy->conj_values, copy);
}

// Leaves an empty one.
template <class I>
void release(packed_side<I>& side) {
  free_all(side.slices, side.col_index, side.values, side.apart.rows, side.apart.col_index, side.apart.values,
           side.apart.sums);
  side = {};
}

template <class I>
void release(solve_schedule<I>* schedule) {
  if (!schedule) return;
  release(schedule->lower);
  release(schedule->upper);
  free_all(schedule->arrays, schedule->inverse, schedule->work_vector, schedule);
}

template <class I>
void release(analysis_block<I>* block) {
  if (!block) return;
  for (auto* copy : {block->spare_copies[0], block->spare_copies[1], block->slab_copy, block->sliced_copy}) {
    release(copy);
  }
  release(block->schedule);
  free_all(block->partition, block->lower_partition, block->upper_partition, block);
}

// The arrays of the matrix itself; the storage still names them.
template <class I>
void release_arrays(const storage<I>& matrix) {
  if (matrix.owns_arrays) {
    const bool one_array = matrix.row_end == matrix.row_start + 1;
    free_all(one_array ? nullptr : matrix.row_end, matrix.row_start, matrix.col_index, matrix.values);
  }
  core::release(matrix.conj_values);
}

template <class I>
void release(storage<I>* matrix) {
  if (!matrix) return;
  release_arrays(*matrix);
  release(matrix->diagonal);
  release(matrix->analysis);
  core::release(matrix);
}

template <class I>
void release(lent_values<I>* lent) {
  if (lent) free_all(lent->position, lent);
}

template <class I>
void release(handle<I>* matrix) {
  if (!matrix) return;
  // The copies of the triangles point to values in the storage's own diagonal record.
  for (storage<I>* made : {matrix->transposed_storage, matrix->lower_storage, matrix->upper_storage})
    release(made);
  release(matrix->lent);
  if (matrix->format == storage_format::coo) {
    core::release(matrix->storage);
  } else {
    release(matrix->storage);
  }
  for (plan_node<I>* node : matrix->plans) {
    while (node) core::release(std::exchange(node, node->next));
  }
  sparse_qr::release(static_cast<sparse_qr::sparse_qr_state<I>*>(matrix->qr_state));
  core::release(matrix);
}

}  // namespace ozr::sparse
