/* Every routine of LAPACK, with its arguments in Fortran. Made by routines.awk from lapack.routines.
 *
 * P is the letter of the element type T: s, d, c or z; R is the real type of the same precision. With lp64_ before
 * that letter the integers I have 32 bits, else 64. A complex result is stored where the first argument points.
 * There is no lp64_ form where a routine takes a function, an array of integers whose length the others of its
 * arguments don't tell, or one but no info: gees, gelsd, gesvx, syevr, trevc and lacn2 are of this kind.
 * ozr/lapack.h describes the routines that this library adds threads to. */
/* clang-format off */
#ifndef OZR_LAPACK_CORE_H
#define OZR_LAPACK_CORE_H

#include "types.h"

/* Declares the C prototypes of LAPACK by stamping one pattern per routine over a list of element
   types. A block defines OZR_ROUTINE(P, T, R, I) as a single prototype, passes that macro's name
   to one of the list macros, and undefines it so that the next block can give it another body. The
   lists decide which names exist: OZR_REAL and OZR_COMPLEX give four each, OZR_ALL gives their
   eight, and the WIDE lists leave out the lp64_ names. Routines whose name or arguments mix two
   precisions don't fit the pattern and are written out as a pair. At the end the lists are
   undefined too. */
OZR_BEGIN_DECLARATIONS

#define OZR_WIDE_REAL(X) X(s, float, float, int64_t) X(d, double, double, int64_t)
#define OZR_WIDE_COMPLEX(X) X(c, ozr_complex8, float, int64_t) X(z, ozr_complex16, double, int64_t)
#define OZR_REAL(X) OZR_WIDE_REAL(X) X(lp64_s, float, float, int32_t) X(lp64_d, double, double, int32_t)
#define OZR_COMPLEX(X) \
  OZR_WIDE_COMPLEX(X) X(lp64_c, ozr_complex8, float, int32_t) X(lp64_z, ozr_complex16, double, int32_t)
#define OZR_WIDE_ALL(X) OZR_WIDE_REAL(X) OZR_WIDE_COMPLEX(X)
#define OZR_ALL(X) OZR_REAL(X) OZR_COMPLEX(X)

#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##bbcsd(const char* jobu1, const char* jobu2, const char* jobv1t, const char* jobv2t, \
    const char* trans, const I* m, const I* p, const I* q, R* theta, R* phi, T* u1, const I* ldu1, T* u2, \
    const I* ldu2, T* v1t, const I* ldv1t, T* v2t, const I* ldv2t, R* b11d, R* b11e, R* b12d, R* b12e, R* b21d, \
    R* b21e, R* b22d, R* b22e, R* rwork, const I* lrwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##bdsdc(const char* uplo, const char* compq, const I* n, T* d, T* e, T* u, \
    const I* ldu, T* vt, const I* ldvt, T* q, I* iq, T* work, I* iwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##bdsqr(const char* uplo, const I* n, const I* ncvt, const I* nru, const I* ncc, R* d, \
    R* e, T* vt, const I* ldvt, T* u, const I* ldu, T* c, const I* ldc, R* rwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##bdsvdx(const char* uplo, const char* jobz, const char* range, const I* n, \
    const T* d, const T* e, const T* vl, const T* vu, const I* il, const I* iu, I* ns, T* s, T* z, const I* ldz, \
    T* work, I* iwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
OZR_API void ozr_lapack_zcgesv(const int64_t* n, const int64_t* nrhs, ozr_complex16* a, const int64_t* lda,
    int64_t* ipiv, const ozr_complex16* b, const int64_t* ldb, ozr_complex16* x, const int64_t* ldx,
    ozr_complex16* work, ozr_complex8* swork, double* rwork, int64_t* iter, int64_t* info);
/* The 32-bit form of the mixed precision LU solver. It factors a single precision copy of the
   matrix and refines the answer in double, going back to a double factorization if that doesn't
   converge, which is why a isn't const. swork holds n * (n + nrhs) elements, a product to compute
   in a wider type than the arguments: n = 50000 with nrhs = 1 gives 2500050000, more than an
   int32_t can hold. A negative iter tells that the fallback was taken, and then a holds the double
   factors. */
OZR_API void ozr_lapack_lp64_zcgesv(const int32_t* n, const int32_t* nrhs, ozr_complex16* a, const int32_t* lda,
    int32_t* ipiv, const ozr_complex16* b, const int32_t* ldb, ozr_complex16* x, const int32_t* ldx,
    ozr_complex16* work, ozr_complex8* swork, double* rwork, int32_t* iter, int32_t* info);
/* The mixed precision solver for a Hermitian positive definite matrix. It takes uplo in place of
   ipiv, since a Cholesky factorization needs no pivots and works on one triangle; the other
   triangle isn't referenced. The order is to factor in ozr_complex8, refine in ozr_complex16, and
   factor again in ozr_complex16 if refinement fails. b is const and the answer goes to x, because
   refinement needs the right-hand side again to compute residuals. A positive info gives the order
   of the leading minor that isn't positive definite, and then there is no solution in x. */
OZR_API void ozr_lapack_zcposv(const char* uplo, const int64_t* n, const int64_t* nrhs, ozr_complex16* a,
    const int64_t* lda, const ozr_complex16* b, const int64_t* ldb, ozr_complex16* x, const int64_t* ldx,
    ozr_complex16* work, ozr_complex8* swork, double* rwork, int64_t* iter, int64_t* info);
/* Differs from the form above in the width of the integers alone; the two work arrays and rwork
   keep their types. The sizes are n * nrhs for work, n * (n + nrhs) for swork and n for rwork, so
   n = 1000 with nrhs = 2 needs 2000, 1002000 and 1000 elements. iter and info are separate
   results: info = 0 says that x is valid, while iter tells which path led there, with a negative
   value for the double precision one. */
OZR_API void ozr_lapack_lp64_zcposv(const char* uplo, const int32_t* n, const int32_t* nrhs, ozr_complex16* a,
    const int32_t* lda, const ozr_complex16* b, const int32_t* ldb, ozr_complex16* x, const int32_t* ldx,
    ozr_complex16* work, ozr_complex8* swork, double* rwork, int32_t* iter, int32_t* info);
/* Sums the true absolute values of a complex vector, the square root of re * re + im * im for an
   element. The BLAS routine scasum adds |re| + |im| instead, so the two can't be exchanged: for
   the single element 3 + 4i this one gives 5 and scasum gives 7. The norm estimators lacn2 and
   lacon need the true value. The result is real and so is returned by value, and the prefix sc,
   for a real result from complex input, keeps the routine out of the type lists. */
OZR_API float ozr_lapack_scsum1(const int64_t* n, const ozr_complex8* cx, const int64_t* incx);
/* n counts the elements that are summed, not the length of the array. With n = 3 and incx = 2 the
   elements at offsets 0, 2 and 4 are read, so the array must hold at least 1 + (n - 1) * incx = 5
   of them. With n = 0 the sum is empty and the result is 0. */
OZR_API float ozr_lapack_lp64_scsum1(const int32_t* n, const ozr_complex8* cx, const int32_t* incx);
/* Bounds how well eigenvectors or singular vectors are determined, from the gaps between
   neighbouring values in d. The values must already be sorted, rising or falling, as the gap is
   taken to the next entries alone: for eigenvalues 1, 4, 6 sep becomes 3, 2, 2. A tiny gap is
   raised to a small threshold, so that a caller can divide an error bound by sep. For eigenvectors
   job is E and sep has m entries; for left or right singular vectors it is L or R and sep has
   min(m, n). The token P is pasted into the name, so lp64_s makes ozr_lapack_lp64_sdisna. */
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##disna(const char* job, const I* m, const I* n, const T* d, T* sep, I* info);
/* Makes four prototypes, sdisna and ddisna with int64_t and the same two after lp64_ with int32_t.
   The values in d are real even when the matrix was complex, so there is no c or z form, and
   complex callers use the real routine of their precision. OZR_ROUTINE is passed by name and
   expanded while the list is rescanned, so it must be defined at this point and undefined only
   afterwards. The prototype ends in its own semicolon, hence none here. */
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
OZR_API void ozr_lapack_zdrscl(const int64_t* n, const double* sa, ozr_complex16* sx, const int64_t* incx);
/* Divides a complex vector by a real number without forming a reciprocal that might not be
   representable. If 1 / sa would overflow or underflow, the scaling is done in several smaller
   steps. With sa = 1e-310 the reciprocal is past the largest double, about 1.8e308, yet an element
   of 1e-5 still has the finite quotient 1e305. sa must not be zero. The scalar is double while the
   vector is ozr_complex16, so the name carries both letters; the real vectors have rscl and the
   single precision complex ones csrscl. */
OZR_API void ozr_lapack_lp64_zdrscl(const int32_t* n, const double* sa, ozr_complex16* sx, const int32_t* incx);
/* Reduces a general band matrix to real bidiagonal form, which is why d and e have type R though
   the matrix has type T. Column j of ab holds column j of the matrix, with element (i, j) counted
   from one in row ku + 1 + i - j; with kl = 1 and ku = 2, element (3, 4) lies in row 2 and ldab
   must be at least kl + ku + 1 = 4. The contents of ab are overwritten. vect chooses whether q, pt
   or both are formed, and c is updated along the way if ncc isn't zero. */
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gbbrd(const char* vect, const I* m, const I* n, const I* ncc, const I* kl, \
    const I* ku, T* ab, const I* ldab, R* d, R* e, T* q, const I* ldq, T* pt, const I* ldpt, T* c, const I* ldc, \
    T* work, R* rwork, I* info);
/* Covers c and z alone, because the real routine has no rwork and follows as a block of its own
   under the same macro name. The two lists have no letter in common, so no function is declared
   twice. With OZR_ALL here, sgbbrd would get a prototype with rwork now and one without it in the
   next block, and the compiler would reject the conflict. The same split is used below wherever
   the real and complex argument lists differ. */
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gbbrd(const char* vect, const I* m, const I* n, const I* ncc, const I* kl, \
    const I* ku, T* ab, const I* ldab, T* d, T* e, T* q, const I* ldq, T* pt, const I* ldpt, T* c, const I* ldc, \
    T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gbcon(const char* norm, const I* n, const I* kl, const I* ku, const T* ab, \
    const I* ldab, const I* ipiv, const R* anorm, R* rcond, T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gbcon(const char* norm, const I* n, const I* kl, const I* ku, const T* ab, \
    const I* ldab, const I* ipiv, const T* anorm, T* rcond, T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gbequ(const I* m, const I* n, const I* kl, const I* ku, const T* ab, const I* ldab, \
    R* r, R* c, R* rowcnd, R* colcnd, R* amax, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gbequb(const I* m, const I* n, const I* kl, const I* ku, const T* ab, const I* ldab, \
    R* r, R* c, R* rowcnd, R* colcnd, R* amax, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gbrfs(const char* trans, const I* n, const I* kl, const I* ku, const I* nrhs, \
    const T* ab, const I* ldab, const T* afb, const I* ldafb, const I* ipiv, const T* b, const I* ldb, T* x, \
    const I* ldx, R* ferr, R* berr, T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gbrfs(const char* trans, const I* n, const I* kl, const I* ku, const I* nrhs, \
    const T* ab, const I* ldab, const T* afb, const I* ldafb, const I* ipiv, const T* b, const I* ldb, T* x, \
    const I* ldx, T* ferr, T* berr, T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gbsv(const I* n, const I* kl, const I* ku, const I* nrhs, T* ab, const I* ldab, \
    I* ipiv, T* b, const I* ldb, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gbsvx(const char* fact, const char* trans, const I* n, const I* kl, const I* ku, \
    const I* nrhs, T* ab, const I* ldab, T* afb, const I* ldafb, I* ipiv, char* equed, R* r, R* c, T* b, \
    const I* ldb, T* x, const I* ldx, R* rcond, R* ferr, R* berr, T* work, R* rwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gbsvx(const char* fact, const char* trans, const I* n, const I* kl, const I* ku, \
    const I* nrhs, T* ab, const I* ldab, T* afb, const I* ldafb, I* ipiv, char* equed, T* r, T* c, T* b, \
    const I* ldb, T* x, const I* ldx, T* rcond, T* ferr, T* berr, T* work, I* iwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gbtf2(const I* m, const I* n, const I* kl, const I* ku, T* ab, const I* ldab, \
    I* ipiv, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gbtrf(const I* m, const I* n, const I* kl, const I* ku, T* ab, const I* ldab, \
    I* ipiv, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gbtrs(const char* trans, const I* n, const I* kl, const I* ku, const I* nrhs, \
    const T* ab, const I* ldab, const I* ipiv, T* b, const I* ldb, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gebak(const char* job, const char* side, const I* n, const I* ilo, const I* ihi, \
    const R* scale, const I* m, T* v, const I* ldv, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gebal(const char* job, const I* n, T* a, const I* lda, I* ilo, I* ihi, R* scale, \
    I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gebd2(const I* m, const I* n, T* a, const I* lda, R* d, R* e, T* tauq, T* taup, \
    T* work, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gebrd(const I* m, const I* n, T* a, const I* lda, R* d, R* e, T* tauq, T* taup, \
    T* work, const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gecon(const char* norm, const I* n, const T* a, const I* lda, const R* anorm, \
    R* rcond, T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gecon(const char* norm, const I* n, const T* a, const I* lda, const T* anorm, \
    T* rcond, T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##geequ(const I* m, const I* n, const T* a, const I* lda, R* r, R* c, R* rowcnd, \
    R* colcnd, R* amax, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##geequb(const I* m, const I* n, const T* a, const I* lda, R* r, R* c, R* rowcnd, \
    R* colcnd, R* amax, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gees(const char* jobvs, const char* sort, I (*select)(const T*), const I* n, T* a, \
    const I* lda, I* sdim, T* w, T* vs, const I* ldvs, T* work, const I* lwork, R* rwork, I* bwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gees(const char* jobvs, const char* sort, I (*select)(const T*, const T*), \
    const I* n, T* a, const I* lda, I* sdim, T* wr, T* wi, T* vs, const I* ldvs, T* work, const I* lwork, I* bwork, \
    I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##geesx(const char* jobvs, const char* sort, I (*select)(const T*), const char* sense, \
    const I* n, T* a, const I* lda, I* sdim, T* w, T* vs, const I* ldvs, R* rconde, R* rcondv, T* work, \
    const I* lwork, R* rwork, I* bwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##geesx(const char* jobvs, const char* sort, I (*select)(const T*, const T*), \
    const char* sense, const I* n, T* a, const I* lda, I* sdim, T* wr, T* wi, T* vs, const I* ldvs, T* rconde, \
    T* rcondv, T* work, const I* lwork, I* iwork, const I* liwork, I* bwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##geev(const char* jobvl, const char* jobvr, const I* n, T* a, const I* lda, T* w, \
    T* vl, const I* ldvl, T* vr, const I* ldvr, T* work, const I* lwork, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##geev(const char* jobvl, const char* jobvr, const I* n, T* a, const I* lda, T* wr, \
    T* wi, T* vl, const I* ldvl, T* vr, const I* ldvr, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##geevx(const char* balanc, const char* jobvl, const char* jobvr, const char* sense, \
    const I* n, T* a, const I* lda, T* w, T* vl, const I* ldvl, T* vr, const I* ldvr, I* ilo, I* ihi, R* scale, \
    R* abnrm, R* rconde, R* rcondv, T* work, const I* lwork, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##geevx(const char* balanc, const char* jobvl, const char* jobvr, const char* sense, \
    const I* n, T* a, const I* lda, T* wr, T* wi, T* vl, const I* ldvl, T* vr, const I* ldvr, I* ilo, I* ihi, \
    T* scale, T* abnrm, T* rconde, T* rcondv, T* work, const I* lwork, I* iwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gegs(const char* jobvsl, const char* jobvsr, const I* n, T* a, const I* lda, T* b, \
    const I* ldb, T* alpha, T* beta, T* vsl, const I* ldvsl, T* vsr, const I* ldvsr, T* work, const I* lwork, \
    R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gegs(const char* jobvsl, const char* jobvsr, const I* n, T* a, const I* lda, T* b, \
    const I* ldb, T* alphar, T* alphai, T* beta, T* vsl, const I* ldvsl, T* vsr, const I* ldvsr, T* work, \
    const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gegv(const char* jobvl, const char* jobvr, const I* n, T* a, const I* lda, T* b, \
    const I* ldb, T* alpha, T* beta, T* vl, const I* ldvl, T* vr, const I* ldvr, T* work, const I* lwork, R* rwork, \
    I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gegv(const char* jobvl, const char* jobvr, const I* n, T* a, const I* lda, T* b, \
    const I* ldb, T* alphar, T* alphai, T* beta, T* vl, const I* ldvl, T* vr, const I* ldvr, T* work, \
    const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gehd2(const I* n, const I* ilo, const I* ihi, T* a, const I* lda, T* tau, T* work, \
    I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gehrd(const I* n, const I* ilo, const I* ihi, T* a, const I* lda, T* tau, T* work, \
    const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gejsv(const char* joba, const char* jobu, const char* jobv, const char* jobr, \
    const char* jobt, const char* jobp, const I* m, const I* n, T* a, const I* lda, R* sva, T* u, const I* ldu, \
    T* v, const I* ldv, T* cwork, const I* lwork, R* rwork, const I* lrwork, I* iwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gejsv(const char* joba, const char* jobu, const char* jobv, const char* jobr, \
    const char* jobt, const char* jobp, const I* m, const I* n, T* a, const I* lda, T* sva, T* u, const I* ldu, \
    T* v, const I* ldv, T* work, const I* lwork, I* iwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gelq(const I* m, const I* n, T* a, const I* lda, T* t, const I* tsize, T* work, \
    const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gelq2(const I* m, const I* n, T* a, const I* lda, T* tau, T* work, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gelqf(const I* m, const I* n, T* a, const I* lda, T* tau, T* work, const I* lwork, \
    I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gelqt(const I* m, const I* n, const I* mb, T* a, const I* lda, T* t, const I* ldt, \
    T* work, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gelqt3(const I* m, const I* n, T* a, const I* lda, T* t, const I* ldt, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gels(const char* trans, const I* m, const I* n, const I* nrhs, T* a, const I* lda, \
    T* b, const I* ldb, T* work, const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gelsd(const I* m, const I* n, const I* nrhs, T* a, const I* lda, T* b, const I* ldb, \
    R* s, const R* rcond, I* rank, T* work, const I* lwork, R* rwork, I* iwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gelsd(const I* m, const I* n, const I* nrhs, T* a, const I* lda, T* b, const I* ldb, \
    T* s, const T* rcond, I* rank, T* work, const I* lwork, I* iwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gelss(const I* m, const I* n, const I* nrhs, T* a, const I* lda, T* b, const I* ldb, \
    R* s, const R* rcond, I* rank, T* work, const I* lwork, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gelss(const I* m, const I* n, const I* nrhs, T* a, const I* lda, T* b, const I* ldb, \
    T* s, const T* rcond, I* rank, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gelst(const char* trans, const I* m, const I* n, const I* nrhs, T* a, const I* lda, \
    T* b, const I* ldb, T* work, const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gelsx(const I* m, const I* n, const I* nrhs, T* a, const I* lda, T* b, const I* ldb, \
    I* jpvt, const R* rcond, I* rank, T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gelsx(const I* m, const I* n, const I* nrhs, T* a, const I* lda, T* b, const I* ldb, \
    I* jpvt, const T* rcond, I* rank, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gelsy(const I* m, const I* n, const I* nrhs, T* a, const I* lda, T* b, const I* ldb, \
    I* jpvt, const R* rcond, I* rank, T* work, const I* lwork, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gelsy(const I* m, const I* n, const I* nrhs, T* a, const I* lda, T* b, const I* ldb, \
    I* jpvt, const T* rcond, I* rank, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gemlq(const char* side, const char* trans, const I* m, const I* n, const I* k, \
    const T* a, const I* lda, const T* t, const I* tsize, T* c, const I* ldc, T* work, const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gemlqt(const char* side, const char* trans, const I* m, const I* n, const I* k, \
    const I* mb, const T* v, const I* ldv, const T* t, const I* ldt, T* c, const I* ldc, T* work, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gemqr(const char* side, const char* trans, const I* m, const I* n, const I* k, \
    const T* a, const I* lda, const T* t, const I* tsize, T* c, const I* ldc, T* work, const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gemqrt(const char* side, const char* trans, const I* m, const I* n, const I* k, \
    const I* nb, const T* v, const I* ldv, const T* t, const I* ldt, T* c, const I* ldc, T* work, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##geql2(const I* m, const I* n, T* a, const I* lda, T* tau, T* work, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##geqlf(const I* m, const I* n, T* a, const I* lda, T* tau, T* work, const I* lwork, \
    I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##geqp3(const I* m, const I* n, T* a, const I* lda, I* jpvt, T* tau, T* work, \
    const I* lwork, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##geqp3(const I* m, const I* n, T* a, const I* lda, I* jpvt, T* tau, T* work, \
    const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##geqpf(const I* m, const I* n, T* a, const I* lda, I* jpvt, T* tau, T* work, \
    R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##geqpf(const I* m, const I* n, T* a, const I* lda, I* jpvt, T* tau, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##geqr(const I* m, const I* n, T* a, const I* lda, T* t, const I* tsize, T* work, \
    const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##geqr2(const I* m, const I* n, T* a, const I* lda, T* tau, T* work, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##geqr2p(const I* m, const I* n, T* a, const I* lda, T* tau, T* work, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##geqrf(const I* m, const I* n, T* a, const I* lda, T* tau, T* work, const I* lwork, \
    I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##geqrfp(const I* m, const I* n, T* a, const I* lda, T* tau, T* work, const I* lwork, \
    I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##geqrt(const I* m, const I* n, const I* nb, T* a, const I* lda, T* t, const I* ldt, \
    T* work, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##geqrt2(const I* m, const I* n, T* a, const I* lda, T* t, const I* ldt, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##geqrt3(const I* m, const I* n, T* a, const I* lda, T* t, const I* ldt, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gerfs(const char* trans, const I* n, const I* nrhs, const T* a, const I* lda, \
    const T* af, const I* ldaf, const I* ipiv, const T* b, const I* ldb, T* x, const I* ldx, R* ferr, R* berr, \
    T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gerfs(const char* trans, const I* n, const I* nrhs, const T* a, const I* lda, \
    const T* af, const I* ldaf, const I* ipiv, const T* b, const I* ldb, T* x, const I* ldx, T* ferr, T* berr, \
    T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gerq2(const I* m, const I* n, T* a, const I* lda, T* tau, T* work, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gerqf(const I* m, const I* n, T* a, const I* lda, T* tau, T* work, const I* lwork, \
    I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gesc2(const I* n, const T* a, const I* lda, T* rhs, const I* ipiv, const I* jpiv, \
    R* scale);
OZR_WIDE_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gesdd(const char* jobz, const I* m, const I* n, T* a, const I* lda, R* s, T* u, \
    const I* ldu, T* vt, const I* ldvt, T* work, const I* lwork, R* rwork, I* iwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gesdd(const char* jobz, const I* m, const I* n, T* a, const I* lda, T* s, T* u, \
    const I* ldu, T* vt, const I* ldvt, T* work, const I* lwork, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gesv(const I* n, const I* nrhs, T* a, const I* lda, I* ipiv, T* b, const I* ldb, \
    I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gesvd(const char* jobu, const char* jobvt, const I* m, const I* n, T* a, \
    const I* lda, R* s, T* u, const I* ldu, T* vt, const I* ldvt, T* work, const I* lwork, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gesvd(const char* jobu, const char* jobvt, const I* m, const I* n, T* a, \
    const I* lda, T* s, T* u, const I* ldu, T* vt, const I* ldvt, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gesvdq(const char* joba, const char* jobp, const char* jobr, const char* jobu, \
    const char* jobv, const I* m, const I* n, T* a, const I* lda, R* s, T* u, const I* ldu, T* v, const I* ldv, \
    I* numrank, I* iwork, const I* liwork, T* cwork, I* lcwork, R* rwork, const I* lrwork, I* info);
OZR_WIDE_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gesvdx(const char* jobu, const char* jobvt, const char* range, const I* m, \
    const I* n, T* a, const I* lda, const R* vl, const R* vu, const I* il, const I* iu, I* ns, R* s, T* u, \
    const I* ldu, T* vt, const I* ldvt, T* work, const I* lwork, R* rwork, I* iwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gesvdx(const char* jobu, const char* jobvt, const char* range, const I* m, \
    const I* n, T* a, const I* lda, const T* vl, const T* vu, const I* il, const I* iu, I* ns, T* s, T* u, \
    const I* ldu, T* vt, const I* ldvt, T* work, const I* lwork, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gesvj(const char* joba, const char* jobu, const char* jobv, const I* m, const I* n, \
    T* a, const I* lda, R* sva, const I* mv, T* v, const I* ldv, T* cwork, const I* lwork, R* rwork, \
    const I* lrwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gesvj(const char* joba, const char* jobu, const char* jobv, const I* m, const I* n, \
    T* a, const I* lda, T* sva, const I* mv, T* v, const I* ldv, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gesvx(const char* fact, const char* trans, const I* n, const I* nrhs, T* a, \
    const I* lda, T* af, const I* ldaf, I* ipiv, char* equed, R* r, R* c, T* b, const I* ldb, T* x, const I* ldx, \
    R* rcond, R* ferr, R* berr, T* work, R* rwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gesvx(const char* fact, const char* trans, const I* n, const I* nrhs, T* a, \
    const I* lda, T* af, const I* ldaf, I* ipiv, char* equed, T* r, T* c, T* b, const I* ldb, T* x, const I* ldx, \
    T* rcond, T* ferr, T* berr, T* work, I* iwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##getc2(const I* n, T* a, const I* lda, I* ipiv, I* jpiv, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##getf2(const I* m, const I* n, T* a, const I* lda, I* ipiv, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##getrf(const I* m, const I* n, T* a, const I* lda, I* ipiv, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##getrf2(const I* m, const I* n, T* a, const I* lda, I* ipiv, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##getri(const I* n, T* a, const I* lda, const I* ipiv, T* work, const I* lwork, \
    I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##getrs(const char* trans, const I* n, const I* nrhs, const T* a, const I* lda, \
    const I* ipiv, T* b, const I* ldb, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##getsls(const char* trans, const I* m, const I* n, const I* nrhs, T* a, const I* lda, \
    T* b, const I* ldb, T* work, const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##getsqrhrt(const I* m, const I* n, const I* mb1, const I* nb1, const I* nb2, T* a, \
    const I* lda, T* t, const I* ldt, T* work, const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ggbak(const char* job, const char* side, const I* n, const I* ilo, const I* ihi, \
    const R* lscale, const R* rscale, const I* m, T* v, const I* ldv, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ggbal(const char* job, const I* n, T* a, const I* lda, T* b, const I* ldb, I* ilo, \
    I* ihi, R* lscale, R* rscale, R* work, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gges(const char* jobvsl, const char* jobvsr, const char* sort, \
    I (*selctg)(const T*, const T*), const I* n, T* a, const I* lda, T* b, const I* ldb, I* sdim, T* alpha, \
    T* beta, T* vsl, const I* ldvsl, T* vsr, const I* ldvsr, T* work, const I* lwork, R* rwork, I* bwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gges(const char* jobvsl, const char* jobvsr, const char* sort, \
    I (*selctg)(const T*, const T*, const T*), const I* n, T* a, const I* lda, T* b, const I* ldb, I* sdim, \
    T* alphar, T* alphai, T* beta, T* vsl, const I* ldvsl, T* vsr, const I* ldvsr, T* work, const I* lwork, \
    I* bwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gges3(const char* jobvsl, const char* jobvsr, const char* sort, \
    I (*selctg)(const T*, const T*), const I* n, T* a, const I* lda, T* b, const I* ldb, I* sdim, T* alpha, \
    T* beta, T* vsl, const I* ldvsl, T* vsr, const I* ldvsr, T* work, const I* lwork, R* rwork, I* bwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gges3(const char* jobvsl, const char* jobvsr, const char* sort, \
    I (*selctg)(const T*, const T*, const T*), const I* n, T* a, const I* lda, T* b, const I* ldb, I* sdim, \
    T* alphar, T* alphai, T* beta, T* vsl, const I* ldvsl, T* vsr, const I* ldvsr, T* work, const I* lwork, \
    I* bwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ggesx(const char* jobvsl, const char* jobvsr, const char* sort, \
    I (*selctg)(const T*, const T*), const char* sense, const I* n, T* a, const I* lda, T* b, const I* ldb, \
    I* sdim, T* alpha, T* beta, T* vsl, const I* ldvsl, T* vsr, const I* ldvsr, R* rconde, R* rcondv, T* work, \
    const I* lwork, R* rwork, I* iwork, const I* liwork, I* bwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ggesx(const char* jobvsl, const char* jobvsr, const char* sort, \
    I (*selctg)(const T*, const T*, const T*), const char* sense, const I* n, T* a, const I* lda, T* b, \
    const I* ldb, I* sdim, T* alphar, T* alphai, T* beta, T* vsl, const I* ldvsl, T* vsr, const I* ldvsr, \
    T* rconde, T* rcondv, T* work, const I* lwork, I* iwork, const I* liwork, I* bwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ggev(const char* jobvl, const char* jobvr, const I* n, T* a, const I* lda, T* b, \
    const I* ldb, T* alpha, T* beta, T* vl, const I* ldvl, T* vr, const I* ldvr, T* work, const I* lwork, R* rwork, \
    I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ggev(const char* jobvl, const char* jobvr, const I* n, T* a, const I* lda, T* b, \
    const I* ldb, T* alphar, T* alphai, T* beta, T* vl, const I* ldvl, T* vr, const I* ldvr, T* work, \
    const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ggev3(const char* jobvl, const char* jobvr, const I* n, T* a, const I* lda, T* b, \
    const I* ldb, T* alpha, T* beta, T* vl, const I* ldvl, T* vr, const I* ldvr, T* work, const I* lwork, R* rwork, \
    I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ggev3(const char* jobvl, const char* jobvr, const I* n, T* a, const I* lda, T* b, \
    const I* ldb, T* alphar, T* alphai, T* beta, T* vl, const I* ldvl, T* vr, const I* ldvr, T* work, \
    const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ggevx(const char* balanc, const char* jobvl, const char* jobvr, const char* sense, \
    const I* n, T* a, const I* lda, T* b, const I* ldb, T* alpha, T* beta, T* vl, const I* ldvl, T* vr, \
    const I* ldvr, I* ilo, I* ihi, R* lscale, R* rscale, R* abnrm, R* bbnrm, R* rconde, R* rcondv, T* work, \
    const I* lwork, R* rwork, I* iwork, I* bwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ggevx(const char* balanc, const char* jobvl, const char* jobvr, const char* sense, \
    const I* n, T* a, const I* lda, T* b, const I* ldb, T* alphar, T* alphai, T* beta, T* vl, const I* ldvl, T* vr, \
    const I* ldvr, I* ilo, I* ihi, T* lscale, T* rscale, T* abnrm, T* bbnrm, T* rconde, T* rcondv, T* work, \
    const I* lwork, I* iwork, I* bwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ggglm(const I* n, const I* m, const I* p, T* a, const I* lda, T* b, const I* ldb, \
    T* d, T* x, T* y, T* work, const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gghd3(const char* compq, const char* compz, const I* n, const I* ilo, const I* ihi, \
    T* a, const I* lda, T* b, const I* ldb, T* q, const I* ldq, T* z, const I* ldz, T* work, const I* lwork, \
    I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gghrd(const char* compq, const char* compz, const I* n, const I* ilo, const I* ihi, \
    T* a, const I* lda, T* b, const I* ldb, T* q, const I* ldq, T* z, const I* ldz, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gglse(const I* m, const I* n, const I* p, T* a, const I* lda, T* b, const I* ldb, \
    T* c, T* d, T* x, T* work, const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ggqrf(const I* n, const I* m, const I* p, T* a, const I* lda, T* taua, T* b, \
    const I* ldb, T* taub, T* work, const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ggrqf(const I* m, const I* p, const I* n, T* a, const I* lda, T* taua, T* b, \
    const I* ldb, T* taub, T* work, const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ggsvd(const char* jobu, const char* jobv, const char* jobq, const I* m, const I* n, \
    const I* p, I* k, I* l, T* a, const I* lda, T* b, const I* ldb, R* alpha, R* beta, T* u, const I* ldu, T* v, \
    const I* ldv, T* q, const I* ldq, T* work, R* rwork, const I* iwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ggsvd(const char* jobu, const char* jobv, const char* jobq, const I* m, const I* n, \
    const I* p, I* k, I* l, T* a, const I* lda, T* b, const I* ldb, R* alpha, R* beta, T* u, const I* ldu, T* v, \
    const I* ldv, T* q, const I* ldq, T* work, const I* iwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ggsvd3(const char* jobu, const char* jobv, const char* jobq, const I* m, const I* n, \
    const I* p, I* k, I* l, T* a, const I* lda, T* b, const I* ldb, R* alpha, R* beta, T* u, const I* ldu, T* v, \
    const I* ldv, T* q, const I* ldq, T* work, const I* lwork, R* rwork, I* iwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ggsvd3(const char* jobu, const char* jobv, const char* jobq, const I* m, const I* n, \
    const I* p, I* k, I* l, T* a, const I* lda, T* b, const I* ldb, T* alpha, T* beta, T* u, const I* ldu, T* v, \
    const I* ldv, T* q, const I* ldq, T* work, const I* lwork, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ggsvp(const char* jobu, const char* jobv, const char* jobq, const I* m, const I* p, \
    const I* n, T* a, const I* lda, T* b, const I* ldb, const R* tola, const R* tolb, I* k, I* l, T* u, \
    const I* ldu, T* v, const I* ldv, T* q, const I* ldq, I* iwork, R* rwork, T* tau, T* work, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ggsvp(const char* jobu, const char* jobv, const char* jobq, const I* m, const I* p, \
    const I* n, T* a, const I* lda, T* b, const I* ldb, const T* tola, const T* tolb, I* k, I* l, T* u, \
    const I* ldu, T* v, const I* ldv, T* q, const I* ldq, I* iwork, T* tau, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ggsvp3(const char* jobu, const char* jobv, const char* jobq, const I* m, const I* p, \
    const I* n, T* a, const I* lda, T* b, const I* ldb, const R* tola, const R* tolb, I* k, I* l, T* u, \
    const I* ldu, T* v, const I* ldv, T* q, const I* ldq, I* iwork, R* rwork, T* tau, T* work, const I* lwork, \
    I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ggsvp3(const char* jobu, const char* jobv, const char* jobq, const I* m, const I* p, \
    const I* n, T* a, const I* lda, T* b, const I* ldb, const T* tola, const T* tolb, I* k, I* l, T* u, \
    const I* ldu, T* v, const I* ldv, T* q, const I* ldq, I* iwork, T* tau, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gsvj0(const char* jobv, const I* m, const I* n, T* a, const I* lda, T* d, R* sva, \
    const I* mv, T* v, const I* ldv, const R* eps, const R* sfmin, const R* tol, const I* nsweep, T* work, \
    const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gsvj1(const char* jobv, const I* m, const I* n, const I* n1, T* a, const I* lda, \
    T* d, R* sva, const I* mv, T* v, const I* ldv, const R* eps, const R* sfmin, const R* tol, const I* nsweep, \
    T* work, const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gtcon(const char* norm, const I* n, const T* dl, const T* d, const T* du, \
    const T* du2, const I* ipiv, const R* anorm, R* rcond, T* work, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gtcon(const char* norm, const I* n, const T* dl, const T* d, const T* du, \
    const T* du2, const I* ipiv, const T* anorm, T* rcond, T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gtrfs(const char* trans, const I* n, const I* nrhs, const T* dl, const T* d, \
    const T* du, const T* dlf, const T* df, const T* duf, const T* du2, const I* ipiv, const T* b, const I* ldb, \
    T* x, const I* ldx, R* ferr, R* berr, T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gtrfs(const char* trans, const I* n, const I* nrhs, const T* dl, const T* d, \
    const T* du, const T* dlf, const T* df, const T* duf, const T* du2, const I* ipiv, const T* b, const I* ldb, \
    T* x, const I* ldx, T* ferr, T* berr, T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gtsv(const I* n, const I* nrhs, T* dl, T* d, T* du, T* b, const I* ldb, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gtsvx(const char* fact, const char* trans, const I* n, const I* nrhs, const T* dl, \
    const T* d, const T* du, T* dlf, T* df, T* duf, T* du2, I* ipiv, const T* b, const I* ldb, T* x, const I* ldx, \
    R* rcond, R* ferr, R* berr, T* work, R* rwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gtsvx(const char* fact, const char* trans, const I* n, const I* nrhs, const T* dl, \
    const T* d, const T* du, T* dlf, T* df, T* duf, T* du2, I* ipiv, const T* b, const I* ldb, T* x, const I* ldx, \
    T* rcond, T* ferr, T* berr, T* work, I* iwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gttrf(const I* n, T* dl, T* d, T* du, T* du2, I* ipiv, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gttrs(const char* trans, const I* n, const I* nrhs, const T* dl, const T* d, \
    const T* du, const T* du2, const I* ipiv, T* b, const I* ldb, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##gtts2(const I* itrans, const I* n, const I* nrhs, const T* dl, const T* d, \
    const T* du, const T* du2, const I* ipiv, T* b, const I* ldb);
OZR_WIDE_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hfrk(const char* transr, const char* uplo, const char* trans, const I* n, \
    const I* k, const R* alpha, const T* a, const I* lda, const R* beta, T* c);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hgeqz(const char* job, const char* compq, const char* compz, const I* n, \
    const I* ilo, const I* ihi, T* h, const I* ldh, T* t, const I* ldt, T* alphar, T* alphai, T* beta, T* q, \
    const I* ldq, T* z, const I* ldz, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hgeqz(const char* job, const char* compq, const char* compz, const I* n, \
    const I* ilo, const I* ihi, T* h, const I* ldh, T* t, const I* ldt, T* alpha, T* beta, T* q, const I* ldq, \
    T* z, const I* ldz, T* work, const I* lwork, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hsein(const char* side, const char* eigsrc, const char* initv, const I* select, \
    const I* n, const T* h, const I* ldh, T* w, T* vl, const I* ldvl, T* vr, const I* ldvr, const I* mm, I* m, \
    T* work, R* rwork, I* ifaill, I* ifailr, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hsein(const char* side, const char* eigsrc, const char* initv, I* select, \
    const I* n, const T* h, const I* ldh, T* wr, const T* wi, T* vl, const I* ldvl, T* vr, const I* ldvr, \
    const I* mm, I* m, T* work, I* ifaill, I* ifailr, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hseqr(const char* job, const char* compz, const I* n, const I* ilo, const I* ihi, \
    T* h, const I* ldh, T* w, T* z, const I* ldz, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hseqr(const char* job, const char* compz, const I* n, const I* ilo, const I* ihi, \
    T* h, const I* ldh, T* wr, T* wi, T* z, const I* ldz, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
OZR_API int64_t ozr_lapack_icmax1(const int64_t* n, const ozr_complex8* cx, const int64_t* incx);
/* Finds the element with the largest true absolute value and returns its position counted from
   one, so a C caller subtracts one before indexing. The BLAS routine icamax compares |re| + |im|
   and may choose otherwise: for 3 + 4i and 5.5 the true values are 5 and 5.5, giving 2, while the
   sums are 7 and 5.5, giving 1. With n below one the result is 0, which isn't a position and must
   be tested before the subtraction. */
OZR_API int32_t ozr_lapack_lp64_icmax1(const int32_t* n, const ozr_complex8* cx, const int32_t* incx);
/* Tests at run time whether infinities, and with ispec = 1 also NaNs, behave as IEEE arithmetic
   asks, and returns 1 if they do and 0 if not. zero and one must point to 0.0f and 1.0f. They are
   arguments rather than constants so that divisions such as one / zero are really carried out
   instead of being folded by the compiler. The test makes infinities and NaNs on purpose, so a
   program that traps on division by zero or on invalid operations will trap here. */
OZR_API int64_t ozr_lapack_ieeeck(const int64_t* ispec, const float* zero, const float* one);
/* Just ispec and the result change width here; zero and one still point to float, and there is no
   variant for double. With ispec = 0 the NaN part is skipped and infinity arithmetic alone decides
   the answer. A result of 0 isn't an error code but the answer that the checked arithmetic can't
   be relied on. */
OZR_API int32_t ozr_lapack_lp64_ieeeck(const int32_t* ispec, const float* zero, const float* one);
/* Returns the last column that has a non-zero element, counted from one, by scanning from column n
   backwards. The corners of the last column are looked at first, so a full matrix is answered
   after a read or two. For a 3 by 4 matrix whose columns 3 and 4 are zero the result is 2, and for
   a matrix of zeros it is 0. Code that applies reflectors uses the number to leave trailing zero
   columns out of its products. */
OZR_API int64_t ozr_lapack_ilaclc(const int64_t* m, const int64_t* n, const ozr_complex8* a, const int64_t* lda);
/* The result serves directly as a count of columns, or as the exclusive end of a loop from zero,
   with no adjustment. Columns are stored one after another, lda elements apart, so column j from
   zero starts at offset j * lda. In 32 bits that product can overflow though both factors fit:
   40000 * 70000 is 2800000000, above 2147483647. Code that works out such offsets around these
   calls should widen one factor first. */
OZR_API int32_t ozr_lapack_lp64_ilaclc(const int32_t* m, const int32_t* n, const ozr_complex8* a,
    const int32_t* lda);
/* Returns the last row that has a non-zero element, counted from one. The storage runs down the
   columns, so each column is searched from the bottom up and the largest row found is kept. If the
   last non-zero of column 1 is in row 1 and that of column 2 in row 3, the result is 3, whatever
   lies above. A matrix of zeros gives 0. */
OZR_API int64_t ozr_lapack_ilaclr(const int64_t* m, const int64_t* n, const ozr_complex8* a, const int64_t* lda);
/* The last letter of the name is the one difference between this prototype and that of
   lp64_ilaclc: r asks for rows and c for columns. As the argument lists are the same, the compiler
   can't notice a call to the wrong one. A matrix of 5 rows and 2 columns whose sole non-zero is in
   row 4 of column 1 gives 4 here and 1 there. */
OZR_API int32_t ozr_lapack_lp64_ilaclr(const int32_t* m, const int32_t* n, const ozr_complex8* a,
    const int32_t* lda);
/* Turns the letter of a diag argument into the integer code used by the extended BLAS interface: N
   gives 131 and U gives 132, the same numbers as CblasNonUnit and CblasUnit. Another letter gives
   -1. The argument is a pointer to one character, read without regard to case, and a C string such
   as "U" works because its first character is what counts. */
OZR_API int64_t ozr_lapack_iladiag(const char* diag);
/* Returns the same codes in an int32_t. The failure value is negative and there is no info
   argument, so the caller must test the result before handing it on, or an unknown letter travels
   further as the code -1. */
OZR_API int32_t ozr_lapack_lp64_iladiag(const char* diag);
/* The double precision search for the last non-zero column. Elements are compared with zero
   exactly and there is no tolerance, so a column holding nothing but 1e-300 still counts as
   non-zero. A negative zero compares equal to zero and doesn't count, while a NaN compares unequal
   to it and does, which keeps columns with NaNs inside the part that later code works on. */
OZR_API int64_t ozr_lapack_iladlc(const int64_t* m, const int64_t* n, const double* a, const int64_t* lda);
/* m and n describe the part that is searched and lda the distance between columns, so a block
   inside a larger matrix can be examined by pointing a at its first element and keeping the lda of
   the whole. In a matrix with lda = 100, the block starting at row 10, column 20, counted from
   zero, begins at offset 10 + 20 * 100 = 2010. The result is then relative to the block. */
OZR_API int32_t ozr_lapack_lp64_iladlc(const int32_t* m, const int32_t* n, const double* a, const int32_t* lda);
/* The double precision search for the last non-zero row. A row can't be dismissed by looking at
   one column, so unless a corner of the last row settles it, n columns are visited, with the work
   in each ending at its lowest non-zero. For a reflector applied from the right, the result gives
   the number of rows that the update has to touch. */
OZR_API int64_t ozr_lapack_iladlr(const int64_t* m, const int64_t* n, const double* a, const int64_t* lda);
/* As with the column search, 0 is a regular answer meaning that there is nothing but zeros, and it
   can be passed on as an empty dimension. Trailing zeros alone are trimmed: in a single column 0,
   7, 0, 0 the result is 2, and the zero in row 1 stays inside the range. */
OZR_API int32_t ozr_lapack_lp64_iladlr(const int32_t* m, const int32_t* n, const double* a, const int32_t* lda);
OZR_API int64_t ozr_lapack_ilaprec(const char* prec);
/* prec names the working precision that is asked for and has nothing to do with the width of the
   integers, so both forms return equal numbers for equal letters. The code goes to routines that
   take a precision as an integer; it isn't a size in bytes or a count of digits. */
OZR_API int32_t ozr_lapack_lp64_ilaprec(const char* prec);
/* The single precision search for the last non-zero column. The cost depends on how much there is
   to trim: a non-zero corner in the last column ends the search at once, while a 1000 by 1000
   matrix of zeros is read in full, a million elements, before 0 comes back. Columns are contiguous
   in memory, so this is the cheaper direction of the two searches. */
OZR_API int64_t ozr_lapack_ilaslc(const int64_t* m, const int64_t* n, const float* a, const int64_t* lda);
/* The letter after ila is the element type and the two after it are the question, so ilaslc asks
   for the last column of a float matrix. a is untouched, and the same matrix may be passed to
   lp64_ilaslr next to get the row bound: the two results together give the smallest leading block
   that holds the non-zero elements. */
OZR_API int32_t ozr_lapack_lp64_ilaslc(const int32_t* m, const int32_t* n, const float* a, const int32_t* lda);
/* The single precision search for the last non-zero row. The test of the last row's two corners
   needs elements that are (n - 1) * lda apart, and a hit there gives m without visiting the
   columns between. Otherwise the maximum over the columns is built up from 0, which is what
   remains if no column has a non-zero. */
OZR_API int64_t ozr_lapack_ilaslr(const int64_t* m, const int64_t* n, const float* a, const int64_t* lda);
/* The result lies between 0 and m and can replace m in a following product. With m = 6 and the
   last non-zero in row 4, a matrix-vector product over 4 rows gives what the one over 6 rows
   would, as rows 5 and 6 add zeros alone. */
OZR_API int32_t ozr_lapack_lp64_ilaslr(const int32_t* m, const int32_t* n, const float* a, const int32_t* lda);
/* Turns the letter of a trans argument into an integer code: N gives 111, T gives 112 and C gives
   113, the numbers that CBLAS uses for CblasNoTrans, CblasTrans and CblasConjTrans. T and C stay
   apart though they mean the same for a real matrix, because the function sees the letter and not
   the element type. Another letter gives -1. */
OZR_API int64_t ozr_lapack_ilatrans(const char* trans);
/* There is no length argument beside the pointer, though Fortran compilers commonly pass one for a
   character argument, so a C caller passes trans and nothing more. The codes are small enough that
   the narrower result loses nothing. */
OZR_API int32_t ozr_lapack_lp64_ilatrans(const char* trans);
/* Turns the letter of an uplo argument into an integer code, 121 for U and 122 for L, the same as
   CblasUpper and CblasLower. Another letter gives -1. The letter refers to storage by columns; for
   a matrix stored by rows the caller must swap upper and lower before asking, since the function
   knows nothing of the layout. */
OZR_API int64_t ozr_lapack_ilauplo(const char* uplo);
/* The four translators, for diag, prec, trans and uplo, use ranges of codes that don't overlap:
   131 and up, 211 and up, 111 and up, and 121 and up. A code passed in the wrong place therefore
   can't be mistaken for a valid one of another kind. What they share is -1, which alone doesn't
   tell which letter was bad. */
OZR_API int32_t ozr_lapack_lp64_ilauplo(const char* uplo);
/* Stores the version of LAPACK through three pointers, all of them outputs, so none may be null.
   There is no info, since there is no input that could be wrong. Compare versions part by part,
   major first, and as integers: a minor of 10 comes after a minor of 9, which a comparison as
   decimal fractions would get backwards. */
OZR_API void ozr_lapack_ilaver(int64_t* major, int64_t* minor, int64_t* patch);
/* Here the width of the integers matters for memory and not just for range, because the arguments
   are written. Each pointer must lead to an int32_t. Given the address of an int64_t, this form
   would fill four of its eight bytes and leave the rest as they were; the form above, given an
   int32_t, would write four bytes past its end. */
OZR_API void ozr_lapack_lp64_ilaver(int32_t* major, int32_t* minor, int32_t* patch);
/* The double precision complex search for the last non-zero column. An element counts as zero when
   both its parts are zero, so 0 + 2i keeps its column inside the result. No absolute value is
   computed for this, and so tiny parts whose squares would underflow, such as 1e-200, are still
   seen as non-zero. */
OZR_API int64_t ozr_lapack_ilazlc(const int64_t* m, const int64_t* n, const ozr_complex16* a, const int64_t* lda);
/* An element takes 16 bytes, and lda counts elements, not bytes or doubles. A matrix kept as
   separate pairs of doubles with 10 rows has lda = 10 and not 20. The returned column number is in
   the same units, so the bytes in use are the result * lda * 16, worked out in a type wider than
   int32_t for a large matrix. */
OZR_API int32_t ozr_lapack_lp64_ilazlc(const int32_t* m, const int32_t* n, const ozr_complex16* a,
    const int32_t* lda);
/* The double precision complex search for the last non-zero row. Since the bottom-up search in a
   column stops at its first non-zero, a matrix that is dense near the bottom is answered quickly,
   and an upper triangular one of order n needs a look at the final column alone to reach row n if
   its last diagonal element isn't zero. */
OZR_API int64_t ozr_lapack_ilazlr(const int64_t* m, const int64_t* n, const ozr_complex16* a, const int64_t* lda);
/* The last of the searches for zero rows and columns, which come in four element types, two
   directions and two integer widths, sixteen functions in total. They are written out instead of
   stamped from a list because the type letter stands inside the name, after ila, while the pattern
   puts it at the front. */
OZR_API int32_t ozr_lapack_lp64_ilazlr(const int32_t* m, const int32_t* n, const ozr_complex16* a,
    const int32_t* lda);
/* Tells whether a real number is a NaN. The comparison behind it is that a NaN isn't equal to
   itself, which laisnan, declared further down, does with two arguments so that the compiler
   doesn't simplify x != x to false. The result is a Fortran logical stored in an I, so test it
   against zero rather than against one. 0 / 0 gives true, and 1 / 0, an infinity, gives false.
   Building with options that assume there are no NaNs can defeat such a test. */
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API I ozr_lapack_##P##isnan(const T* sin);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
OZR_API int64_t ozr_lapack_izmax1(const int64_t* n, const ozr_complex16* zx, const int64_t* incx);
/* The double precision companion of icmax1, comparing true absolute values. When several elements
   share the largest value the first is returned, so for 3 + 4i, 5 and -5 the result is 1. The
   position counts elements of the vector and not of the array: with incx = 3, a result of 2 refers
   to the array element at offset (2 - 1) * 3 = 3. */
OZR_API int32_t ozr_lapack_lp64_izmax1(const int32_t* n, const ozr_complex16* zx, const int32_t* incx);
/* Takes the underflow and overflow thresholds and, for machines with a very wide exponent range,
   replaces them with their square roots. Both arguments are read and written, so they must be set,
   usually from lamch, before the call. The replacement is meant for ranges beyond about 10 to the
   2000; an IEEE double ends near 10 to the 308 and a float near 10 to the 38, so with these types
   the values come back as they went in. */
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##labad(T* small, T* large);
/* The body uses neither R nor I, so the lp64_ functions have the same arguments as the ones
   without it and differ in name alone. They exist so that code written for 32-bit integers can use
   one prefix throughout. Thresholds are real numbers in complex routines as well, which is why the
   real list is enough. */
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##labrd(const I* m, const I* n, const I* nb, T* a, const I* lda, R* d, R* e, T* tauq, \
    T* taup, T* x, const I* ldx, T* y, const I* ldy);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lacgv(const I* n, T* x, const I* incx);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lacn2(const I* n, T* v, T* x, R* est, I* kase, I* isave);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lacn2(const I* n, T* v, T* x, I* isgn, T* est, I* kase, I* isave);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lacon(const I* n, T* v, T* x, R* est, I* kase);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lacon(const I* n, T* v, T* x, I* isgn, T* est, I* kase);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lacp2(const char* uplo, const I* m, const I* n, const R* a, const I* lda, T* b, \
    const I* ldb);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lacpy(const char* uplo, const I* m, const I* n, const T* a, const I* lda, T* b, \
    const I* ldb);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lacrm(const I* m, const I* n, const T* a, const I* lda, const R* b, const I* ldb, \
    T* c, const I* ldc, R* rwork);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lacrt(const I* n, T* cx, const I* incx, T* cy, const I* incy, const T* c, \
    const T* s);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ladiv(T* result, const T* x, const T* y);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ladiv(const T* a, const T* b, const T* c, const T* d, T* p, T* q);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lae2(const T* a, const T* b, const T* c, T* rt1, T* rt2);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laebz(const I* ijob, const I* nitmax, const I* n, const I* mmax, const I* minp, \
    const I* nbmin, const T* abstol, const T* reltol, const T* pivmin, const T* d, const T* e, const T* e2, \
    I* nval, T* ab, T* c, I* mout, I* nab, T* work, I* iwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laed0(const I* qsiz, const I* n, R* d, R* e, T* q, const I* ldq, T* qstore, \
    const I* ldqs, R* rwork, I* iwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laed0(const I* icompq, const I* qsiz, const I* n, T* d, T* e, T* q, const I* ldq, \
    T* qstore, const I* ldqs, T* work, I* iwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laed1(const I* n, T* d, T* q, const I* ldq, I* indxq, const T* rho, const I* cutpnt, \
    T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laed2(I* k, const I* n, const I* n1, T* d, T* q, const I* ldq, I* indxq, T* rho, \
    T* z, T* dlamda, T* w, T* q2, I* indx, I* indxc, I* indxp, I* coltyp, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laed3(const I* k, const I* n, const I* n1, T* d, T* q, const I* ldq, const T* rho, \
    T* dlamda, const T* q2, const I* indx, const I* ctot, T* w, T* s, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laed4(const I* n, const I* i, const T* d, const T* z, T* delta, const T* rho, \
    T* dlam, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laed5(const I* i, const T* d, const T* z, T* delta, const T* rho, T* dlam);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laed6(const I* kniter, const I* orgati, const T* rho, const T* d, const T* z, \
    const T* finit, T* tau, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laed7(const I* n, const I* cutpnt, const I* qsiz, const I* tlvls, const I* curlvl, \
    const I* curpbm, R* d, T* q, const I* ldq, const R* rho, I* indxq, R* qstore, I* qptr, const I* prmptr, \
    const I* perm, const I* givptr, const I* givcol, const R* givnum, T* work, R* rwork, I* iwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laed7(const I* icompq, const I* n, const I* qsiz, const I* tlvls, const I* curlvl, \
    const I* curpbm, T* d, T* q, const I* ldq, I* indxq, const T* rho, const I* cutpnt, T* qstore, I* qptr, \
    const I* prmptr, const I* perm, const I* givptr, const I* givcol, const T* givnum, T* work, I* iwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laed8(I* k, const I* n, const I* qsiz, T* q, const I* ldq, R* d, R* rho, \
    const I* cutpnt, R* z, R* dlamda, T* q2, const I* ldq2, R* w, I* indxp, I* indx, const I* indxq, I* perm, \
    I* givptr, I* givcol, R* givnum, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laed8(const I* icompq, I* k, const I* n, const I* qsiz, T* d, T* q, const I* ldq, \
    const I* indxq, T* rho, const I* cutpnt, T* z, T* dlamda, T* q2, const I* ldq2, T* w, I* perm, I* givptr, \
    I* givcol, T* givnum, I* indxp, I* indx, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laed9(const I* k, const I* kstart, const I* kstop, const I* n, T* d, T* q, \
    const I* ldq, const T* rho, const T* dlamda, const T* w, T* s, const I* lds, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laeda(const I* n, const I* tlvls, const I* curlvl, const I* curpbm, const I* prmptr, \
    const I* perm, const I* givptr, const I* givcol, const T* givnum, const T* q, const I* qptr, T* z, T* ztemp, \
    I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laein(const I* rightv, const I* noinit, const I* n, const T* h, const I* ldh, \
    const T* w, T* v, T* b, const I* ldb, R* rwork, const R* eps3, const R* smlnum, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laein(const I* rightv, const I* noinit, const I* n, const T* h, const I* ldh, \
    const T* wr, const T* wi, T* vr, T* vi, T* b, const I* ldb, T* work, const T* eps3, const T* smlnum, \
    const T* bignum, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laesy(const T* a, const T* b, const T* c, T* rt1, T* rt2, T* evscal, T* cs1, T* sn1);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laev2(const T* a, const T* b, const T* c, R* rt1, R* rt2, R* cs1, T* sn1);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laexc(const I* wantq, const I* n, T* t, const I* ldt, T* q, const I* ldq, \
    const I* j1, const I* n1, const I* n2, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lag2(const T* a, const I* lda, const T* b, const I* ldb, const T* safmin, T* scale1, \
    T* scale2, T* wr1, T* wr2, T* wi);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
OZR_API void ozr_lapack_zlag2c(const int64_t* m, const int64_t* n, const ozr_complex16* a, const int64_t* lda,
    ozr_complex8* sa, const int64_t* ldsa, int64_t* info);
/* Copies a double precision complex matrix to single precision and watches for overflow. If a real
   or imaginary part lies beyond the largest float, about 3.4e38, info becomes 1 and the contents
   of sa aren't to be used: a part of 1e39 has this effect. The other end isn't reported, and 1e-50
   quietly becomes 0. For a mixed precision solver such as zcgesv, info = 1 is the sign to give up
   the short path and factor in double. */
OZR_API void ozr_lapack_lp64_zlag2c(const int32_t* m, const int32_t* n, const ozr_complex16* a, const int32_t* lda,
    ozr_complex8* sa, const int32_t* ldsa, int32_t* info);
/* Copies a float matrix to double. A float is representable as a double exactly, so there is no
   rounding and no overflow, and info has nothing to report but 0; it is there to match the
   conversion in the other direction. The source comes first in the list: here that is sa with
   ldsa, while in dlag2s it is a with lda. */
OZR_API void ozr_lapack_slag2d(const int64_t* m, const int64_t* n, const float* sa, const int64_t* ldsa, double* a,
    const int64_t* lda, int64_t* info);
/* The two matrices have leading dimensions of their own, as they are separate arrays. The
   conversion can't be done in place: an element grows from 4 to 8 bytes, so writing the first
   double would overwrite the second float before it was read. sa is const, and the caller may go
   on using the single precision data. */
OZR_API void ozr_lapack_lp64_slag2d(const int32_t* m, const int32_t* n, const float* sa, const int32_t* ldsa,
    double* a, const int32_t* lda, int32_t* info);
/* Copies a double matrix to float, with info = 1 if an element is out of the range of float.
   Values in range are rounded, with a relative error of up to about 6e-8, so a solver that works
   on the copy has to recover the lost digits by refinement against the double matrix, which stays
   intact because a is const. Converting back with slag2d gives the rounded values and not the
   original ones. */
OZR_API void ozr_lapack_dlag2s(const int64_t* m, const int64_t* n, const double* a, const int64_t* lda, float* sa,
    const int64_t* ldsa, int64_t* info);
/* A caller must look at info before using sa, because the copy may stop at the first element that
   doesn't fit and leave the rest unset. info = 1 isn't a wrong argument, for which LAPACK uses
   negative numbers, but a property of the data; scaling the matrix down first can bring it into
   range. */
OZR_API void ozr_lapack_lp64_dlag2s(const int32_t* m, const int32_t* n, const double* a, const int32_t* lda,
    float* sa, const int32_t* ldsa, int32_t* info);
/* Copies a single precision complex matrix to double, part by part and exactly. In the mixed
   precision solvers this is the way back: a correction computed in ozr_complex8 is widened and
   added to the ozr_complex16 solution. The two letters in the name give the direction, c to z,
   with the source before the target in the arguments too. */
OZR_API void ozr_lapack_clag2z(const int64_t* m, const int64_t* n, const ozr_complex8* sa, const int64_t* ldsa,
    ozr_complex16* a, const int64_t* lda, int64_t* info);
/* m and n apply to both matrices, while ldsa and lda may differ; each must be at least max(1, m).
   For m = 3 with ldsa = 3 and lda = 5, column 1 counted from zero is read at offset 3 and written
   at offset 5, and the two elements between the columns of a aren't touched. */
OZR_API void ozr_lapack_lp64_clag2z(const int32_t* m, const int32_t* n, const ozr_complex8* sa,
    const int32_t* ldsa, ozr_complex16* a, const int32_t* lda, int32_t* info);
/* Finds three plane rotations that act on a pair of 2 by 2 triangular matrices together: u on A, v
   on B and a common q on both. If upper is true, a2 and b2 are the upper right elements and the
   products come out lower triangular; if not, the reverse holds. The diagonals and the cosines are
   of type R while the off-diagonal elements and the sines are T, because a complex rotation can be
   written with a real cosine. upper is an integer used as a logical, not a letter like uplo. */
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lags2(const I* upper, const R* a1, const T* a2, const R* a3, const R* b1, \
    const T* b2, const R* b3, R* csu, T* snu, R* csv, T* snv, R* csq, T* snq);
/* One prototype serves the eight forms because it keeps R and T apart. For s both are float, so a1
   and a2 have the same type; for c the diagonal a1 is float and a2 is ozr_complex8. Writing T for
   the cosines would look right for the real types and give the complex ones a pointer to an
   element twice as large. tgsja uses such rotations to bring a pair of triangular matrices to its
   final form. */
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lagtf(const I* n, T* a, const T* lambda, T* b, T* c, const T* tol, T* d, I* in, \
    I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lagtm(const char* trans, const I* n, const I* nrhs, const R* alpha, const T* dl, \
    const T* d, const T* du, const T* x, const I* ldx, const R* beta, T* b, const I* ldb);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lagts(const I* job, const I* n, const T* a, const T* b, const T* c, const T* d, \
    const I* in, T* y, T* tol, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lagv2(T* a, const I* lda, T* b, const I* ldb, T* alphar, T* alphai, T* beta, T* csl, \
    T* snl, T* csr, T* snr);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lahqr(const I* wantt, const I* wantz, const I* n, const I* ilo, const I* ihi, T* h, \
    const I* ldh, T* w, const I* iloz, const I* ihiz, T* z, const I* ldz, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lahqr(const I* wantt, const I* wantz, const I* n, const I* ilo, const I* ihi, T* h, \
    const I* ldh, T* wr, T* wi, const I* iloz, const I* ihiz, T* z, const I* ldz, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lahr2(const I* n, const I* k, const I* nb, T* a, const I* lda, T* tau, T* t, \
    const I* ldt, T* y, const I* ldy);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lahrd(const I* n, const I* k, const I* nb, T* a, const I* lda, T* tau, T* t, \
    const I* ldt, T* y, const I* ldy);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laic1(const I* job, const I* j, const T* x, const R* sest, const T* w, \
    const T* gamma, R* sestpr, T* s, T* c);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API I ozr_lapack_##P##laisnan(const T* sin1, const T* sin2);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laln2(const I* ltrans, const I* na, const I* nw, const T* smin, const T* ca, \
    const T* a, const I* lda, const T* d1, const T* d2, const T* b, const I* ldb, const T* wr, const T* wi, T* x, \
    const I* ldx, T* scale, T* xnorm, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lals0(const I* icompq, const I* nl, const I* nr, const I* sqre, const I* nrhs, T* b, \
    const I* ldb, T* bx, const I* ldbx, const I* perm, const I* givptr, const I* givcol, const I* ldgcol, \
    const R* givnum, const I* ldgnum, const R* poles, const R* difl, const R* difr, const R* z, const I* k, \
    const R* c, const R* s, R* rwork, I* info);
OZR_WIDE_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lalsa(const I* icompq, const I* smlsiz, const I* n, const I* nrhs, T* b, \
    const I* ldb, T* bx, const I* ldbx, const R* u, const I* ldu, const R* vt, const I* k, const R* difl, \
    const R* difr, const R* z, const R* poles, const I* givptr, const I* givcol, const I* ldgcol, const I* perm, \
    const R* givnum, const R* c, const R* s, R* rwork, I* iwork, I* info);
OZR_WIDE_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lalsd(const char* uplo, const I* smlsiz, const I* n, const I* nrhs, R* d, R* e, \
    T* b, const I* ldb, const R* rcond, I* rank, T* work, R* rwork, I* iwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lalsd(const char* uplo, const I* smlsiz, const I* n, const I* nrhs, T* d, T* e, \
    T* b, const I* ldb, const T* rcond, I* rank, T* work, I* iwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_lapack_##P##lamch(const char* cmach);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lamrg(const I* n1, const I* n2, const T* a, const I* strd1, const I* strd2, \
    I* index);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lamswlq(const char* side, const char* trans, const I* m, const I* n, const I* k, \
    const I* mb, const I* nb, const T* a, const I* lda, const T* t, const I* ldt, T* c, const I* ldc, T* work, \
    const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lamtsqr(const char* side, const char* trans, const I* m, const I* n, const I* k, \
    const I* mb, const I* nb, const T* a, const I* lda, const T* t, const I* ldt, T* c, const I* ldc, T* work, \
    const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API I ozr_lapack_##P##laneg(const I* n, const T* d, const T* lld, const T* sigma, const T* pivmin, \
    const I* r);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_lapack_##P##langb(const char* norm, const I* n, const I* kl, const I* ku, const T* ab, \
    const I* ldab, R* work);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_lapack_##P##lange(const char* norm, const I* m, const I* n, const T* a, const I* lda, R* work);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_lapack_##P##langt(const char* norm, const I* n, const T* dl, const T* d, const T* du);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_lapack_##P##lanhf(const char* norm, const char* transr, const char* uplo, const I* n, const T* a, \
    R* work);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_lapack_##P##lanhs(const char* norm, const I* n, const T* a, const I* lda, R* work);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_lapack_##P##lanht(const char* norm, const I* n, const R* d, const T* e);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_lapack_##P##lansb(const char* norm, const char* uplo, const I* n, const I* k, const T* ab, \
    const I* ldab, R* work);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_lapack_##P##lanhb(const char* norm, const char* uplo, const I* n, const I* k, const T* ab, \
    const I* ldab, R* work);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_lapack_##P##lansf(const char* norm, const char* transr, const char* uplo, const I* n, const T* a, \
    T* work);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_lapack_##P##lansp(const char* norm, const char* uplo, const I* n, const T* ap, R* work);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_lapack_##P##lanhp(const char* norm, const char* uplo, const I* n, const T* ap, R* work);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_lapack_##P##lanst(const char* norm, const I* n, const T* d, const T* e);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_lapack_##P##lansy(const char* norm, const char* uplo, const I* n, const T* a, const I* lda, \
    R* work);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_lapack_##P##lanhe(const char* norm, const char* uplo, const I* n, const T* a, const I* lda, \
    R* work);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_lapack_##P##lantb(const char* norm, const char* uplo, const char* diag, const I* n, const I* k, \
    const T* ab, const I* ldab, R* work);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_lapack_##P##lantp(const char* norm, const char* uplo, const char* diag, const I* n, const T* ap, \
    R* work);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_lapack_##P##lantr(const char* norm, const char* uplo, const char* diag, const I* m, const I* n, \
    const T* a, const I* lda, R* work);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lanv2(T* a, T* b, T* c, T* d, T* rt1r, T* rt1i, T* rt2r, T* rt2i, T* cs, T* sn);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laorhr_col_getrfnp(const I* m, const I* n, T* a, const I* lda, T* d, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laorhr_col_getrfnp2(const I* m, const I* n, T* a, const I* lda, T* d, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lapll(const I* n, T* x, const I* incx, T* y, const I* incy, R* ssmin);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lapmr(const I* forwrd, const I* m, const I* n, T* x, const I* ldx, I* k);
OZR_WIDE_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lapmt(const I* forwrd, const I* m, const I* n, T* x, const I* ldx, I* k);
OZR_WIDE_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_lapack_##P##lapy2(const T* x, const T* y);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_lapack_##P##lapy3(const T* x, const T* y, const T* z);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqgb(const I* m, const I* n, const I* kl, const I* ku, T* ab, const I* ldab, \
    const R* r, const R* c, const R* rowcnd, const R* colcnd, const R* amax, char* equed);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqge(const I* m, const I* n, T* a, const I* lda, const R* r, const R* c, \
    const R* rowcnd, const R* colcnd, const R* amax, char* equed);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqhb(const char* uplo, const I* n, const I* kd, T* ab, const I* ldab, R* s, \
    const R* scond, const R* amax, char* equed);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqhe(const char* uplo, const I* n, T* a, const I* lda, const R* s, const R* scond, \
    const R* amax, char* equed);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqhp(const char* uplo, const I* n, T* ap, const R* s, const R* scond, \
    const R* amax, char* equed);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqp2(const I* m, const I* n, const I* offset, T* a, const I* lda, I* jpvt, T* tau, \
    R* vn1, R* vn2, T* work);
OZR_WIDE_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqps(const I* m, const I* n, const I* offset, const I* nb, I* kb, T* a, \
    const I* lda, I* jpvt, T* tau, R* vn1, R* vn2, T* auxv, T* f, const I* ldf);
OZR_WIDE_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqr0(const I* wantt, const I* wantz, const I* n, const I* ilo, const I* ihi, T* h, \
    const I* ldh, T* w, const I* iloz, const I* ihiz, T* z, const I* ldz, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqr0(const I* wantt, const I* wantz, const I* n, const I* ilo, const I* ihi, T* h, \
    const I* ldh, T* wr, T* wi, const I* iloz, const I* ihiz, T* z, const I* ldz, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqr1(const I* n, const T* h, const I* ldh, const T* s1, const T* s2, T* v);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqr1(const I* n, const T* h, const I* ldh, const T* sr1, const T* si1, \
    const T* sr2, const T* si2, T* v);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqr2(const I* wantt, const I* wantz, const I* n, const I* ktop, const I* kbot, \
    const I* nw, T* h, const I* ldh, const I* iloz, const I* ihiz, T* z, const I* ldz, I* ns, I* nd, T* sh, T* v, \
    const I* ldv, const I* nh, T* t, const I* ldt, const I* nv, T* wv, const I* ldwv, T* work, const I* lwork);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqr2(const I* wantt, const I* wantz, const I* n, const I* ktop, const I* kbot, \
    const I* nw, T* h, const I* ldh, const I* iloz, const I* ihiz, T* z, const I* ldz, I* ns, I* nd, T* sr, T* si, \
    T* v, const I* ldv, const I* nh, T* t, const I* ldt, const I* nv, T* wv, const I* ldwv, T* work, \
    const I* lwork);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqr3(const I* wantt, const I* wantz, const I* n, const I* ktop, const I* kbot, \
    const I* nw, T* h, const I* ldh, const I* iloz, const I* ihiz, T* z, const I* ldz, I* ns, I* nd, T* sh, T* v, \
    const I* ldv, const I* nh, T* t, const I* ldt, const I* nv, T* wv, const I* ldwv, T* work, const I* lwork);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqr3(const I* wantt, const I* wantz, const I* n, const I* ktop, const I* kbot, \
    const I* nw, T* h, const I* ldh, const I* iloz, const I* ihiz, T* z, const I* ldz, I* ns, I* nd, T* sr, T* si, \
    T* v, const I* ldv, const I* nh, T* t, const I* ldt, const I* nv, T* wv, const I* ldwv, T* work, \
    const I* lwork);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqr4(const I* wantt, const I* wantz, const I* n, const I* ilo, const I* ihi, T* h, \
    const I* ldh, T* w, const I* iloz, const I* ihiz, T* z, const I* ldz, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqr4(const I* wantt, const I* wantz, const I* n, const I* ilo, const I* ihi, T* h, \
    const I* ldh, T* wr, T* wi, const I* iloz, const I* ihiz, T* z, const I* ldz, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqr5(const I* wantt, const I* wantz, const I* kacc22, const I* n, const I* ktop, \
    const I* kbot, const I* nshfts, T* s, T* h, const I* ldh, const I* iloz, const I* ihiz, T* z, const I* ldz, \
    T* v, const I* ldv, T* u, const I* ldu, const I* nv, T* wv, const I* ldwv, const I* nh, T* wh, const I* ldwh);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqr5(const I* wantt, const I* wantz, const I* kacc22, const I* n, const I* ktop, \
    const I* kbot, const I* nshfts, T* sr, T* si, T* h, const I* ldh, const I* iloz, const I* ihiz, T* z, \
    const I* ldz, T* v, const I* ldv, T* u, const I* ldu, const I* nv, T* wv, const I* ldwv, const I* nh, T* wh, \
    const I* ldwh);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqsb(const char* uplo, const I* n, const I* kd, T* ab, const I* ldab, const R* s, \
    const R* scond, const R* amax, char* equed);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqsp(const char* uplo, const I* n, T* ap, const R* s, const R* scond, \
    const R* amax, char* equed);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqsy(const char* uplo, const I* n, T* a, const I* lda, const R* s, const R* scond, \
    const R* amax, char* equed);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqtr(const I* ltran, const I* lreal, const I* n, const T* t, const I* ldt, \
    const T* b, const T* w, T* scale, T* x, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqz0(const char* wants, const char* wantq, const char* wantz, const I* n, \
    const I* ilo, const I* ihi, T* a, const I* lda, T* b, const I* ldb, T* alpha, T* beta, T* q, const I* ldq, \
    T* z, const I* ldz, T* work, const I* lwork, R* rwork, const I* rec, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqz0(const char* wants, const char* wantq, const char* wantz, const I* n, \
    const I* ilo, const I* ihi, T* a, const I* lda, T* b, const I* ldb, T* alphar, T* alphai, T* beta, T* q, \
    const I* ldq, T* z, const I* ldz, T* work, const I* lwork, const I* rec, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqz1(const I* ilq, const I* ilz, const I* k, const I* istartm, const I* istopm, \
    const I* ihi, T* a, const I* lda, T* b, const I* ldb, const I* nq, const I* qstart, T* q, const I* ldq, \
    const I* nz, const I* zstart, T* z, const I* ldz);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqz1(const T* a, const I* lda, const T* b, const I* ldb, const T* sr1, \
    const T* sr2, const T* si, const T* beta1, const T* beta2, T* v);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqz2(const I* ilschur, const I* ilq, const I* ilz, const I* n, const I* ilo, \
    const I* ihi, const I* nw, T* a, const I* lda, T* b, const I* ldb, T* q, const I* ldq, T* z, const I* ldz, \
    I* ns, I* nd, T* alpha, T* beta, T* qc, const I* ldqc, T* zc, const I* ldzc, T* work, const I* lwork, R* rwork, \
    const I* rec, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqz2(const I* ilq, const I* ilz, const I* k, const I* istartm, const I* istopm, \
    const I* ihi, T* a, const I* lda, T* b, const I* ldb, const I* nq, const I* qstart, T* q, const I* ldq, \
    const I* nz, const I* zstart, T* z, const I* ldz);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqz3(const I* ilschur, const I* ilq, const I* ilz, const I* n, const I* ilo, \
    const I* ihi, const I* nshifts, const I* nblock_desired, const T* alpha, const T* beta, T* a, const I* lda, \
    T* b, const I* ldb, T* q, const I* ldq, T* z, const I* ldz, T* qc, const I* ldqc, T* zc, const I* ldzc, \
    T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqz3(const I* ilschur, const I* ilq, const I* ilz, const I* n, const I* ilo, \
    const I* ihi, const I* nw, T* a, const I* lda, T* b, const I* ldb, T* q, const I* ldq, T* z, const I* ldz, \
    I* ns, I* nd, T* alphar, T* alphai, T* beta, T* qc, const I* ldqc, T* zc, const I* ldzc, T* work, \
    const I* lwork, const I* rec, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laqz4(const I* ilschur, const I* ilq, const I* ilz, const I* n, const I* ilo, \
    const I* ihi, const I* nshifts, const I* nblock_desired, const T* sr, const T* si, const T* ss, T* a, \
    const I* lda, T* b, const I* ldb, T* q, const I* ldq, T* z, const I* ldz, T* qc, const I* ldqc, T* zc, \
    const I* ldzc, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lar1v(const I* n, const I* b1, const I* bn, const R* lambda, const R* d, const R* l, \
    const R* ld, const R* lld, const R* pivmin, const R* gaptol, T* z, const I* wantnc, I* negcnt, R* ztz, \
    R* mingma, I* r, I* isuppz, R* nrminv, R* resid, R* rqcorr, R* work);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lar2v(const I* n, T* x, T* y, T* z, const I* incx, const R* c, const T* s, \
    const I* incc);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larcm(const I* m, const I* n, const R* a, const I* lda, const T* b, const I* ldb, \
    T* c, const I* ldc, R* rwork);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larf(const char* side, const I* m, const I* n, const T* v, const I* incv, \
    const T* tau, T* c, const I* ldc, T* work);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larfb(const char* side, const char* trans, const char* direct, const char* storev, \
    const I* m, const I* n, const I* k, const T* v, const I* ldv, const T* t, const I* ldt, T* c, const I* ldc, \
    T* work, const I* ldwork);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larfb_gett(const char* ident, const I* m, const I* n, const I* k, const T* t, \
    const I* ldt, T* a, const I* lda, T* b, const I* ldb, T* work, const I* ldwork);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larfg(const I* n, T* alpha, T* x, const I* incx, T* tau);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larfgp(const I* n, T* alpha, T* x, const I* incx, T* tau);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larft(const char* direct, const char* storev, const I* n, const I* k, const T* v, \
    const I* ldv, const T* tau, T* t, const I* ldt);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larfx(const char* side, const I* m, const I* n, const T* v, const T* tau, T* c, \
    const I* ldc, T* work);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larfy(const char* uplo, const I* n, const T* v, const I* incv, const T* tau, T* c, \
    const I* ldc, T* work);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##largv(const I* n, T* x, const I* incx, T* y, const I* incy, R* c, const I* incc);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_lapack_##P##larmm(const T* anorm, const T* bnorm, const T* cnorm);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larnv(const I* idist, I* iseed, const I* n, T* x);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larra(const I* n, const T* d, T* e, T* e2, const T* spltol, const T* tnrm, \
    I* nsplit, I* isplit, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larrb(const I* n, const T* d, const T* lld, const I* ifirst, const I* ilast, \
    const T* rtol1, const T* rtol2, const I* offset, T* w, T* wgap, T* werr, T* work, I* iwork, const T* pivmin, \
    const T* spdiam, const I* twist, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larrc(const char* jobt, const I* n, const T* vl, const T* vu, const T* d, \
    const T* e, const T* pivmin, I* eigcnt, I* lcnt, I* rcnt, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larrd(const char* range, const char* order, const I* n, const T* vl, const T* vu, \
    const I* il, const I* iu, const T* gers, const T* reltol, const T* d, const T* e, const T* e2, const T* pivmin, \
    const I* nsplit, const I* isplit, I* m, T* w, T* werr, T* wl, T* wu, I* iblock, I* indexw, T* work, I* iwork, \
    I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larre(const char* range, const I* n, T* vl, T* vu, const I* il, const I* iu, T* d, \
    T* e, T* e2, const T* rtol1, const T* rtol2, const T* spltol, I* nsplit, I* isplit, I* m, T* w, T* werr, \
    T* wgap, I* iblock, I* indexw, T* gers, T* pivmin, T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larrf(const I* n, const T* d, const T* l, const T* ld, const I* clstrt, \
    const I* clend, const T* w, T* wgap, const T* werr, const T* spdiam, const T* clgapl, const T* clgapr, \
    const T* pivmin, T* sigma, T* dplus, T* lplus, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larrj(const I* n, const T* d, const T* e2, const I* ifirst, const I* ilast, \
    const T* rtol, const I* offset, T* w, T* werr, T* work, I* iwork, const T* pivmin, const T* spdiam, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larrk(const I* n, const I* iw, const T* gl, const T* gu, const T* d, const T* e2, \
    const T* pivmin, const T* reltol, T* w, T* werr, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larrr(const I* n, const T* d, T* e, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larrv(const I* n, const R* vl, const R* vu, R* d, R* l, const R* pivmin, \
    const I* isplit, const I* m, const I* dol, const I* dou, const R* minrgp, const R* rtol1, const R* rtol2, R* w, \
    R* werr, R* wgap, const I* iblock, const I* indexw, const R* gers, T* z, const I* ldz, I* isuppz, R* work, \
    I* iwork, I* info);
OZR_WIDE_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lartg(const T* f, const T* g, R* c, T* s, T* r);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lartgp(const T* f, const T* g, T* cs, T* sn, T* r);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lartgs(const T* x, const T* y, const T* sigma, T* cs, T* sn);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lartv(const I* n, T* x, const I* incx, T* y, const I* incy, const R* c, const T* s, \
    const I* incc);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laruv(I* iseed, const I* n, T* x);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larz(const char* side, const I* m, const I* n, const I* l, const T* v, \
    const I* incv, const T* tau, T* c, const I* ldc, T* work);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larzb(const char* side, const char* trans, const char* direct, const char* storev, \
    const I* m, const I* n, const I* k, const I* l, const T* v, const I* ldv, const T* t, const I* ldt, T* c, \
    const I* ldc, T* work, const I* ldwork);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##larzt(const char* direct, const char* storev, const I* n, const I* k, T* v, \
    const I* ldv, const T* tau, T* t, const I* ldt);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##las2(const T* f, const T* g, const T* h, T* ssmin, T* ssmax);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lascl(const char* type, const I* kl, const I* ku, const R* cfrom, const R* cto, \
    const I* m, const I* n, T* a, const I* lda, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasd0(const I* n, const I* sqre, T* d, T* e, T* u, const I* ldu, T* vt, \
    const I* ldvt, const I* smlsiz, I* iwork, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasd1(const I* nl, const I* nr, const I* sqre, T* d, T* alpha, T* beta, T* u, \
    const I* ldu, T* vt, const I* ldvt, I* idxq, I* iwork, T* work, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasd2(const I* nl, const I* nr, const I* sqre, I* k, T* d, T* z, const T* alpha, \
    const T* beta, T* u, const I* ldu, T* vt, const I* ldvt, T* dsigma, T* u2, const I* ldu2, T* vt2, \
    const I* ldvt2, I* idxp, I* idx, I* idxc, I* idxq, I* coltyp, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasd3(const I* nl, const I* nr, const I* sqre, const I* k, T* d, T* q, const I* ldq, \
    T* dsigma, T* u, const I* ldu, const T* u2, const I* ldu2, T* vt, const I* ldvt, T* vt2, const I* ldvt2, \
    const I* idxc, const I* ctot, T* z, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasd4(const I* n, const I* i, const T* d, const T* z, T* delta, const T* rho, \
    T* sigma, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasd5(const I* i, const T* d, const T* z, T* delta, const T* rho, T* dsigma, \
    T* work);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasd6(const I* icompq, const I* nl, const I* nr, const I* sqre, T* d, T* vf, T* vl, \
    T* alpha, T* beta, I* idxq, I* perm, I* givptr, I* givcol, const I* ldgcol, T* givnum, const I* ldgnum, \
    T* poles, T* difl, T* difr, T* z, I* k, T* c, T* s, T* work, I* iwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasd7(const I* icompq, const I* nl, const I* nr, const I* sqre, I* k, T* d, T* z, \
    T* zw, T* vf, T* vfw, T* vl, T* vlw, const T* alpha, const T* beta, T* dsigma, I* idx, I* idxp, const I* idxq, \
    I* perm, I* givptr, I* givcol, const I* ldgcol, T* givnum, const I* ldgnum, T* c, T* s, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasd8(const I* icompq, const I* k, T* d, T* z, T* vf, T* vl, T* difl, T* difr, \
    const I* lddifr, T* dsigma, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasda(const I* icompq, const I* smlsiz, const I* n, const I* sqre, T* d, T* e, T* u, \
    const I* ldu, T* vt, I* k, T* difl, T* difr, T* z, T* poles, I* givptr, I* givcol, const I* ldgcol, I* perm, \
    T* givnum, T* c, T* s, T* work, I* iwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasdq(const char* uplo, const I* sqre, const I* n, const I* ncvt, const I* nru, \
    const I* ncc, T* d, T* e, T* vt, const I* ldvt, T* u, const I* ldu, T* c, const I* ldc, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasdt(const I* n, I* lvl, I* nd, I* inode, I* ndiml, I* ndimr, const I* msub);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laset(const char* uplo, const I* m, const I* n, const T* alpha, const T* beta, T* a, \
    const I* lda);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasq1(const I* n, T* d, T* e, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasq2(const I* n, T* z, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasq3(const I* i0, I* n0, T* z, I* pp, T* dmin, T* sigma, T* desig, const T* qmax, \
    I* nfail, I* iter, I* ndiv, const I* ieee, I* ttype, T* dmin1, T* dmin2, T* dn, T* dn1, T* dn2, T* g, T* tau);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasq4(const I* i0, const I* n0, const T* z, const I* pp, const I* n0in, \
    const T* dmin, const T* dmin1, const T* dmin2, const T* dn, const T* dn1, const T* dn2, T* tau, I* ttype, T* g);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasq5(const I* i0, const I* n0, const T* z, const I* pp, const T* tau, \
    const T* sigma, T* dmin, T* dmin1, T* dmin2, T* dn, T* dnm1, T* dnm2, const I* ieee, const T* eps);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasq6(const I* i0, const I* n0, const T* z, const I* pp, T* dmin, T* dmin1, \
    T* dmin2, T* dn, T* dnm1, T* dnm2);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasr(const char* side, const char* pivot, const char* direct, const I* m, \
    const I* n, const R* c, const R* s, T* a, const I* lda);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasrt(const char* id, const I* n, T* d, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lassq(const I* n, const T* x, const I* incx, R* scl, R* sumsq);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasv2(const T* f, const T* g, const T* h, T* ssmin, T* ssmax, T* snr, T* csr, \
    T* snl, T* csl);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laswp(const I* n, T* a, const I* lda, const I* k1, const I* k2, const I* ipiv, \
    const I* incx);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laswlq(const I* m, const I* n, const I* mb, const I* nb, T* a, const I* lda, T* t, \
    const I* ldt, T* work, const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##laswp(const I* n, T* a, const I* lda, const I* k1, const I* k2, const I* ipiv, \
    const I* incx);
OZR_WIDE_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasy2(const I* ltranl, const I* ltranr, const I* isgn, const I* n1, const I* n2, \
    const T* tl, const I* ldtl, const T* tr, const I* ldtr, const T* b, const I* ldb, T* scale, T* x, const I* ldx, \
    T* xnorm, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasyf(const char* uplo, const I* n, const I* nb, I* kb, T* a, const I* lda, I* ipiv, \
    T* w, const I* ldw, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lahef(const char* uplo, const I* n, const I* nb, I* kb, T* a, const I* lda, I* ipiv, \
    T* w, const I* ldw, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lahef_aa(const char* uplo, const I* j1, const I* m, const I* nb, T* a, const I* lda, \
    I* ipiv, T* h, const I* ldh, T* work);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasyf_aa(const char* uplo, const I* j1, const I* m, const I* nb, T* a, const I* lda, \
    I* ipiv, T* h, const I* ldh, T* work);
OZR_WIDE_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasyf_rk(const char* uplo, const I* n, const I* nb, I* kb, T* a, const I* lda, T* e, \
    I* ipiv, T* w, const I* ldw, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lahef_rk(const char* uplo, const I* n, const I* nb, I* kb, T* a, const I* lda, T* e, \
    I* ipiv, T* w, const I* ldw, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lasyf_rook(const char* uplo, const I* n, const I* nb, I* kb, T* a, const I* lda, \
    I* ipiv, T* w, const I* ldw, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lahef_rook(const char* uplo, const I* n, const I* nb, I* kb, T* a, const I* lda, \
    I* ipiv, T* w, const I* ldw, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
OZR_API void ozr_lapack_zlat2c(const char* uplo, const int64_t* n, const ozr_complex16* a, const int64_t* lda,
    ozr_complex8* sa, const int64_t* ldsa, int64_t* info);
/* Copies one triangle of a double precision complex matrix to single precision. The triangle that
   uplo doesn't name is neither read nor written, so whatever sa held there remains: with n = 3,
   six of the nine elements are set. Values out of range in the named triangle give info = 1, as in
   zlag2c, while large values in the other one have no effect. This is the narrowing that suits
   zcposv, whose matrix may be valid in one triangle alone. */
OZR_API void ozr_lapack_lp64_zlat2c(const char* uplo, const int32_t* n, const ozr_complex16* a, const int32_t* lda,
    ozr_complex8* sa, const int32_t* ldsa, int32_t* info);
/* Copies one triangle of a double matrix to float. For U, column j has its rows 1 to j copied, and
   for L its rows j to n, the diagonal being part of both. Using dlag2s for a symmetric matrix
   would also convert the triangle that isn't meant to be referenced, and an unset value there
   could cause a false report of overflow. */
OZR_API void ozr_lapack_dlat2s(const char* uplo, const int64_t* n, const double* a, const int64_t* lda, float* sa,
    const int64_t* ldsa, int64_t* info);
/* There is one order n instead of m and n, as the matrix is square. The number of elements
   converted is n * (n + 1) / 2, about half of what the full copy handles. As before, info = 1
   means that sa mustn't be factored, and dsposv then goes to double precision. */
OZR_API void ozr_lapack_lp64_dlat2s(const char* uplo, const int32_t* n, const double* a, const int32_t* lda,
    float* sa, const int32_t* ldsa, int32_t* info);
/* Solves a triangular band system whose solution might overflow, by choosing a factor scale so
   that A * x = scale * b has a representable x. With A = 1e-200 and b = 1e200 the plain answer
   would be 1e400, so scale comes back below one; if A is singular it is 0 and x solves A * x = 0.
   The caller must carry scale along. cnorm holds the norms of the columns without the diagonal:
   pass normin as N the first time to have them computed, then Y to use them again with the same
   matrix. */
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##latbs(const char* uplo, const char* trans, const char* diag, const char* normin, \
    const I* n, const I* kd, const T* ab, const I* ldab, T* x, R* scale, R* cnorm, I* info);
/* The full list fits, as there is no work array that differs between real and complex: scale and
   cnorm are of type R in both. latps and latrs, a little further down, do the same for packed and
   full storage, so a change to how scale or normin is handled concerns the three of them.
   Condition estimators are the typical callers, since they solve with matrices that may be nearly
   singular. */
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##latdf(const I* ijob, const I* n, const T* z, const I* ldz, T* rhs, R* rdsum, \
    R* rdscal, const I* ipiv, const I* jpiv);
OZR_WIDE_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##latps(const char* uplo, const char* trans, const char* diag, const char* normin, \
    const I* n, const T* ap, T* x, R* scale, R* cnorm, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##latrd(const char* uplo, const I* n, const I* nb, T* a, const I* lda, R* e, T* tau, \
    T* w, const I* ldw);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##latrs(const char* uplo, const char* trans, const char* diag, const char* normin, \
    const I* n, const T* a, const I* lda, T* x, R* scale, R* cnorm, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##latrs3(const char* uplo, const char* trans, const char* diag, const char* normin, \
    const I* n, const I* nrhs, const T* a, const I* lda, T* x, const I* ldx, R* scale, R* cnorm, R* work, \
    const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##latrz(const I* m, const I* n, const I* l, T* a, const I* lda, T* tau, T* work);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##latsqr(const I* m, const I* n, const I* mb, const I* nb, T* a, const I* lda, T* t, \
    const I* ldt, T* work, const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##latzm(const char* side, const I* m, const I* n, const T* v, const I* incv, \
    const T* tau, T* c1, T* c2, const I* ldc, T* work);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##launhr_col_getrfnp(const I* m, const I* n, T* a, const I* lda, T* d, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##launhr_col_getrfnp2(const I* m, const I* n, T* a, const I* lda, T* d, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lauu2(const char* uplo, const I* n, T* a, const I* lda, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##lauum(const char* uplo, const I* n, T* a, const I* lda, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##opgtr(const char* uplo, const I* n, const T* ap, const T* tau, T* q, const I* ldq, \
    T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##upgtr(const char* uplo, const I* n, const T* ap, const T* tau, T* q, const I* ldq, \
    T* work, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##opmtr(const char* side, const char* uplo, const char* trans, const I* m, const I* n, \
    T* ap, const T* tau, T* c, const I* ldc, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##upmtr(const char* side, const char* uplo, const char* trans, const I* m, const I* n, \
    T* ap, const T* tau, T* c, const I* ldc, T* work, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orbdb(const char* trans, const char* signs, const I* m, const I* p, const I* q, \
    T* x11, const I* ldx11, T* x12, const I* ldx12, T* x21, const I* ldx21, T* x22, const I* ldx22, R* theta, \
    R* phi, T* taup1, T* taup2, T* tauq1, T* tauq2, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unbdb(const char* trans, const char* signs, const I* m, const I* p, const I* q, \
    T* x11, const I* ldx11, T* x12, const I* ldx12, T* x21, const I* ldx21, T* x22, const I* ldx22, R* theta, \
    R* phi, T* taup1, T* taup2, T* tauq1, T* tauq2, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orbdb1(const I* m, const I* p, const I* q, T* x11, const I* ldx11, T* x21, \
    const I* ldx21, R* theta, R* phi, T* taup1, T* taup2, T* tauq1, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unbdb1(const I* m, const I* p, const I* q, T* x11, const I* ldx11, T* x21, \
    const I* ldx21, R* theta, R* phi, T* taup1, T* taup2, T* tauq1, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orbdb2(const I* m, const I* p, const I* q, T* x11, const I* ldx11, T* x21, \
    const I* ldx21, R* theta, R* phi, T* taup1, T* taup2, T* tauq1, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unbdb2(const I* m, const I* p, const I* q, T* x11, const I* ldx11, T* x21, \
    const I* ldx21, R* theta, R* phi, T* taup1, T* taup2, T* tauq1, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orbdb3(const I* m, const I* p, const I* q, T* x11, const I* ldx11, T* x21, \
    const I* ldx21, R* theta, R* phi, T* taup1, T* taup2, T* tauq1, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unbdb3(const I* m, const I* p, const I* q, T* x11, const I* ldx11, T* x21, \
    const I* ldx21, R* theta, R* phi, T* taup1, T* taup2, T* tauq1, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orbdb4(const I* m, const I* p, const I* q, T* x11, const I* ldx11, T* x21, \
    const I* ldx21, R* theta, R* phi, T* taup1, T* taup2, T* tauq1, T* phantom, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unbdb4(const I* m, const I* p, const I* q, T* x11, const I* ldx11, T* x21, \
    const I* ldx21, R* theta, R* phi, T* taup1, T* taup2, T* tauq1, T* phantom, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orbdb5(const I* m1, const I* m2, const I* n, T* x1, const I* incx1, T* x2, \
    const I* incx2, const T* q1, const I* ldq1, const T* q2, const I* ldq2, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unbdb5(const I* m1, const I* m2, const I* n, T* x1, const I* incx1, T* x2, \
    const I* incx2, const T* q1, const I* ldq1, const T* q2, const I* ldq2, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orbdb6(const I* m1, const I* m2, const I* n, T* x1, const I* incx1, T* x2, \
    const I* incx2, const T* q1, const I* ldq1, const T* q2, const I* ldq2, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unbdb6(const I* m1, const I* m2, const I* n, T* x1, const I* incx1, T* x2, \
    const I* incx2, const T* q1, const I* ldq1, const T* q2, const I* ldq2, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##uncsd(const char* jobu1, const char* jobu2, const char* jobv1t, const char* jobv2t, \
    const char* trans, const char* signs, const I* m, const I* p, const I* q, T* x11, const I* ldx11, T* x12, \
    const I* ldx12, T* x21, const I* ldx21, T* x22, const I* ldx22, R* theta, T* u1, const I* ldu1, T* u2, \
    const I* ldu2, T* v1t, const I* ldv1t, T* v2t, const I* ldv2t, T* work, const I* lwork, R* rwork, \
    const I* lrwork, I* iwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orcsd(const char* jobu1, const char* jobu2, const char* jobv1t, const char* jobv2t, \
    const char* trans, const char* signs, const I* m, const I* p, const I* q, T* x11, const I* ldx11, T* x12, \
    const I* ldx12, T* x21, const I* ldx21, T* x22, const I* ldx22, T* theta, T* u1, const I* ldu1, T* u2, \
    const I* ldu2, T* v1t, const I* ldv1t, T* v2t, const I* ldv2t, T* work, const I* lwork, I* iwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##uncsd2by1(const char* jobu1, const char* jobu2, const char* jobv1t, const I* m, \
    const I* p, const I* q, T* x11, const I* ldx11, T* x21, const I* ldx21, R* theta, T* u1, const I* ldu1, T* u2, \
    const I* ldu2, T* v1t, const I* ldv1t, T* work, const I* lwork, R* rwork, const I* lrwork, I* iwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orcsd2by1(const char* jobu1, const char* jobu2, const char* jobv1t, const I* m, \
    const I* p, const I* q, T* x11, const I* ldx11, T* x21, const I* ldx21, T* theta, T* u1, const I* ldu1, T* u2, \
    const I* ldu2, T* v1t, const I* ldv1t, T* work, const I* lwork, I* iwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##org2l(const I* m, const I* n, const I* k, T* a, const I* lda, const T* tau, T* work, \
    I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ung2l(const I* m, const I* n, const I* k, T* a, const I* lda, const T* tau, T* work, \
    I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##org2r(const I* m, const I* n, const I* k, T* a, const I* lda, const T* tau, T* work, \
    I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ung2r(const I* m, const I* n, const I* k, T* a, const I* lda, const T* tau, T* work, \
    I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orgbr(const char* vect, const I* m, const I* n, const I* k, T* a, const I* lda, \
    const T* tau, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ungbr(const char* vect, const I* m, const I* n, const I* k, T* a, const I* lda, \
    const T* tau, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orghr(const I* n, const I* ilo, const I* ihi, T* a, const I* lda, const T* tau, \
    T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unghr(const I* n, const I* ilo, const I* ihi, T* a, const I* lda, const T* tau, \
    T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orgl2(const I* m, const I* n, const I* k, T* a, const I* lda, const T* tau, T* work, \
    I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ungl2(const I* m, const I* n, const I* k, T* a, const I* lda, const T* tau, T* work, \
    I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orglq(const I* m, const I* n, const I* k, T* a, const I* lda, const T* tau, T* work, \
    const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unglq(const I* m, const I* n, const I* k, T* a, const I* lda, const T* tau, T* work, \
    const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orgql(const I* m, const I* n, const I* k, T* a, const I* lda, const T* tau, T* work, \
    const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ungql(const I* m, const I* n, const I* k, T* a, const I* lda, const T* tau, T* work, \
    const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orgqr(const I* m, const I* n, const I* k, T* a, const I* lda, const T* tau, T* work, \
    const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ungqr(const I* m, const I* n, const I* k, T* a, const I* lda, const T* tau, T* work, \
    const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orgr2(const I* m, const I* n, const I* k, T* a, const I* lda, const T* tau, T* work, \
    I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ungr2(const I* m, const I* n, const I* k, T* a, const I* lda, const T* tau, T* work, \
    I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orgrq(const I* m, const I* n, const I* k, T* a, const I* lda, const T* tau, T* work, \
    const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ungrq(const I* m, const I* n, const I* k, T* a, const I* lda, const T* tau, T* work, \
    const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orgtr(const char* uplo, const I* n, T* a, const I* lda, const T* tau, T* work, \
    const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ungtr(const char* uplo, const I* n, T* a, const I* lda, const T* tau, T* work, \
    const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orgtsqr(const I* m, const I* n, const I* mb, const I* nb, T* a, const I* lda, \
    const T* t, const I* ldt, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ungtsqr(const I* m, const I* n, const I* mb, const I* nb, T* a, const I* lda, \
    const T* t, const I* ldt, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orgtsqr_row(const I* m, const I* n, const I* mb, const I* nb, T* a, const I* lda, \
    const T* t, const I* ldt, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ungtsqr_row(const I* m, const I* n, const I* mb, const I* nb, T* a, const I* lda, \
    const T* t, const I* ldt, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orhr_col(const I* m, const I* n, const I* nb, T* a, const I* lda, T* t, \
    const I* ldt, T* d, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unhr_col(const I* m, const I* n, const I* nb, T* a, const I* lda, T* t, \
    const I* ldt, T* d, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orm22(const char* side, const char* trans, const I* m, const I* n, const I* n1, \
    const I* n2, const T* q, const I* ldq, T* c, const I* ldc, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unm22(const char* side, const char* trans, const I* m, const I* n, const I* n1, \
    const I* n2, const T* q, const I* ldq, T* c, const I* ldc, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orm2l(const char* side, const char* trans, const I* m, const I* n, const I* k, T* a, \
    const I* lda, const T* tau, T* c, const I* ldc, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unm2l(const char* side, const char* trans, const I* m, const I* n, const I* k, T* a, \
    const I* lda, const T* tau, T* c, const I* ldc, T* work, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orm2r(const char* side, const char* trans, const I* m, const I* n, const I* k, T* a, \
    const I* lda, const T* tau, T* c, const I* ldc, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unm2r(const char* side, const char* trans, const I* m, const I* n, const I* k, T* a, \
    const I* lda, const T* tau, T* c, const I* ldc, T* work, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ormbr(const char* vect, const char* side, const char* trans, const I* m, const I* n, \
    const I* k, const T* a, const I* lda, const T* tau, T* c, const I* ldc, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unmbr(const char* vect, const char* side, const char* trans, const I* m, const I* n, \
    const I* k, const T* a, const I* lda, const T* tau, T* c, const I* ldc, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ormhr(const char* side, const char* trans, const I* m, const I* n, const I* ilo, \
    const I* ihi, const T* a, const I* lda, const T* tau, T* c, const I* ldc, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unmhr(const char* side, const char* trans, const I* m, const I* n, const I* ilo, \
    const I* ihi, const T* a, const I* lda, const T* tau, T* c, const I* ldc, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##orml2(const char* side, const char* trans, const I* m, const I* n, const I* k, T* a, \
    const I* lda, const T* tau, T* c, const I* ldc, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unml2(const char* side, const char* trans, const I* m, const I* n, const I* k, T* a, \
    const I* lda, const T* tau, T* c, const I* ldc, T* work, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ormlq(const char* side, const char* trans, const I* m, const I* n, const I* k, \
    const T* a, const I* lda, const T* tau, T* c, const I* ldc, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unmlq(const char* side, const char* trans, const I* m, const I* n, const I* k, \
    const T* a, const I* lda, const T* tau, T* c, const I* ldc, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ormql(const char* side, const char* trans, const I* m, const I* n, const I* k, \
    const T* a, const I* lda, const T* tau, T* c, const I* ldc, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unmql(const char* side, const char* trans, const I* m, const I* n, const I* k, \
    const T* a, const I* lda, const T* tau, T* c, const I* ldc, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ormqr(const char* side, const char* trans, const I* m, const I* n, const I* k, \
    const T* a, const I* lda, const T* tau, T* c, const I* ldc, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unmqr(const char* side, const char* trans, const I* m, const I* n, const I* k, \
    const T* a, const I* lda, const T* tau, T* c, const I* ldc, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ormr2(const char* side, const char* trans, const I* m, const I* n, const I* k, T* a, \
    const I* lda, const T* tau, T* c, const I* ldc, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unmr2(const char* side, const char* trans, const I* m, const I* n, const I* k, T* a, \
    const I* lda, const T* tau, T* c, const I* ldc, T* work, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ormr3(const char* side, const char* trans, const I* m, const I* n, const I* k, \
    const I* l, T* a, const I* lda, const T* tau, T* c, const I* ldc, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unmr3(const char* side, const char* trans, const I* m, const I* n, const I* k, \
    const I* l, T* a, const I* lda, const T* tau, T* c, const I* ldc, T* work, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ormrq(const char* side, const char* trans, const I* m, const I* n, const I* k, \
    const T* a, const I* lda, const T* tau, T* c, const I* ldc, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unmrq(const char* side, const char* trans, const I* m, const I* n, const I* k, \
    const T* a, const I* lda, const T* tau, T* c, const I* ldc, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ormrz(const char* side, const char* trans, const I* m, const I* n, const I* k, \
    const I* l, T* a, const I* lda, const T* tau, T* c, const I* ldc, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unmrz(const char* side, const char* trans, const I* m, const I* n, const I* k, \
    const I* l, T* a, const I* lda, const T* tau, T* c, const I* ldc, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ormtr(const char* side, const char* uplo, const char* trans, const I* m, const I* n, \
    const T* a, const I* lda, const T* tau, T* c, const I* ldc, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##unmtr(const char* side, const char* uplo, const char* trans, const I* m, const I* n, \
    const T* a, const I* lda, const T* tau, T* c, const I* ldc, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pbcon(const char* uplo, const I* n, const I* kd, const T* ab, const I* ldab, \
    const R* anorm, R* rcond, T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pbcon(const char* uplo, const I* n, const I* kd, const T* ab, const I* ldab, \
    const T* anorm, T* rcond, T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pbequ(const char* uplo, const I* n, const I* kd, const T* ab, const I* ldab, R* s, \
    R* scond, R* amax, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pbrfs(const char* uplo, const I* n, const I* kd, const I* nrhs, const T* ab, \
    const I* ldab, const T* afb, const I* ldafb, const T* b, const I* ldb, T* x, const I* ldx, R* ferr, R* berr, \
    T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pbrfs(const char* uplo, const I* n, const I* kd, const I* nrhs, const T* ab, \
    const I* ldab, const T* afb, const I* ldafb, const T* b, const I* ldb, T* x, const I* ldx, T* ferr, T* berr, \
    T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pbstf(const char* uplo, const I* n, const I* kd, T* ab, const I* ldab, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pbsv(const char* uplo, const I* n, const I* kd, const I* nrhs, T* ab, const I* ldab, \
    T* b, const I* ldb, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pbsvx(const char* fact, const char* uplo, const I* n, const I* kd, const I* nrhs, \
    T* ab, const I* ldab, T* afb, const I* ldafb, char* equed, R* s, T* b, const I* ldb, T* x, const I* ldx, \
    R* rcond, R* ferr, R* berr, T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pbsvx(const char* fact, const char* uplo, const I* n, const I* kd, const I* nrhs, \
    T* ab, const I* ldab, T* afb, const I* ldafb, char* equed, T* s, T* b, const I* ldb, T* x, const I* ldx, \
    T* rcond, T* ferr, T* berr, T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pbtf2(const char* uplo, const I* n, const I* kd, T* ab, const I* ldab, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pbtrf(const char* uplo, const I* n, const I* kd, T* ab, const I* ldab, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pbtrs(const char* uplo, const I* n, const I* kd, const I* nrhs, const T* ab, \
    const I* ldab, T* b, const I* ldb, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pftrf(const char* transr, const char* uplo, const I* n, T* a, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pftri(const char* transr, const char* uplo, const I* n, T* a, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pftrs(const char* transr, const char* uplo, const I* n, const I* nrhs, const T* a, \
    T* b, const I* ldb, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pocon(const char* uplo, const I* n, const T* a, const I* lda, const R* anorm, \
    R* rcond, T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pocon(const char* uplo, const I* n, const T* a, const I* lda, const T* anorm, \
    T* rcond, T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##poequ(const I* n, const T* a, const I* lda, R* s, R* scond, R* amax, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##poequb(const I* n, const T* a, const I* lda, R* s, R* scond, R* amax, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##porfs(const char* uplo, const I* n, const I* nrhs, const T* a, const I* lda, \
    const T* af, const I* ldaf, const T* b, const I* ldb, T* x, const I* ldx, R* ferr, R* berr, T* work, R* rwork, \
    I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##porfs(const char* uplo, const I* n, const I* nrhs, const T* a, const I* lda, \
    const T* af, const I* ldaf, const T* b, const I* ldb, T* x, const I* ldx, T* ferr, T* berr, T* work, I* iwork, \
    I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##posv(const char* uplo, const I* n, const I* nrhs, T* a, const I* lda, T* b, \
    const I* ldb, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##posvx(const char* fact, const char* uplo, const I* n, const I* nrhs, T* a, \
    const I* lda, T* af, const I* ldaf, char* equed, R* s, T* b, const I* ldb, T* x, const I* ldx, R* rcond, \
    R* ferr, R* berr, T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##posvx(const char* fact, const char* uplo, const I* n, const I* nrhs, T* a, \
    const I* lda, T* af, const I* ldaf, char* equed, T* s, T* b, const I* ldb, T* x, const I* ldx, T* rcond, \
    T* ferr, T* berr, T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##potf2(const char* uplo, const I* n, T* a, const I* lda, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##potrf(const char* uplo, const I* n, T* a, const I* lda, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##potrf2(const char* uplo, const I* n, T* a, const I* lda, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##potri(const char* uplo, const I* n, T* a, const I* lda, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##potrs(const char* uplo, const I* n, const I* nrhs, const T* a, const I* lda, T* b, \
    const I* ldb, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ppcon(const char* uplo, const I* n, const T* ap, const R* anorm, R* rcond, T* work, \
    R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ppcon(const char* uplo, const I* n, const T* ap, const T* anorm, T* rcond, T* work, \
    I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ppequ(const char* uplo, const I* n, const T* ap, R* s, R* scond, R* amax, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pprfs(const char* uplo, const I* n, const I* nrhs, const T* ap, const T* afp, \
    const T* b, const I* ldb, T* x, const I* ldx, R* ferr, R* berr, T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pprfs(const char* uplo, const I* n, const I* nrhs, const T* ap, const T* afp, \
    const T* b, const I* ldb, T* x, const I* ldx, T* ferr, T* berr, T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ppsv(const char* uplo, const I* n, const I* nrhs, T* ap, T* b, const I* ldb, \
    I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ppsvx(const char* fact, const char* uplo, const I* n, const I* nrhs, T* ap, T* afp, \
    char* equed, R* s, T* b, const I* ldb, T* x, const I* ldx, R* rcond, R* ferr, R* berr, T* work, R* rwork, \
    I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ppsvx(const char* fact, const char* uplo, const I* n, const I* nrhs, T* ap, T* afp, \
    char* equed, T* s, T* b, const I* ldb, T* x, const I* ldx, T* rcond, T* ferr, T* berr, T* work, I* iwork, \
    I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pptrf(const char* uplo, const I* n, T* ap, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pptri(const char* uplo, const I* n, T* ap, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pptrs(const char* uplo, const I* n, const I* nrhs, const T* ap, T* b, const I* ldb, \
    I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pstf2(const char* uplo, const I* n, T* a, const I* lda, I* piv, I* rank, \
    const R* tol, R* work, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pstrf(const char* uplo, const I* n, T* a, const I* lda, I* piv, I* rank, \
    const R* tol, R* work, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ptcon(const I* n, const R* d, const T* e, const R* anorm, R* rcond, R* rwork, \
    I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pteqr(const char* compz, const I* n, R* d, R* e, T* z, const I* ldz, R* work, \
    I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ptrfs(const char* uplo, const I* n, const I* nrhs, const R* d, const T* e, \
    const R* df, const T* ef, const T* b, const I* ldb, T* x, const I* ldx, R* ferr, R* berr, T* work, R* rwork, \
    I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ptrfs(const I* n, const I* nrhs, const T* d, const T* e, const T* df, const T* ef, \
    const T* b, const I* ldb, T* x, const I* ldx, T* ferr, T* berr, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ptsv(const I* n, const I* nrhs, R* d, T* e, T* b, const I* ldb, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ptsvx(const char* fact, const I* n, const I* nrhs, const R* d, const T* e, R* df, \
    T* ef, const T* b, const I* ldb, T* x, const I* ldx, R* rcond, R* ferr, R* berr, T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ptsvx(const char* fact, const I* n, const I* nrhs, const T* d, const T* e, T* df, \
    T* ef, const T* b, const I* ldb, T* x, const I* ldx, T* rcond, T* ferr, T* berr, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pttrf(const I* n, R* d, T* e, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pttrs(const char* uplo, const I* n, const I* nrhs, const R* d, const T* e, T* b, \
    const I* ldb, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##pttrs(const I* n, const I* nrhs, const T* d, const T* e, T* b, const I* ldb, \
    I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ptts2(const I* iuplo, const I* n, const I* nrhs, const R* d, const T* e, T* b, \
    const I* ldb);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##ptts2(const I* n, const I* nrhs, const T* d, const T* e, T* b, const I* ldb);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##rscl(const I* n, const T* sa, T* sx, const I* incx);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hbev(const char* jobz, const char* uplo, const I* n, const I* kd, T* ab, \
    const I* ldab, R* w, T* z, const I* ldz, T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sbev(const char* jobz, const char* uplo, const I* n, const I* kd, T* ab, \
    const I* ldab, T* w, T* z, const I* ldz, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hbev_2stage(const char* jobz, const char* uplo, const I* n, const I* kd, T* ab, \
    const I* ldab, R* w, T* z, const I* ldz, T* work, const I* lwork, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sbev_2stage(const char* jobz, const char* uplo, const I* n, const I* kd, T* ab, \
    const I* ldab, T* w, T* z, const I* ldz, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hbevd(const char* jobz, const char* uplo, const I* n, const I* kd, T* ab, \
    const I* ldab, R* w, T* z, const I* ldz, T* work, const I* lwork, R* rwork, const I* lrwork, I* iwork, \
    const I* liwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sbevd(const char* jobz, const char* uplo, const I* n, const I* kd, T* ab, \
    const I* ldab, T* w, T* z, const I* ldz, T* work, const I* lwork, I* iwork, const I* liwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hbevd_2stage(const char* jobz, const char* uplo, const I* n, const I* kd, T* ab, \
    const I* ldab, R* w, T* z, const I* ldz, T* work, const I* lwork, R* rwork, const I* lrwork, I* iwork, \
    const I* liwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sbevd_2stage(const char* jobz, const char* uplo, const I* n, const I* kd, T* ab, \
    const I* ldab, T* w, T* z, const I* ldz, T* work, const I* lwork, I* iwork, const I* liwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hbevx(const char* jobz, const char* range, const char* uplo, const I* n, \
    const I* kd, T* ab, const I* ldab, T* q, const I* ldq, const R* vl, const R* vu, const I* il, const I* iu, \
    const R* abstol, I* m, R* w, T* z, const I* ldz, T* work, R* rwork, I* iwork, I* ifail, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sbevx(const char* jobz, const char* range, const char* uplo, const I* n, \
    const I* kd, T* ab, const I* ldab, T* q, const I* ldq, const T* vl, const T* vu, const I* il, const I* iu, \
    const T* abstol, I* m, T* w, T* z, const I* ldz, T* work, I* iwork, I* ifail, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hbevx_2stage(const char* jobz, const char* range, const char* uplo, const I* n, \
    const I* kd, T* ab, const I* ldab, T* q, const I* ldq, const R* vl, const R* vu, const I* il, const I* iu, \
    const R* abstol, I* m, R* w, T* z, const I* ldz, T* work, const I* lwork, R* rwork, I* iwork, I* ifail, \
    I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sbevx_2stage(const char* jobz, const char* range, const char* uplo, const I* n, \
    const I* kd, T* ab, const I* ldab, T* q, const I* ldq, const T* vl, const T* vu, const I* il, const I* iu, \
    const T* abstol, I* m, T* w, T* z, const I* ldz, T* work, const I* lwork, I* iwork, I* ifail, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hbgst(const char* vect, const char* uplo, const I* n, const I* ka, const I* kb, \
    T* ab, const I* ldab, const T* bb, const I* ldbb, T* x, const I* ldx, T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sbgst(const char* vect, const char* uplo, const I* n, const I* ka, const I* kb, \
    T* ab, const I* ldab, const T* bb, const I* ldbb, T* x, const I* ldx, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hbgv(const char* jobz, const char* uplo, const I* n, const I* ka, const I* kb, \
    T* ab, const I* ldab, T* bb, const I* ldbb, R* w, T* z, const I* ldz, T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sbgv(const char* jobz, const char* uplo, const I* n, const I* ka, const I* kb, \
    T* ab, const I* ldab, T* bb, const I* ldbb, T* w, T* z, const I* ldz, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hbgvd(const char* jobz, const char* uplo, const I* n, const I* ka, const I* kb, \
    T* ab, const I* ldab, T* bb, const I* ldbb, R* w, T* z, const I* ldz, T* work, const I* lwork, R* rwork, \
    const I* lrwork, I* iwork, const I* liwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sbgvd(const char* jobz, const char* uplo, const I* n, const I* ka, const I* kb, \
    T* ab, const I* ldab, T* bb, const I* ldbb, T* w, T* z, const I* ldz, T* work, const I* lwork, I* iwork, \
    const I* liwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hbgvx(const char* jobz, const char* range, const char* uplo, const I* n, \
    const I* ka, const I* kb, T* ab, const I* ldab, T* bb, const I* ldbb, T* q, const I* ldq, const R* vl, \
    const R* vu, const I* il, const I* iu, const R* abstol, I* m, R* w, T* z, const I* ldz, T* work, R* rwork, \
    I* iwork, I* ifail, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sbgvx(const char* jobz, const char* range, const char* uplo, const I* n, \
    const I* ka, const I* kb, T* ab, const I* ldab, T* bb, const I* ldbb, T* q, const I* ldq, const T* vl, \
    const T* vu, const I* il, const I* iu, const T* abstol, I* m, T* w, T* z, const I* ldz, T* work, I* iwork, \
    I* ifail, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sbmv(const char* uplo, const I* n, const I* k, const T* alpha, const T* a, \
    const I* lda, const T* x, const I* incx, const T* beta, T* y, const I* incy);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sbtrd(const char* vect, const char* uplo, const I* n, const I* kd, T* ab, \
    const I* ldab, R* d, R* e, T* q, const I* ldq, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hbtrd(const char* vect, const char* uplo, const I* n, const I* kd, T* ab, \
    const I* ldab, R* d, R* e, T* q, const I* ldq, T* work, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sfrk(const char* transr, const char* uplo, const char* trans, const I* n, \
    const I* k, const T* alpha, const T* a, const I* lda, const T* beta, T* c);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
OZR_API void ozr_lapack_dsgesv(const int64_t* n, const int64_t* nrhs, double* a, const int64_t* lda, int64_t* ipiv,
    const double* b, const int64_t* ldb, double* x, const int64_t* ldx, double* work, float* swork, int64_t* iter,
    int64_t* info);
/* The real counterpart of zcgesv, with the same path of single precision factors, refinement in
   double and a fallback. It has no rwork and so 13 arguments to the other's 14, which means that
   iter and info stand at other positions; keep this in mind when a call is changed from one to the
   other. On fallback a is overwritten with the double factors, otherwise it comes back unchanged.
   ipiv belongs to the factorization that succeeded, with rows counted from one. */
OZR_API void ozr_lapack_lp64_dsgesv(const int32_t* n, const int32_t* nrhs, double* a, const int32_t* lda,
    int32_t* ipiv, const double* b, const int32_t* ldb, double* x, const int32_t* ldx, double* work, float* swork,
    int32_t* iter, int32_t* info);
/* Estimates the reciprocal condition number of a packed Hermitian matrix from the factors and
   pivots that hptrf left in ap and ipiv. anorm is the norm of the matrix before factoring, so it
   must be computed, with lanhp for instance, before hptrf overwrites ap. The norm of the inverse
   is estimated by a few solves, and rcond is 1 / (anorm * estimate): for the diagonal matrix with
   1 and 4 that is 1 / (4 * 1) = 0.25. A singular factor gives 0. work needs 2 * n elements. */
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hpcon(const char* uplo, const I* n, const T* ap, const I* ipiv, const R* anorm, \
    R* rcond, T* work, I* info);
/* Hermitian routines have complex forms alone. The block after this one declares spcon for c and z
   too, with the same arguments, for matrices that are symmetric without conjugation. The compiler
   can't tell the two apart, so the pairing is up to the caller: factors from hptrf go to hpcon and
   those from sptrf to spcon. The real types have spcon alone, with an iwork that the complex forms
   lack. */
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##spcon(const char* uplo, const I* n, const T* ap, const I* ipiv, const R* anorm, \
    R* rcond, T* work, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##spcon(const char* uplo, const I* n, const T* ap, const I* ipiv, const T* anorm, \
    T* rcond, T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hpev(const char* jobz, const char* uplo, const I* n, T* ap, R* w, T* z, \
    const I* ldz, T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##spev(const char* jobz, const char* uplo, const I* n, T* ap, T* w, T* z, \
    const I* ldz, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hpevd(const char* jobz, const char* uplo, const I* n, T* ap, R* w, T* z, \
    const I* ldz, T* work, const I* lwork, R* rwork, const I* lrwork, I* iwork, const I* liwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##spevd(const char* jobz, const char* uplo, const I* n, T* ap, T* w, T* z, \
    const I* ldz, T* work, const I* lwork, I* iwork, const I* liwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hpevx(const char* jobz, const char* range, const char* uplo, const I* n, T* ap, \
    const R* vl, const R* vu, const I* il, const I* iu, const R* abstol, I* m, R* w, T* z, const I* ldz, T* work, \
    R* rwork, I* iwork, I* ifail, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##spevx(const char* jobz, const char* range, const char* uplo, const I* n, T* ap, \
    const T* vl, const T* vu, const I* il, const I* iu, const T* abstol, I* m, T* w, T* z, const I* ldz, T* work, \
    I* iwork, I* ifail, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##spgst(const I* itype, const char* uplo, const I* n, T* ap, const T* bp, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hpgst(const I* itype, const char* uplo, const I* n, T* ap, const T* bp, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hpgv(const I* itype, const char* jobz, const char* uplo, const I* n, T* ap, T* bp, \
    R* w, T* z, const I* ldz, T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##spgv(const I* itype, const char* jobz, const char* uplo, const I* n, T* ap, T* bp, \
    T* w, T* z, const I* ldz, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hpgvd(const I* itype, const char* jobz, const char* uplo, const I* n, T* ap, T* bp, \
    R* w, T* z, const I* ldz, T* work, const I* lwork, R* rwork, const I* lrwork, I* iwork, const I* liwork, \
    I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##spgvd(const I* itype, const char* jobz, const char* uplo, const I* n, T* ap, T* bp, \
    T* w, T* z, const I* ldz, T* work, const I* lwork, I* iwork, const I* liwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hpgvx(const I* itype, const char* jobz, const char* range, const char* uplo, \
    const I* n, T* ap, T* bp, const R* vl, const R* vu, const I* il, const I* iu, const R* abstol, I* m, R* w, \
    T* z, const I* ldz, T* work, R* rwork, I* iwork, I* ifail, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##spgvx(const I* itype, const char* jobz, const char* range, const char* uplo, \
    const I* n, T* ap, T* bp, const T* vl, const T* vu, const I* il, const I* iu, const T* abstol, I* m, T* w, \
    T* z, const I* ldz, T* work, I* iwork, I* ifail, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##spmv(const char* uplo, const I* n, const T* alpha, const T* ap, const T* x, \
    const I* incx, const T* beta, T* y, const I* incy);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
OZR_API void ozr_lapack_dsposv(const char* uplo, const int64_t* n, const int64_t* nrhs, double* a,
    const int64_t* lda, const double* b, const int64_t* ldb, double* x, const int64_t* ldx, double* work,
    float* swork, int64_t* iter, int64_t* info);
/* The real counterpart of zcposv, again without rwork. The matrix is tried as positive definite
   first in float; if that factorization breaks down, the double one is tried before a failure is
   reported, since rounding to float can spoil a matrix that is barely positive definite. A
   positive info therefore comes from the double factorization. The matrix has to be symmetric, but
   just the triangle named by uplo is read, so the routine can't notice if it isn't. */
OZR_API void ozr_lapack_lp64_dsposv(const char* uplo, const int32_t* n, const int32_t* nrhs, double* a,
    const int32_t* lda, const double* b, const int32_t* ldb, double* x, const int32_t* ldx, double* work,
    float* swork, int32_t* iter, int32_t* info);
/* Adds alpha * x * transpose(x) to a packed complex symmetric matrix, with no conjugation. The
   BLAS routine hpr conjugates, and the results differ: with alpha = 1 and the single element x = i
   this one adds -1 and hpr adds 1. alpha is complex here, while hpr takes a real one to keep the
   matrix Hermitian. In the upper form element (i, j), counted from one, is number i + j * (j - 1)
   / 2 of ap, so (2, 3) is the fifth. */
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##spr(const char* uplo, const I* n, const T* alpha, const T* x, const I* incx, T* ap);
/* The real routines sspr and dspr are part of BLAS, as is the Hermitian hpr; the complex symmetric
   case isn't, and LAPACK supplies it. The same holds for the complex forms of spmv, symv and syr
   in this header. That is why these use the complex list though a symmetric update makes sense for
   real numbers as well. There is no info in the prototype, so a wrong argument can't be reported
   back through it. */
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##spr2(const char* uplo, const I* n, const T* alpha, const T* x, const I* incx, \
    const T* y, const I* incy, T* ap);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hprfs(const char* uplo, const I* n, const I* nrhs, const T* ap, const T* afp, \
    const I* ipiv, const T* b, const I* ldb, T* x, const I* ldx, R* ferr, R* berr, T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sprfs(const char* uplo, const I* n, const I* nrhs, const T* ap, const T* afp, \
    const I* ipiv, const T* b, const I* ldb, T* x, const I* ldx, R* ferr, R* berr, T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sprfs(const char* uplo, const I* n, const I* nrhs, const T* ap, const T* afp, \
    const I* ipiv, const T* b, const I* ldb, T* x, const I* ldx, T* ferr, T* berr, T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##spsv(const char* uplo, const I* n, const I* nrhs, T* ap, I* ipiv, T* b, \
    const I* ldb, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hpsv(const char* uplo, const I* n, const I* nrhs, T* ap, I* ipiv, T* b, \
    const I* ldb, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hpsvx(const char* fact, const char* uplo, const I* n, const I* nrhs, const T* ap, \
    T* afp, I* ipiv, const T* b, const I* ldb, T* x, const I* ldx, R* rcond, R* ferr, R* berr, T* work, R* rwork, \
    I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##spsvx(const char* fact, const char* uplo, const I* n, const I* nrhs, const T* ap, \
    T* afp, I* ipiv, const T* b, const I* ldb, T* x, const I* ldx, R* rcond, R* ferr, R* berr, T* work, R* rwork, \
    I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##spsvx(const char* fact, const char* uplo, const I* n, const I* nrhs, const T* ap, \
    T* afp, I* ipiv, const T* b, const I* ldb, T* x, const I* ldx, T* rcond, T* ferr, T* berr, T* work, I* iwork, \
    I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sptrd(const char* uplo, const I* n, T* ap, R* d, R* e, T* tau, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hptrd(const char* uplo, const I* n, T* ap, R* d, R* e, T* tau, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sptrf(const char* uplo, const I* n, T* ap, I* ipiv, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hptrf(const char* uplo, const I* n, T* ap, I* ipiv, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sptri(const char* uplo, const I* n, T* ap, const I* ipiv, T* work, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hptri(const char* uplo, const I* n, T* ap, const I* ipiv, T* work, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sptrs(const char* uplo, const I* n, const I* nrhs, const T* ap, const I* ipiv, T* b, \
    const I* ldb, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hptrs(const char* uplo, const I* n, const I* nrhs, const T* ap, const I* ipiv, T* b, \
    const I* ldb, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
OZR_API void ozr_lapack_csrscl(const int64_t* n, const float* sa, ozr_complex8* sx, const int64_t* incx);
/* The single precision companion of zdrscl, with a float divisor and a complex vector. The
   stepwise scaling matters sooner here, because the range of float is narrow: with sa = 1e-40 the
   reciprocal would pass the limit of about 3.4e38, while an element of 1e-5 divided by it is 1e35
   and fits. Elements are scaled in place, incx apart, and those between them aren't touched. A
   true quotient out of range still overflows. */
OZR_API void ozr_lapack_lp64_csrscl(const int32_t* n, const float* sa, ozr_complex8* sx, const int32_t* incx);
/* Computes chosen eigenvalues of a symmetric tridiagonal matrix by bisection. range picks all of
   them, those in the half-open interval from vl, excluded, to vu, included, or numbers il to iu
   counted from one. Of eigenvalues 1 and 3, the interval from 1 to 3 holds just the 3. Where e is
   negligible the matrix splits into blocks, described by nsplit, isplit and iblock. With order B
   the results are grouped by block, which stein needs to compute vectors; with E they are sorted
   over the whole matrix. m tells how many entries of w are valid. */
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##stebz(const char* range, const char* order, const I* n, const T* vl, const T* vu, \
    const I* il, const I* iu, const T* abstol, const T* d, const T* e, I* m, I* nsplit, T* w, I* iblock, I* isplit, \
    T* work, I* iwork, I* info);
/* A Hermitian matrix is reduced by hetrd or hptrd to a tridiagonal one with real d and e, so
   complex callers use the real form of their precision here and need no c or z version. The type
   comes back in with the vectors: stein is declared for complex elements as well and takes w,
   iblock and isplit from this routine. Its z then still has to be multiplied by the matrix of the
   reduction. */
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##stedc(const char* compz, const I* n, R* d, R* e, T* z, const I* ldz, T* work, \
    const I* lwork, R* rwork, const I* lrwork, I* iwork, const I* liwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##stedc(const char* compz, const I* n, T* d, T* e, T* z, const I* ldz, T* work, \
    const I* lwork, I* iwork, const I* liwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##stegr(const char* jobz, const char* range, const I* n, R* d, R* e, const R* vl, \
    const R* vu, const I* il, const I* iu, const R* abstol, I* m, R* w, T* z, const I* ldz, I* isuppz, R* work, \
    const I* lwork, I* iwork, const I* liwork, I* info);
OZR_WIDE_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##stein(const I* n, const R* d, const R* e, const I* m, const R* w, const I* iblock, \
    const I* isplit, T* z, const I* ldz, R* work, I* iwork, I* ifail, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##stemr(const char* jobz, const char* range, const I* n, R* d, R* e, const R* vl, \
    const R* vu, const I* il, const I* iu, I* m, R* w, T* z, const I* ldz, const I* nzc, I* isuppz, I* tryrac, \
    R* work, const I* lwork, I* iwork, const I* liwork, I* info);
OZR_WIDE_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##steqr(const char* compz, const I* n, R* d, R* e, T* z, const I* ldz, R* work, \
    I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sterf(const I* n, T* d, T* e, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##stev(const char* jobz, const I* n, T* d, T* e, T* z, const I* ldz, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##stevd(const char* jobz, const I* n, T* d, T* e, T* z, const I* ldz, T* work, \
    const I* lwork, I* iwork, const I* liwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##stevr(const char* jobz, const char* range, const I* n, T* d, T* e, const T* vl, \
    const T* vu, const I* il, const I* iu, const T* abstol, I* m, T* w, T* z, const I* ldz, I* isuppz, T* work, \
    const I* lwork, I* iwork, const I* liwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##stevx(const char* jobz, const char* range, const I* n, T* d, T* e, const T* vl, \
    const T* vu, const I* il, const I* iu, const T* abstol, I* m, T* w, T* z, const I* ldz, T* work, I* iwork, \
    I* ifail, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hecon(const char* uplo, const I* n, const T* a, const I* lda, const I* ipiv, \
    const R* anorm, R* rcond, T* work, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sycon(const char* uplo, const I* n, const T* a, const I* lda, const I* ipiv, \
    const R* anorm, R* rcond, T* work, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sycon(const char* uplo, const I* n, const T* a, const I* lda, const I* ipiv, \
    const T* anorm, T* rcond, T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hecon_3(const char* uplo, const I* n, const T* a, const I* lda, const T* e, \
    const I* ipiv, const R* anorm, R* rcond, T* work, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sycon_3(const char* uplo, const I* n, const T* a, const I* lda, const T* e, \
    const I* ipiv, const R* anorm, R* rcond, T* work, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sycon_3(const char* uplo, const I* n, const T* a, const I* lda, const T* e, \
    const I* ipiv, const T* anorm, T* rcond, T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hecon_rook(const char* uplo, const I* n, const T* a, const I* lda, const I* ipiv, \
    const R* anorm, R* rcond, T* work, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sycon_rook(const char* uplo, const I* n, const T* a, const I* lda, const I* ipiv, \
    const R* anorm, R* rcond, T* work, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sycon_rook(const char* uplo, const I* n, const T* a, const I* lda, const I* ipiv, \
    const T* anorm, T* rcond, T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##syconv(const char* uplo, const char* way, const I* n, T* a, const I* lda, \
    const I* ipiv, T* e, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##syconvf(const char* uplo, const char* way, const I* n, T* a, const I* lda, T* e, \
    I* ipiv, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##syconvf_rook(const char* uplo, const char* way, const I* n, T* a, const I* lda, \
    T* e, const I* ipiv, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##syequb(const char* uplo, const I* n, const T* a, const I* lda, R* s, R* scond, \
    R* amax, T* work, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##heequb(const char* uplo, const I* n, const T* a, const I* lda, R* s, R* scond, \
    R* amax, T* work, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##heev(const char* jobz, const char* uplo, const I* n, T* a, const I* lda, R* w, \
    T* work, const I* lwork, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##syev(const char* jobz, const char* uplo, const I* n, T* a, const I* lda, T* w, \
    T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##heev_2stage(const char* jobz, const char* uplo, const I* n, T* a, const I* lda, \
    R* w, T* work, const I* lwork, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##syev_2stage(const char* jobz, const char* uplo, const I* n, T* a, const I* lda, \
    T* w, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##heevd(const char* jobz, const char* uplo, const I* n, T* a, const I* lda, R* w, \
    T* work, const I* lwork, R* rwork, const I* lrwork, I* iwork, const I* liwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##syevd(const char* jobz, const char* uplo, const I* n, T* a, const I* lda, T* w, \
    T* work, const I* lwork, I* iwork, const I* liwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##heevd_2stage(const char* jobz, const char* uplo, const I* n, T* a, const I* lda, \
    R* w, T* work, const I* lwork, R* rwork, const I* lrwork, I* iwork, const I* liwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##syevd_2stage(const char* jobz, const char* uplo, const I* n, T* a, const I* lda, \
    T* w, T* work, const I* lwork, I* iwork, const I* liwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##heevr(const char* jobz, const char* range, const char* uplo, const I* n, T* a, \
    const I* lda, const R* vl, const R* vu, const I* il, const I* iu, const R* abstol, I* m, R* w, T* z, \
    const I* ldz, I* isuppz, T* work, const I* lwork, R* rwork, const I* lrwork, I* iwork, const I* liwork, \
    I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##syevr(const char* jobz, const char* range, const char* uplo, const I* n, T* a, \
    const I* lda, const T* vl, const T* vu, const I* il, const I* iu, const T* abstol, I* m, T* w, T* z, \
    const I* ldz, I* isuppz, T* work, const I* lwork, I* iwork, const I* liwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##heevr_2stage(const char* jobz, const char* range, const char* uplo, const I* n, \
    T* a, const I* lda, const R* vl, const R* vu, const I* il, const I* iu, const R* abstol, I* m, R* w, T* z, \
    const I* ldz, I* isuppz, T* work, const I* lwork, R* rwork, const I* lrwork, I* iwork, const I* liwork, \
    I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##syevr_2stage(const char* jobz, const char* range, const char* uplo, const I* n, \
    T* a, const I* lda, const T* vl, const T* vu, const I* il, const I* iu, const T* abstol, I* m, T* w, T* z, \
    const I* ldz, I* isuppz, T* work, const I* lwork, I* iwork, const I* liwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##heevx(const char* jobz, const char* range, const char* uplo, const I* n, T* a, \
    const I* lda, const R* vl, const R* vu, const I* il, const I* iu, const R* abstol, I* m, R* w, T* z, \
    const I* ldz, T* work, const I* lwork, R* rwork, I* iwork, I* ifail, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##syevx(const char* jobz, const char* range, const char* uplo, const I* n, T* a, \
    const I* lda, const T* vl, const T* vu, const I* il, const I* iu, const T* abstol, I* m, T* w, T* z, \
    const I* ldz, T* work, const I* lwork, I* iwork, I* ifail, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##heevx_2stage(const char* jobz, const char* range, const char* uplo, const I* n, \
    T* a, const I* lda, const R* vl, const R* vu, const I* il, const I* iu, const R* abstol, I* m, R* w, T* z, \
    const I* ldz, T* work, const I* lwork, R* rwork, I* iwork, I* ifail, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##syevx_2stage(const char* jobz, const char* range, const char* uplo, const I* n, \
    T* a, const I* lda, const T* vl, const T* vu, const I* il, const I* iu, const T* abstol, I* m, T* w, T* z, \
    const I* ldz, T* work, const I* lwork, I* iwork, I* ifail, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sygs2(const I* itype, const char* uplo, const I* n, T* a, const I* lda, T* b, \
    const I* ldb, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hegs2(const I* itype, const char* uplo, const I* n, T* a, const I* lda, T* b, \
    const I* ldb, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sygst(const I* itype, const char* uplo, const I* n, T* a, const I* lda, T* b, \
    const I* ldb, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hegst(const I* itype, const char* uplo, const I* n, T* a, const I* lda, T* b, \
    const I* ldb, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hegv(const I* itype, const char* jobz, const char* uplo, const I* n, T* a, \
    const I* lda, T* b, const I* ldb, R* w, T* work, const I* lwork, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sygv(const I* itype, const char* jobz, const char* uplo, const I* n, T* a, \
    const I* lda, T* b, const I* ldb, T* w, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hegv_2stage(const I* itype, const char* jobz, const char* uplo, const I* n, T* a, \
    const I* lda, T* b, const I* ldb, R* w, T* work, const I* lwork, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sygv_2stage(const I* itype, const char* jobz, const char* uplo, const I* n, T* a, \
    const I* lda, T* b, const I* ldb, T* w, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hegvd(const I* itype, const char* jobz, const char* uplo, const I* n, T* a, \
    const I* lda, T* b, const I* ldb, R* w, T* work, const I* lwork, R* rwork, const I* lrwork, I* iwork, \
    const I* liwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sygvd(const I* itype, const char* jobz, const char* uplo, const I* n, T* a, \
    const I* lda, T* b, const I* ldb, T* w, T* work, const I* lwork, I* iwork, const I* liwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hegvx(const I* itype, const char* jobz, const char* range, const char* uplo, \
    const I* n, T* a, const I* lda, T* b, const I* ldb, const R* vl, const R* vu, const I* il, const I* iu, \
    const R* abstol, I* m, R* w, T* z, const I* ldz, T* work, const I* lwork, R* rwork, I* iwork, I* ifail, \
    I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sygvx(const I* itype, const char* jobz, const char* range, const char* uplo, \
    const I* n, T* a, const I* lda, T* b, const I* ldb, const T* vl, const T* vu, const I* il, const I* iu, \
    const T* abstol, I* m, T* w, T* z, const I* ldz, T* work, const I* lwork, I* iwork, I* ifail, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##symv(const char* uplo, const I* n, const T* alpha, const T* a, const I* lda, \
    const T* x, const I* incx, const T* beta, T* y, const I* incy);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##syr(const char* uplo, const I* n, const T* alpha, const T* x, const I* incx, T* a, \
    const I* lda);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##syr2(const char* uplo, const I* n, const T* alpha, const T* x, const I* incx, \
    const T* y, const I* incy, T* a, const I* lda);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##herfs(const char* uplo, const I* n, const I* nrhs, const T* a, const I* lda, \
    const T* af, const I* ldaf, const I* ipiv, const T* b, const I* ldb, T* x, const I* ldx, R* ferr, R* berr, \
    T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##syrfs(const char* uplo, const I* n, const I* nrhs, const T* a, const I* lda, \
    const T* af, const I* ldaf, const I* ipiv, const T* b, const I* ldb, T* x, const I* ldx, R* ferr, R* berr, \
    T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##syrfs(const char* uplo, const I* n, const I* nrhs, const T* a, const I* lda, \
    const T* af, const I* ldaf, const I* ipiv, const T* b, const I* ldb, T* x, const I* ldx, T* ferr, T* berr, \
    T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sysv(const char* uplo, const I* n, const I* nrhs, T* a, const I* lda, I* ipiv, T* b, \
    const I* ldb, T* work, const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hesv(const char* uplo, const I* n, const I* nrhs, T* a, const I* lda, I* ipiv, T* b, \
    const I* ldb, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sysv_aa(const char* uplo, const I* n, const I* nrhs, T* a, const I* lda, I* ipiv, \
    T* b, const I* ldb, T* work, const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hesv_aa(const char* uplo, const I* n, const I* nrhs, T* a, const I* lda, I* ipiv, \
    T* b, const I* ldb, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sysv_aa_2stage(const char* uplo, const I* n, const I* nrhs, T* a, const I* lda, \
    T* tb, const I* ltb, I* ipiv, I* ipiv2, T* b, const I* ldb, T* work, const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hesv_aa_2stage(const char* uplo, const I* n, const I* nrhs, T* a, const I* lda, \
    T* tb, const I* ltb, I* ipiv, I* ipiv2, T* b, const I* ldb, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sysv_rk(const char* uplo, const I* n, const I* nrhs, T* a, const I* lda, T* e, \
    I* ipiv, T* b, const I* ldb, T* work, const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hesv_rk(const char* uplo, const I* n, const I* nrhs, T* a, const I* lda, T* e, \
    I* ipiv, T* b, const I* ldb, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sysv_rook(const char* uplo, const I* n, const I* nrhs, T* a, const I* lda, I* ipiv, \
    T* b, const I* ldb, T* work, const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hesv_rook(const char* uplo, const I* n, const I* nrhs, T* a, const I* lda, I* ipiv, \
    T* b, const I* ldb, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hesvx(const char* fact, const char* uplo, const I* n, const I* nrhs, const T* a, \
    const I* lda, T* af, const I* ldaf, I* ipiv, const T* b, const I* ldb, T* x, const I* ldx, R* rcond, R* ferr, \
    R* berr, T* work, const I* lwork, R* rwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sysvx(const char* fact, const char* uplo, const I* n, const I* nrhs, const T* a, \
    const I* lda, T* af, const I* ldaf, I* ipiv, const T* b, const I* ldb, T* x, const I* ldx, R* rcond, R* ferr, \
    R* berr, T* work, const I* lwork, R* rwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sysvx(const char* fact, const char* uplo, const I* n, const I* nrhs, const T* a, \
    const I* lda, T* af, const I* ldaf, I* ipiv, const T* b, const I* ldb, T* x, const I* ldx, T* rcond, T* ferr, \
    T* berr, T* work, const I* lwork, I* iwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##syswapr(const char* uplo, const I* n, T* a, const I* lda, const I* i1, const I* i2);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##heswapr(const char* uplo, const I* n, T* a, const I* lda, const I* i1, const I* i2);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytd2(const char* uplo, const I* n, T* a, const I* lda, R* d, R* e, T* tau, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetd2(const char* uplo, const I* n, T* a, const I* lda, R* d, R* e, T* tau, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytf2(const char* uplo, const I* n, T* a, const I* lda, I* ipiv, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetf2(const char* uplo, const I* n, T* a, const I* lda, I* ipiv, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytf2_rk(const char* uplo, const I* n, T* a, const I* lda, T* e, I* ipiv, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetf2_rk(const char* uplo, const I* n, T* a, const I* lda, T* e, I* ipiv, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytf2_rook(const char* uplo, const I* n, T* a, const I* lda, I* ipiv, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetf2_rook(const char* uplo, const I* n, T* a, const I* lda, I* ipiv, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytrd(const char* uplo, const I* n, T* a, const I* lda, R* d, R* e, T* tau, T* work, \
    const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetrd(const char* uplo, const I* n, T* a, const I* lda, R* d, R* e, T* tau, T* work, \
    const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytrd_2stage(const char* vect, const char* uplo, const I* n, T* a, const I* lda, \
    R* d, R* e, T* tau, T* hous2, const I* lhous2, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetrd_2stage(const char* vect, const char* uplo, const I* n, T* a, const I* lda, \
    R* d, R* e, T* tau, T* hous2, const I* lhous2, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetrd_hb2st(const char* stage1, const char* vect, const char* uplo, const I* n, \
    const I* kd, T* ab, const I* ldab, R* d, R* e, T* hous, const I* lhous, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetrd_he2hb(const char* uplo, const I* n, const I* kd, T* a, const I* lda, T* ab, \
    const I* ldab, T* tau, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytrd_sb2st(const char* stage1, const char* vect, const char* uplo, const I* n, \
    const I* kd, T* ab, const I* ldab, T* d, T* e, T* hous, const I* lhous, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytrd_sy2sb(const char* uplo, const I* n, const I* kd, T* a, const I* lda, T* ab, \
    const I* ldab, T* tau, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytrf(const char* uplo, const I* n, T* a, const I* lda, I* ipiv, T* work, \
    const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetrf(const char* uplo, const I* n, T* a, const I* lda, I* ipiv, T* work, \
    const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytrf_aa(const char* uplo, const I* n, T* a, const I* lda, I* ipiv, T* work, \
    const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetrf_aa(const char* uplo, const I* n, T* a, const I* lda, I* ipiv, T* work, \
    const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytrf_aa_2stage(const char* uplo, const I* n, T* a, const I* lda, T* tb, \
    const I* ltb, I* ipiv, I* ipiv2, T* work, const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetrf_aa_2stage(const char* uplo, const I* n, T* a, const I* lda, T* tb, \
    const I* ltb, I* ipiv, I* ipiv2, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytrf_rk(const char* uplo, const I* n, T* a, const I* lda, T* e, I* ipiv, T* work, \
    const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetrf_rk(const char* uplo, const I* n, T* a, const I* lda, T* e, I* ipiv, T* work, \
    const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytrf_rook(const char* uplo, const I* n, T* a, const I* lda, I* ipiv, T* work, \
    const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetrf_rook(const char* uplo, const I* n, T* a, const I* lda, I* ipiv, T* work, \
    const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytri(const char* uplo, const I* n, T* a, const I* lda, const I* ipiv, T* work, \
    I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetri(const char* uplo, const I* n, T* a, const I* lda, const I* ipiv, T* work, \
    I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytri2(const char* uplo, const I* n, T* a, const I* lda, const I* ipiv, T* work, \
    const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetri2(const char* uplo, const I* n, T* a, const I* lda, const I* ipiv, T* work, \
    const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytri2x(const char* uplo, const I* n, T* a, const I* lda, const I* ipiv, T* work, \
    const I* nb, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetri2x(const char* uplo, const I* n, T* a, const I* lda, const I* ipiv, T* work, \
    const I* nb, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytri_3(const char* uplo, const I* n, T* a, const I* lda, const T* e, const I* ipiv, \
    T* work, const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetri_3(const char* uplo, const I* n, T* a, const I* lda, const T* e, const I* ipiv, \
    T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytri_3x(const char* uplo, const I* n, T* a, const I* lda, const T* e, \
    const I* ipiv, T* work, const I* nb, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetri_3x(const char* uplo, const I* n, T* a, const I* lda, const T* e, \
    const I* ipiv, T* work, const I* nb, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytri_rook(const char* uplo, const I* n, T* a, const I* lda, const I* ipiv, T* work, \
    I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetri_rook(const char* uplo, const I* n, T* a, const I* lda, const I* ipiv, T* work, \
    I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytrs(const char* uplo, const I* n, const I* nrhs, const T* a, const I* lda, \
    const I* ipiv, T* b, const I* ldb, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetrs(const char* uplo, const I* n, const I* nrhs, const T* a, const I* lda, \
    const I* ipiv, T* b, const I* ldb, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytrs2(const char* uplo, const I* n, const I* nrhs, T* a, const I* lda, \
    const I* ipiv, T* b, const I* ldb, T* work, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetrs2(const char* uplo, const I* n, const I* nrhs, T* a, const I* lda, \
    const I* ipiv, T* b, const I* ldb, T* work, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytrs_3(const char* uplo, const I* n, const I* nrhs, const T* a, const I* lda, \
    const T* e, const I* ipiv, T* b, const I* ldb, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetrs_3(const char* uplo, const I* n, const I* nrhs, const T* a, const I* lda, \
    const T* e, const I* ipiv, T* b, const I* ldb, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytrs_aa(const char* uplo, const I* n, const I* nrhs, const T* a, const I* lda, \
    const I* ipiv, T* b, const I* ldb, T* work, const I* lwork, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetrs_aa(const char* uplo, const I* n, const I* nrhs, const T* a, const I* lda, \
    const I* ipiv, T* b, const I* ldb, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytrs_aa_2stage(const char* uplo, const I* n, const I* nrhs, const T* a, \
    const I* lda, T* tb, const I* ltb, const I* ipiv, const I* ipiv2, T* b, const I* ldb, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetrs_aa_2stage(const char* uplo, const I* n, const I* nrhs, const T* a, \
    const I* lda, T* tb, const I* ltb, const I* ipiv, const I* ipiv2, T* b, const I* ldb, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##sytrs_rook(const char* uplo, const I* n, const I* nrhs, const T* a, const I* lda, \
    const I* ipiv, T* b, const I* ldb, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##hetrs_rook(const char* uplo, const I* n, const I* nrhs, const T* a, const I* lda, \
    const I* ipiv, T* b, const I* ldb, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tbcon(const char* norm, const char* uplo, const char* diag, const I* n, const I* kd, \
    const T* ab, const I* ldab, R* rcond, T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tbcon(const char* norm, const char* uplo, const char* diag, const I* n, const I* kd, \
    const T* ab, const I* ldab, T* rcond, T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tbrfs(const char* uplo, const char* trans, const char* diag, const I* n, \
    const I* kd, const I* nrhs, const T* ab, const I* ldab, const T* b, const I* ldb, const T* x, const I* ldx, \
    R* ferr, R* berr, T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tbrfs(const char* uplo, const char* trans, const char* diag, const I* n, \
    const I* kd, const I* nrhs, const T* ab, const I* ldab, const T* b, const I* ldb, const T* x, const I* ldx, \
    T* ferr, T* berr, T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tbtrs(const char* uplo, const char* trans, const char* diag, const I* n, \
    const I* kd, const I* nrhs, const T* ab, const I* ldab, T* b, const I* ldb, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tfsm(const char* transr, const char* side, const char* uplo, const char* trans, \
    const char* diag, const I* m, const I* n, const T* alpha, const T* a, T* b, const I* ldb);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tftri(const char* transr, const char* uplo, const char* diag, const I* n, T* a, \
    I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tfttp(const char* transr, const char* uplo, const I* n, const T* arf, T* ap, \
    I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tfttr(const char* transr, const char* uplo, const I* n, const T* arf, T* a, \
    const I* lda, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tgevc(const char* side, const char* howmny, const I* select, const I* n, const T* s, \
    const I* lds, const T* p, const I* ldp, T* vl, const I* ldvl, T* vr, const I* ldvr, const I* mm, I* m, T* work, \
    R* rwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tgevc(const char* side, const char* howmny, const I* select, const I* n, const T* s, \
    const I* lds, const T* p, const I* ldp, T* vl, const I* ldvl, T* vr, const I* ldvr, const I* mm, I* m, T* work, \
    I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tgex2(const I* wantq, const I* wantz, const I* n, T* a, const I* lda, T* b, \
    const I* ldb, T* q, const I* ldq, T* z, const I* ldz, const I* j1, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tgex2(const I* wantq, const I* wantz, const I* n, T* a, const I* lda, T* b, \
    const I* ldb, T* q, const I* ldq, T* z, const I* ldz, const I* j1, const I* n1, const I* n2, T* work, \
    const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tgexc(const I* wantq, const I* wantz, const I* n, T* a, const I* lda, T* b, \
    const I* ldb, T* q, const I* ldq, T* z, const I* ldz, const I* ifst, I* ilst, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tgexc(const I* wantq, const I* wantz, const I* n, T* a, const I* lda, T* b, \
    const I* ldb, T* q, const I* ldq, T* z, const I* ldz, I* ifst, I* ilst, T* work, const I* lwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tgsen(const I* ijob, const I* wantq, const I* wantz, const I* select, const I* n, \
    T* a, const I* lda, T* b, const I* ldb, T* alpha, T* beta, T* q, const I* ldq, T* z, const I* ldz, I* m, R* pl, \
    R* pr, R* dif, T* work, const I* lwork, I* iwork, const I* liwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tgsen(const I* ijob, const I* wantq, const I* wantz, const I* select, const I* n, \
    T* a, const I* lda, T* b, const I* ldb, T* alphar, T* alphai, T* beta, T* q, const I* ldq, T* z, const I* ldz, \
    I* m, T* pl, T* pr, T* dif, T* work, const I* lwork, I* iwork, const I* liwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tgsja(const char* jobu, const char* jobv, const char* jobq, const I* m, const I* p, \
    const I* n, const I* k, const I* l, T* a, const I* lda, T* b, const I* ldb, const R* tola, const R* tolb, \
    R* alpha, R* beta, T* u, const I* ldu, T* v, const I* ldv, T* q, const I* ldq, T* work, I* ncycle, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tgsna(const char* job, const char* howmny, const I* select, const I* n, const T* a, \
    const I* lda, const T* b, const I* ldb, const T* vl, const I* ldvl, const T* vr, const I* ldvr, R* s, R* dif, \
    const I* mm, I* m, T* work, const I* lwork, I* iwork, I* info);
OZR_WIDE_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tgsy2(const char* trans, const I* ijob, const I* m, const I* n, const T* a, \
    const I* lda, const T* b, const I* ldb, T* c, const I* ldc, const T* d, const I* ldd, const T* e, const I* lde, \
    T* f, const I* ldf, R* scale, R* rdsum, R* rdscal, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tgsy2(const char* trans, const I* ijob, const I* m, const I* n, const T* a, \
    const I* lda, const T* b, const I* ldb, T* c, const I* ldc, const T* d, const I* ldd, const T* e, const I* lde, \
    T* f, const I* ldf, T* scale, T* rdsum, T* rdscal, I* iwork, I* pq, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tgsyl(const char* trans, const I* ijob, const I* m, const I* n, const T* a, \
    const I* lda, const T* b, const I* ldb, T* c, const I* ldc, const T* d, const I* ldd, const T* e, const I* lde, \
    T* f, const I* ldf, R* scale, R* dif, T* work, const I* lwork, I* iwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tgsyl(const char* trans, const I* ijob, const I* m, const I* n, const T* a, \
    const I* lda, const T* b, const I* ldb, T* c, const I* ldc, const T* d, const I* ldd, const T* e, const I* lde, \
    T* f, const I* ldf, T* scale, T* dif, T* work, const I* lwork, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tpcon(const char* norm, const char* uplo, const char* diag, const I* n, const T* ap, \
    R* rcond, T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tpcon(const char* norm, const char* uplo, const char* diag, const I* n, const T* ap, \
    T* rcond, T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tplqt(const I* m, const I* n, const I* l, const I* mb, T* a, const I* lda, T* b, \
    const I* ldb, T* t, const I* ldt, T* work, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tplqt2(const I* m, const I* n, const I* l, T* a, const I* lda, T* b, const I* ldb, \
    T* t, const I* ldt, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tpmlqt(const char* side, const char* trans, const I* m, const I* n, const I* k, \
    const I* l, const I* mb, const T* v, const I* ldv, const T* t, const I* ldt, T* a, const I* lda, T* b, \
    const I* ldb, T* work, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tpmqrt(const char* side, const char* trans, const I* m, const I* n, const I* k, \
    const I* l, const I* nb, const T* v, const I* ldv, const T* t, const I* ldt, T* a, const I* lda, T* b, \
    const I* ldb, T* work, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tpqrt(const I* m, const I* n, const I* l, const I* nb, T* a, const I* lda, T* b, \
    const I* ldb, T* t, const I* ldt, T* work, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tpqrt2(const I* m, const I* n, const I* l, T* a, const I* lda, T* b, const I* ldb, \
    T* t, const I* ldt, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tprfb(const char* side, const char* trans, const char* direct, const char* storev, \
    const I* m, const I* n, const I* k, const I* l, const T* v, const I* ldv, const T* t, const I* ldt, T* a, \
    const I* lda, T* b, const I* ldb, T* work, const I* ldwork);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tprfs(const char* uplo, const char* trans, const char* diag, const I* n, \
    const I* nrhs, const T* ap, const T* b, const I* ldb, const T* x, const I* ldx, R* ferr, R* berr, T* work, \
    R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tprfs(const char* uplo, const char* trans, const char* diag, const I* n, \
    const I* nrhs, const T* ap, const T* b, const I* ldb, const T* x, const I* ldx, T* ferr, T* berr, T* work, \
    I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tptri(const char* uplo, const char* diag, const I* n, T* ap, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tptrs(const char* uplo, const char* trans, const char* diag, const I* n, \
    const I* nrhs, const T* ap, T* b, const I* ldb, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tpttf(const char* transr, const char* uplo, const I* n, const T* ap, T* arf, \
    I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tpttr(const char* uplo, const I* n, const T* ap, T* a, const I* lda, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##trcon(const char* norm, const char* uplo, const char* diag, const I* n, const T* a, \
    const I* lda, R* rcond, T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##trcon(const char* norm, const char* uplo, const char* diag, const I* n, const T* a, \
    const I* lda, T* rcond, T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##trevc(const char* side, const char* howmny, const I* select, const I* n, T* t, \
    const I* ldt, T* vl, const I* ldvl, T* vr, const I* ldvr, const I* mm, I* m, T* work, R* rwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##trevc(const char* side, const char* howmny, I* select, const I* n, const T* t, \
    const I* ldt, T* vl, const I* ldvl, T* vr, const I* ldvr, const I* mm, I* m, T* work, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##trevc3(const char* side, const char* howmny, const I* select, const I* n, T* t, \
    const I* ldt, T* vl, const I* ldvl, T* vr, const I* ldvr, const I* mm, I* m, T* work, const I* lwork, R* rwork, \
    const I* lrwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##trevc3(const char* side, const char* howmny, I* select, const I* n, const T* t, \
    const I* ldt, T* vl, const I* ldvl, T* vr, const I* ldvr, const I* mm, I* m, T* work, const I* lwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##trexc(const char* compq, const I* n, T* t, const I* ldt, T* q, const I* ldq, \
    const I* ifst, const I* ilst, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##trexc(const char* compq, const I* n, T* t, const I* ldt, T* q, const I* ldq, \
    I* ifst, I* ilst, T* work, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##trrfs(const char* uplo, const char* trans, const char* diag, const I* n, \
    const I* nrhs, const T* a, const I* lda, const T* b, const I* ldb, const T* x, const I* ldx, R* ferr, R* berr, \
    T* work, R* rwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##trrfs(const char* uplo, const char* trans, const char* diag, const I* n, \
    const I* nrhs, const T* a, const I* lda, const T* b, const I* ldb, const T* x, const I* ldx, T* ferr, T* berr, \
    T* work, I* iwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##trsen(const char* job, const char* compq, const I* select, const I* n, T* t, \
    const I* ldt, T* q, const I* ldq, T* w, I* m, R* s, R* sep, T* work, const I* lwork, I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##trsen(const char* job, const char* compq, const I* select, const I* n, T* t, \
    const I* ldt, T* q, const I* ldq, T* wr, T* wi, I* m, T* s, T* sep, T* work, const I* lwork, I* iwork, \
    const I* liwork, I* info);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##trsna(const char* job, const char* howmny, const I* select, const I* n, const T* t, \
    const I* ldt, const T* vl, const I* ldvl, const T* vr, const I* ldvr, R* s, R* sep, const I* mm, I* m, T* work, \
    const I* ldwork, R* rwork, I* info);
OZR_WIDE_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##trsna(const char* job, const char* howmny, const I* select, const I* n, const T* t, \
    const I* ldt, const T* vl, const I* ldvl, const T* vr, const I* ldvr, T* s, T* sep, const I* mm, I* m, T* work, \
    const I* ldwork, I* iwork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##trsyl(const char* trana, const char* tranb, const I* isgn, const I* m, const I* n, \
    const T* a, const I* lda, const T* b, const I* ldb, T* c, const I* ldc, R* scale, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##trsyl3(const char* trana, const char* tranb, const I* isgn, const I* m, const I* n, \
    const T* a, const I* lda, const T* b, const I* ldb, T* c, const I* ldc, R* scale, R* swork, I* ldswork, \
    I* info);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##trsyl3(const char* trana, const char* tranb, const I* isgn, const I* m, const I* n, \
    const T* a, const I* lda, const T* b, const I* ldb, T* c, const I* ldc, R* scale, I* iwork, const I* liwork, \
    R* swork, I* ldswork, I* info);
OZR_WIDE_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##trti2(const char* uplo, const char* diag, const I* n, T* a, const I* lda, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##trtri(const char* uplo, const char* diag, const I* n, T* a, const I* lda, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##trtrs(const char* uplo, const char* trans, const char* diag, const I* n, \
    const I* nrhs, const T* a, const I* lda, T* b, const I* ldb, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##trttf(const char* transr, const char* uplo, const I* n, const T* a, const I* lda, \
    T* arf, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##trttp(const char* uplo, const I* n, const T* a, const I* lda, T* ap, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tzrqf(const I* m, const I* n, T* a, const I* lda, T* tau, I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_lapack_##P##tzrzf(const I* m, const I* n, T* a, const I* lda, T* tau, T* work, const I* lwork, \
    I* info);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
OZR_API double ozr_lapack_dzsum1(const int64_t* n, const ozr_complex16* cx, const int64_t* incx);
/* The double precision companion of scsum1, adding true absolute values: 3 + 4i and 6 - 8i give 5
   + 10 = 15, where dzasum would give 7 + 14 = 21. The result is a double returned by value in both
   widths. This is the last prototype. The list macros undefined after it aren't needed once they
   have been expanded, and removing them keeps names such as OZR_ALL free for headers included
   later. */
OZR_API double ozr_lapack_lp64_dzsum1(const int32_t* n, const ozr_complex16* cx, const int32_t* incx);
#undef OZR_WIDE_ALL
#undef OZR_WIDE_COMPLEX
#undef OZR_WIDE_REAL
#undef OZR_ALL
#undef OZR_COMPLEX
#undef OZR_REAL

/* Pairs with OZR_BEGIN_DECLARATIONS near the top, so new prototypes belong before this line. Both
   stand inside the include guard, and a second inclusion skips the two together, never leaving one
   without the other. The macros come from types.h and, unlike the lists, aren't undefined here. */
OZR_END_DECLARATIONS

#endif
