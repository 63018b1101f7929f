/* Least squares by the QR factorisation of a sparse matrix: A P = Q R, for a real CSR handle with at least as
   many rows as columns. Reorder once, factorise as often as the values change, then solve.

   The handle keeps the analysis and the factors, so calls on one handle must not overlap. Calls answer an
   ozr_sparse_status; OZR_SPARSE_NULL_ARGUMENT also says that the step before is missing, and
   OZR_SPARSE_INVALID that the call's precision isn't the handle's.

   Columns may depend on each other, whatever their units. Where multiples of some add up to no more than the
   rounding errors of these parts, 20 sqrt(n) epsilons for n columns, one of them is dropped: x is 0 there, and
   A x - b becomes as short as the others make it. So rows in far smaller units than others don't tell columns
   apart.

   Columns that nearly depend on each other stay. A solve may then need parts so large that rounding takes
   |A x - b| above its least by more than 1e-6 of |b|, in single precision 1e-3. If so, it answers
   OZR_SPARSE_FAILED, and x is as it was. With values that aren't the handle's own this can only be estimated,
   and some good solutions are refused. */
#ifndef OZR_SPARSE_QR_H
#define OZR_SPARSE_QR_H

#include "sparse.h"

OZR_BEGIN_DECLARATIONS

/* Expands X(letter, type, width, index) for the real element types in both widths. */
#define OZR_FOR_REAL_SPARSE(X) \
  X(s, float, i8, int64_t) X(d, double, i8, int64_t) X(s, float, i4, int32_t) X(d, double, i4, int32_t)

/* Chooses P and analyses the pattern. Time and memory grow with the square of each row's length, up to a length
   of 10 sqrt(n) for n columns; longer rows cost no more than their entries. The descriptor's type must be
   OZR_SPARSE_GENERAL. Earlier factors are dropped, unless the call fails. */
#define OZR_DECLARE_QR_REORDER(w, I) \
  OZR_API int ozr_sparse_qr_reorder_##w(ozr_sparse_matrix_##w* matrix, ozr_sparse_descriptor descriptor);
OZR_FOR_BOTH_WIDTHS(OZR_DECLARE_QR_REORDER)
#undef OZR_DECLARE_QR_REORDER

/* The operation must be OZR_SPARSE_PLAIN. x and b are single vectors: by columns `columns` must be 1, by rows
   `ldx` at most 1. */
#define OZR_DECLARE_QR(p, T, w, I)                                                                           \
  /* Takes the values in the order that the handle's arrays have now; null stands for the handle's own. Of \
     two entries at one place only one counts. */ \
  OZR_API int ozr_sparse_##p##_qr_factorize_##w(ozr_sparse_matrix_##w* matrix, const T* values);             \
  /* The x that makes A x - b shortest. It keeps its elements at columns without entries. */                 \
  OZR_API int ozr_sparse_##p##_qr_solve_##w(int32_t operation, ozr_sparse_matrix_##w* matrix,                \
                                            const T* unused, int32_t layout, I columns, T* x, I ldx,         \
                                            const T* b, I ldb);                                              \
  /* The first half of a solve. x is as long as b, and gets the elements of Q' b that belong to rows of R, \
     each at the row of A that became this row of R; the others are 0. */ \
  OZR_API int ozr_sparse_##p##_qr_qmult_##w(int32_t operation, ozr_sparse_matrix_##w* matrix,                \
                                            int32_t layout, I columns, T* x, I ldx, const T* b, I ldb);      \
  /* The second half: x := P inv(R) b, for a b that is laid out like the result of qmult. */                 \
  OZR_API int ozr_sparse_##p##_qr_rsolve_##w(int32_t operation, ozr_sparse_matrix_##w* matrix,               \
                                             int32_t layout, I columns, T* x, I ldx, const T* b, I ldb);     \
  /* Reorders, factorises and solves. */                                                                     \
  OZR_API int ozr_sparse_##p##_qr_##w(int32_t operation, ozr_sparse_matrix_##w* matrix,                      \
                                      ozr_sparse_descriptor descriptor, int32_t layout, I columns, T* x,     \
                                      I ldx, const T* b, I ldb);
OZR_FOR_REAL_SPARSE(OZR_DECLARE_QR)
#undef OZR_DECLARE_QR

OZR_END_DECLARATIONS

#endif
