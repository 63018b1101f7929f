// The same calls to OpenBLAS on all cores.
#include "bench/dense_blas.h"
#include "bench/dense_lapack.h"

extern "C" {
decltype(ozr_blas_dgemv) dgemv_;
decltype(ozr_blas_dgemm) dgemm_;
decltype(ozr_blas_dsyrk) dsyrk_;
decltype(ozr_blas_dsymm) dsymm_;
decltype(ozr_blas_dtrmm) dtrmm_;
decltype(ozr_blas_dtrsm) dtrsm_;
decltype(ozr_lapack_dgetrf) dgetrf_;
decltype(ozr_lapack_dpotrf) dpotrf_;
decltype(ozr_lapack_dtrtri) dtrtri_;
decltype(ozr_lapack_dgeqrf) dgeqrf_;
decltype(ozr_lapack_dgelqf) dgelqf_;
}

namespace {

const bool added = measure({dgemv_, dgemm_, dsyrk_, dsymm_, dtrmm_, dtrsm_}, "", {64, 200, 1000, 4000}) &&
                   measure({dgetrf_, dpotrf_, dtrtri_, dgeqrf_, dgelqf_}, "", {64, 200, 1000, 3000, 6000}) &&
                   measure_beside_a_busy_core(dgemm_);

}  // namespace
