// The kernels of BLAS under the core's names.
#include <gtest/gtest.h>

#include <complex>
#include <filesystem>
#include <thread>
#include <vector>

#include "include/ozr/types.h"

extern "C" {
void ozr_blas_xdgemm(const char*, const char*, const int64_t*, const int64_t*, const int64_t*, const double*,
                     const double*, const int64_t*, const double*, const int64_t*, const double*, double*,
                     const int64_t*);
}

namespace {

TEST(blas, products_of_16_threads_at_once_are_right_and_start_no_thread) {
  constexpr int64_t n = 200;
  const auto multiply = [&](int seed) {
    std::vector<double> a(n * n), b(n * n), c(n * n), expected(n * n);
    for (int64_t i = 0; i < n * n; ++i) {
      a[i] = static_cast<double>((i * 7 + seed) % 11) - 5;
      b[i] = static_cast<double>((i * 3 + seed) % 13) - 6;
    }
    for (int64_t j = 0; j < n; ++j)
      for (int64_t k = 0; k < n; ++k)
        for (int64_t i = 0; i < n; ++i) expected[i + j * n] += a[i + k * n] * b[k + j * n];
    const double one = 1, zero = 0;
    int wrong = 0;
    for (int repeat = 0; repeat < 20; ++repeat) {
      ozr_blas_xdgemm("N", "n", &n, &n, &n, &one, a.data(), &n, b.data(), &n, &zero, c.data(), &n);
      wrong += c != expected;
    }
    return wrong;
  };
  std::vector<int> wrong(16, -1);
  {
    std::vector<std::jthread> threads;
    for (int t = 0; t < 16; ++t) threads.emplace_back([&, t] { wrong[t] = multiply(t); });
  }
  EXPECT_EQ(wrong, std::vector<int>(16, 0));
  const std::filesystem::directory_iterator tasks("/proc/self/task");
  EXPECT_EQ(std::distance(begin(tasks), end(tasks)), 1);
}

}  // namespace
