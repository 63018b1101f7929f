// Solves with an upper triangle that has another shift for each column.
#include "tests/lapack/entries.h"

namespace {

using namespace ozr::test;

// Solves with shifted upper triangles and checks the solutions by putting them back into the
// equations. Each column k has its own shift w[k], which is taken from the diagonal, and its own
// scale factor. column_norms supplies the norms that the routine expects from its caller. The
// first test covers ordinary solves and the part of each column that takes part, the others
// overflow and pivots that are zero.
template <class T>
class Latrsm : public testing::Test {
 protected:
  using R = ozr::real_of<T>;
  static constexpr auto latrsm = [] {
    if constexpr (sizeof(R) == sizeof(double)) {
      return ozr_lapack_zlatrsm_uxny;
    } else {
      return ozr_lapack_clatrsm_uxny;
    }
  }();

  // The norms of the columns above the diagonal.
  static std::vector<R> column_norms(const matrix<T>& t) {
    // The norms start at 0, and column 0 keeps that, having nothing above its diagonal. An element
    // counts as |re| + |im|, which needs no square root.
    std::vector<R> norms(t.columns);
    for (std::int64_t j = 0; j < t.columns; ++j)
      for (std::int64_t i = 0; i < j; ++i)
        norms[j] += std::abs(std::real(t(i, j))) + std::abs(std::imag(t(i, j)));
    return norms;
  }
};
using complex_types = testing::Types<std::complex<float>, std::complex<double>>;
TYPED_TEST_SUITE(Latrsm, complex_types);

TYPED_TEST(Latrsm, SolvesEachColumnWithItsShift) {
  using T = TypeParam;
  using R = ozr::real_of<T>;
  constexpr std::int64_t n = 12;
  const R tscal = 0.5;
  matrix<T> t = random_matrix<T>(n, n, 1);
  t.for_each([](auto i, auto j, T& element) {
    // NaN below the diagonal would show up in the solution if it were read.
    if (i > j) element = not_a_number<T>();
    // Moves the pivots t(i, i) - w[k] away from 0, so that neither the smallest pivot of 1e-6 nor
    // scaling against overflow comes into play.
    if (i == j) element += T(8);
  });
  const std::vector<R> norms = this->column_norms(t);
  for (const char opt : {'n', 'N', 'c'}) {
    const bool transposed = opt == 'c';
    // As many columns as the triangle has rows, fewer, and more.
    for (const std::int64_t columns : {12, 5, 14}) {
      const matrix<T> b = random_matrix<T>(n, columns, 2);
      const std::vector<T> w = random_numbers<T>(columns, 3);
      matrix<T> x = b;
      std::vector<R> scale(columns);
      call(this->latrsm, opt, n, columns, t.data(), t.ld, x.data(), x.ld, scale.data(), norms.data(),
           w.data(), R(1e-6), tscal);
      for (std::int64_t k = 0; k < columns; ++k) {
        SCOPED_TRACE(testing::Message() << opt << ", column " << k << " of " << columns);
        EXPECT_EQ(scale[k], transposed ? 1 / tscal : 1);
        // Rows outside begin and end must stay as they were. Conjugate transposed, column 3 is
        // solved in rows 3 to 11. Otherwise, with 5 columns, column 1 ends before row 12 - 3 = 9,
        // and with 14 columns, column 0 has no row at all.
        const std::int64_t begin = transposed ? std::min(k, n) : 0;
        const std::int64_t end = transposed ? n : std::max<std::int64_t>(n - (columns - 1 - k), 0);
        for (std::int64_t i = 0; i < n; ++i) {
          if (i < begin || i >= end) {
            EXPECT_EQ(x(i, k), b(i, k));
            continue;
          }
          T sum = transposed ? std::conj(t(i, i) - w[k]) * x(i, k) : (t(i, i) - w[k]) * x(i, k);
          for (std::int64_t j = begin; j < i && transposed; ++j) sum += std::conj(t(j, i)) * x(j, k);
          for (std::int64_t j = i + 1; j < end && !transposed; ++j) sum += t(i, j) * x(j, k);
          // The residual of row i: the matrix is multiplied by tscal, so the sum over the stored
          // elements is too.
          EXPECT_NEAR(std::abs(tscal * sum - b(i, k)), 0, tolerance<T>(n, 4));
        }
      }
    }
  }
}

TYPED_TEST(Latrsm, ScalesWhatWouldOverflow) {
  using T = TypeParam;
  using R = ozr::real_of<T>;
  constexpr std::int64_t n = 8;
  const R huge = std::numeric_limits<R>::max() / 4;
  matrix<T> t(n, n, make<T>(1, 1));
  // The first division by 1e-3 alone would make 250 times the largest number out of huge. That is
  // why a scale below 1 is demanded for huge and not for 1.
  for (std::int64_t i = 0; i < n; ++i) t(i, i) = T(R(1e-3));
  const std::vector<R> norms = this->column_norms(t);
  for (const char opt : {'N', 'C'}) {
    for (const R size : {R(1), huge}) {
      matrix<T> x(n, 1, T(size));
      const T no_shift = 0;
      R scale = -1;
      // Powers of the pivots take the solution beyond what a float holds.
      call(this->latrsm, opt, n, 1, t.data(), t.ld, x.data(), x.ld, &scale, norms.data(), &no_shift, R(0),
           R(1));
      EXPECT_TRUE(scale >= 0 && scale <= 1) << scale;
      if (size == huge) {
        EXPECT_LT(scale, 1);
      }
      R largest = 0;
      for (std::int64_t i = 0; i < n; ++i) {
        EXPECT_TRUE(std::isfinite(std::abs(x(i, 0)))) << x(i, 0);
        largest = std::max(largest, std::abs(x(i, 0)));
      }
      // A solution of zeros would pass the checks for finite elements, but solve nothing.
      EXPECT_GT(largest, 0);
    }
  }
}

TYPED_TEST(Latrsm, ZeroPivotsAreMovedOrGiveANullVector) {
  using T = TypeParam;
  using R = ozr::real_of<T>;
  matrix<T> t(2, 2, T(3));
  t(1, 1) = T(0);
  const std::vector<R> norms = this->column_norms(t);
  const T no_shift = 0;
  matrix<T> x(2, 1, T(1));
  R scale = -1;
  call(this->latrsm, 'N', 2, 1, t.data(), t.ld, x.data(), x.ld, &scale, norms.data(), &no_shift, R(0), R(1));
  // The smallest pivot is 0 here, so the zero pivot stays and the result is a null vector: x1 = 1
  // and x0 = -3 * 1 / 3 = -1.
  EXPECT_EQ(scale, 0);
  EXPECT_EQ(x(1, 0), T(1));
  EXPECT_EQ(x(0, 0), T(-1));
  x = matrix<T>(2, 1, T(1));
  call(this->latrsm, 'N', 2, 1, t.data(), t.ld, x.data(), x.ld, &scale, norms.data(), &no_shift, R(0.5),
       R(1));
  // Now the zero pivot is replaced by 0.5, which gives x1 = 1 / 0.5 = 2 without scaling.
  EXPECT_EQ(scale, 1);
  EXPECT_EQ(x(1, 0), T(2));
}

}  // namespace
