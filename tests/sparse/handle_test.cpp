// The core's services for handles.
#include <cstring>
#include <ctime>
#include <string>

#include "platform/core/test_hooks.h"
#include "src/sparse/storage.h"
#include "tests/sparse/readings.h"
#include "tests/support/failures.h"

namespace {

using namespace ozr::test;
using namespace ozr::sparse;
using ozr::operation;

constexpr ozr_sparse_descriptor symmetric = {OZR_SPARSE_SYMMETRIC, OZR_SPARSE_LOWER,
                                             OZR_SPARSE_STORED_DIAGONAL};

TEST(Create, RefusesWhatTheLayerCouldntRead) {
  ozr_sparse_matrix_i4* matrix = nullptr;
  double values[4] = {};
  struct example {
    int base;
    std::int32_t rows, columns;
    std::vector<std::int32_t> start, end, index;
    int status;
  };
  // With base 0 the first example stores entry 0 at column 0 of row 0 and entry 1 at column 2 of
  // row 1. The second shifts starts, ends and indices to base 1, where column 3 is the last one
  // allowed and column 0 is outside. Base 2 is refused although its arrays agree with it. Empty
  // arrays are accepted for zero rows, while two rows without arrays give the null-argument
  // status.
  const example examples[] = {
      {0, 2, 3, {0, 1}, {1, 2}, {0, 2}, OZR_SPARSE_SUCCESS},
      {1, 2, 3, {1, 2}, {2, 3}, {3, 1}, OZR_SPARSE_SUCCESS},
      {0, 0, 0, {}, {}, {}, OZR_SPARSE_SUCCESS},
      {2, 2, 3, {2, 3}, {3, 4}, {3, 4}, OZR_SPARSE_INVALID},
      {0, -1, 3, {}, {}, {}, OZR_SPARSE_INVALID},
      {0, 2, 3, {0, 1}, {1, 0}, {0, 2}, OZR_SPARSE_INVALID},  // ends before it starts
      {1, 2, 3, {0, 1}, {1, 2}, {1, 1}, OZR_SPARSE_INVALID},  // starts before the arrays
      {0, 2, 3, {0, 1}, {1, 2}, {0, 3}, OZR_SPARSE_INVALID},  // beside the matrix
      {1, 2, 3, {1, 2}, {2, 3}, {0, 1}, OZR_SPARSE_INVALID},
      {0, 2, 3, {}, {}, {}, OZR_SPARSE_NULL_ARGUMENT},
  };
  for (example one : examples) {
    EXPECT_EQ(ozr_sparse_d_create_csr_i4(&matrix, one.base, one.rows, one.columns, one.start.data(),
                                         one.end.data(), one.index.data(), values),
              one.status)
        << &one - examples;
    // A refused call gives no new handle, and destroying what the pointer still holds could free
    // an earlier one twice.
    if (one.status == OZR_SPARSE_SUCCESS) ozr_sparse_destroy_i4(matrix);
  }
  std::int32_t inside = 1, outside = 5;
  EXPECT_EQ(ozr_sparse_d_create_coo_i4(&matrix, 0, 2, 2, 1, &inside, &outside, values), OZR_SPARSE_INVALID);
  // There are no blocks, so the null arrays aren't what is refused: here it is the layout number
  // 100, in the next call the block size 0.
  EXPECT_EQ(ozr_sparse_d_create_bsr_i4(&matrix, 0, 100, 0, 0, 1, nullptr, nullptr, nullptr, nullptr),
            OZR_SPARSE_INVALID);
  EXPECT_EQ(ozr_sparse_d_create_bsr_i4(&matrix, 0, 101, 0, 0, 0, nullptr, nullptr, nullptr, nullptr),
            OZR_SPARSE_INVALID);
  EXPECT_EQ(ozr_sparse_destroy_i4(nullptr), OZR_SPARSE_SUCCESS);
}

TEST(Hints, OfOneCallReplaceEachOther) {
  const held_matrix<double, std::int64_t> matrix(dense<double>(2, 2), {});
  ASSERT_EQ(ozr_sparse_set_mv_hint_i8(matrix, 10, general, 5), 0);
  ASSERT_EQ(ozr_sparse_set_mv_hint_i8(matrix, 10, symmetric, 6), 0);
  // Hints for the same operation but different matrix types stand in one list, so there are two
  // nodes now. The callback set by hand stands for an analysis, to show that a repeated hint
  // throws it away.
  plan_node<std::int64_t>* const first = matrix->plans[mv_plans];
  first->callback = [] {};
  // The fill means nothing to a general matrix.
  ASSERT_EQ(ozr_sparse_set_mv_hint_i8(matrix, 10, {OZR_SPARSE_GENERAL, OZR_SPARSE_UPPER, 0}, 7), 0);
  // The third hint found the general node again despite its own fill argument: the node keeps its
  // place and its fill, its count goes from 5 to 7, and the symmetric node behind it still has 6.
  EXPECT_EQ(matrix->plans[mv_plans], first);
  EXPECT_EQ(first->expected_calls, 7);
  EXPECT_EQ(first->how.fill, fill_mode{general.fill});
  EXPECT_EQ(first->callback, nullptr);
  ASSERT_NE(first->next, nullptr);
  EXPECT_EQ(first->next->expected_calls, 6);
  EXPECT_EQ(first->next->next, nullptr);
  // The number of columns doesn't tell two mm hints apart. The second one overwrites the 1 with 64
  // instead of adding a node.
  for (const std::int64_t columns : {1, 64})
    ASSERT_EQ(ozr_sparse_set_mm_hint_i8(matrix, 10, general, OZR_SPARSE_ROW_MAJOR, columns, 5), 0);
  EXPECT_EQ(matrix->plans[mm_plans]->dense_columns, 64);
  EXPECT_EQ(matrix->plans[mm_plans]->next, nullptr);

  EXPECT_EQ(ozr_sparse_set_mv_hint_i8(matrix, 13, general, 1), OZR_SPARSE_INVALID);
  EXPECT_EQ(ozr_sparse_set_mv_hint_i8(matrix, 10, {OZR_SPARSE_SYMMETRIC, 39, 50}, 1), OZR_SPARSE_INVALID);
  EXPECT_EQ(ozr_sparse_set_mm_hint_i8(matrix, 10, general, 100, 3, 1), OZR_SPARSE_INVALID);
  EXPECT_EQ(ozr_sparse_set_memory_hint_i8(matrix, 79), OZR_SPARSE_INVALID);
  EXPECT_EQ(ozr_sparse_set_memory_hint_i8(matrix, OZR_SPARSE_NO_COPIES), 0);
  EXPECT_EQ(matrix->memory, memory_hint::no_copies);
}

TEST(Optimize, PreparesEveryHintThatHasAnAnalysis) {
  const held_matrix<double, std::int32_t> matrix(random_matrix<double>(2, 2, 2, 12), {});
  ozr_sparse_set_mm_hint_i4(matrix, 11, general, OZR_SPARSE_ROW_MAJOR, 4, 100);
  ozr_sparse_set_mv_hint_i4(matrix, 10, general, 100);
  ozr_sparse_set_mv_hint_i4(matrix, 12, general, 100);
  ozr_sparse_set_trsv_hint_i4(matrix, 11, symmetric, 100);
  ozr_sparse_set_trsm_hint_i4(matrix, 10, symmetric, OZR_SPARSE_ROW_MAJOR, 4, 1);  // has no analysis
  EXPECT_EQ(ozr_sparse_optimize_i4(matrix), OZR_SPARSE_SUCCESS);
  for (const plan_list list : {mm_plans, mv_plans, trsv_plans})
    EXPECT_NE(matrix->plans[list]->callback, nullptr) << "list " << list;

  // Other values: nothing that was prepared holds any more.
  ASSERT_EQ(ozr_sparse_d_set_values_i4(matrix, 0, nullptr, nullptr, nullptr), 0);
  // Not a single element was named, with null arrays and a count of 0, and still the call drops
  // the callback of the trsv plan.
  EXPECT_EQ(matrix->plans[trsv_plans]->callback, nullptr);
}

// A few calls wouldn't make up for it.
TEST(Optimize, CopiesNothingForFewCalls) {
  const held_matrix<double, std::int64_t> matrix(random_matrix<double>(200, 200, 200, 12), {});
  for (const std::int32_t op : {OZR_SPARSE_PLAIN, OZR_SPARSE_TRANSPOSED}) {
    ozr_sparse_set_mv_hint_i8(matrix, op, general, 3);
    ozr_sparse_set_mv_hint_i8(matrix, op, symmetric, 3);
    ozr_sparse_set_trsv_hint_i8(matrix, op, symmetric, 3);
  }
  ozr_sparse_set_symgs_hint_i8(matrix, OZR_SPARSE_PLAIN, symmetric, 3);
  // Watching starts after the hints, so their nodes don't count, only what the optimise step
  // keeps.
  const ozr_core::allocation_watch watch;
  ASSERT_EQ(ozr_sparse_optimize_i8(matrix), OZR_SPARSE_SUCCESS);
  EXPECT_LT(watch.live_blocks(), 5) << "more than an empty record";
  EXPECT_EQ(matrix->transposed_storage, nullptr);
}

template <class Kind>
struct Values : testing::Test {};
TYPED_TEST_SUITE(Values, all_kinds);

TYPED_TEST(Values, ChangeInPlaceOrNotAtAll) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  dense<T> model(4, 6);
  // In blocks of two these elements lie in blocks (0, 0), (1, 2) and (1, 0). Block (1, 2) covers
  // rows 2 and 3 and columns 4 and 5, so BSR also stores (3, 5), as a zero.
  model(0, 1) = model(3, 4) = model(2, 0) = T{1};
  for (const form& how : all_forms()) {
    SCOPED_TRACE(testing::Message() << how);
    const held_matrix<T, I> matrix(model, how);
    as_dense<T, I>(matrix, operation::conj_transposed);  // leaves a transposed storage behind
    const I base = how.base;
    const I rows[] = {0 + base, 2 + base, 3 + base}, columns[] = {1 + base, 0 + base, 5 + base};
    const T values[] = {make<T>(2, 3), make<T>(4, 0), make<T>(6, 0)};
    // The third coordinate is (3, 5), which the other forms don't store. The call must refuse all
    // three then, without having written the first two. BSR has a place for it, so no refusal is
    // expected there.
    if (how.format != storage_format::bsr) {
      EXPECT_EQ(call::set_values(matrix, 3, rows, columns, values), OZR_SPARSE_INVALID);
      EXPECT_EQ((as_dense<T, I>(matrix)), model);
    }
    // Only the first two coordinates this time. The result is read through the transposed
    // operation, where a transposed storage left from before would still show the old ones.
    ASSERT_EQ(call::set_values(matrix, 2, rows, columns, values), OZR_SPARSE_SUCCESS);
    dense<T> expected = model;
    expected(0, 1) = values[0];
    expected(2, 0) = values[1];
    EXPECT_EQ((as_dense<T, I>(matrix, operation::transposed)), expected.under(operation::transposed));
  }
}

// Of an element that is named twice the last value counts. Of one that is stored twice the first entry
// takes it.
TEST(Values, OfCoordinatesMayRepeat) {
  std::int32_t stored_rows[] = {1, 0, 1, 0}, stored_columns[] = {0, 1, 0, 0};
  // (1, 0) is stored as entries 0 and 2 and named with 5 and then 7. Entry 0 becomes 7 and entry 2
  // becomes 0, so that their sum is 7. Entry 1 becomes 6, and entry 3 at (0, 0) isn't named and
  // keeps 4.
  const std::int32_t rows[] = {1, 0, 1}, columns[] = {0, 1, 0};
  const std::vector<double> old = {1, 2, 3, 4}, named = {5, 6, 7}, changed = {7, 6, 0, 4};
  for_each_refused_allocation(
      [&] {
        std::vector<double> values = old;
        ozr_sparse_matrix_i4* matrix = nullptr;
        ASSERT_EQ(ozr_sparse_d_create_coo_i4(&matrix, 0, 2, 2, 4, stored_rows, stored_columns, values.data()),
                  0);
        const int status = ozr_sparse_d_set_values_i4(matrix, 3, rows, columns, named.data());
        EXPECT_TRUE(status == OZR_SPARSE_SUCCESS || status == OZR_SPARSE_NO_MEMORY) << status;
        // The handle works on the test's own values, so a change shows here directly. A call that
        // ran out of memory must not have written any of them.
        EXPECT_EQ(values, status == OZR_SPARSE_SUCCESS ? changed : old);
        ozr_sparse_destroy_i4(matrix);
      },
      2);
}

// A search through all entries for each of them would take half a minute.
TEST(Values, OfManyCoordinatesChangeQuickly) {
  // Comparing each of 200000 coordinates with up to 200000 entries would take up to 4e10 steps.
  constexpr std::int64_t n = 200000;
  std::vector<std::int64_t> stored(n);
  std::iota(stored.begin(), stored.end(), 0);
  std::vector<std::int64_t> named = stored;
  std::ranges::shuffle(named, std::mt19937(1));
  std::vector<double> values(n);
  // Each coordinate gets its own number as its value: (k, k) becomes k in whatever order it is
  // named, so afterwards values must equal stored.
  const std::vector<double> given(named.begin(), named.end());
  ozr_sparse_matrix_i8* matrix = nullptr;
  ASSERT_EQ(ozr_sparse_d_create_coo_i8(&matrix, 0, n, n, n, stored.data(), stored.data(), values.data()), 0);
  const std::clock_t start = std::clock();
  EXPECT_EQ(ozr_sparse_d_set_values_i8(matrix, n, named.data(), named.data(), given.data()), 0);
  EXPECT_LT(std::clock() - start, 5 * CLOCKS_PER_SEC);
  EXPECT_TRUE(std::ranges::equal(values, stored));
  ozr_sparse_destroy_i8(matrix);
}

TYPED_TEST(Values, GoWithTheMatrixIntoANewCsrHandle) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  const dense<T> model = random_matrix<T>(6, 10, 3, 11);
  for (const form& how : all_forms()) {
    SCOPED_TRACE(testing::Message() << how);
    for (const operation op : {operation::plain, operation::conj_transposed}) {
      typename call::matrix* converted = nullptr;
      {
        // The source handle and its arrays are gone before the new one is read, so the new handle
        // can't lean on either of them.
        const held_matrix<T, I> matrix(model, how);
        ASSERT_EQ(call::convert_csr(matrix, static_cast<int>(op), &converted), OZR_SPARSE_SUCCESS);
      }
      EXPECT_EQ(converted->format, storage_format::csr);
      EXPECT_EQ((as_dense<T, I>(converted)), model.under(op));
      call::destroy(converted);
    }
  }
}

// Lines may start anywhere in their arrays. Without entries that may be far beyond the end.
TYPED_TEST(Values, OfAWindowAreAllThatANewCsrHandleGets) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  using call = calls<T, I>;
  // With base 1, starts 3, 5 and 6 give column 0 the positions 2 and 3, with rows 1 and 3, and
  // column 1 the position 4, with row 2. The two places in front hold an invalid index and
  // not-a-number, which would show if they were copied.
  I index[] = {-9, -9, 1, 3, 2};
  T values[] = {not_a_number<T>(), not_a_number<T>(), make<T>(1, 2), make<T>(3, 4), make<T>(5, 6)};
  dense<T> window(3, 2);
  window(0, 0) = values[2], window(2, 0) = values[3], window(1, 1) = values[4];
  struct example {
    std::vector<I> column_start;
    dense<T> model;
  };
  // The other two have no entries: one column that starts and ends at 2000000, and no columns at
  // all. Reading there would leave the five places of the arrays.
  for (auto [start, model] :
       {example{{3, 5, 6}, window}, {{2000000, 2000000}, {3, 1}}, {{2000000}, {3, 0}}}) {
    for (const operation op : {operation::plain, operation::transposed, operation::conj_transposed}) {
      SCOPED_TRACE(testing::Message() << model.columns << " columns, operation " << static_cast<int>(op));
      typename call::matrix *matrix = nullptr, *converted = nullptr;
      ASSERT_EQ(call::create_csc(&matrix, 1, 3, static_cast<I>(model.columns), start.data(), start.data() + 1,
                                 index, values),
                0);
      ASSERT_EQ(call::convert_csr(matrix, static_cast<int>(op), &converted), 0);
      EXPECT_EQ(converted->storage->nnz, start.back() - start.front());
      EXPECT_EQ((as_dense<T, I>(converted)), model.under(op));
      call::destroy(matrix);
      call::destroy(converted);
    }
  }
}

// Every place for an owned block gets one. Both sides free them all, each by its own code, and none twice.
TEST(Records, AreFreedWithAllTheyOwn) {
  using I = std::int32_t;
  const auto block = [] { return ozr_serv_malloc(8, 0); };
  const auto fill = [&](auto&... places) {
    ((places = static_cast<std::remove_reference_t<decltype(places)>>(block())), ...);
  };
  const auto full_storage = [&] {
    storage<I>* const made = new_storage<I>().release();
    fill(made->row_start, made->col_index, made->values, made->conj_values);
    // Points into the block of row_start, so it isn't a block to free itself.
    made->row_end = made->row_start + 1;
    diagonal_record<I>& d = *made->diagonal;
    fill(d.diag_pos, d.lower_end, d.upper_start, d.diag_values, d.inv_diag, d.block_lu, d.block_pivots,
         d.spare_blocks[0], d.spare_blocks[3]);
    analysis_block<I>& a = *made->analysis;
    fill(a.partition, a.lower_partition, a.upper_partition);
    for (packed_copy<I>** copy : {&a.spare_copies[0], &a.spare_copies[1], &a.slab_copy, &a.sliced_copy}) {
      packed_copy<I>& c = *(*copy = new_record<packed_copy<I>>().release());
      fill(c.partition, c.start, c.index, c.values, c.conj_values);
    }
    solve_schedule<I>& s = *(a.schedule = new_record<solve_schedule<I>>().release());
    fill(s.arrays, s.inverse, s.work_vector);
    for (packed_side<I>* side : {&s.lower, &s.upper}) fill(side->slices, side->col_index, side->values);
    s.group_row_start = s.arrays;  // inside of it
    return made;
  };
  // Started before the first block, so a count of 0 means that release reached all of them.
  const ozr_core::allocation_watch watch;
  release(full_storage());
  EXPECT_EQ(watch.live_blocks(), 0);

  ozr_sparse_matrix_i4* matrix = nullptr;
  ASSERT_EQ(ozr_sparse_s_create_csr_i4(&matrix, 0, 0, 0, nullptr, nullptr, nullptr, nullptr), 0);
  matrix->transposed_storage = full_storage();
  matrix->lower_storage = new_storage<I>().release();
  // With owns_blocks at 0 this record only borrows inv_diag from the transposed storage. Freed
  // through both, the one block would go twice.
  matrix->lower_storage->diagonal->owns_blocks = 0;
  matrix->lower_storage->diagonal->inv_diag = matrix->transposed_storage->diagonal->inv_diag;
  ozr_sparse_set_mv_hint_i4(matrix, 10, general, 5);
  ozr_sparse_destroy_i4(matrix);
  EXPECT_EQ(watch.live_blocks(), 0);
}

}  // namespace
