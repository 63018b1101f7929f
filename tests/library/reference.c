/* Stands between the test programs of the reference BLAS and LAPACK and the library: what their names lead to differs in
 * two points. reference.sh adds the names themselves. */
#include <string.h>

#include "ozr/blas.h"
#include "ozr/service.h"

/* Fortran's functions answer complex numbers by value. */
#define DOT(name, T)                                                                              \
  T name##_(const int64_t* n, const T* x, const int64_t* incx, const T* y, const int64_t* incy) { \
    T result;                                                                                     \
    ozr_blas_##name(&result, n, x, incx, y, incy);                                                \
    return result;                                                                                \
  }
DOT(cdotc, ozr_complex8)
DOT(cdotu, ozr_complex8)
DOT(zdotc, ozr_complex16)
DOT(zdotu, ozr_complex16)

/* The programs count the errors that are reported, and compare six letters of each name. */
void xerbla_(const char* name, const int64_t* position, int64_t length);

static void report(const char* name, const int64_t* position, int64_t length) {
  char padded[] = "                                ";
  xerbla_(memcpy(padded, name, length), position, length);
}

__attribute__((constructor)) static void start(void) { ozr_serv_set_xerbla_interface(report); }
