// The front door's own copy of the caller's matrix: single rows from 0, sorted, repeats added up, whatever
// blocks, base and order the caller has. A symmetric matrix keeps its upper triangle.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <memory>
#include <numeric>
#include <span>

#include "common/magnitude.h"
#include "common/operation.h"
#include "common/share.h"
#include "common/tembrix/failure.h"
#include "common/tembrix/scalars.h"
#include "common/work_time.h"
#include "src/runtime/budget.h"
#include "src/runtime/parallel.h"
#include "src/tembrix/door/door_call.h"

namespace ozr::tembrix::door {

// Calls body(j) for columns of `rows` rows, on several threads where that pays.
template <class Body>
void for_each_column(int64_t columns, int64_t rows, const Body& body) {
  const work_time work = lines_time(rows * columns, 0);
  const int64_t parts = columns > 1 && is_worth_threads(work)
                            ? threads_worth(work, std::min<int64_t>(columns, thread_budget()))
                            : 1;
  parallel_run(parts, [&](int64_t part) {
    const range mine = share(part, parts, columns);
    for (int64_t j = mine.begin; j < mine.end; ++j) body(j);
  });
}

// Square, or some rows of a square, in compressed rows from 0; each row ascends and has no repeats.
template <class Int>
struct pattern {
  int64_t rows = 0;
  workspace<Int> row_start, col_index;

  int64_t entries() const { return row_start[rows]; }
  std::span<const Int> row(int64_t i) const {
    return {&col_index[row_start[i]], &col_index[row_start[i + 1]]};
  }
  // Of an entry that is there.
  int64_t place(int64_t i, int64_t j) const {
    return &*std::ranges::lower_bound(row(i), j) - col_index.data();
  }

  // list(i, add) calls add(j) for the columns of row i, in any order and as often as it likes, `most` times
  // in all.
  template <class List>
  static pattern collect(int64_t rows, int64_t columns, int64_t most, const List& list) {
    pattern made = gather(rows, columns, most, list);
    for (int64_t i = 0; i < rows; ++i) {
      const auto row = std::span(&made.col_index[made.row_start[i]], &made.col_index[made.row_start[i + 1]]);
      if (!std::ranges::is_sorted(row)) std::ranges::sort(row);
    }
    if (made.entries() == most) return made;
    workspace<Int> just_enough = needed<Int>(made.entries());
    std::copy_n(made.col_index.data(), made.entries(), just_enough.data());
    made.col_index = std::move(just_enough);
    return made;
  }
  // The same for those who need neither sorted columns nor an array without room behind them.
  template <class List>
  static pattern gather(int64_t rows, int64_t columns, int64_t most, const List& list) {
    pattern made{countable<Int>(rows), needed<Int>(rows + 1), needed<Int>(most)};
    const workspace<Int> last_row = needed<Int>(countable<Int>(columns), Int{-1});
    int64_t count = 0;
    for (Int i = 0; i < rows; ++i) {
      made.row_start[i] = countable<Int>(count);
      list(i, [&](int64_t j) {
        if (std::exchange(last_row[j], i) != i) made.col_index[count++] = static_cast<Int>(j);
      });
    }
    made.row_start[rows] = countable<Int>(count);
    return made;
  }
};

template <class Int>
workspace<Int> counting_from(Int first, int64_t count) {
  workspace<Int> numbers = needed<Int>(count);
  std::iota(numbers.begin(), numbers.end(), first);
  return numbers;
}

// The same numbers, counted from 1.
template <class Int>
workspace<Int> from_one(const workspace<Int>& from_zero) {
  workspace<Int> shifted = needed<Int>(from_zero.size());
  std::transform(from_zero.begin(), from_zero.end(), shifted.begin(), [](Int number) { return number + 1; });
  return shifted;
}

// An order of the rows in which those of a length follow each other, within blocks. Short rows of lengths that the
// processor can't foresee would double the time of a product.
class rows_by_length {
 public:
  template <class Int>
  explicit rows_by_length(const pattern<Int>& rows) : place_(needed<uint8_t>(rows.rows)) {
    constexpr int64_t lengths = 16;  // longer rows are worth a wrong guess each
    const auto length = [&](int64_t i) {
      return std::min<int64_t>(rows.row_start[i + 1] - rows.row_start[i], lengths - 1);
    };
    for (int64_t begin = 0; begin < rows.rows; begin += block) {
      const int64_t end = std::min(begin + block, rows.rows);
      std::array<int64_t, lengths + 1> next{begin};
      for (int64_t i = begin; i < end; ++i) ++next[length(i) + 1];
      std::partial_sum(next.begin(), next.end(), next.begin());
      for (int64_t i = begin; i < end; ++i) place_[next[length(i)]++] = static_cast<uint8_t>(i - begin);
    }
  }

  static constexpr int64_t block = 256;

  int64_t operator[](int64_t k) const { return (k & -block) + place_[k]; }

 private:
  workspace<uint8_t> place_;
};

template <class Int>
workspace<Int> inverse_of(const workspace<Int>& permutation) {
  workspace<Int> inverse = needed<Int>(permutation.size());
  for (Int k = 0; k < permutation.size(); ++k) inverse[permutation[k]] = k;
  return inverse;
}

// The pattern, and the way of the caller's values into it.
template <class Int>
class matrix_copy {
 public:
  // From a pattern that was checked. Diagonals are added, unless a matching will bring other entries there.
  matrix_copy(const settings& chosen, const Int* ia, const Int* ja)
      : matrix_copy(chosen, ia, ja, {0, chosen.n}, {0, chosen.n}) {}
  // The same for the rows `held`, as the caller counts them. He gives some of them, or none; the others
  // are empty.
  matrix_copy(const settings& chosen, const Int* ia, const Int* ja, range given, range held);

  const pattern<Int>& rows() const { return rows_; }
  int64_t given_entries() const { return given_entries_; }

  // The diagonal of a Hermitian matrix is real, whatever the caller gives.
  template <class T>
  void gather(const T* given, T* values) const {
    if (!place_) {
      std::copy_n(given, given_values_, values);
    } else {
      std::fill_n(values, rows_.entries(), T(0));
      for (int64_t k = 0; k < given_values_; ++k)
        if (place_[k] >= 0) values[place_[k]] += given[k];
    }
    for (int64_t i = 0; hermitian_ && i < rows_.rows; ++i)
      values[rows_.row_start[i]] = std::real(values[rows_.row_start[i]]);
  }

  template <class T>
  void check_numbers(const T* given) const {
    const auto is_none = [](T value) { return value != value; };
    fail_unless(std::none_of(given, given + given_values_, is_none), OZR_TEMBRIX_NOT_A_NUMBER);
  }

 private:
  // Copies a pattern that needs no change, as most callers give it. False for any other.
  bool copy_as_given(const Int* ia, const Int* ja, Int base, int64_t first_row, int64_t rows,
                     bool wants_diagonals);

  pattern<Int> rows_;
  // Of each given value; -1 below the diagonal in a diagonal block. None where the values stay as they lie.
  workspace<Int> place_;
  int64_t given_entries_, given_values_;
  bool hermitian_;
};

// The pattern with values.
template <class T, class Int>
struct sparse_matrix {
  const pattern<Int>& rows;
  const T* values;
  bool whole;             // else the upper triangle of a symmetric matrix
  int sign;               // -1: Hermitian
  int64_t first_row = 0;  // where these are only some rows of the matrix

  // Calls visit(i, j, value) for the entries of op(A), mirrored ones too.
  template <class Visit>
  void for_each_entry(ozr::operation op, const Visit& visit) const {
    for (int64_t line = 0, i = first_row; line < rows.rows; ++line, ++i) {
      for (int64_t k = rows.row_start[line]; k < rows.row_start[line + 1]; ++k) {
        const int64_t j = rows.col_index[k];
        const T value = conjugates(op) ? ozr::conjugate(values[k]) : values[k];
        const int64_t row = transposes(op) ? j : i, column = transposes(op) ? i : j;
        visit(row, column, value);
        if (!whole && i != j) visit(column, row, mirror(value, sign));
      }
    }
  }

  // r = b - op(A) x, and in `sizes` the sums of the magnitudes of its terms, about |b| + |op(A)| |x|. The vectors may
  // be more precise than the matrix.
  template <class V>
  void residual(const rows_by_length& order, ozr::operation op, int64_t columns, const V* b, const V* x, V* r,
                real_of<V>* sizes) const {
    const int64_t n = rows.rows;
    const bool by_rows = op == ozr::operation::plain || (!whole && !is_complex<T>);
    // Several columns would drive each other out of the cache.
    const workspace<sum_of_terms<V>> sums =
        needed<sum_of_terms<V>>(by_rows && !whole && columns == 1 ? n : 0);
    for_each_column(columns, n, [&](int64_t c) {
      const V *const given = b + c * n, *const known = x + c * n;
      V* const rest = r + c * n;
      real_of<V>* const size = sizes + c * n;
      if (by_rows && whole) return subtract_rows(order, known, given, rest, size);
      if (by_rows && columns == 1) {
        std::uninitialized_copy_n(given, n, sums.data());
        return subtract_both_triangles(order, known, sums_side_by_side<V>{sums.data(), rest, size});
      }
      std::copy_n(given, n, rest);
      std::transform(given, given + n, size, magnitude<V>);
      by_rows ? subtract_both_triangles(order, known, sums_apart<V>{rest, size})
              : subtract_entries(op, known, rest, size);
    });
  }

  // r -= op(A) x, and adds the magnitudes of its terms to `sizes`.
  template <class V>
  void subtract_entries(ozr::operation op, const V* x, V* r, real_of<V>* sizes) const {
    for_each_entry(op, [&](int64_t i, int64_t j, T value) {
      const V term = V(value) * x[j];
      r[i] -= term;
      sizes[i] += magnitude(term);
    });
  }

 private:
  // An element of r and its size.
  template <class V>
  struct sum_of_terms {
    V rest;
    real_of<V> size;

    explicit sum_of_terms(V first) : sum_of_terms(first, magnitude(first)) {}
    sum_of_terms(V rest, real_of<V> size) : rest(rest), size(size) {}
    void subtract(V term) {
      rest -= term;
      size += magnitude(term);
    }
  };
  // All of them, while terms come in at random.
  template <class V>
  struct sums_apart {
    V* __restrict r;
    real_of<V>* __restrict sizes;

    sum_of_terms<V> get(int64_t i) const { return {r[i], sizes[i]}; }
    void set(int64_t i, sum_of_terms<V> sum) const { r[i] = sum.rest, sizes[i] = sum.size; }
    void finish(range) const {}
  };
  // Side by side, a sum takes one line of the cache.
  template <class V>
  struct sums_side_by_side {
    sum_of_terms<V>* __restrict sums;
    V* r;
    real_of<V>* sizes;

    sum_of_terms<V> get(int64_t i) const { return sums[i]; }
    void set(int64_t i, sum_of_terms<V> sum) const { sums[i] = sum; }
    void finish(range done) const {
      for (int64_t i = done.begin; i < done.end; ++i) r[i] = sums[i].rest, sizes[i] = sums[i].size;
    }
  };

  template <class V>
  void subtract_rows(const rows_by_length& order, const V* __restrict x, const V* b, V* __restrict r,
                     real_of<V>* __restrict sizes) const {
    for (int64_t place = 0; place < rows.rows; ++place) {
      const int64_t i = order[place];
      sum_of_terms<V> sum(b[i]);
      for (Int k = rows.row_start[i]; k < rows.row_start[i + 1]; ++k)
        sum.subtract(V(values[k]) * x[rows.col_index[k]]);
      r[i] = sum.rest;
      sizes[i] = sum.size;
    }
  }
  // The diagonal is the first entry of its row. Rows get no terms from the blocks after theirs.
  template <class V, class Sums>
  void subtract_both_triangles(const rows_by_length& order, const V* __restrict x, const Sums sums) const {
    for (int64_t begin = 0; begin < rows.rows; begin += rows_by_length::block) {
      const int64_t end = std::min(begin + rows_by_length::block, rows.rows);
      for (int64_t place = begin; place < end; ++place) {
        const int64_t i = order[place];
        Int k = rows.row_start[i];
        const V own = x[i];
        sum_of_terms<V> sum = sums.get(i);
        sum.subtract(V(values[k]) * own);
        for (++k; k < rows.row_start[i + 1]; ++k) {
          const Int j = rows.col_index[k];
          sum.subtract(V(values[k]) * x[j]);
          sum_of_terms<V> mirrored = sums.get(j);
          mirrored.subtract(V(mirror(values[k], sign)) * own);
          sums.set(j, mirrored);
        }
        sums.set(i, sum);
      }
      sums.finish({begin, end});
    }
  }
};

}  // namespace ozr::tembrix::door
