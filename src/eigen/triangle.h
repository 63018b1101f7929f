// Symmetric matrices as the direct solver and the interval method take them.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <functional>
#include <limits>
#include <optional>
#include <utility>

#include "common/core/blas.h"
#include "common/sparse/operand.h"
#include "common/sparse/records.h"
#include "common/workspace.h"

namespace ozr::eigen {

// The upper triangle in compressed rows that count from 1. Rows are in any order, and repeated entries add up.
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

// The same matrix in double precision: with a copy of its values, unless they have it. None when memory is refused.
template <class T>
std::optional<triangle_view<double>> in_double(const triangle_view<T>& a, workspace<double>& copy) {
  if constexpr (std::is_same_v<T, double>) {
    return a;
  } else {
    copy = workspace<double>(a.lines > 0 ? a.end(a.lines - 1) : 0);
    if (!copy) return {};
    std::copy_n(a.values, copy.size(), copy.data());
    return view_triangle(a.lines, a.row_start, a.col_index, copy.data());
  }
}

// Calls visit(row, column, value) for every stored entry, counted from 0.
template <class T, class Visit>
void for_each_entry(const triangle_view<T>& matrix, const Visit& visit) {
  for (std::int64_t row = 0; row < matrix.lines; ++row) {
    for (std::int64_t p = matrix.begin(row), end = matrix.end(row); p < end; ++p) {
      visit(row, matrix.column(p), matrix.values[p]);
    }
  }
}

// Where rows are a third full, most of them have an entry in common, and a factor is dense.
inline bool is_full(const triangle_view<double>& a) {
  return a.lines > 0 && 6 * a.end(a.lines - 1) > a.lines * a.lines;
}

// Y := A X
template <class T>
void multiply(const triangle_view<double>& a, std::int64_t columns, const T* x, T* y) {
  std::fill_n(y, a.lines * columns, T{0});
  for (std::int64_t j = 0; j < columns; ++j, x += a.lines, y += a.lines) {
    for (std::int64_t row = 0; row < a.lines; ++row) {
      double sum = 0;
      for (std::int64_t p = a.begin(row), end = a.end(row); p < end; ++p) {
        const std::int64_t column = a.column(p);
        sum += a.values[p] * x[column];
        if (column != row) y[column] += a.values[p] * x[row];
      }
      y[row] += sum;
    }
  }
}

// The magnitudes of the terms that each row of A x adds up. Null when memory is refused.
template <class T>
workspace<double> terms(const triangle_view<double>& a, const T* x) {
  workspace<double> sums = workspace<double>::zeroed(a.lines);
  if (sums)
    for_each_entry(a, [&](std::int64_t row, std::int64_t column, double value) {
      sums[row] += std::abs(value * x[column]);
      if (column != row) sums[column] += std::abs(value * x[row]);
    });
  return sums;
}

// Its upper triangle in columns without gaps. Null when memory is refused.
inline workspace<double> as_dense(const triangle_view<double>& a) {
  workspace<double> dense = workspace<double>::zeroed(a.lines * a.lines);
  if (dense)
    for_each_entry(a, [&](std::int64_t row, std::int64_t column, double value) {
      dense[column * a.lines + row] += value;
    });
  return dense;
}

// The two matrices of A x = value B x, always in double precision: beside large terms, small values need its digits.
struct pencil {
  triangle_view<double> a;
  std::optional<triangle_view<double>> b;  // none: the identity

  std::int64_t order() const { return a.lines; }

  // The sizes of the rows, |A| 1 over |B| 1, up to the `count`-th smallest; rows of 0 don't count. Value `count` from the
  // smallest on is about that at most, however large other rows are. 0 when memory is refused.
  double size(std::int64_t count) const {
    const workspace<double> ones = workspace<double>::filled(order(), 1);
    if (!ones) return 0;
    const workspace<double> sizes = terms(a, ones.data()), weights = terms(b.value_or(a), ones.data());
    if (!sizes || !weights) return 0;
    if (b) std::ranges::transform(sizes, weights, sizes.begin(), std::divides());
    double* const end = std::remove(sizes.begin(), sizes.end(), 0.0);
    if (end == sizes.begin()) return 1;
    double* const last = sizes.begin() + std::min(count, end - sizes.begin()) - 1;
    std::nth_element(sizes.begin(), last, end);
    return *last;
  }
  double norm() const { return size(order()); }

  // The length of the terms that A x - value B x adds up, over that of B x. 0 when memory is refused.
  template <class T>
  double size_of_terms(const T* x, double value) const {
    const workspace<double> in_a = terms(a, x), in_b = terms(b.value_or(a), x);
    const workspace<T> bx(b ? order() : 0);
    if (!in_a || !in_b || !bx) return 0;
    if (b) {
      core::axpy(order(), std::abs(value), in_b.data(), 1, in_a.data(), 1);
      multiply(*b, 1, x, bx.data());
    }
    return core::nrm2(order(), in_a.data(), 1) / core::nrm2(order(), b ? bx.data() : x, 1);
  }

  // Whether rounding errors of x may leave such a residual, |A x - value B x| / |B x|, for values up to `largest`.
  template <class T>
  bool is_rounding(double residual, const T* x, double largest, double size) const {
    const double least = residual / (1000 * std::numeric_limits<T>::epsilon());
    return least <= std::max(std::abs(largest), size) || least <= size_of_terms(x, largest);
  }

  // Whether B has the entries of A, in the same order, as on one mesh.
  bool has_one_pattern() const {
    return b && std::equal(a.row_start, a.row_start + order() + 1, b->row_start) &&
           std::equal(a.col_index, a.col_index + a.end(order() - 1), b->col_index);
  }

  // result := A - shift B, which keeps a pattern that both have.
  [[nodiscard]] sparse::status shifted(double shift, upper_triangle<double>& result) const {
    const bool is_kept = has_one_pattern();
    return result.gather(order(), [&](const auto& add) {
      if (is_kept) {
        for (std::int64_t row = 0; row < order(); ++row)
          for (std::int64_t p = a.begin(row), end = a.end(row); p < end; ++p)
            add(row, a.column(p), a.values[p] - shift * b->values[p]);
        return;
      }
      for_each_entry(a, add);
      if (b) {
        for_each_entry(*b, [&](std::int64_t row, std::int64_t column, double value) {
          add(row, column, -shift * value);
        });
      } else {
        for (std::int64_t row = 0; row < order(); ++row) add(row, row, -shift);
      }
    });
  }
};

}  // namespace ozr::eigen
