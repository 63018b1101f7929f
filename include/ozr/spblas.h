/* Classic sparse BLAS: products and solves with sparse matrices, on the calling thread.
 *
 * All arguments come by reference. An operation letter is "N" for A, "T" for its transpose, or "C" for its
 * conjugate transpose. A descriptor has four letters:
 *
 *   1  "G" general, "S" symmetric, "H" Hermitian, "T" triangular, "A" antisymmetric, "D" diagonal
 *   2  "L" or "U": the triangle that is stored, or that counts
 *   3  "N" or "U": the diagonal is stored, or all ones
 *   4  "F" for indices from 1 and dense matrices by columns,
 *      "C" for indices from 0 and dense matrices by rows
 *
 * Where the first letter is none of these, csrmv, cscmv, csrmm, cscmm and coomm leave y or C as it is, and coomv, diamv
 * and diamm only apply beta. With CSR, COO and DIA matrices, solves take every letter but "T" for a diagonal matrix.
 * With BSR and skyline matrices, solves take every letter but "D" for a triangle.
 *
 * With complex BSR and skyline matrices "C" means "T", except in products with general, symmetric and Hermitian BSR
 * matrices (bsrmv, bsrmm). Skyline products take "H" for "S".
 *
 * Names with cspblas_ count from 0. */
#ifndef OZR_SPBLAS_H
#define OZR_SPBLAS_H

#include "types.h"

OZR_BEGIN_DECLARATIONS

/* Expands X(letter, type, width, integer): every element type with 64-bit integers, whose routines have no
 * width in their names, and with 32-bit ones. */
#define OZR_FOR_ALL_WIDTHS(X)        \
  X(s, float, , int64_t)             \
  X(d, double, , int64_t)            \
  X(c, ozr_complex8, , int64_t)      \
  X(z, ozr_complex16, , int64_t)     \
  X(s, float, lp64_, int32_t)        \
  X(d, double, lp64_, int32_t)       \
  X(c, ozr_complex8, lp64_, int32_t) \
  X(z, ozr_complex16, lp64_, int32_t)

/* Compressed rows (CSR) or columns (CSC): the indices of a row's entries, and where each row starts and ends.
 * The indices and values given begin with the first row, whatever number it starts at.
 *
 *   mv  y := alpha op(A) x + beta y            sv  y := alpha inv(op(A)) x
 *   mm  C := alpha op(A) B + beta C            sm  C := alpha inv(op(A)) B */
#define OZR_DECLARE(p, T, w, I, format)                                                                  \
  OZR_API void ozr_spblas_##w##ozr_##p##format##mv(                                                      \
      const char* trans, const I* m, const I* k, const T* alpha, const char* descr, const T* values,     \
      const I* indices, const I* start, const I* end, const T* x, const T* beta, T* y);                  \
  OZR_API void ozr_spblas_##w##ozr_##p##format##mm(                                                      \
      const char* trans, const I* m, const I* n, const I* k, const T* alpha, const char* descr,          \
      const T* values, const I* indices, const I* start, const I* end, const T* b, const I* ldb,         \
      const T* beta, T* c, const I* ldc);                                                                \
  OZR_API void ozr_spblas_##w##ozr_##p##format##sv(const char* trans, const I* m, const T* alpha,        \
                                                   const char* descr, const T* values, const I* indices, \
                                                   const I* start, const I* end, const T* x, T* y);      \
  OZR_API void ozr_spblas_##w##ozr_##p##format##sm(                                                      \
      const char* trans, const I* m, const I* n, const T* alpha, const char* descr, const T* values,     \
      const I* indices, const I* start, const I* end, const T* b, const I* ldb, T* c, const I* ldc);
#define OZR_DECLARE_CSR(p, T, w, I) OZR_DECLARE(p, T, w, I, csr) OZR_DECLARE(p, T, w, I, csc)
OZR_FOR_ALL_WIDTHS(OZR_DECLARE_CSR)
#undef OZR_DECLARE_CSR
#undef OZR_DECLARE

/* Square CSR matrices with one array of row pointers:
 *
 *   gemv  y := op(A) x        symv  y := A x, A symmetric        trsv  y := inv(op(A)) x, A triangular */
#define OZR_DECLARE(p, T, w, I, name)                                                                        \
  OZR_API void ozr_spblas_##w##ozr_##name##p##csrgemv(const char* trans, const I* m, const T* a,             \
                                                      const I* ia, const I* ja, const T* x, T* y);           \
  OZR_API void ozr_spblas_##w##ozr_##name##p##csrsymv(const char* uplo, const I* m, const T* a, const I* ia, \
                                                      const I* ja, const T* x, T* y);                        \
  OZR_API void ozr_spblas_##w##ozr_##name##p##csrtrsv(const char* uplo, const char* trans, const char* diag, \
                                                      const I* m, const T* a, const I* ia, const I* ja,      \
                                                      const T* x, T* y);
#define OZR_DECLARE_CSR(p, T, w, I) OZR_DECLARE(p, T, w, I, ) OZR_DECLARE(p, T, w, I, cspblas_)
OZR_FOR_ALL_WIDTHS(OZR_DECLARE_CSR)
#undef OZR_DECLARE_CSR
#undef OZR_DECLARE

/* Two CSR matrices, with indices from 1. A is m by n.
 *
 *   csradd      C := A + beta op(B)
 *   csrmultcsr  C := op(A) B, where C has k columns
 *   csrmultd    the same with a dense C, by columns
 *
 * Request 1 gives the row pointers ic alone, request 2 then fills in jc and c, and request 0 does both,
 * within nzmax entries. info is 0, or the first row that doesn't fit, or -2 when there is no memory. csradd sorts
 * the rows of C whatever sort says. For csrmultcsr, sort tells whose rows to sort first: 1 A, 2 B, 3 both, and with
 * 4, 5, 6 and 7 (none) to leave the rows of C as they come. With a transposed A these are never sorted. */
#define OZR_DECLARE_CSR(p, T, w, I)                                                                          \
  OZR_API void ozr_spblas_##w##ozr_##p##csradd(const char* trans, const I* request, const I* sort,           \
                                               const I* m, const I* n, const T* a, const I* ja, const I* ia, \
                                               const T* beta, const T* b, const I* jb, const I* ib, T* c,    \
                                               I* jc, I* ic, const I* nzmax, I* info);                       \
  OZR_API void ozr_spblas_##w##ozr_##p##csrmultcsr(                                                          \
      const char* trans, const I* request, const I* sort, const I* m, const I* n, const I* k, T* a, I* ja,   \
      const I* ia, T* b, I* jb, const I* ib, T* c, I* jc, I* ic, const I* nzmax, I* info);                   \
  OZR_API void ozr_spblas_##w##ozr_##p##csrmultd(const char* trans, const I* m, const I* n, const I* k,      \
                                                 const T* a, const I* ja, const I* ia, const T* b,           \
                                                 const I* jb, const I* ib, T* c, const I* ldc);
OZR_FOR_ALL_WIDTHS(OZR_DECLARE_CSR)
#undef OZR_DECLARE_CSR

/* A list of nnz entries in any order (COO). Several for one place add up. The routines are those of CSR. */
#define OZR_COO(T, I) const T *values, const I *rowind, const I *colind, const I *nnz
#define OZR_DECLARE(p, T, w, I, name)                                                                        \
  OZR_API void ozr_spblas_##w##ozr_##name##p##coogemv(const char* trans, const I* m, OZR_COO(T, I),          \
                                                      const T* x, T* y);                                     \
  OZR_API void ozr_spblas_##w##ozr_##name##p##coosymv(const char* uplo, const I* m, OZR_COO(T, I),           \
                                                      const T* x, T* y);                                     \
  OZR_API void ozr_spblas_##w##ozr_##name##p##cootrsv(const char* uplo, const char* trans, const char* diag, \
                                                      const I* m, OZR_COO(T, I), const T* x, T* y);
#define OZR_DECLARE_COO(p, T, w, I)                                                                         \
  OZR_API void ozr_spblas_##w##ozr_##p##coomv(const char* trans, const I* m, const I* k, const T* alpha,    \
                                              const char* descr, OZR_COO(T, I), const T* x, const T* beta,  \
                                              T* y);                                                        \
  OZR_API void ozr_spblas_##w##ozr_##p##coomm(const char* trans, const I* m, const I* n, const I* k,        \
                                              const T* alpha, const char* descr, OZR_COO(T, I), const T* b, \
                                              const I* ldb, const T* beta, T* c, const I* ldc);             \
  OZR_API void ozr_spblas_##w##ozr_##p##coosv(const char* trans, const I* m, const T* alpha,                \
                                              const char* descr, OZR_COO(T, I), const T* x, T* y);          \
  OZR_API void ozr_spblas_##w##ozr_##p##coosm(const char* trans, const I* m, const I* n, const T* alpha,    \
                                              const char* descr, OZR_COO(T, I), const T* b, const I* ldb,   \
                                              T* c, const I* ldc);                                          \
  OZR_DECLARE(p, T, w, I, ) OZR_DECLARE(p, T, w, I, cspblas_)
OZR_FOR_ALL_WIDTHS(OZR_DECLARE_COO)
#undef OZR_DECLARE_COO
#undef OZR_DECLARE
#undef OZR_COO

/* Diagonals (DIA): values[i + d ldval] is A(i, i + distances[d]), with i and d from 0. Dense matrices are
 * always stored by columns. */
#define OZR_DIA(T, I) const T *values, const I *ldval, const I *distances, const I *ndiag
#define OZR_DECLARE_DIA(p, T, w, I)                                                                         \
  OZR_API void ozr_spblas_##w##ozr_##p##diamv(const char* trans, const I* m, const I* k, const T* alpha,    \
                                              const char* descr, OZR_DIA(T, I), const T* x, const T* beta,  \
                                              T* y);                                                        \
  OZR_API void ozr_spblas_##w##ozr_##p##diamm(const char* trans, const I* m, const I* n, const I* k,        \
                                              const T* alpha, const char* descr, OZR_DIA(T, I), const T* b, \
                                              const I* ldb, const T* beta, T* c, const I* ldc);             \
  OZR_API void ozr_spblas_##w##ozr_##p##diasv(const char* trans, const I* m, const T* alpha,                \
                                              const char* descr, OZR_DIA(T, I), const T* x, T* y);          \
  OZR_API void ozr_spblas_##w##ozr_##p##diasm(const char* trans, const I* m, const I* n, const T* alpha,    \
                                              const char* descr, OZR_DIA(T, I), const T* b, const I* ldb,   \
                                              T* c, const I* ldc);                                          \
  OZR_API void ozr_spblas_##w##ozr_##p##diagemv(const char* trans, const I* m, OZR_DIA(T, I), const T* x,   \
                                                T* y);                                                      \
  OZR_API void ozr_spblas_##w##ozr_##p##diasymv(const char* uplo, const I* m, OZR_DIA(T, I), const T* x,    \
                                                T* y);                                                      \
  OZR_API void ozr_spblas_##w##ozr_##p##diatrsv(const char* uplo, const char* trans, const char* diag,      \
                                                const I* m, OZR_DIA(T, I), const T* x, T* y);
OZR_FOR_ALL_WIDTHS(OZR_DECLARE_DIA)
#undef OZR_DECLARE_DIA
#undef OZR_DIA

/* Skyline: the rows of a lower triangle, or the columns of an upper one, each from its first entry to the
 * diagonal. Segment i takes values[start[i] - start[0]] and what follows. In a product any descriptor letter
 * 3 but "U" means a stored diagonal, and type "G" the identity. */
#define OZR_SKYLINE(T, I) const T *values, const I *start
#define OZR_DECLARE_SKYLINE(p, T, w, I)                                                                     \
  OZR_API void ozr_spblas_##w##ozr_##p##skymv(const char* trans, const I* m, const I* k, const T* alpha,    \
                                              const char* descr, OZR_SKYLINE(T, I), const T* x,             \
                                              const T* beta, T* y);                                         \
  OZR_API void ozr_spblas_##w##ozr_##p##skymm(const char* trans, const I* m, const I* n, const I* k,        \
                                              const T* alpha, const char* descr, OZR_SKYLINE(T, I),         \
                                              const T* b, const I* ldb, const T* beta, T* c, const I* ldc); \
  OZR_API void ozr_spblas_##w##ozr_##p##skysv(const char* trans, const I* m, const T* alpha,                \
                                              const char* descr, OZR_SKYLINE(T, I), const T* x, T* y);      \
  OZR_API void ozr_spblas_##w##ozr_##p##skysm(const char* trans, const I* m, const I* n, const T* alpha,    \
                                              const char* descr, OZR_SKYLINE(T, I), const T* b,             \
                                              const I* ldb, T* c, const I* ldc);
OZR_FOR_ALL_WIDTHS(OZR_DECLARE_SKYLINE)
#undef OZR_DECLARE_SKYLINE
#undef OZR_SKYLINE

/* Compressed rows of square blocks (BSR). Sizes m and k count blocks of lb by lb elements, which are stored
 * by columns, or by rows when indices count from 0. */
#define OZR_BSR(T, I) const T *values, const I *columns, const I *start, const I *end
#define OZR_DECLARE(p, T, w, I, name)                                                                        \
  OZR_API void ozr_spblas_##w##ozr_##name##p##bsrgemv(                                                       \
      const char* trans, const I* m, const I* lb, const T* a, const I* ia, const I* ja, const T* x, T* y);   \
  OZR_API void ozr_spblas_##w##ozr_##name##p##bsrsymv(const char* uplo, const I* m, const I* lb, const T* a, \
                                                      const I* ia, const I* ja, const T* x, T* y);           \
  OZR_API void ozr_spblas_##w##ozr_##name##p##bsrtrsv(const char* uplo, const char* trans, const char* diag, \
                                                      const I* m, const I* lb, const T* a, const I* ia,      \
                                                      const I* ja, const T* x, T* y);
#define OZR_DECLARE_BSR(p, T, w, I)                                                                          \
  OZR_API void ozr_spblas_##w##ozr_##p##bsrmv(const char* trans, const I* m, const I* k, const I* lb,        \
                                              const T* alpha, const char* descr, OZR_BSR(T, I), const T* x,  \
                                              const T* beta, T* y);                                          \
  OZR_API void ozr_spblas_##w##ozr_##p##bsrmm(const char* trans, const I* m, const I* n, const I* k,         \
                                              const I* lb, const T* alpha, const char* descr, OZR_BSR(T, I), \
                                              const T* b, const I* ldb, const T* beta, T* c, const I* ldc);  \
  OZR_API void ozr_spblas_##w##ozr_##p##bsrsv(const char* trans, const I* m, const I* lb, const T* alpha,    \
                                              const char* descr, OZR_BSR(T, I), const T* x, T* y);           \
  OZR_API void ozr_spblas_##w##ozr_##p##bsrsm(const char* trans, const I* m, const I* n, const I* lb,        \
                                              const T* alpha, const char* descr, OZR_BSR(T, I), const T* b,  \
                                              const I* ldb, T* c, const I* ldc);                             \
  OZR_DECLARE(p, T, w, I, ) OZR_DECLARE(p, T, w, I, cspblas_)
OZR_FOR_ALL_WIDTHS(OZR_DECLARE_BSR)
#undef OZR_DECLARE_BSR
#undef OZR_DECLARE
#undef OZR_BSR

OZR_END_DECLARATIONS

#endif
