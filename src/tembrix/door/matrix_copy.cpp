#include "src/tembrix/door/matrix_copy.h"

namespace ozr::tembrix::door {

template <class Int>
matrix_copy<Int>::matrix_copy(const settings& chosen, const Int* ia, const Int* ja, ozr::range given,
                              ozr::range held)
    : given_entries_(given.empty() ? 0 : ia[given.size()] - ia[0]), hermitian_(chosen.hermitian()) {
  const int64_t size = chosen.block_size, base = chosen.zero_based ? 0 : 1,
                first_row = product_of(held.begin, size);
  place_ = needed<Int>(product_of(given_entries_, product_of(size, size)), -1);
  // Calls visit(column, number of the given value) for a scalar row.
  const auto for_each_given = [&](int64_t row, const auto& visit) {
    const int64_t block = held.begin + row / size - given.begin, r = row % size;
    if (block < 0 || block >= given.size()) return;
    for (int64_t k = ia[block] - base; k < ia[block + 1] - base; ++k) {
      for (int64_t c = 0; c < size; ++c) {
        const int64_t column = (ja[k] - base) * size + c;
        if (column < first_row + row && !chosen.unsymmetric()) continue;
        visit(column, k * size * size + (chosen.zero_based ? r * size + c : r + c * size));
      }
    }
  };
  rows_ = pattern<Int>::collect(product_of(held.size(), size), product_of(chosen.n, size),
                                [&](int64_t row, const auto& add) {
                                  if (!chosen.unsymmetric() || !chosen.matching) add(first_row + row);
                                  for_each_given(row, [&](int64_t column, int64_t) { add(column); });
                                });
  for (int64_t row = 0; row < rows_.rows; ++row) {
    for_each_given(row, [&](int64_t column, int64_t value) {
      place_[value] = static_cast<Int>(rows_.place(row, column));
    });
  }
}

template class matrix_copy<int64_t>;
template class matrix_copy<int32_t>;

}  // namespace ozr::tembrix::door
