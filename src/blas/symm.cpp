// Products with a symmetric or Hermitian matrix A, of which one triangle is stored.
//
// C is cut into blocks. A block needs some rows of A, or columns when A stands on the right: a block on the
// diagonal and the blocks beside it, which are read from the stored triangle as they are or mirrored.

#include "common/core/blas.h"
#include "common/core/extents.h"
#include "ozr/blas.h"
#include "src/blas/drivers.h"
#include "src/blas/pieces.h"

namespace ozr::blas {
namespace {

// What the two kinds of matrix differ in: the core routine for blocks on the diagonal, and the
// form in which a block missing from the stored triangle is read from its mirror image.
struct symmetric {
  static constexpr transpose mirror = transpose::yes;
  static void multiply(auto... arguments) { core::symm(arguments...); }
};

// Element (i, j) is the conjugate of (j, i), so transposing alone would give wrong signs to the
// imaginary parts.
struct hermitian {
  static constexpr transpose mirror = transpose::conjugate;
  static void multiply(auto... arguments) { core::hemm(arguments...); }
};

// Each block of C is written by one piece only, while A and B are just read, so pieces need no
// order among them. Within a piece the order matters: the product with the diagonal block comes
// first and applies beta, and the later ones add to its result with a beta of 1.
template <class Kind, class T>
void multiply(side where, triangle uplo, std::int64_t m, std::int64_t n, T alpha, const T* a,
              std::int64_t lda, const T* b, std::int64_t ldb, T beta, T* c, std::int64_t ldc) {
  const bool left = where == side::left;
  const std::int64_t order = left ? m : n;
  if (is_small_product<T>(m, n, order))
    return Kind::multiply(where, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc);
  for_blocks(m, n, product_time<T>(m * n * order), [&](range rows, range columns) {
    const range own = left ? rows : columns;
    T* const target = c + rows.begin + columns.begin * ldc;
    // A step of lda + 1 goes down the diagonal, so this is element (own.begin, own.begin) of A.
    Kind::multiply(where, uplo, rows.size(), columns.size(), alpha, a + own.begin * (lda + 1), lda,
                   b + rows.begin + columns.begin * ldb, ldb, beta, target, ldc);
    // The parts of A before and after the diagonal block. If C is a single block, both are empty
    // and the call above was the whole product.
    for (const range other : {range{0, own.begin}, range{own.end, order}}) {
      if (other.empty()) continue;
      const std::int64_t row = left ? own.begin : other.begin, column = left ? other.begin : own.begin;
      // `own` and `other` don't overlap, so the block lies wholly on one side of the diagonal and
      // its first element tells which. Take a lower triangle of order 100 on the left and rows 40
      // to 60: columns 0 to 40 are stored, while columns 60 to 100 are read from the block that
      // starts at row 60, column 40.
      const bool stored = (row > column) == (uplo == triangle::lower);
      const transpose form = stored ? transpose::no : Kind::mirror;
      const T* const block = at(form, a, lda, row, column);
      if (left) {
        core::gemm(form, transpose::no, rows.size(), columns.size(), other.size(), alpha, block, lda,
                   b + other.begin + columns.begin * ldb, ldb, T(1), target, ldc);
      } else {
        core::gemm(transpose::no, form, rows.size(), columns.size(), other.size(), alpha,
                   b + rows.begin + other.begin * ldb, ldb, block, lda, T(1), target, ldc);
      }
    }
  });
}

}  // namespace

template <class T>
void symm(side where, triangle uplo, std::int64_t m, std::int64_t n, T alpha, const T* a, std::int64_t lda,
          const T* b, std::int64_t ldb, T beta, T* c, std::int64_t ldc) {
  multiply<symmetric>(where, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc);
}

template <class T>
void hemm(side where, triangle uplo, std::int64_t m, std::int64_t n, T alpha, const T* a, std::int64_t lda,
          const T* b, std::int64_t ldb, T beta, T* c, std::int64_t ldc) {
  multiply<hermitian>(where, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc);
}

}  // namespace ozr::blas

using namespace ozr::core;

// Instantiates the template and defines the exported function, whose arguments all come as
// pointers. The options are checked first, and refuses_symmetric looks at *side only if they
// passed. After a refusal it returns with C untouched.
#define OZR_EXPORT_PRODUCT(p, T, routine)                                                                    \
  template decltype(ozr::blas::routine<T>) ozr::blas::routine<T>;                                            \
  void ozr_blas_##p##routine(const char* side, const char* uplo, const int64_t* m, const int64_t* n,         \
                             const T* alpha, const T* a, const int64_t* lda, const T* b, const int64_t* ldb, \
                             const T* beta, T* c, const int64_t* ldc) {                                      \
    if (refuses(#p #routine, option{side, sides}, option{uplo, triangles}) ||                                \
        refuses_symmetric(#p #routine, *side, *m, *n, *lda, *ldb, *ldc))                                     \
      return;                                                                                                \
    ozr::blas::routine<T>(ozr::parse_side(*side), ozr::parse_triangle(*uplo), *m, *n, *alpha, a, *lda, b,    \
                          *ldb, *beta, c, *ldc);                                                             \
  }
#define OZR_EXPORT_SYMM(p, T) OZR_EXPORT_PRODUCT(p, T, symm)
// Only for complex types: without imaginary parts a Hermitian matrix is a symmetric one, which
// symm covers.
#define OZR_EXPORT_HEMM(p, T) OZR_EXPORT_PRODUCT(p, T, hemm)
OZR_FOR_ALL_TYPES(OZR_EXPORT_SYMM)
OZR_FOR_COMPLEX_TYPES(OZR_EXPORT_HEMM)
