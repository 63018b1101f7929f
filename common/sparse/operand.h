// A sparse matrix as products read it: its lines together with their values.
#pragma once

#include "common/sparse/row_view.h"

namespace ozr::sparse {

// Steps from one element of a block to the next one below it and beside it.
struct block_steps {
  std::int64_t row, column;

  constexpr block_steps(std::int64_t block_size, bool column_major)
      : row(column_major ? 1 : block_size), column(column_major ? block_size : 1) {}
  constexpr std::int64_t at(std::int64_t r, std::int64_t c) const { return r * row + c * column; }
};

template <class T, class I>
struct operand : row_view<I> {
  const T* values = nullptr;
  bool blocks_by_columns = false;

  operand() = default;
  operand(storage_format format, const storage<I>& from, const void* values)
      : row_view<I>(format, from),
        values(static_cast<const T*>(values)),
        blocks_by_columns(format == storage_format::bsr && from.block_layout != 0) {}
  operand(storage_format format, const storage<I>& from) : operand(format, from, from.values) {}

  // Whether there are entries without values. No values are needed where there is no entry.
  bool is_pattern() const { return !values && this->total() > 0; }

  block_steps steps() const { return {this->block_size, blocks_by_columns}; }

  // Plain arrays of a caller, in rows that may lie apart. Products don't ask the left factor for its width,
  // nor the right one for its lines.
  operand(std::int64_t lines, std::int64_t width, std::int64_t base, const T* values, const I* col_index,
          const I* row_start, const I* row_end, std::int64_t block_size = 1, bool blocks_by_columns = false)
      : row_view<I>(lines, width, base, row_start, col_index),
        values(values),
        blocks_by_columns(blocks_by_columns) {
    this->row_end = row_end;
    this->contiguous = false;
    this->block_size = block_size;
    this->entry_size = block_size * block_size;
  }
};

// The same for the storages of the classic routines, in which the values of the first row come first,
// whatever its start says.

template <class T, class I>
struct csr_rows {
  std::int64_t rows, columns, base;
  const T* values;
  const I *col_index, *row_start, *row_end;
};

// Entries in any order.
template <class T, class I>
struct entry_list {
  std::int64_t rows, columns, base;
  const T* values;
  const I *row_index, *col_index;
  std::int64_t count;
};

// Diagonals in any order: values[i + d * ld] is the element (i, i + distances[d]).
template <class T, class I>
struct diagonal_list {
  std::int64_t rows, columns;
  const T* values;
  std::int64_t ld;
  const I* distances;
  std::int64_t count;
};

// One triangle: a lower one by rows, an upper one by columns, each from its first entry to the diagonal.
template <class T, class I>
struct skyline {
  std::int64_t rows, columns;
  const T* values;
  const I* start;
};

}  // namespace ozr::sparse
