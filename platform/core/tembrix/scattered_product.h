// The hot loop of every supernodal factorisation: a dense product leaves some rows and columns of a panel.
#pragma once

#include <cstdint>
#include <tuple>

#include "platform/core/tembrix/diagonal_block.h"

namespace ozr_core::tembrix {

// C(row_places, column_places) -= A B', with A of rows x inner and B of columns x inner. Places ascend.
template <class T>
struct scattered_product {
  std::int64_t rows, columns, inner;
  const T* a;
  std::int64_t lda;
  const T* b;
  std::int64_t ldb;
  int sign;         // -1: B' is conjugated
  bool lower_only;  // what lies above the product's diagonal may be subtracted or not
  T* c;
  std::int64_t ldc;
  const std::int64_t *row_places, *column_places;
  ozr::range taken;              // of the rows
  std::int64_t first_place = 0;  // the row place that stands for the first row of C

  // The buffer holds a row of the product at least.
  void subtract(T* buffer, std::int64_t length) const;
};

// Writes L D for `rows` rows of L, with leading dimension `rows`. D lies in a factored diagonal block;
// `pairs` are its Bunch-Kaufman pivots, or null.
template <class T, class Int>
void multiply_by_diagonal(diagonal_block<const T> d, const Int* pairs, int sign, const T* l, std::int64_t ld,
                          std::int64_t rows, T* to) {
  for (std::int64_t k = 0; k < d.order; ++k) {
    const T* const from = l + k * ld;
    T* const column = to + k * rows;
    if (pairs && pairs[k] < 0) {
      const auto pair = pivot_pair<T>::at(&d(k, k), d.ld, sign);
      for (std::int64_t i = 0; i < rows; ++i)
        std::tie(column[i], column[i + rows]) = pair.times(from[i], from[i + ld]);
      ++k;
    } else {
      const T pivot = d(k, k);
      for (std::int64_t i = 0; i < rows; ++i) column[i] = from[i] * pivot;
    }
  }
}

}  // namespace ozr_core::tembrix
