// Orthogonal factors: Q generated and applied.
#include <algorithm>
#include <memory>

#include "common/core/lapack.h"
#include "ozr/lapack_core.h"
#include "platform/core/test_hooks.h"
#include "tests/lapack/entries.h"
#include "tests/support/failures.h"
#include "tests/support/fenced.h"

namespace {

using namespace ozr::test;

// The forms in the order QR, LQ, QL, RQ.
constexpr bool rowwise[] = {false, true, false, true}, backward[] = {false, false, true, true};
// Indexed by form like the two arrays above and the tables apply_q and generate_q, so all of them
// have to keep the same order.
constexpr const char* form_names[] = {"QR", "LQ", "QL", "RQ"};

// k reflectors of some order as a factorisation leaves them. What belongs to its other factor holds NaN.
template <class T>
struct reflectors {
  // Fills in random vectors and the factors that make each I - tau v v^H unitary. Row forms keep a
  // vector in a row of a, the others in a column.
  reflectors(int form, std::int64_t order, std::int64_t k)
      : a(random_matrix<T>(rowwise[form] ? k : order, rowwise[form] ? order : k, 1)), tau(k) {
    // The sums start at 1 for the head of each vector, which is 1 and isn't stored.
    std::vector<double> squares(k, 1);
    a.for_each([&](std::int64_t i, std::int64_t j, T& element) {
      const std::int64_t number = rowwise[form] ? i : j, place = rowwise[form] ? j : i;
      // Forward, vector 1 is stored from place 2 on. Backward, with order 12 and k = 5, vector 0
      // takes places 0 to 6 and has its head at 7. The head and what lies beyond it become NaN.
      const bool stored = backward[form] ? place < order - k + number : place > number;
      if (stored) {
        squares[number] += std::norm(element);
      } else {
        element = not_a_number<T>();
      }
    });
    // I - tau v v^H with a real tau is unitary if tau = 2 / |v|². A vector of squared length 4
    // gets 0.5.
    for (std::int64_t i = 0; i < k; ++i) tau[i] = T(2 / squares[i]);
  }

  matrix<T> a;
  std::vector<T> tau;
};

template <class T>
class Orthogonal : public testing::Test {
 protected:
  // Blocks of 8 reflectors, for matrices that are small.
  Orthogonal() {
    // The names begin with UN for complex types and OR for real ones. The answers belong to the
    // fixture, so they are in place before a test body starts and stay until it has ended.
    for (const char* const ending : {"MQR", "MLQ", "MQL", "MRQ", "GQR"}) {
      const ozr::core::routine_name<T> name(ozr::is_complex<T> ? "UN" : "OR", ending);
      answers.push_back(std::make_unique<ozr_core::tuned_answer>(name, 1, 8));
      answers.push_back(std::make_unique<ozr_core::tuned_answer>(name, 2, 2));
      answers.push_back(std::make_unique<ozr_core::tuned_answer>(name, 3, 0));
    }
  }
  std::vector<std::unique_ptr<ozr_core::tuned_answer>> answers;
};
TYPED_TEST_SUITE(Orthogonal, all_types);

// LAPACK tells a workspace length in the first element of the workspace, as a number of the
// matrix's type.
template <class T>
std::int64_t length_in(const std::vector<T>& work) {
  return static_cast<std::int64_t>(std::real(work[0]));
}

struct sizes {
  std::int64_t m, n, k;
};

TYPED_TEST(Orthogonal, AppliedByBlocksGivesWhatOneThreadGets) {
  using T = TypeParam;
  // Complex routines refuse 'T' here, as ChecksSizes shows, so they get the conjugate transpose.
  // Both are in lower case to cover that too.
  const char other = ozr::is_complex<T> ? 'c' : 't';
  for (int form = 0; form < 4; ++form) {
    for (const sizes s : {sizes{45, 37, 20}, {30, 70, 30}, {30, 5, 9}}) {
      const matrix<T> original = random_matrix<T>(s.m, s.n, 2);
      for (const char side : {'L', 'R'}) {
        // There can't be more reflectors than their order: for 30 by 5 from the right, k falls
        // from 9 to 5.
        const reflectors<T> q(form, side == 'L' ? s.m : s.n, std::min(s.k, side == 'L' ? s.m : s.n));
        const auto k = static_cast<std::int64_t>(q.tau.size());
        for (const char trans : {'n', other}) {
          // Asks for the best length, then multiplies a fresh copy of the matrix with either that
          // much workspace or the least allowed, one element per line of C. The routine must tell
          // the same length after the real run, even when it got less.
          const auto apply = [&](int budget, bool full_work) {
            const budget_scope scope(budget);
            matrix<T> c = original;
            std::vector<T> work(side == 'L' ? s.n : s.m);
            std::int64_t info = -1;
            const auto run = [&](std::int64_t length) {
              call(entries<T>::apply_q[form], side, trans, s.m, s.n, k, q.a.data(), q.a.ld, q.tau.data(),
                   c.data(), c.ld, work.data(), length, &info);
              EXPECT_EQ(info, 0);
            };
            run(-1);
            const std::int64_t best = length_in(work);
            if (full_work) work.resize(best);
            run(static_cast<std::int64_t>(work.size()));
            EXPECT_EQ(length_in(work), best);
            return c.values;
          };
          // The reference is made by the same routine with one thread. NoRoadWritesTheReflectors
          // compares with products that don't depend on it.
          const std::vector<T> expected = apply(1, true);
          for (const int budget : {2, 8}) {
            SCOPED_TRACE(testing::Message() << form_names[form] << " " << side << trans << " " << s.m
                                            << " by " << s.n << ", budget " << budget);
            EXPECT_TRUE(close(apply(budget, true), expected, tolerance<T>(s.m + s.n, 4)));
            EXPECT_TRUE(close(apply(budget, false), expected, tolerance<T>(s.m + s.n, 4)));
          }
        }
      }
    }
  }
}

// Against each I - tau v v^H written out.
TYPED_TEST(Orthogonal, NoRoadWritesTheReflectors) {
  using T = TypeParam;
  constexpr std::int64_t m = 45;
  for (int form = 0; form < 4; ++form) {
    for (const auto& [n, k] : {std::pair<std::int64_t, std::int64_t>{1, 5}, {3, 7}, {140, 30}, {140, 45}}) {
      const reflectors<T> q(form, m, k);
      const fenced<T> a(q.a.values, fence::behind);
      // LAPACK's classic routines put a 1 in the place of the head for a while and restore it
      // later. A comparison afterwards would miss that, and read-only memory doesn't. Threads that
      // share the reflectors need them unchanged.
      a.make_read_only();
      const matrix<T> original = random_matrix<T>(m, n, 2);
      matrix<T> expected = original;
      for (std::int64_t step = 0; step < k; ++step) {
        // Q C applies the factor next to C first. For QR and RQ this is the last reflector, for LQ
        // and QL the first.
        const std::int64_t i = form == 0 || form == 3 ? k - 1 - step : step,
                           head = backward[form] ? m - k + i : i;
        matrix<T> v(m, 1), products(1, n);
        v.for_each([&](auto place, auto, T& element) {
          // Row forms store the conjugate of the vector, so it is undone here. NaN is the one
          // value that doesn't equal itself, which turns the places without a stored element into
          // 0.
          const T stored = rowwise[form] ? ozr::conjugate(q.a(i, place)) : q.a(place, i);
          element = place == head ? T(1) : stored == stored ? stored : T(0);
        });
        // Forms v^H C, and the next line subtracts tau v times that row. Together they multiply C
        // by I - tau v v^H.
        add_product(T(1), op('C', v), expected, T(0), products);
        add_product(-q.tau[i], v, products, T(1), expected);
      }
      for (const int budget : {1, 8}) {
        const budget_scope scope(budget);
        matrix<T> c = original;
        std::vector<T> work(n);
        std::int64_t info = -1;
        call(entries<T>::apply_q[form], 'L', 'N', m, n, k, a.data(), q.a.ld, q.tau.data(), c.data(), c.ld,
             work.data(), n, &info);
        EXPECT_EQ(info, 0);
        EXPECT_TRUE(close(c.values, expected.values, tolerance<T>(m, 4)))
            << form_names[form] << " " << n << " columns, budget " << budget;
      }
    }
  }
}

// Callers leave anything where no reflector reaches: none does that is the identity, nor the zeros at the end of one.
TYPED_TEST(Orthogonal, WhatNoReflectorReachesDoesNotSpread) {
  using T = TypeParam;
  constexpr std::int64_t order = 12, k = 5;
  for (int form = 0; form < 4; ++form) {
    reflectors<T> q(form, order, k);
    const auto is_reached = [&](std::int64_t place) {
      // With order 12, the backward forms reach places 0 to 9, as the two identities have their
      // heads at 10 and 11. The forward ones reach 2 to 8: the heads 0 and 1 belong to identities,
      // and 9 to 11 are zeros in all vectors.
      return backward[form] ? place < order - 2 : place >= 2 && place < order - 3;
    };
    // A tau of 0 makes a reflector the identity, whatever its vector holds.
    for (const int identity : {0, 1}) q.tau[backward[form] ? k - 1 - identity : identity] = T(0);
    for (std::int64_t place = order - 3; place < order && !backward[form]; ++place)
      for (std::int64_t i = 0; i < k; ++i) (rowwise[form] ? q.a(i, place) : q.a(place, i)) = T(0);

    for (const char side : {'L', 'R'}) {
      for (const std::int64_t lines : {1, 3, 40}) {
        // Multiplies a matrix that has the given value in all places no reflector reaches. It
        // returns the product with these places cleared, so that two calls can be compared.
        const auto apply = [&](T unreached) {
          matrix<T> c = side == 'L' ? random_matrix<T>(order, lines, 2) : random_matrix<T>(lines, order, 2);
          c.for_each([&](auto i, auto j, T& element) {
            if (!is_reached(side == 'L' ? i : j)) element = unreached;
          });
          std::vector<T> work(lines);
          std::int64_t info = -1;
          call(entries<T>::apply_q[form], side, 'N', c.rows, c.columns, k, q.a.data(), q.a.ld, q.tau.data(),
               c.data(), c.ld, work.data(), lines, &info);
          EXPECT_EQ(info, 0);
          c.for_each([&](auto i, auto j, T& element) {
            if (is_reached(side == 'L' ? i : j)) return;
            // The value may not change its kind: NaN has to stay NaN, and a 0 has to stay a
            // number.
            EXPECT_EQ(element == element, unreached == unreached);
            element = T(0);
          });
          return c;
        };
        // The limit is 0, so NaN in the unreached lines may not change even the rounding of the
        // others.
        EXPECT_TRUE(close(apply(not_a_number<T>()).values, apply(T(0)).values, 0))
            << form_names[form] << " " << side << ", " << lines << " lines";
      }
    }
  }
}

// Q of order m, and the first n columns of it.
template <class T>
void expect_columns_of_q(const sizes s, bool full_work) {
  const reflectors<T> q(0, s.m, s.k);
  // The generated matrix holds NaN beside its k reflectors, so columns that the routine forgets to
  // set can't pass.
  matrix<T> expected(s.m, s.n), generated(s.m, s.n, not_a_number<T>());
  // Starts as the first n columns of the identity. Multiplied by Q from the left, they become the
  // first n columns of Q.
  expected.for_each([](auto i, auto j, T& element) { element = T(i == j); });
  std::copy(q.a.values.begin(), q.a.values.end(), generated.values.begin());
  std::vector<T> work(std::max(s.m, s.n));
  std::int64_t info = -1;
  {
    // The inner braces end this budget before the generator is called, which then runs with the
    // budget of the caller.
    const budget_scope scope(1);
    call(entries<T>::apply_q[0], 'L', 'N', s.m, s.n, s.k, q.a.data(), q.a.ld, q.tau.data(), expected.data(),
         expected.ld, work.data(), static_cast<std::int64_t>(work.size()), &info);
  }
  const auto run = [&](std::int64_t length) {
    call(entries<T>::orgqr, s.m, s.n, s.k, generated.data(), generated.ld, q.tau.data(), work.data(), length,
         &info);
    EXPECT_EQ(info, 0);
  };
  run(-1);
  const std::int64_t best = length_in(work);
  // Otherwise the workspace keeps max(m, n) elements, which is enough but may be less than the
  // best length.
  if (full_work) work.resize(best);
  run(static_cast<std::int64_t>(work.size()));
  if (ozr_serv_get_max_threads() > 1) {  // the core's routine, on one thread, tells another number
    EXPECT_EQ(length_in(work), best);
  }
  EXPECT_TRUE(close(generated.values, expected.values, tolerance<T>(s.m, 4)));
}

TYPED_TEST(Orthogonal, GeneratedIsTheIdentityMultipliedByQ) {
  for (const int budget : budgets) {
    const budget_scope scope(budget);
    // Square, tall, with as many columns as reflectors and with more. The case 60, 7, 0 has no
    // reflector, and the result has to be columns of the identity.
    for (const sizes s :
         {sizes{60, 60, 60}, {70, 50, 43}, {90, 20, 20}, {60, 30, 5}, {60, 7, 0}, {40, 30, 30}}) {
      SCOPED_TRACE(testing::Message() << s.m << " by " << s.n << " from " << s.k << ", budget " << budget);
      expect_columns_of_q<TypeParam>(s, true);
      expect_columns_of_q<TypeParam>(s, false);
    }
  }
}

TYPED_TEST(Orthogonal, GeneratedWithLittleWork) {
  using T = TypeParam;
  constexpr std::int64_t n = 20;
  const reflectors<T> q(0, n, n);
  // A length of 1 is below the n that LAPACK asks for, yet the call must succeed, stay in front of
  // the fence and tell n as the length.
  const auto generate = [&](std::int64_t length) {
    std::vector<T> a = q.a.values;
    const fenced<T> work(std::vector<T>(length), fence::behind);
    std::int64_t info = -1;
    call(entries<T>::orgqr, n, n, n, a.data(), q.a.ld, q.tau.data(), work.data(), length, &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(length_in(work.values()), n);
    return a;
  };
  EXPECT_TRUE(close(generate(1), generate(n), tolerance<T>(n, 4)));
}

TYPED_TEST(Orthogonal, GeneratedInEveryForm) {
  using T = TypeParam;
  constexpr std::int64_t n = 60;
  for (int form = 0; form < 4; ++form) {
    reflectors<T> q(form, n, n);
    matrix<T> expected(n, n);
    expected.for_each([](auto i, auto j, T& element) { element = T(i == j); });
    std::vector<T> work(n);
    std::int64_t info = -1;
    // Has to come before the next call, which replaces the reflectors by Q.
    call(entries<T>::apply_q[form], 'L', 'N', n, n, n, q.a.data(), q.a.ld, q.tau.data(), expected.data(),
         expected.ld, work.data(), n, &info);
    call(entries<T>::generate_q[form], n, n, n, q.a.data(), q.a.ld, q.tau.data(), work.data(), n, &info);
    EXPECT_EQ(info, 0);
    EXPECT_TRUE(close(q.a.values, expected.values, tolerance<T>(n, 4))) << form_names[form];
  }
}

// Factors in blocks, of a tall matrix and of a wide one. There may be fewer rows than reflectors, and more than a block has.
TEST(OrthogonalEntry, ProductsMayHaveAnyNumberOfRows) {
  constexpr std::int64_t n = 20, k = 4, length = 9, room = 30 * length;
  std::vector<double> t(k * n), work(room);
  std::int64_t info[3];
  // Two rows are fewer than the 4 reflectors of a block, and 30 are more than its length of 9.
  for (const std::int64_t m : {2, 30})
    for (const bool is_tall : {true, false}) {
      matrix<double> a = is_tall ? random_matrix<double>(n, k, 1) : random_matrix<double>(k, n, 1);
      // The two sizes change places with the shape: a tall matrix is cut into blocks of 9 rows, a
      // wide one into blocks of 9 columns, and the other size is 4.
      const std::int64_t mb = is_tall ? length : k, nb = is_tall ? k : length;
      call(is_tall ? ozr_lapack_dlatsqr : ozr_lapack_dlaswlq, a.rows, a.columns, mb, nb, a.data(), a.ld,
           t.data(), k, work.data(), room, &info[0]);
      matrix<double> c = random_matrix<double>(m, n, 2), transposed = op('T', c);
      const auto multiply = is_tall ? ozr_lapack_dlamtsqr : ozr_lapack_dlamswlq;
      // Called twice, first to ask for the length and then with a fenced workspace of just that
      // length.
      const auto from_right = [&](double* to, std::int64_t size) {
        call(multiply, 'R', 'N', m, n, k, mb, nb, a.data(), a.ld, t.data(), k, c.data(), c.ld, to, size,
             &info[1]);
      };
      from_right(work.data(), -1);
      const fenced asked(std::vector<double>(static_cast<std::size_t>(work[0])), fence::behind);
      from_right(asked.data(), static_cast<std::int64_t>(work[0]));
      call(multiply, 'L', 'T', n, m, k, mb, nb, a.data(), a.ld, t.data(), k, transposed.data(), transposed.ld,
           work.data(), room, &info[2]);
      // (C Q)^T = Q^T C^T, so multiplying the transposed matrix from the other side must give the
      // transposed result. Neither side needs Q written out.
      EXPECT_TRUE(close(op('T', c).values, transposed.values, tolerance<double>(n, 4)));
      for (const std::int64_t status : info) EXPECT_EQ(status, 0);
    }
}

// H (1, 1) is as long as (1, 1), whatever H was made from.
TEST(OrthogonalEntry, ReflectorsOfTinyNumbersAreUnitary) {
  using T = ozr_complex8;
  // 2^-149 is the smallest positive float, so squares of all these numbers underflow. In the last
  // pair the second element is 0 and the first is complex.
  for (const auto& [first, second] :
       {std::pair<T, T>{0x1p-100f, 0x1p-115f}, {0x1p-38f, 0x1p-87f}, {{0x1p-149f, 0x1p-149f}, 0}}) {
    T alpha = first, x = second, tau;
    call(ozr_lapack_clarfgp, 2, &alpha, &x, 1, &tau);
    // With v = (1, x), this is tau v^H (1, 1). The elements of the product are then 1 - product
    // and 1 - product x, and their squares must add up to 2.
    const T product = tau * (T(1) + std::conj(x));
    EXPECT_NEAR(std::norm(T(1) - product) + std::norm(T(1) - product * x), 2, 1e-6) << first << second;
    // The new alpha is the length of the pair, real and positive. The second number is at most
    // 2^-15 of the first, which adds less than 1e-6 to it.
    EXPECT_NEAR(std::real(alpha) / std::abs(first), 1, 1e-6);
  }
}

TYPED_TEST(Orthogonal, DoesWithoutMemory) {
  using T = TypeParam;
  // The check on the result is the same as with memory, so a refusal may cost speed but not
  // accuracy.
  for_each_refused_allocation([] { expect_columns_of_q<T>({60, 60, 60}, false); });
}

TYPED_TEST(Orthogonal, EmptyProblemsOnlyTellALength) {
  using T = TypeParam;
  // Neither part of 7 + 7i fits the expected answer, so the routine must have written the whole
  // element. The other arrays are null, as nothing may be read from them.
  T work = make<T>(7, 7), *const none = nullptr;
  std::int64_t info = -1;
  for (const auto routine : entries<T>::apply_q) {
    call(routine, 'L', 'N', 0, 3, 0, none, 1, none, none, 1, &work, 3, &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(work, T(1));
  }
  call(entries<T>::orgqr, 5, 0, 0, none, 5, none, &work, 1, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(work, T(1));
}

TEST(OrthogonalEntry, ChecksSizes) {
  const ozr_core::captured_output output;
  std::vector<double> a(100), tau(10), c(100), work(100);
  std::int64_t info = 0;
  // Six reflectors can't have order 5. In the next call k fits, but C has 5 rows and a leading
  // dimension of 4.
  call(ozr_lapack_dormlq, 'L', 'N', 5, 5, 6, a.data(), 6, tau.data(), c.data(), 5, work.data(), 100, &info);
  EXPECT_EQ(info, -5);
  call(ozr_lapack_dormqr, 'L', 'N', 5, 5, 2, a.data(), 5, tau.data(), c.data(), 4, work.data(), 100, &info);
  EXPECT_EQ(info, -10);
  constexpr std::int64_t large = 200;  // for threads
  std::vector<ozr_complex16> z(large * large);
  // One array serves as all four operands, which does no harm as the call is refused before it
  // computes. Its size makes sure that the path for threads checks its arguments too.
  call(ozr_lapack_zunmqr, 'L', 'T', large, large, large, z.data(), large, z.data(), z.data(), large, z.data(),
       large * large, &info);
  EXPECT_EQ(info, -2);
  // Q can't have more columns than its order, so n = 5 is refused with m = 4. In the last call the
  // negative m is named first.
  call(ozr_lapack_dorgqr, 4, 5, 3, a.data(), 5, tau.data(), work.data(), 100, &info);
  EXPECT_EQ(info, -2);
  call(ozr_lapack_dorgqr, -1, 0, 0, a.data(), 1, tau.data(), work.data(), 1, &info);
  EXPECT_EQ(info, -1);
}

}  // namespace
