// The block kernels by which the threaded layer computes parts of a matrix product. They hand each block to
// the product of its kind.
#include "platform/core/blas/gemm.h"
#include "platform/core/core.h"
#include "src/core/gemm_records.h"
#include "src/runtime/element.h"

namespace ozr_core {
namespace {

using namespace ozr;

char letter_of(const gemm_kernel_matrix& matrix) {
  return matrix.storage & matrix.plain ? 'N' : matrix.storage & matrix.transposed ? 'T' : 'C';
}

template <class T>
void multiply(const gemm_kernel_op<T>& op, const gemm_kernel_matrix& a, const gemm_kernel_matrix& b,
              const gemm_kernel_matrix& c) {
  const T* const left = reinterpret_cast<const T*>(a.data);
  const T* const right = reinterpret_cast<const T*>(b.data);
  T* const to = reinterpret_cast<T*>(c.data);
  if (op.kind == gemm_kernel_kind::gemm) {
    return gemm(letter_of(a), letter_of(b), c.rows, c.columns, a.columns, op.alpha, left, a.ld, right, b.ld,
                op.beta, to, c.ld);
  }
  const char uplo = c.storage & c.upper ? 'U' : 'L';
  gemmt(uplo, letter_of(a), letter_of(b), c.rows, a.columns, op.alpha, left, a.ld, right, b.ld, op.beta, to,
        c.ld);
  if constexpr (is_complex<T>) {
    // A product alone has a complex diagonal. In the sum of all, its imaginary parts cancel.
    const bool hermitian = op.kind == gemm_kernel_kind::herk || op.kind == gemm_kernel_kind::her2k_block;
    for (int64_t i = 0; hermitian && i < c.rows; ++i) to[i + i * c.ld].imag(0);
  }
}

// Triangles are cut by the caller.
template <class T>
int32_t decline_columns(const gemm_kernel_op<T>&, const gemm_kernel_matrix&, const gemm_kernel_matrix&,
                        const gemm_kernel_matrix&, const int64_t*, int64_t, const gemm_kernel_info<T>&) {
  return 1;
}

}  // namespace
}  // namespace ozr_core

// From version 2 on the layer drives block kernels, and hands over operands that it uses again.
extern "C" OZR_API int32_t ozr_blas_get_kernel_api_version() {
  return static_cast<int32_t>(ozr_core::tuned("kernel version", 1));
}

#define OZR_CORE_BLOCK_KERNELS(p, T)                                                                 \
  extern "C" OZR_API void ozr_blas_##p##gemm_map_thread_to_kernel(const ozr::gemm_kernel_thread<T>*, \
                                                                  ozr::gemm_kernel_map*) {}          \
  extern "C" OZR_API void ozr_blas_##p##gemm_initialize_kernel_info(                                 \
      const ozr::gemm_kernel_op<T>*, const ozr::gemm_kernel_matrix*, const ozr::gemm_kernel_matrix*, \
      const ozr::gemm_kernel_matrix*, const ozr::gemm_kernel_map*, ozr::gemm_kernel_info<T>* info) { \
    info->multiply = ozr_core::multiply<T>;                                                          \
    info->multiply_columns = ozr_core::decline_columns<T>;                                           \
  }
OZR_FOR_ALL_TYPES(OZR_CORE_BLOCK_KERNELS)
