// Products and solves with matrices stored by diagonals. Indices count from 1 and dense matrices are stored
// by columns, whatever a descriptor says.
#include "ozr/spblas.h"
#include "src/spblas/run.h"

namespace ozr::spblas {
namespace {

// Computes c := alpha op(A) b + beta c in two steps: c is scaled here, then the product is added
// to it. For beta 0 the scaling clears c without reading it, so old contents such as NaN don't
// reach the sum. b and c must not overlap, since the scaling would change b before it is read.
template <class T, class I>
void dia_mm(operation op, const sparse::diagonal_list<T, I>& a, I n, T alpha, matrix_case of, const T* b,
            I ldb, T beta, T* c, I ldc) {
  // c has as many rows as op(A): for a 2 by 3 matrix, 2 in a plain product and 3 in a transposed
  // one. The gap between these rows and ldc is left alone.
  scale(matrix_lines(c, transposes(op) ? a.columns : a.rows, n, ldc, false), beta);
  // A type letter that the rules don't list drops the product, so c ends as beta c and neither the
  // diagonals nor b are read. The scaling must therefore stay above this line.
  if (!of.is_known) return;
  // beta is 1 because c is already scaled. Passing the caller's value would apply it twice,
  // turning 5 with beta 2 into 20 instead of 10. A unit diagonal doesn't reach the kernel: run
  // itself adds alpha b to the first min(rows, columns) rows.
  run(sparse::diagonal_product<T, I>{.a = a,
                                     .how = read(op, of),
                                     .columns = n,
                                     .alpha = alpha,
                                     .in = b,
                                     .ld_in = ldb,
                                     .beta = T(1),
                                     .out = c,
                                     .ld_out = ldc},
      n);
}

// Solves op(A) Y = alpha B in place in c. The exports pass m for both sizes of A, so a.rows fits b
// and c whatever the operation. b may be c itself if ldb equals ldc, because each element is read
// before it is written.
template <class T, class I>
void dia_sm(operation op, const sparse::diagonal_list<T, I>& a, I n, T alpha, matrix_case of, const T* b,
            I ldb, T* c, I ldc) {
  load_scaled(matrix_lines(c, a.rows, n, ldc, false), alpha, matrix_lines(b, a.rows, n, ldb, false));
  // Type letter 'T' solves with the triangle, any other letter with the diagonal alone. If that
  // diagonal is unit as well, run leaves c at alpha b.
  run(sparse::diagonal_solve<T, I>{a, read(op, of), false, c, ldc}, n);
}

}  // namespace
}  // namespace ozr::spblas

using namespace ozr::spblas;

// The order is the one in which the exports fill a diagonal_list, after its rows and columns.
#define OZR_DIA(T, I) const T *values, const I *ldval, const I *distances, const I *ndiag
// The vector and short forms only fill in arguments and end in dia_mm or dia_sm. diagemv and
// diasymv pass m for both sizes and beta 0, so y needs no contents on entry. diasymv passes "N",
// since a symmetric matrix is its own transpose. In diatrsv, any uplo but L means upper and any
// diag but N means unit.
#define OZR_EXPORTS(p, T, w, I)                                                                              \
  void ozr_spblas_##w##ozr_##p##diamv(const char* trans, const I* m, const I* k, const T* alpha,             \
                                      const char* descr, OZR_DIA(T, I), const T* x, const T* beta, T* y) {   \
    const I one = 1;                                                                                         \
    ozr_spblas_##w##ozr_##p##diamm(trans, m, &one, k, alpha, descr, values, ldval, distances, ndiag, x,      \
                                   &one, beta, y, &one);                                                     \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##diamm(const char* trans, const I* m, const I* n, const I* k, const T* alpha, \
                                      const char* descr, OZR_DIA(T, I), const T* b, const I* ldb,            \
                                      const T* beta, T* c, const I* ldc) {                                   \
    dia_mm(parse_operation(dia_products, descr, *trans), {*m, *k, values, *ldval, distances, *ndiag}, *n,    \
           *alpha, parse_matrix(dia_products, descr), b, *ldb, *beta, c, *ldc);                              \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##diasv(const char* trans, const I* m, const T* alpha, const char* descr,      \
                                      OZR_DIA(T, I), const T* x, T* y) {                                     \
    const I one = 1;                                                                                         \
    ozr_spblas_##w##ozr_##p##diasm(trans, m, &one, alpha, descr, values, ldval, distances, ndiag, x, m, y,   \
                                   m);                                                                       \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##diasm(const char* trans, const I* m, const I* n, const T* alpha,             \
                                      const char* descr, OZR_DIA(T, I), const T* b, const I* ldb, T* c,      \
                                      const I* ldc) {                                                        \
    dia_sm(parse_operation(dia_solves, descr, *trans), {*m, *m, values, *ldval, distances, *ndiag}, *n,      \
           *alpha, parse_matrix(dia_solves, descr), b, *ldb, c, *ldc);                                       \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##diagemv(const char* trans, const I* m, OZR_DIA(T, I), const T* x, T* y) {    \
    const T one = 1, zero = 0;                                                                               \
    ozr_spblas_##w##ozr_##p##diamv(trans, m, m, &one, "GUNF", values, ldval, distances, ndiag, x, &zero, y); \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##diasymv(const char* uplo, const I* m, OZR_DIA(T, I), const T* x, T* y) {     \
    const char descr[] = {'S', *uplo, 'N', 'F'};                                                             \
    const T one = 1, zero = 0;                                                                               \
    ozr_spblas_##w##ozr_##p##diamv("N", m, m, &one, descr, values, ldval, distances, ndiag, x, &zero, y);    \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##diatrsv(const char* uplo, const char* trans, const char* diag, const I* m,   \
                                        OZR_DIA(T, I), const T* x, T* y) {                                   \
    const char descr[] = {'T', *uplo, *diag, 'F'};                                                           \
    const T one = 1;                                                                                         \
    ozr_spblas_##w##ozr_##p##diasv(trans, m, &one, descr, values, ldval, distances, ndiag, x, y);            \
  }
OZR_FOR_ALL_WIDTHS(OZR_EXPORTS)
