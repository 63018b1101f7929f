// Prepares announced solves and Gauss-Seidel steps. Sorted rows and an analysed diagonal are enough for one
// thread; for several, a schedule tells which rows can be worked on at the same time. That of a triangle
// serves solves in both directions and sweeps.
#include <algorithm>

#include "ozr/lapack.h"
#include "platform/os/output.h"
#include "src/core/sparse_kernels.h"
#include "src/runtime/element.h"
#include "src/sparse/call.h"
#include "src/sparse/diagonal.h"
#include "src/sparse/optimize/entry_points.h"
#include "src/sparse/optimize/schedule.h"
#include "src/sparse/optimize/strict_triangle.h"
#include "src/sparse/order.h"
#include "src/sparse/row_loop.h"
#include "src/sparse/scheduled_run.h"
#include "src/sparse/solves.h"
#include "src/sparse/sweeps.h"
#include "src/sparse/transpose.h"
#include "src/sparse/triangle.h"
#include "src/sparse/width_rules.h"

namespace ozr::sparse {
namespace {

#define OZR_SOLVE_BLOCK(p, T)                                                                                \
  void solve_block(std::int64_t n, std::int64_t columns, const T* factors, const std::int64_t* pivots, T* y, \
                   std::int64_t ldy) {                                                                       \
    std::int64_t info = 0;                                                                                   \
    ozr_lapack_##p##getrs("N", &n, &columns, factors, &n, pivots, y, &ldy, &info);                           \
  }
OZR_FOR_ALL_TYPES(OZR_SOLVE_BLOCK)
#undef OZR_SOLVE_BLOCK

template <class I>
solve_schedule<I>* schedule_of(const storage<I>* from) {
  return from && from->analysis ? from->analysis->schedule : nullptr;
}

// Both triangles of a storage with an analysed diagonal. Completed triangles know where the diagonal entry
// is, and that there is one.
template <class T, class I>
row_update<T, I> split_rows(const storage<I>& from) {
  const row_view<I> rows(storage_format::csr, from);
  const diagonal_record<I>& diagonal = *from.diagonal;
  const bool is_complete = !diagonal.lower_end;
  const T* const values = static_cast<const T*>(from.values);
  row_update<T, I> split = {};
  split.lower = {{rows.row_start, -rows.base, is_complete ? diagonal.diag_pos : diagonal.lower_end, 0,
                  rows.col_index, rows.base},
                 values};
  split.upper = {{is_complete ? diagonal.diag_pos : diagonal.upper_start, is_complete, rows.row_end,
                  -rows.base, rows.col_index, rows.base},
                 values};
  return split;
}

template <class I, class T>
void run_rows(const schedule_use<I>& schedule, direction way, std::int64_t rows,
              const row_update<T, I>& update) {
  run_rows(schedule, way, rows, [&](std::int64_t begin, std::int64_t end) { core::run(update, begin, end); });
}

template <class T, class I>
status solve_triangle(const handle<I>& matrix, const plan_node<I>& plan, const descriptor& how,
                      const right_hand_sides<T>& sides) {
  const storage<I>* const completed = triangle_of(matrix, how.fill);
  const schedule_use<I> schedule(schedule_of(completed));
  const bool transposed = plan.op != operation::plain;
  const storage<I>& from = transposed ? *completed : *matrix.storage;
  const bool lower = (how.fill == fill_mode::lower) != transposed;
  row_update<T, I> update = split_rows<T>(from);
  if (schedule && schedule->row_start && !transposed) {
    (lower ? update.lower : update.upper) =
        triangle_rows<T, I>{{schedule->row_start, 0, schedule->row_start + 1, 0, schedule->col_index, 0},
                            static_cast<const T*>(schedule->values)};
  }
  update.rule = lower ? row_rule::solve_lower : row_rule::solve_upper;
  if (how.diagonal == diagonal_kind::stored) {
    update.inverse = static_cast<const T*>(matrix.storage->diagonal->inv_diag);
  }
  update.alpha = sides.alpha;
  update.in = sides.x;
  update.out = sides.y;
  run_rows(schedule, lower ? direction::down : direction::up, from.rows, update);
  return status::success;
}

template <class T, class I>
status divide_by_diagonal(const handle<I>& matrix, const plan_node<I>& plan, const descriptor& how,
                          const right_hand_sides<T>& sides) {
  const bool unit = how.diagonal == diagonal_kind::unit, conjugated = plan.op == operation::conj_transposed;
  const T* const inverse = static_cast<const T*>(matrix.storage->diagonal->inv_diag);
  for_row_ranges(matrix.rows, matrix.rows, [&](std::int64_t begin, std::int64_t end) {
    for (std::int64_t i = begin; i < end; ++i) {
      const T factor = unit ? T(1) : conjugated ? conjugate(inverse[i]) : inverse[i];
      sides.y[i] = sides.alpha * sides.x[i] * factor;
    }
  });
  return status::success;
}

// Column-major right-hand sides alone.
template <class T, class I>
status divide_by_blocks(const handle<I>& matrix, const plan_node<I>& plan, const descriptor& how,
                        const right_hand_sides<T>& sides) {
  const storage<I>* const from = plan.op == operation::plain ? matrix.storage : matrix.transposed_storage;
  const bool unit = how.diagonal == diagonal_kind::unit;
  if (!from || !from->diagonal) return status::failed;
  const std::int64_t n = from->block_size;
  const diagonal_record<I>& diagonal = *from->diagonal;
  const T* const inverse = static_cast<const T*>(diagonal.inv_diag);
  const T* const factors = static_cast<const T*>(diagonal.block_lu);
  // Plans don't tell the kinds of diagonal of such a matrix apart: this one may have been made for ones.
  if (!unit && (!(n == 1 ? inverse : factors) || !can_divide_by_diagonal(*from, how))) {
    return status::unsupported;
  }
  for_row_ranges(from->rows, from->rows * n * n * sides.columns, [&](std::int64_t begin, std::int64_t end) {
    const single_thread_scope one_thread;
    for (std::int64_t row = begin; row < end; ++row) {
      for (std::int64_t j = 0; j < sides.columns; ++j) {
        for (std::int64_t i = row * n; i < (row + 1) * n; ++i) {
          const T scaled = sides.alpha * sides.x[i + j * sides.ldx];
          sides.y[i + j * sides.ldy] = unit || n > 1 ? scaled : scaled * inverse[i];
        }
      }
      if (!unit && n > 1) {
        solve_block(n, sides.columns, factors + row * n * n, diagonal.block_pivots + row * n,
                    sides.y + row * n, sides.ldy);
      }
    }
  });
  return status::success;
}

template <class T, class I>
status step_along_schedule(const handle<I>& matrix, const plan_node<I>& plan,
                           const gauss_seidel_step<T>& step) {
  const storage<I>* const from =
      plan.how.fill == fill_mode::full ? matrix.storage : triangle_of(matrix, plan.how.fill);
  const std::int64_t rows = from->rows;
  const schedule_use<I> schedule(schedule_of(from));
  workspace<T> own_rest;
  T* rest = step.y;  // there the lower half of the product is missing in the end
  if (!rest && schedule) rest = static_cast<T*>(schedule->work_vector);
  if (!rest) {
    own_rest = workspace<T>(rows);
    if (!own_rest) return status::no_memory;
    rest = own_rest.data();
  }

  row_update<T, I> update = split_rows<T>(*from);
  update.inverse = static_cast<const T*>(matrix.storage->diagonal->inv_diag);
  update.alpha = T(1);
  if (step.alpha != T(1)) {
    for_row_ranges(rows, rows, [&](std::int64_t begin, std::int64_t end) {
      for (std::int64_t i = begin; i < end; ++i)
        step.x[i] = step.alpha == T(0) ? T(0) : step.alpha * step.x[i];
    });
  }
  const auto above = update.upper;
  if (step.alpha == T(0) && from->columns == rows) update.upper.last = above.first;  // all zeros there
  update.rule = row_rule::relax;
  update.in = step.b;
  update.out = step.x;
  update.rest = rest;
  run_rows(schedule, direction::down, rows, update);
  update.upper = above;
  // On the way up what lies below the diagonal hasn't changed.
  update.rule = row_rule::solve_upper;
  update.in = rest;
  run_rows(schedule, direction::up, rows, update);
  if (step.y) {
    update.rule = row_rule::add_lower;
    update.in = step.x;
    update.out = step.y;
    for_row_ranges(rows, from->nnz,
                   [&](std::int64_t begin, std::int64_t end) { core::run(update, begin, end); });
  }
  return status::success;
}

// Makes sure that a storage has the schedule for one triangle of the matrix, unless threads would only wait
// for each other.
template <class I>
status ensure_schedule(const handle<I>& matrix, bool is_lower, storage<I>& keeper) {
  if (schedule_of(&keeper)) return status::success;
  if (!ensure_analysis_block(keeper)) return status::no_memory;
  return with_value_type(matrix.elements, status::unsupported, [&]<class T>() {
    const row_update<T, I> rows = split_rows<T>(*matrix.storage);
    record_owner<solve_schedule<I>> made;
    const status done =
        make_schedule<I>(is_lower ? rows.lower : rows.upper, is_lower, matrix.rows, sizeof(T), made);
    keeper.analysis->schedule = made.release();
    return done;
  });
}

// Keeps a copy of the triangle with its schedule, unless it makes up most of the matrix.
template <class I>
status keep_triangle(const handle<I>& matrix, bool is_lower, solve_schedule<I>& schedule) {
  if (schedule.row_start) return status::success;
  return with_value_type(matrix.elements, status::unsupported, [&]<class T>() {
    const operand<T, I> rows(matrix.format, *matrix.storage);
    const row_update<T, I> split = split_rows<T>(*matrix.storage);
    const triangle_pattern<I>& triangle = is_lower ? split.lower : split.upper;
    std::int64_t entries = rows.lines;
    for (std::int64_t row = 0; row < rows.lines; ++row) entries += triangle.end(row) - triangle.begin(row);
    if (rows.total() < entries + entries / 4) return status::success;
    line_arrays<I, T> copy;
    const status copied = copy_strict_triangle(rows, is_lower, copy);
    if (copied != status::success) return copied;
    schedule.row_start = copy.row_start.release_to_owner();
    schedule.col_index = copy.col_index.release_to_owner();
    schedule.values = copy.values.release_to_owner();
    return status::success;
  });
}

template <class I>
void set_function(plan_node<I>& plan, auto* function) {
  plan.callback = reinterpret_cast<typename plan_node<I>::function>(function);
}

// The diagonal of a storage, for a call that divides by it or not.
template <class I>
status prepare_diagonal(handle<I>& matrix, storage<I>& of, const descriptor& how) {
  const status done = ensure_diagonal(matrix, of, how);
  if (done != status::success) return done;
  const bool divides = how.diagonal == diagonal_kind::stored;
  return divides && !can_divide_by_diagonal(of, how) ? status::invalid : status::success;
}

template <class I>
status prepare_csr_trsv(handle<I>& matrix, plan_node<I>& plan) {
  using enum matrix_type;
  const descriptor& how = plan.how;
  if (how.fill == fill_mode::full || how.type == general || how.type >= block_triangular) {
    return status::unsupported;
  }
  if (matrix.rows != matrix.columns) return status::invalid;
  if (how.type != diagonal && plan.op == operation::conj_transposed) return ensure_sorted(matrix);
  status done = prepare_diagonal(matrix, *matrix.storage, how);
  if (done != status::success) return done;
  if (how.type != diagonal) {
    constexpr int worth_a_schedule = 4;
    const bool wants_schedule = matrix.memory == memory_hint::copies && thread_budget() > 1 &&
                                plan.expected_calls >= worth_a_schedule;
    if (plan.op != operation::plain) done = ensure_triangle(matrix, how.fill);
    if (done != status::success) return done;
    if (wants_schedule) {
      // The place for the completed triangle may have no more than the schedule.
      storage<I>*& keeper = triangle_of(matrix, how.fill);
      if (!keeper) keeper = new_storage<I>().release();
      const bool is_lower = how.fill == fill_mode::lower;
      done = keeper ? ensure_schedule(matrix, is_lower, *keeper) : status::no_memory;
      if (done == status::success && plan.op == operation::plain && keeper->analysis->schedule) {
        done = keep_triangle(matrix, is_lower, *keeper->analysis->schedule);
      }
      if (done != status::success) return done;
    }
  }
  return with_value_type(matrix.elements, status::unsupported, [&]<class T>() {
    set_function(plan, how.type == diagonal ? divide_by_diagonal<T, I> : solve_triangle<T, I>);
    return status::success;
  });
}

template <class I>
status prepare_csr_symgs(handle<I>& matrix, plan_node<I>& plan) {
  const descriptor& how = plan.how;
  if (how.type != matrix_type::symmetric || plan.op != operation::plain ||
      how.diagonal != diagonal_kind::stored) {
    return status::unsupported;
  }
  if (matrix.rows > matrix.columns) return status::invalid;
  status done = prepare_diagonal(matrix, *matrix.storage, how);
  const bool is_whole = how.fill == fill_mode::full;
  if (done == status::success && !is_whole) done = ensure_triangle(matrix, how.fill);
  if (done != status::success) return done;
  done = ensure_schedule(matrix, how.fill != fill_mode::upper,
                         is_whole ? *matrix.storage : *triangle_of(matrix, how.fill));
  if (done != status::success) return done;
  return with_value_type(matrix.elements, status::unsupported, [&]<class T>() {
    set_function(plan, step_along_schedule<T, I>);
    plan.mv_callback = plan.callback;
    return status::success;
  });
}

template <class I>
status prepare_bsr_trsm(handle<I>& matrix, plan_node<I>& plan) {
  const bool transposed = plan.op == operation::transposed;
  if (plan.op == operation::conj_transposed) return ensure_sorted(matrix);
  status done = transposed ? ensure_transposed(matrix, plan.op) : status::success;
  if (done != status::success) return done;
  done = prepare_diagonal(matrix, transposed ? *matrix.transposed_storage : *matrix.storage, plan.how);
  if (done != status::success) return done;
  const bool is_served = !transposed || width_rules<I>::solves_transposed_block_diagonal;
  if (plan.how.type != matrix_type::block_diagonal || plan.layout == dense_layout::row_major || !is_served) {
    return status::success;
  }
  return with_value_type(matrix.elements, status::unsupported, [&]<class T>() {
    set_function(plan, divide_by_blocks<T, I>);
    return status::success;
  });
}

// Solves with one right-hand side find sorted block rows; more doesn't help them.
template <class I>
status prepare_bsr_trsv(handle<I>& matrix, plan_node<I>&) {
  return ensure_sorted(matrix);
}

template <class I>
status analyse(handle<I>* matrix, plan_node<I>* plan, storage_format format,
               status (*prepare)(handle<I>&, plan_node<I>&)) {
  if (!matrix || !plan) return status::null_argument;
  if (!matrix->storage) return status::failed;
  if (matrix->format != format) return status::unsupported;
  if (!matrix->storage->values) return status::failed;
  os::flush_standard_output();
  return prepare(*matrix, *plan);
}

}  // namespace
}  // namespace ozr::sparse

#define OZR_EXPORT(format, routine, w, I)                                                           \
  int ozr_sparse_optimize_##format##_##routine##_##w(ozr::sparse::handle<I>* matrix,                \
                                                     ozr::sparse::plan_node<I>* plan) {             \
    return static_cast<int>(ozr::sparse::analyse(matrix, plan, ozr::sparse::storage_format::format, \
                                                 ozr::sparse::prepare_##format##_##routine<I>));    \
  }
#define OZR_EXPORTS(w, I)      \
  OZR_EXPORT(csr, trsv, w, I)  \
  OZR_EXPORT(csr, symgs, w, I) \
  OZR_EXPORT(bsr, trsv, w, I)  \
  OZR_EXPORT(bsr, trsm, w, I)
OZR_FOR_BOTH_WIDTHS(OZR_EXPORTS)
