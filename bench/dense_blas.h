// Dense BLAS calls with square matrices of order n, measured for whoever offers the routines.
#pragma once

#include <benchmark/benchmark.h>

#include <cstdint>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "ozr/blas.h"

// Pointers to the routines of one library. They all take the same arguments.
struct dense_blas {
  decltype(ozr_blas_dgemv)* gemv;
  decltype(ozr_blas_dgemm)* gemm;
  decltype(ozr_blas_dsyrk)* syrk;
  decltype(ozr_blas_dsymm)* symm;
  decltype(ozr_blas_dtrmm)* trmm;
  decltype(ozr_blas_dtrsm)* trsm;
};

// Adds a benchmark of each routine for each order, under its name and the suffix.
inline bool measure(const dense_blas& blas, const std::string& suffix,
                    const std::vector<std::int64_t>& orders) {
  struct data {
    const std::int64_t n, one = 1;
    const double alpha = 1, beta = 0;
    std::vector<double> a, b, c;
  };
  using call = std::function<void(data&)>;
  const std::pair<const char*, call> calls[] = {
      {"dgemv",
       [=](data& d) {
         blas.gemv("N", &d.n, &d.n, &d.alpha, d.a.data(), &d.n, d.b.data(), &d.one, &d.beta, d.c.data(),
                   &d.one);
       }},
      {"dgemm",
       [=](data& d) {
         blas.gemm("N", "N", &d.n, &d.n, &d.n, &d.alpha, d.a.data(), &d.n, d.b.data(), &d.n, &d.beta,
                   d.c.data(), &d.n);
       }},
      {"dsyrk",
       [=](data& d) {
         blas.syrk("L", "N", &d.n, &d.n, &d.alpha, d.a.data(), &d.n, &d.beta, d.c.data(), &d.n);
       }},
      {"dsymm",
       [=](data& d) {
         blas.symm("L", "L", &d.n, &d.n, &d.alpha, d.a.data(), &d.n, d.b.data(), &d.n, &d.beta, d.c.data(),
                   &d.n);
       }},
      {"dtrmm",
       [=](data& d) {
         blas.trmm("L", "L", "N", "N", &d.n, &d.n, &d.alpha, d.a.data(), &d.n, d.c.data(), &d.n);
       }},
      {"dtrsm", [=](data& d) {
         blas.trsm("L", "L", "N", "N", &d.n, &d.n, &d.alpha, d.a.data(), &d.n, d.c.data(), &d.n);
       }}};
  for (const auto& [name, run] : calls) {
    auto* const added =
        benchmark::RegisterBenchmark((name + suffix).c_str(), [run = run](benchmark::State& state) {
          const std::int64_t n = state.range(0);
          data d{n,
                 1,
                 1,
                 0,
                 std::vector<double>(n * n, 0.0),
                 std::vector<double>(n * n, 1.0),
                 std::vector<double>(n * n)};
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
