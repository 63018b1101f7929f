#include <gtest/gtest.h>

#include "ozr/sparse.h"
#include "platform/core/test_hooks.h"
#include "src/sparse/records.h"

namespace {

TEST(Handle, OrdersAndTransposesOnBorrowedArrays) {
  const ozr_core::allocation_watch watch;
  std::int64_t row_start[] = {0, 2, 3}, col_index[] = {2, 0, 1};
  double values[] = {1, 2, 3};
  ozr_sparse_matrix_i8* matrix = nullptr;
  ASSERT_EQ(ozr_sparse_d_create_csr_i8(&matrix, 0, 2, 3, row_start, row_start + 1, col_index, values), 0);
  ASSERT_EQ(ozr_sparse_transposeMatrix_i8(matrix, OZR_SPARSE_TRANSPOSED), 0);
  EXPECT_EQ(matrix->transposed_storage->row_start[3], 3);
  EXPECT_EQ(matrix->transposed_storage->col_index[2], 0);
  ASSERT_EQ(ozr_sparse_order_i8(matrix), 0);
  EXPECT_EQ(col_index[0], 0);
  EXPECT_EQ(values[0], 2);
  ozr_sparse_destroy_i8(matrix);
  EXPECT_EQ(watch.live_blocks(), 0);
}

}  // namespace
