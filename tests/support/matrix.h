// Matrices whose algebra is written out, to compare results with.
#pragma once

#include <cstdint>
#include <vector>

#include "tests/support/numbers.h"

namespace ozr::test {

// Column-major, with padding below each column. The padding holds NaN: nobody may read it, or write there.
template <class T>
struct matrix {
  std::int64_t rows, columns, ld;
  std::vector<T> values;

  matrix(std::int64_t rows, std::int64_t columns, T value = T(0))
      : rows(rows), columns(columns), ld(rows + 3), values(ld * columns, not_a_number<T>()) {
    for_each([&](std::int64_t, std::int64_t, T& element) { element = value; });
  }

  T& operator()(std::int64_t i, std::int64_t j) { return values[i + j * ld]; }
  const T& operator()(std::int64_t i, std::int64_t j) const { return values[i + j * ld]; }
  T* data() { return values.data(); }
  const T* data() const { return values.data(); }

  // Calls visit(i, j, element), columns one after the other.
  template <class Visit>
  void for_each(const Visit& visit) {
    for (std::int64_t j = 0; j < columns; ++j) {
      for (std::int64_t i = 0; i < rows; ++i) visit(i, j, (*this)(i, j));
    }
  }
};

template <class T>
matrix<T> whole_matrix(std::int64_t rows, std::int64_t columns, unsigned seed) {
  matrix<T> result(rows, columns);
  const std::vector<T> numbers = whole_numbers<T>(rows * columns, seed);
  auto next = numbers.begin();
  result.for_each([&](auto, auto, T& element) { element = *next++; });
  return result;
}

template <class T>
matrix<T> random_matrix(std::int64_t rows, std::int64_t columns, unsigned seed) {
  matrix<T> result(rows, columns);
  const std::vector<T> numbers = random_numbers<T>(rows * columns, seed);
  auto next = numbers.begin();
  result.for_each([&](auto, auto, T& element) { element = *next++; });
  return result;
}

// op(A) for a letter as callers pass it.
template <class T>
matrix<T> op(char trans, const matrix<T>& a) {
  const char capital = trans & ~0x20;
  if (capital == 'N') return a;
  matrix<T> result(a.columns, a.rows);
  result.for_each(
      [&](auto i, auto j, T& element) { element = capital == 'C' ? ozr::conjugate(a(j, i)) : a(j, i); });
  return result;
}

// C := alpha A B + beta C. With beta 0 what stood in C doesn't matter.
template <class T>
void add_product(T alpha, const matrix<T>& a, const matrix<T>& b, T beta, matrix<T>& c) {
  std::vector<T> sums(c.rows);
  for (std::int64_t j = 0; j < c.columns; ++j) {
    std::fill(sums.begin(), sums.end(), T(0));
    for (std::int64_t l = 0; l < a.columns; ++l) {
      for (std::int64_t i = 0; i < c.rows; ++i) sums[i] += a(i, l) * b(l, j);
    }
    for (std::int64_t i = 0; i < c.rows; ++i)
      c(i, j) = alpha * sums[i] + (beta == T(0) ? T(0) : beta * c(i, j));
  }
}

}  // namespace ozr::test
