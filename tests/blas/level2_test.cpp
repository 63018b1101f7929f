// The routines for a matrix and vectors that run on the calling thread, and the direct forms.
#include "tests/blas/entries.h"

template <class T>
struct level2;
#define OZR_LEVEL2(p, T, ger, sy)                                               \
  template <>                                                                   \
  struct level2<T> {                                                            \
    static constexpr auto outer = ozr_blas_##p##ger;                            \
    static constexpr auto symv = ozr_blas_##p##sy##mv;                          \
    static constexpr auto syr = ozr_blas_##p##sy##r;                            \
    static constexpr auto syr2 = ozr_blas_##p##sy##r2;                          \
    static constexpr auto trmv = ozr_blas_##p##trmv, trsv = ozr_blas_##p##trsv; \
    static constexpr auto axpy_direct = ozr_blas_##p##axpy_direct;              \
    static constexpr auto syrk_direct = ozr_blas_##p##syrk_direct;              \
  };
OZR_LEVEL2(s, float, ger, sy)
OZR_LEVEL2(d, double, ger, sy)
OZR_LEVEL2(c, ozr_complex8, gerc, he)
OZR_LEVEL2(z, ozr_complex16, gerc, he)

namespace {

using namespace ozr::test;

template <class T>
class Level2 : public testing::Test {};
TYPED_TEST_SUITE(Level2, all_types);

constexpr std::int64_t n = 37;

template <class T>
matrix<T> lower_triangle(matrix<T> a) {
  a.for_each([](auto i, auto j, T& element) { element = i < j ? T(0) : element; });
  return a;
}

TYPED_TEST(Level2, AgreesWithTheSumsWrittenOut) {
  using T = TypeParam;
  using L = level2<T>;
  const matrix<T> x = whole_matrix<T>(n, 1, 1), y = whole_matrix<T>(n, 1, 2);
  // H = x y' + y x' + x x', whole and as a triangle.
  matrix<T> expected(n, n), whole(n, n), triangle(n, n);
  for (const auto& [u, v] : {std::pair{&x, &y}, {&y, &x}, {&x, &x}}) {
    add_product(T(1), *u, op('C', *v), T(1), expected);
    call(L::outer, n, n, T(1), u->data(), 1, v->data(), 1, whole.data(), whole.ld);
  }
  call(L::syr2, 'L', n, T(1), x.data(), 1, y.data(), 1, triangle.data(), triangle.ld);
  call(L::syr, 'L', n, ozr::real_of<T>(1), x.data(), 1, triangle.data(), triangle.ld);
  EXPECT_TRUE(close(whole.values, expected.values, 0));
  EXPECT_TRUE(close(triangle.values, lower_triangle(expected).values, 0));

  matrix<T> product = y, found = y;
  add_product(T(2), expected, x, T(3), product);
  call(L::symv, 'L', n, T(2), triangle.data(), triangle.ld, x.data(), 1, T(3), found.data(), 1);
  EXPECT_TRUE(close(found.values, product.values, 0));

  for (std::int64_t i = 0; i < n; ++i) triangle(i, i) = T(1);
  add_product(T(1), op('C', triangle), x, T(0), product);
  found = x;
  call(L::trmv, 'L', 'C', 'U', n, triangle.data(), triangle.ld, found.data(), 1);
  EXPECT_TRUE(close(found.values, product.values, 0));
  call(L::trsv, 'L', 'C', 'U', n, triangle.data(), triangle.ld, found.data(), 1);
  EXPECT_TRUE(close(found.values, x.values, 0));
}

TYPED_TEST(Level2, DirectFormsGiveTheSame) {
  using T = TypeParam;
  const matrix<T> a = whole_matrix<T>(n, 5, 1);
  matrix<T> expected(n, n), found(n, n);
  add_product(T(2), a, op('T', a), T(0), expected);
  expected = lower_triangle(expected);
  call(level2<T>::syrk_direct, 'L', 'N', n, 5, T(2), a.data(), a.ld, T(0), found.data(), found.ld);
  call(entries<T>::axpy, n, T(3), a.data(), 1, expected.data(), 1);
  call(level2<T>::axpy_direct, n, T(3), a.data(), 1, found.data(), 1);
  EXPECT_TRUE(close(found.values, expected.values, 0));
}

TEST(Level2, DirectDotProducts) {
  const float x[] = {1, 2, 3};
  const double y[] = {4, 5, 6};
  EXPECT_EQ(call(ozr_blas_sdot_direct, 3, x, 1, x, -1), 10);
  EXPECT_EQ(call(ozr_blas_ddot_direct, 2, y, 2, y, 1), 46);
}

}  // namespace
