/*
 * Compares the four gemv routines with sums written out in plain loops. check goes through all
 * problems with five letters, makes the operands, works out what is expected and calls the routine
 * it was given. One test runs it for each element type; another runs it for double while
 * allocations are refused, and demands the same numbers.
 */
#include <gtest/gtest.h>

#include "ozr/blas.h"
#include "tests/support/failures.h"
#include "tests/support/numbers.h"

namespace {

using namespace ozr::test;

template <class T>
using gemv_function = void(const char*, const std::int64_t*, const std::int64_t*, const T*, const T*,
                           const std::int64_t*, const T*, const std::int64_t*, const T*, T*,
                           const std::int64_t*);

struct problem {
  std::int64_t m, n, incx, incy;
};

// Small, square, wide, and tall enough to be cut into rows; vectors that run backwards.
constexpr problem problems[] = {{3, 5, 1, 1}, {700, 300, 1, 1}, {7, 20001, 2, -1}, {9003, 21, -3, -2}};

template <class T>
void check(gemv_function<T>* gemv) {
  for (const problem& p : problems) {
    for (const char trans : {'N', 'n', 'T', 'C', 'c'}) {
      SCOPED_TRACE(testing::Message() << trans << " " << p.m << " by " << p.n);
      const bool plain = trans == 'N' || trans == 'n';
      const bool conjugated = trans == 'C' || trans == 'c';
      // Three more than m, so columns do not lie next to each other and a mix-up of lda and m
      // shows.
      const std::int64_t inputs = plain ? p.n : p.m, outputs = plain ? p.m : p.n, lda = p.m + 3;
      const auto a = whole_numbers<T>(lda * p.n, 1);
      const auto x = whole_numbers<T>(inputs * std::abs(p.incx) + 1, 2);
      const T alpha = make<T>(2, 1), beta = make<T>(0, 0);
      // beta is 0, so the NaN in y must be overwritten without being read. Places that incy skips
      // stay NaN in expected as well.
      std::vector<T> y(outputs * std::abs(p.incy) + 1, not_a_number<T>()), expected = y;
      const auto at = [](std::int64_t i, std::int64_t n, std::int64_t inc) {
        // With a negative increment element 0 lies at the far end: for n = 5 and inc = -2 it is at
        // (0 - 4) * -2 = 8, and element 4 is at 0.
        return (inc > 0 ? i : i - n + 1) * inc;
      };
      for (std::int64_t i = 0; i < outputs; ++i) {
        T sum = 0;
        for (std::int64_t j = 0; j < inputs; ++j) {
          const T element = plain ? a[i + j * lda] : a[j + i * lda];
          sum += (conjugated ? ozr::conjugate(element) : element) * x[at(j, inputs, p.incx)];
        }
        expected[at(i, outputs, p.incy)] = alpha * sum;
      }
      gemv(&trans, &p.m, &p.n, &alpha, a.data(), &lda, x.data(), &p.incx, &beta, y.data(), &p.incy);
      EXPECT_TRUE(close(y, expected, 0));
    }
  }
}

TEST(Gemv, AgreesWithTheSumsWrittenOut) {
  check<float>(ozr_blas_sgemv);
  check<double>(ozr_blas_dgemv);
  check<std::complex<float>>(ozr_blas_cgemv);
  check<std::complex<double>>(ozr_blas_zgemv);
}

TEST(Gemv, WithoutMemoryForPrivateSumsOneThreadServes) {
  for_each_refused_allocation([] { check<double>(ozr_blas_dgemv); });
}

}  // namespace
