#include "ozr/blas.h"

#include <benchmark/benchmark.h>

#include <vector>

namespace {

void dgemv(benchmark::State& state) {
  const std::int64_t n = state.range(0), one = 1;
  const std::vector<double> a(n * n, 1.0), x(n, 1.0);
  std::vector<double> y(n);
  const double alpha = 1, beta = 0;
  for (auto _ : state)
    ozr_blas_dgemv("N", &n, &n, &alpha, a.data(), &n, x.data(), &one, &beta, y.data(), &one);
}
BENCHMARK(dgemv)->Arg(200)->Arg(4000)->Unit(benchmark::kMicrosecond)->UseRealTime();

}  // namespace
