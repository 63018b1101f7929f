// Sequential kernels of the core for reductions of symmetric matrices and for eigenvectors.
#pragma once

#include <cstdint>

#include "common/element.h"
#include "common/options.h"
#include "ozr/lapack.h"

namespace ozr::core {

// Wraps LAPACK-style kernels so that callers pass sizes by value and the element type picks the
// precision; each wrapper passes on addresses of its own copies. Tridiagonal reduction goes panel
// by panel, and its matrix-vector product can be split into parts that write separate slices,
// which the caller still has to add up. `lagtf` has to run before `lagts`, which reads its factors
// and pivots. For the Schur form the order is `gees`, `trsen`, `trevc`, all working on the same T
// and Q. The eigenpair solvers, `gees` and `trsen` return `info`; `lagtf`, `lagts` and `trevc`
// drop it, so their callers learn nothing of a failure.
#define OZR_CORE_TRIDIAGONAL_PANEL(p, T)                                                                      \
  extern "C" decltype(ozr_lapack_##p##latrd) core_ozr_lapack_x##p##latrd;                                     \
  inline void latrd(const char* uplo, std::int64_t n, std::int64_t nb, T* a, std::int64_t lda,                \
                    real_of<T>* e, T* tau, T* w, std::int64_t ldw) {                                          \
    core_ozr_lapack_x##p##latrd(uplo, &n, &nb, a, &lda, e, tau, w, &ldw);                                     \
  }                                                                                                           \
  /* A part of the product of what isn't reduced yet with the reflector in column i, counted from 1. Part 0 \
     writes into column iw of W, in the upper case, or i; the others into their slices of n elements. */ \
  extern "C" void core_ozr_lapack_##p##latrd_compute_w(                                                       \
      const char*, const std::int64_t*, const T*, const std::int64_t*, T*, const std::int64_t*, T*,           \
      const std::int64_t*, const std::int64_t*, const std::int64_t*, const std::int64_t*);                    \
  inline void latrd_compute_w(triangle uplo, std::int64_t n, const T* a, std::int64_t lda, T* w,              \
                              std::int64_t ldw, T* slices, std::int64_t i, std::int64_t iw,                   \
                              std::int64_t part, std::int64_t parts) {                                        \
    core_ozr_lapack_##p##latrd_compute_w(letter(uplo), &n, a, &lda, w, &ldw, slices, &i, &iw, &part,          \
                                         &parts);                                                             \
  }
OZR_FOR_ALL_TYPES(OZR_CORE_TRIDIAGONAL_PANEL)
#undef OZR_CORE_TRIDIAGONAL_PANEL

// Solves with a shifted tridiagonal matrix by inverse iteration: lagtf factors it, and lagts solves with its
// factors and moves pivots that are too small.
#define OZR_CORE_TRIDIAGONAL_SOLVES(p, T)                                                                  \
  extern "C" void core_ozr_lapack_##p##lagtf(const std::int64_t*, T*, const T*, T*, T*, const T*, T*,      \
                                             std::int64_t*, std::int64_t*);                                \
  inline void lagtf(std::int64_t n, T* d, T shift, T* above, T* below, T* second, std::int64_t* pivots) {  \
    const T tolerance = 0;                                                                                 \
    std::int64_t info = 0;                                                                                 \
    core_ozr_lapack_##p##lagtf(&n, d, &shift, above, below, &tolerance, second, pivots, &info);            \
  }                                                                                                        \
  extern "C" void core_ozr_lapack_##p##lagts(const std::int64_t*, const std::int64_t*, const T*, const T*, \
                                             const T*, const T*, const std::int64_t*, T*, T*,              \
                                             std::int64_t*);                                               \
  inline void lagts(std::int64_t n, const T* d, const T* above, const T* below, const T* second,           \
                    const std::int64_t* pivots, T* x, T& least_pivot) {                                    \
    const std::int64_t job = -1;                                                                           \
    std::int64_t info = 0;                                                                                 \
    core_ozr_lapack_##p##lagts(&job, &n, d, above, below, second, pivots, x, &least_pivot, &info);         \
  }
OZR_FOR_REAL_TYPES(OZR_CORE_TRIDIAGONAL_SOLVES)
#undef OZR_CORE_TRIDIAGONAL_SOLVES

// Random numbers: between -1 and 1, or with mean 0 and variance 1.
enum class distribution : std::int64_t { uniform = 2, normal = 3 };
// The enumerators are the codes that the kernel itself expects, and the enum is 64 bits wide so
// that the address of `of` can stand for a pointer to a LAPACK integer; changing a value or the
// underlying type would change what the kernel reads. `seed` points to four integers, each from 0
// to 4095 with the last one odd. The call writes the advanced state back, so the next call
// continues the sequence, while starting again from a saved copy repeats the same numbers. Threads
// that draw at the same time therefore need seeds of their own.
#define OZR_CORE_RANDOM(p, T)                                                                              \
  extern "C" void core_ozr_lapack_##p##larnv(const distribution*, std::int64_t*, const std::int64_t*, T*); \
  inline void larnv(distribution of, std::int64_t* seed, std::int64_t n, T* x) {                           \
    core_ozr_lapack_##p##larnv(&of, seed, &n, x);                                                          \
  }
// Only real element types get a `larnv`, so a call with a complex vector doesn't compile. The type
// of `x` alone picks the kernel; the seed has the same layout for each of them. `x` needs room for
// `n` contiguous elements, as no stride is passed, and its old contents don't matter because the
// kernel only writes there. No status comes back from this call.
OZR_FOR_REAL_TYPES(OZR_CORE_RANDOM)
#undef OZR_CORE_RANDOM

// All eigenvalues and eigenvectors of A, or of A x = value B x, from the upper triangles. Matrices have
// no gaps.
#define OZR_CORE_SYMMETRIC_EIGENPAIRS(p, T)                                                                 \
  extern "C" void core_ozr_lapack_##p##syevd(const char*, const char*, const std::int64_t*, T*,             \
                                             const std::int64_t*, T*, T*, const std::int64_t*,              \
                                             std::int64_t*, const std::int64_t*, std::int64_t*);            \
  inline std::int64_t syevd(std::int64_t n, T* a, T* values, T* work, std::int64_t lwork,                   \
                            std::int64_t* iwork, std::int64_t liwork) {                                     \
    std::int64_t info = 0;                                                                                  \
    core_ozr_lapack_##p##syevd("V", "U", &n, a, &n, values, work, &lwork, iwork, &liwork, &info);           \
    return info;                                                                                            \
  }                                                                                                         \
  extern "C" void core_ozr_lapack_##p##sygvd(                                                               \
      const std::int64_t*, const char*, const char*, const std::int64_t*, T*, const std::int64_t*, T*,      \
      const std::int64_t*, T*, T*, const std::int64_t*, std::int64_t*, const std::int64_t*, std::int64_t*); \
  inline std::int64_t sygvd(std::int64_t n, T* a, T* b, T* values, T* work, std::int64_t lwork,             \
                            std::int64_t* iwork, std::int64_t liwork) {                                     \
    const std::int64_t problem = 1;                                                                         \
    std::int64_t info = 0;                                                                                  \
    core_ozr_lapack_##p##sygvd(&problem, "V", "U", &n, a, &n, b, &n, values, work, &lwork, iwork, &liwork,  \
                               &info);                                                                      \
    return info;                                                                                            \
  }
OZR_FOR_REAL_TYPES(OZR_CORE_SYMMETRIC_EIGENPAIRS)
#undef OZR_CORE_SYMMETRIC_EIGENPAIRS

// The real Schur form A = Q T Q' of matrices without gaps. gees makes it, trsen moves the selected
// eigenvalues to the front, and trevc turns a copy of Q into the eigenvectors of A. `work` holds at least 3
// n elements.
#define OZR_CORE_SCHUR_FORM(p, T)                                                                            \
  extern "C" void core_ozr_lapack_##p##gees(                                                                 \
      const char*, const char*, void*, const std::int64_t*, T*, const std::int64_t*, std::int64_t*, T*, T*,  \
      T*, const std::int64_t*, T*, const std::int64_t*, std::int64_t*, std::int64_t*);                       \
  inline std::int64_t gees(std::int64_t n, T* a, T* real, T* imaginary, T* q, T* work, std::int64_t lwork) { \
    std::int64_t sorted = 0, info = 0;                                                                       \
    core_ozr_lapack_##p##gees("V", "N", nullptr, &n, a, &n, &sorted, real, imaginary, q, &n, work, &lwork,   \
                              nullptr, &info);                                                               \
    return info;                                                                                             \
  }                                                                                                          \
  extern "C" void core_ozr_lapack_##p##trsen(                                                                \
      const char*, const char*, const std::int64_t*, const std::int64_t*, T*, const std::int64_t*, T*,       \
      const std::int64_t*, T*, T*, std::int64_t*, T*, T*, T*, const std::int64_t*, std::int64_t*,            \
      const std::int64_t*, std::int64_t*);                                                                   \
  inline std::int64_t trsen(const std::int64_t* selected, std::int64_t n, T* t, T* q, T* real, T* imaginary, \
                            std::int64_t& moved, T* work) {                                                  \
    const std::int64_t liwork = 1;                                                                           \
    std::int64_t iwork = 0, info = 0;                                                                        \
    T condition = 0;                                                                                         \
    core_ozr_lapack_##p##trsen("N", "V", selected, &n, t, &n, q, &n, real, imaginary, &moved, &condition,    \
                               &condition, work, &n, &iwork, &liwork, &info);                                \
    return info;                                                                                             \
  }                                                                                                          \
  extern "C" void core_ozr_lapack_##p##trevc(                                                                \
      const char*, const char*, std::int64_t*, const std::int64_t*, const T*, const std::int64_t*, T*,       \
      const std::int64_t*, T*, const std::int64_t*, const std::int64_t*, std::int64_t*, T*, std::int64_t*);  \
  inline void trevc(std::int64_t n, const T* t, T* q, T* work) {                                             \
    const std::int64_t one = 1;                                                                              \
    std::int64_t made = 0, info = 0;                                                                         \
    core_ozr_lapack_##p##trevc("R", "B", nullptr, &n, t, &n, nullptr, &one, q, &n, &n, &made, work, &info);  \
  }
OZR_FOR_REAL_TYPES(OZR_CORE_SCHUR_FORM)
#undef OZR_CORE_SCHUR_FORM

// Sequences of plane rotations: one, and several after another.
#define OZR_CORE_ROTATION_SEQUENCES(p, T)                                                                   \
  extern "C" void core_ozr_lapack_##p##lasr(const char*, const char*, const char*, const std::int64_t*,     \
                                            const std::int64_t*, const T*, const T*, T*,                    \
                                            const std::int64_t*);                                           \
  inline void lasr(side where, const char* direct, std::int64_t m, std::int64_t n, const T* c, const T* s,  \
                   T* a, std::int64_t lda) {                                                                \
    core_ozr_lapack_##p##lasr(letter(where), "V", direct, &m, &n, c, s, a, &lda);                           \
  }                                                                                                         \
  extern "C" decltype(ozr_lapack_##p##lasr3) core_ozr_lapack_x##p##lasr3;                                   \
  inline void lasr3(const char* where, const char* pivot, const char* direct, std::int64_t m,               \
                    std::int64_t n, std::int64_t k, const T* cs, std::int64_t ldcs, T* a, std::int64_t lda, \
                    T* work, void* a12, void* a13) {                                                        \
    core_ozr_lapack_x##p##lasr3(where, pivot, direct, &m, &n, &k, cs, &ldcs, a, &lda, work, a12, a13);      \
  }
OZR_FOR_REAL_TYPES(OZR_CORE_ROTATION_SEQUENCES)
#undef OZR_CORE_ROTATION_SEQUENCES

// Steps that this core may lack, with the arguments of the entry points but for a length or an argument that
// they keep to themselves.
#define OZR_CORE_GBBRDM(p, T)                                                                         \
  extern "C" void core_ozr_lapack_x##p##gbbrdm(                                                       \
      const char*, void*, const std::int64_t*, const std::int64_t*, const std::int64_t*,              \
      const std::int64_t*, const std::int64_t*, T*, const std::int64_t*, T*, const std::int64_t*, T*, \
      const std::int64_t*, T*, const std::int64_t*, T*, std::int64_t*);
OZR_FOR_ALL_TYPES(OZR_CORE_GBBRDM)
#undef OZR_CORE_GBBRDM
#define OZR_CORE_LASINC(p, T)                                                                          \
  extern "C" void core_ozr_lapack_x##p##lasinc(void*, void*, const std::int64_t*, const std::int64_t*, \
                                               const std::int64_t*, const std::int64_t*, void*, void*, \
                                               void*, void*, void*, void*, void*, void*, void*, void*);
OZR_FOR_REAL_TYPES(OZR_CORE_LASINC)
#undef OZR_CORE_LASINC

}  // namespace ozr::core
