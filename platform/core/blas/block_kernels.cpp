// The block kernels by which the threaded layer computes parts of a matrix product. They hand each block to
// the product of its kind.
#include "common/core/blas.h"
#include "common/core/gemm_records.h"
#include "common/core/packed_operand.h"
#include "common/element.h"
#include "platform/core/core.h"

namespace ozr_core {
namespace {

using namespace ozr;

transpose transpose_of(const gemm_kernel_matrix& matrix) {
  return matrix.storage & matrix.plain        ? transpose::no
         : matrix.storage & matrix.transposed ? transpose::yes
                                              : transpose::conjugate;
}

template <class E>
E* elements(const gemm_kernel_matrix& matrix) {
  return reinterpret_cast<E*>(matrix.data);
}

template <class T>
void multiply(const gemm_kernel_op<T>& op, const gemm_kernel_matrix& a, const gemm_kernel_matrix& b,
              const gemm_kernel_matrix& c) {
  const T *const left = elements<T>(a), *const right = elements<T>(b);
  T* const to = elements<T>(c);
  if (op.kind == gemm_kernel_kind::gemm) {
    return core::gemm(transpose_of(a), transpose_of(b), c.rows, c.columns, a.columns, op.alpha, left, a.ld,
                      right, b.ld, op.beta, to, c.ld);
  }
  const triangle uplo = c.storage & c.upper ? triangle::upper : triangle::lower;
  // A product alone has a complex diagonal. In the sum of all, its imaginary parts cancel; those of the caller don't
  // count, even if they are NaN.
  const auto make_diagonal_real = [&] {
    if constexpr (is_complex<T>) {
      const bool hermitian = op.kind == gemm_kernel_kind::herk || op.kind == gemm_kernel_kind::her2k_block;
      for (int64_t i = 0; hermitian && i < c.rows; ++i) to[i + i * c.ld].imag(0);
    }
  };
  make_diagonal_real();
  core::gemmt(uplo, transpose_of(a), transpose_of(b), c.rows, a.columns, op.alpha, left, a.ld, right, b.ld,
              op.beta, to, c.ld);
  make_diagonal_real();
}

// Triangles are cut by the caller.
template <class T>
int32_t decline_columns(const gemm_kernel_op<T>&, const gemm_kernel_matrix&, const gemm_kernel_matrix&,
                        const gemm_kernel_matrix&, const int64_t*, int64_t, const gemm_kernel_info<T>&) {
  return 1;
}

// The buffer that takes a packed operand.
template <class E>
int64_t packed_operand_size(char identifier, int64_t m, int64_t n, int64_t k) {
  const bool is_a = is_letter(identifier, 'A');
  return packed_size(std::max<int64_t>(is_a ? m : k, 0), std::max<int64_t>(is_a ? k : n, 0), sizeof(E));
}

}  // namespace
}  // namespace ozr_core

// From version 2 on the core has block kernels for s, d, c and z, and products of integers. The first answer
// also has callers hand over operands that they use again.
extern "C" OZR_API int32_t ozr_blas_get_kernel_api_version() {
  return static_cast<int32_t>(ozr_core::tuned("kernel version", 2));
}
extern "C" OZR_API int32_t ozr_blas_get_ikernel_api_version() {
  return static_cast<int32_t>(ozr_core::tuned("integer kernel version", 2));
}

#define OZR_CORE_BLOCK_KERNELS(name, F)                                                              \
  extern "C" OZR_API void ozr_blas_##name##_map_thread_to_kernel(const ozr::gemm_kernel_thread<F>*,  \
                                                                 ozr::gemm_kernel_map*) {}           \
  extern "C" OZR_API void ozr_blas_##name##_initialize_kernel_info(                                  \
      const ozr::gemm_kernel_op<F>*, const ozr::gemm_kernel_matrix*, const ozr::gemm_kernel_matrix*, \
      const ozr::gemm_kernel_matrix*, const ozr::gemm_kernel_map*, ozr::gemm_kernel_info<F>* info) { \
    info->multiply = ozr_core::multiply;                                                             \
    info->multiply_columns = ozr_core::decline_columns<F>;                                           \
  }
#define OZR_CORE_PACK_SIZE(name, E)                                                                   \
  extern "C" OZR_API decltype(ozr_blas_##name##_pack_get_size) ozr_blas_##name##_pack_get_size;       \
  int64_t ozr_blas_##name##_pack_get_size(const char* identifier, const int64_t* m, const int64_t* n, \
                                          const int64_t* k) {                                         \
    return ozr_core::packed_operand_size<E>(*identifier, *m, *n, *k);                                 \
  }
OZR_CORE_BLOCK_KERNELS(sgemm, float)
OZR_CORE_BLOCK_KERNELS(dgemm, double)
OZR_CORE_BLOCK_KERNELS(cgemm, ozr_complex8)
OZR_CORE_BLOCK_KERNELS(zgemm, ozr_complex16)
OZR_CORE_PACK_SIZE(sgemm, float)
OZR_CORE_PACK_SIZE(dgemm, double)
OZR_CORE_PACK_SIZE(gemm_bf16bf16f32, ozr_bf16)
OZR_CORE_PACK_SIZE(gemm_s16s16s32, int16_t)
OZR_CORE_PACK_SIZE(gemm_s8u8s32, int8_t)
