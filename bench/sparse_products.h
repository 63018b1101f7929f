// Products with a sparse matrix that fills no cache, measured for whoever multiplies.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdint>
#include <string>
#include <vector>

// C := alpha op(A) B + beta C, where A is a square CSR matrix. Of a symmetric or triangular one the lower
// triangle counts. Dense matrices lie by rows when indices count from 0, else by columns.
template <class I>
struct sparse_product {
  char type;  // G, S or T, as in a descriptor
  bool transposed;
  bool zero_based;
  I order, columns;
  double alpha, beta;
  const double* values;
  const I *column, *row_start;
  const double* b;
  double* c;

  I ld() const { return zero_based ? columns : order; }
};

// The 27-point stencil of a cube whose outer points are neighbours of those on the other side.
template <class I>
struct stencil_matrix {
  static constexpr I edge = 70, order = edge * edge * edge, row_length = 27;
  std::vector<double> values = std::vector<double>(std::size_t{order} * row_length, 1.0);
  std::vector<I> column, row_start;

  explicit stencil_matrix(bool zero_based) {
    const I base = zero_based ? 0 : 1;
    for (I row = 0; row < order; ++row) {
      row_start.push_back(row * row_length + base);
      for (I z = -1; z <= 1; ++z)
        for (I y = -1; y <= 1; ++y)
          for (I x = -1; x <= 1; ++x)
            column.push_back((row + (z * edge + y) * edge + x + order) % order + base);
      std::sort(column.end() - row_length, column.end());
    }
    row_start.push_back(order * row_length + base);
  }
};

// Adds a benchmark of each product; the names end with the suffix.
template <class I>
bool measure(void (*multiply)(const sparse_product<I>&), const std::string& suffix) {
  struct layout {
    const char* name;
    bool zero_based;
    I columns;
  };
  for (const layout shape :
       {layout{"csrmv", false, 1}, {"csrmm/by_columns", false, 16}, {"csrmm/by_rows", true, 16}})
    for (const char type : {'G', 'S', 'T'})
      for (const bool transposed : {false, true}) {
        if (type == 'S' && transposed) continue;
        const std::string name =
            std::string(shape.name) + "/" + type + (transposed ? "/transposed" : "/plain") + suffix;
        benchmark::RegisterBenchmark(name.c_str(), [=](benchmark::State& state) {
          static const stencil_matrix<I> matrices[] = {stencil_matrix<I>(false), stencil_matrix<I>(true)};
          const stencil_matrix<I>& a = matrices[shape.zero_based];
          const std::vector<double> b(std::size_t{a.order} * shape.columns, 1.0);
          std::vector<double> c(b.size());
          for (auto _ : state)
            multiply({type, transposed, shape.zero_based, a.order, shape.columns, 2, 0.5, a.values.data(),
                      a.column.data(), a.row_start.data(), b.data(), c.data()});
        })->Unit(benchmark::kMillisecond);
      }
  return true;
}
