// The library's routines, and the core's sequential kernels below them.
#include "bench/dense_blas.h"

extern "C" {
decltype(ozr_blas_dgemv) ozr_blas_xdgemv;
decltype(ozr_blas_dgemm) ozr_blas_xdgemm;
decltype(ozr_blas_dsyrk) ozr_blas_xdsyrk;
decltype(ozr_blas_dsymm) ozr_blas_xdsymm;
decltype(ozr_blas_dtrmm) ozr_blas_xdtrmm;
decltype(ozr_blas_dtrsm) ozr_blas_xdtrsm;
}

namespace {

const bool added =
    measure({ozr_blas_dgemv, ozr_blas_dgemm, ozr_blas_dsyrk, ozr_blas_dsymm, ozr_blas_dtrmm, ozr_blas_dtrsm},
            "", {64, 200, 1000, 4000}) &&
    measure({ozr_blas_xdgemv, ozr_blas_xdgemm, ozr_blas_xdsyrk, ozr_blas_xdsymm, ozr_blas_xdtrmm,
             ozr_blas_xdtrsm},
            "_sequential", {64, 200, 4000}) &&
    measure_beside_a_busy_core(ozr_blas_dgemm);

// An operand that was packed once.
void dgemm_packed(benchmark::State& state) {
  const std::int64_t n = state.range(0);
  const double alpha = 1, beta = 0;
  const std::vector<double> a(n * n, 1.0), b(n * n, 1.0);
  std::vector<double> c(n * n);
  std::vector<char> packed(ozr_blas_dgemm_pack_get_size("A", &n, &n, &n));
  ozr_blas_dgemm_pack("A", "N", &n, &n, &n, &alpha, a.data(), &n, packed.data());
  for (auto _ : state)
    ozr_blas_dgemm_compute("P", "N", &n, &n, &n, packed.data(), &n, b.data(), &n, &beta, c.data(), &n);
}
BENCHMARK(dgemm_packed)->Arg(1000)->Unit(benchmark::kMicrosecond)->UseRealTime();

}  // namespace
