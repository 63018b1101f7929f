#include "common/core/lapack.h"
#include "platform/core/test_hooks.h"
#include "tests/lapack/entries.h"
#include "tests/support/failures.h"

namespace {

using namespace ozr::test;

// One triangle of a positive definite matrix. What no routine may read holds NaN.
template <class T>
matrix<T> positive_definite(std::int64_t n, char uplo) {
  const matrix<T> x = random_matrix<T>(n, n, 1);
  matrix<T> a(n, n);
  a.for_each([&](auto i, auto j, T& element) {
    element = i == j ? T(2 * n) : i < j ? x(i, j) : ozr::conjugate(x(j, i));
    if (i != j && (i < j) != (uplo == 'U')) element = not_a_number<T>();
  });
  return a;
}

// U^H U or L L^H, with NaN where `like` has it.
template <class T>
matrix<T> square_of(const matrix<T>& factor, char uplo, const matrix<T>& like) {
  matrix<T> full = factor, product = like;
  full.for_each([&](auto i, auto j, T& element) {
    if (i != j && (i < j) != (uplo == 'U')) element = T(0);
  });
  const matrix<T> transposed = op('C', full);
  add_product(T(1), uplo == 'U' ? transposed : full, uplo == 'U' ? full : transposed, T(0), product);
  product.for_each([&](auto i, auto j, T& element) {
    if (like(i, j) != like(i, j)) element = like(i, j);
  });
  return product;
}

template <class T>
class Potrf : public testing::Test {
 protected:
  // Tiles of 10 and blocks of up to 2 by 2 tiles, for matrices that are small.
  static constexpr ozr::core::routine_name<T> name{"POTRF"};
  const ozr_core::tuned_answer sizes{name, 1, 10}, always_threaded{name, 3, 0};
};
TYPED_TEST_SUITE(Potrf, all_types);

template <class T>
void expect_factor(std::int64_t n, char uplo) {
  SCOPED_TRACE(testing::Message() << uplo << " " << n << ", budget " << ozr_serv_get_max_threads());
  const matrix<T> original = positive_definite<T>(n, uplo);
  matrix<T> a = original;
  std::int64_t info = -1;
  call(entries<T>::potrf, static_cast<char>(uplo | 0x20), n, a.data(), a.ld, &info);
  EXPECT_EQ(info, 0);
  EXPECT_TRUE(close(square_of(a, uplo, original).values, original.values, tolerance<T>(n, n)));
}

TYPED_TEST(Potrf, FactorSquaredIsTheMatrix) {
  for (const int budget : budgets) {
    const budget_scope scope(budget);
    for (const std::int64_t n : {65, 100, 187}) {
      for (const char uplo : {'U', 'L'}) expect_factor<TypeParam>(n, uplo);
    }
  }
}

TEST(PotrfEntry, BlocksOfSeveralTilesGiveTheSameFactor) {
  const budget_scope scope(2);
  for (const char uplo : {'U', 'L'}) expect_factor<double>(500, uplo);
}

TYPED_TEST(Potrf, InfoNamesTheFirstMinorThatIsNotPositive) {
  using T = TypeParam;
  for (const std::int64_t first : {0, 44, 99}) {
    for (const char uplo : {'U', 'L'}) {
      for (const auto& [value, other] :
           {std::pair{T(-1), first}, {not_a_number<T>(), first}, {not_a_number<T>(), first / 2}}) {
        for (const int budget : {1, 8}) {
          const budget_scope scope(budget);
          matrix<T> a = positive_definite<T>(100, uplo);
          (uplo == 'L' ? a(first, other) : a(other, first)) = value;
          std::int64_t info = 0;
          call(entries<T>::potrf, uplo, 100, a.data(), a.ld, &info);
          EXPECT_EQ(info, first + 1) << uplo << " " << value << " beside " << other << ", budget " << budget;
        }
      }
    }
  }
}

TYPED_TEST(Potrf, ReportsAKernelThatFails) {
  using T = TypeParam;
  const ozr_core::tuned_answer fails("local potrf fails", 50, 1);
  matrix<T> a = positive_definite<T>(100, 'L');
  std::int64_t info = 0;
  call(entries<T>::potrf, 'L', 100, a.data(), a.ld, &info);
  EXPECT_EQ(info, -1002);
}

TYPED_TEST(Potrf, DoesWithoutMemory) {
  for_each_refused_allocation([] { expect_factor<TypeParam>(100, 'U'); });
}

TEST(PotrfEntry, ChecksItsArguments) {
  const matrix<double> original = positive_definite<double>(100, 'U');
  matrix<double> a = original;
  std::int64_t info = 0;
  const ozr_core::captured_output output;
  call(ozr_lapack_dpotrf, 'X', 100, a.data(), a.ld, &info);
  EXPECT_EQ(info, -1);
  call(ozr_lapack_dpotrf, 'U', -1, a.data(), a.ld, &info);
  EXPECT_EQ(info, -2);
  call(ozr_lapack_dpotrf, 'U', 100, a.data(), 99, &info);
  EXPECT_EQ(info, -4);
  EXPECT_TRUE(close(a.values, original.values, 0));
}

}  // namespace
