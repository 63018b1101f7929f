// Steps of symmetric Gauss-Seidel and of the LU smoother, for matrices that no analysis has prepared.
#include <algorithm>

#include "common/element.h"
#include "common/times.h"
#include "platform/core/sparse/kernels.h"

namespace ozr_core {
namespace {

using namespace ozr::sparse;

// The entries that count.
template <class T, class I>
struct sweep_rows {
  const symmetric_sweep<T, I>& s;
  bool mirrored = is_symmetric(s.how.type);
  bool unit = s.how.type != matrix_type::general && s.how.unit;
  bool lower = s.how.type == matrix_type::general || (has_triangle(s.how.type) && s.how.lower);
  bool upper = s.how.type == matrix_type::general || (has_triangle(s.how.type) && !s.how.lower);

  // Calls visit(column, value) for what counts beside the diagonal, and returns the diagonal element.
  template <class Visit>
  T for_each(int64_t row, const Visit& visit) const {
    T diagonal = unit ? T(1) : T(0);
    for (int64_t p = s.a.begin(row), end = s.a.end(row); p < end; ++p) {
      const int64_t column = s.a.column(p);
      if (column == row) {
        if (!unit) diagonal += s.a.values[p];
      } else if (column < row ? lower : upper) {
        visit(column, s.a.values[p]);
      }
    }
    return diagonal;
  }
  T mirror(T value) const { return s.how.type == matrix_type::hermitian ? ozr::conjugate(value) : value; }
};

// One pass over all rows. Mirrored entries act when the x of their own row is what the other row has to see:
// before the pass where that one comes first, else as soon as their row is done.
template <bool Down, class T, class I>
void sweep_once(const sweep_rows<T, I>& rows) {
  const symmetric_sweep<T, I>& s = rows.s;
  const int64_t n = s.a.lines;
  if (rows.mirrored) {
    std::copy_n(s.b, n, s.rest);
    if (rows.lower == Down) {
      for (int64_t row = 0; row < n; ++row) {
        rows.for_each(row, [&](int64_t column, T value) { s.rest[column] -= rows.mirror(value) * s.x[row]; });
      }
    }
  }
  const T* const b = rows.mirrored ? s.rest : s.b;
  for (int64_t step = 0; step < n; ++step) {
    const int64_t row = Down ? step : n - 1 - step;
    T sum{};
    const T diagonal = rows.for_each(row, [&](int64_t column, T value) { sum += value * s.x[column]; });
    s.x[row] = (b[row] - sum) / diagonal;
    if (rows.mirrored && rows.lower != Down) {
      rows.for_each(row, [&](int64_t column, T value) { s.rest[column] -= rows.mirror(value) * s.x[row]; });
    }
  }
}

// One pass over rows with a known diagonal. All that the row before doesn't matter for comes first, and its result stays
// in a register.
template <bool Down, class T, class I>
void sweep_sorted(const symmetric_sweep<T, I> s) {
  // The last row may have a neighbour among the columns without a row.
  T neighbour = !Down && s.a.lines < s.a.width ? s.x[s.a.lines] : T{};
  for (int64_t step = 0; step < s.a.lines; ++step) {
    const int64_t row = Down ? step : s.a.lines - 1 - step, diagonal = s.diagonal[row];
    const int64_t begin = s.a.begin(row), end = s.a.end(row), nearest = Down ? diagonal - 1 : diagonal + 1;
    const T scale = T(1) / s.a.values[diagonal];
    const bool is_next =
        nearest >= begin && nearest < end && s.a.column(nearest) == (Down ? row - 1 : row + 1);
    T rest = s.b[row];
    const auto subtract = [&](int64_t first, int64_t last) {
      for (int64_t p = first; p < last; ++p) rest -= s.a.values[p] * s.x[s.a.column(p)];
    };
    subtract(begin, diagonal - (Down && is_next));
    subtract(diagonal + 1 + (!Down && is_next), end);
    const T before = is_next ? s.a.values[nearest] * scale * neighbour : T{};
    s.x[row] = neighbour = ozr::times(scale, rest) - before;
  }
}

template <class T, class I>
void sweep(const symmetric_sweep<T, I>& s, int64_t, int64_t) {
  if (s.diagonal) return sweep_sorted<true>(s), sweep_sorted<false>(s);
  const sweep_rows<T, I> rows{s};
  sweep_once<true>(rows);
  sweep_once<false>(rows);
}

// Blocks of 4 are common enough to have code of their own; N is 0 for all others.
template <int N, class T, class I>
void smooth(const smoother_solve<T, I>& s) {
  const int64_t n = N ? N : s.lower.block_size, rows = s.lower.lines;
  const block_steps steps(n, s.lower.blocks_by_columns);
  T* const sum = s.r + rows * n;
  const auto add_products = [&](const operand<T, I>& a, int64_t row, int64_t first, int64_t last) {
    std::fill_n(sum, n, T{});
    for (int64_t p = a.begin(row), end = a.end(row); p < end; ++p) {
      const int64_t column = a.column(p);
      if (column < first || column >= last) continue;
      const T* const block = a.values + p * n * n;
      const T* const r = s.r + column * n;
      for (int64_t i = 0; i < n; ++i) {
        T product{};
        for (int64_t j = 0; j < n; ++j) product += block[steps.at(i, j)] * r[j];
        sum[i] += product;
      }
    }
  };
  const auto divided = [&](int64_t row, int64_t i) {
    if (n == 1) return sum[0] / s.diagonal[row];
    const T* const inverse = s.inverse_blocks + (row * n + i) * n;
    T result{};
    for (int64_t j = 0; j < n; ++j) result += inverse[j] * sum[j];
    return result;
  };
  for (int64_t row = 0; row < rows; ++row) {
    T* const r = s.r + row * n;
    add_products(s.lower, row, 0, row);
    for (int64_t i = 0; i < n; ++i) sum[i] = r[i] - sum[i];
    for (int64_t i = 0; i < n; ++i) r[i] = divided(row, i);
  }
  for (int64_t row = rows; row-- > 0;) {
    T* const r = s.r + row * n;
    add_products(s.upper, row, row + 1, rows);
    for (int64_t i = 0; i < n; ++i) r[i] -= divided(row, i);
    for (int64_t i = 0; i < n; ++i) s.x[row * n + i] += r[i];
  }
}
template <class T, class I>
void smooth(const smoother_solve<T, I>& s, int64_t, int64_t) {
  s.lower.block_size == 4 ? smooth<4>(s) : smooth<0>(s);
}

}  // namespace
}  // namespace ozr_core

#define OZR_EXPORT_KERNELS(a...)                         \
  OZR_EXPORT_KERNEL(symmetric_sweep, ozr_core::sweep, a) \
  OZR_EXPORT_KERNEL(smoother_solve, ozr_core::smooth, a)
OZR_FOR_ALL_SPARSE(OZR_EXPORT_KERNELS)
