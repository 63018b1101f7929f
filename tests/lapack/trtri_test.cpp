/*
 * Inverts triangular matrices in place and multiplies the result by the original, which must give
 * the identity. The input holds NaN wherever the routine must not read, so a forbidden read spoils
 * the numbers. Before the product, without_gaps replaces these NaN by the zeros and ones that they
 * stand for. Other tests cover a singular matrix and wrong arguments.
 */
#include "common/core/lapack.h"
#include "platform/core/test_hooks.h"
#include "tests/lapack/entries.h"

namespace {

using namespace ozr::test;

// A triangle that is easy to invert. What no routine may read holds NaN.
template <class T>
matrix<T> stored_triangle(std::int64_t n, char uplo, char diag) {
  matrix<T> a = random_matrix<T>(n, n, 1);
  a.for_each([&](auto i, auto j, T& element) {
    element /= ozr::real_of<T>(n);
    if (i == j) element = diag == 'U' ? not_a_number<T>() : make<T>(i % 2 ? 1 : 2, 1);
    // For 'U' this hits the elements with i > j, for 'L' those with i < j.
    if (i != j && (i < j) != (uplo == 'U')) element = not_a_number<T>();
  });
  return a;
}

template <class T>
matrix<T> without_gaps(matrix<T> a) {
  a.for_each([&](auto i, auto j, T& element) {
    // Only NaN differs from itself. On the diagonal it becomes 1, elsewhere 0.
    if (element != element) element = T(i == j);
  });
  return a;
}

template <class T>
class Trtri : public testing::Test {
 protected:
  const ozr_core::tuned_answer block_size{ozr::core::routine_name<T>("TRTRI"), 1, 16},
      largest_for_one_thread{ozr::core::routine_name<T>("TRTRI"), 3, 0};
};
TYPED_TEST_SUITE(Trtri, all_types);

TYPED_TEST(Trtri, ProductWithTheInverseIsTheIdentity) {
  using T = TypeParam;
  for (const std::int64_t n : {1, 16, 48, 65}) {
    for (const char uplo : {'U', 'L'}) {
      for (const char diag : {'N', 'U'}) {
        const matrix<T> original = stored_triangle<T>(n, uplo, diag);
        matrix<T> identity(n, n);
        identity.for_each([](auto i, auto j, T& element) { element = T(i == j); });
        for (const int budget : budgets) {
          SCOPED_TRACE(testing::Message() << uplo << diag << " " << n << ", budget " << budget);
          const budget_scope scope(budget);
          matrix<T> a = original, product(n, n);
          std::int64_t info = -1;
          // Setting this bit turns 'U' into 'u' and 'L' into 'l', so lower case is tested too.
          call(entries<T>::trtri, static_cast<char>(uplo | 0x20), diag, n, a.data(), a.ld, &info);
          EXPECT_EQ(info, 0);
          add_product(T(1), without_gaps(original), without_gaps(a), T(0), product);
          EXPECT_TRUE(close(product.values, identity.values, tolerance<T>(n, 4)));
          // The other triangle, and a unit diagonal, are as they were.
          a.for_each([&](auto i, auto j, T& element) {
            // A NaN that got into the inverse would have been hidden by without_gaps, so the
            // places of all NaN are compared with those of the original.
            EXPECT_EQ(element != element, original(i, j) != original(i, j));
          });
        }
      }
    }
  }
}

TYPED_TEST(Trtri, InfoNamesAZeroOnTheDiagonal) {
  using T = TypeParam;
  for (const int budget : {1, 8}) {
    const budget_scope scope(budget);
    matrix<T> a = stored_triangle<T>(50, 'U', 'N');
    a(30, 30) = a(40, 40) = T(0);
    const matrix<T> untouched = a;
    std::int64_t info = 0;
    call(entries<T>::trtri, 'U', 'N', 50, a.data(), a.ld, &info);
    // Of the two zeros the first one counts, and info counts from one: index 30 gives 31.
    EXPECT_EQ(info, 31);
    EXPECT_TRUE(close(a.values, untouched.values, 0));
  }
}

TEST(TrtriEntry, ChecksItsArguments) {
  double a[4] = {1, 2, 3, 4};
  const ozr_core::captured_output output;
  const auto info_of = [&](char uplo, char diag, std::int64_t n, std::int64_t lda) {
    std::int64_t info = 7;
    call(ozr_lapack_dtrtri, uplo, diag, n, a, lda, &info);
    return info;
  };
  // Each call puts one more argument right, from the left, so the first wrong one must be the one
  // reported. In the fourth, lda = 1 is less than n = 2.
  EXPECT_EQ(info_of('X', 'X', -1, 0), -1);
  EXPECT_EQ(info_of('U', 'X', -1, 0), -2);
  EXPECT_EQ(info_of('U', 'N', -1, 0), -3);
  EXPECT_EQ(info_of('U', 'N', 2, 1), -5);
  EXPECT_EQ(info_of('U', 'N', 0, 1), 0);
  EXPECT_NE(output.text().find("DTRTRI"), std::string::npos) << output.text();
}

}  // namespace
