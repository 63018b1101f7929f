// Steps that several conversions take.
#pragma once

#include <cstdint>

#include "common/sparse/operand.h"
#include "common/sparse/records.h"
#include "common/sparse/row_view.h"
#include "src/sparse/storage.h"

namespace ozr::sparse {

// CSR arrays of a COO matrix, with sorted rows. Entries that name the same element are added up in the order
// in which they are stored. Answers no_memory when the arrays don't fit, invalid when the work space doesn't
// or an index lies outside the matrix.
template <class I, class T>
status coo_to_csr(const coo_storage<I>& matrix, line_arrays<I, T>& result);

// Cuts every block of a BSR matrix into pieces x pieces smaller ones and visits them as their rows will hold
// them: visit(position of the block, piece row, piece column, column of the piece), and end_row() after each
// new row.
template <class I, class Visit, class EndRow>
void cut_blocks(const row_view<I>& rows, std::int64_t pieces, const Visit& visit, const EndRow& end_row) {
  for (std::int64_t row = 0; row < rows.lines; ++row) {
    for (std::int64_t r = 0; r < pieces; ++r) {
      for (std::int64_t p = rows.begin(row), end = rows.end(row); p < end; ++p) {
        for (std::int64_t c = 0; c < pieces; ++c) visit(p, r, c, rows.column(p) * pieces + c);
      }
      end_row();
    }
  }
}

}  // namespace ozr::sparse
