/*
 * Reduces random Hermitian band matrices to real tridiagonal ones and checks the results by their
 * eigenvalues, which such a reduction must preserve. Bands come from a fixed seed, so calls with
 * equal arguments start from the same matrix and their results can be compared directly. A
 * reference routine of the core supplies the expected spectrum, while runs with other thread
 * budgets must equal a single-threaded one exactly. Further tests cover extreme scales, refused
 * allocations and argument checks.
 */
#include "src/lapack/sbrdb.h"

#include "tests/lapack/entries.h"
#include "tests/support/failures.h"

using std::int64_t;

// The core's own reduction, and the eigenvalues of a tridiagonal matrix.
template <class T>
struct routines;
// Binds an element type to its three routines. d and e are real even for complex matrices, so the
// complex types use ssterf and dsterf as well.
#define ROUTINES(T, R, brdbn, btrd, sterf)                                                        \
  extern "C" void ozr_lapack_##btrd(const char*, const char*, const int64_t*, const int64_t*, T*, \
                                    const int64_t*, R*, R*, T*, const int64_t*, T*, int64_t*);    \
  extern "C" void ozr_lapack_##sterf(const int64_t*, R*, R*, int64_t*);                           \
  template <>                                                                                     \
  struct routines<T> {                                                                            \
    static constexpr auto reduce = ozr_lapack_##brdbn;                                            \
    static constexpr auto reference = ozr_lapack_##btrd;                                          \
    static constexpr auto eigenvalues = ozr_lapack_##sterf;                                       \
  };
ROUTINES(float, float, ssbrdbn, ssbtrd, ssterf)
ROUTINES(double, double, dsbrdbn, dsbtrd, dsterf)
ROUTINES(ozr_complex8, float, chbrdbn, chbtrd, ssterf)
ROUTINES(ozr_complex16, double, zhbrdbn, zhbtrd, dsterf)

namespace {

using namespace ozr::test;

template <class T>
class Sbrdb : public testing::Test {};
TYPED_TEST_SUITE(Sbrdb, all_types);

// The output of a reduction. info starts at -1, so a routine that doesn't set it fails the checks
// for 0.
template <class T>
struct tridiagonal {
  using R = ozr::real_of<T>;
  std::vector<R> d, e;
  int64_t info = -1;

  explicit tridiagonal(int64_t n) : d(n), e(std::max<int64_t>(n - 1, 0)) {}
  // sterf overwrites d and e, hence the copy. Its values ascend, so two spectra can be compared
  // element by element.
  std::vector<R> eigenvalues() const {
    tridiagonal copy = *this;
    call(routines<T>::eigenvalues, static_cast<int64_t>(d.size()), copy.d.data(), copy.e.data(), &copy.info);
    EXPECT_EQ(copy.info, 0);
    return copy.d;
  }
};

// With NaN where nothing is stored.
template <class T>
matrix<T> random_band(char uplo, int64_t n, int64_t kd) {
  // The reduction takes 2 * kd rows, where the band alone would need kd + 1. With 'U' and kd = 3
  // the diagonal is row 5, the other diagonals are rows 4 to 2, and rows 0 and 1 are spare. With
  // 'L' the diagonal is row 0 and the spare rows come last.
  const int64_t rows = std::max<int64_t>(2 * kd, 1), diagonal = uplo == 'U' ? rows - 1 : 0;
  matrix<T> ab = random_matrix<T>(rows, n, 1);
  ab.for_each([&](int64_t i, int64_t j, T& element) {
    const int64_t distance = std::abs(i - diagonal);
    if (distance == 0) element = std::real(element);
    // Short diagonals leave a corner unused: with 'L', n = 4 and distance 2, columns 2 and 3 have
    // no element. NaN spreads into the result if it takes part in the arithmetic.
    if (distance > kd || (uplo == 'U' ? j < distance : j + distance >= n)) element = not_a_number<T>();
  });
  return ab;
}

// Asks for the workspace size with length -1, then reduces. Without full_work the length is 1, and
// the routine has to manage with that.
template <class T>
tridiagonal<T> reduce(char uplo, int64_t n, int64_t kd, bool full_work, int64_t together = 1) {
  matrix<T> ab = random_band<T>(uplo, n, kd);
  tridiagonal<T> result(n);
  std::vector<T> work(1);
  const auto run = [&](int64_t length) {
    result.info = ozr::lapack::reduce_band(uplo, n, kd, ab.data(), ab.ld, result.d.data(), result.e.data(),
                                           work.data(), length, together);
  };
  run(-1);
  EXPECT_EQ(result.info, 0);
  if (full_work) work.resize(static_cast<std::size_t>(std::real(work[0])));
  run(static_cast<int64_t>(work.size()));
  return result;
}

TYPED_TEST(Sbrdb, KeepsTheSpectrumAndGivesTheSameBitsForEveryBudget) {
  using T = TypeParam;
  for (const char uplo : {'U', 'L'}) {
    for (const int64_t n : {1, 2, 3, 4, 33, 60}) {
      for (const int64_t kd : {0, 1, 2, 3, 8, 40}) {
        SCOPED_TRACE(testing::Message() << uplo << ", order " << n << ", " << kd << " diagonals");
        matrix<T> ab = random_band<T>(uplo, n, kd);
        tridiagonal<T> expected(n);
        std::vector<T> work(n);
        // The reference wants the diagonal of an upper band in row kd. Starting kd - 1 rows
        // further down gives that view with the same leading dimension: for kd = 3, row 5 becomes
        // row 3.
        T* const band = ab.data() + (uplo == 'U' && kd > 0 ? kd - 1 : 0);
        call(routines<T>::reference, 'N', uplo, n, kd, band, ab.ld, expected.d.data(), expected.e.data(),
             static_cast<T*>(nullptr), 1, work.data(), &expected.info);
        ASSERT_EQ(expected.info, 0);

        const budget_scope scope(1);
        const tridiagonal<T> alone = reduce<T>(uplo, n, kd, true);
        EXPECT_TRUE(close(alone.eigenvalues(), expected.eigenvalues(), tolerance<T>(n * (kd + 1), 4)));
        for (const int budget : {2, 3, 8}) {
          ozr_serv_set_num_threads_local(budget);
          for (const int64_t together : {1, 2, 5}) {
            const tridiagonal<T> shared = reduce<T>(uplo, n, kd, false, together);
            EXPECT_EQ(shared.info, 0);
            // Compared without a tolerance. A NaN would fail here too, since it doesn't equal
            // itself.
            EXPECT_EQ(shared.d, alone.d);
            EXPECT_EQ(shared.e, alone.e);
          }
        }
      }
    }
  }
}

// Squares of such elements leave the range.
TEST(SbrdbRange, HoldsVerySmallAndVeryLargeNumbers) {
  // d grows with the matrix, so dividing by the factor gives the unscaled diagonal again. Powers
  // of two scale without rounding, yet 2^-700 squared is 2^-1400, far below the smallest double,
  // and 2^1400 is far above the largest.
  const auto reduce_scaled = [](double factor) {
    matrix<double> ab = random_band<double>('L', 30, 4);
    ab.for_each([&](auto, auto, double& element) { element *= factor; });
    tridiagonal<double> result(30);
    double work{};
    call(ozr_lapack_dsbrdbn, 'L', 30, 4, ab.data(), ab.ld, result.d.data(), result.e.data(), &work, 1,
         &result.info);
    EXPECT_EQ(result.info, 0);
    for (double& element : result.d) element /= factor;
    return result.d;
  };
  const std::vector<double> expected = reduce_scaled(1);
  for (const double factor : {0x1p-700, 0x1p700})
    EXPECT_TRUE(close(reduce_scaled(factor), expected, tolerance<double>(30, 10))) << factor;
}

TYPED_TEST(Sbrdb, ByItsExportedName) {
  using T = TypeParam;
  matrix<T> ab = random_band<T>('L', 90, 6);
  tridiagonal<T> result(90);
  T work{};
  call(routines<T>::reduce, 'L', 90, 6, ab.data(), ab.ld, result.d.data(), result.e.data(), &work, 1,
       &result.info);
  EXPECT_EQ(result.info, 0);
  EXPECT_TRUE(close(result.eigenvalues(), reduce<T>('L', 90, 6, true).eigenvalues(), tolerance<T>(90, 10)));
}

TYPED_TEST(Sbrdb, ReportsThatMemoryIsMissing) {
  using T = TypeParam;
  const tridiagonal<T> expected = reduce<T>('L', 20, 4, false);
  int refused = 0;
  // A run either gives the usual result or reports -100 and leaves d at the zeros it was created
  // with.
  for_each_refused_allocation([&] {
    const tridiagonal<T> result = reduce<T>('L', 20, 4, false);
    if (result.info == 0) {
      EXPECT_EQ(result.d, expected.d);
    } else {
      EXPECT_EQ(result.info, -100);
      EXPECT_EQ(result.d, std::vector<ozr::real_of<T>>(20));
      ++refused;
    }
  });
  EXPECT_GT(refused, 0);
}

TEST(SbrdbEntry, ChecksItsArguments) {
  struct arguments {
    char uplo;
    int64_t n, kd, ldab, lwork, info;
  };
  double untouched = 7;
  // The first wrong argument counts: 'X' is reported although n and kd are wrong as well. ldab
  // must be at least 2 * kd and at least 1, so for kd = 3 a 5 is refused, while 6 passes and lwork
  // is blamed next.
  for (const arguments a : {arguments{'X', -1, -1, 0, 0, -1},
                            {'u', -1, -1, 0, 0, -2},
                            {'l', 5, -1, 0, 0, -3},
                            {'U', 5, 3, 5, 0, -5},
                            {'U', 5, 1, 1, 0, -5},
                            {'U', 5, 0, 0, 0, -5},
                            {'U', 5, 3, 6, 0, -9}}) {
    int64_t info = 7;
    call(ozr_lapack_dsbrdbn, a.uplo, a.n, a.kd, &untouched, a.ldab, &untouched, &untouched, &untouched,
         a.lwork, &info);
    EXPECT_EQ(info, a.info);
    EXPECT_EQ(untouched, 7);
  }
}

}  // namespace
