/*
 * Creates the records behind a matrix handle and moves a matrix into arrays that its storage owns.
 * Lines that may have gaps between them are copied into fresh, compact arrays; then analysed
 * diagonal positions are shifted, and last the new arrays replace the old ones. When the arrays
 * were lent by a caller, the source position of each value is noted before this. Whatever can fail
 * comes before the first change to the matrix, so a refusal of memory leaves it as it was.
 */
#include "src/sparse/storage.h"

#include <algorithm>

namespace ozr::sparse {
namespace {

// Moves analysed positions along with lines that will start elsewhere. Lines without a diagonal entry keep
// -1.
template <class I>
void shift_positions(diagonal_record<I>* record, const row_view<I>& lines, const I* new_start) {
  if (!record) return;
  for (I* positions : {record->diag_pos, record->lower_end, record->upper_start}) {
    if (!positions) continue;
    for (std::int64_t line = 0; line < lines.lines; ++line) {
      // A position keeps its distance from the start of its line: with the start going from 10 to
      // 7, a diagonal entry at 12 moves to 9. Old and new starts share one base, so it cancels
      // out.
      if (positions[line] >= 0) positions[line] += new_start[line] - lines.row_start[line];
    }
  }
}

}  // namespace

template <class I>
record_owner<storage<I>> new_storage() {
  record_owner<storage<I>> matrix = new_record<storage<I>>();
  if (!matrix) return nullptr;
  matrix->owns_arrays = 1;
  // If either record is refused, the owner releases the storage made so far.
  if (!ensure_diagonal_record(*matrix) || !ensure_analysis_block(*matrix)) return nullptr;
  return matrix;
}

template <class I>
bool ensure_diagonal_record(storage<I>& matrix) {
  if (matrix.diagonal) return true;
  record_owner<diagonal_record<I>> record = new_record<diagonal_record<I>>();
  if (!record) return false;
  // Marks the blocks as the record's own, as opposed to blocks that belong to someone else.
  record->owns_blocks = 1;
  matrix.diagonal = record.release();
  return true;
}

template <class I>
bool ensure_analysis_block(storage<I>& matrix) {
  // A refused record leaves the pointer null, so a later call tries again. A block that exists is
  // kept.
  if (!matrix.analysis) matrix.analysis = new_record<analysis_block<I>>().release();
  return matrix.analysis != nullptr;
}

template <class I, class T>
void install_arrays(storage<I>& matrix, line_arrays<I, T>& arrays) {
  // This must come first: once the pointers are overwritten, nothing leads to the old arrays any
  // more.
  release_arrays(matrix);
  matrix.row_start = arrays.row_start.release_to_owner();
  // Without gaps a line ends where the next one starts, so the ends are the same array seen one
  // element later.
  matrix.row_end = matrix.row_start + 1;
  matrix.col_index = arrays.col_index.release_to_owner();
  matrix.values = arrays.values.release_to_owner();
  matrix.conj_values = nullptr;
  matrix.three_array = 1;
  matrix.owns_arrays = 1;
}

template <class I, class T>
bool gather_rows(const row_view<I>& lines, const T* values, line_arrays<I, T>& arrays) {
  const std::int64_t entries = lines.total(), size = lines.entry_size;
  if (!arrays.allocate(lines.lines, entries, size, values != nullptr)) return false;
  I* const start = arrays.row_start.data();
  start[0] = static_cast<I>(lines.base);
  // Each start depends on the one before, so this loop stays with one thread; afterwards threads
  // can copy their lines independently. Lengths 2, 0 and 3 with base 1 give the starts 1, 3, 3 and
  // 6.
  for (std::int64_t line = 0; line < lines.lines; ++line)
    start[line + 1] = start[line] + static_cast<I>(lines.length(line));
  for_row_ranges(lines.lines, element_time<T>(lines), [&](std::int64_t begin, std::int64_t end) {
    for (std::int64_t line = begin; line < end; ++line) {
      const std::int64_t from = lines.begin(line), to = start[line] - lines.base, length = lines.length(line);
      std::copy_n(lines.col_index + from, length, arrays.col_index.data() + to);
      // An entry has entry_size values: with 4 of them, entry 5 fills the values 20 to 23.
      if (values) std::copy_n(values + from * size, length * size, arrays.values.data() + to * size);
    }
  });
  return true;
}

template <class I>
status take_own_arrays(handle<I>& matrix) {
  return with_moved_element(matrix.elements, status::unsupported, [&]<class T>() {
    storage<I>& own = *matrix.storage;
    const row_view<I> lines(matrix);
    line_arrays<I, T> arrays;
    if (!gather_rows(lines, static_cast<const T*>(own.values), arrays)) return status::no_memory;
    // The view still reads the old row starts, which the next call frees.
    shift_positions(own.diagonal, lines, arrays.row_start.data());
    install_arrays(own, arrays);
    return status::success;
  });
}

template <class I>
status rearrange_lent_arrays(handle<I>& matrix) {
  storage<I>& own = *matrix.storage;
  const row_view<I> lines(matrix);
  record_owner<lent_values<I>> lent;
  // Owned arrays and patterns have no lent values to remember; for them the record stays null.
  if (!own.owns_arrays && own.values) {
    lent = new_record<lent_values<I>>();
    if (lent) lent->position = workspace<I>(lines.total()).release_to_owner();
    if (!lent || !lent->position) return status::no_memory;
    lent->values = own.values;
    // Has to be read now, as install_arrays sets three_array to 1.
    lent->had_gaps = !own.three_array;
    // Lists the old places in the order in which gather_rows lays the entries down. Lines at 0 to
    // 1 and 4 to 6 give 0, 1, 4, 5, 6, so the new entry 2 came from place 4.
    I* next = lent->position;
    for (std::int64_t line = 0; line < lines.lines; ++line) {
      for (std::int64_t p = lines.begin(line), end = lines.end(line); p < end; ++p)
        *next++ = static_cast<I>(p);
    }
  }
  const status copied = take_own_arrays(matrix);
  if (copied != status::success) return copied;
  // The handle takes the record only once the copy has succeeded; on the return above its owner
  // frees it.
  matrix.lent = lent.release();
  matrix.outdated = every_copy;  // the caller may have changed the values since they were made
  return status::success;
}

#define OZR_INSTANTIATE_ARRAYS(p, T, w, I)                       \
  template void install_arrays(storage<I>&, line_arrays<I, T>&); \
  template bool gather_rows(const row_view<I>&, const T*, line_arrays<I, T>&);
OZR_FOR_ALL_SPARSE(OZR_INSTANTIATE_ARRAYS)
#define OZR_INSTANTIATE(w, I)                         \
  template record_owner<storage<I>> new_storage<I>(); \
  template bool ensure_diagonal_record(storage<I>&);  \
  template bool ensure_analysis_block(storage<I>&);   \
  template status take_own_arrays(handle<I>&);        \
  template status rearrange_lent_arrays(handle<I>&);
OZR_FOR_BOTH_WIDTHS(OZR_INSTANTIATE)

}  // namespace ozr::sparse
