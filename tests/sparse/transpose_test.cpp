/*
 * Transposes matrices through the public functions and then reads the arrays that the handle keeps
 * in transposed_storage. A handle holds on to its transpose, and a later call with another
 * operation adds values to the same indices, so the order of calls on one handle matters. Where
 * results for several budgets are compared, each budget therefore gets a handle of its own. The
 * remaining tests use tiny matrices whose transposes can be worked out by hand, along with empty,
 * pattern-only and refused input.
 */
#include "src/sparse/transpose.h"

#include "tests/sparse/matrices.h"

namespace {

using namespace ozr::test;
using namespace ozr::sparse;
using ozr::operation;

// Copies the three arrays, so the result can be compared after its handle is gone. The starts are
// read as one array of lines + 1 numbers, which requires rows without gaps. Each entry brings
// entry_size values: 3 entries of size 4 give 12.
template <class T, class I>
auto contents(const storage<I>& matrix, storage_format format) {
  const row_view<I> lines(format, matrix);
  const T* const values = static_cast<const T*>(matrix.values);
  return std::make_tuple(std::vector<I>(matrix.row_start, matrix.row_start + lines.lines + 1),
                         std::vector<I>(matrix.col_index, matrix.col_index + lines.total()),
                         std::vector<T>(values, values + lines.total() * lines.entry_size));
}

// The same arrays, bit for bit, whatever the number of threads and the order of the source.
TEST(Transpose, IsSortedAndTheSameForEveryBudget) {
  using T = double;
  using I = std::int32_t;
  const dense<T> model = random_matrix<T>(600, 100, 30, 6);
  for (const form& how : all_forms()) {
    if (how.format == storage_format::coo) continue;
    SCOPED_TRACE(testing::Message() << how);
    // The call inside decltype is never carried out; it only names the type of the tuple.
    std::optional<decltype(contents<T, I>({}, how.format))> expected;
    for (const int budget : budgets) {
      const budget_scope threads(budget);
      const held_matrix<T, I> matrix(model, how);
      ASSERT_EQ(ozr_sparse_transposeMatrix_i4(matrix, OZR_SPARSE_TRANSPOSED), OZR_SPARSE_SUCCESS);
      const storage<I>& transposed = *matrix->transposed_storage;
      EXPECT_EQ(transposed.rows, matrix->storage->columns);
      EXPECT_EQ(transposed.nnz, matrix->storage->nnz);
      EXPECT_EQ(transposed.layout_code, matrix->storage->layout_code);
      const auto found = contents<T, I>(transposed, how.format);
      // The first budget supplies the arrays that all later ones must reproduce.
      if (!expected) expected = found;
      EXPECT_EQ(found, *expected) << budget;
      const std::vector<I>&start = std::get<0>(found), &index = std::get<1>(found);
      for (std::size_t line = 0; line + 1 < start.size(); ++line) {
        // The starts count from the base, so it is subtracted to get positions in the vector. With
        // base 1, starts of 1 and 3 delimit positions 0 and 1.
        EXPECT_TRUE(std::is_sorted(index.begin() + start[line] - how.base,
                                   index.begin() + start[line + 1] - how.base));
      }
    }
  }
}

// One set of indices with both kinds of values, in either order of asking. Conjugation turns 0 into -0.
TEST(Transpose, AddsTheValuesThatAnotherOperationNeeds) {
  using T = ozr_complex16;
  // One row with (1, 2) in column 1 and (3, 0) in column 0. Sorted by column, the transpose holds
  // (3, 0) first and (1, 2) second, hence the index 1 in the checks below.
  std::int64_t row_start[] = {0, 2}, col_index[] = {1, 0};
  T values[] = {{1, 2}, {3, 0}};
  for (const auto& [first, second] : {std::pair(11, 12), std::pair(12, 11)}) {
    ozr_sparse_matrix_i8* matrix = nullptr;
    ASSERT_EQ(ozr_sparse_z_create_csr_i8(&matrix, 0, 1, 2, row_start, row_start + 1, col_index, values), 0);
    ASSERT_EQ(ozr_sparse_transposeMatrix_i8(matrix, first), 0);
    const storage<std::int64_t>& transposed = *matrix->transposed_storage;
    EXPECT_EQ(transposed.values != nullptr, first == 11);
    EXPECT_EQ(transposed.conj_values != nullptr, first == 12);
    // The address is kept to show that the second call fills in values without building the
    // indices again.
    const std::int64_t* const indices = transposed.col_index;
    ASSERT_EQ(ozr_sparse_transposeMatrix_i8(matrix, second), 0);
    EXPECT_EQ(transposed.col_index, indices);
    const T* const plain = static_cast<T*>(transposed.values);
    const T* const conjugated = static_cast<T*>(transposed.conj_values);
    EXPECT_EQ(plain[1], T(1, 2));
    EXPECT_EQ(conjugated[1], T(1, -2));
    // Comparing with == can't tell -0 from 0, so the sign bit is read.
    EXPECT_TRUE(std::signbit(conjugated[0].imag()));
    ozr_sparse_destroy_i8(matrix);
  }
}

// Column 1 occurs twice in the row, with value 1 and later 3. In the transpose both fall into row
// 1, and the later one comes first: 2 for row 0, then 3 and 1.
TEST(Transpose, TurnsTheOrderOfRepeatedEntries) {
  std::int32_t row_start[] = {0, 3}, col_index[] = {1, 0, 1};
  double values[] = {1, 2, 3};
  ozr_sparse_matrix_i4* matrix = nullptr;
  ASSERT_EQ(ozr_sparse_d_create_csr_i4(&matrix, 0, 1, 2, row_start, row_start + 1, col_index, values), 0);
  ASSERT_EQ(ozr_sparse_transposeMatrix_i4(matrix, OZR_SPARSE_TRANSPOSED), 0);
  const double* const turned = static_cast<double*>(matrix->transposed_storage->values);
  EXPECT_EQ(std::vector(turned, turned + 3), (std::vector<double>{2, 3, 1}));
  ozr_sparse_destroy_i4(matrix);
}

TEST(Transpose, TakesEmptyMatricesAndPatternsAndRefusesTheRest) {
  std::int64_t row_start[] = {1, 2, 3}, col_index[] = {2, 1};
  ozr_sparse_matrix_i8* matrix = nullptr;
  ASSERT_EQ(ozr_sparse_d_create_csr_i8(&matrix, 1, 0, 3, nullptr, nullptr, nullptr, nullptr), 0);
  ASSERT_EQ(ozr_sparse_transposeMatrix_i8(matrix, OZR_SPARSE_TRANSPOSED), 0);
  const std::int64_t* const start = matrix->transposed_storage->row_start;
  // Three empty rows still need four starts, each equal to the base of 1.
  EXPECT_EQ(std::vector(start, start + 4), (std::vector<std::int64_t>{1, 1, 1, 1}));
  ozr_sparse_destroy_i8(matrix);

  ASSERT_EQ(ozr_sparse_z_create_csr_i8(&matrix, 1, 2, 2, row_start, row_start + 1, col_index, nullptr), 0);
  // A pattern without values accepts both operations, and the transpose has no values either.
  for (const int op : {11, 12}) EXPECT_EQ(ozr_sparse_transposeMatrix_i8(matrix, op), 0);
  EXPECT_EQ(matrix->transposed_storage->col_index[0], 2);
  EXPECT_EQ(matrix->transposed_storage->values, nullptr);
  ozr_sparse_destroy_i8(matrix);

  // The caller has spoiled the arrays since the handle was made.
  ASSERT_EQ(ozr_sparse_d_create_csr_i8(&matrix, 1, 2, 2, row_start, row_start + 1, col_index, nullptr), 0);
  // With base 1 and two columns, 3 is out of range. The transpose has to notice this by itself and
  // leave nothing in the handle.
  col_index[1] = 3;
  EXPECT_EQ(ozr_sparse_transposeMatrix_i8(matrix, OZR_SPARSE_TRANSPOSED), OZR_SPARSE_INVALID);
  EXPECT_EQ(matrix->transposed_storage, nullptr);
  matrix->elements = element_code{4};
  // The column is still out of range, yet the status differs, so the element type is judged before
  // the indices.
  EXPECT_EQ(ozr_sparse_transposeMatrix_i8(matrix, OZR_SPARSE_TRANSPOSED), OZR_SPARSE_UNSUPPORTED);
  ozr_sparse_destroy_i8(matrix);

  const held_matrix<double, std::int64_t> coo(dense<double>(2, 2), {.format = storage_format::coo});
  EXPECT_EQ(ozr_sparse_transposeMatrix_i8(coo, OZR_SPARSE_TRANSPOSED), OZR_SPARSE_UNSUPPORTED);
}

}  // namespace
