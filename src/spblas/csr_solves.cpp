// Solves with triangular and diagonal matrices in CSR and CSC. The output takes the right-hand sides,
// multiplied by alpha, and they are solved there.
#include "ozr/spblas.h"
#include "src/spblas/run.h"

namespace ozr::spblas {
namespace {

// Solves op(A) Y = alpha B for an A of order m: c gets alpha b and is then overwritten with the
// solution. With zero-based indices b and c are stored by rows, so ldb and ldc step from row to
// row.
template <class T, class I>
void csr_sm(operation op, I m, I n, T alpha, matrix_case of, const T* values, const I* columns,
            const I* start, const I* end, const T* b, I ldb, T* c, I ldc) {
  // This has to come first, as the solve sees only c. For an identity it is all the work: "GLU"
  // parses to a unit diagonal, so run does nothing more.
  load_scaled(matrix_lines(c, m, n, ldc, of.zero_based), alpha, matrix_lines(b, m, n, ldb, of.zero_based));
  run(
      sparse::csr_solve<T, I>{
          {m, m, !of.zero_based, values, columns, start, end}, read(op, of), of.zero_based, c, ldc},
      n);
}

template <class T, class I>
void csc_sm(operation op, I m, I n, T alpha, matrix_case of, const T* values, const I* rows, const I* start,
            const I* end, const T* b, I ldb, T* c, I ldc) {
  // CSC arrays read as CSR give the transpose, so operation and triangle must both be turned over:
  // a plain solve with a lower A becomes a transposed one with an upper matrix. The index base,
  // and with it the layout of b and c, stays.
  csr_sm(on_transpose(op), m, n, alpha, on_transpose(of), values, rows, start, end, b, ldb, c, ldc);
}

}  // namespace
}  // namespace ozr::spblas

using namespace ozr::spblas;

// The vector forms pass 1 as leading dimension. By rows that makes m lines of one element, 1
// apart; by columns, one line of m. Either way x and y are contiguous.
#define OZR_EXPORT(p, T, w, I, format)                                                                       \
  void ozr_spblas_##w##ozr_##p##format##sv(const char* trans, const I* m, const T* alpha, const char* descr, \
                                           const T* values, const I* indices, const I* start, const I* end,  \
                                           const T* x, T* y) {                                               \
    format##_sm(parse_operation(csr_solves, descr, *trans), *m, I(1), *alpha,                                \
                parse_matrix(csr_solves, descr), values, indices, start, end, x, I(1), y, I(1));             \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##format##sm(                                                                  \
      const char* trans, const I* m, const I* n, const T* alpha, const char* descr, const T* values,         \
      const I* indices, const I* start, const I* end, const T* b, const I* ldb, T* c, const I* ldc) {        \
    format##_sm(parse_operation(csr_solves, descr, *trans), *m, *n, *alpha, parse_matrix(csr_solves, descr), \
                values, indices, start, end, b, *ldb, c, *ldc);                                              \
  }

// Row i runs from ia[i] up to ia[i + 1], so ia needs m + 1 entries and serves as both start and
// end. The call takes ja before ia, the reverse of this signature.
#define OZR_EXPORT_SIMPLE(p, T, w, I, name, base)                                                           \
  void ozr_spblas_##w##ozr_##name##p##csrtrsv(const char* uplo, const char* trans, const char* diag,        \
                                              const I* m, const T* a, const I* ia, const I* ja, const T* x, \
                                              T* y) {                                                       \
    const char descr[] = {'T', *uplo, *diag, base};                                                         \
    const T one = 1;                                                                                        \
    ozr_spblas_##w##ozr_##p##csrsv(trans, m, &one, descr, a, ja, ia, ia + 1, x, y);                         \
  }
#define OZR_EXPORTS(p, T, w, I) \
  OZR_EXPORT(p, T, w, I, csr)   \
  OZR_EXPORT(p, T, w, I, csc)   \
  OZR_EXPORT_SIMPLE(p, T, w, I, , 'F') OZR_EXPORT_SIMPLE(p, T, w, I, cspblas_, 'C')
OZR_FOR_ALL_WIDTHS(OZR_EXPORTS)
