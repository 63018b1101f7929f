// Whether vectors are as singular vectors and eigenvectors should be.
#pragma once

#include "tests/support/matrix.h"

namespace ozr::test {

// The columns have length 1, and are orthogonal to each other.
template <class T>
void expect_orthonormal(const matrix<T>& columns) {
  matrix<T> products(columns.columns, columns.columns), identity = products;
  identity.for_each([](auto i, auto j, T& element) { element = T(i == j); });
  add_product(T(1), op('C', columns), columns, T(0), products);
  EXPECT_TRUE(close(products.values, identity.values, tolerance<T>(columns.rows, 16)));
}

}  // namespace ozr::test
