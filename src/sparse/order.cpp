// Sorts the indices of every line with their values. Lines are shared out among the threads; each is sorted
// by one.
#include "src/sparse/order.h"

#include <algorithm>
#include <atomic>

#include "common/sparse/row_sort.h"
#include "src/sparse/storage.h"

namespace ozr::sparse {
namespace {

// Each range is checked in blocks of 512 lines, and the flag is read again before each block, so
// one line out of order soon ends the work of all threads. With no lines the answer is true.
template <column_order Order, class I>
bool keep_order(const row_view<I>& lines) {
  constexpr std::int64_t together = 512;  // lines, before a look at what others have found
  std::atomic<bool> kept{true};           // only a hint to the others to stop, until the loop has ended
  for_row_ranges(lines.lines, index_time(lines) / 3, [&](std::int64_t begin, std::int64_t end) {
    for (; begin < end && kept.load(std::memory_order_relaxed); begin += together)
      if (!follow<Order>(lines, begin, std::min(begin + together, end)))
        kept.store(false, std::memory_order_relaxed);
  });
  return kept.load(std::memory_order_relaxed);
}

}  // namespace

// The stricter order is tried first, since the second walk would accept ascending lines too. Lines
// that fail both cost two walks, each of which may stop early.
template <class I>
column_order order_of(const row_view<I>& lines) {
  if (keep_order<column_order::ascending>(lines)) return column_order::ascending;
  return keep_order<column_order::sorted>(lines) ? column_order::sorted : column_order::open;
}

namespace {

// Sorts each line's indices and moves the elements of every companion array along with them.
template <class I, class... E>
void order_lines(const row_view<I>& lines, I* col_index, const companion<E>&... moving) {
  // Only the estimate depends on the check: lines already in order count as a quarter of a walk,
  // others as sixteen walks. Both go through the same sort.
  const work_time walk = element_time<float>(lines),
                  work = keep_order<column_order::sorted>(lines) ? walk / 4 : 16 * walk;
  for_row_ranges(lines.lines, work, [&](std::int64_t begin, std::int64_t end) {
    for (std::int64_t line = begin; line < end; ++line) {
      const std::int64_t first = lines.begin(line);
      // A companion holds `size` elements for each entry: with 4 of them, a line that begins at
      // entry 10 has its elements from 40 on.
      sort_row(col_index + first, lines.length(line),
               companion<E>{moving.elements + first * moving.size, moving.size}...);
    }
  });
}

// Sorts the lines of the handle's own storage in place, with all that belongs to their entries.
template <class I>
void order_rows(handle<I>& matrix) {
  // Callers must have checked that there is storage.
  storage<I>& own = *matrix.storage;
  const row_view<I> lines(matrix);
  with_moved_element(matrix.elements, status::unsupported, [&]<class T>() {
    const std::int64_t size = lines.entry_size;
    const companion<T> values = {static_cast<T*>(own.values), size},
                       conj_values = {static_cast<T*>(own.conj_values), size};
    // Takes further companions as a pack, so that the cases below need not be written twice. Where
    // just one value array exists, it moves alone; where neither does, only the indices and the
    // pack move.
    const auto order_with = [&](const auto&... moving) {
      if (own.values && own.conj_values) {
        order_lines(lines, own.col_index, values, conj_values, moving...);
      } else if (own.values || own.conj_values) {
        order_lines(lines, own.col_index, own.values ? values : conj_values, moving...);
      } else {
        order_lines(lines, own.col_index, moving...);
      }
    };
    // Positions kept for lent arrays must follow their entries, or they would point to the wrong
    // ones after the sort.
    matrix.lent ? order_with(companion<I>{matrix.lent->position}) : order_with();
    return status::success;
  });
}

}  // namespace

template <class I>
bool find_order(storage_format format, storage<I>& of) {
  // Only a yes is remembered. Unsorted storage is walked again at the next call.
  if (!of.sorted) of.sorted = keep_order<column_order::sorted>(row_view<I>(format, of));
  return of.sorted != 0;
}

template <class I>
status ensure_sorted(handle<I>& matrix) {
  if (!matrix.storage) return status::failed;
  storage<I>& own = *matrix.storage;
  if (!has_lines(matrix.format) || find_order(matrix.format, own)) return status::success;
  // Sorting works in place, so arrays that the handle doesn't own are replaced first. If that
  // fails, nothing is marked as sorted.
  if (!own.owns_arrays) {
    const status copied = rearrange_lent_arrays(matrix);
    if (copied != status::success) return copied;
  }
  order_rows(matrix);
  own.sorted = 1;
  return status::success;
}

namespace {

template <class I>
status order(handle<I>* matrix) {
  if (!matrix) return status::null_argument;
  return with_value_type(matrix->elements, status::failed, [&]<class>() {
    // The format is judged before the storage, so a handle without lines is unsupported even if it
    // has no storage either.
    if (!has_lines(matrix->format)) return status::unsupported;
    if (!matrix->storage) return status::failed;
    order_rows(*matrix);
    return status::success;
  });
}

}  // namespace

#define OZR_INSTANTIATE(w, I)                            \
  template column_order order_of(const row_view<I>&);    \
  template bool find_order(storage_format, storage<I>&); \
  template status ensure_sorted(handle<I>&);
OZR_FOR_BOTH_WIDTHS(OZR_INSTANTIATE)

}  // namespace ozr::sparse

#define OZR_EXPORT(w, I)                                    \
  int ozr_sparse_order_##w(ozr_sparse_matrix_##w* matrix) { \
    return static_cast<int>(ozr::sparse::order<I>(matrix)); \
  }
OZR_FOR_BOTH_WIDTHS(OZR_EXPORT)
