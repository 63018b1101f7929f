// LAPACK under the core's names.
#include "ozr/lapack.h"

#include <gtest/gtest.h>

#include <cfenv>
#include <cmath>
#include <cstdint>
#include <numeric>
#include <random>
#include <utility>
#include <vector>

#include "ozr/blas_core.h"
#include "ozr/lapack_core.h"
#include "platform/core/services.h"
#include "platform/core/test_hooks.h"
#include "tests/support/new_process.h"

extern "C" {
decltype(ozr_lapack_dgetrf) ozr_lapack_xdgetrf;
decltype(ozr_lapack_dlange) ozr_lapack_ps_xdlange;
decltype(ozr_blas_lp64_dgemm) ozr_blas_lp64_xdgemm;
}

namespace {

std::vector<double> scattered(int64_t count) {
  std::mt19937 source(1);
  std::uniform_real_distribution<double> number(-1, 1);
  std::vector<double> values(count);
  for (double& value : values) value = number(source);
  return values;
}

TEST(lapack, callers_with_32_bit_integers_get_the_same_factors) {
  for (const int64_t n : {5, 200}) {  // pivots on the stack, and in memory of their own
    const auto narrow_n = static_cast<int32_t>(n);
    std::vector<double> wide = scattered(n * n), narrow = wide;
    std::vector<int64_t> wide_pivots(n);
    std::vector<int32_t> narrow_pivots(n + 1, -5);
    int64_t wide_info = -1;
    int32_t narrow_info = -1;
    ozr_lapack_xdgetrf(&n, &n, wide.data(), &n, wide_pivots.data(), &wide_info);
    ozr_lapack_lp64_dgetrf(&narrow_n, &narrow_n, narrow.data(), &narrow_n, narrow_pivots.data(),
                           &narrow_info);
    EXPECT_EQ(wide_info, 0);
    EXPECT_EQ(narrow_info, 0);
    EXPECT_EQ(narrow, wide);
    EXPECT_TRUE(std::equal(wide_pivots.begin(), wide_pivots.end(), narrow_pivots.begin()));
    EXPECT_EQ(narrow_pivots.back(), -5) << "written beyond the end";

    // The rows of the original matrix sum up to the right-hand side of a solution of ones.
    const std::vector<double> a = scattered(n * n);
    std::vector<double> x(n);
    for (int64_t i = 0; i < n * n; ++i) x[i % n] += a[i];
    const int32_t one = 1;
    ozr_lapack_lp64_dgetrs("n", &narrow_n, &one, narrow.data(), &narrow_n, narrow_pivots.data(), x.data(),
                           &narrow_n, &narrow_info);
    for (const double value : x) EXPECT_NEAR(value, 1, 1e-9);
  }
}

TEST(lapack, a_refused_copy_of_an_array_is_reported_and_changes_nothing) {
  const int32_t n = 200;
  std::vector<double> a = scattered(n * n);
  std::vector<int32_t> pivots(n, -5);
  int32_t info = 0;
  const ozr_core::allocation_watch watch(1);
  ozr_lapack_lp64_dgetrf(&n, &n, a.data(), &n, pivots.data(), &info);
  EXPECT_EQ(info, -1002);
  EXPECT_EQ(a, scattered(n * n));
  EXPECT_EQ(pivots, std::vector<int32_t>(n, -5));
}

TEST(lapack, empty_factorisations_and_products_take_the_workspace_that_they_ask_for) {
  const int32_t none = 0, lines = 40;
  std::vector<double> a(lines * lines), tau(lines);
  const auto ask_and_run = [&](const char* name, const auto& run) {
    int32_t length = -1, info = -1;
    std::vector<double> work(1);
    run(work.data(), &length, &info);
    length = static_cast<int32_t>(work[0]);
    work.resize(length);
    run(work.data(), &length, &info);
    EXPECT_EQ(info, 0) << name;
    EXPECT_GT(length, 0) << name;
  };
  const auto factorise = [&](const char* name, auto* routine, const int32_t& m, const int32_t& n) {
    ask_and_run(name, [&](double* work, const int32_t* length, int32_t* info) {
      routine(&m, &n, a.data(), &lines, tau.data(), work, length, info);
    });
  };
  for (const auto& [m, n] : {std::pair{none, lines}, {lines, none}}) {
    factorise("geqrf", ozr_lapack_lp64_dgeqrf, m, n);
    factorise("gelqf", ozr_lapack_lp64_dgelqf, m, n);
    factorise("geqlf", ozr_lapack_lp64_dgeqlf, m, n);
    factorise("gerqf", ozr_lapack_lp64_dgerqf, m, n);
  }
  const auto multiply = [&](const char* name, auto* routine) {
    for (const char* const side : {"L", "R"}) {
      const int32_t m = *side == 'L' ? none : lines, n = lines - m;
      ask_and_run(name, [&](double* work, const int32_t* length, int32_t* info) {
        routine(side, "N", &m, &n, &none, a.data(), &lines, tau.data(), a.data(), &lines, work, length, info);
      });
    }
  };
  multiply("ormqr", ozr_lapack_lp64_dormqr);
  multiply("ormlq", ozr_lapack_lp64_dormlq);
  multiply("ormql", ozr_lapack_lp64_dormql);
  multiply("ormrq", ozr_lapack_lp64_dormrq);
}

TEST(lapack, row_interchanges_agree_in_both_widths_and_directions) {
  const int64_t n = 3, lda = 8, first = 2, last = 6;
  const int32_t narrow[] = {3, 8, 2, 6};
  const int64_t partners[] = {5, 7, 8, 5, 6};  // of rows 2 to 6
  for (const int64_t step : {1, -1, 2, -2}) {
    const auto narrow_step = static_cast<int32_t>(step);
    std::vector<int64_t> pivots(12);
    for (int64_t i = 0; i <= last - first; ++i) pivots[first - 1 + i * std::abs(step)] = partners[i];
    const std::vector<int32_t> narrow_pivots(pivots.begin(), pivots.end());
    std::vector<double> a(lda * n);
    std::iota(a.begin(), a.end(), 0);
    std::vector<double> b = a;
    ozr_lapack_dlaswp(&n, a.data(), &lda, &first, &last, pivots.data(), &step);
    ozr_lapack_lp64_dlaswp(narrow, b.data(), narrow + 1, narrow + 2, narrow + 3, narrow_pivots.data(),
                           &narrow_step);
    EXPECT_EQ(b, a) << "step " << step;
  }
}

TEST(lapack, functions_and_letters_reach_compiled_fortran) {
  const double a[] = {3, -4, 0, 12};
  const int64_t two = 2;
  double work[2];
  EXPECT_EQ(ozr_lapack_ps_xdlange("F", &two, &two, a, &two, work), 13);
  EXPECT_EQ(ozr_lapack_ps_xdlange("i", &two, &two, a, &two, work), 16);
  EXPECT_EQ(ozr_lapack_ps_xdlange("1", &two, &two, a, &two, work), 12);

  const ozr_complex16 left{1e300, 1e300}, right{2e300, 2e300};
  ozr_complex16 quotient;
  ozr_lapack_zladiv(&quotient, &left, &right);
  EXPECT_EQ(quotient, ozr_complex16(0.5, 0));

  double matrix[] = {2, 1, 1, 2}, values[2], room[64];
  int64_t integers[16], info = -1;
  const int64_t length = 64, integer_length = 16;
  ozr_lapack_dsyevd("V", "U", &two, matrix, &two, values, room, &length, integers, &integer_length, &info);
  EXPECT_EQ(info, 0);
  EXPECT_NEAR(values[0], 1, 1e-15);
  EXPECT_NEAR(values[1], 3, 1e-15);
}

TEST(lapack, eigenvalues_need_no_division_by_zero_that_the_caller_could_see) {
  ozr::test::in_new_process([] {
    constexpr int64_t n = 30, none = 0, length = 26 * n, integer_length = 10 * n;
    constexpr double unused = 0;
    std::vector<double> a = scattered(n * n), values(n), vectors(n * n), room(length);
    std::vector<int64_t> support(2 * n), integers(integer_length);
    int64_t found = 0, info = -1;
    constexpr int traps = FE_DIVBYZERO | FE_INVALID | FE_OVERFLOW;
    feenableexcept(traps);
    ozr_lapack_dsyevr("V", "A", "L", &n, a.data(), &n, &unused, &unused, &none, &none, &unused, &found,
                      values.data(), vectors.data(), &n, support.data(), room.data(), &length,
                      integers.data(), &integer_length, &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(found, n);
    EXPECT_EQ(fegetexcept(), traps);
  });
}

TEST(lapack, an_invalid_argument_is_reported_once_by_name_and_position) {
  const int32_t n = 2, too_small = 1;
  double a[4] = {};
  int32_t pivots[2], info = 0;
  const ozr_core::captured_output output;
  ozr_lapack_lp64_dgetrf(&n, &n, a, &too_small, pivots, &info);
  EXPECT_EQ(info, -4);
  ozr_lapack_lp64_dgetrs("N", &n, &n, a, &n, pivots, a, &too_small, &info);
  EXPECT_EQ(info, -8);
  const double one = 1;
  ozr_blas_lp64_xdgemm("N", "X", &n, &n, &n, &one, a, &n, a, &n, &one, a, &n);
  EXPECT_EQ(output.text(),
            "DGETRF: argument 4 has an invalid value\n"
            "DGETRS: argument 8 has an invalid value\n"
            "DGEMM: argument 2 has an invalid value\n");
}

TEST(lapack, conversions_of_triangles_tell_what_does_not_fit) {
  const int64_t one = 1;
  for (const double value : {1.0, 1e300}) {
    const double element = value;
    const ozr_complex16 complex_element = value;
    float narrow;
    ozr_complex8 narrow_complex;
    int64_t info = 7, complex_info = 7;
    ozr_lapack_dlat2s("U", &one, &element, &one, &narrow, &one, &info);
    ozr_lapack_zlat2c("U", &one, &complex_element, &one, &narrow_complex, &one, &complex_info);
    EXPECT_EQ(info, value > 1);
    EXPECT_EQ(complex_info, value > 1);
  }
}

TEST(lapack, systems_below_the_range_of_single_precision_are_solved_in_double) {
  constexpr int64_t n = 2, one = 1;
  int64_t pivots[n];
  float narrow[n * (n + 1)];
  ozr_complex8 narrow_complex[n * (n + 1)];
  double norms[n];
  const auto expect_solved = [](auto type, const auto& solve) {
    const double size = 1e-44;
    std::vector<decltype(type)> a = {2 * size, size, size, 2 * size}, b = {3, 3}, x(n), work(n);
    int64_t iter = 0, info = 7;
    solve(a.data(), b.data(), x.data(), work.data(), &iter, &info);
    EXPECT_EQ(info, 0);
    EXPECT_LT(iter, 0);
    for (const auto& element : x) EXPECT_LT(std::abs(element * size - 1.0), 1e-15);
  };
  expect_solved(double(), [&](auto* a, auto* b, auto* x, auto* work, auto... told) {
    ozr_lapack_dsgesv(&n, &one, a, &n, pivots, b, &n, x, &n, work, narrow, told...);
  });
  expect_solved(double(), [&](auto* a, auto* b, auto* x, auto* work, auto... told) {
    ozr_lapack_dsposv("U", &n, &one, a, &n, b, &n, x, &n, work, narrow, told...);
  });
  expect_solved(ozr_complex16(), [&](auto* a, auto* b, auto* x, auto* work, auto... told) {
    ozr_lapack_zcgesv(&n, &one, a, &n, pivots, b, &n, x, &n, work, narrow_complex, norms, told...);
  });
  expect_solved(ozr_complex16(), [&](auto* a, auto* b, auto* x, auto* work, auto... told) {
    ozr_lapack_zcposv("L", &n, &one, a, &n, b, &n, x, &n, work, narrow_complex, norms, told...);
  });
}

TEST(lapack, tuning_answers_come_from_a_test_first_and_from_lapack_last) {
  const int64_t block_size = 1, longest_run = 17, n = 1000, none = -1;
  const auto ask = [&](const int64_t& query, const char* routine) {
    return ozr_lapack_ilaenv(&query, routine, " ", &n, &n, &none, &none);
  };
  EXPECT_EQ(ask(block_size, "DGERQF"), 32);
  EXPECT_GT(ask(longest_run, "DGETRF"), 0);
  const ozr_core::tuned_answer set("DGERQF", block_size, 7);
  EXPECT_FALSE(set.asked());
  EXPECT_EQ(ask(block_size, "DGERQF"), 7);
  EXPECT_EQ(ask(block_size, "SGERQF"), 32);
  EXPECT_TRUE(set.asked());
}

}  // namespace
