// Runs the core's kernels on whole matrices. They don't get to see an identity, whose arrays may be missing.
#pragma once

#include <utility>

#include "src/spblas/dense_lines.h"
#include "src/spblas/matrix_case.h"

namespace ozr::spblas {

// Rows and columns of elements.
template <class Matrix>
std::pair<std::int64_t, std::int64_t> size_of(const Matrix& a) {
  if constexpr (requires { a.block_size; })
    return {a.lines * a.block_size, a.width * a.block_size};
  else
    return {a.rows, a.columns};
}

// out := alpha A in + beta out, for an identity of any shape
template <class T, class I, class Matrix>
void multiply_by_identity(const sparse::dense_product<T, I, Matrix>& p) {
  const auto [rows, columns] = size_of(p.a);
  const std::int64_t order = std::min(rows, columns);
  scale(matrix_lines(p.out, transposes(p.how.op) ? columns : rows, p.columns, p.ld_out, p.by_rows), p.beta);
  add_scaled(matrix_lines(p.out, order, p.columns, p.ld_out, p.by_rows), p.alpha,
             matrix_lines(p.in, order, p.columns, p.ld_in, p.by_rows));
}

// out := alpha op(A) in + beta out. The lines are columns of the dense matrices, or block rows of A.
template <class T, class I, class Matrix>
void run(const sparse::dense_product<T, I, Matrix>& p, std::int64_t lines) {
  is_identity(p.how) ? multiply_by_identity(p) : core::run(p, 0, lines);
}

// Y := inv(op(A)) Y
template <class T, class I, class Matrix>
void run(const sparse::dense_solve<T, I, Matrix>& s, std::int64_t columns) {
  if (!is_identity(s.how)) core::run(s, 0, columns);
}

}  // namespace ozr::spblas
