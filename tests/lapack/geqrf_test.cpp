// QR and LQ factorisations of whole matrices.
#include "src/lapack/geqrf.h"

#include "common/core/lapack.h"
#include "platform/core/test_hooks.h"
#include "tests/lapack/entries.h"
#include "tests/lapack/reflections.h"
#include "tests/support/failures.h"

namespace {

using namespace ozr::test;
using ozr::lapack::qr_sizes;

template <class T>
class Geqrf : public testing::Test {
 protected:
  // The core's advice, for matrices that are small.
  static constexpr ozr::core::routine_name<T> name{"GEQRF"};
  // These members are built afresh before each test and destroyed after it. With a block size of
  // 16, 145 columns are nine panels and one column more, 160 are ten full panels, and 15 fit into
  // a single panel.
  const ozr_core::tuned_answer always_threaded{name, 3, 0}, block_size{name, 1, 16}, longest_run{name, 17, 3};
};
TYPED_TEST_SUITE(Geqrf, all_types);

constexpr qr_sizes roads[] = {
    {ozr::work_time(1e9), 1 << 30},  // each panel on one thread
    {ozr::work_time(0), 5},          // the first and the last one shared
};

struct shape {
  std::int64_t m, n;
};
// Square, tall and wide; a last panel of one column, a full one, one panel alone, and one taken by columns.
constexpr shape shapes[] = {{150, 150}, {145, 145}, {160, 160}, {200, 90},
                            {90, 200},  {20, 15},   {12, 60},   {40, 30}};

// Work of the length that the query recommends, or of just n elements, the least that the tests
// pass.
enum class room { best, least };

template <class T>
void expect_factors(const shape s, const qr_sizes& road, room size) {
  const matrix<T> original = random_matrix<T>(s.m, s.n, 1);
  matrix<T> a = original;
  std::vector<T> tau(std::min(s.m, s.n)), work(s.n);
  // The query gets null for the matrix and tau, so it must answer from the sizes alone. It leaves
  // the length in work[0], as the real part for complex types.
  EXPECT_EQ(ozr::lapack::geqrf<T>(s.m, s.n, nullptr, a.ld, nullptr, work.data(), -1, road), 0);
  const auto best = static_cast<std::int64_t>(std::real(work[0]));
  EXPECT_GE(best, s.n);
  // Otherwise work keeps its n elements, and the factorisation must manage with fewer than it
  // would like.
  if (size == room::best) work.resize(best);
  EXPECT_EQ(ozr::lapack::geqrf(s.m, s.n, a.data(), a.ld, tau.data(), work.data(),
                               static_cast<std::int64_t>(work.size()), road),
            0);
  expect_qr(original, a, tau);
}

TYPED_TEST(Geqrf, FactorsFitOnEveryRoad) {
  for (const shape s : shapes) {
    // Taken by reference, because the trace works out the road's index from its address.
    for (const qr_sizes& road : roads) {
      for (const int budget : budgets) {
        SCOPED_TRACE(testing::Message()
                     << s.m << " by " << s.n << ", road " << &road - roads << ", budget " << budget);
        const budget_scope scope(budget);
        expect_factors<TypeParam>(s, road, room::best);
        expect_factors<TypeParam>(s, road, room::least);
      }
    }
  }
}

TYPED_TEST(Geqrf, ByItsExportedName) {
  using T = TypeParam;
  const matrix<T> original = random_matrix<T>(120, 100, 1);
  matrix<T> a = original;
  // Nonzero in both parts, so that the check of the imaginary part below proves that work[0] was
  // written whole.
  std::vector<T> tau(100), work(100, make<T>(7, 7));
  std::int64_t info = -1;
  // The query comes first and must leave the matrix alone: if it changed a, the second call would
  // factor something else and expect_qr would fail.
  for (const std::int64_t length : {-1, 100}) {
    call(entries<T>::geqrf, 120, 100, a.data(), a.ld, tau.data(), work.data(), length, &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(std::imag(work[0]), 0);
  }
  expect_qr(original, a, tau);
}

TYPED_TEST(Geqrf, DoesWithoutMemory) {
  for (const qr_sizes& road : roads) {
    // expect_factors makes its own matrix, so each run starts from unfactored data. A refused
    // allocation must show neither in the return value nor in the factors.
    for_each_refused_allocation([&] { expect_factors<TypeParam>({100, 100}, road, room::least); });
    for_each_refused_allocation([&] { expect_factors<TypeParam>({60, 100}, road, room::best); });
  }
}

template <class T>
void expect_lq(const shape s) {
  const matrix<T> original = random_matrix<T>(s.m, s.n, 1);
  matrix<T> a = original;
  // LQ works on rows, so the least work is m elements here, not n.
  std::vector<T> tau(std::min(s.m, s.n)), work(s.m);
  std::int64_t info = -1;
  call(entries<T>::gelqf, s.m, s.n, a.data(), a.ld, tau.data(), work.data(), s.m, &info);
  EXPECT_EQ(info, 0);
  // Conjugate transposed, L becomes the upper triangle and the reflectors stand in columns, as
  // expect_qr wants them.
  expect_qr(op('C', original), op('C', a), tau);
}

// By the core below 61 rows, else through the transpose.
TYPED_TEST(Geqrf, LqFactorsAreTheTransposeOfQr) {
  for (const int budget : budgets) {
    const budget_scope scope(budget);
    // 61 by 512 and 60 by 200 lie on either side of the border between the two ways.
    for (const shape s : {shape{150, 150}, {61, 512}, {200, 61}, {100, 31}, {60, 200}}) {
      SCOPED_TRACE(testing::Message() << s.m << " by " << s.n << ", budget " << budget);
      expect_lq<TypeParam>(s);
    }
  }
  // With 100 rows this goes through the transpose, and must still give right factors when memory
  // is refused.
  for_each_refused_allocation([&] { expect_lq<TypeParam>({100, 100}); });
}

TEST(GeqrfEntry, ChecksItsArguments) {
  std::vector<double> a(100 * 100, 1.0), tau(100), work(100);
  const std::vector<double> untouched = a;
  std::int64_t info = 7;
  // An empty matrix is a success, with a leading dimension of 1 and a work length of 1 reported.
  // Since info starts at 7, the 0 has to be written.
  call(ozr_lapack_dgeqrf, 0, 3, a.data(), 1, tau.data(), work.data(), 100, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(work[0], 1);
  const ozr_core::captured_output output;
  for (const auto routine : {ozr_lapack_dgeqrf, ozr_lapack_dgelqf}) {
    // 99 is less than the 100 rows, so the fourth argument is reported; below, the negative column
    // count is the second.
    call(routine, 100, 100, a.data(), 99, tau.data(), work.data(), 100, &info);
    EXPECT_EQ(info, -4);
    call(routine, 100, -1, a.data(), 100, tau.data(), work.data(), 100, &info);
    EXPECT_EQ(info, -2);
  }
  EXPECT_NE(output.text().find("DGEQRF"), std::string::npos) << output.text();
  // Refused calls must return before they write to the matrix.
  EXPECT_EQ(a, untouched);
}

}  // namespace
