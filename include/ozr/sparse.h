/* Sparse matrices behind handles: created over a caller's arrays, converted, ordered, analysed and used.
   Names that end in _i8 take 64-bit indices, those in _i4 32-bit ones. */
#ifndef OZR_SPARSE_H
#define OZR_SPARSE_H

#include "types.h"

OZR_BEGIN_DECLARATIONS

typedef struct ozr_sparse_matrix_i8 ozr_sparse_matrix_i8;
typedef struct ozr_sparse_matrix_i4 ozr_sparse_matrix_i4;

/* What calls answer. After anything but success the matrix is as it was. */
enum ozr_sparse_status {
  OZR_SPARSE_SUCCESS = 0,
  OZR_SPARSE_NULL_ARGUMENT = 1,
  OZR_SPARSE_NO_MEMORY = 2,
  OZR_SPARSE_INVALID = 3, /* a size, an index, a code or a value that the call can't work with */
  OZR_SPARSE_FAILED = 5,  /* the handle lacks what the call needs */
  OZR_SPARSE_UNSUPPORTED = 6
};

enum ozr_sparse_operation {
  OZR_SPARSE_PLAIN = 10,
  OZR_SPARSE_TRANSPOSED = 11,
  OZR_SPARSE_CONJ_TRANSPOSED = 12 /* the same as transposed for real elements */
};

enum ozr_sparse_matrix_type {
  OZR_SPARSE_GENERAL = 20,
  OZR_SPARSE_SYMMETRIC = 21,
  OZR_SPARSE_HERMITIAN = 22,
  OZR_SPARSE_TRIANGULAR = 23,
  OZR_SPARSE_DIAGONAL = 24,
  OZR_SPARSE_BLOCK_TRIANGULAR = 25,
  OZR_SPARSE_BLOCK_DIAGONAL = 26
};

enum ozr_sparse_fill { OZR_SPARSE_LOWER = 40, OZR_SPARSE_UPPER = 41, OZR_SPARSE_FULL = 42 };
enum ozr_sparse_diagonal { OZR_SPARSE_STORED_DIAGONAL = 50, OZR_SPARSE_UNIT_DIAGONAL = 51 };

/* Whether an analysis may keep copies of the matrix that suit the processor better. */
enum ozr_sparse_memory { OZR_SPARSE_NO_COPIES = 80, OZR_SPARSE_COPIES = 81 };

/* Order of elements in a dense matrix or block. */
enum ozr_sparse_layout { OZR_SPARSE_ROW_MAJOR = 101, OZR_SPARSE_COLUMN_MAJOR = 102 };

/* How a call reads a matrix: fill counts for types 21, 22, 23 and 25, diagonal for all but 20. */
typedef struct ozr_sparse_descriptor {
  int32_t type;
  int32_t fill;
  int32_t diagonal;
} ozr_sparse_descriptor;

/* Expands X(letter, type, width, index) for every element type in both widths. */
#define OZR_FOR_ALL_SPARSE(X)                                                               \
  X(s, float, i8, int64_t)                                                                  \
  X(d, double, i8, int64_t)                                                                 \
  X(c, ozr_complex8, i8, int64_t) X(z, ozr_complex16, i8, int64_t) X(s, float, i4, int32_t) \
      X(d, double, i4, int32_t) X(c, ozr_complex8, i4, int32_t) X(z, ozr_complex16, i4, int32_t)
/* Expands X(width, index). */
#define OZR_FOR_BOTH_WIDTHS(X) X(i8, int64_t) X(i4, int32_t)

/* Handles over the caller's arrays, which must live as long as the handle. Indices count from `base`, 0 or 1.
   Line i holds the entries from row_start[i] on, up to but not including row_end[i]; row_end may be row_start
   + 1. Values may be null: the handle then holds a pattern. Sizes of BSR matrices count blocks. */
#define OZR_DECLARE_CREATE(p, T, w, I)                                                                       \
  OZR_API int ozr_sparse_##p##_create_csr_##w(ozr_sparse_matrix_##w** result, int32_t base, I rows,          \
                                              I columns, I* row_start, I* row_end, I* col_index, T* values); \
  OZR_API int ozr_sparse_##p##_create_csc_##w(ozr_sparse_matrix_##w** result, int32_t base, I rows,          \
                                              I columns, I* column_start, I* column_end, I* row_index,       \
                                              T* values);                                                    \
  OZR_API int ozr_sparse_##p##_create_coo_##w(ozr_sparse_matrix_##w** result, int32_t base, I rows,          \
                                              I columns, I entries, I* row_index, I* col_index, T* values);  \
  OZR_API int ozr_sparse_##p##_create_bsr_##w(ozr_sparse_matrix_##w** result, int32_t base, int32_t layout,  \
                                              I rows, I columns, I block_size, I* row_start, I* row_end,     \
                                              I* col_index, T* values);
OZR_FOR_ALL_SPARSE(OZR_DECLARE_CREATE)
#undef OZR_DECLARE_CREATE

#define OZR_DECLARE_HANDLE(w, I)                                                                        \
  /* Frees the handle and all that was built on it. Null is no error. */                                \
  OZR_API int ozr_sparse_destroy_##w(ozr_sparse_matrix_##w* matrix);                                    \
  /* Announces calls to come, for the optimise step to prepare. */                                      \
  OZR_API int ozr_sparse_set_memory_hint_##w(ozr_sparse_matrix_##w* matrix, int32_t memory);            \
  OZR_API int ozr_sparse_set_trsv_hint_##w(ozr_sparse_matrix_##w* matrix, int32_t operation,            \
                                           ozr_sparse_descriptor descriptor, I expected_calls);         \
  OZR_API int ozr_sparse_set_mv_hint_##w(ozr_sparse_matrix_##w* matrix, int32_t operation,              \
                                         ozr_sparse_descriptor descriptor, I expected_calls);           \
  OZR_API int ozr_sparse_set_dotmv_hint_##w(ozr_sparse_matrix_##w* matrix, int32_t operation,           \
                                            ozr_sparse_descriptor descriptor, I expected_calls);        \
  OZR_API int ozr_sparse_set_symgs_hint_##w(ozr_sparse_matrix_##w* matrix, int32_t operation,           \
                                            ozr_sparse_descriptor descriptor, I expected_calls);        \
  OZR_API int ozr_sparse_set_lu_smoother_hint_##w(ozr_sparse_matrix_##w* matrix, int32_t operation,     \
                                                  ozr_sparse_descriptor descriptor, I expected_calls);  \
  OZR_API int ozr_sparse_set_trsm_hint_##w(ozr_sparse_matrix_##w* matrix, int32_t operation,            \
                                           ozr_sparse_descriptor descriptor, int32_t layout, I columns, \
                                           I expected_calls);                                           \
  OZR_API int ozr_sparse_set_mm_hint_##w(ozr_sparse_matrix_##w* matrix, int32_t operation,              \
                                         ozr_sparse_descriptor descriptor, int32_t layout, I columns,   \
                                         I expected_calls);
OZR_FOR_BOTH_WIDTHS(OZR_DECLARE_HANDLE)
#undef OZR_DECLARE_HANDLE

#define OZR_DECLARE_ORDER(w, I)                                                        \
  /* Sorts the indices of every line in place, also in arrays that the caller lent. */ \
  OZR_API int ozr_sparse_order_##w(ozr_sparse_matrix_##w* matrix);                     \
  /* Keeps the transpose beside the matrix, for calls to come. */                      \
  OZR_API int ozr_sparse_transposeMatrix_##w(ozr_sparse_matrix_##w* matrix, int32_t operation);
OZR_FOR_BOTH_WIDTHS(OZR_DECLARE_ORDER)
#undef OZR_DECLARE_ORDER

OZR_END_DECLARATIONS

#endif
