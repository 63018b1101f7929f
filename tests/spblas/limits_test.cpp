// What is easily overlooked: large offsets, refused memory, quick returns, numbers that aren't finite.
#include <gtest/gtest.h>
#include <sys/mman.h>

#include "tests/spblas/storages.h"
#include "tests/support/failures.h"

namespace {

using namespace ozr::test;

// Address space of which only the touched pages take memory.
class wide_array {
 public:
  // The pages read as zeros until they are written, and nothing is reserved for them, so two
  // arrays of 24 GiB each can be had where far less memory is free. A refused mapping throws
  // nothing: data() then answers null, and whoever makes an array has to ask.
  explicit wide_array(std::int64_t bytes)
      : bytes_(bytes),
        first_(mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1,
                    0)) {}
  ~wide_array() { munmap(first_, bytes_); }
  // A copy would unmap the same range a second time.
  wide_array(const wide_array&) = delete;
  float* data() const { return first_ == MAP_FAILED ? nullptr : static_cast<float*>(first_); }

 private:
  std::int64_t bytes_;
  void* first_;
};

// With 32-bit integers the last line of a dense matrix may still lie further away than they can tell.
template <template <class, class> class Format>
void check_far_lines(char base) {
  using storage = Format<float, std::int32_t>;
  SCOPED_TRACE(testing::Message() << "base " << base);
  constexpr std::int32_t m = 6, ld = 1 << 30;
  const letters how{'T', 'L', 'N', base};
  // A format that has no base keeps its dense operands by columns, whatever letter it is given.
  const bool by_rows = storage::has_base && base == 'C';
  // By rows the 6 rows are the distant lines and 2 columns are enough. By columns it takes 6
  // columns to get as far.
  const std::int32_t n = by_rows ? 2 : 6;
  // sizeof comes first so that the size is formed in std::size_t; ld * m on its own would overflow
  // 32 bits.
  const wide_array in(sizeof(float) * ld * m), out(sizeof(float) * ld * m);
  ASSERT_TRUE(in.data() && out.data());
  // The parameters have 64 bits for the sake of i * ld and j * ld, which the 32-bit ld would
  // otherwise overflow here in the test itself.
  const auto place = [&](std::int64_t i, std::int64_t j) { return by_rows ? i * ld + j : i + j * ld; };
  const auto from = random_entries<float>(m, m, 1, true);
  const storage a(from, m, m, how);
  // The routines of bsr count blocks: 6 rows are 2 of them. For the other formats this stays 6.
  const std::int32_t size = blocks<storage, std::int32_t>(m);
  const matrix<float> b = whole_matrix<float>(m, n, 2);
  matrix<float> expected(m, n);
  add_product(2.f, model(from, m, m, how), b, 0.f, expected);
  for (std::int64_t i = 0; i < m; ++i)
    for (std::int64_t j = 0; j < n; ++j) in.data()[place(i, j)] = b(i, j);
  apply(storage::mm, a, std::tuple('N', size, n, size), 2.f, how, in.data(), ld, 0.f, out.data(), ld);
  for (std::int64_t i = 0; i < m; ++i)
    for (std::int64_t j = 0; j < n; ++j) ASSERT_EQ(out.data()[place(i, j)], expected(i, j)) << i << ", " << j;
  // Solves in place, with out as both right-hand side and solution. The .5 takes back the 2 of the
  // product, and units on the diagonal leave nothing to round, so b has to return exactly.
  apply(storage::sm, a, std::tuple('N', size, n), .5f, how, out.data(), ld, out.data(), ld);
  for (std::int64_t i = 0; i < m; ++i)
    for (std::int64_t j = 0; j < n; ++j) ASSERT_EQ(out.data()[place(i, j)], b(i, j)) << i << ", " << j;
}

// Formats without a base run once, as 'C' would lay out their operands just as 'F' does.
TEST(Limits, OffsetsBeyond32Bits) {
  check_far_lines<csr>('F');
  check_far_lines<csr>('C');
  check_far_lines<coo>('F');
  check_far_lines<coo>('C');
  check_far_lines<bsr>('F');
  check_far_lines<bsr>('C');
  check_far_lines<dia>('F');
  check_far_lines<skyline>('F');
}

// Small products by columns take buffers where entries abound, and solves take lists of rows. Without them
// the answer must be the same.
TEST(Limits, CooWithoutMemory) {
  for_all_kinds([]<class T, class I>() {
    const I m = 10, n = 4;
    auto from = random_entries<T>(m, m, 1, true);
    const auto more = random_entries<T>(m, m, 2, true);
    const letters how{'G', 'L', 'N', 'F'}, triangle{'T', 'L', 'N', 'F'};
    const matrix<T> b = whole_matrix<T>(m, n, 3);
    for (const char trans : {'N', 'T', 'C'}) {
      // Two sets of entries for the same 10 by 10 places, so that there are many per column and
      // plenty of duplicates to be summed.
      auto many = from;
      many.insert(many.end(), more.begin(), more.end());
      const coo<T, I> a(many, m, m, how), t(from, m, m, triangle);
      matrix<T> c = whole_matrix<T>(m, n, 4), expected = c;
      const T alpha = make<T>(1, 2), beta = make<T>(0, 2);
      add_product(alpha, op(trans, model(many, m, m, how)), b, beta, expected);
      const matrix<T> before = c;
      // Since beta isn't 0, c has to be put back before each call, or the result of one run would
      // enter the next. The width is a parameter so that one column can be compared with four.
      const auto multiply = [&](I width) {
        c = before;
        apply(coo<T, I>::mm, a, std::tuple(trans, m, width, m), alpha, how, b.data(), I(b.ld), beta, c.data(),
              I(c.ld));
      };
      for_each_refused_allocation([&] {
        multiply(n);
        EXPECT_TRUE(close(c.values, expected.values, 0)) << trans;
      });
      const ozr_core::allocation_watch watch;
      multiply(1);
      EXPECT_EQ(watch.requests(), 0);
      multiply(n);
      // The watch counts on from the single column, which added nothing, so both requests belong
      // to the 4 columns. The conjugated transpose of a complex matrix is expected to do without.
      EXPECT_EQ(watch.requests(), trans == 'C' && ozr::is_complex<T> ? 0 : 2);
      matrix<T> right(m, n);
      // The right-hand side is made from b, so a correct solve gives b again, whether or not it
      // got its memory.
      add_product(T(1), op(trans, model(from, m, m, triangle)), b, T(0), right);
      for_each_refused_allocation([&] {
        apply(coo<T, I>::sm, t, std::tuple(trans, m, n), T(1), triangle, right.data(), I(right.ld), c.data(),
              I(c.ld));
        EXPECT_TRUE(close(c.values, b.values, 0)) << trans;
      });
    }
  });
}

// Sums are held while many entries in a row follow each other, be it one of the transpose.
TEST(Limits, CooWithLongRows) {
  for_all_kinds([]<class T, class I>() {
    const letters how{'G', 'L', 'N', 'F'};
    for (const char trans : {'N', 'T', 'C'}) {
      const bool plain = trans == 'N';
      // op(A) is 9 by 1500 either way, which puts some 500 entries into each of its rows: 3 * 1509
      // random ones and the diagonal, over 9 rows.
      const I m = plain ? 9 : 1500, k = plain ? 1500 : 9;
      auto from = random_entries<T>(m, k, 1);
      // Brings the entries of a row of op(A) together. For a transpose those are the ones that
      // share a column of A. Their order within the row is left open, which whole numbers don't
      // mind.
      std::ranges::sort(from, {}, [=](const auto& e) { return plain ? e.i : e.j; });
      const coo<T, I> a(from, m, k, how);
      const matrix<T> x = whole_matrix<T>(1500, 1, 2);
      matrix<T> y = whole_matrix<T>(9, 1, 3), expected = y;
      const T alpha = make<T>(1, 2), beta = make<T>(0, 2);
      add_product(alpha, op(trans, model(from, m, k, how)), x, beta, expected);
      apply(coo<T, I>::mv, a, std::tuple(trans, m, k), alpha, how, x.data(), beta, y.data());
      EXPECT_TRUE(close(y.values, expected.values, 0)) << trans;
    }
  });
}

// Sizes of 0 leave the output alone even where beta would clear it, in the formats that return at once.
TEST(Limits, EmptyMatrices) {
  const std::vector<double> untouched(6, 5), cleared = {0, 0, 0, 5, 5, 5};
  // The first argument only names the type; the matrix is built anew with the sizes asked for. y
  // begins as fives, so a place that was cleared can be told from one left alone.
  const auto output_of = []<class Storage>(const Storage&, std::int64_t m, std::int64_t k) {
    const letters how{'S', 'L', 'N', 'F'};
    const Storage a({}, m, k, how);
    std::vector<double> x(6), y(6, 5);
    apply(Storage::mv, a, std::tuple('N', m / Storage::size, k / Storage::size), 1., how, x.data(), 0.,
          y.data());
    return y;
  };
  const csr<double, std::int64_t> rows({}, 0, 0, {});
  EXPECT_EQ(output_of(rows, 0, 3), untouched);
  // With 3 rows and no columns the product is empty but beta = 0 still applies: the first 3 fives
  // become 0, and those past the last row stay.
  EXPECT_EQ(output_of(rows, 3, 0), cleared);
  EXPECT_EQ(output_of(coo<double, std::int64_t>({}, 0, 0, {}), 3, 0), cleared);
  EXPECT_EQ(output_of(bsr<double, std::int64_t>({}, 0, 0, {}), 3, 0), untouched);
  EXPECT_EQ(output_of(skyline<double, std::int64_t>({}, 0, 0, {}), 3, 0), untouched);
}

// The identity reads nothing of the matrix, whatever its shape.
TEST(Limits, SkylineIdentity) {
  const double alpha = 3, beta = 1, x[5] = {2, 2, 2, 2, 2};
  for (const char* how : {"GLNF", "GUNF", "DLUF", "DUUF"}) {
    for (const std::int64_t m : {3, 5}) {
      // The shapes are 3 by 5 and 5 by 3, both with a diagonal of 3.
      const std::int64_t k = 8 - m;
      double y[5] = {1, 1, 1, 1, 1};
      ozr_spblas_ozr_dskymv("N", &m, &k, &alpha, how, nullptr, nullptr, x, &beta, y);
      // On the diagonal 1 * 1 + 3 * 2 = 7. With 5 rows the last two get only beta * y = 1; with 3
      // rows they lie behind the output and must not be touched. Type G is expected to act as the
      // identity, too, even with the letter N.
      for (std::int64_t i = 0; i < 5; ++i) EXPECT_EQ(y[i], i < 3 ? 7 : 1) << how << ", " << m << " rows";
    }
  }
}

// These solves read neither the matrix nor the right-hand side when alpha is 0.
TEST(Limits, SolvesForAlpha0) {
  const std::int64_t m = 3, size = 1;
  const double alpha = 0;
  const double* const none = nullptr;
  const std::int64_t* const nothing = nullptr;
  const std::vector<double> zeros(m);
  // Fives, so that zeros can only come from the solve having written them.
  std::vector<double> y(m, 5), z = y;
  ozr_spblas_ozr_dbsrsv("N", &m, &size, &alpha, "TLNF", none, nothing, nothing, nothing, none, y.data());
  EXPECT_EQ(y, zeros);
  ozr_spblas_ozr_dskysv("N", &m, &alpha, "TLNF", none, nothing, none, z.data());
  EXPECT_EQ(z, zeros);
}

// Hides the arrays() of a storage. Nothing here is virtual: it works because apply() deduces the
// type of the storage and thus finds this one.
template <class Storage>
struct without_arrays : Storage {
  using Storage::Storage;
  // A tuple of the same types, each made from nothing: null for the pointers, 0 for numbers such
  // as the count of entries or the ld of diagonals.
  auto arrays() const { return decltype(Storage::arrays())(); }
};

// Nothing reads the arrays of an identity. What a product doubles, a solve halves.
TEST(Limits, IdentityWithoutArrays) {
  const auto check = []<template <class, class> class Format>() {
    using storage = without_arrays<Format<double, std::int64_t>>;
    constexpr std::int64_t rows = 6, m = rows / storage::size;
    for (const letters& how : {letters{'D', 'L', 'U', 'F'}, letters{'D', 'U', 'U', 'C'}}) {
      const storage identity({}, rows, rows, how);
      // Square, so that the same memory can be taken by rows for base 'C' and by columns for 'F'.
      // Input and output are read alike, and comparing them place by place holds for both.
      const matrix<double> b = whole_matrix<double>(rows, rows, 1);
      matrix<double> x(rows, rows), first(rows, 1);
      apply(storage::mv, identity, std::tuple('N', m, m), 2., how, b.data(), 0., first.data());
      apply(storage::sv, identity, std::tuple('N', m), .5, how, first.data(), first.data());
      apply(storage::mm, identity, std::tuple('N', m, rows, m), 2., how, b.data(), b.ld, 0., x.data(), x.ld);
      apply(storage::sm, identity, std::tuple('N', m, rows), .5, how, x.data(), x.ld, x.data(), x.ld);
      EXPECT_TRUE(std::equal(first.data(), first.data() + rows, b.data()));
      EXPECT_TRUE(close(x.values, b.values, 0));
    }
  };
  check.operator()<csr>();
  check.operator()<csc>();
  check.operator()<coo>();
  check.operator()<dia>();
  check.operator()<skyline>();
  check.operator()<bsr>();
}

// A factor of 1 changes nothing, one of 0 leaves the identity out, and a large diagonal has a reciprocal.
TEST(Limits, NumbersThatArentOrdinary) {
  using complex = std::complex<double>;
  const double infinity = std::numeric_limits<double>::infinity();
  // The squared magnitude of this diagonal is 2e400, which overflows, so a reciprocal formed as
  // conjugate over square would come out as 0 instead of 5e-201 * (1 - i).
  const entries<complex> large = {{0, 0, {1e200, 1e200}}};
  const letters how{'D', 'L', 'N', 'F'}, identity{'D', 'L', 'U', 'F'};
  const complex x(2e200, 2e200), unbounded(infinity, 1);
  complex y;
  apply(skyline<complex, std::int64_t>::sv, skyline<complex, std::int64_t>(large, 1, 1, how),
        std::tuple('N', std::int64_t{1}), complex(1), how, &x, &y);
  EXPECT_NEAR(y.real(), 2, 1e-15);
  EXPECT_NEAR(y.imag(), 0, 1e-15);
  // Multiplying (infinity, 1) by a complex 1 gives infinity * 0 in the imaginary part, which is
  // NaN and equals nothing. The value returns intact only if neither alpha nor the unit diagonal
  // is multiplied in.
  const auto solve = [&]<class Storage>(const Storage& a) {
    apply(Storage::sv, a, std::tuple('N', std::int64_t{1}), complex(1), identity, &unbounded, &y);
    return y;
  };
  EXPECT_EQ(solve(csr<complex, std::int64_t>(large, 1, 1, identity)), unbounded);
  EXPECT_EQ(solve(coo<complex, std::int64_t>(large, 1, 1, identity)), unbounded);
  EXPECT_EQ(solve(dia<complex, std::int64_t>(large, 1, 1, identity)), unbounded);
  EXPECT_EQ(solve(skyline<complex, std::int64_t>(large, 1, 1, identity)), unbounded);

  constexpr std::int64_t one = 1;
  apply(csr<complex, std::int64_t>::sv, csr<complex, std::int64_t>(large, 1, 1, how), std::tuple('N', one),
        complex(1), how, &unbounded, &y);
  // (infinity + i) * (1 - i) has the real part infinity + 1 and the imaginary part 1 - infinity;
  // the tiny factor 5e-201 changes neither.
  EXPECT_EQ(y, complex(infinity, -infinity));

  const entries<complex> two = {{0, 0, 2}};
  const auto check = [&]<template <class, class> class Format>() {
    using storage = Format<complex, std::int64_t>;
    const complex finite(1, 1);
    for (const letters& read : {letters{'G', 'L', 'N', 'F'}, letters{'S', 'L', 'N', 'F'}, how}) {
      // With beta = 1 the old y has to be added as it is: infinity + 2 and 1 + 2 * 1 = 3. A
      // complex product with beta would turn the 3 into NaN.
      y = unbounded;
      apply(storage::mv, storage(two, 1, 1, read), std::tuple('N', one, one), complex(1), read, &finite,
            complex(1), &y);
      EXPECT_EQ(y, complex(infinity, 3));
    }
    // The stored 2 must not count, as the letter U puts a 1 in its place. The y left from above is
    // infinite, so beta = 0 has to overwrite it: 0 * infinity would be NaN.
    const storage ones(two, 1, 1, identity);
    apply(storage::mv, ones, std::tuple('N', one, one), complex(1), identity, &unbounded, complex(0), &y);
    EXPECT_EQ(y, unbounded);
    // Now alpha is 0 and x infinite. The product has to be skipped, not multiplied by 0, for y to
    // stay finite.
    y = finite;
    apply(storage::mv, ones, std::tuple('N', one, one), complex(0), identity, &unbounded, complex(1), &y);
    EXPECT_EQ(y, finite);
    apply(storage::sm, ones, std::tuple('N', one, one), complex(1), identity, &unbounded, one, &y, one);
    EXPECT_EQ(y, unbounded);
  };
  check.operator()<csr>();
  check.operator()<coo>();
  check.operator()<dia>();
}

}  // namespace
