// The eigenproblems that the library and its peer are measured on: the ten largest values of a grid's Laplacian, and
// the smallest ones of finite elements and of a graph.
#pragma once

#include <benchmark/benchmark.h>

#include <chrono>
#include <cmath>
#include <numbers>
#include <numeric>
#include <optional>
#include <string>
#include <vector>

#include "bench/finite_elements.h"

namespace ozr::bench::eigenproblem {

// Three different sides, so that the eigenvalues are simple.
inline constexpr std::int32_t sides[] = {58, 60, 62};
inline constexpr std::int32_t wanted = 10, basis_size = 30, tolerance_digits = 10;
inline constexpr ozr_sparse_descriptor general = {OZR_SPARSE_GENERAL, OZR_SPARSE_FULL,
                                                  OZR_SPARSE_STORED_DIAGONAL};

inline csr_arrays<std::int32_t> matrix() {
  return laplacian_of<std::int32_t>({sides[0], sides[1], sides[2]});
}

// The time of a solve, which returns the largest eigenvalue. A wrong one spoils the benchmark.
template <class Solve>
double seconds_of(benchmark::State& state, const Solve& solve) {
  const auto start = std::chrono::steady_clock::now();
  double value = solve();
  const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
  for (const std::int32_t side : sides) value -= 2 + 2 * std::cos(std::numbers::pi / (side + 1));
  if (!(std::abs(value) < 1e-9)) state.SkipWithError("the largest eigenvalue is wrong");
  return seconds.count();
}

// A x = value B x, or A x = value x.
struct smallest_values {
  csr_arrays<std::int64_t> a;
  std::optional<csr_arrays<std::int64_t>> b = {};
  double shift = 0;  // makes a singular A definite

  smallest_values(csr_arrays<std::int64_t> a, double shift = 0) : a(std::move(a)), shift(shift) {}
  smallest_values(element_mesh::matrices both) : a(std::move(both.stiffness)), b(std::move(both.mass)) {}
};

inline smallest_values plane_and_mass() { return element_mesh({201, 200, 1}).diffusion(); }
inline smallest_values plane() { return element_mesh({201, 200, 1}).diffusion().stiffness; }
inline smallest_values space_and_mass() { return element_mesh({26, 25, 25}).diffusion(); }
inline smallest_values beam_and_mass() { return element_mesh({61, 8, 6}).elasticity(); }
inline smallest_values singular_town() { return {town(30000), 1e-5}; }

// solve(problem, values) finds as many values as there is room for and says whether it succeeded. It runs inside a
// `Scope` that allows one core. The number of a name is that of the values.
template <class Scope>
bool measure_smallest(bool (*solve)(smallest_values& problem, std::vector<double>& values)) {
  struct line {
    const char* name;
    smallest_values (*problem)();
    int wanted;
    double sum;  // of the values
  };
  const line lines[] = {{"plane_and_mass", plane_and_mass, 6, 0.00433465332922},
                        {"plane", plane, 6, 0.00427943254944},
                        {"space_and_mass", space_and_mass, 6, 0.173924879251},
                        {"beam_and_mass", beam_and_mass, 6, 0.00290082688034},
                        {"beam_and_mass", beam_and_mass, 100, 31.6761755872},
                        {"town", singular_town, 6, 0.00260423192877}};
  for (const line& each : lines) {
    const auto time = [=](benchmark::State& state) {
      smallest_values problem = each.problem();
      std::vector<double> values(each.wanted);
      const Scope scope{};
      bool right = true;
      for (auto _ : state) right = right && solve(problem, values);
      const double sum = std::accumulate(values.begin(), values.end(), 0.0);
      if (!right || !(std::abs(sum / each.sum - 1) < 1e-8)) state.SkipWithError("the eigenvalues are wrong");
    };
    benchmark::RegisterBenchmark((std::string("smallest_eigenvalues/") + each.name).c_str(), time)
        ->Arg(each.wanted)
        ->Iterations(1)
        ->UseRealTime()
        ->Unit(benchmark::kMillisecond);
  }
  return true;
}

}  // namespace ozr::bench::eigenproblem
