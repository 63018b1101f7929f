// trsv and trsm. A plan's function comes first, then the slices of announced Gauss-Seidel steps. Without
// either the right-hand sides go into the output, multiplied by alpha, and are solved there with the matrix
// as it is stored; threads share out the columns.
#include "common/core/sparse_kernels.h"
#include "common/workspace.h"
#include "platform/os/output.h"
#include "src/sparse/call.h"
#include "src/sparse/row_loop.h"
#include "src/sparse/solves.h"
#include "src/sparse/sweep.h"
#include "src/spblas/coo.h"
#include "src/spblas/dense_lines.h"

namespace ozr::sparse {
namespace {

// Symmetric matrices stand for the triangle that is named. So do block types, unless there are blocks to
// solve with.
constexpr descriptor read_for_solve(storage_format format, const descriptor& how) {
  using enum matrix_type;
  // The order matters: a block type on a format without blocks has become triangular before the
  // fill is looked at, so only a BSR matrix gets its full fill turned into lower. Fill and
  // diagonal kind otherwise pass through as the call gave them.
  descriptor read = how;
  if (is_symmetric(how.type) || (is_block_type(how.type) && format != storage_format::bsr))
    read.type = triangular;
  // Callers rely on the triangle that stands in for a full matrix here.
  if (read.type == block_triangular && how.fill == fill_mode::full) read.fill = fill_mode::lower;
  return read;
}

// Solves with several right-hand sides that are refused unless an analysis has prepared them.
template <class I>
bool is_refused_by_trsm(const handle<I>& matrix, operation op, const descriptor& how, dense_layout layout) {
  // No format solves with block diagonals here, so this comes before CSR is let through.
  if (how.type == matrix_type::block_diagonal) return true;
  if (matrix.format == storage_format::csr) return false;
  // The layout must go with the index base: row-major with base 0, column-major with any other. A
  // CSC matrix of base 1 with row-major sides is refused, and CSR has already left with either
  // layout.
  if (layout != (matrix.index_base == 0 ? dense_layout::row_major : dense_layout::column_major)) return true;
  if (matrix.format != storage_format::bsr || how.type == matrix_type::diagonal) return false;
  // The layout fits the base by now, so the second condition concerns zero-based BSR matrices
  // only.
  return op == operation::conj_transposed ||
         (how.type == matrix_type::block_triangular && layout == dense_layout::row_major);
}

// Expects a descriptor that read_for_solve has been through, since whatever isn't diagonal is
// solved as triangular. Alpha goes along to the routines, so nothing is copied to y beforehand.
template <class T, class I>
status solve_entries(const coo_storage<I>& a, operation op, const descriptor& how,
                     const right_hand_sides<T>& sides) {
  const T* const values = static_cast<const T*>(a.values);
  // A matrix without entries may come without values.
  if (!values && a.nnz > 0) return status::unsupported;
  // A full fill isn't lower, so it selects the upper triangle.
  const spblas::matrix_case of = {
      .type = how.type == matrix_type::diagonal ? matrix_type::diagonal : matrix_type::triangular,
      .lower = how.fill == fill_mode::lower,
      .unit = how.diagonal == diagonal_kind::unit,
      .zero_based = a.index_base == 0};
  // coo_sv takes no leading dimensions. A single row-major column has its elements ldx and ldy
  // apart, so it has to go the other way.
  if (sides.columns == 1 && !sides.by_rows) {
    spblas::coo_sv(op, a.rows, sides.alpha, of, values, a.row_index, a.col_index, a.nnz, sides.x, sides.y);
  } else {
    // coo_sm isn't told about by_rows. is_refused_by_trsm has let through only row-major sides
    // with base 0 and column-major ones with other bases, so zero_based tells them apart. The
    // casts lose nothing: trsm got these numbers as I.
    spblas::coo_sm(op, a.rows, static_cast<I>(sides.columns), sides.alpha, of, values, a.row_index,
                   a.col_index, a.nnz, sides.x, static_cast<I>(sides.ldx), sides.y,
                   static_cast<I>(sides.ldy));
  }
  return status::success;
}

// Solves in place: y first receives alpha times x, and from then on x isn't read. That is why both
// may be the same array.
template <class T, class I>
status solve_lines(const handle<I>& matrix, operation op, const descriptor& how,
                   const right_hand_sides<T>& sides) {
  const operand<T, I> a(matrix.format, *matrix.storage);
  if (a.is_pattern()) return status::unsupported;
  workspace<T> block;
  // Only block types need room for one block. Whether it exists also decides below how the columns
  // are run, so it must stay empty for all other types.
  if (is_block_type(how.type) && !(block = workspace<T>(a.entry_size))) return status::no_memory;
  const std::int64_t rows = a.lines * a.block_size;
  spblas::load_scaled(spblas::matrix_lines(sides.y, rows, sides.columns, sides.ldy, sides.by_rows),
                      sides.alpha,
                      spblas::matrix_lines(sides.x, rows, sides.columns, sides.ldx, sides.by_rows));
  const dense_solve<T, I> solve = {
      a, read_lines(matrix.format, op, how), sides.by_rows, sides.y, sides.ldy, block.data()};
  // There is one block to work in, and the solve carries a pointer to it. Threads would overwrite
  // each other's, so one call takes all columns.
  if (block) {
    core::run(solve, 0, sides.columns);
    return status::success;
  }
  // Columns that share a cache line or a pass over the matrix stay together.
  constexpr std::int64_t together = 8;
  // The loop counts groups of 8 columns. 20 columns give (20 + 7) / 8 = 3 groups, and the last one
  // is cut from 24 back to 20. Their work is put at 1 + 20 / 4 = 6 walks over the elements. A
  // single column is a single group and stays on one thread.
  for_row_ranges((sides.columns + together - 1) / together, element_time<T>(a) * (1 + sides.columns / 4),
                 [&](std::int64_t begin, std::int64_t end) {
                   core::run(solve, begin * together, std::min(end * together, sides.columns));
                 });
  return status::success;
}

template <class T, class I>
status solve_stored(const handle<I>& matrix, operation op, const descriptor& how,
                    const right_hand_sides<T>& sides) {
  const descriptor read = read_for_solve(matrix.format, how);
  // This asks for the type as read: a block type on a CSR matrix is triangular by now and may be
  // transposed.
  if (is_block_type(read.type) && op != operation::plain) return status::unsupported;
  if (matrix.format == storage_format::coo) {
    // The format says what the storage pointer really points to. Only COO handles may be cast like
    // this.
    return solve_entries(*reinterpret_cast<const coo_storage<I>*>(matrix.storage), op, read, sides);
  }
  return has_lines(matrix.format) ? solve_lines(matrix, op, read, sides) : status::unsupported;
}

template <class I>
status check_matrix(const handle<I>& matrix, const descriptor& how) {
  // The type is looked at before the shape, so a general matrix is unsupported even if it isn't
  // square.
  if (how.type == matrix_type::general) return status::unsupported;
  if (matrix.rows != matrix.columns) return status::invalid;
  return has_odd_blocks(matrix) ? status::unsupported : status::success;
}

template <class T, class I>
status solve(const handle<I>& matrix, const plan_node<I>* plan, operation op, const descriptor& how,
             const right_hand_sides<T>& sides) {
  // The plan keeps its function without the type. The cast is right only for a plan from the trsv
  // or trsm list that was made for the same T and I. The function gets the caller's descriptor,
  // not the one that read_for_solve makes for stored matrices.
  if (plan) return reinterpret_cast<prepared_solve<T, I>*>(plan->callback)(matrix, *plan, how, sides);
  return solve_stored(matrix, op, how, sides);
}

// Block types find plans that were made for another diagonal or triangle, too. These are passed over.
template <class I>
const plan_node<I>* find_trsv_plan(const plan_node<I>* list, operation op, const descriptor& how) {
  // For a block type, a lower solve that finds an upper plan looks on from the node behind it,
  // until one fits or none is left. Other types take the first plan found.
  const plan_node<I>* const plan = find_plan(list, op, how);
  const bool differs =
      plan && is_block_type(how.type) && (plan->how.fill != how.fill || plan->how.diagonal != how.diagonal);
  return differs ? find_trsv_plan(plan->next, op, how) : plan;
}

// The schedule of Gauss-Seidel steps with the whole matrix, where it holds the triangle of this solve.
template <class I>
solve_schedule<I>* schedule_of_steps(const handle<I>& matrix, operation op, const descriptor& how) {
  // The steps were announced for the whole matrix, so their plan is looked up with full fill, but
  // with the type and diagonal of this solve.
  const descriptor whole = {how.type, fill_mode::full, how.diagonal};
  if (how.fill == fill_mode::full || !find_plan(matrix.plans[symgs_plans], op, whole)) return nullptr;
  solve_schedule<I>* const schedule = schedule_of(matrix.storage);
  // Steps that no longer gain by it leave it without slices.
  return schedule && schedule->lower.slices && schedule->upper.slices ? schedule : nullptr;
}

// y := alpha inv(op(A)) x
template <class T, class I>
status trsv(const handle<I>* matrix, operation op, const descriptor& how, T alpha, const T* x, T* y) {
  // check_matrix takes a reference, so it has to wait until check_call has accepted the pointer.
  status checked = check_call<T>(matrix, op, how, x, y);
  if (checked == status::success) checked = check_matrix(*matrix, how);
  if (checked != status::success) return checked;
  os::flush_standard_output();
  const right_hand_sides<T> side = {.alpha = alpha, .x = x, .y = y};
  const plan_node<I>* const plan = find_trsv_plan(matrix->plans[trsv_plans], op, how);
  // A plan goes before the slices, and these are tried only if alpha is exactly 1. With alpha 2
  // and no plan, the stored matrix is used.
  solve_schedule<I>* const schedule = !plan && alpha == T(1) ? schedule_of_steps(*matrix, op, how) : nullptr;
  if (schedule) {
    // The scope ends with this block, so the solve below isn't bound by it. When the slices report
    // false, that solve starts again from x, which may be y: they must not have changed it by
    // then.
    const single_thread_scope one_thread;
    if (solve_with_slices(*schedule, how.fill == fill_mode::lower, inverse_diagonal<T>(*matrix, how), side))
      return status::success;
  }
  return solve(*matrix, plan, op, how, side);
}

// Y := alpha inv(op(A)) X
template <class T, class I>
status trsm(const handle<I>* matrix, operation op, const descriptor& how, dense_layout layout, I columns,
            T alpha, const T* x, I ldx, T* y, I ldy) {
  status checked = check_call<T>(matrix, op, how, x, y);
  if (checked != status::success) return checked;
  // No columns at all is an error, not an empty success.
  if (!is_known(layout) || ldx < 0 || ldy < 0 || columns < 1) return status::invalid;
  checked = check_matrix(*matrix, how);
  if (checked != status::success) return checked;
  os::flush_standard_output();
  // Unlike in trsv, a plan must suit the layout too. With one, the refusals of the next line don't
  // apply.
  const plan_node<I>* const plan = find_plan(matrix->plans[trsm_plans], op, how, layout);
  if (!plan && is_refused_by_trsm(*matrix, op, how, layout)) return status::unsupported;
  const std::int64_t rows = shape_of(*matrix, op).rows;
  // Both matrices have the same shape, so testing the smaller leading dimension covers both.
  if (!has_room(layout, rows, columns, std::min(ldx, ldy))) return status::invalid;
  return solve(*matrix, plan, op, how,
               right_hand_sides<T>{.by_rows = layout == dense_layout::row_major,
                                   .columns = columns,
                                   .alpha = alpha,
                                   .x = x,
                                   .ldx = ldx,
                                   .y = y,
                                   .ldy = ldy});
}

}  // namespace
}  // namespace ozr::sparse

// The braces turn any int32_t into an enum without a test. An unknown layout is refused in trsm by
// is_known.
#define OZR_EXPORT(p, T, w, I)                                                                               \
  int ozr_sparse_##p##_trsv_##w(int32_t op, T alpha, const ozr_sparse_matrix_##w* matrix,                    \
                                ozr_sparse_descriptor descriptor, const T* x, T* y) {                        \
    using namespace ozr::sparse;                                                                             \
    return static_cast<int>(trsv<T, I>(matrix, ozr::operation{op}, decode(descriptor), alpha, x, y));        \
  }                                                                                                          \
  int ozr_sparse_##p##_trsm_##w(int32_t op, T alpha, const ozr_sparse_matrix_##w* matrix,                    \
                                ozr_sparse_descriptor descriptor, int32_t layout, const T* x, I columns,     \
                                I ldx, T* y, I ldy) {                                                        \
    using namespace ozr::sparse;                                                                             \
    return static_cast<int>(trsm<T, I>(matrix, ozr::operation{op}, decode(descriptor), dense_layout{layout}, \
                                       columns, alpha, x, ldx, y, ldy));                                     \
  }
OZR_FOR_ALL_SPARSE(OZR_EXPORT)
