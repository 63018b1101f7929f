// Test data and the one way to compare results.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <cstdint>
#include <limits>
#include <random>
#include <vector>

#include "common/element.h"
#include "ozr/service.h"

namespace ozr::test {

using all_types = testing::Types<float, double, std::complex<float>, std::complex<double>>;

// The thread budgets that every threaded routine is run with.
inline constexpr int budgets[] = {1, 2, 3, 8};

// Gives the calling thread a budget while the object lives.
class budget_scope {
 public:
  explicit budget_scope(int threads) : previous_(ozr_serv_set_num_threads_local(threads)) {}
  ~budget_scope() { ozr_serv_set_num_threads_local(previous_); }
  budget_scope(const budget_scope&) = delete;

 private:
  int previous_;
};

template <class T>
T make(double re, double im) {
  if constexpr (is_complex<T>) {
    return T(static_cast<real_of<T>>(re), static_cast<real_of<T>>(im));
  } else {
    return static_cast<T>(re);
  }
}

// A scalar as routines of the compact format take it: complex ones by address.
template <class T>
auto scalar(const T& value) {
  if constexpr (is_complex<T>) {
    return &value;
  } else {
    return value;
  }
}

template <class T>
T not_a_number() {
  return make<T>(std::numeric_limits<double>::quiet_NaN(), std::numeric_limits<double>::quiet_NaN());
}

// Whole numbers from -4 to 4: sums of their products stay exact, so that results compare bit for bit.
template <class T>
std::vector<T> whole_numbers(std::int64_t count, unsigned seed) {
  std::mt19937 source(seed);
  std::uniform_int_distribution<int> digit(-4, 4);
  std::vector<T> numbers(count);
  for (T& number : numbers) {
    const int re = digit(source);
    number = make<T>(re, digit(source));
  }
  return numbers;
}

template <class T>
std::vector<T> random_numbers(std::int64_t count, unsigned seed) {
  std::mt19937 source(seed);
  std::uniform_real_distribution<double> value(-1, 1);
  std::vector<T> numbers(count);
  for (T& number : numbers) {
    const double re = value(source);
    number = make<T>(re, value(source));
  }
  return numbers;
}

// How far two results may lie apart that add `terms` products of numbers up to `size` in different orders.
template <class T>
double tolerance(std::int64_t terms, double size = 1) {
  return 8 * size * std::sqrt(static_cast<double>(terms) + 1) * std::numeric_limits<real_of<T>>::epsilon();
}

// The same length, and every element within the tolerance; reports the first that isn't. With tolerance 0 a
// NaN equals a NaN, so that gaps which must keep their contents can be filled with it.
template <class T>
testing::AssertionResult close(const std::vector<T>& actual, const std::vector<T>& expected,
                               double tolerance) {
  if (actual.size() != expected.size()) {
    return testing::AssertionFailure() << actual.size() << " elements instead of " << expected.size();
  }
  for (std::size_t i = 0; i < actual.size(); ++i) {
    const bool both_nan = actual[i] != actual[i] && expected[i] != expected[i];
    if (both_nan || std::abs(actual[i] - expected[i]) <= tolerance) continue;
    return testing::AssertionFailure()
           << "element " << i << " is " << actual[i] << " instead of " << expected[i];
  }
  return testing::AssertionSuccess();
}

}  // namespace ozr::test
