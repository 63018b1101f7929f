// The eigenproblem that the library and its peer are measured on: the ten largest values of a
// grid's Laplacian.
#pragma once

#include <benchmark/benchmark.h>

#include <chrono>
#include <cmath>
#include <numbers>

#include "bench/sparse_matrices.h"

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

}  // namespace ozr::bench::eigenproblem
