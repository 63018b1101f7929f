/*
 * Compares symm and hemm with products in which the stored triangle has been written out as a full
 * matrix. For each shape and each choice of side and triangle, check builds that full matrix, lets
 * add_product compute the expected result and then calls the routine under every budget. Elements
 * that a routine must not read hold NaN, so reading one spoils the result.
 */
#include "platform/core/test_hooks.h"
#include "tests/blas/entries.h"

namespace {

using namespace ozr::test;

struct sizes {
  std::int64_t m, n;
};

// Small, cut along C's lines, and cut along A's.
constexpr sizes problems[] = {{4, 3}, {90, 210}, {210, 90}, {301, 9}, {9, 301}, {0, 5}, {5, 0}};

// Both letters of each option, and C full of NaN when beta is 0.
template <class T, class Routine>
void check(Routine* routine, bool hermitian) {
  for (const sizes s : problems) {
    for (const char* letters : {"LU", "lL", "Ru", "rl"}) {
      SCOPED_TRACE(testing::Message() << letters << " " << s.m << " " << s.n);
      // Clearing the bit 0x20 turns a small ASCII letter into its capital and leaves capitals as
      // they are.
      const bool left = (letters[0] & ~0x20) == 'L', upper = (letters[1] & ~0x20) == 'U';
      const std::int64_t order = left ? s.m : s.n;
      // The copy is made before the loop below puts NaN into a, so full starts with ordinary
      // numbers everywhere.
      matrix<T> a = whole_matrix<T>(order, order, 1), full = a;
      a.for_each([&](auto i, auto j, T& element) {
        // With the upper triangle stored, (0, 2) passes because 0 < 2 matches upper, and its value
        // goes to (2, 0) of full. When the loop gets to (2, 0) itself, a receives NaN there.
        const bool stored = i == j || (i < j) == upper;
        // A Hermitian matrix has a real diagonal, so the imaginary parts stay in a, where the
        // routine has to ignore them.
        if (i == j && hermitian) full(i, j) = std::real(element);
        if (i != j && stored) full(j, i) = hermitian ? ozr::conjugate(element) : element;
        if (!stored) element = not_a_number<T>();
      });
      const matrix<T> b = whole_matrix<T>(s.m, s.n, 2);
      // 0 times NaN is still NaN, so with beta 0 the routine has to overwrite C instead of scaling
      // it.
      for (const T beta : {make<T>(-1, 2), T(0)}) {
        const matrix<T> c =
            beta == T(0) ? matrix<T>(s.m, s.n, not_a_number<T>()) : whole_matrix<T>(s.m, s.n, 3);
        const T alpha = make<T>(2, -1);
        matrix<T> expected = c;
        // The symmetric factor stands first for the left side and second for the right, which is
        // why its order is m or n.
        add_product(alpha, left ? full : b, left ? b : full, beta, expected);
        for (const int budget : budgets) {
          const budget_scope scope(budget);
          matrix<T> result = c;
          call(routine, letters[0], letters[1], s.m, s.n, alpha, a.data(), a.ld, b.data(), b.ld, beta,
               result.data(), result.ld);
          EXPECT_TRUE(close(result.values, expected.values, 0)) << "budget " << budget;
        }
      }
    }
  }
}

TEST(Symm, AgreesWithTheSumsWrittenOut) {
  check<float>(ozr_blas_ssymm, false);
  check<double>(ozr_blas_dsymm, false);
  check<std::complex<float>>(ozr_blas_csymm, false);
  check<std::complex<double>>(ozr_blas_zsymm, false);
}

// There the core leaves most real products to other kernels.
TEST(Symm, OlderProcessorsDoAsWell) {
  const ozr_core::tuned_answer older("processor class", 5);
  check<float>(ozr_blas_ssymm, false);
  check<double>(ozr_blas_dsymm, false);
}

TEST(Hemm, AgreesWithTheSumsWrittenOut) {
  // Only complex types appear here, since for real ones a Hermitian matrix is just a symmetric
  // one.
  check<std::complex<float>>(ozr_blas_chemm, true);
  check<std::complex<double>>(ozr_blas_zhemm, true);
}

}  // namespace
