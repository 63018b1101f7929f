/*
 * Compares the level 1 vector routines with the same operations written as plain loops over
 * elements. Each update or reduction runs on a table of shapes, with one thread through the
 * exported routine and with three through the threaded driver, and both have to match the loop.
 * Vectors carry NaN between their elements, so a step taken wrongly shows up in the result.
 * Updates compare the whole storage, reductions compare one number, and the index searches compare
 * one-based positions, including those of NaN.
 */
#include "src/blas/level1.h"

#include "tests/blas/entries.h"

namespace {

using namespace ozr::test;
namespace blas = ozr::blas;

// A vector as callers pass it: element k of n lies at data[at(k)], and what lies between is NaN.
template <class T>
struct vector {
  std::int64_t n, increment;
  std::vector<T> values;

  // The storage has n times |increment| values, so a gap follows the last element as well: 7
  // elements at increment -2 take 14. Both factors are at least 1, which keeps the storage from
  // being empty when n is 0.
  vector(std::int64_t n, std::int64_t increment, unsigned seed)
      : n(n),
        increment(increment),
        values(std::max<std::int64_t>(n, 1) * std::max<std::int64_t>(std::abs(increment), 1),
               not_a_number<T>()) {
    const std::vector<T> numbers = whole_numbers<T>(n, seed);
    for (std::int64_t k = 0; k < n; ++k) (*this)[k] = numbers[k];
  }
  // With a negative increment the elements run down from the end, while data() stays the lowest
  // address, as BLAS expects. For n = 7 and increment -2, element 0 lies at (0 - 6) * -2 = 12 and
  // element 6 at 0.
  T& operator[](std::int64_t k) { return values[(increment < 0 ? k - n + 1 : k) * increment]; }
  T* data() { return values.data(); }
};

// On either side of the length from which three threads cut a vector, and vectors that run backwards.
struct shape {
  std::int64_t n, incx, incy;
};
constexpr shape shapes[] = {{0, 1, 1}, {7, 1, -2}, {10000, 1, 1}, {20001, -3, 2}};
constexpr std::int64_t thread_counts[] = {1, 3};

template <class T>
class Level1 : public testing::Test {};
TYPED_TEST_SUITE(Level1, all_types);

// One thread stands for the exported routine, more for the driver below it, which cuts the vectors.
template <class Entry, class Driver, class... A>
auto run(Entry* entry, const Driver& driver, std::int64_t threads, A... arguments) {
  // Both calls are compiled whatever threads is, so the entry and the driver must take the same
  // arguments in the same order, the driver with the thread count at the end, and their results
  // need a common type.
  return threads == 1 ? call(entry, arguments...) : driver(arguments..., threads);
}

// Runs update(x, y, threads) on the vectors and compares them with what change(x[k], y[k]) makes of
// each pair.
template <class T, class Update, class Change>
void check_update(const char* name, const Update& update, const Change& change) {
  for (const shape& s : shapes) {
    for (const std::int64_t threads : thread_counts) {
      // The copies are made before update runs and take the NaN in the gaps with them. The fixed
      // seeds give both thread counts the same numbers.
      vector<T> x(s.n, s.incx, 1), y(s.n, s.incy, 2), expected_x = x, expected_y = y;
      for (std::int64_t k = 0; k < s.n; ++k) change(expected_x[k], expected_y[k]);
      update(x, y, threads);
      // The storage is compared as a whole with a tolerance of 0, so this holds only while the
      // operations on the chosen numbers stay exact.
      EXPECT_TRUE(close(x.values, expected_x.values, 0)) << name << " " << s.n << " on " << threads;
      EXPECT_TRUE(close(y.values, expected_y.values, 0)) << name << " " << s.n << " on " << threads;
    }
  }
}

TYPED_TEST(Level1, UpdatesChangeEveryElementOnce) {
  using T = TypeParam;
  using E = entries<T>;
  using R = ozr::real_of<T>;
  const T a = make<T>(2, -1), b = make<T>(-3, 1);
  const R c = 3;
  check_update<T>(
      "axpy",
      [&](auto& x, auto& y, auto threads) {
        run(E::axpy, blas::axpy<T>, threads, x.n, a, x.data(), x.increment, y.data(), y.increment);
      },
      [&](T& x, T& y) { y += a * x; });
  check_update<T>(
      "axpby",
      [&](auto& x, auto& y, auto threads) {
        run(E::axpby, blas::axpby<T>, threads, x.n, a, x.data(), x.increment, b, y.data(), y.increment);
      },
      [&](T& x, T& y) { y = a * x + b * y; });
  check_update<T>(
      "copy",
      [&](auto& x, auto& y, auto threads) {
        run(E::copy, blas::copy<T>, threads, x.n, x.data(), x.increment, y.data(), y.increment);
      },
      [&](T& x, T& y) { y = x; });
  check_update<T>(
      "swap",
      [&](auto& x, auto& y, auto threads) {
        run(E::swap, blas::swap<T>, threads, x.n, x.data(), x.increment, y.data(), y.increment);
      },
      [&](T& x, T& y) { std::swap(x, y); });
  check_update<T>(
      "rot",
      [&](auto& x, auto& y, auto threads) {
        run(E::rot, blas::rot<T, T>, threads, x.n, x.data(), x.increment, y.data(), y.increment, c, a);
      },
      [&](T& x, T& y) {
        const T old = x;
        x = c * x + a * y;
        y = c * y - ozr::conjugate(a) * old;
      });
  check_update<T>(
      "rot by reals",
      [&](auto& x, auto& y, auto threads) {
        run(E::real_rot, blas::rot<T, R>, threads, x.n, x.data(), x.increment, y.data(), y.increment, c,
            R(2));
      },
      [&](T& x, T& y) {
        // The second formula needs x from before the rotation. With x = y = 1 the results are 3 +
        // 2 = 5 and 3 - 2 = 1; taking the new x would give 3 - 10 = -7.
        const T old = x;
        x = c * x + R(2) * y;
        y = c * y - R(2) * old;
      });
  if constexpr (!ozr::is_complex<T>) {
    // The first number is the flag of rotm, and the matrix follows by columns. Flag -1 uses all
    // four numbers, giving 2x - y and 3x + 4y; flag -2 means the identity, so the 7s must have no
    // effect.
    const T full[] = {-1, 2, 3, -1, 4}, identity[] = {-2, 7, 7, 7, 7};
    const auto rotm = [](const T* param) {
      // The returned function keeps just the pointer, so the parameter array has to live until
      // check_update is done.
      return [=](auto& x, auto& y, auto threads) {
        run(E::rotm, blas::rotm<T>, threads, x.n, x.data(), x.increment, y.data(), y.increment, param);
      };
    };
    check_update<T>("rotm", rotm(full), [&](T& x, T& y) {
      const T old = x;
      x = 2 * x - y;
      y = 3 * old + 4 * y;
    });
    check_update<T>("rotm by the identity", rotm(identity), [](T&, T&) {});
  }
  for (const std::int64_t threads : thread_counts) {
    vector<T> x(20001, 2, 1), by_a = x, by_c = x, result = x;
    for (std::int64_t k = 0; k < x.n; ++k) by_a[k] *= a, by_c[k] *= c;
    run(E::scal, blas::scal<T, T>, threads, x.n, a, result.data(), x.increment);
    EXPECT_TRUE(close(result.values, by_a.values, 0));
    // Start again from x, since the first scaling has already changed result.
    result = x;
    run(E::real_scal, blas::scal<R, T>, threads, x.n, c, result.data(), x.increment);
    EXPECT_TRUE(close(result.values, by_c.values, 0));
  }
}

TYPED_TEST(Level1, ReductionsTakeEveryElementOnce) {
  using T = TypeParam;
  using E = entries<T>;
  for (const shape& s : shapes) {
    for (const std::int64_t threads : thread_counts) {
      SCOPED_TRACE(testing::Message() << s.n << " on " << threads);
      vector<T> x(s.n, s.incx, 1), y(s.n, s.incy, 2);
      T products = 0, conjugated = 0;
      ozr::real_of<T> magnitudes = 0, squares = 0;
      for (std::int64_t k = 0; k < s.n; ++k) {
        // These sums pair the elements by logical index, whatever the directions of the two
        // vectors are.
        products += x[k] * y[k];
        conjugated += ozr::conjugate(x[k]) * y[k];
        // For complex elements asum adds |re| + |im| and not the modulus. For real ones std::imag
        // is 0 and the plain absolute value remains.
        magnitudes += std::abs(std::real(y[k])) + std::abs(std::imag(y[k]));
        squares += std::norm(y[k]);
      }
      if constexpr (ozr::is_complex<T>) {
        // The exported complex products write their result through the first argument while the
        // drivers return it, so run can't cover both.
        T result[2];
        if (threads == 1) {
          call(E::dotu, result, s.n, x.data(), s.incx, y.data(), s.incy);
          call(E::dotc, result + 1, s.n, x.data(), s.incx, y.data(), s.incy);
        } else {
          result[0] = blas::dotu(s.n, x.data(), s.incx, y.data(), s.incy, threads);
          result[1] = blas::dotc(s.n, x.data(), s.incx, y.data(), s.incy, threads);
        }
        // Exact equality needs sums that T can represent. With float and 20001 terms, products of
        // magnitude up to 838 keep each sum below 2^24 = 16777216.
        EXPECT_EQ(result[0], products);
        EXPECT_EQ(result[1], conjugated);
      } else {
        EXPECT_EQ(run(E::dot, blas::dot<T>, threads, s.n, x.data(), s.incx, y.data(), s.incy), products);
      }
      if constexpr (std::is_same_v<T, float>) {
        // The pack sb is empty for dsdot; for sdsdot it holds the number added to the product,
        // which comes right after n.
        const auto mixed = [&](auto entry, auto driver, auto... sb) {
          return run(entry, driver, threads, s.n, sb..., x.data(), s.incx, y.data(), s.incy);
        };
        EXPECT_EQ(mixed(ozr_blas_dsdot, blas::dsdot), products);
        EXPECT_EQ(mixed(ozr_blas_sdsdot, blas::sdsdot, 2.5f), products + 2.5f);
      }
      // The jump comes after the dot products, so {7, 1, -2}, the one shape with a negative incy,
      // still has those checked.
      if (s.incy < 0) continue;  // these answer 0 then
      EXPECT_EQ(run(E::asum, blas::asum<T>, threads, s.n, y.data(), s.incy), magnitudes);
      EXPECT_NEAR(run(E::nrm2, blas::nrm2<T>, threads, s.n, y.data(), s.incy), std::sqrt(squares),
                  tolerance<T>(s.n, std::sqrt(squares)));
    }
  }
}

// What a part may write belongs to it alone: increments of 0 keep a call whole.
TEST(Level1, OnlyDivisibleVectorsAreCut) {
  // The length divided by the smallest part, rounded down, fits these answers: 4095 / 2048 gives 1
  // and 4096 / 2048 gives 2. For 100000 it would be 48, which the 8 threads limit.
  EXPECT_EQ(blas::vector_parts(4095, 2048, true, 8), 1);
  EXPECT_EQ(blas::vector_parts(4096, 2048, true, 8), 2);
  EXPECT_EQ(blas::vector_parts(100000, 2048, true, 8), 8);
  EXPECT_EQ(blas::vector_parts(100000, 2048, false, 8), 1);
  const std::vector<double> x(10000, 1);
  std::vector<double> y(10000, 0);
  // All 10000 additions go to y[0], so several threads would race on that one element and could
  // lose some.
  blas::axpy<double>(10000, 1, x.data(), 1, y.data(), 0, 3);
  EXPECT_EQ(y[0], 10000);
  // Increment 0 on the source repeats x[0] = 1 over the whole of y and replaces the 10000 left by
  // axpy, hence the comparison with x.
  blas::copy<double>(10000, x.data(), 0, y.data(), 1, 3);
  EXPECT_EQ(y, x);
}

template <class T>
void check_search(decltype(entries<T>::iamax) routine, std::vector<double> reals, std::int64_t expected) {
  const double nan = not_a_number<double>();
  // Alone, spread out, and in front of a tail whose length sends the search to the core.
  for (const std::int64_t tail : {0, 17, 3000}) {
    for (const std::int64_t increment : {1, 3}) {
      std::vector<T> x;
      for (std::int64_t i = 0; i < tail + std::ssize(reals); ++i) {
        // The tail consists of 2s, which must not win: the extremes that the callers put in front
        // are 3 for the largest magnitude and 1 for the smallest.
        x.push_back(make<T>(i < std::ssize(reals) ? reals[i] : 2, 0));
        // The search reports NaN as soon as it meets one, so reading a gap would give a wrong
        // position. Increment 3 adds two NaNs after each element, increment 1 none.
        x.resize(x.size() + increment - 1, make<T>(nan, nan));
      }
      EXPECT_EQ(call(routine, tail + std::ssize(reals), x.data(), increment), expected) << "tail " << tail;
    }
  }
}

TYPED_TEST(Level1, IndexSearchesFindTheFirstExtremeOrNaN) {
  using T = TypeParam;
  const double nan = not_a_number<double>();
  const auto amax = entries<T>::iamax, amin = entries<T>::iamin;
  // Positions count from 1, and the first of equal magnitudes wins: -3 in place 2 comes before 3
  // and -3.
  check_search<T>(amax, {1, -3, 3, 2, -3}, 2);
  check_search<T>(amin, {2, -1, 1}, 2);
  for (const auto routine : {amax, amin}) {
    // NaN goes before both the largest and the smallest magnitude, and the first NaN counts.
    check_search<T>(routine, {1, nan, 0, 5, nan}, 2);
    check_search<T>(routine, {nan, 5}, 1);
    const std::vector<T> x(30, T(1));
    // An increment that isn't positive, or a length of 0, answers 0, which is no valid position.
    for (const std::int64_t n : {0, 1, 30}) EXPECT_EQ(call(routine, n, x.data(), 0), 0);
    EXPECT_EQ(call(routine, 30, x.data(), -1), 0);
    EXPECT_EQ(call(routine, 0, x.data(), 1), 0);
  }
}

TYPED_TEST(Level1, IndexSearchesFindEveryPlaceOfVectorsOfAllLengths) {
  using T = TypeParam;
  const T nan = make<T>(not_a_number<double>(), 0);
  for (const std::int64_t increment : {1, 2}) {
    for (std::int64_t n = 1; n <= 70; ++n) {
      std::vector<T> x(n * increment, nan);
      for (std::int64_t i = 0; i < n; ++i) x[i * increment] = 2;
      for (std::int64_t i = 0; i < n; ++i) {
        T& element = x[i * increment];
        element = 3;
        // ASSERT ends the test at the first wrong place; otherwise one fault could print thousands
        // of messages, as each increment has 70 * 71 / 2 = 2485 places.
        ASSERT_EQ(call(entries<T>::iamax, n, x.data(), increment), i + 1) << n;
        element = -1;
        ASSERT_EQ(call(entries<T>::iamin, n, x.data(), increment), i + 1) << n;
        element = nan;
        ASSERT_EQ(call(entries<T>::iamax, n, x.data(), increment), i + 1) << n;
        // Put the 2 back, so that the next place is again the one element that differs.
        element = 2;
      }
    }
  }
}

TEST(Level1, ComplexMagnitudesAreSums) {
  std::vector<std::complex<double>> x = {{3, 4}, {6, 0}};  // 7 and 6, though the moduli are 5 and 6
  EXPECT_EQ(call(ozr_blas_izamax, 2, x.data(), 1), 1);
  // The first two elements stay and 38 with the sum 6.5 follow. By sums the largest is 7 in place
  // 1 and the smallest 6 in place 2; by moduli, 5, 6 and about 5.22, the answers would be the
  // other way round.
  x.resize(40, {5, 1.5});
  EXPECT_EQ(call(ozr_blas_izamax, 40, x.data(), 1), 1);
  EXPECT_EQ(call(ozr_blas_izamin, 40, x.data(), 1), 2);
}

}  // namespace
