// Dense BLAS calls with other shapes than squares, with gaps, and from many threads, measured for whoever offers the
// routines.
#pragma once

#include <benchmark/benchmark.h>

#include <cstdint>
#include <random>
#include <string>
#include <vector>

#include "bench/dense_blas.h"

template <class T>
struct shaped_blas {
  using size = const std::int64_t*;

  decltype(dense_blas<T>::gemv) gemv;
  decltype(dense_blas<T>::gemm) gemm;
  decltype(dense_blas<T>::trmm) trmm;
  std::int64_t (*iamax)(size, const T*, size);
};

// Adds benchmarks for tall and wide matrices, for small products with a transpose, for triangles on both sides, and for
// vectors with gaps.
template <class T>
bool measure_shapes(const shaped_blas<T>& blas) {
  using array = std::vector<T, line_allocator<T>>;
  const std::string letter(1, type_letter<T>);
  const auto add = [](const std::string& name, const auto& run) {
    return benchmark::RegisterBenchmark(name.c_str(), run)->Unit(benchmark::kMicrosecond)->UseRealTime();
  };
  for (const char* const trans : {"N", "T"})
    add(letter + "gemv_" + trans,
        [=](benchmark::State& state) {
          const std::int64_t m = state.range(0), n = state.range(1), one = 1;
          const T alpha = 1, beta = 0;
          const array a(m * n, 1), x(std::max(m, n), 1);
          array y(std::max(m, n));
          for (auto _ : state)
            blas.gemv(trans, &m, &n, &alpha, a.data(), &m, x.data(), &one, &beta, y.data(), &one);
        })
        ->Args({1000, 100})
        ->Args({100, 100000});
  add(letter + "gemm_TN",
      [=](benchmark::State& state) {
        const std::int64_t n = state.range(0);
        const T alpha = 1, beta = 0;
        const array a(n * n, 1), b(n * n, 1);
        array c(n * n);
        for (auto _ : state)
          blas.gemm("T", "N", &n, &n, &n, &alpha, a.data(), &n, b.data(), &n, &beta, c.data(), &n);
      })
      ->Arg(8)
      ->Arg(24)
      ->Arg(64);
  for (const char* const side : {"L", "R"})
    add(letter + "trmm_" + side,
        [=](benchmark::State& state) {
          const std::int64_t order = state.range(0), lines = state.range(1);
          const std::int64_t m = *side == 'L' ? order : lines, n = *side == 'L' ? lines : order;
          const T alpha = 1;
          array a(order * order), b(m * n, 1);
          for (std::int64_t i = 0; i < order; ++i) a[i * (order + 1)] = 1;  // products neither grow nor fade
          for (auto _ : state) blas.trmm(side, "L", "N", "N", &m, &n, &alpha, a.data(), &order, b.data(), &m);
        })
        ->Args({100, 100})
        ->Args({300, 300})
        ->Args({100, 10000});
  add("i" + letter + "amax_gaps",
      [=](benchmark::State& state) {
        const std::int64_t n = state.range(0), step = 2;
        array x(step * n);
        std::mt19937 source(1);  // as in a search for a pivot, where nobody can foresee the next maximum
        std::uniform_real_distribution<ozr::real_of<T>> number(-1, 1);
        for (T& element : x) element = number(source);
        for (auto _ : state) benchmark::DoNotOptimize(blas.iamax(&n, x.data(), &step));
      })
      ->Arg(100)
      ->Arg(10000);
  return true;
}

// Measures X'X of tall data, as regressions and covariances need it, on one thread and on eight. A limit of 0 ends one.
template <class T>
bool measure_tall(decltype(dense_blas<T>::syrk) syrk, auto limit_threads) {
  benchmark::RegisterBenchmark((type_letter<T> + std::string("syrk_tall")).c_str(),
                               [=](benchmark::State& state) {
                                 const std::int64_t rows = state.range(0), columns = state.range(1);
                                 const T alpha = 1, beta = 0;
                                 const std::vector<T, line_allocator<T>> x(rows * columns, 1);
                                 std::vector<T, line_allocator<T>> c(columns * columns);
                                 limit_threads(static_cast<int>(state.range(2)));
                                 for (auto _ : state)
                                   syrk("U", "T", &columns, &rows, &alpha, x.data(), &rows, &beta, c.data(),
                                        &columns);
                                 limit_threads(0);
                               })
      ->ArgsProduct({{20000, 200000}, {10, 30, 100}, {1, 8}})
      ->Unit(benchmark::kMicrosecond)
      ->UseRealTime();
  return true;
}

// Measures gemm for eight threads that call it at once, each with matrices of its own.
template <class T>
bool measure_callers(decltype(dense_blas<T>::gemm) gemm) {
  benchmark::RegisterBenchmark((type_letter<T> + std::string("gemm_callers")).c_str(),
                               [=](benchmark::State& state) {
                                 const std::int64_t n = state.range(0);
                                 const T alpha = 1, beta = 0;
                                 const std::vector<T, line_allocator<T>> a(n * n, 1);
                                 std::vector<T, line_allocator<T>> c(n * n);
                                 for (auto _ : state)
                                   gemm("N", "N", &n, &n, &n, &alpha, a.data(), &n, a.data(), &n, &beta,
                                        c.data(), &n);
                               })
      ->Arg(100)
      ->Threads(8)
      ->Unit(benchmark::kMicrosecond)
      ->UseRealTime();
  return true;
}
