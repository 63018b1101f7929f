// Products and solves with BSR matrices. General products with a vector apply beta as they go; all others add
// to an output that it has been applied to.
#include "src/spblas/bsr.h"

#include "ozr/spblas.h"
#include "src/spblas/run.h"

namespace ozr::spblas {
namespace {

// A matrix as kernels read it. The values of the first row come first, whatever its start says. An identity
// may have neither.
template <class T, class I>
sparse::operand<T, I> block_rows(I m, I k, I lb, const matrix_case& of, const T* values, const I* columns,
                                 const I* start, const I* end) {
  // Kernels subtract the base from a start to index the arrays, so both are moved back by what the
  // first start adds. With starts from 1, start[0] = 4 and lb = 2, skipped is 3: columns moves
  // back 3 and values 12, and block 3 is again the first one given. A matrix without rows has no
  // start to read.
  const std::int64_t base = !of.zero_based, skipped = m > 0 && !is_identity(of) ? start[0] - base : 0;
  // The count of skipped blocks has 64 bits, so its product with lb * lb doesn't wrap in the
  // narrow index type. The last flag says that blocks lie by columns, which goes with indices that
  // count from 1.
  return {m, k, base, values - skipped * lb * lb, columns - skipped, start, end, lb, !of.zero_based};
}

// Kernels multiply by a diagonal matrix as it is.
template <class T, class I>
void multiply(operation op, const matrix_case& of, sparse::dense_product<T, I> p) {
  // Only the square part holds diagonal blocks: of 3 by 5 blocks, 3 by 3 are left. That part has
  // the shape of its transpose, so a transposing operation is restated for the transpose. The
  // lines of the output that are cut off need nothing more, as the callers have applied beta to
  // all of it.
  if (of.type == matrix_type::diagonal) {
    p.a.lines = p.a.width = std::min(p.a.lines, p.a.width);
    if (transposes(op)) op = on_transpose(op);
  }
  // The transpose of an antisymmetric matrix is its negative, so the sign goes into alpha: 3
  // becomes -3. p is a copy, and the caller's alpha stays.
  if (of.type == matrix_type::antisymmetric && transposes(op)) p.alpha = -p.alpha;
  // Must follow the changes to op above, or the kernel would be told of a transposition that has
  // already been dealt with.
  p.how = read(op, of);
  run(p, p.a.lines);
}

// Solves in place: s.y must hold the right-hand sides, already multiplied by alpha, and ends up
// with the solution. `columns` is the number of right-hand sides.
template <class T, class I>
void solve(operation op, const matrix_case& of, std::int64_t columns, sparse::dense_solve<T, I> s) {
  s.how = read(op, of);
  run(s, columns);
}

}  // namespace

template <class T, class I>
void bsr_mv(operation op, I m, I k, I lb, T alpha, matrix_case of, const T* values, const I* columns,
            const I* start, const I* end, const T* x, T beta, T* y) {
  // An empty matrix leaves y as it is, and beta isn't applied either.
  if (m == 0 || k == 0 || lb == 0) return;
  // Beta may count only once. Where the kernel applies it, y isn't scaled first; elsewhere y is
  // scaled here and the kernel gets 1. Done twice, a beta of 2 would act as 4.
  const bool applies_beta = op == operation::plain && of.type == matrix_type::general;
  // The length follows the operation as the caller gave it, before multiply restates it for a
  // diagonal matrix: 3 by 5 blocks of order 2, transposed, give 10 elements. It is widened before
  // the product with lb, which could overflow a 32-bit index.
  if (!applies_beta) scale(vector_lines(y, std::int64_t{transposes(op) ? k : m} * lb), beta);
  multiply<T, I>(op, of,
                 {.a = block_rows(m, k, lb, of, values, columns, start, end),
                  .alpha = alpha,
                  .in = x,
                  .beta = applies_beta ? beta : T(1),
                  .out = y});
}

// Unlike bsr_mv, this scales C for every kind of matrix, so the kernel gets a beta of 1. B and C
// lie by rows when indices count from 0, else by columns, and ldb and ldc are read accordingly.
template <class T, class I>
void bsr_mm(operation op, I m, I n, I k, I lb, T alpha, matrix_case of, const T* values, const I* columns,
            const I* start, const I* end, const T* b, I ldb, T beta, T* c, I ldc) {
  if (m == 0 || k == 0 || n == 0 || lb == 0) return;
  scale(matrix_lines(c, std::int64_t{transposes(op) ? k : m} * lb, n, ldc, of.zero_based), beta);
  multiply<T, I>(op, of,
                 {.a = block_rows(m, k, lb, of, values, columns, start, end),
                  .by_rows = of.zero_based,
                  .columns = n,
                  .alpha = alpha,
                  .in = b,
                  .ld_in = ldb,
                  .beta = T(1),
                  .out = c,
                  .ld_out = ldc});
}

namespace {

// y := alpha inv(op(A)) x. The scaled x is put in y and the solve then works on y alone, so x is
// no longer needed once it is loaded.
template <class T, class I>
void bsr_sv(operation op, I m, I lb, T alpha, matrix_case of, const T* values, const I* columns,
            const I* start, const I* end, const T* x, T* y) {
  if (m == 0 || lb == 0) return;
  const dense_lines<T> out = vector_lines(y, std::int64_t{m} * lb);
  // With alpha 0 the result is zero whatever the matrix holds, so neither x nor the blocks are
  // read.
  if (alpha == T(0)) return scale(out, alpha);
  load_scaled(out, alpha, vector_lines(x, out.length));
  solve<T, I>(op, of, 1, {.a = block_rows(m, m, lb, of, values, columns, start, end), .y = y});
}

// C := alpha inv(op(A)) B with n right-hand sides, in the same two steps as bsr_sv: load, then
// solve in place.
template <class T, class I>
void bsr_sm(operation op, I m, I n, I lb, T alpha, matrix_case of, const T* values, const I* columns,
            const I* start, const I* end, const T* b, I ldb, T* c, I ldc) {
  if (m == 0 || n == 0) return;
  // Dense matrices are measured in elements, not blocks: m = 3 and lb = 2 give 6 rows. n counts
  // plain columns and isn't multiplied.
  const std::int64_t rows = std::int64_t{m} * lb;
  // Has to come before the solve, which takes its right-hand sides from C. Both matrices share the
  // order of storage that the base of the indices implies.
  load_scaled(matrix_lines(c, rows, n, ldc, of.zero_based), alpha,
              matrix_lines(b, rows, n, ldb, of.zero_based));
  solve<T, I>(op, of, n,
              {.a = block_rows(m, m, lb, of, values, columns, start, end),
               .by_rows = of.zero_based,
               .y = c,
               .ld_y = ldc});
}

}  // namespace
}  // namespace ozr::spblas

using namespace ozr::spblas;

// The arrays of a matrix as they stand in each parameter list. Rows have separate starts and ends,
// so they needn't follow one another without gaps.
#define OZR_BSR(T, I) const T *values, const I *columns, const I *start, const I *end
// Entry points take scalars by address, and the operation and the matrix are parsed from letters,
// with one table for products and another for solves. Just bsr_mv and bsr_mm are instantiated
// explicitly, as the header declares them for other sources; the solves are local to this one.
#define OZR_EXPORT(p, T, w, I)                                                                               \
  void ozr_spblas_##w##ozr_##p##bsrmv(const char* trans, const I* m, const I* k, const I* lb,                \
                                      const T* alpha, const char* descr, OZR_BSR(T, I), const T* x,          \
                                      const T* beta, T* y) {                                                 \
    bsr_mv(parse_operation(bsr_products, descr, *trans), *m, *k, *lb, *alpha,                                \
           parse_matrix(bsr_products, descr), values, columns, start, end, x, *beta, y);                     \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##bsrmm(const char* trans, const I* m, const I* n, const I* k, const I* lb,    \
                                      const T* alpha, const char* descr, OZR_BSR(T, I), const T* b,          \
                                      const I* ldb, const T* beta, T* c, const I* ldc) {                     \
    bsr_mm(parse_operation(bsr_products, descr, *trans), *m, *n, *k, *lb, *alpha,                            \
           parse_matrix(bsr_products, descr), values, columns, start, end, b, *ldb, *beta, c, *ldc);         \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##bsrsv(const char* trans, const I* m, const I* lb, const T* alpha,            \
                                      const char* descr, OZR_BSR(T, I), const T* x, T* y) {                  \
    bsr_sv(parse_operation(bsr_solves, descr, *trans), *m, *lb, *alpha, parse_matrix(bsr_solves, descr),     \
           values, columns, start, end, x, y);                                                               \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##bsrsm(const char* trans, const I* m, const I* n, const I* lb,                \
                                      const T* alpha, const char* descr, OZR_BSR(T, I), const T* b,          \
                                      const I* ldb, T* c, const I* ldc) {                                    \
    bsr_sm(parse_operation(bsr_solves, descr, *trans), *m, *n, *lb, *alpha, parse_matrix(bsr_solves, descr), \
           values, columns, start, end, b, *ldb, c, *ldc);                                                   \
  }                                                                                                          \
  template decltype(bsr_mv<T, I>) bsr_mv<T, I>;                                                              \
  template decltype(bsr_mm<T, I>) bsr_mm<T, I>;

// A general product of this kind never conjugates.
#define OZR_EXPORT_SIMPLE(p, T, w, I, name, base)                                                            \
  void ozr_spblas_##w##ozr_##name##p##bsrgemv(const char* trans, const I* m, const I* lb, const T* a,        \
                                              const I* ia, const I* ja, const T* x, T* y) {                  \
    const char descr[] = {'G', ' ', ' ', base};                                                              \
    const T one = 1, zero = 0;                                                                               \
    ozr_spblas_##w##ozr_##p##bsrmv(ozr::is_letter(*trans, 'N') ? "N" : "T", m, m, lb, &one, descr, a, ja,    \
                                   ia, ia + 1, x, &zero, y);                                                 \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##name##p##bsrsymv(const char* uplo, const I* m, const I* lb, const T* a,         \
                                              const I* ia, const I* ja, const T* x, T* y) {                  \
    const char descr[] = {'S', *uplo, 'N', base};                                                            \
    const T one = 1, zero = 0;                                                                               \
    ozr_spblas_##w##ozr_##p##bsrmv("N", m, m, lb, &one, descr, a, ja, ia, ia + 1, x, &zero, y);              \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##name##p##bsrtrsv(const char* uplo, const char* trans, const char* diag,         \
                                              const I* m, const I* lb, const T* a, const I* ia, const I* ja, \
                                              const T* x, T* y) {                                            \
    const char descr[] = {'T', *uplo, *diag, base};                                                          \
    const T one = 1;                                                                                         \
    ozr_spblas_##w##ozr_##p##bsrsv(trans, m, lb, &one, descr, a, ja, ia, ia + 1, x, y);                      \
  }
// The simple routines come twice: with no prefix for indices that count from 1, and with cspblas_
// for those that count from 0. They pass ia and ia + 1 as start and end, so each row ends where
// the next one starts.
#define OZR_EXPORTS(p, T, w, I) \
  OZR_EXPORT(p, T, w, I)        \
  OZR_EXPORT_SIMPLE(p, T, w, I, , 'F') OZR_EXPORT_SIMPLE(p, T, w, I, cspblas_, 'C')
OZR_FOR_ALL_WIDTHS(OZR_EXPORTS)
