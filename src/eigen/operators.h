// The operators of a matrix behind a handle, and of its normal equations.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <type_traits>

#include "common/core/sparse_handles.h"
#include "common/options.h"
#include "common/workspace.h"
#include "src/eigen/linear_operator.h"
#include "src/sparse/call.h"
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
  sparse::dense_layout layout = sparse::dense_layout::row_major;  // of the blocks that it multiplies

  sparse::descriptor how() const { return sparse::decode(codes); }
  sparse::shape shape(operation op = operation::plain) const { return sparse::shape_of<I>(*handle, op); }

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

  // y := op(A) x
  status multiply(operation op, const T* x, T* y, std::int64_t columns) const {
    if (columns == 1) return sparse::mv<T, I>(handle, sparse::mv_plans, op, how(), 1, x, 0, y);
    const bool by_rows = layout == sparse::dense_layout::row_major;
    return sparse::multiply<T, I>(
        *handle, sparse::find_plan(handle->plans[sparse::mm_plans], op, how(), layout), op, how(),
        {.by_rows = by_rows,
         .columns = columns,
         .alpha = 1,
         .in = x,
         .ld_in = by_rows ? columns : shape(op).columns,
         .beta = 0,
         .out = y,
         .ld_out = by_rows ? columns : shape(op).rows});
  }
};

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

  status prepare(products_with operands) { return a_.prepare({operation::plain}, operands); }

  status apply(const T* x, T* y, std::int64_t columns) override {
    return a_.multiply(operation::plain, x, y, columns);
  }

 private:
  described_matrix<T, I> a_;
};

// A A', whose eigenvectors are the left singular vectors of A, or A' A.
template <class T, class I>
class normal_operator final : public linear_operator<T> {
 public:
  normal_operator(const described_matrix<T, I>& a, side vectors)
      : linear_operator<T>(vectors == side::left ? a.shape().rows : a.shape().columns),
        a_(a),
        first_(vectors == side::left ? operation::transposed : operation::plain) {}

  status prepare(products_with operands) {
    return a_.prepare({operation::plain, operation::transposed}, operands);
  }

  status apply(const T* x, T* y, std::int64_t columns) override {
    if (!reserve(between_, a_.shape(first_).rows * columns)) return status::no_memory;
    const status done = a_.multiply(first_, x, between_.data(), columns);
    return done == status::success ? a_.multiply(on_transpose(first_), between_.data(), y, columns) : done;
  }

 private:
  described_matrix<T, I> a_;
  operation first_;
  workspace<T> between_;
};

}  // namespace ozr::eigen
