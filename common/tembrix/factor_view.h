// Where the values of a supernodal factor lie. Nothing else knows about blocks.
//
// A supernode is a run of columns with the same rows below it. Its panel is column-major, height x width,
// with the diagonal block on top. Its row list holds numbers of block rows, its own first, ascending; an
// entry stands for all scalar rows of its block. The U beside the diagonal block of an LU factor is stored
// transposed, shaped like the L below it. Pivots are local to their supernode and count from 1.
//
// Supernodes and block rows count from 1, as the arrays hold them. Scalar rows and offsets count from 0.
#pragma once

#include <algorithm>
#include <cstdint>
#include <type_traits>

#include "common/share.h"
#include "common/tembrix/records.h"

namespace ozr::tembrix {

// Supernodes from the first to the last; none when last < first.
struct supernode_range {
  std::int64_t first = 1;
  std::int64_t last = 0;

  constexpr bool empty() const { return last < first; }
  constexpr bool contains(std::int64_t s) const { return first <= s && s <= last; }
  friend constexpr bool operator==(const supernode_range&, const supernode_range&) = default;
  // Those in both.
  friend constexpr supernode_range operator&(supernode_range a, supernode_range b) {
    return {std::max(a.first, b.first), std::min(a.last, b.last)};
  }
};

// Which scalar rows make up each block row. The form is a matter of run time, decided once a panel: as a
// template parameter it would triple every driver.
class block_rows {
 public:
  block_rows() = default;
  // All blocks have `size` rows; below 2 they are single rows.
  static block_rows uniform(std::int64_t size) {
    block_rows rows;
    rows.size_ = std::max<std::int64_t>(size, 1);
    return rows;
  }
  // `starts` holds the first scalar row of each block and the end, from 1.
  template <class Start>
  static block_rows variable(const Start* starts) {
    block_rows rows;
    rows.size_ = 0;
    if constexpr (sizeof(Start) == 8) {
      rows.wide_starts_ = starts;
    } else {
      rows.narrow_starts_ = starts;
    }
    return rows;
  }

  bool is_variable() const { return size_ == 0; }
  bool is_scalar() const { return size_ == 1; }
  std::int64_t uniform_size() const { return size_; }

  std::int64_t first_row(std::int64_t block) const {
    if (!is_variable()) return (block - 1) * size_;
    return (wide_starts_ ? wide_starts_[block - 1] : narrow_starts_[block - 1]) - 1;
  }
  std::int64_t size(std::int64_t block) const { return first_row(block + 1) - first_row(block); }

 private:
  std::int64_t size_ = 1;
  const std::int64_t* wide_starts_ = nullptr;
  const std::int32_t* narrow_starts_ = nullptr;
};

// One supernode, without its values.
template <class Int>
struct panel_shape {
  std::int64_t first_block, blocks;  // its block columns
  std::int64_t first_row;            // of its diagonal block
  std::int64_t width, height;        // in scalars
  const Int* row_list;
  std::int64_t listed;  // entries of the row list
  block_rows rows;

  std::int64_t below() const { return height - width; }

  // Calls visit(place, row) for the scalar rows of the list's entries `begin` to `end` - 1. Places count from
  // 0.
  template <class Visit>
  void for_each_row(std::int64_t begin, std::int64_t end, const Visit& visit) const {
    if (rows.is_scalar()) {
      for (std::int64_t k = begin; k < end; ++k) visit(k - begin, std::int64_t{row_list[k]} - 1);
      return;
    }
    for (std::int64_t k = begin, place = 0; k < end; ++k) {
      const std::int64_t stop = rows.first_row(std::int64_t{row_list[k]} + 1);
      for (std::int64_t row = rows.first_row(row_list[k]); row < stop; ++row) visit(place++, row);
    }
  }
  template <class Visit>
  void for_each_row_below(const Visit& visit) const {
    for_each_row(blocks, listed, visit);
  }
};

// Pivots are as constant as the values that they belong to.
template <class T, class Int>
using pivot_of = std::conditional_t<std::is_const_v<T>, const Int, Int>;

// What plain loops read of a supernode of single rows. To fill a whole panel takes longer than many of them run.
template <class T, class Int>
struct plain_panel {
  std::int64_t first_row, width, height;
  const Int* row_list;
  const T *diagonal, *upper;
  const Int *row_pivots, *col_pivots;

  std::int64_t below() const { return height - width; }
};

// One supernode. Whoever keeps panels elsewhere, in a window or in a rank's own storage, makes these himself.
template <class T, class Int>
struct panel : panel_shape<Int> {
  T* diagonal;  // leading dimension `height`
  T* upper;     // leading dimension below(); null unless the factor is LU
  pivot_of<T, Int>*row_pivots, *col_pivots;

  T* lower() const { return diagonal + this->width; }  // leading dimension `height`
  panel<const T, Int> read_only() const { return {*this, diagonal, upper, row_pivots, col_pivots}; }
  plain_panel<std::remove_const_t<T>, Int> plain() const {
    return {this->first_row, this->width, this->height, this->row_list,
            diagonal,        upper,       row_pivots,   col_pivots};
  }
};

// The index arrays of a factor, all with contents from 1.
template <class Int>
struct factor_shape {
  std::int64_t supernodes = 0;
  const Int* supernode_first_column = nullptr;
  const std::int64_t* row_index_start = nullptr;
  const Int* row_indices = nullptr;
  // The start of each block column: in blocks where those are uniform, else in values.
  const std::int64_t* lower_pointer = nullptr;
  const std::int64_t* upper_pointer = nullptr;
  block_rows rows;

  supernode_range all() const { return {1, supernodes}; }
  std::int64_t first_block(std::int64_t s) const { return supernode_first_column[s - 1]; }
  std::int64_t first_row(std::int64_t s) const { return rows.first_row(first_block(s)); }
  std::int64_t order() const { return first_row(supernodes + 1); }
  range rows_of(supernode_range of) const {
    return of.empty() ? range{} : range{first_row(of.first), first_row(of.last + 1)};
  }

  // Where a supernode's values begin; for the one behind the last, how many there are.
  std::int64_t lower_offset(std::int64_t s) const { return offset(lower_pointer, s); }
  std::int64_t upper_offset(std::int64_t s) const { return offset(upper_pointer, s); }
  // The longest run at the head of a range whose panels of L hold no more than `most` values. It may be empty.
  supernode_range head_of(supernode_range of, std::int64_t most) const {
    std::int64_t end = of.first;
    for (std::int64_t too_far = of.last + 1; end < too_far;) {
      const std::int64_t middle = end + (too_far - end) / 2;
      lower_offset(middle + 1) - lower_offset(of.first) <= most ? end = middle + 1 : too_far = middle;
    }
    return {of.first, end - 1};
  }

  panel_shape<Int> shape(std::int64_t s) const {
    const std::int64_t first = first_row(s), width = first_row(s + 1) - first;
    const std::int64_t listed = row_index_start[s] - row_index_start[s - 1];
    std::int64_t height = listed * rows.uniform_size();
    if (rows.is_variable() && width > 0) height = (lower_offset(s + 1) - lower_offset(s)) / width;
    return {first_block(s), first_block(s + 1) - first_block(s),      first,  width,
            height,         row_indices + row_index_start[s - 1] - 1, listed, rows};
  }

  // The most scalar rows below a supernode of the range: what a sweep's scratch holds for each column.
  std::int64_t most_rows_below(supernode_range of) const {
    std::int64_t most = 0;
    if (rows.is_variable()) {
      for (std::int64_t s = of.first; s <= of.last; ++s) most = std::max(most, shape(s).below());
      return most;
    }
    for (std::int64_t s = of.first; s <= of.last; ++s)
      most =
          std::max(most, row_index_start[s] - row_index_start[s - 1] - first_block(s + 1) + first_block(s));
    return most * rows.uniform_size();
  }

 private:
  std::int64_t offset(const std::int64_t* pointer, std::int64_t s) const {
    const std::int64_t size = rows.is_variable() ? 1 : rows.uniform_size();
    return (pointer[first_block(s) - 1] - 1) * size * size;
  }
};

// A whole factor in memory. `T` is const for those who solve.
template <class T, class Int>
struct factor_view : factor_shape<Int> {
  T* lower = nullptr;
  T* upper = nullptr;  // null unless the factor is LU
  pivot_of<T, Int>*row_pivots = nullptr, *col_pivots = nullptr;

  tembrix::panel<T, Int> panel(std::int64_t s) const {
    return panel_at(s, this->lower_offset(s), upper ? this->upper_offset(s) : 0);
  }
  // The same without what blocks need; all rows are single ones.
  plain_panel<std::remove_const_t<T>, Int> plain_panel_of(std::int64_t s) const {
    const std::int64_t first = this->first_block(s) - 1, end = this->first_block(s + 1) - 1,
                       listed = this->row_index_start[s - 1] - 1;
    return {first,
            end - first,
            this->row_index_start[s] - 1 - listed,
            this->row_indices + listed,
            lower + this->lower_pointer[first] - 1,
            upper ? upper + this->upper_pointer[first] - 1 : nullptr,
            row_pivots ? row_pivots + first : nullptr,
            col_pivots ? col_pivots + first : nullptr};
  }
  // Where the values are only those of a run of supernodes that begins with `first`.
  tembrix::panel<T, Int> panel_of_run(std::int64_t first, std::int64_t s) const {
    return panel_at(s, this->lower_offset(s) - this->lower_offset(first),
                    upper ? this->upper_offset(s) - this->upper_offset(first) : 0);
  }
  tembrix::panel<T, Int> panel_at(std::int64_t s, std::int64_t in_lower, std::int64_t in_upper) const {
    const panel_shape<Int> shape = this->shape(s);
    return {shape, lower + in_lower, upper ? upper + in_upper : nullptr,
            row_pivots ? row_pivots + shape.first_row : nullptr,
            col_pivots ? col_pivots + shape.first_row : nullptr};
  }
  factor_view<const T, Int> read_only() const { return {*this, lower, upper, row_pivots, col_pivots}; }
};

template <class Int>
factor_shape<Int> shape_of(const pds_factor_record<Int>& record) {
  const bool blocks = record.vbsr_marker != 0;
  return {record.supernode_count,
          record.supernode_first_column,
          record.row_index_start,
          record.row_indices,
          blocks ? record.vbsr_lower_pointer : record.lower_pointer,
          blocks ? record.vbsr_upper_pointer : record.upper_pointer,
          blocks ? block_rows::variable(record.vbsr_point_start) : block_rows()};
}

// The factor of the record's current matrix number, with its values in the given arrays.
template <class T, class Int>
factor_view<T, Int> view_in(const pds_factor_record<Int>& record, T* lower, T* upper) {
  factor_view<T, Int> view{shape_of(record), lower, record.both_triangles ? upper : nullptr};
  if (record.pivots) view.row_pivots = record.pivots[record.matrix_number];
  if (record.both_triangles && view.row_pivots) view.col_pivots = view.row_pivots + view.order();
  return view;
}

// The same with the values in the record.
template <class T, class Int>
factor_view<T, Int> view_of(const pds_factor_record<Int>& record) {
  return view_in(
      record, static_cast<T*>(record.lower_values[record.matrix_number]),
      record.both_triangles ? static_cast<T*>(record.upper_values[record.matrix_number]) : nullptr);
}

}  // namespace ozr::tembrix
