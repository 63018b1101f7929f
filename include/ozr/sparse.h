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
  /* The same as transposed for real elements. But trsm refuses it for a triangle of any BSR matrix. */
  OZR_SPARSE_CONJ_TRANSPOSED = 12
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

/* Frees an array that a call has handed out. Null is no error. */
OZR_API void ozr_serv_free(void* array);

/* Expands X(letter, type, width, index) for every element type in both widths. */
#define OZR_FOR_ALL_SPARSE(X)      \
  X(s, float, i8, int64_t)         \
  X(d, double, i8, int64_t)        \
  X(c, ozr_complex8, i8, int64_t)  \
  X(z, ozr_complex16, i8, int64_t) \
  X(s, float, i4, int32_t)         \
  X(d, double, i4, int32_t) X(c, ozr_complex8, i4, int32_t) X(z, ozr_complex16, i4, int32_t)
/* Expands X(width, index). */
#define OZR_FOR_BOTH_WIDTHS(X) X(i8, int64_t) X(i4, int32_t)

/* Handles over the caller's arrays, which must live as long as the handle. Indices count from `base`, 0 or 1.
   Line i holds the entries from row_start[i] on, up to but not including row_end[i]; row_end may be row_start
   + 1. Values may be null: the handle then holds a pattern. Sizes of BSR matrices count blocks. Store each by
   rows when indices count from 0, and by columns when they count from 1: the other order serves only mv, spmm, add,
   set_values and conversions.

   Values may change in these arrays between two calls: optimize and set_values take in what has changed.
   Until then, calls that a hint has prepared may go on with the values before. So may all calls once a matrix
   had to be rearranged, because arrays with gaps were exported or converted, or unsorted rows analysed. */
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

#define OZR_DECLARE_SET_VALUES(p, T, w, I)                                                                \
  /* Changes stored elements, named by row and column as the handle counts them. When one isn't stored, \
     nothing changes. Calls take the ordinary way until the next optimize. */ \
  OZR_API int ozr_sparse_##p##_set_values_##w(ozr_sparse_matrix_##w* matrix, I count, const I* rows,      \
                                              const I* columns, const T* values);
OZR_FOR_ALL_SPARSE(OZR_DECLARE_SET_VALUES)
#undef OZR_DECLARE_SET_VALUES

#define OZR_DECLARE_HANDLE(w, I)                                                                               \
  /* Frees the handle and all that was built on it. Null is no error. */                                       \
  OZR_API int ozr_sparse_destroy_##w(ozr_sparse_matrix_##w* matrix);                                           \
  /* Announces calls to come, for the optimise step to prepare: of CSR matrices trsv, products of types 20   \
     and 21, and symgs of type 21 with a stored diagonal; of BSR matrices trsv, trsm, mv, mm and lu_smoother. \
     Other hints change nothing. */ \
  OZR_API int ozr_sparse_set_memory_hint_##w(ozr_sparse_matrix_##w* matrix, int32_t memory);                   \
  OZR_API int ozr_sparse_set_trsv_hint_##w(ozr_sparse_matrix_##w* matrix, int32_t operation,                   \
                                           ozr_sparse_descriptor descriptor, I expected_calls);                \
  OZR_API int ozr_sparse_set_mv_hint_##w(ozr_sparse_matrix_##w* matrix, int32_t operation,                     \
                                         ozr_sparse_descriptor descriptor, I expected_calls);                  \
  OZR_API int ozr_sparse_set_dotmv_hint_##w(ozr_sparse_matrix_##w* matrix, int32_t operation,                  \
                                            ozr_sparse_descriptor descriptor, I expected_calls);               \
  OZR_API int ozr_sparse_set_symgs_hint_##w(ozr_sparse_matrix_##w* matrix, int32_t operation,                  \
                                            ozr_sparse_descriptor descriptor, I expected_calls);               \
  OZR_API int ozr_sparse_set_lu_smoother_hint_##w(ozr_sparse_matrix_##w* matrix, int32_t operation,            \
                                                  ozr_sparse_descriptor descriptor, I expected_calls);         \
  OZR_API int ozr_sparse_set_trsm_hint_##w(ozr_sparse_matrix_##w* matrix, int32_t operation,                   \
                                           ozr_sparse_descriptor descriptor, int32_t layout, I columns,        \
                                           I expected_calls);                                                  \
  OZR_API int ozr_sparse_set_mm_hint_##w(ozr_sparse_matrix_##w* matrix, int32_t operation,                     \
                                         ozr_sparse_descriptor descriptor, int32_t layout, I columns,          \
                                         I expected_calls);                                                    \
  /* Prepares the announced calls. One that can't be prepared is no failure: it takes the ordinary way.      \
     Prepared calls may read copies: these hold the values of this moment, and a stored 0 is no entry there. \
     Answers 3 when a solve was announced for a matrix that isn't square, or has a zero on the diagonal. */ \
  OZR_API int ozr_sparse_optimize_##w(ozr_sparse_matrix_##w* matrix);                                          \
  /* A new CSR handle of the matrix or its transpose, with arrays of its own. */                               \
  OZR_API int ozr_sparse_convert_csr_##w(ozr_sparse_matrix_##w* matrix, int32_t operation,                     \
                                         ozr_sparse_matrix_##w** result);                                      \
  /* A new handle of op(A) B, for two CSR matrices or two BSR matrices of one block size. Its rows are in no \
     order. It counts from 1, and has column-major blocks, only where both operands do. */ \
  OZR_API int ozr_sparse_spmm_##w(int32_t operation, ozr_sparse_matrix_##w* a,                                 \
                                  const ozr_sparse_matrix_##w* b, ozr_sparse_matrix_##w** result);
OZR_FOR_BOTH_WIDTHS(OZR_DECLARE_HANDLE)
#undef OZR_DECLARE_HANDLE

#define OZR_DECLARE_ORDER(w, I)                                                                 \
  /* Sorts the lines of the arrays that the handle works on, also where they are lent. */       \
  OZR_API int ozr_sparse_order_##w(ozr_sparse_matrix_##w* matrix);                              \
  /* Keeps the transpose beside the matrix, for calls to come. */                               \
  OZR_API int ozr_sparse_transposeMatrix_##w(ozr_sparse_matrix_##w* matrix, int32_t operation); \
  /* Gives the handle arrays of its own in place of the caller's. */                            \
  OZR_API int ozr_sparse_copy_sparse_matrix_##w(ozr_sparse_matrix_##w* matrix);
OZR_FOR_BOTH_WIDTHS(OZR_DECLARE_ORDER)
#undef OZR_DECLARE_ORDER

#define OZR_DECLARE_CONVERSIONS(p, T, w, I)                                                                    \
  /* The CSR arrays of the matrix or its transpose. The call sets is_view: with 1 they belong to the handle  \
     and live until its arrays are replaced; with 0 the caller frees them with ozr_serv_free. Null values:   \
     a pattern. */ \
  OZR_API int ozr_sparse_##p##_export_csr_data_##w(ozr_sparse_matrix_##w* matrix, int32_t operation,           \
                                                   I* rows, I* columns, I** row_start, I** col_index,          \
                                                   T** values, I* is_view);                                    \
  /* The CSR arrays of a COO matrix, for the caller to free. */                                                \
  OZR_API int ozr_sparse_##p##_convert_coo_to_csr_##w(const ozr_sparse_matrix_##w* matrix, I** row_start,      \
                                                      I** col_index, T** values);                              \
  /* Unless row_end is row_start + 1, gives the handle arrays of its own in which it is. */                    \
  OZR_API int ozr_sparse_##p##_convert_4arrays_format_##w(ozr_sparse_matrix_##w* matrix);                      \
  /* A new handle with another block size, which divides the old one or is divided by it. Answers 0, 5       \
     without a matrix, -2 or -20 without memory, -9 or -10 when the sizes don't go together, -20 when blocks \
     to be merged repeat. */ \
  OZR_API I ozr_sparse_##p##_bsrbsr_##w(const ozr_sparse_matrix_##w* matrix, I block_size, int32_t layout,     \
                                        int32_t unused, ozr_sparse_matrix_##w** result);                       \
  /* A new handle with the transposed matrix. */                                                               \
  OZR_API int ozr_sparse_##p##_convert_bsr_transpose_##w(const ozr_sparse_matrix_##w* matrix, I unused,        \
                                                         int32_t unused_layout, int32_t operation,             \
                                                         ozr_sparse_matrix_##w** result);                      \
  /* Converts plain arrays. Options: 0 CSR to BSR, else back; index base; 0 row-major blocks, else           \
     column-major; 1 leaves out zeros on the way back; nothing; what to write. On the way to BSR -1 writes   \
     bsr_row_start alone, with the number of blocks in place of its first element. A second call then writes \
     the blocks, with values when the last option is above 0. Of elements that a row repeats the last one    \
     stays; everywhere else they add up. On the way back 0 writes no values. block_stride counts elements    \
     from one block to the next. */ \
  OZR_API int ozr_sparse_##p##_csrbsr_##w(                                                                     \
      const I* options, const I* rows, const I* block_size, const I* block_stride, T* csr_values,              \
      I* csr_col_index, I* csr_row_start, T* bsr_values, I* bsr_col_index, I* bsr_row_start);
OZR_FOR_ALL_SPARSE(OZR_DECLARE_CONVERSIONS)
#undef OZR_DECLARE_CONVERSIONS

#define OZR_DECLARE_PRODUCTS(p, T, w, I)                                                                      \
  /* y := alpha op(A) x + beta y */                                                                           \
  OZR_API int ozr_sparse_##p##_mv_##w(int32_t operation, T alpha, const ozr_sparse_matrix_##w* matrix,        \
                                      ozr_sparse_descriptor descriptor, const T* x, T beta, T* y);            \
  /* The same, and d gets the sum of conj(x[i]) y[i]. x mustn't be shorter than y. */                         \
  OZR_API int ozr_sparse_##p##_dotmv_##w(int32_t operation, T alpha, const ozr_sparse_matrix_##w* matrix,     \
                                         ozr_sparse_descriptor descriptor, const T* x, T beta, T* y, T* d);   \
  OZR_API void ozr_sparse_##p##_dot_##w(I n, const T* x, const T* y, T* result);                              \
  /* Y := alpha op(A) X + beta Y, for dense matrices of one layout. Formats other than CSR take row-major   \
     ones when their indices count from 0, and column-major ones when they count from 1. */ \
  OZR_API int ozr_sparse_##p##_mm_##w(int32_t operation, T alpha, const ozr_sparse_matrix_##w* matrix,        \
                                      ozr_sparse_descriptor descriptor, int32_t layout, const T* x,           \
                                      I columns, I ldx, T beta, T* y, I ldy);
OZR_FOR_ALL_SPARSE(OZR_DECLARE_PRODUCTS)
#undef OZR_DECLARE_PRODUCTS

#define OZR_DECLARE_SOLVES(p, T, w, I)                                                                         \
  /* y := alpha inv(op(A)) x, for the triangle or the diagonal that the descriptor names. Type 26 names a    \
     triangle, too, unless there are blocks. x and y may be the same. A zero on the diagonal gives           \
     infinities. */ \
  OZR_API int ozr_sparse_##p##_trsv_##w(int32_t operation, T alpha, const ozr_sparse_matrix_##w* matrix,       \
                                        ozr_sparse_descriptor descriptor, const T* x, T* y);                   \
  /* The same for dense matrices, which lie as those of the products above. */                                 \
  OZR_API int ozr_sparse_##p##_trsm_##w(int32_t operation, T alpha, const ozr_sparse_matrix_##w* matrix,       \
                                        ozr_sparse_descriptor descriptor, int32_t layout, const T* x,          \
                                        I columns, I ldx, T* y, I ldy);                                        \
  /* x := alpha x, then a step of symmetric Gauss-Seidel towards A x = b: all rows down, and up again. Takes \
     CSR matrices and the plain operation. The second one also computes y := A x. */ \
  OZR_API int ozr_sparse_##p##_symgs_##w(int32_t operation, const ozr_sparse_matrix_##w* matrix,               \
                                         ozr_sparse_descriptor descriptor, T alpha, const T* b, T* x);         \
  OZR_API int ozr_sparse_##p##_symgs_mv_##w(int32_t operation, const ozr_sparse_matrix_##w* matrix,            \
                                            ozr_sparse_descriptor descriptor, T alpha, const T* b, T* x,       \
                                            T* y);                                                             \
  /* x := x + inv((D + L) inv(D) (D + U)) (b - A x), for the diagonal blocks D of a general matrix and what  \
     lies below and above them. The caller keeps D and, for blocks larger than an element, their inverses,   \
     row by row. Takes CSR matrices and BSR matrices that count from 0; with 64-bit indices only real ones. */ \
  OZR_API int ozr_sparse_##p##_lu_smoother_##w(int32_t operation, const ozr_sparse_matrix_##w* matrix,         \
                                               ozr_sparse_descriptor descriptor, const T* diagonal_blocks,     \
                                               const T* inverse_blocks, T* x, const T* b);
OZR_FOR_ALL_SPARSE(OZR_DECLARE_SOLVES)
#undef OZR_DECLARE_SOLVES

/* How much of a sparse product a call makes. Stages that finish a product take the arrays of the one before.
 */
enum ozr_sparse_stage {
  OZR_SPARSE_WHOLE = 90,
  OZR_SPARSE_COUNT = 91,         /* the row starts alone */
  OZR_SPARSE_FINISH = 92,        /* all that is missing; columns that are there stay in their order */
  OZR_SPARSE_PATTERN = 93,       /* row starts and columns */
  OZR_SPARSE_FINISH_PATTERN = 94 /* the columns */
};

#define OZR_DECLARE_SPARSE_RESULTS(p, T, w, I)                                                                 \
  /* C := A B for an m by k matrix A and a k by n matrix B, whose rows may lie apart. Arrays that a stage    \
     makes belong to the caller, who frees them with ozr_serv_free; a value array that is there is used.     \
     After a failure all three are gone, also those that were given. */ \
  OZR_API int ozr_sparse_##p##_csr__g_n_spmm_##w(                                                              \
      I m, I n, I a_base, const T* a, const I* a_col_index, const I* a_row_start, const I* a_row_end,          \
      I b_base, const T* b, const I* b_col_index, const I* b_row_start, const I* b_row_end, I c_base, T** c,   \
      I** c_col_index, I** c_row_start, int32_t stage);                                                        \
  /* The same for square blocks. A layout other than 0 means column-major; so are blocks of C when both are. \
   */ \
  OZR_API int ozr_sparse_##p##_bsr__g_n_spmm_##w(                                                              \
      I m, I n, I a_base, const T* a, const I* a_col_index, const I* a_row_start, const I* a_row_end,          \
      I b_base, const T* b, const I* b_col_index, const I* b_row_start, const I* b_row_end, I c_base, T** c,   \
      I** c_col_index, I** c_row_start, int32_t stage, I a_layout, I b_layout, I block_size);                  \
  /* A new handle of alpha op(A) + B, for CSR or BSR matrices. */                                              \
  OZR_API int ozr_sparse_##p##_add_##w(int32_t operation, ozr_sparse_matrix_##w* a, T alpha,                   \
                                       const ozr_sparse_matrix_##w* b, ozr_sparse_matrix_##w** result);        \
  /* C := alpha op(A) op(B) + beta C, with a dense C, for two matrices of one format. Descriptors must say   \
     general and, unlike elsewhere, name a stored diagonal. */ \
  OZR_API int ozr_sparse_##p##_sp2md_##w(int32_t a_operation, ozr_sparse_descriptor a_descriptor,              \
                                         ozr_sparse_matrix_##w* a, int32_t b_operation,                        \
                                         ozr_sparse_descriptor b_descriptor, ozr_sparse_matrix_##w* b,         \
                                         T alpha, T beta, T* c, int32_t layout, I ldc);                        \
  /* C := alpha A B + beta C for plain arrays, as in the sparse products above. */                             \
  OZR_API int ozr_sparse_##p##_csr_ng_n_spmmd_##w(                                                             \
      I m, I n, I a_base, const T* a, const I* a_col_index, const I* a_row_start, const I* a_row_end,          \
      I b_base, const T* b, const I* b_col_index, const I* b_row_start, const I* b_row_end, T* c,              \
      int32_t layout, I ldc, T alpha, T beta);                                                                 \
  OZR_API int ozr_sparse_##p##_bsr_ng_n_spmmd_##w(                                                             \
      I m, I n, I a_base, const T* a, const I* a_col_index, const I* a_row_start, const I* a_row_end,          \
      I b_base, const T* b, const I* b_col_index, const I* b_row_start, const I* b_row_end, T* c,              \
      int32_t layout, I ldc, T alpha, T beta, I a_layout, I b_layout, I block_size);
OZR_FOR_ALL_SPARSE(OZR_DECLARE_SPARSE_RESULTS)
#undef OZR_DECLARE_SPARSE_RESULTS

/* Symmetric products. Of each result the upper triangle is formed, diagonal included. Operation 10 means A,
   any other one its transpose; dense results take the conjugate transpose of complex matrices. The sparse
   results take both matrices as arrays, which the caller has conjugated, and come in stages as above. */
#define OZR_DECLARE_SYMMETRIC_PRODUCTS(p, T, w, I)                                                             \
  /* C := A A', or A' A. t is the transpose of a. */                                                           \
  OZR_API int ozr_sparse_##p##_csr__g_n_syrk_##w(                                                              \
      int32_t stage, int32_t operation, I rows, I columns, int32_t a_base, const T* a, const I* a_col_index,   \
      const I* a_row_start, const I* a_row_end, int32_t t_base, const T* t, const I* t_col_index,              \
      const I* t_row_start, const I* t_row_end, int32_t c_base, T** c, I** c_col_index, I** c_row_start);      \
  /* The same for square blocks: all row-major with layout 0, all column-major with 1. */                      \
  OZR_API int ozr_sparse_##p##_bsr__g_n_syrk_##w(                                                              \
      int32_t stage, int32_t operation, I rows, I columns, int32_t a_base, const T* a, const I* a_col_index,   \
      const I* a_row_start, const I* a_row_end, int32_t t_base, const T* t, const I* t_col_index,              \
      const I* t_row_start, const I* t_row_end, int32_t c_base, T** c, I** c_col_index, I** c_row_start,       \
      I layout, I block_size);                                                                                 \
  /* C := A B A', or A' B A, with a symmetric B of which the descriptor names one triangle. Complex ones are \
     read as Hermitian. */ \
  OZR_API int ozr_sparse_##p##_csr__g_n_sypr_##w(                                                              \
      int32_t stage, int32_t operation, I rows, I columns, int32_t a_base, const T* a, const I* a_col_index,   \
      const I* a_row_start, const I* a_row_end, int32_t t_base, const T* t, const I* t_col_index,              \
      const I* t_row_start, const I* t_row_end, ozr_sparse_descriptor descriptor, ozr_sparse_matrix_##w* b,    \
      int32_t c_base, T** c, I** c_col_index, I** c_row_start);                                                \
  /* The same for square blocks, with the layouts of A and B. Blocks of C are column-major when both are. */   \
  OZR_API int ozr_sparse_##p##_bsr__g_n_sypr_##w(                                                              \
      int32_t stage, int32_t operation, I rows, I columns, int32_t a_base, const T* a, const I* a_col_index,   \
      const I* a_row_start, const I* a_row_end, int32_t t_base, const T* t, const I* t_col_index,              \
      const I* t_row_start, const I* t_row_end, ozr_sparse_descriptor descriptor, ozr_sparse_matrix_##w* b,    \
      int32_t c_base, T** c, I** c_col_index, I** c_row_start, I a_layout, I b_layout, I block_size);          \
  /* C := alpha A A' + beta C, or with A' A, for a CSR handle and a dense C. */                                \
  OZR_API int ozr_sparse_##p##_syrkd_##w(int32_t operation, ozr_sparse_matrix_##w* a, T alpha, T beta, T* c,   \
                                         int32_t layout, I ldc);                                               \
  /* C := alpha A B A' + beta C, or with A' B A, for a CSR handle and dense B and C of one layout. */          \
  OZR_API int ozr_sparse_##p##_syprd_##w(int32_t operation, ozr_sparse_matrix_##w* a, const T* b,              \
                                         int32_t b_layout, I ldb, T alpha, T beta, T* c, int32_t c_layout,     \
                                         I ldc);
OZR_FOR_ALL_SPARSE(OZR_DECLARE_SYMMETRIC_PRODUCTS)
#undef OZR_DECLARE_SYMMETRIC_PRODUCTS

OZR_END_DECLARATIONS

#endif
