// Small systems by an LU factorisation that works entry by entry.
#include <suitesparse/klu.h>

#include "bench/irregular_systems.h"
#include "bench/peers/one_core.h"

namespace {

using namespace ozr::bench;

// It reads the rows as columns, which is the same matrix.
class solver {
 public:
  // Keeps references only, so the system must outlive the solver.
  explicit solver(grid_system& system) : a_(system.a), b_(system.b) { klu_l_defaults(&common_); }
  ~solver() {
    klu_l_free_numeric(&numeric_, &common_);
    klu_l_free_symbolic(&symbolic_, &common_);
  }

  bool analyse() {
    return (symbolic_ = klu_l_analyze(a_.rows, a_.row_start.data(), a_.col_index.data(), &common_));
  }
  // The first call chooses pivots. Later ones find numeric_ set and recompute the numbers with the
  // same pivots and pattern, so between calls the values in a_ may change but its structure may
  // not. analyse() has to come first.
  bool factorise() {
    if (numeric_)
      return klu_l_refactor(a_.row_start.data(), a_.col_index.data(), a_.values.data(), symbolic_, numeric_,
                            &common_);
    return (numeric_ = klu_l_factor(a_.row_start.data(), a_.col_index.data(), a_.values.data(), symbolic_,
                                    &common_));
  }
  bool solve(double* x) {
    // KLU solves in place: x goes in as the right-hand side and comes out as the solution.
    std::ranges::copy(b_, x);
    return klu_l_solve(symbolic_, numeric_, a_.rows, 1, x, &common_);
  }

 private:
  csr_arrays<std::int64_t>& a_;
  const std::vector<double>& b_;
  klu_l_common common_;
  klu_l_symbolic* symbolic_ = nullptr;
  klu_l_numeric* numeric_ = nullptr;
};

const bool added = measure_small<solver, one_core>(false) && measure_newton<solver>();

}  // namespace
