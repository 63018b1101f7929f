// Routines of LAPACK, and one of BLAS, that write outside their arrays, or iterate without an end, when an element is infinite
// or no number. The linker sends calls of them through here. Such a matrix is reported as a singular one, or as one for which
// the iteration doesn't converge. Seen in OpenBLAS 0.3.21.
#include <algorithm>
#include <cfenv>
#include <cmath>
#include <complex>
#include <limits>
#include <numeric>

#include "common/core/lapack.h"
#include "common/options.h"
#include "common/workspace.h"
#include "ozr/blas_core.h"
#include "ozr/lapack_core.h"
#include "platform/core/openblas/fortran.h"

namespace {

using namespace ozr_core;
using ozr::is_letter;
using ozr::real_of;

template <class R>
bool are_numbers(int64_t n, const R* x, R most = std::numeric_limits<R>::max()) {
  return std::all_of(x, x + n, [=](R value) { return std::abs(value) <= most; });
}
// The parts of complex numbers one by one.
template <class R, class... Most>
bool are_numbers(int64_t n, const std::complex<R>* x, Most... most) {
  return are_numbers(2 * n, reinterpret_cast<const R*>(x), most...);
}

// The same for a matrix, as far down as some diagonals below its own.
template <class T, class... Most>
bool has_numbers(int64_t n, const T* a, int64_t lda, int64_t below, Most... most) {
  for (int64_t j = 0; j < n; ++j)
    if (!are_numbers(std::min(j + 1 + below, n), a + j * lda, most...)) return false;
  return true;
}

// Whether products of a few elements and their reciprocals are numbers.
template <class T>
bool are_moderate(int64_t n, const T* x) {
  using R = real_of<T>;
  const R largest = std::pow(std::numeric_limits<R>::max(), R(0.25));
  const R* const parts = reinterpret_cast<const R*>(x);
  return std::all_of(parts, parts + n * (sizeof(T) / sizeof(R)), [=](R part) {
    return part == 0 || (std::abs(part) >= 1 / largest && std::abs(part) <= largest);
  });
}

// LAPACK looks at the sizes first: where it refuses one, the data may be missing. These are the rows that a matrix of
// vectors needs, and whether an iteration's other sizes are refused, or leave nothing to do.
int64_t rows_for(const char* option, int64_t n) { return is_letter(*option, 'N') ? 1 : n; }
bool is_idle(int64_t n, int64_t ilo, int64_t ihi, int64_t lwork, int64_t ldh) {
  return ilo < 1 || ihi < ilo || ihi > n || std::min(lwork, ldh) < n;
}

// What an iteration leaves that hasn't begun.
template <class T>
void leave_unknown(int64_t n, T* values) {
  std::fill_n(values, n, T(std::numeric_limits<real_of<T>>::quiet_NaN()));
}
template <class T>
void leave_identity(const char* option, int64_t n, T* q, int64_t ldq) {
  for (int64_t j = 0; is_letter(*option, 'I') && j < n; ++j)
    for (int64_t i = 0; i < n; ++i) q[i + j * ldq] = T(i == j);
}

}  // namespace

#define OZR_ORIGINAL(name) extern "C" decltype(ozr_lapack_##name) __real_##name##_, __wrap_##name##_;

// LU factors with complete pivoting, which begin with a search for the largest element. What few sums make of the others
// must be numbers as well.
#define OZR_COMPLETE_PIVOTS(p, T)                                                                   \
  OZR_ORIGINAL(p##getc2)                                                                            \
  void __wrap_##p##getc2_(const int64_t* n, T* a, const int64_t* lda, int64_t* ipiv, int64_t* jpiv, \
                          int64_t* info) {                                                          \
    if (has_numbers(*n, a, *lda, *n, std::numeric_limits<real_of<T>>::max() / 64))                  \
      return __real_##p##getc2_(n, a, lda, ipiv, jpiv, info);                                       \
    std::iota(ipiv, ipiv + *n, 1);                                                                  \
    std::iota(jpiv, jpiv + *n, 1);                                                                  \
    *info = 1;                                                                                      \
  }
OZR_FOR_ALL_TYPES(OZR_COMPLETE_PIVOTS)

// Balancing refuses such a matrix, but its callers go on with what it should have written.
#define OZR_BALANCE(p, T)                                                                            \
  OZR_ORIGINAL(p##gebal)                                                                             \
  void __wrap_##p##gebal_(const char* job, const int64_t* n, T* a, const int64_t* lda, int64_t* ilo, \
                          int64_t* ihi, real_of<T>* scale, int64_t* info) {                          \
    const bool scales = is_letter(*job, 'S') || is_letter(*job, 'B');                                \
    if (!scales || *lda < *n || has_numbers(*n, a, *lda, *n))                                        \
      return call(__real_##p##gebal_, job, n, a, lda, ilo, ihi, scale, info);                        \
    *info = -3;                                                                                      \
    *ilo = 1;                                                                                        \
    *ihi = *n;                                                                                       \
    std::fill_n(scale, *n, real_of<T>(1));                                                           \
  }
OZR_FOR_ALL_TYPES(OZR_BALANCE)

// Singular values of a bidiagonal matrix, whose sums must be numbers as well, and eigenvalues of a tridiagonal one.
#define OZR_TWO_DIAGONALS(p, T)                                                                              \
  OZR_ORIGINAL(p##bdsqr)                                                                                     \
  void __wrap_##p##bdsqr_(const char* uplo, const int64_t* n, const int64_t* ncvt, const int64_t* nru,       \
                          const int64_t* ncc, real_of<T>* d, real_of<T>* e, T* vt, const int64_t* ldvt,      \
                          T* u, const int64_t* ldu, T* c, const int64_t* ldc, real_of<T>* rwork,             \
                          int64_t* info) {                                                                   \
    constexpr auto most = std::numeric_limits<real_of<T>>::max() / 16;                                       \
    const bool is_refused = std::min({*ncvt, *nru, *ncc}) < 0 || *ldvt < (*ncvt > 0 ? *n : 1) ||             \
                            *ldu < std::max<int64_t>(*nru, 1) || *ldc < (*ncc > 0 ? *n : 1);                 \
    if (*n <= 1 || is_refused || (are_numbers(*n, d, most) && are_numbers(*n - 1, e, most)))                 \
      return call(__real_##p##bdsqr_, uplo, n, ncvt, nru, ncc, d, e, vt, ldvt, u, ldu, c, ldc, rwork, info); \
    *info = *n - 1;                                                                                          \
  }                                                                                                          \
  OZR_ORIGINAL(p##steqr)                                                                                     \
  void __wrap_##p##steqr_(const char* compz, const int64_t* n, real_of<T>* d, real_of<T>* e, T* z,           \
                          const int64_t* ldz, real_of<T>* work, int64_t* info) {                             \
    if (*n <= 1 || *ldz < rows_for(compz, *n) || (are_numbers(*n, d) && are_numbers(*n - 1, e)))             \
      return call(__real_##p##steqr_, compz, n, d, e, z, ldz, work, info);                                   \
    leave_identity(compz, *n, z, *ldz);                                                                      \
    *info = *n - 1;                                                                                          \
  }
OZR_FOR_ALL_TYPES(OZR_TWO_DIAGONALS)

// Eigenvalues of a tridiagonal matrix by bisection, on which stevx and syevx build. None lies in an interval without numbers
// for ends.
#define OZR_BISECTION(p, T)                                                                                 \
  OZR_ORIGINAL(p##stebz)                                                                                    \
  void __wrap_##p##stebz_(const char* range, const char* order, const int64_t* n, const T* vl, const T* vu, \
                          const int64_t* il, const int64_t* iu, const T* abstol, const T* d, const T* e,    \
                          int64_t* m, int64_t* nsplit, T* w, int64_t* iblock, int64_t* isplit, T* work,     \
                          int64_t* iwork, int64_t* info) {                                                  \
    const bool has_ends = is_letter(*range, 'V'), has_places = is_letter(*range, 'I');                      \
    const bool is_refused = (has_ends && *vl >= *vu) || (has_places && (*il < 1 || *iu < *il || *iu > *n)); \
    const bool has_numbers =                                                                                \
        are_numbers(*n, d) && are_numbers(*n - 1, e) && !(has_ends && std::isunordered(*vl, *vu));          \
    if (*n <= 0 || is_refused || has_numbers)                                                               \
      return call(__real_##p##stebz_, range, order, n, vl, vu, il, iu, abstol, d, e, m, nsplit, w, iblock,  \
                  isplit, work, iwork, info);                                                               \
    *m = has_ends ? 0 : has_places ? *iu - *il + 1 : *n;                                                    \
    leave_unknown(*m, w);                                                                                   \
    std::fill_n(iblock, *m, 1);                                                                             \
    *nsplit = 1;                                                                                            \
    *isplit = *n;                                                                                           \
    *info = 1;                                                                                              \
  }
OZR_FOR_REAL_TYPES(OZR_BISECTION)

// Of singular values that are alike beside the largest one, LAPACK finds all before it takes those that are wanted: up to
// twice the order behind what it has. So it gets larger arrays than the caller's.
#define OZR_SOME_SINGULAR_VALUES(p, T)                                                                       \
  OZR_ORIGINAL(p##bdsvdx)                                                                                    \
  void __wrap_##p##bdsvdx_(const char* uplo, const char* jobz, const char* range, const int64_t* n,          \
                           const T* d, const T* e, const T* vl, const T* vu, const int64_t* il,              \
                           const int64_t* iu, int64_t* ns, T* s, T* z, const int64_t* ldz, T* work,          \
                           int64_t* iwork, int64_t* info) {                                                  \
    const bool has_vectors = is_letter(*jobz, 'V');                                                          \
    const int64_t most = 3 * std::max<int64_t>(*n, 1), room = has_vectors ? most * *ldz : 0;                 \
    if (has_vectors && *ldz < 2 * *n)                                                                        \
      return call(__real_##p##bdsvdx_, uplo, jobz, range, n, d, e, vl, vu, il, iu, ns, s, z, ldz, work,      \
                  iwork, info);                                                                              \
    const ozr::workspace<T> values(most), vectors(room);                                                     \
    *info = ozr::core::kernel_failed;                                                                        \
    if (!values || !vectors) return;                                                                         \
    *ns = 0;                                                                                                 \
    call(__real_##p##bdsvdx_, uplo, jobz, range, n, d, e, vl, vu, il, iu, ns, values.data(), vectors.data(), \
         ldz, work, iwork, info);                                                                            \
    *ns = std::min(*ns, *n);                                                                                 \
    std::copy_n(values.data(), *ns, s);                                                                      \
    if (has_vectors) ozr::core::lacpy(2 * *n, *ns, vectors.data(), *ldz, z, *ldz);                           \
  }
OZR_FOR_REAL_TYPES(OZR_SOME_SINGULAR_VALUES)

// Factors of packed symmetric and Hermitian matrices. Very large and very small elements may become infinite on the way, so
// they go into ordinary storage, for which LAPACK looks out for that.
#define OZR_PACKED(p, name, ordinary, T)                                                           \
  OZR_ORIGINAL(name)                                                                               \
  void __wrap_##name##_(const char* uplo, const int64_t* n, T* ap, int64_t* ipiv, int64_t* info) { \
    const int64_t order = *n, room = order * order;                                                \
    if (order <= 0 || are_moderate(order * (order + 1) / 2, ap))                                   \
      return call(__real_##name##_, uplo, n, ap, ipiv, info);                                      \
    const ozr::workspace<T> a(room);                                                               \
    *info = ozr::core::kernel_failed;                                                              \
    if (!a) return;                                                                                \
    int64_t copied;                                                                                \
    call(ozr_lapack_##p##tpttr, uplo, n, ap, a.data(), n, &copied);                                \
    call(ozr_lapack_##ordinary, uplo, n, a.data(), n, ipiv, info);                                 \
    call(ozr_lapack_##p##trttp, uplo, n, a.data(), n, ap, &copied);                                \
  }
OZR_PACKED(s, ssptrf, ssytf2, float)
OZR_PACKED(d, dsptrf, dsytf2, double)
OZR_PACKED(c, csptrf, csytf2, ozr_complex8)
OZR_PACKED(z, zsptrf, zsytf2, ozr_complex16)
OZR_PACKED(c, chptrf, chetf2, ozr_complex8)
OZR_PACKED(z, zhptrf, zhetf2, ozr_complex16)

// The rotations that reduce complex bands. Elements are scaled until they are moderate, which infinite ones never are, nor is 0
// beside a NaN. NaN in all parts ends it.
#define OZR_ROTATIONS(p, T)                                                                       \
  OZR_ORIGINAL(p##largv)                                                                          \
  void __wrap_##p##largv_(const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy, \
                          real_of<T>* c, const int64_t* incc) {                                   \
    constexpr auto unknown = std::numeric_limits<real_of<T>>::quiet_NaN();                        \
    for (int64_t i = 0; i < *n; ++i) {                                                            \
      T &f = x[i * *incx], &g = y[i * *incy];                                                     \
      if (!are_numbers(1, &f) || !are_numbers(1, &g)) f = g = T(unknown, unknown);                \
    }                                                                                             \
    __real_##p##largv_(n, x, incx, y, incy, c, incc);                                             \
  }
OZR_FOR_COMPLEX_TYPES(OZR_ROTATIONS)

// The iterations for eigenvalues, whose matrices have one diagonal below their own. Real types have arrays for imaginary
// parts, and complex ones for real numbers.
#define OZR_HSEQR(p, T, ...)                                                                                \
  OZR_ORIGINAL(p##hseqr)                                                                                    \
  void __wrap_##p##hseqr_(const char* job, const char* compz, const int64_t* n, const int64_t* ilo,         \
                          const int64_t* ihi, T* h, const int64_t* ldh, T* w,                               \
                          __VA_OPT__(T* __VA_ARGS__, ) T* z, const int64_t* ldz, T* work,                   \
                          const int64_t* lwork, int64_t* info) {                                            \
    if (is_idle(*n, *ilo, *ihi, *lwork, *ldh) || *ldz < rows_for(compz, *n) || has_numbers(*n, h, *ldh, 1)) \
      return call(__real_##p##hseqr_, job, compz, n, ilo, ihi, h, ldh, w, __VA_OPT__(__VA_ARGS__, ) z, ldz, \
                  work, lwork, info);                                                                       \
    leave_unknown(*n, w);                                                                                   \
    __VA_OPT__(leave_unknown(*n, __VA_ARGS__);)                                                             \
    leave_identity(compz, *n, z, *ldz);                                                                     \
    *info = *ihi;                                                                                           \
  }
OZR_HSEQR(s, float, wi)
OZR_HSEQR(d, double, wi)
OZR_HSEQR(c, ozr_complex8)
OZR_HSEQR(z, ozr_complex16)

#define OZR_UNWRAP(...) __VA_ARGS__
#define OZR_QZ(name, T, rest, passed, ...)                                                              \
  OZR_ORIGINAL(name)                                                                                    \
  void __wrap_##name##_(const char* job, const char* compq, const char* compz, const int64_t* n,        \
                        const int64_t* ilo, const int64_t* ihi, T* h, const int64_t* ldh, T* t,         \
                        const int64_t* ldt, T* alpha, __VA_OPT__(T* __VA_ARGS__, ) T* beta, T* q,       \
                        const int64_t* ldq, T* z, const int64_t* ldz, T* work, const int64_t* lwork,    \
                        OZR_UNWRAP rest int64_t* info) {                                                \
    if (is_idle(*n, *ilo, *ihi, *lwork, std::min(*ldh, *ldt)) || *ldq < rows_for(compq, *n) ||          \
        *ldz < rows_for(compz, *n) || (has_numbers(*n, h, *ldh, 1) && has_numbers(*n, t, *ldt, 0)))     \
      return call(__real_##name##_, job, compq, compz, n, ilo, ihi, h, ldh, t, ldt, alpha,              \
                  __VA_OPT__(__VA_ARGS__, ) beta, q, ldq, z, ldz, work, lwork, OZR_UNWRAP passed info); \
    leave_unknown(*n, alpha);                                                                           \
    __VA_OPT__(leave_unknown(*n, __VA_ARGS__);)                                                         \
    leave_unknown(*n, beta);                                                                            \
    leave_identity(compq, *n, q, *ldq);                                                                 \
    leave_identity(compz, *n, z, *ldz);                                                                 \
    *info = *ihi;                                                                                       \
  }
OZR_QZ(shgeqz, float, (), (), alphai)
OZR_QZ(dhgeqz, double, (), (), alphai)
OZR_QZ(chgeqz, ozr_complex8, (float* rwork, ), (rwork, ))
OZR_QZ(zhgeqz, ozr_complex16, (double* rwork, ), (rwork, ))
OZR_QZ(slaqz0, float, (const int64_t* rec, ), (rec, ), alphai)
OZR_QZ(dlaqz0, double, (const int64_t* rec, ), (rec, ), alphai)
OZR_QZ(claqz0, ozr_complex8, (float* rwork, const int64_t* rec, ), (rwork, rec, ))
OZR_QZ(zlaqz0, ozr_complex16, (double* rwork, const int64_t* rec, ), (rwork, rec, ))

// Eigenvalues of a tridiagonal matrix, on which syevr and heevr build. They have another way when this one fails. It divides
// by zero and looks for a NaN in the end, so a caller's traps must wait.
#define OZR_STEMR(p, T)                                                                                     \
  OZR_ORIGINAL(p##stemr)                                                                                    \
  void __wrap_##p##stemr_(const char* jobz, const char* range, const int64_t* n, real_of<T>* d,             \
                          real_of<T>* e, const real_of<T>* vl, const real_of<T>* vu, const int64_t* il,     \
                          const int64_t* iu, int64_t* m, real_of<T>* w, T* z, const int64_t* ldz,           \
                          const int64_t* nzc, int64_t* isuppz, int64_t* tryrac, real_of<T>* work,           \
                          const int64_t* lwork, int64_t* iwork, const int64_t* liwork, int64_t* info) {     \
    const bool asks = std::min({*lwork, *liwork, *nzc}) == -1;                                              \
    if (!asks && *n > 0 && *ldz >= rows_for(jobz, *n) && !(are_numbers(*n, d) && are_numbers(*n - 1, e))) { \
      *m = 0;                                                                                               \
      *info = 10;                                                                                           \
      return;                                                                                               \
    }                                                                                                       \
    std::fenv_t callers;                                                                                    \
    std::feholdexcept(&callers);                                                                            \
    call(__real_##p##stemr_, jobz, range, n, d, e, vl, vu, il, iu, m, w, z, ldz, nzc, isuppz, tryrac, work, \
         lwork, iwork, liwork, info);                                                                       \
    std::fesetenv(&callers);                                                                                \
  }
OZR_FOR_ALL_TYPES(OZR_STEMR)

// The weights of a modified rotation are scaled until they are moderate, which infinite and negative ones never are. Where the
// second is negative, they may first grow by the reciprocal of a rounding error, or the first becomes so when squares vanish.
#define OZR_MODIFIED_ROTATION(p, T)                                                                   \
  extern "C" decltype(ozr_blas_##p##rotmg) __real_##p##rotmg_, __wrap_##p##rotmg_;                    \
  void __wrap_##p##rotmg_(T* d1, T* d2, T* x1, const T* y1, T* param) {                               \
    using limits = std::numeric_limits<T>;                                                            \
    const bool is_negative = *d2 < 0;                                                                 \
    const T weights[] = {*d1, *d2}, most = limits::max() * (is_negative ? limits::epsilon() / 4 : 1), \
            y = is_negative && *d2 * *y1 * *y1 == 0 ? 0 : *y1;                                        \
    if (are_numbers(2, weights, most)) return __real_##p##rotmg_(d1, d2, x1, &y, param);              \
    *d1 = *d2 = *x1 = limits::quiet_NaN();                                                            \
    leave_unknown(4, param + 1);                                                                      \
    *param = -1; /* all elements of the matrix are given */                                           \
  }
OZR_FOR_REAL_TYPES(OZR_MODIFIED_ROTATION)
