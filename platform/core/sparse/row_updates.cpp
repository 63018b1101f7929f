// Solves and sweeps row by row, for matrices that an analysis has prepared.
//
// In most matrices a row needs its neighbour, and nothing can be done at the same time as that. So what the
// neighbour doesn't matter for comes first, and its result stays in a register: it costs one multiplication.
#include "platform/core/sparse/kernels.h"

namespace ozr_core {
namespace {

using namespace ozr::sparse;

template <class T, class I>
T add_up(const triangle_rows<T, I>& rows, int64_t begin, int64_t end, const T* x) {
  T sum{};
  for (int64_t p = begin; p < end; ++p) sum += rows.values[p] * x[rows.column(p)];
  return sum;
}
template <class T, class I>
T add_up(const triangle_rows<T, I>& rows, int64_t row, const T* x) {
  return add_up(rows, rows.begin(row), rows.end(row), x);
}

template <bool Down, bool Relaxes, class T, class I>
void substitute(const row_update<T, I>& u, int64_t begin, int64_t end) {
  const triangle_rows<T, I> rows = Down ? u.lower : u.upper;
  T neighbour{};
  for (int64_t step = 0; step < end - begin; ++step) {
    const int64_t row = Down ? begin + step : end - 1 - step;
    int64_t first = rows.begin(row), last = rows.end(row);
    const int64_t nearest = Down ? last - 1 : first;
    const int64_t before = Down ? row - 1 : row + 1;
    const bool is_chained = first < last && rows.column(nearest) == before;
    if (is_chained) {
      Down ? --last : ++first;
      // Results are the same wherever the range begins.
      if (step == 0) neighbour = u.out[before];
    }
    const T scale = u.inverse ? u.inverse[row] : T(1);
    const T rest = u.alpha * u.in[row] - add_up(rows, first, last, u.out);
    T result = (Relaxes ? rest - add_up(u.upper, row, u.out) : rest) * scale;
    if (is_chained) result -= rows.values[nearest] * scale * neighbour;
    if (Relaxes) u.rest[row] = is_chained ? rest - rows.values[nearest] * neighbour : rest;
    u.out[row] = neighbour = result;
  }
}

template <class T, class I>
void update(const row_update<T, I>& u, int64_t begin, int64_t end) {
  switch (u.rule) {
    case row_rule::solve_lower:
      return substitute<true, false>(u, begin, end);
    case row_rule::solve_upper:
      return substitute<false, false>(u, begin, end);
    case row_rule::relax:
      return substitute<true, true>(u, begin, end);
    case row_rule::add_lower:
      for (int64_t row = begin; row < end; ++row) u.out[row] += add_up(u.lower, row, u.in);
  }
}

}  // namespace
}  // namespace ozr_core

#define OZR_EXPORT_KERNELS(a...) OZR_EXPORT_KERNEL(row_update, ozr_core::update, a)
OZR_FOR_ALL_SPARSE(OZR_EXPORT_KERNELS)
