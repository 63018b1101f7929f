// What the core's sequential kernels for sparse handles are asked to do. Each has a record that describes the
// whole problem, shared by all threads, and works on a range of its lines. Both sides include this file.
#pragma once

#include <cstdint>

#include "src/sparse/descriptor.h"
#include "src/sparse/operand.h"

namespace ozr::sparse {

// How the matrix follows from the stored entries. Everything else is ignored: entries outside of the
// triangle, and the stored diagonal when it is unit.
struct interpretation {
  operation op = operation::plain;  // of the lines: a CSC matrix is the transpose of its lines
  matrix_type type = matrix_type::general;
  bool lower = false;
  bool unit = false;

  // Whether each line gives elements of the output that no other line contributes to.
  constexpr bool gathers() const { return !transposes(op) && !is_symmetric(type); }
};

// out := alpha op(A) in + beta out, for dense matrices of `columns` columns. With beta 0 the output isn't
// read. A matrix that gathers may be worked on in ranges; others take all lines at once.
template <class T, class I>
struct dense_product {
  operand<T, I> a = {};
  interpretation how = {};
  bool by_rows = false;  // both dense matrices are row-major
  std::int64_t columns = 1;
  T alpha;
  const T* in;
  std::int64_t ld_in = 0;
  T beta;
  T* out;
  std::int64_t ld_out = 0;
};

// Expands X(record, a...) for each of them.
#define OZR_SPARSE_KERNELS(X, a...) X(dense_product, a)

}  // namespace ozr::sparse
