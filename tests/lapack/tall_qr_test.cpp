// QR of tall matrices, and products with its Q.
#include "platform/core/test_hooks.h"
#include "tests/lapack/entries.h"
#include "tests/support/failures.h"

namespace {

using namespace ozr::test;

template <class T>
class TallQr : public testing::Test {
 protected:
  // Chunks of 3 n rows, so that small matrices have several.
  const ozr_core::tuned_answer height{"tall QR", 2, 3}, ranges{"tall QR", 6, 5};
};
TYPED_TEST_SUITE(TallQr, all_types);

// The routines return sizes as matrix elements, so for a complex T the number is in the real part.
template <class T>
std::int64_t whole(T number) {
  return static_cast<std::int64_t>(std::real(number));
}

// Holds a factorisation with its buffers. The constructor asks for the sizes and then factorises;
// apply works on a, t and work of the same object, so it must come after that.
template <class T>
struct factored {
  matrix<T> a;
  std::vector<T> t;
  std::int64_t info = -1;

  // Without full_work, work keeps its single element, and the second run has to do with a length
  // of 1. The member work is declared last but is still ready before the body calls run.
  factored(const matrix<T>& original, bool full_work) : a(original), t(5), work(1) {
    // Sizes of -1 only ask: the wanted lengths come back in t[0] and work[0].
    run(-1, -1);
    EXPECT_EQ(info, 0);
    t.resize(whole(t[0]));
    if (full_work) work.resize(whole(work[0]));
    run(static_cast<std::int64_t>(t.size()), static_cast<std::int64_t>(work.size()));
  }
  void run(std::int64_t tsize, std::int64_t lwork) {
    call(entries<T>::getsqr, a.rows, a.columns, a.data(), a.ld, t.data(), tsize, work.data(), lwork, &info);
  }

  // The answer is info.
  std::int64_t apply(char side, char trans, matrix<T>& c, bool full_work, std::int64_t k) {
    const auto run = [&](std::int64_t length) {
      call(entries<T>::gemtsqr, side, trans, c.rows, c.columns, k, a.data(), a.ld, t.data(),
           static_cast<std::int64_t>(t.size()), c.data(), c.ld, work.data(), length, &info);
    };
    // An earlier call may have left work long. Its size is the length passed on, so without this
    // cut full_work = false would still hand over the full length.
    work.resize(1);
    run(-1);
    const std::int64_t best = whole(work[0]);
    if (full_work) work.resize(best);
    run(static_cast<std::int64_t>(work.size()));
    // A call that succeeds reports the best length in work[0] again, even if it was given one
    // element.
    if (info == 0) {
      EXPECT_EQ(whole(work[0]), best);
    }
    return info;
  }

  std::vector<T> work;
};

// R above zeros.
template <class T>
matrix<T> upper_triangle(const matrix<T>& a) {
  matrix<T> r(a.rows, a.columns);
  r.for_each([&](auto i, auto j, T& element) { element = i > j ? T(0) : a(i, j); });
  return r;
}

struct shape {
  std::int64_t m, n;
};
// Several chunks in a range, ranges of one chunk, a single range, one column, and a square matrix.
constexpr shape shapes[] = {{211, 6}, {60, 7}, {13, 7}, {90, 1}, {9, 9}};

// Each product but the third starts from the result of the one before. Q R gives the matrix and
// the adjoint of Q brings back R; then the same pair runs from the right on the adjoint of R.
TYPED_TEST(TallQr, QTimesRIsTheMatrixFromBothSides) {
  using T = TypeParam;
  // Real types take the transpose, complex ones the conjugate transpose. Both cases of the letters
  // are used below, as both must be accepted.
  const char other = ozr::is_complex<T> ? 'c' : 't';
  for (const shape s : shapes) {
    const matrix<T> original = random_matrix<T>(s.m, s.n, 1);
    for (const int budget : budgets) {
      for (const bool full_work : {true, false}) {
        SCOPED_TRACE(testing::Message() << s.m << " by " << s.n << ", budget " << budget);
        budget_scope scope(budget);
        factored<T> q(original, full_work);
        EXPECT_EQ(q.info, 0);
        ozr_serv_set_num_threads_local(budget == 8 ? 3 : 8);  // the factor doesn't depend on it any more
        const double limit = tolerance<T>(s.m, 4);
        const matrix<T> r = upper_triangle(q.a);
        matrix<T> c = r;
        EXPECT_EQ(q.apply('L', 'N', c, full_work, s.n), 0);
        EXPECT_TRUE(close(c.values, original.values, limit));
        EXPECT_EQ(q.apply('l', other, c, full_work, s.n), 0);
        EXPECT_TRUE(close(c.values, r.values, limit));
        matrix<T> adjoint = op('C', r);
        EXPECT_EQ(q.apply('R', other, adjoint, full_work, s.n), 0);
        EXPECT_TRUE(close(adjoint.values, op('C', original).values, limit));
        EXPECT_EQ(q.apply('r', 'n', adjoint, full_work, s.n), 0);
        EXPECT_TRUE(close(adjoint.values, op('C', r).values, limit));
      }
    }
  }
}

TYPED_TEST(TallQr, RefusedMemoryIsReportedOrDoneWithout) {
  using T = TypeParam;
  const matrix<T> original = random_matrix<T>(100, 4, 1);
  factored<T> q(original, true);
  for_each_refused_allocation([&] {
    // Only one element of work is offered. Info is then 0, or -8 for lwork, the eighth argument,
    // and in that case a must still hold the original.
    const factored<T> again(original, false);
    const bool done = again.info == 0;
    EXPECT_TRUE(done || again.info == -8) << again.info;
    EXPECT_TRUE(close(again.a.values, done ? q.a.values : original.values, tolerance<T>(100, 4)));
  });
  const matrix<T> r = upper_triangle(q.a);
  for_each_refused_allocation([&] {
    matrix<T> c = r;
    const bool done = q.apply('L', 'N', c, false, 4) == 0;
    EXPECT_TRUE(done || q.info == -13) << q.info;
    EXPECT_TRUE(close(c.values, done ? original.values : r.values, tolerance<T>(100, 4)));
  });
}

TYPED_TEST(TallQr, InvalidArgumentsChangeNothing) {
  using T = TypeParam;
  const budget_scope several_ranges(3);  // a C with too few rows for them is refused
  const matrix<T> wide = random_matrix<T>(3, 5, 1);
  factored<T> none(wide, true);
  EXPECT_EQ(none.info, -2);
  EXPECT_TRUE(close(none.a.values, wide.values, 0));

  const matrix<T> original = random_matrix<T>(100, 4, 1);
  factored<T> q(original, true);
  const std::vector<T> t = q.t;
  q.run(static_cast<std::int64_t>(t.size()) - 1, 1000);
  EXPECT_EQ(q.info, -6);
  EXPECT_EQ(q.t, t);

  const matrix<T> c = random_matrix<T>(100, 100, 2), small = random_matrix<T>(7, 7, 2);
  const auto expect_refused = [&](char side, char trans, matrix<T> of, std::int64_t k, std::int64_t info) {
    const matrix<T> before = of;
    EXPECT_EQ(q.apply(side, trans, of, true, k), info) << side << trans << k;
    EXPECT_TRUE(close(of.values, before.values, 0));
  };
  expect_refused('X', 'N', c, 4, -1);
  expect_refused('L', ozr::is_complex<T> ? 'T' : 'C', c, 4, -2);
  // From the left the 7 rows of C don't fit the 100 rows of the factor, which is argument 3; from
  // the right its 7 columns don't, argument 4.
  expect_refused('L', 'N', small, 4, -3);
  expect_refused('R', 'N', small, 4, -4);
  expect_refused('L', 'N', c, 5, -5);
  expect_refused('L', 'N', c, -1, -5);
  // With k = 0 there is no reflector to apply, so the call succeeds and C stays as it is.
  expect_refused('L', 'N', c, 0, 0);
  for (const auto& [place, value] : {std::pair{4, 0}, {3, 3}, {3, 4}}) {
    // Starting from the good t again leaves just one changed element in each case. The answer -8
    // points at t, the eighth argument.
    q.t = t;
    q.t[place] = T(static_cast<ozr::real_of<T>>(value));
    expect_refused('L', 'N', c, 4, -8);
  }
}

}  // namespace
