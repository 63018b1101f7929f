// Panels with the triangular factor T of their reflectors, Q = I - V T V^H, in one call.
#include <immintrin.h>

#include <algorithm>
#include <limits>
#include <utility>

#include "common/core/reflectors.h"
#include "ozr/types.h"

extern "C" {
#define OZR_LAPACK(p, T)                                                                                  \
  void p##geqrt3_(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* t, const int64_t* ldt, \
                  int64_t* info);                                                                         \
  void p##geqr2_(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, T* work,           \
                 int64_t* info);                                                                          \
  void p##gelqf_(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, T* work,           \
                 const int64_t* lwork, int64_t* info);                                                    \
  decltype(p##gelqf_) p##geqlf_;                                                                          \
  void p##larft_(const char* direct, const char* storage, const int64_t* n, const int64_t* k, const T* v, \
                 const int64_t* ldv, const T* tau, T* t, const int64_t* ldt, size_t, size_t);
OZR_FOR_ALL_TYPES(OZR_LAPACK)
#undef OZR_LAPACK
}

namespace {

using namespace ozr;

// For a few columns C: C := C - v f' if there is a v, and products := C' w, or the squares of their lengths without a w.
template <int count, class R>
void pass(int64_t rows, const R* v, const R* f, R* c, int64_t ldc, const R* w, R* products) {
  typedef R vector __attribute__((vector_size(32), aligned(alignof(R)), may_alias));
  constexpr int64_t lanes = sizeof(vector) / sizeof(R);
  vector sums[count] = {};
  R factors[count], rest[count] = {};
  std::copy_n(f, count, factors);
  int64_t i = 0;
  for (; i + lanes <= rows; i += lanes) {
    const vector in_v = v ? *reinterpret_cast<const vector*>(v + i) : vector{},
                 in_w = w ? *reinterpret_cast<const vector*>(w + i) : vector{};
#pragma GCC unroll 4
    for (int k = 0; k < count; ++k) {
      vector& in_c = *reinterpret_cast<vector*>(c + i + k * ldc);
      if (v) in_c -= factors[k] * in_v;
      sums[k] += in_c * (w ? in_w : in_c);
    }
  }
  for (; i < rows; ++i) {
#pragma GCC unroll 4
    for (int k = 0; k < count; ++k) {
      R& in_c = c[i + k * ldc];
      if (v) in_c -= factors[k] * v[i];
      rest[k] += in_c * (w ? w[i] : in_c);
    }
  }
#pragma GCC unroll 4
  for (int k = 0; k < count; ++k) {
    for (int lane = 0; lane < lanes; ++lane) rest[k] += sums[k][lane];
    products[k] = rest[k];
  }
}

constexpr int64_t most_columns = 128;
constexpr int64_t most_with_t = 8192;  // elements, above which LAPACK's products of matrices pay

// For up to so many. In long columns of like elements rounding errors go one way, so sums are taken by halves.
template <class R>
void pass(int64_t rows, int64_t columns, const R* v, const R* f, R* c, int64_t ldc, const R* w, R* products) {
  if (rows > 1024) {
    const int64_t half = rows / 2;
    R others[most_columns];
    pass(half, columns, v, f, c, ldc, w, products);
    pass(rows - half, columns, v ? v + half : v, f, c + half, ldc, w ? w + half : w, others);
    for (int64_t k = 0; k < columns; ++k) products[k] += others[k];
    return;
  }
  int64_t k = 0;
  for (; k + 4 <= columns; k += 4) pass<4>(rows, v, f + k, c + k * ldc, ldc, w, products + k);
  for (; k < columns; ++k) pass<1>(rows, v, f + k, c + k * ldc, ldc, w, products + k);
}

// LAPACK passes over a panel twice for each reflector, and once more for T. Here one pass applies a reflector and forms
// the products with the next. T isn't made when `t` is null.
template <class R>
void factor_panel(int64_t m, int64_t n, R* a, int64_t lda, R* tau, R* t, int64_t ldt) {
  constexpr R least_precise_square = std::numeric_limits<R>::min() / (std::numeric_limits<R>::epsilon() / 2);
  const unsigned callers = _mm_getcsr();  // who need not see that a sum of squares overflows
  _mm_setcsr(callers | _MM_MASK_MASK);
  R factors[most_columns] = {}, products[most_columns];  // of the last reflector, if any, and each column
  for (int64_t j = 0, end = 0; j < std::min(m, n); ++j) {
    // Zeros below all reflectors are left out.
    const int64_t reached = std::max(end, j + 1);
    for (end = m; end > reached && a[end - 1 + j * lda] == 0;) --end;
    const int64_t rows = end - j;
    R* const v = a + j * (lda + 1);  // from the diagonal's row down
    const R* const last_v = j > 0 ? v - lda : v;

    *v -= factors[j] * *last_v;
    R scale;  // larfgn makes it of the squared length
    pass<R>(rows - 1, 1, last_v + 1, factors + j, v + 1, lda, nullptr, &scale);
    bool is_unscaled = scale >= least_precise_square;
    core::larfgn(rows, *v, v + 1, scale, tau[j], is_unscaled);
    for (int64_t i = 1; is_unscaled && i < rows; ++i) v[i] *= scale;

    const R diagonal = std::exchange(*v, R(1));
    pass(rows, n - j - 1, last_v, factors + j + 1, v + lda, lda, v, products + j + 1);
    if (t) pass<R>(rows, j, nullptr, factors, a + j, lda, v, products);
    *v = diagonal;
    for (int64_t k = j + 1; k < n; ++k) a[j + k * lda] -= factors[k] = tau[j] == 0 ? 0 : tau[j] * products[k];

    if (!t) continue;
    R* const column = t + j * ldt;  // -tau T V' v
    for (int64_t l = 0; l < j; ++l) {
      column[l] = 0;
      for (int64_t k = 0; k <= l; ++k) column[k] -= tau[j] * products[l] * t[k + l * ldt];
    }
    column[j] = tau[j];
  }
  _mm_setcsr(callers);
}

}  // namespace

// laqrf takes panels with at least as many rows as columns; geqrf_pf takes all. gelqf_pf and geqlf_pf want n
// or m elements of work, as the factorisations without T do.
#define OZR_PANEL_FACTORS(p, T)                                                                            \
  OZR_API void ozr_lapack_##p##laqrf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, \
                                     T* t, const int64_t* ldt, T*, const int64_t*) {                       \
    if constexpr (!is_complex<T>)                                                                          \
      if (*n <= *m && *m * *n <= most_with_t) return factor_panel(*m, *n, a, *lda, tau, t, *ldt);          \
    int64_t info = 0;                                                                                      \
    p##geqrt3_(m, n, a, lda, t, ldt, &info);                                                               \
    for (int64_t i = 0; i < *n; ++i) tau[i] = t[i * (*ldt + 1)];                                           \
  }                                                                                                        \
  OZR_API void ozr_lapack_x##p##geqrf_pf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda,     \
                                         T* tau, T* t, const int64_t* ldt, const void*) {                  \
    if (std::min(*m, *n) <= 0) return;                                                                     \
    if (*m >= *n) return ozr_lapack_##p##laqrf(m, n, a, lda, tau, t, ldt, nullptr, nullptr);               \
    int64_t info = 0;                                                                                      \
    p##geqr2_(m, n, a, lda, tau, t, &info); /* T is as long as the work array */                           \
    p##larft_("F", "C", m, m, a, lda, tau, t, ldt, 1, 1);                                                  \
  }                                                                                                        \
  OZR_API void ozr_lapack_x##p##gelqf_pf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda,     \
                                         T* tau, T* t, const int64_t* ldt, T* work, const int64_t* lwork,  \
                                         int64_t* info) {                                                  \
    const int64_t k = std::min(*m, *n);                                                                    \
    *info = *lwork < *m ? -9 : 0;                                                                          \
    if (*info != 0) return;                                                                                \
    p##gelqf_(m, n, a, lda, tau, work, lwork, info);                                                       \
    p##larft_("F", "R", n, &k, a, lda, tau, t, ldt, 1, 1);                                                 \
  }                                                                                                        \
  /* The reflectors stand in the last columns. */                                                          \
  OZR_API void ozr_lapack_x##p##geqlf_pf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda,     \
                                         T* tau, T* t, const int64_t* ldt, T* work, const int64_t* lwork,  \
                                         int64_t* info) {                                                  \
    const int64_t k = std::min(*m, *n);                                                                    \
    *info = *lwork < *n ? -9 : 0;                                                                          \
    if (*info != 0) return;                                                                                \
    p##geqlf_(m, n, a, lda, tau, work, lwork, info);                                                       \
    p##larft_("B", "C", m, &k, a + (*n - k) * *lda, lda, tau, t, ldt, 1, 1);                               \
  }

// In place of LAPACK's, where every small factorisation ends, and every panel of others.
#define OZR_PANEL(p, R)                                                                                  \
  decltype(p##geqr2_) __real_##p##geqr2_, __wrap_##p##geqr2_;                                            \
  void __wrap_##p##geqr2_(const int64_t* m, const int64_t* n, R* a, const int64_t* lda, R* tau, R* work, \
                          int64_t* info) {                                                               \
    if (*m < 0 || *n < 0 || *lda < std::max<int64_t>(*m, 1) || *n > most_columns)                        \
      return __real_##p##geqr2_(m, n, a, lda, tau, work, info);                                          \
    factor_panel<R>(*m, *n, a, *lda, tau, nullptr, 0);                                                   \
    *info = 0;                                                                                           \
  }

extern "C" {
OZR_FOR_REAL_TYPES(OZR_PANEL)
OZR_FOR_ALL_TYPES(OZR_PANEL_FACTORS)
}
