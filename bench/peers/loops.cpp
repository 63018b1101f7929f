// The same products by plain loops.
#include <memory>

#include "bench/first_calls.h"
#include "bench/peers/kept_memory.h"
#include "bench/sparse_products.h"
#include "bench/stored_products.h"
#include "bench/sums.h"

namespace {

// Computes c = beta c + alpha op(A) b from one-based arrays. Types other than 'G' use the lower
// triangle and skip the rest. As c is written while b is still being read, the two must not
// overlap.
template <char type, bool transposed, class I>
void multiply_vector(const sparse_product<I> p) {
  // All of c is scaled before any product is added, because the transposed and symmetric cases
  // write to rows other than the current one.
  for (I row = 0; row < p.order; ++row) p.c[row] *= p.beta;
  for (I row = 0; row < p.order; ++row) {
    const double scaled = p.alpha * p.b[row];
    double sum = 0;
    for (I i = p.row_start[row] - 1; i < p.row_start[row + 1] - 1; ++i) {
      const I column = p.column[i] - 1;
      if (type != 'G' && column > row) continue;
      if (!transposed) sum += p.values[i] * p.b[column];
      // In the symmetric case an entry v at row 2, column 0 adds v b[0] to the sum of row 2 here
      // above, and alpha v b[2] to c[0]. The strict comparison keeps the diagonal from counting
      // twice.
      if (transposed || (type == 'S' && column < row)) p.c[column] += p.values[i] * scaled;
    }
    if (!transposed) p.c[row] += p.alpha * sum;
  }
}

// Zero-based indices go with vectors stored by rows, one-based ones with vectors stored by
// columns. For order 4 and 3 columns, element (2, 1) is at 2 * 3 + 1 = 7 by rows and at 2 + 1 * 4
// = 6 by columns.
template <char type, bool transposed, bool by_rows, class I>
void multiply_matrix(const sparse_product<I> p) {
  constexpr I base = by_rows ? 0 : 1;
  const std::int64_t row_step = by_rows ? p.columns : 1, column_step = by_rows ? 1 : p.order;
  const auto add = [&](I to, double value, I from) {
    for (I k = 0; k < p.columns; ++k)
      p.c[to * row_step + k * column_step] += value * p.b[from * row_step + k * column_step];
  };
  for (std::int64_t i = 0; i < std::int64_t{p.order} * p.columns; ++i) p.c[i] *= p.beta;
  for (I row = 0; row < p.order; ++row)
    for (I i = p.row_start[row] - base; i < p.row_start[row + 1] - base; ++i) {
      const I column = p.column[i] - base;
      if (type != 'G' && column > row) continue;
      const double value = p.alpha * p.values[i];
      if (!transposed) add(row, value, column);
      if (transposed || (type == 'S' && column < row)) add(column, value, row);
    }
}

// The vector loop subtracts one from each index without looking at zero_based, so a single column
// must come with one-based arrays.
template <char type, bool transposed, class I>
void multiply_as(const sparse_product<I>& p) {
  if (p.columns == 1)
    multiply_vector<type, transposed>(p);
  else if (p.zero_based)
    multiply_matrix<type, transposed, true>(p);
  else
    multiply_matrix<type, transposed, false>(p);
}

// Turns the type and direction into template arguments, which takes their tests out of the inner
// loops. Whatever is neither 'G' nor 'T' counts as symmetric, where transposition changes nothing.
template <class I>
void multiply(const sparse_product<I>& p) {
  if (p.type == 'G') return p.transposed ? multiply_as<'G', true>(p) : multiply_as<'G', false>(p);
  if (p.type == 'T') return p.transposed ? multiply_as<'T', true>(p) : multiply_as<'T', false>(p);
  multiply_as<'S', false>(p);
}

// Block starts and columns are one-based. Inside a block the columns lie one after another, so r,
// the row, runs fastest.
void multiply_blocks(banded_matrix& a) {
  constexpr std::int64_t size = banded_matrix::block_size;
  for (std::int64_t i = 0; i < a.blocks; ++i) {
    double sums[size] = {};
    for (std::int64_t p = a.block_start[i] - 1; p < a.block_start[i + 1] - 1; ++p) {
      const double* const x = &a.x[(a.block_column[p] - 1) * size];
      for (std::int64_t c = 0; c < size; ++c)
        for (std::int64_t r = 0; r < size; ++r) sums[r] += a.block_values[(p * size + c) * size + r] * x[c];
    }
    std::copy_n(sums, size, &a.y[i * size]);
  }
}
// Entries may come in any order and repeated positions add up, so y has to be cleared first.
void multiply_entries(banded_matrix& a) {
  std::fill(a.y.begin(), a.y.end(), 0.);
  for (std::size_t e = 0; e < a.row.size(); ++e) a.y[a.row[e] - 1] += a.values[e] * a.x[a.column[e] - 1];
}
void multiply_diagonals(banded_matrix& a) {
  std::fill(a.y.begin(), a.y.end(), 0.);
  for (std::int64_t d = 0; d < a.diagonals; ++d) {
    // Values are indexed by row, with room for a full column per diagonal. For order 5 and
    // distance -2 the rows run from 2 to 4 and meet x[0] to x[2]; for distance 2 they run from 0
    // to 2 and meet x[2] to x[4].
    const std::int64_t distance = a.distances[d], begin = std::max<std::int64_t>(-distance, 0);
    const double *const values = &a.diagonal_values[d * a.order], *const x = a.x.data() + distance;
    double* const y = a.y.data();
    for (std::int64_t i = begin; i < std::min(a.order, a.order - distance); ++i) y[i] += values[i] * x[i];
  }
}
// Each row holds its entries from its first stored column up to the diagonal, which comes last and
// must exist. Entries before it also act as their mirror images.
void multiply_skyline(banded_matrix& a) {
  for (std::int64_t i = 0; i < a.order; ++i) {
    double sum = 0;
    const std::int64_t end = a.skyline_start[i + 1] - 1;
    // Row 5 with three entries starts at j = 6 - 3 = 3: columns 3 and 4 go through the loop, the
    // diagonal is left for the end.
    for (std::int64_t p = a.skyline_start[i] - 1, j = i + 1 - (end - p); j < i; ++p, ++j) {
      sum += a.skyline_values[p] * a.x[j];
      a.y[j] += a.skyline_values[p] * a.x[i];
    }
    // Assigning needs no cleared y: later rows add only to y[j] with j < i, which is set by then.
    a.y[i] = sum + a.skyline_values[end - 1] * a.x[i];
  }
}

void multiply_rows(stored_rows& a) {
  for (std::int64_t row = 0; row < a.order; ++row) {
    double sum = 0;
    for (std::int64_t p = a.row_start[row]; p < a.row_start[row + 1]; ++p)
      sum += a.values[p] * a.x[a.column[p]];
    a.y[row] = sum;
  }
}
// Forward substitution. The scan stops at the first column that is not below the row and divides
// by that entry, so columns must ascend and each diagonal must be stored. Entries after it are
// ignored.
void solve_sorted_rows(stored_rows& a) {
  for (std::int64_t row = 0; row < a.order; ++row) {
    double sum = a.x[row];
    std::int64_t p = a.row_start[row];
    for (; a.column[p] < row; ++p) sum -= a.values[p] * a.y[a.column[p]];
    a.y[row] = sum / a.values[p];
  }
}
// The diagonal may be anywhere in the row, so the whole row is read before dividing.
void solve_unsorted_rows(stored_rows& a) {
  for (std::int64_t row = 0; row < a.order; ++row) {
    double sum = a.x[row], diagonal = 0;
    for (std::int64_t p = a.row_start[row]; p < a.row_start[row + 1]; ++p) {
      if (a.column[p] < row) sum -= a.values[p] * a.y[a.column[p]];
      if (a.column[p] == row) diagonal = a.values[p];
    }
    a.y[row] = sum / diagonal;
  }
}
// By merging rows: once to count entries, once to fill them in.
void add(const summands::matrix& a, const summands::matrix& b) {
  constexpr std::int64_t order = summands::order;
  // Calls put once for each column found in either row, in ascending order, provided that both
  // rows are sorted.
  const auto merge = [&](std::int64_t row, const auto& put) {
    const std::int64_t a_end = a.row_start[row + 1], b_end = b.row_start[row + 1];
    std::int64_t p = a.row_start[row], q = b.row_start[row];
    while (p < a_end || q < b_end) {
      // Both flags hold when the columns match, which makes one entry of 2a + b. Columns {1, 4}
      // and {1, 3} give 1, 3, 4. The end tests come first so that a finished row is not read.
      const bool left = q == b_end || (p < a_end && a.column[p] <= b.column[q]);
      const bool right = p == a_end || (q < b_end && b.column[q] <= a.column[p]);
      put(left ? a.column[p] : b.column[q], (left ? 2 * a.values[p] : 0) + (right ? b.values[q] : 0));
      p += left;
      q += right;
    }
  };
  const std::unique_ptr<std::int64_t[]> starts(new std::int64_t[order + 1]);
  std::int64_t count = 0;
  for (std::int64_t row = 0; row < order; ++row) {
    starts[row] = count;
    // This pass only counts, so the arrays get their exact size; the second must visit the same
    // entries in the same order.
    merge(row, [&](std::int64_t, double) { ++count; });
  }
  starts[order] = count;
  const std::unique_ptr<std::int64_t[]> columns(new std::int64_t[count]);
  const std::unique_ptr<double[]> values(new double[count]);
  std::int64_t next = 0;
  for (std::int64_t row = 0; row < order; ++row) {
    merge(row, [&](std::int64_t column, double value) {
      columns[next] = column;
      values[next++] = value;
    });
  }
  // Keeps the compiler from dropping writes to arrays that are freed unread.
  benchmark::DoNotOptimize(values[0]);
  benchmark::ClobberMemory();
}

template <class Matrix>
bool measure_first(const char* name, void (*run)(stored_rows&)) {
  // The inner function holds the matrix by reference, so the matrix must outlive it.
  return measure_first_calls<Matrix>(name, [=](stored_rows& a) { return [=, &a] { run(a); }; });
}
const bool added_first_calls = measure_first<short_rows>("short_rows/mv", multiply_rows) &&
                               measure_first<short_rows>("short_rows/trsv", solve_sorted_rows) &&
                               measure_first<both_factors>("both_factors/trsv", solve_sorted_rows) &&
                               measure_first<unsorted_factor>("unsorted_factor/trsv", solve_unsorted_rows) &&
                               measure_first<unsorted_factor>("unsorted_factor/mv", multiply_rows);

const bool added_sums = measure_sums([](summands& of) { return [&of] { add(of.a, of.b); }; });

const bool added_formats = measure("bsrgemv", multiply_blocks) && measure("coogemv", multiply_entries) &&
                           measure("diagemv", multiply_diagonals) && measure("skymv", multiply_skyline);

const bool added = measure(multiply<std::int64_t>, "") && measure(multiply<std::int32_t>, "/lp64");

}  // namespace
