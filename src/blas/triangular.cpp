// Products with a triangular matrix and their inverse, the triangular solve. With the triangle on the left
// the columns of B don't depend on each other, else its rows: each part works on its own.
//
// A large triangle with few such lines is halved instead. One half of B is solved first; what it contributes
// to the other half is a general product, which uses all threads.

#include "common/core/blas.h"
#include "ozr/blas.h"
#include "src/blas/drivers.h"
#include "src/blas/pieces.h"

namespace ozr::blas {
namespace {

// Calls kernel(m, n, b) for slices of B.
template <class T, class Kernel>
void run_on_slices(side where, std::int64_t m, std::int64_t n, T* b, std::int64_t ldb, const Kernel& kernel) {
  const bool left = where == side::left;
  const std::int64_t lines = left ? n : m, order = left ? m : n;
  for_slices(lines, order * order / 2 * lines, [&](range slice) {
    if (left) {
      kernel(m, slice.size(), b + slice.begin * ldb);
    } else {
      kernel(slice.size(), n, b + slice.begin);
    }
  });
}

// With alpha 0 the triangle isn't read at all, which only the kernel knows to do.
template <class T>
bool worth_halving(std::int64_t order, std::int64_t lines, std::int64_t threads, T alpha) {
  return threads > 1 && order >= 512 && lines / threads <= 40 && alpha != T(0);
}

}  // namespace

template <class T>
void trmm(side where, triangle uplo, transpose trans, diagonal diag, std::int64_t m, std::int64_t n, T alpha,
          const T* a, std::int64_t lda, T* b, std::int64_t ldb) {
  run_on_slices(where, m, n, b, ldb, [&](std::int64_t rows, std::int64_t columns, T* slice) {
    core::trmm(where, uplo, trans, diag, rows, columns, alpha, a, lda, slice, ldb);
  });
}

template <class T>
void trsm(side where, triangle uplo, transpose trans, diagonal diag, std::int64_t m, std::int64_t n, T alpha,
          const T* a, std::int64_t lda, T* b, std::int64_t ldb) {
  const bool left = where == side::left;
  const std::int64_t order = left ? m : n, lines = left ? n : m;
  if (!worth_halving(order, lines, threads_to_cut_for(thread_budget()), alpha)) {
    return run_on_slices(where, m, n, b, ldb, [&](std::int64_t rows, std::int64_t columns, T* slice) {
      core::trsm(where, uplo, trans, diag, rows, columns, alpha, a, lda, slice, ldb);
    });
  }

  const std::int64_t half = (order / 2 + 7) / 8 * 8;
  const bool forward = ((uplo == triangle::lower) == (trans == transpose::no)) == left;
  const range first = forward ? range{0, half} : range{half, order};
  const range second = forward ? range{half, order} : range{0, half};
  const T* const beside = uplo == triangle::lower ? a + half : a + half * lda;
  const auto solve = [&](range block, T scale) {
    const T* const corner = a + block.begin * (lda + 1);
    if (left) {
      trsm(where, uplo, trans, diag, block.size(), n, scale, corner, lda, b + block.begin, ldb);
    } else {
      trsm(where, uplo, trans, diag, m, block.size(), scale, corner, lda, b + block.begin * ldb, ldb);
    }
  };

  solve(first, alpha);
  if (left) {  // B2 := alpha B2 - op(A21) X1
    gemm(trans, transpose::no, second.size(), n, first.size(), T(-1), beside, lda, b + first.begin, ldb,
         alpha, b + second.begin, ldb);
  } else {  // B2 := alpha B2 - X1 op(A12)
    gemm(transpose::no, trans, m, second.size(), first.size(), T(-1), b + first.begin * ldb, ldb, beside, lda,
         alpha, b + second.begin * ldb, ldb);
  }
  solve(second, T(1));
}

}  // namespace ozr::blas

#define OZR_EXPORT_TRIANGULAR(p, T, routine)                                                               \
  template decltype(ozr::blas::routine<T>) ozr::blas::routine<T>;                                          \
  void ozr_blas_##p##routine(const char* side, const char* uplo, const char* transa, const char* diag,     \
                             const int64_t* m, const int64_t* n, const T* alpha, const T* a,               \
                             const int64_t* lda, T* b, const int64_t* ldb) {                               \
    ozr::blas::routine<T>(ozr::parse_side(*side), ozr::parse_triangle(*uplo),                              \
                          ozr::parse_transpose<T>(*transa), ozr::parse_diagonal(*diag), *m, *n, *alpha, a, \
                          *lda, b, *ldb);                                                                  \
  }
#define OZR_EXPORT_BOTH(p, T) OZR_EXPORT_TRIANGULAR(p, T, trmm) OZR_EXPORT_TRIANGULAR(p, T, trsm)
OZR_FOR_ALL_TYPES(OZR_EXPORT_BOTH)
