// Products with copies of a matrix in groups of rows. The rows of a group are worked on side by side, which
// the compiler turns into vector instructions.
#include <algorithm>

#include "common/times.h"
#include "platform/core/sparse/kernels.h"
#include "platform/core/sparse/lane_sums.h"

namespace ozr_core {
namespace {

using ozr::sparse::packed_product;
using ozr::sparse::slab_product;
using ozr::sparse::sliced_product;

// How far ahead of the sums entries are fetched. Groups are too short for the processor to see it coming.
constexpr int64_t ahead = 1024;

// Calls add_terms(group, sum) for each group, and stores what it has added up.
template <class T, class I, class AddTerms>
void for_each_group(const packed_product<T, I>& p, int64_t begin, int64_t end, const AddTerms& add_terms) {
  for (int64_t group = begin; group < end; ++group) {
    lane_sums<T> sum;
    add_terms(group, sum);
    T sums[packed_height];
    sum.copy_to(sums, p.conjugated);
    T* const y = p.y + group * packed_height;
    const int64_t rows = std::min(packed_height, p.rows - group * packed_height);
    for (int64_t i = 0; i < rows; ++i) {
      const T product = ozr::times(p.alpha, sums[i]);
      y[i] = p.beta == T(0) ? product : product + ozr::times(p.beta, y[i]);
    }
  }
}

// Both get records of their own, which the compiler keeps in registers.
template <class T, class I>
void multiply_packed(const sliced_product<T, I> p, int64_t begin, int64_t end) {
  for_each_group(p, begin, end, [&](int64_t slice, lane_sums<T>& sum) {
    for (int64_t k = p.start[slice], last = p.start[slice + 1]; k < last; k += packed_height) {
      __builtin_prefetch(p.values + k + ahead);
      __builtin_prefetch(p.index + k + ahead);
      sum.add(p.values + k, p.x, p.index + k);
    }
  });
}

template <class T, class I>
void multiply_packed(const slab_product<T, I> p, int64_t begin, int64_t end) {
  for_each_group(p, begin, end, [&](int64_t slab, lane_sums<T>& sum) {
    for (int64_t k = p.start[slab], last = p.start[slab + 1]; k < last; ++k) {
      const T* const values = p.values + k * packed_height;
      __builtin_prefetch(values + ahead);
      const int64_t column = p.index[k];
      if (column >= 0 && column + packed_height <= p.columns) {
        sum.add(values, p.x + column);
        continue;
      }
      T x[packed_height] = {};
      for (int64_t i = std::max<int64_t>(0, -column); i < std::min(packed_height, p.columns - column); ++i) {
        x[i] = p.x[column + i];
      }
      sum.add(values, x);
    }
  });
}

}  // namespace
}  // namespace ozr_core

#define OZR_EXPORT_KERNELS(a...)                                  \
  OZR_EXPORT_KERNEL(sliced_product, ozr_core::multiply_packed, a) \
  OZR_EXPORT_KERNEL(slab_product, ozr_core::multiply_packed, a)
OZR_FOR_ALL_SPARSE(OZR_EXPORT_KERNELS)
