// General matrix-vector products. The output vector is cut into slices of equal length; each part computes
// its own from the rows or columns of A that belong to it, and applies beta there.

#include "ozr/blas.h"
#include "src/blas/drivers.h"
#include "src/blas/split.h"
#include "src/core/blas.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"

namespace ozr::blas {
namespace {

// A shorter output isn't cut. Nor does a part pay for its start with fewer elements of A: a kernel reads that
// many in some 10 microseconds.
constexpr std::int64_t shortest_split_output = 200;
constexpr std::int64_t elements_per_part = 1 << 16;

// Sized by the machine: the caller's thread budget doesn't limit these products.
std::int64_t parts_for(std::int64_t m, std::int64_t n, std::int64_t outputs) {
  if (outputs < shortest_split_output) return 1;
  return std::clamp<std::int64_t>(m * n / elements_per_part, 1, machine_cores());
}

}  // namespace

template <class T>
void gemv(transpose trans, std::int64_t m, std::int64_t n, T alpha, const T* a, std::int64_t lda, const T* x,
          std::int64_t incx, T beta, T* y, std::int64_t incy) {
  const bool by_rows = trans == transpose::no;
  const std::int64_t outputs = by_rows ? m : n;
  const std::int64_t parts = parts_for(m, n, outputs);
  if (parts == 1) return core::gemv(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);
  parallel_run(parts, [&](std::int64_t part) {
    const range slice = share(part, parts, outputs);
    T* out = at_slice(y, incy, slice, outputs);
    if (by_rows) {
      core::gemv(trans, slice.size(), n, alpha, a + slice.begin, lda, x, incx, beta, out, incy);
    } else {
      core::gemv(trans, m, slice.size(), alpha, a + slice.begin * lda, lda, x, incx, beta, out, incy);
    }
  });
}

}  // namespace ozr::blas

#define OZR_EXPORT_GEMV(p, T)                                                                                \
  template decltype(ozr::blas::gemv<T>) ozr::blas::gemv<T>;                                                  \
  void ozr_blas_##p##gemv(const char* trans, const int64_t* m, const int64_t* n, const T* alpha, const T* a, \
                          const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y,          \
                          const int64_t* incy) {                                                             \
    ozr::blas::gemv<T>(ozr::parse_transpose<T>(*trans), *m, *n, *alpha, a, *lda, x, *incx, *beta, y, *incy); \
  }
OZR_FOR_ALL_TYPES(OZR_EXPORT_GEMV)
