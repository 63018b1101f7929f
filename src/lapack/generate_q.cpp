// The orthogonal factor of a QR factorisation: n columns of Q = H1 H2 ... Hk, in place of the reflectors.
//
// Reflectors go in blocks. First the triangular factors of all blocks are computed, each block on its own.
// Then Q grows from the last block to the first: a block's vectors are copied out of A, unit vectors take
// their place, and the block reflector is applied to these and to all columns on their right, which
// threads share.
//
// Small problems, invalid arguments and calls without memory go to the core's sequential routine.

#include <algorithm>

#include "common/core/lapack.h"
#include "common/core/reflectors.h"
#include "common/share.h"
#include "common/work_time.h"
#include "src/lapack/work_array.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::lapack {
namespace {

template <class T>
void generate_by_blocks(std::int64_t m, std::int64_t n, std::int64_t k, T* a, std::int64_t lda, const T* tau,
                        std::int64_t nb, std::int64_t threads, T* work) {
  constexpr auto qr = core::q_form::qr;
  T* const factors = work;              // nb by k
  T* const scratch = factors + nb * k;  // n by nb
  T* const vectors = scratch + nb * n;  // m by nb
  const auto at = [&](std::int64_t row, std::int64_t column) { return a + row + column * lda; };
  const auto make_unit_vector = [&](std::int64_t column) {
    std::fill_n(at(0, column), m, T(0));
    *at(column, column) = T(1);
  };

  const std::int64_t blocks = (k - 1) / nb + 1;
  parallel_pieces(threads, blocks, [&](std::int64_t block) {
    const std::int64_t i = block * nb;
    core::larft(qr, m - i, std::min(nb, k - i), at(i, i), lda, tau + i, factors + i * nb, nb);
  });

  for (std::int64_t column = k; column < n; ++column) make_unit_vector(column);
  for (std::int64_t block = blocks - 1; block >= 0; --block) {
    const std::int64_t i = block * nb, width = std::min(nb, k - i);
    parallel_run(std::min(threads, width), [&](std::int64_t part) {
      const range columns = share(part, std::min(threads, width), width);
      for (std::int64_t j = columns.begin; j < columns.end; ++j) {
        std::copy_n(at(i, i + j), m - i, vectors + j * m);
        make_unit_vector(i + j);
      }
    });
    const std::int64_t chunks = std::min((n - i - 1) / nb + 1, 3 * threads);
    parallel_pieces(threads, chunks, [&](std::int64_t number) {
      const range chunk = share(number, chunks, n - i);
      core::larfb(side::left, transpose::no, qr, m - i, chunk.size(), width, vectors, m, factors + i * nb, nb,
                  at(i, i + chunk.begin), lda, scratch + chunk.begin * nb, chunk.size());
    });
  }
}

// The answer is `info`.
template <class T>
std::int64_t generate_q(std::int64_t m, std::int64_t n, std::int64_t k, T* a, std::int64_t lda, const T* tau,
                        T* work, std::int64_t lwork) {
  const auto sequential = [&](T* array, std::int64_t length) {
    return core::generate_q(core::q_form::qr, m, n, k, a, lda, tau, array, length);
  };
  const std::int64_t threads = thread_budget();
  const bool valid = 0 <= k && k <= n && n <= m && lda >= m;
  // LAPACK's way suits one thread, but for medium sizes, whose last columns it takes one by one.
  const bool suits_core = threads == 1 && (lwork == -1 || product_time<T>(m * n * k) >= work_time(500));
  if (suits_core || !valid) return sequential(work, lwork);
  if (n == 0) {
    *work = T(1);
    return 0;
  }

  work_array<T> array(work, lwork);
  std::int64_t info = 0;
  constexpr std::int64_t small = 50;  // so few rows need no blocks
  if (m <= small) {
    if (!array.is_query()) info = lwork < n ? array.lend_to(sequential) : sequential(work, n);
    array.tell(n);
    return info;
  }
  constexpr core::routine_name<T> name(is_complex<T> ? "UNGQR" : "ORGQR");
  const std::int64_t nb = core::tuning(core::query::block, name, " ", m, n, k, -2);
  const std::int64_t best_length = nb * (m + n + k);
  if (array.is_query()) {
    array.tell(best_length);
    return 0;
  }
  const bool by_blocks =
      nb > 1 && nb < k && core::tuning(core::query::most_as_they_come, name, " ", m, n, k, -1) < k;
  if (T* const own = by_blocks ? array.take(best_length) : nullptr) {
    generate_by_blocks(m, n, k, a, lda, tau, nb, threads, own);
  } else {
    info = array.lend_to(sequential);
  }
  array.tell(best_length);
  return info;
}

}  // namespace
}  // namespace ozr::lapack

#define OZR_EXPORT_GENERATE_Q(name, T)                                                                   \
  void ozr_lapack_##name(const int64_t* m, const int64_t* n, const int64_t* k, T* a, const int64_t* lda, \
                         const T* tau, T* work, const int64_t* lwork, int64_t* info) {                   \
    *info = ozr::lapack::generate_q(*m, *n, *k, a, *lda, tau, work, *lwork);                             \
  }
OZR_EXPORT_GENERATE_Q(sorgqr, float)
OZR_EXPORT_GENERATE_Q(dorgqr, double)
OZR_EXPORT_GENERATE_Q(cungqr, ozr_complex8)
OZR_EXPORT_GENERATE_Q(zungqr, ozr_complex16)
