// The same systems by a multifrontal LU factorisation with its strategy for symmetric patterns, over
// threaded BLAS.
#include <suitesparse/umfpack.h>

#include "bench/irregular_systems.h"
#include "bench/peers/one_core.h"

namespace {

using namespace ozr::bench;

// It reads the rows as columns, which is the same matrix.
class solver {
 public:
  // Only pointers into the system are kept, so its arrays must stay in place while the solver
  // lives.
  explicit solver(const grid_system& system)
      : n_(system.a.rows),
        start_(system.a.row_start.data()),
        index_(system.a.col_index.data()),
        values_(system.a.values.data()),
        b_(system.b.data()) {
    // Writes the whole array of controls, so the choices below have to follow it.
    umfpack_dl_defaults(control_);
    control_[UMFPACK_STRATEGY] = UMFPACK_STRATEGY_SYMMETRIC;
    control_[UMFPACK_ORDERING] = UMFPACK_ORDERING_METIS;
  }
  ~solver() {
    umfpack_dl_free_numeric(&numeric_);
    umfpack_dl_free_symbolic(&symbolic_);
  }

  bool analyse() {
    return umfpack_dl_symbolic(n_, n_, start_, index_, values_, &symbolic_, control_, nullptr) == 0;
  }
  // Only a status of 0 counts as success; UMFPACK's warning of a singular matrix is positive and
  // so fails as well.
  bool factorise() {
    return umfpack_dl_numeric(start_, index_, values_, symbolic_, &numeric_, control_, nullptr) == 0;
  }
  bool solve(double* x) {
    // Takes the matrix again beside its factors, so the values must still be those that were
    // factorised.
    return umfpack_dl_solve(UMFPACK_A, start_, index_, values_, x, b_, numeric_, control_, nullptr) == 0;
  }

 protected:
  double control_[UMFPACK_CONTROL];

 private:
  const std::int64_t n_, *start_, *index_;
  const double *values_, *b_;
  void *symbolic_ = nullptr, *numeric_ = nullptr;
};

struct default_solver : solver {
  // Runs after the base constructor and so replaces its strategy and ordering with the library's
  // defaults.
  explicit default_solver(const grid_system& system) : solver(system) { umfpack_dl_defaults(control_); }
};

const bool added = measure_direct<solver>(direct_step::lu) && measure_slender<solver>(direct_step::lu) &&
                   measure_small<default_solver, one_core>(false);

}  // namespace
