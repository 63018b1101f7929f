// What a descriptor makes of a stored matrix.
#pragma once

#include "tests/sparse/matrices.h"

namespace ozr::test {

// Works out in plain dense arithmetic what sparse calls should give, so that tests have something
// to compare with. A stored matrix and a descriptor go through read_as to become the matrix meant,
// which multiply or product then combines with others. The descriptors come from all_descriptors,
// and magnitude gives the scale for comparisons that allow an error.
inline constexpr ozr_sparse_descriptor general = {OZR_SPARSE_GENERAL, 0, OZR_SPARSE_STORED_DIAGONAL};

inline constexpr std::int32_t operations[] = {OZR_SPARSE_PLAIN, OZR_SPARSE_TRANSPOSED,
                                              OZR_SPARSE_CONJ_TRANSPOSED};

template <class T>
std::vector<T> nans(std::int64_t count) {
  return std::vector<T>(count, not_a_number<T>());
}

// Blocks by rows go with base 0 and blocks by columns with base 1. The other two pairs are odd,
// and formats without blocks never are.
inline bool has_odd_blocks(const form& how) {
  return how.format == sparse::storage_format::bsr &&
         (how.layout == OZR_SPARSE_COLUMN_MAJOR) != (how.base == 1);
}

// Every descriptor that says something of its own.
inline std::vector<ozr_sparse_descriptor> all_descriptors() {
  // Makes 1 + 2 * (2 + 4 * 3) = 29 descriptors.
  std::vector<ozr_sparse_descriptor> all = {general};
  for (const std::int32_t diagonal : {OZR_SPARSE_STORED_DIAGONAL, OZR_SPARSE_UNIT_DIAGONAL}) {
    for (const std::int32_t type : {OZR_SPARSE_DIAGONAL, OZR_SPARSE_BLOCK_DIAGONAL}) {
      // The fill stays 0 because read_as doesn't consult it for diagonal types.
      all.push_back({type, 0, diagonal});
    }
    for (const std::int32_t type :
         {OZR_SPARSE_SYMMETRIC, OZR_SPARSE_HERMITIAN, OZR_SPARSE_TRIANGULAR, OZR_SPARSE_BLOCK_TRIANGULAR}) {
      for (const std::int32_t fill : {OZR_SPARSE_LOWER, OZR_SPARSE_UPPER, OZR_SPARSE_FULL}) {
        all.push_back({type, fill, diagonal});
      }
    }
  }
  return all;
}

// The matrix that the stored one stands for, element by element.
template <class T>
dense<T> read_as(const dense<T>& stored, const ozr_sparse_descriptor& how, std::int64_t block_size = 1) {
  if (how.type == OZR_SPARSE_GENERAL) return stored;
  // Any fill but OZR_SPARSE_LOWER counts as upper here, OZR_SPARSE_FULL included.
  const bool lower = how.fill == OZR_SPARSE_LOWER, unit = how.diagonal == OZR_SPARSE_UNIT_DIAGONAL;
  const bool by_blocks = how.type == OZR_SPARSE_BLOCK_TRIANGULAR || how.type == OZR_SPARSE_BLOCK_DIAGONAL;
  const bool mirrored = how.type == OZR_SPARSE_SYMMETRIC || how.type == OZR_SPARSE_HERMITIAN;
  const bool has_diagonal_only = how.type == OZR_SPARSE_DIAGONAL || how.type == OZR_SPARSE_BLOCK_DIAGONAL;
  // With blocks of 2, element (2, 3) has r = c = 1 and so belongs to the diagonal.
  const std::int64_t unit_size = by_blocks ? block_size : 1;
  dense<T> result(stored.rows, stored.columns);
  for (std::int64_t i = 0; i < stored.rows; ++i) {
    for (std::int64_t j = 0; j < stored.columns; ++j) {
      const std::int64_t r = i / unit_size, c = j / unit_size;
      T& element = result(i, j);
      if (r == c) {
        // A unit diagonal replaces the whole diagonal block by an identity, whatever is stored
        // there.
        element = unit ? T(i == j) : stored(i, j);
      } else if (has_diagonal_only) {
        continue;
      } else if (lower ? c < r : c > r) {
        element = stored(i, j);
      } else if (mirrored && j < stored.rows && i < stored.columns) {
        // The bounds above matter when the matrix isn't square, as (j, i) may then lie outside it.
        element = how.type == OZR_SPARSE_HERMITIAN ? conjugate(stored(j, i)) : stored(j, i);
      }
    }
  }
  return result;
}

// alpha A X + beta Y, for dense matrices given row by row. With beta 0 nothing of Y is read.
template <class T>
dense<T> multiply(T alpha, const dense<T>& a, const dense<T>& x, T beta, dense<T> y) {
  for (std::int64_t i = 0; i < y.rows; ++i) {
    for (std::int64_t j = 0; j < y.columns; ++j) {
      T sum{};
      for (std::int64_t k = 0; k < a.columns; ++k) sum += a(i, k) * x(k, j);
      // The test for zero is needed since 0 times NaN is NaN.
      y(i, j) = alpha * sum + (beta == T{} ? T{} : beta * y(i, j));
    }
  }
  return y;
}

template <class T>
dense<T> product(const dense<T>& a, const dense<T>& b) {
  return multiply(T(1), a, b, T{}, dense<T>(a.rows, b.columns));
}

template <class T>
dense<T> column(std::vector<T> elements) {
  dense<T> result;
  // The size has to be taken before the elements are moved away.
  result.rows = static_cast<std::int64_t>(elements.size());
  result.columns = 1;
  result.elements = std::move(elements);
  return result;
}

// The largest element, or 1 when there is none above it: what tolerances grow with.
template <class T>
double magnitude(const std::vector<T>& elements) {
  double largest = 1;
  for (const T& element : elements) largest = std::max(largest, static_cast<double>(std::abs(element)));
  return largest;
}

}  // namespace ozr::test
