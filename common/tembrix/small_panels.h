// Substitution with one right-hand side and so few values of the factor that the call of a kernel would take
// longer than the arithmetic.
//
// Unknowns are found by fours, and stay in registers until they are subtracted from all others: to load
// together what was stored one by one takes as long as ten products. That is why the loops over them are
// unrolled by hand; the compiler would do it too late.
#pragma once

#include <array>
#include <cstdint>
#include <utility>

#include "common/options.h"
#include "common/tembrix/scalars.h"

namespace ozr::tembrix {

template <int N>
using number = std::integral_constant<int, N>;

// Calls step(number<0>()), step(number<1>()) and so on.
template <int Count, class Step>
[[gnu::always_inline]] inline void unrolled(const Step& step) {
  [&]<int... k>(std::integer_sequence<int, k...>) __attribute__((always_inline)) { (step(number<k>()), ...); }
  (std::make_integer_sequence<int, Count>());
}

// Calls step(first, number of how many) for all of `count`, four at a time.
template <class Step>
[[gnu::always_inline]] inline void by_fours(std::int64_t count, const Step& step) {
  std::int64_t first = 0;
  for (; first + 4 <= count; first += 4) step(first, number<4>());
  switch (count - first) {
    case 1:
      return step(first, number<1>());
    case 2:
      return step(first, number<2>());
    case 3:
      return step(first, number<3>());
  }
}

// op(A), a triangle that lies by columns in A, or by rows where it is transposed. `Lower` is that of op(A).
template <class T, bool Lower, bool Transposed>
struct small_triangle {
  const T* a;
  std::int64_t lda;
  diagonal diag = diagonal::stored;
  int sign = 1;  // -1: op(A) is conjugated

  [[gnu::always_inline]] T at(std::int64_t i, std::int64_t j) const {
    return Transposed ? mirror(a[j + i * lda], sign) : a[i + j * lda];
  }

  // y = op(A)^-1 y. Calls then(first, known) for every few unknowns.
  template <class Then>
  [[gnu::always_inline]] void solve(std::int64_t order, T* y, const Then& then) const {
    by_fours(
        order, [&](std::int64_t done, auto few) __attribute__((always_inline)) {
          const std::int64_t first = Lower ? done : order - done - few(), end = first + few();
          const std::array<T, few()> known = solve_few<few()>(first, y);
          for (std::int64_t i = Lower ? end : 0; i < (Lower ? order : first); ++i) {
            T sum = at(i, first) * known[0];
            unrolled<few() - 1>([&](auto c) { sum += at(i, first + c + 1) * known[c + 1]; });
            y[i] -= sum;
          }
          then(first, known);
        });
  }

 private:
  // Each value waits for the one before it, and a product is there sooner than a quotient.
  template <int Few>
  [[gnu::always_inline]] std::array<T, Few> solve_few(std::int64_t first, T* y) const {
    std::array<T, Few> known, inverse;
    bool inverts = diag == diagonal::stored;
    unrolled<Few>([&](auto k) __attribute__((always_inline)) {
      inverts = inverts && has_reciprocal(at(first + k, first + k));
      inverse[k] = reciprocal(at(first + k, first + k));
    });
    unrolled<Few>([&](auto k) __attribute__((always_inline)) {
      constexpr int j = Lower ? k : Few - 1 - k;
      T value = y[first + j];
      unrolled<k>([&](auto before) __attribute__((always_inline)) {
        constexpr int i = Lower ? before : Few - 1 - before;
        value -= at(first + j, first + i) * known[i];
      });
      if (inverts) {
        value *= inverse[j];
      } else if (diag == diagonal::stored) {
        value = divide(value, at(first + j, first + j));
      }
      y[first + j] = known[j] = value;
    });
    return known;
  }
};

// Some columns of a panel and the rows below its diagonal block, whose values stand at x[row - origin].
template <class T, class Int>
struct listed_rows {
  const T* a;
  std::int64_t lda;
  const Int* rows;
  std::int64_t count;
  std::int64_t origin = 1;

  // x(rows) -= A known
  template <std::size_t Few>
  [[gnu::always_inline]] void subtract_from(T* x, const std::array<T, Few>& known) const {
    for (std::int64_t i = 0; i < count; ++i) {
      T sum = a[i] * known[0];
      unrolled<Few - 1>([&](auto c) { sum += a[i + (c + 1) * lda] * known[c + 1]; });
      x[rows[i] - origin] -= sum;
    }
  }
  // own -= op(A) x(rows), op being the transposition, with conjugation for a sign of -1.
  template <int Few>
  [[gnu::always_inline]] void subtract_to(T* own, const T* x, int sign) const {
    std::array<T, Few> sum{};
    for (std::int64_t i = 0; i < count; ++i) {
      const T known = x[rows[i] - origin];
      unrolled<Few>([&](auto c) { sum[c] += mirror(a[i + c * lda], sign) * known; });
    }
    unrolled<Few>([&](auto c) { own[c] -= sum[c]; });
  }
};

}  // namespace ozr::tembrix
