// Products with copies of a matrix in groups of rows. The rows of a group are worked on side by side, which
// the compiler turns into vector instructions.
#include <algorithm>

#include "platform/core/sparse/kernels.h"
#include "src/runtime/element.h"

namespace ozr_core {
namespace {

using ozr::sparse::packed_height;
using ozr::sparse::packed_product;
using ozr::sparse::slab_product;
using ozr::sparse::sliced_product;

// Calls add_terms(group, sums) for each group, and stores what it has added up.
template <class T, class I, class AddTerms>
void for_each_group(const packed_product<T, I>& p, int64_t begin, int64_t end, const AddTerms& add_terms) {
  for (int64_t group = begin; group < end; ++group) {
    T sums[packed_height] = {};
    add_terms(group, sums);
    T* const y = p.y + group * packed_height;
    const int64_t rows = std::min(packed_height, p.rows - group * packed_height);
    for (int64_t i = 0; i < rows; ++i) {
      y[i] = p.beta == T(0) ? p.alpha * sums[i] : p.alpha * sums[i] + p.beta * y[i];
    }
  }
}

template <bool Conjugated, class T>
T term(T value, T x) {
  return value == T(0) ? T(0) : (Conjugated ? ozr::conjugate(value) : value) * x;
}

template <bool Conjugated, class T, class I>
void multiply_slices(const sliced_product<T, I>& p, int64_t begin, int64_t end) {
  for_each_group(p, begin, end, [&](int64_t slice, T* sums) {
    for (int64_t k = p.start[slice], last = p.start[slice + 1]; k < last; k += packed_height) {
      for (int64_t i = 0; i < packed_height; ++i) {
        sums[i] += term<Conjugated>(p.values[k + i], p.x[p.index[k + i]]);
      }
    }
  });
}

template <bool Conjugated, class T, class I>
void multiply_slabs(const slab_product<T, I>& p, int64_t begin, int64_t end) {
  for_each_group(p, begin, end, [&](int64_t slab, T* sums) {
    for (int64_t k = p.start[slab], last = p.start[slab + 1]; k < last; ++k) {
      const T* const values = p.values + k * packed_height;
      const int64_t column = p.index[k];
      if (column >= 0 && column + packed_height <= p.columns) {
        const T* const x = p.x + column;
        for (int64_t i = 0; i < packed_height; ++i) sums[i] += term<Conjugated>(values[i], x[i]);
        continue;
      }
      const int64_t inside = std::min(packed_height, p.columns - column);
      for (int64_t i = std::max<int64_t>(0, -column); i < inside; ++i) {
        sums[i] += term<Conjugated>(values[i], p.x[column + i]);
      }
    }
  });
}

template <class T, class I>
void multiply_packed(const sliced_product<T, I>& p, int64_t begin, int64_t end) {
  p.conjugated ? multiply_slices<true>(p, begin, end) : multiply_slices<false>(p, begin, end);
}
template <class T, class I>
void multiply_packed(const slab_product<T, I>& p, int64_t begin, int64_t end) {
  p.conjugated ? multiply_slabs<true>(p, begin, end) : multiply_slabs<false>(p, begin, end);
}

}  // namespace
}  // namespace ozr_core

#define OZR_EXPORT_KERNELS(a...)                                  \
  OZR_EXPORT_KERNEL(sliced_product, ozr_core::multiply_packed, a) \
  OZR_EXPORT_KERNEL(slab_product, ozr_core::multiply_packed, a)
OZR_FOR_ALL_SPARSE(OZR_EXPORT_KERNELS)
