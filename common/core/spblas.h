// The core's sums and products of two CSR matrices, with indices from 1: members of one struct for
// each element type and integer. All arguments go by address, flags as integers. Places without a name
// take constants.
#pragma once

#include <cstdint>

#include "common/element.h"
#include "ozr/spblas.h"

namespace ozr::core {

template <class T, class I>
using csr_add_function = void(const I* first, const I* m, const I* request, const I* sort, const T* a,
                              const I* ja, const I* ia, const T* beta, const T* b, const I* jb, const I* ib,
                              T* c, I* jc, I* ic, const I* nzmax, I* info);
template <class T, class I>
using csr_add_transposed_function = void(const I* conjugated, const I* m, const I* n, const I* request,
                                         const I* sort, const T* a, const I* ja, const I* ia, const T* beta,
                                         const T* b, const I* jb, const I* ib, T* c, I* jc, I* ic,
                                         const I* nzmax, const I*, I* info);
template <class T, class I>
using csr_multiply_function = void(const I* first, const I* m, const I* k, const I* request, const I* sort,
                                   const T* a, const I* ja, const I* ia, const T* b, const I* jb, const I* ib,
                                   T* c, I* jc, I* ic, const I* nzmax, const I*, const I*, I* info);
template <class T, class I>
using csr_multiply_transposed_function = void(const I* conjugated, const I* m, const I* n, const I* k,
                                              const I* request, const I*, const T* a, const I* ja,
                                              const I* ia, const T* b, const I* jb, const I* ib, T* c, I* jc,
                                              I* ic, const I* nzmax, I* info);
template <class T, class I>
using csr_multiply_blocked_function = void(const I* conjugated, const I* m, const I* n, const I* k,
                                           const I* request, const I* sort, const I* block, const T* a,
                                           const I* ja, const I* ia, const T* b, const I* jb, const I* ib,
                                           T* c, I* jc, I* ic, const I* nzmax, const std::int32_t*, I* info);
template <class T, class I>
using csr_multiply_dense_function = void(const I* conjugated, const I* m, const I* n, const I* k, const T* a,
                                         const I* ja, const I* ia, const T* b, const I* jb, const I* ib, T* c,
                                         const I* ldc);
template <class T, class I>
using csr_sort_function = void(const I* first, const I* rows, const I* start, I* columns, T* values);

template <class T, class I>
struct csr;
}  // namespace ozr::core

#define OZR_CORE_CSR(p, T, w, I)                                                              \
  extern "C" {                                                                                \
  ozr::core::csr_add_function<T, I> core_ozr_spblas_##w##p##mcsradd_notr;                     \
  ozr::core::csr_add_transposed_function<T, I> core_ozr_spblas_##w##p##mcsradd_tr;            \
  ozr::core::csr_multiply_function<T, I> core_ozr_spblas_##w##p##mcsr_notr;                   \
  ozr::core::csr_multiply_transposed_function<T, I> core_ozr_spblas_##w##p##multcsr_tr;       \
  ozr::core::csr_multiply_blocked_function<T, I> core_ozr_spblas_##w##p##multcsr_trom;        \
  ozr::core::csr_multiply_dense_function<T, I> core_ozr_spblas_##w##p##csrmultd_ker;          \
  ozr::core::csr_multiply_dense_function<T, I> core_ozr_spblas_##w##p##csrmultd_ker_t;        \
  ozr::core::csr_sort_function<T, I> core_ozr_spblas_##w##p##sortrow;                         \
  }                                                                                           \
  template <>                                                                                 \
  struct ozr::core::csr<T, I> {                                                               \
    static constexpr auto add = core_ozr_spblas_##w##p##mcsradd_notr;                         \
    static constexpr auto add_transposed = core_ozr_spblas_##w##p##mcsradd_tr;                \
    static constexpr auto multiply = core_ozr_spblas_##w##p##mcsr_notr;                       \
    static constexpr auto multiply_transposed = core_ozr_spblas_##w##p##multcsr_tr;           \
    static constexpr auto multiply_blocked = core_ozr_spblas_##w##p##multcsr_trom;            \
    static constexpr auto multiply_dense = core_ozr_spblas_##w##p##csrmultd_ker;              \
    static constexpr auto multiply_dense_transposed = core_ozr_spblas_##w##p##csrmultd_ker_t; \
    static constexpr auto sort_rows = core_ozr_spblas_##w##p##sortrow;                        \
  };
OZR_FOR_ALL_WIDTHS(OZR_CORE_CSR)
#undef OZR_CORE_CSR
