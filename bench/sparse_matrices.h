// Sparse matrices to measure with.
#pragma once

#include <array>
#include <cstdint>
#include <random>
#include <vector>

#include "ozr/sparse.h"

namespace ozr::bench {

// Builds square test matrices as CSR arrays with indices from 0 and makes library handles from
// them. A generator appends the columns of a row, then calls end_row, and so on to the last row. A
// handle is made from pointers into the vectors, so it should be taken only when they are
// complete, as growing them could move them.
template <class I>
struct csr_arrays {
  explicit csr_arrays(I rows) : rows(rows) {}

  I rows;
  std::vector<I> row_start{0}, col_index;
  std::vector<double> values;

  void end_row() { row_start.push_back(static_cast<I>(col_index.size())); }
  auto* handle() {
    // Only the branch for the width at hand is compiled, so `auto` can stand for two handle types.
    // The caller has to destroy the handle.
    if constexpr (sizeof(I) == 8) {
      ozr_sparse_matrix_i8* matrix = nullptr;
      ozr_sparse_d_create_csr_i8(&matrix, 0, rows, rows, row_start.data(), row_start.data() + 1,
                                 col_index.data(), values.data());
      return matrix;
    } else {
      ozr_sparse_matrix_i4* matrix = nullptr;
      ozr_sparse_d_create_csr_i4(&matrix, 0, rows, rows, row_start.data(), row_start.data() + 1,
                                 col_index.data(), values.data());
      return matrix;
    }
  }
};

// The 7-point Laplacian of a box, or one triangle of it.
template <class I>
csr_arrays<I> laplacian_of(const std::array<I, 3>& sides, int fill = OZR_SPARSE_FULL) {
  const auto [nx, ny, nz] = sides;
  csr_arrays<I> matrix(nx * ny * nz);
  // The steps ascend, so each row comes out sorted. With sides of 80, row 6481 is the point (1, 1,
  // 1) and its neighbours are 81, 6401, 6480, 6482, 6561 and 12881.
  const I steps[] = {-nx * ny, -nx, -1, 0, 1, nx, nx * ny};
  for (I row = 0; row < matrix.rows; ++row) {
    const I x = row % nx, y = row / nx % ny, z = row / (nx * ny);
    const bool inside[] = {z > 0, y > 0, x > 0, true, x + 1 < nx, y + 1 < ny, z + 1 < nz};
    for (int i = 0; i < 7; ++i) {
      // Without the first test a point at the end of a line would be joined to the start of the
      // next. Step 3 is the diagonal, which both triangles keep.
      if (!inside[i] || (fill == OZR_SPARSE_LOWER && i > 3) || (fill == OZR_SPARSE_UPPER && i < 3)) continue;
      matrix.col_index.push_back(row + steps[i]);
      matrix.values.push_back(i == 3 ? 6 : -1);
    }
    matrix.end_row();
  }
  return matrix;
}

template <class I>
csr_arrays<I> laplacian_of(I edge, int fill = OZR_SPARSE_FULL) {
  return laplacian_of<I>({edge, edge, edge}, fill);
}

inline csr_arrays<std::int64_t> laplacian() { return laplacian_of<std::int64_t>(80); }

// Rows of equal length with columns anywhere, in no order.
inline csr_arrays<std::int64_t> scattered() {
  constexpr std::int64_t rows = 250000, per_row = 16;
  csr_arrays<std::int64_t> matrix(rows);
  // The fixed seed gives the same matrix in each run. A column may occur twice in a row.
  std::mt19937_64 source(1);
  for (std::int64_t row = 0; row < rows; ++row) {
    for (std::int64_t i = 0; i < per_row; ++i)
      matrix.col_index.push_back(static_cast<std::int64_t>(source() % rows));
    matrix.end_row();
  }
  matrix.values.resize(matrix.col_index.size(), 1.0);
  return matrix;
}

}  // namespace ozr::bench
