// The shape of a factorised front, and how its reflectors are grouped and stored. The analysis sizes by these
// rules, the factorisation writes by them and the solves read by them.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/sparse_qr/records.h"

namespace ozr::sparse_qr {

// A tall front has more rows left after its pivots than columns. These are reduced as well, and it hands up a
// triangle. A wide front hands up its rows as the pivots' reflectors leave them.
template <class I>
bool is_tall(const sparse_qr_front<I>& front) {
  return front.nrows - front.rank > front.ncols - front.npiv;
}

// The rows that a front hands up. They follow the rows of R.
template <class I>
std::int64_t contribution_rows(const sparse_qr_front<I>& front) {
  return std::clamp<std::int64_t>(front.nrows - front.rank, 0, front.ncols - front.npiv);
}

// The column of the front in which the i-th of them starts.
template <class I>
std::int64_t contribution_start(const sparse_qr_front<I>& front, std::int64_t i) {
  return front.npiv + (is_tall(front) ? i : 0);
}

inline constexpr std::int64_t pivot_block_width = 24, contribution_block_width = 32;
inline constexpr std::int64_t widest_block = std::max(pivot_block_width, contribution_block_width);

// The reflectors of consecutive columns, I - V T V'. A block of pivots has its T in the front's `factor`; the
// others have it above V, which stands one row lower for it.
struct block {
  std::int64_t column = 0;     // the first
  std::int64_t reflector = 0;  // how many came before: the first row that it acts on
  std::int64_t width = 0;
  std::int64_t height = 0;
  std::int64_t offset = 0;  // in the front's `reflectors`
  bool is_of_pivots = true;

  std::int64_t end_column() const { return column + width; }
  std::int64_t ldv() const { return height + !is_of_pivots; }
  std::int64_t end_offset() const { return offset + width * ldv(); }
};

// The same block with another number of columns. It reaches as far down as the staircase of its last one.
template <class I>
block with_width(const sparse_qr_front<I>& front, block whole, std::int64_t width) {
  whole.width = width;
  whole.height = width == 0 ? 0 : std::max(front.lead_count[whole.end_column() - 1] - whole.reflector, width);
  return whole;
}

// A block ends when it is full, with the last pivot and before a dead one. The first comes after `block{}`,
// and after the last comes one without columns.
template <class I>
block block_after(const sparse_qr_front<I>& front, const block& before) {
  block next = {.column = before.end_column(),
                .reflector = before.reflector + before.width,
                .offset = before.end_offset()};
  while (next.column < front.npiv && front.dead[next.column]) ++next.column;
  next.is_of_pivots = next.column < front.npiv;
  std::int64_t width = 0;
  if (next.is_of_pivots) {
    const std::int64_t most = std::min(pivot_block_width, front.npiv - next.column);
    while (width < most && !front.dead[next.column + width]) ++width;
  } else if (is_tall(front)) {
    width = std::min(contribution_block_width, front.ncols - next.column);
  }
  return with_width(front, next, width);
}

template <class I, class Visit>
void for_each_block(const sparse_qr_front<I>& front, const Visit& visit) {
  for (block next = block_after(front, {}); next.width > 0; next = block_after(front, next)) visit(next);
}

// Row k of R, to be indexed by the front's columns from k on. Rows lie ncols + 1 apart.
template <class T, class I>
T* row_of_r(const sparse_qr_front<I>& front, std::int64_t k) {
  return static_cast<T*>(front.factor) + k * (front.ncols + 1) + 1;
}

// Where a block is stored. Only the part of V below its diagonal and the upper triangle of T are its own.
template <class T>
struct stored_block {
  T* v;
  std::int64_t ldv;
  T* t;
  std::int64_t ldt;
};

template <class T, class I>
stored_block<T> storage_of(const sparse_qr_front<I>& front, const block& of) {
  T* const start = static_cast<T*>(front.reflectors) + of.offset;
  if (of.is_of_pivots) return {start, of.ldv(), row_of_r<T>(front, of.reflector) - 1, front.ncols + 1};
  return {start + 1, of.ldv(), start, of.ldv()};
}

// How far the rows of a front's dense matrix lie apart: an odd number of 8 elements, so that the rows of a
// strip of columns spread over the whole cache.
constexpr std::int64_t row_stride(std::int64_t ncols) { return ((ncols + 7) / 8 | 1) * 8; }

}  // namespace ozr::sparse_qr
