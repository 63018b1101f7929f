// Products of matrices of 16- and 8-bit numbers. Tiles of them are widened on the stack and multiplied there
// as ordinary matrices: exactly, if the numbers are whole.
#pragma once

#include <algorithm>
#include <bit>

#include "common/core/blas.h"

namespace ozr_core {

template <class Element>
struct operand {
  bool transposed;
  const Element* data;
  int64_t ld;
  int32_t offset = 0;  // to be added to each element
};

// In what type a product of tiles is exact, and the type of the whole sum. The tiles may only be as deep as
// the product stays exact, and take no more than 56 KiB of the stack: callers' threads may have little.
template <class Left, class Right>
struct widened;
template <>
struct widened<ozr_bf16, ozr_bf16> {
  using product = float;
  using sum = float;
  static constexpr int64_t tile = 64, depth = 64;
};
template <>
struct widened<int16_t, int16_t> {
  using product = double;
  using sum = double;
  static constexpr int64_t tile = 48, depth = 40;
};
template <>
struct widened<int8_t, uint8_t> {
  using product = float;
  using sum = double;
  static constexpr int64_t tile = 32,
                           depth = 168;  // sums of that many products, offsets included, stay below 2^24
};

template <class Wide, class Element>
Wide widen(Element element, int32_t offset) {
  return static_cast<Wide>(element + offset);
}
template <>
inline float widen<float>(ozr_bf16 element, int32_t) {
  return std::bit_cast<float>(uint32_t{element} << 16);
}

// Copies rows x columns elements of op(matrix), as they are stored.
template <class Wide, class Element>
void widen(const operand<Element>& from, int64_t row, int64_t rows, int64_t column, int64_t columns,
           Wide* to) {
  if (from.transposed) std::swap(row, column), std::swap(rows, columns);
  for (int64_t j = 0; j < columns; ++j) {
    const Element* const source = from.data + row + (column + j) * from.ld;
    for (int64_t i = 0; i < rows; ++i) to[i + j * rows] = widen<Wide>(source[i], from.offset);
  }
}

// Hands the sums of the products of op(A) and op(B) to store(row, column, rows, sums), some rows of a column
// at a time.
template <class Left, class Right, class Store>
void multiply(int64_t m, int64_t n, int64_t k, const operand<Left>& a, const operand<Right>& b,
              const Store& store) {
  using types = widened<Left, Right>;
  using wide = typename types::product;
  using sum = typename types::sum;
  constexpr int64_t tile = types::tile, depth = types::depth;
  wide left[tile * depth], right[depth * tile];
  sum sums[tile * tile];
  for (int64_t column = 0; column < n; column += tile) {
    const int64_t columns = std::min(tile, n - column);
    for (int64_t row = 0; row < m; row += tile) {
      const int64_t rows = std::min(tile, m - row);
      std::fill_n(sums, rows * columns, sum(0));
      for (int64_t first = 0; first < k; first += depth) {
        const int64_t inner = std::min(depth, k - first);
        widen(a, row, rows, first, inner, left);
        widen(b, first, inner, column, columns, right);
        const auto multiply_tiles = [&](wide beta, wide* to) {
          using enum ozr::transpose;
          ozr::core::gemm(a.transposed ? yes : no, b.transposed ? yes : no, rows, columns, inner, wide(1),
                          left, a.transposed ? inner : rows, right, b.transposed ? columns : inner, beta, to,
                          rows);
        };
        if constexpr (std::is_same_v<wide, sum>) {
          multiply_tiles(1, sums);
        } else {
          wide product[tile * tile];
          multiply_tiles(0, product);
          for (int64_t i = 0; i < rows * columns; ++i) sums[i] += product[i];
        }
      }
      for (int64_t j = 0; j < columns; ++j) store(row, column + j, rows, sums + j * rows);
    }
  }
}

}  // namespace ozr_core
