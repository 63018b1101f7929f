// Products with a symmetric or Hermitian matrix A, of which one triangle is stored.
//
// Each piece computes some lines of C: columns when A stands on the left, else rows. Where C has fewer of
// them than A has rows, a piece computes whole rows of A B (columns of B A): the diagonal block of A gives
// one product, the blocks beside it one each, read from the stored triangle as they are or mirrored.

#include "ozr/blas.h"
#include "src/blas/drivers.h"
#include "src/blas/pieces.h"
#include "src/core/blas.h"

namespace ozr::blas {
namespace {

struct symmetric {
  static constexpr transpose mirror = transpose::yes;
  static void multiply(auto... arguments) { core::symm(arguments...); }
};

struct hermitian {
  static constexpr transpose mirror = transpose::conjugate;
  static void multiply(auto... arguments) { core::hemm(arguments...); }
};

template <class Kind, class T>
void multiply(side where, triangle uplo, std::int64_t m, std::int64_t n, T alpha, const T* a,
              std::int64_t lda, const T* b, std::int64_t ldb, T beta, T* c, std::int64_t ldc) {
  const bool left = where == side::left;
  const std::int64_t order = left ? m : n, lines = left ? n : m;
  const std::int64_t work = order * order * lines;
  if (lines >= order || core::strict_reproducibility()) {
    return for_slices(lines, work, [&](range own) {
      const std::int64_t step = left ? ldb : 1, step_c = left ? ldc : 1;
      Kind::multiply(where, uplo, left ? m : own.size(), left ? own.size() : n, alpha, a, lda,
                     b + own.begin * step, ldb, beta, c + own.begin * step_c, ldc);
    });
  }

  for_slices(order, work, [&](range own) {
    T* const target = left ? c + own.begin : c + own.begin * ldc;
    Kind::multiply(where, uplo, left ? own.size() : m, left ? n : own.size(), alpha,
                   a + own.begin * (lda + 1), lda, left ? b + own.begin : b + own.begin * ldb, ldb, beta,
                   target, ldc);
    for (const range other : {range{0, own.begin}, range{own.end, order}}) {
      if (other.empty()) continue;
      const std::int64_t row = left ? own.begin : other.begin, column = left ? other.begin : own.begin;
      const bool stored = (row > column) == (uplo == triangle::lower);
      const transpose form = stored ? transpose::no : Kind::mirror;
      const T* const block = at(form, a, lda, row, column);
      if (left) {
        core::gemm(form, transpose::no, own.size(), n, other.size(), alpha, block, lda, b + other.begin, ldb,
                   T(1), target, ldc);
      } else {
        core::gemm(transpose::no, form, m, own.size(), other.size(), alpha, b + other.begin * ldb, ldb, block,
                   lda, T(1), target, ldc);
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

#define OZR_EXPORT_PRODUCT(p, T, routine)                                                                    \
  template decltype(ozr::blas::routine<T>) ozr::blas::routine<T>;                                            \
  void ozr_blas_##p##routine(const char* side, const char* uplo, const int64_t* m, const int64_t* n,         \
                             const T* alpha, const T* a, const int64_t* lda, const T* b, const int64_t* ldb, \
                             const T* beta, T* c, const int64_t* ldc) {                                      \
    ozr::blas::routine<T>(ozr::parse_side(*side), ozr::parse_triangle(*uplo), *m, *n, *alpha, a, *lda, b,    \
                          *ldb, *beta, c, *ldc);                                                             \
  }
#define OZR_EXPORT_SYMM(p, T) OZR_EXPORT_PRODUCT(p, T, symm)
#define OZR_EXPORT_HEMM(p, T) OZR_EXPORT_PRODUCT(p, T, hemm)
OZR_FOR_ALL_TYPES(OZR_EXPORT_SYMM)
OZR_FOR_COMPLEX_TYPES(OZR_EXPORT_HEMM)
