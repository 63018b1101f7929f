/*
 * Completes a matrix from one of its triangles and prepares its diagonal for solves, then compares
 * both with small models. For triangles, a random model becomes a handle, ensure_triangle or
 * ensure_hermitian builds the full copy, and as_dense turns it back for comparison with what
 * completed computes directly. For diagonals, ensure_diagonal adds positions, reciprocals or block
 * factors to a record on the storage. Copies and records stay in the handle and build on each
 * other, so several tests vary the order of the calls on one handle.
 */
#include "src/sparse/triangle.h"

#include "src/sparse/diagonal.h"
#include "src/sparse/storage.h"
#include "src/sparse/values.h"
#include "tests/sparse/matrices.h"

namespace {

using namespace ozr::test;
using namespace ozr::sparse;
using ozr::conjugate;

// The matrix that one triangle of the model stands for. With unit blocks, those on the diagonal that hold
// nothing are the identity.
template <class T>
dense<T> completed(const dense<T>& model, bool lower, bool hermitian, std::int64_t unit_blocks = 0) {
  // Values are read from the model and written to the copy, so no mirrored element is ever taken
  // from one already replaced.
  dense<T> result = model;
  for (std::int64_t i = 0; i < model.rows; ++i) {
    for (std::int64_t j = 0; j < model.columns; ++j) {
      // With lower set, element (0, 2) is replaced by (2, 0), conjugated if Hermitian. The
      // diagonal matches neither condition and stays as stored, even when it is complex.
      if (lower ? j > i : j < i) result(i, j) = hermitian ? conjugate(model(j, i)) : model(j, i);
    }
    if (unit_blocks == 0) continue;
    // With blocks of 2, row 3 belongs to the block that starts at 2. The loop over k visits all
    // its elements, as k / 2 is the row and k % 2 the column inside the block.
    const std::int64_t first = i - i % unit_blocks;
    bool is_empty = true;
    for (std::int64_t k = 0; k < unit_blocks * unit_blocks; ++k) {
      is_empty = is_empty && model(first + k / unit_blocks, first + k % unit_blocks) == T{};
    }
    // Each row sets its own 1, so an empty block becomes the identity after all its rows. A block
    // with a single nonzero element stays as it is.
    if (is_empty) result(i, i) = T{1};
  }
  return result;
}

// Takes the values separately from the copy, because the Hermitian values come through a pointer
// of their own while the indices are shared.
template <class T, class I>
dense<T> as_dense(storage_format format, const storage<I>& copy, const T* values) {
  const row_view<I> rows(format, copy);
  const std::int64_t n = rows.block_size;
  dense<T> result(rows.lines * n, rows.width * n);
  for (std::int64_t row = 0; row < rows.lines; ++row) {
    for (std::int64_t p = rows.begin(row); p < rows.end(row); ++p) {
      for (std::int64_t i = 0; i < n * n; ++i) {
        // A nonzero block_layout means storage by columns. In blocks of 2, element 1 is then (1,
        // 0), otherwise (0, 1).
        const std::int64_t r = copy.block_layout ? i % n : i / n, c = copy.block_layout ? i / n : i % n;
        // Repeated entries add up instead of replacing each other.
        result(row * n + r, rows.column(p) * n + c) += values[p * n * n + i];
      }
    }
  }
  return result;
}

template <class Kind>
struct Triangle : testing::Test {};
TYPED_TEST_SUITE(Triangle, all_kinds);

TYPED_TEST(Triangle, CompletesTheMatrixFromEveryForm) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  // Some rows, and some blocks, have no diagonal entry.
  const dense<T> model = random_matrix<T>(20, 20, 6, 13);
  for (const form& how : all_forms()) {
    if (how.format != storage_format::csr && how.format != storage_format::bsr) continue;
    for (const fill_mode fill : {fill_mode::lower, fill_mode::upper}) {
      const bool lower = fill == fill_mode::lower;
      SCOPED_TRACE(testing::Message() << how << (lower ? ", lower" : ", upper"));
      const held_matrix<T, I> matrix(model, how);
      // Saved so that the checks below can show that the caller's indices weren't sorted in place.
      const std::vector<I> lent = matrix.col_index;
      ASSERT_EQ(ensure_triangle<I>(*matrix.handle, fill), status::success);
      const storage<I>& copy = *triangle_of<I>(*matrix.handle, fill);
      const row_view<I> rows(how.format, copy);
      EXPECT_EQ(copy.nnz, rows.total());
      for (std::int64_t row = 0; row < rows.lines; ++row) {
        // Columns in the copy are compared with the bare row number, so they count from 0 whatever
        // the base of the source.
        const I* const first = copy.col_index + rows.begin(row);
        EXPECT_TRUE(std::is_sorted(first, first + rows.length(row)));
        // Each row has exactly one diagonal entry, also where the model stores none; diag_pos can
        // thus point to a real position in each row.
        EXPECT_EQ(std::count(first, first + rows.length(row), row), 1);
        EXPECT_EQ(copy.col_index[copy.diagonal->diag_pos[row]], row);
      }
      EXPECT_EQ(as_dense(how.format, copy, static_cast<const T*>(copy.values)),
                completed(model, lower, false));
      EXPECT_EQ(matrix.col_index, lent);
      EXPECT_EQ(matrix->storage->sorted, 0);

      // The other kind of diagonal, back and forth.
      for (const diagonal_kind diagonal :
           {diagonal_kind::stored, diagonal_kind::unit, diagonal_kind::stored}) {
        // An empty diagonal block reads as the identity for a unit diagonal and as zero for a
        // stored one. The return to stored in the third round would reveal a 1 left over from the
        // second.
        const T* values = nullptr;
        ASSERT_EQ((ensure_hermitian<T, I>(*matrix.handle, fill, diagonal, values)), status::success);
        const bool unit = diagonal == diagonal_kind::unit;
        EXPECT_EQ(as_dense(how.format, copy, values),
                  completed(model, lower, true, unit ? how.block_size : 0));
      }

      // Other callers may be reading the copy, so it stays while the values do.
      read_values_anew<I>(*matrix.handle);
      ASSERT_EQ(ensure_triangle<I>(*matrix.handle, fill), status::success);
      EXPECT_EQ(triangle_of<I>(*matrix.handle, fill), &copy);
    }
  }
}

TEST(Triangle, IsTheSameForEveryBudget) {
  using I = std::int64_t;
  const dense<double> model = random_matrix<double>(400, 400, 60, 14);
  std::vector<I> expected;
  for (const int budget : budgets) {
    const budget_scope threads(budget);
    // A new handle for each budget, since an existing one would answer with the copy it already
    // holds.
    const held_matrix<double, I> matrix(model, {});
    ASSERT_EQ(ensure_triangle<I>(*matrix.handle, fill_mode::upper), status::success);
    const storage<I>& copy = *matrix->upper_storage;
    const std::vector<I> found(copy.col_index, copy.col_index + copy.nnz);
    if (expected.empty()) expected = found;
    EXPECT_EQ(found, expected);
    EXPECT_EQ(as_dense(storage_format::csr, copy, static_cast<const double*>(copy.values)),
              completed(model, false, false));
  }
}

// Row 0 stores its diagonal twice, row 1 an entry beside it.
TEST(Triangle, AddsRepeatedDiagonalEntriesAndKeepsTheOthers) {
  // Row 0 holds 1 and 2 at its diagonal, which merge into 3. Row 1 holds 3 and 5 in column 0
  // beside the diagonal 4. These two stay separate entries and are mirrored as two, so the dense
  // matrix has 3 + 5 = 8 on both sides.
  std::int32_t row_start[] = {0, 2, 5}, col_index[] = {0, 0, 0, 1, 0};
  double values[] = {1, 2, 3, 4, 5};
  ozr_sparse_matrix_i4* matrix = nullptr;
  ASSERT_EQ(ozr_sparse_d_create_csr_i4(&matrix, 0, 2, 2, row_start, row_start + 1, col_index, values), 0);
  ASSERT_EQ(ensure_triangle<std::int32_t>(*matrix, fill_mode::lower), status::success);
  const storage<std::int32_t>& copy = *matrix->lower_storage;
  EXPECT_EQ(std::vector(copy.col_index, copy.col_index + copy.nnz), (std::vector{0, 1, 1, 0, 0, 1}));
  EXPECT_EQ(static_cast<double*>(copy.values)[0], 3);
  EXPECT_EQ(as_dense(storage_format::csr, copy, static_cast<const double*>(copy.values)).elements,
            (std::vector<double>{3, 8, 8, 4}));
  ozr_sparse_destroy_i4(matrix);
}

TEST(Triangle, RefusesWhatIsNotSquare) {
  const held_matrix<double, std::int64_t> matrix(dense<double>(2, 3), {});
  EXPECT_EQ(ensure_triangle<std::int64_t>(*matrix.handle, fill_mode::lower), status::unsupported);
  // A refusal leaves no half-made copy in the handle.
  EXPECT_EQ(matrix->lower_storage, nullptr);
}

constexpr descriptor unit_lower = {matrix_type::triangular, fill_mode::lower, diagonal_kind::unit};
constexpr descriptor stored_upper = {matrix_type::triangular, fill_mode::upper, diagonal_kind::stored};

// Both halves of an LU factorisation in one handle, asked for in either order, before or after a copy of
// a triangle.
TEST(Diagonal, ServesEveryKindOfCallInAnyOrder) {
  using I = std::int64_t;
  dense<double> model = random_matrix<double>(300, 300, 40, 15);
  // Powers of two have exact reciprocals, so the checks for 0.5 and 0.25 can ask for equality.
  for (std::int64_t i = 0; i < model.rows; ++i) model(i, i) = i % 2 ? 2 : 4;
  for (const bool stored_first : {false, true}) {
    for (const int budget : budgets) {
      const budget_scope threads(budget);
      const held_matrix<double, I> matrix(model, {.base = 1, .has_gaps = true});
      storage<I>& own = *matrix->storage;
      if (!stored_first) {
        ASSERT_EQ(ensure_triangle<I>(*matrix.handle, fill_mode::lower), status::success);
      }
      // The two descriptors name the opposite halves. The second call must extend the record
      // without losing what the first one found.
      ASSERT_EQ(ensure_diagonal<I>(*matrix.handle, own, stored_first ? stored_upper : unit_lower),
                status::success);
      ASSERT_EQ(ensure_diagonal<I>(*matrix.handle, own, stored_first ? unit_lower : stored_upper),
                status::success);
      const diagonal_record<I>& record = *own.diagonal;
      const row_view<I> rows(*matrix.handle);
      const double* const inverse = static_cast<double*>(record.inv_diag);
      for (std::int64_t row = 0; row < 300; ++row) {
        const I p = record.diag_pos[row];
        ASSERT_EQ(rows.column(p), row);
        // The diagonal entry separates the halves: the lower part ends right before position p and
        // the upper part begins at p + 1.
        EXPECT_EQ(record.lower_end[row], p);
        EXPECT_EQ(record.upper_start[row], p + 1);
        EXPECT_EQ(inverse[row], row % 2 ? 0.5 : 0.25);
      }
      EXPECT_TRUE(can_divide_by_diagonal(own, stored_upper));
      if (stored_first) {
        ASSERT_EQ(ensure_triangle<I>(*matrix.handle, fill_mode::lower), status::success);
      }
      // The copy of the triangle refers to the same reciprocals, whether it was made before or
      // after them.
      EXPECT_EQ(matrix->lower_storage->diagonal->inv_diag, record.inv_diag);

      // Replaced arrays take the positions along.
      ASSERT_EQ(take_own_arrays<I>(*matrix.handle), status::success);
      // This needs a new view, since the earlier one was made for the arrays just replaced. Row
      // 299 is the last, so a shift in any row before it would show in its position.
      EXPECT_EQ(row_view<I>(*matrix.handle).column(record.diag_pos[299]), 299);
    }
  }
}

TEST(Diagonal, CountsWhatNoSolveCanDivideBy) {
  struct example {
    const char* what;
    std::int64_t block_size;
    matrix_type type;
    std::vector<double> elements;  // of two diagonal blocks; the second one isn't stored when it is missing
    bool solvable;
  };
  using enum matrix_type;
  // The block {0, 1, 1, 0} has determinant -1 and can be solved as a whole, but as single elements
  // its diagonal is zero. The block {1, 2, 2, 4} has determinant 4 - 4 = 0. A negative zero counts
  // as zero.
  const example examples[] = {
      {"regular", 1, triangular, {2, 3}, true},
      {"a zero", 1, triangular, {2, -0.0}, false},
      {"missing", 1, triangular, {2}, false},
      {"zeros on the diagonal of a regular block", 2, block_triangular, {0, 1, 1, 0, 1, 0, 0, 1}, true},
      {"the same, taken as elements", 2, triangular, {0, 1, 1, 0, 1, 0, 0, 1}, false},
      {"a singular block", 2, block_diagonal, {1, 2, 2, 4, 1, 0, 0, 1}, false},
  };
  for (const example& one : examples) {
    SCOPED_TRACE(one.what);
    std::vector<double> values = one.elements;
    // Eight values in blocks of 2 are two blocks. A single value with block size 1 gives row
    // starts 0, 1, 1, so the second row is empty.
    const std::int32_t stored = static_cast<std::int32_t>(values.size() / (one.block_size * one.block_size));
    std::int32_t row_start[] = {0, 1, stored}, col_index[] = {0, 1};
    ozr_sparse_matrix_i4* matrix = nullptr;
    ASSERT_EQ(ozr_sparse_d_create_bsr_i4(&matrix, 0, 101, 2, 2, static_cast<std::int32_t>(one.block_size),
                                         row_start, row_start + 1, col_index, values.data()),
              0);
    storage<std::int32_t>& own = *matrix->storage;
    // What one type finds doesn't count for the others.
    for (const matrix_type type : {block_diagonal, triangular, one.type}) {
      const descriptor how = {type, fill_mode::lower, diagonal_kind::stored};
      // All the calls add to one record, and the type that is asked about comes last.
      ASSERT_EQ(ensure_diagonal<std::int32_t>(*matrix, own, how), status::success);
    }
    EXPECT_EQ(can_divide_by_diagonal(own, {one.type, fill_mode::lower, diagonal_kind::stored}), one.solvable);
    ozr_sparse_destroy_i4(matrix);
  }
}

// Whatever the layout of the blocks, the factors are those of the block itself, column by column.
TEST(Diagonal, FactorsTheRealBlock) {
  for (const std::int32_t layout : {OZR_SPARSE_ROW_MAJOR, OZR_SPARSE_COLUMN_MAJOR}) {
    std::int64_t row_start[] = {0, 1}, col_index[] = {0};
    // Both arrays describe the block with rows (4, 2) and (1, 3). Elimination gives the factor 1 /
    // 4 = 0.25 and the remainder 3 - 0.25 * 2 = 2.5. Mistaking one layout for the other would give
    // 0.5 and 1 in the middle.
    double by_rows[] = {4, 2, 1, 3}, by_columns[] = {4, 1, 2, 3};
    ozr_sparse_matrix_i8* matrix = nullptr;
    ASSERT_EQ(ozr_sparse_d_create_bsr_i8(&matrix, 0, layout, 1, 1, 2, row_start, row_start + 1, col_index,
                                         layout == OZR_SPARSE_ROW_MAJOR ? by_rows : by_columns),
              0);
    const descriptor how = {matrix_type::block_diagonal, fill_mode::full, diagonal_kind::stored};
    ASSERT_EQ(ensure_diagonal<std::int64_t>(*matrix, *matrix->storage, how), status::success);
    const double* const factors = static_cast<double*>(matrix->storage->diagonal->block_lu);
    EXPECT_EQ(std::vector(factors, factors + 4), (std::vector<double>{4, 0.25, 2, 2.5}));
    // No rows are exchanged, since 4 is larger than 1. The second pivot is 2, so pivots count from
    // 1.
    EXPECT_EQ(matrix->storage->diagonal->block_pivots[1], 2);
    ozr_sparse_destroy_i8(matrix);
  }
}

}  // namespace
