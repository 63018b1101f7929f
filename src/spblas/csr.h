// Products and solves with matrices in compressed rows (CSR) or columns (CSC), on the calling thread.
//
// Each row or column lies from start to end, counted from the index base. With the matrix stored by rows and
// its transpose by columns the same arrays serve: a CSC routine hands them to the CSR one.
#pragma once

#include "src/spblas/matrix_case.h"

namespace ozr::spblas {

// y := alpha op(A) x + beta y, with A m by k
template <class T, class I>
void csr_mv(operation op, I m, I k, T alpha, matrix_case of, const T* values, const I* columns,
            const I* start, const I* end, const T* x, T beta, T* y);
template <class T, class I>
void csc_mv(operation op, I m, I k, T alpha, matrix_case of, const T* values, const I* rows, const I* start,
            const I* end, const T* x, T beta, T* y);

// C := alpha op(A) B + beta C, with A m by k; B and C have n columns
template <class T, class I>
void csr_mm(operation op, I m, I n, I k, T alpha, matrix_case of, const T* values, const I* columns,
            const I* start, const I* end, const T* b, I ldb, T beta, T* c, I ldc);
template <class T, class I>
void csc_mm(operation op, I m, I n, I k, T alpha, matrix_case of, const T* values, const I* rows,
            const I* start, const I* end, const T* b, I ldb, T beta, T* c, I ldc);

// y := alpha inv(op(A)) x, with A triangular or diagonal, of order m. x and y may be the same.
template <class T, class I>
void csr_sv(operation op, I m, T alpha, matrix_case of, const T* values, const I* columns, const I* start,
            const I* end, const T* x, T* y);
template <class T, class I>
void csc_sv(operation op, I m, T alpha, matrix_case of, const T* values, const I* rows, const I* start,
            const I* end, const T* x, T* y);

// C := alpha inv(op(A)) B, with n right-hand sides
template <class T, class I>
void csr_sm(operation op, I m, I n, T alpha, matrix_case of, const T* values, const I* columns,
            const I* start, const I* end, const T* b, I ldb, T* c, I ldc);
template <class T, class I>
void csc_sm(operation op, I m, I n, T alpha, matrix_case of, const T* values, const I* rows, const I* start,
            const I* end, const T* b, I ldb, T* c, I ldc);

// C := A + beta B, or A + beta op(B). Request 1 leaves the row pointers of C
// alone, 2 fills in the rest, 0 does both within nzmax entries. All indices
// count from 1. info: 0, the first row that doesn't fit, or -2 without memory.
template <class T, class I>
void csr_add(operation op, const I* request, I sort, I m, I n, const T* a, const I* ja, const I* ia, T beta,
             const T* b, const I* jb, const I* ib, T* c, I* jc, I* ic, I nzmax, I* info);

}  // namespace ozr::spblas
