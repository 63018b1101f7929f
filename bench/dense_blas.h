// Dense BLAS calls with square matrices of order n, measured for whoever offers the routines.
#pragma once

#include <benchmark/benchmark.h>

#include <cstdint>
#include <functional>
#include <new>
#include <string>
#include <thread>
#include <vector>

#include "bench/type_letter.h"
#include "ozr/blas.h"

// Begins arrays with a cache line. Where they begin within one tells up to a third of a small call's time, and differs
// from program to program.
template <class T>
struct line_allocator {
  using value_type = T;
  static constexpr std::align_val_t line{64};
  static T* allocate(std::size_t n) { return static_cast<T*>(::operator new(n * sizeof(T), line)); }
  static void deallocate(T* array, std::size_t) { ::operator delete(array, line); }
  bool operator==(const line_allocator&) const = default;
};

// Pointers to the routines of one library for an element type.
template <class T>
struct dense_blas {
  using size = const std::int64_t*;

  void (*gemv)(const char*, size, size, const T*, const T*, size, const T*, size, const T*, T*, size);
  void (*gemm)(const char*, const char*, size, size, size, const T*, const T*, size, const T*, size, const T*,
               T*, size);
  void (*trsm)(const char*, const char*, const char*, const char*, size, size, const T*, const T*, size, T*,
               size);
  void (*syrk)(const char*, const char*, size, size, const T*, const T*, size, const T*, T*, size) = nullptr;
  void (*symm)(const char*, const char*, size, size, const T*, const T*, size, const T*, size, const T*, T*,
               size) = nullptr;
  void (*trmm)(const char*, const char*, const char*, const char*, size, size, const T*, const T*, size, T*,
               size) = nullptr;
};

// Adds a benchmark of each routine that is offered, for each order, under its name and the suffix.
template <class T>
bool measure(const dense_blas<T>& blas, const std::string& suffix, const std::vector<std::int64_t>& orders) {
  using array = std::vector<T, line_allocator<T>>;
  struct data {
    const std::int64_t n, one = 1;
    const T alpha = 1, beta = 0;
    array a, b, c;
  };
  struct benchmark_of {
    const char* name;
    bool offered;
    std::function<void(data&)> run;
  };
  const benchmark_of benchmarks[] = {
      {"gemv", blas.gemv != nullptr,
       [=](data& d) {
         blas.gemv("N", &d.n, &d.n, &d.alpha, d.a.data(), &d.n, d.b.data(), &d.one, &d.beta, d.c.data(),
                   &d.one);
       }},
      {"gemm", blas.gemm != nullptr,
       [=](data& d) {
         blas.gemm("N", "N", &d.n, &d.n, &d.n, &d.alpha, d.a.data(), &d.n, d.b.data(), &d.n, &d.beta,
                   d.c.data(), &d.n);
       }},
      {"syrk", blas.syrk != nullptr,
       [=](data& d) {
         blas.syrk("L", "N", &d.n, &d.n, &d.alpha, d.a.data(), &d.n, &d.beta, d.c.data(), &d.n);
       }},
      {"symm", blas.symm != nullptr,
       [=](data& d) {
         blas.symm("L", "L", &d.n, &d.n, &d.alpha, d.a.data(), &d.n, d.b.data(), &d.n, &d.beta, d.c.data(),
                   &d.n);
       }},
      {"trmm", blas.trmm != nullptr,
       [=](data& d) {
         blas.trmm("L", "L", "N", "N", &d.n, &d.n, &d.alpha, d.a.data(), &d.n, d.c.data(), &d.n);
       }},
      {"trsm", blas.trsm != nullptr,
       [=](data& d) {
         blas.trsm("L", "L", "N", "N", &d.n, &d.n, &d.alpha, d.a.data(), &d.n, d.c.data(), &d.n);
       }},
  };
  for (const benchmark_of& b : benchmarks) {
    if (!b.offered) continue;
    auto* const added = benchmark::RegisterBenchmark(
        (type_letter<T> + (b.name + suffix)).c_str(), [run = b.run](benchmark::State& state) {
          const std::int64_t n = state.range(0);
          data d{n, 1, 1, 0, array(n * n, 0), array(n * n, 1), array(n * n)};
          // The identity: repeated products and solves neither grow nor fade.
          for (std::int64_t i = 0; i < n; ++i) d.a[i * (n + 1)] = 1;
          for (auto _ : state) run(d);
        });
    for (const std::int64_t order : orders) added->Arg(order);
    added->Unit(benchmark::kMicrosecond)->UseRealTime();
  }
  return true;
}

// Measures gemm while another thread keeps one processor busy, as on a desktop or a shared server.
inline bool measure_beside_a_busy_core(decltype(ozr_blas_dgemm)* gemm) {
  const auto run = [=](benchmark::State& state) {
    const std::int64_t n = state.range(0);
    const double alpha = 1, beta = 0;
    const std::vector<double> a(n * n, 1.0);
    std::vector<double> c(n * n);
    const std::jthread other([](std::stop_token stop) {
      while (!stop.stop_requested()) {
      }
    });
    for (auto _ : state) gemm("N", "N", &n, &n, &n, &alpha, a.data(), &n, a.data(), &n, &beta, c.data(), &n);
  };
  benchmark::RegisterBenchmark("dgemm_busy_core", run)
      ->Arg(4000)
      ->Unit(benchmark::kMicrosecond)
      ->UseRealTime();
  return true;
}
