// Poisson solves: all stages beside the transforms alone, on all cores and on one.
#include "bench/sine_transforms.h"
#include "ozr/service.h"
#include "tests/pdepl/grid_problem.h"

namespace {

using ozr::test::extent;

void run_stages(benchmark::State& state, const std::vector<extent>& extents, bool with_solve, int budget) {
  ozr::test::grid_problem<double> problem(extents, 0);
  problem.block[OZR_PDEPL_ALLOW_SINGULAR] = 1;
  std::vector<double> right_side(problem.grid.size());
  for (size_t i = 0; i < right_side.size(); ++i) right_side[i] = std::sin(i % 1009);
  // The call returns the budget in force before, which is put back after the loop so that later
  // benchmarks are not affected.
  const int previous = ozr_serv_set_num_threads_local(budget);
  int64_t round = 0;
  for (auto _ : state) {
    // Every solve magnifies the low modes: start anew long before they overflow.
    if (round++ % 32 == 0) {
      // Round 0 comes here too and fills the grid for the first time. The copy is not timed.
      state.PauseTiming();
      std::ranges::copy(right_side, problem.grid.begin());
      state.ResumeTiming();
    }
    // Without the solve, just the forward and inverse transforms run; the sum is 0 when both
    // report 0.
    const int64_t status =
        with_solve ? problem.run_all() : problem.run(problem.forward) + problem.run(problem.inverse);
    if (status != 0) state.SkipWithError("a stage failed");
  }
  ozr_serv_set_num_threads_local(previous);
}

// Registers three runs for each of four grids, with names such as poisson/2d_1024_dd/all.
// RegisterBenchmark keeps copies of the arguments, so the local extents may go when the function
// returns.
bool measure_stages() {
  for (const std::string ends : {"dd", "pp"}) {
    const std::vector<extent> flat(2, {1024, ends}), cube(3, {128, ends});
    for (const auto& [grid, extents] : {std::pair("2d_1024_", flat), std::pair("3d_128_", cube)}) {
      const auto add = [&](const char* stages, bool with_solve, int budget) {
        benchmark::RegisterBenchmark(("poisson/" + (grid + ends) + stages).c_str(), run_stages, extents,
                                     with_solve, budget)
            ->UseRealTime()
            ->Unit(benchmark::kMillisecond);
      };
      add("/all", true, 0);
      add("/transforms", false, 0);
      add("/all_sequential", true, 1);
    }
  }
  return true;
}

const bool added =
    measure_stages() && measure_sines([](int64_t n, double* line) {
      // Preparation happens once, ahead of the returned call. That call owns copies of the handle
      // and both arrays, and is mutable because the transform gets non-const pointers to them;
      // line still belongs to the caller.
      std::vector<double> reals(ozr_pdett_d_real_count(OZR_PDETT_SINE, n));
      std::array<int64_t, 20> integers;
      int64_t handle, status;
      ozr_pdett_d_prepare(OZR_PDETT_SINE, n, &handle, integers.data(), reals.data(), &status);
      return [=]() mutable {
        ozr_pdett_d_forward_trig_transform(line, &handle, integers.data(), reals.data(), &status);
      };
    });

}  // namespace
