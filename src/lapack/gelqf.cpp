// LQ factorisation, A = L Q, by way of the QR factorisation of A^H: its triangular factor is L^H, and its
// reflectors and their scalars are those of Q. A^H lies in an array of its own, and threads share the copies
// there and back.
//
// Small problems, invalid arguments and calls without memory go to the core's sequential routine.

#include "src/lapack/gelqf.h"

#include "common/core/lapack.h"
#include "common/core/reflectors.h"
#include "common/workspace.h"
#include "src/lapack/geqrf.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::lapack {
namespace {

// The fewest columns that are worth the copies, in the order s, d, c, z; rows take as many in all types.
constexpr std::int64_t least_columns[] = {61, 31, 61, 31}, least_rows = 61;

}  // namespace

template <class T>
std::int64_t gelqf(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, T* tau, T* work,
                   std::int64_t lwork) {
  const auto sequential = [&] { return core::gelqf(m, n, a, lda, tau, work, lwork); };
  if (m < least_rows || n < least_columns[type_index<T>] || lda < m) return sequential();

  // Columns at distances of a power of 2 would push each other out of the cache.
  const std::int64_t ld = n + (n % 512 == 0 ? 320 : 64);
  if (lwork == -1) return geqrf<T>(n, m, nullptr, ld, tau, work, lwork);
  const workspace<T> transposed(ld * m, 128);
  if (!transposed) return sequential();

  constexpr std::int64_t least_piece = 1 << 16;  // elements; fewer aren't worth another thread
  const std::int64_t rows = (least_piece / n / 32 + 1) * 32;
  const auto for_each_piece = [&](const auto& copy) {
    parallel_pieces(thread_budget(), (m - 1) / rows + 1, [&](std::int64_t piece) {
      const std::int64_t first = piece * rows;
      copy(std::min(rows, m - first), a + first, &transposed[first * ld]);
    });
  };
  for_each_piece(
      [&](std::int64_t count, const T* from, T* to) { core::transpose_copy(count, n, from, lda, to, ld); });
  const std::int64_t info = geqrf(n, m, transposed.data(), ld, tau, work, lwork);
  for_each_piece(
      [&](std::int64_t count, T* to, const T* from) { core::transpose_copy(n, count, from, ld, to, lda); });
  return info;
}

}  // namespace ozr::lapack

#define OZR_EXPORT_GELQF(p, T)                                                                              \
  template decltype(ozr::lapack::gelqf<T>) ozr::lapack::gelqf<T>;                                           \
  void ozr_lapack_##p##gelqf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, T* work, \
                             const int64_t* lwork, int64_t* info) {                                         \
    *info = ozr::lapack::gelqf(*m, *n, a, *lda, tau, work, *lwork);                                         \
  }
OZR_FOR_ALL_TYPES(OZR_EXPORT_GELQF)
