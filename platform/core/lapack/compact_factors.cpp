// LU, Cholesky and QR factors of many small matrices in the compact format, and inverses from such LU
// factors. There are no interchanges. `info` is the first step at which some matrix has a pivot of no use,
// counted from 1; the others are factored all the same. An invalid argument gives minus its place.
#include <algorithm>
#include <cmath>
#include <initializer_list>

#include "ozr/types.h"
#include "platform/core/blas/compact.h"

namespace ozr_core::compact {
namespace {

// A real number is its own conjugate, so the factorisations below can write conjugate() for every
// type. For a `pair` the overload below is the more specialised one and wins.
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

// Builds a number with the given real part and no imaginary one. real_part() hands out a const
// reference into `number`, and casting the const away is legal because `number` itself isn't
// const. For a real type the whole value is replaced.
template <class Number, class V>
Number from_real(const V& re) {
  Number number{};
  const_cast<V&>(real_part(number)) = re;
  return number;
}

// Whether usable(lane) is false for a matrix of the pack; places behind the last matrix don't count.
template <class T, class V, class Usable>
bool any_useless(const pack<T, V>& pack, int64_t count, const Usable& usable) {
  // Index of the matrix in lane 0. With 10 matrices and four lanes that start at matrix 8, just
  // lanes 0 and 1 are looked at: what the other two hold must not set `info`.
  const int64_t first = pack.number * pack.width + pack.first;
  for (int lane = 0; lane < static_cast<int>(sizeof(V) / sizeof(V{}[0])) && first + lane < count; ++lane)
    if (!usable(lane)) return true;
  return false;
}

// `info` is shared by all packs and must end as the smallest failing step of them all. If one pack
// fails at step 3 and a later one at step 2, 2 remains; a failure at step 5 after that changes
// nothing, and its lanes aren't even scanned.
template <class T, class V, class Number>
void check_pivot(const pack<T, V>& pack, int64_t count, const Number& pivot, int64_t step, int64_t& info) {
  // A complex pivot is of no use only if both parts are zero. NaN differs from 0, so it isn't
  // reported here.
  const auto not_zero = [&](int lane) {
    if constexpr (element<T>::parts == 2) {
      return pivot.re[lane] != 0 || pivot.im[lane] != 0;
    } else {
      return pivot[lane] != 0;
    }
  };
  if ((info == 0 || step < info) && any_useless(pack, count, not_zero)) info = step;
}

// Takes whether each of a routine's arguments is valid. The answer is `info`.
int64_t check(std::initializer_list<bool> valid) {
  // The position of the first false, counted from 1 and negated: if the third is false, begin -
  // invalid is -2 and the answer -3. The list must therefore follow the order of the routine's
  // arguments, with `true` in the place of one that has nothing to check, such as the matrix
  // pointer.
  const auto* const invalid = std::find(valid.begin(), valid.end(), false);
  return invalid == valid.end() ? 0 : valid.begin() - invalid - 1;
}

// The leading dimension steps over a row when the matrix is stored by rows, so it has to hold n
// elements then, and m otherwise.
int64_t least_ld(int32_t layout, int64_t m, int64_t n) { return layout == by_rows ? n : m; }

// A = L U
template <class T>
int64_t getrfnp(int32_t layout, int64_t m, int64_t n, T* matrices, int64_t lda, int32_t format,
                int64_t count) {
  if (const int64_t info =
          check({layout_of(layout).exists(), m >= 0, n >= 0, true, lda >= least_ld(layout, m, n)}))
    return info;
  int64_t info = 0;
  for_each_pack<T>(format, count, [&](auto pack) {
    const auto a = pack.matrix(matrices, layout, m, n, lda);
    // Column by column, each from the top down. An element needs just the factors on its left and
    // above it, which are final by then, and the pivot a(j, j) is set before the rows below divide
    // by it. For rows (4, 3) and (6, 3), L gets 6 / 4 = 1.5 and the last pivot is 3 - 1.5 * 3 =
    // -1.5. The ones on the diagonal of L aren't stored.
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
int64_t getrinp(int32_t layout, int64_t n, T* matrices, int64_t lda, T* work, int64_t lwork, int32_t format,
                int64_t count) {
  if (const int64_t info = check({layout_of(layout).exists(), n >= 0, true, lda >= n})) return info;
  // A query for the size of the workspace: the answer is 1, and the matrices stay as they are. The
  // arguments before it are checked all the same.
  if (lwork == -1) {
    *work = T(1);
    return 0;
  }
  int64_t info = 0;
  for_each_pack<T>(format, count, [&](auto pack) {
    const auto a = pack.matrix(matrices, layout, n, n, lda);
    // Each element is overwritten when nobody needs it any more: both triangles by columns, then their
    // product by rows.
    for (int64_t j = 0; j < n; ++j) {
      check_pivot(pack, count, a(j, j), j + 1, info);
      const auto last = inverse(a(j, j));
      a.set(j, j, last);
      // Column j of inv(U), from the top down: a(i, k) on the left is already inverted, while a(k,
      // j) further down must still be that of U. Going upwards would mix the two.
      for (int64_t i = 0; i < j; ++i) {
        auto sum = a(i, i) * a(i, j);
        for (int64_t k = i + 1; k < j; ++k) sum = sum + a(i, k) * a(k, j);
        a.set(i, j, decltype(sum){} - sum * last);
      }
      // Column j of inv(L), also downwards, but with the roles swapped: a(k, j) above is already
      // inverted, and a(i, k) in the columns on the right is still that of L. The diagonal of L is
      // 1, so a(i, j) itself starts the sum.
      for (int64_t i = j + 1; i < n; ++i) {
        auto sum = a(i, j);
        for (int64_t k = j + 1; k < i; ++k) sum = sum + a(i, k) * a(k, j);
        a.set(i, j, decltype(sum){} - sum);
      }
    }
    // Element (i, j) sums inv(U)(i, k) * inv(L)(k, j) from k = max(i, j) on. For i <= j the first
    // factor of L is its implied 1. The sums read row i only to the right of j, apart from the
    // diagonal when j < i, and otherwise rows below i, none of which is overwritten yet. With U =
    // (4, 3; 0, -1.5) and 1.5 in L, the first element becomes 0.25 + 0.5 * -1.5 = -0.5.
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
  if (const int64_t info =
          check({layout_of(layout).exists(), triangle_of(uplo).exists(), n >= 0, true, lda >= n}))
    return info;
  int64_t info = 0;
  for_each_pack<T>(format, count, [&](auto pack) {
    const auto stored = pack.matrix(matrices, layout, n, n, lda);
    // The loops know only a lower triangle. For an upper one they see the transpose, so a(i, j) is
    // element (j, i) of the stored matrix, and the other triangle is neither read nor written.
    const auto a = uplo == lower ? stored : stored.transposed();
    for (int64_t j = 0; j < n; ++j) {
      // Starts on the diagonal, because the elements below are divided by the root stored there.
      for (int64_t i = j; i < n; ++i) {
        auto value = a(i, j);
        for (int64_t k = 0; k < j; ++k) value = value - a(i, k) * conjugate(a(j, k));
        if (i > j) {
          a.set(i, j, value * inverse(a(j, j)));
          continue;
        }
        // A Hermitian matrix has a real diagonal, so an imaginary part here is dropped.
        auto root = real_part(value);
        // Fails for NaN as well as for zero and negative values. The lanes concerned go on with
        // whatever the root gives, without effect on the other matrices of the pack.
        const auto positive = [&](int lane) { return root[lane] > 0; };
        if ((info == 0 || j + 1 < info) && any_useless(pack, count, positive)) info = j + 1;
        for (unsigned lane = 0; lane < sizeof root / sizeof root[0]; ++lane)
          root[lane] = std::sqrt(root[lane]);
        a.set(j, j, from_real<decltype(value)>(root));
      }
    }
  });
  return info;
}

// The squares of a number's size and of its imaginary part.
template <class V>
V square(const V& x) {
  return x * x;
}
template <class V>
V square(const pair<V>& x) {
  return x.re * x.re + x.im * x.im;
}
template <class V>
V imaginary_square(const V&) {
  return V{};
}
template <class V>
V imaginary_square(const pair<V>& x) {
  return x.im * x.im;
}

// The larger of `size` and the parts of a number.
template <class V>
V at_least(const V& size, const V& x) {
  // Compares x and -x instead of squaring, so it can't overflow. NaN loses both comparisons and
  // leaves `size` as it was.
  return x > size ? x : -x > size ? -x : size;
}
template <class V>
V at_least(const V& size, const pair<V>& x) {
  return at_least(at_least(size, x.re), x.im);
}

template <class V>
V scaled(const V& x, const V& by) {
  return x * by;
}
template <class V>
pair<V> scaled(const pair<V>& x, const V& by) {
  return {x.re * by, x.im * by};
}

// A power of two that brings numbers up to `size` to where their squares can be added: 1 for ordinary ones.
template <class V>
V safe_scale(const V& size) {
  using R = std::remove_cvref_t<decltype(size[0])>;
  // In single precision, sizes above 2^50 are multiplied by 2^-100 and those below 2^-50 by 2^100.
  // The largest numbers, near 2^128, come down to 2^28, and the smallest, 2^-149, up to 2^-49,
  // whose square 2^-98 is still a normal number. Each lane gets its own factor.
  constexpr R limit = sizeof(R) == 4 ? 0x1p50 : 0x1p450, step = sizeof(R) == 4 ? 0x1p100 : 0x1p800;
  return size > limit ? V{} + 1 / step : size < 1 / limit ? V{} + step : V{} + 1;
}

// A = Q R, with the vectors of the reflectors below the diagonal and their scalars in tau.
template <class T>
int64_t geqrf(int32_t layout, int64_t m, int64_t n, T* matrices, int64_t lda, T* scalars, T* work,
              int64_t lwork, int32_t format, int64_t count) {
  if (const int64_t info =
          check({layout_of(layout).exists(), m >= 0, n >= 0, true, lda >= least_ld(layout, m, n)}))
    return info;
  if (lwork == -1) {
    *work = T(1);
    return 0;
  }
  const int64_t k = std::min(m, n);
  for_each_pack<T>(format, count, [&](auto pack) {
    const auto a = pack.matrix(matrices, layout, m, n, lda);
    // The scalars are laid out as a compact matrix of one column, k numbers for each matrix. Its
    // leading dimension stays at least 1 when k is 0.
    const auto tau = pack.matrix(scalars, by_columns, k, 1, std::max<int64_t>(k, 1));
    for (int64_t j = 0; j < k; ++j) {
      using number = std::remove_cvref_t<decltype(a(j, j))>;
      using real = decltype(square(number{}));
      real size{};
      for (int64_t i = j; i < m; ++i) size = at_least(size, a(i, j));
      const real safe = safe_scale(size);
      const number alpha = scaled(a(j, j), safe);
      // `below` is all that the reflector has to remove: the elements under the diagonal and the
      // imaginary part on it, as beta is real.
      real below = imaginary_square(alpha);
      for (int64_t i = j + 1; i < m; ++i) below += square(scaled(a(i, j), safe));
      const auto re = real_part(alpha);
      auto length = below + re * re;
      for (unsigned lane = 0; lane < sizeof length / sizeof length[0]; ++lane)
        length[lane] = std::sqrt(length[lane]);
      // A column that has only a real number on the diagonal keeps it; its reflector is the identity.
      const auto is_done = below == 0;
      // The sign opposite to that of alpha, so that beta - alpha adds sizes and loses no digits.
      // For a column (3, 4), beta is -5, the scalar -8 / -5 = 1.6, and the element below becomes 4
      // / 8 = 0.5.
      const real beta = is_done ? re : re > 0 ? -length : length;
      const number difference = from_real<number>(beta) - alpha;
      const number scalar = difference * from_real<number>(1 / (is_done ? real{} + 1 : beta));
      // alpha - beta. Lanes can't branch one by one, so those that are done divide by 1 instead of
      // 0, here and for the scalar; their difference is 0, which makes the scalar 0 too.
      number divisor = number{} - difference;
      if constexpr (element<T>::parts == 2) {
        divisor.re = is_done ? real{} + 1 : divisor.re;
      } else {
        divisor = is_done ? real{} + 1 : divisor;
      }
      const number scale = inverse(divisor);
      tau.set(j, 0, scalar);
      // Only beta has to be scaled back. The scalar and the vector are quotients of numbers with
      // the same scale, in which it cancels.
      a.set(j, j, from_real<number>(beta / safe));
      for (int64_t i = j + 1; i < m; ++i) a.set(i, j, scaled(a(i, j), safe) * scale);
      // Applies H^H to the columns on the right: `product` is v^H times column c, then times the
      // conjugate scalar. The 1 on top of v isn't stored, as R has its place, so a(j, c) enters
      // without a factor. With v = (1, 0.5) and 1.6, a column (1, 2) gives 2 * 1.6 = 3.2 and
      // becomes (-2.2, 0.4).
      for (int64_t c = j + 1; c < n; ++c) {
        auto product = a(j, c);
        for (int64_t i = j + 1; i < m; ++i) product = product + conjugate(a(i, j)) * a(i, c);
        product = product * conjugate(scalar);
        a.set(j, c, a(j, c) - product);
        for (int64_t i = j + 1; i < m; ++i) a.set(i, c, a(i, c) - a(i, j) * product);
      }
    }
  });
  return 0;
}

}  // namespace
}  // namespace ozr_core::compact

// All arguments come as pointers, as Fortran passes them, and T follows from `a`. `info` is
// written on every call, so a 0 replaces what the caller left there.
#define OZR_COMPACT_FACTORS(p, T)                                                                            \
  OZR_API void ozr_lapack_ps_##p##getrfnp_compact_ps(                                                        \
      const int32_t* layout, const int64_t* m, const int64_t* n, T* a, const int64_t* lda, int64_t* info,    \
      const int32_t* format, const int64_t* count) {                                                         \
    *info = ozr_core::compact::getrfnp(*layout, *m, *n, a, *lda, *format, *count);                           \
  }                                                                                                          \
  OZR_API void ozr_lapack_ps_##p##geqrf_compact_ps(                                                          \
      const int32_t* layout, const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, T* work,  \
      const int64_t* lwork, int64_t* info, const int32_t* format, const int64_t* count) {                    \
    *info = ozr_core::compact::geqrf(*layout, *m, *n, a, *lda, tau, work, *lwork, *format, *count);          \
  }                                                                                                          \
  OZR_API void ozr_lapack_ps_##p##getrinp_compact_ps(                                                        \
      const int32_t* layout, const int64_t* n, T* a, const int64_t* lda, T* work, const int64_t* lwork,      \
      int64_t* info, const int32_t* format, const int64_t* count) {                                          \
    *info = ozr_core::compact::getrinp(*layout, *n, a, *lda, work, *lwork, *format, *count);                 \
  }                                                                                                          \
  OZR_API void ozr_lapack_ps_##p##potrf_compact_ps(                                                          \
      const int32_t* layout, const int32_t* uplo, const int64_t* n, T* a, const int64_t* lda, int64_t* info, \
      const int32_t* format, const int64_t* count) {                                                         \
    *info = ozr_core::compact::potrf(*layout, *uplo, *n, a, *lda, *format, *count);                          \
  }
extern "C" {
OZR_FOR_ALL_TYPES(OZR_COMPACT_FACTORS)
}
