// Products of sparse matrices with dense ones, a source for each element type.
#pragma once

#include "platform/core/sparse/kernels.h"
#include "platform/core/spblas/product.h"

namespace ozr_core {

using ozr::sparse::dense_product;
using ozr::sparse::matrix_type;
using ozr::sparse::operand;

// Short rows don't tell the processor early enough what comes next: from memory this saves a third of the time.
constexpr int64_t prefetched_ahead = 512;

// A column that isn't loaded together with its neighbours: to take them apart again takes longer than that saves.
inline int64_t alone(int64_t column) {
  asm("" : "+r"(column));
  return column;
}

// Whether the processor foresees which entries count: in sorted rows, of as many as it remembers, and where all do beside
// the diagonal, as a look at some rows tells.
template <class T, class I>
bool is_foreseen(const operand<T, I>& a, const spblas::request& ask) {
  constexpr int64_t most_remembered = 1 << 16, looks = 16;
  if (a.is_sorted || a.lines == 0 || a.row_end[a.lines - 1] - a.row_start[0] < most_remembered) return true;
  for (int64_t look = 0; look < looks; ++look) {
    const int64_t row = (2 * look + 1) * a.lines / (2 * looks);
    const spblas::range counted = ask.columns_of(row);
    for (int64_t p = a.begin(row), end = a.end(row); p < end; ++p) {
      const int64_t column = a.column(p);
      if (column != row && (column < counted.begin || column >= counted.end)) return false;
    }
  }
  return true;
}

// Calls visit(column, value) for the entries of a row in `count` columns from the first one on, beginning at either end.
// They are listed before, so that no branch depends on where they are.
template <class T, class I, class Visit>
void for_each_in(const operand<T, I>& a, int64_t row, uint64_t first, uint64_t count, int64_t step,
                 const Visit& visit) {
  const I* const columns = a.col_index;
  constexpr int64_t most = 64;
  int64_t listed[most];
  const int64_t begin = a.begin(row), end = a.end(row);
  for (int64_t left = end - begin, p = step > 0 ? begin : end - 1; left > 0;) {
    int64_t size = 0;
    for (const int64_t rest = std::max<int64_t>(left - most, 0); left > rest; --left, p += step) {
      listed[size] = p;
      size += static_cast<uint64_t>(columns[p]) - first < count;
    }
    for (int64_t k = 0; k < size; ++k) {
      const int64_t place = alone(listed[k]);
      visit(columns[place], a.values[place]);
    }
  }
}

// Single elements, all of which may count.
template <class T, class I>
struct element_rows {
  static constexpr bool hot = true;

  int64_t base;
  const operand<T, I>& a;

  template <class Visit>
  void for_each(int64_t row, const Visit& visit) const {
    const I* const column = a.col_index;
    const T* const values = a.values;
    __builtin_prefetch(column + a.begin(row) + prefetched_ahead);
    __builtin_prefetch(values + a.begin(row) + prefetched_ahead);
    // Known sooner than a.end(row), for which short rows would wait.
    const int64_t end = a.row_end[row] - a.base;
    for (int64_t p = a.begin(row); p < end; ++p) visit(column[p], values[p]);
  }
};

// The elements of a triangle that can't be foreseen.
template <class T, class I>
struct listed_rows {
  static constexpr bool hot = true;

  int64_t base;
  const operand<T, I>& a;
  spblas::request ask;

  template <class Visit>
  void for_each(int64_t row, const Visit& visit) const {
    const spblas::range counted = ask.columns_of(row);
    for_each_in(a, row, counted.begin + base, counted.end - counted.begin, 1, visit);
  }
};

// The rows of elements that block rows consist of.
template <class T, class I>
struct block_rows {
  static constexpr bool hot = true;
  static constexpr int64_t base = 0;

  const operand<T, I>& a;

  template <class Visit>
  void for_each(int64_t row, const Visit& visit) const {
    const int64_t n = a.block_size, block_row = row / n, r = row % n;
    const int64_t step = a.blocks_by_columns ? n : 1;
    const T* const first = a.values + (a.blocks_by_columns ? r : r * n);
    for (int64_t p = a.begin(block_row), end = a.end(block_row); p < end; ++p) {
      const int64_t column = a.column(p) * n;
      const T* const elements = first + p * a.entry_size;
      for (int64_t c = 0; c < n; ++c) visit(column + c, elements[c * step]);
    }
  }
};

// The same where not all blocks count: only the first `width` columns, or a triangle or diagonal of
// whole blocks.
template <class T, class I>
struct chosen_block_rows {
  static constexpr bool hot = false;
  static constexpr int64_t base = 0;

  const operand<T, I>& a;
  int64_t width;
  matrix_type type;
  bool lower, unit;

  bool counts(int64_t block_row, int64_t block_column) const {
    if (block_row == block_column) return !unit;
    return type == matrix_type::block_triangular && lower == (block_column < block_row);
  }

  template <class Visit>
  void for_each(int64_t row, const Visit& visit) const {
    const bool whole_blocks = is_block_type(type);
    const int64_t n = a.block_size, block_row = row / n, r = row % n;
    const int64_t first = a.blocks_by_columns ? r : r * n, step = a.blocks_by_columns ? n : 1;
    for (int64_t p = a.begin(block_row), end = a.end(block_row); p < end; ++p) {
      const int64_t column = a.column(p) * n;
      if (whole_blocks && !counts(block_row, a.column(p))) continue;
      const T* const elements = a.values + p * a.entry_size + first;
      for (int64_t c = 0; c < n && column + c < width; ++c) visit(column + c, elements[c * step]);
    }
  }
};

// out := alpha A in + beta out for vectors and blocks of N by N elements. Their products are added up side by
// side, and joined to elements of the output when the block row ends: that suits both layouts.
template <int N, class T, class I>
void multiply_small_blocks(const dense_product<T, I>& p, int64_t begin, int64_t end) {
  const operand<T, I>& a = p.a;
  const auto add_up = [&]<bool ByColumns>() {
    for (int64_t row = begin; row < end; ++row) {
      T sums[N][N] = {};
      for (int64_t q = a.begin(row), last = a.end(row); q < last; ++q) {
        const T* const block = a.values + q * N * N;
        const T* const x = p.in + a.column(q) * N;
        __builtin_prefetch(block + prefetched_ahead);
        for (int i = 0; i < N; ++i) {
          if constexpr (ozr::is_complex<T>) {
            for (int j = 0; j < N; ++j) sums[i][j] += block[i * N + j] * x[ByColumns ? i : j];
          } else {
            // Only what stays a loop becomes vectors. Complex products would then be rounded in other places.
#pragma GCC unroll 1
            for (int j = 0; j < N; ++j) sums[i][j] += block[i * N + j] * x[ByColumns ? i : j];
          }
        }
      }
      for (int r = 0; r < N; ++r) {
        T sum(0);
        for (int c = 0; c < N; ++c) sum += ByColumns ? sums[c][r] : sums[r][c];
        T& y = p.out[row * N + r];
        sum = ozr::times(p.alpha, sum);
        y = p.beta == T(0) ? sum : sum + ozr::times(p.beta, y);
      }
    }
  };
  a.blocks_by_columns ? add_up.template operator()<true>() : add_up.template operator()<false>();
}

// The same for blocks of any size. Some of their rows are added up side by side, or each product would wait for the sum
// of those before it.
template <class T, class I>
void multiply_blocks(const dense_product<T, I>& p, int64_t begin, int64_t end) {
  const operand<T, I>& a = p.a;
  const int64_t n = a.block_size;
  const auto multiply_rows = [&]<bool ByColumns>() {
    const ozr::sparse::block_steps steps(n, ByColumns);
    for (int64_t row = begin; row < end; ++row) {
      spblas::for_each_strip<8>({0, n}, [&]<int N>(int64_t first) {
        using strip = spblas::strip<T, N, ByColumns>;
        spblas::strip_sum<T, strip> sum, result;
        for (int64_t q = a.begin(row), last = a.end(row); q < last; ++q) {
          const T* const block = a.values + q * a.entry_size + first * steps.row;
          const T* const x = p.in + a.column(q) * n;
          __builtin_prefetch(block + prefetched_ahead);
          for (int64_t c = 0; c < n; ++c) sum.add(x[c], strip::load(block + c * steps.column, steps.row));
        }
        T* const y = p.out + row * n + first;
        result.add_scaled(p.alpha, sum.total());
        if (p.beta != T(0)) result.add_scaled(p.beta, strip::load(y, 1));
        result.total().store(y, 1);
      });
    }
  };
  a.blocks_by_columns ? multiply_rows.template operator()<true>()
                      : multiply_rows.template operator()<false>();
}

// The same for single elements. Long rows are added up in four places, or each product would wait for the sum of those
// before it. The sums of short ones are formed at the same time anyway, but take up to a fifth longer where the loops lie
// badly: code before them mustn't move them.
template <class T, class I>
[[gnu::aligned(64)]] void multiply_elements(const dense_product<T, I>& p, int64_t begin, int64_t end) {
  constexpr int64_t long_row = 8;
  // Written elements could be parts of the record, as far as the compiler knows. It would load them again for each row.
  const T *const values = p.a.values, *const x = p.in - p.a.base;
  const I *const column = p.a.col_index, *const row_start = p.a.row_start, *const row_end = p.a.row_end;
  const int64_t base = p.a.base;
  const T alpha = p.alpha, beta = p.beta;
  const bool is_scaled = alpha != T(1);
  // A matrix of so many bytes is still in the nearer caches from the last product, and not worth fetching ahead.
  constexpr int64_t most_cached = 2 << 20;
  const int64_t entries = p.a.lines > 0 ? int64_t{row_end[p.a.lines - 1]} - row_start[0] : 0;
  const bool is_prefetched = entries * static_cast<int64_t>(sizeof(T) + sizeof(I)) > most_cached;
  T* const out = p.out;
  const auto multiply_rows = [&]<bool IsAdded>() {
    for (int64_t row = begin; row < end; ++row) {
      int64_t q = row_start[row] - base;
      const int64_t last = row_end[row] - base;
      if (is_prefetched) {
        __builtin_prefetch(column + q + prefetched_ahead);
        __builtin_prefetch(values + q + prefetched_ahead);
      }
      T sum(0);
      if (last - q >= long_row) {
        T sums[4] = {};
        for (; q + 4 <= last; q += 4) {
          for (int k = 0; k < 4; ++k) sums[k] += values[q + k] * x[alone(column[q + k])];
        }
        sum = (sums[0] + sums[1]) + (sums[2] + sums[3]);
      }
      for (; q < last; ++q) sum += values[q] * x[alone(column[q])];
      if (!ozr::is_complex<T> || is_scaled) sum *= alpha;
      out[row] = IsAdded ? sum + ozr::times(beta, out[row]) : sum;
    }
  };
  beta == T(0) ? multiply_rows.template operator()<false>() : multiply_rows.template operator()<true>();
}

// to := to + factor op(block) from, for some blocks of n by n elements. ByColumns tells how these lie in op(block), and
// `forward` at which end of `from` the sums begin.
template <bool ByColumns, class T, class ForEachProduct>
void add_blocks(int64_t n, T* to, T factor, bool forward, const ForEachProduct& for_each_product) {
  const ozr::sparse::block_steps steps(n, ByColumns);
  spblas::for_each_strip<8>({0, n}, [&]<int N>(int64_t first) {
    using strip = spblas::strip<T, N, ByColumns>;
    spblas::strip_sum<T, strip> sum;
    sum.add_scaled(T(1), strip::load(to + first, 1));
    for_each_product([&](const T* block, const T* from) {
      for (int64_t k = 0; k < n; ++k) {
        const int64_t c = forward ? k : n - 1 - k;
        sum.add(factor * from[c], strip::load(block + steps.at(first, c), steps.row));
      }
    });
    sum.total().store(to + first, 1);
  });
}

// out := alpha transpose(A) in + beta out for vectors and blocks of any size. Takes all lines.
template <bool ByColumns, class T, class I>
[[gnu::flatten]] void multiply_transposed_blocks(const dense_product<T, I> p) {
  const operand<T, I>& a = p.a;
  const int64_t n = a.block_size;
  if (p.beta != T(1))
    for (int64_t i = 0; i < a.width * n; ++i) p.out[i] = p.beta == T(0) ? T(0) : p.beta * p.out[i];
  for (int64_t row = 0; row < a.lines; ++row) {
    for (int64_t q = a.begin(row), end = a.end(row); q < end; ++q) {
      const T* const block = a.values + q * a.entry_size;
      __builtin_prefetch(block + prefetched_ahead);
      add_blocks<!ByColumns>(n, p.out + a.column(q) * n, p.alpha, true,
                             [&](const auto& add) { add(block, p.in + row * n); });
    }
  }
}

// False when the product is of another kind, or scatters single elements.
template <class T, class I>
bool multiply_by_size(const dense_product<T, I>& p, int64_t begin, int64_t end) {
  const bool conjugated = ozr::is_complex<T> && conjugates(p.how.op);
  if (p.how.type != matrix_type::general || conjugated || p.columns != 1 || p.by_rows) return false;
  if (transposes(p.how.op)) {
    if (p.a.block_size == 1) return false;
    p.a.blocks_by_columns ? multiply_transposed_blocks<true>(p) : multiply_transposed_blocks<false>(p);
    return true;
  }
  if (p.a.block_size == 1) return multiply_elements(p, begin, end), true;
  // Here the compiler makes nothing good of small complex blocks.
  if (ozr::is_complex<T> && p.a.blocks_by_columns) return multiply_blocks(p, begin, end), true;
  switch (p.a.block_size) {
    case 2:
      return multiply_small_blocks<2>(p, begin, end), true;
    case 3:
      return multiply_small_blocks<3>(p, begin, end), true;
    case 4:
      return multiply_small_blocks<4>(p, begin, end), true;
    case 5:
      return multiply_small_blocks<5>(p, begin, end), true;
    case 6:
      return multiply_small_blocks<6>(p, begin, end), true;
    case 8:
      return multiply_small_blocks<8>(p, begin, end), true;
    default:
      return multiply_blocks(p, begin, end), true;
  }
}

template <class T, class I>
void multiply(const dense_product<T, I>& p, int64_t begin, int64_t end) {
  using enum matrix_type;
  if (multiply_by_size(p, begin, end)) return;
  const int64_t n = p.a.block_size, rows = p.a.lines * n, columns = p.a.width * n;
  const bool whole_blocks = n > 1 && is_block_type(p.how.type);
  const spblas::request ask = spblas::request_of(p.how, p.by_rows, whole_blocks);
  const auto run = [&](const auto& matrix, int64_t width, int64_t output_rows, spblas::range range) {
    const spblas::product product{ask,  matrix,  output_rows, width, p.alpha,
                                  p.in, p.ld_in, p.beta,      p.out, p.ld_out};
    if (p.columns == 1 && !p.by_rows)
      spblas::multiply_vector(product, range);
    else
      spblas::multiply_matrix(product, range, {0, p.columns});
  };
  if (ask.mirrored && rows != columns) {
    // Only the square part of the matrix has a mirror image. The rest of the output is multiplied by beta.
    const int64_t order = std::min(rows, columns);
    const chosen_block_rows<T, I> square{p.a, order, p.how.type, p.how.lower, p.how.unit};
    run(square, order, transposes(p.how.op) ? columns : rows, {0, order});
  } else if (n == 1) {
    // Complex products would be rounded in other places.
    if constexpr (!ozr::is_complex<T>) {
      if (!ask.all_count() && !is_foreseen(p.a, ask))
        return run(listed_rows<T, I>{p.a.base, p.a, ask}, columns, rows, {begin, end});
    }
    run(element_rows<T, I>{p.a.base, p.a}, columns, rows, {begin, end});
  } else if (!whole_blocks) {
    run(block_rows<T, I>{p.a}, columns, rows, {begin * n, end * n});
  } else {
    run(chosen_block_rows<T, I>{p.a, columns, p.how.type, p.how.lower, p.how.unit}, columns, rows,
        {begin * n, end * n});
  }
}

}  // namespace ozr_core

#define OZR_PRODUCTS(a...) OZR_EXPORT_KERNEL(dense_product, ozr_core::multiply, a)
