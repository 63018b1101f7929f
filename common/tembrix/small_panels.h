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
#include "common/share.h"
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
  if (count == 4) return step(0, number<4>());  // as often as not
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

// The same from the end, where the rest comes first.
template <class Step>
[[gnu::always_inline]] inline void by_fours_from_end(std::int64_t count, const Step& step) {
  if (count == 4) return step(0, number<4>());
  std::int64_t first = count / 4 * 4;
  if (count - first == 1) step(first, number<1>());
  if (count - first == 2) step(first, number<2>());
  if (count - first == 3) step(first, number<3>());
  while (first > 0) step(first -= 4, number<4>());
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

  // y = op(A)^-1 y
  [[gnu::always_inline]] void solve(std::int64_t order, T* y) const {
    by_fours(
        order, [&](std::int64_t done, auto few) __attribute__((always_inline)) {
          const std::int64_t first = Lower ? done : order - done - few();
          const std::array<T, few()> known = solve_few<few()>(first, y);
          subtract(first, known, Lower ? range{first + few(), order} : range{0, first}, y);
        });
  }

  // y(some) -= op(A) known, for the columns from `first` on.
  template <std::size_t Few>
  [[gnu::always_inline]] void subtract(std::int64_t first, const std::array<T, Few>& known, range some,
                                       T* y) const {
    for (std::int64_t i = some.begin; i < some.end; ++i) {
      T sum = at(i, first) * known[0];
      unrolled<Few - 1>([&](auto c) { sum += at(i, first + c + 1) * known[c + 1]; });
      y[i] -= sum;
    }
  }

  // Finds the unknowns from `first` on, which wait for no others. Each value waits for the one before it, and a
  // product is there sooner than a quotient.
  template <int Few>
  [[gnu::always_inline]] std::array<T, Few> solve_few(std::int64_t first, T* y) const {
    std::array<T, Few> known, pivots, inverse;
    bool inverts = false;
    if (diag == diagonal::stored) {
      unrolled<Few>([&](auto k) __attribute__((always_inline)) { pivots[k] = at(first + k, first + k); });
      inverts = find_reciprocals(pivots, inverse);
    }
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

// x = D^-1 x for a block of 2 x 2, scaled by its entry off the diagonal, which is the large one.
template <class T>
void divide_by_pair(const T* d, std::int64_t ld, int sign, T* x) {
  const T below = d[1], above = mirror(below, sign), last = d[ld + 1];
  const T first = divide(sign < 0 ? T(std::real(*d)) : *d, above),
          second = divide(sign < 0 ? T(std::real(last)) : last, below);
  const T x_first = divide(x[0], above), x_second = divide(x[1], below);
  const T determinant = first * second - T(1);
  x[0] = divide(second * x_first - x_second, determinant);
  x[1] = divide(first * x_second - x_first, determinant);
}

// Some columns of a panel, and some of the rows in which they have values.
template <class T, class Int>
struct listed_rows {
  const T* a;
  std::int64_t lda;
  const Int* rows;  // from 1
  std::int64_t count;

  // x(rows) -= A known
  template <std::size_t Few>
  [[gnu::always_inline]] void subtract_from(T* x, const std::array<T, Few>& known) const {
    for (std::int64_t i = 0; i < count; ++i) {
      T sum = a[i] * known[0];
      unrolled<Few - 1>([&](auto c) { sum += a[i + (c + 1) * lda] * known[c + 1]; });
      x[rows[i] - 1] -= sum;
    }
  }
  // sum += op(A) x(rows), op being the transposition, with conjugation for a sign of -1.
  template <std::size_t Few>
  [[gnu::always_inline]] void add_to(std::array<T, Few>& sum, const T* x, int sign) const {
    for (std::int64_t i = 0; i < count; ++i) {
      const T known = x[rows[i] - 1];
      asm("");  // or the compiler takes four rows at once, and few panels have so many
      unrolled<Few>([&](auto c) { sum[c] += mirror(a[i + c * lda], sign) * known; });
    }
  }
};

// The steps of a sweep with the next few columns of a panel, whose diagonal begins at `a`: `own` are their unknowns in
// x. L has the rest of the diagonal block and the rows below it in one array, and the row list begins with the columns
// themselves, so one loop takes both. U has the rows below in a `border` of its own, and `order` columns to the end of
// the block.
template <int Few, class T, class Int>
[[gnu::always_inline]] inline void forward_with_l(const T* a, std::int64_t lda, const Int* rows,
                                                  std::int64_t count, diagonal diag, T* own, T* x) {
  const auto known = small_triangle<T, true, false>{a, lda, diag}.template solve_few<Few>(0, own);
  listed_rows<T, Int>{a + Few, lda, rows + Few, count - Few}.subtract_from(x, known);
}

template <int Few, class T, class Int>
[[gnu::always_inline]] inline void backward_with_l(const T* a, std::int64_t lda, const Int* rows,
                                                   std::int64_t count, diagonal diag, int sign, T* own,
                                                   const T* x) {
  std::array<T, Few> sum{};
  listed_rows<T, Int>{a + Few, lda, rows + Few, count - Few}.add_to(sum, x, sign);
  unrolled<Few>([&](auto c) { own[c] -= sum[c]; });
  small_triangle<T, false, true>{a, lda, diag, sign}.template solve_few<Few>(0, own);
}

// The interchange of the Bunch-Kaufman pivot that begins with row k. Of a pair only the second row takes part.
template <class T, class Int>
[[gnu::always_inline]] inline void exchange_rows(const Int* pivots, std::int64_t k, T* own) {
  const std::int64_t last = k + (pivots[k] < 0), partner = std::abs(pivots[k]) - 1;
  if (partner != last) std::swap(own[last], own[partner]);
}

// The steps with a whole panel whose diagonal block has such pivots: interchanges alternate with the columns of L, and the
// entry below the diagonal of a pair belongs to D. Columns that no interchange parts go together.
template <class T, class Int>
[[gnu::always_inline]] inline void forward_with_pivots(const T* a, std::int64_t lda, const Int* pivots,
                                                       std::int64_t order, const Int* rows,
                                                       std::int64_t count, T* own, T* x) {
  for (std::int64_t k = 0, end; k < order; k = end) {
    const bool is_pair = pivots[k] < 0;
    exchange_rows(pivots, k, own);
    end = k + 1 + is_pair;
    if (is_pair) {
      listed_rows<T, Int>{a + end + k * lda, lda, rows + end, count - end}.subtract_from(
          x, std::array{own[k], own[k + 1]});
      continue;
    }
    while (end < order && pivots[end] == end + 1) ++end;
    by_fours(
        end - k, [&](std::int64_t first, auto few) __attribute__((always_inline)) {
          first += k;
          forward_with_l<few()>(a + first * (lda + 1), lda, rows + first, count - first, diagonal::unit,
                                own + first, x);
        });
  }
}

template <class T, class Int>
[[gnu::always_inline]] inline void backward_with_pivots(const T* a, std::int64_t lda, const Int* pivots,
                                                        std::int64_t order, const Int* rows,
                                                        std::int64_t count, int sign, T* own, T* x) {
  for (std::int64_t end = order, k; end > 0; end = k) {
    const bool is_pair = pivots[end - 1] < 0;
    k = end - 1 - is_pair;
    if (is_pair) {
      std::array<T, 2> sum{};
      listed_rows<T, Int>{a + end + k * lda, lda, rows + end, count - end}.add_to(sum, x, sign);
      own[k] -= sum[0], own[k + 1] -= sum[1];
    } else {
      while (k > 0 && pivots[k] == k + 1 && pivots[k - 1] > 0) --k;
      by_fours_from_end(
          end - k, [&](std::int64_t first, auto few) __attribute__((always_inline)) {
            first += k;
            backward_with_l<few()>(a + first * (lda + 1), lda, rows + first, count - first, diagonal::unit,
                                   sign, own + first, x);
          });
    }
    exchange_rows(pivots, k, own);
  }
}

template <int Few, class T, class Int>
[[gnu::always_inline]] inline void forward_with_u(const T* a, std::int64_t lda, std::int64_t order,
                                                  const T* border, std::int64_t border_ld, const Int* rows,
                                                  std::int64_t count, T* own, T* x) {
  const small_triangle<T, true, true> triangle{a, lda};
  const auto known = triangle.template solve_few<Few>(0, own);
  triangle.subtract(0, known, {Few, order}, own);
  listed_rows<T, Int>{border, border_ld, rows, count}.subtract_from(x, known);
}

template <int Few, class T, class Int>
[[gnu::always_inline]] inline void backward_with_u(const T* a, std::int64_t lda, std::int64_t order,
                                                   const T* border, const Int* rows, std::int64_t count,
                                                   T* own, const T* x) {
  std::array<T, Few> sum{};
  listed_rows<T, Int>{border, count, rows, count}.add_to(sum, x, 1);
  for (std::int64_t i = Few; i < order; ++i)
    unrolled<Few>([&](auto c) { sum[c] += a[c + i * lda] * own[i]; });
  unrolled<Few>([&](auto c) { own[c] -= sum[c]; });
  small_triangle<T, false, false>{a, lda}.template solve_few<Few>(0, own);
}

}  // namespace ozr::tembrix
