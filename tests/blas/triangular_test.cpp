/*
 * Checks trmm, trsm and sptrmm and dptrmm, the products with packed storage, against sums computed
 * by add_product. The tests share two helpers: stored_triangle makes the matrix as a caller would
 * pass it, with NaN where nothing may be read, and without_gaps turns it into the full factor that
 * the sums need. Solves are checked by going backwards, from a known product to the matrix it was
 * made of. Other tests use large blocks, tiny diagonals and an alpha of 0.
 */
#include <limits>

#include "platform/core/test_hooks.h"
#include "tests/blas/entries.h"

namespace {

using namespace ozr::test;

template <class T>
class Triangular : public testing::Test {};
TYPED_TEST_SUITE(Triangular, all_types);

// A triangle whose inverse is exact, as callers store it: what no routine may read holds NaN.
template <class T>
matrix<T> stored_triangle(std::int64_t order, char uplo, char diag) {
  matrix<T> a = whole_matrix<T>(order, order, 1);
  a.for_each([&](auto i, auto j, T& element) {
    if (i == j) {
      // Diagonal elements are 2 in odd rows and 1 + i in even ones, whose inverses 0.5 and 0.5 -
      // 0.5i are exact in binary. With a unit diagonal the routine must take 1 without looking, so
      // NaN is stored.
      element = diag == 'U' ? not_a_number<T>() : make<T>(i % 2 ? 2 : 1, i % 2 ? 0 : 1);
    } else if ((i < j) != (uplo == 'U')) {
      element = not_a_number<T>();
    }
  });
  return a;
}

template <class T>
matrix<T> without_gaps(matrix<T> a) {
  a.for_each([&](auto i, auto j, T& element) {
    // NaN is the only value that isn't equal to itself. On the diagonal it stood for an implied 1,
    // elsewhere for a 0.
    if (element != element) element = T(i == j ? 1 : 0);
  });
  return a;
}

struct sizes {
  std::int64_t m, n;
};

// Small, cut into slices, and a large triangle with few lines on either side, which is halved.
constexpr sizes problems[] = {{4, 3}, {90, 210}, {210, 90}, {600, 9}, {9, 600}, {0, 5}, {5, 0}};

TYPED_TEST(Triangular, ProductAndSolveAgreeWithTheSumsWrittenOut) {
  using T = TypeParam;
  // Doubling is exact in binary, so alpha brings in no rounding of its own.
  const T alpha = make<T>(2, 0);
  for (const sizes s : problems) {
    const matrix<T> x = whole_matrix<T>(s.m, s.n, 2);
    for (const char side : {'L', 'R'}) {
      for (const char uplo : {'U', 'L'}) {
        for (const char trans : {'N', 'T', 'C'}) {
          for (const char diag : {'N', 'U'}) {
            SCOPED_TRACE(testing::Message() << side << uplo << trans << diag << " " << s.m << " " << s.n);
            const matrix<T> a = stored_triangle<T>(side == 'L' ? s.m : s.n, uplo, diag);
            const matrix<T> full = op(trans, without_gaps(a));
            // The copies only give the shapes: product is overwritten on the next line, because
            // its old contents count 0 times, and twice becomes alpha x.
            matrix<T> product = x, twice = x;
            add_product(T(1), side == 'L' ? full : x, side == 'L' ? x : full, T(0), product);
            twice.for_each([&](auto, auto, T& element) { element *= alpha; });
            matrix<T> product_twice = product;
            product_twice.for_each([&](auto, auto, T& element) { element *= alpha; });
            for (const int budget : budgets) {
              const budget_scope scope(budget);
              matrix<T> b = x;
              call(entries<T>::trmm, side, uplo, trans, diag, s.m, s.n, alpha, a.data(), a.ld, b.data(),
                   b.ld);
              EXPECT_TRUE(close(b.values, product_twice.values, 0)) << "trmm, budget " << budget;
              // trsm starts from op(A) x and solves for alpha times the right-hand side, so it has
              // to return 2 x, which is what twice holds.
              b = product;
              call(entries<T>::trsm, side, uplo, trans, diag, s.m, s.n, alpha, a.data(), a.ld, b.data(),
                   b.ld);
              EXPECT_TRUE(close(b.values, twice.values, 0)) << "trsm, budget " << budget;
            }
          }
        }
      }
    }
  }
}

// More rows, and more columns, than the core's kernels copy at once.
template <class T>
void check_blocks_of_the_kernel() {
  const budget_scope one_thread(1);
  const T alpha = make<T>(2, -1);
  struct {
    // lines is the other dimension of b: its columns when the triangle is on the left, its rows
    // when it is on the right.
    std::int64_t order, lines;
  } constexpr problems[] = {{505, 35}, {65, 3500}};
  for (const auto& [order, lines] : problems)
    for (const char* letters : {"LLNN", "LUNU", "LLCU", "LUTN", "RLNU", "RUNN", "RLCN", "RUTU"}) {
      const char side = letters[0], uplo = letters[1], trans = letters[2], diag = letters[3];
      const matrix<T> a = stored_triangle<T>(order, uplo, diag), factor = op(trans, without_gaps(a));
      matrix<T> b = side == 'L' ? whole_matrix<T>(order, lines, 2) : whole_matrix<T>(lines, order, 2),
                expected = b;
      // b is still the input here. trmm overwrites it below, so the expected product has to be
      // computed first.
      add_product(alpha, side == 'L' ? factor : b, side == 'L' ? b : factor, T(0), expected);
      call(entries<T>::trmm, side, uplo, trans, diag, b.rows, b.columns, alpha, a.data(), a.ld, b.data(),
           b.ld);
      EXPECT_TRUE(close(b.values, expected.values, 0)) << letters << " " << order;
    }
}

TEST(Triangular, ProductsOfSeveralBlocks) {
  check_blocks_of_the_kernel<double>();
  check_blocks_of_the_kernel<std::complex<float>>();
  check_blocks_of_the_kernel<std::complex<double>>();
}

TYPED_TEST(Triangular, DiagonalsMayHaveNoReciprocals) {
  using T = TypeParam;
  // This is a denormal number whose reciprocal overflows. For float it is 2^-130, and 2^130 is
  // beyond the largest value, just under 2^128; for double, 2^-1026 and 2^1026 do the same. A
  // solve that multiplied by reciprocals of the diagonal would get infinities.
  const auto tiny = std::numeric_limits<ozr::real_of<T>>::min() / 16;
  const matrix<T> x = whole_matrix<T>(40, 40, 2);
  for (const char side : {'L', 'R'})
    for (const char trans : {'N', 'T', 'C'}) {
      matrix<T> a = without_gaps(stored_triangle<T>(40, 'U', 'N')), b = x;
      // The whole triangle is scaled, not just its diagonal. b is then scaled alike, and the
      // solution is still x.
      for (T& element : a.values) element *= tiny;
      const matrix<T> factor = op(trans, a);
      add_product(T(1), side == 'L' ? factor : x, side == 'L' ? x : factor, T(0), b);
      call(entries<T>::trsm, side, 'U', trans, 'N', 40, 40, T(1), a.data(), a.ld, b.data(), b.ld);
      EXPECT_TRUE(close(b.values, x.values, 0)) << side << trans;
    }
}

TYPED_TEST(Triangular, Alpha0StoresZerosAndReadsNothing) {
  using T = TypeParam;
  for (const sizes s : problems) {
    // The larger dimension makes the triangle big enough for both sides. It is NaN throughout, as
    // is b, so reading either one would keep the zeros from coming out.
    const std::int64_t order = std::max(s.m, s.n);
    const matrix<T> a(order, order, not_a_number<T>());
    for (const char side : {'L', 'R'}) {
      for (const auto routine : {entries<T>::trmm, entries<T>::trsm}) {
        matrix<T> b(s.m, s.n, not_a_number<T>());
        call(routine, side, 'U', 'N', 'N', s.m, s.n, T(0), a.data(), a.ld, b.data(), b.ld);
        EXPECT_TRUE(close(b.values, matrix<T>(s.m, s.n).values, 0)) << side << " " << s.m << " " << s.n;
      }
    }
  }
}

template <class T, class Routine>
void check_packed_storage(Routine* routine) {
  const std::int64_t m = 5, n = 4;
  const matrix<T> x = whole_matrix<T>(m, n, 2);
  for (const char side : {'L', 'r'}) {
    for (const char uplo : {'U', 'l'}) {
      for (const char trans : {'n', 'T'}) {
        for (const char diag : {'N', 'u'}) {
          const std::int64_t order = side == 'L' ? m : n;
          // stored_triangle compares with capitals only, so the small letters are changed before
          // the call. The routines themselves get the letters as they are.
          const matrix<T> a = stored_triangle<T>(order, uplo & ~0x20, diag & ~0x20);
          std::vector<T> columns;
          for (std::int64_t j = 0; j < order; ++j) {
            // Packs the stored triangle column by column, without gaps: 15 elements for order 5
            // and 10 for order 4. In the upper case (i, j) lands at i + j (j + 1) / 2, so (1, 2)
            // is element 4.
            for (std::int64_t i = uplo == 'U' ? 0 : j; i < (uplo == 'U' ? j + 1 : order); ++i)
              columns.push_back(a(i, j));
          }
          for (const T alpha : {T(0), T(3)}) {
            matrix<T> result = x, expected = x;
            call(routine, side, uplo, trans, diag, m, n, alpha, columns.data(), result.data(), result.ld);
            // The reference is trmm on the same triangle in full storage, which other tests here
            // compare with sums.
            call(entries<T>::trmm, side, uplo, trans, diag, m, n, alpha, a.data(), a.ld, expected.data(),
                 expected.ld);
            EXPECT_TRUE(close(result.values, expected.values, 0))
                << side << uplo << trans << diag << " " << alpha;
          }
        }
      }
    }
  }
}

TEST(Triangular, ProductWithPackedStorage) {
  check_packed_storage<float>(ozr_blas_sptrmm);
  check_packed_storage<double>(ozr_blas_dptrmm);
}

// The core picks its vectors by the class of the processor. At these sizes one thread takes products of every
// kind for the two sides.
TYPED_TEST(Triangular, OlderProcessorsDoAsWell) {
  using T = TypeParam;
  const ozr_core::tuned_answer older("processor class", 5);
  const budget_scope single(1);
  constexpr std::int64_t n = ozr::is_complex<T> ? 100 : 165;
  const matrix<T> x = whole_matrix<T>(n, n, 2), a = stored_triangle<T>(n, 'L', 'N');
  for (const char side : {'L', 'R'}) {
    // The stored triangle is lower in both rounds, transposed on the left and plain on the right,
    // so one matrix serves for both.
    const char trans = side == 'L' ? 'T' : 'N';
    const matrix<T> full = op(trans, without_gaps(a));
    matrix<T> b = x, product = x;
    add_product(T(1), side == 'L' ? full : x, side == 'L' ? x : full, T(0), product);
    call(entries<T>::trmm, side, 'L', trans, 'N', n, n, T(1), a.data(), a.ld, b.data(), b.ld);
    EXPECT_TRUE(close(b.values, product.values, 0)) << side;
    // The solve takes what trmm has just left in b and must undo it, so this call can't be moved
    // before the product.
    call(entries<T>::trsm, side, 'L', trans, 'N', n, n, T(1), a.data(), a.ld, b.data(), b.ld);
    EXPECT_TRUE(close(b.values, x.values, 0)) << side;
  }
}

}  // namespace
