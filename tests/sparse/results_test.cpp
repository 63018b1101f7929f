// Products and sums of two sparse matrices.
#include <limits>
#include <map>
#include <memory>
#include <string>

#include "common/sparse/row_view.h"
#include "tests/sparse/readings.h"
#include "tests/sparse/result_arrays.h"
#include "tests/support/failures.h"

namespace {

using namespace ozr::test;
using namespace ozr::sparse;
using ozr::operation;

// Checks sparse products and sums against dense models, over the storage forms, operations and
// index bases that each call takes. Some tests hand plain arrays from stage to stage:
// result_of_stages keeps them between calls of run, and its base class frees them at the end. The
// others go through handles, where each result made has to be destroyed by the test. Apart from
// results, the tests cover what is left behind when memory is refused or arguments make no sense.
template <class T, class I>
struct result_of_stages : result_arrays<T, I> {
  int run(const held_matrix<T, I>& a, const held_matrix<T, I>& b, std::int32_t stage) {
    using call = calls<T, I>;
    // The names bind by position to the members of result_arrays, so they must follow the order of
    // declaration there. Swapping row_start and col_index would still compile, as both have the
    // same type. Being references, they let the call write to the members themselves.
    auto& [base, row_start, col_index, values] = static_cast<result_arrays<T, I>&>(*this);
    const row_view<I> left(*a.handle), right(*b.handle);
    // Only the outer sizes are passed on. That the columns of A match the rows of B is up to the
    // caller.
    const I m = a->storage->rows, n = b->storage->columns, a_base = a.how.base, b_base = b.how.base;
    // The format of A alone picks the call, so B must be stored in the same one.
    if (a.how.format == storage_format::csr) {
      return call::csr_spmm(m, n, a_base, a.values.data(), left.col_index, left.row_start, left.row_end,
                            b_base, b.values.data(), right.col_index, right.row_start, right.row_end, base,
                            &values, &col_index, &row_start, stage);
    }
    // Each operand has its own block layout, but the one block size is that of A and has to hold
    // for B too.
    return call::bsr_spmm(m, n, a_base, a.values.data(), left.col_index, left.row_start, left.row_end, b_base,
                          b.values.data(), right.col_index, right.row_start, right.row_end, base, &values,
                          &col_index, &row_start, stage, a->storage->block_layout, b->storage->block_layout,
                          a->storage->block_size);
  }

  dense<T> as_dense(const held_matrix<T, I>& a, const held_matrix<T, I>& b) const {
    const std::int64_t n = a.how.block_size;
    // Blocks of the result are read by columns only if both operands store theirs so. A mixed pair
    // gives blocks by rows.
    const bool by_columns = a->storage->block_layout && b->storage->block_layout;
    return result_arrays<T, I>::as_dense(a->rows, b->columns, n, by_columns);
  }
};

// The fixture's base holds the tuned answer for as long as a test runs, so that even these small
// matrices are shared among threads. Tests below that use plain TEST derive from testing::Test
// instead and run without it.
template <class Kind>
struct SparseResults : test_of_all_threads {};
TYPED_TEST_SUITE(SparseResults, all_kinds);

TYPED_TEST(SparseResults, ProductsComeInStages) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  const dense<T> a = random_matrix<T>(30, 20, 4, 1), b = random_matrix<T>(20, 26, 3, 2);
  // Each list is a full way to a finished result: all at once, or in two or three calls that build
  // on the arrays of the one before. Stages 92 and 94 therefore never come first.
  const std::vector<std::int32_t> sequences[] = {{90}, {91, 92}, {91, 94, 92}, {93, 92}};
  const storage_format formats[] = {storage_format::csr, storage_format::bsr};
  for (const form& left : all_forms()) {
    if (std::find(std::begin(formats), std::end(formats), left.format) == std::end(formats)) continue;
    for (const form& right : all_forms()) {
      if (right.format != left.format) continue;
      const held_matrix<T, I> held_a(a, left), held_b(b, right);
      for (const auto& stages : sequences) {
        result_of_stages<T, I> c;
        // The base of the result is the caller's choice and has to be set before the first stage.
        // The right operand may have another one.
        c.base = static_cast<I>(left.base);
        int budget = 3;  // another one in each stage
        for (const std::int32_t stage : stages) {
          SCOPED_TRACE(testing::Message() << left << " times " << right << ", stage " << stage);
          const budget_scope scope(budget);
          // Switches between 3 and 8, so the stages 91, 94, 92 run with budgets of 3, 8 and 3. A
          // later stage can't rely on the rows being split among threads as they were before.
          budget = 11 - budget;
          ASSERT_EQ(c.run(held_a, held_b, stage), 0);
          // Stage 91 yields row_start alone, 93 and 94 add the columns, and only 90 and 92 leave
          // values as well.
          EXPECT_EQ(c.col_index != nullptr, stage != 91);
          EXPECT_EQ(c.values != nullptr, stage == 90 || stage == 92);
          // Sorting is possible just here, with columns present and values still to come. Later it
          // would part the values from their columns. The last stage has to accept the new order.
          if (stage == 93 || stage == 94) c.sort_columns(held_a->rows);
        }
        ASSERT_EQ(c.as_dense(held_a, held_b), product(a, b));
      }
    }
  }
}

TYPED_TEST(SparseResults, ProductsOfHandlesEqualDenseOnes) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  const dense<T> a = random_matrix<T>(12, 8, 3, 1), b = random_matrix<T>(8, 10, 3, 2);
  for (const form& left : all_forms()) {
    if (left.format != storage_format::csr && left.format != storage_format::bsr) continue;
    for (const form& right : all_forms()) {
      if (right.format != left.format) continue;
      for (const std::int32_t op : operations) {
        SCOPED_TRACE(testing::Message() << left << " times " << right << ", operation " << op);
        typename call::matrix* c = nullptr;
        {
          // Stored so that the operation gives the model back.
          const held_matrix<T, I> held_a(a.under(operation{op}), left), held_b(b, right);
          // Set on A only. The comparison below expects the result to have taken it over.
          call::set_memory_hint(held_a, OZR_SPARSE_NO_COPIES);
          ASSERT_EQ(call::spmm(op, held_a, held_b, &c), 0);
        }
        // Both operands are destroyed by now, so this also shows that the result doesn't lean on
        // their arrays.
        EXPECT_EQ((as_dense<T, I>(c)), product(a, b));
        // The result counts from 1 only if both operands do. For example, blocks by columns with
        // bases 1 and 0 give blocks by columns with base 0, an odd pair, for which layout_code
        // must be 1.
        const form made = {left.format, left.base && right.base, std::min(left.layout, right.layout)};
        EXPECT_EQ(std::tuple(c->format, c->index_base, c->layout_code == 1, c->memory),
                  std::tuple(made.format, made.base, has_odd_blocks(made), memory_hint::no_copies));
        call::destroy(c);
      }
    }
  }
}

TEST(SparseResults, WithoutRowsOrEntriesAreResults) {
  using I = std::int64_t;
  for (const std::int64_t rows : {0, 3}) {
    // A has no rows in the first round, and three rows without an entry in the second.
    const held_matrix<double, I> a(dense<double>(rows, 4), {}), b(random_matrix<double>(4, 5, 2, 1), {});
    for (const std::int32_t stage : {90, 91, 93}) {
      result_of_stages<double, I> c;
      ASSERT_EQ(c.run(a, b, stage), 0);
      // Even without rows there is one row start. Since the base is 1 by default, 0 rows give {1}
      // and 3 rows give {1, 1, 1, 1}.
      EXPECT_EQ(std::vector<I>(c.row_start, c.row_start + rows + 1), std::vector<I>(rows + 1, 1));
    }
    ozr_sparse_matrix_i8* c = nullptr;
    ASSERT_EQ(ozr_sparse_spmm_i8(OZR_SPARSE_PLAIN, a, b, &c), 0);
    EXPECT_EQ((as_dense<double, I>(c)), dense<double>(rows, 5));
    ozr_sparse_destroy_i8(c);
  }
}

TYPED_TEST(SparseResults, SumsEqualDenseOnes) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  const dense<T> model = random_matrix<T>(12, 8, 3, 1), b = random_matrix<T>(12, 8, 3, 2);
  const T alpha = make<T>(2, 1);
  // Both forms are copies, as is_sorted is changed in them below.
  for (form left : all_forms()) {
    for (form right : all_forms()) {
      if (left.format != right.format || left.format == storage_format::coo ||
          left.format == storage_format::csc) {
        continue;
      }
      for (const bool is_sorted : {false, true}) {
        left.is_sorted = right.is_sorted = is_sorted;
        for (const std::int32_t op : operations) {
          SCOPED_TRACE(testing::Message() << left << " and " << right << ", operation " << op);
          // Only the shape is restored here, so that op(A) is 12 by 8 like B. With the conjugate
          // transpose, op(A) is the conjugate of the model, which is why the expected sum starts
          // from op_a and not from the model.
          const dense<T> a = op == OZR_SPARSE_PLAIN ? model : model.under(operation::transposed);
          const held_matrix<T, I> held_a(a, left), held_b(b, right);
          call::set_memory_hint(held_a, OZR_SPARSE_NO_COPIES);
          // Moves the class off the value that a new handle gets. Otherwise the check below would
          // also pass for a sum that had never taken it from A.
          ++held_a->processor_class;
          typename call::matrix* sum = nullptr;
          ASSERT_EQ(call::add(op, held_a, alpha, held_b, &sum), 0);
          dense<T> expected = b;
          const dense<T> op_a = a.under(operation{op});
          for (std::size_t i = 0; i < expected.elements.size(); ++i)
            expected.elements[i] += alpha * op_a.elements[i];
          EXPECT_EQ((as_dense<T, I>(sum)), expected);
          EXPECT_EQ(sum->index_base, left.base && right.base);
          ASSERT_EQ(sum->memory, memory_hint::no_copies);
          ASSERT_EQ(sum->processor_class, held_a->processor_class);
          call::destroy(sum);
        }
      }
    }
  }
}

// Entries of A stay as they are. Those of B with a column of A join the first one; others stay as well.
TEST(SparseResults, SumsKeepRepeatedColumns) {
  using I = std::int32_t;
  using call = calls<double, I>;
  struct row {
    std::vector<I> columns;
    std::vector<double> values;
  };
  // In the first case, column 1 of A holds 1 and 2, and B adds 10 and 20 to the first of them: 31
  // and 2. Column 2 is only in B and keeps both 30 and 40. There the columns of A and B ascend and
  // so do those of the sum. In the second they don't, and the columns found only in B follow after
  // all entries of A.
  const struct {
    row a, b, sum;
  } cases[] = {
      {{{1, 1, 3}, {1, 2, 3}}, {{1, 1, 2, 2}, {10, 20, 30, 40}}, {{1, 1, 2, 2, 3}, {31, 2, 30, 40, 3}}},
      {{{3, 1, 1}, {3, 1, 2}}, {{2, 1, 2, 1}, {30, 10, 40, 20}}, {{3, 1, 1, 2, 2}, {3, 31, 2, 30, 40}}}};
  for (auto [a, b, sum] : cases) {
    I a_start[] = {0, static_cast<I>(a.columns.size())}, b_start[] = {0, static_cast<I>(b.columns.size())};
    call::matrix *left = nullptr, *right = nullptr, *result = nullptr;
    // One row and four columns, counted from 0. The row ends are the row starts moved on by one.
    call::create_csr(&left, 0, 1, 4, a_start, a_start + 1, a.columns.data(), a.values.data());
    call::create_csr(&right, 0, 1, 4, b_start, b_start + 1, b.columns.data(), b.values.data());
    ASSERT_EQ(call::add(OZR_SPARSE_PLAIN, left, 1, right, &result), 0);
    const storage<I>& made = *result->storage;
    // Compares the arrays themselves, because a dense copy has one element for each place and
    // couldn't show repeated columns or their order.
    EXPECT_EQ(std::vector<I>(made.col_index, made.col_index + made.nnz), sum.columns);
    const double* const values = static_cast<const double*>(made.values);
    EXPECT_EQ(std::vector<double>(values, values + made.nnz), sum.values);
    for (call::matrix* matrix : {left, right, result}) call::destroy(matrix);
  }
}

// How rows are merged depends on those before them. What comes out mustn't, not even the sign of a zero.
TYPED_TEST(SparseResults, EqualRowsHaveEqualSums) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  // There are enough rows for each kind to come ten times running: row / 20 goes from 0 to 49. In
  // between, kinds jump about, as with row 11, which is of kind 121 % 50 = 21.
  constexpr std::int64_t kinds = 50, rows = 1000, width = 90;
  // One row ten times, then ten that differ.
  const auto kind_of = [](std::int64_t row) { return row / 10 % 2 == 0 ? row / 20 : row * row % kinds; };
  const dense<T> left = random_matrix<T>(kinds, width, 25, 1), right = random_matrix<T>(kinds, width, 8, 2);
  dense<T> a(rows, width), b(rows, width);
  for (std::int64_t i = 0; i < rows; ++i) {
    for (std::int64_t j = 0; j < width; ++j) {
      // Sevenths and thirds are mostly inexact in binary, so a different way of rounding shows up
      // in the last bits.
      a(i, j) = left(kind_of(i), j) / T(7);
      b(i, j) = right(kind_of(i), j) / T(3);
    }
    // Adding this -0 to a +0 would give +0, while storing it as it is keeps the sign. Rows merged
    // in different ways could differ in just that.
    a(i, 0) = std::numeric_limits<ozr::real_of<T>>::denorm_min();  // its product is -0
  }
  const held_matrix<T, I> held_a(a, {.is_sorted = true}), held_b(b, {.is_sorted = true});
  typename call::matrix* sum = nullptr;
  ASSERT_EQ(call::add(OZR_SPARSE_PLAIN, held_a, T(-0.3) * make<T>(1, 2), held_b, &sum), 0);
  const storage<I>& made = *sum->storage;
  const T* const values = static_cast<const T*>(made.values);
  std::map<std::int64_t, std::string> bits;
  for (std::int64_t i = 0; i < rows; ++i) {
    // Takes the bytes of the row's values, since == holds between 0 and -0.
    const std::string own(reinterpret_cast<const char*>(values + made.row_start[i]),
                          reinterpret_cast<const char*>(values + made.row_start[i + 1]));
    // The first row of a kind is stored and compared with itself. For later ones try_emplace
    // inserts nothing and returns that first row.
    ASSERT_EQ(bits.try_emplace(kind_of(i), own).first->second, own) << i;
  }
  call::destroy(sum);
}

TYPED_TEST(SparseResults, ProductsIntoDenseMatricesEqualDenseOnes) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  const dense<T> a = random_matrix<T>(6, 8, 3, 1), b = random_matrix<T>(8, 10, 3, 2),
                 old = random_matrix<T>(6, 10, 9, 3);
  for (const form& left : all_forms()) {
    for (const form& right : all_forms()) {
      // Unlike the sparse results above, dense ones can also come from two csc matrices.
      if (left.format != right.format || left.format == storage_format::coo) continue;
      for (const std::int32_t a_op : operations) {
        // Pairs each a_op with one b_op, which makes three pairs instead of nine. The remainder
        // keeps the index within operations.
        const std::int32_t b_op = operations[(a_op + 1) % 3];
        // Stored so that the operation gives the model back.
        const dense<T> stored_a = a.under(operation{a_op}), stored_b = b.under(operation{b_op});
        const held_matrix<T, I> held_a(stored_a, left), held_b(stored_b, right);
        for (const std::int32_t layout : {OZR_SPARSE_ROW_MAJOR, OZR_SPARSE_COLUMN_MAJOR}) {
          for (const T alpha : {T(1), make<T>(2, 1)}) {
            for (const T beta : {T{}, make<T>(1, 1)}) {
              SCOPED_TRACE(testing::Message() << left << " times " << right << ", operations " << a_op
                                              << " and " << b_op << ", layout " << layout);
              const bool by_rows = layout == OZR_SPARSE_ROW_MAJOR;
              // One more than needed: rows have 10 elements and columns 6. The last element lies
              // at 5 * 11 + 9 = 64 or 5 + 9 * 7 = 68, within the 80 of c.
              const std::int64_t ld = by_rows ? 11 : 7;
              const auto place = [&](std::int64_t i, std::int64_t j) {
                return by_rows ? i * ld + j : i + j * ld;
              };
              // Anything read from C with beta 0, or from the gaps between its rows or columns,
              // would turn results into NaN. The gaps must still be NaN afterwards, so close has
              // to take two NaNs as equal.
              std::vector<T> c(80, not_a_number<T>());
              for (std::int64_t i = 0; beta != T{} && i < 60; ++i) c[place(i / 10, i % 10)] = old.elements[i];
              std::vector<T> expected = c;
              // With odd blocks on either side the call is refused, and expected remains the
              // untouched copy of c.
              const int status = has_odd_blocks(left) || has_odd_blocks(right) ? OZR_SPARSE_UNSUPPORTED : 0;
              if (status == 0) {
                const dense<T> result = multiply(alpha, a, b, beta, old);
                for (std::int64_t i = 0; i < 60; ++i) expected[place(i / 10, i % 10)] = result.elements[i];
              }
              ASSERT_EQ(call::sp2md(a_op, general, held_a, b_op, general, held_b, alpha, beta, c.data(),
                                    layout, static_cast<I>(ld)),
                        status);
              ASSERT_TRUE(close(c, expected, 0));
            }
          }
        }
      }
    }
  }
}

// Plain arrays come unchecked but for the room that C has.
TEST(SparseResults, DenseResultsOfArraysNeedRoom) {
  using call = calls<double, std::int32_t>;
  // The matrix is {0, 2; 3, 0}, and its square is {6, 0; 0, 6}, the same by rows and by columns.
  std::int32_t start[] = {0, 1, 2}, columns[] = {1, 0};
  double values[] = {2, 3};
  // Takes c by value, so each call starts from its own array and returns what became of it.
  const auto square = [&](std::int32_t m, std::vector<double> c, std::int32_t layout, std::int32_t ldc) {
    const int status = call::csr_spmmd(m, 2, 0, values, columns, start, start + 1, 0, values, columns, start,
                                       start + 1, c.data(), layout, ldc, 1, 0);
    return std::pair(status, c);
  };
  for (const std::int32_t layout : {OZR_SPARSE_ROW_MAJOR, OZR_SPARSE_COLUMN_MAJOR}) {
    // With ldc 3 the two lines start at 0 and 3, and the 9 between them must survive.
    EXPECT_EQ(square(2, {9, 9, 9, 9, 9}, layout, 3), std::pair(0, std::vector<double>{6, 0, 9, 0, 6}));
    EXPECT_EQ(square(2, {9, 9, 9, 9}, layout, 1), std::pair(3, std::vector<double>{9, 9, 9, 9}));
    // With no rows there is nothing to write, and even ldc 0 is accepted.
    EXPECT_EQ(square(0, {9}, layout, 0), std::pair(0, std::vector<double>{9}));
  }
}

// Whatever fails, all arrays are gone, also those that an earlier stage had made.
TEST(SparseResults, RefusedMemoryLeavesNothing) {
  using T = ozr_complex8;
  using I = std::int32_t;
  const dense<T> model = random_matrix<T>(8, 8, 3, 1);
  for (const std::int32_t first_stage : {OZR_SPARSE_WHOLE, OZR_SPARSE_COUNT, OZR_SPARSE_PATTERN}) {
    for_each_refused_allocation([&] {
      const held_matrix<T, I> a(model, {});
      result_of_stages<T, I> c;
      const auto run = [&] {
        const int status = c.run(a, a, first_stage);
        // A whole product is done after one call. Otherwise the finishing stage follows, but only
        // if the first one succeeded.
        return status != 0 || first_stage == OZR_SPARSE_WHOLE ? status : c.run(a, a, OZR_SPARSE_FINISH);
      };
      const int status = run();
      if (status != 0) {
        EXPECT_EQ(status, OZR_SPARSE_NO_MEMORY);
        // The pointers must be null and not just freed, because the next run and the destructor
        // use them again.
        EXPECT_TRUE(!c.row_start && !c.col_index && !c.values);
        ASSERT_EQ(run(), 0);
      }
      EXPECT_EQ(c.as_dense(a, a), product(model, model));
    });
  }
}

// Where there is no room for all entries of both, the sum may still find its own.
TEST(SparseResults, SumsWithRefusedMemoryAreRightOrFail) {
  using call = calls<double, std::int64_t>;
  const dense<double> model = random_matrix<double>(8, 8, 3, 1);
  for_each_refused_allocation([&] {
    const held_matrix<double, std::int64_t> a(model, {.is_sorted = true});
    call::matrix* sum = nullptr;
    // With alpha 0 the sum equals the model. Both operands have the same pattern, so the sum needs
    // only half the room that their entries take together.
    const int status = call::add(OZR_SPARSE_PLAIN, a, 0, a, &sum);
    if (status != 0) {
      // A failed call must leave sum null.
      EXPECT_EQ(std::pair(status, sum),
                std::pair(int{OZR_SPARSE_NO_MEMORY}, static_cast<call::matrix*>(nullptr)));
      ASSERT_EQ(call::add(OZR_SPARSE_PLAIN, a, 0, a, &sum), 0);
    }
    EXPECT_EQ((as_dense<double, std::int64_t>(sum)), model);
    call::destroy(sum);
  });
}

TEST(SparseResults, CallsThatMakeNoSenseAreRefused) {
  using T = double;
  using I = std::int64_t;
  using call = calls<T, I>;
  const auto matrix = [](std::int64_t rows, std::int64_t columns, const form& how) {
    return std::make_unique<held_matrix<T, I>>(random_matrix<T>(rows, columns, 2, 1), how);
  };
  // A 6 by 6 matrix has 3 by 3 blocks in the first of these block forms and 2 by 2 in the second.
  const form csr = {}, csc = {storage_format::csc}, coo = {storage_format::coo},
             twos = {storage_format::bsr, 0, OZR_SPARSE_ROW_MAJOR, 2},
             threes = {storage_format::bsr, 0, OZR_SPARSE_ROW_MAJOR, 3};
  const auto wide = matrix(4, 6, csr), tall = matrix(6, 4, csr), by_columns = matrix(4, 6, csc),
             list = matrix(4, 6, coo), in_twos = matrix(6, 6, twos), in_threes = matrix(6, 6, threes),
             pattern = matrix(4, 6, csr);
  pattern->handle->storage->values = nullptr;
  // Handles have the same type for all elements, so only the call itself can notice that this one
  // holds floats.
  const held_matrix<float, I> other_type(random_matrix<float>(4, 6, 2, 1), csr);
  call::matrix* made = nullptr;
  // Some entries break two rules and thereby fix the order of the checks. The first has a null
  // matrix and a wrong operation, and null wins with 1. For spmm, wide times by_columns also has
  // sizes that don't fit, yet the answer is 6 for the format and not 3.
  const struct {
    std::int32_t op;
    call::matrix *a, *b, **result;
    int status;
  } pairs[] = {{13, nullptr, *wide, &made, 1},       {10, *wide, *wide, nullptr, 1},
               {13, *wide, *wide, &made, 3},         {11, *wide, other_type, &made, 3},
               {10, *wide, *by_columns, &made, 6},   {10, *list, *list, &made, 6},
               {10, *in_twos, *in_threes, &made, 6}, {10, *pattern, *wide, &made, 6},
               {10, *tall, *pattern, &made, 6}};
  for (const auto& pair : pairs) {
    EXPECT_EQ(call::add(pair.op, pair.a, 1, pair.b, pair.result), pair.status) << &pair - pairs;
    EXPECT_EQ(call::spmm(pair.op, pair.a, pair.b, pair.result), pair.status) << &pair - pairs;
  }
  EXPECT_EQ(call::add(10, *wide, 1, *tall, &made), 3);
  EXPECT_EQ(call::spmm(10, *wide, *wide, &made), 3);
  // Transposed, wide is 6 by 4 and no longer fits tall, though the plain product would.
  EXPECT_EQ(call::spmm(11, *wide, *tall, &made), 3);
  EXPECT_EQ(made, nullptr);

  std::vector<T> c(36, 5.0);
  const std::vector<T> untouched = c;
  // The defaults make a valid call for wide times tall, a 4 by 4 result in lines of 6. Most cases
  // below then change a single thing.
  const auto multiply = [&](const auto& a, const auto& b, std::int32_t a_op = 10, std::int32_t layout = 101,
                            I ldc = 6, ozr_sparse_descriptor how = general) {
    return call::sp2md(a_op, how, *a, 10, general, *b, 1, 0, c.data(), layout, ldc);
  };
  // The layout is wrong as well, but the null pointer is reported first.
  EXPECT_EQ(call::sp2md(10, general, *wide, 10, general, *tall, 1, 0, nullptr, 103, 6), 1);
  EXPECT_EQ(multiply(wide, tall, 10, 103), 3);
  EXPECT_EQ(multiply(wide, tall, 13), 3);
  EXPECT_EQ(multiply(wide, tall, 10, 101, -1), 3);
  EXPECT_EQ(multiply(wide, wide), 3);
  EXPECT_EQ(multiply(wide, tall, 10, 101, 6, {OZR_SPARSE_SYMMETRIC, 40, 50}), 6);
  EXPECT_EQ(multiply(wide, by_columns), 6);
  EXPECT_EQ(multiply(list, list), 6);
  EXPECT_EQ(multiply(pattern, tall), 6);
  EXPECT_EQ(multiply(in_twos, in_threes), 3);  // 3 block columns meet 2 block rows
  EXPECT_EQ(c, untouched);
}

}  // namespace
