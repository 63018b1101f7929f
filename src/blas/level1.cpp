// The exported vector routines.

#include "src/blas/level1.h"

#include "ozr/blas.h"

// Each wrapper dereferences its size, stride and scalar pointers before the kernel template runs,
// so those pointers must be readable even when n is 0. None of them passes a thread count:
// vector_threads, which is 1, applies, vector_parts then answers 1, and the whole vector is worked
// on by the calling thread. The routines that write a vector return at once for n <= 0. The two
// index searches count from 1 and answer 0 when n or incx is not positive, so a caller indexing
// from 0 has to test for 0 before subtracting 1.
#define OZR_EXPORT_VECTORS(p, T)                                                                             \
  void ozr_blas_##p##axpy(const int64_t* n, const T* alpha, const T* x, const int64_t* incx, T* y,           \
                          const int64_t* incy) {                                                             \
    ozr::blas::axpy(*n, *alpha, x, *incx, y, *incy);                                                         \
  }                                                                                                          \
  void ozr_blas_##p##axpby(const int64_t* n, const T* alpha, const T* x, const int64_t* incx, const T* beta, \
                           T* y, const int64_t* incy) {                                                      \
    ozr::blas::axpby(*n, *alpha, x, *incx, *beta, y, *incy);                                                 \
  }                                                                                                          \
  void ozr_blas_##p##copy(const int64_t* n, const T* x, const int64_t* incx, T* y, const int64_t* incy) {    \
    ozr::blas::copy(*n, x, *incx, y, *incy);                                                                 \
  }                                                                                                          \
  void ozr_blas_##p##swap(const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy) {          \
    ozr::blas::swap(*n, x, *incx, y, *incy);                                                                 \
  }                                                                                                          \
  void ozr_blas_##p##scal(const int64_t* n, const T* alpha, T* x, const int64_t* incx) {                     \
    ozr::blas::scal(*n, *alpha, x, *incx);                                                                   \
  }                                                                                                          \
  int64_t ozr_blas_i##p##amax(const int64_t* n, const T* x, const int64_t* incx) {                           \
    return ozr::blas::iamax(*n, x, *incx);                                                                   \
  }                                                                                                          \
  int64_t ozr_blas_i##p##amin(const int64_t* n, const T* x, const int64_t* incx) {                           \
    return ozr::blas::iamin(*n, x, *incx);                                                                   \
  }
// Each expansion pastes its prefix into the names, so with c as p the macro yields ozr_blas_caxpy
// and ozr_blas_icamax. The routines stamped out here have one signature for real and complex
// elements alike. Rotations, inner products, sums and norms are exported by macros of their own,
// because the type of a scalar or of the result differs from the element type there, or because
// the routine exists for real vectors alone.
OZR_FOR_ALL_TYPES(OZR_EXPORT_VECTORS)

#define OZR_EXPORT_ROTATION(name, T, R, S)                                                                 \
  void ozr_blas_##name(const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy, const R* c, \
                       const S* s) {                                                                       \
    ozr::blas::rot(*n, x, *incx, y, *incy, *c, *s);                                                        \
  }
OZR_EXPORT_ROTATION(srot, float, float, float)
OZR_EXPORT_ROTATION(drot, double, double, double)
OZR_EXPORT_ROTATION(crot, ozr_complex8, float, ozr_complex8)
OZR_EXPORT_ROTATION(zrot, ozr_complex16, double, ozr_complex16)
OZR_EXPORT_ROTATION(csrot, ozr_complex8, float, float)
OZR_EXPORT_ROTATION(zdrot, ozr_complex16, double, double)

#define OZR_EXPORT_REAL_VECTORS(p, T)                                                                       \
  void ozr_blas_##p##rotm(const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy,           \
                          const T* param) {                                                                 \
    ozr::blas::rotm(*n, x, *incx, y, *incy, param);                                                         \
  }                                                                                                         \
  T ozr_blas_##p##dot(const int64_t* n, const T* x, const int64_t* incx, const T* y, const int64_t* incy) { \
    return ozr::blas::dot(*n, x, *incx, y, *incy);                                                          \
  }                                                                                                         \
  T ozr_blas_##p##asum(const int64_t* n, const T* x, const int64_t* incx) {                                 \
    return ozr::blas::asum(*n, x, *incx);                                                                   \
  }                                                                                                         \
  T ozr_blas_##p##nrm2(const int64_t* n, const T* x, const int64_t* incx) {                                 \
    return ozr::blas::nrm2(*n, x, *incx);                                                                   \
  }
OZR_FOR_REAL_TYPES(OZR_EXPORT_REAL_VECTORS)

double ozr_blas_dsdot(const int64_t* n, const float* x, const int64_t* incx, const float* y,
                      const int64_t* incy) {
  // A product of two floats needs at most 48 significant bits and double holds 53, so summing in
  // double leaves rounding to the additions. Unlike the routines that write a vector, a reduction
  // has no early return for n <= 0: the kernel gets the slice from 0 to n and decides the result
  // for an empty vector.
  return ozr::blas::dsdot(*n, x, *incx, y, *incy);
}
// The start value sb is read through its pointer and takes part in the accumulation, while the
// result comes back as a float. A caller who needs the sum in double uses dsdot and adds the start
// value itself.
float ozr_blas_sdsdot(const int64_t* n, const float* sb, const float* x, const int64_t* incx, const float* y,
                      const int64_t* incy) {
  // The template hands sb to the slice that begins at 0 and gives 0 to any other, so that joining
  // the parts counts it once. With sb = 5 and two parts the kernels start from 5 and 0; starting
  // both from 5 would make the sum 5 too large. An empty vector still has a slice beginning at 0,
  // so sb reaches the kernel then too.
  return ozr::blas::sdsdot(*n, *sb, x, *incx, y, *incy);
}

// The letters p and r stand for the complex and the real type and are pasted in either order: p
// before r for the scaling by a real factor, r before p for the routines with a real result. In
// that scaling S is deduced as R, so the kernel receives a real factor and not a complex one with
// imaginary part 0. The inner products store through result only after the kernel has returned, so
// result may point at an element of x or y.
#define OZR_EXPORT_COMPLEX_VECTORS(p, r, T, R)                                                      \
  void ozr_blas_##p##r##scal(const int64_t* n, const R* alpha, T* x, const int64_t* incx) {         \
    ozr::blas::scal(*n, *alpha, x, *incx);                                                          \
  }                                                                                                 \
  void ozr_blas_##p##dotc(T* result, const int64_t* n, const T* x, const int64_t* incx, const T* y, \
                          const int64_t* incy) {                                                    \
    *result = ozr::blas::dotc(*n, x, *incx, y, *incy);                                              \
  }                                                                                                 \
  void ozr_blas_##p##dotu(T* result, const int64_t* n, const T* x, const int64_t* incx, const T* y, \
                          const int64_t* incy) {                                                    \
    *result = ozr::blas::dotu(*n, x, *incx, y, *incy);                                              \
  }                                                                                                 \
  R ozr_blas_##r##p##asum(const int64_t* n, const T* x, const int64_t* incx) {                      \
    return ozr::blas::asum(*n, x, *incx);                                                           \
  }                                                                                                 \
  R ozr_blas_##r##p##nrm2(const int64_t* n, const T* x, const int64_t* incx) {                      \
    return ozr::blas::nrm2(*n, x, *incx);                                                           \
  }
// R has to be the real type that belongs to T: a wider one would compile, since asum and nrm2
// convert on return, but would promise precision the kernel does not deliver. The names that come
// out are csscal, cdotc, cdotu, scasum and scnrm2 here, and zdscal, zdotc, zdotu, dzasum and
// dznrm2 for the next line, each behind ozr_blas_.
OZR_EXPORT_COMPLEX_VECTORS(c, s, ozr_complex8, float)
OZR_EXPORT_COMPLEX_VECTORS(z, d, ozr_complex16, double)
