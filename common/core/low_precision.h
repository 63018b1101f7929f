// The core's products of 16- and 8-bit matrices.
#pragma once

#include "common/core/integer_result.h"
#include "common/options.h"
#include "ozr/blas.h"

extern "C" {
// The three declarations take their types from the public routines, so the compiler checks the
// calls in the wrappers below against the public argument lists.
decltype(ozr_blas_gemm_bf16bf16f32) core_ozr_blas_xgemm_bf16bf16f32;
decltype(ozr_blas_gemm_s16s16s32) core_ozr_blas_xgemm_s16s16s32;
decltype(ozr_blas_gemm_s8u8s32) core_ozr_blas_xgemm_s8u8s32;
}

namespace ozr::core {

inline void gemm(transpose transa, transpose transb, std::int64_t m, std::int64_t n, std::int64_t k,
                 float alpha, const ozr_bf16* a, std::int64_t lda, const ozr_bf16* b, std::int64_t ldb,
                 float beta, float* c, std::int64_t ldc) {
  core_ozr_blas_xgemm_bf16bf16f32(letter(transa), letter(transb), &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta,
                                  c, &ldc);
}

// The offset bo has the type of A's elements even where B's differ: in s8u8s32 the elements of b
// run from 0 to 255, but bo from -128 to 127. The offsets of the result travel in two parts, the
// letter of co.kind among the options and co.values at the end.
#define OZR_CORE_INTEGER_PRODUCT(name, A, B)                                                                 \
  inline void gemm(transpose transa, transpose transb, std::int64_t m, std::int64_t n, std::int64_t k,       \
                   float alpha, const A* a, std::int64_t lda, A ao, const B* b, std::int64_t ldb, A bo,      \
                   float beta, std::int32_t* c, std::int64_t ldc, const result_offsets& co) {                \
    core_ozr_blas_xgemm_##name(letter(transa), letter(transb), letter(co.kind), &m, &n, &k, &alpha, a, &lda, \
                               &ao, b, &ldb, &bo, &beta, c, &ldc, co.values);                                \
  }
OZR_CORE_INTEGER_PRODUCT(s16s16s32, std::int16_t, std::int16_t)
OZR_CORE_INTEGER_PRODUCT(s8u8s32, std::int8_t, std::uint8_t)
#undef OZR_CORE_INTEGER_PRODUCT

}  // namespace ozr::core
