// The substitutions with a supernodal factor: the one algorithm behind every solve. With P the rows below a
// supernode's diagonal block, V the U beside it, r their rows, and ' the transpose (for Hermitian factors the
// conjugate one):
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

#include "common/core/blas.h"
#include "common/core/bunch_kaufman.h"
#include "common/tembrix/factor_form.h"
#include "common/tembrix/factor_view.h"
#include "common/tembrix/scalars.h"
#include "src/tembrix/small_panels.h"

namespace ozr::tembrix {

template <class T>
void conjugate_rows(vectors<T> x, range rows) {
  if constexpr (is_complex<T>) {
    for (std::int64_t j = 0; j < x.count; ++j) {
      T* const column = x.column(j);
      for (std::int64_t i = rows.begin; i < rows.end; ++i) column[i] = std::conj(column[i]);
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
    solve_small_triangle(half, trans, diag, width, a + begin * (lda + 1), lda, x.values + begin);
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
  if (x.count > 1 || !p.rows.is_scalar()) {
    return core::bunch_kaufman_solve(piece, form.hermitian, p.width, x.count, p.diagonal, p.height,
                                     p.row_pivots, x.values + p.first_row, x.ld);
  }
  piece == core::bunch_kaufman_piece::forward ? forward_with_pivots(p.plain(), x.values)
                                              : backward_with_pivots(p.plain(), form.sign(), x.values);
  return 0;
}

template <class T>
constexpr transpose adjoint(factor_form form) {
  return is_complex<T> && form.hermitian ? transpose::conjugate : transpose::yes;
}

}  // namespace detail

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
    for (std::int64_t j = 0; j < x.count; ++j)
      small_forward_step(plain, form, transposed, x.column(j), spill.column(j));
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
    for (std::int64_t j = 0; j < x.count; ++j) small_backward_step(plain, form, transposed, x.column(j));
    return 0;
  }
  backward_update<Blas>(p, rows_below::all_of(p), form, transposed, x, scratch, x.from_row(p.first_row));
  return backward_block<Blas>(p, form, transposed, x);
}

// Keeps the first status that is not 0.
constexpr void keep_first(std::int64_t& status, std::int64_t next) {
  if (status == 0) status = next;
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
        next = forward_while_small(factor, form, transposed, some, x.count, x.column(j), spill.column(j));
      }
    }
    if (next > s) continue;
    keep_first(status, forward_step(factor.panel(next++).read_only(), form, transposed, x, scratch, spill));
  }
  return status;
}

template <class Factor, class T>
void solve_diagonal(const Factor& factor, factor_form form, supernode_range of, vectors<T> x) {
  if (!form.has_diagonal_step()) return;
  std::int64_t s = of.first;
  if constexpr (requires { factor.plain_panel_of(s); }) {
    for (; s <= of.last && factor.rows.is_scalar(); ++s) diagonal_step(factor.plain_panel_of(s), form, x);
  }
  for (; s <= of.last; ++s) diagonal_step(factor.panel(s), form, x);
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
        next = backward_while_small(factor, form, transposed, some, x.count, x.column(j));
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

}  // namespace ozr::tembrix
