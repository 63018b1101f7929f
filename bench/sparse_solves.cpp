// Solves and Gauss-Seidel steps with sparse handles, as they are and after an analysis. A number at the end
// of a name is the thread budget.
#include <benchmark/benchmark.h>

#include <vector>

#include "bench/announced_calls.h"
#include "bench/solved_matrices.h"
#include "ozr/service.h"

namespace {

// Times triangular solves and symmetric Gauss-Seidel steps on a handle as created and after an
// analysis. The analysis is asked for by a hint that names the operation, the descriptor and the
// expected number of calls, followed by optimize; the timed calls then use the same operation and
// descriptor. calls<I> picks the library functions for an index width, so that each benchmark is
// written once. Most of the benchmarks come from the macros at the end, the others from
// measure_solves and measure_announced_calls.
template <class I>
struct calls;
#define OZR_CALLS(w, I)                                                    \
  template <>                                                              \
  struct calls<I> {                                                        \
    static constexpr auto* destroy = ozr_sparse_destroy_##w;               \
    static constexpr auto* optimize = ozr_sparse_optimize_##w;             \
    static constexpr auto* set_trsv_hint = ozr_sparse_set_trsv_hint_##w;   \
    static constexpr auto* set_symgs_hint = ozr_sparse_set_symgs_hint_##w; \
    static constexpr auto* trsv = ozr_sparse_d_trsv_##w;                   \
    static constexpr auto* symgs = ozr_sparse_d_symgs_##w;                 \
  };
OZR_FOR_BOTH_WIDTHS(OZR_CALLS)
#undef OZR_CALLS

constexpr int edge = 150, expected_calls = 100;

template <class I>
void announce_solves(auto* matrix, int operation, const ozr_sparse_descriptor& how) {
  // The hint has to come before optimize, which acts on the hints that the handle has by then.
  calls<I>::set_trsv_hint(matrix, operation, how, expected_calls);
  calls<I>::optimize(matrix);
}

// An analysis is over when the clock starts.
template <class I>
void solve(benchmark::State& state, I, int fill, int operation, bool is_analysed) {
  // The unnamed parameter only tells the template its index type. One triangle of this grid has
  // 3,375,000 + 3 * 3,352,500 = 13,432,500 entries, and only that triangle is stored.
  auto arrays = ozr::bench::laplacian_of<I>(edge, fill);
  auto* const matrix = arrays.handle();
  std::vector<double> x(arrays.rows, 1.0), y(arrays.rows);
  const ozr_sparse_descriptor how = {OZR_SPARSE_TRIANGULAR, fill, OZR_SPARSE_STORED_DIAGONAL};
  // Set before the analysis, so that it runs under the same budget as the solves.
  ozr_serv_set_num_threads_local(static_cast<int>(state.range(0)));
  if (is_analysed) announce_solves<I>(matrix, operation, how);
  // x is the right side and stays as it is, so each pass solves the same system.
  for (auto _ : state) calls<I>::trsv(operation, 1, matrix, how, x.data(), y.data());
  ozr_serv_set_num_threads_local(0);
  calls<I>::destroy(matrix);
}

// All that the expected solves cost, with their analysis.
template <class I>
void analyse_and_solve(benchmark::State& state, I, int fill, int operation) {
  auto arrays = ozr::bench::laplacian_of<I>(edge, fill);
  std::vector<double> x(arrays.rows, 1.0), y(arrays.rows);
  const ozr_sparse_descriptor how = {OZR_SPARSE_TRIANGULAR, fill, OZR_SPARSE_STORED_DIAGONAL};
  ozr_serv_set_num_threads_local(static_cast<int>(state.range(0)));
  for (auto _ : state) {
    // A new handle in each pass makes each pass pay for its own analysis. With one iteration, the
    // time reported covers one analysis and 100 solves, along with making and destroying the
    // handle.
    auto* const matrix = arrays.handle();
    announce_solves<I>(matrix, operation, how);
    for (int i = 0; i < expected_calls; ++i) calls<I>::trsv(operation, 1, matrix, how, x.data(), y.data());
    calls<I>::destroy(matrix);
  }
  ozr_serv_set_num_threads_local(0);
}

template <class I>
void sweep(benchmark::State& state, I, int fill, bool is_analysed) {
  auto arrays = ozr::bench::laplacian_of<I>(edge, fill);
  auto* const matrix = arrays.handle();
  std::vector<double> b(arrays.rows, 1.0), x(arrays.rows);
  // Unlike in the solves, `fill` may also be OZR_SPARSE_FULL here, when both triangles are stored.
  const ozr_sparse_descriptor how = {OZR_SPARSE_SYMMETRIC, fill, OZR_SPARSE_STORED_DIAGONAL};
  ozr_serv_set_num_threads_local(static_cast<int>(state.range(0)));
  if (is_analysed) {
    calls<I>::set_symgs_hint(matrix, OZR_SPARSE_PLAIN, how, expected_calls);
    calls<I>::optimize(matrix);
  }
  // x is not reset between passes, so each call is handed what the last one left there.
  for (auto _ : state) calls<I>::symgs(OZR_SPARSE_PLAIN, matrix, how, 1, b.data(), x.data());
  ozr_serv_set_num_threads_local(0);
  calls<I>::destroy(matrix);
}

// The same calls as the peer's, after their analysis.
template <class I>
void run_analysed(benchmark::State& state, ozr::bench::csr_arrays<I>& arrays, ozr::bench::solve_kind kind) {
  // Sets no budget, so these runs use whatever the thread has, and their names carry no number for
  // it.
  auto* const matrix = arrays.handle();
  std::vector<double> b(arrays.rows, 1.0), x(arrays.rows);
  if (kind == ozr::bench::solve_kind::sweep) {
    const ozr_sparse_descriptor how = {OZR_SPARSE_SYMMETRIC, OZR_SPARSE_FULL, OZR_SPARSE_STORED_DIAGONAL};
    calls<I>::set_symgs_hint(matrix, OZR_SPARSE_PLAIN, how, expected_calls);
    calls<I>::optimize(matrix);
    for (auto _ : state) calls<I>::symgs(OZR_SPARSE_PLAIN, matrix, how, 1, b.data(), x.data());
  } else {
    // The matrices from measure_solves store both triangles, so the descriptor alone decides which
    // one is solved with. In solve above the other triangle isn't there at all.
    const int fill = kind == ozr::bench::solve_kind::lower ? OZR_SPARSE_LOWER : OZR_SPARSE_UPPER;
    const ozr_sparse_descriptor how = {OZR_SPARSE_TRIANGULAR, fill, OZR_SPARSE_STORED_DIAGONAL};
    announce_solves<I>(matrix, OZR_SPARSE_PLAIN, how);
    for (auto _ : state) calls<I>::trsv(OZR_SPARSE_PLAIN, 1, matrix, how, b.data(), x.data());
  }
  calls<I>::destroy(matrix);
}

// Initialising this constant registers the benchmarks; measure_announced_calls is reached only if
// both calls before it return true.
const bool added = ozr::bench::measure_solves(run_analysed<std::int64_t>, "i8") &&
                   ozr::bench::measure_solves(run_analysed<std::int32_t>, "i4") &&
                   measure_announced_calls(true);

// Finding out how many calls to time would build the matrix again and again.
#define OZR_BENCHMARK(function, count, name, a...) \
  BENCHMARK_CAPTURE(function, name, a)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(count)
// The last argument becomes is_analysed. Each use gives four runs: stored on 8 threads, analysed
// on 1 and on 8, and the total cost on 8.
#define OZR_SOLVES(name, a...)                                        \
  OZR_BENCHMARK(solve, 20, name##_stored, a, false)->Arg(8);          \
  OZR_BENCHMARK(solve, 20, name##_analysed, a, true)->Arg(1)->Arg(8); \
  OZR_BENCHMARK(analyse_and_solve, 1, name, a)->Arg(8);
// Three runs for each use, as there is no counterpart of analyse_and_solve for sweeps.
#define OZR_SWEEPS(name, a...)                               \
  OZR_BENCHMARK(sweep, 20, name##_stored, a, false)->Arg(8); \
  OZR_BENCHMARK(sweep, 20, name##_analysed, a, true)->Arg(1)->Arg(8);
// w goes into the names and I{} carries the index type. Four groups of four solves and three
// groups of three sweeps make 25 runs for a width.
#define OZR_BENCHMARKS(w, I)                                                     \
  OZR_SOLVES(w##_lower, I{}, OZR_SPARSE_LOWER, OZR_SPARSE_PLAIN)                 \
  OZR_SOLVES(w##_lower_transposed, I{}, OZR_SPARSE_LOWER, OZR_SPARSE_TRANSPOSED) \
  OZR_SOLVES(w##_upper, I{}, OZR_SPARSE_UPPER, OZR_SPARSE_PLAIN)                 \
  OZR_SOLVES(w##_upper_transposed, I{}, OZR_SPARSE_UPPER, OZR_SPARSE_TRANSPOSED) \
  OZR_SWEEPS(w##_lower, I{}, OZR_SPARSE_LOWER)                                   \
  OZR_SWEEPS(w##_upper, I{}, OZR_SPARSE_UPPER)                                   \
  OZR_SWEEPS(w##_whole, I{}, OZR_SPARSE_FULL)
OZR_FOR_BOTH_WIDTHS(OZR_BENCHMARKS)

}  // namespace
