// Products of sparse matrices, held by rows, with dense ones: output := alpha op(M) input + beta output.
//
// A plain product gathers: each row of M gives one row of the output. A transposed one scatters each row of
// the input into the output. Where one triangle gives M, every entry does both.
#pragma once

#include "common/times.h"
#include "platform/core/spblas/request.h"
#include "platform/core/spblas/strip.h"

namespace ozr_core::spblas {

// A matrix tells the entries of a row: matrix.for_each(i, visit) calls visit(j, value) in any order. Rows
// count from 0, columns from matrix.base.
template <class Matrix, class T>
struct product {
  request ask;
  Matrix matrix;
  int64_t rows, columns;  // of M
  T alpha;
  const T* in;
  int64_t ld_in;
  T beta;
  T* out;
  int64_t ld_out;
};

// Hot kernels know how their entries flow when they are compiled; `any` finds out as it goes.
enum class flow { gather, gather_some, scatter, scatter_some, both, any };

// Changes the signs of real and imaginary part.
template <class T>
struct signs {
  real_of<T> re, im;
  T operator()(T value) const {
    if constexpr (is_complex<T>) {
      return {re * value.real(), im * value.imag()};
    } else {
      return re * value;
    }
  }
};

// What becomes of a stored value in its own place in op(M), and in the mirrored one.
template <class T>
struct value_signs {
  explicit value_signs(const request& ask)
      : own{1, real_of<T>(ask.conjugated ? -1 : 1)},
        mirrored{real_of<T>(ask.mirror_negated ? -1 : 1),
                 own.im * real_of<T>(ask.mirror_negated != ask.mirror_conjugated ? -1 : 1)} {}
  signs<T> own, mirrored;
};

// One strip of the output, from some rows of M.
template <flow Flow, bool ByRows, int N, class Matrix, class T>
void multiply_strip(const product<Matrix, T>& p, range rows, int64_t column) {
  const bool transposed =
      Flow == flow::any ? p.ask.transposed : Flow == flow::scatter || Flow == flow::scatter_some;
  const bool mirrored = Flow == flow::any ? p.ask.mirrored : Flow == flow::both;
  const bool all = Flow == flow::gather || Flow == flow::scatter;
  const bool scatters = transposed || mirrored;
  const value_signs<T> signs(p.ask);

  // Rows of the dense matrices count from the matrix's base here, as its columns do.
  const int64_t base = p.matrix.base;
  const int64_t in_row = ByRows ? p.ld_in : 1, in_column = ByRows ? 1 : p.ld_in;
  const int64_t out_row = ByRows ? p.ld_out : 1, out_column = ByRows ? 1 : p.ld_out;
  const T* in = p.in + column * in_column - base * in_row;
  T* out = p.out + column * out_column - base * out_row;
  using strip = spblas::strip<T, N, ByRows>;
  const auto input = [&](int64_t row) { return strip::load(in + row * in_row, in_column); };
  const auto output = [&](int64_t row) { return strip::load(out + row * out_row, out_column); };

  // What counts moves on evenly from row to row. To ask for it in each row would slow down short ones.
  const range first = p.ask.columns_of(rows.begin), next = p.ask.columns_of(rows.begin + 1);
  const uint64_t step = next.begin - first.begin, growth = next.end - first.end - step;
  uint64_t skipped = first.begin + base, count = first.end - first.begin;
  for (int64_t i = rows.begin; i < rows.end; ++i, skipped += step, count += growth) {
    strip_sum<T, strip> sum, scaled;
    if (scatters) scaled.add(p.alpha, input(i + base));
    const addend<T, strip> scattered(scaled.total());

    p.matrix.for_each(i, [&](int64_t j, T value) {
      if (!all && j - skipped >= count) return;
      if (!transposed) sum.add(signs.own(value), input(j));
      if (transposed || (mirrored && j != i + base)) {
        strip updated = output(j);
        scattered.add_to(updated, mirrored ? signs.mirrored(value) : signs.own(value));
        updated.store(out + j * out_row, out_column);
      }
    });

    if (transposed) continue;
    const T kept = scatters ? T(1) : p.beta;
    strip_sum<T, strip> result;
    result.add_scaled(p.alpha, sum.total());
    if (kept != T(0)) result.add_scaled(kept, output(i + base));
    result.total().store(out + (i + base) * out_row, out_column);
  }
}

// Adds alpha op(M) input to dense matrices that are stored by rows, entry by entry. Where rows are long,
// strips only pay when every entry counts and goes to one row.
template <class Matrix, class T>
void multiply_long_rows(const product<Matrix, T>& p, range rows, range columns) {
  const value_signs<T> signs(p.ask);
  const auto add = [&](int64_t to, T factor, int64_t from) {
    const T* in = p.in + from * p.ld_in;
    T* out = p.out + to * p.ld_out;
#pragma GCC ivdep  // the two never overlap
    for (int64_t c = columns.begin; c < columns.end; ++c) out[c] += factor * in[c];
  };
  for (int64_t i = rows.begin; i < rows.end; ++i) {
    const range counted = p.ask.columns_of(i);
    p.matrix.for_each(i, [&](int64_t j, T value) {
      j -= p.matrix.base;
      if (j < counted.begin || j >= counted.end) return;
      if (!p.ask.transposed) add(i, p.alpha * signs.own(value), j);
      if (p.ask.transposed) add(j, p.alpha * signs.own(value), i);
      if (p.ask.mirrored && i != j) add(j, p.alpha * signs.mirrored(value), i);
    });
  }
}

template <class Matrix, class T>
void add_unit_diagonal(const product<Matrix, T>& p, range rows, range columns) {
  if (!p.ask.unit || p.alpha == T(0)) return;
  rows.end = std::min(rows.end, p.columns);
  for_each_element(p.ask.by_rows, rows, columns, [&](int64_t line, int64_t k) {
    p.out[line * p.ld_out + k] += ozr::times(p.alpha, p.in[line * p.ld_in + k]);
  });
}

template <flow Flow, bool ByRows, int Widest, class Matrix, class T>
void multiply_strips(const product<Matrix, T>& p, range rows, range columns) {
  if constexpr (ByRows) {
    // All strips of one row or, where they share cache lines, of a few, then the next: M is fetched once.
    const int64_t few = columns.end - columns.begin > Widest ? 1 : 8;
    for (int64_t i = rows.begin; i < rows.end; i += few)
      for_each_strip<Widest, most_together<T, ByRows>>(columns, [&]<int N>(int64_t column) {
        multiply_strip<Flow, true, N>(p, {i, std::min(i + few, rows.end)}, column);
      });
  } else {
    for_each_strip<Widest, most_together<T, ByRows>>(
        columns, [&]<int N>(int64_t column) { multiply_strip<Flow, false, N>(p, rows, column); });
  }
}

template <bool ByRows, int Widest, class Matrix, class T>
void multiply(const product<Matrix, T>& p, range rows, range columns) {
  const bool scatters = p.ask.transposed || p.ask.mirrored, all = p.ask.all_count();
  const bool has_long_rows = ByRows && columns.end - columns.begin > Widest && (scatters || !all);
  if (p.beta != T(1) && (scatters || has_long_rows)) {
    // Who scatters applies beta to everything with its first row: ranges in ascending order add up.
    range begun = rows;
    if (scatters) begun = {0, rows.begin > 0 ? 0 : p.ask.transposed ? p.columns : p.rows};
    for_each_element(ByRows, begun, columns, [&](int64_t line, int64_t k) {
      T& out = p.out[line * p.ld_out + k];
      out = p.beta == T(0) ? T(0) : p.beta * out;
    });
  }
  if (has_long_rows)
    multiply_long_rows(p, rows, columns);
  else if constexpr (!Matrix::hot)
    multiply_strips<flow::any, ByRows, Widest>(p, rows, columns);
  else if (p.ask.mirrored)
    multiply_strips<flow::both, ByRows, Widest>(p, rows, columns);
  else if (p.ask.transposed && all)
    multiply_strips<flow::scatter, ByRows, Widest>(p, rows, columns);
  else if (p.ask.transposed)
    multiply_strips<flow::scatter_some, ByRows, Widest>(p, rows, columns);
  else if (all)
    multiply_strips<flow::gather, ByRows, Widest>(p, rows, columns);
  else
    multiply_strips<flow::gather_some, ByRows, Widest>(p, rows, columns);
  add_unit_diagonal(p, rows, columns);
}

// Work on some rows of M and some columns of the dense matrices.
template <class Matrix, class T>
void multiply_by_columns(const product<Matrix, T>& p, range rows, range columns) {
  // The sums of eight complex columns fill more registers than there are.
  multiply<false, Matrix::hot && !is_complex<T> ? 8 : 4>(p, rows, columns);
}
template <class Matrix, class T>
void multiply_matrix(const product<Matrix, T>& p, range rows, range columns) {
  if (!p.ask.by_rows) return multiply_by_columns(p, rows, columns);
  multiply<true, (Matrix::hot ? 128 : 32) / sizeof(T)>(p, rows, columns);
}
template <class Matrix, class T>
void multiply_vector(const product<Matrix, T>& p, range rows) {
  multiply<false, 1>(p, rows, {0, 1});
}

}  // namespace ozr_core::spblas
