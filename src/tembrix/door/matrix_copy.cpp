/*
 * Turns a caller's compressed rows, of single entries or dense blocks, into a pattern of scalar
 * rows from 0, and notes in place_ where each given value goes. The constructor first tries to
 * take the rows over as they are; failing that, it collects them anew and walks the same entries
 * again to place the values. An empty place_ means that they keep their order.
 */
#include "src/tembrix/door/matrix_copy.h"

namespace ozr::tembrix::door {

template <class Int>
matrix_copy<Int>::matrix_copy(const settings& chosen, const Int* ia, const Int* ja, range given, range held)
    : given_entries_(given.empty() ? 0 : ia[given.size()] - ia[0]), hermitian_(chosen.hermitian()) {
  const int64_t size = chosen.block_size, base = chosen.zero_based ? 0 : 1,
                first_row = product_of(held.begin, size);
  given_values_ = product_of(given_entries_, product_of(size, size));
  const bool wants_diagonals = !chosen.unsymmetric() || !chosen.matching;
  const int64_t rows = product_of(held.size(), size);
  // Where this gives up halfway, the pattern collected below replaces what it left in rows_.
  if (size == 1 && given == held &&
      copy_as_given(ia, ja, static_cast<Int>(base), first_row, rows, wants_diagonals))
    return;
  place_ = needed<Int>(given_values_, -1);
  // Calls visit(column, number of the given value) for a scalar row.
  const auto for_each_given = [&](int64_t row, const auto& visit) {
    const int64_t block = held.begin + row / size - given.begin, r = row % size;
    // A row that is held but wasn't given gets at most a diagonal.
    if (block < 0 || block >= given.size()) return;
    for (int64_t k = ia[block] - base; k < ia[block + 1] - base; ++k) {
      for (int64_t c = 0; c < size; ++c) {
        const int64_t column = (ja[k] - base) * size + c;
        if (column < first_row + row && !chosen.unsymmetric()) continue;
        // Blocks lie by rows with indices from 0, by columns with indices from 1: for size 2, k =
        // 1, r = 0, c = 1 this is 5 or 6.
        visit(column, k * size * size + (chosen.zero_based ? r * size + c : r + c * size));
      }
    }
  };
  rows_ = pattern<Int>::collect(rows, product_of(chosen.n, size), given_values_ + rows,
                                [&](int64_t row, const auto& add) {
                                  const int64_t own = first_row + row;
                                  bool comes = wants_diagonals;
                                  for_each_given(row, [&](int64_t column, int64_t) {
                                    if (comes && column >= own) comes = false, add(own);
                                    add(column);
                                  });
                                  if (comes) add(own);
                                });
  bool moves = given_values_ != rows_.entries();
  for (int64_t row = 0; row < rows; ++row) {
    // Most callers' rows ascend.
    int64_t next = rows_.row_start[row];
    for_each_given(row, [&](int64_t column, int64_t value) {
      // The row's end is tested first, since next may there belong to another row or lie past the
      // array.
      if (next == rows_.row_start[row + 1] || rows_.col_index[next] != column)
        next = rows_.place(row, column);
      // Equal counts aren't enough: a 2 x 2 block by columns keeps 4 entries, but its values 1 and
      // 2 change places.
      moves |= next != value;
      place_[value] = static_cast<Int>(next++);
    });
  }
  if (!moves) place_ = {};
}

template <class Int>
bool matrix_copy<Int>::copy_as_given(const Int* ia, const Int* ja, Int base, int64_t first_row, int64_t rows,
                                     bool wants_diagonals) {
  rows_ = {rows, needed<Int>(rows + 1), needed<Int>(given_values_)};
  rows_.row_start[0] = 0;
  for (int64_t i = 0; i < rows; ++i) {
    bool complete = !wants_diagonals;
    Int last = -1;
    for (Int k = ia[i] - base; k < ia[i + 1] - base; ++k) {
      const Int column = ja[k] - base;
      // Being strict, this refuses repeats too, as in 0, 2, 2.
      if (column <= last) return false;
      complete |= column == first_row + i;
      rows_.col_index[k] = last = column;
    }
    if (!complete) return false;
    rows_.row_start[i + 1] = ia[i + 1] - base;
  }
  return true;
}

template class matrix_copy<int64_t>;
template class matrix_copy<int32_t>;

}  // namespace ozr::tembrix::door
