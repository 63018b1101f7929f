// The way of a column from the caller's order into the factor's, and back.
#pragma once

#include <cstdint>

#include "common/element.h"

namespace ozr::tembrix {

// One side of the factorised matrix, as the caller's rows see it: which of them stands at each position, and
// its factor. The arrays count from 1.
template <class R, class Int>
struct vector_side {
  std::int64_t n;
  const Int* row_map;
  const Int* match;  // follows the row map; may be null
  const R* factors;  // null: none
  bool divides;
  std::int64_t first;  // the positions before it, from 0, take no part

  std::int64_t row(std::int64_t position) const {
    return (match ? match[row_map[position] - 1] : row_map[position]) - 1;
  }
  template <class T>
  T scaled(T value, std::int64_t row) const {
    return !factors ? value : divides ? value / factors[row] : value * factors[row];
  }

  template <class T>
  void gather(const T* from, T* to) const {
    for (std::int64_t k = first; k < n; ++k) to[k] = scaled(from[row(k)], row(k));
  }
  template <class T>
  void scatter(const T* from, T* to) const {
    for (std::int64_t k = first; k < n; ++k) to[row(k)] = scaled(from[k], row(k));
  }
  // Rows that receive nothing keep what they hold. `work` has room for a column.
  template <class T>
  void scatter_in_place(T* column, T* work) const {
    for (std::int64_t k = first; k < n; ++k) work[k] = column[k];
    scatter(work, column);
  }
};

// What both sides are made of. Matching goes with scaling, and only with an unsymmetric matrix: its rows have
// the second half of the factors, and meet b in a solve with A, x in a transposed one.
template <class R, class Int>
struct vector_sides {
  std::int64_t n, matrix_type, op;
  const Int *row_map, *match;
  const R* scaling;

  // The gather of an unsymmetric matrix never divides.
  vector_side<R, Int> way_in(bool scaled, bool inverse, std::int64_t first) const {
    return side(op == 0, scaled, inverse && !unsymmetric(), first);
  }
  vector_side<R, Int> way_out(bool scaled, bool inverse, std::int64_t first) const {
    return side(op != 0, scaled, inverse, first);
  }

 private:
  bool unsymmetric() const { return matrix_type > 10; }
  vector_side<R, Int> side(bool of_rows, bool scaled, bool divides, std::int64_t first) const {
    if (scaled && of_rows && unsymmetric()) return {n, row_map, match, scaling + n, divides, first};
    return {n, row_map, nullptr, scaled ? scaling : nullptr, divides, first};
  }
};

// Where a scatter puts its result.
namespace scatter_into {
inline constexpr int same_array = 0, callers_array = 1;
}

}  // namespace ozr::tembrix
