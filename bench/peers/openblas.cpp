// The same calls to OpenBLAS on all cores.
#include "bench/dense_blas.h"

extern "C" {
decltype(ozr_blas_dgemv) dgemv_;
decltype(ozr_blas_dgemm) dgemm_;
decltype(ozr_blas_dsyrk) dsyrk_;
decltype(ozr_blas_dsymm) dsymm_;
decltype(ozr_blas_dtrmm) dtrmm_;
decltype(ozr_blas_dtrsm) dtrsm_;
}

namespace {

const bool added = measure({dgemv_, dgemm_, dsyrk_, dsymm_, dtrmm_, dtrsm_}, "", {64, 200, 1000, 4000});

}  // namespace
