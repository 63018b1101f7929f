// The distributed direct solver on 1, 2 and 4 ranks, which are threads of this process here. One rank
// compares with direct_cholesky_one_core/60 and cluster/solve_in_core. Each factorisation is the first of
// its handle.
#include "ozr/tembrix_cluster.h"

#include <map>

#include "bench/grid_systems.h"
#include "common/share.h"
#include "ozr/service.h"
#include "platform/core/test_hooks.h"

namespace {

using namespace ozr::bench;
using std::int64_t;

constexpr int64_t in_core = -1;  // in the place of a distribution: the door of one process

// A whole solve, which times all its phases.
struct job {
  grid_system system;
  int64_t ranks, distribution;
  std::map<int64_t, double> seconds = {};  // by phase
  bool right = false;
};

void run_on_rank(int32_t communicator, int32_t rank, void* data) {
  job& j = *static_cast<job*>(data);
  const auto& a = j.system.a;
  const ozr::range own = ozr::share(rank, j.distribution == OZR_TEMBRIX_ALL_ON_RANK_0 ? 1 : j.ranks, a.rows);
  const int64_t first_row = std::min(own.begin, a.rows), first = a.row_start[first_row];
  std::vector<int64_t> row_start;
  for (int64_t row = first_row; row <= std::min(own.end, a.rows); ++row)
    row_start.push_back(a.row_start[row] - first);
  std::vector<double> x(rank == 0 ? a.rows : 0);

  void* handle[64] = {};
  int64_t control[64] = {}, error = 0;
  control[OZR_TEMBRIX_ZERO_BASED] = 1;
  control[OZR_TEMBRIX_DISTRIBUTION] = j.distribution;
  control[OZR_TEMBRIX_FIRST_ROW] = own.begin + 1;
  control[OZR_TEMBRIX_LAST_ROW] = own.end;
  bool right = true;
  // Only later solves count: the first one also sums the rows of the matrix.
  for (const int64_t phase : {OZR_TEMBRIX_ANALYSE, OZR_TEMBRIX_FACTORISE, OZR_TEMBRIX_SOLVE,
                              OZR_TEMBRIX_SOLVE, OZR_TEMBRIX_RELEASE}) {
    const int64_t one = 1, quiet = 0, type = OZR_TEMBRIX_REAL_DEFINITE;
    const auto start = std::chrono::steady_clock::now();
    const auto call = [&](auto door, auto... behind) {
      door(handle, &one, &one, &type, &phase, &a.rows, a.values.data() + first, row_start.data(),
           a.col_index.data() + first, nullptr, &one, control, &quiet, j.system.b.data() + first_row,
           x.data(), &error, behind...);
    };
    ozr_serv_set_num_threads_local(phase == OZR_TEMBRIX_SOLVE ? 1 : 0);
    j.distribution == in_core ? call(ozr_pds_tembrix) : call(ozr_cpds_tembrix, &communicator);
    right &= error == 0;
    if (rank == 0)
      j.seconds[phase] = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  }
  if (rank == 0) j.right = right && is_all_ones(x);
}

// The benchmarks of a job's phases share one run of it. None takes the same time twice.
void cluster(benchmark::State& state, int64_t distribution, int64_t phase) {
  static std::map<std::array<int64_t, 3>, std::map<int64_t, double>> not_taken;
  const int64_t edge = state.range(0), ranks = state.range(1);
  auto& seconds = not_taken[{edge, ranks, distribution}];
  for (auto _ : state) {
    if (!seconds.contains(phase)) {
      job j{{edge, true}, ranks, distribution};
      ozr_test_run_ranks(ranks, run_on_rank, &j);
      if (!j.right) return state.SkipWithError("no solution");
      seconds = j.seconds;
    }
    state.SetIterationTime(seconds.extract(phase).mapped());
  }
}

void with(benchmark::internal::Benchmark* b, const std::vector<int64_t>& edges,
          const std::vector<int64_t>& ranks) {
  b->ArgNames({"edge", "ranks"})->ArgsProduct({edges, ranks});
  b->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);
}
void on_one_rank(benchmark::internal::Benchmark* b) { with(b, {60}, {1}); }
void on_ranks(benchmark::internal::Benchmark* b) { with(b, {60}, {1, 2, 4}); }
void on_ranks_in_two_sizes(benchmark::internal::Benchmark* b) { with(b, {60, 80}, {1, 2, 4}); }

BENCHMARK_CAPTURE(cluster, solve_in_core, in_core, OZR_TEMBRIX_SOLVE)->Apply(on_one_rank);
BENCHMARK_CAPTURE(cluster, cholesky_from_rank_0, OZR_TEMBRIX_ALL_ON_RANK_0, OZR_TEMBRIX_FACTORISE)
    ->Apply(on_ranks);
BENCHMARK_CAPTURE(cluster, solve_from_rank_0, OZR_TEMBRIX_ALL_ON_RANK_0, OZR_TEMBRIX_SOLVE)->Apply(on_ranks);
BENCHMARK_CAPTURE(cluster, analyse_by_rows, OZR_TEMBRIX_X_ON_RANK_0, OZR_TEMBRIX_ANALYSE)
    ->Apply(on_ranks_in_two_sizes);
BENCHMARK_CAPTURE(cluster, cholesky_by_rows, OZR_TEMBRIX_X_ON_RANK_0, OZR_TEMBRIX_FACTORISE)
    ->Apply(on_ranks_in_two_sizes);
BENCHMARK_CAPTURE(cluster, solve_by_rows, OZR_TEMBRIX_X_ON_RANK_0, OZR_TEMBRIX_SOLVE)
    ->Apply(on_ranks_in_two_sizes);

}  // namespace
