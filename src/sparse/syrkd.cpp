// Products with a dense result that is symmetric, of which the upper triangle is formed: C := alpha S S' +
// beta C and C := alpha S B S' + beta C with a dense B. S is the sparse matrix or, for a transposed
// operation, its conjugate transpose. Whoever is free takes the next rows: later ones are shorter.
#include "src/sparse/factors.h"
#include "src/sparse/two_pass.h"

namespace ozr::sparse {
namespace {

// A' A comes from the rows of A as they are stored: it needs no memory, and keeps nothing on the handle.
template <class T, class I>
void multiply_transposed(const gram_product<T, I>& product) {
  // Every piece looks at all indices of A, so there are few. With two a thread, the longest takes no more
  // than a thread's share of a triangle.
  constexpr std::int64_t pieces_per_thread = 2;
  // What a thread's looks at an entry take, in products. Short rows don't make up for that.
  constexpr std::int64_t looks = 8;
  const std::int64_t n = product.columns, most = result_parts(n);
  std::int64_t shared = n * n / 2;
  for (std::int64_t line = 0; most > 1 && line < product.a.lines; ++line) {
    const std::int64_t length = product.a.length(line);
    shared += length * (length + 1) / 2 - looks * length;
  }
  const std::int64_t threads = threads_worth(lines_time<T>(0, shared), most);
  if (threads == 1) return core::run(product, 0, n);
  const std::int64_t pieces = std::min(n, pieces_per_thread * threads);
  parallel_pieces(threads, pieces, [&](std::int64_t piece) {
    const range rows = share(piece, pieces, n);
    core::run(product, rows.begin, rows.end);
  });
}

template <class T, class I>
status multiply(operation op, handle<I>* matrix, T alpha, T beta, T* c, dense_layout layout, I ldc) {
  if (!c || !matrix) return status::null_argument;
  if (!is_known(op) || ldc < 0 || matrix->elements != code_of<T>) return status::invalid;
  if (matrix->format != storage_format::csr) return status::unsupported;
  operand<T, I> a, transposed;
  status ready = prepare(*matrix, operation::plain, a);
  if (ready != status::success) return ready;
  if (ldc < (transposes(op) ? a.width : a.lines)) return status::invalid;
  const bool by_rows = layout != dense_layout::column_major;
  const std::int64_t row_step = by_rows ? ldc : 1, column_step = by_rows ? 1 : ldc;
  if (transposes(op)) {
    multiply_transposed(gram_product<T, I>{a, alpha, beta, c, a.width, row_step, column_step});
    return status::success;
  }

  ready = prepare(*matrix, operation::conj_transposed, transposed);
  if (ready != status::success) return ready;
  const std::int64_t parts = result_parts(a.lines, longest_product<T>(a.total(), transposed));
  const part_lines<I> skipped(parts, transposed.lines, I{0});
  if (!skipped) return status::no_memory;
  share_result_rows(parts, a.lines, [&](std::int64_t part, const range& rows) {
    const product_into_dense<T, I> product = {
        a, transposed, alpha, beta, c, a.lines, row_step, column_step, skipped.of_part(part)};
    core::run(product, rows.begin, rows.end);
  });
  return status::success;
}

template <class T, class I>
status multiply_around(operation op, handle<I>* matrix, const T* b, dense_layout b_layout, I ldb, T alpha,
                       T beta, T* c, dense_layout c_layout, I ldc) {
  if (!matrix || !b || !c) return status::null_argument;
  if (!is_known(op) || ldb < 0 || ldc < 0 || matrix->elements != code_of<T>) return status::invalid;
  if (b_layout != c_layout || matrix->format != storage_format::csr) return status::unsupported;
  operand<T, I> s;
  const status ready = prepare(*matrix, transposes(op) ? operation::conj_transposed : op, s);
  if (ready != status::success) return ready;
  if (ldb < s.width || ldc < s.lines) return status::invalid;
  // Each entry meets a row of B.
  const std::int64_t parts = result_parts(s.lines, 4.0 * s.width * lines_time<T>(0, s.total()));
  const workspace<T> rows_of_sb(parts * s.width);
  if (!rows_of_sb) return status::no_memory;
  const bool by_rows = c_layout == dense_layout::row_major;
  share_result_rows(parts, s.lines, [&](std::int64_t part, const range& rows) {
    const product_around_dense<T, I> product = {
        s,    b, by_rows ? ldb : 1, by_rows ? 1 : ldb, alpha,
        beta, c, by_rows ? ldc : 1, by_rows ? 1 : ldc, rows_of_sb.data() + part * s.width};
    core::run(product, rows.begin, rows.end);
  });
  return status::success;
}

}  // namespace
}  // namespace ozr::sparse

#define OZR_EXPORT(p, T, w, I)                                                                              \
  int ozr_sparse_##p##_syrkd_##w(int32_t op, ozr_sparse_matrix_##w* a, T alpha, T beta, T* c,               \
                                 int32_t layout, I ldc) {                                                   \
    using namespace ozr::sparse;                                                                            \
    return static_cast<int>(                                                                                \
        multiply<T, I>(ozr::operation{op}, a, alpha, beta, c, dense_layout{layout}, ldc));                  \
  }                                                                                                         \
  int ozr_sparse_##p##_syprd_##w(int32_t op, ozr_sparse_matrix_##w* a, const T* b, int32_t b_layout, I ldb, \
                                 T alpha, T beta, T* c, int32_t c_layout, I ldc) {                          \
    using namespace ozr::sparse;                                                                            \
    return static_cast<int>(multiply_around<T, I>(ozr::operation{op}, a, b, dense_layout{b_layout}, ldb,    \
                                                  alpha, beta, c, dense_layout{c_layout}, ldc));            \
  }
OZR_FOR_ALL_SPARSE(OZR_EXPORT)
