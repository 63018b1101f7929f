// Direct solves with the 7-point Laplacian of a cube, for the library and its peers alike. All order by
// nested dissection, and each factorisation is the first of its handle: it pays for fresh memory. Squares are
// small systems, for which each solver chooses its order.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <string>
#include <utility>

#include "bench/sparse_matrices.h"

namespace ozr::bench {

// The solution is 1 everywhere. Cholesky gets the upper triangle.
struct grid_system {
  bool definite;
  csr_arrays<std::int64_t> a;
  std::vector<double> b;

  grid_system(std::int64_t edge, bool definite) : grid_system({edge, edge, edge}, definite) {}
  grid_system(const std::array<std::int64_t, 3>& sides, bool definite)
      : grid_system(laplacian_of(sides, definite ? OZR_SPARSE_UPPER : OZR_SPARSE_FULL), definite) {}
  grid_system(csr_arrays<std::int64_t> matrix, bool definite)
      : definite(definite), a(std::move(matrix)), b(a.rows) {
    for (std::int64_t i = 0; i < a.rows; ++i) {
      for (std::int64_t k = a.row_start[i]; k < a.row_start[i + 1]; ++k) {
        b[i] += a.values[k];
        if (definite && a.col_index[k] != i) b[a.col_index[k]] += a.values[k];
      }
    }
  }
};

inline bool is_all_ones(const std::vector<double>& x) {
  return std::ranges::all_of(x, [](double one) { return std::abs(one - 1) < 1e-9; });
}

enum class direct_step { analysis, cholesky, lu };
inline std::string name_of(direct_step step) {
  constexpr const char* names[] = {"direct_analysis", "direct_cholesky", "direct_lu"};
  return names[static_cast<int>(step)];
}

// A solver is made from a system, and has analyse(), factorise() and solve(x), which say whether
// they succeeded.
template <class Solver>
void time_direct_step(benchmark::State& state, direct_step step, grid_system system) {
  for (auto _ : state) {
    Solver solver(system);
    const bool analysis = step == direct_step::analysis;
    bool right = analysis || solver.analyse();
    const auto start = std::chrono::steady_clock::now();
    right = right && (analysis ? solver.analyse() : solver.factorise());
    state.SetIterationTime(std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    if (right && !analysis) {
      std::vector<double> x(system.b.size());
      right = solver.solve(x.data()) && is_all_ones(x);
    }
    if (!right) return state.SkipWithError("no solution");
  }
}

template <class Solver>
bool measure_direct(direct_step step, const std::string& suffix = "") {
  const auto time = [step](benchmark::State& state) {
    time_direct_step<Solver>(state, step, {state.range(0), step != direct_step::lu});
  };
  benchmark::RegisterBenchmark((name_of(step) + suffix).c_str(), time)
      ->Arg(60)
      ->Arg(80)
      ->Iterations(1)
      ->UseManualTime()
      ->Unit(benchmark::kMillisecond);
  return true;
}

// Analysis, factorisation and solve inside a `Scope` that allows one core.
template <class Solver, class Scope>
void time_all_steps(benchmark::State& state, grid_system system) {
  std::vector<double> x(system.b.size());
  const Scope scope{};
  bool right = true;
  for (auto _ : state) {
    Solver solver(system);
    const auto start = std::chrono::steady_clock::now();
    right = right && solver.analyse() && solver.factorise() && solver.solve(x.data());
    state.SetIterationTime(std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
  }
  if (!right || !is_all_ones(x)) state.SkipWithError("no solution");
}

// Squares with so many unknowns.
template <class Solver, class Scope>
bool measure_small(bool definite) {
  const auto time = [definite](benchmark::State& state) {
    const std::int64_t edge = std::lround(std::sqrt(state.range(0)));
    time_all_steps<Solver, Scope>(state, {{edge, edge, 1}, definite});
  };
  benchmark::RegisterBenchmark("small_system", time)
      ->Arg(9)
      ->Arg(100)
      ->Arg(1024)
      ->Arg(10000)
      ->UseManualTime()
      ->Unit(benchmark::kMicrosecond);
  return true;
}

// Solves with one Cholesky factor of 80^3 unknowns, for as many columns as b has. solve(x) runs inside
// a `Scope`.
template <class Solver>
struct direct_solves {
  template <class Scope = int>
  static bool measure(int columns, const std::string& suffix = "") {
    const auto time = [](benchmark::State& state) {
      direct_solves& solves = shared();
      [[maybe_unused]] const Scope scope{};
      solves.time(state);
    };
    benchmark::RegisterBenchmark(("direct_solve" + suffix).c_str(), time)
        ->Arg(columns)
        ->Iterations(5)
        ->UseRealTime()
        ->Unit(benchmark::kMillisecond);
    return true;
  }

 private:
  static direct_solves& shared() {
    static direct_solves only;
    return only;
  }

  void time(benchmark::State& state) {
    const std::size_t rows = system_.a.rows;
    system_.b.resize(rows * state.range(0));
    for (std::size_t i = rows; i < system_.b.size(); ++i) system_.b[i] = system_.b[i - rows];
    std::vector<double> x(system_.b.size());
    bool right = factorised_ && solver_.solve(x.data());  // the first one pays for fresh memory
    for (auto _ : state) right = right && solver_.solve(x.data());
    if (!right || !is_all_ones(x)) state.SkipWithError("no solution");
  }

  grid_system system_{80, true};
  Solver solver_{system_};
  bool factorised_ = solver_.analyse() && solver_.factorise();
};

}  // namespace ozr::bench
