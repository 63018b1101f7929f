// Matrices with elements that are infinite or no numbers: each call ends, says that it has failed, and writes nothing beside
// its arrays. LAPACK's own routines hung, or wrote there.
#include <algorithm>

#include "ozr/blas_core.h"
#include "ozr/lapack_core.h"
#include "platform/core/test_hooks.h"
#include "tests/lapack/entries.h"

namespace {

using namespace ozr::test;

// Feeds NaN, infinity and the largest finite numbers to eigenvalue solvers, symmetric
// factorisations, bisection and rotations. A call passes if it returns, reports what the test
// expects, and leaves the marked elements around its arrays alone, usually sevens or ones. The
// eigenvalue solvers share one problem type and one table, while the other tests build small
// inputs of their own. Another test passes null arrays with bad sizes, which have to be refused
// before the arrays are looked at.
constexpr std::int64_t n = 30;

struct eigen_problem {
  // The last two columns of right lie beyond the n that a solver may fill, and their sevens show
  // if one goes too far. The same holds for the first and last elements of values, around the 3 n
  // that are handed out.
  matrix<double> a, b, left{n, n}, right{n, n + 2, 7};
  std::vector<double> values = std::vector<double>(3 * n + 2, 7), work = std::vector<double>(40 * n);
  std::vector<std::int64_t> integers = std::vector<std::int64_t>(20 * n);

  explicit eigen_problem(double bad) : a(random_matrix<double>(n, n, 1)), b(random_matrix<double>(n, n, 2)) {
    // Just above the diagonal, so the bad element is also within the Hessenberg part that hseqr
    // works on. It is in column n / 2 + 1 as well, which steqr gets as its diagonal.
    a(n / 2, n / 2 + 1) = bad;
  }
  double* real() { return values.data() + 1; }  // between two others that nobody writes
  double* imaginary() { return real() + n; }
};

// One signature for all solvers, so a loop can run them. The entries are lambdas without captures,
// which convert to plain function pointers.
struct solver {
  const char* name;
  void (*solve)(eigen_problem& p, std::int64_t length, std::int64_t* info);
};

const solver solvers[] = {
    {"geev",
     [](eigen_problem& p, std::int64_t length, std::int64_t* info) {
       call(ozr_lapack_dgeev, 'V', 'V', n, p.a.data(), p.a.ld, p.real(), p.imaginary(), p.left.data(),
            p.left.ld, p.right.data(), p.right.ld, p.work.data(), length, info);
     }},
    {"ggev",
     [](eigen_problem& p, std::int64_t length, std::int64_t* info) {
       // The denominators have no place in the problem, and nothing looks at them afterwards.
       std::vector<double> beta(n);
       call(ozr_lapack_dggev, 'V', 'V', n, p.a.data(), p.a.ld, p.b.data(), p.b.ld, p.real(), p.imaginary(),
            beta.data(), p.left.data(), p.left.ld, p.right.data(), p.right.ld, p.work.data(), length, info);
     }},
    {"gesvd",
     [](eigen_problem& p, std::int64_t length, std::int64_t* info) {
       call(ozr_lapack_dgesvd, 'A', 'A', n, n, p.a.data(), p.a.ld, p.real(), p.left.data(), p.left.ld,
            p.right.data(), p.right.ld, p.work.data(), length, info);
     }},
    {"hseqr",
     [](eigen_problem& p, std::int64_t length, std::int64_t* info) {
       call(ozr_lapack_dhseqr, 'S', 'I', n, 1, n, p.a.data(), p.a.ld, p.real(), p.imaginary(), p.right.data(),
            p.right.ld, p.work.data(), length, info);
     }},
    {"steqr",
     [](eigen_problem& p, std::int64_t, std::int64_t* info) {
       // Takes one column of A as the diagonal and the start of B as the off-diagonal. Any numbers
       // do, as long as the bad one is among them: it is element 15 of 30.
       call(ozr_lapack_dsteqr, 'I', n, &p.a(0, n / 2 + 1), p.b.data(), p.right.data(), p.right.ld,
            p.work.data(), info);
     }},
};

TEST(MatricesWithoutNumbers, AreReportedByEigenvalueSolvers) {
  for (const double bad : {not_a_number<double>(), std::numeric_limits<double>::infinity()}) {
    for (const solver& s : solvers) {
      SCOPED_TRACE(testing::Message() << s.name << " with " << bad);
      // Made anew for each solver, since they overwrite the matrices.
      eigen_problem problem(bad);
      std::int64_t info = 0;
      s.solve(problem, std::ssize(problem.work), &info);
      // Positive means that the computation failed. A negative value would blame an argument, and
      // the arguments are valid here.
      EXPECT_GT(info, 0);
      EXPECT_EQ(problem.values.front(), 7);
      EXPECT_EQ(problem.right(0, n), 7);
    }
  }
}

// LAPACK looks at the sizes first.
TEST(MatricesWithoutNumbers, MayBeMissingWhereASizeIsRefused) {
  // Has to outlive all the calls below, as a refused argument may print a message.
  const ozr_core::captured_output output;
  double* const none = nullptr;
  double length;  // of the workspace, which some tell first
  // Appends info as the last argument and expects minus the position, counted from 1, of the
  // argument that is refused. As info starts at 0, a routine that accepts the call fails the
  // check.
  const auto expect = [](std::int64_t position, auto* routine, auto... arguments) {
    std::int64_t info = 0;
    call(routine, arguments..., &info);
    EXPECT_EQ(info, -position);
  };
  // Each of these three asks for one kind of vectors and makes the leading dimension of just that
  // array too small: position 9 for VT, 11 for U and 13 for C.
  expect(9, ozr_lapack_dbdsqr, 'U', n, 1, 0, 0, none, none, none, n - 1, none, 1, none, 1, none);
  expect(11, ozr_lapack_dbdsqr, 'U', n, 0, n, 0, none, none, none, 1, none, n - 1, none, 1, none);
  expect(13, ozr_lapack_dbdsqr, 'U', n, 0, 0, 1, none, none, none, 1, none, 1, none, n - 1, none);
  expect(6, ozr_lapack_dsteqr, 'V', n, none, none, none, n - 1, none);
  std::int64_t found, robust = 1, *const no_integers = nullptr;
  expect(13, ozr_lapack_dstemr, 'V', 'A', n, none, none, 0.0, 0.0, 0, 0, &found, none, none, n - 1, n,
         no_integers, &robust, &length, 18 * n, no_integers, 10 * n);
  // The upper end of the active block, n + 1, is past the matrix. The next two calls have valid
  // ranges and a leading dimension that is one too small.
  expect(5, ozr_lapack_dhseqr, 'E', 'N', n, 1, n + 1, none, n, none, none, none, 1, &length, n);
  expect(7, ozr_lapack_dhseqr, 'E', 'N', n, 1, n, none, n - 1, none, none, none, 1, &length, n);
  expect(11, ozr_lapack_dhseqr, 'S', 'V', n, 1, n, none, n, none, none, none, n - 1, &length, n);
  // Both QZ routines take the same arguments up to the workspace length, so one set of positions
  // serves them. The second has one more before info, which is 0 here.
  const auto expect_of_qz = [&](std::int64_t position, std::int64_t ldt, std::int64_t ldq, std::int64_t ldz) {
    expect(position, ozr_lapack_dhgeqz, 'S', 'V', 'I', n, 1, n, none, n, none, ldt, none, none, none, none,
           ldq, none, ldz, &length, n);
    expect(position, ozr_lapack_dlaqz0, 'S', 'V', 'I', n, 1, n, none, n, none, ldt, none, none, none, none,
           ldq, none, ldz, &length, n, 0);
  };
  expect_of_qz(10, n - 1, n, n);
  expect_of_qz(15, n, n - 1, n);
  expect_of_qz(17, n, n, n - 1);
}

// This one has another method to fall back on, which ends.
TEST(MatricesWithoutNumbers, EndTheRelativelyRobustMethod) {
  std::vector<double> d{not_a_number<double>(), 0.3, -0.6}, e{1, 1, 0}, w(3), z(9), work(60);
  std::vector<std::int64_t> support(6), integers(40);
  // Starts at 7, so that the 0 expected below must have been written by the routine.
  std::int64_t found = 7, robust = 1, info = 0;
  call(ozr_lapack_dstemr, 'V', 'A', 3, d.data(), e.data(), 0.0, 0.0, 1, 3, &found, w.data(), z.data(), 3, 3,
       support.data(), &robust, work.data(), 60, integers.data(), 40, &info);
  EXPECT_GT(info, 0);
  EXPECT_EQ(found, 0);
}

TEST(MatricesWithoutNumbers, EndTheReductionOfComplexBands) {
  constexpr std::int64_t diagonals = 3;
  std::vector<ozr_complex16> band(diagonals * n, 1), work(n);
  // Index 45 with 3 elements per column is the top of column 15. In upper storage that is the
  // element two above the diagonal, at row 13.
  band[diagonals * n / 2] = std::numeric_limits<double>::infinity();
  std::vector<double> values(n), real_work(3 * n);
  std::int64_t info = 0;
  call(ozr_lapack_zhbev, 'N', 'U', n, diagonals - 1, band.data(), diagonals, values.data(), nullptr, 1,
       work.data(), real_work.data(), &info);
  EXPECT_GT(info, 0);
}

// Factors a packed matrix of ones with one NaN, placed between two fences of 20 elements. The
// pivots have fences too, and a write up to 20 elements outside either array is noticed.
template <class T, class Factor>
void expect_inside(const Factor& factor) {
  for (const char uplo : {'U', 'L'}) {
    constexpr std::int64_t order = 6, size = order * (order + 1) / 2, fence = 20;
    std::vector<T> packed(size + 2 * fence, T(1));
    std::vector<std::int64_t> pivots(order + 2 * fence, 7);
    // 'U' eliminates from the last column to the first, and 'L' the other way. The NaN is at the
    // first diagonal element or at the last, so it is the final pivot in both cases.
    packed[uplo == 'U' ? fence : fence + size - 1] = not_a_number<T>();
    std::int64_t info = 0;
    call(factor, uplo, order, packed.data() + fence, pivots.data() + fence, &info);
    EXPECT_GT(info, 0);
    for (std::int64_t i = 0; i < fence; ++i) {
      EXPECT_EQ(packed[i], T(1));
      EXPECT_EQ(packed[fence + size + i], T(1));
      EXPECT_EQ(pivots[i], 7);
      EXPECT_EQ(pivots[fence + order + i], 7);
    }
  }
}

TEST(MatricesWithoutNumbers, HaveTheirPivotsInside) {
  expect_inside<double>(ozr_lapack_dsptrf);
  expect_inside<ozr_complex8>(ozr_lapack_csptrf);
  expect_inside<ozr_complex16>(ozr_lapack_zhptrf);
  std::vector<double> a(4, not_a_number<double>());
  std::vector<std::int64_t> rows(2), columns(2);
  std::int64_t info = 0;
  call(ozr_lapack_dgetc2, 2, a.data(), 2, rows.data(), columns.data(), &info);
  EXPECT_EQ(info, 1);
  // Comparisons with NaN are false, so a pivot search may find nothing. The indices must still
  // name existing rows and columns, here each its own.
  EXPECT_EQ(rows, (std::vector<std::int64_t>{1, 2}));
  EXPECT_EQ(columns, (std::vector<std::int64_t>{1, 2}));
}

TEST(MatricesOfRankOne, KeepTheirPackedPivotsInside) {
  constexpr std::int64_t order = 50, fence = 64;
  std::vector<float> a;
  // Element (i, j) is a product f(i) f(j), appended column by column as upper packed storage wants
  // it. Past the first elimination only rounding errors are left of such a matrix, and f is 0 at
  // 0, 17 and 34.
  for (int j = 0; j < order; ++j)
    for (int i = 0; i <= j; ++i) a.push_back((i % 17 * 0.1f) * (j % 17 * 0.1f));
  // The fence is in front, since 'U' works from the last column down and would run out at that
  // end.
  std::vector<std::int64_t> pivots(fence + order, 7);
  std::int64_t info = 0;
  call(ozr_lapack_ssptrf, 'U', order, a.data(), pivots.data() + fence, &info);
  EXPECT_GT(info, 0);
  EXPECT_EQ(std::count(pivots.begin(), pivots.begin() + fence, 7), fence);
}

TEST(ModifiedRotations, EndForAllWeights) {
  constexpr double most = std::numeric_limits<double>::max();
  // Dividing infinity doesn't make it smaller, so a loop that rescales a weight until it is in
  // range would not end.
  double first = 1, second = std::numeric_limits<double>::infinity(), x = 4, rotation[5];
  call(ozr_blas_drotmg, &first, &second, &x, 5.0, rotation);
  EXPECT_FALSE(std::isfinite(second));
  // The square of 1e-200 underflows to 0, so the products that the routine compares can vanish
  // although the input doesn't.
  first = 0, second = -1, x = 0;
  call(ozr_blas_drotmg, &first, &second, &x, 1e-200, rotation);
  EXPECT_EQ(first, 0);
  first = second = most, x = 1;
  call(ozr_blas_drotmg, &first, &second, &x, 1.0, rotation);
  // The rotation keeps d1 x1² + d2 y1², which is twice the largest number here. Dividing one
  // factor by it before the last multiplication keeps the check itself from overflowing.
  EXPECT_DOUBLE_EQ(first * x * (x / most), 2);
}

// Sums of these are infinite, and the difference of two such sums is no number.
TEST(MatricesOfTheLargestNumbers, EndInsideTheirArrays) {
  constexpr double most = std::numeric_limits<double>::max();
  // The lower triangle by columns: -most / 2, -most / 2 and most / 4, then 0 and most, then most.
  // The room added behind it, and that behind the three pivots, takes a write past the end without
  // harm to the test.
  std::vector<double> packed{-most / 2, -most / 2, most / 4, 0, most, most};
  packed.resize(20);
  std::vector<std::int64_t> pivots(10, 7);
  std::int64_t info = 0;
  call(ozr_lapack_dsptrf, 'L', 3, packed.data(), pivots.data(), &info);
  EXPECT_EQ(pivots[3], 7);

  std::vector<double> d{most, 0, 0}, e{most, 0}, vectors(9), work(12);
  info = 0;
  call(ozr_lapack_dbdsqr, 'L', 3, 3, 0, 0, d.data(), e.data(), vectors.data(), 3, nullptr, 1, nullptr, 1,
       work.data(), &info);
  EXPECT_GT(info, 0);
}

TEST(Bisection, StaysInsideItsArrays) {
  std::vector<double> d{.8, .1}, e{-.9}, values(8, 7), work(50);
  std::vector<std::int64_t> blocks(8), ends(8), integers(50);
  std::int64_t found = 7, block_count = 0, info = 0;
  // No number is at most NaN, so the interval up to it holds no eigenvalue.
  call(ozr_lapack_dstebz, 'V', 'B', 2, 0.0, not_a_number<double>(), 0, 0, 0.0, d.data(), e.data(), &found,
       &block_count, values.data(), blocks.data(), ends.data(), work.data(), integers.data(), &info);
  EXPECT_EQ(found, 0);
  constexpr double far = std::numeric_limits<double>::infinity();
  call(ozr_lapack_dstebz, 'V', 'B', 2, -far, far, 0, 0, 0.0, d.data(), e.data(), &found, &block_count,
       values.data(), blocks.data(), ends.data(), work.data(), integers.data(), &info);
  EXPECT_EQ(found, 2);
  // The first point that is tried for the fourth eigenvalue is an upper bound of the second block.
  d = {1, -1, 0, -1}, e = {1, 0, 1};
  // The routine gets the array from its second element on, and this one guards the front.
  blocks[0] = 7;
  call(ozr_lapack_dstebz, 'I', 'B', 4, 0.0, 0.0, 4, 4, 0.0, d.data(), e.data(), &found, &block_count,
       values.data(), blocks.data() + 1, ends.data(), work.data(), integers.data(), &info);
  EXPECT_EQ(found, 1);
  // The zero off the diagonal splits the matrix into two blocks, with eigenvalues ±√2, and about
  // 0.618 and -1.618. The fourth in order is √2, from block 1.
  EXPECT_DOUBLE_EQ(values[0], std::sqrt(2));
  EXPECT_EQ(blocks[0], 7);
  EXPECT_EQ(blocks[1], 1);
  // The square of what stands beside the diagonal can't be told from 0.
  d = {1e-150, 1e-150}, e = {1e-155};
  call(ozr_lapack_dstebz, 'A', 'E', 2, 0.0, 0.0, 0, 0, 0.0, d.data(), e.data(), &found, &block_count,
       values.data(), blocks.data(), ends.data(), work.data(), integers.data(), &info);
  // The eigenvalues are 1e-150 ± 1e-155, so the larger is 1.00001e-150. Treating the matrix as
  // diagonal would give 1e-150 twice.
  EXPECT_DOUBLE_EQ(values[1], 1.00001e-150);

  // Two singular values are due, so this is the first element behind them.
  values[2] = 7;
  // Beside the large one, the other singular value and its negative look like more zeros than there is room for.
  d = {1e-30, 1e9}, e = {0};
  call(ozr_lapack_dbdsvdx, 'U', 'N', 'A', 2, d.data(), e.data(), 0.0, 0.0, 0, 0, &found, values.data(),
       nullptr, 4, work.data(), integers.data(), &info);
  EXPECT_EQ(found, 2);
  EXPECT_EQ(values[2], 7);
}

}  // namespace
