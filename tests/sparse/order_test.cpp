#include "src/sparse/order.h"

#include <cstring>

#include "common/sparse/row_sort.h"
#include "tests/sparse/matrices.h"

namespace {

using namespace ozr::test;
using namespace ozr::sparse;

// Where each key ends up, by the place where it started.
template <class Sort>
std::vector<int> order_after(std::vector<int>& keys, const Sort& sort) {
  std::vector<int> places(keys.size());
  std::iota(places.begin(), places.end(), 0);
  sort(keys.data(), static_cast<std::int64_t>(keys.size()), companion<int>{places.data()});
  return places;
}

// Callers see in which order repeated indices come out, so it never changes.
TEST(RowSort, KeepsTheOrderOfRepeatedKeysFixed) {
  struct example {
    std::vector<int> keys, sorted, order;
  };
  const example examples[] = {
      {{}, {}, {}},
      {{2, 1}, {1, 2}, {1, 0}},
      {{3, 1, 3}, {1, 3, 3}, {1, 0, 2}},
      {{7, 7, 7, 7}, {7, 7, 7, 7}, {0, 1, 2, 3}},
      {{7, 7, 7, 7, 7}, {7, 7, 7, 7, 7}, {4, 3, 2, 1, 0}},
      {{5, 5, 1, 5, 5, 5}, {1, 5, 5, 5, 5, 5}, {2, 5, 4, 3, 1, 0}},
      {{-1, 0, -5, 3, -1, 2}, {-5, -1, -1, 0, 2, 3}, {2, 0, 4, 1, 5, 3}},
  };
  for (example one : examples) {
    EXPECT_EQ(order_after(one.keys, [](auto... row) { sort_row(row...); }), one.order);
    EXPECT_EQ(one.keys, one.sorted);
  }
  std::vector<int> equal(100, 7);
  const std::vector<int> order = order_after(equal, [](int* keys, std::int64_t n, auto places) {
    detail::rough_sort(keys, 0, n, places);
    detail::insertion_sort(keys, 0, n, places);
  });
  EXPECT_EQ(std::vector(order.begin(), order.begin() + 12),
            (std::vector{0, 67, 66, 65, 64, 68, 69, 73, 72, 71, 70, 63}));
  EXPECT_EQ(std::vector(order.end() - 8, order.end()), (std::vector{26, 30, 31, 35, 34, 33, 32, 99}));
}

// On both sides of the length from which the other sort takes over, with blocks that move along.
TEST(RowSort, SortsLongRowsWithTheirBlocks) {
  for (const std::int64_t n : {longest_quicksort, longest_quicksort + 1}) {
    std::vector<std::int64_t> keys(n);
    std::iota(keys.begin(), keys.end(), 0);
    std::shuffle(keys.begin(), keys.end(), std::mt19937(3));
    std::vector<double> values, blocks;
    for (const std::int64_t key : keys) {
      values.push_back(key);
      blocks.insert(blocks.end(), {key + 0.25, key + 0.75});
    }
    sort_row(keys.data(), n, companion<double>{values.data()}, companion<double>{blocks.data(), 2});
    std::int64_t wrong = 0;
    for (std::int64_t i = 0; i < n; ++i) {
      wrong += keys[i] != i || values[i] != i || blocks[2 * i] != i + 0.25 || blocks[2 * i + 1] != i + 0.75;
    }
    EXPECT_EQ(wrong, 0) << n;
  }
}

struct counted_key {
  static inline std::int64_t comparisons = 0;
  int value;
  friend bool operator<(counted_key a, counted_key b) { return ++comparisons, a.value < b.value; }
  friend bool operator>=(counted_key a, counted_key b) { return !(a < b); }
};

// First the even columns of a long row, then the odd ones: cuts at the middle part off a key or two each.
TEST(RowSort, MergesRunsInReasonableTime) {
  constexpr int n = 100'000;
  std::vector<counted_key> keys(n);
  for (int i = 0; i < n; ++i) keys[i].value = i < n / 2 ? 2 * i : 2 * i - n + 1;
  sort_row(keys.data(), n);
  EXPECT_LT(counted_key::comparisons, std::int64_t{1000} * n);
  for (int i = 0; i < n; ++i) ASSERT_EQ(keys[i].value, i);
}

template <class Kind>
struct Order : testing::Test {};
TYPED_TEST_SUITE(Order, all_kinds);

// In place, in arrays that the caller lent, and without a word about it in the handle.
TYPED_TEST(Order, SortsEveryLineWithBothValueArrays) {
  using T = typename TypeParam::element;
  using I = typename TypeParam::index;
  const dense<T> model = random_matrix<T>(300, 400, 60, 4);
  for (const int budget : {1, 8}) {
    const budget_scope threads(budget);
    for (const form& how : all_forms()) {
      if (how.format == storage_format::coo) continue;
      SCOPED_TRACE(testing::Message() << how << ", " << budget << " threads");
      held_matrix<T, I> matrix(model, how);
      // The second value array starts as a copy of the first one.
      const std::size_t bytes = matrix.values.size() * sizeof(T);
      matrix->storage->conj_values = std::memcpy(ozr_serv_malloc(bytes, 0), matrix.values.data(), bytes);
      ASSERT_EQ((calls<T, I>::order(matrix)), OZR_SPARSE_SUCCESS);
      EXPECT_EQ(std::memcmp(matrix->storage->conj_values, matrix.values.data(), bytes), 0);
      EXPECT_EQ(matrix->storage->sorted, 0);
      for (std::size_t line = 0; line < matrix.row_end.size(); ++line) {
        EXPECT_TRUE(std::is_sorted(matrix.col_index.begin() + matrix.row_start[line] - how.base,
                                   matrix.col_index.begin() + matrix.row_end[line] - how.base));
      }
      EXPECT_EQ((as_dense<T, I>(matrix)), model);
    }
  }
}

TEST(Order, RefusesWhatHasNoLines) {
  const held_matrix<double, std::int64_t> matrix(dense<double>(2, 2), {.format = storage_format::coo});
  EXPECT_EQ(ozr_sparse_order_i8(nullptr), OZR_SPARSE_NULL_ARGUMENT);
  EXPECT_EQ(ozr_sparse_order_i8(matrix), OZR_SPARSE_UNSUPPORTED);
  matrix->elements = element_code{4};
  EXPECT_EQ(ozr_sparse_order_i8(matrix), OZR_SPARSE_FAILED);
}

// Two handles read the same arrays, and one of them is analysed.
TEST(EnsureSorted, LeavesTheArraysOfTheCallerAlone) {
  const dense<double> model = random_matrix<double>(50, 50, 5, 5);
  held_matrix<double, std::int32_t> first(model, {});
  const std::vector<std::int32_t> lent = first.col_index;
  ozr_sparse_matrix_i4* second = nullptr;
  ASSERT_EQ(ozr_sparse_d_create_csr_i4(&second, 0, 50, 50, first.row_start.data(), first.row_start.data() + 1,
                                       first.col_index.data(), first.values.data()),
            0);
  ASSERT_EQ(ensure_sorted<std::int32_t>(*first.handle), status::success);
  EXPECT_EQ(first->storage->sorted, 1);
  EXPECT_EQ(first->storage->owns_arrays, 1);
  EXPECT_EQ(first.col_index, lent);
  EXPECT_EQ((as_dense<double, std::int32_t>(first)), model);
  EXPECT_EQ((as_dense<double, std::int32_t>(second)), model);
  ozr_sparse_destroy_i4(second);

  // Sorted arrays stay where they are.
  const held_matrix<double, std::int32_t> sorted(model, {.is_sorted = true});
  ASSERT_EQ(ensure_sorted<std::int32_t>(*sorted.handle), status::success);
  EXPECT_EQ(sorted->storage->sorted, 1);
  EXPECT_EQ(sorted->storage->owns_arrays, 0);
}

}  // namespace
