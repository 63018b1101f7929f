// The core's block kernels of matrix products, as the layer calls them.
#pragma once

#include "common/core/gemm_records.h"
#include "common/core/services.h"
#include "common/options.h"
#include "ozr/types.h"

extern "C" {
std::int32_t core_ozr_blas_get_kernel_api_version();
std::int32_t core_ozr_blas_get_ikernel_api_version();
}

namespace ozr::core {

// 1 when the core has no block kernels for s, d, c and z, 2 when it has; the same for integers.
inline int kernel_version() { return core_ozr_blas_get_kernel_api_version(); }
inline int integer_kernel_version() { return core_ozr_blas_get_ikernel_api_version(); }

#define OZR_CORE_BLOCK_KERNELS(name, F)                                                     \
  extern "C" void core_ozr_blas_##name##_map_thread_to_kernel(const gemm_kernel_thread<F>*, \
                                                              gemm_kernel_map*);            \
  extern "C" void core_ozr_blas_##name##_initialize_kernel_info(                            \
      const gemm_kernel_op<F>*, const gemm_kernel_matrix* a, const gemm_kernel_matrix* b,   \
      const gemm_kernel_matrix* c, const gemm_kernel_map*, gemm_kernel_info<F>*);           \
  /* Asks the core what suits a thread, and then for its kernels for a product. */          \
  inline void map_thread(gemm_kernel_thread<F>& thread, gemm_kernel_map& map) {             \
    thread.processor_class = processor_class();                                             \
    thread.own_arithmetic[1] = static_cast<std::int32_t>(__builtin_ia32_stmxcsr());         \
    core_ozr_blas_##name##_map_thread_to_kernel(&thread, &map);                             \
  }                                                                                         \
  inline void choose_kernels(const gemm_kernel_op<F>& op, const gemm_kernel_matrix& a,      \
                             const gemm_kernel_matrix& b, const gemm_kernel_matrix& c,      \
                             gemm_kernel_info<F>& info) {                                   \
    core_ozr_blas_##name##_initialize_kernel_info(&op, &a, &b, &c, &info.map, &info);       \
  }
OZR_CORE_BLOCK_KERNELS(sgemm, float)
OZR_CORE_BLOCK_KERNELS(dgemm, double)
OZR_CORE_BLOCK_KERNELS(cgemm, ozr_complex8)
OZR_CORE_BLOCK_KERNELS(zgemm, ozr_complex16)
#undef OZR_CORE_BLOCK_KERNELS

}  // namespace ozr::core

namespace ozr {

inline char* stored_address(std::int64_t row, std::int64_t column, const gemm_kernel_matrix* matrix) {
  return matrix->data + (row + column * matrix->ld) * matrix->element_size;
}

inline char* transposed_address(std::int64_t row, std::int64_t column, const gemm_kernel_matrix* matrix) {
  return stored_address(column, row, matrix);
}

// op(A), which has `rows` rows and `columns` columns.
template <class T>
gemm_kernel_matrix describe(transpose trans, const T* data, std::int64_t ld, std::int64_t rows,
                            std::int64_t columns) {
  const std::int32_t storage = trans == transpose::no    ? gemm_kernel_matrix::plain
                               : trans == transpose::yes ? gemm_kernel_matrix::transposed
                                                         : gemm_kernel_matrix::conjugated;
  return {reinterpret_cast<char*>(const_cast<T*>(data)),
          rows,
          columns,
          ld,
          {},
          rows,
          sizeof(T),
          storage,
          trans == transpose::no ? stored_address : transposed_address};
}

// The letters of a product, which stay with their owners.
template <class F>
void set_letters(gemm_kernel_op<F>& op, const transpose& transa, const transpose& transb) {
  const auto code = [](transpose trans) {
    return trans == transpose::no ? 0 : trans == transpose::yes ? 1 : 2;
  };
  op.transa = letter(transa);
  op.transb = letter(transb);
  op.transa_code = code(transa);
  op.transb_code = code(transb);
}

}  // namespace ozr
