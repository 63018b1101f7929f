// The kinds of factor, and what their pivots do to the columns that are solved with them.
#pragma once

#include <cstdint>
#include <utility>

#include "common/operation.h"
#include "common/tembrix/factor_view.h"
#include "common/tembrix/scalars.h"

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

// Which steps a call runs; stages outside the four run none.
struct solve_steps {
  bool forward, diagonal, backward;
};
constexpr solve_steps steps_of(std::int64_t which) {
  const bool whole = which == stage::whole;
  return {whole || which == stage::forward, whole || which == stage::diagonal,
          whole || which == stage::backward};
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

}  // namespace ozr::tembrix
