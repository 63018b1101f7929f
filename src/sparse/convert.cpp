// Conversions between storage formats. They run on the calling thread; what they make is complete before a
// handle or a caller sees it.
#include "src/sparse/convert.h"

#include <algorithm>
#include <numeric>

#include "common/core/sparse_handles.h"
#include "common/sparse/row_sort.h"
#include "src/sparse/transpose.h"
#include "src/sparse/values.h"

namespace ozr::sparse {
namespace {

// Of a row while it is sorted. Places tell repeated columns apart, so that these keep their order.
template <class I, class T>
struct placed_entry {
  I column;
  // Position within the unsorted row, counted from 0. It is the second sort key and isn't written
  // back.
  I place;
  T value;
};

// std::sort may swap equal keys, so the place decides between them. Columns 3, 1, 3 with values a,
// b, c become 1, 3, 3 with b, a, c. The scratch space must hold n entries; values may be null, and
// then only the columns are written back.
template <class I, class T>
void sort_stably(I* columns, T* values, std::int64_t n, placed_entry<I, T>* scratch) {
  for (std::int64_t i = 0; i < n; ++i) scratch[i] = {columns[i], static_cast<I>(i), values ? values[i] : T{}};
  std::sort(scratch, scratch + n, [](const auto& left, const auto& right) {
    return left.column != right.column ? left.column < right.column : left.place < right.place;
  });
  for (std::int64_t i = 0; i < n; ++i) {
    columns[i] = scratch[i].column;
    if (values) values[i] = scratch[i].value;
  }
}

// Makes a handle that owns the arrays. When that fails, they stay with the caller.
template <class I, class T, class Handle>
int create_bsr(std::int64_t rows, std::int64_t columns, std::int64_t block_size, std::int32_t layout,
               line_arrays<I, T>& arrays, Handle** result) {
  // The index base is read from the first row start, so the arrays must carry their final base by
  // now. Row ends are the same array moved on by one, as rows lie without gaps.
  const int made =
      core::create_bsr(result, static_cast<std::int32_t>(arrays.row_start[0]), layout, static_cast<I>(rows),
                       static_cast<I>(columns), static_cast<I>(block_size), arrays.row_start.data(),
                       arrays.row_start.data() + 1, arrays.col_index.data(), arrays.values.data());
  if (made != OZR_SPARSE_SUCCESS) return made;
  // The storage points to the arrays already.
  install_arrays(*(*result)->storage, arrays);
  return made;
}

std::int32_t layout_of(bool column_major) {
  return column_major ? OZR_SPARSE_COLUMN_MAJOR : OZR_SPARSE_ROW_MAJOR;
}

}  // namespace

// Entries are counted per row, placed row by row, then sorted and joined within the same arrays.
// Joining only ever moves entries towards the front, so the source of a later row isn't
// overwritten before it is read. The arrays keep the size for all stored entries, even when some
// were joined.
template <class I, class T>
status coo_to_csr(const coo_storage<I>& matrix, line_arrays<I, T>& result) {
  const std::int64_t rows = matrix.rows, entries = matrix.nnz, base = matrix.index_base;
  const T* const from = static_cast<const T*>(matrix.values);
  if (!result.allocate(rows, entries, 1, from != nullptr)) return status::no_memory;
  I* const start = result.row_start.data();
  I* const columns = result.col_index.data();
  T* const values = result.values.data();

  std::fill_n(start, rows + 1, I{0});
  for (std::int64_t p = 0; p < entries; ++p) {
    const std::int64_t row = matrix.row_index[p] - base, column = matrix.col_index[p] - base;
    // Both indices are tested before the row is used to address the counts. The placing loop below
    // relies on this and doesn't test again.
    if (row < 0 || row >= rows || column < 0 || column >= matrix.columns) return status::invalid;
    ++start[row + 1];
  }
  // This has to come before the summing, while the array still holds row lengths shifted by one
  // place.
  const std::int64_t longest = *std::max_element(start, start + rows + 1);
  // Entries in rows 0, 2, 0 of a matrix with 3 rows give the counts 0, 2, 0, 1 and here the starts
  // 0, 2, 2, 3. After the placing below they read 2, 2, 3, 3, so that start[row] is the end of
  // that row.
  std::partial_sum(start, start + rows + 1, start);
  // Placing an entry moves the start of its row on. In the end it is where the next row began.
  for (std::int64_t p = 0; p < entries; ++p) {
    const std::int64_t to = start[matrix.row_index[p] - base]++;
    columns[to] = matrix.col_index[p];
    if (values) values[to] = from[p];
  }

  // Allocated at the first unsorted row and large enough for the longest one, so a matrix that
  // arrives sorted needs none and others allocate once.
  workspace<placed_entry<I, T>> scratch;
  std::int64_t begin = 0, to = 0;
  for (std::int64_t row = 0; row < rows; ++row) {
    // The old end must be read before start[row] gets its final value a few lines below. `first`
    // is where the joined row begins, which lies before `begin` as soon as an earlier row has lost
    // entries.
    const std::int64_t end = start[row], first = to;
    if (!std::is_sorted(columns + begin, columns + end)) {
      if (!scratch) scratch = workspace<placed_entry<I, T>>(longest);
      if (!scratch) return status::invalid;
      sort_stably(columns + begin, values ? values + begin : nullptr, end - begin, scratch.data());
    }
    start[row] = static_cast<I>(first + base);
    for (std::int64_t p = begin; p < end; ++p) {
      // Comparing with `first` keeps an entry from being added to the last one of the row before.
      // Columns 1, 1, 4 become 1, 4, and the next row is then written one place further to the
      // front.
      if (to > first && columns[to - 1] == columns[p]) {
        if (values) values[to - 1] += values[p];
        continue;
      }
      columns[to] = columns[p];
      if (values) values[to] = values[p];
      ++to;
    }
    begin = end;
  }
  start[rows] = static_cast<I>(to + base);
  return status::success;
}

namespace {

// The three results are set to null before the format and type are tested, so those refusals and a
// failed conversion leave no stale pointers behind. The arrays go over to the caller only after
// everything has succeeded.
template <class T, class I>
status convert_coo(const handle<I>* matrix, I** row_start, I** col_index, T** values) {
  if (!matrix || !row_start || !col_index || !values) return status::null_argument;
  if (!matrix->storage) return status::failed;
  *row_start = *col_index = nullptr;
  *values = nullptr;
  if (matrix->format != storage_format::coo) return status::unsupported;
  if (matrix->elements != code_of<T>) return status::invalid;
  line_arrays<I, T> arrays;
  // The format was tested above: the storage pointer of a COO handle is read as a coo_storage,
  // which has other fields than the storage of the formats with lines.
  const status made = coo_to_csr(*reinterpret_cast<const coo_storage<I>*>(matrix->storage), arrays);
  if (made != status::success) return made;
  *row_start = arrays.row_start.release_to_owner();
  *col_index = arrays.col_index.release_to_owner();
  *values = arrays.values.release_to_owner();
  return status::success;
}

// Brings a handle to the form with three arrays. Storage that has this form already is left alone,
// and otherwise take_own_arrays makes the change.
template <class I>
status compact(handle<I>* matrix) {
  if (!matrix) return status::null_argument;
  if (!has_lines(matrix->format)) return status::unsupported;
  if (!matrix->storage) return status::failed;
  // What was only sorted goes on taking in the caller's values.
  if (matrix->lent && !matrix->lent->had_gaps) return status::success;
  forget_lent_values(*matrix);
  return matrix->storage->three_array ? status::success : take_own_arrays(*matrix);
}

// Unlike compact, this copies whether or not the rows have gaps, and a null handle answers failed
// instead of null_argument.
template <class I>
status copy_arrays(handle<I>* matrix) {
  if (!matrix || !matrix->storage) return status::failed;
  if (!has_lines(matrix->format)) return status::unsupported;
  const status copied = take_own_arrays(*matrix);
  // Lent values are dropped only once the copy exists; a failed copy leaves them in place.
  if (copied == status::success) forget_lent_values(*matrix);
  return copied;
}

// The operation decides nothing but whether values are conjugated: any other one than
// conj_transposed gives the plain transpose. Blocks keep the layout of the source.
template <class T, class I, class Handle>
int transpose_bsr(const Handle* matrix, operation op, Handle** result) {
  if (!matrix || !result) return OZR_SPARSE_NULL_ARGUMENT;
  if (matrix->format != storage_format::bsr) return OZR_SPARSE_UNSUPPORTED;
  if (matrix->elements != code_of<T>) return OZR_SPARSE_INVALID;
  if (!matrix->storage) return OZR_SPARSE_FAILED;
  const storage<I>& from = *matrix->storage;
  const row_view<I> rows(*matrix);
  line_arrays<I, T> arrays;
  const status made =
      transpose_arrays(rows, static_cast<const T*>(from.values), op == operation::conj_transposed,
                       repeated_entries::in_stored_order, 1, arrays);
  if (made != status::success) return static_cast<int>(made);
  // Width and lines change places here, since the rows of the result are the columns of the
  // source.
  return create_bsr(rows.width, rows.lines, rows.block_size, layout_of(from.block_layout != 0), arrays,
                    result);
}

// What a change of the block size answers, apart from success and a missing storage.
enum resize_status {
  // merge_blocks and split_blocks return these codes, and resize_blocks hands them on unchanged.
  // Zero stands for success.
  no_work_space = -2,
  sizes_dont_divide = -9,
  matrix_doesnt_divide = -10,
  resize_failed = -20
};

// Copies an n x n square of elements from one block to another.
template <class T>
void copy_square(const T* from, block_steps from_steps, T* to, block_steps to_steps, std::int64_t n) {
  // Positions on both sides come from their own steps, so a copy can also change between row-major
  // and column-major. Both pointers stand at the corner of the square, which may lie within a
  // larger block.
  for (std::int64_t r = 0; r < n; ++r) {
    for (std::int64_t c = 0; c < n; ++c) to[to_steps.at(r, c)] = from[from_steps.at(r, c)];
  }
}

// Joins squares of `factor` x `factor` blocks. What no block covers becomes 0.
template <class I, class T>
int merge_blocks(const row_view<I>& rows, const T* values, block_steps from_steps, std::int64_t factor,
                 block_steps to_steps, line_arrays<I, T>& result) {
  // The division cuts off a remainder, and multiplying back reveals it: 7 block rows with a factor
  // of 2 give 3, and 3 * 2 isn't 7.
  const std::int64_t new_rows = rows.lines / factor, new_columns = rows.width / factor;
  if (new_rows * factor != rows.lines || new_columns * factor != rows.width) return matrix_doesnt_divide;
  const std::int64_t old_size = rows.block_size, new_size = old_size * factor;
  workspace<std::int64_t> last_row(rows.width);  // that had a block in this column
  workspace<std::int64_t> place(new_columns);    // of the column's last new block
  if (!last_row || !place) return no_work_space;
  std::fill(last_row.begin(), last_row.end(), -1);
  std::fill(place.begin(), place.end(), -1);
  // Joining can't make more blocks than there were, so the old count is room enough for the
  // columns. Values wait until the true number is known.
  if (!result.allocate(new_rows, rows.total(), 1, false)) return resize_failed;

  std::int64_t to = 0;
  result.row_start[0] = 0;
  for (std::int64_t new_row = 0; new_row < new_rows; ++new_row) {
    const std::int64_t first = to;
    for (std::int64_t row = new_row * factor; row < (new_row + 1) * factor; ++row) {
      for (std::int64_t p = rows.begin(row); p < rows.end(row); ++p) {
        const std::int64_t column = rows.column(p);
        // A block column that occurs twice in one old row is refused, because both blocks would be
        // copied to the same square and the second would replace the first.
        if (std::exchange(last_row[column], row) == row) return resize_failed;
        // Positions from earlier new rows are smaller than `first`, so `place` needs no clearing
        // between rows. With first = 4, an entry of 2 is out of date and a new block starts; an
        // entry of 4 or more means that this new row has the block already.
        if (place[column / factor] >= first) continue;
        place[column / factor] = to;
        result.col_index[to++] = static_cast<I>(column / factor);
      }
    }
    // Sorting moves columns away from the positions noted in `place`. That is why the second pass
    // below notes them again before it copies values.
    sort_row(result.col_index.data() + first, to - first);
    result.row_start[new_row + 1] = static_cast<I>(to);
  }
  if (!values) return 0;

  std::int64_t elements = 0;
  // The number of elements is new_size * new_size * to. Both products are tested, as a wrapped one
  // would give an array too small for the copies below.
  if (__builtin_mul_overflow(new_size, new_size, &elements) ||
      __builtin_mul_overflow(elements, to, &elements)) {
    return resize_failed;
  }
  result.values = storage_array<T>(elements);
  if (!result.values) return resize_failed;
  std::fill(result.values.begin(), result.values.end(), T{});
  for (std::int64_t new_row = 0; new_row < new_rows; ++new_row) {
    for (std::int64_t p = result.row_start[new_row]; p < result.row_start[new_row + 1]; ++p) {
      // Every new column that the old rows below lead to was entered in this new row by the first
      // pass, so older positions left in `place` aren't read.
      place[result.col_index[p]] = p;
    }
    for (std::int64_t r = 0; r < factor; ++r) {
      const std::int64_t row = new_row * factor + r;
      for (std::int64_t p = rows.begin(row); p < rows.end(row); ++p) {
        // With a factor of 2 and old blocks of 3, old column 5 falls into new column 2 with c = 1,
        // so its square begins at element column 3 of the new block. `r` does the same for rows.
        const std::int64_t column = rows.column(p), c = column % factor;
        T* const block = result.values.data() + place[column / factor] * new_size * new_size;
        copy_square(values + p * rows.entry_size, from_steps, block + to_steps.at(r * old_size, c * old_size),
                    to_steps, old_size);
      }
    }
  }
  return 0;
}

// Cuts each block into `pieces` x `pieces` smaller ones, also where these are 0. A repeated block
// stays repeated.
template <class I, class T>
int split_blocks(const row_view<I>& rows, const T* values, block_steps from_steps, std::int64_t pieces,
                 block_steps to_steps, line_arrays<I, T>& result) {
  // The blocks of every row in order, each with its position. The source itself stays as it is.
  line_arrays<I, I> ordered;
  // The values of these arrays aren't elements but positions of blocks in the source. Sorting
  // moves them along with the columns, so the blocks themselves needn't be moved.
  if (!ordered.allocate(rows.lines, rows.total(), 1, true)) return no_work_space;
  std::int64_t next = 0;
  ordered.row_start[0] = 0;
  for (std::int64_t row = 0; row < rows.lines; ++row) {
    const std::int64_t first = next;
    for (std::int64_t p = rows.begin(row); p < rows.end(row); ++p, ++next) {
      ordered.col_index[next] = static_cast<I>(rows.column(p));
      ordered.values[next] = static_cast<I>(p);
    }
    sort_row(ordered.col_index.data() + first, next - first, companion<I>{ordered.values.data() + first});
    ordered.row_start[row + 1] = static_cast<I>(next);
  }

  // A block size of 6 cut into 3 pieces gives blocks of 2 with 4 elements. One old row becomes 3
  // new rows, and one old block becomes 9 new ones.
  const std::int64_t new_size = rows.block_size / pieces, new_entry = new_size * new_size;
  const std::int64_t new_rows = rows.lines * pieces, blocks = next * pieces * pieces;
  // Row and column counts grow by the number of pieces and may leave the range of the index type,
  // though those of the source fit.
  if (!fits<I>(new_rows) || !fits<I>(rows.width * pieces) ||
      !result.allocate(new_rows, blocks, new_entry, values != nullptr)) {
    return resize_failed;
  }
  std::int64_t to = 0, new_row = 0;
  result.row_start[0] = 0;
  // The view has base 0 and covers the sorted copy, so p counts in `ordered`, and
  // ordered.values[p] leads on to the block in the source. Since columns rise within a row, those
  // of the pieces do too.
  cut_blocks(
      row_view<I>(rows.lines, rows.width, 0, ordered.row_start.data(), ordered.col_index.data()), pieces,
      [&](std::int64_t p, std::int64_t r, std::int64_t c, std::int64_t column) {
        result.col_index[to] = static_cast<I>(column);
        if (values) {
          const T* const block = values + ordered.values[p] * rows.entry_size;
          copy_square(block + from_steps.at(r * new_size, c * new_size), from_steps,
                      result.values.data() + to * new_entry, to_steps, new_size);
        }
        ++to;
      },
      [&] { result.row_start[++new_row] = static_cast<I>(to); });
  return 0;
}

// Both helpers build arrays with base 0 from a source that stays unchanged. The base is put in
// afterwards, and only then is the handle made.
template <class T, class I, class Handle>
I resize_blocks(const Handle* matrix, I new_size, std::int32_t layout, Handle** result) {
  if (!matrix || !result) return OZR_SPARSE_NULL_ARGUMENT;
  if (matrix->format != storage_format::bsr) return OZR_SPARSE_UNSUPPORTED;
  if (matrix->elements != code_of<T>) return OZR_SPARSE_INVALID;
  if (!matrix->storage) return OZR_SPARSE_FAILED;
  const row_view<I> rows(*matrix);
  const T* const values = static_cast<const T*>(matrix->storage->values);
  const std::int64_t old_size = rows.block_size;
  // One size has to be a multiple of the other: 4 can become 2 or 8, but not 6. Testing for less
  // than 1 first also keeps the second remainder from dividing by 0.
  if (new_size < 1 || (new_size % old_size != 0 && old_size % new_size != 0)) return sizes_dont_divide;
  const block_steps from_steps(old_size, matrix->storage->block_layout != 0);
  const block_steps to_steps(new_size, layout == OZR_SPARSE_COLUMN_MAJOR);
  // An unchanged size counts as merging with a factor of 1. This still makes a new matrix with
  // sorted rows and the requested layout.
  const bool merges = new_size >= old_size;
  const std::int64_t factor = merges ? new_size / old_size : old_size / new_size;

  line_arrays<I, T> arrays;
  const int made = merges ? merge_blocks(rows, values, from_steps, factor, to_steps, arrays)
                          : split_blocks(rows, values, from_steps, factor, to_steps, arrays);
  if (made != 0) return made;
  const std::int64_t new_rows = merges ? rows.lines / factor : rows.lines * factor;
  const std::int64_t new_columns = merges ? rows.width / factor : rows.width * factor;
  if (rows.base != 0) {
    // The columns come first, because the last row start is still the plain number of blocks here.
    // Once the starts have moved on, it would be one too large.
    std::for_each_n(arrays.col_index.data(), arrays.row_start[new_rows], [](I& column) { ++column; });
    for (I& start : arrays.row_start) ++start;
  }
  const int created = create_bsr(new_rows, new_columns, new_size, layout, arrays, result);
  // Whatever the reason for the refusal, the caller gets one code. The arrays were not handed over
  // in that case and go with this call.
  return created == OZR_SPARSE_SUCCESS ? 0 : resize_failed;
}

// Both directions of the conversion between plain arrays. Blocks start `stride` elements apart.
struct block_shape {
  // The stride may be larger than size * size. Elements in between belong to no row or column of
  // the block.
  std::int64_t size, stride;
  block_steps steps;
};

// `last_seen` keeps, per block column, the first row of the block row that met it last. With
// blocks of 2, row 0 holding columns 0 and 1 and row 1 holding columns 1 and 3 meet block columns
// 0, 0, 0, 1, which counts as 2 blocks.
template <class I>
void count_blocks(const row_view<I>& rows, std::int64_t block_size, workspace<std::int64_t>& last_seen,
                  I* row_start) {
  std::int64_t total = 0;
  for (std::int64_t first = 0, block_row = 0; first < rows.lines; first += block_size) {
    // The last block row may be short: 5 rows in blocks of 2 make 3 block rows, the third with one
    // row.
    for (std::int64_t row = first; row < std::min(first + block_size, rows.lines); ++row) {
      for (std::int64_t p = rows.begin(row); p < rows.end(row); ++p) {
        total += std::exchange(last_seen[rows.column(p) / block_size], first) != first;
      }
    }
    row_start[++block_row] = static_cast<I>(total + rows.base);
  }
  // The caller learns here how much room the blocks need. The next call writes the base back.
  row_start[0] = static_cast<I>(total);
}

// Blocks of a row are placed as they are met, then sorted. Of elements that a row repeats the last one stays.
template <class I, class T>
void fill_blocks(const row_view<I>& rows, const T* values, const block_shape& shape,
                 workspace<std::int64_t>& place, const I* row_start, I* col_index, T* blocks) {
  for (std::int64_t first = 0, block_row = 0; first < rows.lines; first += shape.size, ++block_row) {
    // The starts come from an earlier call that counted, apart from the first one, which
    // csr_to_bsr has just written.
    const std::int64_t begin = row_start[block_row] - rows.base;
    std::int64_t next = begin;
    for (std::int64_t row = first; row < std::min(first + shape.size, rows.lines); ++row) {
      for (std::int64_t p = rows.begin(row); p < rows.end(row); ++p) {
        const std::int64_t column = rows.column(p), block_column = column / shape.size;
        std::int64_t& own = place[block_column];
        // A position before `begin` stems from an earlier block row or is the initial -1, so the
        // block column is new to this row. Its block is filled with zeros at once, since the row
        // may store just some of its elements.
        if (own < begin) {
          own = next++;
          col_index[own] = static_cast<I>(block_column + rows.base);
          if (values) std::fill_n(blocks + own * shape.stride, shape.size * shape.size, T{});
        }
        if (values) blocks[own * shape.stride + shape.steps.at(row - first, column % shape.size)] = values[p];
      }
    }
    if (blocks) {
      // Whole strides are moved along with the columns, so the room between blocks stays as wide
      // as it was.
      sort_row(col_index + begin, next - begin, companion<T>{blocks + begin * shape.stride, shape.stride});
    } else {
      sort_row(col_index + begin, next - begin);
    }
  }
}

// The view is taken by value because its width isn't given: it grows here to the largest column
// found, which then sets the size of the marks.
template <class I, class T>
status csr_to_bsr(row_view<I> rows, const T* values, const block_shape& shape, I task, I* row_start,
                  I* col_index, T* blocks) {
  // This tests size * size > stride without a product that could overflow. For blocks of 3, a
  // stride of 9 gives 9 / 3 = 3 and passes, while 8 gives 2 and is refused.
  if (shape.size < 1 || shape.size > shape.stride / shape.size) return status::invalid;
  for (std::int64_t row = 0; row < rows.lines; ++row) {
    for (std::int64_t p = rows.begin(row); p < rows.end(row); ++p) {
      if (rows.column(p) < 0) return status::invalid;
      rows.width = std::max(rows.width, rows.column(p) + 1);
    }
  }
  row_start[0] = static_cast<I>(rows.base);
  // The extra place covers a block column that is cut off: 5 columns in blocks of 2 need 5 / 2 + 1
  // = 3 marks.
  workspace<std::int64_t> marks(rows.width / shape.size + 1);
  if (!marks) return status::no_memory;
  std::fill(marks.begin(), marks.end(), -1);
  // A task of -1 only counts, so it touches neither columns nor blocks. A positive one fills in
  // columns and values, any other the columns alone. The marks hold row numbers for counting and
  // positions for filling; -1 is neither.
  if (task == -1) {
    count_blocks(rows, shape.size, marks, row_start);
  } else {
    fill_blocks(rows, task > 0 ? values : nullptr, shape, marks, row_start, col_index, blocks);
  }
  return status::success;
}

template <class I, class T>
status bsr_to_csr(const row_view<I>& rows, const T* blocks, const block_shape& shape, bool skips_zeros,
                  I* row_start, I* col_index, T* values) {
  const std::int64_t base = rows.base;
  std::int64_t to = 0;
  // As soon as an entry's number no longer fits the index type, nothing more is stored. The walk
  // still goes on, so that all row starts are written, and the call answers invalid at the end.
  bool has_room = true;
  *row_start++ = static_cast<I>(base);
  cut_blocks(
      rows, shape.size,
      [&](std::int64_t p, std::int64_t r, std::int64_t c, std::int64_t column) {
        const T* const element = blocks + p * shape.stride + shape.steps.at(r, c);
        // Leaving before the count moves on keeps dropped zeros out of the row starts as well.
        if (skips_zeros && *element == T{}) return;
        has_room = has_room && fits<I>(to + 1);
        if (!has_room) return;
        col_index[to] = static_cast<I>(column + base);
        if (values) values[to] = *element;
        ++to;
      },
      [&] { *row_start++ = static_cast<I>(to + base); });
  return has_room ? status::success : status::invalid;
}

// options[0] chooses the direction, 0 being CSR to BSR. options[1] is the index base of both
// sides, a nonzero options[2] means column-major blocks, options[3] = 1 drops zeros on the way to
// CSR, and options[5] is the task.
template <class T, class I>
status convert_arrays(const I* options, I rows, I block_size, I stride, T* csr_values, I* csr_col_index,
                      I* csr_row_start, T* bsr_values, I* bsr_col_index, I* bsr_row_start) {
  const I base = options[1], task = options[5];
  const block_shape shape = {block_size, stride, block_steps(block_size, options[2] != 0)};
  if (options[0] == 0) {
    return csr_to_bsr(row_view<I>(rows, 0, base, csr_row_start, csr_col_index), csr_values, shape, task,
                      bsr_row_start, bsr_col_index, bsr_values);
  }
  // Without blocks there is nothing to compare with zero or to copy, so both are turned off and
  // just the pattern is written. cut_blocks doesn't ask for the width, which is why the view can
  // give 0.
  const bool has_values = bsr_values != nullptr;
  return bsr_to_csr(row_view<I>(rows, 0, base, bsr_row_start, bsr_col_index), bsr_values, shape,
                    has_values && options[3] == 1, csr_row_start, csr_col_index,
                    has_values && task != 0 ? csr_values : nullptr);
}

}  // namespace

// The header only declares the template, so the combinations that other sources link to are made
// here.
#define OZR_INSTANTIATE(p, T, w, I) template status coo_to_csr(const coo_storage<I>&, line_arrays<I, T>&);
OZR_FOR_ALL_SPARSE(OZR_INSTANTIATE)

}  // namespace ozr::sparse

// Copying depends on the index width alone, so these functions carry no element type.
#define OZR_EXPORT_HANDLE(w, I)                                          \
  int ozr_sparse_copy_sparse_matrix_##w(ozr_sparse_matrix_##w* matrix) { \
    return static_cast<int>(ozr::sparse::copy_arrays<I>(matrix));        \
  }
OZR_FOR_BOTH_WIDTHS(OZR_EXPORT_HANDLE)

#define OZR_EXPORT(p, T, w, I)                                                                              \
  int ozr_sparse_##p##_convert_coo_to_csr_##w(const ozr_sparse_matrix_##w* matrix, I** row_start,           \
                                              I** col_index, T** values) {                                  \
    return static_cast<int>(ozr::sparse::convert_coo<T, I>(matrix, row_start, col_index, values));          \
  }                                                                                                         \
  int ozr_sparse_##p##_convert_4arrays_format_##w(ozr_sparse_matrix_##w* matrix) {                          \
    return static_cast<int>(ozr::sparse::compact<I>(matrix));                                               \
  }                                                                                                         \
  I ozr_sparse_##p##_bsrbsr_##w(const ozr_sparse_matrix_##w* matrix, I block_size, int32_t layout, int32_t, \
                                ozr_sparse_matrix_##w** result) {                                           \
    return ozr::sparse::resize_blocks<T>(matrix, block_size, layout, result);                               \
  }                                                                                                         \
  int ozr_sparse_##p##_convert_bsr_transpose_##w(const ozr_sparse_matrix_##w* matrix, I, int32_t,           \
                                                 int32_t op, ozr_sparse_matrix_##w** result) {              \
    return ozr::sparse::transpose_bsr<T, I>(matrix, ozr::operation{op}, result);                            \
  }                                                                                                         \
  int ozr_sparse_##p##_csrbsr_##w(const I* options, const I* rows, const I* block_size,                     \
                                  const I* block_stride, T* csr_values, I* csr_col_index, I* csr_row_start, \
                                  T* bsr_values, I* bsr_col_index, I* bsr_row_start) {                      \
    return static_cast<int>(ozr::sparse::convert_arrays<T>(options, *rows, *block_size, *block_stride,      \
                                                           csr_values, csr_col_index, csr_row_start,        \
                                                           bsr_values, bsr_col_index, bsr_row_start));      \
  }
OZR_FOR_ALL_SPARSE(OZR_EXPORT)
