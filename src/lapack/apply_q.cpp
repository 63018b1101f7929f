// Products with the orthogonal factor of a QR, LQ, QL or RQ factorisation: C := op(Q) C or C op(Q).
//
// Q is a product of reflectors, which are applied in blocks. First the triangular factors of all blocks are
// computed, each block on its own. Then C is cut into chunks, of columns when Q stands on the left and of
// rows when it stands on the right. They don't depend on each other, and each takes all blocks in turn.
//
// Small problems, invalid arguments and calls without memory go to the core's sequential routine.

#include "src/lapack/apply_q.h"

#include <algorithm>

#include "common/core/lapack.h"
#include "common/core/option_letters.h"
#include "common/lapack/q_application.h"
#include "src/lapack/work_array.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::lapack {
namespace {

template <class T>
void apply_by_blocks(const application<T>& q, std::int64_t nb, std::int64_t threads, T* factors, T* work) {
  const std::int64_t blocks = (q.k - 1) / nb + 1;
  const auto block = [&](std::int64_t number) {
    return range{number * nb, std::min((number + 1) * nb, q.k)};
  };
  parallel_pieces(threads, blocks,
                  [&](std::int64_t number) { q.make_factor(block(number), factors + number * nb * nb, nb); });

  const std::int64_t chunks = std::min((q.lines() - 1) / nb + 1, 3 * threads);
  parallel_pieces(threads, chunks, [&](std::int64_t number) {
    const range chunk = share(number, chunks, q.lines());
    for (std::int64_t step = 0; step < blocks; ++step) {
      const std::int64_t b = q.is_ascending() ? step : blocks - 1 - step;
      q.apply(block(b), factors + b * nb * nb, nb, chunk, work + chunk.begin * nb);
    }
  });
}

}  // namespace

template <class T>
std::int64_t apply_q(q_form form, const char* side_letter, const char* trans_letter, std::int64_t m,
                     std::int64_t n, std::int64_t k, const T* a, std::int64_t lda, const T* tau, T* c,
                     std::int64_t ldc, T* work, std::int64_t lwork) {
  const application<T> q{
      form, parse_side(*side_letter), is_letter(*trans_letter, 'N'), m, n, k, a, lda, tau, c, ldc};
  const std::int64_t threads = thread_budget();
  const auto sequential = [&](T* array, std::int64_t length) {
    return core::apply_q(form, side_letter, trans_letter, m, n, k, a, lda, tau, c, ldc, array, length);
  };
  constexpr std::int64_t tiny = 16;  // for these even the core's advice takes too long
  // The core goes over all of C for every few reflectors, which takes one thread longer once C is too large for its
  // cache. Complex numbers take longer to multiply than to fetch.
  constexpr std::int64_t large = is_complex<T> ? 2000 : 1000;
  const bool suits_core = threads == 1 && (lwork == -1 || m * n < large * large);
  constexpr core::letters operations = is_complex<T> ? core::plain_or_conjugated : core::plain_or_transposed;
  const bool knows_letters = core::sides.have(*side_letter) && operations.have(*trans_letter);
  if (suits_core || std::max(m, n) < tiny || !knows_letters || q.invalid_argument() != 0)
    return sequential(work, lwork);

  constexpr const char* endings[] = {"MQR", "MLQ", "MQL", "MRQ"};
  const core::routine_name<T> name(is_complex<T> ? "UN" : "OR", endings[static_cast<int>(form)]);
  const char options[] = {*side_letter, *trans_letter, 0};
  const std::int64_t nb = core::tuning(core::query::block, name, options, m, n, k, -1);
  const std::int64_t lines = std::max<std::int64_t>(q.lines(), 1);
  const std::int64_t best_length = nb < k ? nb * (k + nb * ((lines - 1) / nb + 1)) : lines;

  work_array<T> array(work, lwork);
  if (array.is_query()) {
    array.tell(best_length);
    return 0;
  }
  if (m == 0 || n == 0 || k == 0) {
    array.tell(1);
    return 0;
  }
  std::int64_t info = 0;
  const std::int64_t least_nb = core::tuning(core::query::least_block, name, options, m, n, k, -1);
  T* const factors = nb >= least_nb && nb < k ? array.take(best_length) : nullptr;
  if (factors) {
    apply_by_blocks(q, nb, threads, factors, factors + nb * k);
  } else {
    info = array.lend_to(sequential);
  }
  array.tell(best_length);
  return info;
}

#define OZR_INSTANTIATE_APPLY_Q(p, T) template decltype(apply_q<T>) apply_q<T>;
OZR_FOR_ALL_TYPES(OZR_INSTANTIATE_APPLY_Q)

}  // namespace ozr::lapack

#define OZR_EXPORT_APPLY_Q(name, T, form)                                                                    \
  void ozr_lapack_##name(const char* side, const char* trans, const int64_t* m, const int64_t* n,            \
                         const int64_t* k, const T* a, const int64_t* lda, const T* tau, T* c,               \
                         const int64_t* ldc, T* work, const int64_t* lwork, int64_t* info) {                 \
    *info = ozr::lapack::apply_q<T>(ozr::core::q_form::form, side, trans, *m, *n, *k, a, *lda, tau, c, *ldc, \
                                    work, *lwork);                                                           \
  }
#define OZR_EXPORT_FORMS(name, T)     \
  OZR_EXPORT_APPLY_Q(name##qr, T, qr) \
  OZR_EXPORT_APPLY_Q(name##lq, T, lq) \
  OZR_EXPORT_APPLY_Q(name##ql, T, ql) \
  OZR_EXPORT_APPLY_Q(name##rq, T, rq)
OZR_EXPORT_FORMS(sorm, float)
OZR_EXPORT_FORMS(dorm, double)
OZR_EXPORT_FORMS(cunm, ozr_complex8)
OZR_EXPORT_FORMS(zunm, ozr_complex16)
