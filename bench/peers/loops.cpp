// The same products by plain loops.
#include "bench/sparse_products.h"

namespace {

template <char type, bool transposed, class I>
void multiply_vector(const sparse_product<I> p) {
  for (I row = 0; row < p.order; ++row) p.c[row] *= p.beta;
  for (I row = 0; row < p.order; ++row) {
    const double scaled = p.alpha * p.b[row];
    double sum = 0;
    for (I i = p.row_start[row] - 1; i < p.row_start[row + 1] - 1; ++i) {
      const I column = p.column[i] - 1;
      if (type != 'G' && column > row) continue;
      if (!transposed) sum += p.values[i] * p.b[column];
      if (transposed || (type == 'S' && column < row)) p.c[column] += p.values[i] * scaled;
    }
    if (!transposed) p.c[row] += p.alpha * sum;
  }
}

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

template <char type, bool transposed, class I>
void multiply_as(const sparse_product<I>& p) {
  if (p.columns == 1)
    multiply_vector<type, transposed>(p);
  else if (p.zero_based)
    multiply_matrix<type, transposed, true>(p);
  else
    multiply_matrix<type, transposed, false>(p);
}

template <class I>
void multiply(const sparse_product<I>& p) {
  if (p.type == 'G') return p.transposed ? multiply_as<'G', true>(p) : multiply_as<'G', false>(p);
  if (p.type == 'T') return p.transposed ? multiply_as<'T', true>(p) : multiply_as<'T', false>(p);
  multiply_as<'S', false>(p);
}

const bool added = measure(multiply<std::int64_t>, "") && measure(multiply<std::int32_t>, "/lp64");

}  // namespace
