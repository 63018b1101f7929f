// Products with a real symmetric matrix, C := alpha A B + beta C or alpha B A + beta C. They take the place of
// OpenBLAS's, which run at a third to a half of the speed of general products when they are small. Without 512-bit
// vectors that holds only for few lines of B.
//
// A is halved again and again. The block beside the two halves is an ordinary factor, which contributes
// twice: as it is stored and mirrored. The smallest halves are written out as full squares.
#include "common/core/blas.h"
#include "common/core/extents.h"
#include "platform/core/blas/cblas.h"
#include "platform/core/services.h"

#define OZR_CBLAS_SYMM(p, T)                                                                                 \
  extern "C" void cblas_##p##symm(int32_t layout, int32_t side, int32_t uplo, int64_t m, int64_t n, T alpha, \
                                  const T* a, int64_t lda, const T* b, int64_t ldb, T beta, T* c,            \
                                  int64_t ldc);
OZR_FOR_REAL_TYPES(OZR_CBLAS_SYMM)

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

// OpenBLAS copies all of A, which takes longer than to multiply it by few lines.
bool suits_openblas(int64_t order, int64_t lines) { return order <= 4 * lines && ozr_serv_cpu_detect() != 7; }

}  // namespace
}  // namespace ozr_core

using namespace ozr::core;
using namespace ozr_core;

// The names by which OpenBLAS itself calls them.
#define OZR_CORE_SYMM(p, T)                                                                                \
  extern "C" void p##symm_(const char* side, const char* uplo, const int64_t* m, const int64_t* n,         \
                           const T* alpha, const T* a, const int64_t* lda, const T* b, const int64_t* ldb, \
                           const T* beta, T* c, const int64_t* ldc) {                                      \
    if (refuses(#p "symm", option{side, sides}, option{uplo, triangles}) ||                                \
        refuses_symmetric(#p "symm", *side, *m, *n, *lda, *ldb, *ldc) || *m == 0 || *n == 0)               \
      return;                                                                                              \
    const bool left = ozr::is_letter(*side, 'L'), upper = ozr::is_letter(*uplo, 'U');                      \
    const int64_t order = left ? *m : *n, lines = left ? *n : *m;                                          \
    if (suits_openblas(order, lines))                                                                      \
      return cblas_##p##symm(by_columns, cblas_side(left ? 'L' : 'R'), cblas_uplo(upper ? 'U' : 'L'), *m,  \
                             *n, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);                                \
    symmetric_product<T>{left, upper, lines, *alpha, a, *lda, b, *ldb, *beta, c, *ldc}.run(0, order);      \
  }
OZR_FOR_REAL_TYPES(OZR_CORE_SYMM)
