/*
 * Exports, for both index widths, the call that releases a matrix handle and always reports
 * success.
 */
#include "common/sparse/release.h"

#define OZR_EXPORT_DESTROY(w, I)                              \
  int ozr_sparse_destroy_##w(ozr_sparse_matrix_##w* matrix) { \
    ozr::sparse::release<I>(matrix);                          \
    return static_cast<int>(ozr::sparse::status::success);    \
  }
OZR_FOR_BOTH_WIDTHS(OZR_EXPORT_DESTROY)
