// Products of 16- and 8-bit matrices. C is cut into a grid of blocks, each computed by a kernel of the core.
//
// A core without integer kernels gets help: op(A) and op(B) are widened to double with their offsets,
// multiplied as ordinary matrices, and the sums rounded into C. Without memory for that the calling thread
// forms each sum by itself.

#include "common/core/low_precision.h"

#include "common/core/extents.h"
#include "common/core/gemm_kernels.h"
#include "common/core/services.h"
#include "common/workspace.h"
#include "src/blas/drivers.h"
#include "src/blas/pieces.h"

namespace ozr::blas {
namespace {

// A column-major matrix as it is stored, in double and with an offset added to each element.
template <class Element>
workspace<double> widened(std::int64_t rows, std::int64_t columns, const Element* from, std::int64_t ld,
                          int offset) {
  // The copy is dense: its leading dimension is rows, whatever ld was, and multiply_widened passes
  // it on as such. Transposition is left to the product.
  workspace<double> wide(rows * columns);
  if (!wide) return wide;
  // Threads share out whole columns, so no two of them write the same element of the copy.
  for_slices(columns, transfer_time<double>(rows * columns), [&](range own) {
    for (std::int64_t j = own.begin; j < own.end; ++j) {
      for (std::int64_t i = 0; i < rows; ++i) wide[i + j * rows] = from[i + j * ld] + offset;
    }
  });
  return wide;
}

// Answers whether there was memory.
template <class A, class B>
bool multiply_widened(transpose transa, transpose transb, std::int64_t m, std::int64_t n, std::int64_t k,
                      const A* a, std::int64_t lda, A ao, const B* b, std::int64_t ldb, A bo,
                      const integer_result& result, std::int32_t* c, std::int64_t ldc) {
  const char* const routine = sizeof(A) == 2 ? "GEMM_S16S16S32" : "GEMM_S8U8S32";
  // These are the rows as stored, and the other extent follows by subtraction. With m = 2, k = 5
  // and a transposed A, rows_a is 5 and the columns are 2 + 5 - 5 = 2.
  const std::int64_t rows_a = transa == transpose::no ? m : k, rows_b = transb == transpose::no ? k : n;
  const auto wide_a = widened(rows_a, m + k - rows_a, a, lda, ao);
  // All three buffers are obtained before C is touched. Whichever one fails, the caller can still
  // start over by another method, with beta applied to the old C.
  if (core::refused(wide_a.data(), routine)) return false;
  const auto wide_b = widened(rows_b, k + n - rows_b, b, ldb, bo);
  if (core::refused(wide_b.data(), routine)) return false;
  const workspace<double> sums(m * n);
  if (core::refused(sums.data(), routine)) return false;
  // Factor 1 and beta 0 leave the bare sums here; alpha, beta and the offsets of C are applied in
  // result.store. For 16-bit operands a widened element is at most 65536 in magnitude and a
  // product at most 2^32, so sums of up to 2^21 terms are exact in double.
  gemm(transa, transb, m, n, k, 1.0, wide_a.data(), rows_a, wide_b.data(), rows_b, 0.0, sums.data(), m);
  for_slices(n, transfer_time<double>(m * n), [&](range own) {
    for (std::int64_t j = own.begin; j < own.end; ++j)
      result.store(0, j, m, sums.data() + j * m, c + j * ldc);
  });
  return true;
}

void multiply(transpose transa, transpose transb, std::int64_t m, std::int64_t n, std::int64_t k, float alpha,
              const ozr_bf16* a, std::int64_t lda, const ozr_bf16* b, std::int64_t ldb, float beta, float* c,
              std::int64_t ldc) {
  // Blocks do not overlap, so beta meets each element of C once. A block needs its own rows of
  // op(A) and its own columns of op(B), but the full length k of both.
  for_blocks(m, n, product_time<float>(m * n * k), [&](range rows, range columns) {
    core::gemm(transa, transb, rows.size(), columns.size(), k, alpha, at(transa, a, lda, rows.begin, 0), lda,
               at(transb, b, ldb, 0, columns.begin), ldb, beta, c + rows.begin + columns.begin * ldc, ldc);
  });
}

// The elements of A and all offsets of operands are signed.
template <class A, class B>
void multiply(transpose transa, transpose transb, std::int64_t m, std::int64_t n, std::int64_t k, float alpha,
              const A* a, std::int64_t lda, A ao, const B* b, std::int64_t ldb, A bo, float beta,
              std::int32_t* c, std::int64_t ldc, const result_offsets& co) {
  // Kernel version 1 takes the widened path below; with another version the core's integer kernels
  // do the blocks.
  if (core::integer_kernel_version() != 1) {
    return for_blocks(m, n, product_time<float>(m * n * k), [&](range rows, range columns) {
      // A kernel counts rows and columns from 0 within its block, so the offsets of C are moved to
      // the block's first element as well.
      core::gemm(transa, transb, rows.size(), columns.size(), k, alpha, at(transa, a, lda, rows.begin, 0),
                 lda, ao, at(transb, b, ldb, 0, columns.begin), ldb, bo, beta,
                 c + rows.begin + columns.begin * ldc, ldc, {co.kind, co.at(rows.begin, columns.begin)});
    });
  }
  // k = 0 is not an early exit: the sums are then 0, yet C still has to receive beta and its
  // offsets.
  if (m <= 0 || n <= 0) return;
  const integer_result result{alpha, beta, co};
  if (multiply_widened(transa, transb, m, n, k, a, lda, ao, b, ldb, bo, result, c, ldc)) return;
  for (std::int64_t j = 0; j < n; ++j) {
    for (std::int64_t i = 0; i < m; ++i) {
      double sum = 0;
      for (std::int64_t l = 0; l < k; ++l) {
        // The cast comes before the multiplication because two 16-bit factors with offsets can
        // reach -65536 each, and their product 2^32 would overflow an int.
        sum += static_cast<double>(*at(transa, a, lda, i, l) + ao) * (*at(transb, b, ldb, l, j) + bo);
      }
      result.store(i, j, 1, &sum, c + i + j * ldc);
    }
  }
}

}  // namespace
}  // namespace ozr::blas

using namespace ozr::core;

void ozr_blas_gemm_bf16bf16f32(const char* transa, const char* transb, const int64_t* m, const int64_t* n,
                               const int64_t* k, const float* alpha, const ozr_bf16* a, const int64_t* lda,
                               const ozr_bf16* b, const int64_t* ldb, const float* beta, float* c,
                               const int64_t* ldc) {
  // The letters are checked first, since the check of the leading dimensions depends on them. A
  // refused call leaves C as it was.
  if (refuses("gemm_bf16bf16f32", option{transa, transpositions}, option{transb, transpositions}) ||
      refuses_product("gemm_bf16bf16f32", *transa, *transb, *m, *n, *k, *lda, *ldb, *ldc))
    return;
  ozr::blas::multiply(ozr::parse_transpose<float>(*transa), ozr::parse_transpose<float>(*transb), *m, *n, *k,
                      *alpha, a, *lda, b, *ldb, *beta, c, *ldc);
}

// The numbers 4, 9, 12 and 16 are the positions of m, lda, ldb and ldc in this argument list,
// which offsetc, ao and bo shift against the plain product. They must follow any change of the
// list. The offset bo has type A, so it is signed even where B is unsigned.
#define OZR_EXPORT_INTEGER_PRODUCT(name, A, B)                                                              \
  void ozr_blas_gemm_##name(const char* transa, const char* transb, const char* offsetc, const int64_t* m,  \
                            const int64_t* n, const int64_t* k, const float* alpha, const A* a,             \
                            const int64_t* lda, const A* ao, const B* b, const int64_t* ldb, const A* bo,   \
                            const float* beta, int32_t* c, const int64_t* ldc, const int32_t* co) {         \
    if (refuses("gemm_" #name, option{transa, transpositions}, option{transb, transpositions},              \
                option{offsetc, letters("FRC")}) ||                                                         \
        refuses_product("gemm_" #name, *transa, *transb, *m, *n, *k, *lda, *ldb, *ldc, {4, 9, 12, 16}))     \
      return;                                                                                               \
    ozr::blas::multiply(ozr::parse_transpose<float>(*transa), ozr::parse_transpose<float>(*transb), *m, *n, \
                        *k, *alpha, a, *lda, *ao, b, *ldb, *bo, *beta, c, *ldc,                             \
                        {ozr::result_offsets::parse(*offsetc), co});                                        \
  }
OZR_EXPORT_INTEGER_PRODUCT(s16s16s32, int16_t, int16_t)
OZR_EXPORT_INTEGER_PRODUCT(s8u8s32, int8_t, uint8_t)
