// The same calls to OpenBLAS on all cores.
#include <benchmark/benchmark.h>

#include <cstdint>
#include <vector>

extern "C" void dgemv_(const char*, const std::int64_t*, const std::int64_t*, const double*, const double*,
                       const std::int64_t*, const double*, const std::int64_t*, const double*, double*,
                       const std::int64_t*);

namespace {

void dgemv(benchmark::State& state) {
  const std::int64_t n = state.range(0), one = 1;
  const std::vector<double> a(n * n, 1.0), x(n, 1.0);
  std::vector<double> y(n);
  const double alpha = 1, beta = 0;
  for (auto _ : state) dgemv_("N", &n, &n, &alpha, a.data(), &n, x.data(), &one, &beta, y.data(), &one);
}
BENCHMARK(dgemv)->Arg(200)->Arg(4000)->Unit(benchmark::kMicrosecond)->UseRealTime();

}  // namespace
