// Dense LAPACK calls with square matrices of order n, measured for whoever offers the routines.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <functional>
#include <random>
#include <string>
#include <vector>

#include "bench/type_letter.h"
#include "ozr/lapack.h"

// Pointers to the routines of one library for an element type; those that are null aren't measured.
template <class T>
struct dense_lapack {
  using R = ozr::real_of<T>;
  using size = const std::int64_t*;
  using count = std::int64_t*;

  void (*getrf)(size, size, T*, size, count, count);
  // Has the same type as gelqf, so a table filled by position with the two swapped would still
  // compile.
  void (*geqrf)(size, size, T*, size, T*, T*, size, count);
  void (*potrf)(const char*, size, T*, size, count) = nullptr;
  void (*trtri)(const char*, const char*, size, T*, size, count) = nullptr;
  void (*gelqf)(size, size, T*, size, T*, T*, size, count) = nullptr;
  void (*orgqr)(size, size, size, T*, size, const T*, T*, size, count) = nullptr;
  void (*ormqr)(const char*, const char*, size, size, size, const T*, size, const T*, T*, size, T*, size,
                count) = nullptr;
  void (*latrd)(const char*, size, size, T*, size, R*, T*, T*, size) = nullptr;
  void (*lasr3)(const char*, const char*, const char*, size, size, size, const T*, size, T*, size, T*, void*,
                void*) = nullptr;
  void (*gesv)(size, size, T*, size, count, T*, size, count) = nullptr;
  void (*getrs)(const char*, size, size, const T*, size, size, T*, size, count) = nullptr;
  void (*potrs)(const char*, size, size, const T*, size, T*, size, count) = nullptr;
  void (*trtrs)(const char*, const char*, const char*, size, size, const T*, size, T*, size, count) = nullptr;
  void (*getri)(size, T*, size, size, T*, size, count) = nullptr;
  // A pointer of its own lets a library be measured with a full matrix, a single column, both or
  // neither.
  decltype(ormqr) ormqr_column = nullptr;  // the same with a single column
};

// Adds a benchmark of each routine for each order, under its name and the suffix.
template <class T>
bool measure(const dense_lapack<T>& lapack, const std::string& suffix,
             const std::vector<std::int64_t>& orders) {
  // A routine may overwrite a, which is restored before each run. What it only reads, such as
  // given factors or reflectors, comes from vectors, which keeps its first contents.
  struct data {
    std::int64_t n, length, info;
    std::vector<T> a, vectors, tau, work;
    std::vector<std::int64_t> pivots;
  };
  struct benchmark_of {
    const char* name;
    bool offered, dominant;  // whether the matrix has a large diagonal, as factors that are given must have
    std::function<void(data&)> run;
  };
  // Each [=] copies the table of pointers, so the caller's table needn't outlive the registration.
  const benchmark_of benchmarks[] = {
      {"getrf", lapack.getrf != nullptr, false,
       [=](data& d) { lapack.getrf(&d.n, &d.n, d.a.data(), &d.n, d.pivots.data(), &d.info); }},
      {"potrf", lapack.potrf != nullptr, true,
       [=](data& d) { lapack.potrf("L", &d.n, d.a.data(), &d.n, &d.info); }},
      {"trtri", lapack.trtri != nullptr, true,
       [=](data& d) { lapack.trtri("L", "N", &d.n, d.a.data(), &d.n, &d.info); }},
      {"geqrf", lapack.geqrf != nullptr, false,
       [=](data& d) {
         lapack.geqrf(&d.n, &d.n, d.a.data(), &d.n, d.tau.data(), d.work.data(), &d.length, &d.info);
       }},
      {"gelqf", lapack.gelqf != nullptr, false,
       [=](data& d) {
         lapack.gelqf(&d.n, &d.n, d.a.data(), &d.n, d.tau.data(), d.work.data(), &d.length, &d.info);
       }},
      {"orgqr", lapack.orgqr != nullptr, false,
       [=](data& d) {
         // The reflectors are read from a and replaced by the product, so a second run without a
         // fresh a would start from other input.
         lapack.orgqr(&d.n, &d.n, &d.n, d.a.data(), &d.n, d.tau.data(), d.work.data(), &d.length, &d.info);
       }},
      {"ormqr", lapack.ormqr != nullptr, false,
       [=](data& d) {
         lapack.ormqr("L", "N", &d.n, &d.n, &d.n, d.vectors.data(), &d.n, d.tau.data(), d.a.data(), &d.n,
                      d.work.data(), &d.length, &d.info);
       }},
      {"ormqr_column", lapack.ormqr_column != nullptr, false,
       [=](data& d) {
         const std::int64_t one = 1;
         // Only the first column of a is changed, but the leading dimension is still n.
         lapack.ormqr_column("L", "T", &d.n, &one, &d.n, d.vectors.data(), &d.n, d.tau.data(), d.a.data(),
                             &d.n, d.work.data(), &d.length, &d.info);
       }},
      {"latrd", lapack.latrd != nullptr, true,
       [=](data& d) {
         // The order must be at least 32. The last array gets n rows for each of these columns, 32
         // * n elements, which the 256 * n + 8192 of work cover.
         const std::int64_t columns = 32;
         std::vector<ozr::real_of<T>> e(d.n);
         lapack.latrd("L", &d.n, &columns, d.a.data(), &d.n, e.data(), d.tau.data(), d.work.data(), &d.n);
       }},
      {"lasr3", lapack.lasr3 != nullptr, false,
       [=](data& d) {
         const std::int64_t sequences = 32;
         lapack.lasr3("L", "V", "F", &d.n, &d.n, &sequences, d.vectors.data(), &d.n, d.a.data(), &d.n,
                      d.work.data(), nullptr, nullptr);
       }},
      {"gesv", lapack.gesv != nullptr, false,
       [=](data& d) {
         const std::int64_t one = 1;
         // Here tau serves as the right-hand side, which the solution then replaces. The copy is
         // timed too, but its n elements are little beside a factorization.
         std::copy_n(d.vectors.data(), d.n, d.tau.data());  // repeated solves would grow
         lapack.gesv(&d.n, &one, d.a.data(), &d.n, d.pivots.data(), d.tau.data(), &d.n, &d.info);
       }},
      {"getrs", lapack.getrs != nullptr, true,
       [=](data& d) {
         // Nothing is factorized here: vectors is taken as both triangular factors, and the
         // made-up pivots give the row swaps. The n right-hand sides are the columns of a.
         lapack.getrs("N", &d.n, &d.n, d.vectors.data(), &d.n, d.pivots.data(), d.a.data(), &d.n, &d.info);
       }},
      {"potrs", lapack.potrs != nullptr, true,
       [=](data& d) { lapack.potrs("L", &d.n, &d.n, d.vectors.data(), &d.n, d.a.data(), &d.n, &d.info); }},
      {"trtrs", lapack.trtrs != nullptr, true,
       [=](data& d) {
         lapack.trtrs("L", "N", "N", &d.n, &d.n, d.vectors.data(), &d.n, d.a.data(), &d.n, &d.info);
       }},
      {"getri", lapack.getri != nullptr, true,
       [=](data& d) {
         lapack.getri(&d.n, d.a.data(), &d.n, d.pivots.data(), d.work.data(), &d.length, &d.info);
       }},
  };
  for (const benchmark_of& b : benchmarks) {
    if (!b.offered) continue;
    // The lambda copies b, because it runs long after this function has returned and the array of
    // benchmarks is gone.
    auto* const added = benchmark::RegisterBenchmark(
        (type_letter<T> + (b.name + suffix)).c_str(), [b](benchmark::State& state) {
          const std::int64_t n = state.range(0), length = 256 * n + 8192;
          std::vector<T> original(n * n);
          // The fixed seed gives every routine and every run the same numbers for an order.
          std::mt19937 source(1);
          // For a dominant matrix of order 100 the elements lie within 0.01 of zero. The 99 beside
          // a diagonal element of 1 then add up to less than 1, which keeps the matrix regular
          // and, read as a symmetric one from its lower triangle, positive definite.
          const ozr::real_of<T> largest = b.dominant ? 1 / static_cast<ozr::real_of<T>>(n) : 1;
          std::uniform_real_distribution<ozr::real_of<T>> number(-largest, largest);
          for (T& element : original) element = number(source);
          for (std::int64_t i = 0; b.dominant && i < n; ++i) original[i * (n + 1)] = 1;
          // With such factors the first vectors make reflectors, and the later ones shrink what they meet.
          const std::vector<T> tau(n, 6 / static_cast<ozr::real_of<T>>(n));
          // The values go by position into n, length, info, a, vectors, tau, work and pivots. The
          // 6 / n in tau follows from 2 / v'v, the factor of a reflector: squares of numbers
          // between -1 and 1 average 1/3, so a first vector of n elements has v'v near n / 3.
          data d{n, length, 0, original, original, tau, std::vector<T>(length), std::vector<std::int64_t>(n)};
          // Pivots count from 1 and, as getrf would leave them, never name a row before their own
          // or past n. With n = 10, i = 3 gives row 7, and i = 5 gives 11, cut to 10.
          for (std::int64_t i = 0; i < n; ++i) d.pivots[i] = std::min(n, i + 1 + i % 7);
          for (auto _ : state) {
            // The restoring stays outside the clock, as it would weigh heavily on the solves with
            // one column, whose work also grows with n * n.
            d.a = original;
            const auto start = std::chrono::steady_clock::now();
            b.run(d);
            state.SetIterationTime(
                std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
          }
        });
    for (const std::int64_t order : orders) added->Arg(order);
    // Manual time makes the library use what SetIterationTime reports, so each pass of the loop
    // must report once.
    added->Unit(benchmark::kMicrosecond)->UseManualTime();
  }
  return true;
}
