// LU factors without interchanges: the first steps of a factorisation, and solves with a tridiagonal one.
#include <algorithm>

#include "common/core/option_letters.h"
#include "common/options.h"
#include "ozr/blas.h"

namespace {

// Columns factored together before the rest of the matrix is updated. With k = 150 the blocks are
// columns 0 to 63, 64 to 127 and 128 to 149.
constexpr int64_t block = 64;

// The first k steps of A = L U; the rest of the matrix takes their updates. The answer is `info`.
template <class T, class Trsm, class Gemm>
int64_t getrfnpi(const char* routine, int64_t m, int64_t n, int64_t k, T* a, int64_t lda, const Trsm& trsm,
                 const Gemm& gemm) {
  // Numbers are the arguments' places in the exported routine, and the first bad one wins. `a` is
  // the fourth and isn't checked, so `lda` gives 5.
  const int64_t invalid = m < 0                           ? 1
                          : n < 0                         ? 2
                          : k < 0 || k > std::min(m, n)   ? 3
                          : lda < std::max(m, int64_t{1}) ? 5
                                                          : 0;
  if (invalid != 0) {
    ozr::core::report_option(routine, invalid);
    return -invalid;
  }
  const auto at = [&](int64_t i, int64_t j) { return a + i + j * lda; };
  int64_t info = 0;
  for (int64_t first = 0; first < k; first += block) {
    const int64_t end = std::min(first + block, k);
    for (int64_t j = first; j < end; ++j) {
      const T pivot = *at(j, j);
      if (pivot == T(0)) {
        // Keeps the first zero pivot, counted from 1: a zero at j = 4 gives 5, and later ones
        // don't replace it.
        if (info == 0) info = j + 1;
        continue;
      }
      for (int64_t i = j + 1; i < m; ++i) *at(i, j) /= pivot;
      // Updates stop at the block's last column but run down all rows, so the block's part of L is
      // complete when the columns to the right need it.
      for (int64_t c = j + 1; c < end; ++c)
        for (int64_t i = j + 1; i < m; ++i) *at(i, c) -= *at(i, j) * *at(j, c);
    }
    const int64_t width = end - first, rows = m - end, columns = n - end;
    const T one = 1, minus = -1;
    // Makes the block's rows of U right of it, by solving with the unit lower triangle just
    // formed. It must come before the product below, which reads these rows.
    trsm("L", "L", "N", "U", &width, &columns, &one, at(first, first), &lda, at(first, end), &lda);
    // Takes L times U off what is left. For m = n = 200 and k = 150 the last block has width 22,
    // and a 50 by 50 remainder is updated and left unfactored.
    gemm("N", "N", &rows, &columns, &width, &minus, at(end, first), &lda, at(first, end), &lda, &one,
         at(end, end), &lda);
  }
  return info;
}

// Solves op(L U) X = B in place. L has ones on its diagonal and dl below, U has d on its diagonal and
// du above.
template <class T>
void dttrsb(char trans, int64_t n, int64_t nrhs, const T* dl, const T* d, const T* du, T* b, int64_t ldb) {
  const bool conjugates = ozr::is_letter(trans, 'C');
  // Any letter but N takes the transposed path below; C conjugates the factors as well.
  const auto op = [=](T value) { return conjugates ? ozr::conjugate(value) : value; };
  for (T* x = b; x < b + nrhs * ldb; x += ldb) {
    if (ozr::is_letter(trans, 'N')) {
      // L first, downwards, then U upwards. With dl = 2, d = 4, 5, du = 3 and b = 10, 30, the
      // first loop makes 30 - 2 * 10 = 10, the second 10 / 5 = 2 and (10 - 3 * 2) / 4 = 1. No
      // element of d may be zero.
      for (int64_t i = 1; i < n; ++i) x[i] -= dl[i - 1] * x[i - 1];
      for (int64_t i = n - 1; i >= 0; --i) x[i] = (i + 1 < n ? x[i] - du[i] * x[i + 1] : x[i]) / d[i];
    } else {
      // Transposing swaps the factors: op(U) is now the lower one and goes first, downwards, and
      // op(L) follows upwards without a division, its diagonal being ones.
      for (int64_t i = 0; i < n; ++i) x[i] = (i > 0 ? x[i] - op(du[i - 1]) * x[i - 1] : x[i]) / op(d[i]);
      for (int64_t i = n - 2; i >= 0; --i) x[i] -= op(dl[i]) * x[i + 1];
    }
  }
}

}  // namespace

#define OZR_NO_PIVOTS(p, T)                                                                               \
  decltype(ozr_blas_##p##trsm) ozr_blas_x##p##trsm;                                                       \
  decltype(ozr_blas_##p##gemm) ozr_blas_x##p##gemm;                                                       \
  OZR_API void ozr_lapack_x##p##getrfnpi(const int64_t* m, const int64_t* n, const int64_t* k, T* a,      \
                                         const int64_t* lda, int64_t* info) {                             \
    *info = getrfnpi(#p "getrfnpi", *m, *n, *k, a, *lda, ozr_blas_x##p##trsm, ozr_blas_x##p##gemm);       \
  }                                                                                                       \
  OZR_API void ozr_lapack_ps_x##p##dttrsb(const char* trans, const int64_t* n, const int64_t* nrhs,       \
                                          const T* dl, const T* d, const T* du, T* b, const int64_t* ldb, \
                                          int64_t* info) {                                                \
    dttrsb(*trans, *n, *nrhs, dl, d, du, b, *ldb);                                                        \
    *info = 0;                                                                                            \
  }
extern "C" {
OZR_FOR_ALL_TYPES(OZR_NO_PIVOTS)
}
