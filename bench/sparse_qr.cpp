// Least squares by sparse QR.
#include "ozr/sparse_qr.h"

#include "bench/edge_meshes.h"
#include "ozr/service.h"

namespace {

// Wraps a sparse QR handle in the steps that the least squares benchmark is given: reorder,
// factorize and solve, each telling whether the library reported success. They build on one
// another through the one handle, so they have to be called in that order. The constructor sets
// the thread budget and the destructor clears it.
class solver {
 public:
  // The handle is made from pointers into the mesh and mesh_ is a reference, so the mesh has to
  // outlive the solver.
  solver(ozr::bench::edge_mesh& mesh, int threads) : mesh_(mesh), x_(mesh.columns) {
    ozr_serv_set_num_threads_local(threads);
    ozr_sparse_d_create_csr_i8(&matrix_, 0, mesh.rows, mesh.columns, mesh.row_start.data(),
                               mesh.row_start.data() + 1, mesh.col_index.data(), mesh.values.data());
  }
  ~solver() {
    ozr_sparse_destroy_i8(matrix_);
    ozr_serv_set_num_threads_local(0);
  }

  bool reorder() {
    return ozr_sparse_qr_reorder_i8(matrix_, {OZR_SPARSE_GENERAL, 0, 0}) == OZR_SPARSE_SUCCESS;
  }
  bool factorize() { return ozr_sparse_d_qr_factorize_i8(matrix_, nullptr) == OZR_SPARSE_SUCCESS; }
  bool solve() {
    return ozr_sparse_d_qr_solve_i8(OZR_SPARSE_PLAIN, matrix_, nullptr, OZR_SPARSE_COLUMN_MAJOR, 1, x_.data(),
                                    mesh_.columns, mesh_.b.data(), mesh_.rows) == OZR_SPARSE_SUCCESS;
  }

 private:
  const ozr::bench::edge_mesh& mesh_;
  std::vector<double> x_;
  ozr_sparse_matrix_i8* matrix_ = nullptr;
};

const bool added = ozr::bench::measure_least_squares<solver>();

}  // namespace
