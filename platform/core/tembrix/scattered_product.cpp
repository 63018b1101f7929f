// Where rows and columns are neighbours in the target, the product is subtracted in place. Other rows go
// through the buffer in strips. Tiny products are not worth a call.
#include "platform/core/tembrix/scattered_product.h"

namespace ozr_core::tembrix {
namespace {

using namespace ozr;

// Of a call of gemm. Loops take several real numbers at a time, but complex ones singly.
template <class T>
constexpr std::int64_t least_operations = is_complex<T> ? 128 : 4096;
constexpr std::int64_t least_run = 64;       // rows that pay for a call of their own
constexpr std::int64_t least_triangle = 48;  // order from which leaving out half of a square pays

// How many of `count` places are neighbours of the first.
std::int64_t run_length(const std::int64_t* places, std::int64_t count) {
  const auto in_run = [&](const std::int64_t& place) { return place - *places == &place - places; };
  return std::partition_point(places, places + count, in_run) - places;
}

template <class T>
T* column_of(const scattered_product<T>& p, std::int64_t j) {
  return p.c + (p.column_places[j] * p.ldc - p.first_place);
}

// Keeps the sums of some rows and columns in registers. `Rows` holds an element of each row: were it an array, GCC 12
// would read behind the end of B.
template <class Rows, int Columns, class T>
[[gnu::always_inline]] inline void subtract_few(const scattered_product<T>& p, std::int64_t i,
                                                std::int64_t j) {
  Rows sums[Columns] = {};
  const T *a = p.a + i, *b = p.b + j;
  for (std::int64_t k = 0; k < p.inner; ++k, a += p.lda, b += p.ldb) {
    const Rows known = *reinterpret_cast<const Rows*>(a);
    for (int c = 0; c < Columns; ++c) sums[c] += known * mirror(b[c], p.sign);
  }
  for (int c = 0; c < Columns; ++c) {
    T* const to = column_of(p, j + c);
    for (std::size_t r = 0; r < sizeof(Rows) / sizeof(T); ++r)
      to[p.row_places[i + r]] -= reinterpret_cast<const T*>(&sums[c])[r];
  }
}

template <int Columns, class T>
[[gnu::always_inline]] inline void subtract_columns(const scattered_product<T>& p, std::int64_t j) {
  std::int64_t i = p.lower_only ? std::max(j, p.taken.begin) : p.taken.begin;
  if constexpr (!is_complex<T>) {
    typedef T four __attribute__((vector_size(4 * sizeof(T)), aligned(alignof(T)), may_alias));
    for (; i + 4 <= p.taken.end; i += 4) subtract_few<four, Columns>(p, i, j);
  }
  for (; i < p.taken.end; ++i) subtract_few<T, Columns>(p, i, j);
}

template <class T>
void subtract_by_loops(const scattered_product<T>& p) {
  std::int64_t j = 0;
  for (; j + 2 <= p.columns; j += 2) subtract_columns<2>(p, j);
  if (j < p.columns) subtract_columns<1>(p, j);
}

// to = beta to - some rows of the product
template <class T>
void multiply(const scattered_product<T>& p, range rows, T beta, T* to, std::int64_t ld) {
  const transpose trans = adjoint<T>(p.sign);
  const std::int64_t columns = p.lower_only ? std::min(p.columns, rows.end) : p.columns;
  if (p.lower_only && rows.begin == 0 && columns >= least_triangle) {
    core::gemmt(triangle::lower, transpose::no, trans, columns, p.inner, T(-1), p.a, p.lda, p.b, p.ldb, beta,
                to, ld);
    rows.begin = columns;
    to += columns;
  }
  if (rows.empty()) return;
  core::gemm(transpose::no, trans, rows.size(), columns, p.inner, T(-1), p.a + rows.begin, p.lda, p.b, p.ldb,
             beta, to, ld);
}

// Adds a strip of the negated product to its places.
template <class T>
void scatter(const scattered_product<T>& p, range rows, const T* strip) {
  constexpr std::int64_t group = 8;  // neighbours that are added as vectors
  const std::int64_t* const places = p.row_places + rows.begin;
  const std::int64_t count = rows.size();
  for (std::int64_t j = 0; j < p.columns; ++j) {
    T* __restrict const to = column_of(p, j);
    const T* __restrict const from = strip + j * count;
    std::int64_t i = p.lower_only ? std::max<std::int64_t>(j - rows.begin, 0) : 0;
    for (; i + group <= count; i += group) {
      const std::int64_t first = places[i];
      if (places[i + group - 1] - first == group - 1) {
        for (std::int64_t k = 0; k < group; ++k) to[first + k] += from[i + k];
      } else {
        for (std::int64_t k = i; k < i + group; ++k) to[places[k]] += from[k];
      }
    }
    for (; i < count; ++i) to[places[i]] += from[i];
  }
}

}  // namespace

template <class T>
void scattered_product<T>::subtract(T* buffer, std::int64_t length) const {
  if (inner == 1 || rows * columns * inner < least_operations<T>) return subtract_by_loops(*this);
  const bool neighbours = run_length(column_places, columns) == columns;
  for (range strip{taken.begin, taken.begin}; strip.end < taken.end;) {
    const std::int64_t first = strip.end, left = taken.end - first;
    const std::int64_t run = neighbours ? run_length(row_places + first, left) : 0;
    if (run >= std::min(least_run, left)) {
      strip = {first, first + run};
      multiply(*this, strip, T(1), column_of(*this, 0) + row_places[first], ldc);
    } else {
      strip = {first, first + std::min(left, length / columns)};
      multiply(*this, strip, T(0), buffer, strip.size());
      scatter(*this, strip, buffer);
    }
  }
}

#define OZR_INSTANTIATE(p, T) template struct scattered_product<T>;
OZR_FOR_ALL_TYPES(OZR_INSTANTIATE)

}  // namespace ozr_core::tembrix
