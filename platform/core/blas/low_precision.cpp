// The products of low precision under the core's names.
#include "platform/core/blas/low_precision.h"

#include "common/core/integer_result.h"

namespace {

using namespace ozr_core;

// Each entry point wraps its matrices as operands, and multiply hands the finished sums back to a
// lambda, a piece of one column at a time, which applies alpha and beta and writes to C. Every
// letter but N counts as a transposition, as conjugation changes nothing in real numbers.
bool transposes(const char* trans) { return !ozr::is_letter(*trans, 'N'); }

}  // namespace

// An inner dimension of 0 leaves the sums at zero but still calls the lambda, so C is scaled by
// beta all the same.
extern "C" OZR_API decltype(ozr_blas_gemm_bf16bf16f32) ozr_blas_xgemm_bf16bf16f32;
void ozr_blas_xgemm_bf16bf16f32(const char* transa, const char* transb, const int64_t* m, const int64_t* n,
                                const int64_t* k, const float* alpha, const ozr_bf16* a, const int64_t* lda,
                                const ozr_bf16* b, const int64_t* ldb, const float* beta, float* c,
                                const int64_t* ldc) {
  // With alpha 0 not even a NaN of the operands counts.
  multiply(*m, *n, *alpha == 0 ? 0 : *k, operand<ozr_bf16>{transposes(transa), a, *lda},
           operand<ozr_bf16>{transposes(transb), b, *ldb},
           [&](int64_t row, int64_t column, int64_t rows, const float* sums) {
             float* const to = c + row + column * *ldc;
             // With beta 0 the old element isn't read, so a NaN in it can't spread. Alpha 2, sum
             // 3, beta 0.5 and old value 4 give 6 + 2 = 8.
             for (int64_t i = 0; i < rows; ++i) to[i] = *alpha * sums[i] + (*beta == 0 ? 0 : *beta * to[i]);
           });
}

// Both offsets have the type of A, so bo is signed even where B is unsigned: 200 with bo = -128
// counts as 72.
#define OZR_CORE_INTEGER_PRODUCT(name, A, B)                                                                \
  extern "C" OZR_API decltype(ozr_blas_gemm_##name) ozr_blas_xgemm_##name;                                  \
  void ozr_blas_xgemm_##name(const char* transa, const char* transb, const char* offsetc, const int64_t* m, \
                             const int64_t* n, const int64_t* k, const float* alpha, const A* a,            \
                             const int64_t* lda, const A* ao, const B* b, const int64_t* ldb, const A* bo,  \
                             const float* beta, int32_t* c, const int64_t* ldc, const int32_t* co) {        \
    const ozr::integer_result result{*alpha, *beta, {ozr::result_offsets::parse(*offsetc), co}};            \
    multiply(*m, *n, *k, operand<A>{transposes(transa), a, *lda, *ao},                                      \
             operand<B>{transposes(transb), b, *ldb, *bo},                                                  \
             [&](int64_t row, int64_t column, int64_t rows, const double* sums) {                           \
               result.store(row, column, rows, sums, c + row + column * *ldc);                              \
             });                                                                                            \
  }
// The second product runs in float tiles: factors reach 256 and 382 in magnitude, and 168 such
// products 16429056, still below 2^24.
OZR_CORE_INTEGER_PRODUCT(s16s16s32, int16_t, int16_t)
OZR_CORE_INTEGER_PRODUCT(s8u8s32, int8_t, uint8_t)
