// The threaded products of 16- and 8-bit matrices as C++ code calls them.
#pragma once

#include "common/core/integer_result.h"
#include "common/options.h"
#include "ozr/blas.h"

namespace ozr::blas {

void gemm(transpose transa, transpose transb, std::int64_t m, std::int64_t n, std::int64_t k, float alpha,
          const ozr_bf16* a, std::int64_t lda, const ozr_bf16* b, std::int64_t ldb, float beta, float* c,
          std::int64_t ldc);

// The elements of A and all offsets of operands are signed.
template <class A, class B>
void gemm(transpose transa, transpose transb, std::int64_t m, std::int64_t n, std::int64_t k, float alpha,
          const A* a, std::int64_t lda, A ao, const B* b, std::int64_t ldb, A bo, float beta, std::int32_t* c,
          std::int64_t ldc, const result_offsets& co);

}  // namespace ozr::blas
