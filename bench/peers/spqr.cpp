// The same least-squares problems by another multifrontal QR, with its default ordering, over threaded BLAS.
#include <algorithm>
#include <suitesparse/SuiteSparseQR.hpp>

#include "bench/edge_meshes.h"

extern "C" void openblas_set_num_threads(int count);

namespace {

class solver {
 public:
  // The rows of the mesh are first stored as columns, which makes the transpose; transposing that
  // gives the matrix itself by columns. A mesh of 6 rows and 4 columns goes through a 4 by 6
  // matrix to a 6 by 4 one.
  solver(const ozr::bench::edge_mesh& mesh, int threads) {
    openblas_set_num_threads(threads);
    cholmod_l_start(&common_);
    cholmod_sparse* by_rows = cholmod_l_allocate_sparse(mesh.columns, mesh.rows, mesh.values.size(), true,
                                                        true, 0, CHOLMOD_REAL, &common_);
    std::ranges::copy(mesh.row_start, static_cast<SuiteSparse_long*>(by_rows->p));
    std::ranges::copy(mesh.col_index, static_cast<SuiteSparse_long*>(by_rows->i));
    std::ranges::copy(mesh.values, static_cast<double*>(by_rows->x));
    a_ = cholmod_l_transpose(by_rows, 1, &common_);
    // The transpose has its own arrays, so the first matrix can go.
    cholmod_l_free_sparse(&by_rows, &common_);
    b_ = cholmod_l_zeros(mesh.rows, 1, CHOLMOD_REAL, &common_);
    std::ranges::copy(mesh.b, static_cast<double*>(b_->x));
  }
  // The workspace in common_ is closed last, since the other releases still use it.
  ~solver() {
    SuiteSparseQR_free(&factors_, &common_);
    cholmod_l_free_sparse(&a_, &common_);
    for (cholmod_dense** vector : {&b_, &y_, &x_}) cholmod_l_free_dense(vector, &common_);
    cholmod_l_finish(&common_);
  }

  // Neither side looks for dead columns.
  bool reorder() {
    return (factors_ = SuiteSparseQR_symbolic<double>(SPQR_ORDERING_DEFAULT, false, a_, &common_));
  }
  bool factorize() { return SuiteSparseQR_numeric<double>(SPQR_NO_TOL, a_, factors_, &common_); }
  // Applies the transposed Q to b, then solves with R and undoes the column ordering to get x. It
  // needs both reorder() and factorize() before it; a failed first step returns false without
  // trying the second.
  bool solve() {
    y_ = SuiteSparseQR_qmult<double>(SPQR_QTX, factors_, b_, &common_);
    return y_ && (x_ = SuiteSparseQR_solve<double>(SPQR_RETX_EQUALS_B, factors_, y_, &common_));
  }

 private:
  cholmod_common common_;
  cholmod_sparse* a_;
  cholmod_dense *b_, *y_ = nullptr, *x_ = nullptr;
  SuiteSparseQR_factorization<double>* factors_ = nullptr;
};

const bool added = ozr::bench::measure_least_squares<solver>();

}  // namespace
