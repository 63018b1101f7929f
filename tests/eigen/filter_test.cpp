// The solver that leaves the matrix and the filter to its caller, called as a C caller would.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <complex>
#include <vector>

// Drives an eigenvalue solver by reverse communication: each call returns a request, the loop does
// that piece of work on the shared arrays, and calls again until the request is 0. The loop
// supplies the products with the matrix and with an identity B, the filtered block, and the
// filter's gain at given values.
extern "C" void ozr_feast_dfeast_srci_pfilter(int64_t*, const int64_t*, std::complex<double>*, double*,
                                              std::complex<double>*, double*, double*, int64_t*, double*,
                                              int64_t*, const double*, const double*, const int64_t*, double*,
                                              double*, int64_t*, double*, int64_t*, double*);

namespace ozr::test {
namespace {

// A diagonal matrix with the values 0 to 39, of which four lie in the interval.
TEST(EigenFilter, FindsWhatLiesInTheIntervalByItsCallersProducts) {
  constexpr int64_t n = 40, m = 6;
  constexpr double low = 35.5, high = 45;
  // Close to 1 around 40 and exactly 1/2 at a distance of 4.5, so at the lower end 35.5. The value
  // 36 keeps about 0.72, 35 about 0.30 and 30 less than 0.002.
  const auto gain = [](double value) { return 1 / (1 + std::pow((value - 40) / 4.5, 8)); };
  std::vector<double> work(n * m), projected(2 * m * m), values(m), vectors(n * m), residuals(m), gains(m);
  std::vector<std::complex<double>> complex_work(n * m);
  std::complex<double> shift;
  int64_t parameters[128] = {}, request = -1, round = 0, found = m, answer = 0;
  parameters[2] = 10;
  parameters[3] = 60;
  double error = 0;
  do {
    ozr_feast_dfeast_srci_pfilter(&request, &n, &shift, work.data(), complex_work.data(), projected.data(),
                                  &projected[m * m], parameters, &error, &round, &low, &high, &m,
                                  values.data(), vectors.data(), &found, residuals.data(), &answer,
                                  gains.data());
    for (int64_t i = 0; i < n * m; ++i) {  // blocks are row-major
      // The row number is also the diagonal element: i = 221 is row 36, column 5.
      const double value = static_cast<double>(i / m);
      if (request == 30) work[i] = value * vectors[i];
      if (request == 40) work[i] = vectors[i];
      if (request == -100) vectors[i] = gain(value) * work[i];
    }
    if (request == -101) std::transform(values.begin(), values.end(), gains.begin(), gain);
  } while (request != 0);
  ASSERT_EQ(answer, 0);
  ASSERT_EQ(found, 4);
  for (int64_t j = 0; j < found; ++j) {
    EXPECT_NEAR(values[j], 36 + j, 1e-12);
    // The eigenvector of 36 + j is a unit vector of either sign, so in column j of the block only
    // row 36 + j has size 1.
    EXPECT_NEAR(std::abs(work[(36 + j) * m + j]), 1, 1e-9);
  }
}

}  // namespace
}  // namespace ozr::test
