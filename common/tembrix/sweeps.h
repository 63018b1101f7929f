// The substitutions with a supernodal factor: the one algorithm behind every solve of both libraries. With P
// the rows below a supernode's diagonal block, V the U beside it, r their rows, and ' the transpose (for
// Hermitian factors the conjugate one):
//
//                   forward                                  diagonal   backward
//   Cholesky        solve L; x(r) -= P x                                x -= P' x(r); solve L'
//   1 x 1 pivots    interchange; solve unit L; x(r) -= P x   x / D      x -= P' x(r); solve unit L'; undo
//   Bunch-Kaufman   the same, with interchanges between the columns of L, and some blocks of 2 x 2 in D
//   LU              interchange; solve unit L; x(r) -= P x              x -= V' x(r); solve U; undo columns
//   LU transposed   interchange columns; solve U'; x(r) -= V x          x -= P' x(r); solve unit L'; undo rows
//
// The factor is never written: a solve with its conjugate conjugates the vectors before and after. Nothing
// here has state or allocates. Steps take one panel, sweeps a range of anything that has `panel(s)`; both
// answer the first status of a kernel that is not 0.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <utility>

#include "common/core/blas.h"
#include "common/core/bunch_kaufman.h"
#include "common/operation.h"
#include "common/tembrix/factor_view.h"
#include "common/tembrix/scalars.h"
#include "common/tembrix/small_panels.h"

namespace ozr::tembrix {

enum class factor_kind { cholesky, diagonal_pivots, bunch_kaufman, lu };

struct factor_form {
  factor_kind kind;
  bool hermitian = false;

  constexpr bool has_diagonal_step() const {
    return kind == factor_kind::diagonal_pivots || kind == factor_kind::bunch_kaufman;
  }
  constexpr int sign() const { return hermitian ? -1 : 1; }
  friend constexpr bool operator==(const factor_form&, const factor_form&) = default;
};

// From the words of an argument list: `kind` 2 is indefinite, `sign` 1 symmetric.
constexpr factor_form form_of_flags(bool unsymmetric, std::int64_t kind, bool row_interchanges,
                                    std::int64_t sign) {
  if (unsymmetric) return {factor_kind::lu};
  if (kind != 2) return {factor_kind::cholesky, sign != 1};
  return {row_interchanges ? factor_kind::diagonal_pivots : factor_kind::bunch_kaufman, sign != 1};
}

// Whether the word of the control array asks for pivots of 1 x 1.
constexpr bool plain_pivots(std::int64_t pivoting) { return pivoting == 0 || pivoting == 2; }

constexpr factor_form form_of_type(std::int64_t matrix_type, std::int64_t pivoting) {
  const bool definite = matrix_type == 2 || matrix_type == 4,
             hermitian = matrix_type == 4 || matrix_type == -4;
  return form_of_flags(matrix_type == 11 || matrix_type == 13, definite ? 0 : 2, plain_pivots(pivoting),
                       hermitian ? -1 : 1);
}

// What the sweeps must do to solve with A (`op` 0), its conjugate transpose (2) or its transpose (any other).
constexpr operation solve_operation(factor_form form, std::int64_t op) {
  if (op == 0) return operation::plain;
  if (form.kind == factor_kind::lu) return op == 2 ? operation::conj_transposed : operation::transposed;
  return form.hermitian == (op == 2) ? operation::plain : operation::conjugated;
}

// The same code from that of the control array and the factor record, which have 1 and 2 the other way round.
constexpr std::int64_t op_of_control(std::int64_t word) { return word == 1 ? 2 : word == 2 ? 1 : word; }

// op(A) for the word of the control array.
constexpr operation matrix_operation(std::int64_t word) {
  return word == 0 ? operation::plain : word == 1 ? operation::conj_transposed : operation::transposed;
}

// Columns of right-hand sides in the factor's order.
template <class T>
struct vectors {
  T* values;
  std::int64_t ld;
  std::int64_t count = 1;

  T* column(std::int64_t j) const { return values + j * ld; }
  vectors from_row(std::int64_t row) const { return {values + row, ld, count}; }
  vectors columns(range which) const { return {column(which.begin), ld, which.size()}; }
};

// Takes the forward updates of the rows from `first_row` on in place of x: that of a row is subtracted from
// values[row - origin + column * ld].
template <class T>
struct spill_target {
  std::int64_t first_row = std::numeric_limits<std::int64_t>::max();
  T* values = nullptr;
  std::int64_t origin = 0;
  std::int64_t ld = 0;

  spill_target column(std::int64_t j) const { return {first_row, values + j * ld, origin, ld}; }
};

template <class T>
void conjugate_rows(vectors<T> x, range rows) {
  if constexpr (is_complex<T>) {
    for (std::int64_t j = 0; j < x.count; ++j) {
      T* const column = x.column(j);
      for (std::int64_t i = rows.begin; i < rows.end; ++i) column[i] = std::conj(column[i]);
    }
  }
}

// Applies or undoes the interchanges of one diagonal block on its own rows of x. Plain pivots exchange row k
// with the row that entry k names, for all but the last; Bunch-Kaufman pivots are those of sytrf.
template <class T, class Int>
[[gnu::always_inline]] inline void interchange(const Int* pivots, std::int64_t width, bool plain, bool undo,
                                               vectors<T> x) {
  for (std::int64_t j = 0; j < x.count; ++j) {
    T* const rows = x.column(j);
    // Most plain pivots exchange nothing, and to load what has just been stored takes longer than to see that.
    const auto exchange = [&](std::int64_t k) {
      if (pivots[k] != k + 1) std::swap(rows[k], rows[pivots[k] - 1]);
    };
    if (plain && undo) {
      for (std::int64_t k = width - 1; k-- > 0;) exchange(k);
    } else if (plain) {
      for (std::int64_t k = 0; k + 1 < width; ++k) exchange(k);
    } else if (undo) {
      // Of a block of 2 x 2 only the second row is exchanged.
      for (std::int64_t k = width - 1; k >= 0; k -= pivots[k] > 0 ? 1 : 2)
        std::swap(rows[k], rows[std::abs(pivots[k]) - 1]);
    } else {
      for (std::int64_t k = 0; k < width; ++k) {
        const Int pivot = pivots[k];
        if (pivot < 0) ++k;
        std::swap(rows[k], rows[std::abs(pivot) - 1]);
      }
    }
  }
}

// The dense routines behind a step. These run on the calling thread; the layer has others.
struct sequential_blas {
  static void gemv(auto... arguments) { core::gemv(arguments...); }
  static void gemm(auto... arguments) { core::gemm(arguments...); }
  static void trsm(auto... arguments) { core::trsm(arguments...); }
};

namespace detail {

// For one column and fewer columns of the factor than these, plain loops beat the call of a kernel.
inline constexpr std::int64_t gemv_from_width = 5;
inline constexpr std::int64_t triangle_strip = 20;

// y = beta y - op(A) x for an A of rows x columns; beta is 0 or 1.
template <class Blas, class T>
void subtract_product(transpose trans, std::int64_t rows, std::int64_t columns, const T* a, std::int64_t lda,
                      vectors<T> x, T beta, vectors<T> y) {
  if (x.count > 1) {
    const bool plain = trans == transpose::no;
    Blas::gemm(trans, transpose::no, plain ? rows : columns, x.count, plain ? columns : rows, T(-1), a, lda,
               x.values, x.ld, beta, y.values, y.ld);
  } else if (columns >= gemv_from_width) {
    Blas::gemv(trans, rows, columns, T(-1), a, lda, x.values, 1, beta, y.values, 1);
  } else if (trans == transpose::no) {
    if (beta == T(0)) std::fill_n(y.values, rows, T(0));
    for (std::int64_t j = 0; j < columns; ++j, a += lda) {
      const T known = x.values[j];
      for (std::int64_t i = 0; i < rows; ++i) y.values[i] -= a[i] * known;
    }
  } else {
    const int sign = trans == transpose::conjugate ? -1 : 1;
    for (std::int64_t j = 0; j < columns; ++j, a += lda) {
      T sum = beta == T(0) ? T(0) : y.values[j];
      for (std::int64_t i = 0; i < rows; ++i) sum -= mirror(a[i], sign) * x.values[i];
      y.values[j] = sum;
    }
  }
}

// y = op(A)^-1 y for a triangle of at most triangle_strip columns.
template <class T>
void solve_strip(triangle half, transpose trans, diagonal diag, std::int64_t order, const T* a,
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

// x = op(A)^-1 x for a triangle of A. One column goes in strips, since trsm would first copy the triangle.
template <class Blas, class T>
void solve_triangle(triangle half, transpose trans, diagonal diag, std::int64_t order, const T* a,
                    std::int64_t lda, vectors<T> x) {
  if (x.count > 1)
    return Blas::trsm(side::left, half, trans, diag, order, x.count, T(1), a, lda, x.values, x.ld);
  const bool lower = half == triangle::lower, by_columns = trans == transpose::no, down = lower == by_columns;
  for (std::int64_t done = 0; done < order; done += triangle_strip) {
    const std::int64_t width = std::min(triangle_strip, order - done);
    const std::int64_t begin = down ? done : order - done - width, end = begin + width;
    // The rows of the strip's columns that lie outside its own triangle.
    const range beside = lower ? range{end, order} : range{0, begin};
    const T* const rest = a + beside.begin + begin * lda;
    if (!by_columns && !beside.empty()) {
      subtract_product<Blas>(trans, beside.size(), width, rest, lda, x.from_row(beside.begin), T(1),
                             x.from_row(begin));
    }
    solve_strip(half, trans, diag, width, a + begin * (lda + 1), lda, x.values + begin);
    if (by_columns && !beside.empty()) {
      subtract_product<Blas>(trans, beside.size(), width, rest, lda, x.from_row(begin), T(1),
                             x.from_row(beside.begin));
    }
  }
}

// The step of a diagonal block with Bunch-Kaufman pivots on its own rows of x. For one column loops beat the kernel.
template <class T, class Int>
std::int64_t bunch_kaufman(core::bunch_kaufman_piece piece, const panel<const T, Int>& p, factor_form form,
                           vectors<T> x) {
  T* const own = x.values + p.first_row;
  if (x.count > 1 || !p.rows.is_scalar()) {
    return core::bunch_kaufman_solve(piece, form.hermitian, p.width, x.count, p.diagonal, p.height,
                                     p.row_pivots, own, x.ld);
  }
  if (piece == core::bunch_kaufman_piece::forward) {
    forward_with_pivots(p.diagonal, p.height, p.row_pivots, p.width, p.row_list, p.width, own, x.values);
  } else {
    backward_with_pivots(p.diagonal, p.height, p.row_pivots, p.width, p.row_list, p.width, form.sign(), own,
                         x.values);
  }
  return 0;
}

template <class T>
constexpr transpose adjoint(factor_form form) {
  return is_complex<T> && form.hermitian ? transpose::conjugate : transpose::yes;
}

}  // namespace detail

// Whether a step goes by the U of an LU factor: on the way back with A, and forward with its transpose.
constexpr bool goes_by_u(factor_form form, bool transposed, bool forward) {
  return form.kind == factor_kind::lu && transposed == forward;
}

// Some of the rows below a diagonal block: entries of the row list, and their scalar rows counted from the
// first one below the block.
struct rows_below {
  range entries, places;

  template <class Int>
  static rows_below all_of(const panel_shape<Int>& p) {
    return {{p.blocks, p.listed}, {0, p.below()}};
  }
};

// The forward step on the diagonal block alone. `transposed` matters for LU only.
template <class Blas = sequential_blas, class T, class Int>
std::int64_t forward_block(const panel<const T, Int>& p, factor_form form, bool transposed, vectors<T> x) {
  const vectors<T> own = x.from_row(p.first_row);
  if (form.kind == factor_kind::bunch_kaufman)
    return detail::bunch_kaufman(core::bunch_kaufman_piece::forward, p, form, x);
  if (transposed && form.kind == factor_kind::lu) {
    if (p.col_pivots) interchange(p.col_pivots, p.width, true, false, own);
    detail::solve_triangle<Blas>(triangle::upper, transpose::yes, diagonal::stored, p.width, p.diagonal,
                                 p.height, own);
  } else {
    const bool unit = form.kind != factor_kind::cholesky;
    if (unit) interchange(p.row_pivots, p.width, true, false, own);
    detail::solve_triangle<Blas>(triangle::lower, transpose::no, unit ? diagonal::unit : diagonal::stored,
                                 p.width, p.diagonal, p.height, own);
  }
  return 0;
}

// x(r) -= P x for some rows r. `scratch` holds a value for each of them and each column.
template <class Blas = sequential_blas, class T, class Int>
void forward_update(const panel<const T, Int>& p, rows_below some, factor_form form, bool transposed,
                    vectors<T> x, T* scratch, const spill_target<T>& spill) {
  if (some.places.empty()) return;
  const bool with_u = goes_by_u(form, transposed, true);
  const vectors<T> update{scratch, some.places.size(), x.count};
  detail::subtract_product<Blas>(transpose::no, update.ld, p.width,
                                 (with_u ? p.upper : p.lower()) + some.places.begin,
                                 with_u ? p.below() : p.height, x.from_row(p.first_row), T(0), update);
  for (std::int64_t j = 0; j < x.count; ++j) {
    T* const column = x.column(j);
    const T* const change = update.column(j);
    p.for_each_row(some.entries.begin, some.entries.end, [&](std::int64_t place, std::int64_t row) {
      (row < spill.first_row ? column[row] : spill.values[row - spill.origin + j * spill.ld]) +=
          change[place];
    });
  }
}

// Whether plain loops take the place of kernels, whose calls take longer than the arithmetic with a small panel.
template <class T, class Int>
bool is_small(const plain_panel<T, Int>& p, std::int64_t columns) {
  constexpr std::int64_t most_products = 1024;  // from about here on, kernels make up for their calls
  return columns * p.width * p.height <= most_products;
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
[[gnu::always_inline]] inline void small_forward_step(const plain_panel<T, Int>& p, T* x,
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
    forward_with_pivots(p.diagonal, p.height, p.row_pivots, p.width, p.row_list, here, own, x);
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
[[gnu::always_inline]] inline void small_backward_step(const plain_panel<T, Int>& p, factor_form form, T* x) {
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
    backward_with_pivots(p.diagonal, p.height, p.row_pivots, p.width, p.row_list, p.height, form.sign(), own,
                         x);
  } else {
    constexpr diagonal diag = Half == panel_half::l ? diagonal::stored : diagonal::unit;
    const int sign = detail::adjoint<T>(form) == transpose::conjugate ? -1 : 1;
    by_fours_from_end(
        p.width, [&](std::int64_t first, auto few) __attribute__((always_inline)) {
          backward_with_l<few()>(p.diagonal + first * (p.height + 1), p.height, p.row_list + first,
                                 p.height - first, diag, sign, own + first, x);
        });
    if (diag == diagonal::unit) interchange(p.row_pivots, p.width, true, true, vectors<T>{own, 0});
  }
}

// Does nothing for factors without a D. Takes panels of either kind.
template <class Panel, class T>
void diagonal_step(const Panel& p, factor_form form, vectors<T> x) {
  for (std::int64_t j = 0; j < x.count && form.has_diagonal_step(); ++j) {
    T* const own = x.column(j) + p.first_row;
    for (std::int64_t k = 0; k < p.width; ++k) {
      const T* const d = p.diagonal + k * (p.height + 1);
      if (form.kind == factor_kind::bunch_kaufman && p.row_pivots[k] < 0) {
        divide_by_pair(d, p.height, form.sign(), own + k);
        ++k;
      } else {
        own[k] = form.hermitian ? own[k] / std::real(*d) : divide(own[k], *d);
      }
    }
  }
}

// y -= P' x(r) for some rows r; y has the panel's width. Scratch as on the way forward.
template <class Blas = sequential_blas, class T, class Int>
void backward_update(const panel<const T, Int>& p, rows_below some, factor_form form, bool transposed,
                     vectors<T> x, T* scratch, vectors<T> y) {
  if (some.places.empty()) return;
  const bool with_u = goes_by_u(form, transposed, false);
  const vectors<T> known{scratch, some.places.size(), x.count};
  for (std::int64_t j = 0; j < x.count; ++j) {
    const T* const column = x.column(j);
    T* const packed = known.column(j);
    p.for_each_row(some.entries.begin, some.entries.end,
                   [&](std::int64_t place, std::int64_t row) { packed[place] = column[row]; });
  }
  detail::subtract_product<Blas>(detail::adjoint<T>(form), known.ld, p.width,
                                 (with_u ? p.upper : p.lower()) + some.places.begin,
                                 with_u ? p.below() : p.height, known, T(1), y);
}

template <class Blas = sequential_blas, class T, class Int>
std::int64_t backward_block(const panel<const T, Int>& p, factor_form form, bool transposed, vectors<T> x) {
  const vectors<T> own = x.from_row(p.first_row);
  if (form.kind == factor_kind::bunch_kaufman)
    return detail::bunch_kaufman(core::bunch_kaufman_piece::backward, p, form, x);
  if (!transposed && form.kind == factor_kind::lu) {
    detail::solve_triangle<Blas>(triangle::upper, transpose::no, diagonal::stored, p.width, p.diagonal,
                                 p.height, own);
    if (p.col_pivots) interchange(p.col_pivots, p.width, true, true, own);
  } else {
    const bool unit = form.kind != factor_kind::cholesky;
    detail::solve_triangle<Blas>(triangle::lower, detail::adjoint<T>(form),
                                 unit ? diagonal::unit : diagonal::stored, p.width, p.diagonal, p.height,
                                 own);
    if (unit) interchange(p.row_pivots, p.width, true, true, own);
  }
  return 0;
}

// `scratch` holds p.below() values for each column of x.
template <class Blas = sequential_blas, class T, class Int>
std::int64_t forward_step(const panel<const T, Int>& p, factor_form form, bool transposed, vectors<T> x,
                          T* scratch, const spill_target<T>& spill = {}) {
  if (p.width == 0 || x.count < 1) return 0;
  if (const auto plain = p.plain(); p.rows.is_scalar() && is_small(plain, x.count)) {
    with_half(form, transposed, true, [&](auto half) {
      for (std::int64_t j = 0; j < x.count; ++j)
        small_forward_step<half()>(plain, x.column(j), spill.column(j));
    });
    return 0;
  }
  const std::int64_t status = forward_block<Blas>(p, form, transposed, x);
  forward_update<Blas>(p, rows_below::all_of(p), form, transposed, x, scratch, spill);
  return status;
}

template <class Blas = sequential_blas, class T, class Int>
std::int64_t backward_step(const panel<const T, Int>& p, factor_form form, bool transposed, vectors<T> x,
                           T* scratch) {
  if (p.width == 0 || x.count < 1) return 0;
  if (const auto plain = p.plain(); p.rows.is_scalar() && is_small(plain, x.count)) {
    with_half(form, transposed, false, [&](auto half) {
      for (std::int64_t j = 0; j < x.count; ++j) small_backward_step<half()>(plain, form, x.column(j));
    });
    return 0;
  }
  backward_update<Blas>(p, rows_below::all_of(p), form, transposed, x, scratch, x.from_row(p.first_row));
  return backward_block<Blas>(p, form, transposed, x);
}

// Keeps the first status that is not 0.
constexpr void keep_first(std::int64_t& status, std::int64_t next) {
  if (status == 0) status = next;
}

// Runs of small supernodes of a factor in memory, for one of so many columns. Both answer the first supernode on their
// way that isn't small. They are functions of their own, or the rest of a sweep would take the registers.
template <panel_half Half, class T, class Int>
[[gnu::noinline]] std::int64_t forward_while_small(const factor_view<const T, Int>& factor,
                                                   supernode_range of, std::int64_t columns, T* x,
                                                   const spill_target<T>& spill) {
  for (std::int64_t s = of.first; s <= of.last; ++s) {
    const auto p = factor.plain_panel_of(s);
    if (p.width == 0 || !is_small(p, columns)) return s;
    small_forward_step<Half>(p, x, spill);
  }
  return of.last + 1;
}
template <panel_half Half, class T, class Int>
[[gnu::noinline]] std::int64_t backward_while_small(const factor_view<const T, Int>& factor, factor_form form,
                                                    supernode_range of, std::int64_t columns, T* x) {
  for (std::int64_t s = of.last; s >= of.first; --s) {
    const auto p = factor.plain_panel_of(s);
    if (p.width == 0 || !is_small(p, columns)) return s;
    small_backward_step<Half>(p, form, x);
  }
  return of.first - 1;
}

// Each column goes through so many small supernodes before the next one does, which finds them in the cache.
inline constexpr std::int64_t supernodes_in_cache = 64;

// `scratch` holds most_rows_below(of) values for each column of x.
template <class Factor, class T>
std::int64_t forward(const Factor& factor, factor_form form, bool transposed, supernode_range of,
                     vectors<T> x, T* scratch, const spill_target<T>& spill = {}) {
  std::int64_t status = 0;
  for (std::int64_t s = of.first, next; s <= of.last; s = next) {
    next = s;
    if constexpr (requires { factor.plain_panel_of(s); }) {
      const supernode_range some{s, std::min(s + supernodes_in_cache - 1, of.last)};
      for (std::int64_t j = 0; j < x.count && factor.rows.is_scalar() && (j == 0 || next != s); ++j) {
        next = with_half(form, transposed, true, [&](auto half) {
          return forward_while_small<half()>(factor, some, x.count, x.column(j), spill.column(j));
        });
      }
    }
    if (next > s) continue;
    keep_first(status, forward_step(factor.panel(next++).read_only(), form, transposed, x, scratch, spill));
  }
  return status;
}

template <class Factor, class T>
void solve_diagonal(const Factor& factor, factor_form form, supernode_range of, vectors<T> x) {
  for (std::int64_t s = of.first; s <= of.last && form.has_diagonal_step(); ++s)
    diagonal_step(factor.panel(s), form, x);
}

template <class Factor, class T>
std::int64_t backward(const Factor& factor, factor_form form, bool transposed, supernode_range of,
                      vectors<T> x, T* scratch) {
  std::int64_t status = 0;
  for (std::int64_t s = of.last, next; s >= of.first; s = next) {
    next = s;
    if constexpr (requires { factor.plain_panel_of(s); }) {
      const supernode_range some{std::max(s - supernodes_in_cache + 1, of.first), s};
      for (std::int64_t j = 0; j < x.count && factor.rows.is_scalar() && (j == 0 || next != s); ++j) {
        next = with_half(form, transposed, false, [&](auto half) {
          return backward_while_small<half()>(factor, form, some, x.count, x.column(j));
        });
      }
    }
    if (next < s) continue;
    keep_first(status, backward_step(factor.panel(next--).read_only(), form, transposed, x, scratch));
  }
  return status;
}

// The seam between two stages of a factor with a D. Inside a call the rows of each supernode stand as its
// pivots put them, between calls they don't: so the interchanges are undone when only the stage before the
// seam runs in this call, and applied when only the stage after it does.
template <class T, class Int>
void convert(const factor_shape<Int>& shape, const Int* pivots, factor_form form, bool before_runs,
             bool after_runs, supernode_range of, vectors<T> x) {
  if (!form.has_diagonal_step() || before_runs == after_runs) return;
  for (std::int64_t s = of.first; s <= of.last; ++s) {
    const range own = shape.rows_of({s, s});
    interchange(pivots + own.begin, own.size(), form.kind == factor_kind::diagonal_pivots, before_runs,
                x.from_row(own.begin));
  }
}

// Which steps a call runs; stages outside the four run none.
struct solve_steps {
  bool forward, diagonal, backward;
};
constexpr solve_steps steps_of(std::int64_t which) {
  const bool whole = which == stage::whole;
  return {whole || which == stage::forward, whole || which == stage::diagonal,
          whole || which == stage::backward};
}

}  // namespace ozr::tembrix
