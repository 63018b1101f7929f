// The lines of a storage as every loop sees them: rows of a CSR matrix, columns of a CSC matrix, block rows
// of a BSR matrix, whether a line ends where the next one starts or has an end of its own.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/share.h"
#include "common/sparse/records.h"

namespace ozr::sparse {

// Whether a format keeps its entries in lines. Codes come from records that others may have made.
constexpr bool has_lines(storage_format format) {
  return format == storage_format::csr || format == storage_format::csc || format == storage_format::bsr;
}

template <class I>
struct row_view {
  std::int64_t lines = 0;
  std::int64_t width = 0;  // a line's indices lie in [0, width)
  std::int64_t base = 0;   // of the arrays; everything that is asked below counts from 0
  std::int64_t block_size = 1;
  std::int64_t entry_size = 1;  // elements of one entry
  const I* row_start = nullptr;
  const I* row_end = nullptr;
  const I* col_index = nullptr;
  bool contiguous = true;  // each line ends where the next one starts
  bool is_sorted = false;  // no line names an index behind a greater one; else this is unknown

  row_view() = default;

  // Lines of single elements that lie one behind the other.
  row_view(std::int64_t lines, std::int64_t width, std::int64_t base, const I* row_start, const I* col_index)
      : lines(lines),
        width(width),
        base(base),
        row_start(row_start),
        row_end(row_start + 1),
        col_index(col_index) {}

  row_view(storage_format format, const storage<I>& from)
      : lines(format == storage_format::csc ? from.columns : from.rows),
        width(format == storage_format::csc ? from.rows : from.columns),
        base(from.index_base),
        block_size(format == storage_format::bsr ? from.block_size : 1),
        entry_size(block_size * block_size),
        row_start(from.row_start),
        row_end(from.three_array && from.row_start ? from.row_start + 1 : from.row_end),
        col_index(from.col_index),
        contiguous(from.three_array),
        is_sorted(from.sorted) {}

  // The matrix of a CSR, CSC or BSR handle.
  explicit row_view(const handle<I>& matrix) : row_view(matrix.format, *matrix.storage) {}

  std::int64_t begin(std::int64_t line) const { return row_start[line] - base; }
  // A line that ends before it starts is empty.
  std::int64_t length(std::int64_t line) const {
    return std::max<std::int64_t>(std::int64_t{row_end[line]} - row_start[line], 0);
  }
  std::int64_t end(std::int64_t line) const { return begin(line) + length(line); }
  std::int64_t column(std::int64_t position) const { return col_index[position] - base; }

  // The lines that a part gets, by their entries where that is quickly known.
  range share(std::int64_t part, std::int64_t parts) const {
    return contiguous ? share_by_entries(part, parts, row_start, lines) : ozr::share(part, parts, lines);
  }

  // Entries of all lines. Quick where the lines lie one behind the other, else a pass over them.
  std::int64_t total() const {
    if (lines <= 0) return 0;
    if (contiguous) return std::int64_t{row_start[lines]} - row_start[0];
    std::int64_t entries = 0;
    for (std::int64_t line = 0; line < lines; ++line) entries += length(line);
    return entries;
  }
};

// How the columns of a row follow each other.
enum class column_order : std::int32_t {
  open,
  sorted,    // some may be there more than once
  ascending  // none are
};

// Whether the columns of some rows follow each other in this way. Rows that lie one behind the other are looked at
// together, since short ones would cost more than their entries.
template <column_order Order, class I>
bool follow(const row_view<I>& rows, std::int64_t begin, std::int64_t end) {
  static_assert(Order != column_order::open);
  const auto falls = [&](std::int64_t p) {
    const I before = rows.col_index[p - 1], next = rows.col_index[p];
    return Order == column_order::sorted ? next < before : next <= before;
  };
  if (!rows.contiguous) {
    for (std::int64_t row = begin; row < end; ++row)
      for (std::int64_t p = rows.begin(row) + 1, last = rows.end(row); p < last; ++p)
        if (falls(p)) return false;
    return true;
  }
  // No column stands before that of the first row with entries, nor behind that of the last one.
  while (begin < end && rows.length(begin) == 0) ++begin;
  while (begin < end && rows.length(end - 1) == 0) --end;
  I count = 0;  // as wide as an index: vectors hold more of them
  for (std::int64_t p = rows.begin(begin) + 1, last = rows.begin(end); p < last; ++p) count += falls(p);
  for (std::int64_t row = begin + 1; row < end; ++row) {
    const std::int64_t p = rows.begin(row);
    count -= (p < rows.begin(row + 1)) & falls(p);  // from one row to the next
  }
  return count == 0;
}

// Goes through two sorted rows in the order of columns. Entries of B join the entry of A that was visited
// last when they have its column.
template <class I, class VisitA, class VisitB, class Join>
void merge_rows(const row_view<I>& a, const row_view<I>& b, std::int64_t row, const VisitA& visit_a,
                const VisitB& visit_b, const Join& join) {
  std::int64_t q = b.begin(row);
  const std::int64_t q_end = b.end(row);
  for (std::int64_t p = a.begin(row), p_end = a.end(row); p < p_end; ++p) {
    const std::int64_t column = a.column(p);
    for (; q < q_end && b.column(q) < column; ++q) visit_b(q);
    visit_a(p);
    for (; q < q_end && b.column(q) == column; ++q) join(q);
  }
  for (; q < q_end; ++q) visit_b(q);
}

}  // namespace ozr::sparse
