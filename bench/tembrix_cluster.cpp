// The distributed direct solver on 1, 2 and 4 ranks, which are threads of this process here. One rank
// compares with direct_cholesky_one_core/60 and cluster/solve_in_core. Each factorisation is the first of
// its handle.
#include "ozr/tembrix_cluster.h"

#include "bench/grid_systems.h"
#include "common/share.h"
#include "ozr/service.h"
#include "platform/core/test_hooks.h"

namespace {

using namespace ozr::bench;
using std::int64_t;

constexpr int64_t edge = 60;
constexpr int64_t in_core = -1;  // in the place of a distribution: the door of one process

struct measurement {
  grid_system system{edge, true};
  int64_t ranks, distribution, phase;
  double seconds = 0;
  bool right = false;
};

void measure_on_rank(int32_t communicator, int32_t rank, void* data) {
  measurement& m = *static_cast<measurement*>(data);
  const auto& a = m.system.a;
  const ozr::range own = ozr::share(rank, m.distribution == OZR_TEMBRIX_ALL_ON_RANK_0 ? 1 : m.ranks, a.rows);
  const int64_t first_row = std::min(own.begin, a.rows), first = a.row_start[first_row];
  std::vector<int64_t> row_start;
  for (int64_t row = first_row; row <= std::min(own.end, a.rows); ++row)
    row_start.push_back(a.row_start[row] - first);
  std::vector<double> x(rank == 0 ? a.rows : 0);

  void* handle[64] = {};
  int64_t control[64] = {}, error = 0;
  control[OZR_TEMBRIX_ZERO_BASED] = 1;
  control[OZR_TEMBRIX_DISTRIBUTION] = m.distribution;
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
           a.col_index.data() + first, nullptr, &one, control, &quiet, m.system.b.data() + first_row,
           x.data(), &error, behind...);
    };
    ozr_serv_set_num_threads_local(phase == OZR_TEMBRIX_SOLVE ? 1 : 0);
    m.distribution == in_core ? call(ozr_pds_tembrix) : call(ozr_cpds_tembrix, &communicator);
    right &= error == 0;
    if (rank == 0 && phase == m.phase)
      m.seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  }
  if (rank == 0)
    m.right = right && std::ranges::all_of(x, [](double one) { return std::abs(one - 1) < 1e-9; });
}

void cluster(benchmark::State& state, int64_t distribution, int64_t phase) {
  measurement m{.ranks = state.range(0), .distribution = distribution, .phase = phase};
  for (auto _ : state) {
    ozr_test_run_ranks(m.ranks, measure_on_rank, &m);
    if (!m.right) return state.SkipWithError("no solution");
    state.SetIterationTime(m.seconds);
  }
}

void on_one_rank(benchmark::internal::Benchmark* b) {
  b->ArgName("ranks")->Arg(1)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);
}
void on_ranks(benchmark::internal::Benchmark* b) { b->Apply(on_one_rank)->Arg(2)->Arg(4); }

BENCHMARK_CAPTURE(cluster, solve_in_core, in_core, OZR_TEMBRIX_SOLVE)->Apply(on_one_rank);
BENCHMARK_CAPTURE(cluster, cholesky_from_rank_0, OZR_TEMBRIX_ALL_ON_RANK_0, OZR_TEMBRIX_FACTORISE)
    ->Apply(on_ranks);
BENCHMARK_CAPTURE(cluster, solve_from_rank_0, OZR_TEMBRIX_ALL_ON_RANK_0, OZR_TEMBRIX_SOLVE)->Apply(on_ranks);
BENCHMARK_CAPTURE(cluster, analyse_by_rows, OZR_TEMBRIX_X_ON_RANK_0, OZR_TEMBRIX_ANALYSE)->Apply(on_ranks);
BENCHMARK_CAPTURE(cluster, cholesky_by_rows, OZR_TEMBRIX_X_ON_RANK_0, OZR_TEMBRIX_FACTORISE)->Apply(on_ranks);
BENCHMARK_CAPTURE(cluster, solve_by_rows, OZR_TEMBRIX_X_ON_RANK_0, OZR_TEMBRIX_SOLVE)->Apply(on_ranks);

}  // namespace
