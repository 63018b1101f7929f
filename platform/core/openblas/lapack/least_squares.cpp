// Least squares by singular values. Solvers write outside their arrays.
#include <algorithm>

#include "common/options.h"
#include "platform/core/openblas/lapack/fortran.h"

using namespace ozr;
using namespace ozr_core;

// With `nrhs` = 0, `x` is a temporary column of zeros instead of `b`, so what the solver writes
// there is dropped and the caller's `b`, which may have no elements, stays untouched. It needs
// max(m, n) rows because a right side comes in with m rows and its solution leaves with n: for m =
// 3 and n = 5 that is five zeros. The solver still gets `nrhs` = 0 and the caller's `ldb`. Without
// memory for the column it isn't called at all: `info` is `kernel_failed`, and `s` and `rank` are
// not set. Otherwise `b` goes through as it is.
#define OZR_MEND_GELSS(p, T, ...)                                                                            \
  OZR_ORIGINAL(p##gelss)                                                                                     \
  void __wrap_##p##gelss_(const int64_t* m, const int64_t* n, const int64_t* nrhs, T* a, const int64_t* lda, \
                          T* b, const int64_t* ldb, real_of<T>* s, const real_of<T>* rcond, int64_t* rank,   \
                          T* work, const int64_t* lwork,                                                     \
                          __VA_OPT__(real_of<T>* __VA_ARGS__, ) int64_t* info) {                             \
    with_right_side(std::max(*m, *n), *nrhs, b, info, [&](T* x) {                                            \
      __real_##p##gelss_(m, n, nrhs, a, lda, x, ldb, s, rcond, rank, work, lwork,                            \
                         __VA_OPT__(__VA_ARGS__, ) info);                                                    \
    });                                                                                                      \
  }
// The real types give only a prefix and a type, so `__VA_OPT__` leaves out the extra argument. The
// complex routines have one more real array between `lwork` and `info`; the name given for it
// below goes into both the parameter list and the call, so the two stay in step. The parameters
// must agree exactly with the type that `OZR_ORIGINAL` declares, since the definition takes its C
// linkage from that declaration. With another type it would be a C++ overload, and the linker
// wouldn't find the `__wrap_` name that it sends calls to.
OZR_FOR_REAL_TYPES(OZR_MEND_GELSS)
OZR_MEND_GELSS(c, ozr_complex8, rwork)
OZR_MEND_GELSS(z, ozr_complex16, rwork)

// Of many columns, complex gelsd first makes a square factor when `work` has room for that, with the leading dimension of A
// if it can. But it forgets about some of the right sides, which then lie behind the factor.
#define OZR_MEND_GELSD(p, T)                                                                                 \
  OZR_ORIGINAL(p##gelsd)                                                                                     \
  void __wrap_##p##gelsd_(const int64_t* m, const int64_t* n, const int64_t* nrhs, T* a, const int64_t* lda, \
                          T* b, const int64_t* ldb, real_of<T>* s, const real_of<T>* rcond, int64_t* rank,   \
                          T* work, const int64_t* lwork, real_of<T>* rwork, int64_t* iwork, int64_t* info) { \
    const int64_t least = 2 * *m + std::max(*n, *m * *nrhs), forgotten = 2 * *m, beside = *m * (*nrhs + 3);  \
    const bool is_idle = *m >= *n || *lwork < least,                                                         \
               takes_lda = *lwork >= *m * *lda + beside - forgotten || *lda <= *m + 2;                       \
    const int64_t needed = std::max(least, *m * (takes_lda ? *lda : *m) + beside);                           \
    with_length(is_idle ? *lwork : needed, work, lwork, info, [&](T* room, const int64_t* length) {          \
      __real_##p##gelsd_(m, n, nrhs, a, lda, b, ldb, s, rcond, rank, room, length, rwork, iwork, info);      \
    });                                                                                                      \
  }
OZR_FOR_COMPLEX_TYPES(OZR_MEND_GELSD)

// OpenBLAS's lalsd takes a lower triangle for an upper one when its letter is small.
#define OZR_MEND_LALSD(p, T, ...)                                                                          \
  OZR_ORIGINAL(p##lalsd)                                                                                   \
  void __wrap_##p##lalsd_(const char* uplo, const int64_t* smlsiz, const int64_t* n, const int64_t* nrhs,  \
                          real_of<T>* d, real_of<T>* e, T* b, const int64_t* ldb, const real_of<T>* rcond, \
                          int64_t* rank, T* work, __VA_OPT__(real_of<T>* __VA_ARGS__, ) int64_t* iwork,    \
                          int64_t* info) {                                                                 \
    const char letter = capital(*uplo);                                                                    \
    call(__real_##p##lalsd_, &letter, smlsiz, n, nrhs, d, e, b, ldb, rcond, rank, work,                    \
         __VA_OPT__(__VA_ARGS__, ) iwork, info);                                                           \
  }
OZR_FOR_REAL_TYPES(OZR_MEND_LALSD)
OZR_MEND_LALSD(c, ozr_complex8, rwork)
OZR_MEND_LALSD(z, ozr_complex16, rwork)
