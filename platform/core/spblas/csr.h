// Products and solves with CSR matrices, a source for each element type.
#pragma once

#include "platform/core/sparse/kernels.h"
#include "platform/core/spblas/solve.h"

namespace ozr_core::spblas {

using ozr::sparse::csr_product;
using ozr::sparse::csr_rows;
using ozr::sparse::csr_solve;

template <class T, class I>
struct csr_matrix {
  static constexpr bool hot = true;

  // Columns reach visit with this still in them, unlike those of bsr_matrix.
  int64_t base;
  const T* values;
  const I* column_index;
  const I* row_start;
  const I* row_end;

  explicit csr_matrix(const csr_rows<T, I>& a)
      : base(a.base),
        values(a.values),
        column_index(a.col_index),
        row_start(a.row_start),
        row_end(a.row_end) {}

  template <class Visit>
  void for_each(int64_t i, const Visit& visit) const {
    // Positions count from the first row's start, whatever the base: with starts 1, 3 and ends 3,
    // 6, row 1 visits entries 2 to 4. Separate ends allow gaps between rows.
    const int64_t first = row_start[0], end = row_end[i] - first;
    for (int64_t p = row_start[i] - first; p < end; ++p) visit(column_index[p], values[p]);
  }
};

template <class T, class I>
void run(const csr_product<T, I>& p, int64_t begin, int64_t end) {
  const product whole{request_of(p.how, p.by_rows),
                      csr_matrix<T, I>(p.a),
                      p.a.rows,
                      p.a.columns,
                      factor_for(p.how, p.alpha),
                      p.in,
                      p.ld_in,
                      p.beta,
                      p.out,
                      p.ld_out};
  // begin and end divide the dense columns, not the rows. A lone vector ignores both and goes
  // through all rows; stored by rows, its elements lie ld_in and ld_out apart, so it takes the
  // general way.
  if (p.columns == 1 && !p.by_rows)
    multiply_vector(whole, {0, p.a.rows});
  else
    multiply_matrix(whole, {0, p.a.rows}, {begin, end});
}

template <class T, class I>
void run(const csr_solve<T, I>& s, int64_t begin, int64_t end) {
  solve(triangular_system{request_of(s.how, s.by_rows), csr_matrix<T, I>(s.a), s.a.rows, s.y, s.ld_y},
        {begin, end});
}

}  // namespace ozr_core::spblas

// run is overloaded: the record type picks the product or the solve.
#define OZR_CSR(a...)                                      \
  OZR_EXPORT_KERNEL(csr_product, ozr_core::spblas::run, a) \
  OZR_EXPORT_KERNEL(csr_solve, ozr_core::spblas::run, a)
