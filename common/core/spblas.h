// Kernels of the core's sparse BLAS that have names of their own: members
// of one struct for each format, element type and integer. All arguments
// go by address, flags as integers. Places without a name take constants.
#pragma once

#include <cstdint>

#include "common/element.h"
#include "ozr/spblas.h"

namespace ozr::core {

// Sums and products of two CSR matrices with indices from 1
template <class T, class I>
using csr_add_function = void(const I* first, const I* m, const I* request, const I* sort, const T* a,
                              const I* ja, const I* ia, const T* beta, const T* b, const I* jb, const I* ib,
                              T* c, I* jc, I* ic, const I* nzmax, I* info);
template <class T, class I>
using csr_add_transposed_function = void(const I* conjugated, const I* m, const I* n, const I* request,
                                         const I* sort, const T* a, const I* ja, const I* ia, const T* beta,
                                         const T* b, const I* jb, const I* ib, T* c, I* jc, I* ic,
                                         const I* nzmax, const I*, I* info);
template <class T, class I>
using csr_multiply_function = void(const I* first, const I* m, const I* k, const I* request, const I* sort,
                                   const T* a, const I* ja, const I* ia, const T* b, const I* jb, const I* ib,
                                   T* c, I* jc, I* ic, const I* nzmax, const I*, const I*, I* info);
template <class T, class I>
using csr_multiply_transposed_function = void(const I* conjugated, const I* m, const I* n, const I* k,
                                              const I* request, const I*, const T* a, const I* ja,
                                              const I* ia, const T* b, const I* jb, const I* ib, T* c, I* jc,
                                              I* ic, const I* nzmax, I* info);
template <class T, class I>
using csr_multiply_blocked_function = void(const I* conjugated, const I* m, const I* n, const I* k,
                                           const I* request, const I* sort, const I* block, const T* a,
                                           const I* ja, const I* ia, const T* b, const I* jb, const I* ib,
                                           T* c, I* jc, I* ic, const I* nzmax, const std::int32_t*, I* info);
template <class T, class I>
using csr_multiply_dense_function = void(const I* conjugated, const I* m, const I* n, const I* k, const T* a,
                                         const I* ja, const I* ia, const T* b, const I* jb, const I* ib, T* c,
                                         const I* ldc);
template <class T, class I>
using csr_sort_function = void(const I* first, const I* rows, const I* start, I* columns, T* values);

// t1 := alpha A B for a general COO matrix with indices from 1; B by columns. The columns of t1 lie
// max(rows, columns) apart. t2 is as large, and arrives as zeros.
template <class T, class I>
using coo_multiply_buffered_function = void(const I* first, const I* n, const I* rows, const I* columns,
                                            const T* alpha, const T* values, const I* row_index,
                                            const I* column_index, const I* nnz, const T* b, const I* ldb,
                                            T* c, const I* ldc, T* t1, T* t2);

// BSR: what the flags leave of A is added to C, or to y after beta. other_base tells that the indices count
// from the other base than the kernel expects.
template <class T, class I, class... Flags>
using bsr_mm_function = void(Flags... flags, const I* m, const I* n, const I* block, const T* alpha,
                             const T* values, const I* block_column, const I* start, const I* end, const T* b,
                             const I* ldb, T* c, const I* ldc, const I* other_base);
template <class T, class I>
using bsr_gemv_function = void(const I* first, const I* last, const I* m, const I* block, const T* alpha,
                               const T* values, const I* block_column, const I* start, const I* end,
                               const T* x, const T* beta, T* y);
template <class T, class I>
using bsr_symv_function = void(const I* first, const I* last, const I* m, const I* block, const T* alpha,
                               const T* values, const I* block_column, const I* start, const I* end,
                               const T* x, T* y);
template <class T, class I, class... Flags>
using bsr_solve_function = void(Flags... flags, const I* m, const I* n, const I* block, const T* values,
                                const I* block_column, const I* start, const I* end, T* c, const I* ldc,
                                const I* other_base);

// Skyline: each adds to C, without a unit diagonal. `segments` is the order of the stored triangle.
template <class T, class I>
using skyline_mm_function = void(const I* plain, const I* first, const I* segments, const I* last,
                                 const I* lower, const I* stored, const T* alpha, const T* values,
                                 const I* start, const T* b, const I* ldb, T* c, const I* ldc);
template <class T, class I>
using skyline_symmetric_function = void(const I* first, const I* segments, const I* last, const I* stored,
                                        const T* alpha, const T* values, const I* start, const T* b,
                                        const I* ldb, T* c, const I* ldc);
template <class T, class I>
using skyline_antisymmetric_function = void(const I* plain, const I* first, const I* segments, const I* last,
                                            const I* lower, const T* alpha, const T* values, const I* start,
                                            const T* b, const I* ldb, T* c, const I* ldc);
template <class T, class I>
using skyline_solve_function = void(const I* plain, const I*, const I* lower, const I* stored, const I* m,
                                    const T* values, const I* start, T* y);

// Which diagonals a triangular DIA solve needs: its kernels take the first four answers.
template <class I>
using dia_find_function = void(const I* distances, const I* diagonals, I*, I*, I*, I*, I*);

template <class T, class I>
struct csr;
template <class T, class I>
struct coo;
template <class T, class I>
struct bsr;
template <class T, class I>
struct skyline;
template <class I>
struct dia;

}  // namespace ozr::core

#define OZR_CORE_CSR(p, T, w, I)                                                              \
  extern "C" {                                                                                \
  ozr::core::csr_add_function<T, I> core_ozr_spblas_##w##p##mcsradd_notr;                     \
  ozr::core::csr_add_transposed_function<T, I> core_ozr_spblas_##w##p##mcsradd_tr;            \
  ozr::core::csr_multiply_function<T, I> core_ozr_spblas_##w##p##mcsr_notr;                   \
  ozr::core::csr_multiply_transposed_function<T, I> core_ozr_spblas_##w##p##multcsr_tr;       \
  ozr::core::csr_multiply_blocked_function<T, I> core_ozr_spblas_##w##p##multcsr_trom;        \
  ozr::core::csr_multiply_dense_function<T, I> core_ozr_spblas_##w##p##csrmultd_ker;          \
  ozr::core::csr_multiply_dense_function<T, I> core_ozr_spblas_##w##p##csrmultd_ker_t;        \
  ozr::core::csr_sort_function<T, I> core_ozr_spblas_##w##p##sortrow;                         \
  }                                                                                           \
  template <>                                                                                 \
  struct ozr::core::csr<T, I> {                                                               \
    static constexpr auto add = core_ozr_spblas_##w##p##mcsradd_notr;                         \
    static constexpr auto add_transposed = core_ozr_spblas_##w##p##mcsradd_tr;                \
    static constexpr auto multiply = core_ozr_spblas_##w##p##mcsr_notr;                       \
    static constexpr auto multiply_transposed = core_ozr_spblas_##w##p##multcsr_tr;           \
    static constexpr auto multiply_blocked = core_ozr_spblas_##w##p##multcsr_trom;            \
    static constexpr auto multiply_dense = core_ozr_spblas_##w##p##csrmultd_ker;              \
    static constexpr auto multiply_dense_transposed = core_ozr_spblas_##w##p##csrmultd_ker_t; \
    static constexpr auto sort_rows = core_ozr_spblas_##w##p##sortrow;                        \
  };
OZR_FOR_ALL_WIDTHS(OZR_CORE_CSR)
#undef OZR_CORE_CSR

#define OZR_CORE_COO(p, T, w, I)                                                                           \
  extern "C" ozr::core::coo_multiply_buffered_function<T, I> core_ozr_spblas_##w##p##coo1ng__c__mmout_par; \
  template <>                                                                                              \
  struct ozr::core::coo<T, I> {                                                                            \
    static constexpr auto multiply_buffered = core_ozr_spblas_##w##p##coo1ng__c__mmout_par;                \
  };
OZR_FOR_ALL_WIDTHS(OZR_CORE_COO)
#undef OZR_CORE_COO

// Each BSR kernel stands twice: for indices from 1, and for indices from 0. Hermitian ones exist for complex
// elements alone; nobody may use the members of the others.
#define OZR_CORE_BSR_PAIR(member, type, one_based, zero_based) \
  static constexpr type* member[] = {core_ozr_spblas_##one_based, core_ozr_spblas_##zero_based};
#define OZR_CORE_BSR(p, T, w, I)                                                                    \
  extern "C" {                                                                                      \
  ozr::core::bsr_mm_function<T, I, const I*> core_ozr_spblas_##w##p##bsrmmgen,                      \
      core_ozr_spblas_##w##cspblas_##p##bsrmmgen, core_ozr_spblas_##w##p##bsrmmskew,                \
      core_ozr_spblas_##w##cspblas_##p##bsrmmskew, core_ozr_spblas_##w##p##bsrmmdiag,               \
      core_ozr_spblas_##w##cspblas_##p##bsrmmdiag;                                                  \
  ozr::core::bsr_mm_function<T, I, const I*, const I*, const I*> core_ozr_spblas_##w##p##bsrmmtr,   \
      core_ozr_spblas_##w##cspblas_##p##bsrmmtr, core_ozr_spblas_##w##p##bsrmmsym,                  \
      core_ozr_spblas_##w##cspblas_##p##bsrmmsym, core_ozr_spblas_##w##p##bsrmmher,                 \
      core_ozr_spblas_##w##cspblas_##p##bsrmmher;                                                   \
  ozr::core::bsr_gemv_function<T, I> core_ozr_spblas_##w##p##bsr1ng__f__gemvout_par,                \
      core_ozr_spblas_##w##p##bsr0ng__c__gemvout_par;                                               \
  ozr::core::bsr_symv_function<T, I> core_ozr_spblas_##w##p##bsr1nslnf__mvout_par,                  \
      core_ozr_spblas_##w##p##bsr1nsunf__mvout_par, core_ozr_spblas_##w##p##bsr0nslnc__mvout_par,   \
      core_ozr_spblas_##w##p##bsr0nsunc__mvout_par;                                                 \
  ozr::core::bsr_solve_function<T, I, const I*, const I*> core_ozr_spblas_##w##p##bsr_gauss,        \
      core_ozr_spblas_##w##p##bsr_cspblas_gauss, core_ozr_spblas_##w##p##bsc_gauss,                 \
      core_ozr_spblas_##w##p##bsc_cspblas_gauss;                                                    \
  ozr::core::bsr_solve_function<T, I> core_ozr_spblas_##w##p##bsr_invdiag,                          \
      core_ozr_spblas_##w##p##bsr_cspblas_invdiag;                                                  \
  }                                                                                                 \
  template <>                                                                                       \
  struct ozr::core::bsr<T, I> {                                                                     \
    using one_flag = bsr_mm_function<T, I, const I*>;                                               \
    using three_flags = bsr_mm_function<T, I, const I*, const I*, const I*>;                        \
    using symv = bsr_symv_function<T, I>;                                                           \
    using gauss = bsr_solve_function<T, I, const I*, const I*>;                                     \
    using inverse = bsr_solve_function<T, I>;                                                       \
    using gemv = bsr_gemv_function<T, I>;                                                           \
    OZR_CORE_BSR_PAIR(general, one_flag, w##p##bsrmmgen, w##cspblas_##p##bsrmmgen)                  \
    OZR_CORE_BSR_PAIR(triangular, three_flags, w##p##bsrmmtr, w##cspblas_##p##bsrmmtr)              \
    OZR_CORE_BSR_PAIR(symmetric, three_flags, w##p##bsrmmsym, w##cspblas_##p##bsrmmsym)             \
    OZR_CORE_BSR_PAIR(hermitian, three_flags, w##p##bsrmmher, w##cspblas_##p##bsrmmher)             \
    OZR_CORE_BSR_PAIR(antisymmetric, one_flag, w##p##bsrmmskew, w##cspblas_##p##bsrmmskew)          \
    OZR_CORE_BSR_PAIR(diagonal, one_flag, w##p##bsrmmdiag, w##cspblas_##p##bsrmmdiag)               \
    OZR_CORE_BSR_PAIR(general_mv, gemv, w##p##bsr1ng__f__gemvout_par, w##p##bsr0ng__c__gemvout_par) \
    OZR_CORE_BSR_PAIR(lower_mv, symv, w##p##bsr1nslnf__mvout_par, w##p##bsr0nslnc__mvout_par)       \
    OZR_CORE_BSR_PAIR(upper_mv, symv, w##p##bsr1nsunf__mvout_par, w##p##bsr0nsunc__mvout_par)       \
    OZR_CORE_BSR_PAIR(solve, gauss, w##p##bsr_gauss, w##p##bsr_cspblas_gauss)                       \
    OZR_CORE_BSR_PAIR(solve_transposed, gauss, w##p##bsc_gauss, w##p##bsc_cspblas_gauss)            \
    OZR_CORE_BSR_PAIR(divide, inverse, w##p##bsr_invdiag, w##p##bsr_cspblas_invdiag)                \
  };
OZR_FOR_ALL_WIDTHS(OZR_CORE_BSR)
#undef OZR_CORE_BSR
#undef OZR_CORE_BSR_PAIR

#define OZR_CORE_SKYLINE(p, T, w, I)                                               \
  extern "C" {                                                                     \
  ozr::core::skyline_mm_function<T, I> core_ozr_spblas_##w##p##skymmgk;            \
  ozr::core::skyline_symmetric_function<T, I> core_ozr_spblas_##w##p##skymmsk;     \
  ozr::core::skyline_antisymmetric_function<T, I> core_ozr_spblas_##w##p##skymmkk; \
  ozr::core::skyline_solve_function<T, I> core_ozr_spblas_##w##p##skysvk;          \
  }                                                                                \
  template <>                                                                      \
  struct ozr::core::skyline<T, I> {                                                \
    static constexpr auto triangular = core_ozr_spblas_##w##p##skymmgk;            \
    static constexpr auto symmetric = core_ozr_spblas_##w##p##skymmsk;             \
    static constexpr auto antisymmetric = core_ozr_spblas_##w##p##skymmkk;         \
    static constexpr auto solve = core_ozr_spblas_##w##p##skysvk;                  \
  };
OZR_FOR_ALL_WIDTHS(OZR_CORE_SKYLINE)
#undef OZR_CORE_SKYLINE

#define OZR_CORE_DIA(w, I)                                                                           \
  extern "C" ozr::core::dia_find_function<I> core_ozr_spblas_##w##find_diag_par_ln,                  \
      core_ozr_spblas_##w##find_diag_par_lu, core_ozr_spblas_##w##find_diag_par_un,                  \
      core_ozr_spblas_##w##find_diag_par_uu;                                                         \
  template <>                                                                                        \
  struct ozr::core::dia<I> {                                                                         \
    static constexpr dia_find_function<I>* find(bool lower, bool unit) {                             \
      if (lower)                                                                                     \
        return unit ? core_ozr_spblas_##w##find_diag_par_lu : core_ozr_spblas_##w##find_diag_par_ln; \
      return unit ? core_ozr_spblas_##w##find_diag_par_uu : core_ozr_spblas_##w##find_diag_par_un;   \
    }                                                                                                \
  };
OZR_CORE_DIA(, std::int64_t)
OZR_CORE_DIA(lp64_, std::int32_t)
#undef OZR_CORE_DIA
