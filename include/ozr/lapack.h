/* Dense LAPACK. Matrices are column-major, arguments come by reference, integers have 64 bits.
 *
 * p is the letter of the element type T: s, d, c or z. So ozr_lapack_dgetrf stands in the line with ##getrf.
 * Options are letters in either case. info is 0 after success, -i when argument i is invalid, and -1002 when a
 * calculation had to be given up; what a positive value means stands with each routine. */
#ifndef OZR_LAPACK_H
#define OZR_LAPACK_H

#include "types.h"

OZR_BEGIN_DECLARATIONS

/* getrf: A = P L U with row interchanges, for an m by n matrix; info names the first pivot that is zero.
   getrs solves op(A) X = B with these factors, in place of B, and getri makes the inverse of them, with n
   elements of work. gesv factors and solves. laswp makes the interchanges k1 to k2 in n columns. */
#define OZR_DECLARE_LU(p, T)                                                                               \
  OZR_API void ozr_lapack_##p##getrf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda,         \
                                     int64_t* ipiv, int64_t* info);                                        \
  OZR_API void ozr_lapack_##p##getrs(const char* trans, const int64_t* n, const int64_t* nrhs, const T* a, \
                                     const int64_t* lda, const int64_t* ipiv, T* b, const int64_t* ldb,    \
                                     int64_t* info);                                                       \
  OZR_API void ozr_lapack_##p##gesv(const int64_t* n, const int64_t* nrhs, T* a, const int64_t* lda,       \
                                    int64_t* ipiv, T* b, const int64_t* ldb, int64_t* info);               \
  OZR_API void ozr_lapack_##p##getri(const int64_t* n, T* a, const int64_t* lda, const int64_t* ipiv,      \
                                     T* work, const int64_t* lwork, int64_t* info);                        \
  OZR_API void ozr_lapack_##p##laswp(const int64_t* n, T* a, const int64_t* lda, const int64_t* k1,        \
                                     const int64_t* k2, const int64_t* ipiv, const int64_t* incx);
OZR_FOR_ALL_TYPES(OZR_DECLARE_LU)
#undef OZR_DECLARE_LU

/* potrf: A = U^H U or L L^H, for a positive definite matrix of which one triangle is read and written; info
   names the first leading minor that isn't positive definite. potrs solves A X = B with the factor, in place
   of B, and posv factors and solves. */
#define OZR_DECLARE_CHOLESKY(p, T)                                                                        \
  OZR_API void ozr_lapack_##p##potrf(const char* uplo, const int64_t* n, T* a, const int64_t* lda,        \
                                     int64_t* info);                                                      \
  OZR_API void ozr_lapack_##p##potrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const T* a, \
                                     const int64_t* lda, T* b, const int64_t* ldb, int64_t* info);        \
  OZR_API void ozr_lapack_##p##posv(const char* uplo, const int64_t* n, const int64_t* nrhs, T* a,        \
                                    const int64_t* lda, T* b, const int64_t* ldb, int64_t* info);
OZR_FOR_ALL_TYPES(OZR_DECLARE_CHOLESKY)
#undef OZR_DECLARE_CHOLESKY

/* trtri makes the inverse of a triangular matrix, in place, and trtrs solves op(A) X = B with one, in place of B;
   info names the first zero on the diagonal. */
#define OZR_DECLARE_TRIANGULAR(p, T)                                                                        \
  OZR_API void ozr_lapack_##p##trtri(const char* uplo, const char* diag, const int64_t* n, T* a,            \
                                     const int64_t* lda, int64_t* info);                                    \
  OZR_API void ozr_lapack_##p##trtrs(const char* uplo, const char* trans, const char* diag,                 \
                                     const int64_t* n, const int64_t* nrhs, const T* a, const int64_t* lda, \
                                     T* b, const int64_t* ldb, int64_t* info);
OZR_FOR_ALL_TYPES(OZR_DECLARE_TRIANGULAR)
#undef OZR_DECLARE_TRIANGULAR

/* geqrf: A = Q R, and gelqf: A = L Q, for an m by n matrix. The triangular factor stays in A, and the vectors
   of the reflectors that make up Q take the place of the zeros; tau has min(m, n) elements. `work` has n or m
   elements at least; with lwork -1 the routines only store its best size in its first element.

   gels: X of op(A) X = B for a matrix of full rank, in place of B, which has max(m, n) rows. It minimises
   |B - op(A) X| in each column when there are more equations than unknowns, else |X|. `work` has s + max(s, nrhs)
   elements at least, s = min(m, n). info names the first zero on the diagonal of the factor. */
#define OZR_DECLARE_QR(p, T)                                                                                 \
  OZR_API void ozr_lapack_##p##geqrf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau,   \
                                     T* work, const int64_t* lwork, int64_t* info);                          \
  OZR_API void ozr_lapack_##p##gelqf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau,   \
                                     T* work, const int64_t* lwork, int64_t* info);                          \
  OZR_API void ozr_lapack_##p##gels(const char* trans, const int64_t* m, const int64_t* n,                   \
                                    const int64_t* nrhs, T* a, const int64_t* lda, T* b, const int64_t* ldb, \
                                    T* work, const int64_t* lwork, int64_t* info);
OZR_FOR_ALL_TYPES(OZR_DECLARE_QR)
#undef OZR_DECLARE_QR

/* Panels, few columns or rows of a matrix, with the triangular factor T of their reflectors as larft makes
   it. geqrf_pf takes a squared norm that isn't above the threshold as too small to be precise. The lower
   triangle of T is overwritten as well, and `work` has n elements for each thread but one. info is left alone
   when m and n alone decide that one thread does the work. geqrf_pfnr makes no T, and takes n elements of
   work. */
#define OZR_DECLARE_PANELS(p, T, R)                                                                      \
  OZR_API void ozr_lapack_##p##geqrf_pf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda,    \
                                        T* tau, T* t, const int64_t* ldt, T* work, const R* threshold,   \
                                        int64_t* info);                                                  \
  OZR_API void ozr_lapack_##p##geqrf_pfnr(const int64_t* m, const int64_t* n, T* a, const int64_t* lda,  \
                                          T* tau, T* work);                                              \
  OZR_API void ozr_lapack_##p##gelqf_pf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda,    \
                                        T* tau, T* t, const int64_t* ldt, T* work, const int64_t* lwork, \
                                        int64_t* info);                                                  \
  OZR_API void ozr_lapack_##p##geqlf_pf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda,    \
                                        T* tau, T* t, const int64_t* ldt, T* work, const int64_t* lwork, \
                                        int64_t* info);
OZR_DECLARE_PANELS(s, float, float)
OZR_DECLARE_PANELS(d, double, double)
OZR_DECLARE_PANELS(c, ozr_complex8, float)
OZR_DECLARE_PANELS(z, ozr_complex16, double)
#undef OZR_DECLARE_PANELS

/* Orthogonal factors, as QR, LQ, QL and RQ factorisations leave them in A and tau: Q is a product of k
   reflectors. The routines of complex types are called ung and unm. With lwork -1 they only store the best
   size of `work` in its first element.

   org: an m by n matrix with orthonormal columns, or rows, out of Q, in place of A. */
#define OZR_DECLARE_GENERATE_Q(name, T)                                                           \
  OZR_API void ozr_lapack_##name(const int64_t* m, const int64_t* n, const int64_t* k, T* a,      \
                                 const int64_t* lda, const T* tau, T* work, const int64_t* lwork, \
                                 int64_t* info);
/* orm: C := op(Q) C or C op(Q), with C m by n. */
#define OZR_DECLARE_APPLY_Q(name, T)                                                                      \
  OZR_API void ozr_lapack_##name(const char* side, const char* trans, const int64_t* m, const int64_t* n, \
                                 const int64_t* k, const T* a, const int64_t* lda, const T* tau, T* c,    \
                                 const int64_t* ldc, T* work, const int64_t* lwork, int64_t* info);
#define OZR_FOR_Q_FORMS(X, name, T) X(name##qr, T) X(name##lq, T) X(name##ql, T) X(name##rq, T)
OZR_FOR_Q_FORMS(OZR_DECLARE_GENERATE_Q, sorg, float)
OZR_FOR_Q_FORMS(OZR_DECLARE_GENERATE_Q, dorg, double)
OZR_FOR_Q_FORMS(OZR_DECLARE_GENERATE_Q, cung, ozr_complex8)
OZR_FOR_Q_FORMS(OZR_DECLARE_GENERATE_Q, zung, ozr_complex16)
OZR_FOR_Q_FORMS(OZR_DECLARE_APPLY_Q, sorm, float)
OZR_FOR_Q_FORMS(OZR_DECLARE_APPLY_Q, dorm, double)
OZR_FOR_Q_FORMS(OZR_DECLARE_APPLY_Q, cunm, ozr_complex8)
OZR_FOR_Q_FORMS(OZR_DECLARE_APPLY_Q, zunm, ozr_complex16)
#undef OZR_DECLARE_GENERATE_Q
#undef OZR_DECLARE_APPLY_Q

/* QR of a matrix that is much taller than wide, and products with its Q. The rows are factored in ranges, on
   all threads, and what they leave once more. T keeps the sizes and the scalars, as many elements as its
   first one says and never fewer than 5; with tsize or lwork -1 getsqr only tells the lengths of T and
   `work`. gemtsqr applies Q, or the first k reflectors of every step, as ormqr does. */
#define OZR_DECLARE_TALL_QR(p, T)                                                                           \
  OZR_API void ozr_lapack_##p##getsqr(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* t,   \
                                      const int64_t* tsize, T* work, const int64_t* lwork, int64_t* info);  \
  OZR_API void ozr_lapack_##p##gemtsqr(const char* side, const char* trans, const int64_t* m,               \
                                       const int64_t* n, const int64_t* k, const T* a, const int64_t* lda,  \
                                       const T* t, const int64_t* tsize, T* c, const int64_t* ldc, T* work, \
                                       const int64_t* lwork, int64_t* info);
OZR_FOR_ALL_TYPES(OZR_DECLARE_TALL_QR)
#undef OZR_DECLARE_TALL_QR

/* Reductions of symmetric and Hermitian matrices, A = Q T Q^H with T real and tridiagonal: d is its diagonal
   and e what stands beside. The routines of complex types have names with h.

   latrd reduces nb columns, the last ones of an upper triangle or the first ones of a lower one, and leaves
   A - V W^H - W V^H to be reduced. sbrdbn reduces a band with kd diagonals beside the main one and doesn't
   keep Q. ab has 2 kd rows, of which those farthest from the diagonal are free at first; the diagonal is the
   last row of an upper triangle or the first of a lower one. */
#define OZR_DECLARE_REDUCTIONS(p, sy, T, R)                                                              \
  OZR_API void ozr_lapack_##p##latrd(const char* uplo, const int64_t* n, const int64_t* nb, T* a,        \
                                     const int64_t* lda, R* e, T* tau, T* w, const int64_t* ldw);        \
  OZR_API void ozr_lapack_##p##sy##brdbn(const char* uplo, const int64_t* n, const int64_t* kd, T* ab,   \
                                         const int64_t* ldab, R* d, R* e, T* work, const int64_t* lwork, \
                                         int64_t* info);
OZR_DECLARE_REDUCTIONS(s, s, float, float)
OZR_DECLARE_REDUCTIONS(d, s, double, double)
OZR_DECLARE_REDUCTIONS(c, h, ozr_complex8, float)
OZR_DECLARE_REDUCTIONS(z, h, ozr_complex16, double)
#undef OZR_DECLARE_REDUCTIONS
#define OZR_DECLARE_TRIDIAGONAL(p, sytrd, sptrd, T, R)                                                   \
  OZR_API void ozr_lapack_##p##sytrd(const char* uplo, const int64_t* n, T* a, const int64_t* lda, R* d, \
                                     R* e, T* tau, T* work, const int64_t* lwork, int64_t* info);        \
  OZR_API void ozr_lapack_##p##sptrd(const char* uplo, const int64_t* n, T* ap, R* d, R* e, T* tau,      \
                                     int64_t* info);
OZR_DECLARE_TRIDIAGONAL(s, sytrd, sptrd, float, float)
OZR_DECLARE_TRIDIAGONAL(d, sytrd, sptrd, double, double)
OZR_DECLARE_TRIDIAGONAL(c, hetrd, hptrd, ozr_complex8, float)
OZR_DECLARE_TRIDIAGONAL(z, hetrd, hptrd, ozr_complex16, double)
#undef OZR_DECLARE_TRIDIAGONAL

/* Further steps, on the calling thread, as LAPACK defines them: labrd of the reduction to bidiagonal form,
   laed0 to laed3 of the eigenvalues of a tridiagonal matrix by halves, gghrd and hgeqz of those of a pair. */
#define OZR_DECLARE_LABRD(p, T, R)                                                                \
  OZR_API void ozr_lapack_##p##labrd(const int64_t* m, const int64_t* n, const int64_t* nb, T* a, \
                                     const int64_t* lda, R* d, R* e, T* tauq, T* taup, T* x,      \
                                     const int64_t* ldx, T* y, const int64_t* ldy);
OZR_DECLARE_LABRD(s, float, float)
OZR_DECLARE_LABRD(d, double, double)
OZR_DECLARE_LABRD(c, ozr_complex8, float)
OZR_DECLARE_LABRD(z, ozr_complex16, double)
#undef OZR_DECLARE_LABRD
#define OZR_DECLARE_HALVES(p, T)                                                                            \
  OZR_API void ozr_lapack_##p##laed0(const int64_t* icompq, const int64_t* qsiz, const int64_t* n, T* d,    \
                                     T* e, T* q, const int64_t* ldq, T* qstore, const int64_t* ldqs,        \
                                     T* work, int64_t* iwork, int64_t* info);                               \
  OZR_API void ozr_lapack_##p##laed2(int64_t* k, const int64_t* n, const int64_t* n1, T* d, T* q,           \
                                     const int64_t* ldq, int64_t* indxq, T* rho, T* z, T* dlamda, T* w,     \
                                     T* q2, int64_t* indx, int64_t* indxc, int64_t* indxp, int64_t* coltyp, \
                                     int64_t* info);                                                        \
  OZR_API void ozr_lapack_##p##laed3(const int64_t* k, const int64_t* n, const int64_t* n1, T* d, T* q,     \
                                     const int64_t* ldq, const T* rho, T* dlamda, const T* q2,              \
                                     const int64_t* indx, const int64_t* ctot, T* w, T* s, int64_t* info);
OZR_FOR_REAL_TYPES(OZR_DECLARE_HALVES)
#undef OZR_DECLARE_HALVES
#define OZR_DECLARE_PAIRS(p, T, R)                                                                           \
  OZR_API void ozr_lapack_##p##laed0(const int64_t* qsiz, const int64_t* n, R* d, R* e, T* q,                \
                                     const int64_t* ldq, T* qstore, const int64_t* ldqs, R* rwork,           \
                                     int64_t* iwork, int64_t* info);                                         \
  OZR_API void ozr_lapack_##p##gghrd(const char* compq, const char* compz, const int64_t* n,                 \
                                     const int64_t* ilo, const int64_t* ihi, T* a, const int64_t* lda, T* b, \
                                     const int64_t* ldb, T* q, const int64_t* ldq, T* z, const int64_t* ldz, \
                                     int64_t* info);                                                         \
  OZR_API void ozr_lapack_##p##hgeqz(                                                                        \
      const char* job, const char* compq, const char* compz, const int64_t* n, const int64_t* ilo,           \
      const int64_t* ihi, T* h, const int64_t* ldh, T* t, const int64_t* ldt, T* alpha, T* beta, T* q,       \
      const int64_t* ldq, T* z, const int64_t* ldz, T* work, const int64_t* lwork, R* rwork, int64_t* info);
OZR_DECLARE_PAIRS(c, ozr_complex8, float)
OZR_DECLARE_PAIRS(z, ozr_complex16, double)
#undef OZR_DECLARE_PAIRS

/* stein: m eigenvectors of a tridiagonal matrix for known eigenvalues w, which ascend within each block;
   iblock names the block of each and isplit the last row of each block. info is the number of vectors that
   didn't converge, and ifail tells which. work has 5 n elements and iwork n.

   lasr3: k sequences of plane rotations, A := P A or A P^T. Rotation j of sequence i has its cosine in row j
   and column 2 i - 1 of cs, its sine beside; pivot and direct are those of lasr. work has 4 k^2 elements, and
   k for each column of A or, from the right, for each row. The last two arguments are the core's. */
#define OZR_DECLARE_ROTATIONS(p, T)                                                                          \
  OZR_API void ozr_lapack_##p##stein(const int64_t* n, const T* d, const T* e, const int64_t* m, const T* w, \
                                     const int64_t* iblock, const int64_t* isplit, T* z, const int64_t* ldz, \
                                     T* work, int64_t* iwork, int64_t* ifail, int64_t* info);                \
  OZR_API void ozr_lapack_##p##lasr3(const char* side, const char* pivot, const char* direct,                \
                                     const int64_t* m, const int64_t* n, const int64_t* k, const T* cs,      \
                                     const int64_t* ldcs, T* a, const int64_t* lda, T* work, void*, void*);
OZR_FOR_REAL_TYPES(OZR_DECLARE_ROTATIONS)
#undef OZR_DECLARE_ROTATIONS

/* Solves tscal (T - w(i) I) x = scale(i) b, or for opt other than "N" the conjugate transposed system, for
   the columns of X, each with a shift of its own. T is upper triangular of order n, and cnorm has the norms
   of its columns without the diagonal. Columns reach as far as eigenvectors do: the last one has n elements
   and each before it one less, or else the first has n and each after it starts one row further down. scale
   keeps the solution from overflowing, and is divided by tscal in the transposed case. smin is the least
   pivot. */
#define OZR_DECLARE_SHIFTED_SOLVES(p, T, R)                                                            \
  OZR_API void ozr_lapack_##p##latrsm_uxny(                                                            \
      const char* opt, const int64_t* n, const int64_t* columns, const T* t, const int64_t* ldt, T* x, \
      const int64_t* ldx, R* scale, const R* cnorm, const T* w, const R* smin, const R* tscal);
OZR_DECLARE_SHIFTED_SOLVES(c, ozr_complex8, float)
OZR_DECLARE_SHIFTED_SOLVES(z, ozr_complex16, double)
#undef OZR_DECLARE_SHIFTED_SOLVES

/* Reduction of a band to bidiagonal form, for cores that have it. The second argument is the core's, and
   positions in info don't count it. */
#define OZR_DECLARE_GBBRDM(p, T)                                                                           \
  OZR_API void ozr_lapack_##p##gbbrdm(                                                                     \
      const char* vect, void*, const int64_t* m, const int64_t* n, const int64_t* ncc, const int64_t* kl,  \
      const int64_t* ku, T* ab, const int64_t* ldab, T* q, const int64_t* ldq, T* pt, const int64_t* ldpt, \
      T* c, const int64_t* ldc, T* work, const int64_t* lwork, int64_t* info);
OZR_FOR_ALL_TYPES(OZR_DECLARE_GBBRDM)
#undef OZR_DECLARE_GBBRDM
/* The same for a step whose arguments are the core's, except that the third to the sixth are sizes. */
#define OZR_DECLARE_LASINC(p, T)                                                                       \
  OZR_API void ozr_lapack_##p##lasinc(void*, void*, const int64_t*, const int64_t*, const int64_t*,    \
                                      const int64_t*, void*, void*, void*, void*, void*, void*, void*, \
                                      void*, void*, void*, void*);
OZR_FOR_REAL_TYPES(OZR_DECLARE_LASINC)
#undef OZR_DECLARE_LASINC

/* Copies, constants and norms of matrices. uplo "U" or "L" means that triangle, any other letter the whole
   matrix. norm is "M" for the largest element, "1", "I" or "F"; with "I" `work` has an element for each row.
 */
#define OZR_DECLARE_WHOLE_MATRICES(p, T, R)                                                                \
  OZR_API void ozr_lapack_##p##lacpy(const char* uplo, const int64_t* m, const int64_t* n, const T* a,     \
                                     const int64_t* lda, T* b, const int64_t* ldb);                        \
  OZR_API void ozr_lapack_##p##laset(const char* uplo, const int64_t* m, const int64_t* n, const T* alpha, \
                                     const T* beta, T* a, const int64_t* lda);                             \
  OZR_API R ozr_lapack_##p##lange(const char* norm, const int64_t* m, const int64_t* n, const T* a,        \
                                  const int64_t* lda, R* work);                                            \
  OZR_API R ozr_lapack_##p##lansy(const char* norm, const char* uplo, const int64_t* n, const T* a,        \
                                  const int64_t* lda, R* work);
OZR_DECLARE_WHOLE_MATRICES(s, float, float)
OZR_DECLARE_WHOLE_MATRICES(d, double, double)
OZR_DECLARE_WHOLE_MATRICES(c, ozr_complex8, float)
OZR_DECLARE_WHOLE_MATRICES(z, ozr_complex16, double)
#undef OZR_DECLARE_WHOLE_MATRICES
OZR_API float ozr_lapack_clanhe(const char* norm, const char* uplo, const int64_t* n, const ozr_complex8* a,
                                const int64_t* lda, float* work);
OZR_API double ozr_lapack_zlanhe(const char* norm, const char* uplo, const int64_t* n, const ozr_complex16* a,
                                 const int64_t* lda, double* work);

/* Copies of the rows by cols block at row i and column j, counted from 1, of a triangular matrix of order n:
   from an array into packed storage, and back. The array holds the block or, by trans, its transpose. */
#define OZR_DECLARE_PACKED_COPIES(p, T)                                                                     \
  OZR_API void ozr_lapack_##p##tppack(const char* uplo, const char* trans, const int64_t* n, T* ap,         \
                                      const int64_t* i, const int64_t* j, const int64_t* rows,              \
                                      const int64_t* cols, const T* a, const int64_t* lda, int64_t* info);  \
  OZR_API void ozr_lapack_##p##tpunpack(const char* uplo, const char* trans, const int64_t* n, const T* ap, \
                                        const int64_t* i, const int64_t* j, const int64_t* rows,            \
                                        const int64_t* cols, T* a, const int64_t* lda, int64_t* info);
OZR_FOR_ALL_TYPES(OZR_DECLARE_PACKED_COPIES)
#undef OZR_DECLARE_PACKED_COPIES

/* Band, tridiagonal and packed factors, and the solves with them.

   gbtrf: A = P L U for a band with kl diagonals below and ku above the main one. pptrf: Cholesky factor in
   packed storage. dttrsb: op(L U) X = B, with dl the multipliers of L, d and du the diagonals of U. */
#define OZR_DECLARE_BANDS(p, T)                                                                              \
  OZR_API void ozr_lapack_##p##gbtrf(const int64_t* m, const int64_t* n, const int64_t* kl,                  \
                                     const int64_t* ku, T* ab, const int64_t* ldab, int64_t* ipiv,           \
                                     int64_t* info);                                                         \
  OZR_API void ozr_lapack_##p##gbtrs(                                                                        \
      const char* trans, const int64_t* n, const int64_t* kl, const int64_t* ku, const int64_t* nrhs,        \
      const T* ab, const int64_t* ldab, const int64_t* ipiv, T* b, const int64_t* ldb, int64_t* info);       \
  OZR_API void ozr_lapack_##p##gttrs(const char* trans, const int64_t* n, const int64_t* nrhs, const T* dl,  \
                                     const T* d, const T* du, const T* du2, const int64_t* ipiv, T* b,       \
                                     const int64_t* ldb, int64_t* info);                                     \
  OZR_API void ozr_lapack_##p##dttrsb(const char* trans, const int64_t* n, const int64_t* nrhs, const T* dl, \
                                      const T* d, const T* du, T* b, const int64_t* ldb, int64_t* info);     \
  OZR_API void ozr_lapack_##p##pbtrs(const char* uplo, const int64_t* n, const int64_t* kd,                  \
                                     const int64_t* nrhs, const T* ab, const int64_t* ldab, T* b,            \
                                     const int64_t* ldb, int64_t* info);                                     \
  OZR_API void ozr_lapack_##p##pptrf(const char* uplo, const int64_t* n, T* ap, int64_t* info);              \
  OZR_API void ozr_lapack_##p##pptrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const T* ap,   \
                                     T* b, const int64_t* ldb, int64_t* info);                               \
  OZR_API void ozr_lapack_##p##tbtrs(const char* uplo, const char* trans, const char* diag,                  \
                                     const int64_t* n, const int64_t* kd, const int64_t* nrhs, const T* ab,  \
                                     const int64_t* ldab, T* b, const int64_t* ldb, int64_t* info);          \
  OZR_API void ozr_lapack_##p##tptrs(const char* uplo, const char* trans, const char* diag,                  \
                                     const int64_t* n, const int64_t* nrhs, const T* ap, T* b,               \
                                     const int64_t* ldb, int64_t* info);
OZR_FOR_ALL_TYPES(OZR_DECLARE_BANDS)
#undef OZR_DECLARE_BANDS
#define OZR_DECLARE_PTTRS(p, T)                                                                           \
  OZR_API void ozr_lapack_##p##pttrs(const int64_t* n, const int64_t* nrhs, const T* d, const T* e, T* b, \
                                     const int64_t* ldb, int64_t* info);
OZR_FOR_REAL_TYPES(OZR_DECLARE_PTTRS)
#undef OZR_DECLARE_PTTRS
#define OZR_DECLARE_PTTRS(p, T, R)                                                                        \
  OZR_API void ozr_lapack_##p##pttrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const R* d, \
                                     const T* e, T* b, const int64_t* ldb, int64_t* info);
OZR_DECLARE_PTTRS(c, ozr_complex8, float)
OZR_DECLARE_PTTRS(z, ozr_complex16, double)
#undef OZR_DECLARE_PTTRS

/* Indefinite matrices with interchanges on both sides: the solves with their factors, in ordinary and packed
   storage, and a step of up to nb columns of their factorisation, of which it does kb. */
#define OZR_DECLARE_INDEFINITE(p, kind, T)                                                             \
  OZR_API void ozr_lapack_##p##kind##trs(const char* uplo, const int64_t* n, const int64_t* nrhs,      \
                                         const T* a, const int64_t* lda, const int64_t* ipiv, T* b,    \
                                         const int64_t* ldb, int64_t* info);                           \
  OZR_API void ozr_lapack_##p##la##kind##f(const char* uplo, const int64_t* n, const int64_t* nb,      \
                                           int64_t* kb, T* a, const int64_t* lda, int64_t* ipiv, T* w, \
                                           const int64_t* ldw, int64_t* info);
#define OZR_DECLARE_PACKED_INDEFINITE(name, T)                                                         \
  OZR_API void ozr_lapack_##name(const char* uplo, const int64_t* n, const int64_t* nrhs, const T* ap, \
                                 const int64_t* ipiv, T* b, const int64_t* ldb, int64_t* info);
/* The same step in packed storage: what lies between the first letter and info is the core's. */
#define OZR_DECLARE_PACKED_STEP(name)                                                                 \
  OZR_API void ozr_lapack_##name(const char* option, void*, void*, void*, void*, void*, void*, void*, \
                                 int64_t* info);
#define OZR_DECLARE_SYMMETRIC(p, T) \
  OZR_DECLARE_INDEFINITE(p, sy, T)  \
  OZR_DECLARE_PACKED_INDEFINITE(p##sptrs, T) OZR_DECLARE_PACKED_STEP(p##laspf)
#define OZR_DECLARE_HERMITIAN(p, T) \
  OZR_DECLARE_INDEFINITE(p, he, T)  \
  OZR_DECLARE_PACKED_INDEFINITE(p##hptrs, T) OZR_DECLARE_PACKED_STEP(p##lahpf)
OZR_FOR_ALL_TYPES(OZR_DECLARE_SYMMETRIC)
OZR_FOR_COMPLEX_TYPES(OZR_DECLARE_HERMITIAN)
#undef OZR_DECLARE_SYMMETRIC
#undef OZR_DECLARE_HERMITIAN
#undef OZR_DECLARE_INDEFINITE
#undef OZR_DECLARE_PACKED_INDEFINITE
#undef OZR_DECLARE_PACKED_STEP

/* LU without interchanges. getrfnpi does the first k steps, and the rest of the matrix takes their updates.
   The compact forms factor and invert many matrices at a time, also into Q R; layout, uplo and format are the
   codes of the compact products, and nm is the number of matrices. tau is packed too, as matrices with one
   column of min(m, n) elements. `work` has one element; with lwork -1 nothing else is done than to say so
   there. All matrices share one info: the first step, counted from 1, at which any of them had a pivot that
   can't be used. Those without one are factored all the same. */
#define OZR_DECLARE_WITHOUT_PIVOTS(p, T)                                                                    \
  OZR_API void ozr_lapack_##p##getrfnpi(const int64_t* m, const int64_t* n, const int64_t* k, T* a,         \
                                        const int64_t* lda, int64_t* info);                                 \
  OZR_API void ozr_lapack_##p##getrfnp_compact(int32_t layout, int64_t m, int64_t n, T* a, int64_t lda,     \
                                               int64_t* info, int32_t format, int64_t nm);                  \
  OZR_API void ozr_lapack_##p##geqrf_compact(int32_t layout, int64_t m, int64_t n, T* a, int64_t lda,       \
                                             T* tau, T* work, int64_t lwork, int64_t* info, int32_t format, \
                                             int64_t nm);                                                   \
  OZR_API void ozr_lapack_##p##getrinp_compact(int32_t layout, int64_t n, T* a, int64_t lda, T* work,       \
                                               int64_t lwork, int64_t* info, int32_t format, int64_t nm);   \
  OZR_API void ozr_lapack_##p##potrf_compact(int32_t layout, int32_t uplo, int64_t n, T* a, int64_t lda,    \
                                             int64_t* info, int32_t format, int64_t nm);
OZR_FOR_ALL_TYPES(OZR_DECLARE_WITHOUT_PIVOTS)
#undef OZR_DECLARE_WITHOUT_PIVOTS

/* Advice on the blocks of a routine, which is named in capitals, for up to four sizes, where -1 stands for none.
   Query 1: the best size of a block; 2: the least that is worth it; 3: the size up to which to do without. */
OZR_API int64_t ozr_lapack_ilaenv(const int64_t* query, const char* routine, const char* options,
                                  const int64_t* n1, const int64_t* n2, const int64_t* n3, const int64_t* n4);

OZR_END_DECLARATIONS

#endif
