// The core's services for sparse handles, one overload per element type and width.
#pragma once

#include <cstdint>

#include "common/sparse/records.h"
#include "ozr/sparse.h"

#define OZR_CORE_CREATE(p, T, w, I)                                                                         \
  extern "C" int core_ozr_sparse_##p##_create_csr_##w(ozr_sparse_matrix_##w**, std::int32_t, I, I, I*, I*,  \
                                                      I*, T*);                                              \
  extern "C" int core_ozr_sparse_##p##_create_bsr_##w(ozr_sparse_matrix_##w**, std::int32_t, std::int32_t,  \
                                                      I, I, I, I*, I*, I*, T*);                             \
  namespace ozr::core {                                                                                     \
  inline int create_csr(ozr_sparse_matrix_##w** result, std::int32_t base, I rows, I columns, I* row_start, \
                        I* row_end, I* col_index, T* values) {                                              \
    return core_ozr_sparse_##p##_create_csr_##w(result, base, rows, columns, row_start, row_end, col_index, \
                                                values);                                                    \
  }                                                                                                         \
  inline int create_bsr(ozr_sparse_matrix_##w** result, std::int32_t base, std::int32_t layout, I rows,     \
                        I columns, I block_size, I* row_start, I* row_end, I* col_index, T* values) {       \
    return core_ozr_sparse_##p##_create_bsr_##w(result, base, layout, rows, columns, block_size, row_start, \
                                                row_end, col_index, values);                                \
  }                                                                                                         \
  }
OZR_FOR_ALL_SPARSE(OZR_CORE_CREATE)
#undef OZR_CORE_CREATE

#define OZR_CORE_HANDLE_SERVICES(w, I)                                                                       \
  extern "C" decltype(ozr_sparse_destroy_##w) core_ozr_sparse_destroy_##w;                                   \
  extern "C" decltype(ozr_sparse_set_memory_hint_##w) core_ozr_sparse_set_memory_hint_##w;                   \
  extern "C" decltype(ozr_sparse_set_mv_hint_##w) core_ozr_sparse_set_mv_hint_##w;                           \
  extern "C" decltype(ozr_sparse_set_mm_hint_##w) core_ozr_sparse_set_mm_hint_##w;                           \
  namespace ozr::core {                                                                                      \
  inline void destroy(ozr_sparse_matrix_##w* matrix) { core_ozr_sparse_destroy_##w(matrix); }                \
  inline void allow_copies(ozr_sparse_matrix_##w* matrix) {                                                  \
    core_ozr_sparse_set_memory_hint_##w(matrix, OZR_SPARSE_COPIES);                                          \
  }                                                                                                          \
  /* A hint that isn't taken only costs time. */                                                             \
  inline void announce_mv(ozr_sparse_matrix_##w* matrix, operation op, ozr_sparse_descriptor how, I calls) { \
    core_ozr_sparse_set_mv_hint_##w(matrix, static_cast<std::int32_t>(op), how, calls);                      \
  }                                                                                                          \
  inline void announce_mm(ozr_sparse_matrix_##w* matrix, operation op, ozr_sparse_descriptor how,            \
                          sparse::dense_layout layout, I columns, I calls) {                                 \
    core_ozr_sparse_set_mm_hint_##w(matrix, static_cast<std::int32_t>(op), how,                              \
                                    static_cast<std::int32_t>(layout), columns, calls);                      \
  }                                                                                                          \
  }
OZR_FOR_BOTH_WIDTHS(OZR_CORE_HANDLE_SERVICES)
#undef OZR_CORE_HANDLE_SERVICES
