// Products of matrices in compressed rows (CSR), on the calling thread. Each row lies from start to end, counted
// from the start of the first.
#pragma once

#include "src/spblas/matrix_case.h"

namespace ozr::spblas {

// y := alpha op(A) x + beta y, with A m by k
template <class T, class I>
void csr_mv(operation op, I m, I k, T alpha, matrix_case of, const T* values, const I* columns,
            const I* start, const I* end, const T* x, T beta, T* y);

// C := alpha op(A) B + beta C, with A m by k; B and C have n columns
template <class T, class I>
void csr_mm(operation op, I m, I n, I k, T alpha, matrix_case of, const T* values, const I* columns,
            const I* start, const I* end, const T* b, I ldb, T beta, T* c, I ldc);

}  // namespace ozr::spblas
