// Sums of two sparse rows with single elements, whose columns ascend without a repeated one.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <type_traits>
#include <utility>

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
// While their columns interleave in the same way, the processor foresees each comparison, and it is quickest to merge
// step by step. Else it would be wrong at every second one: then some entries of both rows are all compared with each
// other, which tells the place of each without a branch. Both ways give the same bits.
template <class T, class I>
class row_merger {
  using row = sparse_row<T, I>;

 public:
  // c := alpha a + b. Returns the number of entries.
  int64_t add(const row& a, const row& b, T alpha, I* columns, T* values) {
    return merge<true>(a, b, alpha, columns, values);
  }
  // The number alone. Reads no values.
  int64_t count(const row& a, const row& b) { return merge<false>(a, b, T(1), nullptr, nullptr); }

 private:
  // How the last row that was merged in either way interleaved.
  uint64_t last_steps_ = 0, last_places_ = 0;
  bool is_foreseen_ = true;

  // Rounds each product by itself. Else the compiler would fuse one of them with a sum, now this one and now that.
  static T product(T left, T right) {
    const auto rounded = [](auto x, auto y) { return __builtin_assoc_barrier(x * y); };
    if constexpr (ozr::is_complex<T>) {
      return {rounded(left.real(), right.real()) - rounded(left.imag(), right.imag()),
              rounded(left.real(), right.imag()) + rounded(left.imag(), right.real())};
    } else {
      return rounded(left, right);
    }
  }

  template <bool Fills>
  [[gnu::always_inline]] int64_t merge(const row& a, const row& b, T alpha, I* columns, T* values) {
    if (!is_foreseen_) {
      const auto [count, order] = merge_by_places<Fills>(a, b, alpha, columns, values);
      is_foreseen_ = std::exchange(last_places_, order) == order;
      return count;
    }
    int64_t p = 0, q = 0, next = 0;
    uint64_t order = 0;  // two bits for each step: whether it took an entry of a, and one of b
    const auto scaled = [&](int64_t from) { return Fills ? product(alpha, a.values[from]) : T{}; };
    const auto plain = [&](int64_t from) { return Fills ? b.values[from] : T{}; };
    const auto put = [&](I column, T value) {
      if constexpr (Fills) {
        columns[next] = column;
        values[next] = value;
      }
      ++next;
    };
    while (p < a.length && q < b.length) {
      const I left = a.columns[p], right = b.columns[q];
      if (left < right) {
        put(left, scaled(p++));
        order = order * 4 + 2;
      } else if (left > right) {
        put(right, plain(q++));
        order = order * 4 + 1;
      } else {
        put(left, scaled(p++) + plain(q++));
        order = order * 4 + 3;
      }
    }
    is_foreseen_ = std::exchange(last_steps_, order) == order;
    return append_rest<Fills>(a, p, b, q, alpha, columns, values, next);
  }

  // How some entries of a row lie among some of the other one. As vectors have it, what is true counts -1.
  struct places {
    static constexpr int64_t most = 8;
    I before[most];  // the others that come before
    I shared[most];  // whether another one has the same column

    [[gnu::always_inline]] places(const I* own, int64_t count, const I* others, int64_t other_count) {
      typedef I vector __attribute__((vector_size(4 * sizeof(I)), aligned(alignof(I)), may_alias));
      constexpr int vectors = most / 4;
      const auto at = [&](int64_t i) { return own[std::min(i, count - 1)]; };
      vector column[vectors], less[vectors] = {}, same[vectors] = {};
      for (int v = 0; v < vectors; ++v) {
        column[v] = count == most ? *reinterpret_cast<const vector*>(own + 4 * v)
                                  : vector{at(4 * v), at(4 * v + 1), at(4 * v + 2), at(4 * v + 3)};
      }
#pragma GCC unroll 1
      for (int64_t j = 0; j < other_count; ++j) {
        for (int v = 0; v < vectors; ++v) {
          less[v] += others[j] < column[v];
          same[v] |= others[j] == column[v];
        }
      }
      std::memcpy(before, less, sizeof less);
      std::memcpy(shared, same, sizeof same);
    }
  };

  struct merged_row {
    int64_t count;
    uint64_t order;
  };
  // Stands alone, with rows of its own, so that the other way keeps its registers.
  template <bool Fills>
  [[gnu::noinline]] static merged_row merge_by_places(row a, row b, T alpha, I* columns, T* values) {
    int64_t p = 0, q = 0, next = 0;
    uint64_t order = 0;
    while (p < a.length && q < b.length) {
      const int64_t m = std::min(a.length - p, places::most), n = std::min(b.length - q, places::most);
      const I *const left = a.columns + p, *const right = b.columns + q;
      const places of_left(left, m, right, n), of_right(right, n, left, m);
      int64_t shared = 0;
      for (int64_t i = 0; i < m; ++i) {
        if constexpr (Fills) {
          const int64_t place = next + i - of_left.before[i] + shared;
          columns[place] = left[i];
          values[place] = product(alpha, a.values[p + i]);
        }
        shared += of_left.shared[i];
        order = order * 16 - of_left.before[i];
      }
      if constexpr (Fills) {
        int64_t seen = 0;
        for (int64_t i = 0; i < n; ++i) {
          const int64_t place = next + i - of_right.before[i] + seen;
          const T value = b.values[q + i];
          columns[place] = right[i];
          values[place] = shared == 0 ? value : counted(values[place], of_right.shared[i]) + value;
          seen += of_right.shared[i];
        }
      }
      // Where a row goes on, the other one's entries behind these have to wait.
      int64_t left_done = m, right_done = n;
      if (p + m < a.length || q + n < b.length) {
        if (left[m - 1] <= right[n - 1]) {
          right_done = -of_left.before[m - 1] - of_left.shared[m - 1];
        } else {
          left_done = -of_right.before[n - 1] - of_right.shared[n - 1];
        }
      }
      p += left_done;
      q += right_done;
      next += left_done + right_done + shared;
    }
    return {append_rest<Fills>(a, p, b, q, alpha, columns, values, next), order};
  }

  // The value or, if it doesn't count, the zero that changes no sum.
  static T counted(T value, I counts) {
    if constexpr (ozr::is_complex<T>) {
      using part = row_merger<ozr::real_of<T>, I>;
      return {part::counted(value.real(), counts), part::counted(value.imag(), counts)};
    } else {
      using bits = std::conditional_t<sizeof(T) == 4, int32_t, int64_t>;
      const bits mask = static_cast<bits>(counts);
      return std::bit_cast<T>((std::bit_cast<bits>(value) & mask) | (std::bit_cast<bits>(T(-0.)) & ~mask));
    }
  }
  template <class, class>
  friend class row_merger;

  // What is left of one of the rows. Returns the number of all entries.
  template <bool Fills>
  [[gnu::always_inline]] static int64_t append_rest(const row& a, int64_t p, const row& b, int64_t q, T alpha,
                                                    I* columns, T* values, int64_t next) {
    if constexpr (!Fills) return next + a.length - p + b.length - q;
    const auto put = [&](I column, T value) {
      asm("" : "+r"(column));  // rows are too short for vectors
      columns[next] = column;
      values[next++] = value;
    };
    for (; p < a.length; ++p) put(a.columns[p], product(alpha, a.values[p]));
    for (; q < b.length; ++q) put(b.columns[q], b.values[q]);
    return next;
  }
};

}  // namespace ozr_core
