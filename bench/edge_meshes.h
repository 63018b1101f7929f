// Least-squares problems on meshes, and the benchmarks that both sides run on them.
#pragma once

#include <benchmark/benchmark.h>

#include <cmath>
#include <cstdint>
#include <numeric>
#include <string>
#include <vector>

namespace ozr::bench {

// A column for each node. A row for each edge, the difference of two neighbours, one for each node, and one for
// the sum of all if asked for.
struct edge_mesh {
  edge_mesh(std::int64_t edge, int dimensions, bool has_sum)
      : columns(std::llround(std::pow(edge, dimensions))) {
    for (std::int64_t node = 0; node < columns; ++node) {
      add_row({node}, {0.1});
      for (std::int64_t step = 1; step < columns; step *= edge) {
        if (node / step % edge + 1 < edge) add_row({node, node + step}, {1, -1});
      }
    }
    if (!has_sum) return;
    std::vector<std::int64_t> all(columns);
    std::iota(all.begin(), all.end(), 0);
    add_row(all, std::vector<double>(columns, 1));
  }

  std::int64_t rows = 0, columns;
  std::vector<std::int64_t> row_start{0}, col_index;
  std::vector<double> values, b;

 private:
  void add_row(const std::vector<std::int64_t>& nodes, const std::vector<double>& weights) {
    col_index.insert(col_index.end(), nodes.begin(), nodes.end());
    values.insert(values.end(), weights.begin(), weights.end());
    row_start.push_back(static_cast<std::int64_t>(col_index.size()));
    b.push_back(std::sin(rows++));
  }
};

// A Solver is made from a mesh and a number of threads. Its steps are reorder, factorize and solve, and each
// answers whether it succeeded. The last number of a name is the threads.
template <class Solver>
bool measure_least_squares() {
  const auto add = [](const std::string& name, auto body) {
    return benchmark::RegisterBenchmark(name.c_str(), body)
        ->Unit(benchmark::kMillisecond)
        ->UseRealTime()
        ->Iterations(1);
  };
  struct shape {
    std::string name;
    int edge, dimensions;
    bool has_sum = false;
  };
  for (const shape& mesh :
       {shape{"cube", 40, 3}, shape{"square", 700, 2}, shape{"line_with_sum", 2000, 1, true}}) {
    add("sparse_qr_factorize/" + mesh.name,
        [=](benchmark::State& state) {
          edge_mesh problem(mesh.edge, mesh.dimensions, mesh.has_sum);
          Solver solver(problem, static_cast<int>(state.range(0)));
          const bool is_ready = solver.reorder();
          for (auto _ : state) {
            if (!is_ready || !solver.factorize()) state.SkipWithError("a step failed");
          }
        })
        ->Arg(1)
        ->Arg(8);
    add("sparse_qr_all_steps/" + mesh.name,
        [=](benchmark::State& state) {
          edge_mesh problem(mesh.edge, mesh.dimensions, mesh.has_sum);
          Solver solver(problem, static_cast<int>(state.range(0)));
          for (auto _ : state) {
            if (!solver.reorder() || !solver.factorize() || !solver.solve())
              state.SkipWithError("a step failed");
          }
        })
        ->Arg(1)
        ->Arg(8);
  }
  return true;
}

}  // namespace ozr::bench
