// The same eigenvalues by ARPACK, with this library's products. Its time is that of the best number of
// threads for its BLAS.
#include <arpack/arpack.h>
#include <dlfcn.h>

#include <algorithm>
#include <limits>
#include <thread>
#include <vector>

#include "bench/eigenproblem.h"

namespace {

using namespace ozr::bench::eigenproblem;

double largest_eigenvalue(ozr_sparse_matrix_i4* a, a_int n) {
  constexpr a_int work_size = basis_size * (basis_size + 8), exact_shifts = 1, restarts = 10000,
                  standard_problem = 1;
  const double tolerance = std::pow(10.0, -tolerance_digits);
  std::vector<double> residual(n), basis(n * basis_size), vectors(3 * n), work(work_size), values(wanted);
  a_int parameters[11] = {exact_shifts, 0, restarts, 1, 0, 0, standard_problem}, places[14] = {},
        selected[basis_size] = {};
  a_int request = 0, info = 0;
  ozr_sparse_set_mv_hint_i4(a, OZR_SPARSE_PLAIN, general, 100);
  ozr_sparse_optimize_i4(a);
  for (;;) {
    dsaupd_c(&request, "I", n, "LA", wanted, tolerance, residual.data(), basis_size, basis.data(), n,
             parameters, places, vectors.data(), work.data(), work_size, &info);
    if (request != 1 && request != -1) break;
    ozr_sparse_d_mv_i4(OZR_SPARSE_PLAIN, 1, a, general, &vectors[places[0] - 1], 0, &vectors[places[1] - 1]);
  }
  dseupd_c(false, "A", selected, values.data(), basis.data(), n, 0, "I", n, "LA", wanted, tolerance,
           residual.data(), basis_size, basis.data(), n, parameters, places, vectors.data(), work.data(),
           work_size, &info);
  return std::ranges::max(values);
}

void largest_eigenvalues(benchmark::State& state) {
  auto arrays = matrix();
  ozr_sparse_matrix_i4* const a = arrays.handle();
  // The system's BLAS may be one without threads.
  const auto set_threads = reinterpret_cast<void (*)(int)>(dlsym(RTLD_DEFAULT, "openblas_set_num_threads"));
  const int most_threads = set_threads ? static_cast<int>(std::thread::hardware_concurrency()) : 1;
  for (auto _ : state) {
    double best = std::numeric_limits<double>::infinity();
    for (int threads = 1; threads <= most_threads; threads *= 2) {
      if (set_threads) set_threads(threads);
      best = std::min(best, seconds_of(state, [&] { return largest_eigenvalue(a, arrays.rows); }));
    }
    state.SetIterationTime(best);
  }
  ozr_sparse_destroy_i4(a);
}
BENCHMARK(largest_eigenvalues)
    ->Name("largest_eigenvalues/all_cores")
    ->Unit(benchmark::kMillisecond)
    ->UseManualTime();

}  // namespace
