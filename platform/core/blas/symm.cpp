// Products with a symmetric or Hermitian matrix, C := alpha A B + beta C or alpha B A + beta C. They take the
// place of OpenBLAS's, which run at a third to a half of the speed of general products when they are small.
//
// A is halved again and again. The block beside the two halves is an ordinary factor, which contributes
// twice: as it is stored and mirrored. The smallest halves are written out as full squares.
#include <algorithm>

#include "common/core/blas.h"
#include "platform/core/services.h"

namespace ozr_core {
namespace {

using namespace ozr;

constexpr int64_t smallest = 64;

template <class T>
struct symmetric_product {
  bool left, upper;
  int64_t lines;
  T alpha;
  const T* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  T beta;
  T* c;
  int64_t ldc;

  // Adds what the block of A on the diagonal contributes that starts at `first`.
  void run(int64_t first, int64_t order) const {
    if (order <= smallest) return run_small(first, order);
    const int64_t half = (order / 2 + 7) & ~int64_t{7}, second = first + half, rest = order - half;
    run(first, half);
    run(second, rest);
    const T* const beside = upper ? a + first + second * lda : a + second + first * lda;
    const transpose below = upper ? transpose::yes : transpose::no,
                    above = upper ? transpose::no : transpose::yes;
    if (left) {
      add(below, beside, lda, second, rest, first, half, T(1));
      add(above, beside, lda, first, half, second, rest, T(1));
    } else {
      add(above, beside, lda, second, rest, first, half, T(1));
      add(below, beside, lda, first, half, second, rest, T(1));
    }
  }

 private:
  // The part of C from line `to` on receives the product of a block of A and the part of B from `from` on.
  void add(transpose trans, const T* block, int64_t ld, int64_t to, int64_t to_size, int64_t from,
           int64_t from_size, T scale) const {
    if (left) {
      core::gemm(trans, transpose::no, to_size, lines, from_size, alpha, block, ld, b + from, ldb, scale,
                 c + to, ldc);
    } else {
      core::gemm(transpose::no, trans, lines, to_size, from_size, alpha, b + from * ldb, ldb, block, ld,
                 scale, c + to * ldc, ldc);
    }
  }

  void run_small(int64_t first, int64_t order) const {
    T square[smallest * smallest];
    const T* const corner = a + first * (lda + 1);
    for (int64_t j = 0; j < order; ++j) {
      for (int64_t i = upper ? 0 : j; i < (upper ? j + 1 : order); ++i) {
        square[i + j * order] = square[j + i * order] = corner[i + j * lda];
      }
    }
    add(transpose::no, square, order, first, order, first, order, beta);
  }
};

template <class T>
void symm(const char* routine, char side, char uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda,
          const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  const bool left = side == 'L';
  const int64_t order = left ? m : n;
  const int64_t position = !left && side != 'R'                ? 1
                           : uplo != 'U' && uplo != 'L'        ? 2
                           : m < 0                             ? 3
                           : n < 0                             ? 4
                           : lda < std::max<int64_t>(order, 1) ? 7
                           : ldb < std::max<int64_t>(m, 1)     ? 9
                           : ldc < std::max<int64_t>(m, 1)     ? 12
                                                               : 0;
  if (position != 0) return ozr_serv_xerbla(routine, &position, 5);
  if (m == 0 || n == 0) return;
  symmetric_product<T>{left, uplo == 'U', left ? n : m, alpha, a, lda, b, ldb, beta, c, ldc}.run(0, order);
}

}  // namespace
}  // namespace ozr_core

// The names by which OpenBLAS itself calls them.
#define OZR_CORE_SYMM(p, T, name)                                                                          \
  extern "C" void p##symm_(const char* side, const char* uplo, const int64_t* m, const int64_t* n,         \
                           const T* alpha, const T* a, const int64_t* lda, const T* b, const int64_t* ldb, \
                           const T* beta, T* c, const int64_t* ldc) {                                      \
    using namespace ozr_core;                                                                              \
    symm(name, capital(*side), capital(*uplo), *m, *n, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);          \
  }
OZR_CORE_SYMM(s, float, "SSYMM")
OZR_CORE_SYMM(d, double, "DSYMM")
