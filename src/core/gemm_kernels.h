// The core's block kernels of matrix products, as the layer calls them.
#pragma once

#include "ozr/types.h"
#include "src/core/gemm_records.h"
#include "src/runtime/options.h"

extern "C" std::int32_t core_ozr_blas_get_kernel_api_version();

namespace ozr::core {

// 1 when the core has no block kernels for s, d, c and z, 2 when it has.
inline int kernel_version() { return core_ozr_blas_get_kernel_api_version(); }

#define OZR_CORE_GEMM_KERNELS(p, T)                                                            \
  extern "C" void core_ozr_blas_##p##gemm_map_thread_to_kernel(const gemm_kernel_thread<T>*,   \
                                                               gemm_kernel_map*);              \
  extern "C" void core_ozr_blas_##p##gemm_initialize_kernel_info(                              \
      const gemm_kernel_op<T>*, const gemm_kernel_matrix* a, const gemm_kernel_matrix* b,      \
      const gemm_kernel_matrix* c, const gemm_kernel_map*, gemm_kernel_info<T>*);              \
  /* Asks the core for its kernels for a product. */                                           \
  inline void choose_kernels(const gemm_kernel_thread<T>& thread, const gemm_kernel_op<T>& op, \
                             const gemm_kernel_matrix& a, const gemm_kernel_matrix& b,         \
                             const gemm_kernel_matrix& c, gemm_kernel_info<T>& info) {         \
    core_ozr_blas_##p##gemm_map_thread_to_kernel(&thread, &info.map);                          \
    core_ozr_blas_##p##gemm_initialize_kernel_info(&op, &a, &b, &c, &info.map, &info);         \
  }
OZR_FOR_ALL_TYPES(OZR_CORE_GEMM_KERNELS)
#undef OZR_CORE_GEMM_KERNELS

}  // namespace ozr::core
