// Triangular solves row by row, for matrices with sorted rows and an analysed diagonal.
//
// In most matrices a row needs its neighbour, and nothing can be done at the same time as that. So what the
// neighbour doesn't matter for comes first, and its result stays in a register: it costs one multiplication.
#include "common/times.h"
#include "platform/core/sparse/kernels.h"

namespace ozr_core {
namespace {

using ozr::sparse::substitution;

template <class T, class I>
[[gnu::always_inline]] inline T diagonal_element(const substitution<T, I>& s, int64_t row) {
  int64_t first = s.lower ? s.triangle.end(row) : s.triangle.begin(row) - 1, last = first + 1;
  if (s.diagonal_edge) (s.lower ? last : first) = s.diagonal_edge[row];
  T element = s.triangle.values[first];
  while (++first < last) element += s.triangle.values[first];
  return element;
}

// Gets a record of its own, which the compiler keeps in registers.
template <bool Down, class T, class I>
void substitute(const substitution<T, I> s, int64_t rows) {
  const auto& triangle = s.triangle;
  T neighbour{};
  for (int64_t step = 0; step < rows; ++step) {
    const int64_t row = Down ? step : rows - 1 - step;
    const T scale = s.unit ? T(1) : T(1) / diagonal_element(s, row);
    const auto solve_with = [&](int64_t first, int64_t last) {
      T rest = ozr::times(s.alpha, s.x[row]);
      for (int64_t p = first; p < last; ++p) rest -= triangle.values[p] * s.y[triangle.column(p)];
      return ozr::times(scale, rest);
    };
    const int64_t first = triangle.begin(row), last = triangle.end(row), nearest = Down ? last - 1 : first;
    if (first < last && triangle.column(nearest) == (Down ? row - 1 : row + 1)) {
      neighbour = solve_with(first + !Down, last - Down) - triangle.values[nearest] * scale * neighbour;
    } else {
      neighbour = solve_with(first, last);
    }
    s.y[row] = neighbour;
  }
}

// The same with the transposed matrix. Each result is taken off the right-hand side of the rows that it meets; what
// remains of the next row's stays in a register.
template <bool Down, class T, class I>
void substitute_transposed(const substitution<T, I> s, int64_t rows) {
  const auto& triangle = s.triangle;
  if (s.x != s.y || s.alpha != T(1)) {
    for (int64_t row = 0; row < rows; ++row) s.y[row] = ozr::times(s.alpha, s.x[row]);
  }
  T next{};
  bool has_next = false;
  for (int64_t step = 0; step < rows; ++step) {
    const int64_t row = Down ? step : rows - 1 - step, neighbour = Down ? row + 1 : row - 1;
    const T scale = s.unit ? T(1) : T(1) / diagonal_element(s, row);
    const T solved = ozr::times(scale, has_next ? next : s.y[row]);
    s.y[row] = solved;
    const int64_t first = triangle.begin(row), last = triangle.end(row), nearest = Down ? first : last - 1;
    has_next = first < last && triangle.column(nearest) == neighbour;
    for (int64_t p = first + (Down && has_next); p < last - (!Down && has_next); ++p)
      s.y[triangle.column(p)] -= triangle.values[p] * solved;
    if (has_next) next = s.y[neighbour] - triangle.values[nearest] * solved;
  }
}

template <class T, class I>
void solve(const substitution<T, I>& s, int64_t, int64_t rows) {
  if (s.transposed)
    return s.lower ? substitute_transposed<false>(s, rows) : substitute_transposed<true>(s, rows);
  s.lower ? substitute<true>(s, rows) : substitute<false>(s, rows);
}

}  // namespace
}  // namespace ozr_core

#define OZR_EXPORT_KERNELS(a...) OZR_EXPORT_KERNEL(substitution, ozr_core::solve, a)
OZR_FOR_ALL_SPARSE(OZR_EXPORT_KERNELS)
