// Sums and products of two CSR matrices.
#include <gtest/gtest.h>

#include <limits>

#include "src/spblas/row_pointers.h"
#include "tests/spblas/model.h"
#include "tests/support/call.h"
#include "tests/support/failures.h"

namespace {

using namespace ozr::test;

// Tests sums and products of two CSR matrices against dense models. An operands object builds a
// random pair, works out the expected result densely and hands the arrays to the routine for its
// element and integer type. A csr object holds one-based arrays, and one made for a result has a
// spare element at the end that shows writes past the capacity. Tests that need exact sizes count
// with request 1 first, then use those row pointers for the calls that follow.
template <class T, class I>
struct routines;
#define OZR_ROUTINES(p, T, w, I)                                              \
  template <>                                                                 \
  struct routines<T, I> {                                                     \
    static constexpr auto add = ozr_spblas_##w##ozr_##p##csradd;              \
    static constexpr auto multiply = ozr_spblas_##w##ozr_##p##csrmultcsr;     \
    static constexpr auto multiply_dense = ozr_spblas_##w##ozr_##p##csrmultd; \
  };
OZR_FOR_ALL_WIDTHS(OZR_ROUTINES)

constexpr letters general{'G', ' ', ' ', 'F'};

template <class T, class I>
struct csr {
  std::int64_t m, n;
  std::vector<T> values;
  std::vector<I> columns, start;

  // A row gathers its entries in the order of the list, so it is sorted only if the list is. The
  // braces in start{1} make one element of value 1, the one-based start of the first row.
  csr(const entries<T>& from, std::int64_t m, std::int64_t n) : m(m), n(n), start{1} {
    for (std::int64_t row = 0; row < m; ++row) {
      for (const auto& [i, j, value] : from) {
        if (i != row) continue;
        values.push_back(value);
        columns.push_back(j + 1);
      }
      start.push_back(values.size() + 1);
    }
  }
  // Room for a result, with a mark behind it that nobody may touch.
  csr(std::int64_t m, std::int64_t n, std::int64_t capacity)
      : m(m), n(n), values(capacity + 1, T(77)), columns(capacity + 1, 77), start(m + 1, 99) {}

  bool keeps_mark() const { return values.back() == T(77) && columns.back() == 77; }
  std::int64_t size() const { return start.back() - 1; }
  // Equal neighbours pass, so a repeated column does not make a row unsorted; an empty row passes
  // too.
  bool is_sorted() const {
    for (std::int64_t i = 0; i < m; ++i) {
      if (!std::is_sorted(&columns[start[i] - 1], &columns[start[i + 1] - 1])) return false;
    }
    return true;
  }
  matrix<T> full() const {
    entries<T> all;
    for (std::int64_t i = 0; i < m; ++i) {
      for (I p = start[i] - 1; p < start[i + 1] - 1; ++p) all.push_back({i, columns[p] - 1, values[p]});
    }
    return model(all, m, n, general);
  }
};

// One of the two routines with a CSR result: C has as many rows as op(A), or A, and `columns` columns.
template <class T, class I>
struct operands {
  bool adds;
  char trans;
  csr<T, I> a, b;
  std::int64_t rows, columns;

  // In sorted rows no column stands twice.
  operands(bool adds, char trans, bool sorted = false) : adds(adds), trans(trans), a({}, 0, 0), b({}, 0, 0) {
    // Three different sizes make a mixed-up dimension show. A is 9 by 6. In a sum B is 9 by 6, or
    // 6 by 9 if transposed. In a product B is 6 by 7, or 9 by 7 if A is transposed, and C is then
    // 6 by 7 instead of 9 by 7.
    constexpr std::int64_t m = 9, n = 6, k = 7;
    const bool plain = trans == 'N';
    rows = adds || plain ? m : n;
    columns = adds ? n : k;
    const auto make = [&](std::int64_t m, std::int64_t n, unsigned seed) {
      entries<T> all = random_entries<T>(m, n, seed);
      const auto place = [](const auto& entry) { return std::pair(entry.i, entry.j); };
      if (sorted) {
        // The sort has to come before unique, which drops repeats only where they are neighbours.
        std::ranges::sort(all, {}, place);
        all.erase(std::ranges::unique(all, {}, place).begin(), all.end());
      }
      return csr<T, I>(all, m, n);
    };
    a = make(m, n, 1);
    b = adds ? plain ? make(m, n, 2) : make(n, m, 2) : plain ? make(n, k, 2) : make(m, k, 2);
  }
  matrix<T> expected() const {
    matrix<T> c(rows, columns);
    if (!adds) {
      add_product(T(1), op(trans, a.full()), b.full(), T(0), c);
    } else {
      // In a sum the operation and the factor belong to B; in a product the operation belongs to
      // A.
      const matrix<T> left = a.full(), right = op(trans, b.full());
      c.for_each([&](auto i, auto j, T& value) { value = left(i, j) + beta() * right(i, j); });
    }
    return c;
  }
  static T beta() { return make<T>(2, 1); }

  // Request 1 only counts and sets the row pointers, 2 fills in columns and values behind row
  // pointers already there, and 0 does both. The method is not const because some values of sort
  // reorder the rows of A and B in place.
  I form(I request, I sort, csr<T, I>& c, I capacity) {
    // No test expects 99, so a routine that never sets info is noticed.
    I info = 99;
    T* values = c.values.data();
    if (adds)
      call(routines<T, I>::add, trans, request, sort, I(a.m), I(a.n), a.values.data(), a.columns.data(),
           a.start.data(), beta(), b.values.data(), b.columns.data(), b.start.data(), values,
           c.columns.data(), c.start.data(), capacity, &info);
    else
      call(routines<T, I>::multiply, trans, request, sort, I(a.m), I(a.n), I(columns), a.values.data(),
           a.columns.data(), a.start.data(), b.values.data(), b.columns.data(), b.start.data(), values,
           c.columns.data(), c.start.data(), capacity, &info);
    return info;
  }
};

template <class Check>
void for_each_operation(const Check& check) {
  for_all_kinds([&]<class T, class I>() {
    for (const bool adds : {true, false}) {
      for (const char trans : {'N', 'T', 'C'}) {
        for (const bool sorted : {false, true}) {
          SCOPED_TRACE(testing::Message() << (adds ? "sum, " : "product, ") << trans << sorted);
          operands<T, I> of(adds, trans, sorted);
          check(of);
        }
      }
    }
  });
}

TEST(CsrCombine, InOneStepAndInTwo) {
  for_each_operation([]<class T, class I>(operands<T, I>& of) {
    csr<T, I> sizes(of.rows, of.columns, 0);
    ASSERT_EQ(of.form(1, 0, sizes, 0), 0);
    ASSERT_EQ(sizes.start[0], 1);
    const I needed = sizes.size();
    csr<T, I> whole(of.rows, of.columns, needed), filled = whole;
    filled.start = sizes.start;
    EXPECT_EQ(of.form(0, 0, whole, needed), 0);
    // Request 2 has to succeed although the capacity passed is 0: the given row pointers fix the
    // sizes.
    EXPECT_EQ(of.form(2, 0, filled, 0), 0);
    EXPECT_EQ(whole.start, sizes.start);
    EXPECT_TRUE(close(whole.full().values, of.expected().values, 0));
    EXPECT_TRUE(close(filled.full().values, of.expected().values, 0));
    EXPECT_TRUE(whole.keeps_mark() && filled.keeps_mark());
    // Only a transposed product may leave its rows unsorted.
    EXPECT_TRUE(whole.is_sorted() || (!of.adds && of.trans != 'N'));
  });
}

TEST(CsrCombine, ReportsTheRowThatDoesNotFit) {
  for_each_operation([]<class T, class I>(operands<T, I>& of) {
    csr<T, I> sizes(of.rows, of.columns, 0);
    of.form(1, 0, sizes, 0);
    // The first `failing` rows hold start[failing] - 1 entries, so this capacity lacks one. With 9
    // rows failing is 4; if start[4] were 21, rows 1 to 4 would hold 20 entries and the capacity
    // would be 19.
    const I failing = of.rows / 2, capacity = sizes.start[failing] - 2;  // one short of rows 1 to `failing`
    csr<T, I> c(of.rows, of.columns, capacity);
    EXPECT_EQ(of.form(0, 0, c, capacity), failing);
    EXPECT_TRUE(c.keeps_mark());
    // Rows before the failing one keep their pointers. From there on each pointer repeats
    // start[failing - 1], so the failing row and those after it are empty.
    for (I i = 0; i <= of.rows; ++i) EXPECT_EQ(c.start[i], sizes.start[std::min<I>(i, failing - 1)]);
  });
}

TEST(CsrCombine, SurvivesEachRefusedAllocation) {
  for_each_operation([]<class T, class I>(operands<T, I>& of) {
    csr<T, I> sizes(of.rows, of.columns, 0);
    of.form(1, 0, sizes, 0);
    for (const I request : {0, 1, 2}) {
      for_each_refused_allocation([&] {
        csr<T, I> c(of.rows, of.columns, sizes.size());
        // Request 2 reads these pointers; requests 0 and 1 have to write their own.
        c.start = sizes.start;
        const I info = of.form(request, 0, c, sizes.size());
        const bool failed = info != 0;
        EXPECT_EQ(info, failed ? -2 : 0);
        // A failed call leaves empty rows, but for the row pointers that it was given.
        EXPECT_EQ(c.start, failed && request < 2 ? std::vector<I>(of.rows + 1, 1) : sizes.start);
        if (!failed && request != 1) {
          EXPECT_TRUE(close(c.full().values, of.expected().values, 0));
        }
      });
    }
  });
}

TEST(CsrCombine, SortsWhatItIsAskedTo) {
  for (const char trans : {'N', 'T'}) {
    for (int sort = 0; sort <= 8; ++sort) {
      SCOPED_TRACE(testing::Message() << trans << ", sort " << sort);
      operands<double, std::int64_t> of(false, trans);
      const matrix<double> a = of.a.full(), b = of.b.full();
      // The result has at most 9 * 7 = 63 places, so this capacity is enough.
      csr<double, std::int64_t> c(of.rows, of.columns, 100);
      ASSERT_FALSE(of.a.is_sorted() || of.b.is_sorted());
      ASSERT_EQ(of.form(0, sort, c, 100), 0);
      // Values 1 and 4 sort A, 2 and 5 sort B, 3 and 6 sort both.
      EXPECT_EQ(of.a.is_sorted(), sort == 1 || sort == 3 || sort == 4 || sort == 6);
      EXPECT_EQ(of.b.is_sorted(), sort == 2 || sort == 3 || sort == 5 || sort == 6);
      // Values 4 to 7 leave the result unsorted, and a transposed product stays unsorted whatever
      // sort says.
      EXPECT_EQ(c.is_sorted(), trans == 'N' && (sort < 4 || sort > 7));
      // Sorting has to move the values along with their columns, so the dense form of each input
      // may not change.
      EXPECT_TRUE(close(of.a.full().values, a.values, 0) && close(of.b.full().values, b.values, 0));
      EXPECT_TRUE(close(c.full().values, of.expected().values, 0));
    }
  }
}

TEST(CsrCombine, TransposesOnBothSidesOfTheBlockedKernel) {
  for (const std::int64_t n : {27999, 28000}) {
    const csr<double, std::int64_t> a({{0, n - 1, 2}, {1, 4, 3}, {1, n - 1, 5}}, 2, n),
        b({{0, 1, 7}, {1, 0, 1}}, 2, 2);
    csr<double, std::int64_t> c(n, 2, 10);
    std::int64_t info = 99;
    call(ozr_spblas_ozr_dcsrmultcsr, 'T', 0, 7, a.m, a.n, b.n, const_cast<double*>(a.values.data()),
         const_cast<std::int64_t*>(a.columns.data()), a.start.data(), const_cast<double*>(b.values.data()),
         const_cast<std::int64_t*>(b.columns.data()), b.start.data(), c.values.data(), c.columns.data(),
         c.start.data(), 10, &info);
    EXPECT_EQ(info, 0);
    // Rows 0 to 3 are empty, so row 4 still starts at 1; its one entry is 3 * 1 = 3. The last row
    // holds 5 * 1 = 5 and 2 * 7 = 14, which makes three entries in all.
    EXPECT_EQ(c.start[4], 1);
    EXPECT_EQ(c.start[5], 2);
    EXPECT_EQ(c.start[n - 1], 2);
    EXPECT_EQ(c.size(), 3);
    const matrix<double> full = c.full();
    EXPECT_EQ(full(4, 0), 3);
    EXPECT_EQ(full(n - 1, 0), 5);
    EXPECT_EQ(full(n - 1, 1), 14);
  }
}

TEST(CsrCombine, MultipliesIntoADenseMatrix) {
  for_all_kinds([]<class T, class I>() {
    for (const char trans : {'N', 'T', 'C'}) {
      const operands<T, I> of(false, trans);
      // Starting from NaN shows an element that the routine adds to, or skips, instead of setting
      // it.
      matrix<T> c(of.rows, of.columns, not_a_number<T>());
      call(routines<T, I>::multiply_dense, trans, I(of.a.m), I(of.a.n), I(of.columns), of.a.values.data(),
           of.a.columns.data(), of.a.start.data(), of.b.values.data(), of.b.columns.data(), of.b.start.data(),
           c.data(), I(c.ld));
      EXPECT_TRUE(close(c.values, of.expected().values, 0)) << trans;
    }
  });
}

TEST(RowPointers, StopWhereTheyCanNoLongerBeTold) {
  constexpr std::int32_t most = std::numeric_limits<std::int32_t>::max();
  // The count of a row stands one place behind its start, and the 99 is overwritten with 1. The
  // sums run 1, most - 2, most. The one entry of row 3 would overflow, so info is 3 and the
  // remaining pointers are set to most.
  std::vector<std::int32_t> start = {99, most - 3, 2, 1, 1};
  std::int32_t info = 0;
  ozr::spblas::add_up_rows(start.data(), 4, &info);
  EXPECT_EQ(info, 3);
  EXPECT_EQ(start, (std::vector<std::int32_t>{1, most - 2, most, most, most}));
}

}  // namespace
