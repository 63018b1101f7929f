// One sine transform of a line in the cache, measured for whoever runs it.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <string>
#include <vector>

// make(n, line) returns what transforms the places 1 to n - 1 of the line.
template <class Make>
bool measure_sines(Make make) {
  for (const int64_t n : {128, 1000, 1009, 1024})
    benchmark::RegisterBenchmark(("poisson/sine/" + std::to_string(n)).c_str(),
                                 [=](benchmark::State& state) {
                                   std::vector<double> values(n + 1), line(n + 1);
                                   for (int64_t i = 0; i <= n; ++i) values[i] = std::sin(i * i);
                                   auto transform = make(n, line.data());
                                   for (auto _ : state) {
                                     std::ranges::copy(values, line.begin());
                                     transform();
                                   }
                                 })
        ->UseRealTime()
        ->Unit(benchmark::kMicrosecond);
  return true;
}
