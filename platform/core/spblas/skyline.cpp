// Products and solves with skyline matrices, one column after the other.
#include <algorithm>
#include <utility>

#include "platform/core/sparse/kernels.h"
#include "platform/core/spblas/solve.h"

namespace ozr_core::spblas {
namespace {

using ozr::sparse::skyline;
using ozr::sparse::skyline_product;
using ozr::sparse::skyline_solve;

// Rows of the lower triangle. Of a matrix with fewer columns than rows the last ones reach beyond it.
template <class T, class I>
struct skyline_rows {
  static constexpr bool hot = false;
  static constexpr int64_t base = 0;

  skyline<T, I> a;

  template <class Visit>
  void for_each(int64_t i, const Visit& visit) const {
    const int64_t end = a.start[i + 1] - a.start[0];
    const int64_t past_diagonal = i + 1;  // where the row ends
    for (int64_t p = a.start[i] - a.start[0]; p < end; ++p) {
      const int64_t j = past_diagonal - (end - p);
      if (j >= 0 && j < a.columns) visit(j, a.values[p]);
    }
  }
};

// The arrays of an upper triangle are those of its transpose, a lower one.
template <class T, class I>
skyline_rows<T, I> lower_rows(skyline<T, I> a, interpretation& how) {
  if (!how.lower) {
    how = on_transpose(how);
    std::swap(a.rows, a.columns);
  }
  return {a};
}

// Adds alpha op(A) in to out. A row of the triangle is a run of neighbouring columns.
template <class T, class I>
void multiply_vector(const skyline<T, I>& a, const request& ask, T alpha, const T* in, T* out) {
  const value_signs<T> signs(ask);
  for (int64_t i = 0; i < a.rows; ++i) {
    const int64_t row = a.start[i] - a.start[0], end = a.start[i + 1] - a.start[0];
    const int64_t shift = i + 1 - end;  // from a position to its column
    const range counted = ask.columns_of(i);
    const range own{std::max({row, -shift, counted.begin - shift}),
                    std::min(a.columns, std::min(counted.end, i + 1)) - shift};
    if (ask.unit && i < a.columns) out[i] += ozr::times(alpha, in[i]);
    if (!ask.transposed) {
      T sum{};
      for (int64_t p = own.begin; p < own.end; ++p) sum += ozr::times(signs.own(a.values[p]), in[p + shift]);
      out[i] += ozr::times(alpha, sum);
    }
    const auto scatter = [&](int64_t last, const spblas::signs<T>& sign) {
      const T factor = ozr::times(alpha, in[i]);
      for (int64_t p = own.begin; p < last; ++p) out[p + shift] += ozr::times(sign(a.values[p]), factor);
    };
    if (ask.transposed) scatter(own.end, signs.own);
    if (ask.mirrored && i < a.columns) scatter(std::min(own.end, i - shift), signs.mirrored);
  }
}

template <class T, class I>
void run(const skyline_product<T, I>& p, int64_t begin, int64_t end) {
  interpretation how = p.how;
  const skyline<T, I> a = lower_rows(p.a, how).a;
  const request ask = request_of(how, false);
  for (int64_t j = begin; j < end; ++j)
    multiply_vector(a, ask, factor_for(how, p.alpha), p.in + j * p.ld_in, p.out + j * p.ld_out);
}

template <class T, class I>
void run(const skyline_solve<T, I>& s, int64_t begin, int64_t end) {
  interpretation how = s.how;
  const skyline_rows<T, I> matrix = lower_rows(s.a, how);
  for (int64_t j = begin; j < end; ++j)
    solve_vector(triangular_system{request_of(how, false), matrix, s.a.rows, s.y + j * s.ld_y, 1});
}

}  // namespace
}  // namespace ozr_core::spblas

#define OZR_EXPORT_KERNELS(a...)                               \
  OZR_EXPORT_KERNEL(skyline_product, ozr_core::spblas::run, a) \
  OZR_EXPORT_KERNEL(skyline_solve, ozr_core::spblas::run, a)
OZR_FOR_ALL_SPARSE(OZR_EXPORT_KERNELS)
