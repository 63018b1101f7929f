// Prepares announced solves and Gauss-Seidel steps. All of them find the diagonal where rows are sorted; other rows are
// only sorted for several. Calls run along a schedule where they make up for it: with several threads from a few long ones
// on, with one thread many. Its slices hold the entries a second time. The schedule of a triangle serves solves in both
// directions, and steps.
//
// A failure leaves what earlier analyses have made.
#include <algorithm>

#include "common/core/sparse_kernels.h"
#include "common/times.h"
#include "ozr/lapack.h"
#include "src/sparse/call.h"
#include "src/sparse/diagonal.h"
#include "src/sparse/optimize/entry_points.h"
#include "src/sparse/optimize/schedule.h"
#include "src/sparse/optimize/slices.h"
#include "src/sparse/optimize/worth.h"
#include "src/sparse/order.h"
#include "src/sparse/row_loop.h"
#include "src/sparse/solves.h"
#include "src/sparse/sweep.h"
#include "src/sparse/symgs.h"
#include "src/sparse/transpose.h"
#include "src/sparse/triangle.h"
#include "src/sparse/width_rules.h"
#include "src/spblas/dense_lines.h"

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

// One strict triangle of a storage with an analysed diagonal. Completed triangles know where the diagonal
// entry is, and that there is one.
template <class T, class I>
triangle_rows<T, I> side_of(const storage<I>& from, bool lower) {
  const row_view<I> rows(storage_format::csr, from);
  const diagonal_record<I>& diagonal = *from.diagonal;
  const bool is_complete = !diagonal.lower_end;
  const T* const values = static_cast<const T*>(from.values);
  if (lower) {
    const I* const end = is_complete ? diagonal.diag_pos : diagonal.lower_end;
    return {{rows.row_start, -rows.base, end, 0, rows.col_index, rows.base}, values};
  }
  const I* const start = is_complete ? diagonal.diag_pos : diagonal.upper_start;
  return {{start, is_complete, rows.row_end, -rows.base, rows.col_index, rows.base}, values};
}

// Whether op(A) is a lower triangle.
template <class I>
bool solves_lower(const plan_node<I>& plan) {
  return (plan.how.fill == fill_mode::lower) == (plan.op == operation::plain);
}

// The storage that holds the triangle of op(A).
template <class I>
const storage<I>& solved_storage(const handle<I>& matrix, const plan_node<I>& plan) {
  return plan.op == operation::plain ? *matrix.storage : *triangle_of(matrix, plan.how.fill);
}

// The stored values may have changed since the analysis, so the diagonal is read beside them. Rows of the transposed matrix
// come from the completed triangle if there is one for this, else each stored row acts on all others.
template <class T, class I, bool FromTriangle = false>
status substitute(const handle<I>& matrix, const plan_node<I>& plan, const descriptor& how,
                  const right_hand_sides<T>& sides) {
  const storage<I>& from = FromTriangle ? solved_storage(matrix, plan) : *matrix.storage;
  const bool lower = FromTriangle ? solves_lower(plan) : plan.how.fill == fill_mode::lower,
             transposed = !FromTriangle && plan.op != operation::plain,
             unit = how.diagonal == diagonal_kind::unit;
  // Where every row has a single entry on the diagonal, neither position is there.
  const I* const edge = lower ? from.diagonal->upper_start : from.diagonal->lower_end;
  core::run(substitution<T, I>{side_of<T>(from, lower), lower, transposed, unit, edge, sides.alpha, sides.x,
                               sides.y},
            0, matrix.rows);
  return status::success;
}

template <class T, class I>
status solve_along_schedule(const handle<I>& matrix, const plan_node<I>& plan, const descriptor& how,
                            const right_hand_sides<T>& sides) {
  solve_schedule<I>& schedule = *schedule_of(triangle_of(matrix, plan.how.fill));
  const bool is_solved =
      solve_with_slices(schedule, solves_lower(plan), inverse_diagonal<T>(matrix, how), sides);
  return is_solved ? status::success : substitute(matrix, plan, how, sides);
}

template <class T, class I>
status divide_by_diagonal(const handle<I>& matrix, const plan_node<I>& plan, const descriptor& how,
                          const right_hand_sides<T>& sides) {
  const bool unit = how.diagonal == diagonal_kind::unit, conjugated = plan.op == operation::conj_transposed;
  const T* const inverse = static_cast<const T*>(matrix.storage->diagonal->inv_diag);
  for_row_ranges(matrix.rows, transfer_time<T>(3 * matrix.rows), [&](std::int64_t begin, std::int64_t end) {
    for (std::int64_t i = begin; i < end; ++i) {
      const T factor = unit ? T(1) : conjugated ? conjugate(inverse[i]) : inverse[i];
      sides.y[i] = times(factor, times(sides.alpha, sides.x[i]));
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
  const work_time work = lines_time<T>(0, from->rows * n * n * sides.columns);
  for_row_ranges(from->rows, work, [&](std::int64_t begin, std::int64_t end) {
    const single_thread_scope one_thread;
    for (std::int64_t row = begin; row < end; ++row) {
      for (std::int64_t j = 0; j < sides.columns; ++j) {
        for (std::int64_t i = row * n; i < (row + 1) * n; ++i) {
          const T scaled = times(sides.alpha, sides.x[i + j * sides.ldx]);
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

// The storage that holds both sides of a symmetric matrix, and their schedule.
template <class Handle>
auto* whole_matrix(Handle& matrix, fill_mode fill) {
  return fill == fill_mode::full ? matrix.storage : triangle_of(matrix, fill);
}

// A step keeps the rest of each row. Along renumbered rows it has a copy of x behind them.
template <class I>
std::int64_t work_elements(const handle<I>& matrix, const solve_schedule<I>& schedule) {
  return std::int64_t{matrix.rows} + (schedule.row_place ? matrix.columns : 0);
}

// The sweeps of a step, given the first one. Its rest ends as A x where the product is asked for.
template <class T, class I>
void run_step(const schedule_use<I>& use, const group_update<T, I>& down, bool with_product,
              std::int64_t entries) {
  using update = group_update<T, I>;
  T* const x = down.out;
  const bool is_shared = use && down.schedule->threads > 1 && thread_budget() > 1;
  if (is_shared && down.rule == row_rule::relax && down.schedule->upper.apart.count > 0) {
    const update sums = {.schedule = down.schedule, .rule = row_rule::sum_upper, .in = nullptr, .out = x};
    for_row_ranges(down.schedule->group_count, lines_time<T>(0, entries),
                   [&](std::int64_t begin, std::int64_t end) { core::run(sums, begin, end); });
  }
  // rest := b - L x, x := inv(D) (rest - U x)
  run_sweep(use, down);
  // x := inv(D + U) rest
  run_sweep(use, update{down.schedule, row_rule::solve_upper, down.inverse, T(1), down.rest, x});
  if (!with_product) return;
  // rest := rest + L x, since rest is (D + U) x now
  const update product = {down.schedule, row_rule::add_lower, nullptr, T(1), x, down.rest};
  for_row_ranges(down.schedule->group_count, lines_time<T>(0, entries),
                 [&](std::int64_t begin, std::int64_t end) { core::run(product, begin, end); });
}

template <class T, class I>
status step_along_schedule(const handle<I>& matrix, const plan_node<I>& plan,
                           const gauss_seidel_step<T>& step) {
  const std::int64_t rows = matrix.rows;
  const auto scale_x = [&](std::int64_t begin, std::int64_t end) {
    spblas::scale(spblas::vector_lines(step.x + begin, end - begin), step.alpha);
  };
  if (rows == 0) {
    scale_x(0, matrix.columns);
    return status::success;
  }
  const storage<I>* const whole = whole_matrix(matrix, plan.how.fill);
  solve_schedule<I>& schedule = *schedule_of(whole);
  const schedule_use use(schedule);
  workspace<T> own;
  T* const rest = step.y && !schedule.row_place
                      ? step.y
                      : work_vector(use, schedule, work_elements(matrix, schedule), own);
  if (!rest) return status::no_memory;

  // No sweep writes the x of columns without a row.
  const bool from_zero = step.alpha == T(0) && matrix.columns == rows;
  if (step.alpha != T(1) && !from_zero)
    for_row_ranges(matrix.columns, transfer_time<T>(2 * matrix.columns), scale_x);
  using update = group_update<T, I>;
  const row_rule relax = from_zero ? row_rule::relax_from_zero : row_rule::relax;
  if (!schedule.row_place) {
    const T* const inverse = inverse_diagonal<T>(matrix, plan.how);
    run_step(use, update{&schedule, relax, inverse, T(1), step.b, step.x, rest}, step.y, whole->nnz);
    return status::success;
  }
  T* const x = rest + rows;
  copy_to_places(schedule, step.b, rest);
  if (!from_zero) copy_to_places(schedule, step.x, x);
  std::copy(step.x + rows, step.x + matrix.columns, x + rows);
  const T* const inverse = static_cast<const T*>(schedule.inverse);
  run_step(use, update{&schedule, relax, inverse, T(1), rest, x, rest}, step.y, whole->nnz);
  copy_to_rows(schedule, x, step.x);
  if (step.y) copy_to_rows(schedule, rest, step.y);
  return status::success;
}

template <class T, class I>
status step_along_rows(const handle<I>& matrix, const plan_node<I>& plan, const gauss_seidel_step<T>& step) {
  const storage<I>& whole = *whole_matrix(matrix, plan.how.fill);
  const I* const diagonal = whole.diagonal->lower_end ? nullptr : whole.diagonal->diag_pos;
  step_by_rows<T, I>(operand<T, I>(matrix.format, whole), interpretation{}, step, nullptr, diagonal);
  return status::success;
}

// The entries that the schedule for a fill is made from.
template <class T, class I>
triangle_pattern<I> scheduled_entries(const storage<I>& own, fill_mode fill) {
  if (fill != fill_mode::full) return side_of<T>(own, fill == fill_mode::lower);
  // A matrix that is called symmetric needn't store the mirror image of every entry.
  const row_view<I> rows(storage_format::csr, own);
  return {rows.row_start, -rows.base, rows.row_end, -rows.base, rows.col_index, rows.base};
}

// The diagonal of a storage, for a call that divides by it or not. Without reciprocals there is nothing to prepare.
template <class I>
status prepare_diagonal(handle<I>& matrix, storage<I>& of, const descriptor& how) {
  const status done = ensure_diagonal(matrix, of, how);
  if (done != status::success || how.diagonal != diagonal_kind::stored) return done;
  if (!can_divide_by_diagonal(of, how)) return status::invalid;
  return with_value_type(matrix.elements, status::unsupported, [&]<class T>() {
    return has_reciprocals<T>(of, how) ? status::success : status::unsupported;
  });
}

// The work vector of a schedule, and the diagonal in its order if the call divides by one.
template <class T, class I>
bool ensure_vectors(const handle<I>& matrix, const descriptor& how, solve_schedule<I>& schedule) {
  if (!schedule.work_vector)
    schedule.work_vector = workspace<T>(work_elements(matrix, schedule)).release_to_owner();
  if (!schedule.work_vector) return false;
  const T* const inverse = inverse_diagonal<T>(matrix, how);
  if (!schedule.row_place || !inverse || schedule.inverse) return true;
  workspace<T> renumbered(matrix.rows);
  if (!renumbered) return false;
  copy_to_places(schedule, inverse, renumbered.data());
  schedule.inverse = renumbered.release_to_owner();
  return true;
}

// Announced calls, counted in solves with one triangle by what is prepared for them. A step counts twice: it does the work
// of four, and has both sides prepared. A transposed solve counts half, as the triangle is completed for it.
struct announced_solves {
  double count;  // callers may announce as many as their integers hold
  std::int64_t rows;
  work_time each;  // on one thread

  // Whether threads save more than they need for a schedule. It takes them as long as so many solves, and they wait for
  // each other in its many short steps.
  bool pay_threads(int solves) const {
    constexpr work_time waits{1000};
    return rows > least_saved_rows && pays(count, each, shared_time(each), waits + solves * each);
  }
};

// Whether several threads share announced solves, along the schedule that stands or a new one.
template <class I>
bool suit_threads(const solve_schedule<I>* made, const announced_solves& solves) {
  return thread_budget() > 1 && (made ? made->threads > 1 : solves.pay_threads(3));
}

// Makes a schedule where there is none and several threads gain by it, or where its slices may gain one thread the share
// `gain()` of each call. It takes one thread as long as `cost` calls by rows, slices included. One that gains nothing isn't
// kept.
template <class I, class Gain>
status find_schedule(const triangle_pattern<I>& entries, const announced_solves& solves, I expected_calls,
                     int cost, const Gain& gain, solve_schedule<I>*& place, bool& is_faster) {
  const bool shared = suit_threads(place, solves);
  const bool suits_one_thread = expected_calls > cost && gain() * static_cast<double>(expected_calls) > cost;
  const auto saves_time = [&](const solve_schedule<I>* schedule) {
    return schedule && (suits_one_thread || (shared && schedule->threads > 1));
  };
  record_owner<solve_schedule<I>> made;
  status done = status::success;
  // Only threads may need new numbers of the rows, which take longer.
  if (!place && (shared || suits_one_thread))
    done = make_schedule(entries, solves.rows, solves.pay_threads(10), made);
  if (saves_time(made.get())) place = made.release();
  is_faster = saves_time(place);
  return done;
}

template <class T, class I>
status prepare_triangle(handle<I>& matrix, plan_node<I>& plan) {
  // More solves are worth sorted rows, and with several threads they may be worth a schedule.
  constexpr I few_calls = 3;
  constexpr int schedule_cost = 30, worth_a_triangle = 45;
  if (!find_regular_diagonal<T>(matrix, plan.how)) {
    const bool is_known = matrix.storage->diagonal && matrix.storage->diagonal->diag_pos;
    if (plan.expected_calls <= few_calls && !is_known) return check_diagonal<T>(matrix, plan.how);
    const status done = prepare_diagonal(matrix, *matrix.storage, plan.how);
    if (done != status::success) return done;
  }
  set_function(plan, substitute<T, I>);
  const fill_mode fill = plan.how.fill;
  // The place for the completed triangle may hold no more than a schedule.
  storage<I>*& keeper = triangle_of(matrix, fill);
  const bool may_have_schedule = matrix.memory == memory_hint::copies &&
                                 plan.expected_calls > (thread_budget() > 1 ? few_calls : schedule_cost);
  if (matrix.rows == 0 || (!schedule_of(keeper) && !may_have_schedule)) return status::success;
  if (!keeper) keeper = new_storage<I>().release();
  if (!keeper) return status::no_memory;

  const bool transposed = plan.op != operation::plain, lower = solves_lower(plan);
  const auto complete_rows = [&] {
    const status completed = ensure_triangle(matrix, fill);
    if (completed == status::success) set_function(plan, substitute<T, I, true>);
    return completed;
  };
  // Transposed solves run along rows that may be long where the stored ones are short. So these are completed first, or
  // only for several threads.
  const bool has_rows = !transposed || plan.expected_calls >= worth_a_triangle;
  status done = transposed && has_rows ? complete_rows() : status::success;
  if (done != status::success) return done;
  const auto solved = [&] { return side_of<T>(solved_storage(matrix, plan), lower); };
  const auto gain = [&] {
    return has_rows ? gain_of_slices(solved(), lower, matrix.rows, solve_costs) : 0.0;
  };
  const triangle_rows<T, I> stored = side_of<T>(*matrix.storage, fill == fill_mode::lower);
  solve_schedule<I>*& schedule = keeper->analysis->schedule;
  bool is_faster = false;
  const announced_solves solves = {(transposed ? 0.5 : 1.0) * plan.expected_calls, matrix.rows,
                                   lines_time<T>(matrix.rows, stored.entries(matrix.rows))};
  done = find_schedule<I>(stored, solves, plan.expected_calls, schedule_cost, gain, schedule, is_faster);
  if (done == status::success && is_faster && !has_rows) done = complete_rows();
  if (done != status::success || !is_faster) return done;
  done = prepare_diagonal(matrix, *matrix.storage, plan.how);
  if (done != status::success) return done;
  done = ensure_slices(*schedule, lower, solved());
  if (done == status::success && schedule->row_place && !ensure_vectors<T>(matrix, plan.how, *schedule))
    done = status::no_memory;
  if (done == status::success) set_function(plan, solve_along_schedule<T, I>);
  return done;
}

template <class I>
status prepare_csr_trsv(handle<I>& matrix, plan_node<I>& plan) {
  const descriptor& how = plan.how;
  const bool names_triangle = how.fill == fill_mode::lower || how.fill == fill_mode::upper;
  if (how.fill == fill_mode::full || how.type == matrix_type::general) return status::unsupported;
  if (matrix.rows != matrix.columns) return status::invalid;
  return with_value_type(matrix.elements, status::unsupported, [&]<class T>() {
    if (how.type != matrix_type::diagonal) {
      const bool is_served = names_triangle && plan.op != operation::conj_transposed;
      return is_served ? prepare_triangle<T>(matrix, plan) : ensure_sorted(matrix);
    }
    const status analysed = prepare_diagonal(matrix, *matrix.storage, how);
    if (analysed == status::success) set_function(plan, divide_by_diagonal<T, I>);
    return analysed;
  });
}

// Makes sure of all that a step along the schedule reads and writes.
template <class T, class I>
status ensure_step_slices(const handle<I>& matrix, const descriptor& how, solve_schedule<I>& schedule) {
  const storage<I>& whole = *whole_matrix(matrix, how.fill);
  if (!ensure_vectors<T>(matrix, how, schedule)) return status::no_memory;
  const status lower = ensure_slices(schedule, true, side_of<T>(whole, true));
  return lower == status::success ? ensure_slices(schedule, false, side_of<T>(whole, false)) : lower;
}

template <class I>
status prepare_csr_symgs(handle<I>& matrix, plan_node<I>& plan) {
  const descriptor& how = plan.how;
  if (how.type != matrix_type::symmetric || plan.op != operation::plain ||
      how.diagonal != diagonal_kind::stored) {
    return status::unsupported;
  }
  const bool is_whole = how.fill == fill_mode::full;
  if (is_whole ? matrix.rows > matrix.columns : matrix.rows != matrix.columns) return status::invalid;
  return with_value_type(matrix.elements, status::unsupported, [&]<class T>() {
    const announced_solves solves = {2.0 * plan.expected_calls, matrix.rows,
                                     lines_time<T>(matrix.rows, matrix.storage->nnz / (is_whole ? 2 : 1))};
    // How many steps make up for sorting the rows and finding the diagonal, or for completing the triangle.
    const I cost = suit_threads(schedule_of(whole_matrix(matrix, how.fill)), solves) ? 0 : is_whole ? 31 : 7;
    if (!(is_whole && find_regular_diagonal<T>(matrix, how))) {
      if (plan.expected_calls <= cost) return check_diagonal<T>(matrix, how);
      status done = prepare_diagonal(matrix, *matrix.storage, how);
      if (done == status::success && !is_whole) done = ensure_triangle(matrix, how.fill);
      if (done != status::success) return done;
    }
    storage<I>& whole = *whole_matrix(matrix, how.fill);
    if (!ensure_analysis_block(whole)) return status::no_memory;
    bool is_faster = matrix.rows == 0;
    if (!is_faster) {
      constexpr int schedule_cost = 9;
      const auto gain = [&] {
        double sum = -0.1;  // for what isn't foreseen
        for (const bool lower : {false, true})
          sum += gain_of_slices(side_of<T>(whole, lower), lower, matrix.rows, step_costs) / 2;
        return sum;
      };
      status done =
          find_schedule<I>(scheduled_entries<T>(*matrix.storage, how.fill), solves, plan.expected_calls,
                           schedule_cost, gain, whole.analysis->schedule, is_faster);
      if (done == status::success && is_faster) done = prepare_diagonal(matrix, *matrix.storage, how);
      if (done == status::success && is_faster)
        done = ensure_step_slices<T>(matrix, how, *whole.analysis->schedule);
      if (done != status::success) return done;
    }
    set_function(plan, is_faster ? step_along_schedule<T, I> : step_along_rows<T, I>);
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
  storage<I>& solved = transposed ? *matrix.transposed_storage : *matrix.storage;
  done = prepare_diagonal(matrix, solved, plan.how);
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
  plan->drop_functions();
  if (operand<char, I>(format, *matrix->storage).is_pattern()) return status::failed;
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
