// Products of two sparse matrices at the places that a pattern names: a dot product for each.
//
// A row of A is spread out over a line as long as its indices reach, and the columns of B are run past it. A
// column much longer than the row is searched instead; without memory for the line, every column is.
#include <algorithm>

#include "common/graph/kernels.h"
#include "common/workspace.h"
#include "ozr/types.h"

namespace ozr_core::graph {
namespace {

using ozr::workspace;

// Computes the values of C only at the places its pattern names. fill_pattern goes through the
// rows of C, has row_of_a take up the same row of A, and asks it for a dot product with each
// column of B that c_indices lists. move_to must come before times, which reads the row's range
// and the line it filled. Each dot carries its sum and whether an index was shared, and the latter
// decides what is dropped.
template <class P, class I, class V>
struct sparse_lines {
  const P* pointers;
  const I* indices;
  const V* values;  // null when they are ignored

  sparse_lines(const void* pointers, const void* indices, const void* values)
      : pointers(static_cast<const P*>(pointers)),
        indices(static_cast<const I*>(indices)),
        values(static_cast<const V*>(values)) {}

  template <class T>
  T value(i64 entry) const {
    // Without values each entry counts as 1, so a sum of products becomes the number of shared
    // indices.
    return values ? convert<T>(values[entry]) : T{1};
  }
};

template <class T>
struct dot {
  T sum = 0;
  // Kept apart from the sum, which can be 0 even with shared indices: 1 * 1 + 1 * (-1) is 0, yet
  // the entry is met and is not dropped.
  bool met = false;  // whether the row and the column share an index
};

template <class T, class P, class I, class V>
class row_of_a {
  using lines = sparse_lines<P, I, V>;

 public:
  row_of_a(const lines& a, i64 width)
      : a_(a), width_(width), listed_(workspace<bl>::zeroed(width)), values_(workspace<T>::zeroed(width)) {
    // Both lines or neither: after this, a test of listed_ alone tells whether values_ can be used
    // too.
    if (!values_) listed_ = {};
  }
  ~row_of_a() { sweep(); }

  void move_to(i64 row) {
    // This has to happen before begin_ and end_ change, as it clears by the old row's indices. At
    // first both are 0 and nothing is cleared.
    sweep();
    begin_ = a_.pointers[row];
    end_ = a_.pointers[row + 1];
    if (!listed_) return;
    for (i64 k = begin_; k < end_; ++k) {
      listed_[a_.indices[k]] = 1;
      // Old values are not cleared, since values_ is read only where listed_ is set. A row must
      // not name an index twice: here the later value replaces the earlier, while search would add
      // both.
      values_[a_.indices[k]] = a_.template value<T>(k);
    }
  }

  // With the entries [begin, end) of b, a column.
  dot<T> times(const lines& b, i64 begin, i64 end) const {
    constexpr i64 much_longer = 16;
    // A row of 3 entries is spread against columns of up to 48 entries, and a column of 49 is
    // searched. An empty row sends a column with entries to search, whose loop then ends at once.
    if (!listed_ || end - begin > much_longer * (end_ - begin_)) return search(b, begin, end);
    if (!b.values && !a_.values) return count(b, begin, end);
    dot<T> result;
    for (i64 k = begin; k < end; ++k) {
      const I index = b.indices[k];
      // The width is tested first, because the line has no cell for larger indices. No entry of
      // the row can match those.
      if (index >= width_ || !listed_[index]) continue;
      result.met = true;
      result.sum =
          plus_times<T>::add(result.sum, plus_times<T>::multiply(values_[index], b.template value<T>(k)));
    }
    return result;
  }

 private:
  dot<T> count(const lines& b, i64 begin, i64 end) const {
    i64 shared = 0;
    for (i64 k = begin; k < end; ++k) shared += b.indices[k] < width_ && listed_[b.indices[k]];
    // met comes from the count before its conversion, so it does not depend on what T can hold.
    return {convert<T>(shared), shared != 0};
  }

  dot<T> search(const lines& b, i64 begin, i64 end) const {
    dot<T> result;
    const I *from = b.indices + begin, *const last = b.indices + end;
    for (i64 k = begin_; k < end_; ++k) {
      // Each search goes on from where the last one stopped, which needs ascending indices in both
      // the row and the column. For a row {2, 5} and a column {1, 5, 9}, the search for 2 stops at
      // 5, and the search for 5 finds it there.
      from = std::lower_bound(from, last, a_.indices[k]);
      // The rest of the column is below this index, and the row's later indices are larger still.
      if (from == last) break;
      if (*from != a_.indices[k]) continue;
      result.met = true;
      result.sum = plus_times<T>::add(
          result.sum,
          plus_times<T>::multiply(a_.template value<T>(k), b.template value<T>(from - b.indices)));
    }
    return result;
  }

  // Clears only the cells the row has set, so the cost follows the row's entries and not the
  // width.
  void sweep() {
    if (!listed_) return;
    for (i64 k = begin_; k < end_; ++k) listed_[a_.indices[k]] = 0;
  }

  // Only a reference, so the matrix must outlive this object.
  const lines& a_;
  i64 begin_ = 0, end_ = 0;
  i64 width_;
  workspace<bl> listed_;
  workspace<T> values_;
};

// The entries of row i of C stand from c_pointers[i] - c_start on.
template <class T, class P, class I, class V>
i64 fill_pattern(i64 first, i64 end, const sparse_lines<P, I, V>& a, const sparse_lines<P, I, V>& b,
                 const P* c_pointers, i64 c_start, I* c_indices, T* c_values, bool valued_mask, bool drop) {
  // One past the largest index in the rows that will be used. The loop below must skip the same
  // rows as this one, because move_to writes to the line without testing the width.
  i64 width = 0;
  for (i64 row = first; row < end; ++row) {
    if (c_pointers[row] == c_pointers[row + 1]) continue;
    for (P k = a.pointers[row]; k < a.pointers[row + 1]; ++k) width = std::max<i64>(width, a.indices[k] + 1);
  }
  row_of_a<T, P, I, V> line(a, width);

  constexpr i64 ahead = 8;  // columns are asked for before their turn: each stands somewhere else in memory
  // The last entry of the range caps the look ahead, so that c_indices is not read past its end.
  const i64 last = c_pointers[end] - c_start - 1;
  i64 dropped = 0;
  for (i64 row = first; row < end; ++row) {
    if (c_pointers[row] == c_pointers[row + 1]) continue;
    line.move_to(row);
    for (i64 k = c_pointers[row] - c_start; k < c_pointers[row + 1] - c_start; ++k) {
      // The index read here is at k or later, so it has not yet been replaced by the -1 below.
      __builtin_prefetch(b.indices + b.pointers[c_indices[std::min(k + ahead, last)]]);
      const I j = c_indices[k];
      dot<T> entry;
      // With a valued mask, c_values holds the mask until the sum overwrites it. At a 0 nothing is
      // multiplied: the entry keeps sum 0 and met false, and so can be dropped.
      if (!valued_mask || c_values[k] != 0) entry = line.times(b, b.pointers[j], b.pointers[j + 1]);
      c_values[k] = entry.sum;
      if (drop && !entry.met) {
        // Dropped entries are only marked and counted. The others keep their places, and
        // c_pointers is unchanged.
        c_indices[k] = -1;
        ++dropped;
      }
    }
  }
  return dropped;
}

}  // namespace

// mask_values is only tested for null: the mask itself is read from c_values. With c_start 0 the
// pointers index the arrays of C directly.
#define OZR_EXPORT_MASKED(p, i, v, kernel, operation, T)                                                   \
  OZR_API kernel OZR_GRAPH_NAME(operation, p, i, v);                                                       \
  i64 OZR_GRAPH_NAME(operation, p, i, v)(                                                                  \
      i64 first, i64 end, const void* mask_values, const void* a_pointers, const void* a_indices,          \
      const void* a_values, const void* b_pointers, const void* b_indices, const void* b_values,           \
      const void* c_pointers, void* c_indices, void* c_values, i32 drop) {                                 \
    return fill_pattern<T, p, i, v>(first, end, {a_pointers, a_indices, a_values},                         \
                                    {b_pointers, b_indices, b_values}, as<p>(c_pointers), 0,               \
                                    as<i>(c_indices), as<T>(c_values), mask_values != nullptr, drop != 0); \
  }
// C shares the row pointers of A, while its arrays begin at the entries of row first. If
// pointers[first] is 100, a row from 100 to 103 fills places 0 to 2. Null values for both matrices
// lead times to count.
#define OZR_EXPORT_ALIASED(p, i, v, kernel, operation, T, reads_matrices, reads_mask)                       \
  OZR_API kernel OZR_GRAPH_NAME(operation, p, i, v);                                                        \
  i64 OZR_GRAPH_NAME(operation, p, i, v)(i64 first, i64 end, const void* a_pointers, const void* a_indices, \
                                         const void* a_values, const void* b_pointers,                      \
                                         const void* b_indices, const void* b_values, void* c_indices,      \
                                         void* c_values, i32 drop) {                                        \
    const p* const pointers = as<p>(a_pointers);                                                            \
    return fill_pattern<T, p, i, v>(                                                                        \
        first, end, {a_pointers, a_indices, reads_matrices ? a_values : nullptr},                           \
        {b_pointers, b_indices, reads_matrices ? b_values : nullptr}, pointers, pointers[first],            \
        as<i>(c_indices), as<T>(c_values), reads_mask, drop != 0);                                          \
  }
#define OZR_MASKED(...) OZR_GRAPH_TYPES(OZR_EXPORT_MASKED, __VA_ARGS__)
#define OZR_ALIASED(...) OZR_GRAPH_TYPES(OZR_EXPORT_ALIASED, __VA_ARGS__)
extern "C" {
OZR_GRAPH_MASKED_DOTS(OZR_MASKED)
OZR_GRAPH_ALIASED_DOTS(OZR_ALIASED)
}

}  // namespace ozr_core::graph
