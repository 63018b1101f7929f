// How the core exports its kernels for sparse handles.
#pragma once

#include "common/sparse/kernel_records.h"

// Exports function(record, begin, end) for one element type and width.
#define OZR_EXPORT_KERNEL(record, function, p, T, w, I)                                              \
  extern "C" OZR_API void ozr_sparse_##p##_##record##_rows_##w(const ozr::sparse::record<T, I>& job, \
                                                               int64_t begin, int64_t end) {         \
    function(job, begin, end);                                                                       \
  }
