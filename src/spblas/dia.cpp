// Products and solves with matrices stored by diagonals. Indices count from 1
// and dense matrices are stored by columns, whatever a descriptor says. Kernels
// only add to what beta has been applied to, and the identity needs none.
#include "common/core/spblas.h"
#include "ozr/spblas.h"
#include "src/spblas/dense_lines.h"
#include "src/spblas/matrix_case.h"

namespace ozr::spblas {
namespace {

template <class T, class I>
struct dia_matrix {
  const T* values;
  const I* ld;
  const I* distances;
  const I* diagonals;
};

// Kernels take the sizes of op(A).
template <class T, class I>
void dia_mv(operation op, I m, I k, T alpha, matrix_case of, const dia_matrix<T, I>& a, const T* x, T beta,
            T* y) {
  const I rows = transposes(op) ? k : m, columns = transposes(op) ? m : k;
  scale(vector_lines(y, rows), beta);
  if (!of.is_known) return;
  if (of.is_identity()) {
    const I order = std::min(m, k);
    return add_scaled(vector_lines(y, order), alpha, vector_lines(x, order));
  }
  const auto [code, factor] = call_for(op, of, alpha);
  core::dia_mv_kernel<T, I>(code)(&rows, &columns, &factor, a.values, a.ld, a.distances, a.diagonals, x, y);
}

template <class T, class I>
void dia_mm(operation op, I m, I n, I k, T alpha, matrix_case of, const dia_matrix<T, I>& a, const T* b,
            I ldb, T beta, T* c, I ldc) {
  const I rows = transposes(op) ? k : m, columns = transposes(op) ? m : k;
  scale(matrix_lines(c, rows, n, ldc, false), beta);
  if (!of.is_known) return;
  if (of.is_identity()) {
    const I order = std::min(m, k);
    return add_scaled(matrix_lines(c, order, n, ldc, false), alpha, matrix_lines(b, order, n, ldb, false));
  }
  const auto [code, factor] = call_for(op, of, alpha);
  core::dia_mm_kernel<T, I>(code)(&n, &rows, &columns, &factor, a.values, a.ld, a.distances, a.diagonals, b,
                                  &ldb, &beta, c, &ldc);
}

template <class T, class I>
void dia_sv(operation op, I m, T alpha, matrix_case of, const dia_matrix<T, I>& a, const T* x, T* y) {
  load_scaled(vector_lines(y, m), alpha, vector_lines(x, m));
  if (of.is_identity()) return;
  const kernel_code code = call_for(op, of, alpha).code;
  if (of.type == structure::diagonal)
    return core::dia_diagonal_sv_kernel<T, I>(code)(&m, a.values, a.ld, a.distances, a.diagonals, y);
  I bounds[5];
  core::dia<I>::find(of.lower, of.unit)(a.distances, a.diagonals, &bounds[0], &bounds[1], &bounds[2],
                                        &bounds[3], &bounds[4]);
  core::dia_sv_kernel<T, I>(code)(&m, a.values, a.ld, a.distances, y, &bounds[0], &bounds[1], &bounds[2],
                                  &bounds[3]);
}

template <class T, class I>
void dia_sm(operation op, I m, I n, T alpha, matrix_case of, const dia_matrix<T, I>& a, const T* b, I ldb,
            T* c, I ldc) {
  load_scaled(matrix_lines(c, m, n, ldc, false), alpha, matrix_lines(b, m, n, ldb, false));
  if (of.is_identity()) return;
  const kernel_code code = call_for(op, of, alpha).code;
  if (of.type == structure::diagonal)
    return core::dia_diagonal_sm_kernel<T, I>(code)(&m, &n, a.values, a.ld, a.distances, a.diagonals, c,
                                                    &ldc);
  I bounds[5];
  core::dia<I>::find(of.lower, of.unit)(a.distances, a.diagonals, &bounds[0], &bounds[1], &bounds[2],
                                        &bounds[3], &bounds[4]);
  core::dia_sm_kernel<T, I>(code)(&n, &m, a.values, a.ld, a.distances, a.diagonals, c, &ldc, &bounds[0],
                                  &bounds[1], &bounds[2], &bounds[3]);
}

}  // namespace
}  // namespace ozr::spblas

using namespace ozr::spblas;

#define OZR_DIA(T, I) const T *values, const I *ldval, const I *distances, const I *ndiag
#define OZR_EXPORTS(p, T, w, I)                                                                              \
  void ozr_spblas_##w##ozr_##p##diamv(const char* trans, const I* m, const I* k, const T* alpha,             \
                                      const char* descr, OZR_DIA(T, I), const T* x, const T* beta, T* y) {   \
    dia_mv(parse_operation(dia_products, descr, *trans), *m, *k, *alpha, parse_matrix(dia_products, descr),  \
           dia_matrix<T, I>{values, ldval, distances, ndiag}, x, *beta, y);                                  \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##diamm(const char* trans, const I* m, const I* n, const I* k, const T* alpha, \
                                      const char* descr, OZR_DIA(T, I), const T* b, const I* ldb,            \
                                      const T* beta, T* c, const I* ldc) {                                   \
    dia_mm(parse_operation(dia_products, descr, *trans), *m, *n, *k, *alpha,                                 \
           parse_matrix(dia_products, descr), dia_matrix<T, I>{values, ldval, distances, ndiag}, b, *ldb,    \
           *beta, c, *ldc);                                                                                  \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##diasv(const char* trans, const I* m, const T* alpha, const char* descr,      \
                                      OZR_DIA(T, I), const T* x, T* y) {                                     \
    dia_sv(parse_operation(dia_solves, descr, *trans), *m, *alpha, parse_matrix(dia_solves, descr),          \
           dia_matrix<T, I>{values, ldval, distances, ndiag}, x, y);                                         \
  }                                                                                                          \
  void ozr_spblas_##w##ozr_##p##diasm(const char* trans, const I* m, const I* n, const T* alpha,             \
                                      const char* descr, OZR_DIA(T, I), const T* b, const I* ldb, T* c,      \
                                      const I* ldc) {                                                        \
    dia_sm(parse_operation(dia_solves, descr, *trans), *m, *n, *alpha, parse_matrix(dia_solves, descr),      \
           dia_matrix<T, I>{values, ldval, distances, ndiag}, b, *ldb, c, *ldc);                             \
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
