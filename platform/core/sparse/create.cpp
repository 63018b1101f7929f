// Handles over arrays that a caller lends. Whatever the layer relies on later is checked here: sizes, the
// order of positions, and that every index lies inside the matrix.
#include <limits>
#include <type_traits>

#include "common/sparse/row_view.h"
#include "platform/core/sparse/handle.h"

namespace ozr_core {
namespace {

// The classes by which analyses choose their data layout.
int32_t processor_class() {
  // The results are labels, not ranks: 6 gives 4, while 7 and 9 give 3.
  switch (ozr_serv_cpu_detect()) {
    case 4:
      return 1;
    case 5:
      return 2;
    case 6:
      return 4;
    case 7:
    case 9:
      return 3;
    default:
      return 0;
  }
}

// Makes a handle around a copy of this storage or COO storage.
template <class I, class Storage, class Handle>
status make_handle(element_code elements, storage_format format, const Storage& matrix, Handle** result) {
  // Both records are requested before either is tested. Releasing null does nothing, so one branch
  // covers each way of failing, and `*result` stays untouched there.
  auto* const made = new_record<Handle>();
  auto* const own = new_record<Storage>();
  if (!made || !own) {
    ozr_serv_free(made);
    ozr_serv_free(own);
    return status::no_memory;
  }
  *own = matrix;
  made->elements = elements;
  made->format = format;
  made->index_base = static_cast<int32_t>(matrix.index_base);
  made->memory = memory_hint::copies;
  made->processor_class = processor_class();
  made->rows = matrix.rows;
  made->columns = matrix.columns;
  // The field has one type for all formats, but with COO it points to a coo_storage. Readers must
  // look at `format` before they follow it.
  made->storage = reinterpret_cast<storage<I>*>(own);
  *result = made;
  return status::success;
}

// Looks at all of them, since vectors do that sooner than single ones find the first outside.
template <class I>
bool all_inside(const I* index, int64_t count, int32_t base, I size) {
  using number = std::make_unsigned_t<I>;
  // One unsigned comparison tests both ends, as an index below the base wraps to a huge number.
  // With base 1 and size 3, index 0 wraps and is outside, 3 becomes 2 and is inside, 4 becomes 3
  // and is outside. The size must not be negative, which callers rule out first. A count of 0
  // passes without reading the array.
  number outside = 0;
  for (int64_t i = 0; i < count; ++i)
    outside |= static_cast<number>(index[i]) - base >= static_cast<number>(size);
  return outside == 0;
}

// Whether no line begins before the first entry, or behind its own end.
template <class I>
bool are_ordered(const row_view<I>& rows) {
  I wrong = 0;  // as above
  // An empty line, whose start equals its end, passes. Starts 1, 3 with ends 3, 2 fail at the
  // second line. Once this holds, no line has a negative length or begins before the arrays.
  for (int64_t line = 0; line < rows.lines; ++line)
    wrong |= (rows.row_start[line] < rows.base) | (rows.row_end[line] < rows.row_start[line]);
  return wrong == 0;
}

// Checks the lines, counts their entries, and finds out whether these are sorted.
template <class I>
status check_lines(storage_format format, storage<I>& matrix) {
  const row_view<I> rows(format, matrix);
  // Without lines the pointers don't matter and may be null; `nnz` and `sorted` then stay as
  // `create` left them.
  if (rows.lines == 0) return status::success;
  if (!matrix.row_start || !matrix.row_end) return status::null_argument;
  // This has to come before the total and the index checks, which take their ranges from these
  // positions.
  if (!are_ordered(rows)) return status::invalid;
  const int64_t entries = rows.total();
  if (entries >= std::numeric_limits<I>::max()) return status::invalid;
  if (entries > 0 && !matrix.col_index) return status::null_argument;
  const auto are_inside = [&](int64_t begin, int64_t count) {
    return all_inside(matrix.col_index + begin, count, matrix.index_base, static_cast<I>(rows.width));
  };
  // Adjoining lines are checked in one sweep. Otherwise the loop below goes line by line, so that
  // whatever lies in gaps between lines is neither read nor judged.
  if (rows.contiguous && !are_inside(rows.begin(0), entries)) return status::invalid;
  for (int64_t line = 0; !rows.contiguous && line < rows.lines; ++line)
    if (!are_inside(rows.begin(line), rows.length(line))) return status::invalid;
  // The cast loses nothing, because the count was found to be below the maximum of I.
  matrix.nnz = static_cast<I>(entries);
  // Unsorted lines are no error; the answer is only recorded. The walk reads the indices, so it
  // comes after the checks.
  matrix.sorted = follow<column_order::sorted>(rows, 0, rows.lines);
  return status::success;
}

bool valid_base(int32_t base) { return base == 0 || base == 1; }

// Serves CSR, CSC and BSR: it refuses bad numbers, describes the arrays in a local record, has
// check_lines complete that, and only then allocates. The arrays aren't copied, so they must
// outlive the handle's use of them.
template <class T, class I, class Handle>
status create(storage_format format, Handle** result, int32_t base, I rows, I columns, I* start, I* end,
              I* index, T* values, int32_t layout = OZR_SPARSE_ROW_MAJOR, I block_size = 1) {
  if (!result) return status::null_argument;
  const bool known_layout = layout == OZR_SPARSE_ROW_MAJOR || layout == OZR_SPARSE_COLUMN_MAJOR;
  // Negative sizes have to stop here, since all_inside would take them for huge unsigned bounds.
  // Zero rows or columns are allowed.
  if (!valid_base(base) || !known_layout || rows < 0 || columns < 0 || block_size < 1) return status::invalid;
  storage<I> matrix{};
  matrix.rows = rows;
  matrix.columns = columns;
  matrix.index_base = base;
  matrix.block_size = block_size;
  // True when the ends are the starts shifted by one, that is, one array of lines + 1 positions.
  // Testing `start` first avoids arithmetic on null.
  matrix.three_array = start && end == start + 1;
  matrix.row_start = start;
  matrix.row_end = end;
  matrix.col_index = index;
  matrix.values = values;
  if (format == storage_format::bsr) {
    matrix.block_layout = layout == OZR_SPARSE_COLUMN_MAJOR;
    // The exclusive or gives 0 for row-major blocks with base 0 and column-major ones with base 1,
    // and 1 for the two other pairs.
    matrix.layout_code = matrix.block_layout ^ base;
  }
  // Must run before make_handle, which copies the record along with the `nnz` and `sorted` set
  // here.
  const status checked = check_lines(format, matrix);
  if (checked != status::success) return checked;
  const status made = make_handle<I>(code_of<T>, format, matrix, result);
  // make_handle also serves COO and doesn't set this field, so the handle gets it here, once there
  // is one.
  if (made == status::success) (*result)->layout_code = matrix.layout_code;
  return made;
}

template <class T, class I, class Handle>
status create_coo(Handle** result, int32_t base, I rows, I columns, I entries, I* row_index, I* col_index,
                  T* values) {
  // Index arrays may be null only when there are no entries. A negative count gets past this line
  // and is refused by the next.
  if (!result || (entries > 0 && (!row_index || !col_index))) return status::null_argument;
  if (!valid_base(base) || rows < 0 || columns < 0 || entries < 0) return status::invalid;
  // Rows and columns are each held against their own size. Entries may come in any order, and
  // repeated positions aren't looked for.
  if (!all_inside(row_index, entries, base, rows) || !all_inside(col_index, entries, base, columns)) {
    return status::invalid;
  }
  const coo_storage<I> matrix = {rows, columns, entries, base, 0, row_index, col_index, values};
  return make_handle<I>(code_of<T>, storage_format::coo, matrix, result);
}

}  // namespace
}  // namespace ozr_core

// The CSC function hands its column positions over as `start` and `end`, with rows and columns
// unswapped; the format tells the row view how to read them. BSR takes layout and block size early
// but passes them last, where `create` has defaults for the other formats.
#define OZR_EXPORT_CREATE(p, T, w, I)                                                                       \
  int ozr_sparse_##p##_create_csr_##w(ozr_sparse_matrix_##w** result, int32_t base, I rows, I columns,      \
                                      I* row_start, I* row_end, I* col_index, T* values) {                  \
    return static_cast<int>(ozr_core::create(ozr_core::storage_format::csr, result, base, rows, columns,    \
                                             row_start, row_end, col_index, values));                       \
  }                                                                                                         \
  int ozr_sparse_##p##_create_csc_##w(ozr_sparse_matrix_##w** result, int32_t base, I rows, I columns,      \
                                      I* column_start, I* column_end, I* row_index, T* values) {            \
    return static_cast<int>(ozr_core::create(ozr_core::storage_format::csc, result, base, rows, columns,    \
                                             column_start, column_end, row_index, values));                 \
  }                                                                                                         \
  int ozr_sparse_##p##_create_coo_##w(ozr_sparse_matrix_##w** result, int32_t base, I rows, I columns,      \
                                      I entries, I* row_index, I* col_index, T* values) {                   \
    return static_cast<int>(                                                                                \
        ozr_core::create_coo(result, base, rows, columns, entries, row_index, col_index, values));          \
  }                                                                                                         \
  int ozr_sparse_##p##_create_bsr_##w(ozr_sparse_matrix_##w** result, int32_t base, int32_t layout, I rows, \
                                      I columns, I block_size, I* row_start, I* row_end, I* col_index,      \
                                      T* values) {                                                          \
    return static_cast<int>(ozr_core::create(ozr_core::storage_format::bsr, result, base, rows, columns,    \
                                             row_start, row_end, col_index, values, layout, block_size));   \
  }
OZR_FOR_ALL_SPARSE(OZR_EXPORT_CREATE)
