// One algorithm for both sides of a matrix: what multiplies it from the left mixes its rows, and what does
// from the right mixes its columns.
#pragma once

#include <cstdint>

#include "common/core/lapack.h"
#include "common/options.h"

namespace ozr::lapack {

// Rows of a matrix, or its columns when the side is the right one; either are called rows here.
template <class T>
struct row_view {
  side where;
  T* data;
  std::int64_t ld;
  std::int64_t lines;  // elements in a row

  T* row(std::int64_t i) const { return where == side::left ? data + i : data + i * ld; }
  // Of the matrix that some rows are.
  std::int64_t height(std::int64_t rows) const { return where == side::left ? rows : lines; }
  std::int64_t width(std::int64_t rows) const { return where == side::left ? lines : rows; }
};

template <class T>
void copy_rows(const row_view<T>& from, std::int64_t first, std::int64_t rows, const row_view<T>& to,
               std::int64_t to_first) {
  core::lacpy(from.height(rows), from.width(rows), from.row(first), from.ld, to.row(to_first), to.ld);
}

}  // namespace ozr::lapack
