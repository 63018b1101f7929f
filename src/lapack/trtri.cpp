// Inverse of a triangular matrix, in place.
//
// Block by block from the first corner to the last. Each step inverts a diagonal block and lets it take part
// in all that is finished before it and all that is still to come, in three products that use all threads.

#include <algorithm>
#include <cmath>
#include <limits>

#include "src/blas/drivers.h"
#include "src/core/lapack.h"
#include "src/core/services.h"
#include "src/runtime/budget.h"

namespace ozr::lapack {
namespace {

// |re| + |im| for complex numbers.
template <class T>
real_of<T> magnitude(T value) {
  if constexpr (is_complex<T>) {
    return std::abs(value.real()) + std::abs(value.imag());
  } else {
    return std::abs(value);
  }
}

template <class T>
void invert_by_blocks(triangle uplo, diagonal diag, std::int64_t n, T* a, std::int64_t lda, std::int64_t nb) {
  const transpose plain = transpose::no;
  const auto at = [&](std::int64_t row, std::int64_t column) { return a + row + column * lda; };
  for (std::int64_t j = 0; j < n; j += nb) {
    const std::int64_t order = std::min(nb, n - j), next = j + order, rest = n - next;
    T* const corner = at(j, j);
    core::trtri(letter(uplo), letter(diag), order, corner, lda);
    if (uplo == triangle::upper) {
      // The block row on the right:  A(j, right) := -inv(A(j, j)) A(j, right)
      // The corner above it:         A(above, right) += A(above, j) A(j, right)
      // The block column above:      A(above, j) := A(above, j) inv(A(j, j))
      blas::trmm(side::left, uplo, plain, diag, order, rest, T(-1), corner, lda, at(j, next), lda);
      blas::gemm(plain, plain, j, rest, order, T(1), at(0, j), lda, at(j, next), lda, T(1), at(0, next), lda);
      blas::trmm(side::right, uplo, plain, diag, j, order, T(1), corner, lda, at(0, j), lda);
    } else {
      // The same for the block column below, the corner left of it, and the block row on the left.
      blas::trmm(side::right, uplo, plain, diag, rest, order, T(-1), corner, lda, at(next, j), lda);
      blas::gemm(plain, plain, rest, j, order, T(1), at(next, j), lda, at(j, 0), lda, T(1), at(next, 0), lda);
      blas::trmm(side::left, uplo, plain, diag, order, j, T(1), corner, lda, at(j, 0), lda);
    }
  }
}

// The answer is `info`.
template <class T>
std::int64_t trtri(const char* uplo, const char* diag, std::int64_t n, T* a, std::int64_t lda) {
  const bool valid = (is_letter(*uplo, 'U') || is_letter(*uplo, 'L')) &&
                     (is_letter(*diag, 'N') || is_letter(*diag, 'U')) && n >= 0 &&
                     lda >= std::max<std::int64_t>(n, 1);
  const auto sequential = [&] { return core::trtri(uplo, diag, n, a, lda); };
  if (!valid || n == 0 || core::processor_class() == 6 || thread_budget() == 1) return sequential();

  using R = real_of<T>;
  R smallest = 1, largest = 1;
  if (parse_diagonal(*diag) == diagonal::stored) {
    smallest = largest = magnitude(a[0]);
    for (std::int64_t i = 0; i < n; ++i) {
      const R size = magnitude(a[i * (lda + 1)]);
      if (size == 0) return i + 1;
      smallest = std::min(smallest, size);
      largest = std::max(largest, size);
    }
  }
  // Blocks lose more accuracy than a column at a time where the diagonal is scaled unevenly.
  const R least_ratio = std::sqrt(std::numeric_limits<R>::epsilon() / 2 * static_cast<R>(n));
  if (smallest / largest < least_ratio) return sequential();

  const char options[] = {*uplo, *diag, 0};
  const std::int64_t nb = core::tuning(1, core::routine_name<T>("TRTRI"), options, n, -1, -1, -1);
  if (nb <= 1 || nb >= n) return sequential();
  invert_by_blocks(parse_triangle(*uplo), parse_diagonal(*diag), n, a, lda, nb);
  return 0;
}

}  // namespace
}  // namespace ozr::lapack

#define OZR_EXPORT_TRTRI(p, T)                                                                               \
  void ozr_lapack_##p##trtri(const char* uplo, const char* diag, const int64_t* n, T* a, const int64_t* lda, \
                             int64_t* info) {                                                                \
    *info = ozr::lapack::trtri(uplo, diag, *n, a, *lda);                                                     \
  }
OZR_FOR_ALL_TYPES(OZR_EXPORT_TRTRI)
