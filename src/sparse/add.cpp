// The sum of two sparse matrices as a new handle.
#include "src/sparse/factors.h"
#include "src/sparse/new_handle.h"
#include "src/sparse/order.h"
#include "src/sparse/two_pass.h"

namespace ozr::sparse {
namespace {

// alpha op(A) + B
template <class T, class I, class Handle>
status add(operation op, Handle* a_matrix, T alpha, const Handle* b_matrix, Handle** result) {
  if (!a_matrix || !b_matrix || !result) return status::null_argument;
  // The element code is compared first, so check_pair runs only on a handle whose values are of
  // type T. A mismatch answers invalid.
  const status checked =
      a_matrix->elements == code_of<T> ? check_pair<I>(op, *a_matrix, *b_matrix) : status::invalid;
  if (checked != status::success) return checked;
  const storage_format format = a_matrix->format;
  const operand<T, I> b(format, *b_matrix->storage);
  const shape size = shape_of(*a_matrix, op);
  // op(A) is measured in elements, B in lines and columns of blocks, so B's counts are multiplied
  // by its block size. With blocks of 2, a B of 3 by 4 blocks goes with an op(A) of 6 by 8.
  if (size.rows != b.lines * b.block_size || size.columns != b.width * b.block_size) return status::invalid;
  operand<T, I> a;
  const status ready = prepare(*a_matrix, op, a);
  if (ready != status::success) return ready;

  // Both operands are added under one order, so the lesser of the two counts. Marks, one per
  // column of B, are needed only when that order is open.
  const column_order order = std::min(order_of<I>(a), order_of<I>(b));
  const bool sorted = order != column_order::open;
  // To compare columns takes as long as eight walks over them. Elements are only moved.
  const std::int64_t elements = a.total() * a.entry_size + b.total() * b.entry_size;
  const work_time most = 8 * (index_time<I>(a) + index_time<I>(b)) + transfer_time<T>(4 * elements);
  const std::int64_t parts = result_parts(b.lines, most), base = std::min(a.base, b.base);
  const result_marks<I> marks(parts, sorted ? 0 : b.width);
  if (!marks) return status::no_memory;
  const auto add_rows = [&](std::int64_t part, const range& rows, sparse_result<T, I> c) {
    c.marks = marks.of_part(part);
    core::run(sparse_sum<T, I>{a, b, order, alpha, c}, rows.begin, rows.end);
  };
  line_arrays<I, T> arrays;
  // Only several threads have to know where each row begins before they fill it.
  const std::int64_t room = a.total() + b.total();
  // One part writes straight into arrays big enough for rows that share no column. Operands of 5
  // and 7 entries get room for 12; if 3 of them coincide, 9 are left and the arrays shrink to
  // that. When this allocation fails, the two passes below take over, also with a single part.
  if (parts == 1 && arrays.allocate(b.lines, room, b.entry_size, true)) {
    arrays.row_start[0] = static_cast<I>(base);
    const sparse_result<T, I> whole = {result_pass::at_once, base, arrays.row_start.data(),
                                       arrays.col_index.data(), arrays.values.data()};
    add_rows(0, {0, b.lines}, whole);
    // Row starts include the base, so it comes off before the last one is a count. Values shrink
    // by whole entries, which are blocks of entry_size elements.
    const std::int64_t entries = arrays.row_start[b.lines] - base;
    arrays.col_index.shrink(entries);
    arrays.values.shrink(entries * b.entry_size);
  } else {
    const status added = run_two_pass(decode_stage(OZR_SPARSE_WHOLE, false), parts, b.lines, base,
                                      b.entry_size, arrays, add_rows);
    if (added != status::success) return added;
  }
  return make_result(*a_matrix,
                     {format, static_cast<std::int32_t>(base), b_matrix->rows, b_matrix->columns,
                      b_matrix->storage->block_size, a.blocks_by_columns && b.blocks_by_columns, sorted},
                     arrays, result);
}

}  // namespace
}  // namespace ozr::sparse

#define OZR_EXPORT(p, T, w, I)                                                                   \
  int ozr_sparse_##p##_add_##w(int32_t op, ozr_sparse_matrix_##w* a, T alpha,                    \
                               const ozr_sparse_matrix_##w* b, ozr_sparse_matrix_##w** result) { \
    return static_cast<int>(ozr::sparse::add<T, I>(ozr::operation{op}, a, alpha, b, result));    \
  }
OZR_FOR_ALL_SPARSE(OZR_EXPORT)
