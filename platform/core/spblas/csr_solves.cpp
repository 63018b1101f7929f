// Solves with CSR matrices. Triangular systems find alpha
// applied to the right-hand sides, diagonal ones apply it.
#include "common/spblas/spblas_kernels.def"
#include "ozr/spblas.h"
#include "platform/core/spblas/csr.h"
#include "platform/core/spblas/solve.h"

namespace ozr_core::spblas {
namespace {

// Solves in place: c is the only dense operand, so it brings the right-hand sides and takes the
// solutions. Each call handles all m rows of its own columns.
template <class T, class I>
void csr_sm(request ask, range columns, const I* m, const T* alpha, const T* values, const I* column_index,
            const I* row_start, const I* row_end, T* c, const I* ldc, bool other_base) {
  // Only the given columns are scaled, so a column must be in just one call's range or alpha would
  // count twice. For triangular systems alpha is not even read.
  if (!ask.off_diagonal && *alpha != T(1))
    for_each_element(ask.by_rows, {0, *m}, columns,
                     [&](int64_t line, int64_t k) { c[line * *ldc + k] *= *alpha; });
  // other_base turns the base around: a zero_based request gives false here when other_base is
  // false, as in the products, and true when it is set.
  const csr_matrix<T, I> matrix{ask.zero_based == other_base, values, column_index, row_start, row_end};
  solve(triangular_system{ask, matrix, *m, c, *ldc}, columns);
}

}  // namespace
}  // namespace ozr_core::spblas

using namespace ozr_core::spblas;

// A vector is a matrix of one column; in both layouts its elements are neighbours with leading dimension 1.
#define OZR_SV(letters, p, T, w, I)                                                                      \
  OZR_API void ozr_spblas_##w##p##csr##letters##__svout_seq(const I* m, const T* alpha, const T* values, \
                                                            const I* column_index, const I* row_start,   \
                                                            const I* row_end, T* y) {                    \
    const I one = 1;                                                                                     \
    csr_sm<T, I>(read(#letters), {0, 1}, m, alpha, values, column_index, row_start, row_end, y, &one,    \
                 false);                                                                                 \
  }
// The unnamed parameter is not read, as first and last alone tell the columns: 5 and 8 give {4,
// 8}, four columns. other_base is read in every call, and any value but zero sets it.
#define OZR_SM(letters, p, T, w, I)                                                                          \
  OZR_API void ozr_spblas_##w##p##csr##letters##__smout_par(                                                 \
      const I* first, const I* last, const I* m, const I*, const T* alpha, const T* values,                  \
      const I* column_index, const I* row_start, const I* row_end, T* c, const I* ldc,                       \
      const I* other_base) {                                                                                 \
    csr_sm<T, I>(read(#letters), {*first - 1, *last}, m, alpha, values, column_index, row_start, row_end, c, \
                 ldc, *other_base);                                                                          \
  }
// Work is divided by columns alone, which leaves nothing to share out for a single vector.
#define OZR_CSR_SOLVES(p, T, w, I) OZR_CSR_SV_SEQ(OZR_SV, p, T, w, I) OZR_CSR_SM_PAR(OZR_SM, p, T, w, I)

extern "C" {
OZR_FOR_ALL_WIDTHS(OZR_CSR_SOLVES)
}
