// Sparse matrices for tests: a dense model, a handle that holds it in any form, and the way back.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <vector>

#include "common/sparse/records.h"
#include "ozr/sparse.h"
#include "platform/core/services.h"
#include "tests/support/numbers.h"

namespace ozr::test {

// The entry points for one element type and index width, under one name each.
template <class T, class I>
struct calls;
// p is the letter of the element type and w the suffix of the index width: with d and i8,
// create_csr stands for ozr_sparse_d_create_csr_i8. Names without p serve all element types,
// because the handle type depends on the width alone. Each constant is a pointer to a function, so
// typed tests can call through calls<T, I> without choosing by type.
#define OZR_CALLS(p, T, w, I)                                                          \
  template <>                                                                          \
  struct calls<T, I> {                                                                 \
    using matrix = ozr_sparse_matrix_##w;                                              \
    static constexpr auto* create_csr = ozr_sparse_##p##_create_csr_##w;               \
    static constexpr auto* create_csc = ozr_sparse_##p##_create_csc_##w;               \
    static constexpr auto* create_coo = ozr_sparse_##p##_create_coo_##w;               \
    static constexpr auto* create_bsr = ozr_sparse_##p##_create_bsr_##w;               \
    static constexpr auto* destroy = ozr_sparse_destroy_##w;                           \
    static constexpr auto* optimize = ozr_sparse_optimize_##w;                         \
    static constexpr auto* set_memory_hint = ozr_sparse_set_memory_hint_##w;           \
    static constexpr auto* set_mv_hint = ozr_sparse_set_mv_hint_##w;                   \
    static constexpr auto* set_dotmv_hint = ozr_sparse_set_dotmv_hint_##w;             \
    static constexpr auto* set_mm_hint = ozr_sparse_set_mm_hint_##w;                   \
    static constexpr auto* set_symgs_hint = ozr_sparse_set_symgs_hint_##w;             \
    static constexpr auto* set_values = ozr_sparse_##p##_set_values_##w;               \
    static constexpr auto* order = ozr_sparse_order_##w;                               \
    static constexpr auto* transpose = ozr_sparse_transposeMatrix_##w;                 \
    static constexpr auto* own_arrays = ozr_sparse_copy_sparse_matrix_##w;             \
    static constexpr auto* compact = ozr_sparse_##p##_convert_4arrays_format_##w;      \
    static constexpr auto* export_csr = ozr_sparse_##p##_export_csr_data_##w;          \
    static constexpr auto* convert_csr = ozr_sparse_convert_csr_##w;                   \
    static constexpr auto* coo_to_csr = ozr_sparse_##p##_convert_coo_to_csr_##w;       \
    static constexpr auto* resize_blocks = ozr_sparse_##p##_bsrbsr_##w;                \
    static constexpr auto* transpose_bsr = ozr_sparse_##p##_convert_bsr_transpose_##w; \
    static constexpr auto* convert_arrays = ozr_sparse_##p##_csrbsr_##w;               \
    static constexpr auto* mv = ozr_sparse_##p##_mv_##w;                               \
    static constexpr auto* dotmv = ozr_sparse_##p##_dotmv_##w;                         \
    static constexpr auto* dot = ozr_sparse_##p##_dot_##w;                             \
    static constexpr auto* mm = ozr_sparse_##p##_mm_##w;                               \
    static constexpr auto* set_trsv_hint = ozr_sparse_set_trsv_hint_##w;               \
    static constexpr auto* set_trsm_hint = ozr_sparse_set_trsm_hint_##w;               \
    static constexpr auto* set_lu_smoother_hint = ozr_sparse_set_lu_smoother_hint_##w; \
    static constexpr auto* trsv = ozr_sparse_##p##_trsv_##w;                           \
    static constexpr auto* trsm = ozr_sparse_##p##_trsm_##w;                           \
    static constexpr auto* symgs = ozr_sparse_##p##_symgs_##w;                         \
    static constexpr auto* symgs_mv = ozr_sparse_##p##_symgs_mv_##w;                   \
    static constexpr auto* lu_smoother = ozr_sparse_##p##_lu_smoother_##w;             \
    static constexpr auto* add = ozr_sparse_##p##_add_##w;                             \
    static constexpr auto* spmm = ozr_sparse_spmm_##w;                                 \
    static constexpr auto* sp2md = ozr_sparse_##p##_sp2md_##w;                         \
    static constexpr auto* csr_spmmd = ozr_sparse_##p##_csr_ng_n_spmmd_##w;            \
    static constexpr auto* bsr_spmmd = ozr_sparse_##p##_bsr_ng_n_spmmd_##w;            \
    static constexpr auto* csr_spmm = ozr_sparse_##p##_csr__g_n_spmm_##w;              \
    static constexpr auto* bsr_spmm = ozr_sparse_##p##_bsr__g_n_spmm_##w;              \
    static constexpr auto* csr_syrk = ozr_sparse_##p##_csr__g_n_syrk_##w;              \
    static constexpr auto* bsr_syrk = ozr_sparse_##p##_bsr__g_n_syrk_##w;              \
    static constexpr auto* csr_sypr = ozr_sparse_##p##_csr__g_n_sypr_##w;              \
    static constexpr auto* bsr_sypr = ozr_sparse_##p##_bsr__g_n_sypr_##w;              \
    static constexpr auto* syrkd = ozr_sparse_##p##_syrkd_##w;                         \
    static constexpr auto* syprd = ozr_sparse_##p##_syprd_##w;                         \
  };
// The primary template has no body, so using a pair that this list leaves out doesn't compile.
OZR_FOR_ALL_SPARSE(OZR_CALLS)
#undef OZR_CALLS

// For typed tests over all element types and widths.
template <class T, class I>
struct kind {
  using element = T;
  using index = I;
};
using all_kinds =
    testing::Types<kind<float, std::int64_t>, kind<double, std::int64_t>, kind<ozr_complex8, std::int64_t>,
                   kind<ozr_complex16, std::int64_t>, kind<float, std::int32_t>, kind<double, std::int32_t>,
                   kind<ozr_complex8, std::int32_t>, kind<ozr_complex16, std::int32_t>>;

// A full matrix that starts out all zero. Its equality is exact, which suits the small whole
// numbers that random_matrix puts in.
template <class T>
struct dense {
  std::int64_t rows = 0, columns = 0;
  std::vector<T> elements;  // row by row

  dense() = default;
  dense(std::int64_t rows, std::int64_t columns) : rows(rows), columns(columns), elements(rows * columns) {}
  T& operator()(std::int64_t i, std::int64_t j) { return elements[i * columns + j]; }
  T operator()(std::int64_t i, std::int64_t j) const { return elements[i * columns + j]; }

  // op(A)
  dense under(operation op) const {
    if (op == operation::plain) return *this;
    dense result(columns, rows);
    for (std::int64_t i = 0; i < rows; ++i) {
      for (std::int64_t j = 0; j < columns; ++j) {
        // Element (0, 1) of a 4 by 6 matrix goes to (1, 0) of a 6 by 4 one; only conj_transposed
        // conjugates it as well.
        result(j, i) = op == operation::conj_transposed ? conjugate((*this)(i, j)) : (*this)(i, j);
      }
    }
    return result;
  }
  friend bool operator==(const dense&, const dense&) = default;
  friend std::ostream& operator<<(std::ostream& out, const dense& matrix) {
    out << matrix.rows << " by " << matrix.columns;
    for (std::size_t i = 0; i < matrix.elements.size(); ++i) {
      out << (i % matrix.columns == 0 ? "\n" : " ") << matrix.elements[i];
    }
    return out;
  }
};

// Whole numbers in about `per_row` places of each row, zeros elsewhere.
template <class T>
dense<T> random_matrix(std::int64_t rows, std::int64_t columns, double per_row, unsigned seed) {
  dense<T> matrix(rows, columns);
  std::mt19937 source(seed);
  std::uniform_int_distribution<int> digit(1, 9);
  // 4 per row in 22 columns give each element a chance of 2 in 11. Once per_row reaches the number
  // of columns the chance is 1 and the matrix is full.
  std::bernoulli_distribution is_stored(std::min(1.0, per_row / static_cast<double>(columns)));
  for (T& element : matrix.elements) {
    // The first number is 1 to 9, so a stored element is never zero and can be told from an empty
    // place.
    if (is_stored(source)) element = make<T>(digit(source), digit(source) - 5);
  }
  return matrix;
}

// How a handle holds a matrix.
struct form {
  sparse::storage_format format = sparse::storage_format::csr;
  std::int32_t base = 0;
  std::int32_t layout = OZR_SPARSE_ROW_MAJOR;  // of blocks
  // The BSR forms below use 2. held_matrix divides the sizes of the model by it, so they must be
  // multiples.
  std::int64_t block_size = 1;
  bool has_gaps = false;  // lines lie apart and in any order, with ends of their own
  bool is_sorted = false;
};

// Every form, for matrices whose sizes are multiples of 2.
inline std::vector<form> all_forms() {
  using enum sparse::storage_format;
  // For each base one COO form, and with and without gaps one CSR, one CSC and two BSR forms: 1 +
  // 2 * 4 = 9, so 18 in all. COO gets no gaps, since its create call takes all entries up to a
  // count. None is sorted.
  std::vector<form> forms;
  for (const std::int32_t base : {0, 1}) {
    forms.push_back({coo, base});
    for (const bool has_gaps : {false, true}) {
      forms.push_back({csr, base, OZR_SPARSE_ROW_MAJOR, 1, has_gaps});
      forms.push_back({csc, base, OZR_SPARSE_ROW_MAJOR, 1, has_gaps});
      for (const std::int32_t layout : {OZR_SPARSE_ROW_MAJOR, OZR_SPARSE_COLUMN_MAJOR}) {
        forms.push_back({bsr, base, layout, 2, has_gaps});
      }
    }
  }
  return forms;
}

inline std::ostream& operator<<(std::ostream& out, const form& how) {
  // Indexed by the number of the format, so the order must follow the enumeration.
  constexpr const char* names[] = {"COO", "CSR", "CSC", "BSR"};
  return out << names[static_cast<int>(how.format)] << " from " << how.base
             << (how.has_gaps ? ", with gaps" : "")
             << (how.layout == OZR_SPARSE_COLUMN_MAJOR ? ", column-major" : "");
}

// A handle over arrays of the test's own. Entries of a line are in no order unless the form says so.
template <class T, class I>
class held_matrix {
 public:
  using call = calls<T, I>;

  // Lays the model out in the arrays line by line and creates the handle over them at the end. The
  // vectors must not grow after that, because a push_back could move the memory that the handle
  // was made over.
  held_matrix(const dense<T>& model, const form& how, unsigned seed = 1) : how(how) {
    std::mt19937 source(seed);
    const std::int64_t n = how.block_size;
    const bool by_columns = how.format == sparse::storage_format::csc;
    // A line is a row, a column for CSC, or a row of blocks for BSR: 14 rows in blocks of 2 make 7
    // lines.
    const std::int64_t lines = (by_columns ? model.columns : model.rows) / n;
    const std::int64_t width = (by_columns ? model.rows : model.columns) / n;
    std::vector<std::int64_t> order(lines);
    std::iota(order.begin(), order.end(), 0);
    // Lines are then written in a random order, so starts needn't rise from line to line and only
    // row_end tells where one stops.
    if (how.has_gaps) std::shuffle(order.begin(), order.end(), source);
    // Without gaps there is one more start than lines, and it closes the last line. With gaps each
    // line has its end in row_end.
    row_start.resize(lines + !how.has_gaps, how.base);
    row_end.resize(lines);
    for (const std::int64_t line : order) {
      if (how.has_gaps) add_gap();
      row_start[line] = static_cast<I>(col_index.size()) + how.base;
      std::vector<std::int64_t> indices;
      for (std::int64_t index = 0; index < width; ++index) {
        if (holds(model, by_columns ? index : line, by_columns ? line : index)) indices.push_back(index);
      }
      if (!how.is_sorted) std::shuffle(indices.begin(), indices.end(), source);
      for (const std::int64_t index : indices) {
        add_entry(model, by_columns ? index : line, by_columns ? line : index);
        col_index.push_back(static_cast<I>(index) + how.base);
        // COO needs the line of each entry, and tests read it to name the coordinates of an entry
        // in other forms.
        row_index.push_back(static_cast<I>(line) + how.base);
      }
      // Filled in every form, because store() goes by it even where the handle doesn't.
      row_end[line] = static_cast<I>(col_index.size()) + how.base;
    }
    if (!how.has_gaps) row_start[lines] = static_cast<I>(col_index.size()) + how.base;
    // Tests may refuse one request for memory; the next attempt gets through.
    if (create(model) == OZR_SPARSE_NO_MEMORY) create(model);
    EXPECT_NE(handle, nullptr);
  }
  // A copy would destroy the same handle twice, and the handle was made over the vectors of this
  // object.
  held_matrix(const held_matrix&) = delete;
  // Runs before the vectors are destroyed, so the arrays outlive the handle.
  ~held_matrix() { call::destroy(handle); }

  operator typename call::matrix *() const { return handle; }
  typename call::matrix* operator->() const { return handle; }

  // Writes other values into the arrays that the handle was made over.
  void store(const dense<T>& model) {
    // The pattern must stay: only elements that have an entry are written, and a new non-zero
    // elsewhere would be lost. Indices are read from the arrays again, so entries that have
    // changed places within their line still get their own values.
    const std::int64_t n = how.block_size;
    const bool by_rows = how.layout == OZR_SPARSE_ROW_MAJOR,
               by_columns = how.format == sparse::storage_format::csc;
    for (std::size_t line = 0; line < row_end.size(); ++line) {
      for (I p = row_start[line] - how.base; p < row_end[line] - how.base; ++p) {
        const std::int64_t index = col_index[p] - how.base, row = by_columns ? index : line,
                           column = by_columns ? line : index;
        for (std::int64_t i = 0; i < n * n; ++i) {
          // For n = 2 and i = 1 the place is row 0, column 1 of the block in row-major order, and
          // row 1, column 0 in column-major order.
          values[p * n * n + i] =
              model(row * n + (by_rows ? i / n : i % n), column * n + (by_rows ? i % n : i / n));
        }
      }
    }
  }

  form how;
  // For CSC the roles change: row_start and row_end bound columns, col_index holds rows and
  // row_index holds columns. For BSR they all count in blocks.
  std::vector<I> row_start, row_end, col_index, row_index;
  std::vector<T> values;
  typename call::matrix* handle = nullptr;

 private:
  bool holds(const dense<T>& model, std::int64_t row, std::int64_t column) const {
    const std::int64_t n = how.block_size;
    // One non-zero is enough for the whole block to be stored, with its zeros.
    for (std::int64_t i = 0; i < n * n; ++i) {
      if (model(row * n + i / n, column * n + i % n) != T{}) return true;
    }
    return false;
  }

  void add_entry(const dense<T>& model, std::int64_t row, std::int64_t column) {
    // Must place the elements in the same order as store() does.
    const std::int64_t n = how.block_size;
    const bool by_rows = how.layout == OZR_SPARSE_ROW_MAJOR;
    for (std::int64_t i = 0; i < n * n; ++i) {
      values.push_back(model(row * n + (by_rows ? i / n : i % n), column * n + (by_rows ? i % n : i / n)));
    }
  }

  void add_gap() {
    // An index outside the matrix and values of not-a-number: code that ignores row_end and runs
    // from one line into the next is likely to show it in its result.
    col_index.push_back(-100);
    row_index.push_back(-100);
    values.insert(values.end(), how.block_size * how.block_size, not_a_number<T>());
  }

  int create(const dense<T>& model) {
    using enum sparse::storage_format;
    const I rows = static_cast<I>(model.rows / how.block_size),
            columns = static_cast<I>(model.columns / how.block_size);
    // Lines without gaps end where the next one starts, so the ends are the starts moved up by one
    // place.
    I* const ends = how.has_gaps ? row_end.data() : row_start.data() + 1;
    switch (how.format) {
      case coo:
        // The count takes in all of col_index, which fits only because COO forms have no gaps.
        return call::create_coo(&handle, how.base, rows, columns, static_cast<I>(col_index.size()),
                                row_index.data(), col_index.data(), values.data());
      case csr:
        return call::create_csr(&handle, how.base, rows, columns, row_start.data(), ends, col_index.data(),
                                values.data());
      case csc:
        return call::create_csc(&handle, how.base, rows, columns, row_start.data(), ends, col_index.data(),
                                values.data());
      case bsr:
        return call::create_bsr(&handle, how.base, how.layout, rows, columns, static_cast<I>(how.block_size),
                                row_start.data(), ends, col_index.data(), values.data());
    }
    return OZR_SPARSE_INVALID;
  }
};

// What an export hands out. Arrays that are the caller's are freed with it.
template <class T, class I>
struct exported {
  // is_view starts at -1, which counts as true: if a failed export leaves it untouched, the
  // destructor frees nothing.
  I rows = -1, columns = -1, is_view = -1;
  I* row_start = nullptr;
  I* col_index = nullptr;
  T* values = nullptr;
  // Declared last, so that the call in its initialiser runs after the members above got their
  // start values. Declared first, those values would overwrite what the export had written.
  int status;

  exported(typename calls<T, I>::matrix* matrix, operation op)
      : status(calls<T, I>::export_csr(matrix, static_cast<int>(op), &rows, &columns, &row_start, &col_index,
                                       &values, &is_view)) {}
  // A copy would free the caller's arrays twice.
  exported(const exported&) = delete;
  ~exported() {
    if (is_view) return;
    ozr_serv_free(row_start);
    ozr_serv_free(col_index);
    ozr_serv_free(values);
  }
};

// Entries that stand for the same element are added up.
template <class T, class I>
dense<T> as_dense(std::int64_t rows, std::int64_t columns, const I* row_start, const I* col_index,
                  const T* values, std::int64_t base) {
  dense<T> result(rows, columns);
  for (std::int64_t row = 0; row < rows; ++row) {
    // Reads rows + 1 starts, so lines have to follow each other without gaps, as in what an export
    // hands out.
    for (std::int64_t p = row_start[row] - base; p < row_start[row + 1] - base; ++p) {
      result(row, col_index[p] - base) += values[p];
    }
  }
  return result;
}

// op(A) of any handle.
template <class T, class I>
dense<T> as_dense(typename calls<T, I>::matrix* matrix, operation op = operation::plain) {
  // Lives until the function returns, so its arrays are still there while they are copied into the
  // model.
  const exported<T, I> arrays(matrix, op);
  EXPECT_EQ(arrays.status, OZR_SPARSE_SUCCESS);
  if (arrays.status != OZR_SPARSE_SUCCESS) return {};
  // The export doesn't hand out a base, so it is read from the handle.
  return as_dense(arrays.rows, arrays.columns, arrays.row_start, arrays.col_index, arrays.values,
                  matrix->index_base);
}

}  // namespace ozr::test
