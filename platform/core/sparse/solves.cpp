// Triangular solves in place, with single elements or with whole blocks on the diagonal.
#include <cmath>
#include <utility>

#include "platform/core/sparse/products.h"
#include "platform/core/spblas/solve.h"

namespace ozr_core {
namespace {

using ozr::sparse::dense_solve;

// Solves with a dense block, which is used up. Gaussian elimination picks the largest pivot of a column.
// Elements of the right-hand side lie `step` apart.
template <class T>
void solve_with_block(T* block, int64_t n, T* y, int64_t step) {
  for (int64_t k = 0; k < n; ++k) {
    int64_t pivot = k;
    for (int64_t i = k + 1; i < n; ++i) {
      if (std::abs(block[i * n + k]) > std::abs(block[pivot * n + k])) pivot = i;
    }
    if (pivot != k) {
      for (int64_t j = k; j < n; ++j) std::swap(block[pivot * n + j], block[k * n + j]);
      std::swap(y[pivot * step], y[k * step]);
    }
    for (int64_t i = k + 1; i < n; ++i) {
      const T factor = block[i * n + k] / block[k * n + k];
      for (int64_t j = k + 1; j < n; ++j) block[i * n + j] -= factor * block[k * n + j];
      y[i * step] -= factor * y[k * step];
    }
  }
  for (int64_t k = n; k-- > 0;) {
    for (int64_t j = k + 1; j < n; ++j) y[k * step] -= block[k * n + j] * y[j * step];
    y[k * step] /= block[k * n + k];
  }
}

template <class T, class I>
void solve_blocks(const dense_solve<T, I>& s, int64_t column) {
  const operand<T, I>& a = s.a;
  const int64_t n = a.block_size, row_step = s.by_rows ? s.ld_y : 1;
  const ozr::sparse::block_steps steps = a.steps();
  T* const y = s.y + column * (s.by_rows ? 1 : s.ld_y);
  for (int64_t line = 0; line < a.lines; ++line) {
    const int64_t row = s.how.lower ? line : a.lines - 1 - line;
    T* const own = y + row * n * row_step;
    std::fill_n(s.block, a.entry_size, T{});
    for (int64_t p = a.begin(row), end = a.end(row); p < end; ++p) {
      const int64_t other = a.column(p);
      const T* const from = a.values + p * a.entry_size;
      if (other == row) {
        for (int64_t i = 0; i < a.entry_size; ++i) s.block[i] += from[steps.at(i / n, i % n)];
      } else if (s.how.type == matrix_type::block_triangular && s.how.lower == (other < row)) {
        for (int64_t i = 0; i < n; ++i) {
          T sum{};
          for (int64_t j = 0; j < n; ++j) sum += from[steps.at(i, j)] * y[(other * n + j) * row_step];
          own[i * row_step] -= sum;
        }
      }
    }
    if (!s.how.unit) solve_with_block(s.block, n, own, row_step);
  }
}

// Solves with a triangle of single elements and one right-hand side. Elements that count are taken in runs: a sorted row
// has one, and the processor foresees all but its end.
//
// This and the next function stand alone: inlined, complex products would be rounded in other places. They get records of
// their own, which the compiler keeps in registers.
template <bool Transposed, class T, class I>
[[gnu::noinline]] void solve_vector(const dense_solve<T, I> s, T* y) {
  const operand<T, I>& a = s.a;
  const T* const values = a.values;
  const I* const columns = a.col_index;
  const bool lower = s.how.lower, forward = lower != Transposed;
  const int64_t step = forward ? 1 : -1;
  y -= a.base;
  for (int64_t k = 0, line = forward ? 0 : a.lines - 1; k < a.lines; ++k, line += step) {
    const int64_t row = line + a.base, begin = a.begin(line), end = a.end(line);
    const uint64_t first = lower ? a.base : row + 1, count = lower ? line : a.lines - 1 - line;
    T known(0), diagonal(0);
    for (int64_t left = end - begin, p = forward ? begin : end - 1; left > 0; --left, p += step) {
      if constexpr (!Transposed) {
        for (int64_t column; left > 0 && (column = alone(columns[p])) - first < count; --left, p += step)
          known += values[p] * y[column];
        if (left == 0) break;
      }
      if (columns[p] == row) diagonal += values[p];
    }
    const T solved = s.how.unit ? y[row] - known : (y[row] - known) / diagonal;
    y[row] = solved;
    if constexpr (Transposed) {
      for (int64_t p = begin; p < end; ++p) {
        if (columns[p] - first < count) y[columns[p]] -= values[p] * solved;
      }
    }
  }
}

// What solve_vector does, for rows that can't be foreseen.
template <bool Transposed, class T, class I>
[[gnu::noinline]] void solve_unforeseen(const dense_solve<T, I> s, T* y) {
  const operand<T, I>& a = s.a;
  const bool lower = s.how.lower, forward = lower != Transposed;
  const int64_t step = forward ? 1 : -1;
  y -= a.base;
  for (int64_t k = 0, line = forward ? 0 : a.lines - 1; k < a.lines; ++k, line += step) {
    const int64_t row = line + a.base;
    const uint64_t first = lower ? a.base : row + 1, count = lower ? line : a.lines - 1 - line;
    T known(0), diagonal(0);
    const auto add = [&](int64_t column, T value) { known += value * y[column]; };
    if constexpr (!Transposed) for_each_in(a, line, first, count, step, add);
    for_each_in(a, line, row, 1, step, [&](int64_t, T value) { diagonal += value; });
    const T solved = s.how.unit ? y[row] - known : (y[row] - known) / diagonal;
    y[row] = solved;
    const auto subtract = [&](int64_t column, T value) { y[column] -= value * solved; };
    if constexpr (Transposed) for_each_in(a, line, first, count, 1, subtract);
  }
}

// The same where rows are sorted: they are read up to the diagonal, from the side where the solve begins. A transposed
// solve acts on what lies behind.
template <bool Transposed, bool Forward, class T, class I>
[[gnu::noinline]] void solve_sorted(const dense_solve<T, I> s, T* y) {
  constexpr int64_t step = Forward ? 1 : -1;
  const operand<T, I>& a = s.a;
  const T* const values = a.values;
  const I* const columns = a.col_index;
  y -= a.base;
  for (int64_t k = 0, line = Forward ? 0 : a.lines - 1; k < a.lines; ++k, line += step) {
    const int64_t row = line + a.base, begin = a.begin(line), end = a.end(line);
    const int64_t behind = Forward ? end : begin - 1;
    int64_t p = Forward ? begin : end - 1;
    T known(0), diagonal(0);
    for (; p != behind && (Forward ? columns[p] < row : columns[p] > row); p += step)
      if constexpr (!Transposed) known += values[p] * y[columns[p]];
    for (; p != behind && columns[p] == row; p += step) diagonal += values[p];
    const T solved = s.how.unit ? y[row] - known : (y[row] - known) / diagonal;
    y[row] = solved;
    if constexpr (!Transposed) continue;
    for (int64_t q = Forward ? p : begin, last = Forward ? end : p + 1; q < last; ++q)
      y[columns[q]] -= values[q] * solved;
  }
}

// Whether sorted rows hold entries of the other triangle, too, as a look at some tells.
template <class T, class I>
bool has_both_triangles(const operand<T, I>& a, bool lower) {
  const int64_t looks = std::min<int64_t>(16, a.lines);
  for (int64_t look = 0; look < looks; ++look) {
    const int64_t row = (2 * look + 1) * a.lines / (2 * looks), begin = a.begin(row), end = a.end(row);
    if (begin < end && (lower ? a.column(end - 1) > row : a.column(begin) < row)) return true;
  }
  return false;
}

template <class T, class I>
void solve_vector(const dense_solve<T, I>& s) {
  const bool transposed = transposes(s.how.op);
  if (s.a.is_sorted && transposed)
    return s.how.lower ? solve_sorted<true, false>(s, s.y) : solve_sorted<true, true>(s, s.y);
  if (s.a.is_sorted && has_both_triangles(s.a, s.how.lower))
    return s.how.lower ? solve_sorted<false, true>(s, s.y) : solve_sorted<false, false>(s, s.y);
  // Complex products would be rounded in other places.
  if constexpr (!ozr::is_complex<T>) {
    if (!is_foreseen(s.a, spblas::request_of(s.how, s.by_rows)))
      return transposed ? solve_unforeseen<true>(s, s.y) : solve_unforeseen<false>(s, s.y);
  }
  transposed ? solve_vector<true>(s, s.y) : solve_vector<false>(s, s.y);
}

// Solves with a triangle of elements in blocks, and one right-hand side. Blocks beside the diagonal count as a whole.
// ByColumns tells how the blocks of op(A) lie.
template <bool Transposed, bool ByColumns, class T, class I>
[[gnu::flatten]] void solve_by_blocks(const dense_solve<T, I> s) {
  const operand<T, I>& a = s.a;
  const int64_t n = a.block_size;
  const ozr::sparse::block_steps steps(n, ByColumns);
  const bool lower = s.how.lower, forward = lower != Transposed;
  const auto place = [=](int64_t step, int64_t count) { return forward ? step : count - 1 - step; };

  const auto subtract = [&](T* to, const auto& for_each_product) {
    add_blocks<ByColumns>(n, to, T(-1), forward, for_each_product);
  };
  for (int64_t k = 0; k < a.lines; ++k) {
    const int64_t row = place(k, a.lines);
    T* const own = s.y + row * n;
    const int64_t begin = a.begin(row), end = a.end(row);
    int64_t first_own = end, behind_own = end;  // sorted rows have one block on the diagonal
    for (int64_t p = begin; p < end; ++p) {
      if (a.column(p) != row) continue;
      first_own = std::min(first_own, p);
      behind_own = p + 1;
    }
    const auto for_each_beside = [&](const auto& visit) {
      for (int64_t p = begin; p < end; ++p) {
        const int64_t column = a.column(p);
        if (lower ? column < row : column > row) visit(a.values + p * a.entry_size, s.y + column * n);
      }
    };
    const auto for_each_own = [&](const auto& visit) {
      for (int64_t p = first_own; p < behind_own; ++p)
        if (a.column(p) == row) visit(a.values + p * a.entry_size);
    };

    if (!Transposed) subtract(own, for_each_beside);
    for (int64_t i = 0; i < n; ++i) {
      const int64_t r = place(i, n);
      T diagonal(0);
      for_each_own([&](const T* block) { diagonal += block[steps.at(r, r)]; });
      const T solved = own[r] = s.how.unit ? own[r] : own[r] / diagonal;
      for_each_own([&](const T* block) {
        for (int64_t c = forward ? r + 1 : 0, last = forward ? n : r; c < last; ++c)
          own[c] -= block[steps.at(c, r)] * solved;
      });
    }
    if (!Transposed) continue;
    for_each_beside([&](const T* block, T* y) { subtract(y, [&](const auto& add) { add(block, own); }); });
  }
}

template <class T, class I>
void solve_by_blocks(const dense_solve<T, I>& s) {
  if (transposes(s.how.op)) {
    s.a.blocks_by_columns ? solve_by_blocks<true, false>(s) : solve_by_blocks<true, true>(s);
  } else {
    s.a.blocks_by_columns ? solve_by_blocks<false, true>(s) : solve_by_blocks<false, false>(s);
  }
}

template <class T, class I>
void solve(const dense_solve<T, I>& s, int64_t begin, int64_t end) {
  if (s.block) {
    for (int64_t column = begin; column < end; ++column) solve_blocks(s, column);
    return;
  }
  // Only where there is no other column: what a column gets mustn't depend on how they are shared out.
  const bool conjugated = ozr::is_complex<T> && conjugates(s.how.op);
  if (s.how.type == matrix_type::triangular && !conjugated && !s.by_rows && end == 1)
    return s.a.block_size == 1 ? solve_vector(s) : solve_by_blocks(s);
  const spblas::request ask = spblas::request_of(s.how, s.by_rows);
  const int64_t order = s.a.lines * s.a.block_size;
  const auto run = [&](const auto& matrix) {
    spblas::solve(spblas::triangular_system{ask, matrix, order, s.y, s.ld_y}, {begin, end});
  };
  if (s.a.block_size == 1) {
    if constexpr (!ozr::is_complex<T>) {
      if (!is_foreseen(s.a, ask)) return run(listed_rows<T, I>{s.a.base, s.a, ask});
    }
    run(element_rows<T, I>{s.a.base, s.a});
  } else {
    run(block_rows<T, I>{s.a});
  }
}

}  // namespace
}  // namespace ozr_core

#define OZR_EXPORT_KERNELS(a...) OZR_EXPORT_KERNEL(dense_solve, ozr_core::solve, a)
OZR_FOR_ALL_SPARSE(OZR_EXPORT_KERNELS)
