// LAPACK under the core's names.
#include "ozr/lapack.h"

#include <gtest/gtest.h>

#include <algorithm>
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
#include "tests/support/failures.h"
#include "tests/support/new_process.h"

extern "C" {
// Each of these takes its signature from a routine that the headers declare, so the compiler
// checks the calls below against that signature.
decltype(ozr_lapack_dgetrf) ozr_lapack_xdgetrf;
decltype(ozr_lapack_dlange) ozr_lapack_ps_xdlange;
decltype(ozr_blas_lp64_dgemm) ozr_blas_lp64_xdgemm;
}

namespace {

// The generator starts from a fixed seed, so each call with the same count gives the same numbers.
// Tests rely on this to get back a matrix that a factorisation has overwritten, without keeping a
// copy.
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
    // Pivots are row numbers from 1 upwards, so a -5 that survives in the extra element shows that
    // no pivot was stored there.
    std::vector<int32_t> narrow_pivots(n + 1, -5);
    int64_t wide_info = -1;
    int32_t narrow_info = -1;
    ozr_lapack_xdgetrf(&n, &n, wide.data(), &n, wide_pivots.data(), &wide_info);
    ozr_lapack_lp64_dgetrf(&narrow_n, &narrow_n, narrow.data(), &narrow_n, narrow_pivots.data(),
                           &narrow_info);
    EXPECT_EQ(wide_info, 0);
    EXPECT_EQ(narrow_info, 0);
    EXPECT_EQ(narrow, wide);
    // The range ends with wide_pivots, which leaves the extra element out. The numbers are
    // compared by value across the two widths.
    EXPECT_TRUE(std::equal(wide_pivots.begin(), wide_pivots.end(), narrow_pivots.begin()));
    EXPECT_EQ(narrow_pivots.back(), -5) << "written beyond the end";

    // The rows of the original matrix sum up to the right-hand side of a solution of ones.
    const std::vector<double> a = scattered(n * n);
    std::vector<double> x(n);
    // Columns lie one after the other, so i % n is the row: for n = 5, element 7 belongs to row 2
    // of column 1, counted from 0.
    for (int64_t i = 0; i < n * n; ++i) x[i % n] += a[i];
    const int32_t one = 1;
    ozr_lapack_lp64_dgetrs("n", &narrow_n, &one, narrow.data(), &narrow_n, narrow_pivots.data(), x.data(),
                           &narrow_n, &narrow_info);
    for (const double value : x) EXPECT_NEAR(value, 1, 1e-9);
  }
}

// The first matrix has the columns (1, 2) and (3, 5). The larger 2 makes row 2 the first pivot and
// leaves the multiplier 1 / 2 = 0.5 in a[1]. In the tridiagonal matrix no rows change places, and
// the second diagonal element becomes 3 - (1 / 2) * 4 = 1. The right sides may be null because
// there are none of them.
TEST(lapack, solvers_factor_without_a_right_side) {
  const int32_t n = 2, none = 0;
  double a[] = {1, 2, 3, 5};
  int32_t pivots[2] = {}, info = -1;
  ozr_lapack_lp64_dgesv(&n, &none, a, &n, pivots, nullptr, &n, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(pivots[0], 2);
  EXPECT_EQ(a[1], 0.5);
  double lower = 1, diagonal[] = {2, 3}, upper = 4;
  ozr_lapack_lp64_dgtsv(&n, &none, &lower, diagonal, &upper, nullptr, &n, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(diagonal[1], 1);
}

TEST(lapack, a_refused_copy_of_an_array_is_reported_and_changes_nothing) {
  // The order has to be one for which the pivots take memory of their own, as in the first test.
  // With 5 they would stay on the stack.
  const int32_t n = 200;
  std::vector<double> a = scattered(n * n);
  std::vector<int32_t> pivots(n, -5);
  int32_t info = 0;
  const ozr_core::allocation_watch watch(1);
  ozr_lapack_lp64_dgetrf(&n, &n, a.data(), &n, pivots.data(), &info);
  // The routine has six arguments, so this code can't be mistaken for the position of an invalid
  // one.
  EXPECT_EQ(info, -1002);
  EXPECT_EQ(a, scattered(n * n));
  EXPECT_EQ(pivots, std::vector<int32_t>(n, -5));
}

TEST(lapack, empty_factorisations_and_products_take_the_workspace_that_they_ask_for) {
  const int32_t none = 0, lines = 40;
  std::vector<double> a(lines * lines), tau(lines);
  // Calls run twice. The length of -1 asks for the size of the workspace, which arrives in
  // work[0]; the second call gets exactly that many elements, so an answer that is too small shows
  // up as an error in info. The pointer is taken anew for the second call because resize() may
  // move the elements.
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
  // The sizes come in by reference because the routine wants their addresses. The leading
  // dimension stays at 40 even for a matrix without rows, since LAPACK demands at least 1.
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
      // The side that Q is on gets the length 0: "L" gives a product of 0 x 40, "R" one of 40 x 0.
      // Q then has the order 0 and goes with zero reflectors, so a can be passed both for them and
      // for the matrix to be multiplied.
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

// Once the first pivot, a 1, is eliminated from a matrix of ones, the rest is exactly zero. The
// upper form starts at the last column, so the first zero pivot is number 99 of 100; the lower
// form starts at the first column and meets it at number 2. The column of the pivot holds the
// pivot and multipliers of 1, the other columns of the triangle hold zeros.
TEST(lapack, a_symmetric_matrix_of_rank_one_has_one_pivot) {
  constexpr int64_t n = 100;  // more columns than are factored at once
  // The value of type isn't used, only its type. The ones are real, so the matrix is Hermitian as
  // well as symmetric and the same results hold for all three routines.
  const auto expect_one_pivot = [&](auto type, const auto& factor) {
    for (const char* const uplo : {"U", "L"}) {
      const bool is_upper = *uplo == 'U';
      std::vector<decltype(type)> a(n * n, 1), work(64 * n);
      std::vector<int64_t> pivots(n);
      const int64_t length = work.size();
      int64_t info = 0;
      factor(uplo, &n, a.data(), &n, pivots.data(), work.data(), &length, &info);
      EXPECT_EQ(info, is_upper ? n - 1 : 2);
      for (int64_t k = 0; k < n; ++k)
        for (int64_t i = is_upper ? 0 : k; i < (is_upper ? k + 1 : n); ++i)
          ASSERT_EQ(a[i + k * n], double(k == (is_upper ? n - 1 : 0))) << uplo << i << ", " << k;
    }
  };
  expect_one_pivot(double(), ozr_lapack_dsytrf);
  expect_one_pivot(ozr_complex16(), ozr_lapack_zsytrf);
  expect_one_pivot(ozr_complex16(), ozr_lapack_zhetrf);
}

TEST(lapack, frobenius_norms_hold_at_the_ends_of_the_range) {
  constexpr int64_t lines = 100;
  // A matrix of 100 x 100 equal elements has a norm of 100 times their size. The square of 3e-20
  // is 9e-40, below the smallest normal float, so a plain sum of squares would lose digits.
  for (const float size : {1.0f, 1e15f, 3e-20f}) {  // moderate elements, whose columns are not
    const std::vector<float> a(lines * lines, size);
    EXPECT_NEAR(ozr_lapack_slange("F", &lines, &lines, a.data(), &lines, nullptr) / size, lines, 1e-3);
  }
  constexpr int64_t n = 3;
  // The squares of 1e-200 and 1e200 lie outside the range of double, one becoming zero and the
  // other infinite, so the norm has to be scaled on the way. Dividing by the size lets one
  // tolerance serve all three.
  for (const double size : {1.0, 1e-200, 1e200}) {
    for (const char* const uplo : {"U", "L"}) {
      // Minus the unit matrix has a norm of sqrt(3) in every storage.
      std::vector<ozr_complex16> a(n * n), packed(n * (n + 1) / 2);
      for (int64_t k = 0; k < n; ++k) a[k * (n + 1)] = -size;
      EXPECT_NEAR(ozr_lapack_zlanhe("F", uplo, &n, a.data(), &n, nullptr) / size, std::sqrt(3), 1e-15);
      for (const char* const form : {"N", "C"}) {
        int64_t info = -1;
        // This packs the triangle into n * (n + 1) / 2 = 6 elements. The norm below must get the
        // same form and uplo, or it would take elements for diagonal ones that are not.
        ozr_lapack_ztrttf(form, uplo, &n, a.data(), &n, packed.data(), &info);
        EXPECT_NEAR(ozr_lapack_zlanhf("F", form, uplo, &n, packed.data(), nullptr) / size, std::sqrt(3),
                    1e-15);
      }
    }
  }
}

TEST(lapack, row_interchanges_agree_in_both_widths_and_directions) {
  const int64_t n = 3, lda = 8, first = 2, last = 6;
  // These are n, lda, first and last once more, in 32 bits.
  const int32_t narrow[] = {3, 8, 2, 6};
  const int64_t partners[] = {5, 7, 8, 5, 6};  // of rows 2 to 6
  for (const int64_t step : {1, -1, 2, -2}) {
    const auto narrow_step = static_cast<int32_t>(step);
    std::vector<int64_t> pivots(12);
    // The pivot of row first + i lies i * |step| places after that of row first, whatever the sign
    // of the step, which only turns the order of the interchanges round. With a step of 2 the last
    // one is at index 1 + 4 * 2 = 9 of 12.
    for (int64_t i = 0; i <= last - first; ++i) pivots[first - 1 + i * std::abs(step)] = partners[i];
    const std::vector<int32_t> narrow_pivots(pivots.begin(), pivots.end());
    std::vector<double> a(lda * n);
    // Every element is different, so any row that ends up in the wrong place shows.
    std::iota(a.begin(), a.end(), 0);
    std::vector<double> b = a;
    ozr_lapack_dlaswp(&n, a.data(), &lda, &first, &last, pivots.data(), &step);
    ozr_lapack_lp64_dlaswp(narrow, b.data(), narrow + 1, narrow + 2, narrow + 3, narrow_pivots.data(),
                           &narrow_step);
    EXPECT_EQ(b, a) << "step " << step;
  }
}

TEST(lapack, functions_and_letters_reach_compiled_fortran) {
  // The rows are (3, 0) and (-4, 12). The Frobenius norm is sqrt(9 + 16 + 144) = 13, the largest
  // row sum 4 + 12 = 16 and the largest column sum max(7, 12) = 12.
  const double a[] = {3, -4, 0, 12};
  const int64_t two = 2;
  double work[2];
  EXPECT_EQ(ozr_lapack_ps_xdlange("F", &two, &two, a, &two, work), 13);
  EXPECT_EQ(ozr_lapack_ps_xdlange("i", &two, &two, a, &two, work), 16);
  EXPECT_EQ(ozr_lapack_ps_xdlange("1", &two, &two, a, &two, work), 12);

  // The quotient is 0.5, but the textbook formula squares the parts of the divisor, and (2e300)²
  // overflows.
  const ozr_complex16 left{1e300, 1e300}, right{2e300, 2e300};
  ozr_complex16 quotient;
  ozr_lapack_zladiv(&quotient, &left, &right);
  EXPECT_EQ(quotient, ozr_complex16(0.5, 0));

  // The matrix with 2 on the diagonal and 1 beside it has the eigenvalues 2 - 1 and 2 + 1, which
  // are returned in ascending order.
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
    // From here on a trapped exception ends the process with a signal, which is why this runs in a
    // process of its own. The data are made before, and the mask is read back at the end to show
    // that the routine left the caller's traps switched on.
    feenableexcept(traps);
    ozr_lapack_dsyevr("V", "A", "L", &n, a.data(), &n, &unused, &unused, &none, &none, &unused, &found,
                      values.data(), vectors.data(), &n, support.data(), room.data(), &length,
                      integers.data(), &integer_length, &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(found, n);
    EXPECT_EQ(fegetexcept(), traps);
  });
}

// LAPACK reports argument i as info = -i. DGEMM has no info, so the text alone tells of its wrong
// letter. Comparing the whole output also catches a message that comes twice.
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
    // Starting from 7 shows whether the routines set info even when everything fits. 1e300 is
    // beyond the largest float, about 3.4e38, and has to give 1.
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
  // The matrix is size times (2, 1; 1, 2), symmetric and positive definite, so it suits the
  // Cholesky solvers too. With b = (3, 3) each unknown is 1 / size = 1e44, more than a float can
  // hold. A negative iter tells that the solver gave up refining in single precision and factored
  // in double.
  const auto expect_solved = [](auto type, const auto& solve) {
    const double size = 1e-44;
    std::vector<decltype(type)> a = {2 * size, size, size, 2 * size}, b = {3, 3}, x(n), work(n);
    int64_t iter = 0, info = 7;
    solve(a.data(), b.data(), x.data(), work.data(), &iter, &info);
    EXPECT_EQ(info, 0);
    EXPECT_LT(iter, 0);
    for (const auto& element : x) EXPECT_LT(std::abs(element * size - 1.0), 1e-15);
  };
  // The lambdas bring the different argument lists into one form; told stands for the addresses of
  // iter and info, which come last in each.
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

TEST(lapack, solves_with_the_transpose_of_a_band_leave_out_no_element) {
  // The tiny element makes LAPACK take care against overflow.
  constexpr double tiny = 1e-300;
  const int64_t n = 3, lda = 3;
  // Each column holds its diagonal element and the two below it. Solving backwards gives x[2] = 2
  // and x[1] = 1 - 2 = -1. With one subdiagonal x[0] = 3 + 1 = 4; with two the 5 counts as well,
  // and x[0] = 4 - 5 * 2 = -6.
  const ozr_complex16 band[] = {1, 1, 5, 1, 1, 0, tiny, 0, 0}, first[] = {4, -6};
  for (const int64_t below : {1, 2}) {
    ozr_complex16 x[] = {3, 1, 2 * tiny};
    double scale = 0, norms[n];
    int64_t info = -1;
    ozr_lapack_zlatbs("L", "C", "N", "N", &n, &below, band, &lda, x, &scale, norms, &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(scale, 1);
    EXPECT_LT(std::abs(x[0] - first[below - 1]), 1e-14);
    EXPECT_LT(std::abs(x[1] + 1.0), 1e-14);
  }
}

// Their callers in LAPACK don't look at what such steps report.
TEST(lapack, steps_without_memory_leave_no_wrong_result) {
  ozr::test::for_each_refused_allocation([] {
    constexpr int64_t n = 200, below = 1, lda = 2;
    // With 1 on the diagonal and -1 below it, the inverse is a lower triangle full of ones. The
    // row sums are at most 2 for the matrix and n for the inverse, so rcond is 1 / (2 n) = 0.0025.
    // On an error it has to be 0, which no caller takes for a well-conditioned matrix.
    std::vector<ozr_complex16> band(n * lda, -1), work(2 * n);
    for (int64_t j = 0; j < n; ++j) band[j * lda] = 1;
    std::vector<double> room(n);
    double rcond = -1;
    int64_t info = 1;
    ozr_lapack_ztbcon("I", "L", "N", &n, &below, band.data(), &lda, &rcond, work.data(), room.data(), &info);
    EXPECT_NEAR(rcond, info == 0 ? 0.5 / n : 0, 1e-9);
  });
  ozr::test::for_each_refused_allocation([] {
    constexpr int64_t n = 300, one = 1, length = 4 * n + 1;
    constexpr double least = 1e-12;
    std::vector<double> a = scattered(n * n), x(n), work(length + 1);
    for (int64_t i = 0; i < n * n; ++i) x[i % n] += a[i];
    std::vector<int64_t> columns(n);
    std::fill_n(columns.begin(), n / 2, 1);  // those stay in front
    int64_t rank = 0, info = 1;
    // The workspace starts at the second element, so work[0] keeps its zero unless the routine
    // writes before the beginning.
    ozr_lapack_dgelsy(&n, &n, &one, a.data(), &n, x.data(), &n, columns.data(), &least, &rank, &work[1],
                      &length, &info);
    EXPECT_EQ(work[0], 0);
    for (const double value : x) ASSERT_NEAR(value, 1, 1e-9);
  });
}

TEST(lapack, tuning_answers_come_from_a_test_first_and_from_lapack_last) {
  const int64_t block_size = 1, longest_run = 17, n = 1000, none = -1;
  const auto ask = [&](const int64_t& query, const char* routine) {
    return ozr_lapack_ilaenv(&query, routine, " ", &n, &n, &none, &none);
  };
  EXPECT_EQ(ask(block_size, "DGERQF"), 32);
  EXPECT_GT(ask(longest_run, "DGETRF"), 0);
  // The asking above doesn't count for this object: asked() is still false here and turns true
  // only after the next question. The answer holds for DGERQF alone, as SGERQF keeps its 32.
  const ozr_core::tuned_answer set("DGERQF", block_size, 7);
  EXPECT_FALSE(set.asked());
  EXPECT_EQ(ask(block_size, "DGERQF"), 7);
  EXPECT_EQ(ask(block_size, "SGERQF"), 32);
  EXPECT_TRUE(set.asked());
}

}  // namespace
