/* Every routine of BLAS, with its arguments in Fortran. Made by routines.awk from blas.routines.
 *
 * P is the letter of the element type T: s, d, c or z; R is the real type of the same precision. With lp64_ before
 * that letter the integers I have 32 bits, else 64. A complex result is stored where the first argument points.
 * ozr/blas.h describes the routines that this library adds threads to. */
/* clang-format off */
#ifndef OZR_BLAS_CORE_H
#define OZR_BLAS_CORE_H

#include "types.h"

/* Declares C entry points for BLAS routines, with every argument passed by address as Fortran
   does. The list macros OZR_REAL, OZR_COMPLEX and OZR_ALL call the macro they are given once per
   variant, with the name prefix, element type, real type and integer type. For each routine
   OZR_ROUTINE is defined as one prototype, handed to a list, and undefined so that the next
   routine can reuse the name. Routines whose name or mix of types does not fit this pattern are
   written out by hand, the 64-bit form before the 32-bit one. The list macros are undefined at the
   end, so they do not reach the files that include this header. */
OZR_BEGIN_DECLARATIONS

#define OZR_WIDE_REAL(X) X(s, float, float, int64_t) X(d, double, double, int64_t)
#define OZR_WIDE_COMPLEX(X) X(c, ozr_complex8, float, int64_t) X(z, ozr_complex16, double, int64_t)
#define OZR_REAL(X) OZR_WIDE_REAL(X) X(lp64_s, float, float, int32_t) X(lp64_d, double, double, int32_t)
#define OZR_COMPLEX(X) \
  OZR_WIDE_COMPLEX(X) X(lp64_c, ozr_complex8, float, int32_t) X(lp64_z, ozr_complex16, double, int32_t)
#define OZR_WIDE_ALL(X) OZR_WIDE_REAL(X) OZR_WIDE_COMPLEX(X)
#define OZR_ALL(X) OZR_REAL(X) OZR_COMPLEX(X)

#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##axpy(const I* n, const T* alpha, const T* x, const I* incx, T* y, const I* incy);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##axpby(const I* n, const T* alpha, const T* x, const I* incx, const T* beta, T* y, \
    const I* incy);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##copy(const I* n, const T* x, const I* incx, T* y, const I* incy);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##swap(const I* n, T* x, const I* incx, T* y, const I* incy);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##scal(const I* n, const T* alpha, T* x, const I* incx);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
OZR_API void ozr_blas_csscal(const int64_t* n, const float* alpha, ozr_complex8* x, const int64_t* incx);
/* A real factor scales a complex vector here, so alpha is a float while x is complex. The lists
   cannot produce this: prefix c gives cscal, whose alpha has the element type. The integers travel
   by address, so their width must match the chosen name: the form without lp64_ reads eight bytes
   through n and incx, this one four. */
OZR_API void ozr_blas_lp64_csscal(const int32_t* n, const float* alpha, ozr_complex8* x, const int32_t* incx);
/* The double precision pair of the same mixed scaling. The first letter, z, is the type of the
   vector and the second, d, that of the factor. */
OZR_API void ozr_blas_zdscal(const int64_t* n, const double* alpha, ozr_complex16* x, const int64_t* incx);
OZR_API void ozr_blas_lp64_zdscal(const int32_t* n, const double* alpha, ozr_complex16* x, const int32_t* incx);
/* A plane rotation updates x and y together, so neither is const. The cosine is an R and the sine
   a T: for a complex prefix c stays real while s is complex. In BLAS terms each pair becomes c*x +
   s*y and c*y - conj(s)*x, where the conjugate matters only for complex s. */
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##rot(const I* n, T* x, const I* incx, T* y, const I* incy, const R* c, const T* s);
/* OZR_ALL expands to eight prototypes, four real and four complex. The entry (lp64_c,
   ozr_complex8, float, int32_t), for one, gives ozr_blas_lp64_crot with 32-bit n, incx and incy, a
   float c and an ozr_complex8 s. The #undef after it is required, because defining a macro again
   with another body is an error in C. */
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
OZR_API void ozr_blas_csrot(const int64_t* n, ozr_complex8* x, const int64_t* incx, ozr_complex8* y,
    const int64_t* incy, const float* c, const float* s);
/* Unlike crot from the list above, this form takes a real sine as well as a real cosine. Real and
   imaginary parts are then rotated independently, as if they were separate real vectors. */
OZR_API void ozr_blas_lp64_csrot(const int32_t* n, ozr_complex8* x, const int32_t* incx, ozr_complex8* y,
    const int32_t* incy, const float* c, const float* s);
/* The double precision counterpart: ozr_complex16 vectors with both rotation coefficients double.
   A caller with a complex sine needs zrot instead. */
OZR_API void ozr_blas_zdrot(const int64_t* n, ozr_complex16* x, const int64_t* incx, ozr_complex16* y,
    const int64_t* incy, const double* c, const double* s);
OZR_API void ozr_blas_lp64_zdrot(const int32_t* n, ozr_complex16* x, const int32_t* incx, ozr_complex16* y,
    const int32_t* incy, const double* c, const double* s);
/* Builds the rotation that turns the pair (a, b) into (r, 0). There is no length or increment, as
   it works on two scalars. The results are c and s, and a is overwritten with r, so a caller that
   still needs the old a must save it. For real a = 3 and b = 4 this gives c = 0.6, s = 0.8 and r =
   5. */
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##rotg(T* a, T* b, R* c, T* s);
/* The types of c and s match those that rot takes for the same prefix, so the output can be passed
   on by the same pointers. The modified rotations that follow, rotm and rotmg, use OZR_REAL
   because BLAS defines them for real elements only. */
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##rotm(const I* n, T* x, const I* incx, T* y, const I* incy, const T* param);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##rotmg(T* d1, T* d2, T* x1, const T* y1, T* param);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_blas_##P##dot(const I* n, const T* x, const I* incx, const T* y, const I* incy);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
OZR_API double ozr_blas_dsdot(const int64_t* n, const float* x, const int64_t* incx, const float* y,
    const int64_t* incy);
/* The vectors are float but products are summed and returned in double, a mix that the dot
   prototype cannot express since its result has the element type. With x = {16777216, 1,
   -16777216} and y all ones, a float sum from left to right loses the 1 and gives 0, while the
   double sum gives 1. */
OZR_API double ozr_blas_lp64_dsdot(const int32_t* n, const float* x, const int32_t* incx, const float* y,
    const int32_t* incy);
/* Adds sb to a dot product accumulated in double, and rounds to float only at the end. By the BLAS
   definition the result is sb itself when n is zero or less. */
OZR_API float ozr_blas_sdsdot(const int64_t* n, const float* sb, const float* x, const int64_t* incx,
    const float* y, const int64_t* incy);
/* Only n, incx and incy change with the integer width; sb stays a float. Since sb and x are both
   const float*, a compiler does not notice when they are swapped: sb comes directly after n. */
OZR_API float ozr_blas_lp64_sdsdot(const int32_t* n, const float* sb, const float* x, const int32_t* incx,
    const float* y, const int32_t* incy);
/* The complex result goes through a pointer because compilers differ in how a Fortran function
   returns a complex value. This shifts n to the second place, unlike in the real dot. dotu
   multiplies the elements as they are, without conjugating either vector. */
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##dotu(T* result, const I* n, const T* x, const I* incx, const T* y, const I* incy);
/* Gives the c and z prefixes in both integer widths; the real types have dot instead. The dotc
   prototype below has the same arguments but conjugates x. For one element x = y = i, dotu stores
   -1 and dotc stores 1, so the two cannot replace each other. */
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##dotc(T* result, const I* n, const T* x, const I* incx, const T* y, const I* incy);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_blas_##P##nrm2(const I* n, const T* x, const I* incx);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API R ozr_blas_##P##asum(const I* n, const T* x, const I* incx);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
OZR_API float ozr_blas_scnrm2(const int64_t* n, const ozr_complex8* x, const int64_t* incx);
/* The norm of a complex vector is real, so the name starts with the letter of the result, followed
   by that of the elements. That is why nrm2 and asum use only OZR_REAL above and the complex forms
   are spelled out. For the single element 3+4i the norm is 5. */
OZR_API float ozr_blas_lp64_scnrm2(const int32_t* n, const ozr_complex8* x, const int32_t* incx);
/* Adds |re| + |im| for each element, not its modulus: the single element 3+4i gives 7, where
   scnrm2 gives 5. */
OZR_API float ozr_blas_scasum(const int64_t* n, const ozr_complex8* x, const int64_t* incx);
OZR_API float ozr_blas_lp64_scasum(const int32_t* n, const ozr_complex8* x, const int32_t* incx);
/* Here d is the result and z the elements, the reverse of the letter order in zdscal, where the
   vector comes first. */
OZR_API double ozr_blas_dznrm2(const int64_t* n, const ozr_complex16* x, const int64_t* incx);
OZR_API double ozr_blas_lp64_dznrm2(const int32_t* n, const ozr_complex16* x, const int32_t* incx);
OZR_API double ozr_blas_dzasum(const int64_t* n, const ozr_complex16* x, const int64_t* incx);
OZR_API double ozr_blas_lp64_dzasum(const int32_t* n, const ozr_complex16* x, const int32_t* incx);
/* Returns the position of the element with the largest absolute value, counted from 1 as in
   Fortran, and 0 when n or incx is less than 1. Among equals the first wins: {1, -5, 5} gives 2.
   The position counts elements, not storage, so a C caller finds element k at x[(k - 1) * incx]. */
OZR_API int64_t ozr_blas_isamax(const int64_t* n, const float* x, const int64_t* incx);
/* The result has the width of n, so a position always fits the type in which the length was given. */
OZR_API int32_t ozr_blas_lp64_isamax(const int32_t* n, const float* x, const int32_t* incx);
/* The search for the smallest absolute value instead: {3, -1, 2} gives 2. It is a common
   extension, not part of the reference BLAS. */
OZR_API int64_t ozr_blas_isamin(const int64_t* n, const float* x, const int64_t* incx);
OZR_API int32_t ozr_blas_lp64_isamin(const int32_t* n, const float* x, const int32_t* incx);
OZR_API int64_t ozr_blas_idamax(const int64_t* n, const double* x, const int64_t* incx);
OZR_API int32_t ozr_blas_lp64_idamax(const int32_t* n, const double* x, const int32_t* incx);
OZR_API int64_t ozr_blas_idamin(const int64_t* n, const double* x, const int64_t* incx);
OZR_API int32_t ozr_blas_lp64_idamin(const int32_t* n, const double* x, const int32_t* incx);
/* Complex elements are compared by |re| + |im|, not by modulus. Of 3+4i and 5.5, the first is
   chosen, as 7 exceeds 5.5, although its modulus is only 5. */
OZR_API int64_t ozr_blas_icamax(const int64_t* n, const ozr_complex8* x, const int64_t* incx);
OZR_API int32_t ozr_blas_lp64_icamax(const int32_t* n, const ozr_complex8* x, const int32_t* incx);
OZR_API int64_t ozr_blas_icamin(const int64_t* n, const ozr_complex8* x, const int64_t* incx);
OZR_API int32_t ozr_blas_lp64_icamin(const int32_t* n, const ozr_complex8* x, const int32_t* incx);
OZR_API int64_t ozr_blas_izamax(const int64_t* n, const ozr_complex16* x, const int64_t* incx);
OZR_API int32_t ozr_blas_lp64_izamax(const int32_t* n, const ozr_complex16* x, const int32_t* incx);
OZR_API int64_t ozr_blas_izamin(const int64_t* n, const ozr_complex16* x, const int64_t* incx);
OZR_API int32_t ozr_blas_lp64_izamin(const int32_t* n, const ozr_complex16* x, const int32_t* incx);
/* Returns |re| + |im| of one number, the measure by which scasum adds and icamax compares. No
   integer is involved, so the lp64_ form has the same signature and differs in name only. */
OZR_API float ozr_blas_scabs1(const ozr_complex8* z);
OZR_API float ozr_blas_lp64_scabs1(const ozr_complex8* z);
OZR_API double ozr_blas_dcabs1(const ozr_complex16* z);
OZR_API double ozr_blas_lp64_dcabs1(const ozr_complex16* z);
/* Matrices are stored by columns: a(i, j), counted from 0, is a[i + j * lda], so with lda = 4 the
   element (1, 2) is a[9]. lda must be at least m, and at least 1. With trans 'N' x has n elements
   and y has m; transposed, the two swap. When beta is 0, y need not be set beforehand. The option
   letters are passed as plain pointers, with no hidden string lengths as some Fortran compilers
   add. */
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##gemv(const char* trans, const I* m, const I* n, const T* alpha, const T* a, \
    const I* lda, const T* x, const I* incx, const T* beta, T* y, const I* incy);
/* One list suffices when the name and argument pattern are shared by all types. Below, OZR_REAL
   and OZR_COMPLEX take turns where real and complex names differ, as in symv and hemv. syrk and
   syr2k are declared once through each of these lists, which share no prefix, so no name appears
   twice. In her, hpr and herk alpha is an R, since a complex factor would make the diagonal of a
   Hermitian result complex; her2k keeps a complex alpha but a real beta. */
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##gbmv(const char* trans, const I* m, const I* n, const I* kl, const I* ku, \
    const T* alpha, const T* a, const I* lda, const T* x, const I* incx, const T* beta, T* y, const I* incy);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##ger(const I* m, const I* n, const T* alpha, const T* x, const I* incx, const T* y, \
    const I* incy, T* a, const I* lda);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##geru(const I* m, const I* n, const T* alpha, const T* x, const I* incx, const T* y, \
    const I* incy, T* a, const I* lda);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##gerc(const I* m, const I* n, const T* alpha, const T* x, const I* incx, const T* y, \
    const I* incy, T* a, const I* lda);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##symv(const char* uplo, const I* n, const T* alpha, const T* a, const I* lda, \
    const T* x, const I* incx, const T* beta, T* y, const I* incy);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##hemv(const char* uplo, const I* n, const T* alpha, const T* a, const I* lda, \
    const T* x, const I* incx, const T* beta, T* y, const I* incy);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##sbmv(const char* uplo, const I* n, const I* k, const T* alpha, const T* a, \
    const I* lda, const T* x, const I* incx, const T* beta, T* y, const I* incy);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##hbmv(const char* uplo, const I* n, const I* k, const T* alpha, const T* a, \
    const I* lda, const T* x, const I* incx, const T* beta, T* y, const I* incy);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##spmv(const char* uplo, const I* n, const T* alpha, const T* ap, const T* x, \
    const I* incx, const T* beta, T* y, const I* incy);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##hpmv(const char* uplo, const I* n, const T* alpha, const T* ap, const T* x, \
    const I* incx, const T* beta, T* y, const I* incy);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##syr(const char* uplo, const I* n, const R* alpha, const T* x, const I* incx, T* a, \
    const I* lda);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##her(const char* uplo, const I* n, const R* alpha, const T* x, const I* incx, T* a, \
    const I* lda);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##spr(const char* uplo, const I* n, const R* alpha, const T* x, const I* incx, T* ap);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##hpr(const char* uplo, const I* n, const R* alpha, const T* x, const I* incx, T* ap);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##syr2(const char* uplo, const I* n, const T* alpha, const T* x, const I* incx, \
    const T* y, const I* incy, T* a, const I* lda);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##her2(const char* uplo, const I* n, const T* alpha, const T* x, const I* incx, \
    const T* y, const I* incy, T* a, const I* lda);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##spr2(const char* uplo, const I* n, const T* alpha, const T* x, const I* incx, \
    const T* y, const I* incy, T* ap);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##hpr2(const char* uplo, const I* n, const T* alpha, const T* x, const I* incx, \
    const T* y, const I* incy, T* ap);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##trmv(const char* uplo, const char* trans, const char* diag, const I* n, const T* a, \
    const I* lda, T* x, const I* incx);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##trsv(const char* uplo, const char* trans, const char* diag, const I* n, const T* a, \
    const I* lda, T* x, const I* incx);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##tbmv(const char* uplo, const char* trans, const char* diag, const I* n, const I* k, \
    const T* a, const I* lda, T* x, const I* incx);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##tbsv(const char* uplo, const char* trans, const char* diag, const I* n, const I* k, \
    const T* a, const I* lda, T* x, const I* incx);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##tpmv(const char* uplo, const char* trans, const char* diag, const I* n, const T* ap, \
    T* x, const I* incx);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##tpsv(const char* uplo, const char* trans, const char* diag, const I* n, const T* ap, \
    T* x, const I* incx);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##gemm(const char* transa, const char* transb, const I* m, const I* n, const I* k, \
    const T* alpha, const T* a, const I* lda, const T* b, const I* ldb, const T* beta, T* c, const I* ldc);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##gemm3m(const char* transa, const char* transb, const I* m, const I* n, const I* k, \
    const T* alpha, const T* a, const I* lda, const T* b, const I* ldb, const T* beta, T* c, const I* ldc);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##symm(const char* side, const char* uplo, const I* m, const I* n, const T* alpha, \
    const T* a, const I* lda, const T* b, const I* ldb, const T* beta, T* c, const I* ldc);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##hemm(const char* side, const char* uplo, const I* m, const I* n, const T* alpha, \
    const T* a, const I* lda, const T* b, const I* ldb, const T* beta, T* c, const I* ldc);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##syrk(const char* uplo, const char* trans, const I* n, const I* k, const T* alpha, \
    const T* a, const I* lda, const T* beta, T* c, const I* ldc);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##syrk(const char* uplo, const char* trans, const I* n, const I* k, const T* alpha, \
    const T* a, const I* lda, const T* beta, T* c, const I* ldc);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##herk(const char* uplo, const char* trans, const I* n, const I* k, const R* alpha, \
    const T* a, const I* lda, const R* beta, T* c, const I* ldc);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##syr2k(const char* uplo, const char* trans, const I* n, const I* k, const T* alpha, \
    const T* a, const I* lda, const T* b, const I* ldb, const T* beta, T* c, const I* ldc);
OZR_REAL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##syr2k(const char* uplo, const char* trans, const I* n, const I* k, const T* alpha, \
    const T* a, const I* lda, const T* b, const I* ldb, const T* beta, T* c, const I* ldc);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##her2k(const char* uplo, const char* trans, const I* n, const I* k, const T* alpha, \
    const T* a, const I* lda, const T* b, const I* ldb, const R* beta, T* c, const I* ldc);
OZR_COMPLEX(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##trmm(const char* side, const char* uplo, const char* transa, const char* diag, \
    const I* m, const I* n, const T* alpha, const T* a, const I* lda, T* b, const I* ldb);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#define OZR_ROUTINE(P, T, R, I) \
  OZR_API void ozr_blas_##P##trsm(const char* side, const char* uplo, const char* transa, const char* diag, \
    const I* m, const I* n, const T* alpha, const T* a, const I* lda, T* b, const I* ldb);
OZR_ALL(OZR_ROUTINE)
#undef OZR_ROUTINE
#undef OZR_WIDE_ALL
#undef OZR_WIDE_COMPLEX
#undef OZR_WIDE_REAL
#undef OZR_ALL
#undef OZR_COMPLEX
#undef OZR_REAL

OZR_END_DECLARATIONS

#endif
