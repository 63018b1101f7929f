// Singular values by rotations of columns.
//
// Columns that are multiples of each other leave rounding errors, which shrink until they can't be turned any more: LAPACK
// then says that it hasn't converged. And where most columns are orthogonal from the start, it may say that it has, although
// it never met a pair that isn't.
#include <algorithm>
#include <limits>

#include "common/core/blas.h"
#include "common/options.h"
#include "platform/core/openblas/lapack/fortran.h"
#include "platform/core/openblas/lapack/matrices.h"

namespace {

using namespace ozr;
using namespace ozr_core;

// Has columns rotated again until all are orthogonal that stand for more than rounding errors, or LAPACK itself says that
// they aren't. A caller may be content with less than LAPACK. `numbers` is where the routine tells how it went.
template <class T, class Rotate>
void complete(int64_t m, int64_t n, T* a, int64_t lda, const real_of<T>* values, real_of<T> tolerance,
              real_of<T>* numbers, int64_t* info, const Rotate& rotate) {
  const real_of<T> most =
      16 * std::max<real_of<T>>(m, tolerance) * std::numeric_limits<real_of<T>>::epsilon();
  for (int rounds = 0; *info >= 0; ++rounds) {
    if (are_orthogonal(m, static_cast<int64_t>(numbers[2]), a, lda, most)) {
      *info = 0;
      return;
    }
    if (rounds == 9) *info = 1;
    if (*info > 0) return;
    for (int64_t j = 0; j < n; ++j) {  // columns may have got length 1
      const real_of<T> length = core::nrm2(m, a + j * lda, 1);
      if (length > 0) core::scal(m, values[j] / length, a + j * lda, 1);
    }
    const real_of<T> unit = numbers[0];  // in which the values are given
    numbers[0] = tolerance;
    rotate();
    numbers[0] *= unit;
  }
}

}  // namespace

#define OZR_JACOBI(p, T, numbers, ...)                                                                    \
  OZR_ORIGINAL(p##gesvj)                                                                                  \
  void __wrap_##p##gesvj_(const char* joba, const char* jobu, const char* jobv, const int64_t* m,         \
                          const int64_t* n, T* a, const int64_t* lda, real_of<T>* sva, const int64_t* mv, \
                          T* v, const int64_t* ldv, T* work, const int64_t* lwork,                        \
                          __VA_OPT__(real_of<T>* rwork, const int64_t* lrwork, ) int64_t* info) {         \
    const bool is_idle = std::min({*m, *n, *lwork __VA_OPT__(, *lrwork)}) <= 0;                           \
    const real_of<T> tolerance = !is_idle && is_letter(*jobu, 'C') ? numbers[0] : 0;                      \
    const auto rotate = [&](const char* structure, const char* job, const int64_t* rows) {                \
      call(__real_##p##gesvj_, structure, jobu, job, m, n, a, lda, sva, rows, v, ldv, work, lwork,        \
           __VA_OPT__(rwork, lrwork, ) info);                                                             \
    };                                                                                                    \
    rotate(joba, jobv, mv);                                                                               \
    if (is_idle) return;                                                                                  \
    complete(*m, *n, a, *lda, sva, tolerance, numbers, info,                                              \
             [&] { rotate("G", is_letter(*jobv, 'N') ? "N" : "A", is_letter(*jobv, 'A') ? mv : n); });    \
  }
OZR_JACOBI(s, float, work)
OZR_JACOBI(d, double, work)
OZR_JACOBI(c, ozr_complex8, rwork, complex)
OZR_JACOBI(z, ozr_complex16, rwork, complex)
