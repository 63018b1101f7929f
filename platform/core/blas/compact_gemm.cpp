// Products in the compact format. A tile of C is summed up in registers, and each step loads some rows of
// op(A) and columns of op(B) for it.
#include <algorithm>

#include "common/core/option_letters.h"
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

// Calls body(size, begin) for pieces of [0, n) of which all but the last have `most` elements. The size is a
// constant, so that a kernel keeps its sums in registers.
template <int most, class Body>
void in_tiles(int64_t n, const Body& body, int64_t begin = 0) {
  for (; begin + most <= n; begin += most) body(std::integral_constant<int, most>(), begin);
  if constexpr (most > 1) {
    if (begin < n) in_tiles<most - 1>(n, body, begin);
  }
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

// C := alpha A B + beta C for a tile of C.
template <int rows, int columns, class T, class V>
struct tile_product {
  int64_t terms;
  T alpha;
  view<T, V> a, b;
  T beta;
  view<T, V> c;

  OZR_INLINE void run() const {
    using number = typename view<T, V>::number;
    number sums[rows][columns] = {};
    for (int64_t l = 0; l < terms; ++l) {
      number left[rows], right[columns];
#pragma GCC unroll 8
      for (int r = 0; r < rows; ++r) left[r] = a(r, l);
#pragma GCC unroll 8
      for (int s = 0; s < columns; ++s) right[s] = b(l, s);
#pragma GCC unroll 8
      for (int r = 0; r < rows; ++r) {
#pragma GCC unroll 8
        for (int s = 0; s < columns; ++s) add_product(sums[r][s], left[r], right[s]);
      }
    }
    const number by_alpha = spread<number>(alpha), by_beta = spread<number>(beta);
#pragma GCC unroll 8
    for (int s = 0; s < columns; ++s) {
#pragma GCC unroll 8
      for (int r = 0; r < rows; ++r) {
        number sum = by_alpha * sums[r][s];
        if (beta != T(0)) add_product(sum, by_beta, c(r, s));
        c.set(r, s, sum);
      }
    }
  }
};

template <class T, class V>
struct copy {
  int64_t rows, columns;
  view<T, V> from, to;

  OZR_INLINE void run() const {
    for (int64_t j = 0; j < columns; ++j)
      for (int64_t i = 0; i < rows; ++i) to.set(i, j, from(i, j));
  }
};

// Kernels are functions of their own. In one with the loops around them the sums would have to share
// the registers.
template <class Kernel>
[[gnu::noinline]] void run(Kernel kernel) {
  kernel.run();
}
template <class Kernel>
[[gnu::noinline, gnu::target("arch=x86-64-v4")]] void run_with_widest_vectors(Kernel kernel) {
  kernel.run();
}

// For the matrices of a pack. Large operands push each other out of the first cache. There some rows of op(A)
// at a time are copied, so that they stay.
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

  constexpr int64_t lanes = sizeof(V) / sizeof(typename element<T>::real), step = lanes * element<T>::parts;
  constexpr int64_t places = 16384 / sizeof(V) / element<T>::parts, most_in_cache = 16;
  const bool copies = std::min(terms, p.n) > most_in_cache && terms * tile_rows <= places;
  alignas(64) typename element<T>::real room[places * step];
  const int64_t most_rows = copies ? places / terms / tile_rows * tile_rows : p.m;
  for (int64_t first = 0; first < p.m; first += most_rows) {
    const int64_t height = std::min(most_rows, p.m - first);
    auto rows_of_a = a.from(first, 0);
    if (copies) {
      const view<T, V> copied{room, step, height * step, lanes};
      run_kernel(copy<T, V>{height, terms, rows_of_a, copied});
      rows_of_a = copied;
    }
    in_tiles<tile_columns>(p.n, [&](auto columns, int64_t j) {
      in_tiles<tile_rows>(height, [&](auto rows, int64_t i) {
        run_kernel(tile_product<rows, columns, T, V>{terms, p.alpha, rows_of_a.from(i, 0), b.from(0, j),
                                                     p.beta, c.from(first + i, j)});
      });
    });
  }
}

template <class T>
void multiply(const product<T>& p, int32_t format, int64_t count) {
  if (pack_bytes<typename element<T>::real>(format) == 64 && ozr_serv_cpu_detect() == 7)
    return for_each_pack_of<T, 64>(format, count, [&](const auto& pack) {
      multiply<element<T>::parts == 1 ? 4 : 2, element<T>::parts == 1 ? 4 : 2>(p, pack);
    });
  for_each_pack<T>(format, count, [&](const auto& pack) {
    multiply<element<T>::parts == 1 ? 3 : 2, element<T>::parts == 1 ? 4 : 2>(p, pack);
  });
}

}  // namespace
}  // namespace ozr_core::compact

using namespace ozr_core::compact;
using ozr::core::refuses;

#define OZR_COMPACT_PRODUCT(p, T)                                                                           \
  extern "C" OZR_API void ozr_blas_x##p##gemm_compact(                                                      \
      int32_t layout, int32_t transa, int32_t transb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, \
      int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc, int32_t format, int64_t count) {     \
    if (refuses(#p "gemm_compact", layout_of(layout), transposition_of(transa), transposition_of(transb)))  \
      return;                                                                                               \
    multiply<T>({layout, transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc}, format, count);     \
  }
OZR_FOR_ALL_TYPES(OZR_COMPACT_PRODUCT)
