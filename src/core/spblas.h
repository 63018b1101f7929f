// Kernels of the core's sparse BLAS that have a name of their own. They are members of one struct for each
// element type and integer, under the core's names, and take all arguments by address.
#pragma once

#include <cstdint>

#include "ozr/spblas.h"

namespace ozr::core {
// The general struct has no body, so only the pairs of element type and integer that the macro
// below specializes can be used. Naming a member for any other pair stops the build, since the
// type is incomplete. Templates can thus write spblas<T, I>::sortrow and have the function picked
// by the types alone. The declaration must come before the macro is expanded, because a
// specialization needs its primary template.
template <class T, class I>
struct spblas;
}

// One expansion declares the functions for one pair and fills the struct with pointers to them. w
// and p only form the core's names and must fit T and I: C linkage leaves argument types out of
// the symbol, so a wrong pairing would still link. The members are constexpr and thus inline, so
// many sources can include this header. Neighbours differ in their lists: multcsr_trom takes sort
// and block, multcsr_tr has an unnamed argument after request, and the csrmultd kernels have no
// info through which to report a failure.
#define OZR_CORE_SPBLAS(p, T, w, I)                                                                          \
  extern "C" {                                                                                               \
  void core_ozr_spblas_##w##p##mcsradd_notr(const I* first, const I* m, const I* request, const I* sort,     \
                                            const T* a, const I* ja, const I* ia, const T* beta, const T* b, \
                                            const I* jb, const I* ib, T* c, I* jc, I* ic, const I* nzmax,    \
                                            I* info);                                                        \
  void core_ozr_spblas_##w##p##mcsradd_tr(const I* conjugated, const I* m, const I* n, const I* request,     \
                                          const I* sort, const T* a, const I* ja, const I* ia,               \
                                          const T* beta, const T* b, const I* jb, const I* ib, T* c, I* jc,  \
                                          I* ic, const I* nzmax, const I*, I* info);                         \
  void core_ozr_spblas_##w##p##mcsr_notr(const I* first, const I* m, const I* k, const I* request,           \
                                         const I* sort, const T* a, const I* ja, const I* ia, const T* b,    \
                                         const I* jb, const I* ib, T* c, I* jc, I* ic, const I* nzmax,       \
                                         const I*, const I*, I* info);                                       \
  void core_ozr_spblas_##w##p##multcsr_tr(const I* conjugated, const I* m, const I* n, const I* k,           \
                                          const I* request, const I*, const T* a, const I* ja, const I* ia,  \
                                          const T* b, const I* jb, const I* ib, T* c, I* jc, I* ic,          \
                                          const I* nzmax, I* info);                                          \
  void core_ozr_spblas_##w##p##multcsr_trom(const I* conjugated, const I* m, const I* n, const I* k,         \
                                            const I* request, const I* sort, const I* block, const T* a,     \
                                            const I* ja, const I* ia, const T* b, const I* jb, const I* ib,  \
                                            T* c, I* jc, I* ic, const I* nzmax, const std::int32_t*,         \
                                            I* info);                                                        \
  void core_ozr_spblas_##w##p##csrmultd_ker(const I*, const I*, const I* m, const I* k, const T* a,          \
                                            const I* ja, const I* ia, const T* b, const I* jb, const I* ib,  \
                                            T* c, const I* ldc);                                             \
  void core_ozr_spblas_##w##p##csrmultd_ker_t(const I* conjugated, const I* m, const I* n, const I* k,       \
                                              const T* a, const I* ja, const I* ia, const T* b, const I* jb, \
                                              const I* ib, T* c, const I* ldc);                              \
  void core_ozr_spblas_##w##p##sortrow(const I* first, const I* rows, const I* start, I* columns,            \
                                       T* values);                                                           \
  }                                                                                                          \
  template <>                                                                                                \
  struct ozr::core::spblas<T, I> {                                                                           \
    static constexpr auto mcsradd_notr = core_ozr_spblas_##w##p##mcsradd_notr;                               \
    static constexpr auto mcsradd_tr = core_ozr_spblas_##w##p##mcsradd_tr;                                   \
    static constexpr auto mcsr_notr = core_ozr_spblas_##w##p##mcsr_notr;                                     \
    static constexpr auto multcsr_tr = core_ozr_spblas_##w##p##multcsr_tr;                                   \
    static constexpr auto multcsr_trom = core_ozr_spblas_##w##p##multcsr_trom;                               \
    static constexpr auto csrmultd_ker = core_ozr_spblas_##w##p##csrmultd_ker;                               \
    static constexpr auto csrmultd_ker_t = core_ozr_spblas_##w##p##csrmultd_ker_t;                           \
    static constexpr auto sortrow = core_ozr_spblas_##w##p##sortrow;                                         \
  };
OZR_FOR_ALL_WIDTHS(OZR_CORE_SPBLAS)
#undef OZR_CORE_SPBLAS
