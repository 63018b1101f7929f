// Panels with the triangular factor T of their reflectors, Q = I - V T V^H, in one call.
#include <algorithm>
#include <type_traits>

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

// laqrf takes panels with at least as many rows as columns; geqrf_pf takes all. gelqf_pf and geqlf_pf want n
// or m elements of work, as the factorisations without T do.
#define OZR_PANEL_FACTORS(p, T)                                                                            \
  OZR_API void ozr_lapack_##p##laqrf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, \
                                     T* t, const int64_t* ldt, T*, const int64_t*) {                       \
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

extern "C" {
OZR_FOR_ALL_TYPES(OZR_PANEL_FACTORS)
}
