// The core's graph kernels: what they are called, what they take and what they promise.
//
// Each operation exists for every combination of types, as
//
//   ozr_graph_<operation>_def_<pointer>_<index>_<value>
//
// with the types of the pointer, index and value arrays. All indices count from 0. A null array of values
// means that the operand's values are ignored: a product is then the other operand's value, and 1 without
// either. Operands are converted to the type of the result before they are multiplied.
#pragma once

#include <cstdint>

#include "common/graph/semirings.h"

#define OZR_GRAPH_NAME(operation, p, i, v) ozr_graph_##operation##_def_##p##_##i##_##v

// Expands X(pointer, index, value, ...) for all combinations, in the order of every table of kernels.
#define OZR_GRAPH_VALUE_TYPES(X, p, i, ...) \
  X(p, i, i32, __VA_ARGS__)                 \
  X(p, i, i64, __VA_ARGS__)                 \
  X(p, i, fp32, __VA_ARGS__)                \
  X(p, i, fp64, __VA_ARGS__)                \
  X(p, i, bl, __VA_ARGS__)
#define OZR_GRAPH_TYPES(X, ...)                   \
  OZR_GRAPH_VALUE_TYPES(X, i64, i32, __VA_ARGS__) \
  OZR_GRAPH_VALUE_TYPES(X, i64, i64, __VA_ARGS__) \
  OZR_GRAPH_VALUE_TYPES(X, i32, i32, __VA_ARGS__) \
  OZR_GRAPH_VALUE_TYPES(X, i32, i64, __VA_ARGS__)

namespace ozr_core::graph {

// Kernels take arrays without their types, which their names tell.
template <class T>
const T* as(const void* array) {
  return static_cast<const T*>(array);
}
template <class T>
T* as(void* array) {
  return static_cast<T*>(array);
}

// y := A x for the lines [first, end). The arrays of the lines (pointers, and y of a product by rows) start
// at the line `first`, indices and values at its first entry; x is whole.
//
// By rows every y of the range is written, also those of empty rows, or joined with the product where the
// kernel accumulates. By columns the products are joined to what y holds.
using mxv_kernel = void(i64 first, i64 end, void* y, const void* x, const void* values, const void* pointers,
                        const void* indices);

// X(kernel, operation, semiring, whether values of the matrix are read, whether y takes part)
#define OZR_GRAPH_ROW_PRODUCTS(X)                                                 \
  X(mxv_kernel, mxv_plus_times_fp32, plus_times<fp32>, true, false)               \
  X(mxv_kernel, mxv_plus_times_fp32_nomatval, plus_times<fp32>, false, false)     \
  X(mxv_kernel, mxv_plus_times_fp32_plus, plus_times<fp32>, true, true)           \
  X(mxv_kernel, mxv_plus_times_fp32_nomatval_plus, plus_times<fp32>, false, true) \
  X(mxv_kernel, mxv_plus_times_i32, plus_times<i32>, true, false)                 \
  X(mxv_kernel, mxv_plus_times_i32_nomatval, plus_times<i32>, false, false)       \
  X(mxv_kernel, mxv_any_times_fp32, any_times<fp32>, true, false)                 \
  X(mxv_kernel, mxv_any_times_fp32_nomatval, any_times<fp32>, false, false)       \
  X(mxv_kernel, mxv_any_times_i32, any_times<i32>, true, false)                   \
  X(mxv_kernel, mxv_any_times_i32_nomatval, any_times<i32>, false, false)         \
  X(mxv_kernel, mxv_min_plus_i32, min_plus<i32>, true, false)                     \
  X(mxv_kernel, mxv_min_plus_i32_nomatval, min_plus<i32>, false, false)           \
  X(mxv_kernel, mxv_min_plus_i32_min, min_plus<i32>, true, true)                  \
  X(mxv_kernel, mxv_min_plus_i32_nomatval_min, min_plus<i32>, false, true)

// X(kernel, operation, semiring, whether values of the matrix are read)
#define OZR_GRAPH_COLUMN_PRODUCTS(X)                                       \
  X(mxv_kernel, mxv_csc_plus_times_fp32, plus_times<fp32>, true)           \
  X(mxv_kernel, mxv_csc_plus_times_fp32_nomatval, plus_times<fp32>, false) \
  X(mxv_kernel, mxv_csc_plus_times_i32, plus_times<i32>, true)             \
  X(mxv_kernel, mxv_csc_plus_times_i32_nomatval, plus_times<i32>, false)   \
  X(mxv_kernel, mxv_csc_any_times_fp32, any_times<fp32>, true)             \
  X(mxv_kernel, mxv_csc_any_times_fp32_nomatval, any_times<fp32>, false)   \
  X(mxv_kernel, mxv_csc_any_times_i32, any_times<i32>, true)               \
  X(mxv_kernel, mxv_csc_any_times_i32_nomatval, any_times<i32>, false)     \
  X(mxv_kernel, mxv_csc_min_plus_i32, min_plus<i32>, true)                 \
  X(mxv_kernel, mxv_csc_min_plus_i32_nomatval, min_plus<i32>, false)

// C := A B row by row, for the rows [first, end) of A, in two passes that share one array of 64-bit marks, a
// word for each column of B, 0 before the first pass. Nobody clears it.
//
// The first pass leaves the number of entries of row i in c_pointers[i + 1]. The second one finds the running
// sums of these there and writes the rows, their columns ascending. Its offset is one more than the number of
// rows of the first pass; or 0, with every mark set to -1.
using gustavson_count_kernel = void(i64 first, i64 end, const void* a_pointers, const void* a_indices,
                                    const void* b_pointers, const void* b_indices, void* c_pointers,
                                    i64* marks);
using gustavson_fill_kernel = void(i64 first, i64 end, const void* a_pointers, const void* a_indices,
                                   const void* a_values, const void* b_pointers, const void* b_indices,
                                   const void* b_values, const void* c_pointers, void* c_indices,
                                   void* c_values, i64* marks, i64 offset);

#define OZR_GRAPH_GUSTAVSON_COUNTS(X) X(gustavson_count_kernel, mxm_gus_phase1)
// X(kernel, operation, type of the result, whether values of A are read, of B)
#define OZR_GRAPH_GUSTAVSON_FILLS(X)                                          \
  X(gustavson_fill_kernel, mxm_gus_phase2_any_pair_bl, bl, false, false)      \
  X(gustavson_fill_kernel, mxm_gus_phase2_plus_times_i32, i32, true, true)    \
  X(gustavson_fill_kernel, mxm_gus_phase2_plus_times_i64, i64, true, true)    \
  X(gustavson_fill_kernel, mxm_gus_phase2_plus_times_fp32, fp32, true, true)  \
  X(gustavson_fill_kernel, mxm_gus_phase2_plus_first_fp32, fp32, true, false) \
  X(gustavson_fill_kernel, mxm_gus_phase2_plus_second_fp32, fp32, false, true)

// Rows [first, end) of C, whose columns stand there already: entry (i, j) becomes the dot product of row i of
// A and column j of B; indices ascend in both. With mask values an entry whose own value is 0 isn't computed.
// With `drop` such an entry, and one whose row and column share no index, gets a negative column, and the
// number of these is returned; else both are 0. The aliased kernels serve a C with the pattern of A: its
// arrays start at the row `first`.
using masked_dot_kernel = i64(i64 first, i64 end, const void* mask_values, const void* a_pointers,
                              const void* a_indices, const void* a_values, const void* b_pointers,
                              const void* b_indices, const void* b_values, const void* c_pointers,
                              void* c_indices, void* c_values, i32 drop);
using aliased_dot_kernel = i64(i64 first, i64 end, const void* a_pointers, const void* a_indices,
                               const void* a_values, const void* b_pointers, const void* b_indices,
                               const void* b_values, void* c_indices, void* c_values, i32 drop);

// X(kernel, operation, type of the result)
#define OZR_GRAPH_MASKED_DOTS(X)                                    \
  X(masked_dot_kernel, mxm_dot_fallback_phase2_plus_times_i32, i32) \
  X(masked_dot_kernel, mxm_dot_fallback_phase2_plus_times_i64, i64) \
  X(masked_dot_kernel, mxm_dot_fallback_phase2_plus_times_fp32, fp32)
// X(kernel, operation, type of the result, whether values of the matrices are read, of the mask)
#define OZR_GRAPH_ALIASED_DOTS(X)                                                                    \
  X(aliased_dot_kernel, mxm_dot_aliased_phase2_plus_times_i32, i32, true, true)                      \
  X(aliased_dot_kernel, mxm_dot_aliased_phase2_plus_times_i32_nomaskval, i32, true, false)           \
  X(aliased_dot_kernel, mxm_dot_aliased_phase2_plus_times_i32_nomatval, i32, false, true)            \
  X(aliased_dot_kernel, mxm_dot_aliased_phase2_plus_times_i32_nomatval_nomaskval, i32, false, false) \
  X(aliased_dot_kernel, mxm_dot_aliased_phase2_plus_times_i64, i64, true, true)                      \
  X(aliased_dot_kernel, mxm_dot_aliased_phase2_plus_times_i64_nomaskval, i64, true, false)           \
  X(aliased_dot_kernel, mxm_dot_aliased_phase2_plus_times_i64_nomatval, i64, false, true)            \
  X(aliased_dot_kernel, mxm_dot_aliased_phase2_plus_times_i64_nomatval_nomaskval, i64, false, false)

// A block is a run of rows with equal columns, at most `block_size` of them. `row_blocks` gets the first row
// of each and the number of rows behind the last. Results other than 0 are failures.
using row_blocking_kernel = i32(i64 rows, const void* pointers, const void* indices, void* row_blocks,
                                i64* blocks, i64 block_size);
// Running sums over the blocks: of their columns, and of their values. Then the most values of a block, and
// the most rows, twice.
using block_arrays_kernel = i32(i64 rows, const void* pointers, const void* indices, const void* row_blocks,
                                i64 blocks, i64 block_size, void* first_column, void* first_value,
                                i64* most_values, i64* most_rows, i64* most_rows_again);
// The columns of a block of A once, and its values row by row. `pointers` start at the block's first row; the
// scratch arrays have a word for each row.
using fill_block_kernel = void(i64 rows, i64 columns, const void* pointers, const void* indices,
                               const void* values, void* scratch1, void* scratch2, i64* block_columns,
                               i32* block_values);
// The rows of C that have the pattern of a block, as the aliased kernels compute them without `drop`. The
// first serves a block of one row, whose values start at c_values.
using row_dot_kernel = void(i64 columns, const i64* block_columns, const i32* block_values,
                            const void* b_pointers, const void* b_indices, const void* b_values,
                            i32* c_values);
using block_dot_kernel = void(i64 columns, i64 rows, const i64* block_columns, const i32* block_values,
                              const void* b_pointers, const void* b_indices, const void* b_values,
                              void* scratch, i32* sums, const void* c_pointers, const void* c_indices,
                              i32* c_values);

#define OZR_GRAPH_ROW_BLOCKINGS(X) X(row_blocking_kernel, vbsr_compute_row_blocking)
#define OZR_GRAPH_BLOCK_ARRAYS(X) X(block_arrays_kernel, vbsr_compute_ia_arrays)
#define OZR_GRAPH_BLOCK_FILLS(X) X(fill_block_kernel, vbsr_fill_block)
#define OZR_GRAPH_ROW_DOTS(X) X(row_dot_kernel, plus_times_int32_sparse_dot)
#define OZR_GRAPH_BLOCK_DOTS(X) X(block_dot_kernel, plus_times_int32_vbsr_sparse_dot)

// Cuts lines into parts of about equal numbers of entries: parts + 1 bounds that never fall. Counts the empty
// lines unless `empty` is null.
using balance_kernel = i32(i64 lines, i64 parts, const void* pointers, i64* bounds, i64* empty);
// Puts indices into ascending order.
using sort_kernel = i32(i64 count, void* indices);

#define OZR_GRAPH_BALANCES(X) X(balance_kernel, compute_work_balancing)
#define OZR_GRAPH_SORTS(X) X(sort_kernel, sort1)

#define OZR_GRAPH_KERNELS(X)    \
  OZR_GRAPH_ROW_PRODUCTS(X)     \
  OZR_GRAPH_COLUMN_PRODUCTS(X)  \
  OZR_GRAPH_GUSTAVSON_COUNTS(X) \
  OZR_GRAPH_GUSTAVSON_FILLS(X)  \
  OZR_GRAPH_MASKED_DOTS(X)      \
  OZR_GRAPH_ALIASED_DOTS(X)     \
  OZR_GRAPH_ROW_BLOCKINGS(X)    \
  OZR_GRAPH_BLOCK_ARRAYS(X)     \
  OZR_GRAPH_BLOCK_FILLS(X)      \
  OZR_GRAPH_ROW_DOTS(X)         \
  OZR_GRAPH_BLOCK_DOTS(X)       \
  OZR_GRAPH_BALANCES(X)         \
  OZR_GRAPH_SORTS(X)

}  // namespace ozr_core::graph
