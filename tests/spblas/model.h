// What sparse routines are held against: entries in any order, the dense matrix that they stand for, and
// dense operands in both layouts.
#pragma once

#include <algorithm>
#include <cstdint>
#include <random>
#include <string>
#include <typeinfo>
#include <vector>

#include "ozr/spblas.h"
#include "tests/support/matrix.h"

namespace ozr::test {

// Calls check.operator()<T, I>() for every element type with both integers.
template <class Check>
void for_all_kinds(const Check& check) {
#define OZR_CHECK(p, T, w, I)                \
  {                                          \
    SCOPED_TRACE(#p " with " #I);            \
    check.template operator()<T, I>();       \
    if (testing::Test::HasFailure()) return; \
  }
  OZR_FOR_ALL_WIDTHS(OZR_CHECK)
#undef OZR_CHECK
}

template <class T>
struct entry {
  std::int64_t i, j;  // from 0
  T value;
};
template <class T>
using entries = std::vector<entry<T>>;

// Whole numbers in random places, some of them named twice. The diagonal is full, and made of units if asked
// for, so that solves stay exact.
template <class T>
entries<T> random_entries(std::int64_t m, std::int64_t k, unsigned seed, bool solvable = false) {
  std::mt19937 source(seed);
  const auto below = [&](std::int64_t n) { return static_cast<std::int64_t>(source() % n); };
  const std::vector<T> numbers = whole_numbers<T>(3 * (m + k), seed);
  entries<T> found;
  if (m > 0 && k > 0) {
    for (const T& number : numbers) found.push_back({below(m), below(k), number});
  }
  if (solvable) std::erase_if(found, [](const entry<T>& e) { return e.i == e.j; });
  for (std::int64_t i = 0; i < std::min(m, k); ++i) {
    const T units[] = {T(1), T(-1), make<T>(2, 0), is_complex<T> ? make<T>(0, 1) : T(1)};
    found.push_back({i, i, solvable ? units[below(4)] : numbers[i]});
  }
  std::shuffle(found.begin(), found.end(), source);
  return found;
}

// As that of a Hermitian matrix has to be.
template <class T>
void make_diagonal_real(entries<T>& of) {
  for (auto& [i, j, value] : of) {
    if (i == j) value = std::real(value);
  }
}

struct letters {
  char type, triangle, diagonal, base;
};

// The matrix that entries stand for.
template <class T>
matrix<T> model(const entries<T>& of, std::int64_t m, std::int64_t k, const letters& how) {
  matrix<T> a(m, k);
  const bool has_unit = how.diagonal == 'U' && how.type != 'G' && how.type != 'A';
  for (const auto& [i, j, value] : of) {
    const bool counts = how.type == 'G' || (how.type == 'D' ? i == j : how.triangle == 'L' ? j <= i : j >= i);
    if (!counts || (i == j && (has_unit || how.type == 'A'))) continue;
    a(i, j) += value;
    if (i == j) continue;
    if (how.type == 'S') a(j, i) += value;
    if (how.type == 'H') a(j, i) += ozr::conjugate(value);
    if (how.type == 'A') a(j, i) -= value;
  }
  for (std::int64_t i = 0; has_unit && i < std::min(m, k); ++i) a(i, i) = T(1);
  return a;
}

// Stored by rows or by columns, with gaps between them.
// The gaps hold NaN: nobody may read them, or write there.
template <class T>
struct dense {
  std::int64_t rows, columns;
  bool by_rows;
  std::int64_t ld;
  std::vector<T> values;

  dense(std::int64_t rows, std::int64_t columns, bool by_rows, std::int64_t gap)
      : rows(rows),
        columns(columns),
        by_rows(by_rows),
        ld((by_rows ? columns : rows) + gap),
        values(ld * (by_rows ? rows : columns) + 1, not_a_number<T>()) {}
  dense(const matrix<T>& from, bool by_rows, std::int64_t gap)
      : dense(from.rows, from.columns, by_rows, gap) {
    for (std::int64_t i = 0; i < rows; ++i)
      for (std::int64_t j = 0; j < columns; ++j) (*this)(i, j) = from(i, j);
  }

  T& operator()(std::int64_t i, std::int64_t j) { return values[by_rows ? i * ld + j : i + j * ld]; }
  T* data() { return values.data(); }
};

}  // namespace ozr::test
