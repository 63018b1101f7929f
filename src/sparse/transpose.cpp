/*
 * Turns the lines of a sparse matrix into those of its transpose and keeps the result on the
 * matrix handle. One routine works on plain arrays: it counts the entries of each new line, sets
 * the row starts and then moves indices and values. The handle functions build a transposed
 * storage on first use and later renew just its values when the matrix has changed. Complex
 * storages can hold a plain and a conjugated value array with the same positions, and either is
 * made from the other on demand.
 */
#include "src/sparse/transpose.h"

#include <algorithm>
#include <utility>

#include "common/element.h"
#include "src/runtime/transposition.h"
#include "src/sparse/values.h"

namespace ozr::sparse {
namespace {

// Element (r, c) of a block becomes element (c, r). That swap is the same in both block layouts.
template <class T>
void transpose_block(const T* from, T* to, std::int64_t block_size, bool conjugated) {
  // `from` and `to` must not overlap, since elements are written before their mirror images are
  // read. In a 2 x 2 block, element 1 goes to place 2.
  for (std::int64_t r = 0; r < block_size; ++r) {
    for (std::int64_t c = 0; c < block_size; ++c) {
      const T element = from[r * block_size + c];
      to[c * block_size + r] = conjugated ? conjugate(element) : element;
    }
  }
}

}  // namespace

template <class I, class T>
status transpose_arrays(const row_view<I>& lines, const T* values, bool conjugated, repeated_entries repeated,
                        std::int64_t parts, line_arrays<I, T>& result) {
  const std::int64_t entries = lines.total(), size = lines.entry_size;
  const transposition<I, row_view<I>> places(lines, entries, parts);
  // The transpose has one line for each column of the source. Without source values just the
  // pattern is allocated.
  if (!places || !result.allocate(lines.width, entries, size, values != nullptr)) return status::no_memory;
  // Counting also finds indices outside the matrix, so it has to succeed before anything is moved.
  // On failure `result` is allocated but not filled.
  if (!places.count_entries()) return status::invalid;
  places.assign(result.row_start.data());

  const auto move_entries = [&](const auto& move_value) {
    places.move_entries(repeated == repeated_entries::reversed,
                        [&](std::int64_t from, std::int64_t to, std::int64_t line) {
                          result.col_index[to] = static_cast<I>(line + lines.base);
                          move_value(from, to);
                        });
  };
  T* const moved = result.values.data();
  // The way of moving a value is chosen once, outside the loop over the entries. The last case
  // also conjugates single elements, as blocks of size 1.
  if (!values) {
    move_entries([](std::int64_t, std::int64_t) {});
  } else if (size == 1 && !conjugated) {
    move_entries([=](std::int64_t from, std::int64_t to) { moved[to] = values[from]; });
  } else {
    move_entries([=](std::int64_t from, std::int64_t to) {
      transpose_block(values + from * size, moved + to * size, lines.block_size, conjugated);
    });
  }
  return status::success;
}

namespace {

// Makes one of the two value arrays of a complex storage from the other. One that is there stays, or gets the
// new values.
template <class T, class I>
status complete_values(storage_format format, storage<I>& matrix, bool conjugated, bool renews = false) {
  // A reference to the storage's own pointer, so the array allocated below belongs to the storage
  // at once. Conjugating twice gives the original back, which lets one loop serve both directions.
  void*& wanted = conjugated ? matrix.conj_values : matrix.values;
  const T* const other = static_cast<const T*>(conjugated ? matrix.values : matrix.conj_values);
  if ((wanted && !renews) || !other) return status::success;  // or a pattern
  const row_view<I> lines(format, matrix);
  // Both arrays have the same positions. What lies before the first line isn't the matrix's.
  const std::int64_t count = lines.total() * lines.entry_size;
  // Positions count from the start of the array, so the new one gets the same gap in front. If the
  // first line begins at 5 and there are 10 single entries, 15 elements are allocated and 5 to 14
  // are written.
  const std::int64_t first = count > 0 ? lines.begin(0) * lines.entry_size : 0;
  if (!wanted) wanted = storage_array<T>(first + count).release_to_owner();
  if (!wanted) return status::no_memory;
  for_row_ranges(count, transfer_time<T>(2 * count), [&](std::int64_t begin, std::int64_t end) {
    std::transform(other + first + begin, other + first + end, static_cast<T*>(wanted) + first + begin,
                   conjugate<T>);
  });
  return status::success;
}

template <class T, class I>
status build_transposed(handle<I>& matrix, operation op) {
  const storage<I>& own = *matrix.storage;
  // For real elements a conjugated transpose is a plain one, and its values stay in `values`.
  const bool conjugated = is_complex<T> && op == operation::conj_transposed;
  record_owner<storage<I>> transposed = new_storage<I>();
  if (!transposed) return status::no_memory;
  line_arrays<I, T> arrays;
  const status built = transpose_arrays(row_view<I>(matrix), static_cast<const T*>(own.values), conjugated,
                                        repeated_entries::reversed, budgeted_threads, arrays);
  if (built != status::success) return built;

  install_arrays(*transposed, arrays);
  // The conjugated values move to `conj_values` and leave `values` empty. renew_transposed later
  // tells from this which of the two arrays was made.
  if (conjugated) std::swap(transposed->values, transposed->conj_values);
  transposed->sorted = 1;
  transposed->rows = own.columns;
  transposed->columns = own.rows;
  transposed->index_base = own.index_base;
  transposed->block_size = 1;
  if (matrix.format == storage_format::bsr) {
    transposed->block_size = own.block_size;
    transposed->block_layout = own.block_layout;
    // The code combines layout and index base: layout 1 with base 1 gives 0, layout 1 with base 0
    // gives 1.
    transposed->layout_code = own.block_size > 1 ? own.block_layout ^ own.index_base : 0;
  }
  const row_view<I> lines(matrix.format, *transposed);
  transposed->nnz = static_cast<I>(lines.total());
  // The handle gets the storage as the last step. After an earlier failure it is unchanged and the
  // owner frees what was made.
  matrix.transposed_storage = transposed.release();
  return status::success;
}

// Copies the values again into the arrays that are there: callers may look at them.
template <class T, class I>
status renew_transposed(handle<I>& matrix) {
  storage<I>& kept = *matrix.transposed_storage;
  // A pattern has neither array and counts as conjugated here. That does no harm, because no
  // values are then made or copied.
  const bool conjugated = !kept.values, has_both = kept.values && kept.conj_values;
  line_arrays<I, T> arrays;
  const status built = transpose_arrays(row_view<I>(matrix), static_cast<const T*>(matrix.storage->values),
                                        conjugated, repeated_entries::reversed, budgeted_threads, arrays);
  if (built != status::success) return built;
  if (arrays.values) {
    std::copy(arrays.values.begin(), arrays.values.end(),
              static_cast<T*>(conjugated ? kept.conj_values : kept.values));
  }
  // If both arrays are there, `values` was renewed above and the conjugated ones are now
  // overwritten from it.
  return has_both ? complete_values<T>(matrix.format, kept, true, true) : status::success;
}

}  // namespace

template <class I>
status ensure_transposed(handle<I>& matrix, operation op) {
  if (!has_lines(matrix.format)) return status::unsupported;
  if (!matrix.storage) return status::failed;
  return with_value_type(matrix.elements, status::unsupported, [&]<class T>() {
    if (!matrix.transposed_storage || is_outdated(matrix, transposed_copy)) {
      const status made =
          matrix.transposed_storage ? renew_transposed<T>(matrix) : build_transposed<T>(matrix, op);
      if (made != status::success) return made;
      // Marked only after success, so a failed renewal is tried again by the next call.
      mark_renewed(matrix, transposed_copy);
    }
    if (!is_complex<T> || op == operation::plain) return status::success;
    // The storage may hold just the other kind: after a first call for the conjugated transpose, a
    // call for the transposed one makes `values` from `conj_values`.
    return complete_values<T>(matrix.format, *matrix.transposed_storage, op == operation::conj_transposed);
  });
}

template <class T, class I>
status ensure_conjugated(handle<I>& matrix) {
  // The handle must have its storage, which isn't checked here. Conjugated values that are
  // outdated are overwritten in place.
  const status made =
      complete_values<T>(matrix.format, *matrix.storage, true, is_outdated(matrix, conjugated_copy));
  if (made == status::success) mark_renewed(matrix, conjugated_copy);
  return made;
}

// These are instantiated per element type. ensure_transposed needs only the index width, as it
// finds the element type from the handle.
#define OZR_INSTANTIATE_ARRAYS(p, T, w, I)                                                             \
  template status transpose_arrays(const row_view<I>&, const T*, bool, repeated_entries, std::int64_t, \
                                   line_arrays<I, T>&);                                                \
  template status ensure_conjugated<T>(handle<I>&);
OZR_FOR_ALL_SPARSE(OZR_INSTANTIATE_ARRAYS)
#define OZR_INSTANTIATE(w, I) template status ensure_transposed(handle<I>&, operation);
OZR_FOR_BOTH_WIDTHS(OZR_INSTANTIATE)

}  // namespace ozr::sparse

// The values are read anew first, so that ensure_transposed can see that a kept transpose is
// outdated.
#define OZR_EXPORT(w, I)                                                                     \
  int ozr_sparse_transposeMatrix_##w(ozr_sparse_matrix_##w* matrix, int32_t op) {            \
    if (!matrix) return OZR_SPARSE_NULL_ARGUMENT;                                            \
    ozr::sparse::read_values_anew<I>(*matrix);                                               \
    return static_cast<int>(ozr::sparse::ensure_transposed<I>(*matrix, ozr::operation{op})); \
  }
OZR_FOR_BOTH_WIDTHS(OZR_EXPORT)
