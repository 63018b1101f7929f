// Sums of two sparse rows with single elements, whose columns ascend without a repeated one.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <type_traits>

#include "common/element.h"

namespace ozr_core {

template <class T, class I>
struct sparse_row {
  const I* columns;
  const T* values;
  int64_t length;
};

// Takes the rows of a matrix one after the other.
//
// While their columns interleave in the same way, the processor foresees each comparison, and branches are quickest.
// Else it would be wrong at every second one: then it computes what to take. Both give the same bits.
template <class T, class I>
class row_merger {
 public:
  // c := alpha a + b. Returns the number of entries.
  int64_t add(const sparse_row<T, I>& a, const sparse_row<T, I>& b, T alpha, I* columns, T* values) {
    return merge<true>(a, b, alpha, columns, values);
  }
  // The number alone. Reads no values.
  int64_t count(const sparse_row<T, I>& a, const sparse_row<T, I>& b) {
    return merge<false>(a, b, T(1), nullptr, nullptr);
  }

 private:
  // Two bits for each step: whether it took an entry of a, and one of b.
  uint64_t last_steps_ = 0, steps_before_ = 0;

  // The value or, if it doesn't count, the zero that changes no sum.
  static T counted(T value, bool counts) {
    if constexpr (ozr::is_complex<T>) {
      using part = row_merger<ozr::real_of<T>, I>;
      return {part::counted(value.real(), counts), part::counted(value.imag(), counts)};
    } else {
      using bits = std::conditional_t<sizeof(T) == 4, int32_t, int64_t>;
      const bits mask = -bits{counts};
      return std::bit_cast<T>((std::bit_cast<bits>(value) & mask) | (std::bit_cast<bits>(T(-0.)) & ~mask));
    }
  }
  template <class, class>
  friend class row_merger;

  template <bool Fills>
  [[gnu::always_inline]] int64_t merge(const sparse_row<T, I>& a, const sparse_row<T, I>& b, T alpha,
                                       I* columns, T* values) {
    int64_t p = 0, q = 0, next = 0;
    uint64_t steps = 0;
    // Rounded before it is added to anything, wherever that happens.
    const auto scaled = [&](int64_t from) {
      if constexpr (!Fills) {
        return T{};
      } else if constexpr (ozr::is_complex<T>) {
        return alpha * a.values[from];
      } else {
        return __builtin_assoc_barrier(alpha * a.values[from]);
      }
    };
    const auto plain = [&](int64_t from) { return Fills ? b.values[from] : T{}; };
    const auto put = [&](I column, T value) {
      if constexpr (Fills) {
        columns[next] = column;
        values[next] = value;
      }
      ++next;
    };

    if (last_steps_ == steps_before_) {
      while (p < a.length && q < b.length) {
        const I left = a.columns[p], right = b.columns[q];
        if (left < right) {
          put(left, scaled(p++));
          steps = steps * 4 + 2;
        } else if (left > right) {
          put(right, plain(q++));
          steps = steps * 4 + 1;
        } else {
          put(left, scaled(p++) + plain(q++));
          steps = steps * 4 + 3;
        }
      }
    } else {
      while (p < a.length && q < b.length) {
        const I left = a.columns[p], right = b.columns[q];
        const bool takes_left = left <= right, takes_right = right <= left;
        put(std::min(left, right), counted(scaled(p), takes_left) + counted(plain(q), takes_right));
        p += takes_left;
        q += takes_right;
        steps = steps * 4 + 2 * takes_left + takes_right;
      }
    }
    steps_before_ = last_steps_;
    last_steps_ = steps;
    if constexpr (!Fills) return next + a.length - p + b.length - q;
    const auto alone = [](I column) {  // rows are too short for vectors
      asm("" : "+r"(column));
      return column;
    };
    for (; p < a.length; ++p) put(alone(a.columns[p]), scaled(p));
    for (; q < b.length; ++q) put(alone(b.columns[q]), plain(q));
    return next;
  }
};

}  // namespace ozr_core
