// Rows of products and sums of two sparse matrices.
//
// In a sparse result a mark tells where the row has a column. While rows are counted it holds a stamp of the
// row, below -1; while they are filled the position in the result, which means nothing when it lies before
// the row. So marks never need to be cleared.
#include <algorithm>
#include <type_traits>

#include "common/times.h"
#include "platform/core/sparse/kernels.h"
#include "platform/core/sparse/row_merger.h"

namespace ozr_core {
namespace {

using ozr::sparse::block_steps;
using ozr::sparse::column_order;
using ozr::sparse::gram_product;
using ozr::sparse::operand;
using ozr::sparse::product_around_dense;
using ozr::sparse::product_into_dense;
using ozr::sparse::result_pass;
using ozr::sparse::row_view;
using ozr::sparse::sparse_product;
using ozr::sparse::sparse_result;
using ozr::sparse::sparse_sum;
using ozr::sparse::triple_product;

// Row 0 gets -2 and row 5 gets -7, so no two rows share a stamp, and none can be taken for a
// position. With 32-bit indices the last row whose stamp fits is 2147483646.
template <class I>
I stamp_of(int64_t row) {
  return static_cast<I>(-2 - row);
}

// Blocks of a result are column-major when those of both operands are.
template <class T, class I>
block_steps result_steps(const operand<T, I>& a, const operand<T, I>& b) {
  // When the layouts differ, the result is row-major.
  return {a.block_size, a.blocks_by_columns && b.blocks_by_columns};
}

// c := a b, or c + a b, for entries of one element
template <class T>
struct element_product {
  void set(T* c, const T* a, const T* b) const { *c = *a * *b; }
  void add(T* c, const T* a, const T* b) const { *c += *a * *b; }
};

// The same for blocks
template <class T>
struct block_product {
  // Rows, and also columns, of a block, which is square. Each of the three blocks is reached
  // through its own steps, so their layouts may differ.
  int64_t size;
  block_steps a_steps, b_steps, c_steps;

  void set(T* c, const T* a, const T* b) const {
    // The block is cleared first because add() only accumulates. So c must not overlap a or b.
    std::fill_n(c, size * size, T(0));
    add(c, a, b);
  }
  void add(T* c, const T* a, const T* b) const {
    for (int64_t i = 0; i < size; ++i) {
      for (int64_t k = 0; k < size; ++k) {
        // One element of a is multiplied by the whole row k of b and added to row i of c, so c
        // holds partial sums until k has run through.
        const T factor = a[a_steps.at(i, k)];
        for (int64_t j = 0; j < size; ++j) c[c_steps.at(i, j)] += factor * b[b_steps.at(k, j)];
      }
    }
  }
};

// Calls visit(position) for the entries of a line of B that count in a row of the result.
template <class T, class I, class Visit>
void for_each_entry(const operand<T, I>& b, int64_t line, int64_t row, I* skipped, const Visit& visit) {
  int64_t q = b.begin(line);
  const int64_t end = b.end(line);
  // Without `skipped` the whole line counts. With it, only columns from `row` on do, which gives
  // the upper triangle of the result.
  if (!skipped) {
    for (; q < end; ++q) visit(q);
    return;
  }
  // Later rows need even less of the line. Its order is open, so the rest is tested, too.
  for (q += skipped[line]; q < end && b.column(q) < row; ++q) ++skipped[line];
  for (; q < end; ++q) {
    if (b.column(q) >= row) visit(q);
  }
}

// Calls visit(position in A, position in B) for every term of a row of A B.
template <class T, class I>
struct product_terms {
  const operand<T, I>&a, &b;
  I* skipped;
  // What the first position given to visit refers to. The passes read the left factor through this
  // pointer, and so needn't know whether it comes from A itself or from a row formed on the way.
  const T* left_values = a.values;

  template <class Visit>
  void operator()(int64_t row, const Visit& visit) const {
    for (int64_t p = a.begin(row), p_end = a.end(row); p < p_end; ++p) {
      for_each_entry(b, a.column(p), row, skipped, [&](int64_t q) { visit(p, q); });
    }
  }
};

// The same for A M B. Each row of A M is formed first, and stands for the row of A; its values are formed
// when there are `entries` to do it.
template <class T, class I, class Entries>
struct triple_terms {
  const triple_product<T, I>& problem;
  // Null when only the columns are wanted. Then row_values is neither written nor needed.
  const Entries* entries;
  const T* left_values = problem.row_values;

  template <class Visit>
  void operator()(int64_t row, const Visit& visit) const {
    const int64_t count = form_left_row(row);
    for (int64_t k = 0; k < count; ++k) {
      // Places have to be zero again before the next row is formed. A place left over would pass
      // for a column already present, which would then be missing from row_columns.
      problem.row_places[problem.row_columns[k]] = 0;
      for_each_entry(problem.b, problem.row_columns[k], row, problem.c.skipped,
                     [&](int64_t q) { visit(k, q); });
    }
  }

 private:
  // Collects the columns of a row of A M in the order they first turn up, and returns how many
  // there are. row_places holds for each column its number in that list, counted from 1, and 0 for
  // those not in it. If the lines bring columns 3, 7 and then 7, 1, the list is 3, 7, 1, and the
  // second 7 finds place 2.
  int64_t form_left_row(int64_t row) const {
    const operand<T, I>&a = problem.a, &middle = problem.middle;
    const int64_t size = a.entry_size;
    int64_t count = 0;
    for (int64_t p = a.begin(row), p_end = a.end(row); p < p_end; ++p) {
      const int64_t line = a.column(p);
      for (int64_t q = middle.begin(line), q_end = middle.end(line); q < q_end; ++q) {
        I& place = problem.row_places[middle.column(q)];
        // Looked up before the place is filled in: it decides below whether the value is set or
        // added to. What row_values still holds from the row before is overwritten that way and
        // needs no clearing.
        const bool is_new = place == 0;
        if (is_new) {
          problem.row_columns[count++] = static_cast<I>(middle.column(q));
          place = static_cast<I>(count);
        }
        if (!entries) continue;
        // Places count from 1, values from 0.
        T* const to = problem.row_values + (place - 1) * size;
        const T *const left = a.values + p * size, *const right = middle.values + q * size;
        is_new ? entries->set(to, left, right) : entries->add(to, left, right);
      }
    }
    return count;
  }
};

// Counts the different columns of each row. The count of a row goes to row_start[row + 1], where
// fill_rows expects the end of the row as a position, so the counts must be summed up, and the
// base added, between the two passes.
template <class T, class I, class Terms>
void count_rows(const sparse_result<T, I>& c, const operand<T, I>& b, const Terms& terms, int64_t begin,
                int64_t end) {
  I* const marks = c.marks;
  for (int64_t row = begin; row < end; ++row) {
    const I stamp = stamp_of<I>(row);
    I count = 0;
    terms(row, [&](int64_t, int64_t q) {
      I& mark = marks[b.column(q)];
      // Only the first term that meets a column finds another stamp there. For columns 4, 9, 4 the
      // count is 2.
      count += mark != stamp;
      mark = stamp;
    });
    c.row_start[row + 1] = count;
  }
}

// Writes the columns of each row, and the values too when the pass asks for all. Columns stand in
// the order in which the terms first reach them, not sorted. The rows must be taken in ascending
// order: only then do marks of rows done before lie below `first`.
template <class T, class I, class Terms, class Entries>
void fill_rows(const sparse_result<T, I>& c, const operand<T, I>& b, const Terms& terms,
               const Entries& entries, int64_t begin, int64_t end) {
  const int64_t size = b.entry_size;
  const bool has_values = c.pass == result_pass::all;
  for (int64_t row = begin; row < end; ++row) {
    const int64_t first = c.row_start[row] - c.base;
    int64_t next = first;
    terms(row, [&](int64_t p, int64_t q) {
      const int64_t column = b.column(q), found = c.marks[column];
      // With first = 10, a mark of 7 belongs to an earlier row and a stamp is negative, so either
      // way the column is new and gets position 10. The next term in this column finds 10 and is
      // added there.
      if (found < first) {
        c.marks[column] = static_cast<I>(next);
        c.col_index[next] = static_cast<I>(column + c.base);
        if (has_values)
          entries.set(c.values + next * size, terms.left_values + p * size, b.values + q * size);
        ++next;
      } else if (has_values) {
        entries.add(c.values + found * size, terms.left_values + p * size, b.values + q * size);
      }
    });
  }
}

// Computes values anew for columns that are already there. The columns of the result must include
// all that the terms reach, since the marks are used without a test: one that isn't in the row
// would lead to a position of another row or before the array.
template <class T, class I, class Terms, class Entries>
void fill_values(const sparse_result<T, I>& c, const operand<T, I>& b, const Terms& terms,
                 const Entries& entries, int64_t begin, int64_t end) {
  const int64_t size = b.entry_size;
  for (int64_t row = begin; row < end; ++row) {
    const int64_t first = c.row_start[row] - c.base, last = c.row_start[row + 1] - c.base;
    // If a row names a column twice, the later entry gets the whole sum and the earlier one stays
    // zero.
    for (int64_t p = first; p < last; ++p) c.marks[c.col_index[p] - c.base] = static_cast<I>(p);
    // Cleared first, as terms are only added here. Entries that no term reaches end up as zeros.
    std::fill(c.values + first * size, c.values + last * size, T(0));
    terms(row, [&](int64_t p, int64_t q) {
      entries.add(c.values + c.marks[b.column(q)] * size, terms.left_values + p * size, b.values + q * size);
    });
  }
}

template <class T, class I, class Terms, class Entries>
void run_pass(const sparse_result<T, I>& c, const operand<T, I>& b, const Terms& terms,
              const Entries& entries, int64_t begin, int64_t end) {
  switch (c.pass) {
    case result_pass::count:
      return count_rows(c, b, terms, begin, end);
    case result_pass::values:
      return fill_values(c, b, terms, entries, begin, end);
    // The other passes write columns, and fill_rows finds out by itself whether values are wanted.
    default:
      return fill_rows(c, b, terms, entries, begin, end);
  }
}

// Here begin and end count rows of blocks, and single elements take a way of their own without
// loops over a block.
template <class T, class I>
void multiply_rows(const sparse_product<T, I>& problem, int64_t begin, int64_t end) {
  const operand<T, I>&a = problem.a, &b = problem.b;
  const product_terms<T, I> terms{a, b, problem.c.skipped};
  if (a.block_size == 1) return run_pass(problem.c, b, terms, element_product<T>(), begin, end);
  run_pass(problem.c, b, terms, block_product<T>{a.block_size, a.steps(), b.steps(), result_steps(a, b)},
           begin, end);
}

template <class T, class I>
void multiply_three(const triple_product<T, I>& problem, int64_t begin, int64_t end) {
  const operand<T, I>&a = problem.a, &middle = problem.middle, &b = problem.b;
  // The values of A M are needed only where the result gets values. The other passes just follow
  // the columns.
  const bool with_values = problem.c.pass == result_pass::values || problem.c.pass == result_pass::all;
  // `left` multiplies A by the middle matrix into row_values, and `right` multiplies that row by B
  // into the result. Both must outlive run_pass, because the terms keep a pointer to `left`.
  const auto run = [&]<class Entries>(const Entries& left, const Entries& right) {
    const triple_terms<T, I, Entries> terms{problem, with_values ? &left : nullptr};
    run_pass(problem.c, b, terms, right, begin, end);
  };
  if (a.block_size == 1) return run(element_product<T>(), element_product<T>());
  const int64_t n = a.block_size;
  // The blocks of the row in between are always row-major. Both products have to agree on that:
  // the first writes them, the second reads them.
  const block_steps row_steps(n, false);
  run(block_product<T>{n, a.steps(), middle.steps(), row_steps},
      block_product<T>{n, row_steps, b.steps(), result_steps(a, middle)});
}

template <class T, class I>
void count_sum(const sparse_sum<T, I>& problem, int64_t begin, int64_t end) {
  const operand<T, I>&a = problem.a, &b = problem.b;
  I* const marks = problem.c.marks;
  for (int64_t row = begin; row < end; ++row) {
    // Every entry of A gets one in the sum, so only those of B without a partner in A are still to
    // be counted. Columns 1, 3 in A and 3, 4 in B give 2 + 1 = 3.
    int64_t count = a.length(row);
    if (problem.order != column_order::open) {
      merge_rows(
          a, b, row, [](int64_t) {}, [&](int64_t) { ++count; }, [](int64_t) {});
    } else {
      // Only the columns of A are stamped. A column that B alone has, and has twice, is therefore
      // counted twice, just as fill_sum stores it twice.
      const I stamp = stamp_of<I>(row);
      for (int64_t p = a.begin(row), last = a.end(row); p < last; ++p) marks[a.column(p)] = stamp;
      for (int64_t q = b.begin(row), last = b.end(row); q < last; ++q) count += marks[b.column(q)] != stamp;
    }
    problem.c.row_start[row + 1] = static_cast<I>(count);
  }
}

// Updates the elements of an entry, each from that of another one.
struct single_elements {
  template <class T, class Update>
  void operator()(T* to, const T* from, const block_steps&, const Update& update) const {
    update(*to, *from);
  }
};
// Pairs elements by row and column, not by their place in memory, so that a row-major block can be
// added to a column-major one.
struct elements_of_blocks {
  int64_t size;
  block_steps result;

  template <class T, class Update>
  void operator()(T* to, const T* from, const block_steps& steps, const Update& update) const {
    for (int64_t i = 0; i < size; ++i)
      for (int64_t j = 0; j < size; ++j) update(to[result.at(i, j)], from[steps.at(i, j)]);
  }
};

// Stores alpha A + B. In ordered rows both operands are merged; in open ones the entries of A come
// first, then those that only B has. The number of entries per row has to agree with count_sum, or
// rows would run into each other.
template <class T, class I, class Elements>
void fill_sum(const sparse_sum<T, I>& problem, const Elements& for_each_element, int64_t begin, int64_t end) {
  const operand<T, I>&a = problem.a, &b = problem.b;
  const sparse_result<T, I>& c = problem.c;
  // For single elements this is a constant, and the multiplications by it go away. Both operands
  // must have blocks of the same size.
  const int64_t size = std::is_same_v<Elements, single_elements> ? 1 : a.entry_size;
  const block_steps a_steps = a.steps(), b_steps = b.steps();
  // The position of the next entry, shared by the functions below: both append functions move it
  // on, add_b doesn't.
  int64_t next = 0;

  const auto update = [&](int64_t place, const T* from, const block_steps& steps,
                          const auto& update_element) {
    for_each_element(c.values + place * size, from, steps, update_element);
  };
  const auto append_a = [&](int64_t p) {
    c.col_index[next] = static_cast<I>(a.column(p) + c.base);
    update(next++, a.values + p * size, a_steps, [&](T& to, T value) { to = problem.alpha * value; });
  };
  const auto append_b = [&](int64_t q) {
    c.col_index[next] = static_cast<I>(b.column(q) + c.base);
    update(next++, b.values + q * size, b_steps, [](T& to, T value) { to = value; });
  };
  const auto add_b = [&](int64_t q, int64_t place) {
    update(place, b.values + q * size, b_steps, [](T& to, T value) { to += value; });
  };

  for (int64_t row = begin; row < end; ++row) {
    // When everything is done at once, this start was written at the end of the row before. So
    // rows must follow one another, and row_start[begin] must be set by the caller.
    const int64_t first = next = c.row_start[row] - c.base;
    if (problem.order != column_order::open) {
      // A column in both operands has just been appended from A, so its entry is the one at next -
      // 1.
      merge_rows(a, b, row, append_a, append_b, [&](int64_t q) { add_b(q, next - 1); });
    } else {
      for (int64_t p = a.begin(row), last = a.end(row); p < last; ++p) {
        I& mark = c.marks[a.column(p)];
        // If A has the column several times, the mark stays at the first entry, and B is added to
        // that one only.
        if (mark < first) mark = static_cast<I>(next);
        append_a(p);
      }
      for (int64_t q = b.begin(row), last = b.end(row); q < last; ++q) {
        const int64_t place = c.marks[b.column(q)];
        place < first ? append_b(q) : add_b(q, place);
      }
    }
    if (c.pass == result_pass::at_once) c.row_start[row + 1] = static_cast<I>(next + c.base);
  }
}

// Rows of single elements that can be merged as they are stored.
template <class T, class I>
void add_ascending(const sparse_sum<T, I>& problem, int64_t begin, int64_t end) {
  const sparse_result<T, I>& c = problem.c;
  const auto row_of = [](const operand<T, I>& of, int64_t row) {
    const int64_t first = of.begin(row);
    return sparse_row<T, I>{of.col_index + first, of.values + first, of.length(row)};
  };
  row_merger<T, I> merger;
  // Only the first start is read; from there the rows are written without gaps, each moving the
  // position on by the number of entries the merger returns. Counting needs no position.
  int64_t next = c.pass == result_pass::count ? 0 : c.row_start[begin] - c.base;
  for (int64_t row = begin; row < end; ++row) {
    const sparse_row<T, I> a = row_of(problem.a, row), b = row_of(problem.b, row);
    if (c.pass == result_pass::count) {
      c.row_start[row + 1] = static_cast<I>(merger.count(a, b));
    } else {
      next += merger.add(a, b, problem.alpha, c.col_index + next, c.values + next);
      if (c.pass == result_pass::at_once) c.row_start[row + 1] = static_cast<I>(next + c.base);
    }
  }
}

template <class T, class I>
void add_rows(const sparse_sum<T, I>& problem, int64_t begin, int64_t end) {
  const operand<T, I>& a = problem.a;
  // All conditions are needed here: the merger knows neither blocks nor different bases. Other
  // sums are formed entry by entry below.
  if (problem.order == column_order::ascending && a.block_size == 1 && a.base == problem.b.base)
    return add_ascending(problem, begin, end);
  if (problem.c.pass == result_pass::count) return count_sum(problem, begin, end);
  if (a.block_size == 1) return fill_sum(problem, single_elements(), begin, end);
  fill_sum(problem, elements_of_blocks{a.block_size, result_steps(a, problem.b)}, begin, end);
}

// C := beta C, for some rows of elements, or for what they hold on and above the diagonal
template <class T, class I, template <class, class> class Product>
void scale_rows(const Product<T, I>& problem, bool is_cut, int64_t begin, int64_t end) {
  const T beta = problem.beta;
  if (beta == T(1)) return;
  const bool by_columns = problem.row_step < problem.column_step;  // C is gone through as it lies in memory
  const int64_t lines = by_columns ? problem.columns : end - begin,
                length = by_columns ? end - begin : problem.columns;
  const int64_t line_step = by_columns ? problem.column_step : problem.row_step,
                step = by_columns ? problem.row_step : problem.column_step;
  for (int64_t i = 0; i < lines; ++i) {
    T* const line = problem.c + begin * problem.row_step + i * line_step;
    const int64_t from = is_cut && !by_columns ? begin + i : 0;
    // For rows 2 to 4, column 3 ends after min(3, 3 - 2 + 1) = 2 elements, which are rows 2 and 3.
    // For column 0 the limit is -1, and nothing is touched.
    const int64_t to = is_cut && by_columns ? std::min(length, i - begin + 1) : length;
    // Zero is stored rather than multiplied, so that NaN or unset elements in C don't survive a
    // beta of 0.
    for (int64_t k = from; k < to; ++k) line[k * step] = beta == T(0) ? T(0) : beta * line[k * step];
  }
}

template <class T, class I>
void multiply_into_dense(const product_into_dense<T, I>& problem, int64_t begin, int64_t end) {
  const operand<T, I>&a = problem.a, &b = problem.b;
  const int64_t n = a.block_size;
  const block_steps a_steps = a.steps(), b_steps = b.steps();
  const T alpha = problem.alpha;
  // C is scaled once before any term is added. `skipped` also tells that only the upper part is
  // wanted, and its rule of rows that don't decrease holds for the loop below.
  scale_rows(problem, problem.skipped != nullptr, begin * n, end * n);
  for (int64_t row = begin; row < end; ++row) {
    for (int64_t p = a.begin(row), p_end = a.end(row); p < p_end; ++p) {
      const int64_t inner = a.column(p);
      for (int64_t i = 0; i < n; ++i) {
        T* const c_row = problem.c + (row * n + i) * problem.row_step;
        for (int64_t k = 0; k < n; ++k) {
          const T element = a.values[p * a.entry_size + a_steps.at(i, k)];
          const T factor = ozr::times(alpha, element);
          for_each_entry(b, inner, row, problem.skipped, [&](int64_t q) {
            // Element (i, k) of the block of A meets row k of the block of B: b_row is where that
            // row starts, and b_steps.column leads from one of its elements to the next.
            const T* const b_row = b.values + q * b.entry_size + b_steps.at(k, 0);
            T* const c = c_row + b.column(q) * n * problem.column_step;
            for (int64_t j = 0; j < n; ++j) c[j * problem.column_step] += factor * b_row[j * b_steps.column];
          });
        }
      }
    }
  }
}

// A' A is the sum of the products of each row's conjugate transpose with the row.
template <class T, class I>
void multiply_transposed(const gram_product<T, I> problem, int64_t begin, int64_t end) {
  const operand<T, I>& a = problem.a;
  scale_rows(problem, true, begin, end);
  const uint64_t rows = end - begin;
  for (int64_t line = 0; line < a.lines; ++line) {
    const int64_t first = a.begin(line), last = a.end(line);
    for (int64_t p = first; p < last; ++p) {
      const int64_t row = a.column(p);
      // A row before the range wraps around to a huge number, so one comparison tests both ends:
      // with begin = 4 and end = 8, row 3 gives 2^64 - 1, which is not below 4.
      if (static_cast<uint64_t>(row - begin) >= rows) continue;
      const T factor = ozr::times(problem.alpha, ozr::conjugate(a.values[p]));
      T* const c_row = problem.c + row * problem.row_step;
      for (int64_t q = first; q < last; ++q) {
        // Starts over from the first entry and tests each one, as the columns of a line may be in
        // any order.
        if (a.column(q) >= row) c_row[a.column(q) * problem.column_step] += factor * a.values[q];
      }
    }
  }
}

// The upper triangle of alpha A B A' + beta C, for dense B and C
template <class T, class I>
void multiply_around_dense(const product_around_dense<T, I>& problem, int64_t begin, int64_t end) {
  const operand<T, I>& a = problem.a;
  // Holds row i of A B, a.width elements, and is overwritten for each i. Calls that run at the
  // same time each need a row of their own.
  T* const row_of_ab = problem.row;
  const bool by_rows = problem.b_column_step == 1;
  for (int64_t i = begin; i < end; ++i) {
    const int64_t first = a.begin(i), last = a.end(i);
    std::fill_n(row_of_ab, a.width, T(0));
    // Both ways give the same row but read B along its contiguous direction: multiples of its rows
    // are added up, or each of its columns is multiplied by the row of A.
    if (by_rows) {
      for (int64_t p = first; p < last; ++p) {
        const T* const b_row = problem.b + a.column(p) * problem.b_row_step;
        for (int64_t k = 0; k < a.width; ++k) row_of_ab[k] += a.values[p] * b_row[k];
      }
    } else {
      for (int64_t k = 0; k < a.width; ++k) {
        const T* const b_column = problem.b + k * problem.b_column_step;
        for (int64_t p = first; p < last; ++p) row_of_ab[k] += a.values[p] * b_column[a.column(p)];
      }
    }
    // Element (i, j) is row i of A B times the conjugate of row j of A. Starting at j = i leaves
    // everything below the diagonal of C as it was.
    for (int64_t j = i; j < a.lines; ++j) {
      T sum(0);
      for (int64_t q = a.begin(j), q_end = a.end(j); q < q_end; ++q) {
        sum += row_of_ab[a.column(q)] * ozr::conjugate(a.values[q]);
      }
      T& c = problem.c[i * problem.c_row_step + j * problem.c_column_step];
      // With a beta of 0 the old element doesn't enter the result, so C may be unset before.
      c = problem.alpha * sum + (problem.beta == T(0) ? T(0) : ozr::times(problem.beta, c));
    }
  }
}

}  // namespace
}  // namespace ozr_core

// Ties each kind of problem to the function that solves it.
#define OZR_EXPORT_KERNELS(a...)                                              \
  OZR_EXPORT_KERNEL(sparse_product, ozr_core::multiply_rows, a)               \
  OZR_EXPORT_KERNEL(triple_product, ozr_core::multiply_three, a)              \
  OZR_EXPORT_KERNEL(product_around_dense, ozr_core::multiply_around_dense, a) \
  OZR_EXPORT_KERNEL(sparse_sum, ozr_core::add_rows, a)                        \
  OZR_EXPORT_KERNEL(gram_product, ozr_core::multiply_transposed, a)           \
  OZR_EXPORT_KERNEL(product_into_dense, ozr_core::multiply_into_dense, a)
OZR_FOR_ALL_SPARSE(OZR_EXPORT_KERNELS)
