// Solves with block rows (BSR). Triangles and diagonals are those of elements.
#include "platform/core/sparse/kernels.h"
#include "platform/core/spblas/solve.h"

namespace ozr_core::spblas {
namespace {

using ozr::sparse::bsr_rows;
using ozr::sparse::bsr_solve;

template <class T, class I>
struct bsr_matrix {
  static constexpr bool hot = false;
  // for_each has already taken a.base off the columns it hands out.
  static constexpr int64_t base = 0;

  bsr_rows<T, I> a;

  template <class Visit>
  void for_each(int64_t i, const Visit& visit) const {
    const int64_t block = a.block_size, block_row = i / block, in_block = i % block;
    // Matrices that count from 0 hold their blocks by rows, all others by columns.
    const bool by_rows = a.base == 0;
    // In 2 by 2 blocks, row 1 takes values 2 and 3 by rows, or 1 and 3 by columns.
    const T* row = a.values + (by_rows ? in_block * block : in_block);
    const int64_t first = a.row_start[0], step = by_rows ? 1 : block;
    for (int64_t p = a.row_start[block_row] - first; p < a.row_end[block_row] - first; ++p) {
      // With blocks of 3 and base 1, block column 2 starts at element column 3.
      const int64_t column = (a.col_index[p] - a.base) * block;
      for (int64_t j = 0; j < block; ++j) visit(column + j, row[p * block * block + j * step]);
    }
  }
};

template <class T, class I>
void run(const bsr_solve<T, I>& s, int64_t begin, int64_t end) {
  // a.rows counts block rows, but the solve wants rows of elements.
  solve(triangular_system{request_of(s.how, s.by_rows), bsr_matrix<T, I>{s.a}, s.a.rows * s.a.block_size, s.y,
                          s.ld_y},
        {begin, end});
}

}  // namespace
}  // namespace ozr_core::spblas

#define OZR_EXPORT_KERNELS(a...) OZR_EXPORT_KERNEL(bsr_solve, ozr_core::spblas::run, a)
OZR_FOR_ALL_SPARSE(OZR_EXPORT_KERNELS)
