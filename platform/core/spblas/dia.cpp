// Products and solves with lists of diagonals.
#include "platform/core/sparse/kernels.h"
#include "platform/core/spblas/solve.h"

namespace ozr_core::spblas {
namespace {

using ozr::sparse::diagonal_list;
using ozr::sparse::diagonal_product;
using ozr::sparse::diagonal_solve;

// The rows of A, or of its transpose: diagonals serve both alike.
template <class T, class I>
struct diagonal_rows {
  static constexpr bool hot = false;
  static constexpr int64_t base = 0;

  diagonal_list<T, I> a;
  bool transposed;
  int64_t columns;
  range diagonals;

  template <class Visit>
  void for_each(int64_t i, const Visit& visit) const {
    for (int64_t d = diagonals.begin; d < diagonals.end; ++d) {
      const int64_t j = transposed ? i - a.distances[d] : i + a.distances[d];
      if (j >= 0 && j < columns) visit(j, a.values[(transposed ? j : i) + d * a.ld]);
    }
  }
};

template <class T, class I>
void run(const diagonal_product<T, I>& p, int64_t begin, int64_t end) {
  const request ask = request_of(p.how, p.by_rows);
  const bool transposed = transposes(p.how.op);
  const int64_t rows = transposed ? p.a.columns : p.a.rows, columns = transposed ? p.a.rows : p.a.columns;
  const diagonal_rows<T, I> matrix{p.a, ask.transposed, columns, {0, p.a.count}};
  multiply_by_columns(product{without_transposition(ask), matrix, rows, columns, factor_for(p.how, p.alpha),
                              p.in, p.ld_in, p.beta, p.out, p.ld_out},
                      {0, rows}, {begin, end});
}

// From the first to the last diagonal that counts.
template <class T, class I>
range needed_diagonals(const diagonal_list<T, I>& a, const request& ask) {
  range needed{0, 0};
  for (int64_t d = 0; d < a.count; ++d) {
    const I distance = a.distances[d];
    const bool counts =
        distance == 0 ? ask.on_diagonal : ask.off_diagonal && (distance < 0 ? ask.lower : ask.upper);
    if (!counts) continue;
    if (needed.end == 0) needed.begin = d;
    needed.end = d + 1;
  }
  return needed;
}

template <class T, class I>
void run(const diagonal_solve<T, I>& s, int64_t begin, int64_t end) {
  const request ask = request_of(s.how, s.by_rows);
  const diagonal_rows<T, I> matrix{s.a, ask.transposed, s.a.columns, needed_diagonals(s.a, ask)};
  solve_by_columns(triangular_system{without_transposition(ask), matrix, s.a.rows, s.y, s.ld_y},
                   {begin, end});
}

}  // namespace
}  // namespace ozr_core::spblas

#define OZR_EXPORT_KERNELS(a...)                                \
  OZR_EXPORT_KERNEL(diagonal_product, ozr_core::spblas::run, a) \
  OZR_EXPORT_KERNEL(diagonal_solve, ozr_core::spblas::run, a)
OZR_FOR_ALL_SPARSE(OZR_EXPORT_KERNELS)
