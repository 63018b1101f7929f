// One front from its rows to its factors: assemble, reduce, store.
//
// The dense matrix is held by rows, since rows are what comes in and what goes out. They are ordered by their
// leads, so that it is a staircase, and reflectors leave out the zeros below it. The pieces that other
// workers help with depend on the front alone: the results have the same bits for any number of workers.
#pragma once

#include <algorithm>
#include <cmath>
#include <numeric>

#include "common/core/blas.h"
#include "common/core/reflectors.h"
#include "common/sparse/row_sort.h"
#include "src/sparse_qr/blocks.h"
#include "src/sparse_qr/crew.h"
#include "src/sparse_qr/errors.h"
#include "src/sparse_qr/steps.h"

namespace ozr::sparse_qr {

// Columns that a block of reflectors is applied to at once. They stay in the second cache between the two
// products, and the last fronts have one for each of many workers.
inline constexpr std::int64_t strip_width = 48;
// Up to so many columns are one piece: they are done before a helper would have fetched them.
inline constexpr std::int64_t most_unshared_columns = 192;
inline constexpr std::int64_t strip_work_size = most_unshared_columns * widest_block;

// An array for each worker. Workers don't share cache lines.
template <class E>
class worker_arrays {
 public:
  worker_arrays(std::int64_t workers, std::int64_t length)
      : stride_((length + 15) / 16 * 16), all_(workers * stride_) {}
  explicit operator bool() const { return bool(all_); }
  E* operator[](std::int64_t worker) const { return all_.data() + worker * stride_; }

 private:
  std::int64_t stride_;
  workspace<E> all_;
};

// What the fronts of one factorisation work with.
template <class T, class I>
struct front_site {
  front_site(sparse_qr_state<I>& state, const row_view<I>& matrix, const column_errors<T>& errors,
             std::int64_t workers)
      : state(state), matrix(matrix), errors(errors), workers(workers) {}
  // False when memory was refused.
  explicit operator bool() const {
    return helpers && contributions && errors_below && rows_taken && dense && errors_of_row && panel &&
           strip_work && column_of && row_key && row_source && entry_key && entry_order;
  }

  sparse_qr_state<I>& state;
  const row_view<I>& matrix;
  const column_errors<T>& errors;
  const std::int64_t workers, longest_row = longest_row_of(matrix);
  crew helpers{workers};
  const workspace<T> contributions{state.cb_store_size};                     // the slots
  const workspace<error_samples<T>> errors_below{state.front_pattern_size};  // in each front's columns
  const workspace<I> rows_taken{state.front_count};                          // from each front by its parent
  // Of the front that a worker owns.
  const worker_arrays<T> dense{workers, state.max_front_size};
  const worker_arrays<error_samples<T>> errors_of_row{workers, state.max_front_piv};
  const worker_arrays<I> column_of{workers, position_count(state)};
  const worker_arrays<I> row_key{workers, state.max_front_rows}, row_source{workers, state.max_front_rows};
  // Of the piece that it is at.
  const worker_arrays<T> panel{workers, state.panel_work_size};
  const worker_arrays<T> strip_work{workers, strip_work_size};
  const worker_arrays<I> entry_key{workers, longest_row}, entry_order{workers, longest_row};

 private:
  static std::int64_t longest_row_of(const row_view<I>& matrix) {
    std::int64_t longest = 0;
    for (std::int64_t row = 0; row < matrix.lines; ++row) longest = std::max(longest, matrix.length(row));
    return longest;
  }
};

template <class T, class I>
class dense_front {
 public:
  dense_front(front_site<T, I>& site, sparse_qr_front<I>& front, std::int64_t owner)
      : site_(site),
        state_(site.state),
        front_(front),
        owner_(owner),
        elements_(site.dense[owner]),
        stride_(row_stride(front.ncols)),
        errors_(site.errors_below.data() + (front.cols - site.state.front_pattern)),
        errors_of_row_(site.errors_of_row[owner]),
        column_of_(site.column_of[owner]),
        source_(site.row_source[owner]),
        number_(site.row_key[owner]) {}

  // The children must be done. False when a pivot's column has nothing left and dead ones aren't looked for.
  bool factorise() {
    order_rows();
    gather_errors();
    for_each_row(front_.nrows, [&](std::int64_t p, std::int64_t worker) { load_row(p, worker); });
    if (!reduce()) return false;
    store();
    return true;
  }

 private:
  static constexpr I own_row = -1;

  T* row(std::int64_t p) const { return elements_ + p * stride_; }
  T* slot(const sparse_qr_front<I>& of, std::int64_t i) const {
    return site_.contributions.data() + state_.row_slot_ptr[of.cb_slot[i]];
  }

  template <class Body>
  void for_each_row(std::int64_t rows, const Body& body) {
    constexpr std::int64_t elements_per_piece = 32768;  // some 20 microseconds
    const std::int64_t pieces = 1 + rows * stride_ / elements_per_piece;
    site_.helpers.share(owner_, pieces, [&](std::int64_t piece, std::int64_t worker) {
      const range own = share(piece, pieces, rows);
      for (std::int64_t p = own.begin; p < own.end; ++p) body(p, worker);
    });
  }

  // Settles the staircase, and where each row comes from.
  void order_rows() {
    for (I j = 0; j < front_.ncols; ++j) column_of_[front_.cols[j]] = j;
    I* const lead = number_;
    I count = 0;
    const auto add = [&](I column, I source, I matrix_row) {
      lead[count] = column;
      source_[count] = source;
      front_.rows[count++] = matrix_row;
    };
    for (I k = 0; k < front_.npiv; ++k) {
      for (const I matrix_row : rows_led_by(state_, front_.cols[k], front_.cols[k] + 1))
        add(k, own_row, matrix_row);
    }
    for (const I c : children_of(front_)) {
      const sparse_qr_front<I>& child = state_.front_records[c];
      site_.rows_taken[c] = 0;
      for (std::int64_t i = 0; i < contribution_rows(child); ++i)
        add(column_of_[child.cols[contribution_start(child, i)]], c, 0);
    }
    front_.nrows = count;
    sparse::sort_row(lead, count, sparse::companion<I>{source_}, sparse::companion<I>{front_.rows});

    std::fill_n(front_.lead_count, front_.ncols, 0);
    for (I p = 0; p < count; ++p) {
      ++front_.lead_count[lead[p]];
      if (source_[p] == own_row) continue;
      // A child's rows keep their order, also where the sort has exchanged some with the same lead.
      const sparse_qr_front<I>& child = state_.front_records[source_[p]];
      number_[p] = site_.rows_taken[source_[p]]++;
      front_.rows[p] = child.rows[child.rank + number_[p]];
    }
    std::partial_sum(front_.lead_count, front_.lead_count + front_.ncols, front_.lead_count);
  }

  void gather_errors() {
    for (I j = 0; j < front_.ncols; ++j)
      errors_[j] = j < front_.npiv ? site_.errors.samples[front_.cols[j]] : error_samples<T>{};
    for (const I c : children_of(front_)) {
      const sparse_qr_front<I>& child = state_.front_records[c];
      const error_samples<T>* const from = site_.errors_below.data() + (child.cols - state_.front_pattern);
      for (I j = child.npiv; j < child.ncols; ++j) errors_[column_of_[child.cols[j]]] += from[j];
    }
  }

  void load_row(std::int64_t p, std::int64_t worker) const {
    std::fill_n(row(p), front_.ncols, T{});
    if (source_[p] == own_row) return load_own_row(p, worker);
    const sparse_qr_front<I>& child = state_.front_records[source_[p]];
    const T* values = slot(child, number_[p]);
    T* const to = row(p);
    for (std::int64_t j = contribution_start(child, number_[p]); j < child.ncols; ++j)
      to[column_of_[child.cols[j]]] = *values++;
  }

  // The order of their columns decides which of two entries in one column counts. It is found here, since the
  // handle's arrays may have been sorted or moved since the analysis.
  void load_own_row(std::int64_t p, std::int64_t worker) const {
    const std::int64_t first = site_.matrix.begin(front_.rows[p]),
                       length = site_.matrix.length(front_.rows[p]);
    I* const column = site_.entry_key[worker];
    I* const entry = site_.entry_order[worker];
    for (I i = 0; i < length; ++i) {
      column[i] = column_of_[state_.col_iperm[site_.matrix.column(first + i)]];
      entry[i] = i;
    }
    sparse::sort_row(column, length, sparse::companion<I>{entry});
    for (I i = 0; i < length; ++i) row(p)[column[i]] = static_cast<const T*>(state_.values)[first + entry[i]];
  }

  // Each round applies one block to the columns on its right. Its first piece takes the columns of the next
  // block, and makes that while the other pieces are under way.
  bool reduce() {
    front_.rank = front_.npiv;
    std::fill_n(front_.dead, front_.npiv, 0);
    for (block made;;) {
      block next = block_after(front_, made);
      const bool is_last = next.width == 0;
      const bool is_narrow = front_.ncols - made.end_column() <= most_unshared_columns;
      const std::int64_t first_end = is_narrow || made.width == 0 ? front_.ncols : next.end_column();
      const std::int64_t strips = (front_.ncols - first_end + strip_width - 1) / strip_width;
      bool is_sound = true;
      site_.helpers.share(owner_, 1 + strips, [&](std::int64_t piece, std::int64_t worker) {
        const std::int64_t end = first_end + piece * strip_width;
        apply(made,
              {piece == 0 ? made.end_column() : end - strip_width, std::min<std::int64_t>(end, front_.ncols)},
              worker);
        if (piece == 0 && !is_last) is_sound = make_block(next, worker);
      });
      if (is_last || !is_sound) return is_sound;
      made = next;
    }
  }

  // F := H' F in these columns. The kernel sees F', and so multiplies by H from the right.
  void apply(const block& made, range columns, std::int64_t worker) const {
    if (made.width == 0 || columns.empty()) return;
    const stored_block<T> stored = storage_of<T>(front_, made);
    core::larfb(side::right, transpose::no, core::q_form::qr, columns.size(), made.height, made.width,
                stored.v, stored.ldv, stored.t, stored.ldt, row(made.reflector) + columns.begin, stride_,
                site_.strip_work[worker], columns.size());
    for (std::int64_t i = made.reflector; made.is_of_pivots && i < made.reflector + made.width; ++i)
      pass_errors_on(errors_of_row_[i], row(i), 1, errors_, columns);
  }

  // Takes the errors that a row of R brings along out of the columns on its right.
  static void pass_errors_on(const error_samples<T>& of_row, const T* r, std::int64_t stride,
                             error_samples<T>* errors, range columns) {
    for (std::int64_t j = columns.begin; j < columns.end; ++j) errors[j] -= r[j * stride] * of_row;
  }

  // Reduces a copy of the block's columns, and stores the reflectors. A dead pivot cuts the block short.
  bool make_block(block& next, std::int64_t worker) {
    const bool may_die = next.is_of_pivots && state_.rank_detect;
    if (next.is_of_pivots && !may_die && !has_rows_for_pivots(next)) return false;
    const std::int64_t ld = std::min(next.height, front_.nrows - next.reflector);
    T* const panel = site_.panel[worker];
    for (std::int64_t i = 0; i < ld; ++i) {
      const T* const from = row(next.reflector + i) + next.column;
      for (std::int64_t j = 0; j < next.width; ++j) panel[j * ld + i] = from[j];
    }

    T tau[widest_block], t[widest_block * widest_block];
    error_samples<T> errors[pivot_block_width];
    if (next.is_of_pivots) std::copy_n(errors_ + next.column, next.width, errors);
    if (may_die) {
      next = with_width(front_, next, reduce_live_columns(next, panel, ld, tau, errors));
      if (next.width > 0)
        core::larft(core::q_form::qr, next.height, next.width, panel, ld, tau, t, widest_block);
    } else {
      core::laqrf(next.height, next.width, panel, ld, tau, t, widest_block);
    }

    const stored_block<T> stored = storage_of<T>(front_, next);
    for (std::int64_t j = 0; j < next.width; ++j) {
      const T* const column = panel + j * ld;
      if (next.is_of_pivots && !may_die) {
        if (judge(next.column + j, column[j], errors[j]) != verdict::sound) return false;
        settle_errors(next, j, panel, ld, errors);
      }
      for (std::int64_t i = 0; i <= j; ++i) row(next.reflector + i)[next.column + j] = column[i];
      std::copy_n(t + j * widest_block, j + 1, stored.t + j * stored.ldt);
      std::copy(column + j + 1, column + next.height, stored.v + j * stored.ldv + j + 1);
    }
    return true;
  }

  // The rows that the reflector of a block's j-th column acts on.
  std::int64_t rows_left(const block& of, std::int64_t j) const {
    return front_.lead_count[of.column + j] - (of.reflector + j);
  }

  verdict judge(std::int64_t pivot, T left, const error_samples<T>& errors) const {
    return sparse_qr::judge(std::abs(left), site_.errors.lengths[front_.cols[pivot]],
                            static_cast<T>(state_.rank_tol), errors);
  }

  // Once the j-th row of R is known in all the block's columns.
  void settle_errors(const block& of, std::int64_t j, const T* panel, std::int64_t ld,
                     error_samples<T>* errors) const {
    errors_of_row_[of.reflector + j] = errors[j] / panel[j * ld + j];
    pass_errors_on(errors_of_row_[of.reflector + j], panel + j, ld, errors, {j + 1, of.width});
  }

  bool has_rows_for_pivots(const block& of) const {
    for (std::int64_t j = 0; j < of.width; ++j) {
      if (rows_left(of, j) < 1) return false;
    }
    return true;
  }

  // Column by column, up to the first that is dead. Answers how many came before it.
  std::int64_t reduce_live_columns(const block& of, T* panel, std::int64_t ld, T* tau,
                                   error_samples<T>* errors) {
    for (std::int64_t j = 0; j < of.width; ++j) {
      const std::int64_t rows = rows_left(of, j);
      T* const v = panel + j * ld + j;
      // Lengths may be NaN, so that alone tells where no row is left.
      const verdict found =
          rows < 1 ? verdict::dead : judge(of.column + j, core::nrm2(rows, v, 1), errors[j]);
      if (found != verdict::sound) {
        front_.dead[of.column + j] = static_cast<I>(found);
        --front_.rank;
        return j;
      }
      T diagonal = std::exchange(*v, T{1}), work[widest_block];
      core::larfg(rows, diagonal, v + 1, 1, tau[j]);
      core::larf(side::left, rows, of.width - j - 1, v, tau[j], v + ld, ld, work);
      *v = diagonal;
      settle_errors(of, j, panel, ld, errors);
    }
    return of.width;
  }

  // The rows of R to the factor, the rest to the slots.
  void store() {
    I* const pivot_of_row = number_;
    for (I k = 0, p = 0; k < front_.npiv; ++k) {
      if (front_.dead[k]) {
        T* const r = row_of_r<T>(front_, k);
        r[k] = static_cast<T>(state_.max_col_norm);
        std::fill(r + k + 1, r + front_.ncols, T{});
      } else {
        state_.row_position[front_.rows[p]] = front_.cols[k];
        pivot_of_row[p++] = k;
      }
    }
    for_each_row(front_.rank + contribution_rows(front_), [&](std::int64_t p, std::int64_t) {
      const std::int64_t i = p - front_.rank;
      const std::int64_t start = i < 0 ? pivot_of_row[p] : contribution_start(front_, i);
      std::copy(row(p) + start, row(p) + front_.ncols,
                i < 0 ? row_of_r<T>(front_, start) + start : slot(front_, i));
    });
  }

  front_site<T, I>& site_;
  const sparse_qr_state<I>& state_;
  sparse_qr_front<I>& front_;
  const std::int64_t owner_;
  T* const elements_;
  const std::int64_t stride_;
  error_samples<T>* const errors_;         // in each column
  error_samples<T>* const errors_of_row_;  // the multiple of each row of R that was taken out of them
  I* const column_of_;                     // of each position among the front's
  I* const source_;                        // of each row: the child that hands it up, or `own_row`
  I* const number_;                        // and which of that child's it is
};

}  // namespace ozr::sparse_qr
