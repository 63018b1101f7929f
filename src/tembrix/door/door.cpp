// The front door of the direct solver on one process; ozr/tembrix.h tells its contract. It checks the
// whole call before it changes anything, picks the road for each factorisation and solve, and measures
// what comes back.
#include <algorithm>
#include <bit>
#include <memory>
#include <vector>

#include "common/core/tuning.h"
#include "common/tembrix/builds.h"
#include "src/tembrix/door/call_report.h"
#include "src/tembrix/door/door_call.h"
#include "src/tembrix/door/fused_state.h"
#include "src/tembrix/door/out_of_core_road.h"
#include "src/tembrix/door/refine.h"

namespace ozr::tembrix::door {
namespace {

// What run needs of a handle without knowing the element type: analyse picks that type once, and
// later calls reach it through these virtual methods. run calls check before factorise or solve,
// which rely on it for the range of factor_number and for arrays that are there.
template <class Int>
struct solver : local_owner {
  virtual void check(const door_call<Int>& call) const = 0;
  // These answer 0 or that the result is not accurate, and throw all other errors.
  virtual int factorise(const door_call<Int>& call) = 0;
  virtual int solve(const door_call<Int>& call, solution_figures& figures) = 0;
};

// The leaves of the fused drivers' subtree map. They gain nothing from more than one.
int64_t leaves_for_fused_drivers() {
  constexpr int64_t largest_team = 64;
  const int64_t leaves = std::clamp<int64_t>(core::tuned("leaves of the fused drivers", 1), 1, largest_team);
  // The subtree map takes a power of two, so the count is rounded down: 6 gives 4, and 100 is
  // first cut to 64.
  return std::bit_floor(static_cast<uint64_t>(leaves));
}

int64_t leaves_for(const settings& chosen) {
  constexpr int64_t least_shared_rows = 1100;  // with fewer the map takes longer than threads save
  if (chosen.out_of_core) return 1;
  // Any numbering of the supernodes will do for fused drivers with one leaf.
  const int64_t fused = chosen.suits_fused_drivers() ? leaves_for_fused_drivers() : 1;
  // The constructor of solver_of hands the same count to fused_state, so with several leaves the
  // analysis must use it too, whatever the size of the matrix.
  if (fused > 1) return fused;
  return chosen.n < least_shared_rows ? 1 : leaves_for_machine();
}

// Holds one analysis and the factors made with it, for one element type. The analysis is made in
// the constructor and serves all factors; each factor has its own values, pivot counts and ready
// mark, and is found at factor_number - 1.
template <class T, class Int>
class solver_of final : public solver<Int> {
 public:
  // Fills the handle's slots behind the first, where the fused drivers can work with it.
  solver_of(const settings& chosen, const door_call<Int>& call, pds_handle<Int>& handle)
      : problem_(chosen, call.ia, call.ja, static_cast<const T*>(call.a), call.perm, leaves_for(chosen)),
        factors_(chosen.factors_kept) {
    if (chosen.out_of_core) out_of_core_ = std::make_unique<out_of_core_road<T, Int>>(problem_);
    if (!chosen.suits_fused_drivers()) return;
    fused_ = std::make_unique<fused_state<T, Int>>(problem_, factors_, call.ia, call.ja,
                                                   leaves_for_fused_drivers());
    // The handle's slots then lead into this object, so the handle must have been released before
    // the constructor runs, as analyse does.
    fused_->records.lend_to(handle);
  }

  // The order matters: check_against proves that factor_number is in range before it serves as an
  // index here. A call that factorises needs no ready factor, since it makes one.
  void check(const door_call<Int>& call) const override {
    call.check_against(problem_.chosen);
    call.check_arrays(problem_.chosen, problem_.copy.given_entries());
    require(call.steps().factorise || factors_[call.factor_number - 1].ready,
            "factor_number: this one has no factor");
  }

  int factorise(const door_call<Int>& call) override {
    kept_factor<T, Int>& kept = factors_[call.factor_number - 1];
    const T* const a = static_cast<const T*>(call.a);
    const bool by_changes = call.follows_changes(problem_.chosen);
    // They need a factor that was made by the same pivot rule, and its counts.
    const bool goes_on = by_changes && kept.ready && kept.counts_of_supernode &&
                         kept.form == form_of_type(problem_.chosen.type, call.control[control::pivoting]);
    // Comes after goes_on, which reads the old mark. If anything below throws, the factor stays
    // unready, and check refuses a later solve with half-made values.
    set_ready(call, false);
    if (goes_on) {
      if (call.control[control::nan_test] != 0) problem_.copy.check_numbers(a);
      factorise_in_core<T, Int>(problem_, kept, nullptr, problem_.take_changes(a, kept));
    } else {
      problem_.take_values(a, call.control, kept);
      // Counts by supernode are kept only for calls that follow changes. The first such call finds
      // none, factorises everything and makes them; the next one with the same pivot rule can then
      // go on from this factor.
      if (by_changes) kept.counts_of_supernode = needed<pivot_counts>(problem_.structure.supernode_count);
      const solve_request<T> solved = call.steps().solve ? request_of(call) : solve_request<T>{};
      // The road out of core gets the solve of the same call here already, or an empty request if
      // there is none. In core x is passed on, as it takes the Schur block where one was asked
      // for.
      out_of_core_ ? out_of_core_->factorise(kept, solved, call.message_level)
                   : factorise_in_core(problem_, kept, static_cast<T*>(call.x));
    }
    set_ready(call, true);
    report_pivots(problem_.chosen, kept.counts, call.control);
    // With a Schur block this call can't solve as well, so no residual will judge the factor and
    // the replaced pivots have to. Otherwise the judgement is left to solve.
    return problem_.chosen.schur_mode != 0 ? unmeasured(kept.counts.replaced) : OZR_TEMBRIX_SUCCESS;
  }

  int solve(const door_call<Int>& call, solution_figures& figures) override {
    kept_factor<T, Int>& kept = factors_[call.factor_number - 1];
    const solve_request<T> request = request_of(call);
    // Set before the early return, so that a call without right sides also reports no steps rather
    // than the number the caller left there.
    call.control[control::refinement_steps] = 0;
    if (request.columns == 0) return OZR_TEMBRIX_SUCCESS;
    const int64_t values = product_of(problem_.order(), request.columns);

    solve_once(kept, request);
    const int error = request.is_whole() ? refined(call, request, figures) : unmeasured(kept.counts.replaced);
    // Only now may b be overwritten: refined still needs the right sides for its residuals. The
    // copy is made even when the result is that x may not be accurate.
    if (call.control[control::overwrite_rhs] != 0) std::copy_n(request.x, values, static_cast<T*>(call.b));
    return error;
  }

  // One plain solve, without refinement, error figures or any change to control. factor_number
  // counts from 1 and must be that of a ready factor; the operation, stage and partial mode keep
  // their defaults.
  void solve_unjudged(int64_t factor_number, int64_t columns, const void* b, void* x) const override {
    solve_once(factors_[factor_number - 1], {columns, static_cast<const T*>(b), static_cast<T*>(x)});
  }

  matrix_figures figures() const override {
    return {problem_.copy.given_entries(), problem_.structure.shape(), problem_.chosen};
  }

  // Sums the values of all kept factors, ready or not. Index tables aren't counted.
  int64_t factor_bytes() const override {
    int64_t elements = 0;
    for (const kept_factor<T, Int>& kept : factors_) elements += kept.lower.size() + kept.upper.size();
    return elements * sizeof(T);
  }

 private:
  solve_request<T> request_of(const door_call<Int>& call) const {
    return {call.nrhs,
            static_cast<const T*>(call.b),
            static_cast<T*>(call.x),
            call.control[control::solve_op],
            call.steps().stage,
            call.partial_mode(problem_.chosen)};
  }

  // Every change of the mark goes through here, so that what the fused drivers see of the factor
  // is renewed with it.
  void set_ready(const door_call<Int>& call, bool ready) {
    factors_[call.factor_number - 1].ready = ready;
    if (fused_) fused_->show_factor(call.factor_number);
  }

  // Picks the road.
  void solve_once(const kept_factor<T, Int>& kept, const solve_request<T>& request) const {
    out_of_core_ ? out_of_core_->solve(kept, request) : solve_in_core(problem_, kept, request);
  }

  // Gives refine two tools: the residual with the caller's matrix, and a correction that solves
  // again with the same factor. The correction leaves stage and partial mode at their defaults,
  // which is why solve comes here only for whole requests.
  int refined(const door_call<Int>& call, const solve_request<T>& request, solution_figures& figures) {
    kept_factor<T, Int>& kept = factors_[call.factor_number - 1];
    const auto residual = [&](int64_t op, int64_t columns, const auto* b, const auto* x, auto* r,
                              auto* sizes) {
      problem_.matrix(kept).residual(problem_.by_length, matrix_operation(op), columns, b, x, r, sizes);
    };
    const auto correction = [&](int64_t op, int64_t columns, const T* r, T* d) {
      solve_once(kept, {columns, r, d, op});
    };
    return refine(problem_.order(), request, call.control, residual, correction, kept.left_null, figures);
  }

  // The road out of core and the fused state are built from the problem and the factors, so they
  // stand after them: members are made in this order and destroyed in the reverse.
  problem<T, Int> problem_;
  std::vector<kept_factor<T, Int>> factors_;
  std::unique_ptr<out_of_core_road<T, Int>> out_of_core_;  // null in core
  std::unique_ptr<fused_state<T, Int>> fused_;             // null where the fused drivers don't suit
};

// Checks everything before release, so a refused call leaves the old analysis usable.
// check_pattern must come first, as only then may ia[n] be read for the number of entries. Once
// the old solver has gone, a failure while the new one is built leaves the handle without an
// analysis.
template <class Int>
void analyse(pds_handle<Int>& handle, const door_call<Int>& call) {
  const settings chosen = call.chosen_settings();
  call.check_pattern(chosen, 0, chosen.n);
  if (call.steps().factorise) call.check_against(chosen);
  call.check_arrays(chosen, call.ia[chosen.n] - call.ia[0]);
  release(handle);
  handle.owner = with_element(chosen, [&]<class T>(std::type_identity<T>) -> handle_owner* {
    return new solver_of<T, Int>(chosen, call, handle);
  });
}

// A release returns before steps, so it needs no control and no other argument than the handle and
// the phase. The report is made before the analysis because its clock starts there. The owner is
// looked up after it, since analyse replaces it; a call that only analyses skips the check for
// later phases.
template <class Int>
int run(void* slots, const door_call<Int>& call) {
  require(slots, "handle is null");
  auto& handle = *static_cast<pds_handle<Int>*>(slots);
  if (call.phase == OZR_TEMBRIX_RELEASE) {
    release(handle);
    return OZR_TEMBRIX_SUCCESS;
  }
  const phase_steps runs = call.steps();
  call_report report(call.message_level == 1);
  if (runs.analyse) analyse(handle, call);
  solver<Int>* const held = owner_of<solver<Int>>(handle);
  if (runs.analyse && report) report.analysed(held->figures());
  if (runs.factorise || runs.solve) {
    require(held, "handle: nothing has been analysed for it");
    held->check(call);
  }
  return run_phases(runs, held, call, report);
}

}  // namespace

// Defines the C entry for one width of integers. Whatever run throws becomes a failure inside
// failure_of, so no exception reaches a C or Fortran caller, and a null error only means that the
// result isn't stored.
#define OZR_EXPORT_DOOR(mark, Int)                                                                        \
  extern "C" OZR_API void ozr_pds_##mark##tembrix(                                                        \
      void* handle, const Int* factors_kept, const Int* factor_number, const Int* type, const Int* phase, \
      const Int* n, const void* a, const Int* ia, const Int* ja, const Int* perm, const Int* nrhs,        \
      Int* control, const Int* message_level, void* b, void* x, Int* error) {                             \
    const auto call = door_call<Int>::read(factors_kept, factor_number, type, phase, n, a, ia, ja, perm,  \
                                           nrhs, control, message_level, b, x);                           \
    const int result = call.explained(failure_of([&] { return run(handle, call); }));                     \
    if (error) *error = result;                                                                           \
  }
OZR_FOR_TEMBRIX_WIDTHS(OZR_EXPORT_DOOR)

}  // namespace ozr::tembrix::door
