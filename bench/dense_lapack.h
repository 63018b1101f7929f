// Dense LAPACK calls with square matrices of order n, measured for whoever offers the routines.
#pragma once

#include <benchmark/benchmark.h>

#include <chrono>
#include <cstdint>
#include <functional>
#include <random>
#include <string>
#include <vector>

#include "ozr/lapack.h"

// Pointers to the routines of one library; those that are null aren't measured.
struct dense_lapack {
  decltype(ozr_lapack_dgetrf)* getrf;
  decltype(ozr_lapack_dpotrf)* potrf;
  decltype(ozr_lapack_dtrtri)* trtri;
  decltype(ozr_lapack_dgeqrf)* geqrf;
  decltype(ozr_lapack_dgelqf)* gelqf;
  decltype(ozr_lapack_dorgqr)* orgqr = nullptr;
  decltype(ozr_lapack_dormqr)* ormqr = nullptr;
  decltype(ozr_lapack_dlatrd)* latrd = nullptr;
  decltype(ozr_lapack_dlasr3)* lasr3 = nullptr;
};

// Adds a benchmark of each routine for each order, under its name and the suffix.
inline bool measure(const dense_lapack& lapack, const std::string& suffix,
                    const std::vector<std::int64_t>& orders) {
  struct data {
    std::int64_t n, length, info;
    std::vector<double> a, vectors, tau, work;
    std::vector<std::int64_t> pivots;
  };
  struct benchmark_of {
    const char* name;
    bool offered, dominant;  // whether the matrix has a large diagonal
    std::function<void(data&)> run;
  };
  const benchmark_of benchmarks[] = {
      {"dgetrf", lapack.getrf != nullptr, false,
       [=](data& d) { lapack.getrf(&d.n, &d.n, d.a.data(), &d.n, d.pivots.data(), &d.info); }},
      {"dpotrf", lapack.potrf != nullptr, true,
       [=](data& d) { lapack.potrf("L", &d.n, d.a.data(), &d.n, &d.info); }},
      {"dtrtri", lapack.trtri != nullptr, true,
       [=](data& d) { lapack.trtri("L", "N", &d.n, d.a.data(), &d.n, &d.info); }},
      {"dgeqrf", lapack.geqrf != nullptr, false,
       [=](data& d) {
         lapack.geqrf(&d.n, &d.n, d.a.data(), &d.n, d.tau.data(), d.work.data(), &d.length, &d.info);
       }},
      {"dgelqf", lapack.gelqf != nullptr, false,
       [=](data& d) {
         lapack.gelqf(&d.n, &d.n, d.a.data(), &d.n, d.tau.data(), d.work.data(), &d.length, &d.info);
       }},
      {"dorgqr", lapack.orgqr != nullptr, false,
       [=](data& d) {
         lapack.orgqr(&d.n, &d.n, &d.n, d.a.data(), &d.n, d.tau.data(), d.work.data(), &d.length, &d.info);
       }},
      {"dormqr", lapack.ormqr != nullptr, false,
       [=](data& d) {
         lapack.ormqr("L", "N", &d.n, &d.n, &d.n, d.vectors.data(), &d.n, d.tau.data(), d.a.data(), &d.n,
                      d.work.data(), &d.length, &d.info);
       }},
      {"dlatrd", lapack.latrd != nullptr, true,
       [=](data& d) {
         const std::int64_t columns = 32;
         double* const e = d.work.data() + columns * d.n;
         lapack.latrd("L", &d.n, &columns, d.a.data(), &d.n, e, d.tau.data(), d.work.data(), &d.n);
       }},
      {"dlasr3", lapack.lasr3 != nullptr, false,
       [=](data& d) {
         const std::int64_t sequences = 32;
         lapack.lasr3("L", "V", "F", &d.n, &d.n, &sequences, d.vectors.data(), &d.n, d.a.data(), &d.n,
                      d.work.data(), nullptr, nullptr);
       }},
  };
  for (const benchmark_of& b : benchmarks) {
    if (!b.offered) continue;
    auto* const added = benchmark::RegisterBenchmark((b.name + suffix).c_str(), [b](benchmark::State& state) {
      const std::int64_t n = state.range(0), length = 256 * n + 8192;
      std::vector<double> original(n * n);
      std::mt19937 source(1);
      std::uniform_real_distribution<double> number(-1, 1);
      for (double& element : original) element = number(source);
      for (std::int64_t i = 0; b.dominant && i < n; ++i) original[i * (n + 1)] = static_cast<double>(n);
      // With such factors the first vectors make reflectors, and the later ones shrink what they meet.
      const std::vector<double> tau(n, 6.0 / static_cast<double>(n));
      data d{
          n, length, 0, original, original, tau, std::vector<double>(length), std::vector<std::int64_t>(n)};
      for (auto _ : state) {
        d.a = original;
        const auto start = std::chrono::steady_clock::now();
        b.run(d);
        state.SetIterationTime(
            std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
      }
    });
    for (const std::int64_t order : orders) added->Arg(order);
    added->Unit(benchmark::kMicrosecond)->UseManualTime();
  }
  return true;
}
