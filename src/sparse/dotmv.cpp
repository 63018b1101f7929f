// A product with a vector, followed by the dot product of both vectors. This source is compiled without fused
// multiply-adds: callers rely on the order in which the dot product of complex numbers adds its terms.
#include <numeric>

#include "common/element.h"
#include "common/share.h"
#include "common/work_time.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"
#include "src/sparse/call.h"
#include "src/sparse/products.h"

namespace ozr::sparse {
namespace {

// The sum of conj(x[i]) y[i]
template <class T>
T dot(std::int64_t n, const T* x, const T* y) {
  if constexpr (is_complex<T>) {
    real_of<T> re = 0, im = 0;
    for (std::int64_t i = 0; i < n; ++i) {
      re = (re + x[i].real() * y[i].real()) + x[i].imag() * y[i].imag();
      im = (im + x[i].real() * y[i].imag()) - x[i].imag() * y[i].real();
    }
    return {re, im};
  } else {
    constexpr int lanes = 128 / sizeof(T);  // sums that don't wait for each other
    T sums[lanes] = {};
    std::int64_t i = 0;
    for (; i + lanes <= n; i += lanes) {
      for (int lane = 0; lane < lanes; ++lane) sums[lane] += x[i + lane] * y[i + lane];
    }
    for (; i < n; ++i) sums[0] += x[i] * y[i];
    return std::accumulate(sums, sums + lanes, T(0));
  }
}

// Real vectors are cut into the same pieces for every budget.
template <class T>
T shared_dot(std::int64_t n, const T* x, const T* y) {
  constexpr std::int64_t pieces = 64;
  const work_time work = transfer_time<T>(2 * n);
  if (is_complex<T> || !is_worth_threads(work)) return dot(n, x, y);
  T sums[pieces];
  parallel_pieces(threads_worth(work, thread_budget()), pieces, [&](std::int64_t piece) {
    const range own = share(piece, pieces, n);
    sums[piece] = dot(own.size(), x + own.begin, y + own.begin);
  });
  return std::accumulate(sums, sums + pieces, T(0));
}

template <class T, class I>
status dotmv(const handle<I>* matrix, operation op, const descriptor& how, T alpha, const T* x, T beta, T* y,
             T* result) {
  const status checked = check_call<T>(matrix, op, how, x, y, result);
  if (checked != status::success) return checked;
  if (has_odd_blocks(*matrix)) return status::unsupported;
  const shape size = shape_of(*matrix, op);
  if (size.rows > size.columns) return status::invalid;  // x would be shorter than y
  const status multiplied = mv(matrix, dotmv_plans, op, how, alpha, x, beta, y);
  if (multiplied == status::success) *result = shared_dot(size.rows, x, y);
  return multiplied;
}

}  // namespace
}  // namespace ozr::sparse

#define OZR_EXPORT(p, T, w, I)                                                                       \
  void ozr_sparse_##p##_dot_##w(I n, const T* x, const T* y, T* result) {                            \
    *result = ozr::sparse::dot<T>(n, x, y);                                                          \
  }                                                                                                  \
  int ozr_sparse_##p##_dotmv_##w(int32_t op, T alpha, const ozr_sparse_matrix_##w* matrix,           \
                                 ozr_sparse_descriptor descriptor, const T* x, T beta, T* y, T* d) { \
    using namespace ozr::sparse;                                                                     \
    return static_cast<int>(                                                                         \
        dotmv<T, I>(matrix, ozr::operation{op}, decode(descriptor), alpha, x, beta, y, d));          \
  }
OZR_FOR_ALL_SPARSE(OZR_EXPORT)
