/*
 * Factorises a matrix and solves with it while the panels stay in a file and only windows of them
 * are in memory. The constructor sizes the windows by the free memory and then empties analysis
 * lists in the problem. factorise takes a single right-hand side along, so that the forward sweep
 * happens on the way, and keeps the result for the next solve; otherwise solve does both sweeps
 * itself. Both fill an argument structure, and run_driver picks the driver by element type,
 * integer width and matrix family and calls it by name.
 */
#include "platform/core/tembrix/ooc/road.h"

#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <string>
#include <type_traits>
#include <utility>

#include "common/tembrix/builds.h"

namespace ozr_core::tembrix {
namespace {

// What the system can hand out without swapping, cached files included, within the limit of a container.
int64_t free_memory() {
  int64_t bytes = int64_t{sysconf(_SC_AVPHYS_PAGES)} * sysconf(_SC_PAGESIZE), number = 0;
  std::ifstream figures("/proc/meminfo");
  for (std::string word; figures >> word;) {
    // The figure is in units of 1024 bytes: 8000000 means 8192000000 bytes. Without this entry the
    // count of free pages stands.
    if (word == "MemAvailable:" && figures >> number) bytes = number * 1024;
  }
  // Without a limit the file holds the word "max", which doesn't parse as a number, so bytes stays
  // as it is.
  if (std::ifstream("/sys/fs/cgroup/memory.max") >> number) bytes = std::min(bytes, number);
  return bytes;
}

template <class T, class Int>
window_plan plan_for(const problem<T, Int>& given) {
  // An unsymmetric matrix has a lower and an upper panel for each supernode, hence twice the bytes
  // for an element.
  return plan_windows(given.structure.shape(), given.structure.supernode_parent.data(),
                      sizeof(T) * (given.chosen.unsymmetric() ? 2 : 1),
                      tuned("panel window bytes", free_memory() / 2));
}

// LU takes complete pivoting: the other driver neither replaces nor counts tiny pivots.
ooc_family family_of(const settings& chosen) {
  return chosen.unsymmetric() ? ooc_family::lu_complete
         : chosen.definite()  ? ooc_family::cholesky
                              : ooc_family::indefinite;
}

template <class Result, class... Arguments>
Result call_layer(const char* name, Arguments... arguments) {
  // The function's type is built from the arguments as they are passed, so the compiler can't
  // check them against the driver. Each must have exactly the type that the driver expects, an Int
  // and not an int.
  return layer_step<Result (*)(Arguments...)>("%s", name)(arguments...);
}

// Has a pointer type of its own because call_layer would deduce std::nullptr_t from a bare
// nullptr.
constexpr const void* unread = nullptr;

// Both run the driver that suits the matrix.
#define OZR_PASS(name) argument_of(given.name)
// Expands once for each driver inside run_driver and uses its T, Int, chosen and given. Other
// widths and elements drop out at compile time; family and hermitian are compared at run time. If
// nothing suits, control falls through to the throw.
#define OZR_CALL_IF_SUITED(Width, Element, family, is_hermitian, Result, name, LIST)   \
  if constexpr (std::is_same_v<Int, Width> && std::is_same_v<T, Element>) {            \
    if (family_of(chosen) == ooc_family::family && chosen.hermitian() == is_hermitian) \
      return call_layer<Result>(name, LIST(OZR_PASS, unread));                         \
  }
#define OZR_FACTORISE(mark, Width, Element, family, hermitian, factorisation, solve) \
  OZR_CALL_IF_SUITED(Width, Element, family, hermitian, Int,                         \
                     "ozr_pds_" #mark #factorisation "_ooc_omp_tembrix", OZR_OOC_FACTOR_##family)
#define OZR_SOLVE(mark, Width, Element, family, hermitian, factorisation, solve)                      \
  OZR_CALL_IF_SUITED(Width, Element, family, hermitian, void, "ozr_pds_" #mark #solve "_ooc_tembrix", \
                     OZR_OOC_SOLVE_##family)
#define OZR_FACTORISATIONS(mark, Width, R) OZR_FOR_OOC_DRIVERS(OZR_FACTORISE, mark, Width, R)
#define OZR_SOLVES(mark, Width, R) OZR_FOR_OOC_DRIVERS(OZR_SOLVE, mark, Width, R)

template <class T, class Int>
Int run_driver(const settings& chosen, const ooc_factor_arguments<T, Int>& given) {
  OZR_FOR_TEMBRIX_BUILDS(OZR_FACTORISATIONS)
  throw failure{OZR_TEMBRIX_WRONG_CALL};
}

template <class T, class Int>
void run_driver(const settings& chosen, const ooc_solve_arguments<T, Int>& given) {
  OZR_FOR_TEMBRIX_BUILDS(OZR_SOLVES)
  throw failure{OZR_TEMBRIX_WRONG_CALL};
}

// The door's error for a driver's error word. Only a threshold of zero lets a pivot fail outside Cholesky;
// otherwise that word means a stop at the first or the last report.
int error_of_driver(int64_t word, bool has_threshold) {
  // Both bounds are open downwards, so their order counts. Words up to the first are door errors
  // already and pass unchanged.
  if (word <= OZR_TEMBRIX_FILE_NOT_CREATED) return static_cast<int>(word);
  if (word <= not_in_window::target_rows) return OZR_TEMBRIX_WINDOW_TOO_SMALL;
  return word == factorisation_failed && has_threshold ? OZR_TEMBRIX_STOPPED : error_of_launcher(word);
}

template <class T, class Int>
std::string vector_step(const char* step) {
  return std::string("ozr_pds_") + width_mark<Int> + precision_mark<T> + (ozr::is_complex<T> ? "c_" : "") +
         step;
}

}  // namespace

template <class T, class Int>
out_of_core_road<T, Int>::out_of_core_road(problem<T, Int>& given)
    : given_(given), factor_(given.tables(), plan_for(given)) {
  // factor_ has been built from the tables by now. The lists are emptied in the caller's problem,
  // so nothing may read them there afterwards.
  analysis<Int>& a = given.structure;
  for (workspace<Int>* list :
       {&a.row_indices, &a.entry_value, &a.entry_row_scale, &a.update_source, &a.update_rows})
    *list = {};
  for (workspace<int64_t>* list : {&a.entry_target, &a.upper_entry_target}) *list = {};
  factor_.context.phase = OZR_TEMBRIX_FACTORISE_SOLVE;  // the other word decides about the forward sweep
}

template <class T, class Int>
void out_of_core_road<T, Int>::factorise(kept_factor<T, Int>& kept, const solve_request<T>& next_solve,
                                         Int message_level) {
  // Dropped first, so that a solve after a failed factorisation can't pick up an old vector.
  forwarded_ = {};
  if (!kept.pivots) kept.pivots = needed<Int>(2 * given_.order());
  auto call = factor_.factorisation(given_.arguments(kept, {}));
  Int error = 0;
  call.given.error = &error;
  // Row pivots fill the first n entries and column pivots the next n; solve splits the array the
  // same way.
  call.given.col_pivots = kept.pivots.data() + given_.order();
  call.given.message_level = message_level;

  workspace<T> column;
  const Int op = static_cast<Int>(op_of_control(next_solve.op));
  // Only a single column goes along. With more, column stays empty, the driver gets a null
  // right-hand side, and holds_forward leaves the forward sweep to solve.
  if (next_solve.columns == 1) {
    column = needed<T>(given_.order());
    gather(next_solve, column.data());
  }
  factor_.context.holds_forward = !column;
  call.given.nrhs = 1;
  call.given.rhs = column.data();
  call.given.solve_op = &op;
  run_driver(given_.chosen, call.given);
  fail_unless(error == 0, error_of_driver(error, call.given.pivot_threshold > 0));
  forwarded_ = std::move(column);
}

template <class T, class Int>
void out_of_core_road<T, Int>::solve(const kept_factor<T, Int>& kept, const solve_request<T>& request) {
  // Taken out, so it serves one solve only. That solve must be the request that factorise was
  // given, since its b isn't read again.
  const workspace<T> forwarded = std::move(forwarded_);
  auto call = factor_.solve({request.x, given_.order(), request.columns});
  const Int op = static_cast<Int>(op_of_control(request.op));
  call.given.solve_op = &op;
  call.given.stage = request.stage;
  call.given.row_interchanges = kept.form.kind != factor_kind::bunch_kaufman;
  call.given.row_pivots = kept.pivots.data();
  call.given.col_pivots = kept.pivots.data() + given_.order();

  factor_.context.holds_forward = !forwarded;
  if (forwarded) {
    std::ranges::copy(forwarded, request.x);
  } else {
    gather(request, request.x);
  }
  run_driver(given_.chosen, call.given);
  // The driver's context only tells that something failed; the store knows which code a service
  // threw. If it has none, the failure is put down to memory.
  const int cause = factor_.store.last_failure;
  fail_unless(factor_.context.error == 0, cause != 0 ? cause : OZR_TEMBRIX_NO_MEMORY);
  scatter(request);
}

// Between two stages a vector is neither scaled nor matched.
template <class T, class Int>
void out_of_core_road<T, Int>::gather(const solve_request<T>& request, T* to) const {
  const Int one = 1, zero = 0, n = given_.order(), type = given_.chosen.type, columns = request.columns,
            op = request.op;
  const Int scaled = given_.scaling && steps_of(request.stage).forward;
  // The temporary string lives until the whole call is over, so c_str() stays valid. Scalars go by
  // address, hence the named constants.
  call_layer<void>(vector_step<T, Int>("psol_fwgath_tembrix_hvy").c_str(), &one, &n, &type, &columns, to,
                   request.b, given_.structure.unpermuted_index.data(), given_.structure.match_perm.data(),
                   given_.scaling.data(), &scaled, &zero, &one, &op);
}

template <class T, class Int>
void out_of_core_road<T, Int>::scatter(const solve_request<T>& request) const {
  const Int one = 1, zero = 0, n = given_.order(), type = given_.chosen.type, columns = request.columns,
            op = request.op;
  const Int scaled = given_.scaling && steps_of(request.stage).backward, in_place = 0;
  Int threads = 1;
  // One vector of n entries goes with the single thread set above.
  const workspace<T> work = needed<T>(n);
  call_layer<void>(vector_step<T, Int>("psol_bwscat_tembrix_hvy").c_str(), &in_place, &threads, &n, &type,
                   &columns, request.x, unread, work.data(), given_.structure.unpermuted_index.data(),
                   given_.scaling.data(), given_.structure.match_perm.data(), &columns, &scaled, &zero, &one,
                   &op);
}

// The member templates are defined only here, so other sources can link only to the types
// instantiated below.
#define OZR_INSTANTIATE(mark, field, Int, T) template class out_of_core_road<T, Int>;
OZR_FOR_TEMBRIX_ELEMENTS(OZR_INSTANTIATE)

}  // namespace ozr_core::tembrix
