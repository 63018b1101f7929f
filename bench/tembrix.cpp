// The direct solver through its front door, on all cores and on one.
#include "ozr/tembrix.h"

#include "bench/irregular_systems.h"
#include "ozr/service.h"
#include "platform/core/test_hooks.h"
#include "platform/wvt/test_hooks.h"
#include "src/tembrix/door/call_report.h"
#include "src/tembrix/door/door_call.h"

namespace {

using namespace ozr::bench;

// Measures the direct solver through its one entry point, which a phase number steers. solver
// keeps the handle and the control array from analysis through factorisation to solve, and
// releases the handle when it dies. The types derived from it hide analyse or factorise to limit
// the cores, to keep the factor out of core, or to refactorise after one changed value. Nothing is
// virtual: the measuring templates get the concrete type, and so call the hiding method.
class solver {
 public:
  explicit solver(grid_system& system) : system_(system) { control_[OZR_TEMBRIX_ZERO_BASED] = 1; }
  ~solver() { call(OZR_TEMBRIX_RELEASE); }

  bool analyse() { return call(OZR_TEMBRIX_ANALYSE); }
  bool factorise() { return call(OZR_TEMBRIX_FACTORISE); }
  bool solve(double* x) { return call(OZR_TEMBRIX_SOLVE, x); }

  // Reads the size from the object behind the first handle slot, so it needs a handle that the
  // earlier phases have filled. solver_out_of_core asks only after a factorisation.
  std::int64_t factor_bytes() const {
    return static_cast<ozr::tembrix::door::handle_owner*>(handle_[0])->factor_bytes();
  }
  void go_out_of_core() { control_[OZR_TEMBRIX_OUT_OF_CORE] = 2; }
  void list_first_row() { control_[OZR_TEMBRIX_CHANGED_ROWS] = 1; }
  // A reference into the system itself, not a copy, so a change through it reaches the next call.
  double& first_value() { return system_.a.values[0]; }

 private:
  // Every phase goes through here with the full argument list. x stays null except in a solve, and
  // a nonzero error becomes false.
  bool call(std::int64_t phase, double* x = nullptr) {
    // The list goes along with every call, but only list_first_row sets the control that belongs
    // to it.
    const std::int64_t one = 1, quiet = 0, first_row[] = {1, 0, 0};
    const std::int64_t type = system_.definite ? OZR_TEMBRIX_REAL_DEFINITE : OZR_TEMBRIX_REAL_UNSYMMETRIC;
    const auto& a = system_.a;
    // b holds its columns one after another, so its length gives their number: 3000 values for
    // 1000 rows are 3 columns.
    const std::int64_t columns = system_.b.size() / a.rows;
    std::int64_t error = 0;
    ozr_pds_tembrix(handle_, &one, &one, &type, &phase, &a.rows, a.values.data(), a.row_start.data(),
                    a.col_index.data(), first_row, &columns, control_, &quiet, system_.b.data(), x, &error);
    return error == 0;
  }

  grid_system& system_;
  // Must start as zeros, which marks a handle not yet in use, and must then be passed unchanged
  // from phase to phase.
  void* handle_[64] = {};
  std::int64_t control_[64] = {};
};

// Wraps the limit so that a default-constructed object already carries it, which also lets the
// type serve as a template argument below.
struct one_core {
  wvt::thread_limit limit{1};
};

struct solver_on_one_core : solver {
  using solver::solver;
  bool factorise() {
    // Lives until the factorisation has returned, so the limit covers all of it and nothing after
    // it.
    const one_core alone;
    return solver::factorise();
  }
};

// With windows of a quarter of the factor, whose size a factorisation in memory tells.
struct solver_out_of_core : solver_on_one_core {
  using solver_on_one_core::solver_on_one_core;
  bool analyse() {
    // Naming solver:: bypasses the one-core factorise of the base class. This trial run only
    // serves to learn the factor size, so it may use all cores.
    if (!solver::analyse() || !solver::factorise()) return false;
    // A factor of 400 MB gives windows of 100 MB. The object lives to the end of the method, so it
    // is in place during the second analysis.
    const ozr_core::tuned_answer windows("panel window bytes", factor_bytes() / 4);
    // Must follow the trial factorisation, which is meant to run in memory.
    go_out_of_core();
    return solver::analyse();
  }
};

// The first call with a list factorises everything.
struct fused_solver : solver {
  explicit fused_solver(grid_system& system) : solver(system) { list_first_row(); }
};

struct solver_of_changed_row : fused_solver {
  using fused_solver::fused_solver;
  // Factorises once with the first value raised by 1, then puts the value back. The factorisation
  // that follows on this handle therefore meets a matrix that differs from the factored one in
  // that value alone.
  bool analyse() {
    first_value() += 1;
    const bool right = solver::analyse() && factorise();
    // Runs after a failure too, so the shared system keeps its values.
    first_value() -= 1;
    return right;
  }
};

// A registration that returned false would skip all those after it.
const bool added = measure_direct<solver>(direct_step::analysis) &&
                   measure_direct<solver>(direct_step::cholesky) && measure_direct<solver>(direct_step::lu) &&
                   measure_slender<solver>(direct_step::cholesky) &&
                   measure_slender<solver>(direct_step::lu) &&
                   measure_direct<solver_on_one_core>(direct_step::cholesky, "_one_core") &&
                   measure_direct<solver_on_one_core>(direct_step::lu, "_one_core") &&
                   measure_direct<fused_solver>(direct_step::cholesky, "_fused") &&
                   measure_direct<fused_solver>(direct_step::lu, "_fused") &&
                   measure_direct<solver_of_changed_row>(direct_step::cholesky, "_changed_row") &&
                   measure_direct<solver_out_of_core>(direct_step::cholesky, "_out_of_core") &&
                   measure_direct<solver_out_of_core>(direct_step::lu, "_out_of_core") &&
                   measure_small<solver, one_core>(true) && measure_irregular<solver, one_core>() &&
                   measure_newton<solver>();

// Sets the budget of this thread to 1 and keeps the previous one, which the call returns, to
// restore it at the end of the scope.
struct budget_of_one {
  int before = ozr_serv_set_num_threads_local(1);
  ~budget_of_one() { ozr_serv_set_num_threads_local(before); }
};

using solves = direct_solves<solver>;
// The same two sizes are registered again under the budget of one, so each has a partner to
// compare with.
const bool solves_added = solves::measure(1) && solves::measure(16) &&
                          solves::measure<budget_of_one>(1, "_one_core") &&
                          solves::measure<budget_of_one>(16, "_one_core");

}  // namespace
