// The calls of sparse QR: their checks, and the order of the steps.
#include "common/sparse/descriptor.h"
#include "common/sparse_qr/release.h"
#include "ozr/sparse_qr.h"
#include "src/sparse/storage.h"
#include "src/sparse_qr/steps.h"

namespace ozr::sparse_qr {
namespace {

using sparse::code_of;
using sparse::handle;

template <class I>
sparse_qr_state<I>* state_of(const handle<I>& matrix) {
  return static_cast<sparse_qr_state<I>*>(matrix.qr_state);
}

// The analysis is made aside: a failure leaves the handle with what it had.
template <class I>
status reorder(handle<I>* matrix, const ozr_sparse_descriptor& how) {
  if (!matrix) return status::null_argument;
  if (sparse::decode(how).type != sparse::matrix_type::general) return status::unsupported;
  // This call has no element type of its own, so both that can be factorised pass here. The later
  // calls compare with their T.
  if (matrix->elements != code_of<double> && matrix->elements != code_of<float>) return status::failed;
  if (matrix->format != sparse::storage_format::csr) return status::unsupported;
  if (!matrix->storage || !matrix->storage->values) return status::failed;
  const row_view<I> rows(*matrix);
  if (!rows.row_start || !rows.row_end || !rows.col_index) return status::failed;
  // A matrix needs at least as many rows as columns: 5 by 3 and 5 by 5 go on, 3 by 5 is refused.
  if (rows.lines < rows.width) return status::unsupported;

  auto made = sparse::new_record<sparse_qr_state<I>>();
  const status outcome = made ? analyse(*made, rows) : status::no_memory;
  if (outcome != status::success) return outcome;
  // The old state goes only now that its successor is complete, and before the pointer to it is
  // overwritten. Whatever a factorisation left in it goes too, so `factorise_call` must follow
  // before the next solve.
  release(state_of(*matrix));
  matrix->qr_state = made.release();
  return status::success;
}

// Needs a state from `reorder`; without one the answer is `null_argument`. The pattern comes from
// the handle even when the caller brings other values.
template <class T, class I>
status factorise_call(handle<I>* matrix, const T* values) {
  if (!matrix) return status::null_argument;
  // Must come before the cast of the handle's values below, which relies on their being of type T.
  if (matrix->elements != code_of<T>) return status::invalid;
  if (!state_of(*matrix) || !matrix->storage) return status::null_argument;
  if (!values) values = static_cast<const T*>(matrix->storage->values);
  if (!values) return status::null_argument;
  return factorise(*state_of(*matrix), row_view<I>(*matrix), values);
}

// The arguments of every call that has vectors.
template <class T, class I>
struct vector_call {
  // OZR_CALL fills these by position, so their order must stay the same as in its list.
  std::int32_t op;
  handle<I>* matrix;
  std::int32_t layout;
  I columns;
  T* x;
  I ldx;
  const T* b;
  I ldb;

  status check() const {
    if (!matrix || !x || !b) return status::null_argument;
    if (ldx < 0 || ldb < 0 || columns <= 0) return status::invalid;
    // The solves get bare x and b without a stride, so only one contiguous vector will do. By
    // columns that means `columns` is 1, whatever `ldx` is; by rows, an `ldx` of 2 is already
    // refused.
    const bool has_several =
        (layout == OZR_SPARSE_ROW_MAJOR && ldx > 1) || (layout == OZR_SPARSE_COLUMN_MAJOR && columns > 1);
    if (operation{op} != operation::plain || has_several) return status::unsupported;
    return matrix->elements == code_of<T> ? status::success : status::invalid;
  }
};

template <class T, class I>
status solve_call(solve_kind kind, const vector_call<T, I>& call) {
  if (const status checked = call.check(); checked != status::success) return checked;
  sparse_qr_state<I>* const state = state_of(*call.matrix);
  if (!state || !state->is_factored) return status::null_argument;
  const auto* const storage = call.matrix->storage;
  if (!storage || storage->values != state->values)
    return solve<T, I>(*state, {}, nullptr, kind, call.x, call.b);
  return solve(*state, row_view<I>(*call.matrix), static_cast<const T*>(storage->values), kind, call.x,
               call.b);
}

// The vectors are checked first, so that a bad argument costs no analysis and leaves the handle's
// state alone. After that the first failure skips the remaining steps, but a new analysis stays in
// the handle even if the factorisation then fails.
template <class T, class I>
status all_steps(const ozr_sparse_descriptor& how, const vector_call<T, I>& call) {
  status outcome = call.check();
  if (outcome == status::success) outcome = reorder(call.matrix, how);
  // Null selects the handle's own values, so that `solve_call` can pass the matrix along with the
  // factors.
  if (outcome == status::success) outcome = factorise_call<T>(call.matrix, nullptr);
  return outcome == status::success ? solve_call(solve_kind::solve, call) : outcome;
}

}  // namespace
}  // namespace ozr::sparse_qr

using namespace ozr::sparse_qr;

#define OZR_EXPORT_REORDER(w, I)                                                                   \
  int ozr_sparse_qr_reorder_##w(ozr_sparse_matrix_##w* matrix, ozr_sparse_descriptor descriptor) { \
    return static_cast<int>(reorder<I>(matrix, descriptor));                                       \
  }
OZR_FOR_BOTH_WIDTHS(OZR_EXPORT_REORDER)

#define OZR_VECTORS(T, I) int32_t layout, I columns, T *x, I ldx, const T *b, I ldb
#define OZR_CALL \
  { op, matrix, layout, columns, x, ldx, b, ldb }
#define OZR_EXPORT(p, T, w, I)                                                                             \
  int ozr_sparse_##p##_qr_factorize_##w(ozr_sparse_matrix_##w* matrix, const T* values) {                  \
    return static_cast<int>(factorise_call<T, I>(matrix, values));                                         \
  }                                                                                                        \
  int ozr_sparse_##p##_qr_solve_##w(int32_t op, ozr_sparse_matrix_##w* matrix, const T*,                   \
                                    OZR_VECTORS(T, I)) {                                                   \
    return static_cast<int>(solve_call<T, I>(solve_kind::solve, OZR_CALL));                                \
  }                                                                                                        \
  int ozr_sparse_##p##_qr_qmult_##w(int32_t op, ozr_sparse_matrix_##w* matrix, OZR_VECTORS(T, I)) {        \
    return static_cast<int>(solve_call<T, I>(solve_kind::qmult, OZR_CALL));                                \
  }                                                                                                        \
  int ozr_sparse_##p##_qr_rsolve_##w(int32_t op, ozr_sparse_matrix_##w* matrix, OZR_VECTORS(T, I)) {       \
    return static_cast<int>(solve_call<T, I>(solve_kind::rsolve, OZR_CALL));                               \
  }                                                                                                        \
  int ozr_sparse_##p##_qr_##w(int32_t op, ozr_sparse_matrix_##w* matrix, ozr_sparse_descriptor descriptor, \
                              OZR_VECTORS(T, I)) {                                                         \
    return static_cast<int>(all_steps<T, I>(descriptor, OZR_CALL));                                        \
  }
OZR_FOR_REAL_SPARSE(OZR_EXPORT)
