// Eigenvalues of a sparse matrix, on all cores and on one.
#include "ozr/eigen.h"

#include "bench/eigenproblem.h"
#include "ozr/service.h"

namespace {

using namespace ozr::bench::eigenproblem;

void largest_eigenvalues(benchmark::State& state, int budget) {
  auto arrays = matrix();
  ozr_sparse_matrix_i4* const a = arrays.handle();
  std::int32_t parameters[OZR_EIGEN_PARAMETER_COUNT] = {}, found = 0;
  parameters[OZR_EIGEN_TOLERANCE] = tolerance_digits + 1;
  parameters[OZR_EIGEN_BASIS_SIZE] = basis_size;
  double values[wanted] = {}, residuals[wanted];
  ozr_serv_set_num_threads_local(budget);
  for (auto _ : state) {
    state.SetIterationTime(seconds_of(state, [&] {
      ozr_sparse_d_ev_i4("L", parameters, a, general, wanted, &found, values, nullptr, residuals);
      return values[wanted - 1];
    }));
  }
  ozr_serv_set_num_threads_local(0);
  ozr_sparse_destroy_i4(a);
}
BENCHMARK_CAPTURE(largest_eigenvalues, all_cores, 0)->Unit(benchmark::kMillisecond)->UseManualTime();
BENCHMARK_CAPTURE(largest_eigenvalues, one_thread, 1)->Unit(benchmark::kMillisecond)->UseManualTime();

}  // namespace
