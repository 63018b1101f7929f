// Products of matrices in compressed rows of square blocks (BSR),
// on the calling thread. Sizes m and k count blocks of lb by lb elements.
// Blocks are stored by rows when indices count from 0, else by columns.
#pragma once

#include "src/spblas/matrix_case.h"

namespace ozr::spblas {

// y := alpha op(A) x + beta y, with A m by k
template <class T, class I>
void bsr_mv(operation op, I m, I k, I lb, T alpha, matrix_case of, const T* values, const I* columns,
            const I* start, const I* end, const T* x, T beta, T* y);

// C := alpha op(A) B + beta C; B and C have n columns
template <class T, class I>
void bsr_mm(operation op, I m, I n, I k, I lb, T alpha, matrix_case of, const T* values, const I* columns,
            const I* start, const I* end, const T* b, I ldb, T beta, T* c, I ldc);

}  // namespace ozr::spblas
