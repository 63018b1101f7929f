// The routines for a matrix and vectors that run on the calling thread, and the direct forms.
#include <algorithm>

#include "ozr/blas_core.h"
#include "platform/core/test_hooks.h"
#include "tests/blas/entries.h"

// Maps an element type to its exported routines, so that one test body serves all four types. The
// general template has no definition, which turns any other type into a compile error.
template <class T>
struct level2;
// The last three parameters are the parts of names that differ between real and complex types.
// Complex types get gerc, he and hb, so outer conjugates its second vector there, and symv, syr
// and sbmv stand for the Hermitian routines.
#define OZR_LEVEL2(p, T, ger, sy, sb)                                           \
  template <>                                                                   \
  struct level2<T> {                                                            \
    static constexpr auto outer = ozr_blas_##p##ger;                            \
    static constexpr auto symv = ozr_blas_##p##sy##mv;                          \
    static constexpr auto syr = ozr_blas_##p##sy##r;                            \
    static constexpr auto syr2 = ozr_blas_##p##sy##r2;                          \
    static constexpr auto trmv = ozr_blas_##p##trmv, trsv = ozr_blas_##p##trsv; \
    static constexpr auto gbmv = ozr_blas_##p##gbmv;                            \
    static constexpr auto sbmv = ozr_blas_##p##sb##mv;                          \
    static constexpr auto tbmv = ozr_blas_##p##tbmv, tbsv = ozr_blas_##p##tbsv; \
    static constexpr auto axpy_direct = ozr_blas_##p##axpy_direct;              \
    static constexpr auto syrk_direct = ozr_blas_##p##syrk_direct;              \
  };
OZR_LEVEL2(s, float, ger, sy, sb)
OZR_LEVEL2(d, double, ger, sy, sb)
OZR_LEVEL2(c, ozr_complex8, gerc, he, hb)
OZR_LEVEL2(z, ozr_complex16, gerc, he, hb)

namespace {

using namespace ozr::test;

template <class T>
class Level2 : public testing::Test {};
TYPED_TEST_SUITE(Level2, all_types);

// Length of the vectors and order of the square matrices in these tests. The parameter n of band
// hides it.
constexpr std::int64_t n = 37;

template <class T>
matrix<T> lower_triangle(matrix<T> a) {
  // Routines told 'L' write nothing above the diagonal, so the written-out matrix needs zeros
  // there before the two are compared as a whole.
  a.for_each([](auto i, auto j, T& element) { element = i < j ? T(0) : element; });
  return a;
}

TYPED_TEST(Level2, AgreesWithTheSumsWrittenOut) {
  using T = TypeParam;
  using L = level2<T>;
  const matrix<T> x = whole_matrix<T>(n, 1, 1), y = whole_matrix<T>(n, 1, 2);
  // H = x y' + y x' + x x', whole and as a triangle.
  matrix<T> expected(n, n), whole(n, n), triangle(n, n);
  // The three pairs add up one after the other, as beta is 1. The first two make up what a single
  // syr2 adds, the third what syr adds.
  for (const auto& [u, v] : {std::pair{&x, &y}, {&y, &x}, {&x, &x}}) {
    add_product(T(1), *u, op('C', *v), T(1), expected);
    call(L::outer, n, n, T(1), u->data(), 1, v->data(), 1, whole.data(), whole.ld);
  }
  call(L::syr2, 'L', n, T(1), x.data(), 1, y.data(), 1, triangle.data(), triangle.ld);
  // The Hermitian form of this update takes a real factor, hence real_of even for complex T.
  call(L::syr, 'L', n, ozr::real_of<T>(1), x.data(), 1, triangle.data(), triangle.ld);
  EXPECT_TRUE(close(whole.values, expected.values, 0));
  EXPECT_TRUE(close(triangle.values, lower_triangle(expected).values, 0));

  // Both start as y, because the old content enters the result three times over.
  matrix<T> product = y, found = y;
  add_product(T(2), expected, x, T(3), product);
  call(L::symv, 'L', n, T(2), triangle.data(), triangle.ld, x.data(), 1, T(3), found.data(), 1);
  EXPECT_TRUE(close(found.values, product.values, 0));

  // With 'U' the routines take the diagonal as 1 without reading it, while add_product does read
  // it, so the ones have to be stored. This changes the matrix, so it has to follow symv.
  for (std::int64_t i = 0; i < n; ++i) triangle(i, i) = T(1);
  add_product(T(1), op('C', triangle), x, T(0), product);
  found = x;
  call(L::trmv, 'L', 'C', 'U', n, triangle.data(), triangle.ld, found.data(), 1);
  EXPECT_TRUE(close(found.values, product.values, 0));
  // Solves with the product that trmv has just left in found, which must lead back to x. Ones on
  // the diagonal mean that no division has to be rounded.
  call(L::trsv, 'L', 'C', 'U', n, triangle.data(), triangle.ld, found.data(), 1);
  EXPECT_TRUE(close(found.values, x.values, 0));
}

TYPED_TEST(Level2, DirectFormsGiveTheSame) {
  using T = TypeParam;
  const matrix<T> a = whole_matrix<T>(n, 5, 1);
  matrix<T> expected(n, n), found(n, n);
  add_product(T(2), a, op('T', a), T(0), expected);
  // syrk_direct fills the lower triangle alone, so the full product is cut down to it.
  expected = lower_triangle(expected);
  call(level2<T>::syrk_direct, 'L', 'N', n, 5, T(2), a.data(), a.ld, T(0), found.data(), found.ld);
  // Adds three times the first column of a to the first column of the result, which lies entirely
  // within the lower triangle.
  call(entries<T>::axpy, n, T(3), a.data(), 1, expected.data(), 1);
  call(level2<T>::axpy_direct, n, T(3), a.data(), 1, found.data(), 1);
  EXPECT_TRUE(close(found.values, expected.values, 0));
}

// A band as BLAS stores it, with a large diagonal, and with NaN where no element of an m by n matrix lies.
template <class T>
matrix<T> band(std::int64_t m, std::int64_t n, std::int64_t kl, std::int64_t ku) {
  matrix<T> a = random_matrix<T>(kl + ku + 1, n, 1);
  a.for_each([&](auto row, auto j, T& element) {
    // Row ku of the storage holds the diagonal. With ku = 2, row 0 of column 0 would be element
    // -2, which doesn't exist and becomes NaN.
    const std::int64_t i = j + row - ku;
    // The added 4 moves the diagonal away from 0, as tbsv divides by it when called with 'N'.
    element = i < 0 || i >= m ? not_a_number<T>() : i == j ? element + T(4) : element;
  });
  return a;
}

// What the routines make of vectors with these steps, whose gaps hold NaN.
template <class T>
std::vector<std::vector<T>> results_with_gaps(std::int64_t incx, std::int64_t incy) {
  using L = level2<T>;
  const auto vector = [](std::int64_t length, std::int64_t step, unsigned seed) {
    std::vector<T> made(length * std::abs(step), not_a_number<T>());
    const std::vector<T> numbers = random_numbers<T>(length, seed);
    // The numbers go in by address even for a negative step, so the routines see them in reverse.
    // That does no harm, because results are compared only between runs with the same steps.
    for (std::int64_t i = 0; i < length; ++i) made[i * std::abs(step)] = numbers[i];
    return made;
  };
  std::vector<std::vector<T>> results;
  for (const auto& [rows, columns] : {std::pair{n, n}, {n, 3L}, {3L, n}, {n, 50L}}) {
    const std::vector<T> x = vector(rows, incx, 1), y = vector(columns, incy, 2);
    matrix<T> sum(rows, columns);
    call(L::outer, rows, columns, T(2), x.data(), incx, y.data(), incy, sum.data(), sum.ld);
    results.push_back(sum.values);
    // Bands may reach beyond the matrix: with ku = 45 and 37 columns, the top row of the storage
    // lies wholly outside and is all NaN.
    for (const auto& [kl, ku] : {std::pair{0, 0}, {1, 0}, {0, 2}, {9, 4}, {2, 45}}) {
      const matrix<T> a = band<T>(rows, columns, kl, ku);
      // The routine overwrites the copy just added to results, so x and y stay unchanged as inputs
      // for the calls that follow.
      results.push_back(y);
      call(L::gbmv, 'C', rows, columns, kl, ku, T(2), a.data(), a.ld, x.data(), incx, T(3),
           results.back().data(), incy);
      results.push_back(x);
      call(L::gbmv, 'N', rows, columns, kl, ku, T(2), a.data(), a.ld, y.data(), incy, T(3),
           results.back().data(), incx);
    }
  }
  const std::vector<T> x = vector(n, incx, 1), y = vector(n, incy, 2);
  for (const std::int64_t k : {0, 1, 6, 30}) {
    for (const char uplo : {'L', 'U'}) {
      const matrix<T> a = uplo == 'L' ? band<T>(n, n, k, 0) : band<T>(n, n, 0, k);
      results.push_back(y);
      call(L::sbmv, uplo, n, k, T(2), a.data(), a.ld, x.data(), incx, T(3), results.back().data(), incy);
      for (const char trans : {'N', 'T', 'C'}) {
        for (const auto routine : {L::tbmv, L::tbsv}) {
          results.push_back(x);
          // Bands with k of 0 or 1 use the stored diagonal, those with 6 or 30 an implied diagonal
          // of ones.
          call(routine, uplo, trans, k < 6 ? 'N' : 'U', n, k, a.data(), a.ld, results.back().data(), incx);
        }
      }
    }
  }
  return results;
}

TYPED_TEST(Level2, PiecesOfLongVectorsGiveTheWhole) {
  using T = TypeParam;
  for (const auto& [incx, incy] : {std::pair{2, 1}, {1, -3}, {-2, 2}}) {
    const auto expected = results_with_gaps<T>(incx, incy);
    // The reference results have to be computed before this line, as the answer of 5 applies from
    // here on. It is far below the 37 elements of most vectors here.
    const ozr_core::tuned_answer pieces("longest vector with gaps", 5);
    const auto found = results_with_gaps<T>(incx, incy);
    // Without this the test would also pass if no routine ever asked for the limit and both runs
    // were the same.
    EXPECT_TRUE(pieces.asked());
    for (std::size_t i = 0; i < found.size(); ++i) {
      // The tolerance grows with the largest magnitude, but never from less than 1. The comparison
      // of an element with itself leaves out the NaN in the gaps.
      double size = 1;
      for (const T& element : expected[i])
        if (element == element) size = std::max<double>(size, std::abs(element));
      EXPECT_TRUE(close(found[i], expected[i], tolerance<T>(n, size)))
          << incx << " " << incy << ", result " << i;
    }
  }
}

TEST(Level2, DirectDotProducts) {
  const float x[] = {1, 2, 3};
  const double y[] = {4, 5, 6};
  // The step -1 reverses the second vector: 1 * 3 + 2 * 2 + 3 * 1 = 10.
  EXPECT_EQ(call(ozr_blas_sdot_direct, 3, x, 1, x, -1), 10);
  // Step 2 takes 4 and 6, step 1 takes 4 and 5: 16 + 30 = 46.
  EXPECT_EQ(call(ozr_blas_ddot_direct, 2, y, 2, y, 1), 46);
}

}  // namespace
