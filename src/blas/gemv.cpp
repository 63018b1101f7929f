// General matrix-vector products. Each part takes some columns of A, which lie together in memory, or some
// rows when there are few columns. Parts that share the output sum it up in private vectors, which are added
// in the end.

#include "common/core/blas.h"
#include "common/core/extents.h"
#include "common/core/packed_operand.h"
#include "common/core/services.h"
#include "common/workspace.h"
#include "ozr/blas.h"
#include "src/blas/drivers.h"
#include "src/blas/split.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::blas {
template <class T>
void gemv(transpose trans, std::int64_t m, std::int64_t n, T alpha, const T* a, std::int64_t lda, const T* x,
          std::int64_t incx, T beta, T* y, std::int64_t incy) {
  // Sized by the machine: the caller's thread budget doesn't limit these products.
  const work_time work = transfer_time<T>(m * n);
  const bool is_shared = is_worth_threads(work) && !core::strict_reproducibility();
  const std::int64_t parts = is_shared ? threads_worth(work, machine_cores()) : 1;
  const auto multiply_alone = [&] { core::gemv(trans, m, n, alpha, a, lda, x, incx, beta, y, incy); };
  if (parts == 1) return multiply_alone();
  // The next product with the same matrix finds each part of it in the cache of the thread that read it.
  constexpr wvt::static_partitioner places;

  // Cut by rows, a plain product needs no sums of parts, which would have to pass from core to core. But the
  // core's kernels for real numbers take longer for few rows, and parts of long columns lie in many pages: too many for
  // the smaller caches of processors without 512-bit vectors. In a tall matrix sums would take longer still.
  constexpr std::int64_t least_columns = 16, tall = 2;
  const std::int64_t longest_column = core::processor_class() == 7 ? 6144 / sizeof(T) : 0;
  const bool plain = trans == transpose::no, few_rows = m < parts * least_columns;
  const bool long_columns = m > longest_column && m < tall * n;
  const bool by_columns =
      n >= parts * least_columns && (!plain || !is_complex<T> || few_rows || long_columns);
  const std::int64_t inputs = plain ? n : m, outputs = plain ? m : n;
  const auto multiply = [&](range slice, const T* in, T scale, T* out, std::int64_t increment) {
    const T* const block = by_columns ? a + slice.begin * lda : a + slice.begin;
    core::gemv(trans, by_columns ? m : slice.size(), by_columns ? slice.size() : n, alpha, block, lda, in,
               incx, scale, out, increment);
  };

  if (by_columns != plain) {
    return parallel_run(parts, places, [&](std::int64_t part) {
      const range slice = share(part, parts, outputs);
      multiply(slice, x, beta, at_slice(y, incy, slice, outputs), incy);
    });
  }

  // Kernels go over their sums once for every few columns. A cache line, or a pair of them, in which two parts
  // have sums would pass from core to core each time.
  const std::int64_t distance = round_up(outputs * sizeof(T), 128) / sizeof(T);
  const workspace<T> sums((parts - 1) * distance, 128);
  if (!sums) return multiply_alone();
  parallel_run(parts, places, [&](std::int64_t part) {
    const range slice = share(part, parts, inputs);
    const T* const in = at_slice(x, incx, slice, inputs);
    if (part == 0) {
      multiply(slice, in, beta, y, incy);
    } else {
      multiply(slice, in, T(0), sums.data() + (part - 1) * distance, 1);
    }
  });
  for (const T* own = sums.begin(); own < sums.end(); own += distance)
    core::axpy(outputs, T(1), own, 1, y, incy);
}

}  // namespace ozr::blas

using namespace ozr::core;

#define OZR_EXPORT_GEMV(p, T)                                                                                \
  template decltype(ozr::blas::gemv<T>) ozr::blas::gemv<T>;                                                  \
  void ozr_blas_##p##gemv(const char* trans, const int64_t* m, const int64_t* n, const T* alpha, const T* a, \
                          const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y,          \
                          const int64_t* incy) {                                                             \
    if (ozr::blas::is_small_product<T>(*m, *n)) {                                                            \
      return ozr::core::core_ozr_blas_x##p##gemv(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);        \
    }                                                                                                        \
    /* Apart: a small product would save registers for it. */                                                \
    [=] [[gnu::noinline]] {                                                                                  \
      if (refuses(#p "gemv", option{trans, transpositions}) ||                                               \
          refuses_extents(#p "gemv", size_at(2, *m), size_at(3, *n), leading_at(6, *lda, *m),                \
                          increment_at(8, *incx), increment_at(11, *incy)))                                  \
        return;                                                                                              \
      ozr::blas::gemv<T>(ozr::parse_transpose<T>(*trans), *m, *n, *alpha, a, *lda, x, *incx, *beta, y,       \
                         *incy);                                                                             \
    }();                                                                                                     \
  }
OZR_FOR_ALL_TYPES(OZR_EXPORT_GEMV)
