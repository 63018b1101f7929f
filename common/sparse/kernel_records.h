// What the core's sequential kernels for sparse handles are asked to do. Each has a record that describes the
// whole problem, shared by all threads, and works on a range of its lines. Both sides include this file.
#pragma once

#include <cstdint>

#include "common/sparse/descriptor.h"
#include "common/sparse/operand.h"

namespace ozr::sparse {

// How the matrix follows from the stored entries. Everything else is ignored: entries outside of the
// triangle, and the stored diagonal when it is unit.
struct interpretation {
  operation op = operation::plain;  // of the lines: a CSC matrix is the transpose of its lines
  matrix_type type = matrix_type::general;
  bool lower = false;
  bool unit = false;

  // Whether each line gives elements of the output that no other line contributes to.
  constexpr bool gathers() const { return !transposes(op) && !is_symmetric(type); }
};

// What to ask of the transpose of a matrix, given by the same arrays, in place of `how`.
constexpr interpretation on_transpose(const interpretation& how) {
  return {ozr::on_transpose(how.op), how.type, !how.lower, how.unit};
}

// What is asked of the lines of a matrix. Of a CSC matrix they are the rows of its transpose.
constexpr interpretation read_lines(storage_format format, operation op, const descriptor& how) {
  const interpretation read = {op, how.type, how.fill == fill_mode::lower,
                               how.diagonal == diagonal_kind::unit};
  return format == storage_format::csc ? on_transpose(read) : read;
}

// out := alpha op(A) in + beta out, for dense matrices of `columns` columns. With beta 0 the output isn't
// read. A matrix that gathers may be worked on in ranges; others take all lines at once.
//
// Those of the classic routines work on ranges of the columns. But for CSR they want a beta of 1.
template <class T, class I, class Matrix = operand<T, I>>
struct dense_product {
  Matrix a = {};
  interpretation how = {};
  bool by_rows = false;  // both dense matrices are row-major
  std::int64_t columns = 1;
  T alpha;
  const T* in;
  std::int64_t ld_in = 0;
  T beta;
  T* out;
  std::int64_t ld_out = 0;
};

// Y := inv(op(A)) Y for a triangular or diagonal A, in any order of its entries. Works on ranges of the
// columns of Y. A zero on the diagonal isn't told apart.
//
// Of block types the diagonal blocks are solved with, too. Such a matrix can't be transposed, and needs room
// for one block.
template <class T, class I, class Matrix = operand<T, I>>
struct dense_solve {
  Matrix a;
  interpretation how = {};
  bool by_rows = false;
  T* y;
  std::int64_t ld_y = 0;
  T* block = nullptr;
};

template <class T, class I>
using csr_product = dense_product<T, I, csr_rows<T, I>>;
template <class T, class I>
using csr_solve = dense_solve<T, I, csr_rows<T, I>>;
template <class T, class I>
using entry_product = dense_product<T, I, entry_list<T, I>>;
template <class T, class I>
using entry_solve = dense_solve<T, I, entry_list<T, I>>;
template <class T, class I>
using diagonal_product = dense_product<T, I, diagonal_list<T, I>>;
template <class T, class I>
using diagonal_solve = dense_solve<T, I, diagonal_list<T, I>>;
template <class T, class I>
using skyline_product = dense_product<T, I, skyline<T, I>>;
template <class T, class I>
using skyline_solve = dense_solve<T, I, skyline<T, I>>;

// The entries of one triangle of a matrix with sorted rows. Those of row r begin at first[r] + first_shift
// and end before last[r] + last_shift.
template <class I>
struct triangle_pattern {
  const I* first;
  std::int64_t first_shift;
  const I* last;
  std::int64_t last_shift;
  const I* col_index;
  std::int64_t base;  // of the columns

  std::int64_t begin(std::int64_t row) const { return first[row] + first_shift; }
  std::int64_t end(std::int64_t row) const { return last[row] + last_shift; }
  std::int64_t column(std::int64_t position) const { return col_index[position] - base; }

  std::int64_t entries(std::int64_t rows) const {
    std::int64_t count = 0;
    for (std::int64_t row = 0; row < rows; ++row) count += end(row) - begin(row);
    return count;
  }
};
template <class T, class I>
struct triangle_rows : triangle_pattern<I> {
  const T* values;
};

// y := alpha inv(op(D + T)) x for a strict triangle T, row by row. Takes all rows at once. x and y may be
// the same.
template <class T, class I>
struct substitution {
  triangle_rows<T, I> triangle;
  bool lower, transposed;
  bool unit;
  // The entries on the diagonal lie between the triangle and this position of each row. Null: there is one.
  const I* diagonal_edge;
  T alpha;
  const T* x;
  T* y;
};

// What becomes of each row r in a sweep over slices. l and u are what the entries below and above the
// diagonal add up to, with the numbers that stand in `out` then.
enum class row_rule : std::int32_t {
  solve_lower,      // out[r] := (alpha in[r] - l) inverse[r]
  solve_upper,      // out[r] := (alpha in[r] - u) inverse[r], from the last row to the first
  relax,            // rest[r] := alpha in[r] - l, out[r] := (rest[r] - u) inverse[r]
  relax_from_zero,  // the same where u is 0
  add_lower,        // out[r] := out[r] + l, with the numbers that stand in `in`
  sum_upper         // adds up what the groups give to the u of long rows, for a relaxation to come
};

// Applies a rule to a range of groups of a schedule. Long rows are added up when their turn comes if the range is
// the whole schedule. Else they find the sums that other calls have left behind, so that one sweep at a time may
// call for parts.
template <class T, class I>
struct group_update {
  const solve_schedule<I>* schedule;
  row_rule rule;
  const T* inverse = nullptr;  // of the diagonal elements; null when these are ones
  T alpha = T(1);
  const T* in;
  T* out;
  T* rest = nullptr;
};

// A step of symmetric Gauss-Seidel: x := x + inv(D) (b - A x) row by row, down and up again. Takes all lines
// at once. A may have columns without a row; their x isn't changed. A matrix that is symmetric by one of its
// triangles needs room for another right-hand side.
//
// Of a general matrix with sorted rows and a single diagonal entry in each, the positions of these may be given.
template <class T, class I>
struct symmetric_sweep {
  operand<T, I> a;
  interpretation how;
  const T* b;
  T* x;
  T* rest;
  const I* diagonal = nullptr;
};

// x := x + inv((D + L) inv(D) (D + U)) r, for the triangles L and U of the square part of A, which both
// operands hold; other entries are passed over. Takes all lines at once. The inverses of the diagonal
// blocks are given, of single elements the elements themselves. r is used up, and has room for another
// block at its end.
template <class T, class I>
struct smoother_solve {
  operand<T, I> lower, upper;
  const T* diagonal;
  const T* inverse_blocks;
  T* r;
  T* x;
};

// y := alpha A x + beta y, for a copy of A in groups of `packed_height` rows. A value of 0 is no entry, so
// that padding never meets an infinity in x.
template <class T, class I>
struct packed_product {
  std::int64_t rows, columns;
  const I* start;  // of each group, as an index into `index`
  const I* index;
  const T* values;
  bool conjugated;  // the conjugate of A is meant
  T alpha;
  const T* x;
  T beta;
  T* y;
};

// Slices hold the first entries of all their rows, then the second ones, and so on: as many columns
// as values.
template <class T, class I>
struct sliced_product : packed_product<T, I> {};

// Slabs hold diagonals: the column that each has in the slab's first row, which may lie outside of the
// matrix, and its elements in all rows.
template <class T, class I>
struct slab_product : packed_product<T, I> {};

// What a pass over the rows of a sparse result does.
enum class result_pass : std::int32_t {
  count,    // row_start[i + 1] becomes the number of entries in row i
  columns,  // from here on row_start is complete
  values,   // for the columns that are there, in whatever order
  all,
  at_once  // all of it with row_start, of which only the first number is there
};

// The rows of a sparse result C. All counts, starts and columns are relative to its own base, and its blocks
// are column-major when those of both operands are.
template <class T, class I>
struct sparse_result {
  result_pass pass = result_pass::count;
  std::int64_t base = 0;
  I* row_start = nullptr;
  I* col_index = nullptr;
  T* values = nullptr;
  // One for each column of C, negative at first. They belong to one thread, which gets its rows in ascending
  // order in each pass. What a pass leaves in them doesn't disturb the next one.
  I* marks = nullptr;
  // Null: all of C is formed. Else only its upper triangle, and each line of the right factor has a count of
  // the leading entries that lie left of the diagonal. The counts are 0 at first and belong to one thread,
  // for one pass.
  I* skipped = nullptr;
};

// C := A B. Columns come out in the order in which they are found.
template <class T, class I>
struct sparse_product {
  operand<T, I> a, b;
  sparse_result<T, I> c;
};

// The upper triangle of C := A M B.
template <class T, class I>
struct triple_product {
  operand<T, I> a, middle, b;
  sparse_result<T, I> c;
  // A row of A M, with room for all columns of M. The places are 0 at first. All three belong to one thread.
  I* row_places = nullptr;
  I* row_columns = nullptr;
  T* row_values = nullptr;  // for the passes with values
};

// C := alpha A + B, in the passes `count` and `all`, or `at_once` for all rows. Every entry of A stays an entry; one
// of B is added to the first one of A that has its column, or becomes an entry itself. With sorted rows in both the
// result is sorted, and needs no marks.
template <class T, class I>
struct sparse_sum {
  operand<T, I> a, b;
  column_order order;  // in the rows of both
  T alpha;
  sparse_result<T, I> c;
};

// C := alpha A B + beta C, for a dense C of `columns` columns whose neighbours lie the two steps apart. With
// beta 0 it isn't read.
template <class T, class I>
struct product_into_dense {
  operand<T, I> a, b;
  T alpha, beta;
  T* c;
  std::int64_t columns, row_step, column_step;
  I* skipped = nullptr;  // as in a sparse result; for entries of one element
};

// The upper triangle of C := alpha A' A + beta C, for a dense C as above and the conjugate transpose A' of a
// matrix of single elements. Works on ranges of the rows of C, and goes through all of A for each.
template <class T, class I>
struct gram_product {
  operand<T, I> a;
  T alpha, beta;
  T* c;
  std::int64_t columns, row_step, column_step;
};

// The upper triangle of C := alpha A B A' + beta C, for dense B and C and the conjugate transpose A'. With
// beta 0 C isn't read.
template <class T, class I>
struct product_around_dense {
  operand<T, I> a;
  const T* b;
  std::int64_t b_row_step, b_column_step;
  T alpha, beta;
  T* c;
  std::int64_t c_row_step, c_column_step;
  T* row = nullptr;  // a row of A B, scratch of one thread
};

// Expands X(record, a...) for each of them.
// clang-format off
#define OZR_SPARSE_KERNELS(X, a...) \
  X(dense_product, a) \
  X(dense_solve, a) \
  X(csr_product, a) \
  X(csr_solve, a) \
  X(entry_product, a) \
  X(entry_solve, a) \
  X(diagonal_product, a) \
  X(diagonal_solve, a) \
  X(skyline_product, a) \
  X(skyline_solve, a) \
  X(substitution, a) \
  X(group_update, a) \
  X(symmetric_sweep, a) \
  X(smoother_solve, a) \
  X(sliced_product, a) \
  X(slab_product, a) \
  X(sparse_product, a) \
  X(triple_product, a) \
  X(sparse_sum, a) \
  X(product_into_dense, a) \
  X(gram_product, a) \
  X(product_around_dense, a)
// clang-format on

}  // namespace ozr::sparse
