// Products of two sparse matrices into a dense one. Each thread forms rows of its own.
#include <utility>

#include "common/core/sparse_kernels.h"
#include "src/sparse/factors.h"
#include "src/sparse/row_loop.h"

namespace ozr::sparse {
namespace {

// C := alpha A B + beta C
template <class T, class I>
status multiply(const operand<T, I>& a, const operand<T, I>& b, T alpha, T beta, T* c, dense_layout layout,
                std::int64_t ldc) {
  // With no rows in A there is no row of C to scale or write, so the call succeeds here before ldc
  // is compared with anything.
  if (a.lines <= 0) return status::success;
  const bool by_rows = layout == dense_layout::row_major;
  // The last two values are the distances, in elements, between neighbouring rows and neighbouring
  // columns of C, so one kernel serves both layouts. With ldc = 10, element (2, 3) lies at 2 * 10
  // + 3 = 23 by rows and at 2 + 3 * 10 = 32 by columns.
  const product_into_dense<T, I> product = {
      a, b, alpha, beta, c, b.width * b.block_size, by_rows ? ldc : 1, by_rows ? 1 : ldc};
  // Room is counted in elements and not in blocks: three lines of blocks of size 2 need six rows
  // of C. This has to be settled before the threads start to write.
  if (!has_room(layout, a.lines * a.block_size, product.columns, ldc)) return status::invalid;
  // Rows of C are written whole, however few entries A has.
  for_row_ranges(a.lines, lines_time<T>(0, a.lines * a.block_size * product.columns),
                 [&](std::int64_t begin, std::int64_t end) { core::run(product, begin, end); });
  return status::success;
}

// Triangular or symmetric readings and implied diagonals are turned down, since the product takes
// the entries of both matrices just as they are stored.
constexpr bool is_served(const descriptor& how) {
  return how.type == matrix_type::general && how.diagonal == diagonal_kind::stored;
}

// Checks two handles, turns them into operands and leaves the work to the overload above. The
// first check that fails decides the status, so null pointers are reported before bad codes, and
// those before combinations that aren't served.
template <class T, class I>
status multiply(operation a_op, const descriptor& a_how, handle<I>* a_matrix, operation b_op,
                const descriptor& b_how, handle<I>* b_matrix, T alpha, T beta, T* c, dense_layout layout,
                I ldc) {
  if (!c || !a_matrix || !b_matrix) return status::null_argument;
  if (!is_known(layout) || !is_known(a_op) || !is_known(b_op) || ldc < 0) return status::invalid;
  if (a_matrix->elements != code_of<T> || b_matrix->elements != code_of<T>) return status::invalid;
  // The formats must agree because the exchange for CSC below turns both operands at once; a mixed
  // pair would have only one of them right.
  if (!is_served(a_how) || !is_served(b_how) || a_matrix->format != b_matrix->format ||
      !has_lines(a_matrix->format)) {
    return status::unsupported;
  }
  operand<T, I> a, b;
  status ready = prepare(*a_matrix, a_op, a);
  // B is prepared only after A has succeeded, so the status returned is that of the first failure.
  if (ready == status::success) ready = prepare(*b_matrix, b_op, b);
  if (ready != status::success) return ready;
  if (has_odd_blocks(*a_matrix) || has_odd_blocks(*b_matrix)) return status::unsupported;
  // The columns of CSC matrices are the rows of their transposes: B' A' gives C'.
  const bool by_columns = a_matrix->format == storage_format::csc;
  if (by_columns) {
    std::swap(a, b);
    // With the same ldc, C' in one layout fills the same memory as C in the other. Element (1, 2)
    // of a column-major C lies at 1 + 2 * ldc, which is also the place of row 2, column 1 in a
    // row-major C'.
    layout = layout == dense_layout::row_major ? dense_layout::column_major : dense_layout::row_major;
  }
  // This comes after the exchange, so that these are the inner dimensions for CSC too. Both count
  // blocks, which is why the block sizes are compared as well.
  if (a.width != b.lines) return status::invalid;
  if (a.block_size != b.block_size) return status::unsupported;
  return multiply(a, b, alpha, beta, c, layout, ldc);
}

}  // namespace
}  // namespace ozr::sparse

// The entry for handles goes through all checks above. Those for plain arrays fill two operands in
// place and call the inner multiply directly. They get no inner dimension, so the width of A and
// the lines of B are set to 0; that multiply itself reads only the lines of A and the width of B.
// CSR is passed on as BSR with block size 1, where the layout flags of 0 make no difference
// because a block is a single element.
#define OZR_EXPORT(p, T, w, I)                                                                             \
  int ozr_sparse_##p##_sp2md_##w(int32_t a_op, ozr_sparse_descriptor a_how, ozr_sparse_matrix_##w* a,      \
                                 int32_t b_op, ozr_sparse_descriptor b_how, ozr_sparse_matrix_##w* b,      \
                                 T alpha, T beta, T* c, int32_t layout, I ldc) {                           \
    using namespace ozr::sparse;                                                                           \
    return static_cast<int>(multiply<T, I>(ozr::operation{a_op}, decode(a_how), a, ozr::operation{b_op},   \
                                           decode(b_how), b, alpha, beta, c, dense_layout{layout}, ldc));  \
  }                                                                                                        \
  int ozr_sparse_##p##_csr_ng_n_spmmd_##w(I m, I n, I a_base, const T* a, const I* ja, const I* ia,        \
                                          const I* ia_end, I b_base, const T* b, const I* jb, const I* ib, \
                                          const I* ib_end, T* c, int32_t layout, I ldc, T alpha, T beta) { \
    return ozr_sparse_##p##_bsr_ng_n_spmmd_##w(m, n, a_base, a, ja, ia, ia_end, b_base, b, jb, ib, ib_end, \
                                               c, layout, ldc, alpha, beta, 0, 0, 1);                      \
  }                                                                                                        \
  int ozr_sparse_##p##_bsr_ng_n_spmmd_##w(I m, I n, I a_base, const T* a, const I* ja, const I* ia,        \
                                          const I* ia_end, I b_base, const T* b, const I* jb, const I* ib, \
                                          const I* ib_end, T* c, int32_t layout, I ldc, T alpha, T beta,   \
                                          I a_layout, I b_layout, I block_size) {                          \
    using namespace ozr::sparse;                                                                           \
    return static_cast<int>(multiply<T, I>({m, 0, a_base, a, ja, ia, ia_end, block_size, a_layout != 0},   \
                                           {0, n, b_base, b, jb, ib, ib_end, block_size, b_layout != 0},   \
                                           alpha, beta, c, dense_layout{layout}, ldc));                    \
  }
OZR_FOR_ALL_SPARSE(OZR_EXPORT)
