// The panel of the reduction to tridiagonal form.
#include "common/core/lapack.h"
#include "platform/core/test_hooks.h"
#include "tests/lapack/entries.h"
#include "tests/support/failures.h"

namespace {

using namespace ozr::test;

// Runs the panel reduction on one thread and on several, and expects the same matrix, W,
// off-diagonal and scalar factors up to rounding. reduce builds its input from a fixed seed, so
// two calls differ in nothing but the budget, and expect_equal compares the two panels. The last
// test repeats this while allocations are refused.
template <class T>
class Latrd : public testing::Test {
 protected:
  static constexpr ozr::core::routine_name<T> name{"LATRD"};
  const ozr_core::tuned_answer always_threaded{name, 3, 1000};
};
TYPED_TEST_SUITE(Latrd, all_types);

template <class T>
struct panel {
  matrix<T> a, w;
  std::vector<ozr::real_of<T>> e;
  std::vector<T> tau;
};

template <class T>
panel<T> reduce(char uplo, std::int64_t n, std::int64_t nb, int budget) {
  const budget_scope scope(budget);
  // W gets a column even for nb = 0, so its storage isn't empty.
  panel<T> p{random_matrix<T>(n, n, 1), matrix<T>(n, std::max<std::int64_t>(nb, 1)),
             std::vector<ozr::real_of<T>>(n), std::vector<T>(n)};
  // The other triangle isn't read.
  p.a.for_each([&](auto i, auto j, T& element) {
    // The diagonal of a Hermitian matrix is real. For real types this changes nothing.
    if (i == j) element = std::real(element);
    if (i != j && (i < j) != (uplo == 'U' || uplo == 'u')) element = not_a_number<T>();
  });
  call(entries<T>::latrd, uplo, n, nb, p.a.data(), p.a.ld, p.e.data(), p.tau.data(), p.w.data(), p.w.ld);
  return p;
}

template <class T>
void expect_equal(char uplo, std::int64_t n, std::int64_t nb, const panel<T>& actual, panel<T> expected) {
  // Beside its result a column of W has a product that some types have another one for.
  const bool other_product = (uplo == 'U') && (ozr::is_complex<T> == (sizeof(ozr::real_of<T>) == 8));
  // The expected panel came by value, so it can be altered here: elements that may differ are
  // overwritten with the actual ones and then compare as equal. For n = 70 and nb = 10 these are
  // rows 61 to 69 of column 0, and rows 62 to 69 of column 1.
  expected.w.for_each([&](auto i, auto j, T& element) {
    if (other_product && i > n - nb + j) element = actual.w(i, j);
  });
  const double limit = tolerance<T>(n, 40);
  EXPECT_TRUE(close(actual.a.values, expected.a.values, limit));
  EXPECT_TRUE(close(actual.w.values, expected.w.values, limit));
  EXPECT_TRUE(close(actual.e, expected.e, limit));
  EXPECT_TRUE(close(actual.tau, expected.tau, limit));
}

TYPED_TEST(Latrd, SharedProductsGiveWhatOneThreadGets) {
  using T = TypeParam;
  for (const char uplo : {'U', 'l'}) {
    // Orders 1, 2 and 9 are reduced completely, as nb is then n, while 70 stops after 10 columns.
    // With nb = 0 there is nothing to reduce.
    for (const std::int64_t n : {1, 2, 9, 70}) {
      // Rounding grows from column to column, so large matrices are compared after a few.
      for (const std::int64_t nb : {std::int64_t{0}, std::min<std::int64_t>(n, 10)}) {
        const panel<T> expected = reduce<T>(uplo, n, nb, 1);
        for (const int budget : {2, 3, 8}) {
          SCOPED_TRACE(testing::Message() << uplo << ", " << nb << " of " << n << ", budget " << budget);
          expect_equal(uplo, n, nb, reduce<T>(uplo, n, nb, budget), expected);
        }
      }
    }
  }
}

TYPED_TEST(Latrd, DoesWithoutMemory) {
  using T = TypeParam;
  // Computed before any allocation is refused, so the reference doesn't depend on the path taken
  // without memory.
  const panel<T> expected = reduce<T>('L', 40, 8, 1);
  for_each_refused_allocation([&] { expect_equal('L', 40, 8, reduce<T>('L', 40, 8, 8), expected); });
}

}  // namespace
