// The library's routines, and the core's sequential kernels below them.
#include "bench/dense_blas.h"
#include "bench/product_forms.h"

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
    measure_beside_a_busy_core(ozr_blas_dgemm) && measure_forms(false);

}  // namespace
