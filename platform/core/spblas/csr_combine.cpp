// Sums and products of two CSR matrices, and the order of a row's entries. All indices count from 1.
//
// Results come in three ways. Request 1 asks for the sizes of the rows, and reads no values. Requests from 2
// on fill the rows that such a call has led to. Any other does everything, in `capacity` entries at most.
// info names the first row that doesn't fit, which is left empty with all that follow.
#include <algorithm>
#include <limits>

#include "common/element.h"
#include "common/sparse/row_sort.h"
#include "common/sparse/row_view.h"
#include "common/workspace.h"
#include "ozr/spblas.h"
#include "platform/core/sparse/row_merger.h"

namespace ozr_core::spblas {
namespace {

using ozr::workspace;

constexpr int no_memory = -2;  // the status that all sparse routines share

template <class T, class I>
struct csr_rows {
  const T* values;  // null when nobody asks for values
  const I* columns;
  const I* start;

  int64_t entries(int64_t rows) const { return rows > 0 ? start[rows] - start[0] : 0; }
  template <class Visit>
  void for_each(int64_t i, const Visit& visit) const {
    const int64_t end = start[i] - start[0];
    for (int64_t p = start[i - 1] - start[0]; p < end; ++p) visit(columns[p], values ? values[p] : T(0));
  }
  sparse_row<T, I> row(int64_t i) const {
    const int64_t first = start[i - 1] - start[0];
    return {columns + first, values ? values + first : nullptr, start[i] - start[i - 1]};
  }
  bool ascends(int64_t rows) const {
    const ozr::sparse::row_view<I> lines(rows, 0, start[0], start, columns);
    return ozr::sparse::follow<ozr::sparse::column_order::ascending>(lines, 0, rows);
  }
};

// The rows of op(A) for an m by n matrix A, in memory of their own.
template <class T, class I>
class transposed_rows {
 public:
  transposed_rows(const csr_rows<T, I>& a, int64_t m, int64_t n, bool conjugated)
      : start_(workspace<I>::zeroed(n + 2)),
        columns_(a.entries(m)),
        values_(a.values ? a.entries(m) : 0),
        rows_{a.values ? values_.data() : nullptr, columns_.data(), start_.data()} {
    if (!*this) return;
    // Place j + 1 first counts row j of the result, then tells where it starts. Filling the row moves that on
    // to where the next one starts, one place earlier: there row pointers belong.
    for (int64_t p = 0; p < a.entries(m); ++p) ++start_[a.columns[p] + 1];
    start_[0] = start_[1] = 1;
    for (int64_t j = 1; j <= n; ++j) start_[j + 1] += start_[j];
    for (int64_t i = 1; i <= m; ++i) {
      a.for_each(i, [&](int64_t j, T value) {
        const int64_t place = start_[j]++ - 1;
        columns_[place] = i;
        if (a.values) values_[place] = conjugated ? ozr::conjugate(value) : value;
      });
    }
  }
  explicit operator bool() const { return start_ && columns_ && values_; }
  const csr_rows<T, I>& operator*() const { return rows_; }

 private:
  workspace<I> start_, columns_;
  workspace<T> values_;
  csr_rows<T, I> rows_;
};

// Adds up one row after another. Each column stands once, also where its terms cancel.
template <class T, class I>
class row_sum {
 public:
  explicit row_sum(int64_t columns)
      : last_row_(workspace<I>::zeroed(columns + 1)), found_(columns), sums_(columns + 1) {}
  explicit operator bool() const { return last_row_ && found_ && sums_; }

  void start(int64_t row) {
    row_ = row;
    count_ = 0;
  }
  void add(int64_t column, T value) {
    if (last_row_[column] == row_) {
      sums_[column] += value;
    } else {
      last_row_[column] = row_;
      found_[count_++] = column;
      sums_[column] = value;
    }
  }
  int64_t count() const { return count_; }
  void sort() { std::sort(found_.data(), found_.data() + count_); }
  void copy_to(I* columns, T* values) const {
    for (int64_t p = 0; p < count_; ++p) {
      columns[p] = found_[p];
      values[p] = sums_[found_[p]];
    }
  }

 private:
  workspace<I> last_row_, found_;
  workspace<T> sums_;
  I row_ = 0;
  int64_t count_ = 0;
};

template <class T, class I>
struct result {
  I request, capacity;
  T* values;
  I* columns;
  I* start;

  bool sizes_only() const { return request == 1; }
  bool starts_given() const { return request > 1; }
  // Entries that there may be. The last row pointer is one more than that.
  int64_t most() const {
    constexpr int64_t countable = std::numeric_limits<I>::max() - int64_t{1};
    return sizes_only() ? countable : std::min<int64_t>(capacity, countable);
  }
  csr_rows<T, I> input(const T* a, const I* ja, const I* ia) const {
    return {sizes_only() ? nullptr : a, ja, ia};
  }

  I refuse(int64_t rows) const {
    if (!starts_given()) std::fill_n(start, rows + 1, I(1));
    return no_memory;
  }
};

// Forms all rows of C. form_row(i, place, room) returns how many entries row i has. It writes them to their place when
// they are no more than the room. Returns info.
template <class T, class I, class FormRow>
I form(const result<T, I>& c, int64_t rows, const FormRow& form_row) {
  int64_t used = 0;
  if (!c.starts_given()) c.start[0] = 1;
  for (int64_t i = 1; i <= rows; ++i) {
    if (c.starts_given()) used = c.start[i - 1] - c.start[0];
    const int64_t room = c.starts_given() ? c.start[i] - c.start[i - 1] : c.most() - used;
    const int64_t count = form_row(i, used, room);
    if (count > room) {
      if (!c.starts_given()) std::fill(c.start + i, c.start + rows + 1, c.start[i - 1]);
      return i;
    }
    used += count;
    if (!c.starts_given()) c.start[i] = used + 1;
  }
  return 0;
}

// The same with the terms that add_row(i, sum) supplies.
template <class T, class I, class AddRow>
I add_up(const result<T, I>& c, int64_t rows, int64_t columns, bool sorted, const AddRow& add_row) {
  row_sum<T, I> sum(columns);
  if (!sum) return c.refuse(rows);
  return form(c, rows, [&](int64_t i, int64_t place, int64_t room) {
    sum.start(i);
    add_row(i, sum);
    if (!c.sizes_only() && sum.count() <= room) {
      if (sorted) sum.sort();
      sum.copy_to(c.columns + place, c.values + place);
    }
    return sum.count();
  });
}

// C := A + beta B, with sorted rows.
template <class T, class I>
I add(const result<T, I>& c, int64_t rows, const csr_rows<T, I>& a, T beta, const csr_rows<T, I>& b) {
  if (rows > 0 && a.ascends(rows) && b.ascends(rows)) {
    row_merger<T, I> merger;
    const int64_t end = c.starts_given() ? c.start[rows] - c.start[0] : c.most();
    return form(c, rows, [&](int64_t i, int64_t place, int64_t room) {
      const sparse_row<T, I> left = b.row(i), right = a.row(i);
      // Rows to come may be written over.
      const bool surely_fits = left.length + right.length <= end - place;
      const int64_t count = c.sizes_only() || !surely_fits ? merger.count(left, right) : 0;
      if (c.sizes_only() || count > room) return count;
      return merger.add(left, right, beta, c.columns + place, c.values + place);
    });
  }
  int64_t columns = 0;
  for (const csr_rows<T, I>& terms : {a, b})
    for (int64_t p = 0; p < terms.entries(rows); ++p) columns = std::max<int64_t>(columns, terms.columns[p]);
  return add_up(c, rows, columns, true, [&](int64_t i, row_sum<T, I>& sum) {
    a.for_each(i, [&](int64_t j, T value) { sum.add(j, value); });
    b.for_each(i, [&](int64_t j, T value) { sum.add(j, beta * value); });
  });
}

// The same with op(B), for an n by m matrix B.
template <class T, class I>
I add_transposed(const result<T, I>& c, bool conjugated, int64_t m, int64_t n, const csr_rows<T, I>& a,
                 T beta, const csr_rows<T, I>& b) {
  const transposed_rows<T, I> op_b(b, n, m, conjugated);
  return op_b ? add(c, m, a, beta, *op_b) : c.refuse(m);
}

// C := A B, with k columns.
template <class T, class I>
I multiply(const result<T, I>& c, int64_t rows, int64_t k, const csr_rows<T, I>& a, const csr_rows<T, I>& b) {
  return add_up(c, rows, k, false, [&](int64_t i, row_sum<T, I>& sum) {
    a.for_each(i, [&](int64_t l, T factor) {
      b.for_each(l, [&](int64_t j, T value) { sum.add(j, factor * value); });
    });
  });
}

// The same with op(A), for an m by n matrix A.
template <class T, class I>
I multiply_transposed(const result<T, I>& c, bool conjugated, int64_t m, int64_t n, int64_t k,
                      const csr_rows<T, I>& a, const csr_rows<T, I>& b) {
  const transposed_rows<T, I> op_a(a, m, n, conjugated);
  return op_a ? multiply(c, n, k, *op_a, b) : c.refuse(n);
}

// Sums and plain products leave the sizes of the rows, not yet added up, to their caller.
template <class T, class I>
void leave_sizes(const result<T, I>& c, int64_t rows) {
  if (!c.sizes_only()) return;
  for (int64_t i = rows; i > 0; --i) c.start[i] -= c.start[i - 1];
}

// A dense C := op(A) B, by columns.
template <class T, class I>
void multiply_dense(bool transposed, bool conjugated, int64_t m, int64_t n, int64_t k,
                    const csr_rows<T, I>& a, const csr_rows<T, I>& b, T* c, int64_t ldc) {
  for (int64_t j = 0; j < k; ++j) std::fill_n(c + j * ldc, transposed ? n : m, T(0));
  for (int64_t i = 1; i <= m; ++i) {
    a.for_each(i, [&](int64_t l, T factor) {
      if (conjugated) factor = ozr::conjugate(factor);
      T* row = c + (transposed ? l : i) - 1;
      b.for_each(transposed ? i : l, [&](int64_t j, T value) { row[(j - 1) * ldc] += factor * value; });
    });
  }
}

template <class T, class I>
void sort_rows(int64_t rows, const I* start, I* columns, T* values) {
  for (int64_t i = 0; i < rows; ++i) {
    const int64_t first = start[i] - start[0];
    ozr::sparse::sort_row(columns + first, start[i + 1] - start[i],
                          ozr::sparse::companion<T>{values + first});
  }
}

}  // namespace
}  // namespace ozr_core::spblas

using namespace ozr_core::spblas;

// Arguments without a name are constants: how much work
// and memory a call may take is for the kernels to know.
#define OZR_DEFINE(p, T, w, I)                                                                               \
  OZR_API void ozr_spblas_##w##p##mcsradd_notr(                                                              \
      const I*, const I* m, const I* request, const I*, const T* a, const I* ja, const I* ia, const T* beta, \
      const T* b, const I* jb, const I* ib, T* c, I* jc, I* ic, const I* nzmax, I* info) {                   \
    const result<T, I> sum{*request, *nzmax, c, jc, ic};                                                     \
    *info = add(sum, *m, sum.input(a, ja, ia), *beta, sum.input(b, jb, ib));                                 \
    leave_sizes(sum, *m);                                                                                    \
  }                                                                                                          \
  OZR_API void ozr_spblas_##w##p##mcsradd_tr(const I* conjugated, const I* m, const I* n, const I* request,  \
                                             const I*, const T* a, const I* ja, const I* ia, const T* beta,  \
                                             const T* b, const I* jb, const I* ib, T* c, I* jc, I* ic,       \
                                             const I* nzmax, const I*, I* info) {                            \
    const result<T, I> sum{*request, *nzmax, c, jc, ic};                                                     \
    *info = add_transposed(sum, *conjugated, *m, *n, sum.input(a, ja, ia), *beta, sum.input(b, jb, ib));     \
    leave_sizes(sum, *m);                                                                                    \
  }                                                                                                          \
  OZR_API void ozr_spblas_##w##p##mcsr_notr(const I*, const I* m, const I* k, const I* request, const I*,    \
                                            const T* a, const I* ja, const I* ia, const T* b, const I* jb,   \
                                            const I* ib, T* c, I* jc, I* ic, const I* nzmax, const I*,       \
                                            const I*, I* info) {                                             \
    const result<T, I> product{*request, *nzmax, c, jc, ic};                                                 \
    *info = multiply(product, *m, *k, product.input(a, ja, ia), product.input(b, jb, ib));                   \
    leave_sizes(product, *m);                                                                                \
  }                                                                                                          \
  OZR_API void ozr_spblas_##w##p##multcsr_tr(const I* conjugated, const I* m, const I* n, const I* k,        \
                                             const I* request, const I*, const T* a, const I* ja,            \
                                             const I* ia, const T* b, const I* jb, const I* ib, T* c, I* jc, \
                                             I* ic, const I* nzmax, I* info) {                               \
    const result<T, I> product{*request, *nzmax, c, jc, ic};                                                 \
    *info = multiply_transposed(product, *conjugated, *m, *n, *k, product.input(a, ja, ia),                  \
                                product.input(b, jb, ib));                                                   \
  }                                                                                                          \
  OZR_API void ozr_spblas_##w##p##multcsr_trom(                                                              \
      const I* conjugated, const I* m, const I* n, const I* k, const I* request, const I*, const I* block,   \
      const T* a, const I* ja, const I* ia, const T* b, const I* jb, const I* ib, T* c, I* jc, I* ic,        \
      const I* nzmax, const int32_t*, I* info) {                                                             \
    ozr_spblas_##w##p##multcsr_tr(conjugated, m, n, k, request, block, a, ja, ia, b, jb, ib, c, jc, ic,      \
                                  nzmax, info);                                                              \
  }                                                                                                          \
  OZR_API void ozr_spblas_##w##p##csrmultd_ker(const I*, const I*, const I* m, const I* k, const T* a,       \
                                               const I* ja, const I* ia, const T* b, const I* jb,            \
                                               const I* ib, T* c, const I* ldc) {                            \
    multiply_dense(false, false, *m, 0, *k, csr_rows<T, I>{a, ja, ia}, csr_rows<T, I>{b, jb, ib}, c, *ldc);  \
  }                                                                                                          \
  OZR_API void ozr_spblas_##w##p##csrmultd_ker_t(const I* conjugated, const I* m, const I* n, const I* k,    \
                                                 const T* a, const I* ja, const I* ia, const T* b,           \
                                                 const I* jb, const I* ib, T* c, const I* ldc) {             \
    multiply_dense(true, *conjugated, *m, *n, *k, csr_rows<T, I>{a, ja, ia}, csr_rows<T, I>{b, jb, ib}, c,   \
                   *ldc);                                                                                    \
  }                                                                                                          \
  OZR_API void ozr_spblas_##w##p##sortrow(const I*, const I* rows, const I* start, I* columns, T* values) {  \
    sort_rows(*rows, start, columns, values);                                                                \
  }

extern "C" {
OZR_FOR_ALL_WIDTHS(OZR_DEFINE)
}
