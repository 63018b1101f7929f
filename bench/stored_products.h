// Products of a banded matrix with a vector, in the formats of the classic routines, measured for whoever multiplies.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdint>
#include <string>
#include <vector>

// Blocks of 3 x 3 on five diagonals of blocks. Every array counts from 1, and holds the same matrix.
struct banded_matrix {
  static constexpr std::int64_t blocks = 20000, block_size = 3, order = blocks * block_size;
  static constexpr std::int64_t reach = 3 * block_size - 1;  // farthest diagonal of elements
  static constexpr std::int64_t diagonals = 2 * reach + 1;

  std::vector<std::int64_t> block_start, block_column, row, column, distances, skyline_start;
  std::vector<double> block_values, values, diagonal_values, skyline_values;
  std::vector<double> x = std::vector<double>(order, 1.5), y = std::vector<double>(order);

  banded_matrix() {
    for (std::int64_t i = 0; i < blocks; ++i) {
      block_start.push_back(block_column.size() + 1);
      for (std::int64_t j = std::max<std::int64_t>(i - 2, 0); j <= std::min(i + 2, blocks - 1); ++j)
        block_column.push_back(j + 1);
    }
    block_start.push_back(block_column.size() + 1);
    block_values.assign(block_column.size() * block_size * block_size, 0.5);
    for (std::int64_t i = 0; i < order; ++i) {
      skyline_start.push_back(skyline_values.size() + 1);
      for (std::int64_t j = std::max<std::int64_t>(i - reach, 0); j <= std::min(i + reach, order - 1); ++j) {
        row.push_back(i + 1), column.push_back(j + 1), values.push_back(0.5);
        if (j <= i) skyline_values.push_back(0.5);
      }
    }
    skyline_start.push_back(skyline_values.size() + 1);
    for (std::int64_t d = -reach; d <= reach; ++d) distances.push_back(d);
    diagonal_values.assign(order * diagonals, 0.5);
  }
};

// Adds a benchmark of the product.
inline bool measure(const std::string& name, void (*multiply)(banded_matrix&)) {
  benchmark::RegisterBenchmark(name.c_str(), [=](benchmark::State& state) {
    static banded_matrix a;
    for (auto _ : state) multiply(a);
  })->Unit(benchmark::kMicrosecond);
  return true;
}
