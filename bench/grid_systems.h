// Direct solves with the 7-point Laplacian of a cube, for the library and its peers alike. All order by
// nested dissection, and each factorisation is the first of its handle: it pays for fresh memory.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <string>

#include "bench/sparse_matrices.h"

namespace ozr::bench {

// The solution is 1 everywhere. Cholesky gets the upper triangle.
struct grid_system {
  bool definite;
  csr_arrays<std::int64_t> a;
  std::vector<double> b;

  grid_system(std::int64_t edge, bool definite)
      : definite(definite), a(laplacian_of(edge, definite ? OZR_SPARSE_UPPER : OZR_SPARSE_FULL)), b(a.rows) {
    for (std::int64_t i = 0; i < a.rows; ++i) {
      for (std::int64_t k = a.row_start[i]; k < a.row_start[i + 1]; ++k) {
        b[i] += a.values[k];
        if (definite && a.col_index[k] != i) b[a.col_index[k]] += a.values[k];
      }
    }
  }
};

enum class direct_step { analysis, cholesky, lu };

// A solver is made from a system, and has analyse(), factorise() and solve(x), which say whether they
// succeeded.
template <class Solver>
void time_direct_step(benchmark::State& state, direct_step step) {
  grid_system system(state.range(0), step != direct_step::lu);
  for (auto _ : state) {
    Solver solver(system);
    const bool analysis = step == direct_step::analysis;
    bool right = analysis || solver.analyse();
    const auto start = std::chrono::steady_clock::now();
    right = right && (analysis ? solver.analyse() : solver.factorise());
    state.SetIterationTime(std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    if (right && !analysis) {
      std::vector<double> x(system.b.size());
      right = solver.solve(x.data()) &&
              std::ranges::all_of(x, [](double one) { return std::abs(one - 1) < 1e-9; });
    }
    if (!right) return state.SkipWithError("no solution");
  }
}

template <class Solver>
bool measure_direct(direct_step step, const std::string& suffix = "") {
  const char* const names[] = {"direct_analysis", "direct_cholesky", "direct_lu"};
  benchmark::RegisterBenchmark((names[static_cast<int>(step)] + suffix).c_str(), time_direct_step<Solver>,
                               step)
      ->Arg(60)
      ->Arg(80)
      ->Iterations(1)
      ->UseManualTime()
      ->Unit(benchmark::kMillisecond);
  return true;
}

}  // namespace ozr::bench
