// Triple products A B A' and A' B A with a sparse result, in one step or in stages. A and its transpose come
// as plain arrays. B is a symmetric or Hermitian handle; its completed copy is made once and serves later
// calls. The upper triangle of the result is formed.
#include "src/sparse/triangle.h"
#include "src/sparse/two_pass.h"
#include "src/sparse/values.h"

namespace ozr::sparse {
namespace {

// An unknown stage makes columns and values for row starts that are there.
constexpr result_request decode(std::int32_t stage, bool has_columns) {
  const bool is_known = stage >= OZR_SPARSE_WHOLE && stage <= OZR_SPARSE_FINISH_PATTERN;
  if (!is_known) return {.row_starts = false, .columns = true, .values = true};
  return decode_stage(stage, has_columns);
}

// The whole of B, completed from the triangle that the descriptor names.
template <class T, class I>
status complete(handle<I>* matrix, const descriptor& how, operand<T, I>& whole) {
  // The first check that fails gives the answer, and the handle isn't changed before all of them
  // have passed.
  if (!matrix) return status::null_argument;
  if (matrix->elements != code_of<T>) return status::invalid;
  const bool is_symmetric_type = how.type > matrix_type::general && how.type <= matrix_type::block_diagonal;
  const storage<I>* const completed = triangle_of(*matrix, how.fill);
  // A descriptor of another type is still accepted when the handle already keeps a completed copy
  // for this fill mode.
  if (!is_symmetric_type && !(completed && completed->row_start)) return status::unsupported;
  if (how.fill != fill_mode::lower && how.fill != fill_mode::upper) return status::failed;
  const T* values = nullptr;
  // This comes before ensure_hermitian, which goes by is_outdated to decide whether the kept copy
  // has to be compared or made again.
  read_values_anew(*matrix);
  const status built = ensure_hermitian(*matrix, how.fill, how.diagonal, values);
  // Lack of memory is passed on as it is. Other failures become `failed`, such as the
  // `unsupported` that ensure_triangle answers for a B that isn't square.
  if (built != status::success) return built == status::no_memory ? built : status::failed;
  // `values` points into the copy that the handle owns, so the handle must keep that copy for as
  // long as the operand is in use.
  whole = operand<T, I>(matrix->format, *triangle_of(*matrix, how.fill), values);
  return status::success;
}

// What each part needs to form a row of A B.
template <class T, class I>
struct left_rows {
  // These two stand before the buffers because members are initialised in the order of their
  // declaration, and the buffers' lengths are computed from them.
  std::int64_t width, size;
  part_lines<I> places;
  workspace<I> columns;
  workspace<T> values;

  // With 3 parts and a B of 10 block columns with 2 x 2 blocks, size is 40, so there is room for
  // 30 column indices and 120 values. Without values size is 0.
  left_rows(std::int64_t parts, const operand<T, I>& middle, bool with_values)
      : width(middle.width),
        size(with_values ? width * middle.entry_size : 0),
        places(parts, width, I{0}),
        columns(parts * width),
        values(parts * size) {}
  explicit operator bool() const { return places && columns && values; }
};

// A plain operation takes A as the left factor and gives A B A'. Any other takes the transpose as
// the left factor and gives A' B A.
template <class T, class I>
status multiply(std::int32_t stage, operation op, const operand<T, I>& a, const operand<T, I>& transposed,
                const descriptor& how, handle<I>* b, bool b_by_columns, std::int64_t base, I** row_start,
                I** col_index, T** values) {
  // The caller's column pointer is read here, so it has to be set before the call, even for a
  // stage that only writes it.
  const result_request request = decode(stage, *col_index != nullptr);
  result_arrays<I, T> arrays(request, row_start, col_index, values);
  const operand<T, I>&left = op == operation::plain ? a : transposed,
                   &right = op == operation::plain ? transposed : a;
  operand<T, I> middle;
  const status completed = complete(b, how, middle);
  if (completed != status::success) return completed;
  // B is square and the right factor has as many lines as the left one has columns, so this one
  // comparison of lines covers both joins. The block layouts matter only for blocks larger than 1
  // x 1.
  const bool fits_together = middle.block_size == a.block_size && middle.lines == right.lines;
  if (!fits_together || (a.block_size > 1 && middle.blocks_by_columns != b_by_columns))
    return status::invalid;

  // A row of A B has no more entries than B has columns.
  const work_time most =
      longest_product<T>(left.total(), middle) + longest_product<T>(left.lines * middle.width, right);
  // The estimate adds both multiplications: the left factor by B, then the rows of A B by the
  // right factor. For 100 rows and a B with 50 columns, the second is reckoned with 5000 entries.
  const std::int64_t parts = result_parts(left.lines, most);
  // Marks go by column of the result and skipped entries by line of the right factor. Both are
  // made per part, so that parts running at the same time don't write to each other's.
  const result_marks<I> marks(parts, right.width);
  const skipped_entries<I> skipped(parts, right.lines);
  const left_rows<T, I> rows_of_ab(parts, middle, request.values);
  if (!marks || !skipped || !rows_of_ab) return status::no_memory;
  const status done = run_two_pass(request, parts, left.lines, base, a.entry_size, arrays,
                                   [&](std::int64_t part, const range& rows, sparse_result<T, I> c) {
                                     // `c` is a copy of this call's own, so setting its fields
                                     // doesn't touch other parts.
                                     c.marks = marks.of_part(part);
                                     c.skipped = skipped.of_part(part, c.pass);
                                     // Part 2 of a B with 10 block columns and 2 x 2 blocks starts
                                     // at column index 20 and at value 80.
                                     const triple_product<T, I> product = {
                                         left,
                                         middle,
                                         right,
                                         c,
                                         rows_of_ab.places.of_part(part),
                                         rows_of_ab.columns.data() + part * rows_of_ab.width,
                                         rows_of_ab.values.data() + part * rows_of_ab.size};
                                     core::run(product, rows.begin, rows.end);
                                   });
  // After a failure nothing is handed out.
  if (done == status::success) arrays.hand_out();
  return done;
}

}  // namespace
}  // namespace ozr::sparse

// The CSR function is the BSR one with blocks of size 1, where multiply doesn't compare the
// layouts. It calls the BSR function ahead of its definition, so the headers have to declare that.
// The transpose is described with rows and columns exchanged, and the result pointers are passed
// on in reverse: row starts, columns, values.
#define OZR_EXPORT(p, T, w, I)                                                                             \
  int ozr_sparse_##p##_csr__g_n_sypr_##w(                                                                  \
      int32_t stage, int32_t op, I rows, I columns, int32_t a_base, const T* a, const I* ja, const I* ia,  \
      const I* ia_end, int32_t t_base, const T* t, const I* jt, const I* it, const I* it_end,              \
      ozr_sparse_descriptor how, ozr_sparse_matrix_##w* b, int32_t c_base, T** c, I** jc, I** ic) {        \
    return ozr_sparse_##p##_bsr__g_n_sypr_##w(stage, op, rows, columns, a_base, a, ja, ia, ia_end, t_base, \
                                              t, jt, it, it_end, how, b, c_base, c, jc, ic, 0, 0, 1);      \
  }                                                                                                        \
  int ozr_sparse_##p##_bsr__g_n_sypr_##w(                                                                  \
      int32_t stage, int32_t op, I rows, I columns, int32_t a_base, const T* a, const I* ja, const I* ia,  \
      const I* ia_end, int32_t t_base, const T* t, const I* jt, const I* it, const I* it_end,              \
      ozr_sparse_descriptor how, ozr_sparse_matrix_##w* b, int32_t c_base, T** c, I** jc, I** ic,          \
      I a_layout, I b_layout, I block_size) {                                                              \
    using namespace ozr::sparse;                                                                           \
    return static_cast<int>(                                                                               \
        multiply<T, I>(stage, ozr::operation{op},                                                          \
                       {rows, columns, a_base != 0, a, ja, ia, ia_end, block_size, a_layout != 0},         \
                       {columns, rows, t_base != 0, t, jt, it, it_end, block_size, a_layout != 0},         \
                       decode(how), b, b_layout != 0, c_base != 0, ic, jc, c));                            \
  }
OZR_FOR_ALL_SPARSE(OZR_EXPORT)
