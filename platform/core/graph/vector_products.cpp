// Products of a matrix with a dense vector.
//
// Rows of a graph are short, and a plain loop loses most of its time where each of them ends. So the entries
// of a row are taken eight at a time, where numbers are 32 bits wide: lanes beyond the row's end are masked.
#include <immintrin.h>

#include <algorithm>
#include <cstring>

#include "include/ozr/types.h"
#include "platform/core/graph/kernels.h"

namespace ozr_core::graph {

template <class T>
struct eight_lanes {
  typedef T type __attribute__((vector_size(8 * sizeof(T))));
};
template <class T>
using eight = typename eight_lanes<T>::type;

template <>
struct unsigned_like<eight<i32>> {
  using type = eight<std::uint32_t>;
};

namespace {

// The first `count` lanes, all eight from 8 on.
inline __m256i first_lanes(i64 count) {
  alignas(64) static constexpr i32 lanes[16] = {-1, -1, -1, -1, -1, -1, -1, -1};
  return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(lanes + 8 - std::min<i64>(count, 8)));
}

// Masked lanes are 0.
template <class T>
eight<T> load(const T* from, __m256i mask) {
  return (eight<T>)_mm256_maskload_epi32(reinterpret_cast<const int*>(from), mask);
}

// x[indices[lane]], and `otherwise` in masked lanes.
template <class T>
eight<T> gather(const T* x, const i32* indices, __m256i mask, eight<T> otherwise) {
  const __m256i at = _mm256_maskload_epi32(indices, mask);
  return (eight<T>)_mm256_mask_i32gather_epi32((__m256i)otherwise, reinterpret_cast<const int*>(x), at, mask,
                                               sizeof(T));
}
template <class T>
eight<T> gather(const T* x, const i64* indices, __m256i mask, eight<T> otherwise) {
  const auto half = [&](int part) {
    const __m128i lanes = part ? _mm256_extracti128_si256(mask, 1) : _mm256_castsi256_si128(mask);
    const __m256i at = _mm256_maskload_epi64(reinterpret_cast<const long long*>(indices) + 4 * part,
                                             _mm256_cvtepi32_epi64(lanes));
    const __m256i rest = (__m256i)otherwise;
    return _mm256_mask_i64gather_epi32(
        part ? _mm256_extracti128_si256(rest, 1) : _mm256_castsi256_si128(rest),
        reinterpret_cast<const int*>(x), at, lanes, sizeof(T));
  };
  return (eight<T>)_mm256_set_m128i(half(1), half(0));
}

template <class Semiring, class T>
T join_lanes(eight<T> sums) {
  sums = Semiring::add(sums, __builtin_shufflevector(sums, sums, 4, 5, 6, 7, 0, 1, 2, 3));
  sums = Semiring::add(sums, __builtin_shufflevector(sums, sums, 2, 3, 0, 1, 6, 7, 4, 5));
  return Semiring::add(sums[0], sums[1]);
}

// The products of one row, joined.
template <class Semiring, bool reads_matrix, class I, class V>
typename Semiring::result multiply_row(i64 entries, const V* values, const I* indices, const V* x) {
  using T = typename Semiring::result;
  const auto product = [&](i64 entry) {
    const T factor = convert<T>(x[indices[entry]]);
    if constexpr (!reads_matrix) return factor;
    return Semiring::multiply(convert<T>(values[entry]), factor);
  };
  if constexpr (Semiring::keeps_first) {
    return entries > 0 ? product(0) : Semiring::none;
  } else if constexpr (std::is_same_v<T, V>) {
    const eight<T> none = eight<T>{} + Semiring::none;
    eight<T> sums = none;
    for (i64 entry = 0; entry < entries; entry += 8) {
      // A masked lane joins nothing: there the matrix has a 0 and x what stands for none.
      const __m256i mask = first_lanes(entries - entry);
      eight<T> products = gather(x, indices + entry, mask, none);
      if constexpr (reads_matrix) products = Semiring::multiply(load(values + entry, mask), products);
      sums = Semiring::add(sums, products);
    }
    return join_lanes<Semiring, T>(sums);
  } else {
    T sum = Semiring::none;
    for (i64 entry = 0; entry < entries; ++entry) sum = Semiring::add(sum, product(entry));
    return sum;
  }
}

template <class Semiring, bool reads_matrix, bool accumulates, class P, class I, class V>
void multiply_rows(i64 rows, typename Semiring::result* y, const V* x, const V* values, const P* pointers,
                   const I* indices) {
  for (i64 row = 0; row < rows; ++row) {
    const i64 begin = pointers[row] - pointers[0], entries = pointers[row + 1] - pointers[row];
    const auto product = multiply_row<Semiring, reads_matrix>(
        entries, reads_matrix ? values + begin : nullptr, indices + begin, x);
    y[row] = accumulates ? Semiring::add(y[row], product) : product;
  }
}

// Where one product of a row is enough, the columns are walked from the last to the first and each product
// replaces the one before: what remains is the row's first.
template <class Semiring, bool reads_matrix, class P, class I, class V>
void multiply_columns(i64 columns, typename Semiring::result* y, const V* x, const V* values,
                      const P* pointers, const I* indices) {
  using T = typename Semiring::result;
  for (i64 step = 0; step < columns; ++step) {
    const i64 column = Semiring::keeps_first ? columns - 1 - step : step;
    const i64 begin = pointers[column] - pointers[0], end = pointers[column + 1] - pointers[0];
    const T factor = convert<T>(x[column]);
    for (i64 k = begin; k < end; ++k) {
      const i64 entry = Semiring::keeps_first ? begin + end - 1 - k : k;
      T product = factor;
      if constexpr (reads_matrix) product = Semiring::multiply(convert<T>(values[entry]), factor);
      T& sum = y[indices[entry]];
      sum = Semiring::keeps_first ? product : Semiring::add(sum, product);
    }
  }
}

}  // namespace

#define OZR_ARRAYS(T, p, i, v)                                                 \
  static_cast<T*>(y), static_cast<const v*>(x), static_cast<const v*>(values), \
      static_cast<const p*>(pointers), static_cast<const i*>(indices)

#define OZR_EXPORT_ROWS(p, i, v, kernel, operation, semiring, reads_matrix, accumulates)                    \
  OZR_API kernel OZR_GRAPH_NAME(operation, p, i, v);                                                        \
  void OZR_GRAPH_NAME(operation, p, i, v)(i64 first, i64 end, void* y, const void* x, const void* values,   \
                                          const void* pointers, const void* indices) {                      \
    multiply_rows<semiring, reads_matrix, accumulates>(end - first, OZR_ARRAYS(semiring::result, p, i, v)); \
  }
#define OZR_EXPORT_COLUMNS(p, i, v, kernel, operation, semiring, reads_matrix)                            \
  OZR_API kernel OZR_GRAPH_NAME(operation, p, i, v);                                                      \
  void OZR_GRAPH_NAME(operation, p, i, v)(i64 first, i64 end, void* y, const void* x, const void* values, \
                                          const void* pointers, const void* indices) {                    \
    multiply_columns<semiring, reads_matrix>(end - first, OZR_ARRAYS(semiring::result, p, i, v));         \
  }
#define OZR_ROWS(...) OZR_GRAPH_TYPES(OZR_EXPORT_ROWS, __VA_ARGS__)
#define OZR_COLUMNS(...) OZR_GRAPH_TYPES(OZR_EXPORT_COLUMNS, __VA_ARGS__)
extern "C" {
OZR_GRAPH_ROW_PRODUCTS(OZR_ROWS)
OZR_GRAPH_COLUMN_PRODUCTS(OZR_COLUMNS)
}

}  // namespace ozr_core::graph
