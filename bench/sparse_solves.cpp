// Solves and Gauss-Seidel steps with sparse handles, as they are and after an analysis. The last number of
// each name is the thread budget.
#include <benchmark/benchmark.h>

#include <vector>

#include "ozr/service.h"
#include "ozr/sparse.h"

namespace {

template <class I>
struct calls;
#define OZR_CALLS(w, I)                                                    \
  template <>                                                              \
  struct calls<I> {                                                        \
    using matrix = ozr_sparse_matrix_##w;                                  \
    static constexpr auto* create = ozr_sparse_d_create_csr_##w;           \
    static constexpr auto* destroy = ozr_sparse_destroy_##w;               \
    static constexpr auto* optimize = ozr_sparse_optimize_##w;             \
    static constexpr auto* set_trsv_hint = ozr_sparse_set_trsv_hint_##w;   \
    static constexpr auto* set_symgs_hint = ozr_sparse_set_symgs_hint_##w; \
    static constexpr auto* trsv = ozr_sparse_d_trsv_##w;                   \
    static constexpr auto* symgs = ozr_sparse_d_symgs_##w;                 \
  };
OZR_FOR_BOTH_WIDTHS(OZR_CALLS)
#undef OZR_CALLS

// One triangle of the 7-point Laplacian of a cube, or all of it.
template <class I>
struct laplacian {
  static constexpr I edge = 150, rows = edge * edge * edge;
  std::vector<I> row_start{0}, col_index;
  std::vector<double> values;
  typename calls<I>::matrix* handle = nullptr;

  explicit laplacian(int fill) {
    constexpr I steps[] = {-edge * edge, -edge, -1, 0, 1, edge, edge * edge};
    for (I row = 0; row < rows; ++row) {
      const I x = row % edge, y = row / edge % edge, z = row / (edge * edge);
      const bool inside[] = {z > 0, y > 0, x > 0, true, x + 1 < edge, y + 1 < edge, z + 1 < edge};
      for (int i = 0; i < 7; ++i) {
        if (!inside[i] || (fill == OZR_SPARSE_LOWER && i > 3) || (fill == OZR_SPARSE_UPPER && i < 3))
          continue;
        col_index.push_back(row + steps[i]);
        values.push_back(i == 3 ? 6 : -1);
      }
      row_start.push_back(static_cast<I>(col_index.size()));
    }
    calls<I>::create(&handle, 0, rows, rows, row_start.data(), row_start.data() + 1, col_index.data(),
                     values.data());
  }
  ~laplacian() { calls<I>::destroy(handle); }
};

// With `expected_calls` above 0 the calls are announced, and the matrix is analysed before the clock starts.
template <class I>
void solve(benchmark::State& state, int fill, int operation, I expected_calls) {
  const laplacian<I> matrix(fill);
  const std::vector<double> x(laplacian<I>::rows, 1.0);
  std::vector<double> y(x.size());
  const ozr_sparse_descriptor how = {OZR_SPARSE_TRIANGULAR, fill, OZR_SPARSE_STORED_DIAGONAL};
  ozr_serv_set_num_threads_local(static_cast<int>(state.range(0)));
  if (expected_calls > 0) {
    calls<I>::set_trsv_hint(matrix.handle, operation, how, expected_calls);
    calls<I>::optimize(matrix.handle);
  }
  for (auto _ : state) calls<I>::trsv(operation, 1, matrix.handle, how, x.data(), y.data());
  ozr_serv_set_num_threads_local(0);
}

template <class I>
void sweep(benchmark::State& state, int fill, I expected_calls) {
  const laplacian<I> matrix(fill);
  const std::vector<double> b(laplacian<I>::rows, 1.0);
  std::vector<double> x(b.size());
  const ozr_sparse_descriptor how = {OZR_SPARSE_SYMMETRIC, fill, OZR_SPARSE_STORED_DIAGONAL};
  ozr_serv_set_num_threads_local(static_cast<int>(state.range(0)));
  if (expected_calls > 0) {
    calls<I>::set_symgs_hint(matrix.handle, OZR_SPARSE_PLAIN, how, expected_calls);
    calls<I>::optimize(matrix.handle);
  }
  for (auto _ : state) calls<I>::symgs(OZR_SPARSE_PLAIN, matrix.handle, how, 1, b.data(), x.data());
  ozr_serv_set_num_threads_local(0);
}

template <class I>
void analyse(benchmark::State& state, int fill, I expected_calls) {
  const ozr_sparse_descriptor how = {OZR_SPARSE_TRIANGULAR, fill, OZR_SPARSE_STORED_DIAGONAL};
  ozr_serv_set_num_threads_local(static_cast<int>(state.range(0)));
  for (auto _ : state) {
    state.PauseTiming();
    {
      const laplacian<I> matrix(fill);
      state.ResumeTiming();
      calls<I>::set_trsv_hint(matrix.handle, OZR_SPARSE_PLAIN, how, expected_calls);
      calls<I>::optimize(matrix.handle);
      state.PauseTiming();
    }
    state.ResumeTiming();
  }
  ozr_serv_set_num_threads_local(0);
}

#define OZR_BENCHMARK(function, name, a...) \
  BENCHMARK_CAPTURE(function, name, a)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();
#define OZR_BENCHMARKS(w, I)                                                                           \
  OZR_BENCHMARK(solve, w##_lower_stored, OZR_SPARSE_LOWER, OZR_SPARSE_PLAIN, I{0})                     \
  OZR_BENCHMARK(solve, w##_lower_analysed, OZR_SPARSE_LOWER, OZR_SPARSE_PLAIN, I{100})                 \
  OZR_BENCHMARK(solve, w##_upper_transposed_stored, OZR_SPARSE_UPPER, OZR_SPARSE_TRANSPOSED, I{0})     \
  OZR_BENCHMARK(solve, w##_upper_transposed_analysed, OZR_SPARSE_UPPER, OZR_SPARSE_TRANSPOSED, I{100}) \
  OZR_BENCHMARK(sweep, w##_lower_stored, OZR_SPARSE_LOWER, I{0})                                       \
  OZR_BENCHMARK(sweep, w##_lower_analysed, OZR_SPARSE_LOWER, I{100})                                   \
  OZR_BENCHMARK(sweep, w##_whole_analysed, OZR_SPARSE_FULL, I{100})                                    \
  OZR_BENCHMARK(analyse, w##_lower, OZR_SPARSE_LOWER, I{100})
OZR_FOR_BOTH_WIDTHS(OZR_BENCHMARKS)

}  // namespace
