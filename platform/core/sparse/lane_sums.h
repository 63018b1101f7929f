// Sums of products for the rows that a packed copy holds side by side.
#pragma once

#include <cstring>

#include "common/element.h"
#include "common/sparse/records.h"

namespace ozr_core {

using ozr::sparse::packed_height;

// Where a value is 0, x counts as 0.
template <class T>
class lane_sums {
 public:
  void add(const T* values, const T* x) {
    add_products(values, [&](int first) { return *reinterpret_cast<const vector*>(x + first); });
  }
  // The same with an x for each lane, in these columns. They never pass through memory, where elements that have
  // just been written one by one can't be read together at once.
  template <class I>
  void add(const T* values, const T* x, const I* columns) {
    add_products(values, [&](int first) { return gathered(x, columns + first); });
  }

  void copy_to(T* to, bool with_conjugated_values = false) const {
    vector sums[count];
    for (int i = 0; i < count; ++i) {
      sums[i] = by_real_[i];
      if constexpr (ozr::is_complex<T>) {
        const vector turned = (places & 1) != 0 ? by_imaginary_[i] : -by_imaginary_[i];
        sums[i] += with_conjugated_values ? -turned : turned;
      }
    }
    std::memcpy(to, sums, sizeof sums);
  }

 private:
  using real = ozr::real_of<T>;
  typedef real vector __attribute__((vector_size(32), aligned(alignof(real)), may_alias));
  using numbers = decltype(vector{} != 0);
  static constexpr int in_vector = sizeof(vector) / sizeof(T), count = packed_height / in_vector;
  static constexpr numbers places = [] {
    if constexpr (sizeof(real) == sizeof(float)) {
      return numbers{0, 1, 2, 3, 4, 5, 6, 7};
    } else {
      return numbers{0, 1, 2, 3};
    }
  }();

  template <class Load>
  void add_products(const T* values, const Load& load) {
#pragma GCC unroll 4
    for (int i = 0; i < count; ++i) {
      const vector value = *reinterpret_cast<const vector*>(values + i * in_vector);
      vector factor = load(i * in_vector);
      if constexpr (ozr::is_complex<T>) {
        factor = ((value != 0) | (exchanged(value) != 0)) ? factor : vector{};
        by_real_[i] += __builtin_shuffle(value, places & ~1) * factor;
        by_imaginary_[i] += __builtin_shuffle(value, places | 1) * exchanged(factor);
      } else {
        by_real_[i] += value * (value != 0 ? factor : vector{});
      }
    }
  }

  // Real and imaginary parts in each other's place.
  static vector exchanged(vector of) { return __builtin_shuffle(of, places ^ 1); }

  template <class I>
  static vector gathered(const T* x, const I* columns) {
    if constexpr (sizeof(T) == sizeof(ozr_complex16)) {
      typedef double element __attribute__((vector_size(16), aligned(8), may_alias));
      const auto at = [&](int lane) { return *reinterpret_cast<const element*>(x + columns[lane]); };
      return __builtin_shufflevector(at(0), at(1), 0, 1, 2, 3);
    } else {
      using element [[gnu::may_alias]] = std::conditional_t<sizeof(T) == sizeof(float), float, double>;
      typedef element elements __attribute__((vector_size(32)));
      const auto at = [&](int lane) { return *reinterpret_cast<const element*>(x + columns[lane]); };
      if constexpr (in_vector == 8) {
        return (vector)elements{at(0), at(1), at(2), at(3), at(4), at(5), at(6), at(7)};
      } else {
        return (vector)elements{at(0), at(1), at(2), at(3)};
      }
    }
  }

  // The real parts of the values times x, and their imaginary parts times x with its parts exchanged.
  vector by_real_[count] = {}, by_imaginary_[ozr::is_complex<T> ? count : 1] = {};
};

}  // namespace ozr_core
