// The strict triangle is picked from the rows by comparing column and row, transposed, and joined with its
// mirror image around the diagonal. Each step works on rows of its own, so the copy is the same for any
// number of threads.
#include "src/sparse/triangle.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <functional>
#include <numeric>

#include "common/element.h"
#include "common/sparse/row_sort.h"
#include "src/runtime/transposition.h"
#include "src/sparse/diagonal.h"
#include "src/sparse/storage.h"
#include "src/sparse/transpose.h"
#include "src/sparse/values.h"

namespace ozr::sparse {
namespace {

// The view borrows the arrays, which have to outlive it. Its base is 0 because pick_triangle
// stores indices from 0, whatever the base of the matrix was.
template <class I, class T>
row_view<I> view_of(const line_arrays<I, T>& arrays, const row_view<I>& like) {
  row_view<I> view(like.lines, like.width, 0, arrays.row_start.data(), arrays.col_index.data());
  view.block_size = like.block_size;
  view.entry_size = like.entry_size;
  return view;
}

// Of a step that looks at all entries, and copies what belongs to it.
template <class T, class I>
work_time step_time(const row_view<I>& rows) {
  return 2 * element_time<T>(rows);
}

// The strict triangle, with indices from 0 and sorted rows.
template <class I, class T>
bool pick_triangle(const row_view<I>& rows, const T* values, bool lower, line_arrays<I, T>& picked) {
  // rows.column(p) is compared with a row number from 0, so the test holds for either index base.
  // Diagonal entries belong to neither triangle.
  const auto belongs = [&](std::int64_t row, std::int64_t p) {
    return lower ? rows.column(p) < row : rows.column(p) > row;
  };
  workspace<I> length(rows.lines);
  if (!length) return false;
  for_row_ranges(rows.lines, index_time(rows), [&](std::int64_t begin, std::int64_t end) {
    for (std::int64_t row = begin; row < end; ++row) {
      I count = 0;
      // Counting comes first so that each row knows its place in the result before the rows are
      // copied in parallel.
      for (std::int64_t p = rows.begin(row); p < rows.end(row); ++p) count += belongs(row, p);
      length[row] = count;
    }
  });
  const std::int64_t entries = std::accumulate(length.begin(), length.end(), std::int64_t{0});
  const std::int64_t size = rows.entry_size;
  if (!picked.allocate(rows.lines, entries, size, values != nullptr)) return false;
  picked.row_start[0] = 0;
  // Lengths 2, 0, 3 become row starts 0, 2, 2, 5.
  std::partial_sum(length.begin(), length.end(), picked.row_start.data() + 1);

  for_row_ranges(rows.lines, step_time<T>(rows), [&](std::int64_t begin, std::int64_t end) {
    for (std::int64_t row = begin; row < end; ++row) {
      // The row starts are final by now, and the same test as in the count picks the entries. A
      // row therefore fills exactly its own range and threads don't meet.
      const std::int64_t first = picked.row_start[row];
      std::int64_t to = first;
      for (std::int64_t p = rows.begin(row); p < rows.end(row); ++p) {
        if (!belongs(row, p)) continue;
        picked.col_index[to] = static_cast<I>(rows.column(p));
        if (values) std::copy_n(values + p * size, size, picked.values.data() + to * size);
        ++to;
      }
      I* const columns = picked.col_index.data() + first;
      if (values) {
        // Values travel with their column indices, a whole block of `size` elements at a time.
        sort_row(columns, length[row], companion<T>{picked.values.data() + first * size, size});
      } else {
        sort_row(columns, length[row]);
      }
    }
  });
  return true;
}

// The diagonal entry of a row, with those that the row repeats added up. False, and zeros, when it
// stores none.
template <class I, class T>
bool add_diagonal_entries(const row_view<I>& rows, const T* values, std::int64_t row, T* sum) {
  // `sum` may be null when there are no values. Diagonal entries 2 and 3 in one row give 5.
  const std::int64_t size = rows.entry_size;
  if (values) std::fill_n(sum, size, T{});
  bool found = false;
  for (std::int64_t p = rows.begin(row); p < rows.end(row); ++p) {
    if (rows.column(p) != row) continue;
    found = true;
    if (values) std::transform(sum, sum + size, values + p * size, sum, std::plus<>());
  }
  return found;
}

// Which elements of a diagonal block count, by the place (i, j) that is i * block_size + j: those with i > j,
// or those with i < j. The others are their mirror images.
template <class I>
bool counts_below(const storage<I>& matrix, bool lower) {
  // In layout 0, place (i, j) is row i and column j, so i > j is the lower part. In the other
  // layout the same place is row j and column i, and the answer turns round.
  return lower == (matrix.block_layout == 0);
}

// Overwrites the half that doesn't count with the mirrored other half. In a 2 x 2 block with
// `below` set, element 2 goes through `mirror` to place 1. The block's own diagonal isn't touched,
// and blocks of size 1 stay as they are.
template <class T, class Mirror>
void complete_block(T* block, std::int64_t n, bool below, const Mirror& mirror) {
  for (std::int64_t i = 0; i < n; ++i) {
    for (std::int64_t j = 0; j < i; ++j) {
      T& left = block[i * n + j];
      T& right = block[j * n + i];
      (below ? right : left) = mirror(below ? left : right);
    }
  }
}

template <class T, class I>
status build_triangle(const handle<I>& matrix, bool lower, record_owner<storage<I>>& result) {
  const storage<I>& own = *matrix.storage;
  const row_view<I> rows(matrix);
  const std::int64_t n = rows.lines, size = rows.entry_size;
  // A matrix without entries is none without values.
  static constexpr T none{};
  // Without entries a null value array doesn't mean a pattern: any non-null pointer makes the
  // steps below allocate values, and the diagonal is filled with zeros. With entries, null values
  // do mean a pattern.
  const T* const values = own.values || rows.total() > 0 ? static_cast<const T*>(own.values) : &none;

  line_arrays<I, T> picked, mirrored, joined;
  if (!pick_triangle(rows, values, lower, picked)) return status::no_memory;
  // The mirror image is transposed without conjugation even for complex elements, since this copy
  // is the symmetric one. hermitian_values conjugates later, in an array of its own.
  const status transposed = transpose_arrays(view_of(picked, rows), picked.values.data(), false,
                                             repeated_entries::in_stored_order, budgeted_threads, mirrored);
  if (transposed != status::success) return transposed;

  // Each strict entry appears twice, and every row gets exactly one diagonal entry, stored in the
  // matrix or not. A 3 x 3 matrix with 2 strict entries gives 7.
  const std::int64_t entries = 2 * std::int64_t{picked.row_start[n]} + n;
  record_owner<storage<I>> copy = new_storage<I>();
  workspace<I> diag_pos(n);
  if (!copy || !diag_pos || !joined.allocate(n, entries, size, values != nullptr)) return status::no_memory;
  const line_arrays<I, T>& left = lower ? picked : mirrored;
  const line_arrays<I, T>& right = lower ? mirrored : picked;
  for (std::int64_t row = 0; row <= n; ++row) {
    // Ahead of a row lie the left and right parts of the earlier rows and one diagonal entry for
    // each of them. With 1 and 3 entries before row 2, it starts at 6.
    joined.row_start[row] = static_cast<I>(left.row_start[row] + right.row_start[row] + row);
  }
  std::atomic<std::int64_t> missing{0};
  for_row_ranges(n, step_time<T>(rows), [&](std::int64_t begin, std::int64_t end) {
    // Counted locally and added once per range, so threads don't contend for the shared counter at
    // every row.
    std::int64_t own_missing = 0;
    for (std::int64_t row = begin; row < end; ++row) {
      std::int64_t to = joined.row_start[row];
      const auto append = [&](const line_arrays<I, T>& from) {
        const std::int64_t first = from.row_start[row], length = from.row_start[row + 1] - first;
        std::copy_n(from.col_index.data() + first, length, joined.col_index.data() + to);
        if (values)
          std::copy_n(from.values.data() + first * size, length * size, joined.values.data() + to * size);
        to += length;
      };
      // Left part, diagonal, right part: both parts are sorted, so this order leaves the whole row
      // sorted without another sort.
      append(left);
      // The position of the diagonal splits the row into its two triangles. has_same_values and
      // hermitian_values rely on it.
      diag_pos[row] = static_cast<I>(to);
      joined.col_index[to] = static_cast<I>(row);
      T* const block = values ? joined.values.data() + to * size : nullptr;
      // Zeros are written for a row that stores no diagonal, so its entry in the copy has a
      // defined value.
      own_missing += !add_diagonal_entries(rows, values, row, block);
      if (values) complete_block(block, rows.block_size, counts_below(own, lower), std::identity());
      ++to;
      append(right);
    }
    missing.fetch_add(own_missing, std::memory_order_relaxed);
  });

  install_arrays(*copy, joined);
  copy->sorted = 1;
  copy->rows = own.rows;
  copy->columns = own.columns;
  copy->nnz = static_cast<I>(entries);
  copy->block_size = static_cast<I>(rows.block_size);
  if (matrix.format == storage_format::bsr) copy->block_layout = copy->layout_code = own.block_layout;
  copy->diagonal->analysed = 1;
  copy->diagonal->diag_pos = diag_pos.release_to_owner();
  // All the diagonal entries that were added hold 0 at this point, so both counts are equal.
  copy->diagonal->missing_count = copy->diagonal->zero_count = static_cast<I>(missing.load());
  lend_diagonal_values(own, copy.get());
  // `result` is set only when everything has succeeded.
  result = std::move(copy);
  return status::success;
}

// Whether the copy has the values that the matrix has now: comparing them takes a tenth of the time of another copy.
// Rows in no order and blocks count as changed.
template <class T, class I>
bool has_same_values(const handle<I>& matrix, bool lower, const storage<I>& copy) {
  const row_view<I> rows(matrix);
  const T* const values = static_cast<const T*>(matrix.storage->values);
  const T* const copied = static_cast<const T*>(copy.values);
  // Answering false is the cautious choice: the caller then builds a new copy.
  if (!values || rows.entry_size > 1) return false;
  std::atomic<bool> is_same{true};
  for_row_ranges(rows.lines, index_time(rows), [&](std::int64_t begin, std::int64_t end) {
    bool same = true;
    for (std::int64_t row = begin; row < end && same; ++row) {
      const std::int64_t diagonal = copy.diagonal->diag_pos[row];
      // `next` walks through the part of the copy's row that was picked from the matrix: before
      // the diagonal for lower, after it for upper. The other part was mirrored from this one and
      // needs no look.
      std::int64_t next = lower ? copy.row_start[row] : diagonal + 1;
      T on_diagonal{};
      for (std::int64_t p = rows.begin(row), last = rows.end(row); p < last; ++p) {
        const std::int64_t column = rows.column(p);
        // Repeated diagonal entries are summed in stored order from zero, as in
        // add_diagonal_entries, so unchanged values give the same rounded sum.
        if (column == row) on_diagonal += values[p];
        if (lower ? column >= row : column <= row) continue;
        // The matrix is read in stored order but the copy is sorted, so an unsorted row shows up
        // as a difference in columns. A NaN also counts as changed, as it equals nothing.
        same &= copy.col_index[next] == column && copied[next] == values[p];
        ++next;
      }
      same &= copied[diagonal] == on_diagonal;
    }
    if (!same) is_same.store(false, std::memory_order_relaxed);
  });
  return is_same.load(std::memory_order_relaxed);
}

// Whether a new copy has the values of the kept one, to the bit.
template <class T, class I>
bool is_equal(const storage<I>& made, const storage<I>* kept) {
  // 7 entries with 2 x 2 blocks make 28 elements. Only the plain values are compared, since the
  // conjugated ones derive from them.
  const std::int64_t elements = std::int64_t{made.nnz} * made.block_size * made.block_size;
  return kept && kept->values && std::memcmp(made.values, kept->values, elements * sizeof(T)) == 0;
}

template <class I>
bool stores_diagonal(const row_view<I>& rows, std::int64_t row) {
  // The raw indices are searched, so the base is added to the row: row 3 with base 1 looks for 4.
  // The search is linear because the source rows may be unsorted.
  const I* const first = rows.col_index + rows.begin(row);
  const I* const last = first + rows.length(row);
  return std::find(first, last, static_cast<I>(row + rows.base)) != last;
}

// Gives the diagonal entries that the matrix doesn't store the value that this kind of diagonal has there.
template <class T, class I>
void set_added_entries(const row_view<I>& rows, storage<I>& copy, T* values, diagonal_kind diagonal) {
  // `rows` views the matrix itself, where a missing diagonal can still be recognised: in the copy
  // every row has one.
  const T element = diagonal == diagonal_kind::unit ? T{1} : T{};
  for_row_ranges(rows.lines, index_time(rows), [&](std::int64_t begin, std::int64_t end) {
    for (std::int64_t row = begin; row < end; ++row) {
      if (stores_diagonal(rows, row)) continue;
      T* const block = values + copy.diagonal->diag_pos[row] * rows.entry_size;
      // The diagonal elements of a block lie block_size + 1 apart, at 0 and 3 for 2 x 2. The
      // others in an added block stay zero.
      for (std::int64_t i = 0; i < rows.block_size; ++i) block[i * (rows.block_size + 1)] = element;
    }
  });
}

// The values of the copy with mirrored entries conjugated.
template <class T, class I>
workspace<T> hermitian_values(const handle<I>& matrix, const storage<I>& copy, bool lower) {
  const row_view<I> rows(matrix.format, copy);
  const std::int64_t size = rows.entry_size;
  // An array beside the plain values, which stay as they are for callers that use the symmetric
  // copy.
  workspace<T> values = storage_array<T>(rows.total() * size);
  if (!values) return values;
  const T* const plain = static_cast<const T*>(copy.values);
  for_row_ranges(rows.lines, step_time<T>(rows), [&](std::int64_t begin, std::int64_t end) {
    for (std::int64_t row = begin; row < end; ++row) {
      const std::int64_t first = rows.begin(row) * size, last = rows.end(row) * size;
      const std::int64_t diagonal = copy.diagonal->diag_pos[row] * size;
      T* const to = values.data();
      std::copy(plain + first, plain + last, to + first);
      // The mirrored part lies after the diagonal for lower and before it for upper. In a row from
      // 0 to 5 with its diagonal at 2 and single elements, lower conjugates 3 and 4, upper 0 and
      // 1.
      const std::int64_t mirrored = lower ? diagonal + size : first,
                         end_of_mirrored = lower ? last : diagonal;
      std::transform(to + mirrored, to + end_of_mirrored, to + mirrored, conjugate<T>);
      // A diagonal block holds both triangles, so its mirrored half is written again, this time
      // conjugated.
      complete_block(to + diagonal, rows.block_size, counts_below(copy, lower), conjugate<T>);
    }
  });
  return values;
}

}  // namespace

template <class I>
status ensure_triangle(handle<I>& matrix, fill_mode fill) {
  if (matrix.format != storage_format::csr && matrix.format != storage_format::bsr)
    return status::unsupported;
  if (!matrix.storage) return status::failed;
  // Mirroring needs as many rows as columns.
  if (matrix.storage->rows != matrix.storage->columns) return status::unsupported;
  // A reference to the handle's pointer for this triangle, so the exchange below replaces the kept
  // copy itself.
  storage<I>*& place = triangle_of(matrix, fill);
  const outdated_copy copy_code = fill == fill_mode::lower ? lower_copy : upper_copy;
  if (place && place->row_start && !is_outdated(matrix, copy_code)) return status::success;
  return with_value_type(matrix.elements, status::unsupported, [&]<class T>() {
    const bool lower = fill == fill_mode::lower;
    // A copy marked outdated may still match, if the values were set to what they had been. Then
    // it is kept and just marked as renewed.
    if (!place || !place->row_start || !has_same_values<T>(matrix, lower, *place)) {
      record_owner<storage<I>> copy;
      const status built = build_triangle<T>(matrix, lower, copy);
      if (built != status::success) return built;
      // Others may be reading the kept copy.
      if (!is_equal<T>(*copy, place)) {
        if (place) std::swap(copy->analysis, place->analysis);  // schedules may have come before
        // The old copy is freed along with its conjugated values, and ensure_hermitian makes those
        // again on demand. Pointers taken from the old copy end here, so callers must fetch theirs
        // after this call.
        release(std::exchange(place, copy.release()));
      }
    }
    mark_renewed(matrix, copy_code);
    return status::success;
  });
}

template <class T, class I>
status ensure_hermitian(handle<I>& matrix, fill_mode fill, diagonal_kind diagonal, const T*& values) {
  const status built = ensure_triangle(matrix, fill);
  if (built != status::success) return built;
  storage<I>& copy = *triangle_of(matrix, fill);
  // A pattern has no values to offer.
  if (!copy.values) return status::failed;
  diagonal_record<I>& record = *copy.diagonal;
  const bool is_unit = diagonal == diagonal_kind::unit;
  // Real matrices can use the plain values, as conjugation changes nothing. The exception is a
  // unit diagonal with missing entries: these hold 0 in the plain array and need 1, so a second
  // array is used.
  if (!is_complex<T> && (!is_unit || record.missing_count == 0)) {
    values = static_cast<const T*>(copy.values);
    return status::success;
  }
  if (!copy.conj_values) {
    copy.conj_values = hermitian_values<T>(matrix, copy, fill == fill_mode::lower).release_to_owner();
    if (!copy.conj_values) return status::no_memory;
    // The new array was copied from the plain values, where all the added entries are 0.
    record.zero_count = record.missing_count;
  }
  // Of the entries that were added, zero_count tells how many hold 0 in these values: all or none.
  const I zeros = is_unit ? 0 : record.missing_count;
  // With 3 missing entries, a unit diagonal wants 0 zeros, finds 3, writes ones and records 0. A
  // later non-unit call wants 3, finds 0 and writes zeros again. With none missing both are 0 and
  // nothing is written.
  if (record.zero_count != zeros) {
    // Unit and non-unit calls share this array, so a pointer returned earlier sees the change.
    // Calls that need different kinds of diagonal must not use it at the same time.
    set_added_entries(row_view<I>(matrix), copy, static_cast<T*>(copy.conj_values), diagonal);
    record.zero_count = zeros;
  }
  values = static_cast<const T*>(copy.conj_values);
  return status::success;
}

// Needs only the index width, because the element type is found from the handle. ensure_hermitian
// returns typed values and is instantiated per element type.
#define OZR_INSTANTIATE(w, I) template status ensure_triangle(handle<I>&, fill_mode);
OZR_FOR_BOTH_WIDTHS(OZR_INSTANTIATE)
#define OZR_INSTANTIATE_VALUES(p, T, w, I) \
  template status ensure_hermitian(handle<I>&, fill_mode, diagonal_kind, const T*&);
OZR_FOR_ALL_SPARSE(OZR_INSTANTIATE_VALUES)

}  // namespace ozr::sparse
