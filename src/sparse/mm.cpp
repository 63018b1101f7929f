// Products with a dense matrix. They are products with vectors side by side: what differs is which ones
// callers may ask for.
#include "common/element.h"
#include "platform/os/output.h"
#include "src/sparse/call.h"
#include "src/sparse/products.h"

namespace ozr::sparse {
namespace {

// Products that are refused unless an analysis has prepared them. The layout of dense matrices then has to be
// the one that goes with the index base.
template <class T, class I>
bool is_refused(const handle<I>& matrix, operation op, const descriptor& how, dense_layout layout) {
  using enum matrix_type;
  if (is_block_type(how.type)) return true;
  const bool is_bsr = matrix.format == storage_format::bsr;
  if (matrix.format == storage_format::csr || (is_bsr && how.type == general && op == operation::plain)) {
    return false;
  }
  if (is_bsr && is_complex<T> && how.type == triangular && op == operation::conj_transposed) return true;
  return layout != (matrix.index_base == 0 ? dense_layout::row_major : dense_layout::column_major);
}

// Y := alpha op(A) X + beta Y
template <class T, class I>
status mm(const handle<I>* matrix, operation op, const descriptor& how, dense_layout layout, I columns,
          T alpha, const T* x, I ldx, T beta, T* y, I ldy) {
  const status checked = check_call<T>(matrix, op, how, x, y);
  if (checked != status::success) return checked;
  if (!is_known(layout) || ldx < 0 || ldy < 0 || columns < 1) return status::invalid;
  if (has_odd_blocks(*matrix)) return status::unsupported;
  os::flush_standard_output();
  const plan_node<I>* const plan = find_plan(matrix->plans[mm_plans], op, how, layout);
  if (!plan && is_refused<T>(*matrix, op, how, layout)) return status::unsupported;
  // Of a matrix in lines that isn't square the square part is mirrored.
  if (!has_lines(matrix->format) && is_symmetric(how.type) && matrix->rows != matrix->columns) {
    return status::invalid;
  }
  const shape size = shape_of(*matrix, op);
  if (!has_room(layout, size.columns, columns, ldx) || !has_room(layout, size.rows, columns, ldy)) {
    return status::invalid;
  }
  return multiply(*matrix, plan, op, how,
                  dense_product<T, I>{.by_rows = layout == dense_layout::row_major,
                                      .columns = columns,
                                      .alpha = alpha,
                                      .in = x,
                                      .ld_in = ldx,
                                      .beta = beta,
                                      .out = y,
                                      .ld_out = ldy});
}

}  // namespace
}  // namespace ozr::sparse

#define OZR_EXPORT(p, T, w, I)                                                                             \
  int ozr_sparse_##p##_mm_##w(int32_t op, T alpha, const ozr_sparse_matrix_##w* matrix,                    \
                              ozr_sparse_descriptor descriptor, int32_t layout, const T* x, I columns,     \
                              I ldx, T beta, T* y, I ldy) {                                                \
    using namespace ozr::sparse;                                                                           \
    return static_cast<int>(mm<T, I>(matrix, ozr::operation{op}, decode(descriptor), dense_layout{layout}, \
                                     columns, alpha, x, ldx, beta, y, ldy));                               \
  }
OZR_FOR_ALL_SPARSE(OZR_EXPORT)
