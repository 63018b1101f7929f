// BLAS under the core's names: one routine for each kind of argument list and result.
#include <gtest/gtest.h>

#include <chrono>
#include <cmath>
#include <complex>
#include <cstdint>
#include <filesystem>
#include <limits>
#include <thread>
#include <vector>

#include "ozr/trans.h"
#include "ozr/types.h"

extern "C" {
// Arguments go by address, even the letters and sizes, as in Fortran. The names with lp64 take
// 32-bit integers and the others 64-bit ones, so a declaration with the wrong width would have the
// routine read the wrong bytes.
void ozr_blas_xdgemm(const char*, const char*, const int64_t*, const int64_t*, const int64_t*, const double*,
                     const double*, const int64_t*, const double*, const int64_t*, const double*, double*,
                     const int64_t*);
void ozr_blas_lp64_xdgemm(const char*, const char*, const int32_t*, const int32_t*, const int32_t*,
                          const double*, const double*, const int32_t*, const double*, const int32_t*,
                          const double*, double*, const int32_t*);
// The complex dot products store their result through the first pointer, while the norms below
// return a real number as the value of the function.
void ozr_blas_zdotc(ozr_complex16*, const int64_t*, const ozr_complex16*, const int64_t*,
                    const ozr_complex16*, const int64_t*);
void ozr_blas_lp64_cdotc(ozr_complex8*, const int32_t*, const ozr_complex8*, const int32_t*,
                         const ozr_complex8*, const int32_t*);
void ozr_blas_sscal(const int64_t*, const float*, float*, const int64_t*);
float ozr_blas_scnrm2(const int64_t*, const ozr_complex8*, const int64_t*);
double ozr_blas_lp64_dznrm2(const int32_t*, const ozr_complex16*, const int32_t*);
int32_t ozr_blas_lp64_idamax(const int32_t*, const double*, const int32_t*);
}

namespace {

TEST(blas, products_in_both_widths_take_letters_of_either_case) {
  // The columns of a are (1, 2, 3) and (4, 5, 6), those of b (1, 0, 2) and (1, 1, 1). The first
  // element is 1 + 0 + 6 = 7, and c, which starts as 1, adds 10 times that, hence 17.
  const double a[] = {1, 2, 3, 4, 5, 6}, b[] = {1, 0, 2, 1, 1, 1}, one = 1,
               ten = 10;                                  // 3 by 2 each, by columns
  const std::vector<double> expected = {17, 26, 16, 25};  // 10 + transpose of a, times b
  // The 2 serves as both dimensions of the result and as its leading dimension. The 3 is the inner
  // dimension and the leading dimension of a and b.
  const int64_t wide[] = {2, 3};
  const int32_t narrow[] = {2, 3};
  for (const char* letters : {"TN", "tn"}) {
    std::vector<double> c(4, 1), d(4, 1);
    // The routine reads one letter through each pointer, so letters + 1 gives it the second one
    // without a string of its own.
    ozr_blas_xdgemm(letters, letters + 1, wide, wide, wide + 1, &one, a, wide + 1, b, wide + 1, &ten,
                    c.data(), wide);
    ozr_blas_lp64_xdgemm(letters, letters + 1, narrow, narrow, narrow + 1, &one, a, narrow + 1, b, narrow + 1,
                         &ten, d.data(), narrow);
    EXPECT_EQ(c, expected) << letters;
    EXPECT_EQ(d, expected) << letters;
  }
}

TEST(blas, copies_keep_infinities) {
  const ozr_complex16 infinite = {std::numeric_limits<double>::infinity(), 0};
  ozr_complex16 a = infinite;
  // The factor is 1. Multiplying it out as a full complex product would give infinity times 0 in
  // the imaginary part, which is NaN, so the element has to be copied or conjugated without that
  // step.
  ozr_trans_ozr_zimatcopy('C', 'T', 1, 1, 1, &a, 1, 1);
  EXPECT_EQ(a, infinite);
}

TEST(blas, results_come_back_in_their_own_type) {
  // The dot product conjugates its first vector: (1 - 2i) i = 2 + i and 3 (1 + i) = 3 + 3i make 5
  // + 4i. The norm of x is the root of 1 + 4 + 9 = 14.
  const ozr_complex16 x[] = {{1, 2}, {3, 0}}, y[] = {{0, 1}, {1, 1}};
  const ozr_complex8 u[] = {{1, 2}, {3, 0}}, v[] = {{0, 1}, {1, 1}};
  const double reals[] = {1, -7, 3};
  const int64_t two = 2, step = 1;
  const int32_t narrow_two = 2, narrow_three = 3, narrow_step = 1;
  ozr_complex16 wide_dot;
  ozr_complex8 narrow_dot;
  ozr_blas_zdotc(&wide_dot, &two, x, &step, y, &step);
  ozr_blas_lp64_cdotc(&narrow_dot, &narrow_two, u, &narrow_step, v, &narrow_step);
  EXPECT_EQ(wide_dot, ozr_complex16(5, 4));
  EXPECT_EQ(narrow_dot, ozr_complex8(5, 4));
  EXPECT_FLOAT_EQ(ozr_blas_scnrm2(&two, u, &step), std::sqrt(14.0f));
  EXPECT_DOUBLE_EQ(ozr_blas_lp64_dznrm2(&narrow_two, x, &narrow_step), std::sqrt(14.0));
  // Positions count from 1 and absolute values are compared, so -7 in second place gives 2.
  EXPECT_EQ(ozr_blas_lp64_idamax(&narrow_three, reals, &narrow_step), 2);
}

TEST(blas, a_factor_that_is_not_a_number_does_not_pass_for_zero) {
  const int64_t two = 2;
  const float factor = NAN;
  float x[] = {1, 2, 3};
  // A step of 2 takes x[0] and x[2]. The element between them has to keep its 2.
  ozr_blas_sscal(&two, &factor, x, &two);
  EXPECT_TRUE(std::isnan(x[0]) && x[1] == 2 && std::isnan(x[2]));
}

TEST(blas, products_of_16_threads_at_once_are_right_and_start_no_thread) {
  constexpr int64_t n = 200;
  const auto wrong_products = [&](int seed) {
    std::vector<double> a(n * n), b(n * n), c(n * n), expected(n * n);
    for (int64_t i = 0; i < n * n; ++i) {
      // The elements are whole numbers from -5 to 5 here and from -6 to 6 in b, so a sum of 200
      // products stays within 6000. Every step is exact in double, whatever the order of the
      // additions, and the results can be compared with != below.
      a[i] = static_cast<double>((i * 7 + seed) % 11) - 5;
      b[i] = static_cast<double>((i * 3 + seed) % 13) - 6;
    }
    for (int64_t j = 0; j < n; ++j)
      for (int64_t k = 0; k < n; ++k)
        for (int64_t i = 0; i < n; ++i) expected[i + j * n] += a[i + k * n] * b[k + j * n];
    const double one = 1, zero = 0;
    int wrong = 0;
    for (int repeat = 0; repeat < 20; ++repeat) {
      ozr_blas_xdgemm("N", "N", &n, &n, &n, &one, a.data(), &n, b.data(), &n, &zero, c.data(), &n);
      wrong += c != expected;
    }
    return wrong;
  };
  // A thread that never stored its count would leave the -1, which the comparison with zeros also
  // catches.
  std::vector<int> wrong(16, -1);
  {
    // The vector has a block of its own so that all 16 threads are joined before their counts are
    // read and the threads are listed. Each one writes only its own element of wrong, so they need
    // no lock.
    std::vector<std::jthread> threads;
    for (int t = 0; t < 16; ++t) threads.emplace_back([&, t] { wrong[t] = wrong_products(t); });
  }
  EXPECT_EQ(wrong, std::vector<int>(16, 0));
#ifdef __SANITIZE_THREAD__
  constexpr int threads_at_rest = 2;  // the sanitizer has one of its own
#else
  constexpr int threads_at_rest = 1;
#endif
  // Linux shows one entry in this directory for each thread of the process, so a worker started by
  // the library and still alive would raise the count.
  const auto listed_threads = [] {
    const std::filesystem::directory_iterator tasks("/proc/self/task");
    return std::distance(begin(tasks), end(tasks));
  };
  // The kernel may list joined threads a little longer.
  for (int wait = 0; wait < 100 && listed_threads() > threads_at_rest; ++wait)
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  EXPECT_EQ(listed_threads(), threads_at_rest);
}

}  // namespace
