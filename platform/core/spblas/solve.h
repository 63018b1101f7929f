// Triangular and diagonal solves in place, x := inv(op(T)) x, with T held by rows as in product.h.
//
// A plain solve subtracts the solved rows from the next one and divides that. A transposed one divides a row
// and subtracts it from all that depend on it. A zero on the diagonal isn't told apart: it gives infinities.
#pragma once

#include "platform/core/spblas/product.h"

namespace ozr_core::spblas {

template <class Matrix, class T>
struct triangular_system {
  request ask;
  Matrix matrix;
  int64_t order;
  T* x;
  int64_t ld;
};

template <bool ByRows, int N, class Matrix, class T>
void solve_strip(const triangular_system<Matrix, T>& s, int64_t column) {
  using strip = spblas::strip<T, N, ByRows>;
  const int64_t row_step = ByRows ? s.ld : 1, column_step = ByRows ? 1 : s.ld;
  T* x = s.x + column * column_step;
  const value_signs<T> signs(s.ask);
  const bool forward = s.ask.lower != s.ask.transposed;

  for (int64_t step = 0; step < s.order; ++step) {
    const int64_t i = forward ? step : s.order - 1 - step;
    const range counted = s.ask.columns_of(i);
    T diagonal = s.ask.unit ? T(1) : T(0);
    strip_sum<T, strip> known;
    s.matrix.for_each(i, [&](int64_t j, T value) {
      j -= s.matrix.base;
      if (j < counted.begin || j >= counted.end) return;
      if (j == i)
        diagonal += signs.own(value);
      else if (!s.ask.transposed)
        known.add(signs.own(value), strip::load(x + j * row_step, column_step));
    });
    strip solved = strip::load(x + i * row_step, column_step);
    solved.add(-1, known.total());
    if (!s.ask.unit) solved.divide(diagonal);
    solved.store(x + i * row_step, column_step);

    if (!s.ask.transposed) continue;
    const addend<T, strip> subtracted(solved);
    s.matrix.for_each(i, [&](int64_t j, T value) {
      j -= s.matrix.base;
      if (j < counted.begin || j >= counted.end || j == i) return;
      strip updated = strip::load(x + j * row_step, column_step);
      subtracted.add_to(updated, -signs.own(value));
      updated.store(x + j * row_step, column_step);
    });
  }
}

template <class Matrix, class T>
void solve_by_columns(const triangular_system<Matrix, T>& s, range columns) {
  for_each_strip<most_together<T, false>>(columns,
                                          [&]<int N>(int64_t column) { solve_strip<false, N>(s, column); });
}
template <class Matrix, class T>
void solve(const triangular_system<Matrix, T>& s, range columns) {
  if (!s.ask.by_rows) return solve_by_columns(s, columns);
  for_each_strip<most_together<T, true>>(columns,
                                         [&]<int N>(int64_t column) { solve_strip<true, N>(s, column); });
}
template <class Matrix, class T>
void solve_vector(const triangular_system<Matrix, T>& s) {
  solve_strip<false, 1>(s, 0);
}

}  // namespace ozr_core::spblas
