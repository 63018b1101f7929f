// One triangle of a general product, C := alpha op(A) op(B) + beta C. The triangle is halved again and again:
// what lies beside the two halves is an ordinary product, and the smallest triangles are cut from a square.
//
// Small real rank-k updates run here too on processors with 512-bit vectors: for these OpenBLAS has faster kernels for
// small products than for small updates.
#include <algorithm>
#include <limits>
#include <type_traits>

#include "common/core/blas.h"
#include "common/core/extents.h"
#include "common/unset_array.h"
#include "platform/core/blas/small_products.h"
#include "platform/core/services.h"

namespace ozr_core {
namespace {

using namespace ozr;

// The waste of squares and the cost of many small products meet about here.
constexpr int64_t smallest_triangle = 24;

template <class T>
struct triangle_product {
  // Halves are cut after so many rows: products are fastest with full vectors.
  static constexpr int64_t step = std::is_same_v<T, float> ? 16 : 8;

  bool upper;
  transpose transa, transb;
  int64_t k;
  T alpha;
  const T* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  T beta;
  T* c;
  int64_t ldc;

  void rectangle(int64_t row, int64_t rows, int64_t column, int64_t columns, T scale, T* to,
                 int64_t ld) const {
    const T* a_rows = a + row * (transa == transpose::no ? 1 : lda);
    const T* b_columns = b + column * (transb == transpose::no ? ldb : 1);
    core::gemm(transa, transb, rows, columns, k, alpha, a_rows, lda, b_columns, ldb, scale, to, ld);
  }

  // The triangle of order n. A long inner dimension is taken in pieces, as all products for one find it in the cache.
  void run(int64_t n) const {
    triangle_product piece = *this;
    for (int64_t l = 0; l == 0 || l < k; l += longest_inner, piece.beta = 1) {
      piece.k = std::min(longest_inner, k - l);
      piece.a = a + l * (transa == transpose::no ? lda : 1);
      piece.b = b + l * (transb == transpose::no ? 1 : ldb);
      piece.triangle(0, n);
    }
  }

 private:
  // Rows and columns from `first` on, as many as `order`.
  void triangle(int64_t first, int64_t order) const {
    if (order <= smallest_triangle) return small_triangle(first, order);
    const int64_t half = (order / 2 + step - 1) & -step, second = first + half, rest = order - half;
    triangle(first, half);
    triangle(second, rest);
    if (upper) {
      rectangle(first, half, second, rest, beta, c + first + second * ldc, ldc);
    } else {
      rectangle(second, rest, first, half, beta, c + second + first * ldc, ldc);
    }
  }

  void small_triangle(int64_t first, int64_t order) const {
    unset_array<T, smallest_triangle * smallest_triangle> square;
    rectangle(first, order, first, order, T(0), square.data(), order);
    for (int64_t j = 0; j < order; ++j) {
      T* to = c + first + (first + j) * ldc;
      const T* from = square.data() + j * order;
      const int64_t begin = upper ? 0 : j, end = upper ? j + 1 : order;
      if (beta == T(0)) {
        std::copy(from + begin, from + end, to + begin);
      } else {
        for (int64_t i = begin; i < end; ++i) to[i] = beta * to[i] + from[i];
      }
    }
  }
};

}  // namespace
}  // namespace ozr_core

using namespace ozr::core;

#define OZR_CORE_GEMMT(p, T)                                                                               \
  extern "C" OZR_API void ozr_blas_x##p##gemmt(                                                            \
      const char* uplo, const char* transa, const char* transb, const int64_t* n, const int64_t* k,        \
      const T* alpha, const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c, \
      const int64_t* ldc) {                                                                                \
    using namespace ozr_core;                                                                              \
    if (refuses(#p "gemmt", option{uplo, triangles}, option{transa, transpositions},                       \
                option{transb, transpositions}))                                                           \
      return;                                                                                              \
    triangle_product<T>{ozr::is_letter(*uplo, 'U'),                                                        \
                        ozr::parse_transpose<T>(*transa),                                                  \
                        ozr::parse_transpose<T>(*transb),                                                  \
                        *k,                                                                                \
                        *alpha,                                                                            \
                        a,                                                                                 \
                        *lda,                                                                              \
                        b,                                                                                 \
                        *ldb,                                                                              \
                        *beta,                                                                             \
                        c,                                                                                 \
                        *ldc}                                                                              \
        .run(*n);                                                                                          \
  }
OZR_FOR_ALL_TYPES(OZR_CORE_GEMMT)

// Beyond this order OpenBLAS's own routine is as fast for floats. For doubles it never is.
template <class T>
constexpr int64_t largest_order_of_syrk = std::is_same_v<T, float> ? 256
                                                                   : std::numeric_limits<int64_t>::max();

#define OZR_CORE_SYRK(p, T)                                                                         \
  extern "C" OZR_API decltype(ozr_blas_##p##syrk) ozr_blas_x##p##syrk;                              \
  void ozr_blas_x##p##syrk(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, \
                           const T* alpha, const T* a, const int64_t* lda, const T* beta, T* c,     \
                           const int64_t* ldc) {                                                    \
    if (refuses(#p "syrk", option{uplo, triangles}, option{trans, transpositions}) ||               \
        refuses_update(#p "syrk", *trans, *n, *k, *lda, *ldc))                                      \
      return;                                                                                       \
    if (*n > largest_order_of_syrk<T> || ozr_serv_cpu_detect() != 7)                                \
      return ozr_blas_##p##syrk(uplo, trans, n, k, alpha, a, lda, beta, c, ldc);                    \
    const char* const other = ozr::is_letter(*trans, 'N') ? "T" : "N";                              \
    ozr_blas_x##p##gemmt(uplo, trans, other, n, k, alpha, a, lda, a, lda, beta, c, ldc);            \
  }
OZR_FOR_REAL_TYPES(OZR_CORE_SYRK)
