// Row by row products of two sparse matrices.
//
// A mark tells for each column where the row at work has it. Marks of earlier rows are lower than all of the
// current row, so they need no clearing. Rows are summed up in the order in which their columns appear, and
// ordered afterwards: the marks lead from each column back to its sum.
#include <algorithm>

#include "common/graph/kernels.h"
#include "common/workspace.h"
#include "ozr/types.h"
#include "platform/core/graph/index_sort.h"

namespace ozr_core::graph {
namespace {

using ozr::workspace;

// Multiplies sparse matrices in two passes: count_rows finds how many entries each row of C gets,
// and fill_rows writes its columns and values. The first leaves counts in c_pointers and the
// second reads row starts there, so the counts must be summed up in between. Both use marks, with
// a cell for each column of B, and both rely on every older mark being lower than those of the
// current row.
template <class P, class I>
void count_rows(i64 first, i64 end, const P* a_pointers, const I* a_indices, const P* b_pointers,
                const I* b_indices, P* c_pointers, i64* marks) {
  for (i64 row = first; row < end; ++row) {
    // Starting from 1 lets marks of 0 stand for columns not seen yet, even in row 0.
    const i64 mark = row + 1;
    P entries = 0;
    for (P k = a_pointers[row]; k < a_pointers[row + 1]; ++k) {
      const I inner = a_indices[k];
      for (P l = b_pointers[inner]; l < b_pointers[inner + 1]; ++l) {
        i64& last = marks[b_indices[l]];
        // Only a column's first appearance in the row counts: columns 4, 7, 4 give 2 entries.
        entries += last != mark;
        last = mark;
      }
    }
    // Stored one place on, so that a running sum turns the counts into row starts.
    // c_pointers[first] is not written here.
    c_pointers[row + 1] = entries;
  }
}

// Puts a row's columns into ascending order and takes the values along.
template <class I, class T>
class row_order {
 public:
  // Without memory for its longest row a matrix takes longer.
  explicit row_order(i64 longest) : columns_(longest), values_(longest) {}

  // marks[column] - first_mark is where each value stands.
  void operator()(I* columns, T* values, i64 entries, const i64* marks, i64 first_mark) const {
    constexpr i64 few = 24;
    // Short rows, and rows without scratch memory, are sorted with their values in place, which
    // needs no marks.
    if (entries < few || !columns_ || !values_) return order_in_place(columns, values, entries);
    sort_indices(columns, entries, columns_.data());
    std::copy_n(values, entries, values_.data());
    // The marks still hold the places from before the sort, so the values are fetched from the
    // copy. If column 7 has mark 121 and first_mark is 120, its value is values_[1].
    for (i64 k = 0; k < entries; ++k) values[k] = values_[marks[columns[k]] - first_mark];
  }

 private:
  // Entries move towards their places in ever shorter steps.
  static void order_in_place(I* columns, T* values, i64 entries) {
    // For 100 entries the steps are 50, 22, 9, 4 and 1. The last pass, with step 1, is a plain
    // insertion sort and completes the order whatever the earlier ones left.
    for (i64 step = entries < 24 ? 1 : entries / 2;; step = std::max<i64>(step * 4 / 9, 1)) {
      for (i64 k = step; k < entries; ++k) {
        const I column = columns[k];
        const T value = values[k];
        i64 to = k;
        // Larger columns move up by one step until the held pair fits. The first test keeps to -
        // step from going below 0.
        for (; to >= step && columns[to - step] > column; to -= step) {
          columns[to] = columns[to - step];
          values[to] = values[to - step];
        }
        columns[to] = column;
        values[to] = value;
      }
      if (step == 1) return;
    }
  }

  workspace<I> columns_;
  workspace<T> values_;
};

// reads_a and reads_b tell whose values take part; the values of a matrix that is not read count
// as 1 and its array is not touched.
template <class T, bool reads_a, bool reads_b, class P, class I, class V>
void fill_rows(i64 first, i64 end, const P* a_pointers, const I* a_indices, const V* a_values,
               const P* b_pointers, const I* b_indices, const V* b_values, const P* c_pointers, I* c_indices,
               T* c_values, i64* marks, i64 offset) {
  // One scratch space, sized for the longest row of the range, serves all of its rows.
  i64 longest = 0;
  for (i64 row = first; row < end; ++row) {
    longest = std::max<i64>(longest, c_pointers[row + 1] - c_pointers[row]);
  }
  const row_order<I, T> order(longest);
  for (i64 row = first; row < end; ++row) {
    // A mark is offset plus a place in C, so offset must lift the first row's marks above whatever
    // the array already holds. Later rows begin where earlier ones ended or beyond, and so get
    // higher marks.
    const i64 begin = c_pointers[row], first_mark = offset + begin;
    i64 next = begin;
    for (P k = a_pointers[row]; k < a_pointers[row + 1]; ++k) {
      const I inner = a_indices[k];
      const T factor = reads_a ? convert<T>(a_values[k]) : T{1};
      for (P l = b_pointers[inner]; l < b_pointers[inner + 1]; ++l) {
        const T product = reads_b ? plus_times<T>::multiply(factor, convert<T>(b_values[l])) : factor;
        i64& mark = marks[b_indices[l]];
        // A lower mark means that this row has not met the column: it gets the next free place,
        // and its mark remembers that place for later products.
        if (mark < first_mark) {
          mark = offset + next;
          c_indices[next] = b_indices[l];
          // If neither matrix is read, further products are passed over and the value stays 1,
          // which records only that the entry exists.
          c_values[next++] = product;
        } else if constexpr (reads_a || reads_b) {
          // Taking off the offset gives the place in C where the column's first product was put.
          T& sum = c_values[mark - offset];
          sum = plus_times<T>::add(sum, product);
        }
      }
    }
    order(c_indices + begin, c_values + begin, next - begin, marks, first_mark);
  }
}

}  // namespace

#define OZR_EXPORT_COUNT(p, i, v, kernel, operation)                                                         \
  OZR_API kernel OZR_GRAPH_NAME(operation, p, i, v);                                                         \
  void OZR_GRAPH_NAME(operation, p, i, v)(i64 first, i64 end, const void* a_pointers, const void* a_indices, \
                                          const void* b_pointers, const void* b_indices, void* c_pointers,   \
                                          i64* marks) {                                                      \
    count_rows(first, end, as<p>(a_pointers), as<i>(a_indices), as<p>(b_pointers), as<i>(b_indices),         \
               as<p>(c_pointers), marks);                                                                    \
  }
#define OZR_EXPORT_FILL(p, i, v, kernel, operation, T, reads_a, reads_b)                                    \
  OZR_API kernel OZR_GRAPH_NAME(operation, p, i, v);                                                        \
  void OZR_GRAPH_NAME(operation, p, i, v)(                                                                  \
      i64 first, i64 end, const void* a_pointers, const void* a_indices, const void* a_values,              \
      const void* b_pointers, const void* b_indices, const void* b_values, const void* c_pointers,          \
      void* c_indices, void* c_values, i64* marks, i64 offset) {                                            \
    fill_rows<T, reads_a, reads_b>(first, end, as<p>(a_pointers), as<i>(a_indices), as<v>(a_values),        \
                                   as<p>(b_pointers), as<i>(b_indices), as<v>(b_values), as<p>(c_pointers), \
                                   as<i>(c_indices), as<T>(c_values), marks, offset);                       \
  }
#define OZR_COUNTS(...) OZR_GRAPH_TYPES(OZR_EXPORT_COUNT, __VA_ARGS__)
#define OZR_FILLS(...) OZR_GRAPH_TYPES(OZR_EXPORT_FILL, __VA_ARGS__)
extern "C" {
OZR_GRAPH_GUSTAVSON_COUNTS(OZR_COUNTS)
OZR_GRAPH_GUSTAVSON_FILLS(OZR_FILLS)
}

}  // namespace ozr_core::graph
