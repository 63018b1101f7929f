// CSR storage as the kernels get it.
#pragma once

#include <cstdint>

namespace ozr_core::spblas {

// Entry p of a row, in the index base, lies at values[p - row_start[0]].
template <class T, class I>
struct csr_matrix {
  static constexpr bool hot = true;

  int64_t base;
  const T* values;
  const I* column_index;
  const I* row_start;
  const I* row_end;

  template <class Visit>
  void for_each(int64_t i, const Visit& visit) const {
    const int64_t first = row_start[0], end = row_end[i] - first;
    for (int64_t p = row_start[i] - first; p < end; ++p) visit(column_index[p], values[p]);
  }
};

}  // namespace ozr_core::spblas
