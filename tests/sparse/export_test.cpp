/*
 * Checks the CSR export of sparse handles against a dense model. Each typed test builds a random
 * model, holds it through held_matrix and exports it under the three operations, so an error in a
 * storage form shows as a different matrix. Further checks look at the exported pointers
 * themselves: a second export has to hand out the same arrays without a request for memory, and an
 * earlier view has to show new values once the handle is exported again.
 */
#include "tests/sparse/matrices.h"
#include "tests/support/failures.h"

namespace {

using namespace ozr::test;
using ozr::operation;
using enum ozr::sparse::storage_format;

constexpr operation operations[] = {operation::plain, operation::transposed, operation::conj_transposed};

template <class Kind>
struct Export : testing::Test {};
TYPED_TEST_SUITE(Export, all_kinds);

TYPED_TEST(Export, GivesTheSameMatrixFromEveryForm) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  const dense<T> model = random_matrix<T>(14, 22, 4, 1);
  for (const form& how : all_forms()) {
    SCOPED_TRACE(testing::Message() << how);
    const held_matrix<T, I> matrix(model, how);
    // Copies, not references, so that the comparison below would notice an export that sorted or
    // shifted the caller's index arrays.
    const auto lent = std::make_tuple(matrix.row_start, matrix.col_index);
    for (const operation op : operations) EXPECT_EQ((as_dense<T, I>(matrix, op)), model.under(op));
    EXPECT_EQ(std::make_tuple(matrix.row_start, matrix.col_index), lent);
  }
}

// What a handle has shown stays where it is when values change, and the next export brings it up to date.
TEST(ExportedViews, OutliveTheirValues) {
  const held_matrix<std::complex<double>, std::int64_t> matrix(
      random_matrix<std::complex<double>>(6, 6, 3, 9), {.format = csc});
  for (const operation op : {operation::plain, operation::conj_transposed}) {
    const exported<std::complex<double>, std::int64_t> before(matrix, op);
    ASSERT_EQ(before.is_view, 1);
    // In a CSC form held_matrix keeps rows in col_index and columns in row_index, so this names
    // the first stored entry.
    const std::int64_t row = matrix.col_index[0], column = matrix.row_index[0];
    // The operation's number makes the second round's value differ from the first one's.
    const std::complex<double> value(7, static_cast<double>(op));
    ASSERT_EQ(ozr_sparse_z_set_values_i8(matrix, 1, &row, &column, &value), 0);
    EXPECT_EQ(before.row_start[6], static_cast<std::int64_t>(matrix.values.size()));
    const dense<std::complex<double>> now = as_dense<std::complex<double>, std::int64_t>(matrix, op);
    EXPECT_EQ(now, as_dense(6, 6, before.row_start, before.col_index, before.values, 0));
    EXPECT_EQ(op == operation::plain ? now(row, column) : std::conj(now(column, row)), value);
  }
}

TYPED_TEST(Export, ShowsTheArraysOfTheHandleAgain) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  const dense<T> model = random_matrix<T>(14, 22, 4, 2);
  for (const auto format : {csr, csc}) {
    const held_matrix<T, I> matrix(model, {.format = format, .has_gaps = true});
    for (const operation op : operations) {
      const exported<T, I> first(matrix, op);
      const ozr_core::allocation_watch watch;
      const exported<T, I> second(matrix, op);
      EXPECT_EQ(watch.requests(), 0);
      EXPECT_EQ(second.is_view, 1);
      EXPECT_EQ(std::tie(first.row_start, first.col_index, first.values),
                std::tie(second.row_start, second.col_index, second.values));
    }
  }
}

}  // namespace
