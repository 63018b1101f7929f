// The solvers for all eigenpairs in an interval, called as a C caller would.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "tests/eigen/problems.h"

// Checks that the interval solvers find each eigenpair between two bounds, in single and double
// precision, with and without a B. The matrix is the five-point grid, whose eigenvalues are known
// by formula, so the expected list needs no other solver. expect_all_inside builds the grid, lets
// feastinit fill the parameters, calls the solver that interval_solvers picks for the type, and
// compares values, vectors and residuals with that list.
#define OZR_DECLARE_INTERVAL_SOLVERS(p, T)                                                                \
  extern "C" void ozr_feast_##p##feast_scsrev(const char*, const int64_t*, const T*, const int64_t*,      \
                                              const int64_t*, int64_t*, T*, int64_t*, const T*, const T*, \
                                              const int64_t*, T*, T*, int64_t*, T*, int64_t*);            \
  extern "C" void ozr_feast_##p##feast_scsrgv(const char*, const int64_t*, const T*, const int64_t*,      \
                                              const int64_t*, const T*, const int64_t*, const int64_t*,   \
                                              int64_t*, T*, int64_t*, const T*, const T*, const int64_t*, \
                                              T*, T*, int64_t*, T*, int64_t*);
OZR_DECLARE_INTERVAL_SOLVERS(s, float)
OZR_DECLARE_INTERVAL_SOLVERS(d, double)
extern "C" void ozr_feast_feastinit(int64_t*);

namespace ozr::test {
namespace {

template <class T>
struct interval_solvers;
template <>
struct interval_solvers<float> {
  static constexpr auto *ev = ozr_feast_sfeast_scsrev, *gv = ozr_feast_sfeast_scsrgv;
};
template <>
struct interval_solvers<double> {
  static constexpr auto *ev = ozr_feast_dfeast_scsrev, *gv = ozr_feast_dfeast_scsrgv;
};

// The upper triangle of a square grid whose edge is held, in rows that count from 1.
template <class T>
struct grid {
  // Each row gets its diagonal 4, then -1 for the neighbour to the right unless it ends a grid
  // line, then -1 for the one below. Columns thus ascend within a row. With side 3 the first row
  // has columns 1, 2 and 4, the third only 3 and 6, and row_start begins 1, 4.
  explicit grid(int64_t side) : n(side * side) {
    const auto add = [&](int64_t column, T value) {
      col_index.push_back(column + 1);
      values.push_back(value);
    };
    for (int64_t i = 0; i < n; ++i) {
      add(i, 4);
      if ((i + 1) % side != 0) add(i + 1, -1);
      if (i + side < n) add(i + side, -1);
      row_start.push_back(std::ssize(values) + 1);
    }
  }

  // The largest element of A x - value x.
  double residual(const T* x, double value) const {
    // Summed in double even for float, so that the check adds little rounding of its own.
    std::vector<double> left(n);
    for (int64_t i = 0; i < n; ++i) {
      left[i] -= value * x[i];
      for (int64_t p = row_start[i] - 1; p < row_start[i + 1] - 1; ++p) {
        const int64_t j = col_index[p] - 1;
        left[i] += values[p] * double{x[j]};
        // Only the upper triangle is held, so an element off the diagonal counts for its mirror
        // image as well.
        if (j != i) left[j] += values[p] * double{x[i]};
      }
    }
    return std::max(std::ranges::max(left), -std::ranges::min(left));
  }

  int64_t n;
  std::vector<int64_t> row_start = {1}, col_index;
  std::vector<T> values;
};

// A pencil has twice the identity as B. Both ends of the interval are those of A alone.
template <class T>
void expect_all_inside(int64_t side, double low, double high, bool is_pencil) {
  SCOPED_TRACE(testing::Message() << side << " x " << side << " in " << sizeof(T) << " bytes, " << low
                                  << " to " << high << (is_pencil ? ", a pencil" : ""));
  const grid<T> a(side);
  const double rounding = 100 * std::numeric_limits<T>::epsilon();
  std::vector<double> expected;
  // An eigenvalue of the grid is the sum of two of a line, with both numbers running from 1 to
  // side.
  const auto part = [&](int64_t i) { return 2 - 2 * std::cos(i * std::numbers::pi / (side + 1)); };
  for (int64_t i = 0; i < a.n; ++i) {
    const double value = part(i / side + 1) + part(i % side + 1);
    // Values within rounding of an end are left out here, and are skipped among the results below,
    // since rounding decides whether the solver counts them.
    if (value > low + rounding && value < high - rounding) expected.push_back(value);
  }
  std::ranges::sort(expected);

  // With B as twice the identity each eigenvalue is half that of A. The interval is halved to
  // match, 1 to 2 becoming 0.5 to 1, and results are doubled before they are compared.
  const double weight = is_pencil ? 2 : 1;
  // Eight places more than expected leave room for values on the ends.
  const int64_t room = std::ssize(expected) + 8;
  const T from = static_cast<T>(low / weight), to = static_cast<T>(high / weight);
  std::vector<int64_t> ones(a.n + 1), parameters(128);
  // The numbers from 1 to n + 1 serve as both the row starts and the columns of the diagonal B.
  std::iota(ones.begin(), ones.end(), 1);
  const std::vector<T> b(a.n, static_cast<T>(weight));
  std::vector<T> values(room), vectors(room * a.n), residuals(room);
  T error = 0;
  int64_t round = 0, found = room, answer = -77;
  // Has to come before the solve, which reads these parameters.
  ozr_feast_feastinit(parameters.data());
  if (is_pencil) {
    interval_solvers<T>::gv("U", &a.n, a.values.data(), a.row_start.data(), a.col_index.data(), b.data(),
                            ones.data(), ones.data(), parameters.data(), &error, &round, &from, &to, &room,
                            values.data(), vectors.data(), &found, residuals.data(), &answer);
  } else {
    interval_solvers<T>::ev("U", &a.n, a.values.data(), a.row_start.data(), a.col_index.data(),
                            parameters.data(), &error, &round, &from, &to, &room, values.data(),
                            vectors.data(), &found, residuals.data(), &answer);
  }
  ASSERT_EQ(answer, 0);
  // Those on the ends may count or not.
  int64_t first = 0, end = found;
  while (first < end && weight * values[first] <= low + rounding) ++first;
  while (first < end && weight * values[end - 1] >= high - rounding) --end;
  ASSERT_EQ(end - first, std::ssize(expected));
  for (int64_t j = first; j < end; ++j) {
    const double value = expected[j - first];
    ASSERT_NEAR(weight * values[j], value, rounding);
    ASSERT_LT(a.residual(&vectors[j * a.n], value), rounding);
    ASSERT_LT(residuals[j], rounding);
  }
}

// A grid has as many copies of 4 as rows. Right beside them, factors have tiny pivots.
TEST(EigenIntervals, HoldAllPairsAndEveryCopy) {
  for (const bool is_pencil : {false, true}) {
    expect_all_inside<double>(12, 1, 2, is_pencil);
    const sparse_scope sparse;
    expect_all_inside<double>(36, 1, 1.2, is_pencil);
    expect_all_inside<float>(36, 1, 1.2, is_pencil);
    // The interval surrounds 4, which part(i) + part(71 - i) gives for each i from 1 to 70.
    expect_all_inside<double>(70, 3.99, 4.01, is_pencil);
    expect_all_inside<float>(70, 3.99, 4.01, is_pencil);
    expect_all_inside<double>(35, 2.707, 2.9855492039670857, is_pencil);  // up to one of its values
  }
}

}  // namespace
}  // namespace ozr::test
