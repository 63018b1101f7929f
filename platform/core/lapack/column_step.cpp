// The steps that eliminate a column of a QR factorisation from one pass over it: products of the column below
// the diagonal with all columns give its norm, the reflector's products and the update of the columns on its
// right at once. `info` above 0 says that the products are of no use for this column.
#include <algorithm>
#include <cmath>
#include <complex>
#include <limits>

#include "common/magnitude.h"
#include "ozr/blas.h"

namespace {

using ozr::conjugate;
using ozr::real_of;

// Tiny products have lost digits, perhaps all of them, and huge ones may be infinite. The first is the
// squared norm.
template <class T>
int64_t are_useless(int64_t n, const T* products, real_of<T> threshold) {
  return std::any_of(products, products + n, [&](T product) {
    const real_of<T> size = ozr::magnitude(product);
    return !(size > threshold && size <= std::numeric_limits<real_of<T>>::max());
  });
}

// H^H (alpha, x) = (beta, 0) with H = I - tau v v^H. From the squared norm of x follows all but v = (1, s x),
// whose s takes the norm's place. False when beta is out of reach; then nothing is changed.
template <class T>
bool generate_from_norm(T& alpha, T& norm, T& tau) {
  using R = real_of<T>;
  const R length = std::sqrt(std::norm(alpha) + std::real(norm));
  if (!(length <= std::numeric_limits<R>::max())) return false;
  const R beta = -std::copysign(length, std::real(alpha));
  tau = (beta - alpha) / beta;
  norm = R(1) / (alpha - beta);
  alpha = beta;
  return true;
}

}  // namespace

#define OZR_COLUMN_STEP(p, T, ger)                                                                          \
  void p##larfg_(const int64_t*, T*, T*, const int64_t*, T*);                                               \
  decltype(ozr_blas_##p##ger) ozr_blas_x##p##ger;                                                           \
  OZR_API void ozr_lapack_##p##checkvec(const int64_t* n, const T* products, const real_of<T>* threshold,   \
                                        int64_t* info) {                                                    \
    *info = are_useless(*n, products, *threshold);                                                          \
  }                                                                                                         \
  OZR_API void ozr_lapack_##p##larfgn(const int64_t* n, T* alpha, T* x, const int64_t* incx, T* norm,       \
                                      T* tau, int64_t* info) {                                              \
    if (*info <= 0 && generate_from_norm(*alpha, *norm, *tau)) return;                                      \
    *info = 1;                                                                                              \
    p##larfg_(n, alpha, x, incx, tau);                                                                      \
  }                                                                                                         \
  /* Makes products with x and a row of A products with v, and those the coefficients of the update. */     \
  OZR_API void ozr_lapack_##p##dfirstval(const int64_t* n, T* products, const T* row, const int64_t* lda,   \
                                         const T* s, const T* tau) {                                        \
    for (int64_t i = 0; i < *n; ++i) products[i] = -*tau * (conjugate(row[i * *lda]) + *s * products[i]);   \
  }                                                                                                         \
  /* On some rows of column k, counted from 1, and the columns on its right. The block that starts at the \
     diagonal, where v is 1, has k as its marker. */ \
  OZR_API void ozr_lapack_##p##larfser(const int64_t* info, const int64_t* k, T* block, const int64_t* n,   \
                                       const int64_t* lda, const T* coefficients, const int64_t* marker,    \
                                       const int64_t* rows) {                                               \
    if (*info <= 0)                                                                                         \
      for (int64_t i = *marker == *k; i < *rows; ++i) block[i] *= *coefficients;                            \
    const int64_t columns = *n - *k, step = 1;                                                              \
    const T one = 1;                                                                                        \
    ozr_blas_x##p##ger(rows, &columns, &one, block, &step, coefficients + 1, &step, block + *lda, lda);     \
  }

extern "C" {
OZR_COLUMN_STEP(s, float, ger)
OZR_COLUMN_STEP(d, double, ger)
OZR_COLUMN_STEP(c, ozr_complex8, gerc)
OZR_COLUMN_STEP(z, ozr_complex16, gerc)
}
