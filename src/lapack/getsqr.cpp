// QR factorisation of a matrix that is much taller than wide; src/lapack/tall_qr.h tells how it is cut.
//
// Threads share the ranges of rows. Each has a workspace of its own, and an array in which a chunk lies below
// the triangle of its range. Then the triangles, which are small, are factored by the ordinary routine.

#include <algorithm>

#include "common/core/lapack.h"
#include "common/core/reflectors.h"
#include "common/core/services.h"
#include "src/lapack/geqrf.h"
#include "src/lapack/tall_qr.h"
#include "src/lapack/work_array.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::lapack {
namespace {

template <class T>
tall_qr plan(std::int64_t m, std::int64_t n, std::int64_t threads) {
  const std::int64_t height = n * core::tuning<T>(core::tall_qr_query::height, m, n),
                     ranges = core::tuning<T>(core::tall_qr_query::ranges, m, n);
  constexpr std::int64_t tallest = 10000;
  return {m, n, std::max(std::min(height, tallest), n + 1),
          n > 0 ? std::max<std::int64_t>(std::min({m / n, ranges, threads}), 1) : 1};
}

template <class T>
struct leaf_memory {
  T* factor;  // n * n, for the reflectors' triangular factor, which nobody needs
  T* stack;   // height * n: a triangle with a chunk below
};

// Factors the rows of a range, and stores their triangle, with zeros below, as n rows of `triangles`.
template <class T>
void factor_range(const tall_qr& q, std::int64_t number, T* a, std::int64_t lda, T* scalars, T* triangles,
                  const leaf_memory<T>& own) {
  const std::int64_t n = q.n, ld = q.height;
  const auto copy_triangle = [&](const T* from, std::int64_t ld_from, T* to, std::int64_t ld_to) {
    for (std::int64_t j = 0; j < n; ++j) std::fill_n(to + j * ld_to, n, T(0));
    core::lacpy(triangle::upper, n, n, from, ld_from, to, ld_to);
  };
  const range first = q.chunk(number, 0);
  core::laqrf(first.size(), n, a + first.begin, lda, scalars + q.scalars(number, 0), own.factor, n);
  copy_triangle(a + first.begin, lda, own.stack, ld);
  for (std::int64_t c = 1; c < q.chunks(number); ++c) {
    const range rows = q.chunk(number, c);
    core::lacpy(rows.size(), n, a + rows.begin, lda, own.stack + n, ld);
    core::laqrf(n + rows.size(), n, own.stack, ld, scalars + q.scalars(number, c), own.factor, n);
    core::lacpy(rows.size(), n, own.stack + n, ld, a + rows.begin, lda);
  }
  copy_triangle(own.stack, ld, triangles + number * n, q.order());
}

// The answer is `info`.
template <class T>
std::int64_t getsqr(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, T* t, std::int64_t tsize, T* work,
                    std::int64_t lwork) {
  if (m < 0) return -1;
  if (n < 0) return -2;
  const std::int64_t threads = thread_budget();
  const tall_qr q = plan<T>(m, n, threads);
  const std::int64_t parts = std::min(q.ranges, threads), order = q.order(), stack = q.height * n;
  const std::int64_t wish_of_triangles = wish_of<T>([&](T* array, std::int64_t length) {
    return geqrf<T>(order, n, nullptr, std::max<std::int64_t>(order, 1), nullptr, array, length);
  });
  const std::int64_t shared_length = std::max(wish_of_triangles, parts * n * n);
  const std::int64_t best_length = std::max<std::int64_t>(shared_length + n * order + parts * stack, 1);

  work_array<T> array(work, lwork);
  work_array<T>(t, tsize).tell(q.length());
  t[1] = T(2);
  t[2] = T(static_cast<real_of<T>>(n));
  t[3] = T(static_cast<real_of<T>>(q.height));
  t[4] = T(static_cast<real_of<T>>(q.ranges));
  array.tell(best_length);
  if (tsize == -1 || array.is_query()) return 0;
  if (0 < m && m < n) return -2;
  if (lda < m) return -4;
  if (tsize < q.length()) return -6;
  T* const own = array.take(best_length);
  if (!own) return -8;
  if (std::min(m, n) == 0) return 0;

  T* const triangles = own + shared_length;
  T* const stacks = triangles + n * order;
  parallel_run(parts, [&](std::int64_t part) {
    const leaf_memory<T> memory{own + part * n * n, stacks + part * stack};
    const range numbers = share(part, parts, q.ranges);
    for (std::int64_t number = numbers.begin; number < numbers.end; ++number)
      factor_range(q, number, a, lda, t, triangles, memory);
  });
  const std::int64_t info = geqrf(order, n, triangles, order, t + tall_qr::header, own, shared_length);
  for (std::int64_t number = 0; number < q.ranges; ++number)
    core::lacpy(triangle::upper, n, n, triangles + number * n, order, a + q.rows(number).begin, lda);
  return info;
}

}  // namespace
}  // namespace ozr::lapack

#define OZR_EXPORT_GETSQR(p, T)                                                                     \
  void ozr_lapack_##p##getsqr(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* t,   \
                              const int64_t* tsize, T* work, const int64_t* lwork, int64_t* info) { \
    *info = ozr::lapack::getsqr(*m, *n, a, *lda, t, *tsize, work, *lwork);                          \
  }
OZR_FOR_ALL_TYPES(OZR_EXPORT_GETSQR)
