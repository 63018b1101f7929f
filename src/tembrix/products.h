// y = op(A) x with the solver's matrix in the caller's arrays, by the classic sparse BLAS on the
// calling thread.
#pragma once

#include <cstdint>

#include "common/element.h"
#include "src/spblas/bsr.h"
#include "src/spblas/csr.h"

namespace ozr::tembrix {

// Square, in compressed rows of blocks that lie by columns when the indices count from 1, by rows when from
// 0. All types but the unsymmetric ones hold the upper triangle.
template <class T, class Int>
struct solver_matrix {
  std::int64_t type;
  Int n;
  const Int *ia, *ja;
  const T* values;
  Int block_size = 1;

  // `op`: 0 A, 2 its conjugate transpose, any other its transpose. Columns of x and y follow each other.
  void multiply(std::int64_t op, Int columns, const T* x, T* y, bool as_several = false) const {
    const bool general = type % 2 != 0, hermitian = is_complex<T> && (type == 4 || type == -4);
    using sparse::matrix_type;
    const spblas::matrix_case of{.type = general     ? matrix_type::general
                                         : hermitian ? matrix_type::hermitian
                                                     : matrix_type::symmetric,
                                 .zero_based = ia[0] == 0};
    operation how = op == 0                    ? operation::plain
                    : op == 2 && is_complex<T> ? operation::conj_transposed
                                               : operation::transposed;
    if (!general && how == (hermitian ? operation::conj_transposed : operation::transposed))
      how = operation::plain;

    const Int rows = n * block_size;
    // With indices from 0 the products of several columns would read them by rows.
    if (of.zero_based || (columns == 1 && !as_several)) {
      for (Int j = 0; j < columns; ++j, x += rows, y += rows) {
        block_size > 1
            ? spblas::bsr_mv<T, Int>(how, n, n, block_size, T(1), of, values, ja, ia, ia + 1, x, T(0), y)
            : spblas::csr_mv<T, Int>(how, n, n, T(1), of, values, ja, ia, ia + 1, x, T(0), y);
      }
    } else if (columns > 0) {
      block_size > 1 ? spblas::bsr_mm<T, Int>(how, n, columns, n, block_size, T(1), of, values, ja, ia,
                                              ia + 1, x, rows, T(0), y, rows)
                     : spblas::csr_mm<T, Int>(how, n, columns, n, T(1), of, values, ja, ia, ia + 1, x, rows,
                                              T(0), y, rows);
    }
  }
};

}  // namespace ozr::tembrix
