/* Graphs as sparse matrices, and products of them over semirings.
 *
 * A matrix holds its rows one behind the other (CSR), its columns (CSC), or both; the products build what
 * they need. Arrays that callers hand in stay theirs and must live as long as the handle holds them. Index
 * arrays count from 0 and ascend within each row or column. No two calls may use one handle at the same time.
 */
#ifndef OZR_GRAPH_H
#define OZR_GRAPH_H

#include "types.h"

OZR_BEGIN_DECLARATIONS

typedef struct ozr_graph_matrix ozr_graph_matrix;
typedef struct ozr_graph_vector ozr_graph_vector;
typedef struct ozr_graph_descriptor ozr_graph_descriptor;
typedef struct ozr_graph_vbsr ozr_graph_vbsr;
typedef struct ozr_graph_mxm_gus_multistage ozr_graph_mxm_gus_multistage;
typedef struct ozr_graph_mxspv_multistage ozr_graph_mxspv_multistage;

/* What calls answer. */
enum ozr_graph_status {
  OZR_GRAPH_SUCCESS = 0,
  OZR_GRAPH_NULL_HANDLE = 1,
  OZR_GRAPH_NO_MEMORY = 2,
  OZR_GRAPH_INVALID = 3, /* a size, a count or a type, or a handle without the arrays that the call needs */
  OZR_GRAPH_FAILED = 4,
  OZR_GRAPH_UNSUPPORTED = 5
};

/* Element types of arrays. Pointers and indices are int32 or int64. A bool takes one byte. */
enum ozr_graph_type {
  OZR_GRAPH_BOOL = 0,
  OZR_GRAPH_INT32 = 1,
  OZR_GRAPH_INT64 = 2,
  OZR_GRAPH_FP32 = 3,
  OZR_GRAPH_FP64 = 4
};

/* What a product makes of its first factor's entry and its second one's, and how the results for one place are
 * joined. Where a value isn't named, it isn't read; but x A takes the values of x for SECOND, too. These products exist
 * (A x and x A with a dense x, then with a sparse one), others answer OZR_GRAPH_UNSUPPORTED:
 *
 *                            A B   A B at a mask   A x   x A   sparse: A x   x A
 *   PLUS_TIMES FP32, INT32    +          +          +     +             +     +
 *   PLUS_TIMES_INT64          +          +
 *   PLUS_FIRST                +          +                +
 *   PLUS_SECOND               +          +          +     +
 *   PLUS_PAIR                            +
 *   ANY_PAIR                  +                                         +     +
 *   ANY_SECOND, MIN_PLUS                            +     +             +     +
 *   ANY_FIRST                                             +                   +
 *   MIN_SECOND                                      +     +
 *   MIN_FIRST                                             +
 *
 * Both factors have values of one type, unless only one's are read. Those of A B also need pointers of one type and
 * indices of one type. MIN with a dense vector takes int32. A matrix that masks by its values has bools or the type of
 * the result; with a value for every place it has A's type. A matrix without values serves only where they aren't read,
 * and neither with vectors nor for ANY_PAIR_BOOL.
 *
 * The sums of MIN_PLUS wrap around at the end of the range. For "no path yet" take 1 << 30, not INT32_MAX. */
enum ozr_graph_semiring {
  OZR_GRAPH_PLUS_TIMES_FP32 = 0,
  OZR_GRAPH_PLUS_TIMES_INT32 = 2,
  OZR_GRAPH_PLUS_TIMES_INT64 = 3,
  OZR_GRAPH_PLUS_FIRST_FP32 = 4,
  OZR_GRAPH_PLUS_SECOND_FP32 = 5,
  OZR_GRAPH_MIN_PLUS_INT32 = 7,
  OZR_GRAPH_ANY_FIRST_FP32 = 15,
  OZR_GRAPH_ANY_FIRST_INT32 = 16,
  OZR_GRAPH_ANY_SECOND_FP32 = 17,
  OZR_GRAPH_ANY_SECOND_INT32 = 19,
  OZR_GRAPH_ANY_PAIR_BOOL = 21,   /* true where anything meets */
  OZR_GRAPH_PLUS_PAIR_INT32 = 22, /* how many pairs meet; the mask is sparse */
  OZR_GRAPH_PLUS_PAIR_INT64 = 23,
  OZR_GRAPH_MIN_SECOND_INT32 = 24,
  OZR_GRAPH_MIN_FIRST_INT32 = 26
};

/* Joins the product with what the output holds. Matrices are only replaced. With a dense vector, ADD serves PLUS_FIRST
 * and PLUS_SECOND, and MIN the products that begin with MIN. */
enum ozr_graph_accumulator { OZR_GRAPH_REPLACE = 0, OZR_GRAPH_ADD = 1, OZR_GRAPH_MIN = 3 };

/* A product in two calls: the caller attaches row pointers to the output, the first call fills them, the caller
 * attaches the arrays for the entries, and the second call fills those. Once a dense mask has taken entries out,
 * they serve no other second call. */
enum ozr_graph_request { OZR_GRAPH_WHOLE = 0, OZR_GRAPH_FIRST_PHASE = 1, OZR_GRAPH_SECOND_PHASE = 2 };

enum ozr_graph_method { OZR_GRAPH_AUTOMATIC = 0, OZR_GRAPH_MASKED_DOT = 1, OZR_GRAPH_GUSTAVSON = 2 };

/* What set_field changes, and to what. These pairs exist: both inputs transposed, the first one's values
 * ignored, the mask complemented or structural, and the output keeping every place of a structural mask. */
enum ozr_graph_field {
  OZR_GRAPH_OUTPUT = 0,
  OZR_GRAPH_FIRST_INPUT = 1,
  OZR_GRAPH_SECOND_INPUT = 2,
  OZR_GRAPH_MASK = 3
};
enum ozr_graph_setting {
  OZR_GRAPH_COMPLEMENT = 1,
  OZR_GRAPH_TRANSPOSED = 2,
  OZR_GRAPH_STRUCTURAL = 4,
  OZR_GRAPH_KEEP_PATTERN = 5
};

/* Sizes and counts are int64_t, answers of yes or no one byte. */
enum ozr_graph_property {
  OZR_GRAPH_ROWS = 0,
  OZR_GRAPH_COLUMNS = 1,
  OZR_GRAPH_ENTRIES = 2,
  OZR_GRAPH_HAS_CSR = 3, /* this and the next of matrices, the other two of vectors */
  OZR_GRAPH_HAS_CSC = 4,
  OZR_GRAPH_IS_DENSE = 5, /* also of a sparse vector with an entry in every place, which get_dense refuses */
  OZR_GRAPH_IS_CONSISTENT = 6
};

OZR_API int ozr_graph_matrix_create_internal(ozr_graph_matrix** matrix);
OZR_API int ozr_graph_matrix_destroy_internal(ozr_graph_matrix** matrix);
OZR_API int ozr_graph_vector_create_internal(ozr_graph_vector** vector);
OZR_API int ozr_graph_vector_destroy_internal(ozr_graph_vector** vector);
OZR_API int ozr_graph_descriptor_create_internal(ozr_graph_descriptor** descriptor);
OZR_API int ozr_graph_descriptor_destroy_internal(ozr_graph_descriptor** descriptor);
OZR_API int ozr_graph_descriptor_set_field_internal(ozr_graph_descriptor* descriptor, int32_t field,
                                                    int32_t setting);

/* Each null array leaves what the matrix holds. Values alone make a dense matrix, row after row, which serves
 * as a mask.
 *
 * The last call counts. Rows and columns stay beside each other when the caller gives both for the same matrix,
 * one right after the other: their sizes and numbers of entries must agree. Values that are changed in place
 * need another call, too. */
OZR_API int ozr_graph_matrix_set_csr_internal(ozr_graph_matrix* matrix, int64_t rows, int64_t columns,
                                              void* row_pointers, int32_t pointer_type, void* column_indices,
                                              int32_t index_type, void* values, int32_t value_type);
OZR_API int ozr_graph_matrix_set_csc_internal(ozr_graph_matrix* matrix, int64_t rows, int64_t columns,
                                              void* column_pointers, int32_t pointer_type, void* row_indices,
                                              int32_t index_type, void* values, int32_t value_type);
/* Results may be null where they aren't wanted. The arrays stay with the matrix. */
OZR_API int ozr_graph_matrix_get_csr_internal(ozr_graph_matrix* matrix, int64_t* rows, int64_t* columns,
                                              void** row_pointers, int32_t* pointer_type,
                                              void** column_indices, int32_t* index_type, void** values,
                                              int32_t* value_type);
OZR_API int ozr_graph_matrix_get_csc_internal(ozr_graph_matrix* matrix, int64_t* rows, int64_t* columns,
                                              void** column_pointers, int32_t* pointer_type,
                                              void** row_indices, int32_t* index_type, void** values,
                                              int32_t* value_type);
OZR_API int ozr_graph_matrix_get_property_internal(ozr_graph_matrix* matrix, int32_t property, void* result);

/* A get answers OZR_GRAPH_UNSUPPORTED for a vector of the other kind, and leaves its results as they are. A sparse
 * vector that is set must have entries. A product may give one without any, at which a search ends. */
OZR_API int ozr_graph_vector_set_dense_internal(ozr_graph_vector* vector, int64_t length, void* values,
                                                int32_t value_type);
OZR_API int ozr_graph_vector_get_dense_internal(const ozr_graph_vector* vector, int64_t* length,
                                                void** values, int32_t* value_type);
OZR_API int ozr_graph_vector_set_sparse_internal(ozr_graph_vector* vector, int64_t length, int64_t entries,
                                                 void* indices, int32_t index_type, void* values,
                                                 int32_t value_type);
OZR_API int ozr_graph_vector_get_sparse_internal(const ozr_graph_vector* vector, int64_t* length,
                                                 int64_t* entries, void** indices, int32_t* index_type,
                                                 void** values, int32_t* value_type);
OZR_API int ozr_graph_vector_get_property_internal(const ozr_graph_vector* vector, int32_t property,
                                                   void* result);

/* C := A B; the calling thread multiplies alone. The mask and the descriptor may be null; the accumulator
 * must be OZR_GRAPH_REPLACE. A mask without entries gives OZR_GRAPH_UNSUPPORTED, so count them first. */
OZR_API int ozr_graph_mxm_internal(ozr_graph_matrix* c, ozr_graph_matrix* mask, int32_t accumulator,
                                   int32_t semiring, ozr_graph_matrix* a, ozr_graph_matrix* b,
                                   const ozr_graph_descriptor* descriptor, int32_t request, int32_t method);
/* w := A x and w := x A. The method must be OZR_GRAPH_AUTOMATIC. A mask is as long as w; one without entries
 * admits every row. A sparse x must have indices of A's type; with it a mask's values count, also where it is called
 * structural. With a dense x no mask refuses a row: it must be dense, too, and either structural or come with an
 * accumulator.
 *
 * With a dense x, rows of A without entries (columns for x A) have no place in w: it comes out sparse, with the
 * values of the others at the front of its array. An accumulator keeps every place, and so does a structural mask
 * with OZR_GRAPH_KEEP_PATTERN: MIN then writes INT32_MAX to the empty ones. */
OZR_API int ozr_graph_mxv_internal(ozr_graph_vector* w, const ozr_graph_vector* mask, int32_t accumulator,
                                   int32_t semiring, ozr_graph_matrix* a, ozr_graph_vector* x,
                                   const ozr_graph_descriptor* descriptor, int32_t request, int32_t method);
OZR_API int ozr_graph_vxm_internal(ozr_graph_vector* w, const ozr_graph_vector* mask, int32_t accumulator,
                                   int32_t semiring, ozr_graph_vector* x, ozr_graph_matrix* a,
                                   const ozr_graph_descriptor* descriptor, int32_t request, int32_t method);
/* Transposes a matrix in place: the output is the input. The mask must be null or empty. */
OZR_API int ozr_graph_transpose_internal(ozr_graph_matrix* output, const ozr_graph_matrix* mask,
                                         int32_t accumulator, ozr_graph_matrix* input,
                                         const ozr_graph_descriptor* descriptor);

/* Prepare a matrix for many products. Only the matrix counts; the other arguments may all be null. */
OZR_API int ozr_graph_optimize_mxm_internal(void*, void*, ozr_graph_matrix* matrix, void*, void*, void*);
OZR_API int ozr_graph_optimize_mxm_thr(void*, void*, ozr_graph_matrix* matrix);
OZR_API int ozr_graph_optimize_mxv_internal(void*, void*, ozr_graph_matrix* matrix, void*, void*, void*);
OZR_API int ozr_graph_optimize_mxv_thr(void*, void*, ozr_graph_matrix* matrix, void*, void*, void*);

/* The steps of the calls above, for callers that choose them by themselves. */

/* Type of a semiring's results, or -1. */
OZR_API int32_t ozr_graph_compute_semiring_data_type_thr(uint32_t semiring);
/* Makes a matrix the transposed one, by exchanging what it holds as rows and as columns. */
OZR_API int ozr_graph_swap_with_transpose_thr(ozr_graph_matrix* matrix);
/* Direction 0 builds the CSC arrays, 1 the CSR arrays. For CSC arrays of 64-bit indices only, the index
 * choice is 1. */
OZR_API int ozr_graph_create_transposed_format_thr(ozr_graph_matrix* matrix, int32_t direction,
                                                   int32_t index_choice, int32_t values_ignored);
/* Cuts lines into parts of about equal numbers of entries: parts + 1 bounds. */
OZR_API int ozr_graph_create_balancing_thr(int64_t lines, int64_t parts, const void* pointers,
                                           int32_t pointer_type, int64_t* bounds, int64_t* empty_lines);
OZR_API int ozr_graph_convert_to_vbsr_thr(ozr_graph_matrix* matrix);

#define OZR_DECLARE_DRIVER(name)                                                                            \
  OZR_API int ozr_graph_mxm_##name##_dispatch_thr(                                                          \
      ozr_graph_matrix* c, ozr_graph_matrix* mask, int32_t accumulator, ozr_graph_matrix* a,                \
      ozr_graph_matrix* b, const ozr_graph_descriptor* descriptor, int32_t request, int32_t method);        \
  OZR_API int ozr_graph_mxm_##name##_gus_thr(ozr_graph_matrix* c, ozr_graph_matrix* mask,                   \
                                             int32_t accumulator, ozr_graph_matrix* a, ozr_graph_matrix* b, \
                                             const ozr_graph_descriptor* descriptor, int32_t request);
#define OZR_DECLARE_DOT_DRIVER(name)                                                                        \
  OZR_API int ozr_graph_mxm_##name##_dot_thr(ozr_graph_matrix* c, ozr_graph_matrix* mask,                   \
                                             int32_t accumulator, ozr_graph_matrix* a, ozr_graph_matrix* b, \
                                             const ozr_graph_descriptor* descriptor, int32_t request);
#define OZR_DECLARE_VECTOR_DRIVER(name)                                                            \
  OZR_API int ozr_graph_##name##_thr(                                                              \
      ozr_graph_vector* w, const ozr_graph_vector* mask, int32_t accumulator, ozr_graph_matrix* a, \
      ozr_graph_vector* x, const ozr_graph_descriptor* descriptor, int32_t request, int32_t unused);
OZR_DECLARE_DRIVER(plus_times_fp32)
OZR_DECLARE_DRIVER(plus_times_int32)
OZR_DECLARE_DRIVER(plus_times_int64)
OZR_DECLARE_DRIVER(any_times_bl)
OZR_DECLARE_DOT_DRIVER(plus_times_fp32)
OZR_DECLARE_DOT_DRIVER(plus_times_int32)
OZR_DECLARE_DOT_DRIVER(plus_times_int64)
OZR_DECLARE_VECTOR_DRIVER(mxv_plus_times_fp32)
OZR_DECLARE_VECTOR_DRIVER(mxv_plus_times_int32)
OZR_DECLARE_VECTOR_DRIVER(mxspv_plus_times_fp32)
#undef OZR_DECLARE_VECTOR_DRIVER
#undef OZR_DECLARE_DOT_DRIVER
#undef OZR_DECLARE_DRIVER

/* Records that hang from handles: blocks of rows with equal columns, and what the first phase of a product
 * keeps for the second. */
#define OZR_DECLARE_RECORD(name, type)                                    \
  OZR_API int ozr_graph_internal_##name##_create_internal(type** record); \
  OZR_API int ozr_graph_internal_##name##_destroy_internal(type** record);
OZR_DECLARE_RECORD(vbsr, ozr_graph_vbsr)
OZR_DECLARE_RECORD(mxm_gus_multistage_data, ozr_graph_mxm_gus_multistage)
OZR_DECLARE_RECORD(mxspv_multistage_data, ozr_graph_mxspv_multistage)
#undef OZR_DECLARE_RECORD

OZR_END_DECLARATIONS

#endif
