// The compact format holds many matrices of one shape. They are cut into packs, as many matrices in each as
// the format's code says, and the elements of a pack lie side by side: element (i, j) of all its matrices,
// then the next. Complex elements have their real parts first, then their imaginary ones. Kernels so work on
// all matrices of a pack at once, with the code for a single one.
//
//   for_each_pack<T>(format, count, [&](auto pack) {
//     const auto a = pack.matrix(data, layout, m, n, ld);
//     ... a(i, j) is a number for each matrix, and a.set(i, j, number) stores one
//   });
#pragma once

#include <cstdint>
#include <cstring>
#include <utility>

#include "common/core/extents.h"
#include "common/element.h"

// Vectors that the oldest processors don't have may not cross a call: all that takes them is inlined into a
// function for processors that do.
#define OZR_INLINE [[gnu::always_inline]] inline

// Functions for processors with 512-bit vectors. In a build for these alone all are, and mustn't be held to less.
#ifdef __AVX512VL__
#  define OZR_WIDE
#else
#  define OZR_WIDE [[gnu::target("arch=x86-64-v4")]]
#endif

namespace ozr_core::compact {

enum layout : int32_t { by_rows = 101, by_columns = 102 };
enum option : int32_t {
  plain = 111,
  transposed = 112,
  conjugated_transposed = 113,
  upper = 121,
  lower = 122,
  stored = 131,
  unit = 132,
  left = 141,
  right = 142
};

// An option of a call, and the codes that exist for it.
struct code {
  int32_t value, first, last;

  constexpr bool exists() const { return value >= first && value <= last; }
};
constexpr code layout_of(int32_t value) { return {value, by_rows, by_columns}; }
constexpr code transposition_of(int32_t value) { return {value, plain, conjugated_transposed}; }
constexpr code triangle_of(int32_t value) { return {value, upper, lower}; }

// The leading dimension of a matrix for which op(A) is m by n: the distance between its rows, or its columns.
constexpr ozr::core::extent line_at(int64_t position, int64_t value, int32_t layout, int32_t trans, int64_t m,
                                    int64_t n) {
  return ozr::core::leading_or_0_at(position, value, (layout == by_columns) == (trans == plain) ? m : n);
}

template <class T>
struct element {
  using real = ozr::real_of<T>;
  static constexpr int parts = ozr::is_complex<T> ? 2 : 1;
};

// An array of elements as its reals.
template <class T>
auto* reals(T* elements) {
  return reinterpret_cast<typename element<T>::real*>(elements);
}
template <class T>
auto* reals(const T* elements) {
  return reinterpret_cast<const typename element<T>::real*>(elements);
}

// Bytes of the real parts of one element in a pack. A code of no format holds single matrices.
template <class R>
int64_t pack_bytes(int32_t format) {
  return format >= 181 && format <= 183 ? int64_t{16} << (format - 181) : sizeof(R);
}
template <class T>
int64_t pack_width(int32_t format) {
  using R = typename element<T>::real;
  return pack_bytes<R>(format) / sizeof(R);
}

// A vector that may begin anywhere.
template <class V, class R>
OZR_INLINE V load(const R* from) {
  V value;
  std::memcpy(&value, from, sizeof value);
  return value;
}
template <class V, class R>
OZR_INLINE void store(V value, R* to) {
  std::memcpy(to, &value, sizeof value);
}

// A complex number for each matrix.
template <class V>
struct pair {
  V re, im;

  OZR_INLINE friend pair operator+(pair x, pair y) { return {x.re + y.re, x.im + y.im}; }
  OZR_INLINE friend pair operator-(pair x, pair y) { return {x.re - y.re, x.im - y.im}; }
  OZR_INLINE friend pair operator*(pair x, pair y) {
    return {x.re * y.re - x.im * y.im, x.re * y.im + x.im * y.re};
  }
};

template <class V>
V inverse(const V& x) {
  return 1 / x;
}
// Scaled, so that nothing overflows before the result does.
template <class V>
pair<V> inverse(const pair<V>& x) {
  const V re = x.re < 0 ? -x.re : x.re, im = x.im < 0 ? -x.im : x.im;
  const V scale = 1 / (re > im ? re : im);
  const pair<V> y = {x.re * scale, x.im * scale};
  const V factor = scale / (y.re * y.re + y.im * y.im);
  return {y.re * factor, -y.im * factor};
}

// V is a vector of reals, one for each matrix.
template <class T, class V>
struct view {
  using real = typename element<T>::real;
  using number = std::conditional_t<element<T>::parts == 2, pair<V>, V>;

  real* data;
  int64_t row_step, column_step, imaginary;  // in reals
  bool conjugated = false;

  view transposed() const { return {data, column_step, row_step, imaginary, conjugated}; }
  view op(int32_t trans) const {
    view result = trans == plain ? *this : transposed();
    result.conjugated = trans == conjugated_transposed;
    return result;
  }
  // The part that begins with an element.
  OZR_INLINE view from(int64_t row, int64_t column) const {
    return {data + row * row_step + column * column_step, row_step, column_step, imaginary, conjugated};
  }
  // Rows or columns in the opposite order.
  view rows_reversed(int64_t rows) const {
    return {data + (rows - 1) * row_step, -row_step, column_step, imaginary, conjugated};
  }
  view columns_reversed(int64_t columns) const {
    return {data + (columns - 1) * column_step, row_step, -column_step, imaginary, conjugated};
  }

  OZR_INLINE number operator()(int64_t i, int64_t j) const {
    const real* const from = data + i * row_step + j * column_step;
    if constexpr (element<T>::parts == 2) {
      const V im = load<V>(from + imaginary);
      return {load<V>(from), conjugated ? -im : im};
    } else {
      return load<V>(from);
    }
  }

  OZR_INLINE void set(int64_t i, int64_t j, const number& value) const {
    real* const to = data + i * row_step + j * column_step;
    if constexpr (element<T>::parts == 2) {
      store(value.re, to);
      store(value.im, to + imaginary);
    } else {
      store(value, to);
    }
  }
};

// The same number for each matrix.
template <class Number, class T>
OZR_INLINE Number spread(T value) {
  if constexpr (element<T>::parts == 2) {
    return {decltype(Number::re){} + value.real(), decltype(Number::im){} + value.imag()};
  } else {
    return Number{} + value;
  }
}

template <class T, class V>
struct pack {
  int64_t number, first, width;  // which pack, and where in it the matrices of V begin

  // `a` is the packed array, ld the leading dimension of each matrix.
  view<T, V> matrix(const T* a, int32_t layout, int64_t rows, int64_t columns, int64_t ld) const {
    using real = typename element<T>::real;
    const int64_t step = width * element<T>::parts;
    const int64_t lines = layout == by_rows ? rows : columns;
    real* const data = reals(const_cast<T*>(a)) + number * lines * ld * step + first;
    return {data, layout == by_rows ? ld * step : step, layout == by_rows ? step : ld * step, width};
  }
};

template <class R, int bytes>
struct vector_of {
  using type [[gnu::vector_size(bytes)]] = R;
};

// Turns a square of vectors: x[i][j] becomes x[j][i]. In each round vectors that lie `apart` exchange blocks of so many
// lanes.
template <int apart, class V, int... lane>
OZR_INLINE void turn_blocks(V* x, std::integer_sequence<int, lane...> lanes) {
  constexpr int n = sizeof...(lane);
  using places = decltype(V{} < V{});
#pragma GCC unroll 16
  for (int i = 0; i < n; ++i) {
    if (i & apart) continue;
    const V low = x[i], high = x[i + apart];
    x[i] = __builtin_shuffle(low, high, places{(lane & apart ? n + lane - apart : lane)...});
    x[i + apart] = __builtin_shuffle(low, high, places{(lane & apart ? n + lane : lane + apart)...});
  }
  if constexpr (apart > 1) turn_blocks<apart / 2>(x, lanes);
}
template <class V, std::size_t n>
OZR_INLINE void transpose(V (&x)[n]) {
  static_assert(sizeof x == n * n * sizeof x[0][0]);
  turn_blocks<n / 2>(x, std::make_integer_sequence<int, n>());
}

// Calls body for packs that together hold `count` matrices, with vectors of some bytes. Packs wider than
// these come in pieces.
template <class T, int bytes, class Body>
OZR_INLINE void for_each_pack_of(int32_t format, int64_t count, const Body& body) {
  using real = typename element<T>::real;
  constexpr int64_t lanes = bytes / sizeof(real);
  const int64_t width = pack_width<T>(format);
  for (int64_t number = 0; number * width < count; ++number)
    for (int64_t first = 0; first < width; first += lanes)
      body(pack<T, typename vector_of<real, bytes>::type>{number, first, width});
}

// The same with the widest vectors that every processor has.
template <class T, class Body>
void for_each_pack(int32_t format, int64_t count, const Body& body) {
  using real = typename element<T>::real;
  const int64_t bytes = pack_bytes<real>(format);
  if (bytes >= 32) {
    for_each_pack_of<T, 32>(format, count, body);
  } else if (bytes == 16) {
    for_each_pack_of<T, 16>(format, count, body);
  } else {
    for_each_pack_of<T, sizeof(real)>(format, count, body);
  }
}

}  // namespace ozr_core::compact
