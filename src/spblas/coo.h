// Products and solves with matrices given by a list of entries (COO), on the calling thread.
#pragma once

#include "src/spblas/matrix_case.h"

namespace ozr::spblas {

// y := alpha op(A) x + beta y, with A m by k
template <class T, class I>
void coo_mv(operation op, I m, I k, T alpha, matrix_case of, const T* values, const I* rows, const I* columns,
            I nnz, const T* x, T beta, T* y);

// C := alpha op(A) B + beta C; B and C have n columns
template <class T, class I>
void coo_mm(operation op, I m, I n, I k, T alpha, matrix_case of, const T* values, const I* rows,
            const I* columns, I nnz, const T* b, I ldb, T beta, T* c, I ldc);

// y := alpha inv(op(A)) x, with A triangular or diagonal, of order m. x and y may be the same.
template <class T, class I>
void coo_sv(operation op, I m, T alpha, matrix_case of, const T* values, const I* rows, const I* columns,
            I nnz, const T* x, T* y);

// C := alpha inv(op(A)) B, with n right-hand sides
template <class T, class I>
void coo_sm(operation op, I m, I n, T alpha, matrix_case of, const T* values, const I* rows, const I* columns,
            I nnz, const T* b, I ldb, T* c, I ldc);

}  // namespace ozr::spblas
