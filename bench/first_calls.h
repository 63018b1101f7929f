// Calls without a hint, measured for whoever makes them.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdint>
#include <random>
#include <string>
#include <vector>

// A CSR matrix with a lower triangle.
struct stored_rows {
  static constexpr std::int64_t order = 30000;
  std::vector<std::int64_t> row_start{0}, column;
  std::vector<double> values, x = std::vector<double>(order, 1.0), y = std::vector<double>(order);

  void end_row() {
    for (std::int64_t p = row_start.back(); p < std::ssize(column); ++p)
      values.push_back(column[p] == std::ssize(row_start) - 1 ? 2 : 0.01);
    row_start.push_back(std::ssize(column));
  }
};

// The diagonal, and one or two entries before it.
struct short_rows : stored_rows {
  short_rows() {
    for (std::int64_t row = 0; row < order; ++row) {
      if (row > 90 && row % 5 < 3) column.push_back(row - 90);
      if (row > 7) column.push_back(row - 1 - row % 7);
      column.push_back(row);
      end_row();
    }
  }
};

// Incomplete factors: both in sorted rows, or one alone in no order.
struct factor_rows : stored_rows {
  explicit factor_rows(bool has_both) {
    std::mt19937_64 source(1);
    for (std::int64_t row = 0; row < order; ++row) {
      std::vector<std::int64_t> own{row};
      for (std::uint64_t count = 2 + source() % 5; count > 0; --count) {
        const std::int64_t distance = 1 + source() % 2000;
        if (row >= distance) own.push_back(row - distance);
        if (has_both && row + distance < order) own.push_back(row + distance);
      }
      std::sort(own.begin(), own.end());
      own.erase(std::unique(own.begin(), own.end()), own.end());
      if (!has_both) std::shuffle(own.begin(), own.end(), source);
      column.insert(column.end(), own.begin(), own.end());
      end_row();
    }
  }
};
struct both_factors : factor_rows {
  both_factors() : factor_rows(true) {}
};
struct unsorted_factor : factor_rows {
  unsorted_factor() : factor_rows(false) {}
};

// Adds a benchmark of prepare(matrix), which returns the call to measure.
template <class Matrix, class Prepare>
bool measure_first_calls(const char* name, const Prepare& prepare) {
  benchmark::RegisterBenchmark(name, [=](benchmark::State& state) {
    Matrix matrix;
    const auto call = prepare(matrix);
    for (auto _ : state) call();
  })->Unit(benchmark::kMicrosecond);
  return true;
}
