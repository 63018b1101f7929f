// Eigenvalues of a sparse matrix, on all cores and on one.
#include "ozr/eigen.h"

#include "bench/eigenproblem.h"
#include "ozr/service.h"
#include "platform/wvt/test_hooks.h"

namespace {

using namespace ozr::bench::eigenproblem;

void largest_eigenvalues(benchmark::State& state, int budget) {
  auto arrays = matrix();
  ozr_sparse_matrix_i4* const a = arrays.handle();
  std::int32_t parameters[OZR_EIGEN_PARAMETER_COUNT] = {}, found = 0;
  parameters[OZR_EIGEN_TOLERANCE] = tolerance_digits + 1;
  parameters[OZR_EIGEN_BASIS_SIZE] = basis_size;
  // The zeros matter if the first solve fails without writing: seconds_of expects nearly 12 and
  // rejects a 0.
  double values[wanted] = {}, residuals[wanted];
  ozr_serv_set_num_threads_local(budget);
  for (auto _ : state) {
    state.SetIterationTime(seconds_of(state, [&] {
      ozr_sparse_d_ev_i4("L", parameters, a, general, wanted, &found, values, nullptr, residuals);
      // The last value is the largest, which seconds_of compares with the closed formula for the
      // grid.
      return values[wanted - 1];
    }));
  }
  // The limit belongs to the thread, so without this it would also slow later benchmarks that run
  // here.
  ozr_serv_set_num_threads_local(0);
  ozr_sparse_destroy_i4(a);
}
BENCHMARK_CAPTURE(largest_eigenvalues, all_cores, 0)->Unit(benchmark::kMillisecond)->UseManualTime();
BENCHMARK_CAPTURE(largest_eigenvalues, one_thread, 1)->Unit(benchmark::kMillisecond)->UseManualTime();

// The handles are made and destroyed within each call, so their cost is part of the measured time.
// Without a B the standard problem is solved.
bool find_smallest(smallest_values& problem, std::vector<double>& values) {
  ozr_sparse_matrix_i8* const a = problem.a.handle();
  ozr_sparse_matrix_i8* const b = problem.b ? problem.b->handle() : nullptr;
  const std::int64_t count = values.size();
  std::int64_t parameters[OZR_EIGEN_PARAMETER_COUNT] = {}, found = 0;
  parameters[OZR_EIGEN_TOLERANCE] = tolerance_digits + 1;
  // Only the town has a shift. The rows of its Laplacian add up to 0, so its smallest value is 0,
  // and an error relative to that means nothing.
  parameters[OZR_EIGEN_ABSOLUTE] = problem.shift != 0;
  std::vector<double> residuals(count);
  const int answer = b ? ozr_sparse_d_gv_i8("S", parameters, a, general, b, general, count, &found,
                                            values.data(), nullptr, residuals.data())
                       : ozr_sparse_d_ev_i8("S", parameters, a, general, count, &found, values.data(),
                                            nullptr, residuals.data());
  ozr_sparse_destroy_i8(a);
  ozr_sparse_destroy_i8(b);
  // Finding fewer values than asked for counts as a failure too.
  return answer == 0 && found == count;
}

// measure_smallest holds one of these around its loop, so the limit lasts for the whole solve.
struct one_core {
  wvt::thread_limit limit{1};
};
const bool added = measure_smallest<one_core>(find_smallest);

}  // namespace
