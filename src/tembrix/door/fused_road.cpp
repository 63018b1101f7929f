/*
 * Runs the fused drivers on the door's own analysis and factors. Each call builds a driver_call,
 * which lends the records of the fused_state to a temporary handle, fills a control array of its
 * own and turns the drivers' error into the door's. Factorising, solving and refining differ in
 * the phase, the source of the pivoting rule and the arrays they pass. The solver record belongs
 * to the state and is written for each call, so calls on one state may not overlap.
 */
#include "src/tembrix/door/fused_road.h"

#include <algorithm>
#include <bit>

#include "common/core/tuning.h"
#include "common/tembrix/builds.h"
#include "common/tembrix/fused_variants.h"
#include "src/tembrix/fused_driver.h"

namespace ozr::tembrix::door {
namespace {

// The arguments of one call. The control array is its own: the door's contract isn't the
// drivers'.
template <class T, class Int>
class driver_call {
 public:
  driver_call(fused_state<T, Int>& state, const door_call<Int>& call, const solve_request<T>& request,
              Int pivoting, Int phase)
      : type_(call.type), phase_(phase), several_(request.columns > 1) {
    control[control::low_rank] = 1;
    control[control::matching] = state.given.chosen.matching;
    control[control::pivoting] = pivoting;
    control[control::solve_op] = static_cast<Int>(request.op);
    state.records.lend_to(handle_);
    // No argument carries the number of columns, so it goes by the shared record. A factorisation
    // without a solve sets it to 0.
    state.records.solver.rhs_count = static_cast<Int>(request.columns);
    arguments = {&call.factor_number,
                 &phase_,
                 control,
                 handle_.index_copy->ia,
                 handle_.index_copy->ja,
                 call.a,
                 &no_word_,
                 call.perm,
                 request.x,
                 request.b,
                 &handle_,
                 &call.message_level,
                 &error_};
  }
  // The argument list points at this object's control array, phase, handle and error word; in a
  // copy it would still lead to the original.
  driver_call(const driver_call&) = delete;

  // Both answer the door's error. There are no fused drivers in single precision.
  int drive() {
    if constexpr (is_double) {
      const int variant = fused_variant_for(type_, control[control::pivoting], control[control::solve_op]);
      factorise_and_solve<T>(variant, mode(), arguments);
    }
    return error_of_launcher(error_);
  }
  int refine() {
    if constexpr (is_double) refine_with_fused_factor<T>(mode(), arguments);
    return error_of_launcher(error_);
  }

  Int control[control::length] = {};
  fused_arguments<Int> arguments;

 private:
  static constexpr bool is_double = sizeof(real_of<T>) == sizeof(double);

  fused_mode mode() const { return {.sequential = false, .several = several_}; }

  int64_t type_, no_word_ = 0;
  Int phase_, error_ = 0;  // an early return leaves the word alone
  bool several_;
  pds_handle<Int> handle_{};
};

// A solve goes by the rule with which the factor was made.
template <class T, class Int>
Int pivoting_of(const kept_factor<T, Int>& kept) {
  return kept.form.kind == factor_kind::bunch_kaufman;
}

}  // namespace

template <class T, class Int>
void factorise_fused(fused_state<T, Int>& state, const door_call<Int>& call, const solve_request<T>& solved) {
  const Int phase = solved.columns > 0 ? OZR_TEMBRIX_FACTORISE_SOLVE : OZR_TEMBRIX_FACTORISE;
  const int error = error_of([&] {
    if (call.control[control::nan_test] != 0) state.given.copy.check_numbers(static_cast<const T*>(call.a));
    return driver_call<T, Int>(state, call, solved, call.control[control::pivoting], phase).drive();
  });
  if (error == 0) return;
  // After a failure the number counts as having no factor. The flag must fall first, since
  // show_factor passes the form on only while it is set. A failed check of the numbers ends here
  // too, as it runs inside error_of.
  state.factors[call.factor_number - 1].ready = false;
  state.show_factor(call.factor_number);
  throw failure{error};
}

template <class T, class Int>
void solve_fused(fused_state<T, Int>& state, const door_call<Int>& call, const solve_request<T>& request) {
  // The stage of the request is the index, so the order here must be that of the stage constants.
  constexpr Int phases[] = {OZR_TEMBRIX_SOLVE, OZR_TEMBRIX_FORWARD, OZR_TEMBRIX_DIAGONAL,
                            OZR_TEMBRIX_BACKWARD};
  // The drivers' later stages go on in x.
  if (!steps_of(request.stage).forward)
    std::copy_n(request.b, state.given.order() * request.columns, request.x);
  // Taken from the kept factor and not from the control array, which the caller may have changed
  // since the factorisation: Bunch-Kaufman gives 1, any other kind 0.
  const Int pivoting = pivoting_of(state.factors[call.factor_number - 1]);
  const int error = driver_call<T, Int>(state, call, request, pivoting, phases[request.stage]).drive();
  fail_unless(error == 0, error);
}

template <class T, class Int>
void refine_fused(fused_state<T, Int>& state, const door_call<Int>& call, const solve_request<T>& request) {
  const kept_factor<T, Int>& kept = state.factors[call.factor_number - 1];
  driver_call<T, Int> refinement(state, call, request, pivoting_of(kept), OZR_TEMBRIX_SOLVE);
  refinement.control[control::refinement_limit] = call.control[control::refinement_limit];
  // The caller's values needn't be there any more.
  refinement.arguments.ia = state.given.copy.rows().row_start.data();
  refinement.arguments.ja = state.given.copy.rows().col_index.data();
  // The kept values go with the pattern of the door's copy, so all three arguments are replaced
  // together; the constructor had paired the index copy with the caller's array.
  refinement.arguments.a = kept.matrix_values.data();
  const int error = refinement.refine();
  // Handed back before the error is judged, so the caller learns the number of steps even when the
  // refinement fails.
  call.control[control::refinement_steps] = refinement.control[control::refinement_steps];
  fail_unless(error == 0, error);
}

int64_t leaves_for_fused_drivers() {
  constexpr int64_t largest_team = 64;
  // The lower bound also keeps bit_floor from returning 0. A tuned 0 becomes 1, 6 is rounded down
  // to 4, and 100 is cut to 64.
  const int64_t leaves = std::clamp<int64_t>(core::tuned("leaves of the fused drivers", 1), 1, largest_team);
  return std::bit_floor(static_cast<uint64_t>(leaves));
}

#define OZR_INSTANTIATE_FIELD(Int, T)                                                                  \
  template void factorise_fused(fused_state<T, Int>&, const door_call<Int>&, const solve_request<T>&); \
  template void solve_fused(fused_state<T, Int>&, const door_call<Int>&, const solve_request<T>&);     \
  template void refine_fused(fused_state<T, Int>&, const door_call<Int>&, const solve_request<T>&);
#define OZR_INSTANTIATE(mark, field, Int, T) OZR_INSTANTIATE_FIELD(Int, T)
OZR_FOR_TEMBRIX_ELEMENTS(OZR_INSTANTIATE)

}  // namespace ozr::tembrix::door
