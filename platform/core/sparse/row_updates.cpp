// Solves and sweeps row by row, for matrices that an analysis has prepared.
#include "platform/core/sparse/kernels.h"

namespace ozr_core {
namespace {

using namespace ozr::sparse;

// rest - sum of the row's entries times x. The neighbour of the diagonal comes last: its x is the last one to
// be ready.
template <class T, class I>
T subtract_lower(const triangle_rows<T, I>& rows, int64_t row, const T* x, T rest) {
  for (int64_t p = rows.begin(row), end = rows.end(row); p < end; ++p)
    rest -= rows.values[p] * x[rows.column(p)];
  return rest;
}
template <class T, class I>
T subtract_upper(const triangle_rows<T, I>& rows, int64_t row, const T* x, T rest) {
  for (int64_t p = rows.end(row), begin = rows.begin(row); p-- > begin;)
    rest -= rows.values[p] * x[rows.column(p)];
  return rest;
}

template <class T, class I>
void update(const row_update<T, I>& job, int64_t begin, int64_t end) {
  const row_update<T, I> u = job;
  const auto divided = [&](int64_t row, T rest) { return u.inverse ? rest * u.inverse[row] : rest; };
  switch (u.rule) {
    case row_rule::solve_lower:
      for (int64_t row = begin; row < end; ++row)
        u.out[row] = divided(row, subtract_lower(u.lower, row, u.out, u.alpha * u.in[row]));
      break;
    case row_rule::solve_upper:
      for (int64_t row = end; row-- > begin;)
        u.out[row] = divided(row, subtract_upper(u.upper, row, u.out, u.alpha * u.in[row]));
      break;
    case row_rule::relax:
      for (int64_t row = begin; row < end; ++row) {
        // What lies above doesn't wait for the row before.
        const T above = subtract_upper(u.upper, row, u.out, T{});
        u.rest[row] = subtract_lower(u.lower, row, u.out, u.in[row]);
        u.out[row] = divided(row, u.rest[row] + above);
      }
      break;
    case row_rule::add_lower:
      for (int64_t row = begin; row < end; ++row) u.out[row] -= subtract_lower(u.lower, row, u.in, T{});
      break;
  }
}

}  // namespace
}  // namespace ozr_core

#define OZR_EXPORT_KERNELS(a...) OZR_EXPORT_KERNEL(row_update, ozr_core::update, a)
OZR_FOR_ALL_SPARSE(OZR_EXPORT_KERNELS)
