// The LU smoother, on one thread: the solves with the two triangles take longest, and would lose more by vectors in
// other caches than threads save in the residual. An analysis tells where the triangles end.
#include <algorithm>

#include "common/element.h"
#include "common/workspace.h"
#include "src/sparse/call.h"
#include "src/sparse/products.h"
#include "src/sparse/solves.h"
#include "src/sparse/width_rules.h"

namespace ozr::sparse {
namespace {

// Callers give the diagonal blocks row by row, so the matrix has to have its blocks in the same order.
template <class I>
bool is_refused(const handle<I>& matrix, bool has_diagonal, bool has_inverses) {
  const storage<I>& own = *matrix.storage;
  if (!has_diagonal || own.block_layout != 0) return true;
  if (matrix.format == storage_format::bsr) return !has_inverses || own.index_base != 0;
  return matrix.format != storage_format::csr;
}

// x := x + inv((D + L) inv(D) (D + U)) (b - A x)
template <class T, class I>
status smooth(operation op, const handle<I>* matrix, const descriptor& how, const T* diagonal,
              const T* inverse_blocks, T* x, const T* b) {
  if (!matrix || !x || !b) return status::null_argument;
  if (op != operation::plain || how.type != matrix_type::general) return status::unsupported;
  const bool is_complex_matrix = matrix->elements == element_code::c || matrix->elements == element_code::z;
  if (is_complex_matrix && !(is_complex<T> && width_rules<I>::smooths_complex)) return status::unsupported;
  const status checked = check_call<T>(matrix, op, how);
  if (checked != status::success) return checked;
  if (is_refused(*matrix, diagonal != nullptr, inverse_blocks != nullptr)) return status::unsupported;
  if (matrix->rows > matrix->columns) return status::invalid;

  const operand<T, I> a(matrix->format, *matrix->storage);
  if (a.is_pattern()) return status::unsupported;
  const std::int64_t rows = a.lines * a.block_size;
  const workspace<T> residual(rows + a.block_size);
  if (!residual) return status::no_memory;
  std::copy_n(b, rows, residual.data());
  core::run(dense_product<T, I>{.a = a, .alpha = T(-1), .in = x, .beta = T(1), .out = residual.data()}, 0,
            a.lines);
  smoother_solve<T, I> solve = {a, a, diagonal, inverse_blocks, residual.data(), x};
  const plan_node<I>* const plan = find_plan(matrix->plans[lu_smoother_plans], op, how);
  if (plan) reinterpret_cast<prepared_triangles<T, I>*>(plan->callback)(*matrix, solve);
  core::run(solve, 0, a.lines);
  return status::success;
}

}  // namespace
}  // namespace ozr::sparse

#define OZR_EXPORT(p, T, w, I)                                                                            \
  int ozr_sparse_##p##_lu_smoother_##w(int32_t op, const ozr_sparse_matrix_##w* matrix,                   \
                                       ozr_sparse_descriptor descriptor, const T* diagonal_blocks,        \
                                       const T* inverse_blocks, T* x, const T* b) {                       \
    using namespace ozr::sparse;                                                                          \
    return static_cast<int>(smooth<T, I>(ozr::operation{op}, matrix, decode(descriptor), diagonal_blocks, \
                                         inverse_blocks, x, b));                                          \
  }
OZR_FOR_ALL_SPARSE(OZR_EXPORT)
