// Sequential kernels of the core for orthogonal factors: products of elementary reflectors H = I - tau v vᴴ.
#pragma once

#include <cstdint>

#include "common/element.h"
#include "common/options.h"
#include "ozr/lapack.h"

namespace ozr::core {

// In which factorisation a factor Q was left.
enum class q_form { qr, lq, ql, rq };

// Whether the vectors of the reflectors are the rows of their matrix, and whether the last reflector
// comes first.
constexpr bool is_rowwise(q_form form) { return form == q_form::lq || form == q_form::rq; }
constexpr bool is_backward(q_form form) { return form == q_form::ql || form == q_form::rq; }

// The whole routines, with the arguments of the entry points in ozr/lapack.h. They check them.
#define OZR_CORE_Q_ROUTINE(name, T) extern "C" decltype(ozr_lapack_##name) core_ozr_lapack_x##name;
#define OZR_CORE_Q(group, T)                                                                               \
  OZR_FOR_Q_FORMS(OZR_CORE_Q_ROUTINE, group##g, T)                                                         \
  OZR_FOR_Q_FORMS(OZR_CORE_Q_ROUTINE, group##m, T)                                                         \
  inline std::int64_t generate_q(q_form form, std::int64_t m, std::int64_t n, std::int64_t k, T* a,        \
                                 std::int64_t lda, const T* tau, T* work, std::int64_t lwork) {            \
    constexpr decltype(&core_ozr_lapack_x##group##gqr) routines[] = {                                      \
        core_ozr_lapack_x##group##gqr, core_ozr_lapack_x##group##glq, core_ozr_lapack_x##group##gql,       \
        core_ozr_lapack_x##group##grq};                                                                    \
    std::int64_t info = 0;                                                                                 \
    routines[static_cast<int>(form)](&m, &n, &k, a, &lda, tau, work, &lwork, &info);                       \
    return info;                                                                                           \
  }                                                                                                        \
  inline std::int64_t apply_q(q_form form, const char* side, const char* trans, std::int64_t m,            \
                              std::int64_t n, std::int64_t k, const T* a, std::int64_t lda, const T* tau,  \
                              T* c, std::int64_t ldc, T* work, std::int64_t lwork) {                       \
    constexpr decltype(&core_ozr_lapack_x##group##mqr) routines[] = {                                      \
        core_ozr_lapack_x##group##mqr, core_ozr_lapack_x##group##mlq, core_ozr_lapack_x##group##mql,       \
        core_ozr_lapack_x##group##mrq};                                                                    \
    std::int64_t info = 0;                                                                                 \
    routines[static_cast<int>(form)](side, trans, &m, &n, &k, a, &lda, tau, c, &ldc, work, &lwork, &info); \
    return info;                                                                                           \
  }
OZR_CORE_Q(sor, float)
OZR_CORE_Q(dor, double)
OZR_CORE_Q(cun, ozr_complex8)
OZR_CORE_Q(zun, ozr_complex16)
#undef OZR_CORE_Q
#undef OZR_CORE_Q_ROUTINE

// The first n columns of Q in the place of the reflectors that geqrf left.
#define OZR_CORE_ORGQR(p, T)                                                                                 \
  extern "C" void core_ozr_lapack_x##p##orgqr(const std::int64_t*, const std::int64_t*, const std::int64_t*, \
                                              T*, const std::int64_t*, const T*, T*, const std::int64_t*,    \
                                              std::int64_t*);                                                \
  inline void orgqr(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, const T* tau, T* work,           \
                    std::int64_t lwork) {                                                                    \
    std::int64_t info = 0;                                                                                   \
    core_ozr_lapack_x##p##orgqr(&m, &n, &n, a, &lda, tau, work, &lwork, &info);                              \
  }
OZR_FOR_REAL_TYPES(OZR_CORE_ORGQR)
#undef OZR_CORE_ORGQR

// Whole factorisations. `work` holds a size on return; with lwork -1 nothing else happens.
#define OZR_CORE_QR(p, T)                                                                              \
  extern "C" decltype(ozr_lapack_##p##geqrf) core_ozr_lapack_x##p##geqrf, core_ozr_lapack_x##p##gelqf; \
  inline std::int64_t geqrf(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, T* tau, T* work,   \
                            std::int64_t lwork) {                                                      \
    std::int64_t info = 0;                                                                             \
    core_ozr_lapack_x##p##geqrf(&m, &n, a, &lda, tau, work, &lwork, &info);                            \
    return info;                                                                                       \
  }                                                                                                    \
  inline std::int64_t gelqf(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, T* tau, T* work,   \
                            std::int64_t lwork) {                                                      \
    std::int64_t info = 0;                                                                             \
    core_ozr_lapack_x##p##gelqf(&m, &n, a, &lda, tau, work, &lwork, &info);                            \
    return info;                                                                                       \
  }                                                                                                    \
  /* Column by column, with n elements of work. */                                                     \
  extern "C" void core_ozr_lapack_##p##geqr2(const std::int64_t*, const std::int64_t*, T*,             \
                                             const std::int64_t*, T*, T*, std::int64_t*);              \
  inline void geqr2(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, T* tau, T* work) {         \
    std::int64_t info = 0;                                                                             \
    core_ozr_lapack_##p##geqr2(&m, &n, a, &lda, tau, work, &info);                                     \
  }                                                                                                    \
  /* A panel of n <= m columns, and the triangular factor of its reflectors. */                        \
  extern "C" void core_ozr_lapack_##p##laqrf(const std::int64_t*, const std::int64_t*, T*,             \
                                             const std::int64_t*, T*, T*, const std::int64_t*, T*,     \
                                             const std::int64_t*);                                     \
  inline void laqrf(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, T* tau, T* t,              \
                    std::int64_t ldt) {                                                                \
    const std::int64_t no_work = 0;                                                                    \
    core_ozr_lapack_##p##laqrf(&m, &n, a, &lda, tau, t, &ldt, nullptr, &no_work);                      \
  }
OZR_FOR_ALL_TYPES(OZR_CORE_QR)
#undef OZR_CORE_QR

// A single reflector H = I - tau v v^H with v(1) = 1, so that H^H (alpha, x) = (beta, 0). Beta is real and
// takes the place of alpha, and the rest of v that of x. n counts alpha as well.
#define OZR_CORE_REFLECTOR(p, T)                                                                               \
  extern "C" void core_ozr_lapack_##p##larfg(const std::int64_t*, T*, T*, const std::int64_t*, T*);            \
  inline void larfg(std::int64_t n, T& alpha, T* x, std::int64_t incx, T& tau) {                               \
    core_ozr_lapack_##p##larfg(&n, &alpha, x, &incx, &tau);                                                    \
  }                                                                                                            \
  /* C := H C or C H. The 1 of v is read, and `work` holds an element for each column or row of C. */          \
  extern "C" void core_ozr_lapack_##p##larf(const char*, const std::int64_t*, const std::int64_t*, const T*,   \
                                            const std::int64_t*, const T*, T*, const std::int64_t*, T*);       \
  inline void larf(side where, std::int64_t m, std::int64_t n, const T* v, T tau, T* c, std::int64_t ldc,      \
                   T* work) {                                                                                  \
    const std::int64_t one = 1;                                                                                \
    core_ozr_lapack_##p##larf(letter(where), &m, &n, v, &one, &tau, c, &ldc, work);                            \
  }                                                                                                            \
  /* Whole panels with the triangular factor of their reflectors. */                                           \
  extern "C" void core_ozr_lapack_x##p##geqrf_pf(const std::int64_t*, const std::int64_t*, T*,                 \
                                                 const std::int64_t*, T*, T*, const std::int64_t*,             \
                                                 const real_of<T>*);                                           \
  inline void geqrf_pf(std::int64_t m, std::int64_t n, T* a, std::int64_t lda, T* tau, T* t,                   \
                       std::int64_t ldt, real_of<T> threshold) {                                               \
    core_ozr_lapack_x##p##geqrf_pf(&m, &n, a, &lda, tau, t, &ldt, &threshold);                                 \
  }                                                                                                            \
  extern "C" decltype(ozr_lapack_##p##gelqf_pf) core_ozr_lapack_x##p##gelqf_pf,                                \
      core_ozr_lapack_x##p##geqlf_pf;                                                                          \
  inline void panel_factor(q_form form, const std::int64_t* m, const std::int64_t* n, T* a,                    \
                           const std::int64_t* lda, T* tau, T* t, const std::int64_t* ldt, T* work,            \
                           const std::int64_t* lwork, std::int64_t* info) {                                    \
    const auto routine =                                                                                       \
        form == q_form::lq ? core_ozr_lapack_x##p##gelqf_pf : core_ozr_lapack_x##p##geqlf_pf;                  \
    routine(m, n, a, lda, tau, t, ldt, work, lwork, info);                                                     \
  }                                                                                                            \
  /* The steps that eliminate a column from the products of what it has below the diagonal, x, with columns  \
     of the panel. The first product is the squared norm of x. checkvec answers whether that is of use.      \
     larfgn then takes it for larfg's and leaves x as it is, with v = (1, s x) and s in the norm's place; if \
     not, or when it comes to think otherwise, it does what larfg does and `useful` is false. */ \
  extern "C" void core_ozr_lapack_##p##checkvec(const std::int64_t*, const T*, const real_of<T>*,              \
                                                std::int64_t*);                                                \
  [[nodiscard]] inline bool checkvec(std::int64_t n, const T* products, real_of<T> threshold) {                \
    std::int64_t info = 0;                                                                                     \
    core_ozr_lapack_##p##checkvec(&n, products, &threshold, &info);                                            \
    return info <= 0;                                                                                          \
  }                                                                                                            \
  extern "C" void core_ozr_lapack_##p##larfgn(const std::int64_t*, T*, T*, const std::int64_t*, T*, T*,        \
                                              std::int64_t*);                                                  \
  inline void larfgn(std::int64_t n, T& alpha, T* x, T& norm, T& tau, bool& useful) {                          \
    const std::int64_t one = 1;                                                                                \
    std::int64_t info = !useful;                                                                               \
    core_ozr_lapack_##p##larfgn(&n, &alpha, x, &one, &norm, &tau, &info);                                      \
    useful = info <= 0;                                                                                        \
  }                                                                                                            \
  /* Turns products with x into -tau A^H v, given the diagonal's row of A. */                                  \
  extern "C" void core_ozr_lapack_##p##dfirstval(const std::int64_t*, T*, const T*, const std::int64_t*,       \
                                                 const T*, const T*);                                          \
  inline void dfirstval(std::int64_t n, T* products, const T* row, std::int64_t lda, T s, T tau) {             \
    core_ozr_lapack_##p##dfirstval(&n, products, row, &lda, &s, &tau);                                         \
  }                                                                                                            \
  /* In some rows from `first` on: makes v of x if that was left, in its column, and applies the reflector   \
     to the columns on its right. The coefficients begin with s. */ \
  extern "C" void core_ozr_lapack_##p##larfser(const std::int64_t*, const std::int64_t*, T*,                   \
                                               const std::int64_t*, const std::int64_t*, const T*,             \
                                               const std::int64_t*, const std::int64_t*);                      \
  inline void larfser(bool scale, std::int64_t column, std::int64_t first, std::int64_t rows,                  \
                      std::int64_t n, T* block, std::int64_t lda, const T* coefficients) {                     \
    const std::int64_t info = !scale, k = column + 1, marker = first + 1;                                      \
    core_ozr_lapack_##p##larfser(&info, &k, block, &n, &lda, coefficients, &marker, &rows);                    \
  }
OZR_FOR_ALL_TYPES(OZR_CORE_REFLECTOR)
#undef OZR_CORE_REFLECTOR

// A block of k reflectors, I - V T V^H. larft makes its triangular factor T, and larfb applies the block to
// an m by n matrix C. Many threads may read the same V. `work` holds k elements for each column of C, or for
// each row when the block stands on the right; `ldwork` is their number.
#define OZR_CORE_BLOCK_REFLECTOR(p, T)                                                                       \
  extern "C" void core_ozr_lapack_##p##larft(const char*, const char*, const std::int64_t*,                  \
                                             const std::int64_t*, const T*, const std::int64_t*, const T*,   \
                                             T*, const std::int64_t*);                                       \
  inline void larft(q_form form, std::int64_t n, std::int64_t k, const T* v, std::int64_t ldv, const T* tau, \
                    T* t, std::int64_t ldt) {                                                                \
    core_ozr_lapack_##p##larft(is_backward(form) ? "B" : "F", is_rowwise(form) ? "R" : "C", &n, &k, v, &ldv, \
                               tau, t, &ldt);                                                                \
  }                                                                                                          \
  extern "C" void core_ozr_lapack_##p##larfb(const char*, const char*, const char*, const char*,             \
                                             const std::int64_t*, const std::int64_t*, const std::int64_t*,  \
                                             const T*, const std::int64_t*, const T*, const std::int64_t*,   \
                                             T*, const std::int64_t*, T*, const std::int64_t*);              \
  inline void larfb(side where, transpose trans, q_form form, std::int64_t m, std::int64_t n,                \
                    std::int64_t k, const T* v, std::int64_t ldv, const T* t, std::int64_t ldt, T* c,        \
                    std::int64_t ldc, T* work, std::int64_t ldwork) {                                        \
    core_ozr_lapack_##p##larfb(letter(where), letter(trans), is_backward(form) ? "B" : "F",                  \
                               is_rowwise(form) ? "R" : "C", &m, &n, &k, v, &ldv, t, &ldt, c, &ldc, work,    \
                               &ldwork);                                                                     \
  }
OZR_FOR_ALL_TYPES(OZR_CORE_BLOCK_REFLECTOR)
#undef OZR_CORE_BLOCK_REFLECTOR

}  // namespace ozr::core
