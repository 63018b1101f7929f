// The operators of a matrix behind a handle, and of its normal equations.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <initializer_list>
#include <limits>
#include <type_traits>

#include "common/core/blas.h"
#include "common/core/sparse_handles.h"
#include "common/options.h"
#include "common/workspace.h"
#include "src/eigen/linear_operator.h"
#include "src/eigen/triangle.h"
#include "src/sparse/call.h"
#include "src/sparse/convert.h"
#include "src/sparse/optimize.h"
#include "src/sparse/products.h"

namespace ozr::eigen {

template <class I>
using handle_of = std::conditional_t<sizeof(I) == 8, ozr_sparse_matrix_i8, ozr_sparse_matrix_i4>;

inline constexpr ozr_sparse_descriptor by_upper_triangle = {OZR_SPARSE_SYMMETRIC, OZR_SPARSE_UPPER,
                                                            OZR_SPARSE_STORED_DIAGONAL};

// Which products a method asks for.
enum class products_with { vectors, blocks_too };

// A handle, and the way in which a call reads it.
template <class T, class I>
struct described_matrix {
  handle_of<I>* handle;
  ozr_sparse_descriptor codes;

  sparse::descriptor how() const { return sparse::decode(codes); }
  sparse::shape shape(operation op = operation::plain) const { return sparse::shape_of<I>(*handle, op); }

  static constexpr sparse::dense_layout layout = sparse::dense_layout::row_major;

  // Of a product with one vector, on one core.
  work_time product_time() const {
    const sparse::row_view<I> lines(*handle);
    return lines_time<T>(lines.lines * lines.block_size, lines.total() * lines.entry_size);
  }

  // Transposed and symmetric products run on one thread unless they are prepared.
  status prepare(std::initializer_list<operation> operations, products_with operands) const {
    constexpr I expected_calls = 100, expected_columns = 100;
    if (operands == products_with::vectors) core::allow_copies(handle);
    for (const operation op : operations) {
      core::announce_mv(handle, op, codes, expected_calls);
      if (operands == products_with::blocks_too) {
        core::announce_mm(handle, op, codes, layout, expected_columns, expected_calls);
      }
    }
    return sparse::optimize<I>(handle);
  }

  // y := alpha op(A) x. Blocks are row-major.
  status multiply(operation op, const T* x, T* y, std::int64_t columns, T alpha = 1) const {
    if (columns == 1) return sparse::mv<T, I>(handle, sparse::mv_plans, op, how(), alpha, x, 0, y);
    return sparse::multiply<T, I>(
        *handle, sparse::find_plan(handle->plans[sparse::mm_plans], op, how(), layout), op, how(),
        {.by_rows = true,
         .columns = columns,
         .alpha = alpha,
         .in = x,
         .ld_in = columns,
         .beta = 0,
         .out = y,
         .ld_out = columns});
  }
};

// Calls visit(row, column, value) for every element with a value, and end_row(row). Reads the caller's arrays as they
// are: a conversion could answer from copies of older values.
template <class T, class I, class Visit, class EndRow>
void for_each_element(const described_matrix<T, I>& matrix, const Visit& visit, const EndRow& end_row) {
  const sparse::operand<T, I> a(matrix.handle->format, *matrix.handle->storage);
  if (a.is_pattern()) return;
  std::int64_t row = 0;
  sparse::cut_blocks<I>(
      a, a.block_size,
      [&](std::int64_t position, std::int64_t r, std::int64_t c, std::int64_t column) {
        visit(row, column, a.values[position * a.entry_size + a.steps().at(r, c)]);
      },
      [&] { end_row(row++); });
}

// Makes room for at least `count` elements; what the array held is lost. False when memory is refused.
template <class T>
[[nodiscard]] bool reserve(workspace<T>& array, std::int64_t count) {
  if (!array || array.size() < count) array = workspace<T>(count);
  return static_cast<bool>(array);
}

// A symmetric matrix.
template <class T, class I>
class matrix_operator final : public linear_operator<T> {
 public:
  explicit matrix_operator(const described_matrix<T, I>& a) : linear_operator<T>(a.shape().rows), a_(a) {}

  status prepare() { return a_.prepare({operation::plain}, products_with::vectors); }

  work_time product_time() const override { return a_.product_time(); }

  status apply(const T* x, T* y, std::int64_t columns) override {
    return a_.multiply(operation::plain, x, y, columns);
  }

 private:
  described_matrix<T, I> a_;
};

// A power of 2 by which a matrix is multiplied so that its squares stay in range; 1 for most.
template <class T, class I>
T scale_for_squares(const described_matrix<T, I>& a) {
  T largest = 0;
  for_each_element(
      a, [&](std::int64_t, std::int64_t, T value) { largest = std::max(largest, std::abs(value)); },
      [](std::int64_t) {});
  constexpr int range = std::numeric_limits<T>::max_exponent;
  const bool is_extreme = largest > 0 && std::isfinite(largest) && std::abs(std::ilogb(largest)) > range / 4;
  return is_extreme ? std::ldexp(T{1}, std::min(-std::ilogb(largest), range - 1)) : T{1};
}

// A A', whose eigenvectors are the left singular vectors of A, or A' A.
template <class T, class I>
class normal_operator final : public linear_operator<T> {
 public:
  normal_operator(const described_matrix<T, I>& a, side vectors)
      : linear_operator<T>(vectors == side::left ? a.shape().rows : a.shape().columns),
        a_(a),
        scale_(scale_for_squares(a)),
        first_(vectors == side::left ? operation::transposed : operation::plain) {}

  status prepare(products_with operands) {
    return a_.prepare({operation::plain, operation::transposed}, operands);
  }

  work_time product_time() const override { return 2 * a_.product_time(); }
  work_time entries_time() const override { return lines_time<T>(0, 16 * most_pairs()); }

  status apply(const T* x, T* y, std::int64_t columns) override {
    const status done = apply_first(x, columns);
    if (done != status::success) return done;
    return a_.multiply(on_transpose(first_), between_.data(), y, columns, scale_);
  }

  // The length of A x, or of A' x for a left vector.
  status stretch(const T* x, T& length) {
    const status done = apply_first(x, 1);
    if (done == status::success) length = core::nrm2(a_.shape(first_).rows, between_.data(), 1) / scale_;
    return done;
  }

  // A is multiplied by it.
  T scale() const { return scale_; }

  // The upper triangle, as long as it is sparse, too: a product for each pair of entries of a line. Unsupported where
  // it isn't.
  status multiply_out(upper_triangle<double>& result) const {
    if (a_.codes.type != OZR_SPARSE_GENERAL) return status::unsupported;
    const bool by_columns = first_ == operation::transposed;
    upper_triangle<T> lines;
    const status gathered = lines.gather(a_.shape(first_).rows, [&](const auto& add) {
      for_each_element(
          a_,
          [&](std::int64_t row, std::int64_t column, T value) {
            by_columns ? add(column, row, scale_ * value) : add(row, column, scale_ * value);
          },
          [](std::int64_t) {});
    });
    if (gathered != status::success) return gathered;
    const triangle_view<T> factor = lines.view();
    double pairs = 0;
    for (std::int64_t line = 0; line < factor.lines; ++line) pairs += std::pow(factor.length(line), 2) / 2;
    if (pairs > static_cast<double>(most_pairs())) return status::unsupported;
    return result.gather(this->order, [&](const auto& add) {
      for (std::int64_t line = 0; line < factor.lines; ++line) {
        for (std::int64_t p = factor.begin(line), end = factor.end(line); p < end; ++p) {
          for (std::int64_t q = p; q < end; ++q) {
            const std::int64_t i = factor.column(p), j = factor.column(q);
            const double product = double{factor.values[p]} * factor.values[q];
            add(std::min(i, j), std::max(i, j), i == j && p != q ? 2 * product : product);
          }
        }
      }
    });
  }

 private:
  std::int64_t most_pairs() const { return this->order * this->order / 8; }
  status apply_first(const T* x, std::int64_t columns) {
    if (!reserve(between_, a_.shape(first_).rows * columns)) return status::no_memory;
    return a_.multiply(first_, x, between_.data(), columns, scale_);
  }

  described_matrix<T, I> a_;
  T scale_;
  operation first_;
  workspace<T> between_;
};

}  // namespace ozr::eigen
