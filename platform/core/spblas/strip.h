// A few neighbouring columns of one row of a dense matrix, held in vector
// registers. Products with sparse matrices work on one strip at a time:
// each sparse entry then costs a handful of instructions, in both layouts.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <type_traits>

#include "common/element.h"
#include "platform/core/spblas/request.h"

namespace ozr_core::spblas {

using ozr::is_complex;
using ozr::real_of;

// Calls visit(line, k) for some rows and columns of a dense matrix, in the order of memory: the element lies
// at matrix[line * ld + k], whether the lines are its rows or its columns.
template <class Visit>
void for_each_element(bool by_rows, range rows, range columns, const Visit& visit) {
  const range lines = by_rows ? rows : columns, along = by_rows ? columns : rows;
  for (int64_t line = lines.begin; line < lines.end; ++line)
    for (int64_t k = along.begin; k < along.end; ++k) visit(line, k);
}

// N numbers in a register, and the same where they lie in memory.
template <class R, int N>
struct lane_vector {
  typedef R type __attribute__((vector_size(N * sizeof(R))));
  typedef type in_memory __attribute__((aligned(alignof(R)), may_alias));
};
template <class R>
struct lane_vector<R, 1> {
  using type = R;
  using in_memory = R;
};

// N elements of a row. Where they are neighbours in memory,
// a register holds as many as fit; else it holds one.
template <class T, int N, bool Neighbours>
class strip {
  using real = real_of<T>;
  static constexpr int per_piece = Neighbours ? std::min<int>(N, std::max<int>(1, 32 / sizeof(T))) : 1;
  static constexpr int pieces = N / per_piece;
  static constexpr int lanes = per_piece * (is_complex<T> ? 2 : 1);
  using piece = typename lane_vector<real, lanes>::type;
  using piece_in_memory = typename lane_vector<real, lanes>::in_memory;

 public:
  // Elements that aren't neighbours lie `step` apart.
  static strip load(const T* from, int64_t step) {
    strip loaded;
#pragma GCC unroll 8
    for (int k = 0; k < pieces; ++k)
      loaded.pieces_[k] =
          *reinterpret_cast<const piece_in_memory*>(from + k * (Neighbours ? per_piece : step));
    return loaded;
  }
  void store(T* to, int64_t step) const {
#pragma GCC unroll 8
    for (int k = 0; k < pieces; ++k)
      *reinterpret_cast<piece_in_memory*>(to + k * (Neighbours ? per_piece : step)) = pieces_[k];
  }

  void add(real factor, const strip& other) {
#pragma GCC unroll 8
    for (int k = 0; k < pieces; ++k) pieces_[k] += factor * other.pieces_[k];
  }

  void divide(T divisor) {
    for (piece& each : pieces_) {
      if constexpr (is_complex<T>) {
        for (int i = 0; i < lanes; i += 2) {
          const T quotient = T(each[i], each[i + 1]) / divisor;
          each[i] = quotient.real();
          each[i + 1] = quotient.imag();
        }
      } else {
        each /= divisor;
      }
    }
  }

  // i times the strip: (re, im) becomes (-im, re).
  strip turned() const {
    decltype(piece() < piece()) exchanged;
    piece signs;
    for (int i = 0; i < lanes; ++i) {
      exchanged[i] = i ^ 1;
      signs[i] = i % 2 ? 1 : -1;
    }
    strip result;
    for (int k = 0; k < pieces; ++k) result.pieces_[k] = signs * __builtin_shuffle(pieces_[k], exchanged);
    return result;
  }

 private:
  piece pieces_[pieces] = {};
};

// Neighbours whose number is no power of two: as many as the largest one below it, and the rest.
template <class T, int N>
requires(!std::has_single_bit(unsigned{N})) class strip<T, N, true> {
  static constexpr int leading = std::bit_floor(unsigned{N});

 public:
  static strip load(const T* from, int64_t step) {
    return {first::load(from, step), rest::load(from + leading, step)};
  }
  void store(T* to, int64_t step) const {
    first_.store(to, step);
    rest_.store(to + leading, step);
  }
  void add(real_of<T> factor, const strip& other) {
    first_.add(factor, other.first_);
    rest_.add(factor, other.rest_);
  }
  void divide(T divisor) {
    first_.divide(divisor);
    rest_.divide(divisor);
  }
  strip turned() const { return {first_.turned(), rest_.turned()}; }

  strip() = default;

 private:
  using first = spblas::strip<T, leading, true>;
  using rest = spblas::strip<T, N - leading, true>;
  strip(const first& leading_ones, const rest& others) : first_(leading_ones), rest_(others) {}

  first first_;
  rest rest_;
};

// The sum of strips, each with a factor of its own. What real and imaginary parts of the factors contribute
// is kept apart until the end: that saves an exchange of parts for each factor.
template <class T, class Strip>
class strip_sum {
 public:
  void add(T factor, const Strip& values) {
    if constexpr (is_complex<T>) {
      by_real_.add(factor.real(), values);
      by_imaginary_.add(factor.imag(), values);
    } else {
      by_real_.add(factor, values);
    }
  }
  // For alpha and beta: a factor of 1 changes nothing, not even what isn't finite.
  void add_scaled(T factor, const Strip& values) {
    is_complex<T>&& factor == T(1) ? by_real_.add(1, values) : add(factor, values);
  }
  Strip total() const {
    Strip sum = by_real_;
    if constexpr (is_complex<T>) sum.add(1, by_imaginary_.turned());
    return sum;
  }

 private:
  Strip by_real_, by_imaginary_;
};

// A strip that is added to many others, each time with another factor. A complex one is kept a second time,
// turned, for the same reason.
template <class T, class Strip>
class addend {
 public:
  explicit addend(const Strip& values) : values_(values) {
    if constexpr (is_complex<T>) turned_ = values.turned();
  }
  void add_to(Strip& sum, T factor) const {
    if constexpr (is_complex<T>) {
      sum.add(factor.real(), values_);
      sum.add(factor.imag(), turned_);
    } else {
      sum.add(factor, values_);
    }
  }

 private:
  Strip values_, turned_;
};

// As many columns as leave registers for the rest of a loop.
template <class T, bool ByRows>
constexpr int most_together = ByRows && !is_complex<T> ? 8 : 4;

// Calls body.operator()<N>(column) for strips that cover a range of columns, the widest first. Each strip is a walk
// through the matrix: the last columns share one where they are fewer than `Together`.
template <int Widest, int Together = Widest, class Body>
void for_each_strip(range columns, const Body& body) {
  for (; columns.end - columns.begin >= Widest; columns.begin += Widest)
    body.template operator()<Widest>(columns.begin);
  if constexpr (Widest > 1) {
    constexpr int next = Widest > Together ? Widest / 2 : Widest - 1;
    if (columns.begin < columns.end) for_each_strip<next, Together>(columns, body);
  }
}

}  // namespace ozr_core::spblas
