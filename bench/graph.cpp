/*
 * Times sparse products, a masked product and a transposition through the library's C calls. A run
 * builds a random_graph, gives its CSR arrays to a matrix handle and repeats one call, whose
 * status goes to check. The graph is declared before the handle, so its arrays outlive the handle
 * that got pointers to them. Where a loop makes or resets an output, that cost is part of the
 * time.
 */
#include "ozr/graph.h"

#include <benchmark/benchmark.h>

#include <numeric>

#include "bench/random_graph.h"
#include "ozr/service.h"

namespace {

// Keep one object per handle: a copy would share the pointer, and both destructors would destroy
// it.
struct matrix {
  ozr_graph_matrix* handle = nullptr;

  matrix() { ozr_graph_matrix_create_internal(&handle); }
  // The delegated constructor has made the handle before it is filled. The type codes must match
  // the element types of the graph's vectors.
  explicit matrix(random_graph& from) : matrix() {
    ozr_graph_matrix_set_csr_internal(handle, from.vertices, from.vertices, from.row_start.data(),
                                      OZR_GRAPH_INT64, from.column.data(), OZR_GRAPH_INT32,
                                      from.weight.data(), OZR_GRAPH_FP32);
  }
  ~matrix() { ozr_graph_matrix_destroy_internal(&handle); }
};

// Marks the run as failed but does not leave the caller's loop.
void check(benchmark::State& state, int status) {
  if (status != OZR_GRAPH_SUCCESS) state.SkipWithError("the call failed");
}

void graph_square(benchmark::State& state) {
  random_graph graph;
  const matrix a(graph);
  for (auto _ : state) {
    const matrix c;
    check(state, ozr_graph_mxm_internal(c.handle, nullptr, 0, OZR_GRAPH_PLUS_TIMES_FP32, a.handle, a.handle,
                                        nullptr, OZR_GRAPH_WHOLE, OZR_GRAPH_AUTOMATIC));
  }
}
BENCHMARK(graph_square)->Unit(benchmark::kMillisecond)->UseRealTime();

// Threads, and vertices.
void graph_times_dense_vector(benchmark::State& state) {
  ozr_serv_set_num_threads_local(static_cast<int>(state.range(0)));
  random_graph graph(false, state.range(1));
  const matrix a(graph);
  std::vector<float> x_values(graph.vertices, 1.5f), w_values(graph.vertices);
  ozr_graph_vector *x = nullptr, *w = nullptr;
  ozr_graph_vector_create_internal(&x);
  ozr_graph_vector_create_internal(&w);
  ozr_graph_vector_set_dense_internal(x, graph.vertices, x_values.data(), OZR_GRAPH_FP32);
  for (auto _ : state) {
    // Gives w its dense array again, so that each product starts from the same form of output.
    ozr_graph_vector_set_dense_internal(w, graph.vertices, w_values.data(), OZR_GRAPH_FP32);
    check(state, ozr_graph_mxv_internal(w, nullptr, 0, OZR_GRAPH_PLUS_TIMES_FP32, a.handle, x, nullptr,
                                        OZR_GRAPH_WHOLE, OZR_GRAPH_AUTOMATIC));
  }
  ozr_graph_vector_destroy_internal(&x);
  ozr_graph_vector_destroy_internal(&w);
  // The setting outlives the function, so the count of this run must not stay for the next
  // benchmark on this thread.
  ozr_serv_set_num_threads_local(0);
}
BENCHMARK(graph_times_dense_vector)
    ->ArgsProduct({{1, 8}, {10000, 100000}})
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();

// The results lie at a regular distance, as in a plane of a grid.
void graph_times_sparse_vector(benchmark::State& state) {
  // Column 9999 becomes 1024 * 9999 = 10238976, which still fits the 32-bit index.
  constexpr std::int32_t distance = 1024;
  random_graph graph(false, 10000);
  for (std::int32_t& column : graph.column) column *= distance;
  const matrix a;
  // The constructor from a graph would pass a square shape; this matrix has 1024 times as many
  // columns as rows.
  ozr_graph_matrix_set_csr_internal(a.handle, graph.vertices, distance * graph.vertices,
                                    graph.row_start.data(), OZR_GRAPH_INT64, graph.column.data(),
                                    OZR_GRAPH_INT32, graph.weight.data(), OZR_GRAPH_FP32);
  std::vector<std::int32_t> listed(graph.vertices);
  std::iota(listed.begin(), listed.end(), 0);
  std::vector<float> values(graph.vertices, 1.5f);
  ozr_graph_vector *x = nullptr, *w = nullptr;
  ozr_graph_vector_create_internal(&x);
  ozr_graph_vector_create_internal(&w);
  ozr_graph_vector_set_sparse_internal(x, graph.vertices, graph.vertices, listed.data(), OZR_GRAPH_INT32,
                                       values.data(), OZR_GRAPH_FP32);
  for (auto _ : state) {
    check(state, ozr_graph_vxm_internal(w, nullptr, 0, OZR_GRAPH_PLUS_TIMES_FP32, x, a.handle, nullptr,
                                        OZR_GRAPH_WHOLE, OZR_GRAPH_AUTOMATIC));
  }
  ozr_graph_vector_destroy_internal(&x);
  ozr_graph_vector_destroy_internal(&w);
}
BENCHMARK(graph_times_sparse_vector)->Unit(benchmark::kMicrosecond)->UseRealTime();

// An entry (i, j) of l gets the number of columns that rows i and j share, since the second input
// is transposed and the pair product counts 1 per match. The mask l keeps the result to the edges.
// For edges 1-0, 2-0 and 2-1, rows 2 and 1 share column 0, so entry (2, 1) is 1: one triangle.
void graph_triangles(benchmark::State& state) {
  random_graph lower(true);
  const matrix l(lower);
  ozr_graph_descriptor* how = nullptr;
  ozr_graph_descriptor_create_internal(&how);
  ozr_graph_descriptor_set_field_internal(how, OZR_GRAPH_SECOND_INPUT, OZR_GRAPH_TRANSPOSED);
  ozr_graph_descriptor_set_field_internal(how, OZR_GRAPH_MASK, OZR_GRAPH_STRUCTURAL);
  for (auto _ : state) {
    const matrix c;
    check(state, ozr_graph_mxm_internal(c.handle, l.handle, 0, OZR_GRAPH_PLUS_PAIR_INT32, l.handle, l.handle,
                                        how, OZR_GRAPH_WHOLE, OZR_GRAPH_AUTOMATIC));
  }
  ozr_graph_descriptor_destroy_internal(&how);
}
BENCHMARK(graph_triangles)->Unit(benchmark::kMillisecond)->UseRealTime();

void graph_transposition(benchmark::State& state) {
  ozr_serv_set_num_threads_local(static_cast<int>(state.range(0)));
  random_graph graph;
  for (auto _ : state) {
    // The transposition overwrites its own input, so each iteration needs a new matrix.
    const matrix a(graph);
    check(state, ozr_graph_transpose_internal(a.handle, nullptr, 0, a.handle, nullptr));
  }
  ozr_serv_set_num_threads_local(0);
}
BENCHMARK(graph_transposition)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
