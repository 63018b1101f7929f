// The values of a distributed record's matrix, from `value_storage` into a panel by the record's maps.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include "src/tembrix/supernode_worker.h"

namespace ozr::tembrix {

// Calls visit(block of the matrix) for the blocks of the k-th list of the pattern, that of block row `own`,
// in the order in which their values lie: ascending, with the diagonal.
template <class Int, class Visit>
void for_each_block_of_row(const pds_factor_record<Int>& record, std::int64_t k, Int own,
                           const Visit& visit) {
  const Int* const start = record.both_triangles ? record.vbsr_full_blk_ptr : record.vbsr_sym_blk_ptr;
  const Int* const listed = record.both_triangles ? record.vbsr_full_blk_ind : record.vbsr_sym_blk_ind;
  const Int* const behind_diagonal = std::upper_bound(listed + start[k], listed + start[k + 1], own);
  std::for_each(listed + start[k], behind_diagonal, visit);
  if (!record.both_triangles) visit(own);
  std::for_each(behind_diagonal, listed + start[k + 1], visit);
}

// Leaves all other places of the panel as they are. With variable blocks the maps' sources count values, and
// each block lies by rows in the block row that holds it.
template <class T, class Int>
void place_values(const pds_factor_record<Int>& record, const panel<T, Int>& p) {
  const T* const values = static_cast<const T*>(record.value_storage);
  const Int type = record.matrix_type;
  const int sign = type == 3 || type == 6 || type == 13 ? 1 : -1;
  const std::int64_t first = p.first_block - 1;

  // The k-th block of the row list in block column j, both from 0.
  const auto place_block = [&](std::int64_t j, std::int64_t k, std::int64_t source, bool upper) {
    const Int* const offsets = record.vbsr_row_offset + (p.row_list - record.row_indices);
    const std::int64_t ld = upper ? p.below() : p.height, columns = p.rows.size(j + 1);
    T* const to = (upper ? p.upper - p.width : p.diagonal) + offsets[k] + offsets[j - first] * ld;
    const bool from_other_row = p.upper && !upper;
    placed_entry<T>{values + std::abs(source), to, ld, p.rows.size(p.row_list[k]), columns, from_other_row,
                    source < 0 ? sign : 1}
        .store();
    // The block on the diagonal was completed without conjugating.
    for (std::int64_t column = 0; !p.upper && k == j - first && column < columns; ++column) {
      for (std::int64_t i = column + 1; i < columns; ++i)
        to[i + column * ld] = mirror(to[i + column * ld], sign);
    }
  };
  for (std::int64_t j = first; j < first + p.blocks; ++j) {
    for (std::int64_t e = record.l_map_ptr[j]; e < record.l_map_ptr[j + 1]; ++e) {
      const std::int64_t position = record.l_map_pos[e] + 1, source = record.l_map_src[e];
      if (p.rows.is_variable()) {
        place_block(j, position - record.lower_pointer[j], source, false);
      } else {
        p.diagonal[position - record.lower_pointer[first]] =
            mirror(values[std::abs(source)], source < 0 ? sign : 1);
      }
    }
    if (!p.upper) continue;
    for (std::int64_t e = record.u_map_ptr[j]; e < record.u_map_ptr[j + 1]; ++e) {
      const std::int64_t position = record.u_map_pos[e] + 1, source = std::abs(record.u_map_src[e]);
      if (p.rows.is_variable()) {
        place_block(j, p.blocks + position - record.upper_pointer[j], source, true);
      } else {
        p.upper[position - record.upper_pointer[first]] = values[source];
      }
    }
  }
}

}  // namespace ozr::tembrix
