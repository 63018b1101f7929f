// Products in the compact format. A tile of C is summed up in registers, and each step loads some rows of
// op(A) and columns of op(B) for it. The operands don't fit into the first cache together, so few rows of
// op(A) stay there, while op(B) passes by.
#include <algorithm>

#include "ozr/blas.h"
#include "platform/core/blas/compact.h"
#include "platform/core/services.h"

namespace ozr_core::compact {
namespace {

template <class V>
OZR_INLINE void add_product(V& sum, const V& x, const V& y) {
  sum += x * y;
}
template <class V>
OZR_INLINE void add_product(pair<V>& sum, const pair<V>& x, const pair<V>& y) {
  sum.re += x.re * y.re;
  sum.im += x.re * y.im;
  sum.re -= x.im * y.im;
  sum.im += x.im * y.re;
}

template <int most, class Body>
void with_size(int64_t size, const Body& body) {
  if constexpr (most > 1) {
    if (size < most) return with_size<most - 1>(size, body);
  }
  body(std::integral_constant<int, most>());
}

// Calls body(size, begin) for pieces of [0, n) of about the same size, `most` at most. The size is a constant,
// so that a kernel keeps its sums in registers.
template <int most, class Body>
void in_tiles(int64_t n, const Body& body) {
  int64_t begin = 0;
  for (int64_t tiles = (n + most - 1) / most; tiles > 0; --tiles) {
    const int64_t size = tiles == 1 ? n - begin : (n - begin) / tiles;
    with_size<most>(size, [&](auto constant) { body(constant, begin); });
    begin += size;
  }
}

// Else the compiler loads the vector again for each product.
template <class V>
OZR_INLINE void keep_in_register(V& x) {
  if constexpr (sizeof(V) >= 16) asm("" : "+v"(x));
}
template <class V>
OZR_INLINE void keep_in_register(pair<V>& x) {
  keep_in_register(x.re);
  keep_in_register(x.im);
}

template <class T>
struct product {
  int32_t layout, transa, transb;
  int64_t m, n, k;
  T alpha;
  const T* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  T beta;
  T* c;
  int64_t ldc;
};

// C := alpha A B + beta C for a tile of C. The first tile of some rows reads these from A, and leaves alpha A for the
// others: one element beside the other, and none across two lines of the cache.
template <bool first, int rows, int columns, class T, class V>
struct tile_product {
  using number = typename view<T, V>::number;

  int64_t terms;
  T alpha;
  view<T, V> a;
  number* copy;
  view<T, V> b;
  T beta;
  view<T, V> c;

  OZR_INLINE void run() const {
    const number by_alpha = spread<number>(alpha), by_beta = spread<number>(beta);
    number sums[rows][columns] = {};
    number* next = copy;
    for (int64_t l = 0; l < terms; ++l, next += rows) {
      number right[columns];
#pragma GCC unroll 8
      for (int s = 0; s < columns; ++s) right[s] = b(l, s);
#pragma GCC unroll 8
      for (int r = 0; r < rows; ++r) {
        if constexpr (first) next[r] = by_alpha * a(r, l);
        number left = next[r];
        keep_in_register(left);
#pragma GCC unroll 8
        for (int s = 0; s < columns; ++s) add_product(sums[r][s], left, right[s]);
      }
    }
#pragma GCC unroll 8
    for (int s = 0; s < columns; ++s) {
#pragma GCC unroll 8
      for (int r = 0; r < rows; ++r) {
        if (beta != T(0)) add_product(sums[r][s], by_beta, c(r, s));
        c.set(r, s, sums[r][s]);
      }
    }
  }
};

// Kernels are functions of their own. In one with the loops around them the sums would have to share
// the registers.
template <class Kernel>
[[gnu::noinline]] void run(Kernel kernel) {
  kernel.run();
}
template <class Kernel>
[[gnu::noinline]] OZR_WIDE void run_with_widest_vectors(Kernel kernel) {
  kernel.run();
}

// For the matrices of a pack.
template <int tile_rows, int tile_columns, class T, class V>
void multiply(const product<T>& p, const pack<T, V>& pack) {
  const auto run_kernel = [](const auto& kernel) {
    if constexpr (sizeof(V) == 64)
      run_with_widest_vectors(kernel);
    else
      run(kernel);
  };
  const bool turn_a = p.transa != plain, turn_b = p.transb != plain;
  const auto a = pack.matrix(p.a, p.layout, turn_a ? p.k : p.m, turn_a ? p.m : p.k, p.lda).op(p.transa);
  const auto b = pack.matrix(p.b, p.layout, turn_b ? p.n : p.k, turn_b ? p.k : p.n, p.ldb).op(p.transb);
  const auto c = pack.matrix(p.c, p.layout, p.m, p.n, p.ldc);
  const int64_t terms = p.alpha == T(0) ? 0 : p.k;  // not even a NaN of the operands counts

  using number = typename view<T, V>::number;
  constexpr int64_t room_in_cache = 24576, most_terms = room_in_cache / sizeof(number) / tile_rows;
  number copy[tile_rows * most_terms];
  in_tiles<tile_rows>(p.m, [&](auto rows, int64_t i) {
    constexpr int most_columns = rows > tile_rows / 2 ? tile_columns : 2 * tile_columns;
    int64_t l = 0;
    do {
      const int64_t depth = std::min(terms - l, most_terms);
      const T beta = l == 0 ? p.beta : T(1);
      in_tiles<most_columns>(p.n, [&](auto columns, int64_t j) {
        const auto multiply_tile = [&](auto first) {
          run_kernel(tile_product<first, rows, columns, T, V>{depth, p.alpha, a.from(i, l), copy,
                                                              b.from(l, j), beta, c.from(i, j)});
        };
        j == 0 ? multiply_tile(std::true_type()) : multiply_tile(std::false_type());
      });
      l += depth;
    } while (l < terms);
  });
}

// Tiles fill the registers, of which there are twice as many for the widest vectors.
template <class T>
void multiply(const product<T>& p, int32_t format, int64_t count) {
  constexpr int parts = element<T>::parts, columns = parts == 1 ? 3 : 2;
  if (pack_bytes<typename element<T>::real>(format) == 64 && ozr_serv_cpu_detect() == 7)
    return for_each_pack_of<T, 64>(format, count,
                                   [&](const auto& pack) { multiply<8 / parts, columns>(p, pack); });
  for_each_pack<T>(format, count, [&](const auto& pack) { multiply<4 / parts, columns>(p, pack); });
}

}  // namespace
}  // namespace ozr_core::compact

using namespace ozr_core::compact;
using namespace ozr::core;

#define OZR_COMPACT_PRODUCT(p, T)                                                                            \
  extern "C" OZR_API void ozr_blas_x##p##gemm_compact(                                                       \
      int32_t layout, int32_t transa, int32_t transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a,  \
      int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc, int32_t format, int64_t count) {      \
    if (refuses(#p "gemm_compact", layout_of(layout), transposition_of(transa), transposition_of(transb)) || \
        refuses_extents(#p "gemm_compact", size_at(4, m), size_at(5, n), size_at(6, k),                      \
                        line_at(9, lda, layout, transa, m, k), line_at(11, ldb, layout, transb, k, n),       \
                        line_at(14, ldc, layout, plain, m, n)))                                              \
      return;                                                                                                \
    multiply<T>({layout, transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc}, format, count);      \
  }
OZR_FOR_ALL_TYPES(OZR_COMPACT_PRODUCT)
