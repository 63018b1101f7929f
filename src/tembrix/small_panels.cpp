// Unknowns are found by fours, and stay in registers until they are subtracted from all others: to load
// together what was stored one by one takes as long as ten products. That is why the loops over them are
// unrolled by hand; the compiler would do it too late.
#include "src/tembrix/small_panels.h"

#include <array>
#include <utility>

#include "common/share.h"
#include "common/tembrix/builds.h"
#include "common/tembrix/scalars.h"
#include "ozr/types.h"

namespace ozr::tembrix {
namespace {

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
    std::array<T, Few> other{};  // of every other row, so that fewer sums wait for each other
    const auto add_row = [&](std::int64_t i, auto& to) __attribute__((always_inline)) {
      const T known = x[rows[i] - 1];
      asm("");  // or the compiler takes four rows at once, and few panels have so many
      unrolled<Few>([&](auto c) { to[c] += mirror(a[i + c * lda], sign) * known; });
    };
    std::int64_t i = 0;
    for (; i + 2 <= count; i += 2) add_row(i, sum), add_row(i + 1, other);
    if (i < count) add_row(i, sum);
    unrolled<Few>([&](auto c) { sum[c] += other[c]; });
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
[[gnu::always_inline]] inline void forward_by_pivots(const plain_panel<T, Int>& p, std::int64_t count, T* x) {
  const auto& [first_row, order, lda, rows, a, upper, pivots, none] = p;
  T* const own = x + first_row;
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
[[gnu::always_inline]] inline void backward_by_pivots(const plain_panel<T, Int>& p, std::int64_t count,
                                                      int sign, T* x) {
  const auto& [first_row, order, lda, rows, a, upper, pivots, none] = p;
  T* const own = x + first_row;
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

// What a step with a small panel goes by: L, L with a diagonal of ones, the same with Bunch-Kaufman pivots, or U.
enum class panel_half { l, unit_l, pivoted_l, u };
template <panel_half Half>
using half_constant = std::integral_constant<panel_half, Half>;

// Calls step with the half as a constant. Each has loops of its own, which keep more of their numbers in registers.
template <class Step>
auto with_half(factor_form form, bool transposed, bool forward, const Step& step) {
  if (goes_by_u(form, transposed, forward)) return step(half_constant<panel_half::u>());
  if (form.kind == factor_kind::bunch_kaufman) return step(half_constant<panel_half::pivoted_l>());
  return form.kind == factor_kind::cholesky ? step(half_constant<panel_half::l>())
                                            : step(half_constant<panel_half::unit_l>());
}

// The update of the rows from entry `begin` of the row list on, which are spilt.
template <bool WithU, class T, class Int>
[[gnu::noinline]] void spill_rows(plain_panel<T, Int> p, std::int64_t begin, const T* own,
                                  const spill_target<T>& spill) {
  for (std::int64_t i = begin; i < p.height; ++i) {
    const T* const row = WithU ? p.upper + i - p.width : p.diagonal + i;
    T sum = 0;
    for (std::int64_t k = 0; k < p.width; ++k) sum += row[k * (WithU ? p.below() : p.height)] * own[k];
    spill.values[p.row_list[i] - 1 - spill.origin] -= sum;
  }
}

template <panel_half Half, class T, class Int>
[[gnu::always_inline]] inline void forward_by(const plain_panel<T, Int>& p, T* x,
                                              const spill_target<T>& spill) {
  constexpr bool with_u = Half == panel_half::u;
  T* const own = x + p.first_row;
  std::int64_t here = p.height;
  while (spill.values && p.row_list[here - 1] > spill.first_row) --here;
  if constexpr (with_u) {
    if (p.col_pivots) interchange(p.col_pivots, p.width, true, false, vectors<T>{own, 0});
    by_fours(
        p.width, [&](std::int64_t first, auto few) __attribute__((always_inline)) {
          forward_with_u<few()>(p.diagonal + first * (p.height + 1), p.height, p.width - first,
                                p.upper + first * p.below(), p.below(), p.row_list + p.width, here - p.width,
                                own + first, x);
        });
  } else if constexpr (Half == panel_half::pivoted_l) {
    forward_by_pivots(p, here, x);
  } else {
    constexpr diagonal diag = Half == panel_half::l ? diagonal::stored : diagonal::unit;
    if (diag == diagonal::unit) interchange(p.row_pivots, p.width, true, false, vectors<T>{own, 0});
    by_fours(
        p.width, [&](std::int64_t first, auto few) __attribute__((always_inline)) {
          forward_with_l<few()>(p.diagonal + first * (p.height + 1), p.height, p.row_list + first,
                                here - first, diag, own + first, x);
        });
  }
  if (here < p.height) spill_rows<with_u>(p, here, own, spill);
}

template <panel_half Half, class T, class Int>
[[gnu::always_inline]] inline void backward_by(const plain_panel<T, Int>& p, factor_form form, T* x) {
  T* const own = x + p.first_row;
  if constexpr (Half == panel_half::u) {
    by_fours_from_end(
        p.width, [&](std::int64_t first, auto few) __attribute__((always_inline)) {
          backward_with_u<few()>(p.diagonal + first * (p.height + 1), p.height, p.width - first,
                                 p.upper + first * p.below(), p.row_list + p.width, p.below(), own + first,
                                 x);
        });
    if (p.col_pivots) interchange(p.col_pivots, p.width, true, true, vectors<T>{own, 0});
  } else if constexpr (Half == panel_half::pivoted_l) {
    backward_by_pivots(p, p.height, form.sign(), x);
  } else {
    constexpr diagonal diag = Half == panel_half::l ? diagonal::stored : diagonal::unit;
    const int sign = form.sign();
    by_fours_from_end(
        p.width, [&](std::int64_t first, auto few) __attribute__((always_inline)) {
          backward_with_l<few()>(p.diagonal + first * (p.height + 1), p.height, p.row_list + first,
                                 p.height - first, diag, sign, own + first, x);
        });
    if (diag == diagonal::unit) interchange(p.row_pivots, p.width, true, true, vectors<T>{own, 0});
  }
}

// These are functions of their own, or the rest of a sweep would take the registers.
template <panel_half Half, class T, class Int>
[[gnu::noinline]] std::int64_t forward_run(const factor_view<const T, Int>& factor, supernode_range of,
                                           std::int64_t columns, T* x, const spill_target<T>& spill) {
  for (std::int64_t s = of.first; s <= of.last; ++s) {
    const auto p = factor.plain_panel_of(s);
    if (p.width == 0 || !is_small(p, columns)) return s;
    forward_by<Half>(p, x, spill);
  }
  return of.last + 1;
}
template <panel_half Half, class T, class Int>
[[gnu::noinline]] std::int64_t backward_run(const factor_view<const T, Int>& factor, factor_form form,
                                            supernode_range of, std::int64_t columns, T* x) {
  for (std::int64_t s = of.last; s >= of.first; --s) {
    const auto p = factor.plain_panel_of(s);
    if (p.width == 0 || !is_small(p, columns)) return s;
    backward_by<Half>(p, form, x);
  }
  return of.first - 1;
}

}  // namespace

template <class T, class Int>
void small_forward_step(const plain_panel<T, Int>& p, factor_form form, bool transposed, T* x,
                        const spill_target<T>& spill) {
  with_half(form, transposed, true, [&](auto half) { forward_by<half()>(p, x, spill); });
}
template <class T, class Int>
void small_backward_step(const plain_panel<T, Int>& p, factor_form form, bool transposed, T* x) {
  with_half(form, transposed, false, [&](auto half) { backward_by<half()>(p, form, x); });
}

template <class T, class Int>
std::int64_t forward_while_small(const factor_view<const T, Int>& factor, factor_form form, bool transposed,
                                 supernode_range of, std::int64_t columns, T* x,
                                 const spill_target<T>& spill) {
  return with_half(form, transposed, true,
                   [&](auto half) { return forward_run<half()>(factor, of, columns, x, spill); });
}
template <class T, class Int>
std::int64_t backward_while_small(const factor_view<const T, Int>& factor, factor_form form, bool transposed,
                                  supernode_range of, std::int64_t columns, T* x) {
  return with_half(form, transposed, false,
                   [&](auto half) { return backward_run<half()>(factor, form, of, columns, x); });
}

template <class T, class Int>
void forward_with_pivots(const plain_panel<T, Int>& p, T* x) {
  forward_by_pivots(p, p.width, x);
}
template <class T, class Int>
void backward_with_pivots(const plain_panel<T, Int>& p, int sign, T* x) {
  backward_by_pivots(p, p.width, sign, x);
}

template <class T>
void solve_small_triangle(triangle half, transpose trans, diagonal diag, std::int64_t order, const T* a,
                          std::int64_t lda, T* y) {
  const int sign = trans == transpose::conjugate ? -1 : 1;
  const auto solve = [&](auto op_of_a) { op_of_a.solve(order, y); };
  if (trans == transpose::no) {
    half == triangle::lower ? solve(small_triangle<T, true, false>{a, lda, diag})
                            : solve(small_triangle<T, false, false>{a, lda, diag});
  } else {
    half == triangle::lower ? solve(small_triangle<T, false, true>{a, lda, diag, sign})
                            : solve(small_triangle<T, true, true>{a, lda, diag, sign});
  }
}

#define OZR_INSTANTIATE(name, ...) template decltype(name<__VA_ARGS__>) name<__VA_ARGS__>;
#define OZR_INSTANTIATE_STEPS(mark, field, Int, T) \
  OZR_INSTANTIATE(small_forward_step, T, Int)      \
  OZR_INSTANTIATE(small_backward_step, T, Int)     \
  OZR_INSTANTIATE(forward_while_small, T, Int)     \
  OZR_INSTANTIATE(backward_while_small, T, Int)    \
  OZR_INSTANTIATE(forward_with_pivots, T, Int)     \
  OZR_INSTANTIATE(backward_with_pivots, T, Int)
OZR_FOR_TEMBRIX_ELEMENTS(OZR_INSTANTIATE_STEPS)
#define OZR_INSTANTIATE_TRIANGLE(p, T) OZR_INSTANTIATE(solve_small_triangle, T)
OZR_FOR_ALL_TYPES(OZR_INSTANTIATE_TRIANGLE)

}  // namespace ozr::tembrix
