// The same systems by another supernodal Cholesky factorisation, over threaded BLAS.
#include <omp.h>
#include <suitesparse/cholmod.h>

#include "bench/irregular_systems.h"
#include "bench/peers/one_core.h"

namespace {

using namespace ozr::bench;

class solver {
 public:
  // Rows of the upper triangle are columns of the lower one.
  explicit solver(const grid_system& system) {
    // Its own few parallel loops would fight the threads of the BLAS, and take ten times as long.
    omp_set_max_active_levels(0);
    cholmod_l_start(&common_);
    common_.supernodal = CHOLMOD_SUPERNODAL;
    common_.nmethods = 1;
    common_.method[0].ordering = CHOLMOD_METIS;
    const auto& a = system.a;
    a_ = cholmod_l_allocate_sparse(a.rows, a.rows, a.values.size(), true, true, -1, CHOLMOD_REAL, &common_);
    std::ranges::copy(a.row_start, static_cast<SuiteSparse_long*>(a_->p));
    std::ranges::copy(a.col_index, static_cast<SuiteSparse_long*>(a_->i));
    std::ranges::copy(a.values, static_cast<double*>(a_->x));
    b_ = cholmod_l_zeros(a.rows, 1, CHOLMOD_REAL, &common_);
    std::ranges::copy(system.b, static_cast<double*>(b_->x));
    r_ = cholmod_l_zeros(a.rows, 1, CHOLMOD_REAL, &common_);
  }
  ~solver() {
    cholmod_l_free_factor(&factor_, &common_);
    cholmod_l_free_sparse(&a_, &common_);
    for (cholmod_dense** vector : {&b_, &r_, &x_}) cholmod_l_free_dense(vector, &common_);
    cholmod_l_finish(&common_);
  }

  bool analyse() { return (factor_ = cholmod_l_analyze(a_, &common_)); }
  bool factorise() { return cholmod_l_factorize(a_, factor_, &common_); }
  // The library measures each solution that it gives, so this finds what x leaves, r = b - A x.
  bool solve(double* x) {
    cholmod_l_free_dense(&x_, &common_);
    x_ = cholmod_l_solve(CHOLMOD_A, factor_, b_, &common_);
    if (!x_) return false;
    std::copy_n(static_cast<double*>(x_->x), x_->nrow, x);
    double minus_one[] = {-1, 0}, one[] = {1, 0};
    cholmod_l_copy_dense2(b_, r_, &common_);
    cholmod_l_sdmult(a_, 0, minus_one, one, x_, r_, &common_);
    return cholmod_l_norm_dense(r_, 0, &common_) < 1e-9;
  }

 protected:
  cholmod_common common_;

 private:
  cholmod_sparse* a_;
  cholmod_dense *b_, *r_, *x_ = nullptr;
  cholmod_factor* factor_ = nullptr;
};

struct default_solver : solver {
  explicit default_solver(const grid_system& system) : solver(system) { cholmod_l_defaults(&common_); }
};

const bool added =
    measure_small<default_solver, one_core>(true) && measure_irregular<default_solver, one_core>() &&
    measure_direct<solver>(direct_step::analysis) && measure_direct<solver>(direct_step::cholesky) &&
    measure_slender<solver>(direct_step::cholesky) && direct_solves<solver>::measure(1);

}  // namespace
