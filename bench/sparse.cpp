// Sparse handles. The last number of each name is the thread budget.
#include "ozr/sparse.h"

#include <benchmark/benchmark.h>

#include <random>
#include <vector>

#include "ozr/service.h"

namespace {

struct csr_arrays {
  explicit csr_arrays(std::int64_t rows) : rows(rows) {}

  std::int64_t rows;
  std::vector<std::int64_t> row_start{0}, col_index;
  std::vector<double> values;

  void end_row() { row_start.push_back(static_cast<std::int64_t>(col_index.size())); }
  ozr_sparse_matrix_i8* handle() {
    ozr_sparse_matrix_i8* matrix = nullptr;
    ozr_sparse_d_create_csr_i8(&matrix, 0, rows, rows, row_start.data(), row_start.data() + 1,
                               col_index.data(), values.data());
    return matrix;
  }
};

// The 7-point Laplacian of a cube.
csr_arrays laplacian() {
  constexpr std::int64_t edge = 80;
  csr_arrays matrix(edge * edge * edge);
  const std::int64_t steps[] = {-edge * edge, -edge, -1, 0, 1, edge, edge * edge};
  for (std::int64_t row = 0; row < matrix.rows; ++row) {
    const std::int64_t x = row % edge, y = row / edge % edge, z = row / (edge * edge);
    const bool inside[] = {z > 0, y > 0, x > 0, true, x + 1 < edge, y + 1 < edge, z + 1 < edge};
    for (int i = 0; i < 7; ++i) {
      if (!inside[i]) continue;
      matrix.col_index.push_back(row + steps[i]);
      matrix.values.push_back(i == 3 ? 6 : -1);
    }
    matrix.end_row();
  }
  return matrix;
}

// Rows of equal length with columns anywhere, in no order.
csr_arrays scattered() {
  constexpr std::int64_t rows = 250000, per_row = 16;
  csr_arrays matrix(rows);
  std::mt19937_64 source(1);
  for (std::int64_t row = 0; row < rows; ++row) {
    for (std::int64_t i = 0; i < per_row; ++i)
      matrix.col_index.push_back(static_cast<std::int64_t>(source() % rows));
    matrix.end_row();
  }
  matrix.values.resize(matrix.col_index.size(), 1.0);
  return matrix;
}

void transpose(benchmark::State& state, csr_arrays (*make)()) {
  csr_arrays matrix = make();
  ozr_serv_set_num_threads_local(static_cast<int>(state.range(0)));
  for (auto _ : state) {
    state.PauseTiming();
    ozr_sparse_matrix_i8* const handle = matrix.handle();
    state.ResumeTiming();
    ozr_sparse_transposeMatrix_i8(handle, OZR_SPARSE_TRANSPOSED);
    state.PauseTiming();
    ozr_sparse_destroy_i8(handle);
    state.ResumeTiming();
  }
  ozr_serv_set_num_threads_local(0);
}

void order(benchmark::State& state, csr_arrays (*make)()) {
  csr_arrays matrix = make();
  ozr_serv_set_num_threads_local(static_cast<int>(state.range(0)));
  const std::vector<std::int64_t> unsorted = matrix.col_index;
  ozr_sparse_matrix_i8* const handle = matrix.handle();
  for (auto _ : state) {
    state.PauseTiming();
    std::copy(unsorted.begin(), unsorted.end(), matrix.col_index.begin());
    state.ResumeTiming();
    ozr_sparse_order_i8(handle);
  }
  ozr_sparse_destroy_i8(handle);
  ozr_serv_set_num_threads_local(0);
}

BENCHMARK_CAPTURE(transpose, laplacian, laplacian)
    ->Arg(1)
    ->Arg(8)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(transpose, scattered, scattered)
    ->Arg(1)
    ->Arg(8)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(order, scattered, scattered)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
