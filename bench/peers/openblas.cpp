// The same calls to OpenBLAS on all cores.
#include "bench/dense_blas.h"
#include "bench/dense_lapack.h"
#include "bench/dense_shapes.h"

// Declares the Fortran symbols for one type letter: d gives dgemv_, dgemm_, idamax_, dgetrf_ and
// so on. Each takes its signature from the library's own function through decltype, so both sides
// fit the same benchmark tables and no argument list is written twice. C linkage keeps the names
// as the linker finds them in OpenBLAS.
#define OZR_DECLARE(p, T)                    \
  extern "C" {                               \
  decltype(ozr_blas_##p##gemv) p##gemv_;     \
  decltype(ozr_blas_##p##gemm) p##gemm_;     \
  decltype(ozr_blas_##p##trsm) p##trsm_;     \
  decltype(ozr_blas_##p##trmm) p##trmm_;     \
  decltype(ozr_blas_i##p##amax) i##p##amax_; \
  decltype(ozr_lapack_##p##getrf) p##getrf_; \
  decltype(ozr_lapack_##p##geqrf) p##geqrf_; \
  }
OZR_FOR_ALL_TYPES(OZR_DECLARE)

extern "C" {
// Handed to measure_tall() below as the way to set this peer's number of threads.
void openblas_set_num_threads(int);
// Routines measured for some types only are declared one by one, outside the macro.
decltype(ozr_blas_ssyrk) ssyrk_;
decltype(ozr_blas_dsyrk) dsyrk_;
decltype(ozr_blas_dsymm) dsymm_;
decltype(ozr_lapack_dpotrf) dpotrf_;
decltype(ozr_lapack_dtrtri) dtrtri_;
decltype(ozr_lapack_dgelqf) dgelqf_;
decltype(ozr_lapack_dgesv) dgesv_;
decltype(ozr_lapack_dgetrs) dgetrs_;
decltype(ozr_lapack_dpotrs) dpotrs_;
decltype(ozr_lapack_dtrtrs) dtrtrs_;
decltype(ozr_lapack_dgetri) dgetri_;
decltype(ozr_lapack_dormqr) dormqr_;
}

namespace {

// Lists without field names are filled by position, so their order must follow the fields. A swap
// of trsm and trmm, which take the same arguments in BLAS, could pass the compiler unnoticed. The
// chain stops at the first call that returns false.
const bool added =
    measure<double>({dgemv_, dgemm_, dtrsm_, dsyrk_, dsymm_, dtrmm_}, "", {64, 200, 1000, 4000}) &&
    measure<float>({sgemv_, sgemm_, strsm_}, "", {32, 100, 300, 1000}) &&
    measure<ozr_complex8>({cgemv_, cgemm_, ctrsm_}, "", {32, 100, 300, 1000}) &&
    measure<ozr_complex16>({zgemv_, zgemm_, ztrsm_}, "", {32, 100, 300, 1000}) &&
    measure<double>({dgetrf_, dgeqrf_, dpotrf_, dtrtri_, dgelqf_}, "", {64, 200, 1000, 3000, 6000}) &&
    measure<float>({sgetrf_, sgeqrf_}, "", {32, 100, 300, 1000}) &&
    measure<ozr_complex8>({cgetrf_, cgeqrf_}, "", {32, 100, 300, 1000}) &&
    measure<ozr_complex16>({zgetrf_, zgeqrf_}, "", {32, 100, 300, 1000}) &&
    measure<double>({.getrf = nullptr,
                     .geqrf = nullptr,
                     .gesv = dgesv_,
                     .getrs = dgetrs_,
                     .potrs = dpotrs_,
                     .trtrs = dtrtrs_,
                     .getri = dgetri_},
                    "", {100, 1000, 3000}) &&
    measure<double>({.getrf = nullptr, .geqrf = nullptr, .ormqr_column = dormqr_}, "", {5, 10, 20}) &&
    measure_shapes<double>({dgemv_, dgemm_, dtrmm_, idamax_}) &&
    measure_shapes<ozr_complex8>({cgemv_, cgemm_, ctrmm_, icamax_}) &&
    measure_shapes<ozr_complex16>({zgemv_, zgemm_, ztrmm_, izamax_}) &&
    measure_tall<float>(ssyrk_, openblas_set_num_threads) &&
    measure_tall<double>(dsyrk_, openblas_set_num_threads) && measure_callers<float>(sgemm_) &&
    measure_callers<double>(dgemm_) && measure_beside_a_busy_core(dgemm_);

}  // namespace
