// The core's services for sparse handles, one overload per element type and width.
#pragma once

#include <cstdint>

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
