// Sizes r and c of a matrix's rows and columns, with |M(k, l)| < r(k) c(l), and about that much somewhere in each. So
// units of measure, which scale rows and columns, don't change what a pivot or a residual is worth.
#pragma once

#include <algorithm>
#include <cstdint>

#include "src/tembrix/door/exponents.h"
#include "src/tembrix/door/matrix_copy.h"

namespace ozr::tembrix::door {

constexpr int half(int exponent) { return (exponent + 1) >> 1; }

// Finds the exponents of n rows, then of n columns. Each step halves the distance, and one will do where all rows and
// columns are alike. `largest` is room for as many; join() ends each look at the matrix, and brings in what others
// hold of it. order[0], order[1] and so on are the rows that are held here.
template <class T, class Int, class Order, class Join>
void find_line_sizes(int64_t n, const sparse_matrix<T, Int>& matrix, const Order& order, const Join& join,
                     std::int16_t* size, std::int16_t* largest) {
  using exponent = std::int16_t;
  constexpr int most_steps = 12;
  constexpr exponent none = no_exponent;
  // The columns of a symmetric matrix are its rows.
  const int64_t first_column = matrix.whole ? n : 0, lines = first_column + n;
  std::fill_n(size, lines, 0);
  for (int step = 0; step < most_steps; ++step) {
    std::fill_n(largest, 2 * n, none);
    for (int64_t place = 0; place < matrix.rows.rows; ++place) {
      const int64_t line = order[place], i = matrix.first_row + line;
      exponent in_row = none;
      for (Int k = matrix.rows.row_start[line]; k < matrix.rows.row_start[line + 1]; ++k) {
        const exponent entry = exponent_of(modulus(matrix.values[k]));
        if (entry == none) continue;
        const int64_t j = first_column + matrix.rows.col_index[k];
        const exponent rest = static_cast<exponent>(entry - size[i] - size[j]);
        in_row = std::max(in_row, rest);
        largest[j] = std::max(largest[j], rest);
      }
      largest[i] = std::max(largest[i], in_row);
    }
    join();
    exponent top = none;
    for (int64_t line = 0; line < lines; ++line) top = std::max(top, largest[line]);
    exponent least = top;
    for (int64_t line = 0; line < lines && top != none; ++line) {
      // Lines of zeros are as large as the largest.
      const exponent rest = largest[line] == none ? top : largest[line];
      size[line] = static_cast<exponent>(size[line] + half(rest));
      least = std::min(least, rest);
    }
    if (top - least <= 2) break;  // they are alike up to a factor of four
  }
  if (!matrix.whole) std::copy_n(size, n, size + n);
}

// Finds the same where no entry outweighs the diagonals of its row and column, as in most networks: these tell all.
// False for other matrices. `diagonal` is room for n exponents.
template <class T, class Int>
bool find_sizes_by_diagonal(const sparse_matrix<T, Int>& matrix, std::int16_t* size, std::int16_t* diagonal) {
  const int64_t n = matrix.rows.rows;
  const Int *const start = matrix.rows.row_start.data(), *const column = matrix.rows.col_index.data();
  for (int64_t i = 0; i < n; ++i) {
    diagonal[i] = no_exponent;
    for (Int k = start[i]; k < start[i + 1]; ++k)
      if (column[k] == i) diagonal[i] = exponent_of(modulus(matrix.values[k]));
    if (diagonal[i] == no_exponent) return false;
  }
  for (int64_t i = 0; i < n; ++i) {
    bool leads = true;
    for (Int k = start[i]; k < start[i + 1]; ++k)
      leads &= exponent_of(modulus(matrix.values[k])) <= std::min(diagonal[i], diagonal[column[k]]);
    if (!leads) return false;
    size[i] = size[n + i] = static_cast<std::int16_t>(half(diagonal[i]));
  }
  return true;
}

}  // namespace ozr::tembrix::door
