// Triangular solves and Gauss-Seidel steps with symmetric matrices of a million rows, measured for whoever
// runs them.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <numeric>
#include <string>
#include <utility>

#include "bench/sparse_matrices.h"

namespace ozr::bench {

// Sorted rows with -1 for each connection, on both sides of a diagonal that outweighs them.
template <class I>
csr_arrays<I> connected(I rows, const std::vector<std::pair<I, I>>& pairs) {
  csr_arrays<I> matrix(rows);
  std::vector<I> next(rows, 1);
  for (const auto& [i, j] : pairs) ++next[i], ++next[j];
  for (I& each : next) matrix.row_start.push_back(matrix.row_start.back() + each);
  std::copy_n(matrix.row_start.begin(), rows, next.begin());
  matrix.col_index.resize(matrix.row_start.back());
  for (const auto& [i, j] : pairs) matrix.col_index[next[i]++] = j, matrix.col_index[next[j]++] = i;
  for (I row = 0; row < rows; ++row) {
    matrix.col_index[next[row]] = row;
    const auto first = matrix.col_index.begin() + matrix.row_start[row];
    const auto end = matrix.col_index.begin() + matrix.row_start[row + 1];
    std::sort(first, end);
    for (auto column = first; column < end; ++column)
      matrix.values.push_back(*column == row ? end - first : -1);
  }
  return matrix;
}

// Each row is connected with 6 earlier ones.
template <class I>
csr_arrays<I> random_connections() {
  constexpr I rows = 1000000, per_row = 6;
  std::vector<std::pair<I, I>> pairs;
  std::mt19937_64 source(1);
  for (I row = 1; row < rows; ++row) {
    for (I i = 0; i < per_row; ++i) pairs.emplace_back(row, source() % row);
  }
  return connected(rows, pairs);
}

template <class I>
csr_arrays<I> shuffled_grid() {
  const csr_arrays<I> grid = laplacian_of<I>(100, OZR_SPARSE_LOWER);
  std::vector<I> number(grid.rows);
  std::iota(number.begin(), number.end(), 0);
  std::ranges::shuffle(number, std::mt19937_64(1));
  std::vector<std::pair<I, I>> pairs;
  for (I row = 0; row < grid.rows; ++row) {
    for (I p = grid.row_start[row]; grid.col_index[p] < row; ++p)
      pairs.emplace_back(number[row], number[grid.col_index[p]]);
  }
  return connected(grid.rows, pairs);
}

enum class solve_kind { lower, upper, sweep };

// Adds benchmarks of run(state, matrix, kind), which prepares what it likes and then makes the timed calls.
template <class I>
bool measure_solves(void (*run)(benchmark::State&, csr_arrays<I>&, solve_kind), const std::string& width) {
  const std::pair<const char*, csr_arrays<I> (*)()> matrices[] = {
      {"random", random_connections<I>},
      {"shuffled", shuffled_grid<I>},
      {"rod",
       [] {
         return laplacian_of<I>({20, 20, 2500});
       }},
      {"cube", [] { return laplacian_of<I>(100); }}};
  const std::pair<const char*, solve_kind> kinds[] = {
      {"lower", solve_kind::lower}, {"upper", solve_kind::upper}, {"sweep", solve_kind::sweep}};
  for (const auto& matrix : matrices) {
    for (const auto& kind : kinds) {
      const std::string name = "levels/" + width + "_" + matrix.first + "_" + kind.first;
      const auto measure = [=](benchmark::State& state) {
        csr_arrays<I> arrays = matrix.second();
        run(state, arrays, kind.second);
      };
      // Finding out how many calls to time would build the matrix again and again.
      benchmark::RegisterBenchmark(name.c_str(), measure)
          ->Unit(benchmark::kMillisecond)
          ->UseRealTime()
          ->Iterations(30);
    }
  }
  return true;
}

}  // namespace ozr::bench
