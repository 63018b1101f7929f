// The sum 2 A + B of two sparse matrices with sorted rows, measured for whoever adds.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdint>
#include <random>
#include <string>
#include <vector>

struct summands {
  static constexpr std::int64_t order = 30000, per_row = 8;

  struct matrix {
    std::vector<std::int64_t> row_start{0}, column;
    std::vector<double> values;
  } a, b;

  // Columns follow the diagonal, in steps of 2 in A and of 3 in B, or they are random.
  explicit summands(bool is_banded) {
    std::mt19937_64 source(1);
    for (matrix* side : {&a, &b}) {
      for (std::int64_t row = 0; row < order; ++row) {
        std::vector<std::int64_t> columns;
        for (std::int64_t k = 0; k < per_row; ++k)
          columns.push_back((is_banded ? row + k * (side == &a ? 2 : 3) : source()) % order);
        std::sort(columns.begin(), columns.end());
        columns.erase(std::unique(columns.begin(), columns.end()), columns.end());
        side->column.insert(side->column.end(), columns.begin(), columns.end());
        side->row_start.push_back(static_cast<std::int64_t>(side->column.size()));
      }
      side->values.assign(side->column.size(), 0.5);
    }
  }
};

// Adds benchmarks of prepare(summands), which returns the call to measure.
template <class Prepare>
bool measure_sums(const Prepare& prepare) {
  for (const bool is_banded : {true, false}) {
    benchmark::RegisterBenchmark(is_banded ? "add/banded" : "add/random", [=](benchmark::State& state) {
      summands matrices(is_banded);
      const auto call = prepare(matrices);
      for (auto _ : state) call();
    })->Unit(benchmark::kMicrosecond);
  }
  return true;
}
