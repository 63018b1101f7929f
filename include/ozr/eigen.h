/* The largest or smallest eigenvalues and singular values of sparse matrices behind CSR or BSR handles.

   which      "L" for the largest values, "S" for the smallest; capitals only
   wanted     how many. More than the order of the problem means all
   parameters OZR_EIGEN_PARAMETER_COUNT integers, as listed below
   found      how many came back: all that are wanted
   values     `wanted` elements; ascending, for both ends of the spectrum
   vectors    `wanted` times the order of the problem: one behind the other, in the order of the values. Null
              where none are asked for
   residuals  `wanted` elements, of each value; never null

   The order of the problem is that of A; for singular values, the rows of A with left vectors and its columns
   with right ones. No more elements are written than there are values. A multiple value comes as often as the
   matrix has it. Vectors are orthonormal up to 1000 rounding errors of the element type, for gv in the inner
   product of B.

   Calls answer an ozr_sparse_status: 2 when memory is refused; 3 for a wrong letter, size or count; 6 for other
   formats, for matrices that differ in format, index base or descriptor, and for a B that can't be factorised;
   5 when a method fails, as it does on values that aren't finite, for general matrices that aren't symmetric, and when
   the progress handler stops a factorisation.
   Krylov-Schur also answers 5 when a residual neither meets the tolerance nor stands at the level of rounding
   errors, or when its limit leaves it no time to find every copy of a value. It then gives what it has.
   These are the rounding errors of the terms in A x - value B x. So small values of a structure that penalties
   hold, each on one unknown, are right, or the answer is 5. Stiff links between two unknowns make huge terms that
   cancel, and small values may be right only up to the rounding of those: the residuals tell.

   A call prepares products with A: it drops what was made from the matrix before, as set_values does, and
   leaves hints and copies of the values on the handle. The next call of this header sees values that were
   changed in place; products and solves see only changes by set_values. Calls that run at the same time can't
   share a handle or their parameters. Equal calls give the same bits. */
#ifndef OZR_EIGEN_H
#define OZR_EIGEN_H

#include "sparse.h"

OZR_BEGIN_DECLARATIONS

/* Positions in the parameters. 0 chooses the default everywhere but in the tolerance, which must be set: a 0 there
   leaves one digit at best. */
enum ozr_eigen_parameter {
  /* t. Krylov-Schur ends at residuals below 10^(1 - t), the interval method at 10^-t or at rounding level. */
  OZR_EIGEN_TOLERANCE = 1,
  OZR_EIGEN_METHOD = 2,
  /* Krylov-Schur: vectors of the basis, at least wanted + 2. */
  OZR_EIGEN_BASIS_SIZE = 3,
  /* A 0 is replaced here by 10000 restarts of Krylov-Schur, or by 60 rounds of the interval method. */
  OZR_EIGEN_ITERATION_LIMIT = 4,
  /* Interval method of svd: terms of the filter polynomial, 1024 by default. */
  OZR_EIGEN_FILTER_TERMS = 5,
  /* Krylov-Schur: 1 asks for vectors. The interval method writes them unless their array is null. */
  OZR_EIGEN_VECTORS = 6,
  /* Not 0: residuals aren't divided by the eigenvalue; set it where one may be 0. The interval method of ev
     and gv doesn't read it. */
  OZR_EIGEN_ABSOLUTE = 7,
  /* Krylov-Schur: 1 measures the largest element of A x - value B x, for x of length 1, at every restart. By
     default residuals are estimated, and measured at the end if vectors are asked for. */
  OZR_EIGEN_MEASURE = 8,
  OZR_EIGEN_PARAMETER_COUNT = 9
};

/* Both methods solve a dense problem where that is cheaper: a small one, or one of which a large part is wanted.
   For ev and gv the interval method else factorises A - shift B: two or three times for up to 200 values at an end of
   the spectrum, and once or twice for each 50 of more. Krylov-Schur gets nowhere where values lie close together
   beside the width of the spectrum, and goes over to such factors or to the dense problem as soon as these promise
   to be quicker, unless the limit is below 10000 restarts or the memory wouldn't do. Only factors tell small values
   beside penalties, so leave the limit to the call there. svd works by Krylov-Schur unless OZR_EIGEN_INTERVAL is
   asked for. */
enum ozr_eigen_method {
  /* Krylov-Schur for fewer than 1000 values, or less than a 200th of the rows. Else svd reads the parameters as
     the interval method does. */
  OZR_EIGEN_AUTOMATIC = 0,
  OZR_EIGEN_KRYLOV_SCHUR = 1,
  OZR_EIGEN_INTERVAL = 2 /* encloses the wanted values in an interval, then finds all in it */
};

/* Expands X(letter, type, width, index) for both precisions in both widths. */
#define OZR_FOR_REAL_SPARSE(X) \
  X(s, float, i8, int64_t) X(d, double, i8, int64_t) X(s, float, i4, int32_t) X(d, double, i4, int32_t)

#define OZR_DECLARE_EIGEN(p, T, w, I)                                                                           \
  /* A x = value x for a symmetric A. Of a general matrix the interval method needs just the upper triangle.  \
     It takes general and symmetric descriptors only. */ \
  OZR_API int ozr_sparse_##p##_ev_##w(const char* which, I* parameters, ozr_sparse_matrix_##w* a,               \
                                      ozr_sparse_descriptor a_descriptor, I wanted, I* found, T* values,        \
                                      T* vectors, T* residuals);                                                \
  /* A x = value B x for symmetric A and B, with x'Bx = 1. B is factorised, and its handle stays as it is;  \
     of a general one the upper triangle will do. If B isn't positive definite, only Krylov-Schur is of use: \
     vectors have length 1 then, and the call fails as soon as an approximate value is complex. */   \
  OZR_API int ozr_sparse_##p##_gv_##w(const char* which, I* parameters, ozr_sparse_matrix_##w* a,               \
                                      ozr_sparse_descriptor a_descriptor, ozr_sparse_matrix_##w* b,             \
                                      ozr_sparse_descriptor b_descriptor, I wanted, I* found, T* values,        \
                                      T* vectors, T* residuals);                                                \
  /* Singular values of any A. Side "L" gives the left vectors, from the eigenpairs of A A'; "R" gives the \
     right ones, from A' A. Residuals belong to that eigenproblem. Values far below the largest keep half  \
     of their digits, more where vectors come with them, and the longer side of a rectangular matrix has \
     additional zeros. */    \
  OZR_API int ozr_sparse_##p##_svd_##w(const char* which, const char* side, I* parameters,                      \
                                       ozr_sparse_matrix_##w* a, ozr_sparse_descriptor a_descriptor,            \
                                       I wanted, I* found, T* values, T* left_vectors, T* right_vectors,        \
                                       T* residuals);
OZR_FOR_REAL_SPARSE(OZR_DECLARE_EIGEN)
#undef OZR_DECLARE_EIGEN

OZR_END_DECLARATIONS

#endif
