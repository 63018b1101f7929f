// Symmetric matrices as the direct solver and the interval method take them.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <optional>
#include <utility>

#include "common/sparse/operand.h"
#include "common/sparse/records.h"
#include "common/workspace.h"

namespace ozr::eigen {

// The upper triangle in compressed rows that count from 1. Rows are in any order, and repeated entries
// add up.
template <class T>
using triangle_view = sparse::operand<T, std::int64_t>;

template <class T>
triangle_view<T> view_triangle(std::int64_t n, const std::int64_t* row_start, const std::int64_t* col_index,
                               const T* values) {
  return {n, n, 1, values, col_index, row_start, row_start + 1};
}

// The arrays of such a triangle.
template <class T>
struct upper_triangle {
  workspace<std::int64_t> row_start, col_index;
  workspace<T> values;

  // entries(add) calls add(row, column, value) for every entry, counted from 0; it is asked twice. Fails when one isn't
  // finite.
  template <class Entries>
  [[nodiscard]] sparse::status gather(std::int64_t n, const Entries& entries) {
    row_start = workspace<std::int64_t>::zeroed(n + 1);
    if (!row_start) return sparse::status::no_memory;
    entries([&](std::int64_t row, std::int64_t, T) { ++row_start[row + 1]; });
    // For now each row's start stands where its end belongs. Filling the row moves it there.
    std::int64_t next = 1;
    for (std::int64_t row = 0; row < n; ++row) next += std::exchange(row_start[row + 1], next);
    row_start[0] = 1;
    col_index = workspace<std::int64_t>(next - 1);
    values = workspace<T>(next - 1);
    if (!col_index || !values) return sparse::status::no_memory;
    bool are_finite = true;
    entries([&](std::int64_t row, std::int64_t column, T value) {
      const std::int64_t position = row_start[row + 1]++ - 1;
      col_index[position] = column + 1;
      values[position] = value;
      are_finite &= std::isfinite(value);
    });
    return are_finite ? sparse::status::success : sparse::status::failed;
  }

  triangle_view<T> view() const {
    return view_triangle(row_start.size() - 1, row_start.data(), col_index.data(), values.data());
  }
};

// Calls visit(row, column, value) for every stored entry, counted from 0.
template <class T, class Visit>
void for_each_entry(const triangle_view<T>& matrix, const Visit& visit) {
  for (std::int64_t row = 0; row < matrix.lines; ++row) {
    for (std::int64_t p = matrix.begin(row), end = matrix.end(row); p < end; ++p) {
      visit(row, matrix.column(p), matrix.values[p]);
    }
  }
}

template <class T>
T largest_entry(const triangle_view<T>& a) {
  T largest = 0;
  for_each_entry(a,
                 [&](std::int64_t, std::int64_t, T value) { largest = std::max(largest, std::abs(value)); });
  return largest;
}

// Y := A X
template <class T>
void multiply(const triangle_view<T>& a, std::int64_t columns, const T* x, T* y) {
  std::fill_n(y, a.lines * columns, T{0});
  for (std::int64_t j = 0; j < columns; ++j, x += a.lines, y += a.lines) {
    for (std::int64_t row = 0; row < a.lines; ++row) {
      T sum = 0;
      for (std::int64_t p = a.begin(row), end = a.end(row); p < end; ++p) {
        const std::int64_t column = a.column(p);
        sum += a.values[p] * x[column];
        if (column != row) y[column] += a.values[p] * x[row];
      }
      y[row] += sum;
    }
  }
}

// Its upper triangle in columns without gaps. Null when memory is refused.
template <class T>
workspace<T> as_dense(const triangle_view<T>& a) {
  workspace<T> dense = workspace<T>::zeroed(a.lines * a.lines);
  if (dense)
    for_each_entry(
        a, [&](std::int64_t row, std::int64_t column, T value) { dense[column * a.lines + row] += value; });
  return dense;
}

// The two matrices of A x = value B x.
template <class T>
struct pencil {
  triangle_view<T> a;
  std::optional<triangle_view<T>> b;  // none: the identity

  std::int64_t order() const { return a.lines; }

  // About that of inv(B) A, and 1 where A is 0.
  double norm() const {
    const double size = largest_entry(a);
    return size == 0 ? 1 : b ? size / largest_entry(*b) : size;
  }

  // result := A - shift B.
  [[nodiscard]] sparse::status shifted(T shift, upper_triangle<T>& result) const {
    return result.gather(order(), [&](const auto& add) {
      for_each_entry(a, add);
      if (b) {
        for_each_entry(
            *b, [&](std::int64_t row, std::int64_t column, T value) { add(row, column, -shift * value); });
      } else {
        for (std::int64_t row = 0; row < order(); ++row) add(row, row, -shift);
      }
    });
  }
};

}  // namespace ozr::eigen
