// The library's routines, and the core's sequential kernels below them.
#include "bench/dense_blas.h"
#include "bench/dense_shapes.h"
#include "bench/product_forms.h"
#include "ozr/service.h"

extern "C" {
// The decltype of a function is its type, so each line declares a function with the signature of
// its public counterpart, and its address fits the same dense_blas<double>.
decltype(ozr_blas_dgemv) ozr_blas_xdgemv;
decltype(ozr_blas_dgemm) ozr_blas_xdgemm;
decltype(ozr_blas_dsyrk) ozr_blas_xdsyrk;
decltype(ozr_blas_dsymm) ozr_blas_xdsymm;
decltype(ozr_blas_dtrmm) ozr_blas_xdtrmm;
decltype(ozr_blas_dtrsm) ozr_blas_xdtrsm;
}

namespace {

// Initialising this constant registers the benchmarks, and && goes on only while the calls return
// true. The tables are filled by position: gemv, gemm, trsm, syrk, symm, trmm. As trsm and trmm
// have the same type, swapping them would compile and put their times under wrong names. The float
// and complex tables stop after trsm, so their other pointers stay null and are skipped.
const bool added =
    measure<double>(
        {ozr_blas_dgemv, ozr_blas_dgemm, ozr_blas_dtrsm, ozr_blas_dsyrk, ozr_blas_dsymm, ozr_blas_dtrmm}, "",
        {64, 200, 1000, 4000}) &&
    measure<double>({ozr_blas_xdgemv, ozr_blas_xdgemm, ozr_blas_xdtrsm, ozr_blas_xdsyrk, ozr_blas_xdsymm,
                     ozr_blas_xdtrmm},
                    "_sequential", {64, 200, 4000}) &&
    measure<float>({ozr_blas_sgemv, ozr_blas_sgemm, ozr_blas_strsm}, "", {32, 100, 300, 1000}) &&
    measure<ozr_complex8>({ozr_blas_cgemv, ozr_blas_cgemm, ozr_blas_ctrsm}, "", {32, 100, 300, 1000}) &&
    measure<ozr_complex16>({ozr_blas_zgemv, ozr_blas_zgemm, ozr_blas_ztrsm}, "", {32, 100, 300, 1000}) &&
    measure_shapes<double>({ozr_blas_dgemv, ozr_blas_dgemm, ozr_blas_dtrmm, ozr_blas_idamax}) &&
    measure_shapes<ozr_complex8>({ozr_blas_cgemv, ozr_blas_cgemm, ozr_blas_ctrmm, ozr_blas_icamax}) &&
    measure_shapes<ozr_complex16>({ozr_blas_zgemv, ozr_blas_zgemm, ozr_blas_ztrmm, ozr_blas_izamax}) &&
    measure_tall<float>(ozr_blas_ssyrk, ozr_serv_set_num_threads_local) &&
    measure_tall<double>(ozr_blas_dsyrk, ozr_serv_set_num_threads_local) &&
    measure_callers<float>(ozr_blas_sgemm) && measure_callers<double>(ozr_blas_dgemm) &&
    measure_beside_a_busy_core(ozr_blas_dgemm) && measure_forms(false);

}  // namespace
