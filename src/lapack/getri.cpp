// Inverse of a matrix from its LU factorisation A = P L U, in place of the factors:
//
//   X := U^-1        trtri
//   X := X L^-1      trsm, with L in an array of its own
//   X := X P^T
//
// Each step uses all threads. Without memory the core's sequential routine does the work.

#include <algorithm>
#include <optional>

#include "common/core/blas.h"
#include "common/core/lapack.h"
#include "common/workspace.h"
#include "src/blas/drivers.h"
#include "src/blas/pieces.h"
#include "src/lapack/invalid.h"
#include "src/lapack/trtri.h"
#include "src/lapack/work_array.h"
#include "src/runtime/budget.h"

namespace ozr::lapack {
namespace {

// The answer is `info`.
template <class T>
std::int64_t getri(std::int64_t n, T* a, std::int64_t lda, const std::int64_t* ipiv, T* work,
                   std::int64_t lwork) {
  const std::int64_t least = std::max<std::int64_t>(n, 1);
  const work_array<T> array(work, lwork);
  if (n < 0) return refuse<T>("GETRI", 1);
  if (lda < least) return refuse<T>("GETRI", 3);
  if (lwork < least && !array.is_query()) return refuse<T>("GETRI", 6);
  array.tell(least);
  if (n == 0 || array.is_query()) return 0;

  // The steps of small ones would only move the matrix from core to core, and most take slices of its rows.
  std::optional<single_thread_scope> alone;
  if (product_time<T>(n * n * n) < work_time(160) + 3 * row_slices_wait(n)) alone.emplace();

  const workspace<T> l(n * n);
  if (!l) return core::getri(n, a, lda, ipiv, work, lwork);
  if (const std::int64_t info = trtri("U", "N", n, a, lda); info != 0) return info;

  blas::for_slices(n, transfer_time<T>(2 * n * n), [&](range columns) {
    for (std::int64_t j = columns.begin; j < columns.end; ++j) {
      T* const below = a + j * (lda + 1) + 1;
      std::copy_n(below, n - j - 1, &l[j * (n + 1) + 1]);
      std::fill_n(below, n - j - 1, T(0));
    }
  });
  blas::trsm(side::right, triangle::lower, transpose::no, diagonal::unit, n, n, T(1), l.data(), n, a, lda);
  blas::for_slices(n, transfer_time<T>(4 * n * n) - row_slices_wait(n), [&](range rows) {
    for (std::int64_t j = n - 1; j >= 0; --j) {
      T* const column = a + rows.begin;
      if (ipiv[j] != j + 1) core::swap(rows.size(), column + j * lda, 1, column + (ipiv[j] - 1) * lda, 1);
    }
  });
  return 0;
}

}  // namespace
}  // namespace ozr::lapack

#define OZR_EXPORT_GETRI(p, T)                                                                         \
  void ozr_lapack_##p##getri(const int64_t* n, T* a, const int64_t* lda, const int64_t* ipiv, T* work, \
                             const int64_t* lwork, int64_t* info) {                                    \
    *info = ozr::lapack::getri(*n, a, *lda, ipiv, work, *lwork);                                       \
  }
OZR_FOR_ALL_TYPES(OZR_EXPORT_GETRI)
