// The products of CSR matrices that the core exports, a source for each element type.
#pragma once

#include "common/spblas/spblas_kernels.def"
#include "ozr/spblas.h"
#include "platform/core/spblas/csr.h"
#include "platform/core/spblas/product.h"

namespace ozr_core::spblas {

// Multiplies one vector by the given rows of M; the scalars come as pointers and are read here.
// Since it is never inlined, the exported functions share one body for each pair of T and I. The
// vectors are handed on as single columns with leading dimension 1.
template <class T, class I>
[[gnu::noinline]] void csr_mv(request ask, range rows, const I* m, const I* k, const T* alpha,
                              const T* values, const I* column_index, const I* row_start, const I* row_end,
                              const T* x, T* y, const T* beta) {
  const csr_matrix<T, I> matrix{!ask.zero_based, values, column_index, row_start, row_end};
  multiply_vector(product{ask, matrix, *m, *k, *alpha, x, 1, *beta, y, 1}, rows);
}

template <class T, class I>
[[gnu::noinline]] void csr_mm(request ask, range given, const I* m, const I* n, const I* k, const T* alpha,
                              const T* values, const I* column_index, const I* row_start, const I* row_end,
                              const T* b, const I* ldb, T* c, const I* ldc, const T* beta) {
  const csr_matrix<T, I> matrix{!ask.zero_based, values, column_index, row_start, row_end};
  const product p{ask, matrix, *m, *k, *alpha, b, *ldb, *beta, c, *ldc};
  // General products by rows are given a range of rows, all others one of columns.
  const bool rows_given = ask.by_rows && ask.all_count() && !ask.transposed;
  // When columns are given, each call walks M from row 0, so it applies beta to its own columns
  // itself, and calls with disjoint columns write to disjoint elements, even where rows of M
  // scatter into the output.
  multiply_matrix(p, rows_given ? given : range{0, *m}, rows_given ? range{0, *n} : given);
}

}  // namespace ozr_core::spblas

#define OZR_MV_PARAMETERS(T, I)                                                                       \
  const I *m, const I *k, const T *alpha, const T *values, const I *column_index, const I *row_start, \
      const I *row_end, const T *x, T *y, const T *beta
// Same names and order as the parameters above, and as in csr_mv after its range. alpha, values
// and x share one type, so a swap of them would compile unnoticed.
#define OZR_MV_ARGUMENTS m, k, alpha, values, column_index, row_start, row_end, x, y, beta
#define OZR_MM_PARAMETERS(T, I)                                                               \
  const I *m, const I *n, const I *k, const T *alpha, const T *values, const I *column_index, \
      const I *row_start, const I *row_end, const T *b, const I *ldb, T *c, const I *ldc, const T *beta
#define OZR_MM_ARGUMENTS m, n, k, alpha, values, column_index, row_start, row_end, b, ldb, c, ldc, beta

// The letters become part of the name and, as a string, the request. The range turns from counting
// from 1 with its end included to counting from 0 with its end left out: 3 and 5 give {2, 5}.
// Transposed and mirrored products scatter into all of y and apply beta with the range that begins
// at row 0, so that range must come first and ranges must not run at once on the same y.
#define OZR_MV_PAR(letters, p, T, w, I)                                                    \
  OZR_API void ozr_spblas_##w##p##csr##letters##__mvout_par(const I* first, const I* last, \
                                                            OZR_MV_PARAMETERS(T, I)) {     \
    csr_mv<T, I>(read(#letters), {*first - 1, *last}, OZR_MV_ARGUMENTS);                   \
  }
// One range holds all rows, so beta reaches the whole output within this call.
#define OZR_MV_SEQ(letters, p, T, w, I)                                                \
  OZR_API void ozr_spblas_##w##p##csr##letters##__mvout_seq(OZR_MV_PARAMETERS(T, I)) { \
    csr_mv<T, I>(read(#letters), {0, *m}, OZR_MV_ARGUMENTS);                           \
  }
#define OZR_MM_PAR(letters, p, T, w, I)                                                    \
  OZR_API void ozr_spblas_##w##p##csr##letters##__mmout_par(const I* first, const I* last, \
                                                            OZR_MM_PARAMETERS(T, I)) {     \
    csr_mm<T, I>(read(#letters), {*first - 1, *last}, OZR_MM_ARGUMENTS);                   \
  }
#define OZR_MM_SEQ(letters, p, T, w, I)                                                \
  OZR_API void ozr_spblas_##w##p##csr##letters##__mmout_seq(OZR_MM_PARAMETERS(T, I)) { \
    csr_mm<T, I>(read(#letters), {0, *n}, OZR_MM_ARGUMENTS);                           \
  }

// An empty w is valid: with p = d the names begin with ozr_spblas_dcsr, and with w = lp64_ they
// begin with ozr_spblas_lp64_dcsr.
#define OZR_CSR_PRODUCTS(p, T, w, I)     \
  OZR_CSR_MV_PAR(OZR_MV_PAR, p, T, w, I) \
  OZR_CSR_MV_SEQ(OZR_MV_SEQ, p, T, w, I) \
  OZR_CSR_MM_PAR(OZR_MM_PAR, p, T, w, I) OZR_CSR_MM_SEQ(OZR_MM_SEQ, p, T, w, I)

using namespace ozr_core::spblas;
