// The jobs of the demo. They print what they measure, and throw std::runtime_error when they fail.
#pragma once

#include <chrono>
#include <cstdint>

#include "demo/matrix_market.h"

void solve_dense(std::int64_t n);

// The 7-point Laplacian on a cube.
sparse_matrix cube(std::int64_t points_an_edge);
void solve_sparse(const sparse_matrix& matrix);

template <class Work>
double seconds_of(const Work& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}
