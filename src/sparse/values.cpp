/*
 * Declares every copy of a matrix's values outdated and drops what was computed from them, while
 * positions and patterns stay. Both entry points first bring lent values into the matrix's own
 * storage, if there are any. After that, renew_values empties the diagonal and analysis records of
 * the storages that exist, whereas forget_lent_values cuts the tie to the caller's arrays.
 */
#include "src/sparse/values.h"

#include <algorithm>
#include <utility>

#include "src/sparse/storage.h"

namespace ozr::sparse {
namespace {

template <class... Blocks>
void drop(Blocks*&... blocks) {
  (core::release(std::exchange(blocks, nullptr)), ...);
}

// The values of the diagonal; the positions stay. Triangle copies only borrow these arrays.
template <class I>
void drop_values(diagonal_record<I>& record) {
  // A borrower only forgets its pointers: releasing them here too would free the owner's blocks
  // twice.
  if (record.owns_blocks) {
    drop(record.diag_values, record.inv_diag, record.block_lu, record.block_pivots);
  } else {
    record.diag_values = record.inv_diag = record.block_lu = nullptr;
    record.block_pivots = nullptr;
  }
}

// Copies for products keep the places of their values, and schedules everything but their slices.
template <class I>
void drop_values(analysis_block<I>& block) {
  for (packed_copy<I>* copy : {block.slab_copy, block.sliced_copy})
    if (copy) drop(copy->values);
  if (!block.schedule) return;
  release(block.schedule->lower);
  release(block.schedule->upper);
  drop(block.schedule->inverse);
}

template <class I>
void copy_lent_values(handle<I>& matrix) {
  // Comes before the return, since copies age even where nothing is lent.
  matrix.outdated = every_copy;
  if (!matrix.lent) return;
  with_moved_element(matrix.elements, status::unsupported, [&]<class T>() {
    const row_view<I> lines(matrix);
    const lent_values<I>& lent = *matrix.lent;
    const std::int64_t entries = lines.total(), size = lines.entry_size;
    for_row_ranges(entries, element_time<T>(lines), [&](std::int64_t begin, std::int64_t end) {
      const T* const from = static_cast<const T*>(lent.values);
      T* const to = static_cast<T*>(matrix.storage->values);
      // Positions count entries, not elements: with an entry_size of 4, position[3] = 5 moves
      // elements 20 to 23 into 12 to 15.
      for (std::int64_t p = begin; p < end; ++p)
        std::copy_n(from + lent.position[p] * size, size, to + p * size);
    });
    return status::success;
  });
}

}  // namespace

template <class I>
void renew_values(handle<I>& matrix) {
  if (!matrix.storage || !has_lines(matrix.format)) return;
  copy_lent_values(matrix);
  for (storage<I>* const of :
       {matrix.storage, matrix.transposed_storage, matrix.lower_storage, matrix.upper_storage}) {
    if (of && of->diagonal) drop_values(*of->diagonal);
    if (of && of->analysis) drop_values(*of->analysis);
  }
}

template <class I>
void forget_lent_values(handle<I>& matrix) {
  // Has to come first, as it reads through matrix.lent, which the next line gives up.
  copy_lent_values(matrix);
  release(std::exchange(matrix.lent, nullptr));
}

#define OZR_INSTANTIATE(w, I)             \
  template void renew_values(handle<I>&); \
  template void forget_lent_values(handle<I>&);
OZR_FOR_BOTH_WIDTHS(OZR_INSTANTIATE)

}  // namespace ozr::sparse
