/*
 * Checks the conversions between the storage forms of sparse matrices, among them coordinates to
 * CSR, blocks to other sizes or layouts, and plain arrays to blocks and back. Most tests build a
 * matrix from a dense model, convert it, read the result back as dense and demand exact equality,
 * since values are moved and not computed. Small arrays written by hand cover the order of sums
 * and the error codes. Arrays and handles that a conversion creates belong to the test, which
 * frees them.
 */
#include "src/sparse/convert.h"

#include "tests/sparse/matrices.h"

namespace {

using namespace ozr::test;
using namespace ozr::sparse;
using ozr::operation;

template <class Kind>
struct Convert : testing::Test {};
TYPED_TEST_SUITE(Convert, all_kinds);

// Rows that need sorting, repeated entries, an empty row. Sums go from left to right: another order
// rounds otherwise.
TEST(CooToCsr, SortsRowsAndAddsRepeatedEntriesInOrder) {
  std::int32_t rows[] = {3, 1, 3, 1, 1, 3, 1}, columns[] = {2, 4, 1, 1, 4, 2, 4};
  // Row 1 has 1e16, 1 and -1e16 in column 4. From left to right, 1e16 + 1 rounds back to 1e16 and
  // the sum is 0; adding the 1 last would give 1. The zero stays as an entry, so seven entries
  // become four, with 5 + 8 = 13 in row 3.
  double values[] = {5, 1e16, 6, 7, 1, 8, -1e16};
  ozr_sparse_matrix_i4* matrix = nullptr;
  ASSERT_EQ(ozr_sparse_d_create_coo_i4(&matrix, 1, 3, 4, 7, rows, columns, values), 0);
  std::int32_t *row_start = nullptr, *col_index = nullptr;
  double* sums = nullptr;
  ASSERT_EQ(ozr_sparse_d_convert_coo_to_csr_i4(matrix, &row_start, &col_index, &sums), 0);
  EXPECT_EQ(std::vector(row_start, row_start + 4), (std::vector{1, 3, 3, 5}));
  EXPECT_EQ(std::vector(col_index, col_index + 4), (std::vector{1, 4, 1, 2}));
  EXPECT_EQ(std::vector(sums, sums + 4), (std::vector<double>{7, 0, 6, 13}));
  // The three arrays are separate allocations that do not go away with the handle, so each is
  // freed by itself.
  for (void* block :
       {static_cast<void*>(row_start), static_cast<void*>(col_index), static_cast<void*>(sums)}) {
    ozr_serv_free(block);
  }
  ozr_sparse_destroy_i4(matrix);
}

TYPED_TEST(Convert, GivesTheCsrArraysOfCoordinates) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  const dense<T> model = random_matrix<T>(9, 7, 3, 17);
  const held_matrix<T, I> matrix(model, {.format = storage_format::coo, .base = 1});
  I *row_start = nullptr, *col_index = nullptr;
  T* values = nullptr;
  ASSERT_EQ((calls<T, I>::coo_to_csr(matrix, &row_start, &col_index, &values)), OZR_SPARSE_SUCCESS);
  EXPECT_EQ((as_dense(9, 7, row_start, col_index, values, 1)), model);
  for (void* block :
       {static_cast<void*>(row_start), static_cast<void*>(col_index), static_cast<void*>(values)}) {
    ozr_serv_free(block);
  }
}

TYPED_TEST(Convert, GivesLinesWithGapsArraysOfTheirOwn) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  const dense<T> model = random_matrix<T>(12, 20, 5, 7);
  for (const form& how : all_forms()) {
    if (how.format == storage_format::coo) continue;
    SCOPED_TRACE(testing::Message() << how);
    held_matrix<T, I> matrix(model, how);
    const storage<I>& own = *matrix->storage;
    ASSERT_EQ(call::compact(matrix), OZR_SPARSE_SUCCESS);
    // Compacting gives the handle arrays of its own just where there were gaps to close; otherwise
    // it keeps using those it was made from.
    EXPECT_EQ(own.owns_arrays, how.has_gaps);
    ASSERT_EQ(call::own_arrays(matrix), OZR_SPARSE_SUCCESS);
    EXPECT_EQ(own.owns_arrays, 1);
    EXPECT_EQ(own.three_array, 1);
    EXPECT_EQ(own.row_end, own.row_start + 1);
    // Spoiling the arrays of the test comes after own_arrays on purpose: a handle that still
    // referred to them would now read NaN instead of the model.
    std::fill(matrix.values.begin(), matrix.values.end(), not_a_number<T>());
    EXPECT_EQ((as_dense<T, I>(matrix)), model);
  }
}

TYPED_TEST(Convert, ChangesTheBlockSizeAndTheLayout) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  const dense<T> model = random_matrix<T>(12, 24, 3, 8);
  for (const std::int64_t block_size : {1, 2, 4}) {
    for (const std::int32_t layout : {OZR_SPARSE_ROW_MAJOR, OZR_SPARSE_COLUMN_MAJOR}) {
      const form how = {storage_format::bsr, 1, layout, block_size, block_size == 2};
      const held_matrix<T, I> matrix(model, how);
      for (const I new_size : {1, 2, 4, 12}) {
        for (const std::int32_t new_layout : {OZR_SPARSE_ROW_MAJOR, OZR_SPARSE_COLUMN_MAJOR}) {
          SCOPED_TRACE(testing::Message()
                       << how << ", " << block_size << " to " << new_size << " in " << new_layout);
          typename call::matrix* resized = nullptr;
          ASSERT_EQ(call::resize_blocks(matrix, new_size, new_layout, 10, &resized), 0);
          const storage<I>& made = *resized->storage;
          EXPECT_EQ(made.block_size, new_size);
          EXPECT_EQ(made.block_layout, new_layout == OZR_SPARSE_COLUMN_MAJOR);
          for (I row = 0; row < made.rows; ++row) {
            // The matrix has base 1, so both the row starts and the row ends need 1 taken off to
            // become positions in col_index.
            EXPECT_TRUE(std::is_sorted(made.col_index + made.row_start[row] - 1,
                                       made.col_index + made.row_end[row] - 1));
          }
          EXPECT_EQ((as_dense<T, I>(resized)), model);
          call::destroy(resized);
        }
      }
    }
  }
}

TEST(ResizeBlocks, TellsWhySizesDontGoTogether) {
  std::int64_t row_start[] = {0, 2, 2, 2}, col_index[] = {1, 1};
  double values[8] = {};
  ozr_sparse_matrix_i8 *matrix = nullptr, *result = nullptr;
  ASSERT_EQ(ozr_sparse_d_create_bsr_i8(&matrix, 0, 101, 3, 4, 2, row_start, row_start + 1, col_index, values),
            0);
  const auto resized = [&](std::int64_t size) {
    return ozr_sparse_d_bsrbsr_i8(matrix, size, 101, 10, &result);
  };
  EXPECT_EQ(resized(0), -9);
  // The blocks have size 2, and 3 neither divides 2 nor is a multiple of it. It is refused for
  // that, although the 6 rows could be split into threes.
  EXPECT_EQ(resized(3), -9);
  EXPECT_EQ(resized(4), -10);  // 3 block rows
  EXPECT_EQ(resized(2), -20);  // a column twice in one row
  EXPECT_EQ(result, nullptr);
  ASSERT_EQ(resized(1), 0);  // carried through
  // Both 2 by 2 blocks are split into single elements, 2 * 4 = 8. Blocks in the same place are not
  // added up, or there would be 4.
  EXPECT_EQ(result->storage->nnz, 8);
  ozr_sparse_destroy_i8(result);
  ozr_sparse_destroy_i8(matrix);
}

TYPED_TEST(Convert, TransposesBlocksIntoANewHandle) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  const dense<T> model = random_matrix<T>(8, 14, 4, 9);
  for (const form& how : all_forms()) {
    if (how.format != storage_format::bsr) continue;
    SCOPED_TRACE(testing::Message() << how);
    const held_matrix<T, I> matrix(model, how);
    for (const operation op : {operation::transposed, operation::conj_transposed}) {
      typename call::matrix* transposed = nullptr;
      ASSERT_EQ(call::transpose_bsr(matrix, 0, 0, static_cast<int>(op), &transposed), OZR_SPARSE_SUCCESS);
      EXPECT_EQ(transposed->storage->block_layout, matrix->storage->block_layout);
      EXPECT_EQ((as_dense<T, I>(transposed)), model.under(op));
      call::destroy(transposed);
    }
  }
}

// More block columns than block rows, a last block row that isn't full, and room between the blocks.
TYPED_TEST(Convert, TurnsPlainArraysIntoBlocksAndBack) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  const dense<T> model = random_matrix<T>(5, 18, 5, 10);
  // 5 rows in blocks of 2 need 3 block rows, the last one half empty. A block has 4 elements, so a
  // stride of 5 leaves one unused element after each.
  const I rows = 5, block_rows = 3, size = 2, stride = 5;
  for (const I base : {0, 1}) {
    for (const I layout : {0, 1}) {
      held_matrix<T, I> csr(model, {.base = static_cast<std::int32_t>(base)});
      std::vector<I> starts(block_rows + 1);
      // The first option is 0 for plain arrays to blocks and 1 for the way back; then come the
      // base, the layout and whether the way back skips zeros. The last is -1 to count and 1 to
      // fill. The lambda below refers to this array, so later changes act on the next call.
      I options[] = {0, base, layout, 0, 0, -1};
      const auto convert = [&](std::vector<I>& row_start, std::vector<I>& col_index, std::vector<T>& values,
                               const I& lines, std::vector<I>& columns, std::vector<T>& blocks) {
        return call::convert_arrays(options, &lines, &size, &stride, values.data(), col_index.data(),
                                    row_start.data(), blocks.data(), columns.data(), starts.data());
      };
      std::vector<I> columns;
      std::vector<T> blocks;
      // This call only counts, so columns and blocks can still be empty. It leaves the number of
      // blocks in starts[0], from which both are sized before the second call fills them and puts
      // the row starts into starts.
      ASSERT_EQ(convert(csr.row_start, csr.col_index, csr.values, rows, columns, blocks), OZR_SPARSE_SUCCESS);
      columns.resize(starts[0]);
      // NaN reveals elements that are never written: all 4 of a block must be filled, zeros
      // included, while the fifth must not be read on the way back.
      blocks.resize(starts[0] * stride, not_a_number<T>());
      options[5] = 1;
      ASSERT_EQ(convert(csr.row_start, csr.col_index, csr.values, rows, columns, blocks), OZR_SPARSE_SUCCESS);
      for (I row = 0; row < block_rows; ++row) {
        EXPECT_TRUE(
            std::is_sorted(columns.begin() + starts[row] - base, columns.begin() + starts[row + 1] - base));
      }
      for (const I skips_zeros : {0, 1}) {
        options[0] = 1;
        options[3] = skips_zeros;
        const std::size_t most = columns.size() * size * size;
        // Whole block rows come back, so there are 6 rows and 7 starts, although the model has 5.
        // The last row is padding, which as_dense is not asked to read.
        std::vector<I> row_start(block_rows * size + 1), col_index(most);
        std::vector<T> values(most);
        ASSERT_EQ(convert(row_start, col_index, values, block_rows, columns, blocks), OZR_SPARSE_SUCCESS);
        const std::size_t entries = row_start.back() - base;
        EXPECT_EQ(entries, skips_zeros ? csr.values.size() : most);
        EXPECT_EQ((as_dense(5, 18, row_start.data(), col_index.data(), values.data(), base)), model);
      }
    }
  }
}

TEST(ConvertArrays, RefusesBlocksThatDontFitAndColumnsBelowTheBase) {
  // The base is 1, so column 0 lies below it. The last option is -1, so the calls only count, and
  // the null pointers for values, blocks and columns are not needed.
  std::int64_t row_start[] = {1, 2}, col_index[] = {0}, starts[] = {-5, -5};
  const std::int64_t count[] = {0, 1, 0, 0, 0, -1}, rows = 1;
  const auto status = [&](std::int64_t size, std::int64_t stride) {
    return ozr_sparse_d_csrbsr_i8(count, &rows, &size, &stride, nullptr, col_index, row_start, nullptr,
                                  nullptr, starts);
  };
  EXPECT_EQ(status(0, 4), OZR_SPARSE_INVALID);
  // A stride of 3 is less than the 4 elements of a block. The next call has a size and stride that
  // fit, which leaves the column as the reason to refuse.
  EXPECT_EQ(status(2, 3), OZR_SPARSE_INVALID);
  EXPECT_EQ(status(2, 4), OZR_SPARSE_INVALID);
  EXPECT_EQ(starts[0], -5);
}

TEST(Conversions, RefuseHandlesOfOtherElements) {
  using I = std::int32_t;
  using call = calls<ozr_complex16, I>;
  const dense<float> model = random_matrix<float>(4, 4, 2, 1);
  for (const form& how : all_forms()) {
    SCOPED_TRACE(testing::Message() << how);
    const held_matrix<float, I> matrix(model, how);
    EXPECT_EQ((exported<ozr_complex16, I>(matrix, operation::plain).status), OZR_SPARSE_INVALID);
    I *row_start = nullptr, *col_index = nullptr;
    ozr_complex16* values = nullptr;
    call::matrix* made = nullptr;
    // Each conversion is tried just with the format it takes, so that the refusal comes from the
    // element type and not from the format.
    if (how.format == storage_format::coo) {
      EXPECT_EQ(call::coo_to_csr(matrix, &row_start, &col_index, &values), OZR_SPARSE_INVALID);
    }
    if (how.format != storage_format::bsr) continue;
    EXPECT_EQ(call::resize_blocks(matrix, 1, OZR_SPARSE_ROW_MAJOR, 0, &made), OZR_SPARSE_INVALID);
    EXPECT_EQ(call::transpose_bsr(matrix, 0, 0, OZR_SPARSE_TRANSPOSED, &made), OZR_SPARSE_INVALID);
  }
}

}  // namespace
