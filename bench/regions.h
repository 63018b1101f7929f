// Regions of 8 parts that each compute for a while, measured for whoever runs them.
#pragma once

#include <benchmark/benchmark.h>

#include <chrono>
#include <string>

using std::chrono::microseconds;

inline void compute_for(microseconds time) {
  const auto end = std::chrono::steady_clock::now() + time;
  while (std::chrono::steady_clock::now() < end) {
  }
}

// Adds benchmarks of run(time), which has to compute for so long in each of 8 parts. Empty parts show what it
// costs to start and end a region.
inline bool measure(void (*run)(microseconds time)) {
  for (const microseconds time : {microseconds(0), microseconds(5), microseconds(50)})
    benchmark::RegisterBenchmark(("region/" + std::to_string(time.count()) + "us").c_str(),
                                 [=](benchmark::State& state) {
                                   for (auto _ : state) run(time);
                                 })
        ->UseRealTime()
        ->Unit(benchmark::kMicrosecond);
  return true;
}
