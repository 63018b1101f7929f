// Calls without a hint on a matrix with two or three entries a row, measured for whoever makes them.
#pragma once

#include <benchmark/benchmark.h>

#include <cstdint>
#include <string>
#include <vector>

// A lower triangle with sorted rows: the diagonal, and one or two entries before it.
struct short_rows {
  static constexpr std::int64_t order = 30000;
  std::vector<std::int64_t> row_start{0}, column;
  std::vector<double> values, x = std::vector<double>(order, 1.0), y = std::vector<double>(order);

  short_rows() {
    for (std::int64_t row = 0; row < order; ++row) {
      if (row > 90 && row % 5 < 3) column.push_back(row - 90);
      if (row > 7) column.push_back(row - 1 - row % 7);
      column.push_back(row);
      values.resize(column.size() - 1, 0.25);
      values.push_back(2);
      row_start.push_back(static_cast<std::int64_t>(column.size()));
    }
  }
};

// Adds a benchmark of prepare(matrix), which returns the call to measure.
template <class Prepare>
bool measure_short_rows(const char* name, const Prepare& prepare) {
  const std::string full_name = std::string("short_rows/") + name;
  benchmark::RegisterBenchmark(full_name.c_str(), [=](benchmark::State& state) {
    short_rows matrix;
    const auto call = prepare(matrix);
    for (auto _ : state) call();
  })->Unit(benchmark::kMicrosecond);
  return true;
}
