// One pass over the sorted rows finds the positions. A second one takes the diagonal values from them, with
// what solves divide by: reciprocals, or factors of real blocks. Rows are shared out among the threads.
#include "src/sparse/diagonal.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <functional>
#include <limits>
#include <numeric>

#include "common/element.h"
#include "common/sparse/descriptor.h"
#include "ozr/lapack.h"
#include "src/sparse/order.h"
#include "src/sparse/storage.h"

namespace ozr::sparse {
namespace {

// One overload per element type lets the templates below call factor_block without naming it.
// getrf takes the block as column-major and overwrites it with its factors. A nonzero info, as for
// a pivot that is exactly zero, answers false.
#define OZR_FACTOR_BLOCK(p, T)                                        \
  bool factor_block(T* block, std::int64_t n, std::int64_t* pivots) { \
    std::int64_t info = 0;                                            \
    ozr_lapack_##p##getrf(&n, &n, block, &n, pivots, &info);          \
    return info == 0;                                                 \
  }
OZR_FOR_ALL_TYPES(OZR_FACTOR_BLOCK)
#undef OZR_FACTOR_BLOCK

// Whether solves use whole diagonal blocks; otherwise they use the elements on the diagonals of these.
bool needs_factors(const descriptor& how, std::int64_t block_size) {
  // A block of one element is handled by its reciprocal, whatever the matrix type.
  return block_size > 1 && is_block_type(how.type);
}

// Whether the reciprocal overflows, or may do so.
template <class T>
bool is_tiny(T element) {
  // The bound is the smallest normal number, which errs towards caution. For float it is 2^-126:
  // an element of 2^-130 has no finite reciprocal, whereas 2^-127 has one but is reported too.
  // Zero counts as tiny.
  constexpr auto least = std::numeric_limits<real_of<T>>::min();
  return std::abs(std::real(element)) < least && std::abs(std::imag(element)) < least;
}

// Short arrays that threads have made come back from their caches for the next step.
constexpr work_time next_step_wait{8};

// Finds the entries on the diagonal where every row is sorted and has a single one, which is the rule.
template <class I>
bool find_single_entries(storage_format format, storage<I>& of) {
  diagonal_record<I>& record = *of.diagonal;
  // Positions without lower_end were found here, so every row has a single entry. If lower_end is
  // there, find_positions made the record, and the answer is no without another search.
  if (record.diag_pos) return !record.lower_end;
  if (!find_order(format, of)) return false;
  const row_view<I> rows(format, of);
  workspace<I> diag_pos(rows.lines);
  if (!diag_pos) return false;
  std::atomic<bool> are_single{true};
  for_row_ranges(
      rows.lines, index_time(rows) / 3 - next_step_wait, [&](std::int64_t begin, std::int64_t end) {
        // Threads give up as soon as one of them has met a row that breaks the rule, since the
        // positions are thrown away then. The flag guards no other data, so relaxed access is
        // enough.
        for (std::int64_t row = begin; row < end && are_single.load(std::memory_order_relaxed); ++row) {
          const I column = static_cast<I>(row + rows.base);
          const I* const first = rows.col_index + rows.begin(row);
          const std::int64_t length = rows.length(row);
          // Rows of a triangle have it at an end. In others the processor can't foresee where it stands, so the entries
          // before it are counted.
          I before = 0;
          // In row 2, columns 0, 2, 5 give before = 1, the place of the diagonal. Columns 0, 5
          // give 1 as well, but the test below finds 5 there and refuses. If the first entry is
          // the diagonal, `before` stays 0.
          if (length > 0 && first[length - 1] == column) {
            before = static_cast<I>(length - 1);
          } else if (length > 0 && first[0] != column) {
            for (std::int64_t k = 0; k < length; ++k) before += first[k] < column;
          }
          // As rows are sorted, equal columns are neighbours, so looking at one on either side
          // finds a repetition. An empty row fails at the first comparison.
          const bool is_single = before < length && first[before] == column &&
                                 (before == 0 || first[before - 1] != column) &&
                                 (before + 1 == length || first[before + 1] != column);
          if (!is_single) are_single.store(false, std::memory_order_relaxed);
          diag_pos[row] = static_cast<I>(rows.begin(row)) + before;
        }
      });
  // Until here the record is unchanged, so after a refusal find_positions can still fill it.
  if (!are_single.load(std::memory_order_relaxed)) return false;
  record.diag_pos = diag_pos.release_to_owner();
  record.missing_count = 0;
  record.analysed = 1;
  return true;
}

// The same for any rows, as long as they are sorted, with the ends of both triangles.
template <class I>
status find_positions(const row_view<I>& rows, diagonal_record<I>& record) {
  // All three arrays together show that the search has been done. Positions alone may come from
  // find_single_entries and lack the ends of the triangles.
  if (record.diag_pos && record.lower_end && record.upper_start) return status::success;
  workspace<I> diag_pos(rows.lines), lower_end(rows.lines), upper_start(rows.lines);
  if (!diag_pos || !lower_end || !upper_start) return status::no_memory;
  std::atomic<std::int64_t> missing{0};
  for_row_ranges(rows.lines, index_time(rows) - next_step_wait, [&](std::int64_t begin, std::int64_t end) {
    std::int64_t own_missing = 0;
    for (std::int64_t row = begin; row < end; ++row) {
      const I* const first = rows.col_index + rows.begin(row);
      // Say row 2 begins at position 10. Columns 0, 2, 2, 5 give lower_end = 11, upper_start = 13
      // and diag_pos = 11. Columns 0, 5 give 11 for both ends and -1 for the diagonal, and the row
      // counts as missing.
      const auto [left, right] =
          std::equal_range(first, first + rows.length(row), static_cast<I>(row + rows.base));
      lower_end[row] = static_cast<I>(left - rows.col_index);
      upper_start[row] = static_cast<I>(right - rows.col_index);
      diag_pos[row] = left == right ? I{-1} : lower_end[row];
      own_missing += left == right;
    }
    // Ranges count on their own and add once, which keeps threads from contending for the counter
    // at every row.
    missing.fetch_add(own_missing, std::memory_order_relaxed);
  });
  // The old arrays go only after the new ones are complete, so running out of memory leaves the
  // record as it was.
  for (I* old : {record.diag_pos, record.lower_end, record.upper_start}) core::release(old);
  record.diag_pos = diag_pos.release_to_owner();
  record.lower_end = lower_end.release_to_owner();
  record.upper_start = upper_start.release_to_owner();
  record.missing_count = static_cast<I>(missing.load());
  return status::success;
}

// The diagonal entries, with those that a row repeats added up, and zeros where it stores none.
template <class T, class I>
workspace<T> diagonal_entries(const row_view<I>& rows, const diagonal_record<I>& record, const T* values) {
  const std::int64_t size = rows.entry_size;
  workspace<T> entries(rows.lines * size);
  if (!entries) return entries;
  const work_time work = lines_time<T>(rows.lines, rows.lines * size) - next_step_wait;
  for_row_ranges(rows.lines, work, [&](std::int64_t begin, std::int64_t end) {
    for (std::int64_t row = begin; row < end; ++row) {
      T* const entry = entries.data() + row * size;
      std::int64_t p = record.diag_pos[row];
      if (p < 0) {
        std::fill_n(entry, size, T{});
        continue;
      }
      std::copy_n(values + p * size, size, entry);
      // Without upper_start the positions come from find_single_entries, and one entry is all
      // there is. Otherwise repeated entries lie side by side up to that end and are added element
      // by element.
      const std::int64_t end = record.upper_start ? record.upper_start[row] : p + 1;
      while (++p < end) {
        std::transform(entry, entry + size, values + p * size, entry, std::plus<>());
      }
    }
  });
  return entries;
}

template <class T, class I>
status invert_elements(const row_view<I>& rows, const T* entries, diagonal_record<I>& record) {
  const std::int64_t n = rows.block_size;
  workspace<T> inverses(rows.lines * n);
  if (!inverses) return status::no_memory;
  std::atomic<std::int64_t> zeros{0};
  const work_time work = lines_time<T>(rows.lines * n, 0) - next_step_wait;
  for_row_ranges(rows.lines, work, [&](std::int64_t begin, std::int64_t end) {
    std::int64_t own_zeros = 0;
    for (std::int64_t row = begin; row < end; ++row) {
      for (std::int64_t i = 0; i < n; ++i) {
        // Diagonal elements of an n x n block lie n + 1 apart in either layout, for n = 3 at 0, 4
        // and 8. The layout therefore doesn't matter here, unlike in factor_blocks.
        const T element = entries[row * rows.entry_size + i * (n + 1)];
        const bool is_zero = element == T{};
        // A zero gets 0 in place of a reciprocal and is counted instead. Rows that store no
        // diagonal entry aren't counted again, as missing_count has them.
        inverses[row * n + i] = is_zero ? T{} : T{1} / element;
        own_zeros += is_zero && record.diag_pos[row] >= 0;
      }
    }
    zeros.fetch_add(own_zeros, std::memory_order_relaxed);
  });
  record.inv_diag = inverses.release_to_owner();
  record.zero_count = static_cast<I>(zeros.load());
  return status::success;
}

template <class T, class I>
status factor_blocks(const row_view<I>& rows, bool column_major, const T* entries,
                     diagonal_record<I>& record) {
  const std::int64_t n = rows.block_size, size = rows.entry_size;
  workspace<T> factors(rows.lines * size);
  workspace<std::int64_t> pivots(rows.lines * n);
  if (!factors || !pivots) return status::no_memory;
  std::atomic<std::int64_t> singular{0};
  const work_time work = lines_time<T>(0, rows.lines * size * n);
  for_row_ranges(rows.lines, work, [&](std::int64_t begin, std::int64_t end) {
    // The rows are already spread over the threads, so a factorization of one small block
    // shouldn't start more of them.
    const single_thread_scope one_thread;
    for (std::int64_t row = begin; row < end; ++row) {
      const T* const from = entries + row * size;
      T* const block = factors.data() + row * size;
      // Row-major blocks are transposed while they are copied, because getrf expects columns. For
      // n = 2, i = 1 reads element 2 and i = 2 reads element 1, so a, b, c, d becomes a, c, b, d.
      for (std::int64_t i = 0; i < size; ++i) block[i] = from[column_major ? i : i % n * n + i / n];
      const bool regular = factor_block(block, n, pivots.data() + row * n);
      if (!regular && record.diag_pos[row] >= 0) singular.fetch_add(1, std::memory_order_relaxed);
    }
  });
  record.block_lu = factors.release_to_owner();
  record.block_pivots = pivots.release_to_owner();
  record.singular_count = static_cast<I>(singular.load());
  return status::success;
}

template <class T, class I>
status analyse_values(const row_view<I>& rows, const storage<I>& of, bool with_factors,
                      diagonal_record<I>& record) {
  // Factors and reciprocals are kept independently, so a record may gain the second kind later.
  // Both are derived from the same diag_values, which are gathered once.
  if (with_factors ? record.block_lu && record.block_pivots : record.inv_diag != nullptr)
    return status::success;
  // A matrix without entries may lack values: its diagonal is then filled with zeros and nothing
  // is read.
  if (!of.values && rows.total() > 0) return status::failed;
  if (!record.diag_values) {
    record.diag_values = diagonal_entries(rows, record, static_cast<const T*>(of.values)).release_to_owner();
    if (!record.diag_values) return status::no_memory;
  }
  const T* const entries = static_cast<const T*>(record.diag_values);
  return with_factors ? factor_blocks(rows, of.block_layout != 0, entries, record)
                      : invert_elements(rows, entries, record);
}

}  // namespace

// Positions come first, then the values taken from them, and last the sharing with the triangle
// copies. Steps that the record shows as done are skipped, so repeated calls cost little.
template <class I>
status ensure_diagonal(handle<I>& matrix, storage<I>& of, const descriptor& how) {
  if (how.type == matrix_type::general || matrix.format == storage_format::csc || !has_lines(matrix.format)) {
    return status::unsupported;
  }
  // `of` may be other storage than the handle's own. Only the handle's own is sorted here and
  // shares its results.
  const bool is_own = &of == matrix.storage, reads_values = how.diagonal == diagonal_kind::stored;
  if (!ensure_diagonal_record(of)) return status::no_memory;
  diagonal_record<I>& record = *of.diagonal;
  // With an implied unit diagonal, missing entries are no obstacle, so the search for single
  // entries is left out and find_positions does the work.
  const auto is_found = [&] { return reads_values && find_single_entries(matrix.format, of); };
  status found = status::success;
  if (!is_found()) {
    if (is_own) found = ensure_sorted(matrix);
    // Sorting may have been all that was lacking, so the quick search is tried once more. If
    // entries are missing or repeated, the general one follows.
    if (found == status::success && !is_found())
      found = find_positions(row_view<I>(matrix.format, of), record);
  }
  if (found == status::success && reads_values) {
    const row_view<I> rows(matrix.format, of);
    found = with_value_type(matrix.elements, status::unsupported, [&]<class T>() {
      return analyse_values<T>(rows, of, needs_factors(how, rows.block_size), record);
    });
  }
  if (found != status::success) return found;
  record.analysed = 1;
  if (is_own) {
    // This copies pointers, so it has to wait until the values and what is derived from them are
    // in the record.
    for (storage<I>* copy : {matrix.lower_storage, matrix.upper_storage}) lend_diagonal_values(of, copy);
  }
  return status::success;
}

// Needs a record that ensure_diagonal has filled for the same descriptor. A missing entry rules
// out division in any case; beyond that, the count that matters is the one of singular blocks or
// of zero elements.
template <class I>
bool can_divide_by_diagonal(const storage<I>& of, const descriptor& how) {
  const diagonal_record<I>& record = *of.diagonal;
  const bool factored = needs_factors(how, of.block_size);
  return record.missing_count == 0 && (factored ? record.singular_count : record.zero_count) == 0;
}

// Looks for diagonal elements that aren't counted as zero but are too small to invert. Blocks with
// factors don't use reciprocals and pass at once. diag_values must be there already.
template <class T, class I>
bool has_reciprocals(const storage<I>& of, const descriptor& how) {
  if (needs_factors(how, of.block_size)) return true;
  const T* const values = static_cast<const T*>(of.diagonal->diag_values);
  const std::int64_t n = std::max<std::int64_t>(of.block_size, 1);
  // The index is row * n * n + i * (n + 1) with fewer products. For n = 2, row 1 and i = 1 it is
  // (2 + 1) * 2 + 1 = 7, the last element of the second block.
  for (std::int64_t row = 0; row < of.rows; ++row)
    for (std::int64_t i = 0; i < n; ++i)
      if (is_tiny(values[(row * n + i) * n + i])) return false;
  return true;
}

// A lighter test than ensure_diagonal: it stores positions but no values or reciprocals. Rows must
// be sorted with one diagonal entry each, even when the diagonal is implied. Positions address the
// values directly, which fits entries of one element.
template <class T, class I>
bool find_regular_diagonal(handle<I>& matrix, const descriptor& how) {
  storage<I>& own = *matrix.storage;
  const row_view<I> rows(matrix);
  if (!ensure_diagonal_record(own) || !find_single_entries(matrix.format, own)) return false;
  if (how.diagonal != diagonal_kind::stored) return true;
  const T* const values = static_cast<const T*>(own.values);
  const I* const position = own.diagonal->diag_pos;
  std::atomic<bool> has_tiny{false};
  for_row_ranges(rows.lines, lines_time<T>(rows.lines, 0) - next_step_wait,
                 [&](std::int64_t begin, std::int64_t end) {
                   bool own_tiny = false;
                   for (std::int64_t row = begin; row < end; ++row)
                     own_tiny |= is_tiny(values[position[row]]);
                   if (own_tiny) has_tiny.store(true, std::memory_order_relaxed);
                 });
  return !has_tiny.load(std::memory_order_relaxed);
}

// Works on unsorted rows and leaves the handle unchanged, with no record needed. A missing
// diagonal entry counts as zero and makes the answer invalid, as does a sum of repeated entries
// that comes to zero.
template <class T, class I>
status check_diagonal(const handle<I>& matrix, const descriptor& how) {
  if (how.diagonal != diagonal_kind::stored) return status::success;
  const row_view<I> rows(matrix);
  const T* const values = static_cast<const T*>(matrix.storage->values);
  std::atomic<bool> is_regular{true};
  for_row_ranges(rows.lines, element_time<T>(rows), [&](std::int64_t begin, std::int64_t end) {
    for (std::int64_t row = begin; row < end; ++row) {
      // The processor can't foresee where the entry stands, so it is looked for without a branch.
      const I column = static_cast<I>(row + rows.base);
      std::int64_t place = -1, count = 0;
      for (std::int64_t p = rows.begin(row), last = rows.end(row); p < last; ++p) {
        const bool is_found = rows.col_index[p] == column;
        place = is_found ? p : place;
        count += is_found;
      }
      // `place` is the last match, so the loop below adds the earlier ones. In row 2 with columns
      // 2, 0, 2 and values 1, 7, -1, the count is 2 and the sum -1 + 1 = 0, which is refused.
      T element = count > 0 ? values[place] : T{};
      for (std::int64_t p = rows.begin(row); count > 1 && p < place; ++p)
        if (rows.col_index[p] == column) element += values[p];
      // Returning ends this range only; other ranges run on, and the flag can't go back to true.
      if (element == T{}) return is_regular.store(false, std::memory_order_relaxed);
    }
  });
  return is_regular.load(std::memory_order_relaxed) ? status::success : status::invalid;
}

// The copy shares the four arrays and doesn't own them, which owns_blocks = 0 records. They stay
// with `of`, so whenever it gets new ones this has to run again. Positions aren't shared, as they
// differ between the two storages. A copy without a record is passed over.
template <class I>
void lend_diagonal_values(const storage<I>& of, storage<I>* copy) {
  if (!of.diagonal || !copy || !copy->diagonal) return;
  copy->diagonal->owns_blocks = 0;
  copy->diagonal->diag_values = of.diagonal->diag_values;
  copy->diagonal->inv_diag = of.diagonal->inv_diag;
  copy->diagonal->block_lu = of.diagonal->block_lu;
  copy->diagonal->block_pivots = of.diagonal->block_pivots;
}

// Templates without an element type are made once per index width, the others below for every
// element type too.
#define OZR_INSTANTIATE(w, I)                                                  \
  template status ensure_diagonal(handle<I>&, storage<I>&, const descriptor&); \
  template bool can_divide_by_diagonal(const storage<I>&, const descriptor&);  \
  template void lend_diagonal_values(const storage<I>&, storage<I>*);
OZR_FOR_BOTH_WIDTHS(OZR_INSTANTIATE)
#define OZR_INSTANTIATE_CHECK(p, T, w, I)                                 \
  template bool has_reciprocals<T>(const storage<I>&, const descriptor&); \
  template bool find_regular_diagonal<T>(handle<I>&, const descriptor&);  \
  template status check_diagonal<T>(const handle<I>&, const descriptor&);
OZR_FOR_ALL_SPARSE(OZR_INSTANTIATE_CHECK)

}  // namespace ozr::sparse
