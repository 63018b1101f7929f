// Eigenvalues and vectors of symmetric tridiagonal matrices. Eigenvalues beside tiny numbers lose their digits, and vectors
// of those that lie close together aren't orthogonal.
#include <pmmintrin.h>

#include <algorithm>
#include <cfenv>
#include <cmath>
#include <limits>

#include "common/core/blas.h"
#include "common/lapack/inverse_iteration.h"
#include "common/options.h"
#include "platform/core/openblas/lapack/fortran.h"
#include "platform/core/openblas/lapack/matrices.h"

namespace {

using namespace ozr;
using namespace ozr_core;

// Without vectors, LAPACK's iteration divides squares by each other, and goes on with quotients and squares below the normal
// range, which have few digits: in single precision, eigenvalues of some small graphs were wrong in the first digit. So
// quotients that are so small become 0, for which it has another way, and squares of a larger multiple of the matrix don't
// get there. Powers of two round nothing, so other results stay as they are.
template <class T, class Sterf>
void find_values(Sterf* original, int64_t n, T* d, T* e, int64_t* info) {
  if (n <= 0) return original(&n, d, e, info);
  constexpr int most =
      std::numeric_limits<T>::max_exponent / 2 - 6;  // so that squares of short sums are numbers
  const T unit = power_towards(most, largest_of_tridiagonal(n, d, e));
  for (int64_t i = 0; i < n; ++i) d[i] *= unit;
  for (int64_t i = 0; i < n - 1; ++i) e[i] *= unit;
  const unsigned callers = _mm_getcsr();
  _mm_setcsr(callers | _MM_FLUSH_ZERO_ON | _MM_DENORMALS_ZERO_ON);
  original(&n, d, e, info);
  _mm_setcsr(callers);
  for (int64_t i = 0; i < n; ++i)  // what is below the normal range was sorted as 0
    d[i] = std::abs(d[i]) < std::numeric_limits<T>::min() ? 0 : d[i] / unit;
}

// Where parts of the matrix nearly fall apart and share eigenvalues, as for the grid of a membrane, the relatively robust
// method (stemr) gives neighbours vectors with products of 1e-4. Taking one's share of the other changes neither residual:
// these eigenvalues agree to as many digits as the vectors lack. `support` has the first and last row, from 1, in which a
// vector isn't 0.
template <class R, class T>
void separate_neighbours(int64_t n, int64_t m, const R* w, T* z, int64_t ldz, int64_t* support) {
  if (m == 0) return;
  constexpr int64_t step = sizeof(T) / sizeof(R), most_neighbours = 16;
  const R epsilon = std::numeric_limits<R>::epsilon(), tolerance = 10 * n * epsilon,
          close = std::sqrt(epsilon) * std::max(std::abs(w[0]), std::abs(w[m - 1]));
  for (int64_t j = 1; j < m; ++j)
    for (int64_t i = j - 1; i >= std::max<int64_t>(j - most_neighbours, 0) && w[j] - w[i] <= close; --i) {
      const int64_t first = std::max(support[2 * i], support[2 * j]),
                    size = std::min(support[2 * i + 1], support[2 * j + 1]) - first + 1;
      if (size <= 0) continue;
      R* const x = reinterpret_cast<R*>(z + j * ldz);
      const R* const other = reinterpret_cast<const R*>(z + i * ldz);
      const R share = core::dot(size, x + step * (first - 1), step, other + step * (first - 1), step);
      if (std::abs(share) <= tolerance) continue;
      core::axpy(n, -share, other, step, x, step);
      core::scal(n, 1 / std::sqrt(1 - share * share), x, step);
      support[2 * j] = std::min(support[2 * i], support[2 * j]);
      support[2 * j + 1] = std::max(support[2 * i + 1], support[2 * j + 1]);
    }
}

}  // namespace

#define OZR_VALUES_ALONE(p, T)                                           \
  OZR_ORIGINAL(p##sterf)                                                 \
  void __wrap_##p##sterf_(const int64_t* n, T* d, T* e, int64_t* info) { \
    find_values(__real_##p##sterf_, *n, d, e, info);                     \
  }
OZR_FOR_REAL_TYPES(OZR_VALUES_ALONE)

// With vectors, the iteration doesn't end for elements that aren't numbers.
#define OZR_WITH_VECTORS(p, T)                                                                     \
  OZR_ORIGINAL(p##steqr)                                                                           \
  void __wrap_##p##steqr_(const char* compz, const int64_t* n, real_of<T>* d, real_of<T>* e, T* z, \
                          const int64_t* ldz, real_of<T>* work, int64_t* info) {                   \
    if (*n <= 1 || *ldz < rows_for(compz, *n) || (are_numbers(*n, d) && are_numbers(*n - 1, e)))   \
      return call(__real_##p##steqr_, compz, n, d, e, z, ldz, work, info);                         \
    leave_identity(compz, *n, z, *ldz);                                                            \
    *info = *n - 1;                                                                                \
  }
OZR_FOR_ALL_TYPES(OZR_WITH_VECTORS)

// The relatively robust method, on which syevr and heevr build. They have another way when this one fails. It divides by
// zero and looks for a NaN in the end, so a caller's traps must wait. So must a mode in which tiny numbers are 0: its search
// for eigenvalues of graded matrices may not end then.
#define OZR_STEMR(p, T)                                                                                     \
  OZR_ORIGINAL(p##stemr)                                                                                    \
  void __wrap_##p##stemr_(const char* jobz, const char* range, const int64_t* n, real_of<T>* d,             \
                          real_of<T>* e, const real_of<T>* vl, const real_of<T>* vu, const int64_t* il,     \
                          const int64_t* iu, int64_t* m, real_of<T>* w, T* z, const int64_t* ldz,           \
                          const int64_t* nzc, int64_t* isuppz, int64_t* tryrac, real_of<T>* work,           \
                          const int64_t* lwork, int64_t* iwork, const int64_t* liwork, int64_t* info) {     \
    const bool begins = std::min({*lwork, *liwork, *nzc}) != -1 && *n > 0 && *ldz >= rows_for(jobz, *n);    \
    if (begins && !(are_numbers(*n, d) && are_numbers(*n - 1, e))) {                                        \
      *m = 0;                                                                                               \
      *info = 10;                                                                                           \
      return;                                                                                               \
    }                                                                                                       \
    /* This is taken for a number of blocks where no eigenvalue is found. */                                \
    if (begins && *liwork >= *n) iwork[*n - 1] = 0;                                                         \
    std::fenv_t callers;                                                                                    \
    std::feholdexcept(&callers);                                                                            \
    _mm_setcsr(_mm_getcsr() & ~(_MM_FLUSH_ZERO_ON | _MM_DENORMALS_ZERO_ON));                                \
    call(__real_##p##stemr_, jobz, range, n, d, e, vl, vu, il, iu, m, w, z, ldz, nzc, isuppz, tryrac, work, \
         lwork, iwork, liwork, info);                                                                       \
    std::fesetenv(&callers);                                                                                \
    if (!begins || *info != 0 || !is_letter(*jobz, 'V')) return;                                            \
    for (int64_t j = 0; *n == 2 && j < *m; ++j)                                                             \
      isuppz[2 * j] = 1, isuppz[2 * j + 1] = 2; /* it may tell where a vector is 0 */                       \
    /* An eigenvalue at an interval's end may come without a vector. */                                     \
    for (int64_t j = 0; !is_letter(*range, 'A') && j < *m; ++j)                                             \
      if (!(core::nrm2(*n, z + j * *ldz, 1) > real_of<T>(0.5))) *info = 22;                                 \
    if (*info == 0) separate_neighbours(*n, *m, w, z, *ldz, isuppz);                                        \
  }
OZR_FOR_ALL_TYPES(OZR_STEMR)

// Where eigenvalues only differ by less than rounding errors of the matrix, as those near 0 of a matrix of ones may,
// LAPACK's inverse iteration gives some of them the same vector. The library's own doesn't.
#define OZR_STEIN(p, T)                                                                                 \
  OZR_ORIGINAL(p##stein)                                                                                \
  void __wrap_##p##stein_(const int64_t* n, const real_of<T>* d, const real_of<T>* e, const int64_t* m, \
                          const real_of<T>* w, const int64_t* iblock, const int64_t* isplit, T* z,      \
                          const int64_t* ldz, real_of<T>* work, int64_t* iwork, int64_t* ifail,         \
                          int64_t* info) {                                                              \
    if (invalid_argument(*n, *m, w, iblock, *ldz))                                                      \
      return __real_##p##stein_(n, d, e, m, w, iblock, isplit, z, ldz, work, iwork, ifail, info);       \
    std::fill_n(ifail, *m, 0);                                                                          \
    *info = find_eigenvectors(*n, d, e, *m, w, iblock, isplit, z, *ldz, work, iwork, ifail);            \
  }
OZR_FOR_ALL_TYPES(OZR_STEIN)
