// The core's kernels for sparse handles: run(record, begin, end) does the lines [begin, end) of the problem
// that the record describes.
#pragma once

#include "common/sparse/kernel_records.h"

#define OZR_CORE_KERNEL(record, p, T, w, I)                                                                 \
  extern "C" void core_ozr_sparse_##p##_##record##_rows_##w(const ozr::sparse::record<T, I>&, std::int64_t, \
                                                            std::int64_t);                                  \
  namespace ozr::core {                                                                                     \
  inline void run(const sparse::record<T, I>& problem, std::int64_t begin, std::int64_t end) {              \
    core_ozr_sparse_##p##_##record##_rows_##w(problem, begin, end);                                         \
  }                                                                                                         \
  }
#define OZR_CORE_KERNELS(a...) OZR_SPARSE_KERNELS(OZR_CORE_KERNEL, a)
OZR_FOR_ALL_SPARSE(OZR_CORE_KERNELS)
#undef OZR_CORE_KERNELS
#undef OZR_CORE_KERNEL
