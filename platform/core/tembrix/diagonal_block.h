// Factors of the diagonal block of one supernode, in place. Pivots come from inside the block, so a good one
// may not exist: one that may be all rounding is replaced and counted, and refinement makes up for it.
//
// Of a symmetric or Hermitian block only the lower triangle is read and written; `sign` is that of `mirror`.
// Interchanges count from 1. All answer 0, or the column from 1 for which there is no pivot; the block is
// then half done.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <type_traits>
#include <utility>

#include "common/core/blas.h"
#include "common/core/supernodes.h"
#include "common/magnitude.h"
#include "common/tembrix/scalars.h"

namespace ozr_core::tembrix {

using ozr::magnitude;
using ozr::real_of;
using ozr::tembrix::lu_pivoting;
using ozr::tembrix::mirror;
using ozr::tembrix::pivot_counts;

template <class T>
struct diagonal_block {
  T* values;
  std::int64_t ld, order;
  // Of its columns: rows behind the block take part in the elimination alone.
  std::int64_t height = order;

  T& operator()(std::int64_t i, std::int64_t j) const { return values[i + j * ld]; }
  diagonal_block part(std::int64_t first, std::int64_t size) const {
    return {&(*this)(first, first), ld, size};
  }
  diagonal_block from(std::int64_t first) const {
    return {&(*this)(first, first), ld, order - first, height - first};
  }
};

// The transposition that goes with a sign of symmetry.
template <class T>
constexpr ozr::transpose adjoint(int sign) {
  return ozr::is_complex<T> && sign < 0 ? ozr::transpose::conjugate : ozr::transpose::yes;
}

// What becomes of small pivots, and where all are counted.
template <class T>
struct pivot_rule {
  // A replacement as small as the bound would blow up the rows below by as much.
  static constexpr real_of<T> boost = sizeof(real_of<T>) == sizeof(double) ? 1e5 : 300;

  ozr::tembrix::rounding_bounds<T> bounds;
  pivot_counts& counts;

  // Replaces a small pivot of step k, keeping its sign. False for a zero that no bound mends.
  bool accept(T& pivot, std::int64_t k) const {
    const real_of<T> size = std::abs(pivot), bound = bounds.at(k, k);
    if (!(size < bound)) return size != 0;
    pivot = (size == 0 ? T(1) : pivot / size) * (boost * bound);
    ++counts.replaced;
    return true;
  }
  void exchange(std::int64_t k, std::int64_t row, std::int64_t column) const {
    std::swap(bounds.row[k], bounds.row[row]);
    std::swap(bounds.column[k], bounds.column[column]);
  }
};

// A block of 2 x 2 of D: [a b'; b c].
template <class T>
struct pivot_pair {
  T a, b, c;
  int sign;

  static pivot_pair at(const T* first, std::int64_t ld, int sign) {
    return {first[0], first[1], first[ld + 1], sign};
  }
  // Scaled by |b|, the largest of its column, so that the determinant stays in range.
  pivot_pair inverse() const {
    const real_of<T> size = std::abs(b);
    const T a1 = a / size, b1 = b / size, c1 = c / size;
    const T factor = T(1) / ((a1 * c1 - b1 * mirror(b1, sign)) * size);
    return {c1 * factor, -b1 * factor, a1 * factor, sign};
  }
  // The row (x, y) times this block.
  std::pair<T, T> times(T x, T y) const { return {x * a + y * b, x * mirror(b, sign) + y * c}; }
};

namespace block_steps {

// A Hermitian diagonal is real, whatever rounding has left there.
template <class T>
T on_diagonal(T x, int sign) {
  return sign < 0 ? T(std::real(x)) : x;
}

// The magnitude as a whole number. It has no sign, so the order is the same, and the compiler compares several
// at once.
template <class T>
auto rank_of(T x) {
  using rank = std::conditional_t<sizeof(real_of<T>) == sizeof(double), std::int64_t, std::int32_t>;
  return std::bit_cast<rank>(magnitude(x));
}

// Of `count` > 0 neighbours.
template <class T>
auto highest_rank(const T* x, std::int64_t count) {
  auto highest = rank_of(T(0));
  for (std::int64_t i = 0; i < count; ++i) highest = std::max(highest, rank_of(x[i]));
  return highest;
}

// The place of the largest of `count` > 0 neighbours.
template <class T>
std::int64_t largest(const T* x, std::int64_t count) {
  const auto highest = highest_rank(x, count);
  return std::find_if(x, x + count - 1, [&](T one) { return rank_of(one) == highest; }) - x;
}

// y -= x * factor
template <class T>
void subtract_multiple(T* __restrict y, const T* __restrict x, T factor, std::int64_t count) {
  for (std::int64_t i = 0; i < count; ++i) y[i] -= x[i] * factor;
}

// Exchanges the rows and columns k and p >= k.
template <class T>
void exchange_symmetric(diagonal_block<T> a, int sign, std::int64_t k, std::int64_t p) {
  if (p == k) return;
  for (std::int64_t j = 0; j < k; ++j) std::swap(a(k, j), a(p, j));
  std::swap(a(k, k), a(p, p));
  for (std::int64_t i = k + 1; i < p; ++i)
    a(i, k) = mirror(std::exchange(a(p, i), mirror(a(i, k), sign)), sign);
  a(p, k) = mirror(a(p, k), sign);
  for (std::int64_t i = p + 1; i < a.height; ++i) std::swap(a(i, k), a(i, p));
}

// Takes a(k, k) as a pivot of L D L' and updates the columns behind it.
template <class T>
bool eliminate_single(diagonal_block<T> a, int sign, std::int64_t k, const pivot_rule<T>& rule) {
  T& pivot = a(k, k) = on_diagonal(a(k, k), sign);
  if (!rule.accept(pivot, k)) return false;
  if (!ozr::is_complex<T> || sign < 0) ++(std::real(pivot) > 0 ? rule.counts.positive : rule.counts.negative);
  const T inverse = T(1) / pivot;
  for (std::int64_t j = k + 1; j < a.order; ++j) {
    const T l = a(j, k) * inverse;
    subtract_multiple(&a(j, j), &a(j, k), mirror(l, sign), a.height - j);
    a(j, k) = l;
  }
  for (std::int64_t i = a.order; i < a.height; ++i) a(i, k) *= inverse;
  return true;
}

// The same with the columns k and k + 1. Their determinant is negative by their choice.
template <class T>
void eliminate_pair(diagonal_block<T> a, int sign, std::int64_t k, pivot_counts& counts) {
  for (const std::int64_t j : {k, k + 1}) a(j, j) = on_diagonal(a(j, j), sign);
  if (!ozr::is_complex<T> || sign < 0) ++counts.positive, ++counts.negative;
  const auto inverse = pivot_pair<T>::at(&a(k, k), a.ld, sign).inverse();
  for (std::int64_t j = k + 2; j < a.height; ++j) {
    const auto [first, second] = inverse.times(a(j, k), a(j, k + 1));
    if (j < a.order) {
      subtract_multiple(&a(j, j), &a(j, k), mirror(first, sign), a.height - j);
      subtract_multiple(&a(j, j), &a(j, k + 1), mirror(second, sign), a.height - j);
    }
    a(j, k) = first;
    a(j, k + 1) = second;
  }
}

struct pivot_choice {
  std::int64_t row, width;
};

// The rule of Bunch and Kaufman at column k.
template <class T>
pivot_choice choose_bunch_kaufman(diagonal_block<T> a, int sign, std::int64_t k, const pivot_rule<T>& rule) {
  constexpr real_of<T> alpha = 0.6403882032022076;  // (1 + sqrt 17) / 8 gives the least growth
  if (k + 1 == a.order) return {k, 1};
  const std::int64_t p = k + 1 + largest(&a(k + 1, k), a.order - k - 1);
  const real_of<T> own = magnitude(on_diagonal(a(k, k), sign)), in_column = magnitude(a(p, k));
  if (!(own < alpha * in_column) || in_column < rule.bounds.at(p, k)) return {k, 1};
  real_of<T> in_row = 0;
  for (std::int64_t j = k; j < p; ++j) in_row = std::max(in_row, magnitude(a(p, j)));
  for (std::int64_t i = p + 1; i < a.order; ++i) in_row = std::max(in_row, magnitude(a(i, p)));
  if (own > alpha * in_column * (in_column / in_row)) return {k, 1};
  return {p, magnitude(on_diagonal(a(p, p), sign)) >= alpha * in_row ? 1 : 2};
}

}  // namespace block_steps

// A = L L'. A failure counts as a replaced pivot.
template <class T>
std::int64_t factor_cholesky(diagonal_block<T> a, int sign, pivot_counts& counts) {
  using namespace ozr;
  constexpr std::int64_t by_loops = 24;
  if (a.order > by_loops) {
    const std::int64_t half = (a.order / 2 + 7) / 8 * 8, rest = a.order - half;
    if (const std::int64_t failed = factor_cholesky(a.part(0, half), sign, counts)) return failed;
    T* const below = &a(half, 0);
    core::trsm(side::right, triangle::lower, adjoint<T>(sign), diagonal::stored, rest, half, T(1), a.values,
               a.ld, below, a.ld);
    core::gemmt(triangle::lower, transpose::no, adjoint<T>(sign), rest, half, T(-1), below, a.ld, below, a.ld,
                T(1), &a(half, half), a.ld);
    const std::int64_t failed = factor_cholesky(a.part(half, rest), sign, counts);
    return failed ? half + failed : 0;
  }
  for (std::int64_t k = 0; k < a.order; ++k) {
    if (!(std::real(a(k, k)) > 0)) return ++counts.replaced, k + 1;
    ++counts.positive;
    a(k, k) = sign < 0 ? T(std::sqrt(std::real(a(k, k)))) : std::sqrt(a(k, k));
    const T inverse = T(1) / a(k, k);
    for (std::int64_t i = k + 1; i < a.height; ++i) a(i, k) *= inverse;
    for (std::int64_t j = k + 1; j < a.order; ++j)
      block_steps::subtract_multiple(&a(j, j), &a(j, k), mirror(a(j, k), sign), a.height - j);
  }
  return 0;
}

// P A P' = L D L' with a diagonal D, always from the largest diagonal entry that is left. Step k exchanged
// the rows and columns k and pivots[k], in the whole block.
template <class T, class Int>
std::int64_t factor_diagonal_pivots(diagonal_block<T> a, int sign, const pivot_rule<T>& rule, Int* pivots) {
  for (std::int64_t k = 0; k < a.order; ++k) {
    std::int64_t p = k;
    for (std::int64_t i = k + 1; i < a.order; ++i)
      if (magnitude(a(i, i)) > magnitude(a(p, p))) p = i;
    pivots[k] = static_cast<Int>(p + 1);
    block_steps::exchange_symmetric(a, sign, k, p);
    rule.exchange(k, p, p);
    if (!block_steps::eliminate_single(a, sign, k, rule)) return k + 1;
  }
  return 0;
}

// A = M D M' with blocks of 1 x 1 and 2 x 2 in D. Block and pivots are as sytrf and hetrf leave a lower
// factor: an interchange doesn't reach the columns of earlier steps.
template <class T, class Int>
std::int64_t factor_bunch_kaufman(diagonal_block<T> a, int sign, const pivot_rule<T>& rule, Int* pivots) {
  for (std::int64_t k = 0; k < a.order;) {
    const auto [p, width] = block_steps::choose_bunch_kaufman(a, sign, k, rule);
    block_steps::exchange_symmetric(a.from(k), sign, width - 1, p - k);
    rule.exchange(k + width - 1, p, p);
    if (width == 1) {
      pivots[k] = static_cast<Int>(p + 1);
      if (!block_steps::eliminate_single(a, sign, k, rule)) return k + 1;
    } else {
      pivots[k] = pivots[k + 1] = static_cast<Int>(-(p + 1));
      block_steps::eliminate_pair(a, sign, k, rule.counts);
    }
    k += width;
  }
  return 0;
}

// P A Q = L U with a unit L. Step k exchanged the whole rows k and row_pivots[k], and the whole columns k and
// col_pivots[k].
template <class T, class Int>
std::int64_t factor_lu(diagonal_block<T> a, lu_pivoting pivoting, const pivot_rule<T>& rule, Int* row_pivots,
                       Int* col_pivots) {
  for (std::int64_t k = 0; k < a.order; ++k) {
    // Small blocks spend much of their time on this search.
    const real_of<T> diagonal = magnitude(a(k, k));
    real_of<T> below = 0, beside = 0;
    for (std::int64_t i = k + 1; i < a.order; ++i) {
      below = std::max(below, magnitude(a(i, k)));
      beside = std::max(beside, magnitude(a(k, i)));
    }
    const real_of<T> largest = std::max(below, beside);
    const bool is_good =
        largest <= diagonal || (largest <= 4 * diagonal && below / diagonal * beside <= diagonal);
    std::int64_t p = k, q = k;
    if (pivoting == lu_pivoting::complete || !is_good) {
      auto highest = block_steps::highest_rank(&a(k, k), a.order - k);
      for (std::int64_t j = k + 1; j < a.order; ++j) {
        if (const auto rank = block_steps::highest_rank(&a(k, j), a.order - k); rank > highest)
          highest = rank, q = j;
      }
      p = k + block_steps::largest(&a(k, q), a.order - k);
      for (std::int64_t j = 0; p != k && j < a.order; ++j) std::swap(a(k, j), a(p, j));
      if (q != k) std::swap_ranges(&a(0, k), &a(0, k) + a.height, &a(0, q));
      rule.exchange(k, p, q);
    }
    row_pivots[k] = static_cast<Int>(p + 1);
    col_pivots[k] = static_cast<Int>(q + 1);

    if (!rule.accept(a(k, k), k)) return k + 1;
    const T inverse = T(1) / a(k, k);
    for (std::int64_t i = k + 1; i < a.height; ++i) a(i, k) *= inverse;
    for (std::int64_t j = k + 1; j < a.order; ++j)
      block_steps::subtract_multiple(&a(k + 1, j), &a(k + 1, k), a(k, j), a.height - k - 1);
  }
  return 0;
}

}  // namespace ozr_core::tembrix
