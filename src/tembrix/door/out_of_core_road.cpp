/*
 * Factorises a matrix whose factor lies in a file, with only windows of its panels in memory, and
 * solves with that factor. Each factorisation cuts the supernodes into windows and runs a driver,
 * again with smaller windows where memory is refused. A single right-hand side can go along: its
 * forward sweep is then done in the same pass and waits in `forwarded_` for the next solve. Solves
 * gather b into x, sweep there and scatter in place.
 */
#include "src/tembrix/door/out_of_core_road.h"

#include <algorithm>
#include <utility>

#include "common/core/tuning.h"
#include "common/tembrix/builds.h"
#include "platform/os/resources.h"
#include "src/tembrix/ooc/drivers.h"

namespace ozr::tembrix::door {
namespace {

// Larger windows save hardly any time: sources are read ahead of their use, and mostly once.
template <class T, class Int>
int64_t usual_window_bytes(const problem<T, Int>& given) {
  // A fifth of the factor, but at most half of the free memory: for a factor of 10 GB with 3 GB
  // free, 1.5 GB rather than 2 GB.
  constexpr int64_t part_of_factor = 5;
  const factor_shape<Int> shape = given.structure.shape();
  // The offset one past the last supernode is the count of all values. Only LU has an upper part
  // to add.
  const int64_t values = shape.lower_offset(shape.supernodes + 1) +
                         (given.chosen.unsymmetric() ? shape.upper_offset(shape.supernodes + 1) : 0);
  return core::tuned("panel window bytes",
                     std::min<int64_t>(values * sizeof(T) / part_of_factor, os::free_memory() / 2));
}

// An LU panel has a lower and an upper side, so each of its places costs two elements of T.
template <class T, class Int>
window_plan plan_for(const problem<T, Int>& given, int64_t bytes) {
  return plan_windows(given.structure.shape(), given.structure.supernode_parent.data(),
                      sizeof(T) * (given.chosen.unsymmetric() ? 2 : 1), bytes);
}

// LU takes complete pivoting: the other driver neither replaces nor counts tiny pivots.
ooc_family family_of(const settings& chosen) {
  return chosen.unsymmetric() ? ooc_family::lu_complete
         : chosen.definite()  ? ooc_family::cholesky
                              : ooc_family::indefinite;
}

// The door's error for a driver's error word. Cholesky names the pivot that fails, and elsewhere none does with a
// threshold. Then `factorisation_failed` means a stop at the first or the last report.
int error_of_driver(int64_t word, bool means_stop) {
  // Both tests are upper bounds, so their order matters: the lowest words are door errors already
  // and pass unchanged, and only those above them can mean a window.
  if (word <= OZR_TEMBRIX_FILE_NOT_CREATED) return static_cast<int>(word);
  if (word <= not_in_window::target_rows) return OZR_TEMBRIX_WINDOW_TOO_SMALL;
  return word == factorisation_failed && means_stop ? OZR_TEMBRIX_STOPPED : error_of_launcher(word);
}

}  // namespace

template <class T, class Int>
out_of_core_road<T, Int>::out_of_core_road(problem<T, Int>& given)
    : given_(given), window_bytes_(usual_window_bytes(given)), factor_(given.tables()) {
  // Only now may these lists go, as `factor_` was made from the tables of the same analysis.
  // Nothing may read them from the analysis afterwards.
  analysis<Int>& a = given.structure;
  for (workspace<Int>* list : {&a.row_indices, &a.entry_value, &a.update_source, &a.update_rows}) *list = {};
  for (workspace<int64_t>* list : {&a.entry_target, &a.upper_entry_target}) *list = {};
  factor_.context.phase = OZR_TEMBRIX_FACTORISE_SOLVE;  // the other word decides about the forward sweep
}

template <class T, class Int>
void out_of_core_road<T, Int>::factorise(kept_factor<T, Int>& kept, const solve_request<T>& next_solve,
                                         Int message_level) {
  // A column swept with the old factor must not reach a solve with the new one, even if this run
  // fails.
  forwarded_ = {};
  // Two lists of n in one array, rows first and columns from n on. Later factorisations use it
  // again.
  if (!kept.pivots) kept.pivots = needed<Int>(2 * given_.order());
  // A driver has all its memory before it writes a panel. Where that is refused, smaller windows may do.
  for (window_plan plan = plan_for(given_, window_bytes_);;) {
    const int error = error_of([&] {
      factor_.use(plan);
      return run_driver(kept, next_solve, message_level);
    });
    if (error == OZR_TEMBRIX_NO_MEMORY) {
      // Half the bytes help only if they change the number of windows. If they don't, the same
      // plan would fail again, so the error goes to the caller. The smaller size is kept for later
      // factorisations.
      window_plan smaller = plan_for(given_, window_bytes_ / 2);
      if (smaller.windows != plan.windows) {
        window_bytes_ /= 2;
        plan = std::move(smaller);
        continue;
      }
    }
    return fail_unless(error == OZR_TEMBRIX_SUCCESS, error);
  }
}

template <class T, class Int>
int out_of_core_road<T, Int>::run_driver(kept_factor<T, Int>& kept, const solve_request<T>& next_solve,
                                         Int message_level) {
  auto call = factor_.factorisation(given_.arguments(kept));
  Int error = 0;
  call.given.error = &error;
  call.given.col_pivots = kept.pivots.data() + given_.order();
  call.given.message_level = message_level;

  workspace<T> column;
  const Int op = static_cast<Int>(op_of_control(next_solve.op));
  // With any other number of columns `column` stays empty, the driver gets no right-hand side, and
  // the solve makes both sweeps itself.
  if (next_solve.columns == 1) {
    column = needed<T>(given_.order());
    gather(next_solve, column.data());
  }
  factor_.context.holds_forward = !column;
  call.given.nrhs = 1;
  call.given.rhs = column.data();
  call.given.solve_op = &op;
  factorise_out_of_core(call.given, family_of(given_.chosen), given_.chosen.hermitian());
  // Kept only after success, so a failed run leaves nothing for a solve to pick up.
  if (error == 0) forwarded_ = std::move(column);
  return error == 0 ? OZR_TEMBRIX_SUCCESS
                    : error_of_driver(error, given_.chosen.definite() || call.given.pivot_threshold > 0);
}

template <class T, class Int>
void out_of_core_road<T, Int>::solve(const kept_factor<T, Int>& kept, const solve_request<T>& request) {
  // Moved out, so that it serves one solve; the next one starts from its own b. The first solve
  // must be the one announced to `factorise`, since its b isn't read again.
  const workspace<T> forwarded = std::move(forwarded_);
  auto call = factor_.solve({request.x, given_.order(), request.columns});
  const Int op = static_cast<Int>(op_of_control(request.op));
  call.given.solve_op = &op;
  call.given.stage = request.stage;
  call.given.row_interchanges = kept.form.kind != factor_kind::bunch_kaufman;
  call.given.row_pivots = kept.pivots.data();
  call.given.col_pivots = kept.pivots.data() + given_.order();

  // True where the forward sweep is still to be made.
  factor_.context.holds_forward = !forwarded;
  if (forwarded) {
    std::ranges::copy(forwarded, request.x);
  } else {
    gather(request, request.x);
  }
  solve_out_of_core(call.given, family_of(given_.chosen), given_.chosen.hermitian());
  if (factor_.context.error != 0) {
    // The file's own failure tells more than the driver's word. Where the store has none, the
    // error is reported as refused memory.
    const int cause = factor_.store.take_failure();
    throw failure{cause != 0 ? cause : OZR_TEMBRIX_NO_MEMORY};
  }
  scatter(request);
}

// Between two stages a vector is neither scaled nor matched.
template <class T, class Int>
vector_sides<real_of<T>, Int> out_of_core_road<T, Int>::sides_of(const solve_request<T>& request) const {
  return {given_.order(),
          given_.chosen.type,
          request.op,
          given_.structure.unpermuted_index.data(),
          given_.structure.match_perm.data(),
          given_.scaling.data()};
}

template <class T, class Int>
void out_of_core_road<T, Int>::gather(const solve_request<T>& request, T* to) const {
  // Scaling belongs to the forward step on the way in and to the backward step on the way out, so
  // a solve split into stages applies each once.
  const auto side = sides_of(request).way_in(given_.scaling && steps_of(request.stage).forward, false, 0);
  for (int64_t first = 0; first < given_.order() * request.columns; first += given_.order())
    side.gather(request.b + first, to + first);
}

template <class T, class Int>
void out_of_core_road<T, Int>::scatter(const solve_request<T>& request) const {
  const auto side = sides_of(request).way_out(given_.scaling && steps_of(request.stage).backward, false, 0);
  // One column of scratch serves all columns in turn.
  const workspace<T> work = needed<T>(given_.order());
  for (int64_t first = 0; first < given_.order() * request.columns; first += given_.order())
    side.scatter_in_place(request.x + first, work.data());
}

// The members are defined here and not in the header, so each pair of T and Int that callers use
// must be instantiated here.
#define OZR_INSTANTIATE(mark, field, Int, T) template class out_of_core_road<T, Int>;
OZR_FOR_TEMBRIX_ELEMENTS(OZR_INSTANTIATE)

}  // namespace ozr::tembrix::door
