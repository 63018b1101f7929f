// Matrices whose neighbouring rows often have the same columns: such rows form a block, which stores its
// columns once and runs past a column of the other matrix in one go.
#include <algorithm>

#include "common/graph/kernels.h"
#include "ozr/types.h"

namespace ozr_core::graph {
namespace {

// Multiplies a sparse matrix by columns of another, several rows at a time. find_blocks groups
// neighbouring rows with equal columns, measure_blocks derives from this where each block's
// columns and values begin and how large blocks get, and copy_block gathers one block into dense
// arrays. multiply_block then runs these past the columns of B and writes the sums over the mask
// in c_values. The steps depend on each other in this order, and on ascending indices.
template <class P, class I>
void find_blocks(i64 rows, const P* pointers, const I* indices, P* row_blocks, i64* blocks, i64 block_size) {
  i64 block = 0;
  for (i64 row = 0; row < rows; ++block) {
    const I *const begin = indices + pointers[row], *const end = indices + pointers[row + 1];
    row_blocks[block] = static_cast<P>(row);
    // A block ends after block_size rows even if the next row would fit.
    const i64 last = std::min(row + block_size, rows);
    do {
      // Each row is compared with the block's first, in length as well as in columns. The test
      // against last comes first, so no pointers past the end are read. Rows with columns {1, 3},
      // {1, 3} and {1, 4} give blocks that start at rows 0 and 2.
      ++row;
    } while (row < last && std::equal(begin, end, indices + pointers[row], indices + pointers[row + 1]));
  }
  // A closing bound, so that block b covers row_blocks[b] up to row_blocks[b + 1]. The array needs
  // one place more than there are blocks; without rows it holds just a 0.
  row_blocks[block] = static_cast<P>(rows);
  *blocks = block;
}

// Both offset arrays are running sums with blocks + 1 places, the last of which holds the total.
template <class P>
void measure_blocks(const P* pointers, const P* row_blocks, i64 blocks, P* first_column, P* first_value,
                    i64* most_values, i64* most_rows, i64* most_rows_again) {
  first_column[0] = first_value[0] = 0;
  *most_values = *most_rows = 0;
  for (i64 block = 0; block < blocks; ++block) {
    const i64 row = row_blocks[block], rows = row_blocks[block + 1] - row;
    // The first row speaks for all, as the rows of a block have the same columns.
    const i64 columns = pointers[row + 1] - pointers[row];
    first_column[block + 1] = static_cast<P>(first_column[block] + columns);
    // Columns are stored once for a block but values for each row: 3 rows of 4 columns advance
    // first_column by 4 and first_value by 12.
    first_value[block + 1] = static_cast<P>(first_value[block] + rows * columns);
    *most_values = std::max(*most_values, rows * columns);
    *most_rows = std::max(*most_rows, rows);
  }
  *most_rows_again = *most_rows;
}

// pointers starts at the block's first row, so pointers[0] is where its entries begin. Its rows
// follow each other and are equally long, so one run of values fills block_values row by row.
template <class P, class I, class V>
void copy_block(i64 rows, i64 columns, const P* pointers, const I* indices, const V* values,
                i64* block_columns, i32* block_values) {
  std::copy_n(indices + pointers[0], columns, block_columns);
  std::transform(values + pointers[0], values + pointers[rows], block_values, convert<i32, V>);
}

// The rows of C have the pattern of the block. Their values hold the mask, and a 0 stays.
template <class P, class I, class V>
void multiply_block(i64 columns, i64 rows, const i64* block_columns, const i32* block_values,
                    const P* b_pointers, const I* b_indices, const V* b_values, i32* sums,
                    const P* c_pointers, i32* c_values) {
  // The block's columns are also the columns of C in these rows, so each of them names a column of
  // B to multiply by.
  for (i64 entry = 0; entry < columns; ++entry) {
    const i64 column = block_columns[entry];
    // sums has a place for each row of the block and starts anew for every column of B.
    std::fill_n(sums, rows, 0);
    const i64* inner = block_columns;
    for (i64 k = b_pointers[column]; k < b_pointers[column + 1]; ++k) {
      // The search goes on from the last place found, since the indices of B ascend as well. Once
      // it reaches the end, no later index can match.
      inner = std::lower_bound(inner, block_columns + columns, i64{b_indices[k]});
      if (inner == block_columns + columns) break;
      if (*inner != b_indices[k]) continue;
      // Null values of B count as 1, so the values of the block are summed as they are.
      const i32 factor = b_values ? convert<i32>(b_values[k]) : 1;
      for (i64 row = 0; row < rows; ++row) {
        // The distance from block_columns is the place within a row: with 4 columns, row 2 and
        // place 1 give value 9.
        const i32 value = block_values[row * columns + (inner - block_columns)];
        sums[row] = wrapping_sum(sums[row], wrapping_product(value, factor));
      }
    }
    for (i64 row = 0; row < rows; ++row) {
      i32& value = c_values[c_pointers[row] + entry];
      // The mask is read just before its sum replaces it, and each place is visited once. A place
      // with a nonzero mask takes the sum even when that is 0.
      if (value != 0) value = sums[row];
    }
  }
}

}  // namespace

#define OZR_EXPORT_BLOCKING(p, i, v, kernel, operation)                                        \
  OZR_API kernel OZR_GRAPH_NAME(operation, p, i, v);                                           \
  i32 OZR_GRAPH_NAME(operation, p, i, v)(i64 rows, const void* pointers, const void* indices,  \
                                         void* row_blocks, i64* blocks, i64 block_size) {      \
    find_blocks(rows, as<p>(pointers), as<i>(indices), as<p>(row_blocks), blocks, block_size); \
    return 0;                                                                                  \
  }
// The unnamed parameters are ignored: the pointers and the row blocks are enough to measure with.
#define OZR_EXPORT_ARRAYS(p, i, v, kernel, operation)                                                    \
  OZR_API kernel OZR_GRAPH_NAME(operation, p, i, v);                                                     \
  i32 OZR_GRAPH_NAME(operation, p, i, v)(i64, const void* pointers, const void*, const void* row_blocks, \
                                         i64 blocks, i64, void* first_column, void* first_value,         \
                                         i64* most_values, i64* most_rows, i64* most_rows_again) {       \
    measure_blocks(as<p>(pointers), as<p>(row_blocks), blocks, as<p>(first_column), as<p>(first_value),  \
                   most_values, most_rows, most_rows_again);                                             \
    return 0;                                                                                            \
  }
#define OZR_EXPORT_BLOCK_FILL(p, i, v, kernel, operation)                                                   \
  OZR_API kernel OZR_GRAPH_NAME(operation, p, i, v);                                                        \
  void OZR_GRAPH_NAME(operation, p, i, v)(i64 rows, i64 columns, const void* pointers, const void* indices, \
                                          const void* values, void*, void*, i64* block_columns,             \
                                          i32* block_values) {                                              \
    copy_block(rows, columns, as<p>(pointers), as<i>(indices), as<v>(values), block_columns, block_values); \
  }
// A single row is a block of one: sum is its only running sum, and with start at 0 c_values must
// point at that row's own values.
#define OZR_EXPORT_ROW_DOT(p, i, v, kernel, operation)                                                    \
  OZR_API kernel OZR_GRAPH_NAME(operation, p, i, v);                                                      \
  void OZR_GRAPH_NAME(operation, p, i, v)(i64 columns, const i64* block_columns, const i32* block_values, \
                                          const void* b_pointers, const void* b_indices,                  \
                                          const void* b_values, i32* c_values) {                          \
    const p start = 0;                                                                                    \
    i32 sum;                                                                                              \
    multiply_block(columns, 1, block_columns, block_values, as<p>(b_pointers), as<i>(b_indices),          \
                   as<v>(b_values), &sum, &start, c_values);                                              \
  }
// c_pointers has to begin at the block's first row, because multiply_block counts rows from 0.
#define OZR_EXPORT_BLOCK_DOT(p, i, v, kernel, operation)                                                 \
  OZR_API kernel OZR_GRAPH_NAME(operation, p, i, v);                                                     \
  void OZR_GRAPH_NAME(operation, p, i, v)(i64 columns, i64 rows, const i64* block_columns,               \
                                          const i32* block_values, const void* b_pointers,               \
                                          const void* b_indices, const void* b_values, void*, i32* sums, \
                                          const void* c_pointers, const void*, i32* c_values) {          \
    multiply_block(columns, rows, block_columns, block_values, as<p>(b_pointers), as<i>(b_indices),      \
                   as<v>(b_values), sums, as<p>(c_pointers), c_values);                                  \
  }

#define OZR_BLOCKINGS(...) OZR_GRAPH_TYPES(OZR_EXPORT_BLOCKING, __VA_ARGS__)
#define OZR_ARRAYS(...) OZR_GRAPH_TYPES(OZR_EXPORT_ARRAYS, __VA_ARGS__)
#define OZR_BLOCK_FILLS(...) OZR_GRAPH_TYPES(OZR_EXPORT_BLOCK_FILL, __VA_ARGS__)
#define OZR_ROW_DOTS(...) OZR_GRAPH_TYPES(OZR_EXPORT_ROW_DOT, __VA_ARGS__)
#define OZR_BLOCK_DOTS(...) OZR_GRAPH_TYPES(OZR_EXPORT_BLOCK_DOT, __VA_ARGS__)
extern "C" {
OZR_GRAPH_ROW_BLOCKINGS(OZR_BLOCKINGS)
OZR_GRAPH_BLOCK_ARRAYS(OZR_ARRAYS)
OZR_GRAPH_BLOCK_FILLS(OZR_BLOCK_FILLS)
OZR_GRAPH_ROW_DOTS(OZR_ROW_DOTS)
OZR_GRAPH_BLOCK_DOTS(OZR_BLOCK_DOTS)
}

}  // namespace ozr_core::graph
