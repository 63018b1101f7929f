// Products of elementary reflectors H = I - tau v v^H, written out.
#pragma once

#include "tests/support/matrix.h"

namespace ozr::test {

// C := H(1) H(2) ... H(k) C. The vectors stand below the diagonal of the factors, with an implicit 1 on it.
template <class T>
void apply_reflectors(const matrix<T>& factors, const std::vector<T>& tau, matrix<T>& c) {
  for (std::int64_t j = std::min(factors.rows, factors.columns) - 1; j >= 0; --j) {
    const auto v = [&](std::int64_t i) { return i == j ? T(1) : factors(i, j); };
    for (std::int64_t column = 0; column < c.columns; ++column) {
      T product = 0;
      for (std::int64_t i = j; i < c.rows; ++i) product += ozr::conjugate(v(i)) * c(i, column);
      for (std::int64_t i = j; i < c.rows; ++i) c(i, column) -= tau[j] * product * v(i);
    }
  }
}

// Each H is unitary, and Q R is the original.
template <class T>
void expect_qr(const matrix<T>& original, const matrix<T>& factors, const std::vector<T>& tau) {
  const double limit = tolerance<T>(original.rows + original.columns, 4);
  matrix<T> product(original.rows, original.columns);
  product.for_each([&](auto i, auto j, T& element) { element = i > j ? T(0) : factors(i, j); });
  for (std::int64_t j = 0; j < std::min(original.rows, original.columns); ++j) {
    double square = 1;
    for (std::int64_t i = j + 1; i < original.rows; ++i) square += std::norm(factors(i, j));
    ASSERT_NEAR(std::norm(tau[j]) * square, 2 * std::real(tau[j]), limit) << "reflector " << j;
  }
  apply_reflectors(factors, tau, product);
  EXPECT_TRUE(close(product.values, original.values, limit));
}

// The upper triangle of T describes the same product of reflectors, I - V T V^H.
template <class T>
void expect_triangular_factor(const matrix<T>& factors, const std::vector<T>& tau, const matrix<T>& t) {
  const std::int64_t m = factors.rows, k = std::min(m, factors.columns);
  matrix<T> by_reflectors(m, m), v(m, k), upper(k, k), v_t(m, k);
  by_reflectors.for_each([&](auto i, auto j, T& element) { element = T(i == j); });
  matrix<T> by_block = by_reflectors;
  apply_reflectors(factors, tau, by_reflectors);
  v.for_each([&](auto i, auto j, T& element) { element = i > j ? factors(i, j) : T(i == j); });
  upper.for_each([&](auto i, auto j, T& element) { element = i > j ? T(0) : t(i, j); });
  add_product(T(1), v, upper, T(0), v_t);
  add_product(T(-1), v_t, op('C', v), T(1), by_block);
  EXPECT_TRUE(close(by_block.values, by_reflectors.values, tolerance<T>(m, 4)));
}

}  // namespace ozr::test
