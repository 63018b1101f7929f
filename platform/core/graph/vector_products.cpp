// Products of a matrix with a dense vector.
//
// Rows of a graph are short, and a plain loop loses most of its time where each of them ends. So the products
// of many rows are formed in one go, and summed up row by row afterwards, sixteen at a time.
#include <algorithm>
#include <cstring>
#include <type_traits>

#include "common/graph/kernels.h"
#include "ozr/types.h"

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

// Where the products of a matrix and x come from: its entries, in whatever types `form` knows.
template <class T>
struct product_source {
  void (*form)(const product_source& from, i64 first, i64 count, T* products);
  const void *values, *indices, *x;
};

// x comes number by number: gathering instructions are slower on most processors.
template <class Semiring, bool reads_matrix, class I, class V, class T>
void form_products(const product_source<T>& from, i64 first, i64 count, T* products) {
  const V *const x = as<V>(from.x), *const values = as<V>(from.values) + first;
  const I* const indices = as<I>(from.indices) + first;
  const auto factor = [&](i64 k) { return convert<T>(x[indices[k]]); };
  const auto value = [&](i64 k) { return convert<T>(values[k]); };
  const auto eight_values = [&](i64 k) {
    eight<T> result;
    if constexpr (std::is_same_v<T, V>) {
      std::memcpy(&result, values + k, sizeof result);
    } else {
      result = eight<T>{value(k),     value(k + 1), value(k + 2), value(k + 3),
                        value(k + 4), value(k + 5), value(k + 6), value(k + 7)};
    }
    return result;
  };
  i64 k = 0;
  for (; k + 8 <= count; k += 8) {
    eight<T> result = {factor(k),     factor(k + 1), factor(k + 2), factor(k + 3),
                       factor(k + 4), factor(k + 5), factor(k + 6), factor(k + 7)};
    if constexpr (reads_matrix) result = Semiring::multiply(eight_values(k), result);
    std::memcpy(products + k, &result, sizeof result);
  }
  for (; k < count; ++k) {
    products[k] = factor(k);
    if constexpr (reads_matrix) products[k] = Semiring::multiply(value(k), products[k]);
  }
}

// Reads up to fifteen numbers beyond the end and doesn't use them.
template <class Semiring, class T>
T join(const T* products, i64 count) {
  constexpr eight<i32> lanes = {0, 1, 2, 3, 4, 5, 6, 7};
  const eight<T> none = eight<T>{} + Semiring::none;
  const auto load = [&](i64 from) {
    eight<T> loaded;
    std::memcpy(&loaded, products + from, sizeof loaded);
    return lanes < static_cast<i32>(count - from) ? loaded : none;
  };
  eight<T> sums = none;
  for (i64 k = 0; k < count; k += 16) sums = Semiring::add(sums, Semiring::add(load(k), load(k + 8)));
  sums = Semiring::add(sums, __builtin_shufflevector(sums, sums, 4, 5, 6, 7, 0, 1, 2, 3));
  sums = Semiring::add(sums, __builtin_shufflevector(sums, sums, 2, 3, 0, 1, 6, 7, 4, 5));
  return Semiring::add(sums[0], sums[1]);
}

// What a row's sum is doesn't depend on the rows around it: long rows are cut from their own start on.
template <class Semiring, bool accumulates, class P, class T>
void multiply_rows(i64 rows, T* y, const P* pointers, const product_source<T>& source) {
  const auto put = [&](i64 row, T product) {
    y[row] = accumulates ? Semiring::add(y[row], product) : product;
  };
  constexpr i64 room = 2048;
  T products[room + 15];
  const i64 start = pointers[0];
  for (i64 row = 0; row < rows;) {
    const i64 begin = pointers[row];
    i64 last = row;
    while (last < rows && pointers[last + 1] - begin <= room) ++last;
    if (last == row) {
      T sum = Semiring::none;
      for (i64 from = begin; from < pointers[row + 1]; from += room) {
        const i64 count = std::min<i64>(room, pointers[row + 1] - from);
        source.form(source, from - start, count, products);
        sum = Semiring::add(sum, join<Semiring>(products, count));
      }
      put(row++, sum);
      continue;
    }
    source.form(source, begin - start, pointers[last] - begin, products);
    for (; row < last; ++row) {
      put(row, join<Semiring>(products + (pointers[row] - begin), pointers[row + 1] - pointers[row]));
    }
  }
}

// The first product of each row, where that is enough.
template <class Semiring, bool reads_matrix, class P, class I, class V, class T>
void multiply_first_entries(i64 rows, T* y, const V* x, const V* values, const P* pointers,
                            const I* indices) {
  for (i64 row = 0; row < rows; ++row) {
    const i64 entry = pointers[row] - pointers[0];
    if (pointers[row] == pointers[row + 1]) {
      y[row] = Semiring::none;
    } else {
      y[row] = convert<T>(x[indices[entry]]);
      if constexpr (reads_matrix) y[row] = Semiring::multiply(convert<T>(values[entry]), y[row]);
    }
  }
}

template <class Semiring, bool reads_matrix, bool accumulates, class P, class I, class V, class T>
void multiply_by_rows(i64 rows, T* y, const V* x, const V* values, const P* pointers, const I* indices) {
  if constexpr (Semiring::keeps_first) {
    multiply_first_entries<Semiring, reads_matrix>(rows, y, x, values, pointers, indices);
  } else {
    const product_source<T> source = {form_products<Semiring, reads_matrix, I, V, T>, values, indices, x};
    multiply_rows<Semiring, accumulates>(rows, y, pointers, source);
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

#define OZR_EXPORT_ROWS(p, i, v, kernel, operation, semiring, reads_matrix, accumulates)                   \
  OZR_API kernel OZR_GRAPH_NAME(operation, p, i, v);                                                       \
  void OZR_GRAPH_NAME(operation, p, i, v)(i64 first, i64 end, void* y, const void* x, const void* values,  \
                                          const void* pointers, const void* indices) {                     \
    multiply_by_rows<semiring, reads_matrix, accumulates>(end - first, as<semiring::result>(y), as<v>(x),  \
                                                          as<v>(values), as<p>(pointers), as<i>(indices)); \
  }
#define OZR_EXPORT_COLUMNS(p, i, v, kernel, operation, semiring, reads_matrix)                              \
  OZR_API kernel OZR_GRAPH_NAME(operation, p, i, v);                                                        \
  void OZR_GRAPH_NAME(operation, p, i, v)(i64 first, i64 end, void* y, const void* x, const void* values,   \
                                          const void* pointers, const void* indices) {                      \
    multiply_columns<semiring, reads_matrix>(end - first, as<semiring::result>(y), as<v>(x), as<v>(values), \
                                             as<p>(pointers), as<i>(indices));                              \
  }
#define OZR_ROWS(...) OZR_GRAPH_TYPES(OZR_EXPORT_ROWS, __VA_ARGS__)
#define OZR_COLUMNS(...) OZR_GRAPH_TYPES(OZR_EXPORT_COLUMNS, __VA_ARGS__)
extern "C" {
OZR_GRAPH_ROW_PRODUCTS(OZR_ROWS)
OZR_GRAPH_COLUMN_PRODUCTS(OZR_COLUMNS)
}

}  // namespace ozr_core::graph
