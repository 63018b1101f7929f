// Sums of products for the rows that a packed copy holds side by side.
#pragma once

#include <algorithm>
#include <cstring>

#include "common/element.h"
#include "common/sparse/records.h"

namespace ozr_core {

using ozr::sparse::packed_height;

// Where a value is 0, x counts as 0.
template <class T>
struct lane_sums {
  T elements[packed_height] = {};

  void add(const T* values, const T* x) {
    for (int i = 0; i < packed_height; ++i) {
      if (values[i] != T(0)) elements[i] += values[i] * x[i];
    }
  }
  void copy_to(T* to) const { std::copy_n(elements, packed_height, to); }
};
template <class R>
requires(!ozr::is_complex<R>) struct lane_sums<R> {
  typedef R vector __attribute__((vector_size(32), aligned(alignof(R)), may_alias));
  static constexpr int count = packed_height * sizeof(R) / sizeof(vector);
  vector vectors[count] = {};

  void add(const R* values, const R* x) {
#pragma GCC unroll 2
    for (int i = 0; i < count; ++i) {
      const vector value = reinterpret_cast<const vector*>(values)[i];
      vectors[i] += value * (value != 0 ? reinterpret_cast<const vector*>(x)[i] : vector{});
    }
  }
  void copy_to(R* to) const { std::memcpy(to, vectors, sizeof vectors); }
};

}  // namespace ozr_core
