// LU and Cholesky factors of many small matrices in the compact format, and inverses from such LU factors.
// There are no interchanges. `info` is the first step at which some matrix has a pivot of no use, counted
// from 1; the others are factored all the same.
#include <algorithm>
#include <cmath>

#include "include/ozr/types.h"
#include "platform/core/blas/compact.h"

namespace ozr_core::compact {
namespace {

template <class V>
V conjugate(const V& x) {
  return x;
}
template <class V>
pair<V> conjugate(const pair<V>& x) {
  return {x.re, -x.im};
}

template <class V>
const V& real_part(const V& x) {
  return x;
}
template <class V>
const V& real_part(const pair<V>& x) {
  return x.re;
}

// Whether usable(lane) is false for a matrix of the pack; places behind the last matrix don't count.
template <class T, class V, class Usable>
bool any_useless(const pack<T, V>& pack, int64_t count, const Usable& usable) {
  const int64_t first = pack.number * pack.width + pack.first;
  for (int lane = 0; lane < static_cast<int>(sizeof(V) / sizeof(V{}[0])) && first + lane < count; ++lane)
    if (!usable(lane)) return true;
  return false;
}

template <class T, class V, class Number>
void check_pivot(const pack<T, V>& pack, int64_t count, const Number& pivot, int64_t step, int64_t& info) {
  const auto not_zero = [&](int lane) {
    if constexpr (element<T>::parts == 2) {
      return pivot.re[lane] != 0 || pivot.im[lane] != 0;
    } else {
      return pivot[lane] != 0;
    }
  };
  if ((info == 0 || step < info) && any_useless(pack, count, not_zero)) info = step;
}

// A = L U
template <class T>
int64_t getrfnp(int32_t layout, int64_t m, int64_t n, T* matrices, int64_t lda, int32_t format,
                int64_t count) {
  int64_t info = 0;
  for_each_pack<T>(format, count, [&](auto pack) {
    const auto a = pack.matrix(matrices, layout, m, n, lda);
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < m; ++i) {
        auto value = a(i, j);
        for (int64_t k = 0; k < std::min(i, j); ++k) value = value - a(i, k) * a(k, j);
        if (i == j) check_pivot(pack, count, value, j + 1, info);
        a.set(i, j, i > j ? value * inverse(a(j, j)) : value);
      }
    }
  });
  return info;
}

// A := inv(U) inv(L)
template <class T>
int64_t getrinp(int32_t layout, int64_t n, T* matrices, int64_t lda, int32_t format, int64_t count) {
  int64_t info = 0;
  for_each_pack<T>(format, count, [&](auto pack) {
    const auto a = pack.matrix(matrices, layout, n, n, lda);
    // Each element is overwritten when nobody needs it any more: both triangles by columns, then their
    // product by rows.
    for (int64_t j = 0; j < n; ++j) {
      check_pivot(pack, count, a(j, j), j + 1, info);
      const auto last = inverse(a(j, j));
      a.set(j, j, last);
      for (int64_t i = 0; i < j; ++i) {
        auto sum = a(i, i) * a(i, j);
        for (int64_t k = i + 1; k < j; ++k) sum = sum + a(i, k) * a(k, j);
        a.set(i, j, decltype(sum){} - sum * last);
      }
      for (int64_t i = j + 1; i < n; ++i) {
        auto sum = a(i, j);
        for (int64_t k = j + 1; k < i; ++k) sum = sum + a(i, k) * a(k, j);
        a.set(i, j, decltype(sum){} - sum);
      }
    }
    for (int64_t i = 0; i < n; ++i) {
      for (int64_t j = 0; j < n; ++j) {
        auto sum = i > j ? a(i, i) * a(i, j) : a(i, j);
        for (int64_t k = std::max(i, j) + 1; k < n; ++k) sum = sum + a(i, k) * a(k, j);
        a.set(i, j, sum);
      }
    }
  });
  return info;
}

// A = L L^H, or U^H U, whose transpose takes the same steps.
template <class T>
int64_t potrf(int32_t layout, int32_t uplo, int64_t n, T* matrices, int64_t lda, int32_t format,
              int64_t count) {
  int64_t info = 0;
  for_each_pack<T>(format, count, [&](auto pack) {
    const auto stored = pack.matrix(matrices, layout, n, n, lda);
    const auto a = uplo == lower ? stored : stored.transposed();
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = j; i < n; ++i) {
        auto value = a(i, j);
        for (int64_t k = 0; k < j; ++k) value = value - a(i, k) * conjugate(a(j, k));
        if (i > j) {
          a.set(i, j, value * inverse(a(j, j)));
          continue;
        }
        auto root = real_part(value);
        const auto positive = [&](int lane) { return root[lane] > 0; };
        if ((info == 0 || j + 1 < info) && any_useless(pack, count, positive)) info = j + 1;
        for (unsigned lane = 0; lane < sizeof root / sizeof root[0]; ++lane)
          root[lane] = std::sqrt(root[lane]);
        decltype(value) diagonal{};
        const_cast<decltype(root)&>(real_part(diagonal)) = root;
        a.set(j, j, diagonal);
      }
    }
  });
  return info;
}

}  // namespace
}  // namespace ozr_core::compact

#define OZR_COMPACT_FACTORS(p, T)                                                                            \
  OZR_API void ozr_lapack_ps_##p##getrfnp_compact_ps(                                                        \
      const int32_t* layout, const int64_t* m, const int64_t* n, T* a, const int64_t* lda, int64_t* info,    \
      const int32_t* format, const int64_t* count) {                                                         \
    *info = ozr_core::compact::getrfnp(*layout, *m, *n, a, *lda, *format, *count);                           \
  }                                                                                                          \
  OZR_API void ozr_lapack_ps_##p##getrinp_compact_ps(const int32_t* layout, const int64_t* n, T* a,          \
                                                     const int64_t* lda, T*, const int64_t*, int64_t* info,  \
                                                     const int32_t* format, const int64_t* count) {          \
    *info = ozr_core::compact::getrinp(*layout, *n, a, *lda, *format, *count);                               \
  }                                                                                                          \
  OZR_API void ozr_lapack_ps_##p##potrf_compact_ps(                                                          \
      const int32_t* layout, const int32_t* uplo, const int64_t* n, T* a, const int64_t* lda, int64_t* info, \
      const int32_t* format, const int64_t* count) {                                                         \
    *info = ozr_core::compact::potrf(*layout, *uplo, *n, a, *lda, *format, *count);                          \
  }
extern "C" {
OZR_FOR_ALL_TYPES(OZR_COMPACT_FACTORS)
}
