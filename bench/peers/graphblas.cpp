// The same products by a library for graph algorithms. It may put work off: each time includes the wait for
// the finished, ordered result.
#include <benchmark/benchmark.h>

#include <complex>

#include "bench/random_graph.h"

extern "C" {
#include <GraphBLAS.h>
}

namespace {

// GraphBLAS must be started before its other calls, so this runs during static initialisation and
// check() reports a failure. In this mode a call may return before its result exists, hence the
// waits.
const bool ready = GrB_init(GrB_NONBLOCKING) == GrB_SUCCESS;

// The setting is global and outlasts a benchmark, so each benchmark sets its own count first.
void use_threads(std::int64_t count) { GxB_Global_Option_set(GxB_GLOBAL_NTHREADS, static_cast<int>(count)); }

void check(benchmark::State& state, GrB_Info status) {
  if (!ready || status != GrB_SUCCESS) state.SkipWithError("the call failed");
}

struct matrix {
  GrB_Matrix handle = nullptr;

  // Results made inside the timed loops rely on this default, which must equal the order of the
  // operands.
  explicit matrix(GrB_Type type, std::int64_t vertices = 100000) {
    GrB_Matrix_new(&handle, type, vertices, vertices);
  }
  explicit matrix(const random_graph& from) : matrix(GrB_FP32, from.vertices) {
    std::vector<GrB_Index> rows, columns(from.column.begin(), from.column.end());
    // Spells out a row number for each entry: row_start 0, 2, 2, 3 gives rows 0, 0, 2, and the
    // empty row 1 adds nothing.
    for (std::int64_t i = 0; i < from.vertices; ++i) rows.resize(from.row_start[i + 1], i);
    GrB_Matrix_build_FP32(handle, rows.data(), columns.data(), from.weight.data(), rows.size(),
                          GrB_PLUS_FP32);
    // Without this wait, building the operand could spill into the first timed iteration.
    GrB_Matrix_wait(handle, GrB_MATERIALIZE);
  }
  ~matrix() { GrB_Matrix_free(&handle); }
};

void graph_square(benchmark::State& state) {
  use_threads(1);
  const matrix a{random_graph()};
  for (auto _ : state) {
    const matrix c(GrB_FP32);
    check(state,
          GrB_mxm(c.handle, nullptr, nullptr, GrB_PLUS_TIMES_SEMIRING_FP32, a.handle, a.handle, nullptr));
    GrB_Matrix_wait(c.handle, GrB_MATERIALIZE);
  }
}
BENCHMARK(graph_square)->Unit(benchmark::kMillisecond)->UseRealTime();

void graph_times_dense_vector(benchmark::State& state) {
  use_threads(state.range(0));
  const std::int64_t vertices = state.range(1);
  const matrix a{random_graph(false, vertices)};
  GrB_Vector x = nullptr, w = nullptr;
  GrB_Vector_new(&x, GrB_FP32, vertices);
  GrB_Vector_new(&w, GrB_FP32, vertices);
  GrB_Vector_assign_FP32(x, nullptr, nullptr, 1.5f, GrB_ALL, vertices, nullptr);
  GrB_Vector_setElement_FP32(x, 2.5f, 0);  // a vector of equal numbers would be kept as one of them
  GrB_Vector_wait(x, GrB_MATERIALIZE);
  for (auto _ : state) {
    // With no mask and no accumulator, w is replaced each time, so one vector serves all
    // iterations.
    check(state, GrB_mxv(w, nullptr, nullptr, GrB_PLUS_TIMES_SEMIRING_FP32, a.handle, x, nullptr));
    GrB_Vector_wait(w, GrB_MATERIALIZE);
  }
  GrB_Vector_free(&x);
  GrB_Vector_free(&w);
}
BENCHMARK(graph_times_dense_vector)
    ->ArgsProduct({{1, 8}, {10000, 100000}})
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();

void graph_triangles(benchmark::State& state) {
  use_threads(1);
  const matrix l{random_graph(true)};
  for (auto _ : state) {
    const matrix c(GrB_INT32);
    // The mask limits the work to pairs (i, j) stored in l, and the descriptor transposes the
    // second operand. Each result counts the columns that rows i and j share: rows {0, 1} and {0}
    // give 1. Weights play no part, and the counts are not summed.
    check(state, GrB_mxm(c.handle, l.handle, nullptr, GxB_PLUS_PAIR_INT32, l.handle, l.handle, GrB_DESC_ST1));
    GrB_Matrix_wait(c.handle, GrB_MATERIALIZE);
  }
}
BENCHMARK(graph_triangles)->Unit(benchmark::kMillisecond)->UseRealTime();

void graph_transposition(benchmark::State& state) {
  use_threads(state.range(0));
  const matrix a{random_graph()};
  for (auto _ : state) {
    const matrix c(GrB_FP32);
    check(state, GrB_transpose(c.handle, nullptr, nullptr, a.handle, nullptr));
    GrB_Matrix_wait(c.handle, GrB_MATERIALIZE);
  }
}
BENCHMARK(graph_transposition)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
