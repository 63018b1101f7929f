// Systems of equations, inverses and least squares.
#include <cctype>
#include <string>

#include "platform/core/test_hooks.h"
#include "tests/lapack/entries.h"
#include "tests/support/failures.h"

namespace {

using namespace ozr::test;
using pivot_list = std::vector<std::int64_t>;

template <class T>
class Solves : public testing::Test {};
TYPED_TEST_SUITE(Solves, all_types);

// Rows change places in every step, and yet the matrix is well conditioned.
template <class T>
matrix<T> general(std::int64_t n) {
  matrix<T> a = random_matrix<T>(n, n, 1);
  // Gives each row one large element. For n = 6, rows 0 to 5 get theirs in columns 3, 4, 5, 0, 1,
  // 2. The columns differ as long as n is no multiple of 7, so keep to such orders: for n = 7 each
  // row would have it in column 3.
  for (std::int64_t i = 0; i < n; ++i) a(i, (i * 7 + 3) % n) += make<T>(2 * n, n);
  return a;
}

template <class T>
matrix<T> definite(std::int64_t n) {
  const matrix<T> x = random_matrix<T>(n, n, 1);
  matrix<T> a(n, n);
  a.for_each([&](auto i, auto j, T& element) {
    // The sum with the adjoint is Hermitian. A row has n such sums, each at most 2 while the
    // elements of x stay within 1, so 4 * n on the diagonal outweighs them and makes the matrix
    // positive definite.
    element = x(i, j) + ozr::conjugate(x(j, i)) + T(i == j ? 4 * n : 0);
  });
  return a;
}

template <class T>
matrix<T> product(const matrix<T>& a, const matrix<T>& b) {
  matrix<T> result(a.rows, b.columns);
  add_product(T(1), a, b, T(0), result);
  return result;
}

// Calls check(n, right sides) for small systems, for few right sides and for many.
template <class Check>
void for_each_system(const Check& check) {
  for (const int budget : budgets) {
    const budget_scope scope(budget);
    for (const auto& [n, nrhs] : {std::pair{1, 1}, {6, 3}, {60, 130}, {600, 2}}) {
      SCOPED_TRACE(testing::Message() << "order " << n << ", budget " << budget);
      check(n, nrhs);
    }
  }
}

TYPED_TEST(Solves, LuFactorsSolveEveryForm) {
  using T = TypeParam;
  for_each_system([](std::int64_t n, std::int64_t nrhs) {
    // b is computed from a chosen x, so the solver has to return x.
    const matrix<T> a = general<T>(n), x = random_matrix<T>(n, nrhs, 2);
    matrix<T> factors = a, b = product(a, x);
    pivot_list pivots(n);
    std::int64_t info = -1;
    call(entries<T>::gesv, n, nrhs, factors.data(), a.ld, pivots.data(), b.data(), b.ld, &info);
    EXPECT_EQ(info, 0);
    EXPECT_TRUE(close(b.values, x.values, tolerance<T>(n, 4)));
    // getrs reuses the factors and pivots that gesv left. b must be built anew each time, since
    // the last solve replaced it by the solution.
    for (const char trans : {'n', 'T', 'C'}) {
      b = product(op(trans, a), x);
      call(entries<T>::getrs, trans, n, nrhs, factors.data(), a.ld, pivots.data(), b.data(), b.ld, &info);
      EXPECT_EQ(info, 0);
      EXPECT_TRUE(close(b.values, x.values, tolerance<T>(n, 4))) << trans;
    }
  });
}

TYPED_TEST(Solves, CholeskyFactorsSolveFromBothTriangles) {
  using T = TypeParam;
  for_each_system([](std::int64_t n, std::int64_t nrhs) {
    const matrix<T> a = definite<T>(n), x = random_matrix<T>(n, nrhs, 2);
    for (const char uplo : {'U', 'l'}) {
      matrix<T> factor = a, b = product(a, x);
      std::int64_t info = -1;
      call(entries<T>::posv, uplo, n, nrhs, factor.data(), a.ld, b.data(), b.ld, &info);
      EXPECT_EQ(info, 0);
      EXPECT_TRUE(close(b.values, x.values, tolerance<T>(n, 4))) << uplo;
      b = product(a, x);
      // Works on the factor that posv left, so this call has to come after it.
      call(entries<T>::potrs, uplo, n, nrhs, factor.data(), a.ld, b.data(), b.ld, &info);
      EXPECT_EQ(info, 0);
      EXPECT_TRUE(close(b.values, x.values, tolerance<T>(n, 4))) << uplo;
    }
  });
}

TYPED_TEST(Solves, TrianglesSolveEveryForm) {
  using T = TypeParam;
  for_each_system([](std::int64_t n, std::int64_t nrhs) {
    matrix<T> a = definite<T>(n);
    // Brings the diagonal to about 1 and the rest of a row to a sum of about 1/2 at most, if x
    // stays within 1. The unit forms take 1 in place of the stored diagonal, and with large
    // elements beside it they would be badly conditioned.
    a.for_each([=](auto, auto, T& element) { element /= T(4 * n); });
    const matrix<T> x = random_matrix<T>(n, nrhs, 2);
    for (const std::string options : {"Unn", "UTN", "uCU", "lNN", "LtU", "Lcn"}) {
      const bool upper = std::toupper(options[0]) == 'U', unit = std::toupper(options[2]) == 'U';
      matrix<T> triangle = a;
      triangle.for_each([=](auto i, auto j, T& element) {
        // triangle is what the routine must see: 1 on a unit diagonal and 0 in the other half. The
        // call itself gets a with both still filled, so using the wrong half or the stored
        // diagonal gives a wrong x.
        if (i == j ? unit : (i < j) != upper) element = T(i == j);
      });
      matrix<T> b = product(op(options[1], triangle), x);
      std::int64_t info = -1;
      call(entries<T>::trtrs, options[0], options[1], options[2], n, nrhs, a.data(), a.ld, b.data(), b.ld,
           &info);
      EXPECT_EQ(info, 0);
      EXPECT_TRUE(close(b.values, x.values, tolerance<T>(n, 4))) << options;
    }
  });
}

// Factors a copy, asks getri for its workspace with length -1, inverts over the factors and
// multiplies by the original. Each of the three calls has its own info, so a later success can't
// hide an earlier failure.
template <class T>
void expect_inverse(std::int64_t n) {
  const matrix<T> a = general<T>(n);
  matrix<T> inverse = a, identity(n, n);
  identity.for_each([](auto i, auto j, T& element) { element = T(i == j); });
  pivot_list pivots(n);
  std::vector<T> work(1);
  std::int64_t info[3] = {-1, -1, -1};
  call(entries<T>::getrf, n, n, inverse.data(), a.ld, pivots.data(), &info[0]);
  call(entries<T>::getri, n, inverse.data(), a.ld, pivots.data(), work.data(), -1, &info[1]);
  work.resize(static_cast<std::size_t>(std::real(work[0])));
  call(entries<T>::getri, n, inverse.data(), a.ld, pivots.data(), work.data(), std::ssize(work), &info[2]);
  for (const std::int64_t status : info) EXPECT_EQ(status, 0);
  EXPECT_TRUE(close(product(a, inverse).values, identity.values, tolerance<T>(n, 4)));
}

TYPED_TEST(Solves, InversesUndoTheMatrix) {
  // The number of right sides plays no part here, and the order is held to 300.
  for_each_system(
      [](std::int64_t n, std::int64_t) { expect_inverse<TypeParam>(std::min<std::int64_t>(n, 300)); });
  // Each info must still be 0: the inverse has to succeed even where an allocation is refused.
  for_each_refused_allocation([] { expect_inverse<TypeParam>(40); });
}

// The solution of op(A) X = B for a factor that the numbers of A have been multiplied by.
template <class T>
void expect_least_squares(char trans, std::int64_t m, std::int64_t n, ozr::real_of<T> scale) {
  SCOPED_TRACE(testing::Message() << trans << " " << m << " by " << n << ", scale " << scale);
  matrix<T> a = random_matrix<T>(m, n, 1);
  // Keeps rows and columns far from dependent, because gels relies on full rank.
  for (std::int64_t i = 0; i < std::min(m, n); ++i) a(i, i) += T(m + n);
  // From here on the system is that of form: 'C' with 300 by 70 means 70 equations in 300
  // unknowns.
  const matrix<T> form = op(trans, a), adjoint = op('C', form);
  const std::int64_t nrhs = 3, equations = form.rows, unknowns = form.columns;
  // With fewer equations the smallest solution lies in the range of the adjoint.
  const matrix<T> b = equations >= unknowns
                          ? random_matrix<T>(equations, nrhs, 2)
                          : product(form, product(adjoint, random_matrix<T>(equations, nrhs, 2)));
  // gels takes B and returns X in the same array, which needs room for the larger of the two. The
  // rows past the equations start as NaN, so that using them as input would show.
  matrix<T> x(std::max(m, n), nrhs, not_a_number<T>());
  for (std::int64_t j = 0; j < nrhs; ++j)
    for (std::int64_t i = 0; i < equations; ++i) x(i, j) = b(i, j);
  // a is scaled after b was computed, so gels finds X / scale, and the multiplication further down
  // undoes that. Scaling before would cancel the effect.
  a.for_each([&](auto, auto, T& element) { element *= scale; });

  std::vector<T> work(1);
  std::int64_t info = -1;
  const auto solve = [&](std::int64_t length) {
    call(entries<T>::gels, trans, m, n, nrhs, a.data(), a.ld, x.data(), x.ld, work.data(), length, &info);
    EXPECT_EQ(info, 0);
  };
  solve(-1);
  // An odd number of unknowns gets the least workspace that gels accepts: 70 by 301 with 'N' gives
  // 70 + max(70, 3) = 140 elements.
  const bool generous = unknowns % 2 == 0;
  work.resize(generous ? static_cast<std::size_t>(std::real(work[0]))
                       : std::min(m, n) + std::max(std::min(m, n), nrhs));
  solve(std::ssize(work));

  matrix<T> solution(unknowns, nrhs);
  solution.for_each([&](auto i, auto j, T& element) { element = x(i, j) * scale; });
  const double limit = tolerance<T>(m + n, 40.0 * static_cast<double>(m + n));
  if (equations < unknowns) {
    // The same seed gives the same numbers as for b, so this is the solution from which b was
    // made.
    const matrix<T> expected = product(adjoint, random_matrix<T>(equations, nrhs, 2));
    EXPECT_TRUE(close(solution.values, expected.values, limit));
  } else {
    matrix<T> residual = b;
    add_product(T(-1), form, solution, T(1), residual);
    // At the least squares solution the residual is orthogonal to the columns of op(A), so this
    // product must vanish. The residual itself may well be large.
    const matrix<T> orthogonal = product(adjoint, residual);
    EXPECT_TRUE(close(orthogonal.values, matrix<T>(unknowns, nrhs).values, limit));
  }
}

TYPED_TEST(Solves, LeastSquaresAndSmallestNorms) {
  using T = TypeParam;
  // The diagonal of the 9 by 6 matrix reaches about 15 times huge, which still fits, as 15 / 4096
  // is far below 1. Squares of such numbers overflow, and those of numbers near 1 / huge vanish.
  const auto huge = std::numeric_limits<ozr::real_of<T>>::max() / 4096;
  for (const int budget : {1, 8}) {
    const budget_scope scope(budget);
    for (const char trans : {'N', ozr::is_complex<T> ? 'C' : 'T'}) {
      for (const auto& [m, n] : {std::pair{5, 5}, {300, 70}, {70, 301}})
        expect_least_squares<T>(trans, m, n, 1);
      // Transposed, 9 by 6 has fewer equations than unknowns, so each of the two scales meets both
      // kinds of system.
      expect_least_squares<T>(trans, 9, 6, huge);
      expect_least_squares<T>(trans, 6, 9, 1 / huge);
    }
  }
}

TEST(SolveEntries, MatricesWithoutASolutionAreNamed) {
  matrix<double> a(4, 4), b(4, 1, 1.0);
  // The third diagonal element stays 0, which the routines have to report as info = 3, counted
  // from 1.
  for (const std::int64_t i : {0, 1, 3}) a(i, i) = 1;
  const matrix<double> given = b;
  pivot_list pivots(4);
  std::vector<double> work(64);
  std::int64_t info = -1;
  // matrix(a) is a temporary copy that lives until the call has returned, so each routine that
  // overwrites its matrix starts from the same a. dtrtrs just reads its triangle and can take a
  // itself.
  call(ozr_lapack_dgesv, 4, 1, matrix(a).data(), a.ld, pivots.data(), b.data(), b.ld, &info);
  EXPECT_EQ(info, 3);
  call(ozr_lapack_dposv, 'L', 4, 1, matrix(a).data(), a.ld, b.data(), b.ld, &info);
  EXPECT_EQ(info, 3);
  call(ozr_lapack_dtrtrs, 'L', 'N', 'N', 4, 1, a.data(), a.ld, b.data(), b.ld, &info);
  EXPECT_EQ(info, 3);
  // The failed solves must have left the right side as it was, to the last bit.
  EXPECT_TRUE(close(b.values, given.values, 0));
  call(ozr_lapack_dgetri, 4, matrix(a).data(), a.ld, pivots.data(), work.data(), 64, &info);
  EXPECT_EQ(info, 3);
  call(ozr_lapack_dgels, 'N', 4, 4, 1, matrix(a).data(), a.ld, b.data(), b.ld, work.data(), 64, &info);
  EXPECT_EQ(info, 3);
  // Every X solves 0 X = B as well as 0 does.
  call(ozr_lapack_dgels, 'N', 4, 4, 1, matrix<double>(4, 4).data(), a.ld, b.data(), b.ld, work.data(), 64,
       &info);
  EXPECT_EQ(info, 0);
  EXPECT_TRUE(close(b.values, matrix<double>(4, 1).values, 0));
}

TEST(SolveEntries, InvalidArgumentsAreReportedAndChangeNothing) {
  struct bad_call {
    const char* routine;
    std::int64_t position;
    void (*run)(double* data, std::int64_t* pivots, std::int64_t* info);
  };
  // d serves as matrix, right side and workspace at once. Some rows show finer rules: dgels
  // refuses 'C' for real matrices, wants 3 rows in b for 2 equations in 3 unknowns, and needs 2 +
  // max(2, 1) = 4 elements of work for 3 by 2. A length of -1 doesn't skip the checks of other
  // arguments.
  const bad_call calls[] = {
      {"DGETRS", 1,
       [](auto* d, auto* p, auto* info) { call(ozr_lapack_dgetrs, 'X', 3, 1, d, 3, p, d, 3, info); }},
      {"DGETRS", 2,
       [](auto* d, auto* p, auto* info) { call(ozr_lapack_dgetrs, 'N', -1, 1, d, 3, p, d, 3, info); }},
      {"DGETRS", 3,
       [](auto* d, auto* p, auto* info) { call(ozr_lapack_dgetrs, 'N', 3, -1, d, 3, p, d, 3, info); }},
      {"DGETRS", 5,
       [](auto* d, auto* p, auto* info) { call(ozr_lapack_dgetrs, 'N', 3, 1, d, 2, p, d, 3, info); }},
      {"DGETRS", 8,
       [](auto* d, auto* p, auto* info) { call(ozr_lapack_dgetrs, 'N', 3, 1, d, 3, p, d, 2, info); }},
      {"DGESV", 1, [](auto* d, auto* p, auto* info) { call(ozr_lapack_dgesv, -1, 1, d, 3, p, d, 3, info); }},
      {"DGESV", 2, [](auto* d, auto* p, auto* info) { call(ozr_lapack_dgesv, 3, -1, d, 3, p, d, 3, info); }},
      {"DGESV", 4, [](auto* d, auto* p, auto* info) { call(ozr_lapack_dgesv, 3, 1, d, 2, p, d, 3, info); }},
      {"DGESV", 7, [](auto* d, auto* p, auto* info) { call(ozr_lapack_dgesv, 3, 1, d, 3, p, d, 0, info); }},
      {"DGETRI", 1, [](auto* d, auto* p, auto* info) { call(ozr_lapack_dgetri, -1, d, 3, p, d, 3, info); }},
      {"DGETRI", 3, [](auto* d, auto* p, auto* info) { call(ozr_lapack_dgetri, 3, d, 2, p, d, -1, info); }},
      {"DGETRI", 6, [](auto* d, auto* p, auto* info) { call(ozr_lapack_dgetri, 3, d, 3, p, d, 2, info); }},
      {"DPOTRS", 1, [](auto* d, auto*, auto* info) { call(ozr_lapack_dpotrs, 'X', 3, 1, d, 3, d, 3, info); }},
      {"DPOTRS", 5, [](auto* d, auto*, auto* info) { call(ozr_lapack_dpotrs, 'U', 3, 1, d, 2, d, 3, info); }},
      {"DPOSV", 2, [](auto* d, auto*, auto* info) { call(ozr_lapack_dposv, 'U', -1, 1, d, 3, d, 3, info); }},
      {"DPOSV", 7, [](auto* d, auto*, auto* info) { call(ozr_lapack_dposv, 'L', 3, 1, d, 3, d, 2, info); }},
      {"DGELS", 1,
       [](auto* d, auto*, auto* info) { call(ozr_lapack_dgels, 'C', 3, 2, 1, d, 3, d, 3, d, 9, info); }},
      {"DGELS", 6,
       [](auto* d, auto*, auto* info) { call(ozr_lapack_dgels, 'N', 3, 2, 1, d, 2, d, 3, d, -1, info); }},
      {"DGELS", 8,
       [](auto* d, auto*, auto* info) { call(ozr_lapack_dgels, 'N', 2, 3, 1, d, 2, d, 2, d, 9, info); }},
      {"DGELS", 10,
       [](auto* d, auto*, auto* info) { call(ozr_lapack_dgels, 'N', 3, 2, 1, d, 3, d, 3, d, 3, info); }},
  };
  for (const bad_call& c : calls) {
    // Captures anew for each call, so that the name found in the text comes from this one.
    const ozr_core::captured_output output;
    std::vector<double> data(9, 1.5);
    pivot_list pivots(3, 1);
    std::int64_t info = 7;
    c.run(data.data(), pivots.data(), &info);
    EXPECT_EQ(info, -c.position) << c.routine;
    EXPECT_NE(output.text().find(c.routine), std::string::npos) << output.text();
    EXPECT_EQ(data, std::vector<double>(9, 1.5)) << c.routine << " " << c.position;
  }
}

}  // namespace
