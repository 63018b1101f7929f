/* The direct sparse solver: Cholesky, L D L' and LU of a square matrix, real or complex, single or double,
   with 64-bit integers (ozr_pds_tembrix) or 32-bit ones (ozr_pds_lp64_tembrix). All arguments go by address.
   Four calls analyse, factorise, solve and release; what a phase doesn't use may be null.

   handle         64 pointers, zero at first. One call at a time.
   factors_kept   How many factors of matrices with this pattern the handle keeps,
   factor_number  and which of them this call means, from 1.
   type, phase    See below.
   n, a, ia, ja   Compressed rows, n >= 1; ia[0] is the base. Any order within a row; repeats add up; diagonals
                  may be missing. All types but the unsymmetric ones give the upper triangle only. ia, ja and perm
                  are read in the analysis, a in each factorisation (and in the analysis with matching). The
                  solver keeps its own copy and never writes them.
   perm           Marks of rows: see the positions.
   nrhs, b, x     Two separate arrays of nrhs columns with n rows, one behind the other. nrhs may change from
                  call to call; 0 solves nothing.
   control        64 integers. All zero means double, one-based, A itself, 1 x 1 pivots, no matching, in core.
                  Positions without a name here are neither read nor written.
   message_level  0 prints nothing, 1 the times and figures of each phase, or why a call is refused.
   error          Written by every call.

   Success of a whole solve means a right answer. Pivots are chosen inside a supernode. One that is only about
   1e-13 (single 1e-6) of the size of its row and column counts as rounding error, and is replaced by 1e-8
   (3e-4) of it. Sizes r and c have |a(i, j)| <= r(i) c(j), closely somewhere in each row and column, so that
   units of measure don't matter. A factor may thus belong to another matrix, so the solver judges each column.
   Its x is right when each |b - op(A) x|(i) is at most 1000 machine epsilons (single 100) of (|b| + |op(A)| |x|)(i),
   or of 1e-12 of the largest of these, where rows are compared by their sizes |op(A)| 1. Besides, where a combination
   of the rows of op(A) is 0, that of b must be 0, too, but for 1e-7 (single 1e-4) of the magnitudes it adds up, and x
   must leave no more than a tenth of b, nor be so large that rounding in its terms may hide b. So a singular system
   gives its solution if it has one, and else OZR_TEMBRIX_NOT_ACCURATE, unless rounding of a's elements made it regular.
   Above 100 epsilons the solver refines while that halves the figure; a Krylov method goes on for columns that aren't
   right yet. Single precision is judged and mended in double, with the same factor.
   Stages, partial solves and Schur blocks can't be measured: they aren't refined, and come with
   OZR_TEMBRIX_NOT_ACCURATE when a pivot was replaced. */
#ifndef OZR_TEMBRIX_H
#define OZR_TEMBRIX_H

#include "types.h"

OZR_BEGIN_DECLARATIONS

enum ozr_tembrix_type {
  OZR_TEMBRIX_REAL_DEFINITE = 2, /* symmetric and positive definite */
  OZR_TEMBRIX_REAL_SYMMETRIC = -2,
  OZR_TEMBRIX_REAL_UNSYMMETRIC = 11,
  OZR_TEMBRIX_HERMITIAN_DEFINITE = 4,
  OZR_TEMBRIX_HERMITIAN = -4,
  OZR_TEMBRIX_COMPLEX_SYMMETRIC = 6,
  OZR_TEMBRIX_COMPLEX_UNSYMMETRIC = 13
};

enum ozr_tembrix_phase {
  OZR_TEMBRIX_ANALYSE = 11,   /* drops what the handle held; after a failure the handle is zero */
  OZR_TEMBRIX_FACTORISE = 22, /* any number of times; after a failure only this number has no factor */
  OZR_TEMBRIX_SOLVE = 33,
  OZR_TEMBRIX_ANALYSE_FACTORISE = 12,
  OZR_TEMBRIX_ANALYSE_FACTORISE_SOLVE = 13,
  OZR_TEMBRIX_FACTORISE_SOLVE = 23,
  /* The stages of a solve. Each reads b and writes x; each fed with the x of the one before, they give the
     whole. Together they are the same linear operator in every call. A whole solve isn't where pivots were
     replaced: what the system doesn't determine of x comes out anew each time. So iterations with the inverse,
     like a search for the frequencies of a free structure around 0, take the stages, whose
     OZR_TEMBRIX_NOT_ACCURATE then only tells of the replaced pivots. */
  OZR_TEMBRIX_FORWARD = 331,
  OZR_TEMBRIX_DIAGONAL = 332,
  OZR_TEMBRIX_BACKWARD = 333,
  OZR_TEMBRIX_RELEASE = -1 /* reads only the handle, frees all and zeroes it; a zero handle is fine */
};

/* Positions of the control array, from 0. What only saves work or helps pivoting is dropped where it doesn't
   go with the rest: matching with marked rows or blocks; grouping of similar rows for unsymmetric types and
   out of core; changed rows with single precision, blocks, out of core or several processes. */
enum ozr_tembrix_position {
  /* Read in the analysis. */
  OZR_TEMBRIX_SINGLE_PRECISION = 27, /* not 0: a, b and x are floats */
  OZR_TEMBRIX_ZERO_BASED = 34,       /* not 0: ia and ja count from 0 */
  /* Above 0: large entries are matched to the diagonal and the matrix is scaled, from its values. For the
     symmetric indefinite types, matched rows with a weak diagonal stay side by side. Values that go on to change
     by orders of magnitude, as in an optimiser, outgrow a matching: analyse again when a factorisation replaces
     pivots, or a solve makes more than some 5 steps. */
  OZR_TEMBRIX_MATCHING = 12,
  /* Above 1: the size of square blocks. n, ia, ja and perm count blocks; b and x have a row for each unknown. Blocks are
     stored whole, by columns when one-based, by rows when zero-based. Below 0: rows that are alike to so many
     percent are grouped, with the same results. */
  OZR_TEMBRIX_BLOCKS = 36,
  /* 1 or 2: the k rows with perm = 1 come last, in ascending order, and a factorisation writes
     S = A22 - A21 A11^-1 A12 to x: k x k, by rows, both triangles. With blocks, k still counts single rows. The forward
     stage leaves b2 - A21 A11^-1 b1 in those rows, the backward stage takes x2 from them. 2 also factorises S, so
     that the diagonal stage (the solve with S) and the whole solve work. Not in a call that factorises and solves. */
  OZR_TEMBRIX_SCHUR = 35,
  /* Not 0 in the analysis: rows are marked as for the Schur block. In a solve, 1 and 2: b counts as 0 outside
     them; 1 and 3: only they of x mean anything. Without marked rows both positions count as 0. */
  OZR_TEMBRIX_PARTIAL_SOLVE = 30,
  /* 2: the factor lies in a file in TMPDIR, else /tmp. Not with marked rows, a block order or several
     factors. */
  OZR_TEMBRIX_OUT_OF_CORE = 59,

  /* Read in a factorisation. */
  OZR_TEMBRIX_PIVOTING = 20, /* 0 and 2: pivots of 1 x 1; else Bunch-Kaufman */
  OZR_TEMBRIX_NAN_TEST = 26, /* not 0: a is searched for NaN */
  /* 1: only what changed values reach is factorised again, with the results of a whole factorisation. The first
     such call after any other factorises everything. The solver finds the changes; perm may list them, and isn't
     read. Not with marked rows. */
  OZR_TEMBRIX_CHANGED_ROWS = 38,

  /* Read in a solve. */
  OZR_TEMBRIX_OVERWRITE_B = 5,      /* not 0: the solution replaces b, and x is scratch */
  OZR_TEMBRIX_REFINEMENT_STEPS = 7, /* steps of refinement to make in any case */
  OZR_TEMBRIX_OPERATION = 11,       /* 1: solve with the conjugate transpose; 2: with the transpose */

  /* Written. */
  OZR_TEMBRIX_STEPS_MADE = 6,       /* of refinement, by this solve */
  OZR_TEMBRIX_REPLACED_PIVOTS = 13, /* by this factorisation */
  /* For OZR_TEMBRIX_REAL_SYMMETRIC and OZR_TEMBRIX_HERMITIAN: the inertia, with OZR_TEMBRIX_SCHUR 1 that of A11. It is
     reliable when no pivot was replaced, with Bunch-Kaufman pivots and a matching of the same values. With pivots of
     1 x 1 small ones can make the count wrong, though none is replaced. */
  OZR_TEMBRIX_POSITIVE_PIVOTS = 21,
  OZR_TEMBRIX_NEGATIVE_PIVOTS = 22
};

enum ozr_tembrix_error {
  OZR_TEMBRIX_SUCCESS = 0,
  OZR_TEMBRIX_STOPPED = -1, /* by the progress handler */
  OZR_TEMBRIX_NO_MEMORY = -2,
  /* Changes nothing: an unknown type or phase; a number or position out of range; falling ia; a column
     outside the matrix or below the diagonal; a null array that is needed; a type or n other than analysed; a
     phase before those that it needs; positions that don't go together. */
  OZR_TEMBRIX_WRONG_CALL = -3,
  OZR_TEMBRIX_SINGULAR = -4,     /* not positive definite, or no matching exists */
  OZR_TEMBRIX_NOT_ACCURATE = -5, /* x is the best that was found; the factor stays */
  OZR_TEMBRIX_NOT_A_NUMBER = -13,
  OZR_TEMBRIX_FILE_NOT_CREATED = -61, /* or the disk has no room for all of it: the analysis reserves that */
  OZR_TEMBRIX_FILE_NOT_READ = -62,
  OZR_TEMBRIX_FILE_NOT_WRITTEN = -63,
  /* The file's panels and windows don't fit the factor. */
  OZR_TEMBRIX_PANEL_NOT_WRITTEN = -64,
  OZR_TEMBRIX_PANEL_MISMATCH = -65,
  OZR_TEMBRIX_WINDOW_TOO_SMALL = -66
};

OZR_API void ozr_pds_tembrix(void* handle, const int64_t* factors_kept, const int64_t* factor_number,
                             const int64_t* type, const int64_t* phase, const int64_t* n, const void* a,
                             const int64_t* ia, const int64_t* ja, const int64_t* perm, const int64_t* nrhs,
                             int64_t* control, const int64_t* message_level, void* b, void* x,
                             int64_t* error);
OZR_API void ozr_pds_lp64_tembrix(void* handle, const int32_t* factors_kept, const int32_t* factor_number,
                                  const int32_t* type, const int32_t* phase, const int32_t* n, const void* a,
                                  const int32_t* ia, const int32_t* ja, const int32_t* perm,
                                  const int32_t* nrhs, int32_t* control, const int32_t* message_level,
                                  void* b, void* x, int32_t* error);

OZR_END_DECLARATIONS

#endif
